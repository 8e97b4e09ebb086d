struct VS_INPUT {
float4 Position: POSITION;
int4 BlendIndices: BLENDINDICES;
float4 BlendWeights: BLENDWEIGHT;
};

float4x4 FullTransform: register(c0);
float4 TransformProviderScaleMI;
row_major float2x4 TransformProviderBones[100];
static float2x4 TransformProviderDQ;
static float3 TransformProviderTrans;
float3 TransformProviderTransformVector(float3 v)
{
	return v - 2*cross(TransformProviderDQ[0].xyz, cross(v, TransformProviderDQ[0].xyz) + TransformProviderDQ[0].w*v);
}

float4 CalcPosition(const VS_INPUT inp) {
return float4((TransformProviderTransformVector(inp.Position.xyz) + TransformProviderTrans) * TransformProviderScaleMI.xyz, 1);
}

float4 main(VS_INPUT inp): POSITION {
{
float2x4 pq = TransformProviderBones[inp.BlendIndices[0]];
TransformProviderDQ = pq * inp.BlendWeights[0];
//#ifdef profile_vs_3_0
//[loop]for (int i = 1; i < 4 && inp.BlendWeights[i] > 0; ++i) {
//#else
for (int i = 1; i < 4; ++i) {
//#endif
	float2x4 q = TransformProviderBones[inp.BlendIndices[i]];
	float w = inp.BlendWeights[i];
	if (dot(pq[0], q[0]) < 0)
		w = -w;
	TransformProviderDQ += q * w;
}
TransformProviderDQ /= length(TransformProviderDQ[0]);
TransformProviderTrans = 2*(TransformProviderDQ[0].w*TransformProviderDQ[1].xyz - TransformProviderDQ[1].w*TransformProviderDQ[0].xyz - cross(TransformProviderDQ[0].xyz, TransformProviderDQ[1].xyz));
}
return mul(CalcPosition(inp), FullTransform);
}
