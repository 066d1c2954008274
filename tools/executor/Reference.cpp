/*
 * Runs the LLVM IR of a test step by step on the host to get the results a shader should give.
 * computeResults parses the source, and run places the inputs in memory and starts the work
 * groups. In a group, one invocation after the other runs until it ends or waits; then quads get
 * their derivatives, and after that barriers open. Every scalar has its own 64-bit place in the
 * values of a frame, and pointers are numbers whose range tells the kind of memory. What can't be
 * modelled throws Refused, whose reason goes back to the caller as text.
 */
#include "Reference.h"
#include "Foundation/KernelResources.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;

namespace zgpu::execution::reference {

//===----------------------------------------------------------------------===//
// Invocations
//===----------------------------------------------------------------------===//

void Interpreter::enter(Invocation &L, const Function &F, int Result) {
  // Tested before the new frame is added, so recursion ends here with a reason instead of using up
  // the host's memory.
  if (L.Stack.size() > 64)
    throw Refused{"calls go too deep"};
  Frame New;
  New.C = &getCode(F);
  New.Block = &F.getEntryBlock();
  // The places start as zero. Arguments belong at the front, and whoever calls enter has to copy
  // them there afterwards.
  New.Values.resize(New.C->Size + 1);
  New.Result = Result;
  // Remembers how much private memory the caller had, so that leave can drop everything the callee
  // allocates.
  New.PrivateSize = L.Private.size();
  L.Stack.push_back(std::move(New));
}

/// A callee owns what it gets by value.
void Interpreter::copyStructures(Invocation &L, const Function &Callee) {
  // Needs the arguments in the new frame already, because it replaces the address of each
  // structure passed by value with that of a copy.
  uint64_t *Address = L.Stack.back().Values.data();
  for (const Argument &A : Callee.args()) {
    if (A.hasByValAttr()) {
      const uint64_t Bytes = Layout.getTypeAllocSize(A.getParamByValType());
      const uint64_t Place = alignTo(L.Private.size(), 16);
      // Growing comes before either address is taken, since it may move the bytes, and the
      // original can itself be in private memory. With 20 bytes in use the copy starts at 32.
      L.Private.resize(Place + Bytes);
      memcpy(&L.Private[Place],
             findBytes(L, A.getType()->getPointerAddressSpace(), *Address, Bytes), Bytes);
      *Address = PrivateBase + Place;
    }
    Address += countElements(A.getType());
  }
}

/// All PHIs read before any of them is written.
void Interpreter::jump(Frame &F, const BasicBlock *To, unsigned At) {
  // PHIs choose their operand by the block that control comes from, so this has to be kept before
  // Block changes.
  F.Previous = F.Block;
  F.Block = To;
  F.At = At;
  SmallVector<uint64_t, 64> New;
  unsigned End = At;
  // PHIs stand at the start of a block, so the first other step ends the search. If two PHIs swap
  // a and b, writing at once would give both the same value; hence the detour through New.
  for (; F.C->Steps[End].Opcode == Instruction::PHI; ++End) {
    const Step &S = F.C->Steps[End];
    const uint64_t *From = get(F, S.Operands[cast<PHINode>(S.I)->getBasicBlockIndex(F.Previous)]);
    New.append(From, From + S.Count);
  }
  const uint64_t *Next = New.data();
  // Leaves F.At at the first step behind the PHIs, so runInvocation doesn't meet them after a
  // jump.
  for (; F.At < End; ++F.At) {
    const Step &S = F.C->Steps[F.At];
    std::copy(Next, Next + S.Count, &F.Values[S.Result]);
    Next += S.Count;
  }
}

/// What is in memory behind an atomic operation.
static uint64_t update(AtomicRMWInst::BinOp Operation, uint64_t Old, uint64_t X, unsigned Bits) {
  // Signed order needs the real width: with 8 bits 0xFF is -1, so Max of 0xFF and 1 gives 1, while
  // UMax gives 0xFF. Carries above the width may stay in the result, as the caller stores just the
  // bytes of the type.
  const bool IsBelow = SignExtend64(Old, Bits) < SignExtend64(X, Bits);
  switch (Operation) {
  case AtomicRMWInst::Add:
    return Old + X;
  case AtomicRMWInst::Sub:
    return Old - X;
  case AtomicRMWInst::And:
    return Old & X;
  case AtomicRMWInst::Nand:
    return ~(Old & X);
  case AtomicRMWInst::Or:
    return Old | X;
  case AtomicRMWInst::Xor:
    return Old ^ X;
  case AtomicRMWInst::Xchg:
    return X;
  case AtomicRMWInst::UMax:
    return std::max(Old, X);
  case AtomicRMWInst::UMin:
    return std::min(Old, X);
  case AtomicRMWInst::Max:
    return IsBelow ? X : Old;
  case AtomicRMWInst::Min:
    return IsBelow ? Old : X;
  case AtomicRMWInst::FAdd:
    return fromDouble(toDouble(Old, Bits) + toDouble(X, Bits), Bits);
  case AtomicRMWInst::FSub:
    return fromDouble(toDouble(Old, Bits) - toDouble(X, Bits), Bits);
  default:
    throw Refused{"this atomic operation isn't known"};
  }
}

/// Calls Visit for all scalars of a type in their order, with the place in memory and the bits.
static void visitScalars(const DataLayout &Layout, Type *T, uint64_t Offset,
                         function_ref<void(uint64_t, unsigned)> Visit) {
  // The order is that of the places in a frame, so loads, stores and arguments can walk memory and
  // values side by side. A structure of an i32 and two i16 in an array visits the offsets 0, 4 and
  // 6.
  if (auto *Struct = dyn_cast<StructType>(T)) {
    for (unsigned N = 0; N != Struct->getNumElements(); ++N)
      visitScalars(Layout, Struct->getElementType(N),
                   Offset + Layout.getStructLayout(Struct)->getElementOffset(N), Visit);
  } else if (auto *Array = dyn_cast<ArrayType>(T)) {
    Type *const Element = Array->getElementType();
    for (uint64_t N = 0; N != Array->getNumElements(); ++N)
      visitScalars(Layout, Element, Offset + N * Layout.getTypeAllocSize(Element), Visit);
  } else {
    // Elements of a vector lie closely packed: those of three i16 are at 0, 2 and 4.
    const unsigned Bits = Layout.getTypeSizeInBits(T->getScalarType());
    const auto *Vector = dyn_cast<FixedVectorType>(T);
    for (unsigned N = 0; N != (Vector ? Vector->getNumElements() : 1); ++N)
      Visit(Offset + N * divideCeil(Bits, 8), Bits);
  }
}

void Interpreter::leave(Invocation &L, const Step &S) {
  // The entry has no caller to give a result to. Its frame stays on the stack, and the state tells
  // runGroup that this invocation is done.
  if (L.Stack.size() == 1) {
    L.State = Invocation::Ended;
    return;
  }
  // The frame is moved out before it is removed, because the returned value is still read from it
  // below.
  const Frame Done = std::move(L.Stack.back());
  L.Stack.pop_back();
  L.Private.resize(Done.PrivateSize);
  if (!S.Operands.empty()) {
    const uint64_t *From = get(Done, S.Operands[0]);
    // Done.Result is the place in the caller's frame that enter was given, so the value lands
    // where the call step expects its result.
    std::copy(From, From + countElements(S.I->getOperand(0)->getType()),
              L.Stack.back().Values.data() + Done.Result);
  }
}

void Interpreter::load(Invocation &L, Frame &F, const Step &S) {
  uint64_t *Out = F.Values.data() + S.Result;
  auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand]); };
  if (S.I->getType()->isAggregateType()) {
    Type *const T = S.I->getType();
    const uint8_t *From = findBytes(L, S.I->getOperand(0)->getType()->getPointerAddressSpace(),
                                    *Get(0), Layout.getTypeStoreSize(T));
    // Padding between members is skipped, and each scalar gets a 64-bit place of its own, whatever
    // its size in memory.
    visitScalars(Layout, T, 0, [&](uint64_t Offset, unsigned Bits) {
      *Out = 0;
      memcpy(Out, From + Offset, divideCeil(Bits, 8));
      *Out = cut(*Out, Bits);
      ++Out;
    });
    return;
  }
  const unsigned Bytes = divideCeil(S.Bits, 8);
  const uint8_t *From = findBytes(L, S.I->getOperand(0)->getType()->getPointerAddressSpace(),
                                  *Get(0), Bytes * S.Count);
  for (unsigned N = 0; N < S.Count; ++N) {
    // The copy fills just the low bytes, so the rest has to be cleared first. Cutting matters for
    // widths that aren't whole bytes: an i1 is read as a byte, of which one bit is kept.
    Out[N] = 0;
    memcpy(&Out[N], From + N * Bytes, Bytes);
    Out[N] = cut(Out[N], S.Bits);
  }
}

void Interpreter::store(Invocation &L, const Frame &F, const Step &S) {
  auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand]); };
  if (Type *const T = S.I->getOperand(0)->getType(); T->isAggregateType()) {
    uint8_t *To = findBytes(L, S.I->getOperand(1)->getType()->getPointerAddressSpace(), *Get(1),
                            Layout.getTypeStoreSize(T));
    const uint64_t *Value = Get(0);
    // A killed invocation may run on for the sake of its neighbours, but others must not see its
    // writes. Its private memory still has to change, or its own later loads would be wrong.
    if (!L.IsKilled || *Get(1) >= PrivateBase)
      visitScalars(Layout, T, 0, [&](uint64_t Offset, unsigned Bits) {
        memcpy(To + Offset, Value++, divideCeil(Bits, 8));
      });
    return;
  }
  // A store has no result, so the width and the count come from the stored operand.
  const unsigned Bytes = divideCeil(S.SourceBits, 8);
  const unsigned Count = countElements(S.I->getOperand(0)->getType());
  uint8_t *To =
      findBytes(L, S.I->getOperand(1)->getType()->getPointerAddressSpace(), *Get(1), Bytes * Count);
  if (!L.IsKilled || *Get(1) >= PrivateBase)
    for (unsigned N = 0; N < Count; ++N)
      memcpy(To + N * Bytes, Get(0) + N, Bytes);
}

uint64_t Interpreter::computeAddress(const Frame &F, const Step &S) const {
  auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand]); };
  auto *Address = cast<GEPOperator>(S.I);
  int64_t Sum = *Get(0);
  unsigned N = 1;
  // Indices into structures pick a member, others are signed and scaled. With elements of 8 bytes,
  // index 2 and then a member at offset 4 add 20; the 32-bit index 0xFFFFFFFF goes back by 8.
  for (auto I = gep_type_begin(Address), E = gep_type_end(Address); I != E; ++I, ++N) {
    if (StructType *Struct = I.getStructTypeOrNull())
      Sum += Layout.getStructLayout(Struct)->getElementOffset(*Get(N));
    else
      Sum += SignExtend64(*Get(N), I.getOperand()->getType()->getIntegerBitWidth()) *
             int64_t(Layout.getTypeAllocSize(I.getIndexedType()));
  }
  return cut(Sum, S.Bits);
}

/// What lies in another space becomes the null pointer.
static uint64_t castAddress(const Instruction &I, uint64_t Given) {
  const unsigned From = I.getOperand(0)->getType()->getPointerAddressSpace(),
                 To = I.getType()->getPointerAddressSpace();
  // Pointers of space 3 count from 0 and get LocalBase here, so that the ranges below can tell
  // kinds of memory apart. Offset 16 becomes LocalBase + 16, and a cast back to space 3 gives 16
  // again.
  const uint64_t Address = Given + (From == 3 ? LocalBase : 0);
  const bool IsPrivate = Address >= PrivateBase, IsLocal = !IsPrivate && Address >= LocalBase;
  // Null is 0xFFFFFFFF in the spaces 3 and 0, but 0 in space 1, since offset 0 is a valid place in
  // local memory.
  if (To == 3)
    return IsLocal ? Address - LocalBase : 0xFFFFFFFF;
  if (To == 0)
    return IsPrivate ? Address : 0xFFFFFFFF;
  return To == 1 && (IsPrivate || IsLocal) ? 0 : Address;
}

/// Elements are put together and taken apart again by their bits.
static void castBits(const uint64_t *From, const Step &S, unsigned SourceCount, uint64_t *Out) {
  // Equal counts mean equal widths, so nothing has to be taken apart.
  if (SourceCount == S.Count) {
    std::copy(From, From + S.Count, Out);
    return;
  }
  for (unsigned N = 0; N < S.Count; ++N) {
    Out[N] = 0;
    // Element 0 holds the lowest bits. When two i16 become an i32, bit 20 comes from bit 4 of the
    // second one.
    for (unsigned Bit = 0; Bit < S.Bits; ++Bit) {
      const unsigned At = N * S.Bits + Bit;
      Out[N] |= (From[At / S.SourceBits] >> At % S.SourceBits & 1) << Bit;
    }
  }
}

void Interpreter::call(Invocation &L, Frame &F, const Step &S) {
  const Function *Callee = cast<CallInst>(S.I)->getCalledFunction();
  if (Callee->isDeclaration()) {
    callIntrinsic(L, F, S);
    return;
  }
  // Collected before enter, because adding a frame may move the others and leave F pointing
  // nowhere. For the same reason the copies go to the new top of the stack.
  std::vector<uint64_t> Arguments;
  for (unsigned N = 0; N < Callee->arg_size(); ++N) {
    const uint64_t *From = get(F, S.Operands[N]);
    Arguments.insert(Arguments.end(), From, From + countElements(Callee->getArg(N)->getType()));
  }
  enter(L, *Callee, S.Result);
  llvm::copy(Arguments, L.Stack.back().Values.begin());
  copyStructures(L, *Callee);
}

void Interpreter::runInvocation(Invocation &L) {
  while (L.State == Invocation::Running) {
    // Fetched anew for every step, since calls and returns change which frame is on top.
    Frame &F = L.Stack.back();
    // The position moves on before the step runs. An invocation that stops at a barrier or for a
    // derivative therefore continues behind it, and finishQuads has to look one step back.
    const Step &S = F.C->Steps[F.At++];
    // All invocations draw on the same budget, so an endless loop in any of them ends the whole
    // run.
    if (!--StepsLeft)
      throw Refused{"the program doesn't end"};
    uint64_t *Out = F.Values.data() + S.Result;
    auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand]); };
    switch (S.Opcode) {
    case Instruction::Br: {
      auto *Branch = cast<BranchInst>(S.I);
      // Successor 0 is the way for true, so a false condition gives 1.
      const unsigned Way = Branch->isConditional() && !*Get(0);
      jump(F, Branch->getSuccessor(Way), S.Targets[Way]);
      break;
    }
    case Instruction::Switch: {
      auto *Switch = cast<SwitchInst>(S.I);
      const BasicBlock *To = Switch->getDefaultDest();
      for (auto Case : Switch->cases())
        if (Case.getCaseValue()->getZExtValue() == *Get(0))
          To = Case.getCaseSuccessor();
      jump(F, To, F.C->Starts.lookup(To));
      break;
    }
    case Instruction::Unreachable:
      throw Refused{"an unreachable place is reached"};
    case Instruction::Ret:
      leave(L, S);
      break;
    case Instruction::Alloca: {
      const uint64_t Bytes = Layout.getTypeAllocSize(cast<AllocaInst>(S.I)->getAllocatedType());
      *Out = PrivateBase + alignTo(L.Private.size(), 16);
      // New bytes are 0xCD rather than zero, so that a program that reads them before writing
      // doesn't get a plausible zero.
      L.Private.resize(alignTo(L.Private.size(), 16) + Bytes * *Get(0), 0xCD);
      break;
    }
    case Instruction::Load:
      load(L, F, S);
      break;
    case Instruction::Store:
      store(L, F, S);
      break;
    // Plain reading and writing is enough here: no other invocation runs between the two.
    case Instruction::AtomicRMW: {
      auto *Update = cast<AtomicRMWInst>(S.I);
      uint8_t *At = findBytes(L, Update->getPointerAddressSpace(), *Get(0), S.Bits / 8);
      uint64_t Old = 0;
      memcpy(&Old, At, S.Bits / 8);
      const uint64_t New = update(Update->getOperation(), Old, *Get(1), S.Bits);
      memcpy(At, &New, S.Bits / 8);
      *Out = Old;
      break;
    }
    case Instruction::AtomicCmpXchg: {
      auto *Swap = cast<AtomicCmpXchgInst>(S.I);
      const unsigned Bytes = Layout.getTypeStoreSize(Swap->getNewValOperand()->getType());
      uint8_t *At = findBytes(L, Swap->getPointerAddressSpace(), *Get(0), Bytes);
      uint64_t Old = 0;
      memcpy(&Old, At, Bytes);
      const bool IsEqual = Old == *Get(1);
      if (IsEqual)
        memcpy(At, Get(2), Bytes);
      // The result is a pair of the old value and a flag for success, laid out in the frame like
      // any other structure.
      Out[0] = Old;
      Out[1] = IsEqual;
      break;
    }
    // Memory changes at once and in program order, so there is nothing to wait for.
    case Instruction::Fence:
      break;
    case Instruction::Freeze:
      std::copy(Get(0), Get(0) + S.Count, Out);
      break;
    case Instruction::GetElementPtr:
      *Out = computeAddress(F, S);
      break;
    case Instruction::AddrSpaceCast:
      *Out = castAddress(*S.I, *Get(0));
      break;
    case Instruction::BitCast:
      castBits(Get(0), S, countElements(S.I->getOperand(0)->getType()), Out);
      break;
    case Instruction::Select: {
      // A single condition chooses between whole vectors, a vector of conditions chooses for each
      // element.
      const bool IsVector = S.I->getOperand(0)->getType()->isVectorTy();
      for (unsigned N = 0; N < S.Count; ++N)
        Out[N] = Get(0)[IsVector ? N : 0] ? Get(1)[N] : Get(2)[N];
      break;
    }
    case Instruction::ExtractElement:
      if (*Get(1) >= countElements(S.I->getOperand(0)->getType()))
        throw Refused{"an element beyond the vector"};
      *Out = Get(0)[*Get(1)];
      break;
    case Instruction::InsertElement: {
      const uint64_t Value = *Get(1), At = *Get(2);
      if (At >= S.Count)
        throw Refused{"an element beyond the vector"};
      std::copy(Get(0), Get(0) + S.Count, Out);
      Out[At] = Value;
      break;
    }
    case Instruction::ShuffleVector: {
      const unsigned Width = countElements(S.I->getOperand(0)->getType());
      ArrayRef<int> Mask = cast<ShuffleVectorInst>(S.I)->getShuffleMask();
      // Numbers from Width on mean the second vector: with a width of 4, 5 is its element 1.
      // Negative ones allow any value, and 0 is taken.
      for (unsigned N = 0; N < S.Count; ++N)
        Out[N] = Mask[N] < 0                 ? 0
                 : unsigned(Mask[N]) < Width ? Get(0)[Mask[N]]
                                             : Get(1)[Mask[N] - Width];
      break;
    }
    case Instruction::ExtractValue: {
      // Members are found by the number of scalars in front of them, not by bytes. Behind an i32
      // and a vector of two floats, the third member starts at place 3.
      const uint64_t *Member = Get(0) + getMemberPlace(S.I->getOperand(0)->getType(),
                                                       cast<ExtractValueInst>(S.I)->getIndices());
      std::copy(Member, Member + S.Count, Out);
      break;
    }
    case Instruction::InsertValue: {
      const auto &Insert = *cast<InsertValueInst>(S.I);
      const unsigned Place = getMemberPlace(S.I->getType(), Insert.getIndices());
      const unsigned Count = countElements(Insert.getInsertedValueOperand()->getType());
      std::copy(Get(0), Get(0) + S.Count, Out);
      std::copy(Get(1), Get(1) + Count, Out + Place);
      break;
    }
    case Instruction::Call:
      call(L, F, S);
      break;
    // What remains works on each element by itself, so vectors need no code of their own.
    default:
      for (unsigned N = 0; N < S.Count; ++N)
        computeElement(F, S, N);
    }
  }
}

/// Four neighbours that all wait for a derivative get it.
void Interpreter::finishQuads() {
  // Neighbours are four invocations in a row, starting at a multiple of four. A rest of fewer than
  // four gets no derivatives, and runGroup refuses if one of them waits.
  for (size_t First = 0; First + 4 <= Group.size(); First += 4) {
    Invocation *Quad = &Group[First];
    // The positions have to agree too: neighbours that wait at different derivatives can't be
    // combined.
    if (!std::all_of(Quad, Quad + 4, [&](Invocation &L) {
          return L.State == Invocation::InQuad && L.Stack.back().At == Quad->Stack.back().At;
        }))
      continue;
    const Step &S = Quad->Stack.back().C->Steps[Quad->Stack.back().At - 1];
    // Bit 0 of the number within the quad is the column and bit 1 the row. For the values 1, 4, 2
    // and 8, the derivative in X is 3 in the upper pair and 6 in the lower one; in Y it is 1 on
    // the left and 4 on the right.
    const unsigned Bit = S.Call == Gpu::DerivativeX ? 1 : 2;
    for (unsigned N = 0; N < S.Count; ++N) {
      double Values[4];
      for (unsigned I = 0; I < 4; ++I)
        Values[I] = toDouble(get(Quad[I].Stack.back(), S.Operands[0])[N], S.Bits);
      for (unsigned I = 0; I < 4; ++I)
        Quad[I].Stack.back().Values[S.Result + N] =
            fromDouble(Values[I | Bit] - Values[I & ~Bit], S.Bits);
    }
    for (unsigned I = 0; I < 4; ++I)
      Quad[I].State = Invocation::Running;
  }
}

//===----------------------------------------------------------------------===//
// Work groups
//===----------------------------------------------------------------------===//

void Interpreter::runGroup(const Function &F, ArrayRef<uint64_t> Arguments, unsigned NumLanes) {
  // Local memory is filled anew for every group, so nothing is carried from one group to the next.
  Local.assign(1 << 16, 0xCD);
  Group.clear();
  Group.resize(NumLanes);
  for (unsigned N = 0; N < NumLanes; ++N) {
    Invocation &L = Group[N];
    L.Linear = N;
    // X runs fastest. In a group of 4 by 2 by 1, invocation 5 is at 1, 1, 0.
    L.Local[0] = N % Size[0];
    L.Local[1] = N / Size[0] % Size[1];
    L.Local[2] = N / Size[0] / Size[1];
    enter(L, F, 0);
    llvm::copy(Arguments, L.Stack[0].Values.begin());
  }
  for (;;) {
    for (Invocation &L : Group)
      runInvocation(L);
    finishQuads();
    // Quads that got their derivative run on first. Barriers may open only when nobody can move
    // any more.
    if (any_of(Group, [](Invocation &L) { return L.State == Invocation::Running; }))
      continue;
    bool IsWaiting = false;
    for (Invocation &L : Group) {
      // Nobody can run here, so a neighbour has ended or stands elsewhere, and waiting longer
      // wouldn't help.
      if (L.State == Invocation::InQuad)
        throw Refused{"a derivative that not all neighbours compute"};
      // Everyone who waits is released together. Invocations that have ended don't hold the others
      // back.
      if (L.State == Invocation::AtBarrier) {
        IsWaiting = true;
        L.State = Invocation::Running;
      }
    }
    if (!IsWaiting)
      return;
  }
}

void Interpreter::run() {
  const Function *Entry = M.getFunction(Test.Kernel.empty() ? "main" : Test.Kernel);
  if (!Entry || Entry->isDeclaration())
    throw Refused{"the module has no entry"};
  for (auto &[Slot, Values] : Test.Buffers)
    for (const TestValue &Value : Values)
      Buffers[Slot].push_back(Value.Bits);
  std::vector<uint64_t> Arguments;
  for (unsigned N = 0; N < Entry->arg_size(); ++N) {
    // Arguments that share memory get the address of the first of them. Regions start at N + 1
    // times RegionSize, so argument 0 doesn't get the address 0.
    if (findFirst(N) != N) {
      Arguments.push_back((findFirst(N) + 1) * RegionSize);
    } else if (auto Pointer = Test.Pointers.find(N); Pointer != Test.Pointers.end()) {
      std::vector<uint8_t> &Bytes = Regions[N + 1];
      Bytes.resize(Pointer->second.size() * 4);
      for (size_t I = 0; I < Pointer->second.size(); ++I)
        memcpy(&Bytes[I * 4], &Pointer->second[I].Bits, 4);
      Arguments.push_back((N + 1) * RegionSize);
    } else if (auto Value = Test.Arguments.find(N); Value != Test.Arguments.end()) {
      Type *const T = Entry->getArg(N)->getType();
      std::vector<uint32_t> Words;
      for (const TestValue &Word : Value->second)
        Words.push_back(Word.Bits);
      // Missing words become zero, so that the copies below stay within Words even if the test
      // gives fewer than the type needs.
      Words.resize(std::max<size_t>(Words.size(), divideCeil(Layout.getTypeAllocSize(T), 4)));
      visitScalars(Layout, T, 0, [&](uint64_t Offset, unsigned Bits) {
        uint64_t Element = 0;
        memcpy(&Element, reinterpret_cast<char *>(Words.data()) + Offset, divideCeil(Bits, 8));
        Arguments.push_back(cut(Element, Bits));
      });
    } else if (isImagePointer(Entry->getArg(N)->getType())) {
      Arguments.push_back(0); // what reads it finds it by its slot
    } else {
      throw Refused{"argument " + std::to_string(N) + " has no value"};
    }
  }
  bool IsCompute = !Test.Kernel.empty();
  // The size of a group comes from the constants of a call in the module. Its presence also marks
  // a module without a named kernel as compute.
  for (const Function &F : M)
    if (F.getName() == "llvm.opencl.reqd.work.group.size" && !F.use_empty()) {
      IsCompute = true;
      for (unsigned N = 0; N < 3; ++N)
        Size[N] =
            cast<ConstantInt>(cast<CallInst>(*F.user_begin())->getArgOperand(N))->getZExtValue();
    }
  if (IsCompute) {
    // Buffers and regions stay as they are between groups, so later groups see what earlier ones
    // wrote.
    for (Number[2] = 0; Number[2] < Test.Groups[2]; ++Number[2])
      for (Number[1] = 0; Number[1] < Test.Groups[1]; ++Number[1])
        for (Number[0] = 0; Number[0] < Test.Groups[0]; ++Number[0])
          runGroup(*Entry, Arguments, Size[0] * Size[1] * Size[2]);
    return;
  }

  // The inputs tell how many invocations there are: 16 values for a vector of four components make
  // 4 lanes.
  unsigned NumLanes = 1;
  for (auto &[Name, Values] : Test.Inputs)
    if (const GlobalVariable *Input = M.getNamedGlobal(Name))
      NumLanes = Values.size() / countElements(Input->getValueType());
  // Makes all lanes one row, so runGroup gives each its own number in X.
  Size[0] = NumLanes;
  runGroup(*Entry, {}, NumLanes);
  for (const Invocation &L : Group)
    for (auto &[Variable, Components] : L.Outputs) {
      TestValues &Values = Outputs[Variable->getName().str()];
      if (L.IsKilled) {
        // One entry stands for the whole variable here, however many components it has.
        Values.push_back({0, false, true});
        continue;
      }
      // Results are compared as 32-bit words, so smaller types are widened: the half 0x3C00
      // becomes the float 0x3F800000, and the 16-bit integer 0xFFFF becomes 0xFFFFFFFF.
      Type *Scalar = Variable->getValueType()->getScalarType();
      for (auto &[Component, Bits] : Components)
        Values.push_back({Scalar->isHalfTy()        ? FloatToBits(halfBitsToFloat(Bits))
                          : Scalar->isIntegerTy(16) ? uint32_t(int16_t(Bits))
                                                    : uint32_t(Bits),
                          !Scalar->isIntegerTy(), false});
    }
}

TestValues Interpreter::getResult(const std::string &Place, bool IsFloat) {
  TestValues Values;
  unsigned Slot;
  // getAsInteger returns true if the text isn't a number. Such a place is the name of an output
  // variable.
  if (StringRef(Place).getAsInteger(10, Slot))
    return Outputs[Place];
  // Arguments that share memory have their bytes under the first of them, so run and this method
  // must agree on findFirst.
  Slot = findFirst(Slot);
  if (auto Region = Regions.find(Slot + 1); Region != Regions.end()) {
    for (size_t N = 0; N + 4 <= Region->second.size(); N += 4) {
      uint32_t Word;
      memcpy(&Word, &Region->second[N], 4);
      Values.push_back({Word, IsFloat});
    }
    return Values;
  }
  for (uint32_t Word : Buffers[Slot])
    Values.push_back({Word, IsFloat});
  return Values;
}

} // namespace zgpu::execution::reference

namespace zgpu::execution {

std::string computeResults(StringRef Source, StringRef File, TestCase &Test, bool IsAll) {
  auto IsOpen = [&](auto &Result) { return IsAll || Result.second[0].IsOpen; };
  // Without open results the source isn't even parsed, so tests that bring all their values don't
  // depend on this interpreter.
  if (none_of(Test.Results, IsOpen))
    return "";
  LLVMContext Context;
  SMDiagnostic Finding;
  std::unique_ptr<Module> M = parseAssembly(MemoryBufferRef(Source, File), Finding, Context);
  if (!M)
    return Finding.getMessage().str();
  // If run refuses, no result has been replaced yet, and the caller gets the reason. An empty text
  // means success.
  try {
    reference::Interpreter I(*M, Test, IsAll);
    I.run();
    for (auto &Result : Test.Results)
      if (IsOpen(Result))
        Result.second = I.getResult(Result.first, Result.second[0].IsFloat);
  } catch (const reference::Refused &R) {
    return R.Why;
  }
  return "";
}

} // namespace zgpu::execution
