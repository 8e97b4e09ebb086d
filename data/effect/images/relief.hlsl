#InputCount 1
#ImageCount 1
#FloatCount 4
#ColorCount 2
// INPUT0 as the colour of a surface with the normal map IMAGE0, under a lamp. It hangs over the place FLOAT0, FLOAT1 in
// the height FLOAT2, all as a part of the image. COLOR0 is its light, COLOR1 what comes from everywhere. FLOAT3 is the
// gloss, from 0 to 1.
half4 stored = tex2D(IMAGE0, IMAGECOORD0);
half3 normal = half3(stored.a, stored.g, 0.5) * 2 - 1;
normal.z = sqrt(saturate(1 - dot(normal.xy, normal.xy)));
half3 lamp = normalize(half3(half2(FLOAT0, FLOAT1) - IMAGECOORD0, FLOAT2));
half shine = pow(saturate(dot(normal, normalize(lamp + half3(0, 0, 1)))), 60);
half3 light = COLOR1 + COLOR0 * saturate(dot(normal, lamp));
OUTPUT0 = half4(INPUT0.rgb * light + COLOR0 * shine * FLOAT3, INPUT0.a);
