struct VS_INPUT {
float4 Position: POSITION;
};

struct VS_OUTPUT {
float4 Position: POSITION;
float4 Depth: TEXCOORD0;
};

float4x4 FullTransform: register(c0);
float4 ZTransform: register(c4);

float4 CalcPosition(const VS_INPUT inp) {
return inp.Position;
}

VS_OUTPUT main(VS_INPUT inp) {
VS_OUTPUT result;
{
}
float4 pos = CalcPosition(inp);
result.Position = mul(pos, FullTransform);
result.Depth.xyzw = dot(pos, ZTransform);
return result;
}
