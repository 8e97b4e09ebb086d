#InputCount 1
#FloatCount 1
// Turns all colours around the greys by FLOAT0, in radians. A third of a turn makes green of red.
half3 grey = dot(INPUT0.rgb, 1.0 / 3.0);
half3 side = half3(INPUT0.b - INPUT0.g, INPUT0.r - INPUT0.b, INPUT0.g - INPUT0.r) / sqrt(3.0);
OUTPUT0 = half4(lerp(grey, INPUT0.rgb, cos(FLOAT0)) + side * sin(FLOAT0), INPUT0.a);
