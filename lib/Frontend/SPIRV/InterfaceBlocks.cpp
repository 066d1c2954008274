//===- InterfaceBlocks.cpp - Inputs and outputs that are structures --------===//
//
// A structure or block of the interface is taken apart: each member that is none itself
// becomes a variable of its own, with the arrays around it as dimensions.
//
//   out Block { vec4 a; struct { vec2 b; } s[2]; } v;
//
// gives v.a and v.s.b, the latter an array of two. Chains find their member by the path
// of indices; arrays on the way index the member's variable.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/InfoSink.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/SPIRVSymbolType.h"

using namespace llvm;

namespace zcc {

/// Built-ins up to here can stand in a block with other ones.
static constexpr uint32_t NumCoreBuiltIns = 44;

bool SPVCodegen::isIoBlockVariable(const SPVResult &R, uint32_t storageClass) {
  if (storageClass != StorageClassInput && storageClass != StorageClassOutput)
    return false;
  uint32_t TypeId = R.type->data2;
  const bool IsArray = getType(TypeId).kind == SPVTypeKind::Array;
  while (getType(TypeId).kind == SPVTypeKind::Array)
    TypeId = getType(TypeId).data1;
  if (getType(TypeId).kind != SPVTypeKind::Struct)
    return false;
  const bool HasVertices =
      mExecutionModel >= ModelTessellationControl && mExecutionModel <= ModelGeometry;
  if (IsArray && HasVertices && mixesBuiltIns(TypeId))
    reportMessage("Struct/IO of this type is not supported.\n", InfoSink::InternalError);
  return true;
}

/// Do built-in variables stand in front of others?
bool SPVCodegen::mixesBuiltIns(uint32_t structId) const {
  constexpr uint32_t LastBuiltIn = 43;
  const DecorationInfo *Struct = findDecoration(structId);
  const uint32_t Count = getType(structId).data1;
  uint32_t First = 0;
  for (; Struct && First != Count; ++First) {
    const DecorationInfo *Member = Struct->findMember(First);
    if (!Member || Member->BuiltIn > LastBuiltIn)
      break;
  }
  return First && First != Count;
}

//===----------------------------------------------------------------------===//
// Taking a block apart
//===----------------------------------------------------------------------===//

/// Where the walk through the members stands.
struct SPVCodegen::BlockWalk {
  uint32_t variableId, storageClass, precision;
  bool isBlock, isArrayedBlock;
  BlockParts &Parts;
  uint32_t nextLocation; ///< NoId when the block has none
  SmallVector<uint32_t, 4> Dimensions;
  SmallVector<uint32_t, 4> Path;

  // Transform feedback: where the last member went, and the arrays around the next one.
  uint32_t xfbOffset, xfbBuffer, xfbStride, xfbStream;
  SmallVector<uint32_t, 2> elementCounts, elementSizes;
};

bool SPVCodegen::declareIoBlockVariable(const SPVResult &R, uint32_t storageClass,
                                        SPVWords initializer) {
  static const DecorationInfo Undecorated;
  const DecorationInfo *Found = findDecoration(R.id);
  const DecorationInfo &Decoration = Found ? *Found : Undecorated;
  uint32_t TypeId = R.type->data2;
  // The vertex or primitive is an operand of each access.
  if (Decoration.has(DecoPerVertexKHR) ||
      (mExecutionModel == ModelMeshEXT && storageClass == StorageClassOutput)) {
    assert(getType(TypeId).kind == SPVTypeKind::Array && "an arrayed variable is no array");
    TypeId = getType(TypeId).data1;
  }

  BlockParts Parts;
  BlockWalk Walk{R.id,
                 storageClass,
                 getPrecisionOfDecoration(Found),
                 false,
                 false,
                 Parts,
                 Decoration.Location,
                 {},
                 {},
                 Decoration.Offset,
                 Decoration.XfbBuffer,
                 Decoration.XfbStride,
                 Decoration.Stream,
                 {},
                 {}};
  uint32_t Count = 1;
  for (; getType(TypeId).kind == SPVTypeKind::Array; TypeId = getType(TypeId).data1) {
    Walk.Dimensions.push_back(getType(TypeId).data2);
    Count *= getType(TypeId).data2;
  }
  checkMemberCount(TypeId);
  Walk.isBlock = isDecorated(TypeId, DecoBlock);
  Walk.isArrayedBlock = Walk.isBlock && !Walk.Dimensions.empty();
  if (!Walk.Dimensions.empty()) {
    Walk.elementSizes.push_back(getCapturedSize(TypeId));
    Walk.elementCounts.push_back(Count);
  }

  const char *Name = mNames.lookup(R.id);
  if (!flattenIoBlockMembers(Walk, TypeId, Decoration,
                             Name ? std::string(Name) : "$ioblk" + std::to_string(R.id)))
    return false;
  if (!initializer.empty())
    storeBlockParts(Parts, R.type->data2, getWholeValue(initializer[0]));
  mBlockParts[R.id] = std::move(Parts);
  return true;
}

bool SPVCodegen::flattenIoBlockMembers(BlockWalk &Walk, uint32_t structId,
                                       const DecorationInfo &Base, const std::string &Name) {
  static const DecorationInfo Undecorated;
  constexpr uint32_t Inherited = DecoFlat | DecoCentroid | DecoSample | DecoInvariant |
                                 DecoNoPerspective | DecoPatch | DecoPerPrimitiveEXT;
  const SPVTypeRecord &Struct = getType(structId);
  const DecorationInfo *StructInfo = findDecoration(structId);
  const bool IsTessellationOrGeometry =
      mExecutionModel >= ModelTessellationControl && mExecutionModel <= ModelGeometry;

  for (uint32_t I = 0; I != Struct.members.size(); ++I) {
    const std::string *MemberName = mTypeManager.getMemberName(structId, I);
    const std::string FullName = Name + "." + (MemberName ? *MemberName : "f" + std::to_string(I));
    const DecorationInfo *MemberInfo = StructInfo ? StructInfo->findMember(I) : nullptr;
    // What is said of the variable holds for its members, but not for the next variable of the
    // type.
    DecorationInfo Decoration = (MemberInfo ? *MemberInfo : Undecorated).copyWithoutMembers();
    Decoration.flags |= Base.flags & Inherited;
    if (IsTessellationOrGeometry && Decoration.Component < 4)
      getModule()->getOrInsertNamedMetadata(Walk.storageClass == StorageClassInput
                                                ? zgpu::ModuleName::GsTesTcsInComp
                                                : zgpu::ModuleName::GsTesTcsOutComp);

    // A member of the block is captured when it has a place of its own; what is inside of it
    // follows.
    if (Walk.isBlock && Walk.Path.empty() && Base.Offset == DecorationInfo::None)
      Walk.xfbOffset = DecorationInfo::None;
    const size_t OuterDimensions = Walk.Dimensions.size();
    uint32_t ElementId = Struct.members[I].typeId, Count = 1;
    for (; getType(ElementId).kind == SPVTypeKind::Array; ElementId = getType(ElementId).data1) {
      Walk.Dimensions.push_back(getType(ElementId).data2);
      Count *= getType(ElementId).data2;
    }
    Walk.Path.push_back(I);

    bool Declared;
    if (getType(ElementId).kind != SPVTypeKind::Struct) {
      Walk.Dimensions.truncate(OuterDimensions); // the member's type has its own
      Declared = declareBlockMember(Walk, structId, I, Decoration, FullName);
    } else {
      if (Decoration.Offset != DecorationInfo::None)
        Walk.xfbOffset = Decoration.Offset;
      if (Decoration.XfbBuffer != DecorationInfo::None)
        Walk.xfbBuffer = Decoration.XfbBuffer;
      if (Decoration.XfbStride != DecorationInfo::None)
        Walk.xfbStride = Decoration.XfbStride;
      if (Decoration.Stream != DecorationInfo::None)
        Walk.xfbStream = Decoration.Stream;
      if (Decoration.Location != DecorationInfo::None)
        Walk.nextLocation = Decoration.Location;
      const bool IsArray = Walk.Dimensions.size() > OuterDimensions;
      if (Walk.xfbOffset != DecorationInfo::None && has64BitMembers(ElementId))
        Walk.xfbOffset = alignTo(Walk.xfbOffset, 8);
      const uint32_t Start = Walk.xfbOffset;
      if (IsArray) {
        Walk.elementSizes.push_back(getCapturedSize(ElementId));
        Walk.elementCounts.push_back(Count);
      }
      Declared = flattenIoBlockMembers(Walk, ElementId, Decoration, FullName);
      if (IsArray) {
        Walk.elementSizes.pop_back();
        Walk.elementCounts.pop_back();
      }
      if (Start != DecorationInfo::None)
        Walk.xfbOffset = Start + Count * getCapturedSize(ElementId);
    }
    Walk.Path.pop_back();
    Walk.Dimensions.truncate(OuterDimensions);
    if (!Declared)
      return false;
  }
  return true;
}

/// Three or four components of 64 bits, also in an array, take two locations.
static bool isLongVector(const llvm::Type *T) {
  while (T->isArrayTy())
    T = T->getArrayElementType();
  return T->isVectorTy() && T->getPrimitiveSizeInBits() > 128;
}

/// A member that is no structure.
bool SPVCodegen::declareBlockMember(BlockWalk &Walk, uint32_t structId, uint32_t Index,
                                    const DecorationInfo &Decoration, std::string Name) {
  const uint32_t TypeId = getType(structId).members[Index].typeId;
  if (!checkBuiltIn(Decoration.BuiltIn, TypeId, Walk.storageClass, /*isMember=*/true))
    return false;
  const char *BuiltInName =
      Decoration.BuiltIn < NumCoreBuiltIns ? getBuiltInName(Decoration.BuiltIn) : nullptr;
  if (BuiltInName)
    Name = BuiltInName;
  else // two members may have one name
    Name += UniqueEnding + std::to_string(Walk.variableId) + "_" +
            std::to_string(Walk.Parts.mBlockMemberSymbols.size());
  uint32_t Qualifier = mapBuiltInToQualifier(Decoration.BuiltIn, Walk.storageClass, mExecutionModel,
                                             Decoration.has(DecoPerPrimitiveEXT));
  if (Qualifier == UnsupportedBuiltInQualifier)
    return true;
  if (Decoration.has(DecoPatch) && Decoration.BuiltIn == NoId)
    Qualifier = Walk.storageClass == StorageClassInput ? EvqPatchInput : EvqPatchOutput;

  uint32_t WidthFlags = 0;
  mTypeManager.getTypeFlags(TypeId, WidthFlags);
  const uint32_t Precision =
      WidthFlags & TypeFlag::Bits64 // medium precision is one of 32 bits
          ? uint32_t(EvpqHigh)
          : getSymbolPrecision(Decoration.has(DecoRelaxedPrecision) ? uint32_t(EvpqMedium)
                                                                    : Walk.precision,
                               Walk.storageClass);
  const SymbolType Type =
      makeSymbolTypeFromTypeId(mTypeManager, TypeId, Qualifier, Precision, 0, Walk.Dimensions);
  uint32_t Flags = 0;
  getTypeFlagsForSymbolType(mCGHelper, Type, Flags);
  const bool IsFragmentInput =
      mExecutionModel == ModelFragment && Walk.storageClass == StorageClassInput;
  llvm::Type *Ty = getLLVMTypeForTypeId(
      mCGHelper, TypeId, Flags & TypeFlag::Bits16 && !IsFragmentInput && !mScan.mHasAtomics);
  for (uint32_t Dimension : reverse(Walk.Dimensions))
    Ty = ArrayType::get(Ty, Dimension);

  Symbol *Sym = createInterfaceSymbol(Qualifier, Walk.storageClass, Name, Type, Decoration,
                                      Walk.isArrayedBlock, Ty);
  if (!Sym)
    return false;
  if (!isDecorated(structId, DecoBlock)) {
    Sym->structMemberIndex = Index;
    Sym->flags |= SymbolFlag::isInsideStruct;
  }
  if (Walk.isBlock) {
    Sym->blockMemberIndex = Index;
    Sym->flags |= SymbolFlag::isIOBlock;
  }
  if (Walk.isArrayedBlock)
    Sym->flags |= SymbolFlag::isIOBlockArray;

  if (Sym->location == NoLocation && Walk.nextLocation != NoId && Decoration.BuiltIn == NoId) {
    Sym->setLocation(Walk.nextLocation, 0);
    // The first dimension of these counts vertices, which share their locations.
    const bool IsPerVertex = Qualifier == EvqInput || (Qualifier == EvqOutput &&
                                                       mExecutionModel == ModelTessellationControl);
    uint32_t Count = Type.getLocationCount() * (isLongVector(Ty) ? 2 : 1);
    if (IsPerVertex && !Walk.Dimensions.empty())
      Count /= std::max(Walk.Dimensions[0], 1u);
    Walk.nextLocation += Count;
  }
  addMemberFeedback(Walk, Sym, TypeId, Decoration);
  Walk.Parts.mBlockMemberSymbols.push_back(Sym);
  Walk.Parts.mBlockMemberPaths.emplace_back(Walk.Path.begin(), Walk.Path.end());
  return true;
}

/// Records where transform feedback writes the member: at its own place, or behind the last member
/// of the same structure.
void SPVCodegen::addMemberFeedback(BlockWalk &Walk, Symbol *Sym, uint32_t TypeId,
                                   const DecorationInfo &Decoration) {
  NamedMDNode *Feedback = getModule()->getNamedMetadata(zgpu::ModuleName::TransformFeedback);
  if (!Feedback || Walk.storageClass != StorageClassOutput)
    return;
  auto Choose = [](uint32_t Own, uint32_t Inherited) {
    return Own != DecorationInfo::None ? Own : Inherited;
  };
  uint32_t Offset = Choose(Decoration.Offset, Walk.xfbOffset);
  Walk.xfbBuffer = Choose(Decoration.XfbBuffer, Walk.xfbBuffer);
  Walk.xfbStride = Choose(Decoration.XfbStride, Walk.xfbStride);
  Walk.xfbStream = Choose(Decoration.Stream, Walk.xfbStream);
  if (Offset == DecorationInfo::None || Walk.xfbBuffer == DecorationInfo::None ||
      Walk.xfbStride == DecorationInfo::None)
    return;
  if (Decoration.Offset == DecorationInfo::None && has64BitMembers(TypeId))
    Offset = alignTo(Offset, 8);

  LLVMContext &Context = getModule()->getContext();
  auto Word = [&](uint32_t Value) -> Metadata * {
    return ConstantAsMetadata::get(ConstantInt::get(mCGHelper.mInt32Ty, Value));
  };
  auto Array = [&](ArrayRef<uint32_t> Values) -> Metadata * {
    return Values.empty() ? nullptr
                          : ConstantAsMetadata::get(ConstantDataArray::get(Context, Values));
  };
  Feedback->addOperand(
      MDNode::get(Context, {ValueAsMetadata::get(getModule()->getNamedValue(Sym->name)),
                            Word(Walk.xfbBuffer), Word(Offset), Word(Walk.xfbStride),
                            Word(Walk.xfbStream == DecorationInfo::None ? 0 : Walk.xfbStream),
                            Array(Walk.elementCounts), Array(Walk.elementSizes)}));
  Walk.xfbOffset = Offset + getCapturedSize(TypeId);
  Sym->flags |= SymbolFlag::isBoundedToTF;
}

//===----------------------------------------------------------------------===//
// The symbol of a member
//===----------------------------------------------------------------------===//

/// The symbol in its list, with the place that its list gives. Null for what no interface has.
Symbol *SPVCodegen::createListedSymbol(uint32_t qualifier, bool IsOutput, const SymbolType &type,
                                       bool perVertexArray) {
  const bool HasVertexBlock =
      zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_PER_VERTEX_BLOCK);
  const uint32_t BuiltIn = IsOutput ? zgpu::LGT_BUILTIN_OUTPUT : zgpu::LGT_BUILTIN_INPUT;
  auto TakeSlot = [&](uint32_t &Counter, uint32_t Category) {
    Symbol *Sym = mSymbolManager.createSymbol(type, Counter);
    Counter += type.getLocationCount();
    Sym->category = Category;
    return Sym;
  };

  Symbol *Sym = nullptr;
  switch (qualifier) {
  case EvqVaryingIn:
    Sym = TakeSlot(mSymbolManager.mInputSlotCount, zgpu::LGT_INTERPOLATED_VARYING);
    mSymbolManager.addInputSymbol(Sym);
    Sym->flags |= SymbolFlag::isInterpolatedInput;
    return Sym;
  case EvqInput:
    Sym = TakeSlot(mSymbolManager.mInputSlotCount, zgpu::LGT_ATTRIBUTE);
    mSymbolManager.addInputSymbol(Sym);
    return Sym;
  case EvqVaryingOut:
  case EvqFragOut:
  case EvqOutput:
    Sym = TakeSlot(mSymbolManager.mOutputSlotCount, zgpu::LGT_VARYING);
    mSymbolManager.addOutputSymbol(Sym);
    markUsed(Sym);
    return Sym;
  case EvqPatchInput:
  case EvqPrimitiveInput:
    Sym = TakeSlot(mSymbolManager.mPatchInputSlotCount, zgpu::LGT_ATTRIBUTE);
    mSymbolManager.addPatchInput(Sym);
    markUsed(Sym);
    Sym->flags |= SymbolFlag::isPatch;
    if (qualifier == EvqPrimitiveInput) {
      Sym->category = zgpu::LGT_INTERPOLATED_VARYING;
      Sym->flags |= SymbolFlag::isFlat | SymbolFlag::isInterpolatedInput;
    }
    return Sym;
  case EvqPatchOutput:
  case EvqPrimitiveOutput:
  case EvqPrimitiveID:
    Sym = TakeSlot(mSymbolManager.mPatchOutputSlotCount, zgpu::LGT_VARYING);
    if (qualifier != EvqPatchOutput)
      Sym->symbolID = qualifier == EvqPrimitiveOutput ? 0 : BuiltInIndex::PrimitiveId;
    mSymbolManager.addPatchOutput(Sym);
    markUsed(Sym);
    Sym->flags |= SymbolFlag::isPatch;
    return Sym;
  case EvqClipDistanceIn:
  case EvqCullDistanceIn:
  case EvqClipDistanceOut:
  case EvqCullDistanceOut: {
    const bool IsClip = qualifier == EvqClipDistanceIn || qualifier == EvqClipDistanceOut;
    Sym = mSymbolManager.createSymbol(type, IsClip ? BuiltInIndex::ClipDistance
                                                   : BuiltInIndex::CullDistance);
    Sym->type.declaredPrecision = 0;
    Sym->mSemantic = IsClip ? zgpu::Semantic::ClipDistance : zgpu::Semantic::CullDistance;
    Sym->flags |= SymbolFlag::isLayeredBuiltIn;
    Sym->category = perVertexArray ? BuiltIn : uint32_t(zgpu::LGT_VARYING);
    if (!perVertexArray)
      Sym->flags |= HasVertexBlock ? SymbolFlag::isOutputRegisterBuiltIn
                                   : SymbolFlag::isClipCullWithoutRegister;
    return Sym;
  }
  case EvqPosition:
  case EvqPointSize: {
    const bool IsPosition = qualifier == EvqPosition;
    Sym = mSymbolManager.createSymbol(type, !HasVertexBlock ? 0
                                            : IsPosition    ? BuiltInIndex::Position
                                                            : BuiltInIndex::PointSize);
    if (HasVertexBlock && IsPosition)
      markUsed(Sym);
    if (HasVertexBlock && IsOutput)
      Sym->flags |= SymbolFlag::isOutputRegisterBuiltIn;
    Sym->mSemantic = IsPosition ? zgpu::Semantic::Position : zgpu::Semantic::PointSize;
    Sym->category = BuiltIn;
    return Sym;
  }
  case EvqPrimitiveShadingRate:
  case EvqLayer:
  case EvqViewportIndex:
  case EvqCullPrimitive:
    Sym = mSymbolManager.createSymbol(type, 0);
    Sym->category = zgpu::LGT_VARYING;
    return Sym;
  default:
    return nullptr;
  }
}

/// What the module says of a member, as flags and marks.
void SPVCodegen::applyMemberDecorations(Symbol &Sym, const DecorationInfo &decoration) {
  if (decoration.Location != DecorationInfo::None)
    Sym.setLocation(decoration.Location, int8_t(decoration.Component));
  if (decoration.has(DecoInvariant)) {
    Sym.flags |= SymbolFlag::isInvariant;
    if (Sym.qualifier == EvqPosition)
      getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::InvariantPosition);
    else if (Sym.qualifier == EvqPointSize)
      getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::InvariantPointsize);
  }
  if (decoration.has(DecoFlat))
    Sym.flags |= SymbolFlag::isFlat;
  if (decoration.has(DecoCentroid))
    Sym.flags |= SymbolFlag::isCentroid;
  if (decoration.has(DecoNoPerspective))
    Sym.flags |= SymbolFlag::isNoPerspective;
}

/// The member's own global variable, and the operand that stands for it.
void SPVCodegen::declareMemberVariable(Symbol *Sym, llvm::Type *irType) {
  uint32_t Flags = 0;
  getTypeFlagsForSymbolType(mCGHelper, Sym->type, Flags);
  const bool IsInterpolated = Sym->has(SymbolFlag::isInterpolatedInput);
  const LLVMOperand Record = declareVariable(
      mCGHelper, Sym->name, zcc::getScalarType(mCGHelper, Flags), Sym, irType, IsInterpolated);
  Operand *O = mCGHelper.createOperand(Record, Flags, Sym);
  O->set(OperandFlag::ConvertAfterLoad, IsInterpolated);
  if (Sym->type.isMatrix() && !Sym->type.isArray()) {
    O->set(OperandFlag::Matrix);
    O->getLLVMOperand()->mRowSize = Sym->type.getNumRows();
    O->getLLVMOperand()->mColSize = Sym->type.getNumCols();
  }
  Sym->operand = O;
}

Symbol *SPVCodegen::createInterfaceSymbol(uint32_t qualifier, uint32_t storageClass, StringRef name,
                                          SymbolType type, const DecorationInfo &decoration,
                                          bool perVertexArray, llvm::Type *irType) {
  const bool IsOutput = storageClass == StorageClassOutput;
  Symbol *Sym = createListedSymbol(qualifier, IsOutput, type, perVertexArray);
  if (!Sym)
    return nullptr;
  mSampleShading |= qualifier == EvqVaryingIn && decoration.has(DecoSample);
  Sym->numLocations = type.getLocationCount();
  Sym->qualifier = qualifier;
  Sym->name = name.str();
  if (perVertexArray &&
      (Sym->category == zgpu::LGT_BUILTIN_INPUT || Sym->category == zgpu::LGT_BUILTIN_OUTPUT)) {
    Sym->qualifier = Sym->type.qualifier = IsOutput ? EvqInterfaceBlockOut : EvqInterfaceBlockIn;
    Sym->name = (IsOutput ? "gl_out[]." : "gl_in[].") + Sym->name;
  }
  Sym->structName = Sym->name;

  const uint32_t Own = Sym->qualifier;
  const BuiltInVariable *Row = findBuiltInVariable(Own);
  if (Own == EvqInterfaceBlockIn || (Row && Row->isInput()))
    mSymbolManager.addBuiltinInput(Sym);
  else if (Own == EvqInterfaceBlockOut ||
           (Row && Row->isOutput() && Own != EvqPrimitiveShadingRate && Own != EvqLayer &&
            Own != EvqViewportIndex && Own != EvqCullPrimitive))
    mSymbolManager.addBuiltinOutput(Sym);

  applyMemberDecorations(*Sym, decoration);
  if (type.isArray())
    Sym->flags |= SymbolFlag::isArray;
  Sym->locationWord = uint64_t(Sym->symbolID) * 4 | uint64_t(Own) << LocationField::Qualifier;
  if (Sym->has(SymbolFlag::isInterpolatedInput))
    Sym->locationWord |= uint64_t(Sym->symbolID & 63) << LocationField::InputSlot |
                         uint64_t(getInterpolationMode(
                             Sym->has(SymbolFlag::isFlat), decoration.has(DecoNoPerspective),
                             decoration.has(DecoCentroid), isInterpolatedAtSample(decoration)))
                             << LocationField::Interpolation;
  declareMemberVariable(Sym, irType);
  noteStreamOutput(Sym, decoration.Stream);
  return Sym;
}

//===----------------------------------------------------------------------===//
// Whole blocks
//===----------------------------------------------------------------------===//

SPVCodegen::BlockParts SPVCodegen::BlockParts::select(uint32_t Member) const {
  BlockParts Result;
  Result.Indices = Indices;
  for (unsigned I = 0; I != mBlockMemberSymbols.size(); ++I) {
    ArrayRef<uint32_t> Path = mBlockMemberPaths[I];
    if (Path.empty() || Path[0] != Member)
      continue;
    Result.mBlockMemberSymbols.push_back(mBlockMemberSymbols[I]);
    Result.mBlockMemberPaths.emplace_back(Path.begin() + 1, Path.end());
  }
  return Result;
}

/// The element of the only part that the indices lead to.
Value *SPVCodegen::getPartAddress(const BlockParts &Parts) {
  assert(Parts.mBlockMemberSymbols.size() == 1 && "a chain leads to no member of a block");
  Symbol *Sym = Parts.mBlockMemberSymbols[0];
  markUsed(Sym);
  noteQualifier(Sym);
  Value *Address = Sym->operand->getAddress();
  for (Value *Index : Parts.Indices)
    Address = mCGHelper.createExtractElementDynamic(Address, Index);
  return Address;
}

Value *SPVCodegen::loadBlockParts(const BlockParts &Parts, uint32_t typeId, Value *Vertex) {
  const SPVTypeRecord &Type = getType(typeId);
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, typeId, false);
  Value *Result = UndefValue::get(Ty);
  if (Type.kind == SPVTypeKind::Struct) {
    for (uint32_t I = 0; I != Type.members.size(); ++I) {
      const BlockParts Member = Parts.select(I);
      if (Member.mBlockMemberSymbols.empty())
        continue; // an unsupported built-in
      Value *V = loadBlockParts(Member, Type.members[I].typeId, Vertex);
      Result = mCGHelper.createInsertValue(Result, V, I);
    }
    return Result;
  }
  // An array over whole structures; one of plain elements is a part's own.
  if (Type.kind == SPVTypeKind::Array &&
      !(Parts.mBlockMemberPaths.size() == 1 && Parts.mBlockMemberPaths[0].empty())) {
    checkElementCount(typeId);
    for (uint32_t I = 0; I != Type.data2; ++I) {
      BlockParts Element = Parts;
      Element.Indices.push_back(ConstantInt::get(mCGHelper.mInt32Ty, I));
      Result = mCGHelper.createInsertValue(Result, loadBlockParts(Element, Type.data1, Vertex), I);
    }
    return Result;
  }
  Value *Address = getPartAddress(Parts);
  return castTo(Vertex ? readAttributeAtVertex(mCGHelper, Address, Vertex)
                       : loadComposite(typeId, Address, PointerLayout()),
                Ty, true);
}

void SPVCodegen::storeBlockParts(const BlockParts &Parts, uint32_t typeId, Value *V) {
  visitBlockParts(Parts, typeId, V, [this](const BlockParts &Part, uint32_t typeId, Value *V) {
    storeTypedValue(typeId, getPartAddress(Part), V, PointerLayout());
  });
}

/// Takes a value apart for the variables of a block.
void SPVCodegen::visitBlockParts(const BlockParts &Parts, uint32_t typeId, Value *V,
                                 PartVisitor Visit) {
  const SPVTypeRecord &Type = getType(typeId);
  if (Type.kind == SPVTypeKind::Struct) {
    for (uint32_t I = 0; I != Type.members.size(); ++I) {
      const BlockParts Member = Parts.select(I);
      if (!Member.mBlockMemberSymbols.empty())
        visitBlockParts(Member, Type.members[I].typeId, mCGHelper.createExtractValue(V, I), Visit);
    }
    return;
  }
  if (Type.kind == SPVTypeKind::Array &&
      !(Parts.mBlockMemberPaths.size() == 1 && Parts.mBlockMemberPaths[0].empty())) {
    checkElementCount(typeId);
    for (uint32_t I = 0; I != Type.data2; ++I) {
      BlockParts Element = Parts;
      Element.Indices.push_back(ConstantInt::get(mCGHelper.mInt32Ty, I));
      visitBlockParts(Element, Type.data1, mCGHelper.createExtractValue(V, I), Visit);
    }
    return;
  }
  Visit(Parts, typeId, V);
}

} // namespace zcc
