//===- ResourceAccess.cpp - How instructions find buffers and images ------===//

#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// The resource
//===----------------------------------------------------------------------===//

ResourceAccess getResourceAccess(ZGPUFastISel &S, const CallInst &Call, bool IsBindless,
                                 unsigned HeapOperand, unsigned NumberOperand) {
  ResourceAccess Resource;
  Resource.IsBindless = IsBindless;
  auto *Heap = dyn_cast<ConstantInt>(Call.getArgOperand(HeapOperand));
  assert(Heap && "Wrong operand for BaseID");
  const bool HasHeap = IsBindless && !Heap->isMinusOne();
  Resource.Heap = HasHeap ? uint32_t(Heap->getZExtValue()) : 0;

  const Value *Index = Call.getArgOperand(NumberOperand);
  if (auto *Number = dyn_cast<ConstantInt>(Index)) {
    Resource.Number = Number->getSExtValue();
    if (Resource.Number >= 0)
      materializeResourceIndex(S, Resource.Number, Resource.Reg);
    return Resource;
  }
  Resource.Reg = S.getRegForValue(Index);
  S.moveToGPR(Resource.Reg, S.getLegalVT(Index->getType()));
  Resource.IsUniform = isResourceIndexUniform(S, Call);
  return Resource;
}

void ResourceAccess::addNumber(InstrBuilder &MIB) const {
  if (isInRegister())
    MIB.addReg(Reg);
  else
    MIB.addImm(Number);
}

void ResourceAccess::addHeapAndMode(InstrBuilder &MIB) const {
  enum { NumberIsImmediate = 0, NumberIsUniform = 1, NumberVaries = 2, InHeap = 4 };
  const unsigned Mode = !isInRegister() ? NumberIsImmediate
                        : IsUniform     ? NumberIsUniform
                                        : NumberVaries;
  MIB.addImm(Heap).addImm(Mode | (IsBindless ? InHeap : 0));
}

//===----------------------------------------------------------------------===//
// The descriptor word
//===----------------------------------------------------------------------===//

BufferDescriptor::BufferDescriptor(const CallInst &Call)
    : Word(cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue()) {}

unsigned BufferDescriptor::getNumCoordinates() const {
  switch (getDimensions()) {
  case 2:
    return has(Array) ? 3 : 2;
  case 3:
  case 4:
    return 3;
  default:
    return has(Array) ? 2 : 1;
  }
}

unsigned getNumImageCoordinates(unsigned ImageType) {
  constexpr unsigned OneCoordinate = 1 << 1 | 1 << 3 | 1 << 4;
  constexpr unsigned TwoCoordinates = 1 << 2 | 1 << 5 | 1 << 6 | 1 << 8 | 1 << 10 | 1 << 15;
  if (ImageType < 1 || ImageType > 16)
    assert(0 && "Unknown ImageType");
  return OneCoordinate >> ImageType & 1 ? 1 : TwoCoordinates >> ImageType & 1 ? 2 : 3;
}

//===----------------------------------------------------------------------===//
// Opcodes and operands
//===----------------------------------------------------------------------===//

unsigned AccessOpcodes::get(const ResourceAccess &Resource, bool IsMultisampled) const {
  if (!IsMultisampled)
    return Resource.isInRegister() ? Reg : Immediate;
  assert(MultisampledReg && "invalid MSAA UAV opc");
  return Resource.isInRegister() ? MultisampledReg : MultisampledImmediate;
}

#define ACCESS(Name)                                                                               \
  { ZGPU::Name##Ai, ZGPU::Name##Ar, ZGPU::Name##AMi, ZGPU::Name##AMr }

const AccessOpcodes &getResourceLoad(DataKind Kind, bool IsHalf) {
  static constexpr AccessOpcodes Loads[][2] = {{ACCESS(FLDIB), ACCESS(HFLDIB)},
                                               {ACCESS(ILDIB), ACCESS(HILDIB)},
                                               {ACCESS(ULDIB), ACCESS(HULDIB)}};
  return Loads[unsigned(Kind)][IsHalf];
}

const AccessOpcodes &getResourceStore(DataKind Kind, bool IsHalf) {
  static constexpr AccessOpcodes Stores[][2] = {{ACCESS(FSTIB), ACCESS(HFSTIB)},
                                                {ACCESS(ISTIB), ACCESS(HISTIB)},
                                                {ACCESS(USTIB), ACCESS(HUSTIB)}};
  return Stores[unsigned(Kind)][IsHalf];
}

#undef ACCESS

TexelCoordinates getTexelCoordinates(ZGPUFastISel &S, const Value *V, unsigned Count) {
  EVT VT = S.getLegalVT(V->getType());
  TexelCoordinates At{getValueGroup(S, V), std::min(Count, getNumRegComponents(VT))};
  if (!isHalfPrecisionReg(S, At.First))
    return At;
  const unsigned Widen = VT.isFloatingPoint() ? HalfToFloat : SignExtendShort;
  Register Wide = S.createResultRegs(&ZGPU::FullRCRegClass, At.Count, ZGPURI::RegMustVec);
  for (unsigned I = 0; I != At.Count; ++I)
    S.buildInstr(ZGPU::CVTr, Wide + I, Register(At.First + I), Source::imm(Widen), 0);
  At.First = Wide;
  return At;
}

void addSources(InstrBuilder &MIB, Register First, unsigned Count, unsigned Places) {
  for (unsigned I = 0; I != Places; ++I)
    MIB.addReg(I < Count ? unsigned(First + I) : unsigned(ZGPU::HW_NULL0));
}

void addResults(InstrBuilder &MIB, Register First, unsigned Count, unsigned Places) {
  for (unsigned I = 0, Null = ZGPU::HW_NULL0; I != Places; ++I)
    if (I < Count)
      MIB.addDef(First + I);
    else
      MIB.addDef(Null++, RegState::Dead);
}

} // namespace zgpu
