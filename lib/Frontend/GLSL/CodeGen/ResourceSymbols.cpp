//===- ResourceSymbols.cpp - Symbols of what the driver binds -------------===//
//
// Uniforms, textures, images, counters, blocks, and the outputs of a fragment. They get
// the slots by which linker and driver know them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Slots.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Request/CompileData.h"
#include "Request/CompilerContext.h"
#include "Symbols/DriverSymbols.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Scalars, vectors and matrices in a value of the type.
static uint32_t getNumSubelements(const GlslType &Type) {
  // A structure with a vec4 and a mat4[3] counts 1 + 3 = 4, and an array of two of them 8. The
  // count is cut to 65535 after every dimension, which keeps the 64-bit product from overflowing
  // however many dimensions follow.
  uint64_t Count = 1;
  if (Type.structure) {
    Count = 0;
    for (const TypeListEntry &Member : *Type.structure)
      Count += getNumSubelements(*Member.type);
  }
  for (uint32_t Length : getDimensions(Type))
    Count = std::min<uint64_t>(Count * Length, UINT16_MAX);
  return Count;
}

// Sorts uniforms by shape. Images, counters and samplers leave early, so whatever reaches the end
// is a plain value that lives in the default block.
void Codegen::describeUniform(SymbolDeclaration &D) {
  if (D.Shape.isImage())
    return describeImage(D);
  if (D.Type.isAtomicCounter()) {
    // Counters are numbered by element: with two taken so far, an array of three gets Register 2
    // and the next counter gets 5.
    D.Register = mSymbolManager.mAtomicCounterCount;
    create(D, LGT_UNIFORM_BLOCK, UsedFlags, D.Register);
    D.Sym->binding = D.Type.binding;
    D.Sym->layoutOffset = D.Type.offset;
    D.Sym->numLocations = D.Shape.getLocationCount();
    mSymbolManager.mAtomicCounterCount += D.Sym->numLocations;
    return mSymbolManager.addAtomicCounter(D.Sym);
  }
  if (D.Shape.isSamplerOrTexture())
    return describeSampler(D);

  create(D, LGT_UNIFORM, SymbolFlag::isRootUniform, UniformBlockSlot::DefaultBlock);
  Symbol &S = *D.Sym;
  // The first plain uniform makes the block and the later ones find it again by its slot.
  S.m_containingUBO =
      getOrCreateUniformBlock(Builder, "$DefaultUBO", nullptr, UniformBlockSlot::DefaultBlock);
  S.setLocation(D.Type.location, D.Type.component);
  S.numSubelements = S.numLocations = getNumSubelements(D.Type);
  // Members of the default block are numbered in the order in which they are described here, and
  // both indices hold that number.
  S.structMemberIndex = S.blockMemberIndex = mSymbolManager.mDefaultMemberCount++;
  mSymbolManager.addDefaultUniform(&S);
}

void Codegen::describeImage(SymbolDeclaration &D) {
  // An image that is both readonly and writeonly does not count as a texture below, though it gets
  // both flags.
  bool IsReadOnly = D.Type.hasMemoryQualifier(MemoryQualifier::ReadOnly);
  bool IsWriteOnly = D.Type.hasMemoryQualifier(MemoryQualifier::WriteOnly);
  create(D, LGT_TEXTURE, UsedFlags);
  Symbol &S = *D.Sym;
  // What is only read is a texture.
  if (IsReadOnly && !IsWriteOnly && !Context.isVulkan())
    D.Register = assignTextureSlots(Builder, &S, NextImageTexture);
  else
    S.flags |= SymbolFlag::useUAVSlot;
  // Has to follow the choice above, because assignTextureSlots changes Register for an image that
  // becomes a texture.
  S.symbolID = D.Register;
  S.numLocations = D.Shape.getLocationCount();
  S.binding = D.Type.binding;
  S.bindingSet = D.Type.set;
  // A negative offset means that the layout gave none, and is stored as 0.
  S.layoutOffset = std::max(D.Type.offset, 0);
  S.setLocation(D.Type.location, -1);
  if (IsReadOnly)
    S.flags |= SymbolFlag::isReadOnly;
  if (IsWriteOnly)
    S.flags |= SymbolFlag::isWriteOnly;
  if (D.Type.hasMemoryQualifier(MemoryQualifier::Coherent))
    S.flags |= SymbolFlag::isCoherent;
  if (D.Type.hasMemoryQualifier(MemoryQualifier::Volatile))
    S.flags |= SymbolFlag::isVolatile;
  mSymbolManager.addImage(&S);
}

void Codegen::describeSampler(SymbolDeclaration &D) {
  SymbolManager &M = mSymbolManager;
  // An array takes one slot for each location. Textures and samplers draw their identifiers from
  // two separate counters, while both kinds still ask for texture slots.
  uint32_t Slots = D.Shape.getLocationCount();
  if (D.Shape.isTexture()) {
    // The identifier is the counter's value before assignTextureSlots is given the counter.
    create(D, LGT_SAMPLER, UsedFlags, M.mNextTextureSlot);
    D.Register = assignTextureSlots(Builder, D.Sym, M.mNextTextureSlot);
    D.CountsComponents = true;
  } else {
    create(D, LGT_SAMPLER, UsedFlags, M.mNextSampler);
    M.mNextSampler += Slots;
    // A pure sampler, which has no texture of its own, asks for its slots with NoMark set.
    D.Register = allocateTextureSlots(Builder, Slots, /*NoMark=*/D.Shape.dimension == ST_SAMPLER);
  }

  Symbol &S = *D.Sym;
  if (D.Node->getSymbol().endswith("FogTex"))
    Builder.mShaderFlags |= ShaderFlag::HasFogTexture;
  S.binding = D.Type.binding;
  S.bindingSet = D.Type.set;
  S.numLocations = Slots;
  S.setLocation(D.Type.location, -1);
  // Such a sampler is named after the output that it reads, with a prefix in front. The prefix has
  // to go before the lookup, since FetchMasks is keyed by the output's name.
  if (D.Node->readsFramebuffer) {
    S.flags |= SymbolFlag::isSamplerForFBFetch;
    StringRef Output = D.Node->getSymbol();
    Output.consume_front(InoutSamplerPrefix);
    S.fetchMask = FetchMasks.lookup(Output);
  }
  // An index of -1 means that the declaration gave none.
  if (D.Type.isSampler() && D.Type.inputAttachmentIndex != -1)
    S.inputAttachmentIndex = D.Type.inputAttachmentIndex;
  if (D.Type.hasSamplerMark())
    S.flags |= SymbolFlag::isSubsampledSampler;
  if (D.Shape.isExternalSampler()) {
    // Holds the index of the variable's first element; visitSamplerMember adds its own sum to this
    // base. With two external samplers counted, an array of three gets 2 and the next one 5.
    S.YUVIndex = ExternalSamplers;
    uint32_t Elements = 1;
    for (uint32_t Length : getDimensions(D.Type))
      Elements *= Length;
    ExternalSamplers += Elements;
  }
  M.addSampler(&S);
}

void Codegen::describeFragmentOutput(SymbolDeclaration &D) {
  uint32_t &Counter = mSymbolManager.mOutputSlotCount;
  // Register keeps the count from before this output, since the counter moves on further down.
  D.Register = Counter;
  create(D, LGT_BUILTIN_OUTPUT, UsedFlags);
  Symbol &S = *D.Sym;
  S.setLocation(D.Type.location, D.Type.component);
  // A low location given in the shader wins over the running count as the identifier.
  S.symbolID = S.hasLowLocation() ? S.location : Counter;
  S.numLocations = D.Shape.getLocationCount();
  // gl_LastFragData reads what is already there, so it takes no output slot and stays out of the
  // list of outputs.
  if (D.Node->getSymbol() != "gl_LastFragData") {
    Counter += S.numLocations;
    mSymbolManager.addOutputSymbol(&S);
  }
  S.blendEquations = Context.blendEquationMask;
  // An index of -1 means no dual-source blending, and the field keeps its default.
  if (D.Type.index != -1)
    S.dualSrcBlendingIndex = D.Type.index;
  S.fetchMask = FetchMasks.lookup(D.Node->getSymbol());
}

void Codegen::describeUniformBlock(SymbolDeclaration &D) {
  // The block may exist already, so the symbol does not come from create, and the category has to
  // be set by hand.
  D.Sym = getOrCreateUniformBlock(Builder, D.Node->getSymbol(), &D.Type, ~0u);
  D.Category = LGT_UNIFORM;
  // A limit of 0 turns the check off, and arrays of blocks are not measured.
  uint32_t Limit = Context.compilerContext.getLimit(ShaderLimit::MAX_UNIFORM_BLOCK_SIZE);
  // A driver that has no callback gives no limit.
  if (Limit && !D.Type.isArray() && D.Sym->type.getSize() > Limit)
    reportError("UBO size exceeds the max size allowed");
  D.Sym->numSubelements = getNumSubelements(D.Type);
}

// The block is its own containing block, and numLocations is 1 even for an array. The counter
// moves here just for a single block; an array goes to addStorageBufferArray with the counter as
// it was.
void Codegen::describeStorageBlock(SymbolDeclaration &D) {
  uint32_t &Counter = mSymbolManager.mStorageBlockCount;
  create(D, LGT_STORAGE_BUFFER, SymbolFlag::useUAVSlot, Counter);
  Symbol &S = *D.Sym;
  S.m_containingUBO = &S;
  S.offsetInBytes = 0;
  S.setLocation(D.Type.location, D.Type.component);
  S.binding = D.Type.binding;
  S.bindingSet = D.Type.set;
  S.numLocations = 1;
  S.numSubelements = getNumSubelements(D.Type);
  if (D.Type.isArray()) {
    mSymbolManager.addStorageBufferArray(&S);
  } else {
    ++Counter;
    mSymbolManager.addStorageBuffer(&S);
  }
}

} // namespace zcc
