/*
 * Hides which Embree is installed behind one context type and three functions, chosen when
 * compiling; version 4 wins if both are there. A context must go through initialize() before it is
 * used in a search.
 */
#pragma once

// Embree 3 and 4 differ in how a ray is asked for. The filters of geometries hear of `context` in both.
#if __has_include(<embree4/rtcore.h>)
#include <embree4/rtcore.h>

using RayContext = RTCRayQueryContext;

inline void initialize(RayContext& context) {
    rtcInitRayQueryContext(&context);
}

// The caller sets the hit's geomID to RTC_INVALID_GEOMETRY_ID beforehand; if it is still that
// afterwards, nothing was hit.
inline void findNearest(RTCScene scene, RayContext& context, RTCRayHit& query) {
    RTCIntersectArguments arguments;
    rtcInitIntersectArguments(&arguments);
    arguments.context = &context;
    rtcIntersect1(scene, &query, &arguments);
}

// A hit sets the ray's tfar to minus infinity, a miss leaves it.
inline void findAny(RTCScene scene, RayContext& context, RTCRay& ray) {
    RTCOccludedArguments arguments;
    rtcInitOccludedArguments(&arguments);
    arguments.context = &context;
    rtcOccluded1(scene, &ray, &arguments);
}
#else
#include <embree3/rtcore.h>

using RayContext = RTCIntersectContext;

inline void initialize(RayContext& context) {
    rtcInitIntersectContext(&context);
}

inline void findNearest(RTCScene scene, RayContext& context, RTCRayHit& query) {
    rtcIntersect1(scene, &context, &query);
}

inline void findAny(RTCScene scene, RayContext& context, RTCRay& ray) {
    rtcOccluded1(scene, &context, &ray);
}
#endif
