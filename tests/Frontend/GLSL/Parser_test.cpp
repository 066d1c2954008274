// Texts of shaders, and what the parser makes of them.

#include "ParsedShader.h"
#include "gtest/gtest.h"
#include <ctime>

using namespace zcc;

namespace {

const std::string Es3 = "#version 300 es\nprecision mediump float;\n";

// A Count of 0 gives an empty string.
std::string repeat(const std::string &Text, unsigned Count) {
  std::string Result;
  while (Count--)
    Result += Text;
  return Result;
}

struct TextCase {
  const char *Text;
  const char *Log; ///< the whole of it
};

/// Statements of `main`. What they leave in `x` must be the constant 1.
TEST(GlslPreprocessor, Macros) {
  // Some cases turn on a single rule. A backslash at the end of a // comment pulls the next line
  // into it, so x = 2 never happens. A macro that names itself isn't expanded again. In the long
  // #if, 2 + 3 * 4 is 14, 1 << 3 | 1 is 9, and -7 / 2 is rounded towards zero to -3. Q / 0 does no
  // harm after || 1, as it isn't needed for the result. Of several true branches only the first
  // one counts.
  const char *const Cases[] = {
      "#define A 1\nx = A;",
      "#define A(a, b) a b\nx = A(, 1);",
      "#define F(a) a\n#define G F\nx = G(1);",
      "#define F(a) a\nx = F\n(\n1\n);",
      "#define F() 1\n#define CALL(f) f()\nx = CALL(F);",
      "#define B C\n#define C 1\n#define A B\nx = A;",
      "#define A 2\n#undef A\n#define A 1\nx = A;",
      "#define x x\nx = 1;",
      "#define x y\n#define y x\nx = 1;",
      "#define CO\\\nNT 1\nx = CONT;",
      "/* a\n */ x = /* b */ 1; // c \\\n x = 2;",
      "x = __LINE__ - 4;",
      "x = __VERSION__ - 299;",
      "#ifdef GL_ES\nx = 1;\n#endif",
      "#if 0\n#if 1\n#else\n#endif\n#elif 1\nx = 1;\n#elif 1\nx = 3;\n#else\nx = 4;\n#endif",
      "#if (2 + 3 * 4 == 14) && !defined(Q) && (1 << 3 | 1) == 9 && -7 / 2 == -3\nx = 1;\n#endif",
      "#if defined Q || 1 || Q / 0\nx = 1;\n#endif",
      "#define NONE\n#define EQ ==\n#define END )\n#if (1 NONE EQ 1 END NONE\nx = 1;\n#endif",
  };
  for (const char *Text : Cases) {
    // The text gets lines of its own, since a directive must begin a line and a closing brace
    // behind one would become part of it.
    ParsedShader S("#version 300 es\n/**/ void main() { int x;\n" + std::string(Text) + "\n}");
    EXPECT_EQ(S.Log, "") << Text;
    // Ends the test here, because the tree can't be printed without a root.
    ASSERT_TRUE(S.Context->parseTreeRoot) << Text;
    std::string Tree = getTreeText(S.Context->parseTreeRoot);
    // Searching from the last mention of x skips constants in earlier statements. If x isn't
    // found, Last is npos and the search below finds nothing, so the case fails.
    size_t Last = Tree.rfind("'x' (int)");
    EXPECT_NE(Tree.find("1 (const int)", Last), std::string::npos) << Text << "\n" << Tree;
  }
}

/// One mistake gives one message, with its line.
TEST(GlslParser, Messages) {
  const TextCase Cases[] = {
      {"void main() { a = 1; }", "ERROR: 0:3: 'a' : undeclared identifier"},
      {"void main() { float a = 1; float b = a + c * 2.0 - a; }",
       "ERROR: 0:3: 'c' : undeclared identifier"},
      {"void main() { vec3 a; vec2 b; a = a + b; }",
       "ERROR: 0:3: '+' :  wrong operand types  no operation '+' exists that takes a left-hand "
       "operand of type '3-component vector of float' and a right operand of type '2-component "
       "vector of float' (or there is no acceptable conversion)"},
      {"void main() {\n  int a = 1\n  a = 2;\n}", "ERROR: 0:5: 'a' : Syntax error:  syntax error"},
      {"void main() { vec3 a; a.xyzz.q = 1.0; }",
       "ERROR: 0:3: 'assign' :  l-value of swizzle cannot have duplicate components"},
      {"void main() { f(1.0); }", "ERROR: 0:3: 'f' : no matching overloaded function found"},
      {"float f(float a) { return a; }\nvoid main() { f(true); }",
       "ERROR: 0:4: 'f' : no matching overloaded function found"},
      {"float f(float a) { return true; }",
       "ERROR: 0:3: 'return' : function return is not matching type:"},
      {"void main() { float a; float a; }", "ERROR: 0:3: 'a' : redefinition"},
      {"int class;", "ERROR: 0:3: 'class' : Reserved word."},
      {"void main() { if (1) ; }", "ERROR: 0:3: '' : boolean expression expected"},
      {"void main() { break; }",
       "ERROR: 0:3: '' : break statement only allowed in loop and switch statements"},
      {"void main() { const float a; }",
       "ERROR: 0:3: 'a' : variables with qualifier 'const' must be initialized"},
      {"#define A(a) a\nvoid main() { A(1; }",
       "ERROR: 0:5: '' :     GLSL compile error:   EOF in Macro  A"},
      {"#error no good", "ERROR: 0:3: '' :     GLSL error:  no good"},
      {"#if 1", "ERROR: 0:4: '' :     GLSL compile error:  #endif missing."},
      {"#foo", "ERROR: 0:3: '' :     GLSL error:  Invalid Directive foo"},
      {"void main() { int a = 08; }", "ERROR: 0:3: '08' : Invalid Octal number."},
      {"void main() { float a = 1f; }", "ERROR: 0:3: 'f' : Syntax error:  syntax error"},
      {"void main() { int a = 99999999999; }", "ERROR: 0:3: '99999999999' : Integer overflow:"},
      {"void main() { $; }", "ERROR: 0:3: '$' : Unknown char"},
      {"#define GL_FOO 1",
       "ERROR: 0:3: 'GL_FOO' :     GLSL compile error:  : name must not start with GL_"},
      {"#define A 1\n#define A 2",
       "ERROR: 0:4: 'A' :     GLSL compile error:  new macro body must match the old macro body"},
      {"#extension GL_FOO : require", "ERROR: 0:3: '' :     GLSL compile error:  Extension "
                                      "directives must occur before any non-preprocessor tokens."},
      {"void main() {", "ERROR: 0:4: 'premature EOF' : Syntax error:  syntax error"},
      {"float a = 1.0, b = 1;\nuniform int c = 1;",
       "ERROR: 0:4: 'uniform' :  cannot initialize this type of qualifier"},
      {"void main() { switch (1) {\ncase 1:\ncase 1: break; float f; } }",
       "ERROR: 0:5: '' : Duplicated constant expression in a case label"},
      {"#else", "ERROR: 0:3: '' :     GLSL compile error:  #else mismatch"},
      {"#if A(\n#endif", "ERROR: 0:3: 'A' :     GLSL compile error:  unresolved identifier"},
      {"#line 40\nx", "ERROR: 0:41: 'premature EOF' : Syntax error:  syntax error"},
      {"#version 300 es", "ERROR: 0:3: '' :     GLSL error: #version must occur before any other "
                          "statement in the program"},
  };
  for (const TextCase &Case : Cases) {
    ParsedShader S(Es3 + Case.Text + "\n");
    // Only white space at the end is dropped, so a second message fails the comparison.
    EXPECT_EQ(llvm::StringRef(S.Log).rtrim(), Case.Log) << Case.Text;
    EXPECT_FALSE(S.Success) << Case.Text;
  }
}

TEST(GlslParser, Tree) {
  ParsedShader S(Es3 + R"(uniform sampler2D u_image;
in highp vec2 v_uv;
float premultiply(vec4 texel, out vec3 rgb) { rgb = texel.rgb; return texel.a; }
void main() {
  vec3 rgb;
  float alpha = premultiply(texture(u_image, v_uv), rgb);
})");
  ASSERT_EQ(S.Log, "");
  std::string Tree = getTreeText(S.Context->parseTreeRoot);
  // The declaration of alpha is the sixth line of the text, 2 + 6 = 8, hence 0:8. The indentation
  // is compared too, so this also checks what is nested in what. The function's name carries one
  // part for each parameter, vf4 and vf3.
  EXPECT_NE(Tree.find(R"(0:8         Sequence
0:8           Assign = (float) (mediump)
0:8             'alpha' (float) (mediump)
0:8             Function Call: premultiply.vf4.vf3 (float) (mediump)
0:8               Texture2d (4-component vector of float) (undefined)
0:8                 'u_image' (uniform sampler2D) (mediump)
0:8                 'v_uv' (varying 2-component vector of float) (highp)
0:8               'rgb' (3-component vector of float) (mediump)
)"),
            std::string::npos)
      << Tree;

  // In a row, each operator is one deeper than the next.
  ParsedShader Row(Es3 + "uniform float x; void main() { float y = x" + repeat(" + x", 5000) +
                   "; }");
  // At two spaces a level, 5000 nested operators would need about 2 * 5000 * 5000 / 2 = 25 million
  // characters of indentation. The limit holds only if the deep levels aren't indented in full.
  EXPECT_LT(getTreeText(Row.Context->parseTreeRoot).size(), 3'000'000u);
}

/// Whatever comes in, an answer goes out.
TEST(GlslParser, HostileTexts) {
  std::string Bytes;
  // Gives values from 1 to 255 and never 0, which would end the C string early. For example, 0
  // gives 1, 1 gives 38 and 7 gives 259 % 255 + 1 = 5. As 37 and 255 share no factor, each value
  // turns up.
  for (unsigned I = 0; I != 4096; ++I)
    Bytes += char(I * 37 % 255 + 1);
  const std::string Deep(100000, '(');
  // Small texts can stand for enormous results: 60 nested calls of A(x) double the 1 to 2^60
  // copies, and the array b has 3 * (2^31 - 1)^2 elements, more than a signed 64-bit number holds.
  const std::string Texts[] = {
      Bytes,
      "",
      "#",
      "/*",
      "float a = " + repeat("(", 10000) + "1.0" + repeat(")", 10000) + ";",
      "float a = " + Deep,
      "void main() { int a = 1; int b = a" + repeat(" + a", 20000) + "; }",
      "void main() { int a = 1; a = " + repeat("- ", 50000) + "a; }",
      "void main() " + repeat("{", 9000) + repeat("}", 9000),
      "void main() { int a; " + repeat("if (a == 1) a = 2; else ", 9000) + "a = 3; }",
      "#define A A A\nint A;",
      "#define A B B\n#define B A A\nint A;",
      "#define A(x) x x\nint " + repeat("A(", 60) + "1" + repeat(")", 60) + ";",
      repeat("#if 1\n", 20000),
      "#if 0\n#elif 0\n" + repeat("#elif 0\n", 20000) + "#endif",
      "#define F(x) x\nF(" + std::string(50000, ','),
      "int " + std::string(1000000, 'a') + ";",
      "float a = 1" + std::string(1000000, '0') + ".0e99999999999999999999;",
      "float a[2147483647]; float b[3][2147483647][2147483647];",
      "struct S0 { vec4 a; };\n" +
          [] {
            std::string Text;
            // Each struct holds two of the one before, so S64 contains 2^64 vectors, one more than
            // a 64-bit count can express.
            for (unsigned I = 0; I != 64; ++I)
              Text +=
                  "struct S" + std::to_string(I + 1) + " { S" + std::to_string(I) + " a, b; };\n";
            return Text + "uniform S64 s;";
          }(),
  };
  // Without a version line the options keep their default version, so each text is tried under
  // both settings.
  for (const std::string &Text : Texts)
    for (const std::string &Version : {std::string(), Es3}) {
      std::clock_t Start = std::clock(); // counts no other process
      ParsedShader S(Version + Text);
      // Only construction is timed, not the destructor. Messages show 80 characters, as some texts
      // have a million.
      EXPECT_LT(std::clock() - Start, 10 * CLOCKS_PER_SEC) << Text.substr(0, 80);
      EXPECT_LT(S.Log.size(), 4000000u) << Text.substr(0, 80);
      // Either outcome is accepted, but a text that is refused must leave a reason in the log.
      EXPECT_TRUE(S.Success || !S.Log.empty()) << Text.substr(0, 80);
    }
}

} // namespace
