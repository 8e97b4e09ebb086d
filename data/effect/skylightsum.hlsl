// The second step in measuring the light of the sky: adds up all 32 x 32 blocks.
sampler Blocks : register(s0);
float2 Texel : register(c0);

// The place is that of the first texel.
float4 main(float2 place : TEXCOORD0) : COLOR {
    float3 sum = 0;
    for (int y = 0; y < 32; ++y) {
        for (int x = 0; x < 32; ++x) sum += tex2D(Blocks, place + float2(x, y) * Texel).rgb;
    }
    return float4(sum, 1);
}
