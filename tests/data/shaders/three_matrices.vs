// The way of tutorials: the matrices meet in the shader.
float4x4 World : WORLD;
float4x4 View : VIEW;
float4x4 Projection : PROJECTION;

struct VS_OUTPUT {
    float4 Position : POSITION;
    float3 Normal : TEXCOORD0;
};

VS_OUTPUT main(float4 Position : POSITION, float3 Normal : NORMAL) {
    VS_OUTPUT Output;
    float4x4 WorldView = mul(World, View);
    float4x4 WorldViewProjection = mul(WorldView, Projection);
    Output.Position = mul(Position, WorldViewProjection);
    Output.Normal = mul(Normal, (float3x3)World);
    return Output;
}
