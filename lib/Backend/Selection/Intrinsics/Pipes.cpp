//===- Pipes.cpp - Packets between kernels --------------------------------===//
//
// A pipe is an argument of four registers: its address and its state. A kernel reserves
// packets, reads or writes them, and hands them over:
//
//   pipe.reserve(%pipe, %count, 1)  =>  PIPRw %id, %pipe, %count
//   pipe.commit(%id, 1)             =>  PIPCw %id
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

/// Registers of a pipe, and of what was reserved.
static constexpr unsigned PipeSize = 4;

static void notePipe(ZGPUFastISel &S) {
  S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncUsesPipes, 0);
}

/// The argument that the pipe is. Unoptimised code has stored it and loads it again.
static const Argument *findPipeArgument(const Value *Pipe) {
  if (auto *Call = dyn_cast<CallInst>(Pipe); Call && getIntrinsicID(Call))
    Pipe = Call->getArgOperand(0);
  Pipe = Pipe->stripPointerCasts();
  if (auto *Load = dyn_cast<LoadInst>(Pipe))
    Pipe = findArgumentStoredToAlloca(*Load);
  return dyn_cast_or_null<Argument>(Pipe);
}

bool ZGPUHandleGetPipeInfo(ZGPUFastISel &S, const CallInst &Call) {
  notePipe(S);
  const Argument *Pipe = findPipeArgument(Call.getArgOperand(0));
  assert(Pipe && "Arugment expected in get.pipe.info");
  ZGPUKernelArgInfo Record;
  const bool IsPlaced =
      S.MF->getInfo<ZGPUMachineFunctionInfo>()->getKernelArgInfo(Pipe->getArgNo(), Record) &&
      Record.regCount >= PipeSize;
  assert(IsPlaced && "pipe argument not lowered correctly");
  const Register Dst = S.getRegForValue(&Call);
  for (unsigned I = 0; I != PipeSize; ++I)
    S.emit(TargetOpcode::COPY, Dst + I).addReg(ZGPU::fromStableReg(Record.reg + I));
  return true;
}

bool ZGPUHandlePipeReserve(ZGPUFastISel &S, const CallInst &Call) {
  notePipe(S);
  auto *IsWrite = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  assert(IsWrite && "Const int expected in pipe.reserve");
  const Register Pipe = getValueGroup(S, Call.getArgOperand(0));
  const Register Count = getValueGroup(S, Call.getArgOperand(1));
  const Register Dst = S.getRegForValue(&Call);
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, PipeSize, 0);
  InstrBuilder MIB = S.emit(IsWrite->isZero() ? ZGPU::PIPRr : ZGPU::PIPRw);
  addResults(MIB, Dst, PipeSize);
  addSources(MIB, Pipe, PipeSize, PipeSize);
  MIB.addReg(Count).addImm(Mod::ComponentX);
  return true;
}

bool ZGPUHandlePipeCommit(ZGPUFastISel &S, const CallInst &Call) {
  notePipe(S);
  auto *IsWrite = cast<ConstantInt>(Call.getArgOperand(1));
  const Register ID = getValueGroup(S, Call.getArgOperand(0));
  InstrBuilder MIB = S.emit(IsWrite->isZero() ? ZGPU::PIPCr : ZGPU::PIPCw);
  addSources(MIB, ID, PipeSize, PipeSize);
  MIB.addImm(Mod::ComponentX);
  return true;
}

} // namespace zgpu
