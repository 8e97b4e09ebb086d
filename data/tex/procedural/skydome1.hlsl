// The view along the normal. A texel counts as much as it covers of the sphere, times the cosine of its angle to the
// normal.
float4 main(float2 place : POSITION) : COLOR {
    float2 at = place * 2 - 1;
    float squared = dot(at, at) + 1;  // the distance
    return 1 / (squared * squared);
}
