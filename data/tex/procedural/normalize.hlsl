float4 main(float3 direction : POSITION) : COLOR { return float4(normalize(direction) * 0.5 + 0.5, 1); }
