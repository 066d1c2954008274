//===- StorageBuffers.cpp - Reads and writes of storage buffers -------------===//

#include "Program/NamedPointers/StorageBuffers.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "Optimizer/Support/AddressOffsets.h"

using namespace llvm;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

/// Bits of an access's first operand. Bit 0 says that the buffer is a descriptor.
namespace AccessFlag {
// Bit 0 stays clear in these values because the views OR in HasBindlessUAV, which is 0 or 1. Typed
// contains the bit of Raw (6 = 4 + 2), so testing for Raw alone can't tell the two apart.
enum : uint32_t { Raw = 2, Typed = 6, ReadOnly = 20 };
}

/// Words that one access can move.
constexpr unsigned MostElements = 4;

//===----------------------------------------------------------------------===//
// Views
//===----------------------------------------------------------------------===//

/// Two words that lie at a multiple of eight bytes.
bool StorageBuffers::isVec2As64Candidate(const Instruction *Access, Type *T,
                                         GlobalVariable *Buffer) const {
  // Each test that can't prove its point says no. That costs nothing but the faster view: the
  // callers then choose another form, which doesn't need a multiple of eight bytes.
  if (!State.Options.PairsAsTyped || getVectorLength(T) != 2 || T->getScalarSizeInBits() != 32)
    return false;
  // Not every driver makes a view for pairs of every buffer.
  if (!Resources.findAuxBindlessEntry(Resources.getDescriptorSet(Buffer),
                                      Resources.getDescriptorBinding(Buffer),
                                      AuxDescriptor::ZGLC_AUX_DESC_TYPE_RAW_VEC2_ACCESS_TO_TYPED))
    return false;
  const Value *Pointer = getAccessedPointer(Access);
  // Null is address zero, the start of the buffer, and thus a multiple of eight.
  if (isa<ConstantPointerNull>(Pointer))
    return true;
  // Operator covers instructions and constant expressions alike. A pointer made in another way,
  // such as by a GEP, shows no address here to test.
  if (Operator::getOpcode(Pointer) != Instruction::IntToPtr)
    return false;
  // A constant address decides by itself: 24 is the start of pair 3, while 20 would straddle pairs
  // 2 and 3.
  if (auto *Address = dyn_cast<ConstantInt>(cast<Operator>(Pointer)->getOperand(0)))
    return Address->getZExtValue() % 8 == 0;

  // A computed address needs two witnesses: an alignment written on the cast itself, and the
  // buffer's entry in the module's list. A constant expression carries no metadata and fails, and
  // an alignment node without a number counts as 1, which fails as well.
  const NamedMDNode *Candidates = State.M.getNamedMetadata(ModuleName::R32G32PromoCandidate);
  auto *Cast = dyn_cast<Instruction>(Pointer);
  const MDNode *Alignment = Cast ? Cast->getMetadata("alignment") : nullptr;
  if (!Candidates || !Alignment || zgpu::getIntOperand(Alignment, 0).value_or(1) % 8)
    return false;
  return any_of(Candidates->operands(),
                [&](const MDNode *Node) { return zgpu::getConstantOperand(Node, 0) == Buffer; });
}

// Moves from the first descriptor of an array of blocks to the one that is accessed. The stride
// comes in bytes and is turned into descriptors: 128 bytes with descriptors of 64 make a step of
// 2. Without bindless buffers, or with a stride of zero, neighbours are one apart.
Value *StorageBuffers::addBlock(IRBuilder<> &Builder, uint32_t Binding, Value *Block,
                                uint32_t StrideInBytes) const {
  uint32_t Stride = State.HasBindlessUAV && StrideInBytes ? StrideInBytes / State.UAVDescSize : 1;
  return getDescriptorOfBlock(Builder, Binding, Block, Stride);
}

// The width of the elements and the test for pairs choose the descriptor. The form that results
// also fixes the unit in which getElement must count, so view and index have to come from the same
// choice.
StorageBuffers::View StorageBuffers::getLoadView(const Instruction *Access, GlobalVariable *Buffer,
                                                 Type *T, IRBuilder<> &Builder) const {
  bool IsPair = isVec2As64Candidate(Access, T, Buffer);
  auto [Chosen, IsTyped] = Resources.selectDescriptorInfo(Buffer, T->getScalarSizeInBits(), IsPair,
                                                          /*UsePlainAux=*/false);
  View V;
  // Typed16 stands for byte views, too: their elements arrive as 16 bits, one per read, and
  // lowerLoad cuts them down.
  V.Elements = IsPair ? Form::Pairs : IsTyped ? Form::Typed16 : Form::Words;
  V.Flags = (IsTyped ? AccessFlag::Typed : AccessFlag::Raw) | uint32_t(State.HasBindlessUAV);
  V.Set = Chosen.Set;
  V.Binding = addBlock(Builder, Chosen.Binding, Blocks.getBlockIndex(Access), Chosen.StrideInBytes);
  return V;
}

/// The place of an array's element, which stands in its name: `buffers[2]`.
static uint32_t getElementOfName(StringRef Name) {
  // `buffers[2]` is cut to `2]` and then to `2`. Without brackets an empty string is left,
  // getAsInteger reports failure, and the place is 0. Of several brackets the first one counts.
  uint32_t Element = 0;
  StringRef Number = Name.split('[').second.split(']').first;
  return Number.getAsInteger(10, Element) ? 0 : Element;
}

// Stores look up their auxiliary view here by the width of the elements. If there is none, the
// buffer's own set and slot are used, and the data goes as plain words or, for bytes, through
// lowerByteStore.
StorageBuffers::View StorageBuffers::getStoreView(const StoreInst *Store, GlobalVariable *Buffer,
                                                  IRBuilder<> &Builder) const {
  using namespace AuxDescriptor;
  Type *T = Store->getValueOperand()->getType();
  unsigned Bits = T->getScalarSizeInBits();
  bool IsPair = isVec2As64Candidate(Store, T, Buffer);
  uint32_t Set = Resources.getDescriptorSet(Buffer);
  uint32_t Binding = Resources.getDescriptorBinding(Buffer);

  std::optional<Descriptor> Aux;
  if (Bits == 16)
    Aux = Resources.findAuxBindlessEntry(Set, Binding, ZGLC_AUX_DESC_TYPE_16BIT_TYPED);
  if (Bits == 8 && !State.HasByteBuffers) {
    Aux = Resources.findAuxBindlessEntry(Set, Binding, ZGLC_AUX_DESC_TYPE_8BIT_SSBO);
    Descriptors::checkByteView(Aux);
  }
  // A pair has elements of 32 bits, so neither lookup above has run. The entry must be there,
  // since isVec2As64Candidate has found it with the same set and binding.
  if (IsPair) {
    Aux = Resources.findAuxBindlessEntry(Set, Binding, ZGLC_AUX_DESC_TYPE_RAW_VEC2_ACCESS_TO_TYPED);
    assert(Aux && "Aux BGE not found for raw vec2 acces to typed");
  }

  View V;
  V.Elements = IsPair ? Form::Pairs : Aux ? Form::Typed16 : Form::Words;
  V.Flags = (Aux ? AccessFlag::Typed : AccessFlag::Raw) | uint32_t(State.HasBindlessUAV);
  V.Set = Aux ? Aux->Set : Set;
  uint32_t First = Aux ? Aux->Binding : Resources.getSlot(Buffer);
  // The view's binding belongs to the array as a whole, so the element from the name is added: for
  // `buffers[2]` and a stride of two descriptors, that is 4 more. A stride of zero counts as one
  // descriptor.
  if (Aux) {
    uint32_t Stride = Aux->StrideInBytes ? Aux->StrideInBytes / State.UAVDescSize : 1;
    First += getElementOfName(Buffer->getName()) * Stride;
  }
  const BindGroupElement *Element = Resources.findDescriptorRecord(V.Set, Binding);
  V.Binding =
      addBlock(Builder, First, Blocks.getBlockIndex(Store), Element ? Element->strideInBytes : 0);
  return V;
}

// Turns the byte address into the index that the view expects. Byte address 24 becomes pair 3,
// byte 24, half 12 or word 6. Elements of 64 bits count in words, too, since they are moved as two
// words each.
Value *StorageBuffers::getElement(IRBuilder<> &Builder, const Instruction *Access, Type *T,
                                  Form Elements) const {
  unsigned Bits = T->getScalarSizeInBits();
  unsigned Log2Unit = Elements == Form::Pairs ? 3 : Bits == 8 ? 0 : Bits == 16 ? 1 : 2;
  return zgpu::emitAddressInUnits(
      Builder, zgpu::decomposeAddressTerms(getAccessedPointer(Access), State.DL, Log2Unit),
      Log2Unit);
}

// Tells the driver which descriptor the new call uses. Outside Vulkan this works just for a
// constant binding, as the metadata holds a number. For Vulkan the view is ignored and the
// buffer's own descriptor is recorded. ReadOrWrite is 1 for reads and 2 for writes and atomics.
void StorageBuffers::recordUsage(CallInst *Call, const View &V, const Instruction *Access,
                                 GlobalVariable *Buffer, uint32_t ReadOrWrite) const {
  if (auto *Slot = dyn_cast<ConstantInt>(V.Binding); Slot && !State.Options.IsVulkan) {
    zgpu::ResourceUsage Usage;
    Usage.descriptorSetOffset = Slot->getZExtValue();
    zgpu::setResourceUsageMetadata(*Call, Usage);
  }
  if (State.Options.IsVulkan)
    recordOwnUsage(Call, Access, Buffer, ReadOrWrite);
}

/// Whatever the view, the application has bound the buffer's own descriptor.
void StorageBuffers::recordOwnUsage(Instruction *New, const Instruction *Access,
                                    GlobalVariable *Buffer, uint32_t ReadOrWrite) const {
  const Descriptor Own = Resources.getDescriptorInfo(Buffer);
  Value *Block = Blocks.getBlockIndex(Access);
  // With a block index known only at run time, no single descriptor can be named. The place is
  // then that of the array's start, and the flag says that the access may reach further. A
  // constant index is added to the place.
  const bool IsDynamic = Block && !isa<ConstantInt>(Block);
  IRBuilder<> Builder(New);
  Value *Place = addBlock(Builder, Own.Binding, IsDynamic ? nullptr : Block, Own.StrideInBytes);
  Resources.recordResourceUsage(Buffer, Own.Set, IsDynamic, New, ReadOrWrite, Place);
}

//===----------------------------------------------------------------------===//
// Who overlaps whom?
//===----------------------------------------------------------------------===//

/// The buffer's own place counts, too: other variables may have other views of the same buffer.
void StorageBuffers::notePlace(GlobalVariable *Buffer, const View &V) {
  // lowerLoad and lowerStore call this for the view they have chosen, and finish() evaluates the
  // result. A binding computed at run time has no number to record, so the buffer is put into
  // Indexed, which keeps finish() from marking any place that holds it.
  const auto *Number = dyn_cast<ConstantInt>(V.Binding);
  if (!Number) {
    Indexed.insert(Buffer);
    return;
  }
  // Without bindless buffers the set doesn't tell places apart, so the key's first half is 0. The
  // same goes for a set of ~0u.
  auto GetHeap = [&](uint32_t Set) { return State.HasBindlessUAV && Set != ~0u ? Set : 0; };
  Places[{GetHeap(V.Set), uint32_t(Number->getZExtValue())}].insert(Buffer);
  Places[{GetHeap(Resources.getDescriptorSet(Buffer)), Resources.getSlot(Buffer)}].insert(Buffer);
}

/// Does an access of this kind reach images that are made of buffers?
static bool accessesTexelBuffers(const Function &Access) {
  const unsigned ID = zgpu::getIntrinsicID(Access);
  if (ID != Intrinsic::zgpu_image_load && ID != Intrinsic::zgpu_image_store)
    return false;
  const unsigned Shape = ID == Intrinsic::zgpu_image_load ? 3 : 4;
  return any_of(Access.users(), [&](const User *Call) {
    // In doubt the answer is yes. A shape that isn't a constant counts as a buffer, and so does a
    // vector of zeros, because LLVM doesn't represent that as a ConstantDataVector.
    const auto *Words = dyn_cast<ConstantDataVector>(Call->getOperand(Shape));
    return !Words || Words->getElementAsInteger(0) == zgpu::ImageDimension::Buffer;
  });
}

/// A buffer that overlaps no other one can still be the memory of an image.
bool StorageBuffers::mayOverlapImages() const {
  return State.Options.IsVulkan ? State.M.getNamedMetadata(ModuleName::GlslImageAliasSet) != nullptr
                                : any_of(State.M, accessesTexelBuffers);
}

// Marks the places whose memory is reached in no other way. It reads what notePlace has gathered,
// so it has to run after the loads and stores are lowered; a place noted later would be missed.
void StorageBuffers::finish() {
  if (State.Options.ReadsZerosOutside)
    State.M.getOrInsertNamedMetadata(ModuleName::ReadsZerosOutside);
  // The list of buffers that overlap others is there when it has two or more, or when the shader
  // computes addresses.
  if (!State.M.getNamedMetadata(ModuleName::GlslAddrspaceAliasSet) && mayOverlapImages())
    return;
  // The lists hold numbers of address spaces, which are compared with the buffers' own below. One
  // mention in any of the three lists rules a buffer out.
  SmallDenseSet<uint32_t> Overlapping;
  for (StringRef Name :
       {ModuleName::GlslAddrspaceAliasSet, ModuleName::GlslAddrspaceCoherentVolatileSet,
        ModuleName::GlslAddrspaceCoherentSet})
    if (const NamedMDNode *List = State.M.getNamedMetadata(Name))
      for (const MDNode *Node : List->operands())
        for (unsigned I = 0; I != Node->getNumOperands(); ++I)
          Overlapping.insert(zgpu::getIntOperand(Node, I).value_or(0));
  // A buffer seen through an auxiliary view has two places, the view's and its own. If the view is
  // at (0, 5) and the slot at (0, 4), its count is 2 and neither place is marked.
  SmallDenseMap<const GlobalVariable *, unsigned> NumPlaces;
  for (const auto &Entry : Places)
    for (const GlobalVariable *Buffer : Entry.second)
      ++NumPlaces[Buffer];

  // One doubtful buffer spoils the place for the others there, because the mark belongs to the
  // place and not to a variable.
  for (const auto &[Where, Buffers] : Places)
    if (all_of(Buffers, [&](const GlobalVariable *Buffer) {
          return NumPlaces[Buffer] == 1 && !Indexed.contains(Buffer) &&
                 !Overlapping.contains(Buffer->getAddressSpace());
        }))
      zgpu::addUnaliasedBuffer(State.M, Where);
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

CallInst *StorageBuffers::emitLoad(IRBuilder<> &Builder, const View &V, Value *Index, Type *T,
                                   unsigned Count) const {
  // The result is a vector even for a single element, so callers have to extract element 0 to get
  // a scalar.
  Type *Result = FixedVectorType::get(T, Count);
  Function *Callee =
      Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_load_uav, {Result, Index->getType()});
  return Builder.CreateCall(Callee,
                            {Builder.getInt32(V.Flags), Builder.getInt32(V.Set), V.Binding, Index});
}

// Chooses the view, notes its place, and computes the index in the view's unit. Then there are
// three ways: bytes without a view go to lowerByteLoad, up to four elements come in one call, and
// the rest is read in parts and joined at the end.
void StorageBuffers::lowerLoad(LoadInst *Load, GlobalVariable *Buffer) {
  IRBuilder<> Builder(Load);
  Type *T = Load->getType(), *Element = T->getScalarType();
  View V = getLoadView(Load, Buffer, T, Builder);
  notePlace(Buffer, V);
  Value *Index = getElement(Builder, Load, T, V.Elements);

  unsigned Count = getVectorLength(T), Bits = Element->getPrimitiveSizeInBits();
  if (V.Elements == Form::Words && Bits == 8)
    return lowerByteLoad(Load, Buffer, V, Index);
  // The call can deliver the wanted type directly. Elements of 64 bits are excluded because they
  // need splitting into words, and longer vectors because one access moves four elements at most.
  if (V.Elements == Form::Words && Bits != 64 && Count <= MostElements) {
    CallInst *Call = emitLoad(Builder, V, Index, Element, Count);
    recordUsage(Call, V, Load, Buffer, 1);
    return State.replace(Load, T->isVectorTy() ? static_cast<Value *>(Call)
                                               : Builder.CreateExtractElement(Call, uint64_t(0)));
  }

  // The parts as the GPU delivers them, one after another.
  SmallVector<Value *, 8> Parts;
  // Reads Count elements but keeps the first Used. Typed views deliver four components whether or
  // not the load wants them.
  auto Read = [&](Value *From, Type *As, unsigned Count, unsigned Used) {
    CallInst *Call = emitLoad(Builder, V, From, As, Count);
    recordUsage(Call, V, Load, Buffer, 1);
    for (unsigned I = 0; I != Used; ++I)
      Parts.push_back(Builder.CreateExtractElement(Call, I));
  };
  if (V.Elements == Form::Pairs) {
    // The index counts pairs, so one read brings both words in the first two components.
    Read(Index, Builder.getInt32Ty(), MostElements, Count);
  } else if (V.Elements == Form::Typed16) {
    // Each element is a texel of its own. Three halves at index 10 take three reads, at 10, 11 and
    // 12, and the first component of each is kept.
    Type *As = Element->isHalfTy() ? Element : Builder.getInt16Ty();
    for (unsigned I = 0; I != Count; ++I)
      Read(Builder.CreateAdd(Index, Builder.getInt32(I)), As, MostElements, 1);
  } else {
    bool IsWide = Bits == 64;
    Type *As = IsWide ? Builder.getInt32Ty() : Element;
    unsigned Total = IsWide ? 2 * Count : Count;
    // Three elements of 64 bits are six words: one read of four at Index and one of two at Index +
    // 4. The last read is cut to what is left, so it doesn't go beyond the value.
    for (unsigned I = 0; I < Total; I += MostElements) {
      unsigned Some = std::min(Total - I, MostElements);
      Read(I ? Builder.CreateAdd(Index, Builder.getInt32(I)) : Index, As, Some, Some);
    }
  }

  // Bytes come as 16 bits, 64 bits as two words.
  Type *Part = Parts.front()->getType();
  if (Part->isIntegerTy(16) && Bits == 8)
    for (Value *&P : Parts)
      P = Builder.CreateTrunc(P, Element);
  if (Parts.size() == 1)
    return State.replace(Load, Builder.CreateBitCast(Parts.front(), T));
  // The bitcast needs equal sizes on both sides. For 64 bits the vector has twice as many elements
  // as the load, and each two neighbours become one element, the lower word first.
  Value *Whole = UndefValue::get(FixedVectorType::get(Parts.front()->getType(), Parts.size()));
  for (unsigned I = 0; I != Parts.size(); ++I)
    Whole = Builder.CreateInsertElement(Whole, Parts[I], I);
  State.replace(Load, Builder.CreateBitCast(Whole, T));
}

//===----------------------------------------------------------------------===//
// Bytes
//===----------------------------------------------------------------------===//

/// Buffers are read and written by whole words. Where bytes have no view of their own, they are cut
/// out of words, and put in by atomics, since others may write the neighbours.
struct StorageBuffers::ByteInWord {
  Value *Word, *Shift;

  ByteInWord(IRBuilder<> &Builder, Value *Index, unsigned I, Align Alignment) {
    if (Alignment >= 4) { // then the first byte is a word's first
      Word = Builder.CreateAdd(Builder.CreateLShr(Index, 2), Builder.getInt32(I / 4));
      Shift = Builder.getInt32(I % 4 * 8);
      return;
    }
    // Without alignment the sum decides, at run time: Index 6 and I = 3 give byte 9, which is in
    // word 2 at shift 8.
    Index = Builder.CreateAdd(Index, Builder.getInt32(I));
    Word = Builder.CreateLShr(Index, 2);
    Shift = Builder.CreateShl(Builder.CreateAnd(Index, 3), 3);
  }
};

void StorageBuffers::lowerByteLoad(LoadInst *Load, GlobalVariable *Buffer, const View &V,
                                   Value *Index) {
  IRBuilder<> Builder(Load);
  Type *T = Load->getType(), *Int8 = T->getScalarType();
  Value *Result = UndefValue::get(FixedVectorType::get(Int8, getVectorLength(T)));
  Value *Byte = nullptr, *Word = nullptr;
  for (unsigned I = 0; I != getVectorLength(T); ++I) {
    const ByteInWord At(Builder, Index, I, Load->getAlign());
    // In an aligned value four bytes share a word, so six bytes take two reads, at I = 0 and I =
    // 4, and the others reuse Word. Without alignment the word can change at any byte, so each
    // byte reads its own.
    if (I % 4 == 0 || Load->getAlign() < 4) {
      CallInst *Call = emitLoad(Builder, V, At.Word, Builder.getInt32Ty(), 1);
      recordUsage(Call, V, Load, Buffer, 1);
      Word = Builder.CreateExtractElement(Call, uint64_t(0));
    }
    Byte = Builder.CreateTrunc(Builder.CreateLShr(Word, At.Shift), Int8);
    Result = Builder.CreateInsertElement(Result, Byte, I);
  }
  // Byte holds the last byte cut out, which for a scalar is the only one.
  State.replace(Load, T->isVectorTy() ? Result : Byte);
}

// Writes each byte with two atomics on its word: the first clears the byte, the second puts in the
// new bits. The order matters, since an And after the Or would wipe out what was just written.
void StorageBuffers::lowerByteStore(StoreInst *Store, GlobalVariable *Buffer, const View &V,
                                    Value *Index) {
  // The same numbers as in getAtomicOperation.
  enum : uint32_t { And = 7, Or = 8 };
  IRBuilder<> Builder(Store);
  Value *Data = Store->getValueOperand();
  Type *Int32 = Builder.getInt32Ty();
  Function *Atomic = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_atomic_op_uav, {Int32});
  // The shader may have had no atomics of its own, so the module has to be marked here.
  State.M.getOrInsertNamedMetadata(ModuleName::HasAtomic);
  for (unsigned I = 0; I != getVectorLength(Data->getType()); ++I) {
    const ByteInWord At(Builder, Index, I, Store->getAlign());
    Value *Byte = Data->getType()->isVectorTy() ? Builder.CreateExtractElement(Data, I) : Data;
    // For the byte 0xAB at shift 8 the mask is 0xFFFF00FF and the bits are 0x0000AB00. And leaves
    // the other three bytes as they are, and Or adds nothing to them.
    Value *Mask = Builder.CreateNot(Builder.CreateShl(Builder.getInt32(0xFF), At.Shift));
    Value *Bits = Builder.CreateShl(Builder.CreateZExt(Byte, Int32), At.Shift);
    for (auto [Operation, Value] : {std::pair(And, Mask), std::pair(Or, Bits)})
      recordUsage(Builder.CreateCall(Atomic, {Builder.getInt32(V.Flags), Builder.getInt32(V.Set),
                                              V.Binding, Builder.getInt32(Operation), At.Word,
                                              Value, UndefValue::get(Int32), Builder.getInt32(0)}),
                  V, Store, Buffer, 2);
  }
  State.replace(Store, nullptr);
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

CallInst *StorageBuffers::emitStore(IRBuilder<> &Builder, const View &V, Value *Index,
                                    Value *Data) const {
  Function *Callee = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_store_uav,
                                               {Index->getType(), Data->getType()});
  return Builder.CreateCall(
      Callee, {Builder.getInt32(V.Flags), Builder.getInt32(V.Set), V.Binding, Index, Data});
}

// Mirrors lowerLoad: view, place and index first, then bytes through atomics, up to four words in
// one call, and the rest in parts. V says where the data goes, Main what is reported in
// recordUsage.
void StorageBuffers::lowerStore(StoreInst *Store, GlobalVariable *Buffer) {
  IRBuilder<> Builder(Store);
  Value *Data = Store->getValueOperand();
  Type *T = Data->getType();
  View V = getStoreView(Store, Buffer, Builder);
  notePlace(Buffer, V);
  Value *Index = getElement(Builder, Store, T, V.Elements);
  // The driver hears of the buffer itself, whichever view is written.
  View Main = V;
  Main.Set = Resources.getDescriptorSet(Buffer);
  if (!Blocks.getBlockIndex(Store))
    Main.Binding = Builder.getInt32(Resources.getSlot(Buffer));

  // Only the bits count: they go as integers, 64 of them as two words.
  unsigned Bits = T->getScalarSizeInBits(), Count = getVectorLength(T);
  if (V.Elements == Form::Words && Bits == 8)
    return lowerByteStore(Store, Buffer, Main, Index);
  // Integers of 8, 16 or 32 bits. A value of 64 bits doubles Count instead, so one double becomes
  // two words and still fits into one store.
  Type *As = Builder.getIntNTy(std::min(Bits, 32u));
  if (Bits == 64)
    Count *= 2;
  SmallVector<Value *, 8> Parts;
  if (Count == 1) {
    Parts.push_back(Builder.CreateBitCast(Data, As));
  } else {
    Value *Whole = Builder.CreateBitCast(Data, FixedVectorType::get(As, Count));
    // Plain words need no padding, so the whole vector can go as it is. Typed views take the way
    // through Parts even for short vectors, because their stores have a fixed length of four.
    if (V.Elements == Form::Words && Count <= MostElements) {
      recordUsage(emitStore(Builder, V, Index, Whole), Main, Store, Buffer, 2);
      return State.replace(Store, nullptr);
    }
    for (unsigned I = 0; I != Count; ++I)
      Parts.push_back(Builder.CreateExtractElement(Whole, I));
  }

  // Vector is what the parts are put into. Its length sets the length of the store, and components
  // that Some doesn't cover keep the value they have in it.
  auto Write = [&](Value *To, ArrayRef<Value *> Some, Value *Vector) {
    for (unsigned I = 0; I != Some.size(); ++I)
      Vector = Builder.CreateInsertElement(Vector, Some[I], I);
    recordUsage(emitStore(Builder, V, To, Vector), Main, Store, Buffer, 2);
  };
  if (V.Elements == Form::Pairs) {
    // The two words fill the first half, and the other two components are zero.
    Write(Index, Parts, Constant::getNullValue(FixedVectorType::get(As, MostElements)));
  } else if (V.Elements == Form::Typed16) {
    Type *Halves = FixedVectorType::get(Builder.getInt16Ty(), MostElements);
    // One store per element, each with the value in front and three zeros behind it. Bytes are
    // widened to 16 bits; for values that have 16 bits already, CreateZExt changes nothing.
    for (unsigned I = 0; I != Count; ++I)
      Write(Builder.CreateAdd(Index, Builder.getInt32(I)),
            {Builder.CreateZExt(Parts[I], Builder.getInt16Ty())}, Constant::getNullValue(Halves));
  } else {
    // Eight words go as two stores, at Index and Index + 4. The vector is as long as the piece, so
    // nothing is written behind the value.
    for (unsigned I = 0; I < Count; I += MostElements) {
      ArrayRef<Value *> Some = ArrayRef<Value *>(Parts).slice(I).take_front(MostElements);
      Write(I ? Builder.CreateAdd(Index, Builder.getInt32(I)) : Index, Some,
            UndefValue::get(FixedVectorType::get(As, Some.size())));
    }
  }
  State.replace(Store, nullptr);
}

//===----------------------------------------------------------------------===//
// Atomics
//===----------------------------------------------------------------------===//

namespace {
// What an atomic's name says about it. Signed and unsigned minimum share a number, as do the
// maxima, so IsSigned has to travel along as a flag of its own.
struct AtomicOperation {
  uint32_t Number;
  bool IsSigned = false;
  // False if the call has no operand for the value. The operands behind it then move up by one,
  // and the operation gets the constant 1.
  bool HasValue = true;
};
} // namespace

// The number is taken from the intrinsic's name. The cut starts behind the dot of ".atomic", and
// split then drops the word "atomic" itself. There is no default, so a new kind of atomic needs
// its case here before it may come this way.
static AtomicOperation getAtomicOperation(const CallInst *Call) {
  StringRef Name = Intrinsic::getInfo(zgpu::getIntrinsicID(Call)).Name;
  Name = Name.drop_front(Name.find(".atomic") + 1).split('.').second; // "add.oob"
  return StringSwitch<AtomicOperation>(Name)
      .Case("inc.oob", {1, false, false})
      .Case("dec.oob", {2, false, false})
      .Case("add.oob", {3})
      .Case("xchg.oob", {5})
      .Case("cmp.xchg.oob", {6})
      .Case("and.oob", {7})
      .Case("or.oob", {8})
      .Case("xor.oob", {9})
      .Case("imin.oob", {10, true})
      .Case("umin.oob", {10})
      .Case("imax.oob", {11, true})
      .Case("umax.oob", {11});
}

// Atomics go to the buffer's own descriptor as raw words, not to an auxiliary view. The index is
// therefore taken in words even for 64 bits.
void StorageBuffers::lowerAtomic(CallInst *Call, GlobalVariable *Buffer) {
  constexpr uint32_t SignedFlag = 64, CompareExchange = 6;
  IRBuilder<> Builder(Call);
  bool Is64Bit = Call->getType()->isIntegerTy(64);
  AtomicOperation Operation = getAtomicOperation(Call);

  Value *Word = getElement(Builder, Call, Builder.getInt32Ty(), Form::Words);
  // Buffers of bytes count in bytes.
  if (Is64Bit && State.HasByteBuffers)
    Word = Builder.CreateShl(Word, 2);
  // Elements isn't set, as the form is already fixed and recordUsage doesn't look at it.
  View V;
  V.Flags =
      AccessFlag::Raw | uint32_t(State.HasBindlessUAV) | (Operation.IsSigned ? SignedFlag : 0);
  V.Set = Resources.getDescriptorSet(Buffer);
  const BindGroupElement *Element =
      Resources.findDescriptorRecord(V.Set, Resources.getDescriptorBinding(Buffer));
  V.Binding = addBlock(Builder, Resources.getSlot(Buffer), Blocks.getBlockIndex(Call),
                       Element ? Element->strideInBytes : 0);

  Type *T = Call->getType();
  // Argument 1 is the value and argument 2 what is compared, which exists just for compare and
  // exchange. The call's last argument is handed on as it is.
  Value *Data = Operation.HasValue ? Call->getArgOperand(1) : ConstantInt::get(T, 1);
  Value *Compared =
      Operation.Number == CompareExchange ? Call->getArgOperand(2) : UndefValue::get(T);
  // The two intrinsics are overloaded differently: the one for 64 bits also takes the type of the
  // value, the other one just that of the index.
  Function *Callee = Is64Bit ? Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_atomic64_op_uav,
                                                         {T, Word->getType()})
                             : Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_atomic_op_uav,
                                                         {Word->getType()});
  CallInst *New =
      Builder.CreateCall(Callee, {Builder.getInt32(V.Flags), Builder.getInt32(V.Set), V.Binding,
                                  Builder.getInt32(Operation.Number), Word, Data, Compared,
                                  Call->getArgOperand(Call->arg_size() - 1)});
  recordUsage(New, V, Call, Buffer, 2);
  State.replace(Call, New);
}

/// The front end has written down where the pointer leads: the element, the buffer and its set
/// stand behind the values.
void StorageBuffers::lowerPointerAtomic(CallInst *Call) {
  constexpr uint32_t SignedFlag = 64, CompareExchange = 6;
  IRBuilder<> Builder(Call);
  const AtomicOperation Operation = getAtomicOperation(Call);
  const bool Compares = Operation.Number == CompareExchange;
  // The position depends on how many values stand before it: 1 for inc, 2 for add, 3 for cmp.xchg.
  // For add, argument 2 is thus the element, 3 the buffer and 7 its set.
  const unsigned Place = 1 + Operation.HasValue + Compares;
  Type *T = Call->getType();
  const bool Is64Bit = T->isIntegerTy(64);
  Value *Word = Call->getArgOperand(Place);
  if (Is64Bit && State.HasByteBuffers)
    Word = Builder.CreateShl(Word, 2);

  const uint32_t Flags =
      AccessFlag::Raw | uint32_t(State.HasBindlessUAV) | (Operation.IsSigned ? SignedFlag : 0);
  Function *Callee = Is64Bit ? Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_atomic64_op_uav,
                                                         {T, Word->getType()})
                             : Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_atomic_op_uav,
                                                         {Word->getType()});
  CallInst *New = Builder.CreateCall(
      Callee, {Builder.getInt32(Flags), Call->getArgOperand(Place + 5),
               Call->getArgOperand(Place + 1), Builder.getInt32(Operation.Number), Word,
               Operation.HasValue ? Call->getArgOperand(1) : ConstantInt::get(T, 1),
               Compares ? Call->getArgOperand(2) : UndefValue::get(T),
               Call->getArgOperand(Call->arg_size() - 1)});
  // No variable is known here that recordUsage could report, so the new call takes over whatever
  // metadata the old one had.
  New->copyMetadata(*Call);
  State.replace(Call, New);
}

//===----------------------------------------------------------------------===//
// Through the texture unit
//===----------------------------------------------------------------------===//

void StorageBuffers::lowerLoadToImageSample(LoadInst *Load, GlobalVariable *Buffer) {
  constexpr uint32_t Fetch = 16, Raw = 4;
  assert(!State.Options.TextureFormat &&
         "Invalid Image Format for generating ISAM in LowerNamedPointers.cpp "
         "(TextureFormatForSSBO must be 0)");
  IRBuilder<> Builder(Load);
  Type *T = Load->getType(), *Element = T->getScalarType(), *Int32 = Builder.getInt32Ty();
  unsigned Count = getVectorLength(T), Bits = Element->getPrimitiveSizeInBits();
  bool IsPair = isVec2As64Candidate(Load, T, Buffer);
  // Bytes then come from a view that delivers 16 bits per element, so they are fetched one at a
  // time and truncated at the end.
  bool IsByteAs16 = Bits == 8 && !State.HasByteBuffers;

  Descriptor Texture = Resources.selectDescriptorInfo(Buffer, Bits, IsPair, true).Main;
  Value *Block = Blocks.getBlockIndex(Load);
  uint32_t Stride =
      State.HasBindlessUAV && Texture.StrideInBytes ? Texture.StrideInBytes / State.UAVDescSize : 1;
  Value *Binding = getDescriptorOfBlock(Builder, Texture.Binding, Block, Stride);
  // Only the first of the two slots is used; the second stays zero.
  Value *Slots = Constant::getNullValue(FixedVectorType::get(Int32, 2));
  Slots = Builder.CreateInsertElement(Slots, Binding, uint64_t(0));

  bool HasOneCoordinate =
      zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_ONE_COORDINATE_FETCH);
  bool FetchesVectors =
      zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_FETCHES_VECTORS) && !IsByteAs16;
  Type *Texel = IsPair ? Int32 : IsByteAs16 ? Builder.getInt16Ty() : Element;
  // Raw is left out for pairs and bytes, which are read as texels of another type than the
  // buffer's elements.
  uint32_t Flags = uint32_t(State.HasBindlessUAV) | Fetch | (IsPair || IsByteAs16 ? 0 : Raw);
  Value *Index = getElement(Builder, Load, T, IsPair ? Form::Pairs : Form::Words);

  SmallVector<Value *, 4> Parts;
  // Parts.size() is also the distance from the first element. Three elements take three fetches,
  // at Index, Index + 1 and Index + 2, if the chip delivers one at a time. A pair is complete
  // after the first fetch, so its index, which counts pairs, is never advanced.
  while (Parts.size() < Count) {
    Value *At = Parts.empty() ? Index : Builder.CreateAdd(Index, Builder.getInt32(Parts.size()));
    // Chips that want two coordinates get the index as the first and zero as the second.
    if (!HasOneCoordinate)
      At = Builder.CreateInsertElement(Constant::getNullValue(FixedVectorType::get(Int32, 2)), At,
                                       uint64_t(0));
    Type *Result = FixedVectorType::get(Texel, MostElements);
    Function *Sample = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_isample,
                                                 {Result, Slots->getType(), At->getType(), Int32});
    Value *Set = Builder.getInt32(Texture.Set);
    CallInst *Call = Builder.CreateCall(Sample, {Builder.getInt32(Flags), Set, Set, Slots,
                                                 Builder.getInt32(0), At, UndefValue::get(Int32)});
    View V;
    V.Set = Texture.Set;
    V.Binding = Binding;
    recordUsage(Call, V, Load, Buffer, 1);

    // Later passes may move it to the other unit.
    Metadata *Kind[] = {ConstantAsMetadata::get(Builder.getInt32(2)),
                        ConstantAsMetadata::get(Builder.getInt32(0))};
    Call->setMetadata(ModuleName::BalanceCandidate, MDNode::get(State.M.getContext(), Kind));
    State.M.getOrInsertNamedMetadata(ModuleName::HasBalanceCandidate);
    // This looks at the whole count and not at what is left. Six elements fetched as vectors thus
    // make eight parts, and the loop that joins them takes the first six.
    unsigned Used = IsPair || FetchesVectors ? std::min(Count, MostElements) : 1;
    for (unsigned K = 0; K != Used; ++K)
      Parts.push_back(Builder.CreateExtractElement(Call, K));
  }

  for (Value *&Part : Parts)
    Part = Builder.CreateBitCast(IsByteAs16 ? Builder.CreateTrunc(Part, Element) : Part, Element);
  if (!T->isVectorTy())
    return State.replace(Load, Parts.front());
  Value *Whole = UndefValue::get(T);
  for (unsigned I = 0; I != Count; ++I)
    Whole = Builder.CreateInsertElement(Whole, Parts[I], I);
  State.replace(Load, Whole);
}

//===----------------------------------------------------------------------===//
// By address
//===----------------------------------------------------------------------===//

void StorageBuffers::lowerPhysicalAccess(Instruction *Access, GlobalVariable *Buffer) {
  // Replaces the access by an ordinary load or store in global memory. The GPU is asked where the
  // buffer starts, and the byte offset from the named pointer is added.
  auto *Store = dyn_cast<StoreInst>(Access);
  Type *T = getLoadStoreType(Access);
  // All views begin at the same address, so bytes need none of their own.
  unsigned ViewBits = T->getScalarSizeInBits() == 8 ? 16 : 32;
  Descriptor Main =
      Resources
          .selectDescriptorInfo(Buffer, ViewBits, isVec2As64Candidate(Access, T, Buffer), false)
          .Main;
  Value *Base = Constants.getBindlessBaseAddress(Main.Set);
  IRBuilder<> Builder(Access);
  Value *Block = Blocks.getBlockIndex(Access);
  uint32_t Stride = Main.StrideInBytes ? Main.StrideInBytes / State.UAVDescSize : 1;
  Value *Binding = getDescriptorOfBlock(Builder, Main.Binding, Block, Stride);

  const zgpu::ZGPUSymbolInfo *Info = State.getSymbolInfo(Buffer);
  // A buffer without symbol information gets the category 0xFF.
  Function *GetAddress =
      Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_get_physical_resource_addr);
  Value *Start =
      Builder.CreateCall(GetAddress, {Builder.getInt32(Info ? Info->Category & 0xFF : 0xFF), Base,
                                      Binding, Builder.getInt32(2)});
  // Without a unit the offset stays in bytes. It is widened without sign, so it counts upwards
  // from the buffer's start.
  Value *Offset = zgpu::emitAddressOffset(
      Builder, zgpu::decomposeAddressTerms(getAccessedPointer(Access), State.DL));
  Value *Address = Builder.CreateAdd(Start, Builder.CreateZExt(Offset, Start->getType()));
  // The alignment was stated for the named pointer; no more than 16 bytes of it are claimed for
  // the real address.
  Align Alignment = std::min(getLoadStoreAlignment(Access), Align(16));

  // Only the bits of what is stored count.
  Value *Data = Store ? Store->getValueOperand() : nullptr;
  if (Data && T->isFPOrFPVectorTy()) {
    // Going through a vector serves scalars and vectors alike: float becomes a vector of one i32,
    // and the next step takes the scalar out of it again.
    T = VectorType::getInteger(FixedVectorType::get(T->getScalarType(), getVectorLength(T)));
    if (!Data->getType()->isVectorTy())
      T = T->getScalarType();
    Data = Builder.CreateBitCast(Data, T);
  }
  Value *Pointer = Builder.CreateIntToPtr(Address, T->getPointerTo(zgpu::AddressSpace::Global));
  Instruction *New = Data ? cast<Instruction>(Builder.CreateAlignedStore(Data, Pointer, Alignment))
                          : Builder.CreateAlignedLoad(T, Pointer, Alignment);
  State.M.getOrInsertNamedMetadata(Data ? ModuleName::HasPhySsboEmulationWrite
                                        : ModuleName::HasPhySsboEmulationRead);
  recordOwnUsage(New, Access, Buffer, Data ? 2 : 1);
  // Identifiers of module flags must be unique, so the flag is added with the first access and
  // then left alone.
  if (!State.M.getModuleFlag(ModuleName::HasI64Capability))
    State.M.addModuleFlag(Module::Error, ModuleName::HasI64Capability, 1);
  State.replace(Access, Data ? nullptr : New);
}

//===----------------------------------------------------------------------===//
// Length
//===----------------------------------------------------------------------===//

/// The GPU counts elements of the view, or of the smallest one that the driver has made. In bytes.
uint32_t StorageBuffers::getSizeUnit(unsigned Bits, bool HasPlainView) const {
  // Bytes have unit 1, and so has everything in buffers of bytes. Otherwise the unit is 2 if
  // 16-bit storage is on and one of the three conditions below holds, and 4 in the remaining
  // cases.
  if (Bits == 8 || State.HasByteBuffers)
    return 1;
  const bool CountsHalves =
      State.Options.Has16BitStorage &&
      (zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_BUFFER_SIZE_IN_FORMAT_ELEMENTS) ||
       Bits == 16 || HasPlainView);
  return CountsHalves ? 2 : 4;
}

void StorageBuffers::lowerPointerSize(CallInst *Query) {
  // A driver makes the same views for all buffers that pointers lead into.
  const bool HasPlainView = any_of(State.M.globals(), [&](GlobalVariable &Buffer) {
    return Resources.getAuxDescriptorInfo(&Buffer, AuxDescriptor::ZGLC_AUX_DESC_TYPE_PLAIN);
  });
  IRBuilder<> Builder(Query);
  // The query is cloned because its result is an operand of the product. If the product replaced
  // the query itself, it would end up as its own operand.
  auto *Size = cast<CallInst>(Query->clone());
  Size->setArgOperand(0, Builder.getInt32(AccessFlag::Raw | uint32_t(State.HasBindlessUAV)));
  Builder.Insert(Size);
  // The type behind the pointer isn't known here, so the unit is asked for as if the elements had
  // 32 bits.
  State.replace(Query, Builder.CreateMul(Size, Builder.getInt32(getSizeUnit(32, HasPlainView))));
}

// Computes how many whole elements fit into the array at the buffer's end: the size in bytes, less
// the array's offset, divided by the stride.
void StorageBuffers::lowerLengthQuery(CallInst *Query, GlobalVariable *Buffer, bool IsTexture) {
  auto *gvType = cast<StructType>(Buffer->getValueType());
  auto *elementTy = dyn_cast<ArrayType>(gvType->elements().back());
  assert(elementTy && "the buffer has no array at its end");
  Type *T = elementTy->getElementType();
  // For an array of arrays the innermost type decides on the view. A structure has no scalar size,
  // so Bits is 0, and it is treated like neither bytes nor halves.
  while (auto *Inner = dyn_cast<ArrayType>(T))
    T = Inner->getElementType();
  unsigned Bits = T->getScalarSizeInBits();

  IRBuilder<> Builder(Query);
  View V = getLoadView(Query, Buffer, T, Builder);
  Type *Int32 = Builder.getInt32Ty();
  if (IsTexture)
    V.Flags = AccessFlag::ReadOnly;
  Function *GetSize = Intrinsic::getDeclaration(
      &State.M, IsTexture ? Intrinsic::zgpu_texture_getbuf : Intrinsic::zgpu_uav_resinfo, {Int32});
  CallInst *Size =
      Builder.CreateCall(GetSize, {Builder.getInt32(V.Flags), Builder.getInt32(V.Set), V.Binding});
  recordUsage(Size, V, Query, Buffer, 1);

  const uint32_t BytesPerElement = getSizeUnit(
      Bits,
      Resources.getAuxDescriptorInfo(Buffer, AuxDescriptor::ZGLC_AUX_DESC_TYPE_PLAIN).has_value());
  Value *Stride = Query->getArgOperand(1), *Offset = Query->getArgOperand(2);
  Value *Bytes = Builder.CreateMul(Size, Builder.getInt32(BytesPerElement));
  // A size of 26 words is 104 bytes; with offset 16 and stride 12 that leaves 88 bytes, or 7 whole
  // elements. The division is signed so that a buffer of 8 bytes with offset 16 gives a negative
  // number or zero, which the maximum below turns into zero.
  Value *Length = Builder.CreateSDiv(Builder.CreateSub(Bytes, Offset), Stride);
  // A buffer can end before its array begins.
  Function *Max = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_imax, {Int32});
  Value *Result = Builder.CreateCall(Max, {Length, Builder.getInt32(0)});
  // After the maximum the length can't be negative, so widening it without sign keeps its value.
  State.replace(Query, Builder.CreateZExtOrTrunc(Result, Query->getType()));
}

} // namespace zcc
