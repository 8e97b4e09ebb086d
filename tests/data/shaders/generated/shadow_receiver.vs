struct VS_INPUT {
float4 Position: POSITION;
};

struct VSSG_OUTPUT {
float3 SGCoord0_0: TEXCOORD0;
float3 SGCoord0_1: TEXCOORD1;
float3 SGCoord0_2: TEXCOORD2;
float3 SGCoord0_3: TEXCOORD3;
};
struct VS_OUTPUT {
float4 Position: POSITION;
VSSG_OUTPUT SGOutput;
};

float4x4 FullTransform;

float4 CalcPosition(const VS_INPUT inp) {
return inp.Position;
}

float4x3 SGTransform_0;
float4x3 SGTransform_1;
float4x3 SGTransform_2;
float4x3 SGTransform_3;
void SetSGCoords(float4 Pos, out VSSG_OUTPUT result) {
result.SGCoord0_0 = mul(Pos, SGTransform_0);
result.SGCoord0_1 = mul(Pos, SGTransform_1);
result.SGCoord0_2 = mul(Pos, SGTransform_2);
result.SGCoord0_3 = mul(Pos, SGTransform_3);
}

VS_OUTPUT main(VS_INPUT inp) {
VS_OUTPUT result;
{
}
float4 pos = CalcPosition(inp);
result.Position = mul(pos, FullTransform);
SetSGCoords(pos, result.SGOutput);
return result;
}
