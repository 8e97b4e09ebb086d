#InputCount 1
#FloatCount 3
// Stretches the brightness between FLOAT0 and FLOAT1 to all that there is. FLOAT2 bends the middle: above 1 it gets
// darker, below 1 brighter.
half3 level = saturate((INPUT0.rgb - FLOAT0) / (FLOAT1 - FLOAT0));
OUTPUT0 = half4(pow(level, FLOAT2), INPUT0.a);
