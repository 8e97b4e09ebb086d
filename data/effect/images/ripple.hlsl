#ImageCount 1
#FloatCount 3
// IMAGE0 as in moving water: waves of the height FLOAT0 and the length FLOAT1, both as a part of the image, that have
// gone on by FLOAT2 of their length.
half2 wave = sin((IMAGECOORD0.yx / FLOAT1 + FLOAT2) * 6.2831853);
OUTPUT0 = tex2D(IMAGE0, IMAGECOORD0 + wave * FLOAT0);
