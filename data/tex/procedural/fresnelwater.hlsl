// What water reflects of the light, seen from the air.
float4 main(float2 place : POSITION) : COLOR { return 0.02 + 0.98 * pow(1 - place.x, 5); }
