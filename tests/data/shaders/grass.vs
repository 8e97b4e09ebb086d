// Blades of grass that turn to the viewer and bend in the wind.
float4x4 mViewProj : VIEWPROJECTION;
float4 vWind : register(c10) = {1, 0, 0, 0.5};  // direction, strength
float3 vRight, vUp;
bool bWind = true;

struct IN { float3 root : POSITION0; float2 corner : TEXCOORD0; float4 tint : COLOR0; };
struct OUT { float4 pos : POSITION; float2 uv : TEXCOORD0; float4 tint : COLOR0; };

OUT main(IN v) {
    OUT o;
    float3 p = v.root + vRight * (v.corner.x - 0.5) + vUp * (1 - v.corner.y);
    if (bWind && v.corner.y < 0.5) {
        float sway = sin(dot(v.root, 1)) * vWind.w;
        p += vWind.xyz * sway;
    }
    o.pos = mul(float4(p, 1), mViewProj);
    o.uv = v.corner;
    o.tint = v.tint * lerp(0.6, 1, 1 - v.corner.y);
    return o;
}
