// The first step in measuring the light of the sky: sums blocks of 4 x 4 texels, each as much as its direction counts.
sampler Sky : register(s0);
sampler Weights : register(s1);
float2 Texel : register(c0);

// The place is that of the first texel.
float4 main(float2 place : TEXCOORD0) : COLOR {
    float3 sum = 0;
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 4; ++x) {
            float2 there = place + float2(x, y) * Texel;
            sum += tex2D(Sky, there).rgb * tex2D(Weights, there).r;
        }
    }
    return float4(sum, 1);
}
