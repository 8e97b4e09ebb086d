// Adds the fog that a ray has met inside a volume, in proportion to its way from front to back.
sampler Depths : register(s0);  // the back's depth in two channels, whole part and fraction, then the front's
float4 Fog : register(c0);      // the colour with its density, and the volume's extent in the view times 8

float4 main(float2 place : TEXCOORD0) : COLOR {
    // Depths count to 32 over the extent. The channel of the whole part holds 1 / 256 of it, that of the fraction 1 / 8:
    // together an eighth of the way.
    float way = dot(tex2D(Depths, place), float4(1, 1.0 / 32, -1, -1.0 / 32));
    return float4(Fog.rgb * max(way, 0) * Fog.w, 0);
}
