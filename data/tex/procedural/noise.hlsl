// A number for each crossing of a grid that repeats after `period` lines.
float4 crossing(float2 at, float period) {
    at -= floor(at / period) * period;
    return frac(sin(dot(at, float2(127.1, 311.7)) + float4(0, 1.7, 3.1, 4.9)) * 43758.5453);
}

float4 clouds(float2 place, float period) {
    float2 at = place * period, corner = floor(at), within = at - corner;
    within *= within * (3 - 2 * within);
    float4 top = lerp(crossing(corner, period), crossing(corner + float2(1, 0), period), within.x);
    float4 bottom = lerp(crossing(corner + float2(0, 1), period), crossing(corner + float2(1, 1), period), within.x);
    return lerp(top, bottom, within.y);
}

// Clouds, and smaller ones in them.
float4 main(float2 place : POSITION) : COLOR {
    return (clouds(place, 4) * 8 + clouds(place, 8) * 4 + clouds(place, 16) * 2 + clouds(place, 32)) / 15;
}
