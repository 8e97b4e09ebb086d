// A whole effect file: objects and techniques stand beside the functions.
Texture Skin < string ResourceName = "skin.dds"; >;
sampler2D SkinSampler = sampler_state { Texture = <Skin>; MinFilter = Linear; AddressU = Wrap; };

float4x4 ViewProjection : VIEWPROJECTION;
float4x3 Bones[26] : WORLDMATRIXARRAY;
float3 LightDirection : DIRECTION < string UIName = "Sun"; > = { 0, 0, -1 };
int CurrentBones = 2;

struct VS_INPUT
{
    float4 Pos : POSITION;
    float4 Weights : BLENDWEIGHT;
    float4 Indices : BLENDINDICES;
    float3 Normal : NORMAL;
    float3 Tex0 : TEXCOORD0;
};

struct VS_OUTPUT
{
    float4 Pos : POSITION;
    float4 Diffuse : COLOR;
    float2 Tex0 : TEXCOORD0;
};

float3 Light(float3 normal, float ambient = 0.25f);

void Move(float4 pos, float3 normal, float4x3 bone, float weight, inout float3 toPos, inout float3 toNormal)
{
    float3 moved, turned;
    float3x2(moved, turned) = float3x2(mul(pos, bone), mul(normal, (float3x3)bone));
    toPos += moved * weight;
    toNormal += turned * weight;
}

VS_OUTPUT Skinned(VS_INPUT i, uniform int NumBones)
{
    VS_OUTPUT o;
    float3 pos = 0, normal = 0;
    float last = 1;
    int indices[4] = (int[4])D3DCOLORtoUBYTE4(i.Indices);
    float weights[4] = (float[4])i.Weights;
    for (int bone = 0; bone < NumBones - 1; bone++)
    {
        last -= weights[bone];
        Move(i.Pos, i.Normal, Bones[indices[bone]], weights[bone], pos, normal);
    }
    Move(i.Pos, i.Normal, Bones[indices[NumBones - 1]], last, pos, normal);
    o.Pos = mul(float4(pos, 1), ViewProjection);
    o.Diffuse = float4(Light(normalize(normal)), 1);
    o.Tex0 = i.Tex0.xy;
    return o;
}

float3 Light(float3 normal, float ambient)
{
    return ambient + max(0, dot(normal, -LightDirection));
}

float4 Textured(float4 diffuse : COLOR, float2 uv : TEXCOORD0) : COLOR
{
    return tex2D(SkinSampler, uv) * diffuse;
}

VS_OUTPUT main(VS_INPUT i) { return Skinned(i, 2); }

VertexShader Shaders[2] = { compile vs_1_1 Skinned(1), compile vs_1_1 Skinned(2) };

technique Plain
{
    pass P0
    {
        VertexShader = (Shaders[CurrentBones]);
        PixelShader = compile ps_2_0 Textured();
    }
}
