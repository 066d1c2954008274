//===- MeshOutputs.cpp - What task and mesh shaders write -----------------===//

#include "Program/Mesh/MeshOutputs.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Request/Trust.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// Where the layer begins in the word behind a primitive's indices.
constexpr unsigned LayerShift = 8;

/// A + B * Scale, without what adds nothing.
static Value *addScaled(IRBuilder<> &Builder, Value *A, Value *B, uint32_t Scale) {
  // B may be of any integer width, but A has to be an i32 already, since it goes into the sum or
  // out of the function unchanged.
  B = Builder.CreateZExtOrTrunc(B, Builder.getInt32Ty());
  if (Scale != 1)
    B = Builder.CreateMul(B, Builder.getInt32(Scale));
  // The builder folds constants, so a known B has been multiplied by now: B = 3 with Scale = 16
  // arrives here as 48, and a known zero as zero. Only values unknown until run time leave a
  // multiplication or an addition in the shader.
  if (auto *Number = dyn_cast<ConstantInt>(B); Number && Number->isZero())
    return A;
  auto *Number = dyn_cast<ConstantInt>(A);
  return Number && Number->isZero() ? B : Builder.CreateAdd(A, B);
}

/// A list of the driver with an entry for each view; nothing when it is too short.
static std::vector<uint32_t> readViewTable(const CSizedBuf *Buffer, uint32_t NumViews) {
  std::vector<uint32_t> Table;
  // The size is in bytes, so three views need at least 12. An empty table is a valid result:
  // addViewEntry then adds nothing.
  if (Buffer && Buffer->data && Buffer->size >= NumViews * sizeof(uint32_t)) {
    Table.resize(NumViews);
    std::memcpy(Table.data(), Buffer->data, NumViews * sizeof(uint32_t));
  }
  return Table;
}

// A task shader gets its payload record and nothing else. The view tables, the sizes and the
// attribute offsets are read for a mesh shader alone.
MeshOutputs::MeshOutputs(MeshStage &Stage) : Stage(Stage) {
  if (Stage.stage == Stage::Task)
    Payload = readTaskRecord(Stage.M);
  if (Stage.stage != Stage::Mesh)
    return;
  if (const CompileData *Data = Stage.Updater.getCompileData()) {
    // Zero views count as one, here as in getNumViews, so that the tables have an entry for each
    // view the stores go through.
    Layers = readViewTable(Data->RTIndexValues, std::max(Data->NumViews, 1u));
    Viewports = readViewTable(Data->VPIndexValues, std::max(Data->NumViews, 1u));
  }
  Sizes = readMeshRecord(Stage.M);
  assert(Sizes.topology && "the mesh shader says no topology");
  // storeIndices keeps a vertex number in 16 bits. With 65536 vertices the last one is 65535,
  // which still fits.
  assert(Sizes.maxVertices <= 1 << 16 && "a mesh shader has more vertices than can be numbered");
  // A listed variable without a number in its node lies at offset 0. One that is not listed stays
  // out of the map, and storeAttribute drops the writes to it.
  if (const NamedMDNode *Offsets = Stage.M.getNamedMetadata(ModuleName::MsGvOffsetMap))
    for (const MDNode *Node : Offsets->operands())
      if (auto *Global = getListedVariable(Node))
        AttributeOffsets[Global] = getIntOperand(Node, 1).value_or(0);
}

//===----------------------------------------------------------------------===//
// Before the shader's own code
//===----------------------------------------------------------------------===//

static bool isInLoop(const Instruction &I) {
  // Both analyses are built anew for each question and die with it. The loop itself must not be
  // handed out; only whether there is one outlives the return.
  DominatorTree Tree(const_cast<Function &>(*I.getFunction()));
  return LoopInfo(Tree).getLoopFor(I.getParent());
}

// Has to see the special writes before initialize runs and before the calls are replaced by
// stores, because the flags set here decide what both of them emit.
void MeshOutputs::noteSpecialAttribute(const CallInst &Call) {
  auto *Kind = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  if (Kind && Kind->getZExtValue() == Semantic::CullPrimitive) {
    // Culls is read before it is set. A single call outside a loop therefore leaves CullsAgain
    // false, while a second call, or one that a loop may repeat, sets it: a later write may then
    // have to make a culled primitive visible again.
    CullsAgain |= Culls || isInLoop(Call);
    Culls = true;
    return;
  }
  // Whatever is not known to be the cull flag lies in the word behind the indices. From here on
  // that word is initialized at the start of the shader, and storeIndices no longer writes it.
  HasPrimitiveWords = true;
  WritesLayer |= Kind && Kind->getZExtValue() == Semantic::Layer;
  WritesViewport |= Kind && Kind->getZExtValue() == Semantic::Viewport;
}

/// Behind what the stage has read at the start of `main`: the blocks of its own that follow need
/// these values.
static Instruction *splitStart(MeshStage &Stage, ArrayRef<Value *> Needed) {
  // The point moves behind each needed instruction that does not come before it yet, so the order
  // of the list does not matter. Constants are skipped. The instructions must be in the block of
  // the insert point, since comesBefore compares within one block.
  Instruction *Point = Stage.getEntryInsertPoint();
  for (Value *V : Needed)
    if (auto *I = dyn_cast<Instruction>(V); I && !I->comesBefore(Point))
      Point = I->getNextNode();
  return Point;
}

/// Only the first invocation makes the call. Does it do so in any case?
static bool isAlwaysReached(CallInst &Call, const PostDominatorTree &Behind) {
  using namespace PatternMatch;
  constexpr uint64_t LocalInvocationIndex = 149;
  const BasicBlock &Entry = Call.getFunction()->getEntryBlock();
  // If the block of the call post-dominates the entry, each way through the function leads through
  // it.
  if (Behind.dominates(Call.getParent(), &Entry))
    return true;
  // The other accepted form is a block entered only from a branch on "invocation index == 0",
  // where that branch is itself always reached. Any other shape, such as a comparison with "not
  // equal" and swapped targets, counts as not always reached, which costs no more than a
  // superfluous initialization.
  const BasicBlock *Before = Call.getParent()->getSinglePredecessor();
  Value *Invocation;
  ICmpInst::Predicate Compare;
  return Before && Behind.dominates(Before, &Entry) &&
         match(Before->getTerminator(), m_Br(m_ICmp(Compare, m_Value(Invocation), m_Zero()),
                                             m_SpecificBB(Call.getParent()), m_BasicBlock())) &&
         Compare == ICmpInst::ICMP_EQ &&
         getIntrinsicID(Invocation) == Intrinsic::zgpu_iget_system_semantic &&
         match(cast<CallInst>(Invocation)->getArgOperand(0), m_SpecificInt(LocalInvocationIndex));
}

// The pointers are followed later by isAlwaysCounted, so the calls must still exist when
// initialize runs.
void MeshOutputs::noteCounts(CallInst &Call) { CountCalls.push_back(&Call); }

bool MeshOutputs::isAlwaysCounted() const {
  if (CountCalls.empty())
    return false;
  // One tree serves all calls, which therefore have to be in the same function. Each call is
  // judged alone: with one call in either arm of an if, neither is always reached, and the counts
  // are initialized all the same.
  const PostDominatorTree Behind(*CountCalls.front()->getFunction());
  return any_of(CountCalls, [&](CallInst *Call) { return isAlwaysReached(*Call, Behind); });
}

/// A shader that ends before it says how much it makes or starts, makes or starts nothing.
void MeshOutputs::initializeCounts() {
  const bool IsTask = Stage.stage == Stage::Task;
  Value *Zero = ConstantInt::get(Type::getInt32Ty(Stage.M.getContext()), 0);
  Value *Group = Stage.getChunkLinearWorkgroupId(), *Id = Stage.getLocalLinearId();
  // For a task this is at the same time the argument list of storePayloadCounters: X, Y, Z, the
  // group in the chunk, then the three global group numbers. What is pushed behind these seven
  // serves only to find the insert point, so the order must stay.
  SmallVector<Value *, 8> Needed = {Zero, Zero, Zero, Group};
  if (IsTask)
    for (unsigned D = 0; D != 3; ++D)
      Needed.push_back(Stage.getGlobalGroupId(D));
  else
    Needed.push_back(Stage.getConstant(MeshConstant::MSChunkSize));
  Needed.push_back(Stage.getConstant(IsTask ? MeshConstant::ASPayloadCounterBufBase
                                            : MeshConstant::MSVertexPrimitiveCountBufBase));
  Needed.push_back(Id);
  Instruction *Point = splitStart(Stage, Needed);
  // One invocation writes for the whole group. If the number is a constant, there is nothing to
  // decide at run time and the store needs no branch.
  if (!isa<Constant>(Id))
    Point = SplitBlockAndInsertIfThen(IRBuilder<>(Point).CreateIsNull(Id), Point, false);
  IRBuilder<> Builder(Point);
  if (IsTask)
    storePayloadCounters(Builder, Needed);
  else
    storeCounts(Builder, Zero, Zero, Group);
}

/// Any invocation may change what another one has initialized.
static void waitForOtherWaves(const MeshStage &Stage, Instruction &Before) {
  constexpr uint32_t WithMemory = 2;
  const uint32_t WaveSize = getChipValue(ChipValue::ZV_FULL_PRECISION_WAVE_SIZE);
  IRBuilder<> Builder(&Before);
  // A group that fits into one wave has no other wave to wait for, so no barrier is made.
  if (Stage.getWorkgroupSize() <= WaveSize)
    return;
  CallInst *Wait =
      Builder.CreateCall(Intrinsic::getDeclaration(&Stage.M, Intrinsic::tessaly_barrier),
                         Builder.getInt32(WithMemory));
  Wait->setConvergent(); // or each branch of the shader gets one of its own
  Wait->addFnAttr(Attribute::NoMerge);
}

bool MeshOutputs::isUntrusted() const {
  const CompileData *Data = Stage.Updater.getCompileData();
  // Without compile data the answer is no: limit then hands numbers through unchanged and clearAll
  // does not run.
  return Data && zcc::isUntrusted(*Data, Data->stages[Stage.stage]);
}

/// All invocations share the work. Each writes a part, then the one that lies a part for each of
/// the others behind it, until the end of what the work group has.
void MeshOutputs::clear(MeshConstant Buffer, uint32_t BytesOfGroup, Instruction *Point) {
  // The lowest set bit of the size, at most 16: 48 bytes are cleared in parts of 16, 40 in parts
  // of 8, 6 in parts of 2. The part thus always divides the size and no store reaches past the
  // end. The size must not be zero, which clearAll sees to.
  const uint32_t PartBytes = std::min(BytesOfGroup & -BytesOfGroup, 16u);
  // Point moves into the block behind the loop and stays valid. When clear is called again with
  // the same Point, the next loop lands between the last one and Point.
  BasicBlock *Before = Point->getParent(), *Behind = SplitBlock(Before, Point);
  BasicBlock *Loop = BasicBlock::Create(Stage.M.getContext(), "clear", Before->getParent(), Behind);
  IRBuilder<> Builder(Before->getTerminator());
  Value *Zero = Builder.getInt32(0),
        *Start = addScaled(Builder, Zero, Stage.getChunkLinearWorkgroupId(), BytesOfGroup),
        *First = addScaled(Builder, Zero, Stage.getLocalLinearId(), PartBytes),
        *End = Builder.getInt32(BytesOfGroup);
  // With 40 bytes in parts of 8 there are five parts, so invocations from number 5 on skip the
  // loop. The test is needed here because the loop checks its end only after a store.
  Builder.CreateCondBr(Builder.CreateICmpULT(First, End), Loop, Behind);
  Before->getTerminator()->eraseFromParent();

  Builder.SetInsertPoint(Loop);
  PHINode *At = Builder.CreatePHI(First->getType(), 2);
  // Parts of 1, 2 or 4 bytes are a single integer, those of 8 or 16 a vector of two or four i32.
  Type *Part = Builder.getIntNTy(8 * std::min(PartBytes, 4u));
  if (PartBytes > 4)
    Part = FixedVectorType::get(Part, PartBytes / 4);
  Value *Pointer = Stage.getPointer(Builder, Buffer, Builder.CreateAdd(Start, At), Part);
  Builder.CreateAlignedStore(Constant::getNullValue(Part), Pointer, Align(std::min(PartBytes, 4u)));
  // With 32 invocations and parts of 16 bytes, each goes on by 512 bytes, so no part is written
  // twice.
  Value *Next = Builder.CreateAdd(At, Builder.getInt32(Stage.getWorkgroupSize() * PartBytes));
  Builder.CreateCondBr(Builder.CreateICmpULT(Next, End), Loop, Behind);
  At->addIncoming(First, Before);
  At->addIncoming(Next, Loop);
}

/// A shader that nobody trusts may write nothing, and then see what others had in its place.
void MeshOutputs::clearAll() {
  const std::pair<MeshConstant, uint32_t> Buffers[] = {
      {MeshConstant::ASPayloadBufBase, Payload.payloadBytes},
      {MeshConstant::MSVertexAttrBufBase, Sizes.vertexBytes},
      {MeshConstant::MSPrimitiveAttrBufBase, Sizes.primitiveBytes},
      {MeshConstant::MSIndexBufBase, Sizes.indexBytes}};
  SmallVector<Value *, 6> Needed = {Stage.getChunkLinearWorkgroupId(), Stage.getLocalLinearId()};
  // A buffer with no bytes for the group is left out here and below. The constants are fetched now
  // so that the insert point comes to lie behind them and their values reach all the loops.
  for (auto [Buffer, Bytes] : Buffers)
    if (Bytes)
      Needed.push_back(Stage.getConstant(Buffer));
  Instruction *Point = splitStart(Stage, Needed);
  for (auto [Buffer, Bytes] : Buffers)
    if (Bytes)
      clear(Buffer, Bytes, Point);
  // One barrier behind all the loops is enough. Without it, a slow wave could clear what another
  // one has already written.
  waitForOtherWaves(Stage, *Point);
}

// Must run after all calls have been noted. Each step inserts at the start of the shader, in front
// of what the steps before it made, so the shader runs them in reverse: clearing, visibility,
// primitive words, counts. Clearing has to come first there, or it would wipe out the values the
// others set up.
void MeshOutputs::initialize() {
  if (!isAlwaysCounted())
    initializeCounts();
  if (HasPrimitiveWords)
    initializePrimitiveWords();
  if (Culls) {
    assert(Sizes.maxPrimitives <= 8 * Sizes.visibilityBytes &&
           "a mesh shader that culls has too many primitives");
    initializeVisibility();
  }
  if (isUntrusted()) // the last one comes first in the shader
    clearAll();
}

uint32_t MeshOutputs::getNumViews() const {
  const CompileData *Data = Stage.Updater.getCompileData();
  // Without a distance between the views in the index buffer, or without compile data, a single
  // view is written.
  return Sizes.indexViewStride && Data ? std::max(Data->NumViews, 1u) : 1;
}

/// Number + Table[View].
Value *MeshOutputs::addViewEntry(IRBuilder<> &Builder, Value *Number, Value *View,
                                 ArrayRef<uint32_t> Table) const {
  if (Table.empty())
    return Number;
  Value *Entry;
  // A known view is looked up right here, and one past the end adds 0. A table with equal entries
  // needs no lookup either; otherwise the shader picks the entry from a constant vector.
  if (auto *Known = dyn_cast<ConstantInt>(View))
    Entry =
        Builder.getInt32(Known->getZExtValue() < Table.size() ? Table[Known->getZExtValue()] : 0);
  else if (is_splat(Table))
    Entry = Builder.getInt32(Table.front());
  else
    Entry =
        Builder.CreateExtractElement(ConstantDataVector::get(Builder.getContext(), Table), View);
  return addScaled(Builder, Number, Entry, 1);
}

/// A number below Count. Shaders that nobody trusts number vertices and primitives as they like,
/// and behind the last one lies what others have made.
Value *MeshOutputs::limit(IRBuilder<> &Builder, Value *Number, uint32_t Count) const {
  // An undefined number is handed back as it is, so that storeIndices still recognizes it and
  // leaves out its store.
  return !isUntrusted() || isa<UndefValue>(Number) ? Number : limitToLength(Builder, Number, Count);
}

/// The word behind a primitive's indices, as far as the shader leaves it to the view.
Value *MeshOutputs::getPrimitiveWord(IRBuilder<> &Builder, Value *View) const {
  Value *Zero = Builder.getInt32(0), *Word = Zero;
  // Layer 2 and viewport 1 give 0x0201. A field the shader writes itself stays zero here, because
  // storeSpecialAttribute adds the entry of the view to the shader's own number.
  if (!WritesLayer)
    Word = Builder.CreateShl(addViewEntry(Builder, Zero, View, Layers), LayerShift);
  if (!WritesViewport)
    Word = Builder.CreateOr(Word, addViewEntry(Builder, Zero, View, Viewports));
  return Builder.CreateTrunc(Word, Builder.getInt16Ty());
}

/// The bits of a view lie behind those that all work groups of the chunk have for the last one.
Value *MeshOutputs::addVisibilityView(IRBuilder<> &Builder, Value *Offset, Value *View) {
  auto *Known = dyn_cast<ConstantInt>(View);
  if (!Sizes.visibilityViewStride || (Known && Known->isZero()))
    return Offset;
  // With 4 work groups in the chunk and a stride of 32 bytes, view 2 begins 2 * 4 * 32 = 256 bytes
  // further on. View 0 needs no distance and has already returned.
  Value *Distance = Builder.CreateMul(Stage.getConstant(MeshConstant::MSChunkSize),
                                      Builder.getInt32(Sizes.visibilityViewStride));
  return Builder.CreateAdd(Offset, Builder.CreateMul(Distance, View));
}

/// All primitives can be seen: 256 bits a view, written by the first two invocations.
void MeshOutputs::initializeVisibility() {
  constexpr uint32_t PartBytes = 16, NumParts = 2;
  Value *Group = Stage.getChunkLinearWorkgroupId(), *Id = Stage.getLocalLinearId();
  Value *Base = Stage.getConstant(MeshConstant::MSVisibilityStreamBufBase);
  Instruction *Point = splitStart(Stage, {Group, Id, Base});
  // Point may move into the branch of the writers below. The barrier has to be reached by all
  // invocations, so the place behind the branch is kept for it.
  Instruction *const Rest = Point;
  uint32_t Size = Stage.getWorkgroupSize();
  // With one or two invocations all of them write, and no branch is needed.
  if (Size > NumParts) {
    Value *IsWriter =
        IRBuilder<>(Point).CreateICmpULT(Id, ConstantInt::get(Id->getType(), NumParts));
    Point = SplitBlockAndInsertIfThen(IsWriter, Point, false);
  }
  IRBuilder<> Builder(Point);
  Type *Part = FixedVectorType::get(Builder.getInt32Ty(), 4);
  Value *Offset = addScaled(Builder, Builder.getInt32(0), Group, Sizes.visibilityBytes);
  Offset = addScaled(Builder, Offset, Id, PartBytes);
  for (uint32_t View = 0; View != getNumViews(); ++View)
    for (uint32_t I = 0; I < NumParts; I += std::min(Size, NumParts)) {
      Value *At = addScaled(Builder, Offset, Builder.getInt32(I), PartBytes);
      At = addVisibilityView(Builder, At, Builder.getInt32(View));
      Builder.CreateAlignedStore(
          Constant::getAllOnesValue(Part),
          Stage.getPointer(Builder, MeshConstant::MSVisibilityStreamBufBase, At, Part), Align(4));
    }
  // Initialized primitive words come later in the shader than this code and end with a barrier of
  // their own, which covers these stores as well.
  if (!HasPrimitiveWords)
    waitForOtherWaves(Stage, *Rest);
}

/// The shader adds its bits to these words, so they begin as zero. Every invocation clears those of
/// the primitives with its number, its number plus the size of the work group, and so on.
void MeshOutputs::initializePrimitiveWords() {
  Value *Group = Stage.getChunkLinearWorkgroupId(), *Id = Stage.getLocalLinearId();
  Value *Base = Stage.getConstant(MeshConstant::MSIndexBufBase);
  Instruction *Point = splitStart(Stage, {Group, Id, Base});
  uint32_t Size = Stage.getWorkgroupSize();
  // With 100 primitives and 32 invocations there are four rounds, beginning at 0, 32, 64 and 96.
  // Point changes its block when a round splits it, hence a new builder each time.
  for (uint32_t First = 0; First < Sizes.maxPrimitives; First += Size) {
    IRBuilder<> Builder(Point);
    Value *Primitive = addScaled(Builder, Id, Builder.getInt32(First), 1);
    // Only the last round can run past the end. In the example it begins at 96, and the comparison
    // with 100 lets invocations 0 to 3 write.
    if (First + Size > Sizes.maxPrimitives) {
      Value *IsThere = Builder.CreateICmpULT(Primitive, Builder.getInt32(Sizes.maxPrimitives));
      Builder.SetInsertPoint(SplitBlockAndInsertIfThen(IsThere, Point, false));
    }
    for (uint32_t V = 0; V != getNumViews(); ++V) {
      Value *View = Builder.getInt32(V);
      // The word takes the last two bytes of an entry; storeSpecialAttribute finds it in the same
      // way.
      Value *Word = Builder.CreateAdd(getEntryOffset(Builder, Primitive, Group, View),
                                      Builder.getInt32(Sizes.getEntryBytes() - 2));
      Builder.CreateAlignedStore(
          getPrimitiveWord(Builder, View),
          Stage.getPointer(Builder, MeshConstant::MSIndexBufBase, Word, Builder.getInt16Ty()),
          Align(2));
    }
  }
  // The shader reads these words back before it changes them, so the start values of every wave
  // must be there first.
  waitForOtherWaves(Stage, *Point);
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

Value *MeshOutputs::getEntryOffset(IRBuilder<> &Builder, Value *Primitive, Value *Group,
                                   Value *View) {
  // The views of a work group follow each other at a fixed stride from the group's start. This
  // differs from the visibility bits, where a view spans the whole chunk.
  Value *Offset = addScaled(Builder, Builder.getInt32(0), Group, Sizes.indexBytes);
  Offset = addScaled(Builder, Offset, View, Sizes.indexViewStride);
  return addScaled(Builder, Offset, Primitive, Sizes.getEntryBytes());
}

// The arguments are the primitive, up to three vertices, the work group and the view. The stores
// go in front of the call, which itself stays in place.
void MeshOutputs::storeIndices(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  SmallVector<Value *, 4> Numbers;
  unsigned Count = Sizes.topology == MeshStageRecord::Lines ? 2 : 3;
  for (unsigned I = 0; I != Count; ++I) {
    // A point is a triangle without an area.
    unsigned Argument = Sizes.topology == MeshStageRecord::Points ? 1 : 1 + I;
    Value *Vertex = limit(Builder, Call.getArgOperand(Argument), Sizes.maxVertices);
    Numbers.push_back(Builder.CreateTrunc(Vertex, Builder.getInt16Ty()));
  } // undefined ones stay as they are
  Value *View = limit(Builder, Call.getArgOperand(5), getNumViews());
  // Once the shader writes fields of the word, storing it here would overwrite them. Otherwise it
  // is known from the view alone and travels with the indices.
  if (!HasPrimitiveWords)
    Numbers.push_back(getPrimitiveWord(Builder, View));
  Value *Primitive = limit(Builder, Call.getArgOperand(0), Sizes.maxPrimitives);
  Value *Offset = getEntryOffset(Builder, Primitive, Call.getArgOperand(4), View);
  auto Store = [&](Value *V, unsigned First) {
    Builder.CreateAlignedStore(
        V,
        Stage.getPointer(Builder, MeshConstant::MSIndexBufBase,
                         addScaled(Builder, Offset, Builder.getInt32(First), 2), V->getType()),
        Align(V->getType()->getScalarSizeInBits() / 8));
  };
  // Two at a time, if an entry begins at a word.
  unsigned Done = 0;
  // A pair is written as a whole and cannot leave out one half, so a single undefined number sends
  // all of them to the loop below.
  if (Sizes.getEntryBytes() % 4 == 0 &&
      none_of(Numbers, [](const Value *V) { return isa<UndefValue>(V); })) {
    auto GetPair = [&](unsigned First) {
      // The lower half comes first in memory: vertices 5 and 6 become 0x00060005.
      Value *Low = Builder.CreateZExt(Numbers[First], Builder.getInt32Ty());
      Value *High = Builder.CreateZExt(Numbers[First + 1], Builder.getInt32Ty());
      return Builder.CreateOr(Low, Builder.CreateShl(High, 16));
    };
    Value *Words = GetPair(0);
    // Four numbers go out as one vector of two words. Of three, the first two make a word and the
    // third is stored alone at byte 4.
    Done = Numbers.size() / 2 * 2;
    if (Done == 4) {
      Value *Both = UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), 2));
      Words = Builder.CreateInsertElement(Builder.CreateInsertElement(Both, Words, uint64_t(0)),
                                          GetPair(2), 1);
    }
    Store(Words, 0);
  }
  for (unsigned I = Done; I != Numbers.size(); ++I)
    if (!isa<UndefValue>(Numbers[I]))
      Store(Numbers[I], I);
}

void MeshOutputs::storeCounts(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  // A count may be as large as the maximum itself, while limit stays below its bound, hence the
  // one added.
  storeCounts(Builder, limit(Builder, Call.getArgOperand(0), Sizes.maxVertices + 1),
              limit(Builder, Call.getArgOperand(1), Sizes.maxPrimitives + 1),
              Call.getArgOperand(2));
}

void MeshOutputs::storeCounts(IRBuilder<> &Builder, Value *Vertices, Value *Primitives,
                              Value *Group) {
  constexpr uint32_t WordBytes = 4;
  auto Store = [&](Value *Count, Value *Place) {
    Count = Builder.CreateZExtOrTrunc(Count, Builder.getInt32Ty());
    Value *Offset = addScaled(Builder, Builder.getInt32(0), Place, WordBytes);
    Builder.CreateAlignedStore(Count,
                               Stage.getPointer(Builder,
                                                MeshConstant::MSVertexPrimitiveCountBufBase, Offset,
                                                Builder.getInt32Ty()),
                               Align(WordBytes));
  };
  // The buffer holds the primitive counts of all groups in the chunk, then their vertex counts.
  // With 4 groups in the chunk, group 1 has its primitives at byte 4 and its vertices at byte 4 *
  // (4 + 1) = 20.
  Store(Primitives, Group);
  Store(Vertices, Builder.CreateAdd(Stage.getConstant(MeshConstant::MSChunkSize), Group));
}

/// Does B write the component behind that of A, right after it?
static bool isNextComponent(const CallInst &A, const CallInst &B) {
  constexpr unsigned WrittenValue = 1, WrittenComponent = 4;
  if (getIntrinsicID(&B) != Intrinsic::zgpu_set_mesh_attr || A.getParent() != B.getParent())
    return false;
  // Variable, location, vertex, group, view and flag must be the very same values; only what is
  // written and the component may differ.
  for (unsigned I = 0; I != A.arg_size(); ++I)
    if (I != WrittenValue && I != WrittenComponent && A.getArgOperand(I) != B.getArgOperand(I))
      return false;
  auto *First = dyn_cast<ConstantInt>(A.getArgOperand(WrittenComponent));
  auto *Second = dyn_cast<ConstantInt>(B.getArgOperand(WrittenComponent));
  if (!First || !Second || First->getZExtValue() + 1 != Second->getZExtValue())
    return false;
  // The joined store takes the place of the last call, so nothing with an effect may lie between
  // the two. B has to come behind A in the block, or the walk would not end at B.
  return none_of(make_range(std::next(A.getIterator()), B.getIterator()),
                 [](const Instruction &I) { return I.mayHaveSideEffects(); });
}

// Tells how many calls at the front of the list storeAttribute can take as one store. The list
// must not be empty and must be in program order. Components 0, 1, 2, 0 of one location give 3, as
// each call is compared with the one before it.
size_t MeshOutputs::countComponents(ArrayRef<CallInst *> Calls) {
  size_t Count = 1;
  while (Count != Calls.size() && Count != 4 && isNextComponent(*Calls[Count - 1], *Calls[Count]))
    ++Count;
  return Count;
}

/// The hardware reads whole words, and floats of 32 bits.
static Value *extendToWord(IRBuilder<> &Builder, Value *Number) {
  // Halves become floats and 16-bit integers are filled with zeros; other types pass unchanged.
  if (Number->getType()->isHalfTy())
    return Builder.CreateFPExt(Number, Builder.getFloatTy());
  return Number->getType()->isIntegerTy(16) ? Builder.CreateZExt(Number, Builder.getInt32Ty())
                                            : Number;
}

void MeshOutputs::storeAttribute(ArrayRef<CallInst *> Components) {
  constexpr uint32_t LocationBytes = 16, ComponentBytes = 4;
  const CallInst &Call = *Components.front();
  // The store goes to the last call, since only there are the values of all components sure to
  // exist.
  IRBuilder<> Builder(Components.back());
  const Value *Written = getUnderlyingObject(Call.getArgOperand(0));
  if (isa<ConstantData>(Written))
    return; // nobody reads the output, so the link has taken the variable away
  auto *Global = dyn_cast<GlobalVariable>(Written);
  assert(Global && "zgpu_set_mesh_attr intrinsic does not have gv!");
  auto Place = AttributeOffsets.find(Global);
  if (Place == AttributeOffsets.end())
    return; // nor has the link given it a place
  // Only a known zero marks an attribute of a primitive; an unknown flag means one of a vertex.
  auto *Flag = dyn_cast<ConstantInt>(Call.getArgOperand(6));
  bool IsOfVertex = !Flag || !Flag->isZero();
  Value *Number = extendToWord(Builder, Call.getArgOperand(1));
  if (Components.size() > 1) {
    // Floats and integers are both carried as i32 bits, so that they fit into one vector.
    Value *Vector = UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), Components.size()));
    for (size_t I = 0; I != Components.size(); ++I)
      Vector = Builder.CreateInsertElement(
          Vector,
          Builder.CreateBitCast(extendToWord(Builder, Components[I]->getArgOperand(1)),
                                Builder.getInt32Ty()),
          I);
    Number = Vector;
  }

  // What all attributes of a vertex share comes first, what is known last.
  uint32_t Fixed = Place->second;
  Value *Offset = Builder.getInt32(0);
  auto Add = [&](Value *Part, uint32_t Scale) {
    if (auto *Known = dyn_cast<ConstantInt>(Part))
      Fixed += Known->getZExtValue() * Scale;
    else
      Offset = addScaled(Builder, Offset, Part, Scale);
  };
  Add(Call.getArgOperand(5), IsOfVertex ? Sizes.vertexBytes : Sizes.primitiveBytes);
  Add(limit(Builder, Call.getArgOperand(7), getNumViews()),
      IsOfVertex ? Sizes.vertexViewStride : Sizes.primitiveViewStride);
  const uint32_t Stride = IsOfVertex ? Sizes.vertexStride : Sizes.primitiveStride,
                 Count = IsOfVertex ? Sizes.maxVertices : Sizes.maxPrimitives,
                 Bytes = Stage.M.getDataLayout().getTypeStoreSize(Number->getType());
  Value *Distance = addScaled(Builder, Builder.getInt32(0), Call.getArgOperand(3), LocationBytes);
  Distance = addScaled(Builder, Distance, Call.getArgOperand(4), ComponentBytes);
  Add(limit(Builder, Call.getArgOperand(2), Count), Stride);
  // The bound keeps the whole store inside the vertex or primitive. With a stride of 64, a
  // variable at 32 and 16 bytes to write, the bound is 17, so the distance is at most 16 and the
  // store ends at 64.
  Add(limit(Builder, Distance, Stride - Place->second - Bytes + 1), 1);
  Value *Start = Stage.getPointer(Builder,
                                  IsOfVertex ? MeshConstant::MSVertexAttrBufBase
                                             : MeshConstant::MSPrimitiveAttrBufBase,
                                  Offset, Builder.getInt8Ty());
  Value *At = Builder.CreateConstInBoundsGEP1_32(Builder.getInt8Ty(), Start, Fixed);
  Builder.CreateAlignedStore(
      Number, Builder.CreateBitCast(At, Number->getType()->getPointerTo(AddressSpace::Global)),
      Align(ComponentBytes));
}

void MeshOutputs::storeSpecialAttribute(CallInst &Call) {
  auto *Kind = cast<ConstantInt>(Call.getArgOperand(0));
  IRBuilder<> Builder(&Call);
  Value *V = Call.getArgOperand(1);
  Value *Primitive = limit(Builder, Call.getArgOperand(2), Sizes.maxPrimitives);
  Value *Group = Call.getArgOperand(3);
  Value *View = limit(Builder, Call.getArgOperand(4), getNumViews());
  Type *Int32 = Builder.getInt32Ty();
  if (Kind->getZExtValue() == Semantic::CullPrimitive) {
    constexpr uint32_t WordBits = 32, WordBytes = 4;
    Primitive = Builder.CreateZExtOrTrunc(Primitive, Int32);
    Value *Offset = addScaled(Builder, Builder.getInt32(0), Group, Sizes.visibilityBytes);
    // Primitive 37 has its bit in word 37 >> 5 = 1, at byte 4 of the group, as bit 37 & 31 = 5.
    Offset =
        addScaled(Builder, Offset, Builder.CreateLShr(Primitive, Log2_32(WordBits)), WordBytes);
    Offset = addVisibilityView(Builder, Offset, View);
    Value *Bit = Builder.CreateShl(Builder.getInt32(1), Builder.CreateAnd(Primitive, WordBits - 1));
    Value *Pointer =
        Stage.getPointer(Builder, MeshConstant::MSVisibilityStreamBufBase, Offset, Int32);
    // Up to 32 primitives share a word, and other invocations may change their bits at the same
    // time, so the change has to be atomic. No order with other memory is asked for.
    auto Change = [&](Instruction *Before, AtomicRMWInst::BinOp Operation, Value *Bits) {
      IRBuilder<>(Before).CreateAtomicRMW(Operation, Pointer, Bits, Align(WordBytes),
                                          AtomicOrdering::Monotonic);
    };
    Value *IsCulled = Builder.CreateIsNotNull(V), *Others = Builder.CreateNot(Bit);
    Instruction *Culled, *Visible;
    // The bits begin as ones, so a lone write has something to do only when it culls. With several
    // writes, a later one may have to set the bit again.
    if (CullsAgain) {
      SplitBlockAndInsertIfThenElse(IsCulled, &Call, &Culled, &Visible);
      Change(Visible, AtomicRMWInst::Or, Bit);
    } else {
      Culled = SplitBlockAndInsertIfThen(IsCulled, &Call, false);
    }
    Change(Culled, AtomicRMWInst::And, Others);
    return;
  }
  // The word behind the primitive's indices holds all others.
  const uint64_t Number = Kind->getZExtValue();
  // The layer takes the upper byte, the shading rate bits 4 to 7 and the viewport bits 0 to 3.
  const unsigned Shift = Number == Semantic::Layer         ? LayerShift
                         : Number == Semantic::ShadingRate ? 4
                                                           : 0;
  const uint16_t Field = Number == Semantic::Layer ? 0xFF00 : 0xF << Shift;
  V = Builder.CreateZExtOrTrunc(V, Int32);
  if (Number != Semantic::ShadingRate)
    V = addViewEntry(Builder, V, View, Number == Semantic::Layer ? Layers : Viewports);
  Type *Int16 = Builder.getInt16Ty();
  Value *Offset = Builder.CreateAdd(getEntryOffset(Builder, Primitive, Group, View),
                                    Builder.getInt32(Sizes.getEntryBytes() - 2));
  Value *Pointer = Stage.getPointer(Builder, MeshConstant::MSIndexBufBase, Offset, Int16);
  Value *Old = Builder.CreateAlignedLoad(Int16, Pointer, Align(2));
  // The other fields survive: a word of 0x0203 that gets shading rate 5 becomes 0x0253. This
  // relies on initializePrimitiveWords having given the word its start value.
  Old = Builder.CreateAnd(Old, Builder.getInt16(~Field));
  Value *Bits = Builder.CreateShl(Builder.CreateZExtOrTrunc(V, Int16), Shift);
  Builder.CreateAlignedStore(Builder.CreateOr(Old, Bits), Pointer, Align(2));
}

/// How many mesh work groups this task starts, in the hardware's form, and the task's own number.
void MeshOutputs::storePayloadCounters(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  storePayloadCounters(Builder, SmallVector<Value *, 7>(Call.args()));
}

void MeshOutputs::storePayloadCounters(IRBuilder<> &Builder, ArrayRef<Value *> Arguments) {
  constexpr uint32_t RecordBytes = 24, WordBytes = 4;
  Value *X = Arguments[0], *Y = Arguments[1], *Z = Arguments[2];
  Value *One = Builder.getInt32(1);
  // For 4 x 2 x 3 groups the first three words are 24, 0x00010003 and 2. With the zeros from
  // initializeCounts the product is 0, while the sizes less one wrap around to all ones.
  Value *Words[] = {
      Builder.CreateMul(Builder.CreateMul(X, Y), Z),
      Builder.CreateOr(Builder.CreateSub(X, One), Builder.CreateShl(Builder.CreateSub(Y, One), 16)),
      Builder.CreateSub(Z, One),
      Arguments[4],
      Arguments[5],
      Arguments[6]};
  Type *Word = Builder.getInt32Ty();
  // The records lie one behind the other by the group's number in the chunk: group 2 begins at
  // byte 48.
  Value *Record =
      Stage.getPointer(Builder, MeshConstant::ASPayloadCounterBufBase,
                       addScaled(Builder, Builder.getInt32(0), Arguments[3], RecordBytes), Word);
  for (unsigned I = 0; I != std::size(Words); ++I)
    Builder.CreateAlignedStore(Words[I], Builder.CreateConstInBoundsGEP1_32(Word, Record, I),
                               Align(WordBytes));
}

} // namespace zcc
