// Bends the picture behind hot air, glass and water. What effects have left in the R-buffer says where: its alpha how
// much, its colour what shines on top. The pattern of the scene gives the direction, 0.5 being straight on.
sampler RBuffer : register(s0);
sampler Frame : register(s1);
sampler Pattern : register(s2);

static const float farthest = 0.05;  // of the picture's size

float4 main(float2 place : TEXCOORD0) : COLOR {
    float4 effect = tex2D(RBuffer, place);
    float2 direction = tex2D(Pattern, place).rg * 2 - 1;
    // Behind the picture's border its opposite side would begin.
    float2 bent = clamp(place + direction * effect.a * farthest, 0, 0.9999);
    return tex2D(Frame, bent) + float4(effect.rgb, 0);
}
