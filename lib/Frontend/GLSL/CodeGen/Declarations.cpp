//===- Declarations.cpp - Globals that stages and drivers know ------------===//
//
// They are declared before the first function, in the order of the shader, so that two
// stages number the same interface alike. Each member of a structure or block that
// holds a value gets a symbol, by which the driver finds it:
//
//   uniform Light { vec4 colour; float falloff[4]; } lights[2];
//
//   Light[0].colour, Light[0].falloff, Light[1].colour, Light[1].falloff
//
//===----------------------------------------------------------------------===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;
using zgpu::refuseLargeShader;
namespace Most = zgpu::Most;

namespace zcc {

/// What is counted while the members of one variable are declared.
struct Codegen::MemberWalk {
  // Elements passed so far, which becomes the locationOffset of the next member. In the Light of
  // the example colour has 0, falloff has 1, and a member after it would have 5.
  uint32_t Index = 0;
  // The slot for the next sampler inside the variable.
  uint32_t SamplerSlot = 0;
  uint32_t ExternalSampler = 0; ///< among all in the shader
};

namespace {
/// The variables that the shader names, in the order of their declarations.
struct References : TreeTraverser {
  // The callback gets the traverser as a plain pointer and has to cast it back. emplace keeps the
  // first node found for an id, and the map sorts by id, which declareGlobalSymbols relies on.
  References() {
    visitSymbol = [](SymbolNode *Node, TreeTraverser *This) {
      auto &Found = *static_cast<References *>(This);
      Found.Nodes.emplace(Node->getId(), Node);
      if (const VariableSymbol *Block = Node->getType().blockSymbol) // whose member it is
        Found.Blocks.insert(Block->uniqueId);
    };
  }
  // A block without an instance name never appears as a symbol itself, so its members have to
  // vouch for it.
  bool has(const VariableSymbol &Variable) const {
    return Nodes.count(Variable.uniqueId) || Blocks.count(Variable.uniqueId);
  }
  std::map<uint32_t, SymbolNode *> Nodes;
  DenseSet<uint32_t> Blocks; ///< without a name, of which a member is named
};
} // namespace

// Merges two sequences by id: the variables in Context.declaredSymbols and the attributes that the
// tree names. With attributes 5 and 9 and a uniform 7, the order is 5, 7, 9. Blocks that nothing
// names are put off to the end.
void Codegen::declareGlobalSymbols(IntermNode *Root) {
  References Used;
  Root->traverse(Used);
  auto Next = Used.Nodes.begin();
  // Next only moves forward and also steps over nodes that aren't attributes, so no attribute is
  // visited twice by this function.
  auto DeclareAttributesBefore = [&](uint32_t Id) {
    for (; Next != Used.Nodes.end() && Next->first < Id; ++Next)
      if (Next->second->getQualifier() == EvqAttribute)
        visitSymbol(Next->second);
  };

  SmallVector<VariableSymbol *, 8> UnusedBlocks;
  for (VariableSymbol *Variable : Context.declaredSymbols) {
    const GlslType &Type = Variable->type;
    // Samplers inside a structure don't stop here; they are declared along with their uniform.
    if (Type.isSamplerOrTexture() || Type.isImage() || Type.isAtomicCounter())
      continue;
    DeclareAttributesBefore(Variable->uniqueId);
    const bool IsBlock = Type.qualifier == EvqUniformBuffer || Type.qualifier == EvqStorageBuffer;
    // An unused built-in variable is left out, while a uniform of the shader's own is declared
    // even when nothing reads it.
    if (!IsBlock && Variable->name.startswith("gl_") && !Used.has(*Variable))
      continue;
    if (IsBlock && !Used.has(*Variable)) {
      UnusedBlocks.push_back(Variable);
      continue;
    }
    switch (Type.qualifier) {
    case EvqUniform:
      declareUniform(*Variable);
      break;
    case EvqUniformBuffer:
    case EvqStorageBuffer:
      declareBlock(*Variable, /*IsUsed=*/true);
      break;
    default:
      visitSymbol(makeSymbolNode(*Variable));
      break;
    }
  }
  // Attributes with ids above that of the last declared variable are still waiting.
  DeclareAttributesBefore(~0u);
  // The driver has them in its list, with slots behind those that the shader needs.
  for (VariableSymbol *Block : UnusedBlocks)
    declareBlock(*Block, /*IsUsed=*/false);
}

/// Uniforms have 32 bits, whatever their declaration says.
static void forceHighPrecision(GlslType &Type) {
  // The precision that was in effect is noted before setPrecision overwrites it. A mediump float
  // therefore ends up highp but with a declaredPrecision of medium, whereas a mediump integer ends
  // up with high in both.
  if (!Type.declaredPrecision && Type.basicType == BasicType::Float)
    Type.declaredPrecision = Type.precision;
  // Where nothing is said, integers are mediump in fragment shaders and highp in all others. That
  // makes no two uniforms of one.
  if (Type.declaredPrecision == EvpqMedium && Type.basicType != BasicType::Float)
    Type.declaredPrecision = EvpqHigh;
  Type.setPrecision(EvpqHigh);
  if (Type.structure)
    for (TypeListEntry &Member : *Type.structure)
      forceHighPrecision(*Member.type);
}

void Codegen::declareUniform(VariableSymbol &Variable) {
  GlslType &Type = Variable.type;
  // The precision has to be raised before visitSymbol makes the symbol and its type. It changes
  // the member types in place, so structure types made earlier may no longer fit and are cleared.
  forceHighPrecision(Type);
  Builder.mStructTypes.clear();
  Symbol *Uniform = visitSymbol(makeSymbolNode(Variable))->getSymbol();
  // A number, or an array of them, is fully described by its own symbol. Structures and samplers
  // go on to get symbols for their members.
  if (Type.isNumeric() && !Type.structure)
    return;
  MemberWalk Walk;
  // This must be read before the array of nested samplers is visited below, since that takes the
  // slots. The walk then hands out the same slots again to the single members, and the assertion
  // at the end checks that both counts agree.
  Walk.SamplerSlot = mSymbolManager.getNextSampler();
  // One array holds the samplers of the whole structure.
  if (Type.nestedSamplerArray) {
    Symbol *Samplers = visitSymbol(makeSymbolNode(*Type.nestedSamplerArray))->getSymbol();
    // The external textures of one structure get consecutive numbers. If 2 came before and this
    // structure has 3, it starts at 2 and the next one starts at 5.
    if (uint32_t Externals = countExternalTextures(Type)) {
      Samplers->YUVIndex = Walk.ExternalSampler = ExternalSamplers;
      ExternalSamplers += Externals;
    }
  }
  declareMembers(Type, Variable.name.str(), Type.getTypeName().str(), 0, Uniform, Walk);
  assert(mSymbolManager.getNextSampler() == Walk.SamplerSlot &&
         "mSymbolManager->getNextSampler() == (unsigned)slotOffset");
}

// A single block gets one symbol and its members. An array of blocks gets one symbol for the
// whole, such as Light[], and then one for each element with members of its own.
void Codegen::declareBlock(VariableSymbol &Variable, bool IsUsed) {
  const GlslType &Type = Variable.type;
  std::string Name = Type.getTypeName().str();
  auto Declare = [&](uint32_t Id, const Twine &BlockName, const GlslType &BlockType) {
    // The name is built from temporaries, so it is copied into the pool, where the node can go on
    // referring to it.
    auto *Node = new SymbolNode(Id, toStringRef(*NewPoolTString(BlockName.str())), BlockType);
    Node->storageKind = Variable.storageKind;
    return visitSymbol(Node)->getSymbol();
  };
  if (!Type.isArray()) {
    Symbol *Block = Declare(Variable.uniqueId, Name, Type);
    // A block without an instance name has the block's own name as its variable's name. Its
    // members are then called colour instead of Light.colour.
    bool IsAnonymous = Variable.name == Name;
    if (IsAnonymous)
      Block->flags |= SymbolFlag::isAnonymousBlock;
    MemberWalk Walk;
    declareMembers(Type, IsAnonymous ? "" : Name, "", 0, Block, Walk);
    return;
  }

  Declare(Variable.uniqueId, Name + "[]", Type)->flags |=
      IsUsed ? UsedFlags : uint64_t(SymbolFlag::isActive);
  GlslType Element = Type;
  setDimensions(Element, {});
  for (uint32_t I = 0; I != Type.arraySize; ++I) {
    // With a binding of 3, two elements get 3 and 4. In Vulkan an array of blocks has a single
    // binding, which all elements keep.
    if (Type.binding != -1 && !Context.isVulkan())
      Element.binding = Type.binding + I;
    std::string ElementName = Name + "[" + std::to_string(I) + "]";
    // The elements use the ids right behind that of the variable: for id 20, Light[0] has 21 and
    // Light[1] has 22. Those ids must not belong to any other variable.
    Symbol *Block = Declare(Variable.uniqueId + I + 1, ElementName, Element);
    // Every element starts counting its members from 0 again.
    MemberWalk Walk;
    declareMembers(Element, ElementName, "", 0, Block, Walk);
  }
}

/// Makes the symbols of all values in Type. Returns that of Type when it is one itself.
Symbol *Codegen::declareMembers(const GlslType &Type, const std::string &Name,
                                const std::string &TypePath, uint32_t Offset, Symbol *Parent,
                                MemberWalk &Walk) {
  // Parent stays the same through the whole recursion, so these two hold at every depth.
  bool InStorageBlock = Parent->type.dimension == ST_BUFFER_BLOCK;
  bool IsRootUniform = Parent->has(SymbolFlag::isRootUniform);
  // This comes before the test for arrays, so an array of numbers or samplers stays one symbol,
  // and only arrays of structures are split into elements.
  if (!Type.structure) {
    assert((Type.isNumeric() || Type.isSampler()) && "Wrong type for uniform symbol");
    Symbol *Member = createMemberSymbol(Type, Name, TypePath, Offset, Parent, Walk);
    if (Type.isSampler()) {
      Member->binding = Type.binding;
      Member->layoutOffset = 0;
    }
    enterMember(Member, InStorageBlock);
    return Member;
  }

  if (Type.isArray()) {
    GlslType Element = Type.getArrayElementType();
    uint32_t Stride = IsRootUniform ? 0 : getArrayStrideForGlslType(Builder, Type);
    // An array without a size still gets the symbols of its element 0. In a block with an Offset
    // of 16 and a Stride of 32, element 2 starts at 80.
    for (uint32_t I = 0; I != std::max(Type.arraySize, 1u); ++I)
      declareMembers(Element, Name + "[" + std::to_string(I) + "]", TypePath,
                     Offset + (IsRootUniform ? getMemberByteOffset(Builder, Type, I) : I * Stride),
                     Parent, Walk);
    return nullptr;
  }

  // True only for the members of the block itself. Structures further down have another basic
  // type, even though InStorageBlock still holds for them.
  bool IsStorageBlock = Type.basicType == BasicType::Buffer;
  for (unsigned I = 0; I != Type.structure->size(); ++I) {
    const GlslType &Field = *(*Type.structure)[I].type;
    uint32_t FieldOffset = Offset + (IsRootUniform ? getMemberByteOffset(Builder, Type, I)
                                                   : getStructMemberOffset(Builder, Type, I));
    std::string FieldName = (Name.empty() ? "" : Name + ".") + Field.getFieldName().str();
    if (!IsStorageBlock && Field.getFieldName().endswith("FogEnable"))
      Builder.mShaderFlags |= ShaderFlag::HasFogEnable;
    if (IsStorageBlock && Field.structure) {
      // In a storage block a structure gets a symbol as a whole besides those of its values. Both
      // begin at the same index, so what createMemberSymbol added for the whole is taken back
      // before the values are counted.
      uint32_t Index = Walk.Index;
      Symbol *Whole = createMemberSymbol(Field, FieldName, TypePath, FieldOffset, Parent, Walk);
      Whole->flags |= UsedFlags | SymbolFlag::isSSBOTopLevel;
      enterMember(Whole, true);
      Walk.Index = Index;
    }
    // The path joins the type names of the enclosing structures with dots. A member that is no
    // structure keeps the path of the one around it.
    std::string FieldPath =
        Field.structure ? (TypePath.empty() ? "" : TypePath + ".") + Field.getTypeName().str()
                        : TypePath;
    Symbol *Member = declareMembers(Field, FieldName, FieldPath, FieldOffset, Parent, Walk);
    // Member is null for structures, whose whole symbol was marked above.
    if (IsStorageBlock && Member)
      Member->flags |= SymbolFlag::isSSBOTopLevel;
    // The block's symbol itself remembers where the open-ended array begins and how far apart its
    // elements are.
    if (IsStorageBlock && Field.isUnsizedArray()) {
      Parent->unsizedArrayOffset = FieldOffset;
      Parent->unsizedArrayStride = getArrayStrideForGlslType(Builder, Field);
      Parent->flags |= SymbolFlag::hasUnsizedArray;
    }
  }
  return nullptr;
}

// The limit is tested before the member goes in, separately for storage blocks and for everything
// else. When a name occurs twice, the map keeps the first symbol, but the symbol manager is given
// both.
void Codegen::enterMember(Symbol *Member, bool InStorageBlock) {
  auto &Members = InStorageBlock ? BufferMembers : UniformMembers;
  if (Members.size() >= Most::UniformMembers) // a short shader can ask for billions
    refuseLargeShader("its uniforms and blocks have more than " + Twine(Most::UniformMembers) +
                      " members");
  Members.try_emplace(Member->name, Member);
  if (InStorageBlock)
    mSymbolManager.addBufferSubElementSymbol(Member);
  else
    mSymbolManager.addUniformSubElementSymbol(Member);
}

Symbol *Codegen::createMemberSymbol(const GlslType &Type, const std::string &Name,
                                    const std::string &TypePath, uint32_t Offset, Symbol *Parent,
                                    MemberWalk &Walk) {
  SymbolType Shape = getSymbolTypeForGlslType(Builder, Type);
  uint32_t Slot = Parent->symbolID;
  // A sampler is known by its own slot, and an array of them takes as many as its shape has
  // locations. Any other member carries the id of its parent.
  if (Type.isSampler()) {
    Slot = Walk.SamplerSlot;
    Walk.SamplerSlot += Shape.getLocationCount();
  }
  Symbol *S = mSymbolManager.createSymbol(Shape, Slot);
  if (Type.isExternalSampler()) {
    S->YUVIndex = Walk.ExternalSampler;
    Walk.ExternalSampler += countExternalTextures(Type);
  }
  S->name = Name;
  S->structName = TypePath;
  S->offsetInBytes = Offset;
  S->locationOffset = Walk.Index;
  if (Type.isUnsizedArray()) {
    assert(Parent->type.dimension == ST_BUFFER_BLOCK && "parentSym->isSymbolSSBO()");
    S->flags |= UsedFlags | SymbolFlag::hasUnsizedArray;
  }
  // A member of a plain uniform shares its parent's buffer and points to the parent as its
  // container. For a member of a block, the parent is the buffer, and the member also takes over
  // whether the block is anonymous.
  if (Parent->has(SymbolFlag::isRootUniform)) {
    S->m_containingUBO = Parent->m_containingUBO;
    S->m_container = Parent;
  } else {
    S->m_containingUBO = Parent;
    S->flags |= Parent->flags & SymbolFlag::isAnonymousBlock;
  }
  // The product of all dimensions: a float[2][3] moves the index by 6, and a single vec4 or matrix
  // by 1.
  uint32_t Elements = 1;
  for (uint32_t Length : getDimensions(Type))
    Elements *= Length;
  Walk.Index += Elements;
  return S;
}

} // namespace zcc
