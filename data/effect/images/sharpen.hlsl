#ImageCount 1
#FloatCount 3
// IMAGE0 with its edges stressed by FLOAT0; 1 is much. A texel is FLOAT1 wide and FLOAT2 high, as a part of the image.
half4 here = tex2D(IMAGE0, IMAGECOORD0);
half4 around = tex2D(IMAGE0, IMAGECOORD0 + half2(FLOAT1, 0)) + tex2D(IMAGE0, IMAGECOORD0 - half2(FLOAT1, 0)) +
               tex2D(IMAGE0, IMAGECOORD0 + half2(0, FLOAT2)) + tex2D(IMAGE0, IMAGECOORD0 - half2(0, FLOAT2));
OUTPUT0 = half4(saturate(here.rgb + (here.rgb - around.rgb / 4) * FLOAT0), here.a);
