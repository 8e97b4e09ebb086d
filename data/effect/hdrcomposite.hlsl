// Puts the spread light over the scene, and brings any brightness into what a display can show.
sampler Scene : register(s0);
sampler Bloom : register(s1);

float _Exposure = 1;
float _Bloom = 0.6;

// Up to here colours stay what they are. Brighter ones come closer and closer to the limit, so that they still differ.
static const float shoulder = 0.7;
// How soon a colour that is too bright fades to white, as it does for the eye.
static const float fading = 0.15;

float4 main(float2 place : TEXCOORD0, float2 bloomPlace : TEXCOORD1) : COLOR {
    float3 color = (tex2D(Scene, place).rgb + tex2D(Bloom, bloomPlace).rgb * _Bloom) * _Exposure;
    // All channels by the same factor: each for itself would turn orange light yellow.
    float brightness = max(max(color.r, color.g), max(color.b, 0.0001));
    float beyond = max(brightness - shoulder, 0) / (1 - shoulder);
    float shown = min(brightness, shoulder) + (1 - shoulder) * (1 - exp(-beyond));
    float white = 1 - 1 / (1 + fading * (brightness - shown));
    return float4(lerp(color * shown / brightness, shown, white), 1);
}
