// Bends a mesh by up to four bones, with matrices.
#define MAX_BONES 26
float4x3 Bones[MAX_BONES] : register(c20);
float4x4 ViewProjection : register(c0);
float3 SunDirection : register(c4);
int BonesPerVertex = 4;

struct Vertex {
    float4 position : POSITION;
    float4 weights : BLENDWEIGHT;
    float4 indices : BLENDINDICES;
    float3 normal : NORMAL;
    float3 uv : TEXCOORD0;
};

void main(Vertex v, out float4 position : POSITION, out float2 uv : TEXCOORD0, out float4 color : COLOR0)
{
    int4 indices = D3DCOLORtoUBYTE4(v.indices);
    float weights[4] = (float[4])v.weights;
    int bones[4] = (int[4])indices;
    float3 place = 0, normal = 0;
    float last = 0;
    for (int i = 0; i < 3; i++) {
        last += weights[i];
        place += mul(v.position, Bones[bones[i]]) * weights[i];
        normal += mul(v.normal, (float3x3)Bones[bones[i]]) * weights[i];
    }
    last = 1 - last;
    place += mul(v.position, Bones[bones[3]]) * last;
    normal += mul(v.normal, (float3x3)Bones[bones[3]]) * last;
    position = mul(float4(place, 1), ViewProjection);
    color = saturate(dot(normalize(normal), SunDirection));
    uv = v.uv.xy;
}
