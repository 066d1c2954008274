/*
 * Turns LLVM functions into flat lists of steps for the interpreter. getCode first reserves room
 * in the frame for the arguments and instructions, then makes one step of each instruction, and
 * only then fills in where branches lead. Operands that are constants go through getPlace to
 * appendConstant, which flattens them to one 64-bit word for each scalar, while storeConstant lays
 * out the initializers of globals in bytes. These call each other through getGlobalAddress, since
 * a constant can hold the address of a global. Unknown constants and calls throw Refused.
 */
#include "Reference.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Intrinsics.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution::reference {

//===----------------------------------------------------------------------===//
// Constants and places
//===----------------------------------------------------------------------===//

unsigned Interpreter::countElements(Type *T) {
  // Void counts as none and a scalar as one, so a step without a result takes no room. { i32, [2 x
  // <4 x float>] } gives 1 + 2 * 4 = 9.
  if (auto *Vector = dyn_cast<FixedVectorType>(T))
    return Vector->getNumElements();
  if (auto *Struct = dyn_cast<StructType>(T)) {
    unsigned Count = 0;
    for (Type *Element : Struct->elements())
      Count += countElements(Element);
    return Count;
  }
  if (auto *Array = dyn_cast<ArrayType>(T))
    return Array->getNumElements() * countElements(Array->getElementType());
  return !T->isVoidTy();
}

// The bytes at To must be zero beforehand, because null and undefined parts are skipped rather
// than written.
void Interpreter::storeConstant(const Constant *C, uint8_t *To) {
  Type *T = C->getType();
  if (isa<UndefValue>(C) || C->isNullValue())
    return;
  if (T->isAggregateType() || T->isVectorTy()) {
    for (unsigned N = 0; const Constant *Element = C->getAggregateElement(N); ++N) {
      const uint64_t Offset = isa<StructType>(T)
                                  ? Layout.getStructLayout(cast<StructType>(T))->getElementOffset(N)
                                  : N * Layout.getTypeAllocSize(Element->getType());
      storeConstant(Element, To + Offset);
    }
    return;
  }
  std::vector<uint64_t> Words;
  appendConstant(C, Words);
  memcpy(To, &Words[0], Layout.getTypeStoreSize(T));
}

uint64_t Interpreter::getGlobalAddress(const GlobalVariable &G) {
  // Zero stands for no address yet; a global without an initializer gets whatever the table
  // already holds.
  uint64_t &Address = Globals[&G];
  if (Address || !G.hasInitializer())
    return Address;
  // These get an offset only, and no bytes. With LocalVariablesEnd at 20, a variable of 8 bytes
  // goes to 32 and the end moves to 40.
  if (G.getAddressSpace() == 3) {
    Address = alignTo(LocalVariablesEnd, 16);
    LocalVariablesEnd = Address + Layout.getTypeAllocSize(G.getValueType());
    return Address;
  }
  // The entry made above is already counted, so the first region is 65 or later. The address is
  // set before the initializer is stored, so that an initializer that points back to its own
  // global finds it instead of recursing without end.
  const unsigned Region = 64 + Globals.size();
  Address = Region * RegionSize;
  std::vector<uint8_t> Bytes(Layout.getTypeAllocSize(G.getValueType()));
  storeConstant(G.getInitializer(), Bytes.data());
  Regions[Region] = std::move(Bytes);
  return Address;
}

/// Where the member of a structure or array begins, when all its elements stand in a row.
unsigned Interpreter::getMemberPlace(Type *T, ArrayRef<unsigned> Indices) {
  // In { i32, <4 x float>, [2 x i32] }, the indices 2, 1 give 1 + 4 for the members before the
  // array and 1 for the element before the one meant, so 6.
  unsigned Place = 0;
  for (unsigned Index : Indices) {
    for (unsigned N = 0; N < Index; ++N)
      Place += countElements(ExtractValueInst::getIndexedType(T, N));
    T = ExtractValueInst::getIndexedType(T, Index);
  }
  return Place;
}

void Interpreter::appendConstant(const Constant *C, std::vector<uint64_t> &Words) {
  if (isa<UndefValue>(C) || C->isNullValue()) {
    Words.insert(Words.end(), std::max(1u, countElements(C->getType())), 0);
    return;
  }
  if (C->getType()->isVectorTy() || C->getType()->isAggregateType()) {
    // Such an expression has no elements to ask for, and the loop below would silently add no
    // words.
    if (isa<ConstantExpr>(C))
      throw Refused{"vectors that constants compute aren't known"};
    for (unsigned N = 0; const Constant *Element = C->getAggregateElement(N); ++N)
      appendConstant(Element, Words);
    return;
  }
  if (auto *Integer = dyn_cast<ConstantInt>(C)) {
    Words.push_back(Integer->getZExtValue());
    return;
  }
  if (auto *Float = dyn_cast<ConstantFP>(C)) {
    Words.push_back(Float->getValueAPF().bitcastToAPInt().getZExtValue());
    return;
  }
  if (auto *Global = dyn_cast<GlobalVariable>(C)) {
    Words.push_back(getGlobalAddress(*Global));
    return;
  }
  if (auto *Expression = dyn_cast<ConstantExpr>(C)) {
    // A cast keeps the word of its operand, except that a pointer leaving address space 3 is an
    // offset there and needs LocalBase added.
    if (Expression->isCast()) {
      const Constant *From = Expression->getOperand(0);
      appendConstant(From, Words);
      if (Expression->getOpcode() == Instruction::AddrSpaceCast &&
          From->getType()->getPointerAddressSpace() == 3)
        Words.back() += LocalBase;
      return;
    }
    std::vector<uint64_t> Operands;
    for (const Use &U : Expression->operands())
      appendConstant(cast<Constant>(U), Operands);
    const unsigned Bits = Layout.getTypeSizeInBits(C->getType());
    switch (Expression->getOpcode()) {
    case Instruction::And:
      Words.push_back(Operands[0] & Operands[1]);
      return;
    case Instruction::Add:
      Words.push_back(cut(Operands[0] + Operands[1], Bits));
      return;
    case Instruction::Sub:
      Words.push_back(cut(Operands[0] - Operands[1], Bits));
      return;
    case Instruction::GetElementPtr: {
      // Indices are signed in their own width: an i32 index of -1 is held as 0xFFFFFFFF and moves
      // a pointer to i32 back by 4. For a structure, the index is the number of a member.
      uint64_t Address = Operands[0];
      const uint64_t *Index = &Operands[1];
      for (auto T = gep_type_begin(Expression); T != gep_type_end(Expression); ++T, ++Index)
        if (StructType *Struct = T.getStructTypeOrNull())
          Address += Layout.getStructLayout(Struct)->getElementOffset(*Index);
        else
          Address += Layout.getTypeAllocSize(T.getIndexedType()) *
                     SignExtend64(*Index, Layout.getTypeSizeInBits(T.getOperand()->getType()));
      Words.push_back(cut(Address, Bits));
      return;
    }
    default:
      break;
    }
  }
  std::string Text;
  raw_string_ostream(Text) << *C;
  throw Refused{"this constant isn't known: " + Text};
}

// Places from zero up lie in the frame, those below zero among the constants: the word at index 0
// has place -1, that at index 5 has place -6. The place is kept in Places, so a constant used
// twice in a function is stored once.
int Interpreter::getPlace(const Value *V, DenseMap<const Value *, int> &Places) {
  if (auto Found = Places.find(V); Found != Places.end())
    return Found->second;
  auto *C = dyn_cast<Constant>(V);
  if (!C || isa<Function>(C))
    return 0;
  const int Place = ~int(Constants.size());
  std::vector<uint64_t> Words;
  appendConstant(C, Words);
  Constants.insert(Constants.end(), Words.begin(), Words.end());
  return Places[V] = Place;
}

//===----------------------------------------------------------------------===//
// Steps
//===----------------------------------------------------------------------===//

static uint64_t low24(uint64_t X) { return X & 0xFFFFFF; }

// The bits from First on, counted from the lowest: width 8 from bit 4 of 0xABC gives 0xAB. In the
// formulas below, the width is the first argument and the number the last.
static uint64_t getField(uint64_t Width, uint64_t First, uint64_t X) {
  if (Width + First > 32)
    throw Refused{"a bit field beyond the number"};
  return X >> First & maskTrailingOnes<uint64_t>(Width);
}

static IntegerFormula getIntegerFormula(StringRef Name) {
  using U = uint64_t;
  // The results may have bits above the type's width, which computeCall cuts off. A signed field
  // of width 0 is given as 0 because there is no sign bit to extend from.
  return StringSwitch<IntegerFormula>(Name)
      .Case("llvm.zgpu.umul24.i32", [](U A, U B, U) { return low24(A) * low24(B); })
      .Case("llvm.zgpu.umad24.i32", [](U A, U B, U C) { return low24(A) * low24(B) + C; })
      .Case("llvm.zgpu.ubfe.i32", [](U A, U B, U C) { return getField(A, B, C); })
      .Case("llvm.zgpu.ibfe.i32",
            [](U A, U B, U C) { return A ? U(SignExtend64(getField(A, B, C), A)) : 0; })
      .Default(nullptr);
}

static FloatFormula getFloatFormula(StringRef Name) {
  // The last part of the name is the type and is dropped, so llvm.sin.f32 and llvm.sin.f16 share a
  // formula. NaN fails the test in clamp and becomes 0.
  return StringSwitch<FloatFormula>(Name.rsplit('.').first)
      .Case("llvm.zgpu.min", [](double A, double B, double) { return std::fmin(A, B); })
      .Case("llvm.zgpu.max", [](double A, double B, double) { return std::fmax(A, B); })
      .Case("llvm.zgpu.clamp", [](double A, double, double) { return A > 0 ? std::fmin(A, 1) : 0; })
      .Case("llvm.zgpu.floor", [](double A, double, double) { return std::floor(A); })
      .Case("llvm.zgpu.fceil", [](double A, double, double) { return std::ceil(A); })
      .Case("llvm.zgpu.rcp", [](double A, double, double) { return 1 / A; })
      .Case("llvm.zgpu.rsq", [](double A, double, double) { return 1 / std::sqrt(A); })
      .Case("llvm.exp2", [](double A, double, double) { return std::exp2(A); })
      .Case("llvm.log2", [](double A, double, double) { return std::log2(A); })
      .Case("llvm.sin", [](double A, double, double) { return std::sin(A); })
      .Case("llvm.cos", [](double A, double, double) { return std::cos(A); })
      .Default(nullptr);
}

static Gpu getGpuCall(StringRef Name) {
  if (Name.consume_front("llvm.opencl."))
    return StringSwitch<Gpu>(Name)
        .Case("reqd.work.group.size", Gpu::Ignored)
        .Case("get.local.id", Gpu::LocalId)
        .Case("get.group.id", Gpu::GroupId)
        .Case("get.global.id", Gpu::GlobalId)
        .Case("get.local.size", Gpu::LocalSize)
        .Case("get.num.groups", Gpu::NumGroups)
        .Case("get.local.linear.id", Gpu::LinearId)
        .Default(Gpu::None);
  if (Name.startswith("llvm.tessaly.barrier"))
    return Gpu::Barrier;
  if (Name.contains(".mem.fence"))
    return Gpu::Ignored;
  if (!Name.consume_front("llvm.zgpu."))
    return Gpu::None;
  // Checked before the switch below, since the words that tell reading from writing stand inside
  // the name and not at its start.
  if (Name.startswith("global.") && Name.contains("get.reg"))
    return Gpu::ReadVariable;
  if (Name.startswith("global.") && Name.contains("set.reg"))
    return Gpu::WriteVariable;
  return StringSwitch<Gpu>(Name)
      .StartsWith("work.group.barrier", Gpu::Barrier)
      .StartsWith("load.uav", Gpu::LoadBuffer)
      .StartsWith("store.uav", Gpu::StoreBuffer)
      .StartsWith("atomic.op.uav", Gpu::UpdateBuffer)
      .StartsWith("ldc.", Gpu::LoadUniformRow)
      .StartsWith("scalar.ldc.", Gpu::LoadUniformWord)
      .StartsWith("interpolate", Gpu::Interpolate)
      .StartsWith("kill", Gpu::Kill)
      .StartsWith("dsx", Gpu::DerivativeX)
      .StartsWith("dsy", Gpu::DerivativeY)
      .StartsWith("fcreate.map", Gpu::MakeVector)
      .StartsWith("icreate.map", Gpu::MakeVector)
      .StartsWith("fsample.v4f", Gpu::Sample)
      .StartsWith("isample.v4f", Gpu::Fetch)
      .StartsWith("gather.4x.v4f", Gpu::Gather)
      .StartsWith("texture.getsize", Gpu::GetSize)
      .Default(Gpu::None);
}

const Code &Interpreter::getCode(const Function &F) {
  Code &C = Functions[&F];
  if (!C.Steps.empty())
    return C;
  DenseMap<const Value *, int> Places;
  auto Reserve = [&](const Value &V) {
    Places[&V] = C.Size;
    C.Size += countElements(V.getType());
  };
  for (const Argument &A : F.args())
    Reserve(A);
  // All instructions get places before any step is made, because a phi can use a value from a
  // block that comes later.
  for (const Instruction &I : instructions(F))
    Reserve(I);
  for (const BasicBlock &B : F) {
    C.Starts[&B] = C.Steps.size();
    for (const Instruction &I : B) {
      Step S;
      S.I = &I;
      S.Opcode = I.getOpcode();
      S.Scalar = I.getType()->getScalarType();
      auto GetBits = [&](Type *T) {
        T = T->getScalarType();
        return T->isPointerTy() || T->isSingleValueType() ? Layout.getTypeSizeInBits(T) : 0;
      };
      S.Bits = GetBits(S.Scalar);
      if (S.Bits > 64)
        throw Refused{"values of more than 64 bits aren't known"};
      S.Count = countElements(I.getType());
      S.Result = Places[&I];
      if (I.getNumOperands() && I.getOperand(0)->getType()->isFirstClassType() &&
          !I.getOperand(0)->getType()->isLabelTy())
        S.SourceBits = GetBits(I.getOperand(0)->getType());
      if (auto *Call = dyn_cast<CallInst>(&I)) {
        const Function *Callee = Call->getCalledFunction();
        if (!Callee)
          throw Refused{"inline assembly isn't known"};
        S.Id = Callee->getIntrinsicID();
        S.Call = getGpuCall(Callee->getName());
        S.Integer = getIntegerFormula(Callee->getName());
        S.Float = getFloatFormula(Callee->getName());
        if (Callee->getName().startswith("llvm.zgpu.mad.f"))
          S.Id = Intrinsic::fmuladd;
        if (Callee->getName().startswith("llvm.zgpu.unroll.")) // does nothing, either
          S.Id = Intrinsic::assume;
        if (Callee->isDeclaration() && !S.Id && S.Call == Gpu::None && !S.Integer && !S.Float)
          throw Refused{Callee->getName().str() + " isn't known"};
        // For variables, the first argument names the variable and isn't a value; 0 keeps the
        // other operands at their own numbers.
        if (S.Call != Gpu::ReadVariable && S.Call != Gpu::WriteVariable)
          for (const Value *V : Call->args())
            S.Operands.push_back(getPlace(V, Places));
        else
          for (unsigned N = 0; N < Call->arg_size(); ++N)
            S.Operands.push_back(N ? getPlace(Call->getArgOperand(N), Places) : 0);
        // The compiler keeps numbers in constant registers that are variables.
        if (S.Call == Gpu::ReadVariable && getVariable(S)->isConstant())
          S.Operands[0] = getPlace(getVariable(S)->getInitializer(), Places);
      } else {
        for (const Value *V : I.operands()) {
          // An undefined vector or structure is the usual start for inserting elements, and a phi
          // reads only the operand of the edge taken, so just single numbers are refused.
          if (isa<UndefValue>(V) && V->getType()->isSingleValueType() &&
              !V->getType()->isVectorTy() && !isa<PHINode>(I))
            throw Refused{"a result rests on an undefined value"};
          S.Operands.push_back(isa<BasicBlock>(V) ? 0 : getPlace(V, Places));
        }
      }
      C.Steps.push_back(std::move(S));
    }
  }
  // Only now is the first step of every block known, as a branch can lead forward. Target 0 is for
  // a true condition.
  for (Step &S : C.Steps)
    if (auto *Branch = dyn_cast<BranchInst>(S.I))
      for (unsigned N = 0; N < Branch->getNumSuccessors(); ++N)
        S.Targets[N] = C.Starts[Branch->getSuccessor(N)];
  return C;
}

} // namespace zgpu::execution::reference
