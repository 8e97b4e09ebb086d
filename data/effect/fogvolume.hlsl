// Adds the fog that a ray has met inside a volume, in proportion to its way from front to back.
sampler Depths : register(s0);  // the back's depth in two channels, whole part and fraction, then the front's
float4 Fog : register(c0);      // the colour with its density, and what the depth counts

float4 main(float2 place : TEXCOORD0) : COLOR {
    // The channel of a fraction holds 32 times what that of the whole part would.
    float way = dot(tex2D(Depths, place), float4(32, 1, -32, -1));
    return float4(Fog.rgb * max(way, 0) * Fog.w, 0);
}
