// What GLSL shaders may do, and what they are told when they may not.

#include "CheckedShader.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

const std::string Es32 = "#version 320 es\nprecision highp float; precision highp int;\n";

struct Case {
  uint32_t Stage;
  // Refuse and the deferred cases put Es32 before it, while the first table of RefuseWholeShaders
  // has whole shaders, with a #version line or none.
  const char *Text;
  // In RefuseWholeShaders there is no common start to leave out, so the text there includes
  // "ERROR: " and any position.
  const char *Log; ///< the whole of it, without "ERROR: 0:3: "
};

// The whole log is compared, so a case also proves that one mistake leads to one message. What was
// declared wrong must not cause complaints where it is used later, which is why many of the
// shaders go on to use it.
TEST(GlslChecks, Refuse) {
  // A few cases depend on their numbers. 65536 * 65536 is 2 to the power of 32, which is 0 in 32
  // bits, so the size of an array must not be computed there unchecked; the second such case
  // splits the product between a structure and its array. A triangle has three vertices, so a[2]
  // contradicts the layout, and a[] gets three elements, of which 3 is no index. The case with two
  // undeclared names spells out the start of its second message, because the loop adds only the
  // first.
  const Case Cases[] = {
      // Expressions.
      {Fragment, "uniform vec4 u; void main() { u = vec4(1); }",
       "'assign' :  l-value required \"u\" (can't modify a uniform)"},
      {Fragment, "readonly buffer B { vec4 a[]; } b; void main() { b.a[1].x = 1.0; }",
       "'assign' :  l-value required \"b\" (can't modify a readonly buffer)"},
      {Fragment, "void main() { vec2 a; a.xx = vec2(1); }",
       "'assign' :  l-value of swizzle cannot have duplicate components"},
      {Fragment, "void main() { vec2 a; a.z; }", "'z' : vector field selection out of range"},
      {Fragment, "void main() { float a[3]; a[3] = 1.0; }", "'[' :  array index out of range '3'"},
      {Fragment, "void main() { vec3 a = vec3(1, 2); }",
       "'constructor' : not enough data provided for construction"},
      {Fragment, "void main() { vec3 a = vec3(1, 2, 3, 4); }",
       "'constructor' : too many arguments"},
      {Fragment, "void main() { int a = 1.0; }", "'=' :  cannot convert from 'float' to 'int'"},
      {Fragment, "void main() { bool a = !1; }",
       "'!' :  wrong operand type no operation '!' exists that takes an operand of type int "
       "(or "
       "there is no acceptable conversion)"},
      {Fragment, "struct S { float f; }; void main() { S s = S(true); }",
       "'constructor' :  cannot convert parameter 1 from 'bool' to 'float'"},
      {Fragment, "struct S { float f; }; void main() { S s; s.g; }",
       "'g' :  no such field in structure"},
      {Fragment, "void main() { const float a; }",
       "'a' : variables with qualifier 'const' must be initialized"},
      {Fragment, "uniform int n; void main() { float a[n]; a[2] = 1.0; }",
       "'' : constant expression required"},
      // Calls.
      {Fragment, "void main() { sin(true); }", "'sin' : no matching overloaded function found"},
      {Fragment, "void main() { max(true, false); }",
       "'max' : no matching overloaded function found"},
      {Fragment,
       "uniform sampler2D t; uniform int n; void main() { textureOffset(t, vec2(1), ivec2(n)); }",
       "'textureOffset' :  offset must be constant"},
      {Fragment, "float f(float a) { }", "'f' : function does not return a value:"},
      {Fragment, "float f(float a) { return a; } int f(float a) { return 1; } void main() { }",
       "'int' : overloaded functions must have the same return type"},
      {Fragment, "float sin(float a) { return a; } void main() { sin(1.0); }",
       "'sin' :  can't redefine/overload built-in functions!"},
      {TessControl,
       "layout(vertices = 3) out; void main() { if (gl_InvocationID == 0) barrier(); }",
       "'' :  barrier() can't be called in flow control."},
      {Compute, "layout(local_size_x = 1) in; int a; void main() { atomicAdd(a, 1); }",
       "'atomicAdd' :  atomic memory function argument is not shared/SSBO variable"},
      {Fragment,
       "layout(r32f) readonly uniform highp image2D a; void main() { imageStore(a, ivec2(0), "
       "vec4(1)); }",
       "'' : invalid store on RO image"},
      {Fragment,
       "uniform sampler2D t; in vec2 v; out vec4 c; void main() { c = texture2DLod(t, v, 0.0); }",
       "'texture2DLod' :  this version of the language calls it 'textureLod'"},
      {Fragment,
       "uniform sampler2D t; uniform int n; void main() { textureGather(t, vec2(1), n); }",
       "'textureGather' : the component must be a constant from 0 to 3"},
      {Fragment,
       "layout(r32f) readonly uniform highp image2D a; void f(highp image2D i) { } void main() { "
       "f(a); }",
       "'readonly' : the image has this qualifier, so the parameter must have it, too"},
      {Fragment, "void f(readonly vec4 a) { } void main() { }",
       "'a' : only images can have memory qualifiers as parameters"},
      {Fragment, "uniform int n; void main() { switch (n) { case 1: { n; case 2: n; } } }",
       "'' : No case label can be nested inside other control flow nested within their "
       "corresponding switch"},
      // Declarations. Who uses what was declared wrong hears nothing more.
      {Fragment, "int a; float a; void main() { a = 1.0; }", "'a' : redefinition"},
      {Fragment, "void main() { a = b; float a = 1.0, b = a; }",
       "'a' : undeclared identifier \nERROR: 0:3: 'b' : undeclared identifier"},
      {Fragment, "int gl_a; void main() { gl_a = 1; }", "'gl_a' : reserved built-in name"},
      {Fragment, "in int a; void main() { }", "'Int type Varying input' : must be declared flat"},
      {Fragment, "layout(location = 0, component = 256) out vec2 a; void main() { }",
       "'component' : a location has four components"},
      {Fragment, "out mat4 a; void main() { }", "'out' : cannot be a matrix"},
      {Vertex, "struct S { float f; }; out B { S s[2]; } b; void main() { b.s[1].f = 1.0; }",
       "'s' :  array of struct varying is not supported"},
      {Vertex,
       "struct T { float f; }; struct S { T t; }; out B { S s; } b; void main() { b.s.t.f = 1.0; }",
       "'s' : varying struct cannot contain an array/struct"},
      {Geometry, "struct S { float f; }; out S s[2]; void main() { s[1].f = 1.0; }",
       "'s' :  array of struct varying is not supported"},
      {TessEval, "struct S { float f; }; out S s[]; void main() { s[1].f = 1.0; }",
       "'s' :  array of struct varying is not supported"},
      {Fragment, "in sampler2D a; void main() { }", "'sampler2D' : samplers must be uniform"},
      {Fragment, "struct S { highp image2D i; float f; }; uniform S s; void main() { s.f; }",
       "'uniform' : images can't be members of a structure"},
      {Fragment, "uniform sampler2D a[65536][65536]; void main() { texture(a[1][1], vec2(0)); }",
       "'a' : the array is too large"},
      {Fragment, "struct S { sampler2D t[65536]; }; uniform S a[65536]; void main() { a[1].t[1]; }",
       "'a' : the array is too large"},
      {Fragment, "layout(r32f) highp image2D a; void main() { }",
       "'image2D' : images and atomic counters must be uniform"},
      {Fragment, "uniform sampler2D t; void main() { sampler2D a = t; texture(a, vec2(0)); }",
       "'sampler2D' : samplers must be uniform"},
      {Fragment, "void main() { int a[][3] = int[2][2](int[2](1, 2), int[2](3, 4)); }",
       "'=' :  cannot convert from 'array of int[2][2]' to 'array of int[2][3]'"},
      {Fragment, "void main() { struct { float a[]; float b; } s; }",
       "'a' : Invalide unsized array declaration!"},
      {Fragment, "uniform B { vec4 a; } b; void main() { B c; c.a; }", "'B' : a block is no type"},
      {Vertex, "layout(location = 32) in highp vec4 a; void main() { }",
       "'' : the location is not within attribute range [0, MAX_ATTRIBUTES-1]"},
      {Compute, "out B { float a; } b; void main() { }",
       "'output' : block definitions are allowed only for uniforms/buffers"},
      {TessControl, "out gl_PerVertex { vec4 gl_Position; } gl_out[3]; void main() { }",
       "'' : Can not redeclare gl_out with array size"},
      {Compute, "void main() { gl_LocalGroupSize; }",
       "'gl_LocalGroupSize' : undeclared identifier"},
      {Fragment, "uniform sampler3D a; void main() { }",
       "'declaration' : either a default precision should be defined or a precision qualifier "
       "should "
       "be used"},
      {Fragment, "uniform B { vec4 a; } b; uniform B { vec4 a; } c; void main() { }",
       "'' :  Interface block redefinition."},
      {Fragment, "uniform B { vec4 a; }; uniform C { vec4 a; }; void main() { }",
       "'a' : redefinition"},
      {Fragment, "buffer B { float a[]; float b; }; void main() { }",
       "'a' : Invalide unsized array declaration!"},
      {Fragment, "layout(binding = 1000) uniform sampler2D a; void main() { }",
       "'a' : binding exceeds limit"},
      {Fragment, "shared float a; void main() { }",
       "'shared' :  supported in compute shaders only"},
      {Fragment, "const uniform float a; void main() { }", "'' : Unexpected storage qualifier!"},
      {Fragment, "highp mediump float a; void main() { }", "'' : duplicated precision qualifiers"},
      {Fragment, "flat smooth in vec4 a; void main() { }",
       "'' : duplicated interpolation qualifiers"},
      {Fragment, "void f(void, int a) { } void main() { }",
       "'void' : cannot be an argument type except for '(void)'"},
      {Vertex, "in flat vec4 a; void main() { }",
       "'' : smooth/flat don't not apply to inputs into a vertex shader or outputs from a "
       "fragment shader"},
      {Fragment, "struct S { highp int i; }; in S s; void main() { }",
       "'Int type Varying input' : must be declared flat"},
      {Geometry, "layout(triangles, invocations = 33) in; void main() { }",
       "'invocations' : too many invocations"},
      {Vertex, "int f(int k) { int k = 3; return k; } void main() { }", "'k' : redefinition"},
      {Vertex, "void main() { for (int i = 0; i < 2; ++i) int i; }", "'i' : redefinition"},
      {Vertex, "in vec4 a[2]; void main() { }",
       "'attribute 4-component vector of float' : cannot declare arrays of this qualifier"},
      {Geometry,
       "layout(triangles) in; layout(points, max_vertices = 1) out; in vec4 a[2]; void main() { }",
       "'' : input/output array size doesn't match with layout declaration"},
      {Geometry,
       "layout(triangles) in; layout(points, max_vertices = 1) out; in vec4 a[]; void main() { "
       "a[3]; }",
       "'[' :  array index out of range '3'"},
  };
  for (const Case &C : Cases) {
    // Implicit conversions are on, as by default. The cases that say "cannot convert" are thus
    // errors even with them, such as float to int, while an int argument where a float is wanted
    // is no mistake here.
    CheckedShader S(C.Stage, Es32 + C.Text);
    // Compared character for character, so the expected text has to follow the compiler's wording
    // and spacing exactly, down to the two spaces after some of the colons.
    EXPECT_EQ(S.Log, std::string("ERROR: 0:3: ") + C.Log) << C.Text;
    // The log and the result of parse are separate, and a message alone would not stop a compile.
    EXPECT_FALSE(S.IsCorrect) << C.Text;
  }
}

/// Declarations that only extensions have.
TEST(GlslChecks, RefuseWithExtensions) {
  const std::string Preamble = "#version 320 es\n"
                               "#extension GL_EXT_shader_framebuffer_fetch : require\n"
                               "#extension GL_EXT_YUV_target : require\n"
                               "precision highp float; ";
  // The first three concern inout variables of a fragment shader, which the framebuffer fetch
  // extension allows: a structure, a matrix and an array of arrays are each refused. The others
  // put yuvCscStandardEXT where it must not be, including inside a structure, where the uniform is
  // still found to contain it.
  const std::pair<const char *, const char *> Cases[] = {
      {"struct S { vec4 c; }; inout S s; void main() { s.c += 1.0; }",
       "'s' : can not redefine the type of fragment inout"},
      {"inout mat2 m; void main() { m *= 2.0; }",
       "'m' : can not redefine the type of fragment inout"},
      {"inout vec4 a[2][2]; void main() { a[1][0] += 1.0; }",
       "'a' :  Do not support array of array output"},
      {"uniform yuvCscStandardEXT y; void main() { yuv_2_rgb(vec3(1), y); }",
       "'uniform' : cannot be used with yuvCscStandardEXT"},
      {"struct S { yuvCscStandardEXT y; }; uniform S s[2]; void main() { yuv_2_rgb(vec3(1), "
       "s[1].y); }",
       "'uniform' : cannot be used with yuvCscStandardEXT"},
      {"out yuvCscStandardEXT y; void main() { y = itu_601; }",
       "'fragout' : cannot be used with yuvCscStandardEXT"},
      {"void main() { float(itu_601); }", "'constructor' : cannot convert a yuvCscStandardEXT"},
  };
  for (const auto &[Text, Log] : Cases) {
    CheckedShader S(Fragment, Preamble + Text);
    EXPECT_EQ(S.Log, std::string("ERROR: 0:4: ") + Log) << Text;
    EXPECT_FALSE(S.IsCorrect) << Text;
  }
}

// These errors belong to no single place in a shader, or come from its version and stage. Some
// have no line at all, and those about calls need the whole text first.
TEST(GlslChecks, RefuseWholeShaders) {
  // Texts without a #version line are version 100. In the third, f calls g and g calls f, which
  // GLSL forbids even if it would end. For 330, CheckedShader passes on version 0. Compute needs
  // more than 300, and geometry needs 320 or an extension to 310, so these two shaders fail
  // although their text is otherwise fine.
  const Case Cases[] = {
      {Fragment, "", "INTERNAL ERROR: no main() function!"},
      {Fragment, "void f(); void main() { f(); }", "ERROR: 0:1: 'f' : Call to undefined function!"},
      {Fragment, "void g(); void f() { g(); } void g() { f(); } void main() { f(); }",
       "ERROR: 0:1: 'f' : Has recursive call chain!"},
      {Compute, "#version 300 es\nvoid main() { }", "ERROR: Invalid Shader Type for ES3.0"},
      {Fragment, "#version 330\nvoid main() { }",
       "ERROR: Unsupported or invalid OpenGL ES version"},
      {Geometry, "#version 310 es\nvoid main() { }",
       "INTERNAL ERROR: Geometry is only available in ES3.2 or ES3.1 with extension"},
  };
  for (const Case &C : Cases) {
    CheckedShader S(C.Stage, C.Text);
    EXPECT_EQ(S.Log, C.Log) << C.Text;
    EXPECT_FALSE(S.IsCorrect) << C.Text;
  }

  // What only the link reports.
  const std::pair<Case, std::vector<uint32_t>> Deferred[] = {
      {{Geometry, "void main() { }", ""}, {0, 1, 2}},
      {{Compute, "void main() { }", ""}, {4}},
      {{Compute,
        "layout(local_size_x = 64, local_size_y = 64) in; shared float a[10000]; void main() { }",
        ""},
       {5, 6}},
      {{TessEval, "void main() { }", ""}, {7}},
      {{TessControl, "layout(vertices = 40) out; void main() { }", ""}, {9}},
  };
  // Such a shader counts as correct, and the numbers of its errors wait in the context for the
  // link. The lists are compared as a whole, with their order. The third case asks for 64 * 64 =
  // 4096 invocations and 10000 floats, or 40000 bytes, of shared memory, and yields two numbers;
  // the vertex count of 40 in the last yields one. The Log of these cases is not looked at.
  for (const auto &D : Deferred) {
    CheckedShader S(D.first.Stage, Es32 + D.first.Text);
    EXPECT_TRUE(S.IsCorrect) << S.Log;
    // Copied into a vector so that it can be compared with the expected one, whatever container
    // the context uses.
    EXPECT_EQ(std::vector<uint32_t>(S.Shader->getContext().deferredErrors.begin(),
                                    S.Shader->getContext().deferredErrors.end()),
              D.second)
        << D.first.Text;
  }
}

/// Each shader uses much of what its stage has.
TEST(GlslChecks, Accept) {
  // The second fragment shader is about scopes. In "float x = S(1.0).a, S = 2.0" the structure is
  // meant until the variable S hides it. The loop after it starts with y = max(1.0, 2.0) = 2.0
  // from the outer S, and then its own S is 1.0. Each branch of an if and the body of a do have
  // scopes of their own, so the many variables named a do not clash, whereas Refuse shows that the
  // body of a for shares the scope of its header. texture2D is free for the shader, as 320 calls
  // it texture.
  const std::pair<uint32_t, const char *> Shaders[] = {
      {Vertex, R"(
layout(location = 3) in vec4 a_pos;
layout(location = 0) in mat3 a_m;
out V { vec4 c; flat int i; } v_out;
out vec3 v_arr[3];
flat out uvec2 v_u;
struct S { float a; vec3 b[2]; };
layout(std140, binding = 2) uniform Block { mat4 m; vec4 v[3]; S s; layout(row_major) mat3 rm; };
layout(std430, binding = 0) buffer Data { int n; coherent S all[]; } data;
layout(binding = 1) uniform sampler2D tex[2];
layout(binding = 0, rgba8) uniform readonly highp image2D img;
const int N = 3;
const float K[N] = float[N](1.0, 2.0, 3.0);
const S KS = S(1.0, vec3[2](vec3(1.0), vec3(2.0)));
float f(in float a, inout float b, out float c) { c = a; b += a; return a * b; }
float g(float a[3]) { return a[0] + a[2]; }
S h(S s) { s.a = 2.0; return s; }
invariant gl_Position, v_arr;
void main() {
  gl_Position = m * a_pos + vec4(K[1]) + vec4(KS.b[1], 1.0);
  gl_PointSize = 2.0;
  v_out.c = v[gl_VertexID % 3], v_out.i = gl_InstanceID;
  float q = 0.0, r;
  v_arr[0] = vec3(f(1.0, q, r)); v_arr[1] = v_arr[2] = vec3(g(K), 1, a_m[2]);
  v_u = uvec2(data.all.length(), 1u << 2); v_u.x ^= 3u; v_u %= 2u; v_u = ~v_u;
  S t = h(s);
  if (t == s && !all(equal(v_u, uvec2(0))) ^^ (q > r)) v_out.c.xy = rm[0].zx;
  else v_out.c = texture(tex[1], v_out.c.xy) + imageLoad(img, ivec2(0)) * float(tex.length());
})"},
      {Geometry, R"(
layout(triangles) layout(invocations = 2) in; layout(line_strip, max_vertices = 6) out;
in V { vec4 c; } v_in[]; in float x[]; in float y[3]; struct S { float f; }; in S[2] s[3];
out vec4 col; out G { vec3 q; } g;
void main() {
  for (int i = 0; i < gl_in.length(); ++i) {
    gl_Position = gl_in[i].gl_Position, col = v_in[i].c + x[i] + y[i] + s[i][1].f;
    g.q = vec3(gl_InvocationID, gl_PrimitiveIDIn, 1), gl_Layer = 1, gl_PrimitiveID = 2;
    EmitVertex();
  }
  EndPrimitive();
})"},
      {TessControl, R"(
layout(vertices = 4) out;
in vec4 a[]; in V { vec2 t; } vi[]; out vec4 b[]; out W { vec2 t; } wo[];
patch out vec4 p; patch out P { float q; } pp;
void main() {
  b[gl_InvocationID] = a[gl_InvocationID], wo[gl_InvocationID].t = vi[gl_PatchVerticesIn - 1].t;
  p = vec4(gl_PrimitiveID), pp.q = 1.0;
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  barrier();
  gl_TessLevelOuter[0] = 1.0, gl_TessLevelInner[1] = 2.0, gl_BoundingBox[0] = vec4(0);
})"},
      {TessEval, R"(
layout(quads, equal_spacing, cw, point_mode) in;
in vec4 b[]; in W { vec2 t; } wi[]; patch in vec4 p; patch in P { float q; } pp; out V { vec4 c; } vo;
void main() {
  gl_Position = mix(gl_in[0].gl_Position, b[2] * p + pp.q + wi[1].t.xyxy, gl_TessCoord.x);
  vo.c = vec4(gl_PatchVerticesIn) * gl_TessLevelOuter[1];
})"},
      {Fragment, R"(
in V { vec4 c; flat int i; } v_in;
in vec3 v_arr[3];
layout(location = 0) out vec4 o0; layout(location = 1) out ivec4 o1[2];
layout(blend_support_multiply) out;
uniform struct T { sampler2D t; vec4 f; } u[2];
vec4 look(T x, vec2 p) { return texture(x.t, p) * x.f; }
void main() {
  if (!gl_FrontFacing || gl_HelperInvocation) discard;
  gl_FragDepth = gl_FragCoord.z + gl_PointCoord.x + float(gl_SampleID + gl_SampleMaskIn[0]);
  gl_SampleMask[0] = gl_MaxDrawBuffers;
  o0 = look(u[1], v_in.c.xy); o1[0] = ivec4(v_in.i); o1[1] = o1[0].zzxy << 1;
  switch (v_in.i) { case 0: case 1: o0 = vec4(1); break; default: o0.xyz = o0.zyx; o0.r++; }
  for (int i = 0, j = 3; i < j; ++i, --j) { if (i == 2) continue; o0[i] += 1.0; }
  do { o0 *= 2.0; } while (o0.x < 1.0);
  while (bool b = o0.y < 3.0) { o0.y += 1.0; if (b) break; }
  vec4 a[2] = vec4[](vec4(0), vec4(1)), b[2]; b = a; o0 += b[1] + vec4(a == b);
  mat2x3 m = mat2x3(1); m[1][2] = 2.0; m = m * mat2(1) * 2.0;
  o0.xy = vec3(1) * m, o0.zw = interpolateAtOffset(v_arr[0], vec2(0.1)).xy;
})"},
      {Fragment, R"(
struct S { float a; };
in vec2 v; uniform sampler2D t; layout(location = 0) out highp uint id; layout(location = 1) out vec4 c;
vec4 texture2D(sampler2D s, vec2 p) { return texture(s, p); }
void main() {
  float x = S(1.0).a, S = 2.0; id = uint(S);
  for (float y = max(x, S), S = 1.0; y < S; ++y) { }
  if (x > S) int a; else float a = x;
  do int a; while (x > S);
  float a;
  c = texture2D(t, v) * S;
})"},
      {Compute, R"(
layout(local_size_x = 8, local_size_y = 4) in;
layout(std430, binding = 1) readonly buffer In { vec4 i[]; };
layout(std430, binding = 2) writeonly buffer Out { vec4 o[]; };
layout(binding = 0, offset = 4) uniform atomic_uint c; layout(binding = 0) uniform atomic_uint d[2];
layout(r32ui, binding = 1) uniform highp uimage2D img;
layout(rgba32f, binding = 2) uniform writeonly highp image2DArray img2;
shared float s[32]; shared struct { int a; } sh;
void main() {
  uint l = gl_LocalInvocationIndex + gl_LocalInvocationID.x * gl_WorkGroupID.y + gl_WorkGroupSize.x;
  s[l] = i[gl_GlobalInvocationID.x].x, sh.a = i.length();
  memoryBarrierShared(); barrier();
  o[l] = vec4(s[31u - l]);
  imageAtomicAdd(img, ivec2(0), atomicCounterIncrement(c) + atomicCounter(d[1]));
  imageStore(img2, ivec3(0), vec4(1)); atomicMax(sh.a, 3);
})"},
  };
  // Some declarations fit only just. In the vertex shader a_m takes the locations 0 to 2, one for
  // each column, so a_pos can have 3. In the geometry shader "S[2] s[3]" is three arrays of two,
  // and the outer three match the vertices of a triangle. In the compute shader c starts at byte 4
  // of its buffer, and d, without an offset of its own, follows it there.
  for (const auto &[Stage, Text] : Shaders) {
    CheckedShader S(Stage, Es32 + Text);
    // An empty log rules out warnings as well as errors.
    EXPECT_EQ(S.Log, "") << Text;
    EXPECT_TRUE(S.IsCorrect) << Text;
  }
}

/// The module, the last line of the log, and the files that somebody looks for who has set
/// ShaderDumpFlags.
TEST(GlslShader, Compile) {
  SmallString<64> Folder;
  // A new folder for each run, so that files of an earlier or a simultaneous run cannot be taken
  // for those of this one.
  ASSERT_FALSE(sys::fs::createUniqueDirectory("glsl", Folder));
  // The start of the file names, to which ".glsl" and ".ast" are added.
  const std::string Name = (Folder + "/shader").str();
  // Both rounds use the same name, so the files of a round have to be checked before the next one
  // begins.
  for (bool IsWrong : {false, true}) {
    // For the wrong shader, ".q1" selects a component that does not exist. This object already
    // parses the text once; the test needs it for the compile data, the module and the attached
    // compiler, and then compiles the same text with a second GlslShader.
    CheckedShader S(Vertex, Es32 + "in vec4 a; void main() { gl_Position = a" +
                                (IsWrong ? ".q1" : "") + "; }");
    // Removes what the first parse has logged, so that the log below comes from compile alone.
    S.Data.infoLog.clear();
    // Has to be set before compile runs, since the files checked below are written because of it.
    S.Data.ShaderDumpFlags = 3;
    CompilerContext &C = S.Compiler;
    // Gathers what the builder needs from the objects that the CheckedShader keeps alive, so S
    // must outlive Builder, as the order of declaration ensures.
    ShaderSetup Setup{S.Module,
                      S.Data,
                      C.getTriple(false),
                      C.getDataLayoutString(false, false),
                      ZGLC_SHADERTYPE_Vertex,
                      ZGLC_SHADERTYPE_Vertex,
                      /*IsVulkan=*/false,
                      /*Mediump=*/true,
                      /*DebugInfo=*/false,
                      C.shaderLimits};
    CodeGenHelper Builder(Setup, Name);
    GlslShader Shader(Vertex, 320, S.Data);
    const std::string Text = S.Text;
    // Unlike parse, compile goes on to generate code, and returns whether all of it succeeded.
    EXPECT_EQ(Shader.compile(Text.c_str(), Builder), !IsWrong);
    if (IsWrong) {
      // Only the end is compared, because the message about the component comes before it. The
      // count is 1, so nothing else may be reported.
      EXPECT_TRUE(StringRef(S.Data.infoLog)
                      .endswith("ERROR: 1 compilation errors.  No code generated.\n\n"));
      S.Data.infoLog.clear();
      // Version 0 is refused before the text matters. The log was emptied once more, so this time
      // it can be compared as a whole; it is read from the data directly and therefore still has
      // the line break that CheckedShader::Log lacks.
      EXPECT_FALSE(GlslShader(Vertex, 0, S.Data).compile(Text.c_str(), Builder));
      EXPECT_EQ(S.Data.infoLog, "ERROR: Unsupported or invalid OpenGL ES version\n");
    } else {
      // verifyModule returns true for a broken module, hence the EXPECT_FALSE.
      EXPECT_FALSE(verifyModule(*Builder.getModule(), &errs()));
      // The one input is `a`; gl_Position is an output and must not turn up in this list.
      EXPECT_EQ(Shader.getSymbols().getSymbolList(SymbolKind::Input).size(), 1u);
      EXPECT_TRUE(sys::fs::exists(Name + ".ast"));
    }
    // The source is written for a failed compile too, unlike the tree above, which is expected
    // only for the good shader.
    auto File = MemoryBuffer::getFile(Name + ".glsl");
    // Has to be an ASSERT, as the next lines read from the file.
    ASSERT_TRUE(File);
    EXPECT_TRUE((*File)->getBuffer().contains(IsWrong ? "# Success = false" : "# Success = true"));
    // The shader must be in the file unchanged, whatever is written around it.
    EXPECT_TRUE((*File)->getBuffer().contains(Text));
  }
  sys::fs::remove_directories(Folder);
}

// Long expressions must neither exhaust the stack nor be refused without need. Pairs of
// parentheses, a chain of additions and a chain of ?: are accepted at a length of 10000, and only
// the operations nested in each other are turned down, with a message instead of a crash.
TEST(GlslShader, DeepNesting) {
  // Ten thousand copies of a part. Nested parts need it twice, once for the opening and once for
  // the closing side, and the counts must agree.
  auto Repeat = [](const char *Part) {
    std::string Text;
    for (unsigned I = 0; I != 10000; ++I)
      Text += Part;
    return Text;
  };
  // The last case expands to "-(a + -(a + ... a))", where each sum is an operand of the one around
  // it. The message names a closing parenthesis, so all the opening ones have been read by then,
  // and it is the only one: nothing is reported for the rest of the text. The shaders are a single
  // line without #version, so the position is 0:1.
  const std::pair<std::string, const char *> Cases[] = {
      {"float a = " + Repeat("(") + "1.0" + Repeat(")") + "; void main() { }", ""},
      {"void main() { float a = 1.0; a = a" + Repeat(" + a") + "; }", ""},
      {"void main() { float a = 1.0; a = " + Repeat("a > 1.0 ? a + a : ") + "a; }", ""},
      {"void main() { float a = 1.0; a = " + Repeat("-(a + ") + "a" + Repeat(")") + "; }",
       "ERROR: 0:1: ')' : The shader is nested too deeply."},
  };
  // Each shader is a temporary that is gone at the end of the statement, so there is only one at a
  // time, as CheckedShader demands.
  for (const auto &[Text, Log] : Cases)
    EXPECT_EQ(CheckedShader(Fragment, Text).Log, Log);
}

} // namespace
