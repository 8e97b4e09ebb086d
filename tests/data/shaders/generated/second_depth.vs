struct VS_INPUT {
float4 Position: POSITION;
};

struct VS_OUTPUT {
float4 Position: POSITION;
float4 Depth: TEXCOORD0;
float2 Coord: TEXCOORD1;
};

float4x3 CoordTransform: register(c0);
float4 CoordOffset: register(c3);
float InvMaxDist: register(c4);

float4 CalcPosition(const VS_INPUT inp) {
return inp.Position;
}

VS_OUTPUT main(VS_INPUT inp) {
VS_OUTPUT result;
{
}
result.Position.xyz = mul(CalcPosition(inp), CoordTransform);
result.Coord = result.Position.xy * CoordOffset.xy + CoordOffset.zw;
result.Depth.xyzw = result.Position.z;
result.Position.z *= InvMaxDist;
result.Position.w = 1;
return result;
}
