struct VS_INPUT {
float4 Position: POSITION;
};

float4x4 FullTransform: register(c0);

float4 CalcPosition(const VS_INPUT inp) {
return inp.Position;
}

float4 main(VS_INPUT inp): POSITION {
{
}
return mul(CalcPosition(inp), FullTransform);
}
