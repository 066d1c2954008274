//===- Reference.h - An interpreter of IR -------------------------------===//
//
// Interprets the IR of a shader, so that a test needs no written result: those that
// say `?` are computed here. It shares nothing with the back end but the rounding of
// conversions. Values are rounded after each operation, as the IR is written, and
// denormal floats are zero.
//
// Each invocation runs until it ends or has to wait: at a barrier for its group, at a
// derivative for its neighbours.
//
//   ReferenceCode.cpp      a function becomes a list of steps, whose operands have places
//   ReferenceValues.cpp    operations that compute each element of a vector by itself
//   ReferenceCalls.cpp     intrinsics, and the memory that they find
//   Reference.cpp          invocations: control flow, accesses, calls
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_REFERENCE_H
#define ZGPU_TOOLS_EXECUTOR_REFERENCE_H

#include "Foundation/MathEmulation.h"
#include "Launch.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"

namespace zgpu::execution::reference {

// Numbers are 64 bits wide; those above the width of their type are 0.

inline uint64_t cut(uint64_t X, unsigned Bits) {
  return X & llvm::maskTrailingOnes<uint64_t>(Bits);
}
float flush(float X);
double toDouble(uint64_t X, unsigned Bits);
uint64_t fromDouble(double X, unsigned Bits, RoundingCode Rounding = RoundNearestEven);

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
  const llvm::Instruction *I = nullptr;
  unsigned Opcode = 0, Id = 0;
  Gpu Call = Gpu::None;
  IntegerFormula Integer = nullptr;
  FloatFormula Float = nullptr;
  llvm::Type *Scalar = nullptr;      ///< of the result
  unsigned Bits = 0, SourceBits = 0; ///< of an element of the result and of the first operand
  unsigned Count = 0;                ///< elements of the result
  int Result = 0;
  llvm::SmallVector<int, 4> Operands;
  unsigned Targets[2] = {};
};

struct Code {
  std::vector<Step> Steps;
  llvm::DenseMap<const llvm::BasicBlock *, unsigned> Starts;
  unsigned Size = 0;
};

struct Frame {
  const Code *C = nullptr;
  unsigned At = 0;
  const llvm::BasicBlock *Block = nullptr, *Previous = nullptr;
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
  std::map<const llvm::GlobalVariable *, std::map<unsigned, uint64_t>> Outputs;
};

struct Refused {
  std::string Why;
};

/// Where the spaces lie among addresses. Local memory begins at 0 in its own.
enum : uint64_t { RegionSize = 1 << 24, PrivateBase = 0x80000000, LocalBase = 0x70000000 };

class Interpreter {
public:
  Interpreter(const llvm::Module &M, const TestCase &Test, bool IsPrepared)
      : M(M), Layout(M.getDataLayout()), Test(Test), IsPrepared(IsPrepared) {}
  void run();
  TestValues getResult(const std::string &Place, bool IsFloat);

private:
  const Code &getCode(const llvm::Function &F);
  int getPlace(const llvm::Value *V, llvm::DenseMap<const llvm::Value *, int> &Places);
  void appendConstant(const llvm::Constant *C, std::vector<uint64_t> &Words);
  uint64_t getGlobalAddress(const llvm::GlobalVariable &G);
  void storeConstant(const llvm::Constant *C, uint8_t *To);
  static unsigned countElements(llvm::Type *T);
  static unsigned getMemberPlace(llvm::Type *T, llvm::ArrayRef<unsigned> Indices);

  void runGroup(const llvm::Function &F, llvm::ArrayRef<uint64_t> Arguments, unsigned NumLanes);
  void runInvocation(Invocation &L);
  void enter(Invocation &L, const llvm::Function &F, int Result);
  void copyStructures(Invocation &L, const llvm::Function &Callee);
  void jump(Frame &F, const llvm::BasicBlock *To, unsigned At);
  void load(Invocation &L, Frame &F, const Step &S);
  void store(Invocation &L, const Frame &F, const Step &S);
  uint64_t computeAddress(const Frame &F, const Step &S) const;
  void call(Invocation &L, Frame &F, const Step &S);
  void leave(Invocation &L, const Step &S);
  bool callIntrinsic(Invocation &L, Frame &F, const Step &S); ///< false: it waits
  void callLLVMIntrinsic(Invocation &L, Frame &F, const Step &S);
  void readTexels(Frame &F, const Step &S);
  void computeElement(Frame &F, const Step &S, unsigned N);
  void finishQuads();

  const uint64_t *get(const Frame &F, int Place) const {
    return Place >= 0 ? &F.Values[Place] : &Constants[~Place];
  }
  uint8_t *findBytes(Invocation &L, unsigned Space, uint64_t Address, unsigned Size);
  const TestImage &findTexture(unsigned Slot, unsigned Form);
  /// The number of the buffer or argument whose memory this one is.
  unsigned findFirst(unsigned Slot) const {
    auto Same = Test.SameBuffers.find(Slot);
    return Same == Test.SameBuffers.end() ? Slot : Same->second;
  }
  uint32_t *findBuffer(unsigned Slot, uint64_t First, unsigned Count);
  const llvm::GlobalVariable *getVariable(const Step &S) const {
    return llvm::cast<llvm::GlobalVariable>(S.I->getOperand(0)->stripPointerCasts());
  }

  const llvm::Module &M;
  const llvm::DataLayout &Layout;
  const TestCase &Test;
  /// For selection: as on the GPU, only the low bits of a shift's amount count.
  const bool IsPrepared;
  std::map<const llvm::Function *, Code> Functions;
  std::vector<uint64_t> Constants;
  std::map<unsigned, std::vector<uint8_t>> Regions; ///< of pointers and globals
  std::map<const llvm::GlobalVariable *, uint64_t> Globals;
  std::map<unsigned, std::vector<uint32_t>> Buffers;
  std::vector<uint8_t> Local;
  uint64_t LocalVariablesEnd = 1 << 15; ///< of the module, behind all places given as numbers
  std::vector<Invocation> Group;
  uint32_t Size[3] = {1, 1, 1}, Number[3] = {};
  std::map<std::string, TestValues> Outputs;
  uint64_t StepsLeft = 400000000;
};

} // namespace zgpu::execution::reference

#endif
