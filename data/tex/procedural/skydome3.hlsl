// The view to the right: the normal lies beyond the left border, and the other half looks into the surface.
float4 main(float2 place : POSITION) : COLOR {
    float2 at = place * 2 - 1;
    float squared = dot(at, at) + 1;  // the distance
    return max(-at.x, 0) / (squared * squared);
}
