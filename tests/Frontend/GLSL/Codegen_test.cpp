// Shaders, and what has to stand in the module that they give.

#include "Foundation/Intrinsics.h"
#include "Foundation/Recovery.h"
#include "Frontend/GLSL/CodeGen/AST_Patcher.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "ParsedShader.h"
#include "Request/CompileData.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

// Takes a GLSL text through the parser, the tree patcher and the code generator, and looks for
// expected pieces of text in the LLVM IR that comes out. The constructor does the work in a fixed
// order: parse, finish and patch the tree, register framebuffer reads, compile, collect symbol
// names, then print and verify. When parsing or compiling fails it returns early and the strings
// stay empty, so a test that searches them fails. Only text outlives the constructor, not the
// module.
struct GeneratedShader {
  explicit GeneratedShader(const std::string &Text, uint32_t Stage = GlslFragment)
      : Parsed(Text, Stage) {
    if (!Parsed.Success)
      return;
    // Indexed by Stage below, so the entries have to follow the numbering of the stage constants,
    // and Stage must be less than 6.
    static constexpr unsigned Types[] = {
        ZGLC_SHADERTYPE_Vertex,           ZGLC_SHADERTYPE_Fragment,
        ZGLC_SHADERTYPE_Geometry,         ZGLC_SHADERTYPE_TessellationControl,
        ZGLC_SHADERTYPE_TessellationEval, ZGLC_SHADERTYPE_Compute};
    CompilerContext &Compiler = ParsedShader::getCompiler();
    IntermNode *Root = Parsed.Context->parseTreeRoot;
    Parsed.Builder.finishTree(Root);
    AST_Patcher(*Parsed.Context, nullptr).run(Root);
    ShaderSetup Setup{Parsed.Module,
                      Data,
                      Compiler.getTriple(false),
                      Compiler.getDataLayoutString(false, false),
                      Types[Stage],
                      Types[Stage],
                      /*IsVulkan=*/false,
                      /*Mediump=*/true,
                      /*DebugInfo=*/false,
                      Compiler.shaderLimits};
    CodeGenHelper Builder(Setup, "shader");
    Codegen Generator(*Parsed.Context, Builder);
    // The generator has to know, before it compiles, which elements of each output are used and
    // through which sampler their old contents are read.
    for (VariableSymbol *Output : Parsed.Context->fragmentOutputs) {
      uint32_t Mask = 0, Count = 0;
      Parsed.Context->getUsedElements(Output, Mask, Count);
      Generator.setFbFetchMask(Output->name, Mask, Output->type.arraySize);
      Generator.addFbFetchSampler(Output->name, Parsed.Context->createInoutSampler(Output, Count));
    }
    if (!Generator.compile(Root))
      return;
    // A space follows each name, so the expected strings end in one too. The names come in the
    // order of the symbol lists.
    for (unsigned Kind : {SymbolKind::UniformSubElement, SymbolKind::BufferSubElement})
      for (const Symbol *S : Generator.mSymbolManager.getSymbolList(Kind))
        if (S->has(SymbolFlag::isUsed))
          Used += S->name + " ";
    for (const Symbol *S : Generator.mSymbolManager.getSymbolList(SymbolKind::Sampler))
      if (S->has(SymbolFlag::isSubsampledSampler))
        Subsampled += S->name + " ";
    // The module is owned here and dies with this scope, before the LLVMContext in Parsed that it
    // was built in.
    std::unique_ptr<llvm::Module> M = Builder.releaseModule();
    raw_string_ostream Stream(IR);
    // Printed before the intrinsics are unbound, so the text shows the module as it was generated.
    M->print(Stream, nullptr);
    zgpu::unbindIntrinsics(*M); // LLVM doesn't know their types
    // verifyModule returns true for a broken module. Each test that gets this far thus checks
    // validity as well.
    EXPECT_FALSE(verifyModule(*M, &errs())) << Text;
  }

  ParsedShader Parsed;
  CompileData Data;
  std::string IR;
  std::string Used;       ///< members of uniforms and blocks
  std::string Subsampled; ///< samplers
};

const std::string Fragment = "#version 320 es\nprecision highp float; precision highp int;\n"
                             "in vec4 v; flat in ivec4 k; out vec4 o;\n";

TEST(GlslCodegen, Instructions) {
  // Some numbers follow from the layout. In std140 the rows of a row_major mat3 are 16 bytes
  // apart, so column 1 lies at 4, 4 + 16 = 20 and 4 + 32 = 36. The samplers s[2][3] become one
  // array of 2 * 3 = 6. 70000.0 is beyond the 16-bit float maximum of 65504, so that product must
  // stay a 32-bit float. ~65535u is 4294901760, which a signed comparison would take for -65536;
  // hence icmp ult.
  const std::pair<const char *, std::vector<const char *>> Cases[] = {
      {"void main() { o = v; }", {"store <4 x float> %", "@o"}},
      // The right side may be computed always, or must not.
      {"void main() { o = vec4(v.x > 0.0 && v.y > 0.0); }", {"select i1"}},
      {"int n; bool f() { ++n; return true; }\n"
       "void main() { o = vec4(v.x > 0.0 && f()); }",
       {"phi i1 [ false"}},
      // A copy keeps a function from changing what it shouldn't.
      {"void f(out vec2 a, inout vec2 b) { a = b; b = vec2(1.0); }\n"
       "void main() { vec2 x = v.xy; f(x, x); o = x.xyxy; }",
       {"call void @\"$f.vf2.vf2\"(<2 x float>* %"}},
      // Nor is there one where it only reads.
      {"float f(float a[9], int i) { return a[i]; }\n"
       "void main() { float x[9]; x[k.y] = v.x; o = vec4(f(x, k.x)); }",
       {"@main() {\n  %1 = alloca [9 x float], align 4\n  %2 = load"}},
      {"mat3 f(mat3 m) { return m; }\nvoid main() { o.xyz = f(mat3(v.x))[k.x]; }",
       {"@\"$f.mf3x3\"([3 x <3 x float>]* ", "sret([3 x <3 x float>])"}},
      {"layout(std140, row_major) uniform B { mat3 m; };\nvoid main() { o.xyz = m[1]; }",
       {"(i32 4 to", "(i32 20 to", "(i32 36 to"}},
      {"uniform sampler2D s[2][3];\nvoid main() { o = texture(s[1][k.x], v.xy); }",
       {"@s = external global [6 x i16]"}},
      {"struct S { sampler2D s[2]; }; uniform S u;\n"
       "vec4 f(S x) { return texture(x.s[1], v.xy); }\nvoid main() { o = f(u); }",
       {"@\"u$nestedSamplers\" = external global [2 x i16]"}},
      // An expression without any precision has that of the shader.
      {"void main() { o = vec4(float(k.x > 0) * 70000.0); }", {"float %5, 7.000000e+04"}},
      {"uniform sampler2D s[2];\nvec4 f(sampler2D t[2]) { return texture(t[1], v.xy); }\n"
       "void main() { o = f(s); }",
       {"<4 x float> @\"$f$1.\"()"}},
      {"void main() { switch (k.x) { case 1: o = v; break; case 7: default: o = v.wzyx; } }",
       {"switch i32", "i32 7, label"}},
      // Neither a constant nor a truth value has a precision or sign of its own.
      {"float f(uint a) { return float(a); }\nvoid main() { o = vec4(f(1563796425u)); }",
       {"(i32 1563796425)"}},
      {"void main() { o = vec4(uint(k.x > 0) < ~65535u); }", {"icmp ult"}},
  };
  // Parts are searched one by one from the start of the IR, so their order isn't tested. Some of
  // them hold value numbers such as %5 and change when an earlier instruction is added or dropped.
  for (const auto &[Text, Parts] : Cases) {
    GeneratedShader S(Fragment + Text);
    EXPECT_EQ(S.Parsed.Log, "") << Text;
    for (const char *Part : Parts)
      EXPECT_NE(S.IR.find(Part), std::string::npos) << Part << "\n" << Text << "\n" << S.IR;
  }
}

/// Outputs that the shader names begin with what the framebuffer holds.
TEST(GlslCodegen, FramebufferReads) {
  // The number is how many of the two elements are fetched, and also how many are stored. A
  // constant index touches one element; the uniform k may select either, so both count.
  const std::pair<const char *, unsigned> Cases[] = {{"o[1] *= v;", 1},
                                                     {"if (v.x > 0.0) o[0] = v; o[1].x = v.x;", 2},
                                                     {"o[k] = v;", 2},
                                                     {"vec4 a[2] = o; o[0] = a[1];", 2}};
  for (auto [Text, Fetches] : Cases) {
    GeneratedShader S("#version 300 es\n#extension GL_EXT_shader_framebuffer_fetch : require\n"
                      "precision highp float; in vec4 v; uniform int k;\n"
                      "layout(location = 0) inout vec4 o[2];\nvoid main() { " +
                      std::string(Text) + " }");
    EXPECT_EQ(S.Parsed.Log, "") << Text;
    // The fast-math flag before the type is printed on calls but not on the declaration, which
    // therefore isn't counted.
    EXPECT_EQ(StringRef(S.IR).count("contract <4 x float> @llvm.zgpu.isample"), Fetches)
        << Text << "\n"
        << S.IR;
    // Elements that the shader doesn't mention stay as they are.
    SmallVector<StringRef, 0> Lines;
    StringRef(S.IR).split(Lines, '\n');
    // LLVM prints no addrspace for address space 0, so stores to such memory are left out of the
    // count.
    EXPECT_EQ(count_if(Lines,
                       [](StringRef Line) {
                         return Line.contains(" store ") && Line.contains(" addrspace(");
                       }),
              Fetches)
        << Text;
  }
}

/// The driver learns which textures are stored in tiles.
TEST(GlslCodegen, SubsampledTextures) {
  // Both samplers are read in the same way, so only the layout qualifier can make the difference.
  GeneratedShader S("#version 320 es\n"
                    "#extension GL_TESSALY_texture_foveated_subsampled_layout : require\n"
                    "precision highp float; in vec2 v; out vec4 o;\n"
                    "uniform sampler2D whole; layout(subsampled) uniform sampler2D tiles;\n"
                    "void main() { o = texture(whole, v) + texture(tiles, v); }");
  EXPECT_EQ(S.Parsed.Log, "");
  EXPECT_EQ(S.Subsampled, "tiles ");
}

/// The driver learns which members a shader reads.
TEST(GlslCodegen, UsedMembers) {
  // A constant index marks one element, a variable one marks them all. Copying s[1] marks its
  // every member, though only c.a is read later. Members of a block with an instance name are
  // listed under the block's name, as I.y, and those of a block without one stand alone, as x.
  const std::pair<const char *, const char *> Cases[] = {
      {"o = s[0].a;", "s[0].a "},
      {"o = s[k.x].a;", "s[0].a s[1].a "},
      {"o = vec4(s[1].t.b[2]);", "s[1].t.b "},
      {"S c = s[1]; o = c.a;", "s[1].a s[1].t.b "},
      {"o = x;", "x "},
      {"o = i.y + j[1].z;", "I.y J[1].z "},
      {"o = j[k.x].z;", "J[0].z J[1].z "},
  };
  for (auto [Text, Used] : Cases) {
    GeneratedShader S(Fragment +
                      "struct T { float b[3]; }; struct S { vec4 a; T t; };\n"
                      "uniform S s[2]; uniform A { vec4 x; };\n"
                      "uniform I { vec4 y; } i; uniform J { vec4 z; } j[2];\n"
                      "void main() { " +
                      Text + " }");
    EXPECT_EQ(S.Parsed.Log, "") << Text;
    // The whole string is compared, so a member too many fails like one too few.
    EXPECT_EQ(S.Used, Used) << Text;
  }
}

/// The driver finds the register that says whether a vertex ends its strip.
TEST(GlslCodegen, GeometryFlags) {
  GeneratedShader S("#version 320 es\nlayout(points) in; layout(points, max_vertices = 1) out;\n"
                    "void main() { gl_Position = gl_in[0].gl_Position; EmitVertex(); }",
                    GlslGeometry);
  EXPECT_EQ(S.Parsed.Log, "");
  // This is a literal search, so each argument has to be printed exactly like this.
  EXPECT_NE(S.IR.find("@oMisc, i32 5, i32 1, i64 0, i32 304900,"), std::string::npos) << S.IR;
}

} // namespace
