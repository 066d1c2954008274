//===- Link_test.cpp - Programs from their shaders to their objects -------===//

#include "llvm/ADT/SmallString.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/FormatVariadic.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Program.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"
#include <map>

using namespace llvm;

namespace {

/// What zcc prints for a program. The shaders are named by the endings of their files, and their
/// text is put behind a version and a precision.
std::string link(const std::map<std::string, std::string> &Shaders,
                 std::vector<std::string> Options = {}) {
  SmallString<128> Start, Folder;
  sys::fs::current_path(Start); // the build folder, where zcc is
  const std::string Compiler = (Start + "/zcc").str();
  // A std::error_code is true for a failure, so false means that the folder was made. Its unique
  // name keeps test processes that run at once from writing over one another's a.vert and out.
  EXPECT_FALSE(sys::fs::createUniqueDirectory("zcc-link", Folder));
  sys::fs::set_current_path(Folder);
  std::vector<std::string> Files = {Compiler};
  // This list, not the map, decides the order on the command line. The map would sort by name and
  // put frag in front of vert.
  for (const char *Ending : {"vert", "tesc", "tese", "geom", "frag", "comp"}) {
    auto Shader = Shaders.find(Ending);
    if (Shader == Shaders.end())
      continue;
    Files.push_back(std::string("a.") + Ending);
    StringRef Text = Shader->second, Extension;
    // An extension directive has to stand in front of the precision statement, so a first line
    // that begins with # is cut off and written there. Without one, Extension stays empty and
    // leaves a blank line.
    if (Text.startswith("#"))
      std::tie(Extension, Text) = Text.split('\n');
    std::error_code Problem;
    // The stream is a temporary and dies at the end of this statement. That flushes and closes the
    // file before zcc reads it.
    raw_fd_ostream(Files.back(), Problem) << "#version 320 es\n"
                                          << Extension << "\nprecision highp float;\n"
                                          << Text;
  }
  for (const std::string &Option : Options)
    Files.insert(Files.end(), {"--option", Option});
  // The references point into the strings of Files, so Files must not change from here on. The
  // first one is the program itself, as argv expects.
  std::vector<StringRef> Arguments(Files.begin(), Files.end());
  const Optional<StringRef> Streams[] = {StringRef(""), StringRef("out"), StringRef("out")};
  // The exit code is not looked at, because programs that must be refused come through here as
  // well. The tests judge by the text.
  sys::ExecuteAndWait(Compiler, Arguments, None, Streams);
  std::string Output = (*MemoryBuffer::getFile("out"))->getBuffer().str();
  // The folder is left before it is removed, as some systems refuse to delete the current one. The
  // next call also looks for zcc from here.
  sys::fs::set_current_path(Start);
  sys::fs::remove_directories(Folder);
  return Output;
}

// Each part is looked for from the place where the one before it was found, and that place itself
// counts, so equal neighbours in Parts would match the same spot. A failed ASSERT_NE ends this
// function, and the test that called it goes on.
void expectInOrder(StringRef Output, ArrayRef<const char *> Parts) {
  size_t Position = 0;
  for (const char *Part : Parts) {
    size_t Found = Output.find(Part, Position);
    ASSERT_NE(Found, StringRef::npos) << "missing: " << Part << "\nin:\n" << Output.str();
    Position = Found;
  }
}

/// Instructions behind Begin, in whatever order: each by its name and what it reads.
void expectEach(StringRef Output, const char *Begin,
                ArrayRef<std::pair<const char *, const char *>> Instructions) {
  // Every search starts at the front of Output again, so a pair is found wherever it stands behind
  // Begin. That lets two flat.b lines be listed in either order.
  for (auto [Name, Source] : Instructions)
    expectInOrder(Output, {Begin, Name, Source});
}

} // namespace

TEST(Link, WhatOneStageWritesTheNextOneReads) {
  // The fragment shader finds steps at location 0 and uv at location 1, by their sizes and names.
  const std::string Output =
      link({{"vert", "uniform mat4 mvp; uniform float level[4];"
                     "in vec4 position; in vec2 a; out vec2 uv; flat out ivec2 steps;"
                     "void main() { uv = a; steps = ivec2(level[0], level[2]);"
                     "gl_Position = mvp * position; }"},
            {"frag", "uniform sampler2D image; in vec2 uv; flat in ivec2 steps;"
                     "out vec4 colour; void main() {"
                     "colour = texture(image, uv) * float(steps.x - steps.y); }"}});
  // The four elements of level have a register each, c0 to c3, and the matrix follows from c4
  // although it is declared first.
  expectEach(Output, "vertex shader", {{"cov.f32s32", "c0.x;"}, {"mul.f", "c4.x"}});
  // Inputs are addressed by component, four to a location: steps at location 0 has 0 and 1, and uv
  // at location 1 starts at 1 * 4 = 4.
  expectEach(Output, "fragment shader",
             {{"bary.f", "(r)4,"}, {"flat.b", ", 0;"}, {"flat.b", ", 1;"}, {"sam", "s#0, t#0"}});

  // Alone it must be ready for any next stage. Tessellation reads other memory than geometry.
  expectInOrder(
      link({{"vert", "in vec4 p; out vec2 v; void main() { v = p.xy; gl_Position = p; }"}}),
      {"end;", "br ", "stl.f32", "stlw.f32", "chmask;", "chsh;"});

  // Vertices go to a geometry shader through memory.
  expectInOrder(link({{"vert", "in vec4 p; out vec2 v; void main() { v = p.xy; gl_Position = p; }"},
                      {"geom", "layout(triangles) in; layout(points, max_vertices = 1) out;"
                               "in vec2 v[]; out vec2 w; void main() { w = v[2];"
                               "gl_Position = gl_in[1].gl_Position; EmitVertex(); }"},
                      {"frag", "in vec2 w; out vec4 o; void main() { o = w.xyxy; }"}}),
                {"vertex shader", "stlw.f32", "chsh", "geometry shader", "ldlw", "fragment shader",
                 "bary.f"});
}

/// Each member that is read has slots, wherever its structure goes: here u[1].s has two.
TEST(Link, SamplersInStructures) {
  // Nothing reads u[0].s, so the two slots of u[1].s are 0 and 1. The function samples x.s[1],
  // hence s#1 and t#1.
  expectInOrder(link({{"frag", "struct T { sampler2D s[2]; vec4 f; }; uniform T u[2]; out vec4 o;"
                               "vec4 get(T x) { return texture(x.s[1], vec2(0)) * x.f; }"
                               "void main() { o = get(u[1]); }"}}),
                {"s#1, t#1", "end;", "u$nestedSamplers[2]"});
}

/// The driver hears of them, whether or not there is a slot left.
TEST(Link, UnusedBlocksComeLast) {
  std::string Text = "out vec4 o;";
  // In formatv a doubled opening brace prints one, while a closing brace needs no doubling.
  for (int I = 0; I != 20; ++I)
    Text += formatv("uniform U{0} {{ vec4 u{0}; }; buffer S{0} {{ vec4 s{0}; };", I).str();
  const std::string Output = link({{"frag", Text + "void main() { o = u17 + s18; }"}});
  // U17 is the one uniform block that is read, so it takes slot 0 and U0 has to be content with 1.
  // U19 still appears behind them.
  expectInOrder(Output, {"uniform buffer  U17 ", "slot 0\n", "U0 ", "slot 1\n", "U19"});
  expectInOrder(Output, {"storage buffer  S18 ", "slot 32\n", "S0 ", "S19"});
}

TEST(Link, TexturesHaveTheTypesOfTheirDeclarations) {
  expectInOrder(
      link({{"frag", "#extension GL_OES_EGL_image_external_essl3 : require\n"
                     "uniform samplerExternalOES a; uniform highp sampler3D b; out vec4 o;"
                     "uniform highp usampler2DArray c; uniform highp sampler2DMS d;"
                     "void main() { o = texture(a, vec2(0)) + texture(b, vec3(0)) +"
                     "vec4(texture(c, vec3(0))) + texelFetch(d, ivec2(0), 0); }"}}),
      {"samplerExternalOES a", "sampler3D b", "usampler2DArray c", "sampler2DMS d"});
}

/// A location is the application's, whether or not the code reads the uniform.
TEST(Link, UniformsThatAreNotReadLieNowhere) {
  // The code copies a to a variable that nothing uses. The line break right behind location 0
  // makes sure that no byte of a buffer is named for it, while b starts at byte 0.
  expectInOrder(
      link({{"frag", "uniform vec4 a, b; out vec4 o;"
                     "void main() { vec4 unused = a; o = b; }"}}),
      {"vec4 a ", "location 0\n", "vec4 b ", "location 1, byte 0 of uniform buffer 15\n"});
}

TEST(Link, MismatchesAreToldWithBothNames) {
  // Serves all the cases. Its u is highp through the precision that link writes, so mediump in a
  // case is a real difference. Its counter is at offset 4, and a declaration without an offset
  // starts at 0.
  const char *Vertex = "out vec4 a; flat out int b; uniform vec4 u;"
                       "layout(binding = 0, offset = 4) uniform atomic_uint n;"
                       "struct S { sampler2D t; }; uniform S s;"
                       "void main() { a = u; b = int(atomicCounter(n));"
                       "gl_Position = u + textureLod(s.t, vec2(0), 0.0); }";
  const struct {
    const char *Fragment;
    const char *Message;
  } Cases[] = {
      {"in vec3 a; out vec4 o; void main() { o = a.xyzz; }",
       "output a type mismatch with other stage."},
      {"flat in vec4 a; out vec4 o; void main() { o = a; }",
       "output a interpolation mismatch with other stage."},
      {"in vec4 c; out vec4 o; void main() { o = c; }",
       "input c not declared in output from previous stage."},
      {"uniform vec3 u; out vec4 o; void main() { o = u.xyzz; }",
       "Uniform u type mismatch with other stage."},
      {"uniform mediump vec4 u; out vec4 o; void main() { o = u; }",
       "Uniform u precision mismatch with other stage."},
      {"struct S { samplerCube t; }; uniform S s; out vec4 o;"
       "void main() { o = texture(s.t, vec3(1)); }",
       "Uniform s type mismatch with other stage."},
      {"uniform sampler2D u; out vec4 o; void main() { o = texture(u, vec2(0)); }",
       "Name checking across different symbol types failed."},
      {"uniform B { vec4 u; }; out vec4 o; void main() { o = u; }",
       "uniform u type mismatch with other stage."},
      {"layout(binding = 0) uniform atomic_uint n; out vec4 o;"
       "void main() { o = vec4(atomicCounter(n)); }",
       "AtomicCounter n offset mismatch with other stage."},
  };
  for (const auto &Case : Cases) {
    std::string Output = link({{"vert", Vertex}, {"frag", Case.Fragment}});
    EXPECT_NE(Output.find(Case.Message), std::string::npos) << Case.Message << "\n" << Output;
    EXPECT_EQ(Output.find("instructions"), std::string::npos) << "nothing is linked halfway";
  }
}

TEST(Link, StagesThatCannotBeOneProgram) {
  const char *Vertex = "void main() { gl_Position = vec4(1); }";
  const char *Control = "layout(vertices = 1) out; void main() { gl_TessLevelOuter[0] = 1.0; }";
  const char *Evaluation = "layout(triangles) in; void main() { gl_Position = gl_TessCoord.xyzz; }";
  const char *Fragment = "out vec4 o; void main() { o = vec4(1); }";
  // The counts in the messages follow from the declarations. 31 vec4 are 31 * 4 = 124 components.
  // The block has 29 * 4 + 5 = 121, as a float in an array counts for one and not for a whole
  // location. The geometry shader writes v and gl_Position, 8 components, for up to 256 vertices,
  // which makes 2048.
  const struct {
    std::map<std::string, std::string> Shaders;
    const char *Message;
  } Cases[] = {
      {{{"vert", Vertex}, {"tesc", Control}, {"frag", Fragment}},
       "Tessellation Control shader is linked without Tessellation Eval shader"},
      {{{"vert", Vertex}, {"tese", Evaluation}, {"frag", Fragment}},
       "Tessellation Eval shader is linked without Tessellation Control shader"},
      {{{"tesc", Control}, {"tese", Evaluation}},
       "Tessellation Control shader is linked without Vertex shader"},
      {{{"vert",
         "struct A { float x; }; out A a; void main() { a.x = 1.0; gl_Position = vec4(1); }"},
        {"frag", "struct B { float x; }; in B a; out vec4 o; void main() { o = vec4(a.x); }"}},
       "output a.x type mismatch with other stage."},
      {{{"vert", Vertex},
        {"tesc", "layout(vertices = 1) out; patch out vec4 p[31]; uniform int n;"
                 "void main() { p[n] = vec4(1); gl_TessLevelOuter[0] = 1.0; }"},
        {"tese", "layout(triangles) in; patch in vec4 p[31]; uniform int n;"
                 "void main() { gl_Position = p[n]; }"},
        {"frag", Fragment}},
       "the patch has 124 components, 120 are possible"},
      {{{"vert", Vertex},
        {"tesc", "layout(vertices = 1) out; patch out B { vec4 a[29]; float b[5]; } p;"
                 "void main() { p.b[1] = 1.0; gl_TessLevelOuter[0] = 1.0; }"},
        {"tese", "layout(triangles) in; patch in B { vec4 a[29]; float b[5]; } p;"
                 "void main() { gl_Position = vec4(p.b[1]); }"},
        {"frag", Fragment}},
       "the patch has 121 components, 120 are possible"},
      {{{"vert", Vertex},
        {"geom", "layout(triangles) in; layout(points, max_vertices = 256) out; out vec4 v;"
                 "void main() { v = gl_Position = gl_in[0].gl_Position; EmitVertex(); }"},
        {"frag", "in vec4 v; out vec4 o; void main() { o = v; }"}},
       "the geometry shader's output has 2048 components, 1024 are possible"},
      {{{"geom", "layout(triangles, invocations = 33) in; layout(points, max_vertices = 1) out;"
                 "void main() { }"}},
       "too many invocations"},
      {{{"vert", Vertex},
        {"tesc", Control},
        {"tese", "layout(isolines) in; void main() { gl_Position = gl_TessCoord.xyzz; }"},
        {"geom", "layout(triangles) in; layout(points, max_vertices = 1) out;"
                 "void main() { gl_Position = gl_in[0].gl_Position; EmitVertex(); }"},
        {"frag", Fragment}},
       "tessellation makes lines, and the geometry shader takes others"},
      {{{"frag", "layout(location = 65536) uniform vec4 u; out vec4 o; void main() { o = u; }"}},
       "uniform u location or component exceeds max allowed."},
  };
  for (const auto &Case : Cases)
    expectInOrder(link(Case.Shaders), {Case.Message});
}

TEST(Link, TheFirstSamplerThatIsTooManyIsNamed) {
  std::string Samplers, Code;
  // s0 to s15 fill sixteen places, and s16 is the first that finds none. The code samples every
  // one of them, so none can be left out as unused.
  for (unsigned I = 0; I != 17; ++I) {
    Samplers += "uniform sampler2D s" + std::to_string(I) + ";";
    Code += "o += texture(s" + std::to_string(I) + ", vec2(0));";
  }
  expectInOrder(link({{"vert", "void main() { gl_Position = vec4(1); }"},
                      {"frag", Samplers + "out vec4 o; void main() {" + Code + "}"}}),
                {"Sampler s16 location or component exceeds max allowed."});
}

/// Only where a part of the fragments goes.
TEST(Link, BiasInDivergentFlowIsWarnedOf) {
  // uv.x differs between fragments, so some may take the branch while their neighbours don't. u is
  // the same for the whole draw, so they go one way together and no warning is due.
  for (const char *Condition : {"uv.x > 0.5", "u > 0.5"}) {
    const std::string Output =
        link({{"frag", std::string("uniform sampler2D s; uniform float u; in vec2 uv; out vec4 o;"
                                   "void main() { o = vec4(0); if (") +
                           Condition + ") o = texture(s, uv, 1.0); }"}},
             {"EnableWarnings=1"});
    // Compares whether the warning was found with whether it is wanted. Both conditions begin with
    // u, so the second letter tells them apart.
    EXPECT_EQ(Output.find("Texture instruction is found in non-uniform control flow") !=
                  std::string::npos,
              Condition[0] == 'u' && Condition[1] == 'v')
        << Output;
  }
}

TEST(Link, PackedFragmentInputs) {
  // Without gaps: uv has 0 to 2, last 3 and 4, steps 5 and 6.
  const std::string Output =
      link({{"vert", "in vec4 p; out vec3 uv; flat out ivec2 steps; out vec2 last;"
                     "void main() { uv = p.xyz; steps = ivec2(p.xy); last = p.zw;"
                     "gl_Position = p; }"},
            {"frag", "in vec3 uv; flat in ivec2 steps; in vec2 last; out vec4 o;"
                     "void main() { o = vec4(uv.z, last.x, steps); }"}},
           {"EnablePSInputPacking=1"});
  // uv.z is the third component, so its place is 2. steps is declared before last and still lies
  // behind it: 3 + 2 = 5 components come first.
  expectEach(Output, "fragment shader",
             {{"bary.f", ", 2,"}, {"flat.b", ", 5;"}, {"flat.b", ", 6;"}});
}

TEST(Link, OneRunForAllViews) {
  // The @ is not GLSL. It marks where a case adds its factor to uv, and must be replaced before
  // the text reaches zcc.
  const std::string Vertex = "layout(num_views = 2) in; in vec4 p; uniform mat4 m[2]; out vec2 uv;"
                             "void main() { uv = p.xy@; gl_Position = m[gl_ViewID_OVR] * p; }";
  // m[0] fills c0 to c3 and m[1] fills c4 to c7, so c3.x followed by c7.x shows that one run reads
  // the last column of both. An address with a0 in it is worked out at run time from the view's
  // number instead.
  const struct {
    const char *Added, *Option;
    std::vector<const char *> Expected; // of the vertex shader, and the place of the view's number
  } Cases[] = {// Both matrices are read, and two positions lie in front of the number.
               {"", "EnableMultiPositionOutput=1", {"c3.x", "c7.x", "end;", "flat.b", ", 4;"}},
               // Another output depends on the view: only the hardware can repeat the shader.
               {" * float(gl_ViewID_OVR)",
                "EnableMultiPositionOutput=1",
                {"shl.b", "c<a0", "end;", "flat.b", ", 4;"}},
               // It gets a place for each view, too.
               {" * float(gl_ViewID_OVR)",
                "EnableMode1MultiViewForNonPosition=1",
                {"c3.x", "c7.x", "end;", "flat.b", ", 12;"}}};
  for (const auto &Case : Cases) {
    std::string Text = Vertex;
    Text.replace(Text.find('@'), 1, Case.Added);
    const std::string Extension = "#extension GL_OVR_multiview2 : require\n";
    expectInOrder(link({{"vert", Extension + Text},
                        {"frag", Extension + "in vec2 uv; out vec4 o;"
                                             "void main() { o = vec4(uv, uv.x, gl_ViewID_OVR); }"}},
                       {"EnableHWStereoRendering=1", Case.Option}),
                  Case.Expected);
  }
}

TEST(Link, BinningUsesTheRegistersOfTheShaderThatDraws) {
  // The position is in r1.y, behind a varying that the binning variant doesn't write.
  SmallString<128> Start, Folder;
  // The steps are those of link, written out because a second run needs a file that the first one
  // leaves in the folder, and link removes the folder.
  sys::fs::current_path(Start);
  const std::string Compiler = (Start + "/zcc").str();
  ASSERT_FALSE(sys::fs::createUniqueDirectory("zcc-binning", Folder));
  sys::fs::set_current_path(Folder);
  std::error_code Problem;
  raw_fd_ostream("a.vert", Problem)
      << "#version 320 es\nin vec2 a; in vec4 position; out vec2 uv;"
         "void main() { uv = a * 3.0; gl_Position = position.wzyx * 5.0; }";
  raw_fd_ostream("a.frag", Problem) << "#version 320 es\nprecision highp float; in vec2 uv;"
                                       "out vec4 c; void main() { c = uv.xyxy; }";
  const Optional<StringRef> Streams[] = {StringRef(""), StringRef("out"), StringRef("out")};
  // This run is for the object of the binning shader that it leaves as 0_vs-bin.o, not for what it
  // prints.
  sys::ExecuteAndWait(Compiler,
                      {Compiler, "a.vert", "a.frag", "--option", "EnableBinningShader=1",
                       "--option", "ForceBinningShader=1", "--option",
                       "EnableSingleCommandStreamBinning=1", "--option", "ShaderDumpFlags=16"},
                      None, Streams);
  // rename gives an error if the first run has not written the object, so this checks that run
  // too.
  EXPECT_FALSE(sys::fs::rename("0_vs-bin.o", "binning.zgo"));
  sys::ExecuteAndWait(Compiler, {Compiler, "binning.zgo"}, None, Streams);
  // wzyx turns the position round: w is in r1.y, z in r1.x, y in r0.w and x in r0.z. The two
  // components in front, r0.x and r0.y, are as many as a has, although the binning variant has no
  // use for a.
  expectInOrder((*MemoryBuffer::getFile("out"))->getBuffer(),
                {"mul.f", ", r1.y;", "mul.f", ", r1.x;", "mul.f", "r0.w", "mul.f", "r0.z",
                 "gat.f32f32 r1.y", "end;"});
  sys::fs::set_current_path(Start);
  sys::fs::remove_directories(Folder);
}

/// No cache holds a loop that somebody has written out a thousand times.
TEST(Link, WrittenOutLoopsAreLoops) {
  std::string Rounds;
  // Steps of four make 3600 / 4 = 900 statements. The second one writes w[4u + n] and reads v from
  // 4u + n to 7u + n. The Twines refer to temporaries, so str() must be called in the same
  // expression.
  for (unsigned I = 0; I != 3600; I += 4)
    Rounds += ("w[" + Twine(I) + "u + n] = v[" + Twine(I) + "u + n] * v[" + Twine(I + 1) +
               "u + n] - sin(v[" + Twine(I + 2) + "u + n]) * cos(v[" + Twine(I + 3) + "u + n]);\n")
                  .str();
  // With four invocations n is 0 to 3 and the statements are 4 apart, so no element of w is
  // written twice. The jump to L0 behind the store is the loop that they have to become.
  expectInOrder(link({{"comp", "layout(local_size_x = 4) in;"
                               "layout(std430, binding = 0) buffer V { float v[]; };"
                               "layout(std430, binding = 1) buffer W { float w[]; };"
                               "void main() { uint n = gl_LocalInvocationIndex;\n" +
                                   Rounds + "}"}}),
                {"sin", "cos", "stib", "jump L0", "end;"});
}
