// Four bones make one matrix, and that moves the vertex.
#define MaxBones 58
float4x3 Bones[MaxBones];
float4x4 ViewProjection;

void main(float4 inPos : POSITION, float4 inWeights : BLENDWEIGHT0, int4 inBones : BLENDINDICES0,
          out float4 outPos : POSITION) {
    float4x3 skin = 0;
    for (int i = 0; i < 4; i++) skin += Bones[inBones[i]] * inWeights[i];
    outPos = mul(float4(mul(inPos, skin), 1), ViewProjection);
}
