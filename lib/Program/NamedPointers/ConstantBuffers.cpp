//===- ConstantBuffers.cpp - Reads of uniforms ------------------------------===//

#include "Program/NamedPointers/ConstantBuffers.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"

using namespace llvm;
using zgpu::AddressTerms;
using zgpu::CBLocation;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

constexpr unsigned RowBytes = 16, WordBytes = 4, WordBits = 32;

//===----------------------------------------------------------------------===//
// One place in a buffer
//===----------------------------------------------------------------------===//

/// Reads words from an address on. Rows are loaded when somebody needs them.
class ConstantBuffers::Reader {
public:
  /// Where a place is, besides what the variable's location says.
  struct Place {
    AddressTerms Address; ///< behind the start of the variable
    Align Alignment;      ///< of the address
    Value *Block = nullptr;
    ArrayRef<zgpu::ResourceUsage> Usage;
    const MDNode *Range = nullptr;         ///< the part of the buffer that a chosen element lies in
    const Instruction *Marked = nullptr;   ///< whose marks the new loads take over
    const PerDrawRange *PerDraw = nullptr; ///< of a buffer that each draw binds elsewhere
  };

  Reader(ConstantBuffers &Buffers, const CBLocation &Location, Place Where, Type *T,
         Instruction *Access);

  /// Component K of the value.
  Value *getComponent(unsigned K);
  Value *getValue();

private:
  Value *getInlineValue();
  Value *holdInBlock(Value *Offset, uint32_t Bytes);
  Value *emitInlineLoad(Type *T, Value *Row);
  /// Word K as a number or a float.
  Value *getWord(unsigned K);
  /// Word K behind an address that may lie within a word.
  Value *getShiftedWord(unsigned K);
  Value *getRow(unsigned R);
  Value *holdInRange(Value *Index, unsigned UnitBytes, Value *&IsOutside);
  Value *emitLoad(unsigned ID, Type *T, Value *Index, unsigned UnitBytes);

  ConstantBuffers &Buffers;
  LoweringState &State;
  const CBLocation &Location;
  Place Where;
  Type *Wanted, *Element, *Word; ///< the type of the value, of a component, of a word
  IRBuilder<> Builder;

  bool IsBindless;
  uint32_t Slot;
  std::optional<unsigned> FirstByte; ///< in its row, when that is known
  Value *FirstRow = nullptr;
  SmallVector<Value *, 4> Rows;
  Value *Words = nullptr; ///< all of them, when their places in the rows aren't known
  Value *Shift = nullptr; ///< bits before the value in its first word, when they aren't known
};

ConstantBuffers::Reader::Reader(ConstantBuffers &Buffers, const CBLocation &Location, Place Where,
                                Type *T, Instruction *Access)
    : Buffers(Buffers), State(Buffers.State), Location(Location), Where(std::move(Where)),
      Wanted(T), Element(T->getScalarType()), Builder(Access) {
  assert((Element->isIntegerTy() || Element->isFloatingPointTy()) && "Wrong load type");
  Word = Element->isFloatTy() ? Element : Builder.getInt32Ty();
  Slot = Location.getSlot();
  IsBindless = State.HasBindlessCB && !isReservedUboSlot(Slot);

  AddressTerms &Address = this->Where.Address;
  Address.Offset += Location.Offset;
  if (Address.moveBy(RowBytes))
    FirstByte = Address.Offset % RowBytes;
  else if (this->Where.Alignment >= RowBytes)
    FirstByte = Location.Offset % RowBytes;
}

/// Robust access reads nothing outside of what the draw has bound.
Value *ConstantBuffers::Reader::holdInRange(Value *Index, unsigned UnitBytes, Value *&IsOutside) {
  Value *First = Builder.CreateLShr(Where.PerDraw->Start, Log2_32(UnitBytes));
  // A block may end within a row.
  Value *End = Builder.CreateLShr(
      Builder.CreateAdd(Where.PerDraw->End, Builder.getInt32(UnitBytes - 1)), Log2_32(UnitBytes));
  if (State.Options.ReadsZerosOutside)
    IsOutside =
        Builder.CreateOr(Builder.CreateICmpSLT(Index, First), Builder.CreateICmpSGE(Index, End));
  auto Limit = [&](unsigned ID, Value *V, Value *Bound) {
    return Builder.CreateCall(Intrinsic::getDeclaration(&State.M, ID, {V->getType()}), {V, Bound});
  };
  Index = Limit(Intrinsic::zgpu_imin, Index, Builder.CreateSub(End, Builder.getInt32(1)));
  return Limit(Intrinsic::zgpu_imax, Index, First);
}

/// How many blocks the array has that an element belongs to; 0 when it isn't in OpenGL ES. A call
/// that computes a block's place has a mark with this number, but not every pass that moves the
/// call keeps it.
static uint32_t countBlocks(const GlobalVariable &Element) {
  const auto [Array, Number] = Element.getName().split(ChosenBlockMark);
  const GlobalVariable *Blocks =
      Number.empty() ? nullptr : Element.getParent()->getNamedGlobal(Array);
  auto *T = Blocks ? dyn_cast<ArrayType>(Blocks->getValueType()) : nullptr;
  return T ? T->getNumElements() : 0;
}

/// A mark that counts the offsets of draws.
static void markPerDrawOffset(Instruction &I, StringRef Mark, const Twine &Operand, uint32_t Slot) {
  LLVMContext &C = I.getContext();
  Metadata *Number = ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Slot));
  I.setMetadata(Mark, MDNode::get(C, {MDString::get(C, (Operand + Twine(Slot)).str()), Number}));
}

Value *ConstantBuffers::Reader::emitLoad(unsigned ID, Type *T, Value *Index, unsigned UnitBytes) {
  Value *IsOutside = nullptr;
  if (Where.PerDraw && Where.PerDraw->End)
    Index = holdInRange(Index, UnitBytes, IsOutside);
  uint32_t Flags = uint32_t(IsBindless) | (Location.BufferSize & 0x1FFFF) << 1;
  uint32_t Start = Location.Offset, Size = Location.BufferSize;
  if (Slot == UniformBlockSlot::DefaultBlock && !Where.Block && State.Locations.mDefaultUboSize)
    Size = State.Locations.mDefaultUboSize;

  // The code generator adds the start to a row that the shader chooses, and wants it at a multiple
  // of four rows.
  if (IsBindless && State.Options.IsVulkan && !isa<ConstantInt>(Index)) {
    constexpr uint32_t StartAlignment = 4 * RowBytes;
    std::optional<uint32_t> RangeStart, RangeSize;
    if (Where.Range) {
      RangeStart = zgpu::getIntOperand(Where.Range, 0);
      RangeSize = zgpu::getIntOperand(Where.Range, 1);
    }
    if (RangeStart && RangeSize && int32_t(*RangeStart) >= 0) {
      Start = *RangeStart;
      Size = *RangeSize + Start % StartAlignment;
    }
    Start -= Start % StartAlignment;
    if (Start) {
      Index = Builder.CreateSub(Index, Builder.getInt32(Start / UnitBytes));
      Flags |= zgpu::RowsCountFromRange;
    }
  }

  uint32_t Stride =
      IsBindless && Location.DescriptorStride ? Location.DescriptorStride / State.UBODescSize : 1;
  Value *Buffer = getDescriptorOfBlock(Builder, IsBindless ? Location.BindlessIndex : Slot,
                                       Where.Block, Stride);
  Function *Callee = Intrinsic::getDeclaration(&State.M, ID, {T});
  CallInst *Load = Builder.CreateCall(
      Callee, {Builder.getInt32(Flags), Builder.getInt32(IsBindless ? Location.DescriptorSet : ~0u),
               Buffer, Index, Builder.getInt32(Start), Builder.getInt32(Size)});

  if (!State.Options.IsVulkan) {
    zgpu::ResourceUsage Usage = Where.Usage.empty() ? zgpu::ResourceUsage() : Where.Usage.front();
    if (!IsBindless)
      Usage.descriptorSetOffset = Slot;
    if (Where.Block && !Usage.descriptorCount)
      Usage.descriptorCount = countBlocks(*Location.Global);
    zgpu::setResourceUsageMetadata(*Load, Usage);
  }
  Buffers.Resources.recordResourceUsage(Location.Global, IsBindless ? Location.DescriptorSet : ~0u,
                                        Where.Block && !isa<ConstantInt>(Where.Block), Load, 1,
                                        IsBindless ? Buffer : Builder.getInt32(~0u));
  if (MDNode *Node = Where.Marked ? Where.Marked->getMetadata(ModuleName::Uniform) : nullptr)
    Load->setMetadata(ModuleName::Uniform, Node);
  if (Where.PerDraw)
    markPerDrawOffset(*Load, ModuleName::UsePerDrawOffset, "pseudo_use_per_draw_operand_",
                      Where.PerDraw->Slot);
  return IsOutside ? Builder.CreateSelect(IsOutside, Constant::getNullValue(T), Load) : Load;
}

Value *ConstantBuffers::Reader::getRow(unsigned R) {
  if (!FirstRow)
    FirstRow = zgpu::emitAddressInUnits(Builder, Where.Address, Log2_32(RowBytes));
  if (R >= Rows.size())
    Rows.resize(R + 1, nullptr);
  if (!Rows[R]) {
    Value *Index = R ? Builder.CreateAdd(FirstRow, Builder.getInt32(R)) : FirstRow;
    Type *Row = FixedVectorType::get(Word, RowBytes / WordBytes);
    Rows[R] = Location.InlineForm ? emitInlineLoad(Row, Index)
                                  : emitLoad(Intrinsic::zgpu_ldc, Row, Index, RowBytes);
  }
  return Rows[R];
}

Value *ConstantBuffers::Reader::getWord(unsigned K) {
  if (FirstByte) {
    unsigned Byte = *FirstByte + K * WordBytes;
    return Builder.CreateExtractElement(getRow(Byte / RowBytes),
                                        Builder.getInt32(Byte % RowBytes / WordBytes));
  }
  if (!Words) {
    // One more than the value has, as it may begin within a word.
    unsigned Count = divideCeil(Wanted->getPrimitiveSizeInBits(), WordBits);
    if (!Where.Address.moveBy(WordBytes) || Where.Address.Offset % WordBytes)
      ++Count;
    Words =
        emitLoad(Intrinsic::zgpu_scalar_ldc, FixedVectorType::get(Word, Count),
                 zgpu::emitAddressInUnits(Builder, Where.Address, Log2_32(WordBytes)), WordBytes);
  }
  return Builder.CreateExtractElement(Words, Builder.getInt32(K));
}

Value *ConstantBuffers::Reader::getShiftedWord(unsigned K) {
  if (FirstByte || Where.Address.moveBy(WordBytes))
    return getWord(K);
  if (!Shift) {
    Value *Byte = Builder.CreateAnd(zgpu::emitAddressOffset(Builder, Where.Address), WordBytes - 1);
    Shift = Builder.CreateShl(Byte, 3);
  }
  return Builder.CreateIntrinsic(llvm::Intrinsic::fshr, {Word},
                                 {getWord(K + 1), getWord(K), Shift});
}

Value *ConstantBuffers::Reader::getComponent(unsigned K) {
  unsigned Bits = Element->getPrimitiveSizeInBits();
  if (Bits == WordBits)
    return getWord(K);
  if (Bits > WordBits) {
    Value *Parts = UndefValue::get(FixedVectorType::get(Word, Bits / WordBits));
    for (unsigned I = 0; I != Bits / WordBits; ++I)
      Parts = Builder.CreateInsertElement(Parts, getWord(K * Bits / WordBits + I), I);
    return Builder.CreateBitCast(Parts, Element);
  }
  // Only the place within a word matters here.
  unsigned FirstBit = 0;
  if (FirstByte)
    FirstBit = *FirstByte % WordBytes * 8;
  else if (Where.Address.moveBy(WordBytes))
    FirstBit = Where.Address.Offset % WordBytes * 8;
  unsigned Bit = FirstBit + K * Bits;
  Value *Number = Builder.CreateLShr(getShiftedWord(Bit / WordBits), Bit % WordBits);
  return Builder.CreateBitCast(Builder.CreateTrunc(Number, Builder.getIntNTy(Bits)), Element);
}

// The data of some buffers lie among the descriptors, without one of their own.
constexpr uint32_t AmongDescriptors = 11, DescriptorBytes = 64;

/// Bytes from Offset on, all of them among the block's own data.
Value *ConstantBuffers::Reader::holdInBlock(Value *Offset, uint32_t Bytes) {
  if (!State.Options.RobustBufferAccess)
    return Offset;
  const uint32_t Size = alignTo(std::max(Location.BufferSize, 1u), RowBytes);
  return zgpu::limitToLength(Builder, Offset, Size - Bytes + 1);
}

/// A row that the preamble may copy into constant registers.
Value *ConstantBuffers::Reader::emitInlineLoad(Type *T, Value *Row) {
  Value *Base = Buffers.getBindlessBaseAddress(Location.DescriptorSet);
  PointerType *Pointer = T->getPointerTo(zgpu::AddressSpace::Global);
  Value *inlineCBElementOffset = Builder.CreateShl(Row, Log2_32(RowBytes), "inlineCBElementOffset");
  inlineCBElementOffset = holdInBlock(inlineCBElementOffset, RowBytes);
  Function *Callee =
      Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_load_readonly_memory, {T, Pointer});
  return Builder.CreateCall(Callee, {IRBuilder<>(State.EntryPoint).CreateIntToPtr(Base, Pointer),
                                     inlineCBElementOffset,
                                     Builder.getInt32(Location.BindlessIndex * DescriptorBytes),
                                     Builder.getInt32(Location.BufferSize)});
}

Value *ConstantBuffers::Reader::getInlineValue() {
  Value *Base = Buffers.getBindlessBaseAddress(Location.DescriptorSet);
  Value *Offset = holdInBlock(zgpu::emitAddressOffset(Builder, Where.Address),
                              State.DL.getTypeStoreSize(Wanted));
  Offset = Builder.CreateAdd(Offset, Builder.getInt32(Location.BindlessIndex * DescriptorBytes));
  Value *Address = Builder.CreateAdd(Base, Builder.CreateZExt(Offset, Base->getType()));
  Value *Pointer =
      Builder.CreateIntToPtr(Address, Wanted->getPointerTo(zgpu::AddressSpace::Global));
  return Builder.CreateAlignedLoad(Wanted, Pointer, Align(WordBytes));
}

Value *ConstantBuffers::Reader::getValue() {
  if (Location.InlineForm) {
    assert(Location.InlineForm == AmongDescriptors && "invalid inline CB base");
    // A value that begins anywhere in its row may need two.
    if (!State.Options.ReadsInlineBlocksEarly || !FirstByte)
      return getInlineValue();
  }
  auto *Vector = dyn_cast<FixedVectorType>(Wanted);
  if (!Vector)
    return getComponent(0);
  // A whole row is the value as it is.
  if (Vector->getNumElements() == RowBytes / WordBytes && Element == Word && FirstByte == 0u)
    return getRow(0);
  Value *Result = UndefValue::get(Wanted);
  for (unsigned I = 0; I != Vector->getNumElements(); ++I)
    Result = Builder.CreateInsertElement(Result, getComponent(I), I);
  return Result;
}

//===----------------------------------------------------------------------===//
// Buffers that each draw binds at an offset of its own
//===----------------------------------------------------------------------===//

/// Which offset counts: that of the block, when the variable is an array of them.
ConstantBuffers::PerDrawRange ConstantBuffers::getPerDrawRange(const CBLocation &Location,
                                                               Value *Block, Instruction *Load) {
  IRBuilder<> Builder(Load);
  Value *Index = Builder.getInt32(Location.DynamicOffset);
  if (Block && Location.DynamicOffset != Location.LastDynamicOffset)
    Index = Builder.CreateAdd(Builder.CreateZExtOrTrunc(Block, Builder.getInt32Ty()), Index);
  auto Read = [&](uint32_t Number) -> Value * {
    if (auto *Known = dyn_cast<ConstantInt>(Index))
      return loadNamedConstant(Number, Known->getZExtValue());
    GlobalVariable *namedConstantGV = State.M.getNamedGlobal(getNamedConstantName(Number));
    const CBLocation *Place = namedConstantGV ? State.getCBLocation(namedConstantGV) : nullptr;
    assert(Place && "expected named constant buffer location for lowering");
    Reader::Place Where;
    Where.Address.Terms.push_back({Index, WordBytes});
    return Reader(*this, *Place, std::move(Where), Builder.getInt32Ty(), Load).getValue();
  };

  PerDrawRange Range;
  Range.Slot = PerDrawSlots.try_emplace(Index, PerDrawSlots.size()).first->second;
  Range.Start = Read(NamedConstant::DynamicDescriptorOffsets);
  if (State.Options.RobustBufferAccess)
    Range.End = Read(NamedConstant::DynamicDescriptorUpperBound);
  if (auto *Word = dyn_cast<ExtractElementInst>(Range.Start))
    markPerDrawOffset(*cast<Instruction>(Word->getVectorOperand()), ModuleName::PerDrawOffset,
                      "pseudo_per_draw_operand_", Range.Slot);
  return Range;
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

void ConstantBuffers::lowerLoad(LoadInst *Load, const CBLocation &Location) {
  Value *Block = Blocks.getBlockIndex(Load);
  uint32_t Slot = Location.getSlot();
  // An index outside can stand in code that never runs. There any block does.
  if (auto *Known = dyn_cast_or_null<ConstantInt>(Block))
    if (const uint32_t Count = countBlocks(*Location.Global); Count && Known->getValue().uge(Count))
      Block = ConstantInt::get(Known->getType(), 0);

  // Nobody has bound the block. The program's own ones lie on both sides of the driver's.
  constexpr uint32_t NumSlots = 32;
  if (!Block && !State.HasBindlessCB && Slot >= UniformBlockSlot::DriverConstants &&
      (Slot < UniformBlockSlot::PushConstants || Slot >= NumSlots))
    return State.replace(Load, Constant::getNullValue(Load->getType()));

  if (Slot == UniformBlockSlot::PushConstants) {
    GlobalVariable *metaGV = findDXMetaInfo(State.M);
    assert(metaGV && "metaGV bogus Null check");
    StageSummary Info = readDXMetaInfoGlobal(metaGV);
    Info.flags |= zgpu::StageFlag::HasPushConstants;
    writeDXMetaInfoGlobal(*metaGV, Info);
  }

  Value *Pointer = Load->getPointerOperand();
  auto *Address = dyn_cast<Instruction>(Pointer);
  Reader::Place Where;
  Where.Address = zgpu::decomposeAddressTerms(Pointer, State.DL);
  Where.Alignment = Load->getAlign();
  Where.Block = Block;
  Where.Usage = Blocks.getUsage(Load);
  Where.Range = Address ? Address->getMetadata("range_info") : nullptr;
  Where.Marked = Load;
  PerDrawRange PerDraw;
  if (State.Options.PerDrawOffsets && Location.HasDynamicOffset && !Location.InlineForm) {
    PerDraw = getPerDrawRange(Location, Block, Load);
    Where.PerDraw = &PerDraw;
    // Offsets of draws are multiples of a row.
    llvm::Value *Rows = IRBuilder<>(Load).CreateLShr(PerDraw.Start, Log2_32(RowBytes));
    Where.Address.Terms.push_back({Rows, RowBytes});
  }
  Reader Value(*this, Location, std::move(Where), Load->getType(), Load);

  // Components that are taken out one by one need no vector. They are made in their order, whatever
  // the order of the users.
  SmallVector<std::pair<unsigned, Instruction *>, 4> Extracts;
  // An index of a block has no user yet: it gets the value when the load that it is for is made.
  bool NeedsAll = Load->use_empty();
  for (User *U : Load->users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (Index && Index->getValue().ult(getVectorLength(Load->getType())) && !Location.InlineForm)
      Extracts.push_back({Index->getZExtValue(), Extract});
    else
      NeedsAll = true;
  }
  stable_sort(Extracts, less_first());
  llvm::Value *Component = nullptr;
  for (unsigned I = 0; I != Extracts.size(); ++I) {
    if (!I || Extracts[I].first != Extracts[I - 1].first)
      Component = Value.getComponent(Extracts[I].first);
    State.replace(Extracts[I].second, Component);
  }
  State.replace(Load, NeedsAll ? Value.getValue() : nullptr);
}

Value *ConstantBuffers::read(Type *T, const CBLocation &Location, uint32_t Offset, Instruction *I) {
  Reader::Place Where;
  Where.Address.Offset = Offset;
  return Reader(*this, Location, std::move(Where), T, I).getValue();
}

Value *ConstantBuffers::loadNamedConstant(uint32_t Number, uint32_t Element) {
  WeakTrackingVH &Known = NamedConstants[{Number, Element}];
  if (auto *I = dyn_cast_or_null<Instruction>(static_cast<Value *>(Known));
      I && I->getFunction() == State.EntryPoint->getFunction())
    return I;

  GlobalVariable *namedConstantGV = State.M.getNamedGlobal(getNamedConstantName(Number));
  assert(namedConstantGV != NULL && "Couldn't get named constant to lower!");
  const CBLocation *Location = State.getCBLocation(namedConstantGV);
  assert(Location && "expected named constant buffer location for lowering");
  Type *T = namedConstantGV->getValueType();
  uint32_t Offset = 0;
  if (auto *Array = dyn_cast<ArrayType>(T)) {
    T = Array->getElementType();
    Offset = Element * State.DL.getTypeAllocSize(T);
  }
  Value *Result = read(T, *Location, Offset, State.EntryPoint);
  Known = Result;

  // The back end finds the loads of addresses by these words.
  constexpr uint32_t Bases32[] = {6, 7}, Bases64[] = {8, 9, 70};
  if (is_contained(Bases32, Number) || is_contained(Bases64, Number)) {
    NamedMDNode *List = State.M.getOrInsertNamedMetadata(ModuleName::CbUsedForGlobalBase);
    auto Add = [&](uint32_t IsFirst, uint32_t Word) {
      uint32_t Words[] = {0, IsFirst, Location->cbSlot, Word};
      Constant *Data = ConstantDataVector::get(State.M.getContext(), Words);
      List->addOperand(MDNode::get(State.M.getContext(), ConstantAsMetadata::get(Data)));
    };
    uint32_t Word = (Location->Offset + Offset) / WordBytes;
    Add(1, Word);
    if (is_contained(Bases64, Number))
      Add(0, Word + 1);
  }
  return Result;
}

Value *ConstantBuffers::getBindlessBaseAddress(uint32_t Set) {
  Value *Base = loadNamedConstant(NamedConstant::BindlessBasesPtrs, Set);
  return IRBuilder<>(State.EntryPoint).CreateBitCast(Base, Type::getInt64Ty(State.M.getContext()));
}

} // namespace zcc
