struct VS_INPUT {
float4 Position: POSITION;
float4 Normal: NORMAL;
float4 StreamUV0: TEXCOORD0;
};
struct VS_OUTPUT {
float4 Position: POSITION;
half3 Color0: COLOR0;
half4 Interp0: TEXCOORD0;
half3 Interp1: TEXCOORD1;
half2 Interp2: TEXCOORD2;
};
VS_OUTPUT setColorInterpolator0Func(VS_OUTPUT result, half3 val) {
result.Color0.xyz = (val);
return result;
}
#define setColorInterpolator0(val) result = setColorInterpolator0Func(result, val)
VS_OUTPUT setInterpolator2D0Func(VS_OUTPUT result, half2 val) {
result.Interp2.xy = (val);
return result;
}
#define setInterpolator2D0(val) result = setInterpolator2D0Func(result, val)
VS_OUTPUT setInterpolator3D0Func(VS_OUTPUT result, half3 val) {
result.Interp1.xyz = (val);
return result;
}
#define setInterpolator3D0(val) result = setInterpolator3D0Func(result, val)
VS_OUTPUT setInterpolator4D0Func(VS_OUTPUT result, half4 val) {
result.Interp0.xyzw = (val);
return result;
}
#define setInterpolator4D0(val) result = setInterpolator4D0Func(result, val)
#define DISABLE_INTERPOLATOR4D1 1
#define setInterpolator4D1(val)
const float4x3 InvWorldTransform;
const float4x3 WorldTransform;
const float4x3 WorldViewTransform;
const float4x4 FullTransform;
const float4 CameraPosition;
struct BumpUV {
half2 coord_;
half3 tangent_, binormal_;
half3 wtangent_, wbinormal_;
half3 camera_;
};
half2 bx2(half2 val) { return val * 2 - 1; }
half3 bx2(half3 val) { return val * 2 - 1; }
half3 sampleLightmap(sampler s, half2 coord) {
#ifdef hdr_enabled
half4 c = tex2D(s, coord);
return c.rgb * (half)pow(1.0273h, (half)(c.a * 255.0h));
#else
return tex2D(s, coord).rgb * 2;
#endif
}
half3 sampleLightmapPV(half4 val) {
#ifdef hdr_enabled
return val.rgb * (half)pow(1.0273h, (half)(val.a * 255.0h));
#else
return val.rgb * 2;
#endif
}
half3 sampleLightmapBiased(sampler s, half2 coord) {
#ifdef hdr_enabled
half4 c = tex2D(s, coord);
return bx2(c.rgb) * (half)pow(1.0273h, (half)(c.a * 255.0h));
#else
return bx2((half3)tex2D(s, coord).rgb) * 2;
#endif
}
half3 sampleLightmapBiasedPV(half4 val) {
#ifdef hdr_enabled
return bx2(val.rgb) * (half)pow(1.0273h, (half)(val.a * 255.0h));
#else
return bx2(val.rgb) * 2;
#endif
}
half3 sampleNormalMap(sampler s, half2 coord) {
half4 c = tex2D(s, coord);
half2 xy = bx2(half2(c.a, c.g));
return half3(xy.x, xy.y, sqrt(1.0h - saturate(dot(xy, xy))));
}
half3 MakeBinormal(half3 norm, half4 tangent) {
return cross(norm, tangent.xyz) * (1 - tangent.w * 2);
}
half CalcAttenuation(half dist, half atten) {
return 1 / (1 + dist * dist * atten);
}
static const float LightingScale = 1.0f;
static const float SRGrow = 0.1f;
static const float SRScale = 1 / (1 + 2 * SRGrow);
#define input0 output0
#define input1 output1
#define input2 output2
float4 CalcPosition(const VS_INPUT inp) {
return inp.Position;
}
half3 CalcNormal(const VS_INPUT inp) {
return inp.Normal * 2 - 1;
}
half3 CalcTangent(half3 val) {
return val * 2 - 1;
}
half4 AmbientColor;
half4 LightDirectionOrPosition[1];
half4 LightColor[1];
static const int TotalLights = 1;
float3 FogScale;
VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT result;
#line 1 "/data/cfg.effect_\debug.sh"
result.Color0 = 0;
result.Interp0 = 0;
result.Interp1 = 0;
result.Interp2 = 0;
{
}
float4 position = CalcPosition(inp);
float3 ivector = position.xyz - CameraPosition;
float3 normal = CalcNormal(inp);
float3 rvector = mul(reflect(normalize(ivector), normal), (float3x3)WorldTransform);
result.Position = mul(position, FullTransform);
#ifndef DISABLE_INTERPOLATOR4D0
{ half2 coord = half2((result.Position.x + (1 + 0.5 / 1024) * result.Position.w) / 2, ((1 + 0.5 / 1024) * result.Position.w - result.Position.y) / 2);
setInterpolator4D0(half4(coord.x, coord.y, result.Position.w, result.Position.w)); }
#endif
half2 output0 = inp.StreamUV0.xy;
{
half3 lit_color = 0;
half3 nlcolor = 0;
lit_color += AmbientColor;
half3 cnormal = normal;
for (int i = 0; i < 1; ++i) {
float3 dir = LightDirectionOrPosition[i].xyz - position * LightDirectionOrPosition[i].w;
half dist = length(dir);
dir /= dist;
float dprod = dot(cnormal, dir);
half attenuation = CalcAttenuation(dist, LightColor[i].a);
{
half val = dprod;
nlcolor += (val) * (LightColor[i].rgb * attenuation);
}
lit_color += max(LightColor[i].rgb * saturate(dprod) * attenuation, 0);
}
setColorInterpolator0(lit_color);
}
setInterpolator3D0(mul(position - CameraPosition, WorldTransform) * FogScale);
setInterpolator2D0(inp.StreamUV0);
return result;
}
