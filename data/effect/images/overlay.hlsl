#InputCount 2
#FloatCount 1
// Lays the light and the shade of INPUT1 over INPUT0: its middle grey changes nothing. FLOAT0 is how much, from 0 to 1.
half3 darker = 2 * INPUT0.rgb * INPUT1.rgb;
half3 brighter = 1 - 2 * (1 - INPUT0.rgb) * (1 - INPUT1.rgb);
half3 laid = lerp(darker, brighter, step(0.5, INPUT0.rgb));
OUTPUT0 = half4(lerp(INPUT0.rgb, laid, FLOAT0), INPUT0.a);
