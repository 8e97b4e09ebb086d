// Softens the edges of shadows along one direction, but never across the edge of an object: only what lies at about the
// same depth counts. Shadows are as soft in the distance as they are close by, so they take fewer pixels there.
sampler Shadows : register(s0);
sampler Depth : register(s1);
float2 Texel : register(c0);

static const int reach = 5;
static const float softness = 12;    // texels between two reads, at depth 1
static const float tolerance = 0.04;  // of the depth

float4 main(float2 place : TEXCOORD0) : COLOR {
    float depth = tex2D(Depth, place).r;
    float2 step = 0;
    step.ALONG = Texel.ALONG * clamp(softness / depth, 1, 3);
    float4 sum = 0;
    float total = 0;
    for (int i = -reach; i <= reach; ++i) {
        float2 there = place + i * step;
        float apart = abs(tex2D(Depth, there).r - depth) / (depth * tolerance);
        float weight = exp(-i * i / 12.0) * saturate(1.5 - apart);
        sum += tex2D(Shadows, there) * weight;
        total += weight;
    }
    return sum / total;
}
