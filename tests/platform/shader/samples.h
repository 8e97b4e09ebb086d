#pragma once

#include <string_view>

// Programs that between them use every kind of thing that assembly can say.
constexpr std::string_view samplePrograms[] = {
    R"(vs_1_1
dcl_position v0
dcl_blendindices v1
dcl_texcoord3 v2
dcl_color1 v3
def c20, 1, -0.5, 765.01, 1e-7
mul r0, v1.zyxw, c20.z
mov a0.x, r0.x
m4x3 r1.xyz, v0, c[a0.x + 21]
mov r1.w, c20.x
m4x4 oPos, r1, c0
lit r2, r1
dst r3, r2, v3
expp r4, r3.x
mov oD0, v3
mov oFog, r4.z
mov oPts, c20.y
mov oT0.xy, v2)",
    R"(vs_2_0
dcl_position v0
dcl_normal0 v1
def c4, 0, 1, 2, 3
defi i0, 3, 0, 2, 0
defb b1, true
mova a0.xy, v1
loop aL, i0
  add r0, r0, c[aL + 5]
  if b0
    add r0, r0, c[a0.y + 5]
  else
    nrm r1.xyz, v1
  endif
endloop
rep i0
  mad r0, -r0_abs, c4.y, r1
endrep
callnz l1, !b1
call l2
m4x4 oPos, v0, c0
sincos r2.xy, r0.x, c5, c6
sgn r3, r2, r4, r5
mov oD1, r0
mov oT7, r2
ret
label l1
crs r1.xyz, r0.yzxw, v1
ret
label l2
pow r1.w, r0.x, c4.z
ret)",
    R"(vs_2_x
dcl_position v0
setp_gt p0, v0, c4
(p0) add r0, v0, c4
(!p0.y) mul r0.x, r0.w, c4.z
if_le r0.x, c4.y
  rep i0
    break_ne r0.x, c4.x
    breakp !p0.x
    if p0.z
      break
    endif
  endrep
endif
m4x4 oPos, r0, c0)",
    R"(vs_3_0
dcl_position v0
dcl_texcoord v1
dcl_2d s0
dcl_position o0
dcl_texcoord5 o1.xy
dcl_fog o1.z
dcl_color o2
dcl_psize o3
defi i1, 2, 1, 1, 0
texldl r0, v1, s0.wzyx
m4x4 o0, v0, c0
mov o1.xy, v1
mov o1.z, r0.x
loop aL, i1
  mov o[aL + 1], v[aL]
endloop
mov_sat o2, r0
mov o3, c5.x)",
    R"(ps_1_1
def c0, 0.1, 0.2, 0.3, 1
tex t0
texcoord t1
tex t2
mul_x2_sat r0.xyz, t0_bx2, 1-t1
+ mov r0.w, t0.w
lrp r0, v0.w, r0, -t2_bias
mad_d2 r0, r0, c0, v1
cnd r0, r0.w, t0, t1)",
    R"(ps_1_3
texm3x3pad t1, t0_bx2
texm3x3pad t2, t0_bx2
texm3x3vspec t3, t0_bx2
tex t0
dp3_sat r0, t3, v0
cmp r0, r0, t0, c1)",
    R"(ps_1_4
texcrd r0.xyz, t0_dw.xyw
texld r1, t1_dz
mad r0.xyz, r0, c0, r1
phase
texld r2, r0
texkill r0
mov r0, r2)",
    R"(ps_2_0
dcl t0.xy
dcl_pp t1
dcl v0
dcl_2d s0
dcl_cube s3
dcl_volume s4
def c0, 1, 2, 0.25, 0
texld r0, t0, s0
texldp r1, t1, s3
texldb_pp r2, t1, s4
texkill r1
mad_pp_sat r0.xw, r0, c0.x, -v0
dp2add r0.x, r0, r1, c0.z
cmp r0, -r0, r1, r2
mov oC0, r0
mov oC1, r1
mov oDepth, r0.x)",
    R"(ps_2_x
dcl t0
dcl_2d s1
dsx r0, t0
dsy r1, t0
texldd r2, t0, s1, r0, r1
setp_ne p0, r2, r1
(p0.x) mov r2, r1
if_lt r0.x, r0.y
  mov r2, -r2
endif
mov oC0, r2.wzyx)",
    R"(ps_3_0
dcl_texcoord0_centroid v0
dcl_texcoord1_pp v1.xy
dcl_color v2
dcl vPos.xy
dcl vFace
dcl_2d s15
defi i0, 2, 0, 1, 0
loop aL, i0
  add r0, r0, v[aL + 1]
endloop
texldl r1, v0, s15
cmp r0, vFace, r0, r1
frc r2.xy, vPos
sincos r3.xy, r2.x
lrp r0, r3.x, r0, r1
mov oC0, r0)",
    R"(tx_1_0
dcl_position v0
dcl_psize v1
def c0, 0.5, 0, 1, 0
slt r0, v0, c0.x
mad oC0, r0, c0.z, v1)",
};
