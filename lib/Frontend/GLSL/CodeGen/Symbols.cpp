//===- Symbols.cpp - Variables get their symbols and their storage --------===//
//
// The qualifier says all about a variable: who numbers it, which list of the driver it
// stands in, which memory holds it. describeSymbol fills a Declaration accordingly, and
// completeSymbol makes the storage and the operand that all references share.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// The category of variables that are part of a function, and of no list.
static constexpr uint32_t LGT_LOCAL = 25;

/// Copies of an array name each element, and so does what hands it from stage to stage. No GPU has
/// that much memory for each invocation.
static unsigned getMostComponents(unsigned Qualifier) {
  // No object size exceeds ~0u, so that answer means no limit, as for uniforms and buffers.
  switch (Qualifier) {
  case EvqAttribute:
  case EvqVaryingIn:
  case EvqVaryingOut:
  case EvqFragOut:
  case EvqInput:
  case EvqOutput:
  case EvqFragInout:
  case EvqPatchInput:
  case EvqPatchOutput:
    return Most::VaryingComponents;
  default:
    // These comparisons lean on the order of the enumerators: a qualifier inserted below EvqGlobal
    // or between EvqIn and EvqConstIn falls under this limit too.
    return Qualifier <= EvqGlobal || (Qualifier >= EvqIn && Qualifier <= EvqConstIn)
               ? Most::VariableComponents
               : ~0u;
  }
}

// The first reference to a variable describes it, makes its storage and enters it into SymbolMap;
// later ones find it there and get the same operand. KeepRaw matters just for that first
// reference, where it reaches patchInput.
Operand *Codegen::visitSymbol(SymbolNode *Node, bool KeepRaw) {
  const GlslType &Type = Node->getType();
  unsigned Q = Type.qualifier;
  // Such constants have no symbol, so they leave before the map is asked.
  if (Q == EvqHelperInvocation || isInternalConstant(Q))
    return visitInternalConstant(Q, Type.constantId);

  Symbol *Sym = SymbolMap.lookup(Node->getId());
  if (Q == EvqSampleID)
    Builder.mSampleRateRequested = true; // also where something else has declared it before
  // The builder may have made these two inputs for its own use. That symbol is adopted, so that
  // the input is not declared a second time.
  if (!Sym && (Q == EvqSampleID || Q == EvqSampleMaskIn)) {
    Sym = Q == EvqSampleID ? Builder.mSampleIDSymbol : Builder.mSampleMaskInSymbol;
    // An id of 0 marks a node without an identity, which must not enter the map, or unrelated
    // nodes would share a symbol.
    if (Sym && Node->getId())
      SymbolMap[Node->getId()] = Sym;
  }
  if (Sym) {
    noteReference(Node, Sym);
  } else {
    // The size is tested before any storage is declared. Where the limit is ~0u the test cannot
    // fail.
    if (unsigned Most = getMostComponents(Q); getObjectSize(Type) > Most)
      reportError(("the variable '" + Node->getSymbol() + "' in line " +
                   Twine(Node->getLineNumber()) + " has more than " + Twine(Most) + " components")
                      .str()
                      .c_str());
    uint32_t Flags = getTypeFlags(Type);
    // Gathers what the steps below hand on to each other. describeSymbol has to fill in the symbol
    // and the category, and completeSymbol reads them.
    SymbolDeclaration D{Node,
                        Type,
                        Q,
                        Flags,
                        getScalarType(Builder, Flags),
                        getSymbolTypeForGlslType(Builder, Type)};
    describeSymbol(D);
    completeSymbol(D, KeepRaw);
    Sym = D.Sym;
  }
  // Stands behind both paths, so the address is computed anew at each reference. A binding of ~0u
  // means that there is none.
  if (Sym->getBasicType() == BasicType::AtomicCounter && Sym->binding != ~0u)
    computeAtomicCounterAddress(Builder, Sym->operand->mLLVMOperand, Sym);
  return Sym->operand;
}

/// A variable that is there already is named once more.
void Codegen::noteReference(SymbolNode *Node, Symbol *Sym) {
  const GlslType &Type = Node->getType();
  switch (Type.qualifier) {
  case EvqUniform:
    // The structure is named as a whole and not through a member, so all its members count as
    // used. The prefix is `light.` for a single structure and `light[` for an array.
    if (Sym->has(SymbolFlag::isRootUniform) && AccessDepth == 0 && Node->isStruct())
      markMembersUsed(Sym->name + (Node->isArray() ? "[" : "."), false, /*Prefix=*/true);
    [[fallthrough]];
  case EvqVaryingIn:
  case EvqUniformBuffer:
  case EvqBufferMember:
  case EvqStorageBuffer:
  case EvqInput:
  case EvqClipDistanceOut:
  case EvqCullDistanceOut:
    Sym->flags |= UsedFlags;
    break;
  case EvqLayer:
  // Writing either variable is noted for the whole shader as well as on the symbol.
  case EvqViewportIndex:
    (Type.qualifier == EvqLayer ? Builder.mLayerWritten : Builder.mViewportIndexWritten) = true;
    Sym->flags |= UsedFlags;
    if (outputsHaveRegisters())
      Sym->flags |= SymbolFlag::isOutputRegisterBuiltIn;
    break;
  default:
    break;
  }
}

//===----------------------------------------------------------------------===//
// What each qualifier means
//===----------------------------------------------------------------------===//

void Codegen::create(SymbolDeclaration &D, uint32_t Category, uint64_t Flags, unsigned Identifier) {
  // Takes the type from Shape as it stands now, so changes to Shape must come first, as in
  // createSemantic and describeVarying. declaredDimensions is copied because linearizeArrayIndex
  // may have flattened the type.
  D.Sym = mSymbolManager.createSymbol(D.Shape, Identifier);
  D.Sym->flags |= Flags;
  D.Sym->declaredDimensions = D.Node->declaredDimensions;
  D.Category = Category;
}

/// A variable of the interface. Counter numbers its locations.
void Codegen::createInterfaceVariable(SymbolDeclaration &D, uint32_t Category, uint64_t Flags,
                                      uint32_t &Counter, unsigned List) {
  // Register has to be read before the counter moves. With two locations taken, an array of three
  // vec4 gets Register 2 and leaves the counter at 5.
  D.Register = Counter;
  create(D, Category, Flags, Counter);
  D.Sym->numLocations = D.Shape.getLocationCount();
  Counter += D.Sym->numLocations;
  // The location written in the shader is kept beside the running number and does not change it.
  D.Sym->setLocation(D.Type.location, D.Type.component);
  mSymbolManager.getSymbolList(List).push_back(D.Sym);
}

/// A built-in variable that later stages find by its code.
void Codegen::createSemantic(SymbolDeclaration &D, uint32_t Category, uint64_t Flags,
                             uint16_t Code) {
  // Cleared before create takes over the type, so the precision of the declaration does not reach
  // the symbol.
  D.Shape.declaredPrecision = 0;
  create(D, Category, Flags, 0);
  // Replaces the identifier 0 given to create.
  D.Sym->symbolID = Code;
  D.Sym->numLocations = D.Shape.getLocationCount();
}

// Branches on the qualifier. Whatever a case does, it must leave a symbol and a category in D,
// because completeSymbol uses both without a test.
void Codegen::describeSymbol(SymbolDeclaration &D) {
  SymbolManager &M = mSymbolManager;
  const GlslType &Type = D.Type;

  switch (D.Qualifier) {
  // Variables of the shader itself.
  case EvqTemporary:
    return create(D, LGT_LOCAL);
  case EvqGlobal:
    create(D, LGT_INPUT_8);
    // A specialization constant is marked as used from the start and carries its id in the
    // symbol's type.
    if (Type.isSpecConstant()) {
      D.Sym->flags |= UsedFlags | SymbolFlag::isSpecConstant;
      D.Sym->type.specConstantId = Type.constantId;
    }
    return;
  case EvqShared:
    return create(D, LGT_SHARED);
  case EvqIn:
  case EvqConstIn:
    return create(D, LGT_LOCAL, SymbolFlag::isParameter);
  case EvqOut:
  case EvqInOut:
    // Parameters that are written back carry both parameter flags, and a precise one keeps that
    // mark as well.
    return create(D, LGT_LOCAL,
                  SymbolFlag::isParameter | SymbolFlag::isOutParameter |
                      (Type.precise ? SymbolFlag::isPrecise : 0));

  // Its interface.
  case EvqAttribute:
    return createInterfaceVariable(D, LGT_ATTRIBUTE, UsedFlags, M.mInputSlotCount,
                                   SymbolKind::Input);
  case EvqVaryingIn:
  case EvqVaryingOut:
    return describeVarying(D);
  case EvqInput:
    // Starts without UsedFlags; noteReference adds them when the variable is named again.
    return createInterfaceVariable(D, LGT_ATTRIBUTE, 0, M.mInputSlotCount, SymbolKind::Input);
  case EvqOutput:
    return createInterfaceVariable(D, LGT_VARYING, UsedFlags, M.mOutputSlotCount,
                                   SymbolKind::Output);
  // Patch variables have counters and lists of their own, so they do not shift the numbers of the
  // other inputs and outputs.
  case EvqPatchInput:
    return createInterfaceVariable(D, LGT_ATTRIBUTE, UsedFlags | SymbolFlag::isPatch,
                                   M.mPatchInputSlotCount, SymbolKind::PatchInput);
  case EvqPatchOutput:
    return createInterfaceVariable(D, LGT_VARYING, UsedFlags | SymbolFlag::isPatch,
                                   M.mPatchOutputSlotCount, SymbolKind::PatchOutput);
  case EvqBoundingBox: // the hardware has no use for it, but the shader may read what it wrote
    // Both fields have to change: completeSymbol goes by D.Qualifier, and the new symbol takes its
    // type from Shape.
    D.Qualifier = D.Shape.qualifier = EvqGlobal;
    return create(D, LGT_INPUT_8);
  case EvqInterfaceBlockIn:
  case EvqInterfaceBlockOut:
    return describeBuiltInBlock(D);

  // Resources.
  case EvqUniform:
    return describeUniform(D);
  case EvqFragOut:
    return describeFragmentOutput(D);
  case EvqUniformBuffer:
    return describeUniformBlock(D);
  case EvqBufferMember:
  case EvqStorageBuffer:
    return describeStorageBlock(D);

  default:
    return describeBuiltIn(D);
  }
}

// Outputs become ordinary interface variables, save for the two coordinates, which are mere locals
// there. Inputs are interpolated, and gl_PointCoord turns into a built-in.
void Codegen::describeVarying(SymbolDeclaration &D) {
  StringRef Name = D.Node->getSymbol();
  bool IsCoordinate = Name == "gl_PointCoord" || Name == "gl_LineCoord";
  if (D.Qualifier == EvqVaryingOut)
    return IsCoordinate
               ? create(D, LGT_LOCAL)
               : createInterfaceVariable(D, LGT_VARYING, UsedFlags, mSymbolManager.mOutputSlotCount,
                                         SymbolKind::Output);
  D.IsInterpolated = true;
  if (!IsCoordinate) {
    // A `sample` input makes the whole shader run for each sample.
    if (D.Type.sample)
      Builder.mSampleRateRequested = true;
    return createInterfaceVariable(D, LGT_INTERPOLATED_VARYING, SymbolFlag::isInterpolatedInput,
                                   mSymbolManager.mInputSlotCount, SymbolKind::Input);
  }
  assert(Name == "gl_PointCoord" && "node->getSymbol().equals(\"gl_PointCoord\")");
  // From here on setQualifierFlags and patchInput treat the variable as EvqPointCoord, although
  // D.Type still says varying.
  D.Qualifier = D.Shape.qualifier = EvqPointCoord;
  // Borrows the next input number without moving the counter, so the coordinate takes no slot from
  // the other inputs.
  D.Register = mSymbolManager.mInputSlotCount;
  create(D, LGT_INTERPOLATED_VARYING,
         UsedFlags | SymbolFlag::isInterpolatedInput | SymbolFlag::isBypassInput, D.Register);
  D.Sym->symbolID = BuiltInIndex::PointCoordinate;
  D.Sym->numLocations = D.Shape.getLocationCount();
}

/// gl_PerVertex. What the shader uses of its open arrays decides which members there are.
void Codegen::describeBuiltInBlock(SymbolDeclaration &D) {
  // Inputs are measured by what the shader reads and outputs by the highest index it uses.
  bool IsInput = D.Qualifier == EvqInterfaceBlockIn;
  const ClipCullInfo &Info = Context.clipCull;
  ClipCullUsage Usage;
  // A negative maximum counts as index 0.
  Usage.MaxClipIndex = std::max(IsInput ? Info.clipDistanceMaxRead : Info.clipDistanceMaxIndex, 0);
  Usage.MaxCullIndex = std::max(IsInput ? Info.cullDistanceMaxRead : Info.cullDistanceMaxIndex, 0);
  Usage.ClipUsed = Info.clipDistanceUsed;
  Usage.CullUsed = Info.cullDistanceUsed;
  GlslType &Block = D.Node->makeOwnType();
  // The accesses were numbered with a member that the rebuilt block no longer has, so each cull
  // access moves down by one, say from member 3 to 2. The nodes are changed in place, and a second
  // pass would move them too far.
  if (buildTypeFromSymbolForClipCull(Block, Usage))
    for (BinaryNode *Access :
         IsInput ? Context.perVertexInCullAccesses : Context.perVertexOutCullAccesses) {
      uint32_t Member = Access->getRight()->getAsConstantUnion()->getCells()->asUInt();
      Access->setRight(makeIndexConstant(Member - 1));
    }
  // Shape was made from the old block and has to be built again before create uses it.
  D.Shape = getSymbolTypeForGlslType(Builder, Block);
  create(D, IsInput ? LGT_BUILTIN_INPUT : LGT_BUILTIN_OUTPUT);
}

// Calling this again for the same number does nothing: the type and the default of the first
// declaration stay.
void Codegen::declareNamedConstant(unsigned Number, const GlslType &Type, Constant *Default) {
  if (!findNamedConstantSymbol(Builder, Number))
    declareNamedConstantVariable(
        Builder,
        getOrCreateNamedConstantSymbol(Builder, Number, getSymbolTypeForGlslType(Builder, Type)),
        Default);
}

//===----------------------------------------------------------------------===//
// What all variables get
//===----------------------------------------------------------------------===//

/// The word that goes into the symbol's record: address, qualifier, interpolation.
static uint64_t getLocationWord(const CodeGenHelper &Builder, const SymbolDeclaration &D) {
  namespace Field = zgpu::LocationField;
  bool CountsComponents =
      D.CountsComponents || D.Category == LGT_SAMPLER || D.Category == LGT_TEXTURE;
  // Most registers are counted in vectors of four, while the word counts components: register 3
  // becomes 12. Textures and samplers keep their number, so slot 3 stays 3.
  uint64_t Word = (D.Register * (CountsComponents ? 1 : 4)) & Field::Location;
  Word |= uint64_t(D.Qualifier) << Field::Qualifier;
  // The input slot is taken modulo 64, so register 70 gives 6. The symbol's flat flag is read
  // here, which is why completeSymbol calls setQualifierFlags first.
  if (D.IsInterpolated)
    return Word | uint64_t(D.Register % 64) << Field::InputSlot |
           uint64_t(getInterpolationMode(D.Type.flat || D.Sym->has(SymbolFlag::isFlat),
                                         D.Type.noperspective, D.Type.centroid, D.Type.sample))
               << Field::Interpolation;
  if (CountsComponents)
    return Word | Field::SystemSlot;
  return Word | uint64_t(getBuiltInInterpolation(Builder, D.Qualifier)) << Field::Interpolation;
}

/// What the declaration's qualifiers say, as flags.
void Codegen::setQualifierFlags(SymbolDeclaration &D) {
  const GlslType &Type = D.Type;
  Symbol &S = *D.Sym;
  // `invariant` hides `precise`: a variable that has both gets just the first flag.
  if (Type.invariant) {
    S.flags |= SymbolFlag::isInvariant;
    // For these four built-ins the module is marked too. The test uses D.Qualifier, so a
    // gl_PointCoord that describeVarying has renamed is found.
    for (auto [Qualifier, Mark] : {std::pair(EvqFragCoord, ModuleName::InvariantFragcoord),
                                   std::pair(EvqPointCoord, ModuleName::InvariantPointcoord),
                                   std::pair(EvqPosition, ModuleName::InvariantPosition),
                                   std::pair(EvqPointSize, ModuleName::InvariantPointsize)})
      if (D.Qualifier == Qualifier)
        Builder.getModule()->getOrInsertNamedMetadata(Mark);
  } else if (Type.precise) {
    S.flags |= SymbolFlag::isPrecise;
  }
  // Integers are not interpolated, so `smooth` and `noperspective` are dropped for them, while
  // `flat` and `centroid` are kept.
  bool IsInteger = Type.basicType == BasicType::Int || Type.basicType == BasicType::UInt;
  for (auto [IsSet, Flag] :
       {std::pair(Type.flat, SymbolFlag::isFlat),
        std::pair(Type.smooth && !IsInteger, SymbolFlag::isSmooth),
        std::pair(Type.noperspective && !IsInteger, SymbolFlag::isNoPerspective),
        std::pair(Type.centroid, SymbolFlag::isCentroid),
        std::pair(Type.isArray(), SymbolFlag::isArray)})
    if (IsSet)
      S.flags |= Flag;
}

/// Members of blocks and structures that are variables of their own tell where they come from.
void Codegen::setMemberInfo(SymbolDeclaration &D) {
  const GlslType &Type = D.Type;
  Symbol &S = *D.Sym;
  if (Type.ioBlockMember) {
    S.flags |= SymbolFlag::isIOBlock;
    if (Type.ioBlockArray)
      S.flags |= SymbolFlag::isIOBlockArray;
    if (Type.ioBlockInstance)
      S.flags |= SymbolFlag::isInstanceIOBlock;
    const ClipCullInfo &Info = Context.clipCull;
    // When the shader declares both arrays but does not use the clip distances, the cull output
    // moves up one place: index 3 becomes 2. This has to agree with the members that
    // describeBuiltInBlock leaves in the block.
    bool ClipIsGone = D.Qualifier == EvqCullDistanceOut && Info.clipDeclared && Info.cullDeclared &&
                      !Info.clipDistanceUsed;
    S.blockMemberIndex = Type.ioMemberIndex - ClipIsGone;
    if (Type.ioblockName)
      S.ioBlockName = Type.getIoBlockName().str();
  }
  // Separate from the block test above, because a variable can be a member of a block and of a
  // structure inside it.
  if (Type.insideStruct) {
    S.flags |= SymbolFlag::isInsideStruct;
    S.structMemberIndex = Type.ioSubMemberIndex;
    if (Type.typeName)
      S.structName = Type.getTypeName().str();
  }
}

/// Colours are written as wide as they were computed, unless the driver wants halves.
static bool isWideColour(const CompileData &Data, unsigned Qualifier) {
  // Null for qualifiers that are not in the table of built-ins, which is why Row is tested before
  // use.
  const BuiltInVariable *Row = findBuiltInVariable(Qualifier);
  const bool IsColour =
      Qualifier == EvqFragOut ||
      (Row && (Row->Place == BuiltInPlace::Color || Row->Place == BuiltInPlace::SecondColor));
  return IsColour && !Data.ForceMediumpPrecision && !Data.ConvertFullpToHalfp;
}

// Runs in a fixed order: name and flags first, then the location word that reads the flags, then
// the storage, and last the operand with its patches. describeSymbol must have run before.
void Codegen::completeSymbol(SymbolDeclaration &D, bool KeepRaw) {
  Symbol &S = *D.Sym;
  unsigned Q = D.Qualifier;
  // A uniform block keeps the name that getOrCreateUniformBlock gave it.
  if (S.qualifier != EvqUniformBuffer)
    S.name = D.Node->getSymbol().str();
  setMemberInfo(D);
  if (const BuiltInVariable *Row = findBuiltInVariable(Q)) {
    // Inputs that come from the driver do not enter the list of built-in inputs.
    if (Row->isInput() && Row->Place != BuiltInPlace::FromDriver)
      mSymbolManager.addBuiltinInput(&S);
    if (Row->isOutput())
      mSymbolManager.addBuiltinOutput(&S);
  }
  // These are the interface variables and blocks whose members get declared one by one. Plain
  // inputs and outputs are among them just in the tessellation stage that shares them.
  if (Q == EvqInterfaceBlockIn || Q == EvqInterfaceBlockOut || Q == EvqPatchInput ||
      Q == EvqPatchOutput || (Q == EvqInput && Context.stage == GlslTessEvaluation) ||
      (Q == EvqOutput && Context.stage == GlslTessControl))
    declareBlockMembers(D.Node, &S);
  setQualifierFlags(D);
  // From here on later references find the symbol. A node whose id is 0 is not recorded and would
  // be described anew at its next visit.
  if (D.Node->getId())
    SymbolMap[D.Node->getId()] = &S;
  S.locationWord = getLocationWord(Builder, D);
  // A single external sampler is passed on as an array with one element for each location it
  // takes. This changes the symbol's type alone; D.Shape stays as it was.
  if (S.type.dimension == ST_SAMPLER_EXTERNAL && !S.type.isArray()) {
    S.type.setArraySize(S.type.getLocationCount());
    S.flags |= SymbolFlag::isArray;
  }
  S.category = D.Category;

  // Interpolated inputs and wide colours get full-width storage even where the declaration asks
  // for less.
  LLVMOperand Storage =
      declareVariable(Builder, S.name, D.ScalarTy, &S, nullptr,
                      /*Widen=*/D.IsInterpolated || isWideColour(Builder.getCompileData(), Q));
  noteStorage(D, Storage);
  Operand *O = Builder.createOperand(Storage, D.Flags, &S);
  O->set(OperandFlag::Bool, D.Type.basicType == BasicType::Bool);
  // patchInput may return another operand, as it does for the front-facing input, so the marks
  // below have to go on the one it returns.
  S.operand = O = patchInput(D, O, KeepRaw);

  // Goes with the widened storage above: a loaded value still has to be brought to its declared
  // precision.
  O->set(OperandFlag::ConvertAfterLoad, D.IsInterpolated);
  O->set(OperandFlag::Constant, D.Category == LGT_UNIFORM);
  if (S.type.isMatrix()) {
    O->set(OperandFlag::Matrix);
    setIdentitySwizzle(*O, S.type.getNumRows());
  }
  // Values are cached for scalars and vectors alone. Matrices, arrays and structures get no cache.
  if (!D.Node->isArray() && !D.Node->isStruct() && (D.Node->isScalar() || D.Node->isVector())) {
    O->mValueCache = Builder.createValueCache();
    O->set(OperandFlag::DynamicComponent, false);
  }

  // Finds the variable by name in the module, so it has to come after declareVariable. The
  // metadata lists the unsigned outputs.
  if (Q == EvqFragOut && D.Flags & TypeFlag::Unsigned) {
    GlobalVariable *GV = Builder.getModule()->getGlobalVariable(S.name);
    Builder.getModule()
        ->getOrInsertNamedMetadata(ModuleName::SymbolsUnsigned)
        ->addOperand(MDNode::get(Builder.getContext(), ConstantAsMetadata::get(GV)));
  }
}

/// A buffer that is coherent or volatile, or has such a member.
static bool isSharedWithOthers(const GlslType &Type) {
  // Looks into nested structures as well, so one coherent member deep inside is enough to mark the
  // whole buffer.
  return Type.hasMemoryQualifier(MemoryQualifier::Coherent) ||
         Type.hasMemoryQualifier(MemoryQualifier::Volatile) ||
         (Type.structure && any_of(*Type.structure, [](const TypeListEntry &Member) {
            return isSharedWithOthers(*Member.type);
          }));
}

/// Tells the builder of storage that it has to know.
void Codegen::noteStorage(const SymbolDeclaration &D, const LLVMOperand &Storage) {
  // Buffers are told apart by address space. Without `restrict` a buffer may overlap others and
  // goes on the alias list, and it can stand on both lists.
  if (D.Category == LGT_STORAGE_BUFFER) {
    uint32_t Space = Storage.mAddrPointer->getType()->getPointerAddressSpace();
    if (!D.Type.hasMemoryQualifier(MemoryQualifier::Restrict))
      AliasSpaces.push_back(Space);
    if (isSharedWithOthers(D.Type))
      CoherentSpaces.push_back(Space);
  }
  // Set for geometry shaders alone, so other stages stop here.
  if (!Builder.mGSData)
    return;
  // A layout without a stream has a negative number and means stream 0.
  unsigned Stream = std::max(Context.geometryLayout.stream, 0);
  if (D.Qualifier == EvqLayer)
    Builder.mGSData->Layer[Stream] = cast<GlobalVariable>(Storage.mAddrPointer);
  if (D.Qualifier == EvqViewportIndex)
    Builder.mGSData->ViewportIndex[Stream] = cast<GlobalVariable>(Storage.mAddrPointer);
}

//===----------------------------------------------------------------------===//
// Inputs that are computed
//===----------------------------------------------------------------------===//

/// The first block of `main`, which is there before `main` is.
BasicBlock *Codegen::getMainEntry() const {
  // Outside `main` the current function is some other one, so the code goes into a detached block
  // kept for `main`.
  BasicBlock *Entry = Builder.mInMainFunction ? &Builder.mCurrentFunction->getEntryBlock()
                                              : Builder.mIREmitter.getDetachedBlock();
  assert(Entry && "The main entryBB does not exist!");
  return Entry;
}

void Codegen::buildIn(BasicBlock *Block, function_ref<void()> Build) {
  // Moves to Block, builds there and comes back. If Block is current already, nothing moves and
  // the caches stay valid.
  BasicBlock *Current = Builder.getCurrentBlock();
  if (Block == Current)
    return Build();
  Builder.setInsertBlock(Block);
  // Cached values belong to the block left behind and need not be available in this one. The same
  // holds on the way back, hence the second call below.
  Builder.invalidateValueCaches();
  Build();
  Builder.setInsertBlock(Current);
  Builder.invalidateValueCaches();
}

// Adjusts inputs whose raw value is not what the shader should see, and returns the operand that
// references are to use. completeSymbol calls it once the storage exists.
Operand *Codegen::patchInput(SymbolDeclaration &D, Operand *O, bool KeepRaw) {
  const CodegenOptions &Options = Context.options;
  switch (D.Qualifier) {
  case EvqFace: {
    // Inside a loop the code goes to the function's entry block, so it runs once and its result is
    // available behind the loop too.
    BasicBlock *Place = patchFrontFacingAtMainEntry ? getMainEntry()
                        : LoopDepth                 ? &Builder.mCurrentFunction->getEntryBlock()
                                                    : Builder.getCurrentBlock();
    buildIn(Place, [&] { O = storeFrontFacing(Builder, O); });
    return O;
  }
  case EvqFragCoord: {
    // The operand is remembered even when nothing is patched now, so that code elsewhere can still
    // reach it.
    Builder.mFragCoordOperand = FragCoord = O;
    if (KeepRaw || patchFragCoordAtMainEntry)
      return O;
    // In `main` and outside loops the patch goes where the variable is first named; from a loop or
    // another function it goes to the entry of `main`.
    bool IsHere = Builder.mInMainFunction && !LoopDepth;
    buildIn(IsHere ? Builder.getCurrentBlock() : getMainEntry(),
            [&] { patchFragCoord(Builder, O, /*Rotate=*/true, /*Foveate=*/false); });
    return O;
  }
  case EvqPointCoord:
    // Needs both options; otherwise the coordinate stays as it was declared.
    if (Options.rotationShaderPatching && Options.forceRotationAll)
      patchPointCoord(Builder, O);
    return O;
  case EvqSamplePosition: {
    // Makes sure that a symbol for the 2x2 rotation matrix exists. The sample position itself is
    // returned unchanged.
    GlslType Rotation = makeType(BasicType::Float, EvqUniform);
    Rotation.matrix = true;
    Rotation.nominalSize = Rotation.matrixRows = 2;
    getOrCreateNamedConstantSymbol(Builder, NamedConstant::FragCoordRot,
                                   getSymbolTypeForGlslType(Builder, Rotation));
    return O;
  }
  default:
    return O;
  }
}

} // namespace zcc
