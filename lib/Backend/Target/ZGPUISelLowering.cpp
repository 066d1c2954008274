//===- ZGPUISelLowering.cpp - Types, immediates and calling conventions ---===//

#include "Backend/Target/ZGPUISelLowering.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"

using namespace llvm;

namespace zgpu {

ZGPUTargetLowering::ZGPUTargetLowering(const TargetMachine &TM, const TargetRegisterInfo &TRI)
    : TargetLowering(TM) {
  setBooleanContents(ZeroOrOneBooleanContent);
  setSchedulingPreference(Sched::RegPressure);
  addRegisterClass(MVT::i32, &ZGPU::FullRCRegClass);
  addRegisterClass(MVT::f32, &ZGPU::FullRCRegClass);
  addRegisterClass(MVT::i1, &ZGPU::HalfRCRegClass);
  addRegisterClass(MVT::f16, &ZGPU::HalfRCRegClass);
  addRegisterClass(MVT::i16, &ZGPU::HalfRCRegClass);
  addRegisterClass(MVT::i8, &ZGPU::ByteRCRegClass);
  computeRegisterProperties(&TRI);
  setOperationActions();
}

/// The constants of the hardware's table. Log2(e) has two encodings as a half.
bool ZGPUTargetLowering::isFPImmLegal(const APFloat &Imm, EVT, bool) const {
  static constexpr uint32_t Single[] = {0,          0x3E9A209B, 0x3EA2F983, 0x3F000000,
                                        0x3F317218, 0x3F800000, 0x3FB8AA3B, 0x40000000,
                                        0x402DF854, 0x40490FDB, 0x40549A78, 0x40800000};
  static constexpr uint32_t Half[] = {0,      0x34D1, 0x3518, 0x3800, 0x398C, 0x3C00, 0x3DC4,
                                      0x3DC5, 0x4000, 0x4170, 0x4248, 0x42A5, 0x4400};
  uint64_t Bits = abs(Imm).bitcastToAPInt().getLimitedValue();
  if (&Imm.getSemantics() == &APFloat::IEEEsingle())
    return is_contained(Single, Bits);
  return &Imm.getSemantics() == &APFloat::IEEEhalf() && is_contained(Half, Bits);
}

std::pair<const TargetRegisterClass *, uint8_t>
ZGPUTargetLowering::findRepresentativeClass(const TargetRegisterInfo *, MVT VT) const {
  if (!isTypeLegal(VT))
    return {nullptr, 0};
  return {getRegClassFor(VT), 1};
}

TargetLowering::ConstraintType ZGPUTargetLowering::getConstraintType(StringRef Constraint) const {
  if (Constraint == "f" || Constraint == "r")
    return C_RegisterClass;
  return TargetLowering::getConstraintType(Constraint);
}

//===----------------------------------------------------------------------===//
// Calling conventions
//===----------------------------------------------------------------------===//

namespace {

/// Types that take their registers from one list.
enum TypeGroup { Half, Full, Full2, Full4, Half2, Half4, NumTypeGroups, Other = NumTypeGroups };

/// Registers in the order in which they are taken: Count components, Step apart, from First on.
struct RegList {
  unsigned First, Count, Step;
};

using Convention = RegList[NumTypeGroups];

} // namespace

static constexpr unsigned full(unsigned Reg, unsigned Component) {
  return ZGPU::R0_a + 4 * Reg + Component;
}
static constexpr unsigned half(unsigned Reg, unsigned Component) {
  return ZGPU::HR0_a + 4 * Reg + Component;
}

// Each line: halves, fulls, pairs and groups of four fulls, pairs and groups of four halves.
static constexpr Convention MergedArguments = {{half(2, 2), 6, 1}, {full(2, 0), 7, 1},
                                               {full(2, 0), 4, 2}, {full(2, 0), 4, 4},
                                               {half(2, 2), 3, 2}, {half(2, 2), 1, 4}};
static constexpr Convention WideArguments = {{half(2, 2), 6, 1},  {full(2, 0), 24, 1},
                                             {full(2, 0), 12, 2}, {full(2, 0), 6, 4},
                                             {half(2, 2), 3, 2},  {half(2, 2), 1, 4}};
static constexpr Convention SeparateArguments = {{half(0, 0), 6, 1}, {full(1, 1), 7, 1},
                                                 {full(1, 2), 4, 2}, {full(2, 0), 4, 4},
                                                 {half(0, 0), 6, 2}, {half(0, 0), 5, 4}};
static constexpr Convention MergedResults = {
    {half(2, 2), 6, 1}, {full(1, 1), 7, 1}, {}, {}, {}, {}};
static constexpr Convention SeparateResults = {
    {half(0, 0), 6, 1}, {full(1, 1), 7, 1}, {}, {}, {}, {}};

static TypeGroup getTypeGroup(MVT VT) {
  MVT Scalar = VT.getScalarType();
  bool IsFull = Scalar == MVT::i32 || Scalar == MVT::f32;
  bool IsHalf = Scalar == MVT::i8 || Scalar == MVT::i16 || Scalar == MVT::f16;
  if (!VT.isVector())
    return IsFull ? Full : IsHalf || VT == MVT::i1 ? Half : Other;
  if (!IsFull && !IsHalf)
    return Other;
  unsigned Count = VT.getVectorNumElements();
  return Count == 2 ? (IsFull ? Full2 : Half2) : Count == 4 ? (IsFull ? Full4 : Half4) : Other;
}

/// Takes a register of the type's list. Returns false when none is free.
static bool assignRegister(const Convention &C, unsigned ValNo, MVT ValVT, MVT LocVT,
                           CCValAssign::LocInfo Info, CCState &State) {
  TypeGroup Group = getTypeGroup(LocVT);
  if (Group == Other)
    return false;
  for (unsigned I = 0; I != C[Group].Count; ++I)
    if (MCRegister Reg = State.AllocateReg(C[Group].First + I * C[Group].Step)) {
      State.addLoc(CCValAssign::getReg(ValNo, ValVT, Reg, LocVT, Info));
      return true;
    }
  return false;
}

/// Arguments always get a place. LLVM wants false for that.
template <const Convention &C>
static bool assignArgument(unsigned ValNo, MVT ValVT, MVT LocVT, CCValAssign::LocInfo Info,
                           ISD::ArgFlagsTy, CCState &State) {
  if (assignRegister(C, ValNo, ValVT, LocVT, Info, State))
    return false;
  unsigned Bytes = LocVT == MVT::i1 || LocVT == MVT::i8 ? 1 : getTypeGroup(LocVT) == Half ? 2 : 4;
  State.addLoc(
      CCValAssign::getMem(ValNo, ValVT, State.AllocateStack(Bytes, Align(Bytes)), LocVT, Info));
  return false;
}

template <const Convention &C>
static bool assignResult(unsigned ValNo, MVT ValVT, MVT LocVT, CCValAssign::LocInfo Info,
                         ISD::ArgFlagsTy, CCState &State) {
  return !assignRegister(C, ValNo, ValVT, LocVT, Info, State);
}

CCAssignFn *ZGPUTargetLowering::CCAssignFnForArguments(const ZGPUTargetMachine &TM) {
  if (TM.getCompileOptions().EnableFunctionCallMode)
    return assignArgument<WideArguments>;
  return TM.Waves.getRegFileMode() == RegFile_Separate ? assignArgument<SeparateArguments>
                                                       : assignArgument<MergedArguments>;
}

CCAssignFn *ZGPUTargetLowering::CCAssignFnForReturn(const ZGPUTargetMachine &TM) {
  return TM.Waves.getRegFileMode() == RegFile_Separate ? assignResult<SeparateResults>
                                                       : assignResult<MergedResults>;
}

} // namespace zgpu
