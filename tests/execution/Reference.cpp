//===- Reference.cpp - What a module computes, taken from its IR ----------===//
//
// Interprets the IR of a shader, so that a test needs no written result: those that
// say `?` are computed here. It shares nothing with the back end but the rounding of
// conversions. Values are rounded after each operation, as the IR is written, and
// denormal floats are zero.
//
// Each invocation runs until it ends or has to wait: at a barrier for its group, at a
// derivative for its neighbours.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Context.h"
#include "Foundation/MathEmulation.h"
#include "Launch.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/SourceMgr.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

namespace {

enum class Gpu {
  None,
  Ignored,
  LocalId,
  GroupId,
  GlobalId,
  LocalSize,
  NumGroups,
  LinearId,
  Barrier,
  LoadBuffer,
  StoreBuffer,
  UpdateBuffer,
  LoadUniformRow,
  LoadUniformWord,
  ReadVariable,
  WriteVariable,
  Interpolate,
  Kill,
  DerivativeX,
  DerivativeY,
  MakeVector,
  Sample,
  Fetch,
  Gather,
  GetSize
};

using IntegerFormula = uint64_t (*)(uint64_t A, uint64_t B, uint64_t C);
using FloatFormula = double (*)(double A, double B, double C);

/// An instruction with the places of its values. Places below zero are constants.
struct Step {
  const Instruction *I = nullptr;
  unsigned Opcode = 0, Id = 0;
  Gpu Call = Gpu::None;
  IntegerFormula Integer = nullptr;
  FloatFormula Float = nullptr;
  Type *Scalar = nullptr;            ///< of the result
  unsigned Bits = 0, SourceBits = 0; ///< of an element of the result and of the first operand
  unsigned Count = 0;                ///< elements of the result
  int Result = 0;
  SmallVector<int, 4> Operands;
  unsigned Targets[2] = {};
};

struct Code {
  std::vector<Step> Steps;
  DenseMap<const BasicBlock *, unsigned> Starts;
  unsigned Size = 0;
};

struct Frame {
  const Code *C = nullptr;
  unsigned At = 0;
  const BasicBlock *Block = nullptr, *Previous = nullptr;
  std::vector<uint64_t> Values;
  int Result = 0; ///< in the caller
  size_t PrivateSize = 0;
};

struct Invocation {
  enum { Running, AtBarrier, InQuad, Ended } State = Running;
  std::vector<Frame> Stack;
  std::vector<uint8_t> Private;
  uint32_t Local[3] = {}, Linear = 0;
  bool IsKilled = false;
  std::map<const GlobalVariable *, std::map<unsigned, uint64_t>> Outputs;
};

struct Refused {
  std::string Why;
};

/// Where the spaces lie among addresses. Local memory begins at 0 in its own.
enum : uint64_t { RegionSize = 1 << 24, PrivateBase = 0x80000000, LocalBase = 0x70000000 };

class Interpreter {
public:
  Interpreter(const Module &M, const TestCase &Test, bool IsPrepared)
      : M(M), Layout(M.getDataLayout()), Test(Test), IsPrepared(IsPrepared) {}
  void run();
  TestValues getResult(const std::string &Place, bool IsFloat);

private:
  const Code &getCode(const Function &F);
  int getPlace(const Value *V, DenseMap<const Value *, int> &Places);
  void appendConstant(const Constant *C, std::vector<uint64_t> &Words);
  uint64_t getGlobalAddress(const GlobalVariable &G);
  void storeConstant(const Constant *C, uint8_t *To);
  static unsigned countElements(Type *T);
  static unsigned getMemberPlace(Type *T, ArrayRef<unsigned> Indices);

  void runGroup(const Function &F, ArrayRef<uint64_t> Arguments, unsigned NumLanes);
  void runInvocation(Invocation &L);
  void enter(Invocation &L, const Function &F, int Result);
  void copyStructures(Invocation &L, const Function &Callee);
  void jump(Frame &F, const BasicBlock *To, unsigned At);
  bool callIntrinsic(Invocation &L, Frame &F, const Step &S); ///< false: it waits
  void computeElement(Frame &F, const Step &S, unsigned N);
  void finishQuads();

  const uint64_t *get(const Frame &F, int Place) const {
    return Place >= 0 ? &F.Values[Place] : &Constants[~Place];
  }
  uint8_t *findBytes(Invocation &L, unsigned Space, uint64_t Address, unsigned Size);
  const TestImage &findTexture(unsigned Slot, unsigned Form);
  uint32_t *findBuffer(unsigned Slot, uint64_t First, unsigned Count);
  const GlobalVariable *getVariable(const Step &S) const {
    return cast<GlobalVariable>(S.I->getOperand(0)->stripPointerCasts());
  }

  const Module &M;
  const DataLayout &Layout;
  const TestCase &Test;
  const bool
      IsPrepared; ///< for selection: as on the GPU, only the low bits of a shift's amount count
  std::map<const Function *, Code> Functions;
  std::vector<uint64_t> Constants;
  std::map<unsigned, std::vector<uint8_t>> Regions; ///< of pointers and globals
  std::map<const GlobalVariable *, uint64_t> Globals;
  std::map<unsigned, std::vector<uint32_t>> Buffers;
  std::vector<uint8_t> Local;
  uint64_t LocalVariablesEnd = 1 << 15; ///< of the module, behind all places given as numbers
  std::vector<Invocation> Group;
  uint32_t Size[3] = {1, 1, 1}, Number[3] = {};
  std::map<std::string, TestValues> Outputs;
  uint64_t StepsLeft = 400000000;
};

} // namespace

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

static uint64_t cut(uint64_t X, unsigned Bits) { return X & maskTrailingOnes<uint64_t>(Bits); }

static float flush(float X) {
  return std::fpclassify(X) == FP_SUBNORMAL ? std::copysign(0.f, X) : X;
}

static double toDouble(uint64_t X, unsigned Bits) {
  return Bits == 16 ? halfBitsToFloat(X) : Bits == 32 ? flush(BitsToFloat(X)) : BitsToDouble(X);
}

static uint64_t fromDouble(double X, unsigned Bits, RoundingCode Rounding = RoundNearestEven) {
  if (Bits == 64)
    return DoubleToBits(X);
  if (Bits == 32)
    return FloatToBits(flush(float(X)));
  // A double that isn't a float keeps a last digit that says so: the half is rounded once.
  float Near = float(X);
  if (double(Near) != X && std::isfinite(Near)) {
    if (std::fabs(double(Near)) > std::fabs(X))
      Near = std::nextafter(Near, 0.f);
    Near = BitsToFloat(FloatToBits(Near) | 1);
  }
  return makeHalf(Rounding, Near).Bits;
}

//===----------------------------------------------------------------------===//
// From the module to steps
//===----------------------------------------------------------------------===//

unsigned Interpreter::countElements(Type *T) {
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
  uint64_t &Address = Globals[&G];
  if (Address || !G.hasInitializer())
    return Address;
  if (G.getAddressSpace() == 3) {
    Address = alignTo(LocalVariablesEnd, 16);
    LocalVariablesEnd = Address + Layout.getTypeAllocSize(G.getValueType());
    return Address;
  }
  const unsigned Region = 64 + Globals.size();
  Address = Region * RegionSize;
  std::vector<uint8_t> Bytes(Layout.getTypeAllocSize(G.getValueType()));
  storeConstant(G.getInitializer(), Bytes.data());
  Regions[Region] = std::move(Bytes);
  return Address;
}

/// Where the member of a structure or array begins, when all its elements stand in a row.
unsigned Interpreter::getMemberPlace(Type *T, ArrayRef<unsigned> Indices) {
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

static uint64_t low24(uint64_t X) { return X & 0xFFFFFF; }

static uint64_t getField(uint64_t Width, uint64_t First, uint64_t X) {
  if (Width + First > 32)
    throw Refused{"a bit field beyond the number"};
  return X >> First & maskTrailingOnes<uint64_t>(Width);
}

static IntegerFormula getIntegerFormula(StringRef Name) {
  using U = uint64_t;
  return StringSwitch<IntegerFormula>(Name)
      .Case("llvm.zgpu.umul24.i32", [](U A, U B, U) { return low24(A) * low24(B); })
      .Case("llvm.zgpu.umad24.i32", [](U A, U B, U C) { return low24(A) * low24(B) + C; })
      .Case("llvm.zgpu.ubfe.i32", [](U A, U B, U C) { return getField(A, B, C); })
      .Case("llvm.zgpu.ibfe.i32",
            [](U A, U B, U C) { return A ? U(SignExtend64(getField(A, B, C), A)) : 0; })
      .Default(nullptr);
}

static FloatFormula getFloatFormula(StringRef Name) {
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
        S.Id = Callee->getIntrinsicID();
        S.Call = getGpuCall(Callee->getName());
        S.Integer = getIntegerFormula(Callee->getName());
        S.Float = getFloatFormula(Callee->getName());
        if (Callee->getName().startswith("llvm.zgpu.mad.f"))
          S.Id = Intrinsic::fmuladd;
        if (Callee->isDeclaration() && !S.Id && S.Call == Gpu::None && !S.Integer && !S.Float)
          throw Refused{Callee->getName().str() + " isn't known"};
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
          if (isa<UndefValue>(V) && V->getType()->isSingleValueType() &&
              !V->getType()->isVectorTy() && !isa<PHINode>(I))
            throw Refused{"a result rests on an undefined value"};
          S.Operands.push_back(isa<BasicBlock>(V) ? 0 : getPlace(V, Places));
        }
      }
      C.Steps.push_back(std::move(S));
    }
  }
  for (Step &S : C.Steps)
    if (auto *Branch = dyn_cast<BranchInst>(S.I))
      for (unsigned N = 0; N < Branch->getNumSuccessors(); ++N)
        S.Targets[N] = C.Starts[Branch->getSuccessor(N)];
  return C;
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

uint8_t *Interpreter::findBytes(Invocation &L, unsigned Space, uint64_t Address, unsigned Bytes) {
  std::vector<uint8_t> *Region = nullptr;
  uint64_t Offset = Address;
  if (Space == 3) {
    Region = &Local;
  } else if (Address >= PrivateBase) {
    Region = &L.Private;
    Offset -= PrivateBase;
  } else if (Address >= LocalBase) {
    Region = &Local;
    Offset -= LocalBase;
  } else if (auto Found = Regions.find(Address / RegionSize); Found != Regions.end()) {
    Region = &Found->second;
    Offset %= RegionSize;
  }
  if (!Region || Offset + Bytes > Region->size())
    throw Refused{"an access to address " + std::to_string(Address) + " in space " +
                  std::to_string(Space) + " is outside of all memory"};
  return Region->data() + Offset;
}

uint32_t *Interpreter::findBuffer(unsigned Slot, uint64_t First, unsigned Count) {
  auto Found = Buffers.find(Slot);
  if (Found == Buffers.end() || First + Count > Found->second.size())
    throw Refused{"buffer " + std::to_string(Slot) + " has no element " + std::to_string(First)};
  return &Found->second[First];
}

const TestImage &Interpreter::findTexture(unsigned Slot, unsigned Form) {
  auto Found = Test.Textures.find(Slot);
  if (Found == Test.Textures.end() || Form != 32)
    throw Refused{"only plain two-dimensional textures are known"};
  return Found->second;
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

static bool compareIntegers(unsigned Test, uint64_t A, uint64_t B, unsigned Bits) {
  const int64_t SA = SignExtend64(A, Bits), SB = SignExtend64(B, Bits);
  switch (Test) {
  case CmpInst::ICMP_EQ:
    return A == B;
  case CmpInst::ICMP_NE:
    return A != B;
  case CmpInst::ICMP_UGT:
    return A > B;
  case CmpInst::ICMP_UGE:
    return A >= B;
  case CmpInst::ICMP_ULT:
    return A < B;
  case CmpInst::ICMP_ULE:
    return A <= B;
  case CmpInst::ICMP_SGT:
    return SA > SB;
  case CmpInst::ICMP_SGE:
    return SA >= SB;
  case CmpInst::ICMP_SLT:
    return SA < SB;
  default:
    return SA <= SB;
  }
}

/// The bits of a comparison of floats stand for equal, greater, less and unordered.
static bool compareFloats(unsigned Test, double A, double B) {
  const unsigned Case = std::isnan(A) || std::isnan(B) ? 8 : A == B ? 1 : A > B ? 2 : 4;
  return Test & Case;
}

static uint64_t convertToInteger(double X, unsigned Bits, bool IsSigned) {
  if (std::isnan(X))
    return 0;
  const double Least = IsSigned ? -std::ldexp(1, Bits - 1) : 0;
  const double End = std::ldexp(1, IsSigned ? Bits - 1 : Bits);
  X = std::trunc(X);
  if (X <= Least)
    return cut(IsSigned ? uint64_t(1) << (Bits - 1) : 0, Bits);
  if (X >= End)
    return IsSigned ? maskTrailingOnes<uint64_t>(Bits - 1) : maskTrailingOnes<uint64_t>(Bits);
  return cut(IsSigned ? uint64_t(int64_t(X)) : uint64_t(X), Bits);
}

/// An integer as a float or a half.
static uint64_t convertToFloat(uint64_t Magnitude, bool IsNegative, unsigned Bits,
                               RoundingCode Rounding) {
  // A double takes 53 digits. The last one says whether there are more, so that it is rounded once.
  const unsigned Length = 64 - countLeadingZeros(Magnitude), Extra = Length > 53 ? Length - 53 : 0;
  const uint64_t Lost = Magnitude & maskTrailingOnes<uint64_t>(Extra);
  Magnitude = (Magnitude - Lost) | uint64_t(Lost != 0) << Extra;
  return fromDouble(IsNegative ? -double(Magnitude) : double(Magnitude), Bits, Rounding);
}

void Interpreter::computeElement(Frame &F, const Step &S, unsigned N) {
  auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand])[N]; };
  const unsigned Bits = S.Bits;
  uint64_t &Out = F.Values[S.Result + N];
  const uint64_t A = Get(0), B = S.Operands.size() > 1 ? Get(1) : 0;
  const int64_t SA = S.SourceBits ? SignExtend64(A, S.SourceBits) : 0;
  const int64_t SB = S.SourceBits ? SignExtend64(B, S.SourceBits) : 0;
  auto FA = [&] { return toDouble(A, S.SourceBits); };
  auto FB = [&] { return toDouble(B, S.SourceBits); };
  auto Divide = [&](auto X, auto Y, bool IsRest) -> uint64_t {
    if (!Y)
      throw Refused{"a division by zero"};
    if (Y == decltype(Y)(-1))
      return IsRest ? (std::is_signed_v<decltype(Y)> ? 0 : X % Y)
                    : (std::is_signed_v<decltype(Y)> ? uint64_t(0) - uint64_t(X) : uint64_t(X / Y));
    return IsRest ? X % Y : X / Y;
  };
  auto Shift = [&](auto Result) {
    if (B >= Bits && !IsPrepared)
      throw Refused{"a shift by more bits than there are"};
    return uint64_t(Result);
  };
  // Outside kernels, words lose bits toward zero when they become halves.
  auto GetRounding = [&] {
    return Bits == 16 && S.SourceBits > 16 && Test.Kernel.empty() ? RoundTowardZero
                                                                  : RoundNearestEven;
  };
  switch (S.Opcode) {
  case Instruction::Add:
    Out = cut(A + B, Bits);
    return;
  case Instruction::Sub:
    Out = cut(A - B, Bits);
    return;
  case Instruction::Mul:
    Out = cut(A * B, Bits);
    return;
  case Instruction::And:
    Out = A & B;
    return;
  case Instruction::Or:
    Out = A | B;
    return;
  case Instruction::Xor:
    Out = A ^ B;
    return;
  case Instruction::Shl:
    Out = cut(Shift(A << B % Bits), Bits);
    return;
  case Instruction::LShr:
    Out = Shift(A >> B % Bits);
    return;
  case Instruction::AShr:
    Out = cut(Shift(SA >> B % Bits), Bits);
    return;
  case Instruction::UDiv:
    Out = Divide(A, B, false);
    return;
  case Instruction::URem:
    Out = Divide(A, B, true);
    return;
  case Instruction::SDiv:
    Out = cut(Divide(SA, SB, false), Bits);
    return;
  case Instruction::SRem:
    Out = cut(Divide(SA, SB, true), Bits);
    return;
  case Instruction::ICmp:
    Out = compareIntegers(cast<CmpInst>(S.I)->getPredicate(), A, B, S.SourceBits);
    return;
  case Instruction::FCmp:
    Out = compareFloats(cast<CmpInst>(S.I)->getPredicate(), FA(), FB());
    return;
  case Instruction::FAdd:
    Out = fromDouble(FA() + FB(), Bits);
    return;
  case Instruction::FSub:
    Out = fromDouble(FA() - FB(), Bits);
    return;
  case Instruction::FMul:
    Out = fromDouble(FA() * FB(), Bits);
    return;
  case Instruction::FDiv:
    Out = fromDouble(FA() / FB(), Bits, Bits == 16 ? RoundTowardZero : RoundNearestEven);
    return;
  case Instruction::FNeg:
    Out = A ^ uint64_t(1) << (Bits - 1);
    return;
  case Instruction::Trunc:
    Out = cut(A, Bits);
    return;
  case Instruction::ZExt:
    Out = A;
    return;
  case Instruction::SExt:
    Out = cut(SA, Bits);
    return;
  case Instruction::FPExt:
    Out = fromDouble(FA(), Bits);
    return;
  case Instruction::FPTrunc:
    Out = fromDouble(FA(), Bits, RoundTowardZero);
    return;
  case Instruction::FPToSI:
    Out = convertToInteger(FA(), Bits, true);
    return;
  case Instruction::FPToUI:
    Out = convertToInteger(FA(), Bits, false);
    return;
  case Instruction::UIToFP:
    Out = convertToFloat(A, false, Bits, GetRounding());
    return;
  case Instruction::SIToFP:
    Out = convertToFloat(SA < 0 ? -uint64_t(SA) : SA, SA < 0, Bits, GetRounding());
    return;
  case Instruction::PtrToInt:
  case Instruction::IntToPtr:
  case Instruction::Freeze:
    Out = cut(A, Bits);
    return;
  case Instruction::Call:
    break;
  default:
    throw Refused{std::string(S.I->getOpcodeName()) + " isn't known"};
  }

  const uint64_t C = S.Operands.size() > 2 ? Get(2) : 0;
  const uint64_t Most = maskTrailingOnes<uint64_t>(Bits);
  const int64_t MostSigned = Most >> 1, LeastSigned = -MostSigned - 1;
  auto Clamp = [&](__int128 X) {
    return cut(X > MostSigned ? MostSigned : X < LeastSigned ? LeastSigned : int64_t(X), Bits);
  };
  if (S.Integer) {
    Out = cut(S.Integer(A, B, C), Bits);
    return;
  }
  if (S.Float) {
    Out = fromDouble(S.Float(FA(), FB(), toDouble(C, Bits)), Bits);
    return;
  }
  switch (S.Id) {
  case Intrinsic::smax:
    Out = SA > SB ? A : B;
    return;
  case Intrinsic::smin:
    Out = SA < SB ? A : B;
    return;
  case Intrinsic::umax:
    Out = std::max(A, B);
    return;
  case Intrinsic::umin:
    Out = std::min(A, B);
    return;
  case Intrinsic::abs:
    Out = cut(SA < 0 ? -uint64_t(SA) : SA, Bits);
    return;
  case Intrinsic::uadd_sat:
    Out = (unsigned __int128)A + B > Most ? Most : A + B;
    return;
  case Intrinsic::usub_sat:
    Out = A < B ? 0 : A - B;
    return;
  case Intrinsic::sadd_sat:
    Out = Clamp((__int128)SA + SB);
    return;
  case Intrinsic::ssub_sat:
    Out = Clamp((__int128)SA - SB);
    return;
  case Intrinsic::ushl_sat:
    Out = (unsigned __int128)A << B > Most ? Most : A << B;
    return;
  case Intrinsic::sshl_sat:
    Out = Clamp((__int128)SA * ((__int128)1 << B));
    return;
  case Intrinsic::fptosi_sat:
  case Intrinsic::fptoui_sat:
    Out = convertToInteger(FA(), Bits, S.Id == Intrinsic::fptosi_sat);
    return;
  case Intrinsic::ctpop:
    Out = countPopulation(A);
    return;
  case Intrinsic::bitreverse:
    Out = reverseBits(A) >> (64 - Bits);
    return;
  case Intrinsic::bswap:
    Out = ByteSwap_64(A) >> (64 - Bits);
    return;
  case Intrinsic::ctlz:
    Out = countLeadingZeros(A) - (64 - Bits);
    return;
  case Intrinsic::cttz:
    Out = std::min<unsigned>(countTrailingZeros(A), Bits);
    return;
  case Intrinsic::fshl:
  case Intrinsic::fshr: {
    const unsigned Distance = C % Bits;
    const unsigned __int128 Both = (unsigned __int128)A << Bits | B;
    Out = cut(S.Id == Intrinsic::fshl ? uint64_t(Both >> (Bits - Distance))
                                      : uint64_t(Both >> Distance),
              Bits);
    return;
  }
  case Intrinsic::minnum:
    Out = fromDouble(std::fmin(FA(), FB()), Bits);
    return;
  case Intrinsic::maxnum:
    Out = fromDouble(std::fmax(FA(), FB()), Bits);
    return;
  case Intrinsic::fabs:
    Out = A & Most >> 1;
    return;
  case Intrinsic::floor:
    Out = fromDouble(std::floor(FA()), Bits);
    return;
  case Intrinsic::ceil:
    Out = fromDouble(std::ceil(FA()), Bits);
    return;
  case Intrinsic::trunc:
    Out = fromDouble(std::trunc(FA()), Bits);
    return;
  case Intrinsic::rint:
  case Intrinsic::nearbyint:
  case Intrinsic::roundeven:
    Out = fromDouble(std::nearbyint(FA()), Bits);
    return;
  case Intrinsic::sqrt:
    Out = fromDouble(std::sqrt(FA()), Bits);
    return;
  case Intrinsic::copysign:
    Out = (A & Most >> 1) | (B & ~(Most >> 1) & Most);
    return;
  case Intrinsic::fmuladd:
    Out = fromDouble(toDouble(fromDouble(FA() * FB(), Bits), Bits) + toDouble(C, Bits), Bits);
    return;
  case Intrinsic::fma:
    Out = Bits == 32 ? FloatToBits(flush(std::fma(float(FA()), float(FB()), flush(BitsToFloat(C)))))
                     : fromDouble(std::fma(FA(), FB(), toDouble(C, Bits)), Bits);
    return;
  default:
    throw Refused{cast<CallInst>(S.I)->getCalledFunction()->getName().str() + " isn't known"};
  }
}

bool Interpreter::callIntrinsic(Invocation &L, Frame &F, const Step &S) {
  uint64_t *Out = F.Values.data() + S.Result;
  auto Get = [&](unsigned Operand, unsigned Element = 0) {
    return get(F, S.Operands[Operand])[Element];
  };
  auto Count = [&](unsigned Operand) { return countElements(S.I->getOperand(Operand)->getType()); };
  switch (S.Call) {
  case Gpu::Ignored:
    return true;
  case Gpu::LocalId:
    *Out = L.Local[Get(0) % 3];
    return true;
  case Gpu::GroupId:
    *Out = Number[Get(0) % 3];
    return true;
  case Gpu::GlobalId:
    *Out = Number[Get(0) % 3] * Size[Get(0) % 3] + L.Local[Get(0) % 3];
    return true;
  case Gpu::LocalSize:
    *Out = Size[Get(0) % 3];
    return true;
  case Gpu::NumGroups:
    *Out = Test.Groups[Get(0) % 3];
    return true;
  case Gpu::LinearId:
    *Out = L.Linear;
    return true;
  case Gpu::Barrier:
    L.State = Invocation::AtBarrier;
    return false;
  case Gpu::DerivativeX:
  case Gpu::DerivativeY:
    L.State = Invocation::InQuad;
    return false;
  case Gpu::LoadBuffer: {
    const uint32_t *From = findBuffer(Get(2), Get(3), S.Count);
    std::copy(From, From + S.Count, Out);
    return true;
  }
  case Gpu::StoreBuffer: {
    uint32_t *To = findBuffer(Get(2), Get(3), Count(4));
    if (!L.IsKilled)
      for (unsigned N = 0; N < Count(4); ++N)
        To[N] = Get(4, N);
    return true;
  }
  case Gpu::UpdateBuffer: {
    constexpr unsigned Signed = 64;
    uint32_t *At = findBuffer(Get(2), Get(4), 1);
    const uint32_t Old = *At, X = Get(5);
    const bool IsBelow = Get(0) & Signed ? int32_t(X) < int32_t(Old) : X < Old;
    *Out = Old;
    if (L.IsKilled)
      return true;
    switch (Get(3)) {
    case 1:
      *At = Old + 1;
      return true;
    case 2:
      *At = Old - 1;
      return true;
    case 3:
      *At = Old + X;
      return true;
    case 5:
      *At = X;
      return true;
    case 6:
      *At = Old == Get(6) ? X : Old;
      return true;
    case 7:
      *At = Old & X;
      return true;
    case 8:
      *At = Old | X;
      return true;
    case 9:
      *At = Old ^ X;
      return true;
    case 10:
      *At = IsBelow ? X : Old;
      return true;
    case 11:
      *At = IsBelow ? Old : X;
      return true;
    }
    throw Refused{"this atomic operation isn't known"};
  }
  case Gpu::LoadUniformRow:
  case Gpu::LoadUniformWord: {
    auto Block = Test.Uniforms.find(Get(2));
    if (Block == Test.Uniforms.end())
      throw Refused{"there is no uniform block " + std::to_string(Get(2))};
    const uint64_t First = Get(3) * (S.Call == Gpu::LoadUniformRow ? 4 : 1);
    for (unsigned N = 0; N < S.Count; ++N)
      Out[N] = First + N < Block->second.size() ? Block->second[First + N].Bits : 0;
    return true;
  }
  case Gpu::ReadVariable: {
    auto Input = Test.Inputs.find(getVariable(S)->getName().str());
    const unsigned Width = countElements(getVariable(S)->getValueType());
    if (getVariable(S)->isConstant()) {
      std::copy_n(get(F, S.Operands[0]) + Get(1), S.Count, Out);
      return true;
    }
    for (unsigned N = 0; N < S.Count; ++N) {
      const size_t From = L.Linear * Width + Get(1) + N;
      Out[N] = Input == Test.Inputs.end() || From >= Input->second.size() ? 0
               : S.Scalar->isHalfTy() ? fromDouble(BitsToFloat(Input->second[From].Bits), 16)
                                      : cut(Input->second[From].Bits, S.Bits);
    }
    return true;
  }
  case Gpu::WriteVariable:
    for (unsigned N = 0; N < Get(3); ++N)
      L.Outputs[getVariable(S)][Get(2) + N] = Get(1, N);
    return true;
  case Gpu::Interpolate:
    *Out = Get(1);
    return true;
  case Gpu::Kill:
    L.IsKilled |= Get(0);
    return true;
  case Gpu::MakeVector:
    for (unsigned N = 0; N < S.Count; ++N)
      Out[N] = Get(N);
    return true;
  case Gpu::Sample:
  case Gpu::Fetch:
  case Gpu::Gather: {
    constexpr unsigned HasOffsets = 1 << 9, ComparesDepth = 1 << 11;
    const TestImage &Image = findTexture(Get(3), Get(0) & ~(HasOffsets | ComparesDepth));
    const int MoveX = Get(0) & HasOffsets ? int32_t(Get(6)) : 0;
    const int MoveY = Get(0) & HasOffsets ? int32_t(Get(6, 1)) : 0;
    auto ReadTexel = [&](double X, double Y, unsigned Component) {
      X += MoveX;
      Y += MoveY;
      if (X < 0 || Y < 0 || X >= Image.Width || Y >= Image.Height)
        throw Refused{"there is no such texel"};
      const size_t Texel = size_t(Y) * Image.Width + size_t(X);
      const float Value = BitsToFloat(Image.Values[Texel * 4 + Component].Bits);
      if (Get(0) & ComparesDepth)
        return fromDouble(BitsToFloat(Get(5, 2)) <= Value, S.Bits);
      return fromDouble(Value, S.Bits, RoundTowardZero);
    };
    if (S.Call == Gpu::Fetch) {
      for (unsigned N = 0; N < S.Count; ++N)
        Out[N] = ReadTexel(int32_t(Get(5)), int32_t(Get(5, 1)), N);
      return true;
    }
    const float X = BitsToFloat(Get(5)) * Image.Width, Y = BitsToFloat(Get(5, 1)) * Image.Height;
    for (unsigned N = 0; N < S.Count; ++N)
      Out[N] = S.Call == Gpu::Sample ? ReadTexel(std::floor(X), std::floor(Y), N)
                                     : ReadTexel(std::floor(X - 0.5f) + (N == 1 || N == 2),
                                                 std::floor(Y - 0.5f) + (N < 2), Get(4));
    return true;
  }
  case Gpu::GetSize: {
    const TestImage &Image = findTexture(Get(2), 32);
    Out[0] = Image.Width;
    if (S.Count > 1)
      Out[1] = Image.Height;
    return true;
  }
  default:
    break;
  }

  switch (S.Id) {
  case Intrinsic::lifetime_start:
  case Intrinsic::lifetime_end:
  case Intrinsic::assume:
  case Intrinsic::dbg_value:
  case Intrinsic::dbg_declare:
    return true;
  case Intrinsic::sadd_with_overflow:
  case Intrinsic::smul_with_overflow:
  case Intrinsic::ssub_with_overflow:
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::umul_with_overflow:
  case Intrinsic::usub_with_overflow: {
    const APInt A(S.SourceBits, Get(0)), B(S.SourceBits, Get(1));
    bool Overflows;
    const APInt Result = S.Id == Intrinsic::sadd_with_overflow   ? A.sadd_ov(B, Overflows)
                         : S.Id == Intrinsic::smul_with_overflow ? A.smul_ov(B, Overflows)
                         : S.Id == Intrinsic::ssub_with_overflow ? A.ssub_ov(B, Overflows)
                         : S.Id == Intrinsic::uadd_with_overflow ? A.uadd_ov(B, Overflows)
                         : S.Id == Intrinsic::umul_with_overflow ? A.umul_ov(B, Overflows)
                                                                 : A.usub_ov(B, Overflows);
    Out[0] = Result.getZExtValue();
    Out[1] = Overflows;
    return true;
  }
  case Intrinsic::memset:
  case Intrinsic::memcpy:
  case Intrinsic::memmove: {
    const unsigned Bytes = Get(2);
    if (!Bytes)
      return true;
    uint8_t *To =
        findBytes(L, S.I->getOperand(0)->getType()->getPointerAddressSpace(), Get(0), Bytes);
    if (S.Id == Intrinsic::memset)
      memset(To, Get(1), Bytes);
    else
      memmove(To,
              findBytes(L, S.I->getOperand(1)->getType()->getPointerAddressSpace(), Get(1), Bytes),
              Bytes);
    return true;
  }
  }
  for (unsigned N = 0; N < S.Count; ++N)
    computeElement(F, S, N);
  return true;
}

//===----------------------------------------------------------------------===//
// Invocations
//===----------------------------------------------------------------------===//

void Interpreter::enter(Invocation &L, const Function &F, int Result) {
  if (L.Stack.size() > 64)
    throw Refused{"calls go too deep"};
  Frame New;
  New.C = &getCode(F);
  New.Block = &F.getEntryBlock();
  New.Values.resize(New.C->Size + 1);
  New.Result = Result;
  New.PrivateSize = L.Private.size();
  L.Stack.push_back(std::move(New));
}

/// A callee owns what it gets by value.
void Interpreter::copyStructures(Invocation &L, const Function &Callee) {
  uint64_t *Address = L.Stack.back().Values.data();
  for (const Argument &A : Callee.args()) {
    if (A.hasByValAttr()) {
      const uint64_t Bytes = Layout.getTypeAllocSize(A.getParamByValType());
      const uint64_t Place = alignTo(L.Private.size(), 16);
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
  F.Previous = F.Block;
  F.Block = To;
  F.At = At;
  SmallVector<uint64_t, 64> New;
  unsigned End = At;
  for (; F.C->Steps[End].Opcode == Instruction::PHI; ++End) {
    const Step &S = F.C->Steps[End];
    const uint64_t *From = get(F, S.Operands[cast<PHINode>(S.I)->getBasicBlockIndex(F.Previous)]);
    New.append(From, From + S.Count);
  }
  const uint64_t *Next = New.data();
  for (; F.At < End; ++F.At) {
    const Step &S = F.C->Steps[F.At];
    std::copy(Next, Next + S.Count, &F.Values[S.Result]);
    Next += S.Count;
  }
}

void Interpreter::runInvocation(Invocation &L) {
  while (L.State == Invocation::Running) {
    Frame &F = L.Stack.back();
    const Step &S = F.C->Steps[F.At++];
    if (!--StepsLeft)
      throw Refused{"the program doesn't end"};
    uint64_t *Out = F.Values.data() + S.Result;
    auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand]); };
    switch (S.Opcode) {
    case Instruction::Br: {
      auto *Branch = cast<BranchInst>(S.I);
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
    case Instruction::Ret: {
      if (L.Stack.size() == 1) {
        L.State = Invocation::Ended;
        break;
      }
      const Frame Done = std::move(F);
      L.Stack.pop_back();
      L.Private.resize(Done.PrivateSize);
      if (!S.Operands.empty()) {
        const uint64_t *From = get(Done, S.Operands[0]);
        std::copy(From, From + countElements(S.I->getOperand(0)->getType()),
                  L.Stack.back().Values.data() + Done.Result);
      }
      break;
    }
    case Instruction::Alloca: {
      const uint64_t Bytes = Layout.getTypeAllocSize(cast<AllocaInst>(S.I)->getAllocatedType());
      *Out = PrivateBase + alignTo(L.Private.size(), 16);
      L.Private.resize(alignTo(L.Private.size(), 16) + Bytes * *Get(0), 0xCD);
      break;
    }
    case Instruction::Load: {
      const unsigned Bytes = divideCeil(S.Bits, 8);
      const uint8_t *From = findBytes(L, S.I->getOperand(0)->getType()->getPointerAddressSpace(),
                                      *Get(0), Bytes * S.Count);
      for (unsigned N = 0; N < S.Count; ++N) {
        Out[N] = 0;
        memcpy(&Out[N], From + N * Bytes, Bytes);
        Out[N] = cut(Out[N], S.Bits);
      }
      break;
    }
    case Instruction::Store: {
      const unsigned Bytes = divideCeil(S.SourceBits, 8);
      const unsigned Count = countElements(S.I->getOperand(0)->getType());
      uint8_t *To = findBytes(L, S.I->getOperand(1)->getType()->getPointerAddressSpace(), *Get(1),
                              Bytes * Count);
      if (!L.IsKilled || *Get(1) >= PrivateBase)
        for (unsigned N = 0; N < Count; ++N)
          memcpy(To + N * Bytes, Get(0) + N, Bytes);
      break;
    }
    case Instruction::AtomicRMW: {
      auto *Update = cast<AtomicRMWInst>(S.I);
      uint8_t *At = findBytes(L, Update->getPointerAddressSpace(), *Get(0), S.Bits / 8);
      uint64_t Old = 0, X = *Get(1), New;
      memcpy(&Old, At, S.Bits / 8);
      const bool IsBelow = SignExtend64(Old, S.Bits) < SignExtend64(X, S.Bits);
      switch (Update->getOperation()) {
      case AtomicRMWInst::Add:
        New = Old + X;
        break;
      case AtomicRMWInst::Sub:
        New = Old - X;
        break;
      case AtomicRMWInst::And:
        New = Old & X;
        break;
      case AtomicRMWInst::Nand:
        New = ~(Old & X);
        break;
      case AtomicRMWInst::Or:
        New = Old | X;
        break;
      case AtomicRMWInst::Xor:
        New = Old ^ X;
        break;
      case AtomicRMWInst::Xchg:
        New = X;
        break;
      case AtomicRMWInst::UMax:
        New = std::max(Old, X);
        break;
      case AtomicRMWInst::UMin:
        New = std::min(Old, X);
        break;
      case AtomicRMWInst::Max:
        New = IsBelow ? X : Old;
        break;
      case AtomicRMWInst::Min:
        New = IsBelow ? Old : X;
        break;
      case AtomicRMWInst::FAdd:
        New = fromDouble(toDouble(Old, S.Bits) + toDouble(X, S.Bits), S.Bits);
        break;
      case AtomicRMWInst::FSub:
        New = fromDouble(toDouble(Old, S.Bits) - toDouble(X, S.Bits), S.Bits);
        break;
      default:
        throw Refused{"this atomic operation isn't known"};
      }
      memcpy(At, &New, S.Bits / 8);
      *Out = Old;
      break;
    }
    case Instruction::Fence:
      break;
    case Instruction::GetElementPtr: {
      auto *Address = cast<GEPOperator>(S.I);
      int64_t Sum = *Get(0);
      unsigned N = 1;
      for (auto I = gep_type_begin(Address), E = gep_type_end(Address); I != E; ++I, ++N) {
        if (StructType *Struct = I.getStructTypeOrNull())
          Sum += Layout.getStructLayout(Struct)->getElementOffset(*Get(N));
        else
          Sum += SignExtend64(*Get(N), I.getOperand()->getType()->getIntegerBitWidth()) *
                 int64_t(Layout.getTypeAllocSize(I.getIndexedType()));
      }
      *Out = cut(Sum, S.Bits);
      break;
    }
    case Instruction::AddrSpaceCast: {
      const unsigned From = S.I->getOperand(0)->getType()->getPointerAddressSpace(),
                     To = S.I->getType()->getPointerAddressSpace();
      const uint64_t Address = *Get(0) + (From == 3 ? LocalBase : 0);
      const bool IsPrivate = Address >= PrivateBase, IsLocal = !IsPrivate && Address >= LocalBase;
      // What lies in another space becomes the null pointer.
      if (To == 3)
        *Out = IsLocal ? Address - LocalBase : 0xFFFFFFFF;
      else if (To == 0)
        *Out = IsPrivate ? Address : 0xFFFFFFFF;
      else
        *Out = To == 1 && (IsPrivate || IsLocal) ? 0 : Address;
      break;
    }
    case Instruction::BitCast: {
      // Elements are put together and taken apart again by their bits.
      const unsigned SourceCount = countElements(S.I->getOperand(0)->getType());
      const uint64_t *From = Get(0);
      if (SourceCount == S.Count) {
        std::copy(From, From + S.Count, Out);
        break;
      }
      for (unsigned N = 0; N < S.Count; ++N) {
        Out[N] = 0;
        for (unsigned Bit = 0; Bit < S.Bits; ++Bit) {
          const unsigned At = N * S.Bits + Bit;
          Out[N] |= (From[At / S.SourceBits] >> At % S.SourceBits & 1) << Bit;
        }
      }
      break;
    }
    case Instruction::Select: {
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
      for (unsigned N = 0; N < S.Count; ++N)
        Out[N] = Mask[N] < 0                 ? 0
                 : unsigned(Mask[N]) < Width ? Get(0)[Mask[N]]
                                             : Get(1)[Mask[N] - Width];
      break;
    }
    case Instruction::ExtractValue: {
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
    case Instruction::Call: {
      const Function *Callee = cast<CallInst>(S.I)->getCalledFunction();
      if (Callee->isDeclaration()) {
        callIntrinsic(L, F, S);
        break;
      }
      const Frame *Caller = &F;
      std::vector<uint64_t> Arguments;
      for (unsigned N = 0; N < Callee->arg_size(); ++N) {
        const uint64_t *From = get(*Caller, S.Operands[N]);
        Arguments.insert(Arguments.end(), From, From + countElements(Callee->getArg(N)->getType()));
      }
      enter(L, *Callee, S.Result);
      llvm::copy(Arguments, L.Stack.back().Values.begin());
      copyStructures(L, *Callee);
      break;
    }
    default:
      for (unsigned N = 0; N < S.Count; ++N)
        computeElement(F, S, N);
    }
  }
}

/// Four neighbours that all wait for a derivative get it.
void Interpreter::finishQuads() {
  for (size_t First = 0; First + 4 <= Group.size(); First += 4) {
    Invocation *Quad = &Group[First];
    if (!std::all_of(Quad, Quad + 4, [&](Invocation &L) {
          return L.State == Invocation::InQuad && L.Stack.back().At == Quad->Stack.back().At;
        }))
      continue;
    const Step &S = Quad->Stack.back().C->Steps[Quad->Stack.back().At - 1];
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

void Interpreter::runGroup(const Function &F, ArrayRef<uint64_t> Arguments, unsigned NumLanes) {
  Local.assign(1 << 16, 0xCD);
  Group.clear();
  Group.resize(NumLanes);
  for (unsigned N = 0; N < NumLanes; ++N) {
    Invocation &L = Group[N];
    L.Linear = N;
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
    if (any_of(Group, [](Invocation &L) { return L.State == Invocation::Running; }))
      continue;
    bool IsWaiting = false;
    for (Invocation &L : Group) {
      if (L.State == Invocation::InQuad)
        throw Refused{"a derivative that not all neighbours compute"};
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
    if (auto Pointer = Test.Pointers.find(N); Pointer != Test.Pointers.end()) {
      std::vector<uint8_t> &Bytes = Regions[N + 1];
      Bytes.resize(Pointer->second.size() * 4);
      for (size_t I = 0; I < Pointer->second.size(); ++I)
        memcpy(&Bytes[I * 4], &Pointer->second[I].Bits, 4);
      Arguments.push_back((N + 1) * RegionSize);
    } else if (auto Value = Test.Arguments.find(N); Value != Test.Arguments.end()) {
      const unsigned Bits = Entry->getArg(N)->getType()->getPrimitiveSizeInBits();
      Arguments.push_back(Value->second[0].Bits & maskTrailingOnes<uint64_t>(std::min(Bits, 64u)));
    } else {
      throw Refused{"argument " + std::to_string(N) + " has no value"};
    }
  }
  bool IsCompute = !Test.Kernel.empty();
  for (const Function &F : M)
    if (F.getName() == "llvm.opencl.reqd.work.group.size" && !F.use_empty()) {
      IsCompute = true;
      for (unsigned N = 0; N < 3; ++N)
        Size[N] =
            cast<ConstantInt>(cast<CallInst>(*F.user_begin())->getArgOperand(N))->getZExtValue();
    }
  if (IsCompute) {
    for (Number[2] = 0; Number[2] < Test.Groups[2]; ++Number[2])
      for (Number[1] = 0; Number[1] < Test.Groups[1]; ++Number[1])
        for (Number[0] = 0; Number[0] < Test.Groups[0]; ++Number[0])
          runGroup(*Entry, Arguments, Size[0] * Size[1] * Size[2]);
    return;
  }

  unsigned NumLanes = 1;
  for (auto &[Name, Values] : Test.Inputs)
    if (const GlobalVariable *Input = M.getNamedGlobal(Name))
      NumLanes = Values.size() / countElements(Input->getValueType());
  Size[0] = NumLanes;
  runGroup(*Entry, {}, NumLanes);
  for (const Invocation &L : Group)
    for (auto &[Variable, Components] : L.Outputs) {
      TestValues &Values = Outputs[Variable->getName().str()];
      if (L.IsKilled) {
        Values.push_back({0, false, true});
        continue;
      }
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
  if (StringRef(Place).getAsInteger(10, Slot))
    return Outputs[Place];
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

std::string computeResults(StringRef Source, StringRef File, TestCase &Test, bool IsAll) {
  auto IsOpen = [&](auto &Result) { return IsAll || Result.second[0].IsOpen; };
  if (none_of(Test.Results, IsOpen))
    return "";
  LLVMContext Context;
  SMDiagnostic Finding;
  std::unique_ptr<Module> M = parseAssembly(MemoryBufferRef(Source, File), Finding, Context);
  if (!M)
    return Finding.getMessage().str();
  try {
    Interpreter I(*M, Test, IsAll);
    I.run();
    for (auto &Result : Test.Results)
      if (IsOpen(Result))
        Result.second = I.getResult(Result.first, Result.second[0].IsFloat);
  } catch (const Refused &R) {
    return R.Why;
  }
  return "";
}

} // namespace zgpu::execution
