// Adds the fog that a ray has met inside a volume, in proportion to its way from front to back.
sampler Depths : register(s0);  // whole part and fraction of the back's depth, then of the front's
float4 Fog : register(c0);      // the colour with its density, and what a step of depth counts

float4 main(float2 place : TEXCOORD0) : COLOR {
    // Fractions are stored with 32 steps, in eighths of what the whole parts count.
    float way = dot(tex2D(Depths, place), float4(32, 1, -32, -1));
    return float4(Fog.rgb * max(way, 0) * Fog.w, 0);
}
