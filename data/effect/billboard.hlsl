// Spans a quad around a point. The vertices are nothing but its corners, -1 or 1 in both directions.
float4 Center : register(c0);
float4x4 ViewProjection : register(c1);
float4 Right : register(c5);  // half the width
float4 Up : register(c6);     // half the height

struct Output {
    float4 position : POSITION;
    float2 texel : TEXCOORD0;
};

Output main(float2 corner : TEXCOORD0) {
    Output result;
    result.position = mul(Center + corner.x * Right + corner.y * Up, ViewProjection);
    result.texel = float2(0.5 + 0.5 * corner.x, 0.5 - 0.5 * corner.y);
    return result;
}
