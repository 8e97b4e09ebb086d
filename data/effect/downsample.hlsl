// The scene at a quarter of its width and height.
//   BLOOM  only what is too bright for the display, for the light that spreads from it
//   MIPS   the device has made smaller levels of the scene
sampler Scene : register(s0);
float2 Texel : register(c0);  // of the scene, or of the result with MIPS

float _Threshold = 1;

float4 main(float2 place : TEXCOORD0) : COLOR {
    float3 color = 0;
#ifdef MIPS
    // Each read takes the level whose texels are as large as the pixels here. Small lights flicker less as they move
    // when they reach the neighbours too.
    for (int i = -1; i <= 1; i += 2) {
        color += tex2D(Scene, place + float2(i, 0) * Texel).rgb + tex2D(Scene, place + float2(0, i) * Texel).rgb;
    }
    color = color * 0.125 + tex2D(Scene, place).rgb * 0.5;
#else
    // The place is that of the first of 4 x 4 texels.
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 4; ++x) color += tex2D(Scene, place + float2(x, y) * Texel).rgb;
    }
    color /= 16;
#endif
#ifdef BLOOM
    float brightness = max(max(color.r, color.g), max(color.b, 0.001));
    color *= max(brightness - _Threshold, 0) / brightness;
#endif
    return float4(color, 1);
}
