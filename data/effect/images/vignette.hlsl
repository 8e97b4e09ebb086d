#InputCount 1
#ImageCount 1
#FloatCount 2
#ColorCount 1
// Fades to COLOR0 towards the corners of IMAGE0, which something in the graph must show. The middle is clear up to the
// distance FLOAT0, and all is faded at FLOAT1; the corners are at 1.
half2 away = (IMAGECOORD0 - 0.5) * sqrt(2.0);
half fade = smoothstep(FLOAT0, FLOAT1, length(away));
OUTPUT0 = half4(lerp(INPUT0.rgb, COLOR0, fade), INPUT0.a);
