// Lights by a list of lamps, as fixed-function hardware did.
struct Lamp {
    float4 position;  // w is 0 for the sun
    float3 color;
    float range;
};

float4x4 World, View, Projection;
float3x3 NormalMatrix;
Lamp Lamps[3];
float4 MaterialDiffuse = float4(1, 1, 1, 1), MaterialAmbient = float4(0.1, 0.1, 0.1, 1);
float3 EyePosition;
float FogStart, FogEnd = 100;

struct VS_INPUT {
    float4 Pos : POSITION;
    float3 Normal : NORMAL;
    float2 Tex : TEXCOORD0;
};
struct VS_OUTPUT {
    float4 Pos : POSITION;
    float4 Diffuse : COLOR0;
    float2 Tex : TEXCOORD0;
    float Fog : FOG;
};

float3 light(Lamp lamp, float3 position, float3 normal) {
    float3 way = lamp.position.xyz - position * lamp.position.w;
    float distance_ = length(way);
    float fade = lamp.position.w == 0 ? 1 : saturate(1 - distance_ / lamp.range);
    return lamp.color * max(0, dot(normal, way / distance_)) * fade;
}

VS_OUTPUT main(VS_INPUT i) {
    VS_OUTPUT o = (VS_OUTPUT)0;
    float4 world = mul(i.Pos, World);
    o.Pos = mul(mul(world, View), Projection);
    float3 normal = normalize(mul(i.Normal, NormalMatrix));
    float3 sum = MaterialAmbient.rgb;
    for (int n = 0; n < 3; n++) sum += light(Lamps[n], world.xyz, normal) * MaterialDiffuse.rgb;
    o.Diffuse = float4(sum, MaterialDiffuse.a);
    o.Tex = i.Tex;
    o.Fog = saturate((FogEnd - distance(world.xyz, EyePosition)) / (FogEnd - FogStart));
    return o;
}
