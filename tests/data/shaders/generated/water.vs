struct VS_INPUT {
float4 Position: POSITION;
float4 Normal: NORMAL;
float4 StreamUV0: TEXCOORD0;
float4 StreamBumpUV0: TEXCOORD1;
float4 Tangent0: TANGENT0;

float4 VColor0: COLOR0;
half4 PVLightmap0_0: TEXCOORD2;
};

struct VS_OUTPUT {
float4 Position: POSITION;
half3 Color0: COLOR0;
half4 Interp0: TEXCOORD0;
half4 Interp1: TEXCOORD1;
half4 Interp2: TEXCOORD2;
half4 Interp3: TEXCOORD3;
half4 Interp4: TEXCOORD4;
half4 Interp5: TEXCOORD5;
half4 Interp6: TEXCOORD6;
half3 Interp7: TEXCOORD7;
half3 Interp8: TEXCOORD8;
};

VS_OUTPUT setColorInterpolator0Func(VS_OUTPUT result, half3 val) {
result.Color0.xyz = (val);
return result;
}
#define setColorInterpolator0(val) result = setColorInterpolator0Func(result, val)
#define DISABLE_COLOR_INTERPOLATOR1 1
#define setColorInterpolator1(val)
#define DISABLE_INTERPOLATOR1D0 1
#define setInterpolator1D0(val)
VS_OUTPUT setInterpolator1D1Func(VS_OUTPUT result, half1 val) {
result.Interp2.w = (val);
return result;
}
#define setInterpolator1D1(val) result = setInterpolator1D1Func(result, val)
VS_OUTPUT setInterpolator1D2Func(VS_OUTPUT result, half1 val) {
result.Interp3.w = (val);
return result;
}
#define setInterpolator1D2(val) result = setInterpolator1D2Func(result, val)
VS_OUTPUT setInterpolator1D3Func(VS_OUTPUT result, half1 val) {
result.Interp4.w = (val);
return result;
}
#define setInterpolator1D3(val) result = setInterpolator1D3Func(result, val)
#define DISABLE_INTERPOLATOR2D0 1
#define setInterpolator2D0(val)
VS_OUTPUT setInterpolator2D1Func(VS_OUTPUT result, half2 val) {
result.Interp5.w = (val).x;
result.Interp6.w = (val).y;
return result;
}
#define setInterpolator2D1(val) result = setInterpolator2D1Func(result, val)
VS_OUTPUT setInterpolator3D0Func(VS_OUTPUT result, half3 val) {
result.Interp2.xyz = (val);
return result;
}
#define setInterpolator3D0(val) result = setInterpolator3D0Func(result, val)
#define DISABLE_INTERPOLATOR3D1 1
#define setInterpolator3D1(val)
#define DISABLE_INTERPOLATOR3D2 1
#define setInterpolator3D2(val)
VS_OUTPUT setInterpolator3D3Func(VS_OUTPUT result, half3 val) {
result.Interp3.xyz = (val);
return result;
}
#define setInterpolator3D3(val) result = setInterpolator3D3Func(result, val)
VS_OUTPUT setInterpolator3D4Func(VS_OUTPUT result, half3 val) {
result.Interp4.xyz = (val);
return result;
}
#define setInterpolator3D4(val) result = setInterpolator3D4Func(result, val)
#define DISABLE_INTERPOLATOR3D5 1
#define setInterpolator3D5(val)
VS_OUTPUT setInterpolator3D6Func(VS_OUTPUT result, half3 val) {
result.Interp5.xyz = (val);
return result;
}
#define setInterpolator3D6(val) result = setInterpolator3D6Func(result, val)
VS_OUTPUT setInterpolator3D7Func(VS_OUTPUT result, half3 val) {
result.Interp6.xyz = (val);
return result;
}
#define setInterpolator3D7(val) result = setInterpolator3D7Func(result, val)
VS_OUTPUT setInterpolator3D8Func(VS_OUTPUT result, half3 val) {
result.Interp7.xyz = (val);
return result;
}
#define setInterpolator3D8(val) result = setInterpolator3D8Func(result, val)
VS_OUTPUT setInterpolator3D9Func(VS_OUTPUT result, half3 val) {
result.Interp8.xyz = (val);
return result;
}
#define setInterpolator3D9(val) result = setInterpolator3D9Func(result, val)
VS_OUTPUT setInterpolator4D0Func(VS_OUTPUT result, half4 val) {
result.Interp0.xyzw = (val);
return result;
}
#define setInterpolator4D0(val) result = setInterpolator4D0Func(result, val)
VS_OUTPUT setInterpolator4D1Func(VS_OUTPUT result, half4 val) {
result.Interp1.xyzw = (val);
return result;
}
#define setInterpolator4D1(val) result = setInterpolator4D1Func(result, val)
const float4x3 InvWorldTransform;
const float4x3 WorldTransform;
const float4x3 WorldViewTransform;
const float4x4 FullTransform;
const float4 CameraPosition;
const float FloatValue0;
const float FloatValue1;
const float FloatValue2;
const float FloatValue3;
const float FloatValue4;
const float FloatValue5;
const float FloatValue6;
const float FloatValue7;
half3 PVLightmapColor0;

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
#define input3 output3
#define input4 output4
#define input5 output5
#define input6 output6
#define input7 output7
#define input8 output8
#define input9 output9
#define input10 output10
#define input11 output11
#define input12 output12
#define input13 output13
#define input14 output14
#define input15 output15
#define input16 output16
#define input17 output17


float4 CalcPosition(const VS_INPUT inp) {
return inp.Position;
}

half3 PrecalcNormal(const VS_INPUT inp) {
return inp.Normal * 2 - 1;
}
half3 CalcNormal(const VS_INPUT inp) {
float3 output16 = PrecalcNormal(inp);
setColorInterpolator1(output16);
float3 output17;
{
float time = FloatValue6;
float radius = FloatValue5;
float alpha = inp.StreamUV0.x;
float beta = inp.StreamUV0.y;
float du = 0, dv = 0;
float a, lalpha, lbeta, walpha, wbeta;
a = FloatValue7 / 1.5f;
lalpha = 5 / radius;
lbeta = 5 / radius;
walpha = 2;
wbeta = 2;
du += -2 * a * lalpha * sin(2 * lalpha * alpha + walpha * time) * sin(lbeta * beta + wbeta * time);
dv += a * lbeta * cos(2 * lalpha * alpha + walpha * time) * cos(lbeta * beta + wbeta * time);
a = FloatValue7;
lalpha = 3 / radius;
lbeta = 3 / radius;
walpha = 1;
wbeta = 1;
du += -2 * a * lalpha * sin(2 * lalpha * alpha + walpha * time) * sin(lbeta * beta + wbeta * time);
dv += a * lbeta * cos(2 * lalpha * alpha + walpha * time) * cos(lbeta * beta + wbeta * time);
float3 basis1 = normalize(cross(input16, float3(0, 1, 0)));
float3 basis2 = cross(input16, basis1);
output17 = normalize(input16 + basis1 * du + basis2 * dv);
}
return input17;
}

half3 CalcTangent(half3 val) {
return val * 2 - 1;
}

half4 AmbientColor;
half4 LightDirectionOrPosition[2];
half4 LightColor[2];
static const int TotalLights = 3;

float3 FogDir;
bool FogRelative;

VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT result;
#line 1 "/home/user/data/cfg.effect_\debug.sh"
result.Color0 = 0;
result.Interp0 = 0;
result.Interp1 = 0;
result.Interp2 = 0;
result.Interp3 = 0;
result.Interp4 = 0;
result.Interp5 = 0;
result.Interp6 = 0;
result.Interp7 = 0;
result.Interp8 = 0;
{
}
float4 position = CalcPosition(inp);
float3 ivector = position.xyz - CameraPosition;
float3 normal = CalcNormal(inp);
float3 rvector = mul(reflect(normalize(ivector), normal), (float3x3)WorldTransform);
result.Position = mul(position, FullTransform);
setInterpolator3D6(ivector);
setInterpolator3D7(mul(ivector, (float3x3)WorldTransform));
setInterpolator3D8(normal);
setInterpolator3D9(mul(normal, (float3x3)WorldTransform));
#ifndef DISABLE_INTERPOLATOR4D0
{ half2 coord = half2((result.Position.x + (1 + 0.5 / 1024) * result.Position.w) / 2, ((1 + 0.5 / 1024) * result.Position.w - result.Position.y) / 2);
setInterpolator4D0(half4(coord.x, coord.y, result.Position.w, result.Position.w)); }
#endif
#ifndef DISABLE_INTERPOLATOR4D1
{
half k = 0.5f / (0.5f + SRGrow);
half2 coord = half2((result.Position.x * k + result.Position.w) / 2, (result.Position.w - result.Position.y * k) / 2);
setInterpolator4D1(half4(coord.x, coord.y, result.Position.w, result.Position.w));
}
#endif
half3 output0 = inp.VColor0;
setColorInterpolator0(output0);
{
half3 lit_color = 0;
half3 nlcolor = 0;
lit_color += AmbientColor;
half3 cnormal = normal;
for (int i = 0; i < 2; ++i) {
float3 dir = LightDirectionOrPosition[i].xyz - position * LightDirectionOrPosition[i].w;
half dist = length(dir);
dir /= dist;
float dprod = dot(cnormal, dir);
half attenuation = CalcAttenuation(dist, LightColor[i].a);
if (dprod > 0) {
half val = dprod;
nlcolor += (saturate(val)) * (LightColor[i].rgb * attenuation);
}
lit_color += max(LightColor[i].rgb * saturate(dprod) * attenuation, 0);
}
lit_color += sampleLightmapPV(inp.PVLightmap0_0) * PVLightmapColor0;
half3 r = input0 * lit_color;
setInterpolator3D0(r);
}
BumpUV output2;
{;
output2.coord_ = inp.StreamBumpUV0.xy;
output2.tangent_ = CalcTangent(inp.Tangent0.xyz);
output2.binormal_ = MakeBinormal(normal, half4(output2.tangent_, inp.Tangent0.w));
float3x3 TangentSpace;
TangentSpace._11_21_31 = output2.tangent_;
TangentSpace._12_22_32 = output2.binormal_;
TangentSpace._13_23_33 = normal;
output2.wtangent_ = mul(output2.tangent_, (float3x3)WorldTransform);
output2.wbinormal_ = mul(output2.binormal_, (float3x3)WorldTransform);
output2.camera_ = mul(CameraPosition.xyz - position.xyz, TangentSpace);
setInterpolator3D1(output2.tangent_);
setInterpolator3D2(output2.binormal_);
setInterpolator3D3(output2.wtangent_);
setInterpolator3D4(output2.wbinormal_);
setInterpolator3D5(output2.camera_);
};
BumpUV output3 = input2;
output3.coord_ *= FloatValue0;
setInterpolator2D1(output3.coord_);
half output13;
{
half val = (mul(position, WorldViewTransform).z - FloatValue3) / (FloatValue4 - FloatValue3);
output13 = val;
setInterpolator1D0(val);
}
half output14 = 1 - saturate(input13);
setInterpolator1D1(output14);
half output15;
{
half val = input14;
output15 = (smoothstep(0, 1, val));
}
setInterpolator1D2(output15);
#ifndef DISABLE_INTERPOLATOR1D3
{
float3 dir = mul(position, WorldTransform);
if (FogRelative) dir -= CameraPosition;
setInterpolator1D3(dot(dir, FogDir));
}
#endif
setInterpolator2D0(inp.StreamBumpUV0);
return result;
}