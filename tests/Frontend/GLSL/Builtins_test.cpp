// Each built-in function of the language can be called, and those with constant arguments have the
// right value.

#include "CheckedShader.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringSwitch.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

//===----------------------------------------------------------------------===//
// Prototypes
//
// genType is float, vec2, vec3 and vec4, vec the last three, and mat any matrix. A prototype with
// gvec4 or gsampler stands for three. An argument in brackets can be left out, a constant one must
// be constant, and `var` is an input.
//===----------------------------------------------------------------------===//

struct Language {
  // AllCanBeCalled writes this into the #version line, with "es" behind it from 300 on. Only 320
  // gets a precision for all the sampler and image types there, 300 gets one for the 2D samplers
  // and 100 gets none, so the prototypes of an older version must keep to types that have a
  // precision without it.
  int Version;
  // One of the PipelineStage numbers. The stage decides what may be listed: the bracketed bias of
  // a texture function stands under Fragment alone, while the compute and vertex entries have the
  // same functions without it.
  uint32_t Stage;
  // A semicolon separates two prototypes and does not end one. After the last there must be none,
  // because the empty piece behind it would reach makeCaller, which needs at least a closing
  // parenthesis to drop. A prototype must also stay on one line, since its parts are split at
  // single spaces.
  const char *Prototypes;
};

// Each entry becomes one shader. A new built-in therefore needs only a prototype under a version
// and stage that have it, and the smaller entries hold what differs from the first, such as the
// names with 2D and Cube in them that belong to version 100.
const Language Languages[] = {
    {320, Fragment, R"(
genType radians(genType); genType degrees(genType); genType sin(genType); genType cos(genType);
genType tan(genType); genType asin(genType); genType acos(genType); genType atan(genType, genType);
genType atan(genType); genType sinh(genType); genType cosh(genType); genType tanh(genType);
genType asinh(genType); genType acosh(genType); genType atanh(genType);
genType pow(genType, genType); genType exp(genType); genType log(genType); genType exp2(genType);
genType log2(genType); genType sqrt(genType); genType inversesqrt(genType); genType abs(genType);
genIType abs(genIType); genType sign(genType); genIType sign(genIType); genType floor(genType);
genType trunc(genType); genType round(genType); genType roundEven(genType); genType ceil(genType);
genType fract(genType); genType mod(genType, float); genType mod(genType, genType);
genType modf(genType, out genType); genType min(genType, genType); genType min(genType, float);
genIType min(genIType, genIType); genIType min(genIType, int); genUType min(genUType, genUType);
genUType min(genUType, uint); genType max(genType, genType); genType max(genType, float);
genIType max(genIType, genIType); genIType max(genIType, int); genUType max(genUType, genUType);
genUType max(genUType, uint); genType clamp(genType, genType, genType);
genType clamp(genType, float, float); genIType clamp(genIType, genIType, genIType);
genIType clamp(genIType, int, int); genUType clamp(genUType, genUType, genUType);
genUType clamp(genUType, uint, uint); genType mix(genType, genType, genType);
genType mix(genType, genType, float); genType mix(genType, genType, genBType);
genIType mix(genIType, genIType, genBType); genUType mix(genUType, genUType, genBType);
genBType mix(genBType, genBType, genBType); genType step(genType, genType);
genType step(float, genType); genType smoothstep(genType, genType, genType);
genType smoothstep(float, float, genType); genBType isnan(genType); genBType isinf(genType);
genIType floatBitsToInt(genType); genUType floatBitsToUint(genType);
genType intBitsToFloat(genIType); genType uintBitsToFloat(genUType);
genType fma(genType, genType, genType); genType frexp(genType, out genIType);
genType ldexp(genType, genIType); uint packSnorm2x16(vec2); vec2 unpackSnorm2x16(uint);
uint packUnorm2x16(vec2); vec2 unpackUnorm2x16(uint); uint packHalf2x16(vec2);
vec2 unpackHalf2x16(uint); uint packUnorm4x8(vec4); uint packSnorm4x8(vec4);
vec4 unpackUnorm4x8(uint); vec4 unpackSnorm4x8(uint); float length(genType);
float distance(genType, genType); float dot(genType, genType); vec3 cross(vec3, vec3);
genType normalize(genType); genType faceforward(genType, genType, genType);
genType reflect(genType, genType); genType refract(genType, genType, float);
mat matrixCompMult(mat, mat); mat2 outerProduct(vec2, vec2); mat3 outerProduct(vec3, vec3);
mat4 outerProduct(vec4, vec4); mat2x3 outerProduct(vec3, vec2); mat3x2 outerProduct(vec2, vec3);
mat2x4 outerProduct(vec4, vec2); mat4x2 outerProduct(vec2, vec4); mat3x4 outerProduct(vec4, vec3);
mat4x3 outerProduct(vec3, vec4); mat2 transpose(mat2); mat3 transpose(mat3); mat4 transpose(mat4);
mat2x3 transpose(mat3x2); mat3x2 transpose(mat2x3); mat2x4 transpose(mat4x2);
mat4x2 transpose(mat2x4); mat3x4 transpose(mat4x3); mat4x3 transpose(mat3x4);
float determinant(mat2); float determinant(mat3); float determinant(mat4); mat2 inverse(mat2);
mat3 inverse(mat3); mat4 inverse(mat4); bvec lessThan(vec, vec); bvec lessThan(ivec, ivec);
bvec lessThan(uvec, uvec); bvec lessThanEqual(vec, vec); bvec lessThanEqual(ivec, ivec);
bvec lessThanEqual(uvec, uvec); bvec greaterThan(vec, vec); bvec greaterThan(ivec, ivec);
bvec greaterThan(uvec, uvec); bvec greaterThanEqual(vec, vec); bvec greaterThanEqual(ivec, ivec);
bvec greaterThanEqual(uvec, uvec); bvec equal(vec, vec); bvec equal(ivec, ivec);
bvec equal(uvec, uvec); bvec equal(bvec, bvec); bvec notEqual(vec, vec); bvec notEqual(ivec, ivec);
bvec notEqual(uvec, uvec); bvec notEqual(bvec, bvec); bool any(bvec); bool all(bvec);
bvec not(bvec); genIType bitfieldExtract(genIType, int, int);
genUType bitfieldExtract(genUType, int, int);
genIType bitfieldInsert(genIType, genIType, int, int);
genUType bitfieldInsert(genUType, genUType, int, int); genIType bitfieldReverse(genIType);
genUType bitfieldReverse(genUType); genIType bitCount(genIType); genIType bitCount(genUType);
genIType findLSB(genIType); genIType findLSB(genUType); genIType findMSB(genIType);
genIType findMSB(genUType); genUType uaddCarry(genUType, genUType, out genUType);
genUType usubBorrow(genUType, genUType, out genUType);
void umulExtended(genUType, genUType, out genUType, out genUType);
void imulExtended(genIType, genIType, out genIType, out genIType);
ivec2 textureSize(gsampler2D, int); ivec3 textureSize(gsampler3D, int);
ivec2 textureSize(gsamplerCube, int); ivec2 textureSize(sampler2DShadow, int);
ivec2 textureSize(samplerCubeShadow, int); ivec3 textureSize(gsamplerCubeArray, int);
ivec3 textureSize(samplerCubeArrayShadow, int); ivec3 textureSize(gsampler2DArray, int);
ivec3 textureSize(sampler2DArrayShadow, int); int textureSize(gsamplerBuffer);
ivec2 textureSize(gsampler2DMS); ivec3 textureSize(gsampler2DMSArray);
gvec4 texture(gsampler2D, vec2, [float]); gvec4 texture(gsampler3D, vec3, [float]);
gvec4 texture(gsamplerCube, vec3, [float]); float texture(sampler2DShadow, vec3, [float]);
float texture(samplerCubeShadow, vec4, [float]); gvec4 texture(gsampler2DArray, vec3, [float]);
gvec4 texture(gsamplerCubeArray, vec4, [float]); float texture(sampler2DArrayShadow, vec4);
float texture(samplerCubeArrayShadow, vec4, float); gvec4 textureProj(gsampler2D, vec3, [float]);
gvec4 textureProj(gsampler2D, vec4, [float]); gvec4 textureProj(gsampler3D, vec4, [float]);
float textureProj(sampler2DShadow, vec4, [float]); gvec4 textureLod(gsampler2D, vec2, float);
gvec4 textureLod(gsampler3D, vec3, float); gvec4 textureLod(gsamplerCube, vec3, float);
float textureLod(sampler2DShadow, vec3, float); gvec4 textureLod(gsampler2DArray, vec3, float);
gvec4 textureLod(gsamplerCubeArray, vec4, float);
gvec4 textureOffset(gsampler2D, vec2, const ivec2, [float]);
gvec4 textureOffset(gsampler3D, vec3, const ivec3, [float]);
float textureOffset(sampler2DShadow, vec3, const ivec2, [float]);
gvec4 textureOffset(gsampler2DArray, vec3, const ivec2, [float]);
gvec4 texelFetch(gsampler2D, ivec2, int); gvec4 texelFetch(gsampler3D, ivec3, int);
gvec4 texelFetch(gsampler2DArray, ivec3, int); gvec4 texelFetch(gsamplerBuffer, int);
gvec4 texelFetch(gsampler2DMS, ivec2, int); gvec4 texelFetch(gsampler2DMSArray, ivec3, int);
gvec4 texelFetchOffset(gsampler2D, ivec2, int, const ivec2);
gvec4 texelFetchOffset(gsampler3D, ivec3, int, const ivec3);
gvec4 texelFetchOffset(gsampler2DArray, ivec3, int, const ivec2);
gvec4 textureProjOffset(gsampler2D, vec3, const ivec2, [float]);
gvec4 textureProjOffset(gsampler2D, vec4, const ivec2, [float]);
gvec4 textureProjOffset(gsampler3D, vec4, const ivec3, [float]);
float textureProjOffset(sampler2DShadow, vec4, const ivec2, [float]);
gvec4 textureLodOffset(gsampler2D, vec2, float, const ivec2);
gvec4 textureLodOffset(gsampler3D, vec3, float, const ivec3);
float textureLodOffset(sampler2DShadow, vec3, float, const ivec2);
gvec4 textureLodOffset(gsampler2DArray, vec3, float, const ivec2);
gvec4 textureProjLod(gsampler2D, vec3, float); gvec4 textureProjLod(gsampler2D, vec4, float);
gvec4 textureProjLod(gsampler3D, vec4, float); float textureProjLod(sampler2DShadow, vec4, float);
gvec4 textureProjLodOffset(gsampler2D, vec3, float, const ivec2);
gvec4 textureProjLodOffset(gsampler2D, vec4, float, const ivec2);
gvec4 textureProjLodOffset(gsampler3D, vec4, float, const ivec3);
float textureProjLodOffset(sampler2DShadow, vec4, float, const ivec2);
gvec4 textureGrad(gsampler2D, vec2, vec2, vec2); gvec4 textureGrad(gsampler3D, vec3, vec3, vec3);
gvec4 textureGrad(gsamplerCube, vec3, vec3, vec3);
float textureGrad(sampler2DShadow, vec3, vec2, vec2);
float textureGrad(samplerCubeShadow, vec4, vec3, vec3);
gvec4 textureGrad(gsampler2DArray, vec3, vec2, vec2);
float textureGrad(sampler2DArrayShadow, vec4, vec2, vec2);
gvec4 textureGrad(gsamplerCubeArray, vec4, vec3, vec3);
gvec4 textureGradOffset(gsampler2D, vec2, vec2, vec2, const ivec2);
gvec4 textureGradOffset(gsampler3D, vec3, vec3, vec3, const ivec3);
float textureGradOffset(sampler2DShadow, vec3, vec2, vec2, const ivec2);
gvec4 textureGradOffset(gsampler2DArray, vec3, vec2, vec2, const ivec2);
float textureGradOffset(sampler2DArrayShadow, vec4, vec2, vec2, const ivec2);
gvec4 textureProjGrad(gsampler2D, vec3, vec2, vec2);
gvec4 textureProjGrad(gsampler2D, vec4, vec2, vec2);
gvec4 textureProjGrad(gsampler3D, vec4, vec3, vec3);
float textureProjGrad(sampler2DShadow, vec4, vec2, vec2);
gvec4 textureProjGradOffset(gsampler2D, vec3, vec2, vec2, const ivec2);
gvec4 textureProjGradOffset(gsampler2D, vec4, vec2, vec2, const ivec2);
gvec4 textureProjGradOffset(gsampler3D, vec4, vec3, vec3, const ivec3);
float textureProjGradOffset(sampler2DShadow, vec4, vec2, vec2, const ivec2);
gvec4 textureGather(gsampler2D, vec2); gvec4 textureGather(gsampler2D, vec2, const int);
gvec4 textureGather(gsampler2DArray, vec3); gvec4 textureGather(gsampler2DArray, vec3, const int);
gvec4 textureGather(gsamplerCube, vec3); gvec4 textureGather(gsamplerCube, vec3, const int);
gvec4 textureGather(gsamplerCubeArray, vec4);
gvec4 textureGather(gsamplerCubeArray, vec4, const int);
vec4 textureGather(sampler2DShadow, vec2, float);
vec4 textureGather(sampler2DArrayShadow, vec3, float);
vec4 textureGather(samplerCubeShadow, vec3, float);
vec4 textureGather(samplerCubeArrayShadow, vec4, float);
gvec4 textureGatherOffset(gsampler2D, vec2, ivec2);
gvec4 textureGatherOffset(gsampler2D, vec2, ivec2, const int);
gvec4 textureGatherOffset(gsampler2DArray, vec3, ivec2);
vec4 textureGatherOffset(sampler2DShadow, vec2, float, ivec2);
vec4 textureGatherOffset(sampler2DArrayShadow, vec3, float, ivec2); genType dFdx(genType);
genType dFdy(genType); genType fwidth(genType); genType interpolateAtCentroid(var genType);
genType interpolateAtSample(var genType, int); genType interpolateAtOffset(var genType, vec2);
ivec2 imageSize(gimage2D); ivec3 imageSize(gimage3D); ivec2 imageSize(gimageCube);
ivec3 imageSize(gimageCubeArray); ivec3 imageSize(gimage2DArray); int imageSize(gimageBuffer);
void memoryBarrier(); void memoryBarrierBuffer(); void memoryBarrierImage()
)"},
    {320, Compute, R"(
void memoryBarrierShared(); void groupMemoryBarrier(); void memoryBarrier();
gvec4 texture(gsampler2D, vec2); gvec4 textureLod(gsampler2D, vec2, float)
)"},
    {320, Geometry, R"(
void EmitVertex(); void EndPrimitive()
)"},
    {100, Fragment, R"(
vec4 texture2D(sampler2D, vec2, [float]); vec4 texture2DProj(sampler2D, vec3, [float]);
vec4 texture2DProj(sampler2D, vec4, [float]); vec4 textureCube(samplerCube, vec3, [float]);
genType radians(genType); genType atan(genType, genType); genType mod(genType, float);
genType mix(genType, genType, float); genType smoothstep(float, float, genType);
genType refract(genType, genType, float); mat2 matrixCompMult(mat2, mat2); bvec lessThan(vec, vec);
bvec equal(bvec, bvec); bvec not(bvec)
)"},
    {100, Vertex, R"(
vec4 texture2D(sampler2D, vec2); vec4 texture2DLod(sampler2D, vec2, float);
vec4 texture2DProjLod(sampler2D, vec3, float); vec4 texture2DProjLod(sampler2D, vec4, float);
vec4 textureCubeLod(samplerCube, vec3, float)
)"},
    {300, Vertex, R"(
gvec4 texture(gsampler2D, vec2); gvec4 textureLod(gsampler2D, vec2, float); mat3 inverse(mat3);
uint packHalf2x16(vec2); genBType isnan(genType)
)"},
};

/// The text with each word Name replaced.
std::string replaceWord(StringRef Text, StringRef Name, StringRef By) {
  // Collects what is finished, while Text shrinks to what is still to be searched. For "bvec
  // lessThan(vec, vec)" with "vec" and "vec2", the match at 1 is passed over because of the b
  // before it, the one at 14 is replaced, and after another round the result is "bvec
  // lessThan(vec2, vec2)".
  std::string Result;
  while (true) {
    // Zero stands for "not searched yet" as well as for a match at the very start. Both end well:
    // a match at 0 has no letter before it and leaves the loop at once, so the search never starts
    // again from there.
    size_t Place = 0;
    do
      Place = Text.find(Name, Place ? Place + 1 : 0);
    while (Place != StringRef::npos && Place && isAlnum(Text[Place - 1]));
    // No further match, so the remaining text is taken over as it is. This is also how a text
    // without the word comes back unchanged, which expand relies on to find out whether a word
    // occurs.
    if (Place == StringRef::npos)
      return Result + Text.str();
    StringRef Rest = Text.drop_front(Place + Name.size());
    // A letter or digit behind the name makes it part of a longer word. So "vec" leaves vec2 alone
    // and "mat" leaves mat3x2 alone, and types that a prototype spells out survive the replacement
    // of the general ones.
    bool IsWord = Rest.empty() || !isAlnum(Rest[0]);
    // A name that is only the start of a longer word is copied too, since Text goes on behind it
    // in either case.
    Result += Text.take_front(Place).str() + (IsWord ? By : Name).str();
    // The search goes on behind the replaced word, never inside the replacement. Otherwise
    // replacing "vec" by "vec2" would find its own result again.
    Text = Rest;
  }
}

// Appends to Result the prototypes that one line of the table stands for, all with concrete types.
// It takes away one kind of shorthand at a time and calls itself with the outcome: first an
// argument in brackets, then the g names, and last the type groups, which end the recursion. A
// prototype without any shorthand is appended once as it is.
void expand(const std::string &Prototype, std::vector<std::string> &Result) {
  // The comma belongs to what is searched for, so that the short form loses it along with the
  // argument.
  size_t Optional = Prototype.find(", [");
  if (Optional != std::string::npos) {
    // The form without the argument. Everything from the comma on is cut, so the argument in
    // brackets has to be the last one: "texture(gsampler2D, vec2, [float])" becomes
    // "texture(gsampler2D, vec2)".
    expand(Prototype.substr(0, Optional) + ")", Result);
    std::string Full = Prototype;
    // The closing bracket goes first. It lies behind the opening one, so erasing it leaves
    // Optional + 2, the place of the opening bracket, valid; the other way round its own place
    // would have moved by one.
    Full.erase(Prototype.find(']'), 1).erase(Optional + 2, 1);
    return expand(Full, Result);
  }
  // These names are looked for as plain parts of the text and not as words, since they occur only
  // with something behind them, as in gvec4 and gsampler2DArray.
  for (const char *Generic : {"gvec", "gsampler", "gimage"})
    if (Prototype.find(Generic) != std::string::npos) {
      // The g of all three names is replaced by the same prefix, so that the result type fits the
      // sampler. "gvec4 texture(gsampler2D, vec2)" gives vec4 with sampler2D, ivec4 with
      // isampler2D and uvec4 with usampler2D, but no mixture. The search for the next g name ends
      // because none of the prefixes puts a g back.
      for (const char *Prefix : {"", "i", "u"}) {
        std::string Typed = Prototype;
        for (StringRef Name : {"gvec", "gsampler", "gimage"})
          for (size_t Place; (Place = Typed.find(Name.str())) != std::string::npos;)
            Typed.replace(Place, 1, Prefix);
        expand(Typed, Result);
      }
      // One name found is enough, as the others were replaced along with it. Going on to the next
      // name would append the same prototypes once more.
      return;
    }

  // The place in a list ties the groups together: entry 1 of genType is vec2, and entry 1 of
  // genIType is ivec2. Groups that occur in the same prototype must therefore have lists of the
  // same length. The gen groups have four entries, the vector groups three, and mat stands alone
  // with nine.
  static const std::pair<const char *, std::vector<const char *>> Groups[] = {
      {"genType", {"float", "vec2", "vec3", "vec4"}},
      {"genIType", {"int", "ivec2", "ivec3", "ivec4"}},
      {"genUType", {"uint", "uvec2", "uvec3", "uvec4"}},
      {"genBType", {"bool", "bvec2", "bvec3", "bvec4"}},
      {"vec", {"vec2", "vec3", "vec4"}},
      {"ivec", {"ivec2", "ivec3", "ivec4"}},
      {"uvec", {"uvec2", "uvec3", "uvec4"}},
      {"bvec", {"bvec2", "bvec3", "bvec4"}},
      {"mat", {"mat2", "mat3", "mat4", "mat2x3", "mat2x4", "mat3x2", "mat3x4", "mat4x2", "mat4x3"}},
  };
  // Starts with one text, which is the result if no group occurs, as for "void EmitVertex()".
  std::vector<std::string> Texts(1, Prototype);
  // For "genType ldexp(genType, genIType)" the first group makes four texts, from "float
  // ldexp(float, genIType)" to "vec4 ldexp(vec4, genIType)". The second group finds four texts
  // already there and finishes each with the type at the same place, so vec2 meets ivec2. There
  // are four results and not sixteen.
  for (const auto &Group : Groups) {
    // Replacing the word by nothing changes the prototype exactly if the word occurs in it. The
    // question is put to the untouched prototype, not to the texts that earlier groups have
    // already changed.
    if (replaceWord(Prototype, Group.first, "") == Prototype)
      continue;
    // All groups of a prototype go through their types together.
    Texts.resize(Group.second.size(), Prototype);
    // Each text is replaced in place and not made anew from the prototype, so that the types of
    // earlier groups stay in it.
    for (unsigned I = 0; I != Texts.size(); ++I)
      Texts[I] = replaceWord(Texts[I], Group.first, Group.second[I]);
  }
  Result.insert(Result.end(), Texts.begin(), Texts.end());
}

/// `R f7(A a0, B a1) { return name(a0, a1); }`
std::string makeCaller(StringRef Prototype, unsigned Number) {
  // All three are parts of the prototype's own text, without copies. The first space ends the
  // return type and the first parenthesis ends the name, which leaves "vec2, float)" in Types for
  // "vec4 texture2DLod(vec2, float)".
  StringRef ReturnType, Name, Types;
  std::tie(ReturnType, Name) = Prototype.split(' ');
  std::tie(Name, Types) = Name.split('(');
  std::string Globals, Parameters, Arguments;
  SmallVector<StringRef, 8> List;
  // Takes off the closing parenthesis. Without KeepEmpty=false, "memoryBarrier()" would yield one
  // empty type, and the call would get an argument that the function does not have.
  Types.drop_back().split(List, ", ", -1, /*KeepEmpty=*/false);
  for (unsigned I = 0; I != List.size(); ++I) {
    StringRef Type = List[I];
    // A parameter lives in its own function, so its place in the list is name enough. An input is
    // global and shared by the whole shader, so it is named after the function's number instead; a
    // prototype can thus have one `var` argument.
    std::string Argument = (Type.startswith("var ") ? "v" + Twine(Number) : "a" + Twine(I)).str();
    // A constant argument is written into the call, because a parameter is not a constant
    // expression. "const ivec2" becomes ivec2(1), which is good as an offset, and "const int"
    // becomes int(1), which is good as the component of textureGather, where 0 to 3 are allowed.
    // An argument with `out` needs no case of its own: the word stays in the parameter's type, and
    // a parameter can be written to.
    if (Type.consume_front("const "))
      Argument = (Type + "(1)").str();
    else if (Type.consume_front("var "))
      Globals += ("in " + Type + " " + Argument + "; ").str();
    else
      Parameters += ((Parameters.empty() ? "" : ", ") + Type + " " + Argument).str();
    Arguments += (I ? ", " : "") + Argument;
  }
  // Number 7 with "float interpolateAtSample(var float, int)" gives "in float v7; float f7(int a1)
  // { return interpolateAtSample(v7, a1); }". The number in the name keeps the functions of a
  // shader apart even where their parameters agree. The return statement also checks the result
  // type, as a wrong one would have to be converted; a void function has nothing to return.
  return (Twine(Globals) + ReturnType + " f" + Twine(Number) + "(" + Parameters + ") { " +
          (ReturnType == "void" ? "" : "return ") + Name + "(" + Arguments + "); }\n")
      .str();
}

// Builds one shader for each language, with a small function around each call. The functions are
// never called themselves: it is enough that the checks go through their bodies. The compute and
// geometry shaders have no layout, which does not make them incorrect here, since such errors are
// left to the link.
TEST(GlslBuiltins, AllCanBeCalled) {
  for (const Language &L : Languages) {
    std::string Text =
        "#version " + std::to_string(L.Version) + (L.Version >= 300 ? " es\n" : "\n");
    // A fragment shader has no precision for float by default, and nearly all the prototypes use
    // float or vectors of it.
    Text += "precision highp float;\n";
    // GLSL ES gives most sampler types and all image types no precision by default, so their use
    // as parameters would be refused. The statements cover each type that the prototypes of these
    // versions name.
    if (L.Version >= 300)
      for (const char *Type :
           {"2D", "3D", "Cube", "2DArray", "CubeArray", "Buffer", "2DMS", "2DMSArray", "2DShadow",
            "CubeShadow", "2DArrayShadow", "CubeArrayShadow"})
        for (const char *Prefix : {"", "i", "u"}) {
          StringRef Name(Type);
          bool IsShadow = Name.endswith("Shadow");
          // Shadow samplers have no integer variants, so a name like isampler2DShadow would itself
          // be an error. Version 300 does not know several of the other types, such as CubeArray
          // and Buffer, and its prototypes use 2D only.
          if ((IsShadow && *Prefix) || (L.Version < 320 && Name != "2D"))
            continue;
          Text += (Twine("precision highp ") + Prefix + "sampler" + Name + ";\n").str();
          // The table has no multisampled images and no shadow images, so those names are left
          // out. For "2DArray" with the prefix i, both isampler2DArray and iimage2DArray get their
          // precision.
          if (!IsShadow && !Name.contains("MS") && L.Version == 320)
            Text += (Twine("precision highp ") + Prefix + "image" + Name + ";\n").str();
        }
    SmallVector<StringRef, 0> Lines;
    StringRef(L.Prototypes).split(Lines, ';');
    std::vector<std::string> Prototypes;
    // The pieces still have the line breaks of the raw string around them. Without the trim, a
    // break would end up in the return type, and "void" would not be recognized in makeCaller.
    for (StringRef Line : Lines)
      expand(Line.trim().str(), Prototypes);
    // Counts over the expanded prototypes and not the lines of the table, so each function gets a
    // number of its own.
    for (unsigned I = 0; I != Prototypes.size(); ++I)
      Text += makeCaller(Prototypes[I], I);
    // A single call that is refused makes the whole language fail. The log then says which one.
    CheckedShader S(L.Stage, Text + "void main() { }");
    // Only the start of the log is shown, as one missing type can cause a message for each
    // function that uses it. The shader follows in full, because the line numbers of the messages
    // refer to it.
    EXPECT_TRUE(S.IsCorrect) << S.Log.substr(0, 1000) << Text;
  }
}

// The initializer of a const has to be a constant expression in GLSL ES, so a limit that exists
// but is not constant fails here just like an unknown one. The values themselves do not matter to
// this test.
TEST(GlslBuiltins, LimitsAreConstants) {
  // The names lack the "gl_Max" that they have in common. One space separates two of them, also
  // across the pieces of a string, so each piece but the last ends with a space. The work group
  // limits are vectors, hence the .x and .z, which make an int of them. The clip, cull and
  // viewport limits are the reason for the two extensions.
  const std::pair<const char *, const char *> Versions[] = {
      {"#version 100\n",
       "VertexAttribs VertexUniformVectors VaryingVectors VertexTextureImageUnits "
       "CombinedTextureImageUnits TextureImageUnits FragmentUniformVectors DrawBuffers"},
      {"#version 300 es\n",
       "VertexAttribs VertexUniformVectors VertexOutputVectors FragmentInputVectors "
       "VertexTextureImageUnits CombinedTextureImageUnits TextureImageUnits FragmentUniformVectors "
       "DrawBuffers ProgramTexelOffset"},
      {"#version 320 es\n#extension GL_EXT_clip_cull_distance : require\n"
       "#extension GL_OES_viewport_array : require\n",
       "ImageUnits VertexImageUniforms FragmentImageUniforms ComputeImageUniforms "
       "CombinedImageUniforms CombinedShaderOutputResources ComputeWorkGroupCount.x "
       "ComputeWorkGroupSize.z ComputeUniformComponents ComputeTextureImageUnits "
       "ComputeAtomicCounters ComputeAtomicCounterBuffers VertexAtomicCounters "
       "TessControlAtomicCounters TessEvaluationAtomicCounters GeometryAtomicCounters "
       "FragmentAtomicCounters CombinedAtomicCounters AtomicCounterBindings "
       "VertexAtomicCounterBuffers TessControlAtomicCounterBuffers "
       "TessEvaluationAtomicCounterBuffers GeometryAtomicCounterBuffers "
       "FragmentAtomicCounterBuffers CombinedAtomicCounterBuffers AtomicCounterBufferSize "
       "GeometryInputComponents GeometryOutputComponents GeometryImageUniforms "
       "GeometryTextureImageUnits GeometryOutputVertices GeometryTotalOutputComponents "
       "GeometryUniformComponents TessControlInputComponents TessControlOutputComponents "
       "TessControlTextureImageUnits TessControlImageUniforms TessControlUniformComponents "
       "TessControlTotalOutputComponents TessEvaluationInputComponents "
       "TessEvaluationOutputComponents TessEvaluationTextureImageUnits "
       "TessEvaluationImageUniforms TessEvaluationUniformComponents TessPatchComponents "
       "PatchVertices TessGenLevel Samples ClipDistances CullDistances "
       "CombinedClipAndCullDistances Viewports"}};
  // All lists go through a fragment shader, so the limits of the other stages have to be visible
  // there as well.
  for (auto [Head, Names] : Versions) {
    SmallVector<StringRef, 0> List;
    StringRef(Names).split(List, ' ');
    std::string Text = std::string(Head) + "void main() {\n";
    // Adds lines such as "const int n0 = gl_MaxVertexAttribs;". The number serves as the name
    // because "ComputeWorkGroupCount.x" could not be one.
    for (unsigned I = 0; I != List.size(); ++I)
      Text += ("const int n" + Twine(I) + " = gl_Max" + List[I] + ";\n").str();
    CheckedShader S(Fragment, Text + "}");
    EXPECT_TRUE(S.IsCorrect) << S.Log;
  }
}

// A shader may not redefine or overload a built-in function, but any other name is free. Defining
// a function of that name therefore shows whether the name is built in for a version and its
// extensions, including names that merely start like a built-in one, such as "atomic" and
// "imageAtomicAverage".
TEST(GlslBuiltins, OthersAreTheShadersOwn) {
  const struct {
    // Head follows "#version " directly and may go on with further lines, which is how a case
    // turns on an extension.
    const char *Head, *Name;
    // True if the shader can have a function of this name, so the name must not be built in there.
    bool IsOwn;
  } Cases[] = {
      {"310 es", "fma", true},
      {"320 es", "fma", false},
      {"310 es\n#extension GL_EXT_gpu_shader5 : require", "fma", false},
      {"310 es", "textureGatherOffsets", true},
      {"310 es", "imageAtomicAdd", true},
      {"320 es", "imageAtomicAdd", false},
      {"320 es", "imageAtomicAverage", true},
      {"320 es", "atomic", true},
      {"310 es", "atomicAdd", false},
      {"320 es", "yuv_2_rgb", true},
      {"320 es\n#extension GL_EXT_YUV_target : require", "yuv_2_rgb", false},
      {"320 es", "subpassLoad", true},
      {"310 es", "sin", false},
  };
  for (const auto &Case : Cases) {
    const std::string Name = Case.Name;
    // The parameter is a mat2, which none of the names in the table accepts as a built-in. A
    // correct shader thus means that the call in main found the shader's own function.
    CheckedShader S(
        Fragment, std::string("#version ") + Case.Head + "\nprecision highp float;\nfloat " + Name +
                      "(mat2 m) { return m[0][0]; }\nvoid main() { " + Name + "(mat2(1)); }");
    // Both directions count: a built-in missing from a version is as wrong as one that a version
    // has too early. For fma, 310 leaves the name to the shader, while 320 or the extension takes
    // it.
    EXPECT_EQ(S.IsCorrect, Case.IsOwn) << Case.Head << ' ' << Name << S.Log;
  }
}

// Some of the numbers: mat2(1, 2, 3, 4) has the columns (1, 2) and (3, 4), so times vec2(1, 1) it
// is their sum (4, 6), while from the left each column is summed, (3, 7). mod(-1.0, 3.0) is -1 - 3
// * floor(-1 / 3) = 2. bitfieldInsert(0, 3, 4, 2) is 3 << 4 = 48. Extracting four set bits gives
// -1 if signed, because the top one is the sign, and 15 if unsigned.
TEST(GlslBuiltins, ConstantValues) {
  // Each of them is a constant expression, and true.
  const char *const Facts[] = {
      "1 + 2 * 3 == 7",
      "7 / 2 == 3 && -7 / 2 == -3",
      "7u / 2u == 3u && 0u - 1u == 4294967295u",
      "(1 << 4 | 3) == 19 && (0xff & ~0xf) == 0xf0 && (5 ^ 1) == 4",
      "-8 >> 1 == -4 && 0x80000000u >> 31 == 1u",
      "1.5 + 0.25 == 1.75 && 1.0 / 4.0 == 0.25",
      "int(2.9) == 2 && int(-2.9) == -2 && uint(3.7) == 3u && float(true) == 1.0 && bool(0.5) && "
      "!bool(0)",
      "vec3(1, 2, 3) == vec3(1.0, 2.0, 3.0) && vec3(1, 2, 3) != vec3(1, 2, 4)",
      "vec3(1, 2, 3).zyx == vec3(3, 2, 1) && vec3(1, 2, 3)[1] == 2.0 && vec4(vec2(1, 2), 3, 4).w "
      "== 4.0",
      "mat2(1, 2, 3, 4) * vec2(1, 1) == vec2(4, 6) && vec2(1, 1) * mat2(1, 2, 3, 4) == vec2(3, 7)",
      "mat2(1, 2, 3, 4) * mat2(1, 2, 3, 4) == mat2(7, 10, 15, 22)",
      "mat2(2)[0][0] == 2.0 && mat2(2)[0][1] == 0.0 && mat3(mat2(5))[2][2] == 1.0 && "
      "mat2(mat3(7))[1] == vec2(0, 7)",
      "mat2x3(1, 2, 3, 4, 5, 6) * vec2(1, 1) == vec3(5, 7, 9)",
      "transpose(mat2x3(1, 2, 3, 4, 5, 6)) == mat3x2(1, 4, 2, 5, 3, 6)",
      "determinant(mat2(1, 2, 3, 4)) == -2.0 && inverse(mat2(2, 0, 0, 4)) == mat2(0.5, 0, 0, 0.25)",
      "determinant(mat3(2)) == 8.0 && determinant(mat4(2)) == 16.0 && inverse(mat4(2)) == "
      "mat4(0.5)",
      "outerProduct(vec2(1, 2), vec2(3, 4)) == mat2(3, 6, 4, 8) && matrixCompMult(mat2(1, 2, 3, "
      "4), mat2(2)) == mat2(2, 0, 0, 8)",
      "abs(-3) == 3 && abs(vec2(-1, 2)) == vec2(1, 2) && sign(-2.0) == -1.0 && sign(0) == 0 && "
      "sign(7u) == 1u",
      "floor(-1.5) == -2.0 && ceil(1.2) == 2.0 && trunc(-1.5) == -1.0 && fract(1.25) == 0.25 && "
      "roundEven(2.5) == 2.0 && round(1.2) == 1.0",
      "mod(5.5, 2.0) == 1.5 && mod(-1.0, 3.0) == 2.0 && mod(vec2(3, 4), 2.0) == vec2(1, 0)",
      "min(1, 2) == 1 && max(vec2(1, 5), vec2(3, 2)) == vec2(3, 5) && max(vec2(1, 5), 3.0) == "
      "vec2(3, 5) && clamp(5, 0, 3) == 3 && clamp(5u, 0u, 3u) == 3u",
      "mix(0.0, 4.0, 0.25) == 1.0 && mix(vec2(1), vec2(2), bvec2(true, false)) == vec2(2, 1) && "
      "step(1.0, 2.0) == 1.0 && smoothstep(0.0, 1.0, 0.5) == 0.5",
      "length(vec2(3, 4)) == 5.0 && distance(vec2(0), vec2(3, 4)) == 5.0 && dot(vec3(1, 2, 3), "
      "vec3(1)) == 6.0 && cross(vec3(1, 0, 0), vec3(0, 1, 0)) == vec3(0, 0, 1)",
      "normalize(vec2(0, 5)) == vec2(0, 1) && reflect(vec2(1, -1), vec2(0, 1)) == vec2(1, 1) && "
      "faceforward(vec2(1), vec2(0, -1), vec2(0, 1)) == vec2(1)",
      "sin(0.0) == 0.0 && cos(0.0) == 1.0 && exp2(3.0) == 8.0 && log2(8.0) == 3.0 && sqrt(16.0) == "
      "4.0 && inversesqrt(4.0) == 0.5 && pow(2.0, 3.0) == 8.0",
      "abs(atan(1.0, -1.0) - 2.35619449) < 0.00001 && abs(radians(180.0) - 3.14159265) < 0.00001 "
      "&& abs(asin(1.0) - 1.5707963) < 0.00001",
      "floatBitsToInt(1.0) == 0x3f800000 && floatBitsToUint(-1.0) == 0xbf800000u && "
      "intBitsToFloat(0x40000000) == 2.0",
      "packUnorm2x16(vec2(1, 0)) == 0xffffu && packSnorm2x16(vec2(-1, 1)) == 0x7fff8001u && "
      "unpackUnorm2x16(0xffffu) == vec2(1, 0)",
      "packHalf2x16(vec2(1, -2)) == 0xc0003c00u && unpackHalf2x16(0xc0003c00u) == vec2(1, -2) && "
      "packUnorm4x8(vec4(1, 0, 0, 1)) == 0xff0000ffu && packSnorm4x8(vec4(1, -1, 0, 0)) == 0x817fu",
      "bitCount(0xff) == 8 && bitfieldReverse(1u) == 0x80000000u && findMSB(16) == 4 && findLSB(8) "
      "== 3 && findMSB(0) == -1 && findMSB(-1) == -1 && bitfieldExtract(0xf0, 4, 4) == -1 && "
      "bitfieldExtract(0xf0u, 4, 4) == 15u && bitfieldInsert(0, 3, 4, 2) == 48",
      "all(lessThan(vec2(1, 2), vec2(2, 3))) && any(equal(ivec2(1, 2), ivec2(1, 3))) && "
      "!any(not(bvec2(true))) && all(greaterThanEqual(uvec2(1, 2), uvec2(1)))",
      "isnan(0.0) == false && fma(2.0, 3.0, 1.0) == 7.0 && ldexp(1.5, 2) == 6.0",
      "(true ? 3 : 4) == 3 && (true ^^ false) && !(true && false) && (false || true)",
      "float[2](1., 2.)[1] == 2.0 && float[2](1., 2.) == float[2](1., 2.) && float[](1., 2., "
      "3.).length() == 3",
      "weights.length() == 3 && rows[1].length() == 2 && s.c[0].length() == 4",
      "S(1.0, vec2(2, 3)).b.y == 3.0 && S(1.0, vec2(2)) == S(1.0, vec2(2)) && S(1.0, vec2(2)) != "
      "S(1.0, vec2(3))",
      "ivec3(vec3(1.9, -1.9, 3.1)) == ivec3(1, -1, 3) && vec2(ivec2(1, 2)) * 2.0 == vec2(2, 4) && "
      "(ivec2(7) >> 1) == ivec2(3) && (ivec2(1) << ivec2(1, 2)) == ivec2(2, 4)",
      "1e30 * 1e30 > 1e38 && 3 * 4 - 2 == 10 && -(-3) == 3 && +3 == 3 && ~0 == -1",
      "gl_MaxDrawBuffers >= 4 && gl_MaxVertexAttribs >= 16 && gl_MaxComputeWorkGroupSize.x >= 128",
  };
  // Comparisons are exact where the result can be represented, and have a tolerance of 0.00001
  // where pi is involved. The product of 1e30 and 1e30 only has to exceed 1e38, which holds for
  // infinity as well. The limits are compared with >=, so that a chip may offer more. round is
  // tried with 1.2 alone, as GLSL leaves the direction for a half open, unlike roundEven, where
  // 2.5 must give 2.
  for (const char *Fact : Facts) {
    // The fact chooses the size of an array, which has to be constant and positive. A false fact
    // gives -1, and one that is not folded is no constant expression, so both are refused. The
    // uniforms are there for length(), which is constant for an array with a size even though the
    // elements are not: rows[1] has two of them and s.c[0] four.
    CheckedShader S(Fragment,
                    std::string("#version 320 es\nprecision highp float; precision highp int;\n"
                                "struct S { float a; vec2 b; };\nuniform float weights[3], "
                                "rows[3][2]; uniform struct { float c[5][4]; } s;\nint a[(") +
                        Fact + ") ? 1 : -1];\nvoid main() { }");
    // The log is compared instead of IsCorrect, so that a mere warning fails too and the reason is
    // shown.
    EXPECT_EQ(S.Log, "") << Fact;
  }
}

} // namespace
