struct VS_OUTPUT {
float4 Position: POSITION;
float2 TexCoord: TEXCOORD0;
float3 Color: TEXCOORD1;
};

struct VS_INPUT {
float4 Position: POSITION0;
float2 TexCoord: TEXCOORD0;
float3 Center: POSITION1;
float3 Color: COLOR0;
float Angle: TEXCOORD2;
};

float4x4 FullTransform: register(c0);
float3 Ambient: register(c4);
float3 CameraPosition;
float3 AnimDirection: register(c10);

float3 CalcPosAnimator(const VS_INPUT inp, float3 pos) {
float angle = inp.Angle;
float sangle = angle;
float cangle = sqrt(1 - angle * angle);
float4 rotation = normalize(float4(AnimDirection * sangle, cangle));
float3 v2 = rotation * 2;float3 xv = rotation.x * v2;float3 wv = rotation.w * v2;float2 yv = rotation.y * float2(v2.y, v2.z);float zz = rotation.z * v2.z;float3x3 m;m._11 = 1.0f - (yv.x + zz);m._12 = xv.y - wv.z;m._13 = xv.z + wv.y;m._21 = xv.y + wv.z;m._22 = 1.0f - (xv.x + zz);m._23 = yv.y - wv.x;m._31 = xv.z - wv.y;m._32 = yv.y + wv.x;m._33 = 1.0f - (xv.x + yv.x);return mul(pos, m);
}

float3 CalcPosTransformer(const VS_INPUT inp, float3 pos) {
return pos.xyz;
}

VS_OUTPUT main(const VS_INPUT inp) {
VS_OUTPUT result;
float3 pos = CalcPosAnimator(inp, CalcPosTransformer(inp, inp.Position.xyz));
float4 position = float4(pos + inp.Center, inp.Position.w);
result.Position = mul(position, FullTransform);
result.TexCoord = inp.TexCoord;
result.Color = inp.Color + Ambient;
return result;
}
