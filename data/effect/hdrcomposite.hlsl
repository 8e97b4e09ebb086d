// Puts the spread light over the scene, and brings any brightness into what a display can show.
sampler Scene : register(s0);
sampler Bloom : register(s1);

float _Exposure = 1;
float _Bloom = 0.6;

// Up to here colours stay what they are. Brighter ones come closer and closer to white, so that they still differ.
static const float shoulder = 0.7;

float4 main(float2 place : TEXCOORD0, float2 bloomPlace : TEXCOORD1) : COLOR {
    float3 color = (tex2D(Scene, place).rgb + tex2D(Bloom, bloomPlace).rgb * _Bloom) * _Exposure;
    float3 beyond = max(color - shoulder, 0) / (1 - shoulder);
    return float4(min(color, shoulder) + (1 - shoulder) * (1 - exp(-beyond)), 1);
}
