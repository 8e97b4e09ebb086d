// A water surface: four waves that run in different directions.
uniform float4x4 worldViewProj;
uniform float4 waveSpeed, waveHeight, waveDirX, waveDirY;
uniform float time;

void main(in float4 pos : POSITION, in float2 tex0 : TEXCOORD0,
          out float4 oPos : POSITION, out float2 oTex : TEXCOORD0, out float3 oNormal : TEXCOORD1)
{
    float4 phase = waveDirX * pos.x + waveDirY * pos.z + waveSpeed * time;
    float4 s, c;
    sincos(phase, s, c);
    pos.y += dot(s, waveHeight);
    float4 slope = c * waveHeight;
    oNormal = normalize(float3(-dot(slope, waveDirX), 1, -dot(slope, waveDirY)));
    oPos = mul(pos, worldViewProj);
    oTex = tex0 + oNormal.xz * 0.05f;
}
