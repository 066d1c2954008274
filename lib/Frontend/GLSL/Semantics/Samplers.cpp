//===- Samplers.cpp - Samplers that no declaration names ------------------===//
//
// The code generator finds each sampler in a uniform of its own. Two kinds of variables
// get one that the shader doesn't declare: a uniform structure with samplers inside, and
// an output of a fragment shader that is read.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {

// Counts the sampler slots that a shader takes and declares the pseudo samplers that go with
// structures and with outputs that are read. A structure is walked down to its samplers; the
// growth of samplerSlotCount during that walk is its total, and one array of that size is declared
// and hung on the structure's type. For outputs, checkFragmentInout holds the redeclaration rules,
// and createInoutSampler declares a sampler that matches the component type. Products of array
// sizes saturate, so a huge array can't wrap round to a small count.
static constexpr unsigned Sampler2D = 13, ISampler2D = 23, USampler2D = 30;

// The product of all dimensions: `s[2][3]` gives 6. A type without dimensions doesn't enter the
// loop and counts as one element.
static uint32_t getElementCount(const GlslType &Type) {
  uint32_t Count = 1;
  for (uint32_t Size : getDimensions(Type))
    Count = SaturatingMultiply(Count, Size);
  return Count;
}

//===----------------------------------------------------------------------===//
// Slots
//===----------------------------------------------------------------------===//

/// Planes of an image that come from textures of their own.
static uint32_t getSlotsPerElement(unsigned BasicType) {
  constexpr unsigned NV21 = 45, NV12Tiled = 46, YV12 = 47, NV12 = 48;
  switch (BasicType) {
  case NV21:
  case NV12Tiled:
  case NV12:
    return 2;
  // YV12 keeps its two chroma planes apart, so with luma it takes three textures. The NV formats
  // interleave chroma in one plane and take two.
  case YV12:
    return 3;
  default:
    return 1;
  }
}

void ParseContext::countSamplerSlots(const GlslType &Type, uint32_t Multiplier) {
  const GlslType *samplerType = &Type;
  assert(samplerType->isSamplerOrTexture());
  uint32_t Count = SaturatingMultiply(getElementCount(Type), Multiplier);
  // External samplers are counted by element, while samplerSlotCount below grows by planes: three
  // elements with two planes add 3 here and 6 there.
  if (Type.isExternalSampler())
    externalSamplerCount = SaturatingAdd(externalSamplerCount, Count);
  samplerSlotCount = SaturatingAdd(samplerSlotCount,
                                   SaturatingMultiply(getSlotsPerElement(Type.basicType), Count));
}

void ParseContext::countNestedSamplers(const GlslType &Type, uint32_t Multiplier) {
  if (!Type.structure) {
    if (Type.isSampler() || Type.isTexture())
      countSamplerSlots(Type, Multiplier);
    return;
  }
  // Array sizes multiply on the way down. For `struct { sampler2D t[2]; } s[3]` the multiplier
  // becomes 3 here, and countSamplerSlots then makes 2 * 3 = 6 of it.
  Multiplier = SaturatingMultiply(Multiplier, getElementCount(Type));
  for (const TypeListEntry &Member : *Type.structure)
    countNestedSamplers(*Member.type, Multiplier);
}

void ParseContext::declareNestedSamplerArray(const GlslType &Type, StringRef Name,
                                             VariableSymbol *Structure) {
  // The count is the difference between two readings. The slots stay in samplerSlotCount
  // afterwards, so they must not be added again for the array declared below.
  uint32_t Before = samplerSlotCount;
  countNestedSamplers(Type, 1);
  uint32_t Count = samplerSlotCount - Before;
  if (!Count)
    return;
  TString *samplerArrayName = NewPoolTString((Name + NestedSamplersSuffix).str());
  assert(samplerArrayName && "NewPoolTString returns Null");
  ParsedType Array;
  // One array stands for all samplers of the structure, and its type is this one whatever the
  // types of the members are.
  Array.basicType = Sampler2D;
  Array.qualifier = EvqUniform;
  Array.isArray = true;
  Array.arraySize = Count;
  VariableSymbol *samplerVar = declareVariable(0, toStringRef(*samplerArrayName), Array);
  assert(samplerVar && "can not create pseudo sampler array variable");
  samplerVar->storageKind = StorageUniform;
  Structure->type.nestedSamplerArray = samplerVar;
}

//===----------------------------------------------------------------------===//
// Outputs that are read
//===----------------------------------------------------------------------===//

void ParseContext::checkFragmentInout(VariableSymbol *Variable, StringRef Name, unsigned Kind,
                                      uint32_t Location) {
  const GlslType &Type = Variable->type;
  auto Complain = [&](const char *Reason) { error(Location, Reason, Name); };
  // The stencil and depth variables are tested here and leave at the return below, because the
  // limits on draw buffers concern colour outputs.
  if (Kind != EvqFragInout) {
    if (Type.qualifier != EvqGlobal)
      error(Location, "gl_LastFragStencilARM or gl_LastFragLastDepthARM is not declared as global",
            getQualifierName(Type.qualifier));
    if (Type.isArray())
      Complain("gl_LastFragStencilARM or gl_LastFragLastDepthARM cannot be declared as array");
    if (Kind == EvqLastFragStencil && Type.basicType != BasicType::Int)
      Complain("can not redefine gl_LastFragStencilARM as a non-int type");
    if (Kind != EvqLastFragStencil && Type.basicType != BasicType::Float)
      Complain("can not redefine gl_LastFragDepthARM as a non-float type");
    return;
  }

  uint32_t MaxDrawBuffers = compilerContext.getLimit(ShaderLimit::MAX_DRAW_BUFFERS);
  if (Name == "gl_LastFragData") {
    if (getVersion() >= 300)
      Complain("can not redefine gl_LastFragData in es3.0 or above");
    // The built-in array must have exactly the size of the limit, a user's array may be shorter.
    // With a limit of 4, `gl_LastFragData[2]` is refused and an inout array of 2 passes.
    if (Type.arraySize != MaxDrawBuffers)
      return Complain("can not redefine gl_LastFragData array size");
  } else if (Type.isArray() && Type.arraySize > MaxDrawBuffers) {
    return Complain("user defined fragment inout array size too big");
  }
  if (Type.basicType == BasicType::Bool || Type.isStruct() || Type.isMatrix())
    Complain("can not redefine the type of fragment inout");
}

VariableSymbol *ParseContext::createInoutSampler(VariableSymbol *Inout, uint32_t UsedElements) {
  const GlslType *inoutType = &Inout->type;
  assert(getDimensions(*inoutType).size() <= 1 && "inout cannot be multi-dim");
  // An output of which no element is known to be used still takes one slot, so the array size
  // below can't become 0, which would read as unsized.
  uint32_t Count = std::max(UsedElements, 1u);
  samplerSlotCount += Count;

  ParsedType Sampler;
  Sampler.qualifier = EvqUniform;
  // The sampler returns what the output holds: float, int or uint. Other component types have no
  // sampler here and give Void.
  Sampler.basicType = inoutType->basicType == BasicType::Float  ? Sampler2D
                      : inoutType->basicType == BasicType::Int  ? ISampler2D
                      : inoutType->basicType == BasicType::UInt ? USampler2D
                                                                : unsigned(BasicType::Void);
  Sampler.isArray = inoutType->isArray();
  Sampler.arraySize = Sampler.isArray ? Count : 0;
  Sampler.precision = inoutType->precision;
  TString *samplerName = NewPoolTString((InoutSamplerPrefix + Inout->name).str());
  assert(samplerName && "NewPoolTString returns Null");
  VariableSymbol *samplerVar = declareVariable(0, toStringRef(*samplerName), Sampler);
  assert(samplerVar && "can not create pseudo sampler array variable");
  samplerVar->storageKind = StorageUniform;
  return samplerVar;
}

} // namespace zcc
