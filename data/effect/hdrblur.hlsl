// Spreads light along one direction.
sampler Source : register(s0);
float Step : register(c0);  // from one texel to the next

static const int reach = 8;

float4 main(float2 place : TEXCOORD0) : COLOR {
    float3 sum = 0;
    float total = 0;
    for (int i = -reach; i <= reach; ++i) {
        float2 there = place;
        there.ALONG += i * Step;
        float weight = exp(-i * i / 24.0);
        sum += tex2D(Source, there).rgb * weight;
        total += weight;
    }
    return float4(sum / total, 1);
}
