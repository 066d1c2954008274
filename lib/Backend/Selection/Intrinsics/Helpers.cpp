//===- Helpers.cpp - What several families of intrinsics need -------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// Command lines may set it; nothing reads it any more.
static cl::opt<unsigned> SetMaxYield("set-max-yield", cl::init(8),
                                     cl::desc("Set the maximum number of yields (<=8)"));
// This one has external linkage, unlike the option above it, so other files can declare it and
// read it. It is off unless the command line sets it.
cl::opt<bool> ExpandedSampInst(
    "expanded-samp-inst", cl::init(false),
    cl::desc("Create mova1 instructions for bindless sample instructions during lowering"));

// Compares A with B and leaves the truth in Dst. B may be an immediate or a register, and the
// opcode follows from which one it is; Condition is passed on as it stands.
void emitTruth(ZGPUFastISel &S, Register Dst, Register A, const MachineOperand &B,
               unsigned Condition) {
  // Without the chip flag the comparison only writes full registers here. A Dst of another class
  // then gets the result in two steps: the comparison into a temporary full register, and a
  // conversion to short from there into Dst. With the flag, or with a full Dst, Truth is Dst
  // itself and one instruction is enough.
  const bool NeedsConversion = S.getRegClass(Dst) != &ZGPU::FullRCRegClass &&
                               !getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS);
  const Register Truth = NeedsConversion ? S.MRI.createVirtualRegister(&ZGPU::FullRCRegClass) : Dst;
  S.emit(B.isImm() ? ZGPU::ICMP32ri : ZGPU::ICMP32rr, Truth)
      .addReg(A)
      .add(B)
      .addImm(Condition)
      .addImm(Mod::ComponentX);
  if (NeedsConversion)
    S.emit(ZGPU::CVTr, Dst).addReg(Truth).addImm(IntToShort).addImm(Mod::ComponentX);
}

bool canFoldResultModifier(const Instruction &I) {
  // Integer results are refused, and so are vectors, because isFloatingPointTy() holds for scalars
  // only.
  if (!I.getType()->isFloatingPointTy())
    return false;
  switch (I.getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
    return true;
  case Instruction::Call:
    break;
  default:
    return false;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_add_div2:
  case Intrinsic::zgpu_add_mul2:
  case Intrinsic::zgpu_fceil:
  case Intrinsic::zgpu_floor:
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_trunc:
    return true;
  default:
    return false;
  }
}

// Operand 0 of the listed intrinsics must be a constant, or the cast asserts. Other instructions
// give 0, which a listed intrinsic can give as well, so 0 alone doesn't tell the two cases apart.
unsigned getIntrinsicDescriptorWord(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_fsample16_packed:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_get_resbase:
  case Intrinsic::zgpu_get_reslayout:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getlod:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_texture_img:
  case Intrinsic::zgpu_uav_resfmt:
  case Intrinsic::zgpu_uav_resinfo:
    return cast<ConstantInt>(I.getOperand(0))->getZExtValue();
  default:
    return 0;
  }
}

// The argument has to be a constant integer. It is zero-extended, so an i32 of -1 comes back as
// 4294967295.
uint64_t getNumber(const CallInst &Call, unsigned Argument) {
  return cast<ConstantInt>(Call.getArgOperand(Argument))->getZExtValue();
}

//===----------------------------------------------------------------------===//
// Groups
//===----------------------------------------------------------------------===//

/// Puts a vector together out of the values that it was made of. Returns 0 when they aren't known.
static Register gatherElements(ZGPUFastISel &S, const Value *V, EVT VT) {
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  if (!Vector || isCreateMapCall(V))
    return Register();
  // A single unknown element spoils the whole group, so all of them are looked up before any
  // register is created or instruction emitted.
  SmallVector<const Value *, 4> Elements;
  for (unsigned I = 0; I != Vector->getNumElements(); ++I)
    Elements.push_back(findVectorElement(V, I));
  if (is_contained(Elements, nullptr))
    return Register();

  const EVT ComponentVT = getRegComponentVT(VT);
  // Size is the number of registers for each element. Four floats give Count 4 and Size 1; two
  // 64-bit elements in 32-bit components give Count 4 and Size 2, so element 1 starts at Group +
  // 2.
  const unsigned Count = getNumRegComponents(VT), Size = Count / Elements.size();
  const Register Group =
      S.createResultRegs(S.getRegClassForScalarVT(ComponentVT), Count, ZGPURI::RegMustVec);
  S.setVectorRegHints(Group, ZGPURI::RegMustVec, Count, 0);
  const unsigned Move = S.TII.getMoveOpcodeForVT(ComponentVT, MoveForm::Immediate);
  for (unsigned I = 0; I != Elements.size(); ++I) {
    const Register Dst = Group + I * Size;
    auto *Number = dyn_cast<ConstantInt>(Elements[I]);
    // An immediate move fills one register, so only integers that fit into a single component take
    // this way. Wider integers and other constants are put into registers first and copied.
    if (Number && Size == 1) {
      S.emit(Move, Dst).addImm(getImmediate(*Number)).addImm(Mod::ComponentX);
      continue;
    }
    const Register Src = S.getRegForValue(Elements[I]);
    for (unsigned C = 0; C != Size; ++C)
      S.emit(TargetOpcode::COPY, Dst + C).addReg(Src + C);
  }
  return Group;
}

// Returns V in consecutive registers that carry the hints of one vector group. A vector with known
// elements is built afresh; anything else keeps the registers it has, unless moveToGPR has to move
// them.
Register getValueGroup(ZGPUFastISel &S, const Value *V) {
  const EVT VT = S.getLegalVT(V->getType());
  const unsigned Count = getNumRegComponents(VT);
  if (Register Group = Count > 1 ? gatherElements(S, V, VT) : Register())
    return Group;
  // A group of Count registers needs Count - 1 more behind Reg. With Count 4 and a tail distance
  // of 1, Reg has only one register of its old group after it, so the move is forced: the new
  // hints would otherwise contradict those of the shorter group.
  Register Reg = S.getRegForValue(V);
  // The registers may be the end of a shorter group.
  const bool IsCut = Count > 1 && ZGPURI::isMustVecHint(S.getHintType(Reg)) &&
                     ZGPURI::VecRegHint{S.getHintWord(Reg)}.VecTailDistance() < Count - 1;
  S.moveToGPR(Reg, VT, /*Force=*/IsCut);
  if (Count > 1)
    S.setVectorRegHints(Reg, ZGPURI::RegMustVec, Count, 0);
  return Reg;
}

//===----------------------------------------------------------------------===//
// Clamps
//===----------------------------------------------------------------------===//

/// The instruction that computes the clamped value clamps it itself when nobody else reads it. It
/// is selected later, finds its register and writes the clamped value there.
static bool foldClamp(ZGPUFastISel &S, const CallInst &Clamp, Register Dst) {
  // Each condition matters. A second reader of X would see the clamped value instead of the plain
  // one, and X must be in the same block and be of a kind that can saturate its own result.
  auto *X = dyn_cast<Instruction>(Clamp.getArgOperand(0));
  if (!X || !X->hasOneUse() || X->getParent() != Clamp.getParent() || !canFoldResultModifier(*X))
    return false;
  // The flag asks for saturation and the value map sends the result of X to Dst. Both are needed,
  // as no instruction is emitted for the clamp itself.
  S.getRecord(*X).Flags |= SelectionRecord::ClampFolded;
  S.UpdateValueMap(X, Dst, 1);
  return true;
}

// Tries to let the operand's own instruction do the clamping, and otherwise emits a maximum of the
// operand with itself. That maximum leaves the value alone, so the Saturate modifier is what
// changes it.
bool ZGPUHandleClamp(ZGPUFastISel &S, const CallInst &Clamp) {
  Register Dst = S.getRegForValue(&Clamp);
  if (foldClamp(S, Clamp, Dst))
    return true;

  // max(x, x), saturated
  uint64_t Mods = S.addUniformityFlags(Clamp, Mod::ComponentX | Mod::Saturate);
  const Value *Opnd = Clamp.getArgOperand(0);
  Register Src = S.getRegForValue(Opnd);
  EVT VT = S.getLegalVT(Opnd->getType());
  S.moveToGPR(Src, VT);
  // A half maximum can't write a full register. When Dst is full but the operand is half, the
  // clamped value goes into a temporary half register and is then converted.
  if (VT != MVT::f32 && S.getRegClass(Dst) == &ZGPU::FullRCRegClass) {
    Register Half = S.emitInst_rr(ZGPU::HFMAXrr, S.getRegClassForScalarVT(VT), Src, Src, Mods);
    constexpr unsigned HalfToFloat = 1;
    S.emit(ZGPU::CVTr, Dst).addReg(Half).addImm(HalfToFloat).addImm(0);
  } else {
    S.buildInstr(VT == MVT::f32 ? ZGPU::FMAXrr : ZGPU::HFMAXrr, Dst, Src, Src, Mods);
  }
  return Dst.isValid();
}

//===----------------------------------------------------------------------===//
// Numbers of resources
//===----------------------------------------------------------------------===//

bool materializeResourceIndex(ZGPUFastISel &S, unsigned Index, Register &Reg) {
  // False means that the index fits into the instruction as an immediate, and Reg is left
  // untouched. If the limit were 16, index 15 would stay an immediate and index 16 would be moved
  // into a new register.
  if (Index < getChipValue(ChipValue::ZV_MAX_IMMEDIATE_RESOURCE))
    return false;
  Reg = S.createResultRegs(&ZGPU::FullRCRegClass, 1, ZGPURI::RegNone);
  S.emit(ZGPU::IMOVri, Reg).addImm(Index).addImm(0);
  return true;
}

// Looks up which operand holds the resource index, since its place differs between intrinsics, and
// asks the uniformity analysis about it.
bool isResourceIndexUniform(ZGPUFastISel &S, const Instruction &I) {
  unsigned Operand;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_atomic64_op_uav:
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
  case Intrinsic::zgpu_uav_resinfo:
    Operand = 2;
    break;
  case Intrinsic::zgpu_noptr_ldck:
    Operand = 6;
    break;
  default:
    return false;
  }
  const Value *Index = I.getOperand(Operand);
  // Constants and function arguments give false as well, because only an index computed by an
  // instruction is asked about. False therefore doesn't mean that the index varies.
  return isa<Instruction>(Index) && S.askUniformity(*Index) != Varying;
}

} // namespace zgpu
