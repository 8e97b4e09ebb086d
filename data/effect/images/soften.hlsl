#ImageCount 1
#FloatCount 2
// The mean of IMAGE0 around each place, FLOAT0 to the sides and FLOAT1 up and down, as a part of the image.
half4 sum = tex2D(IMAGE0, IMAGECOORD0) * 4;
sum += (tex2D(IMAGE0, IMAGECOORD0 + half2(FLOAT0, 0)) + tex2D(IMAGE0, IMAGECOORD0 - half2(FLOAT0, 0))) * 2;
sum += (tex2D(IMAGE0, IMAGECOORD0 + half2(0, FLOAT1)) + tex2D(IMAGE0, IMAGECOORD0 - half2(0, FLOAT1))) * 2;
sum += tex2D(IMAGE0, IMAGECOORD0 + half2(FLOAT0, FLOAT1)) + tex2D(IMAGE0, IMAGECOORD0 - half2(FLOAT0, FLOAT1));
sum += tex2D(IMAGE0, IMAGECOORD0 + half2(FLOAT0, -FLOAT1)) + tex2D(IMAGE0, IMAGECOORD0 - half2(FLOAT0, -FLOAT1));
OUTPUT0 = sum / 16;
