#version 320 es
// The size of the points depends on the view.
// run --option EnableHWStereoRendering=1 --option EnableMode1MultiViewForNonPosition=1
// view 1
// input a f32 1 2 3 4
#extension GL_OVR_multiview2 : require
layout(num_views = 6) in;
in highp vec4 a;
void main() { gl_Position = a; gl_PointSize = float(gl_ViewID_OVR + 1u); }
