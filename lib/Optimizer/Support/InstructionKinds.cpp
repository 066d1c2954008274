//===- InstructionKinds.cpp - What the GPU does with an instruction -------===//

#include "Optimizer/Support/InstructionKinds.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/InstrTypes.h"

using namespace llvm;

namespace zgpu {

bool isALUInstruction(const Instruction &I) {
  if (isa<BinaryOperator>(I) || isa<CmpInst>(I))
    return true;
  switch (I.getOpcode()) {
  case Instruction::FNeg:
  case Instruction::Trunc:
  case Instruction::FPTrunc:
    return true;
  }
  switch (getIntrinsicID(&I)) {
  // LLVM's own forms of what follows.
  case Intrinsic::fabs:
  case Intrinsic::abs:
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::usub_with_overflow:
  case Intrinsic::smax:
  case Intrinsic::smin:
  case Intrinsic::umax:
  case Intrinsic::umin:
  case Intrinsic::sadd_sat:
  case Intrinsic::ssub_sat:
  case Intrinsic::uadd_sat:
  case Intrinsic::usub_sat:
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_andg:
  case Intrinsic::zgpu_calc_offset_bary_coords:
  case Intrinsic::zgpu_cat:
  case Intrinsic::zgpu_clzs:
  case Intrinsic::zgpu_dsxpp:
  case Intrinsic::zgpu_dsypp:
  case Intrinsic::zgpu_eval_pulled:
  case Intrinsic::zgpu_fceil:
  case Intrinsic::zgpu_fchkpt:
  case Intrinsic::zgpu_floor:
  case Intrinsic::zgpu_fract:
  case Intrinsic::zgpu_iabsneg:
  case Intrinsic::zgpu_iadd_sat:
  case Intrinsic::zgpu_iadd_shr:
  case Intrinsic::zgpu_ichkpt:
  case Intrinsic::zgpu_imad:
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_iselge:
  case Intrinsic::zgpu_iselgt:
  case Intrinsic::zgpu_isub_sat:
  case Intrinsic::zgpu_isub_shr:
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_mmadsh:
  case Intrinsic::zgpu_msad:
  case Intrinsic::zgpu_mul16:
  case Intrinsic::zgpu_mulhi:
  case Intrinsic::zgpu_mulshi:
  case Intrinsic::zgpu_roundaz:
  case Intrinsic::zgpu_roundne:
  case Intrinsic::zgpu_sad:
  case Intrinsic::zgpu_selge:
  case Intrinsic::zgpu_selgt:
  case Intrinsic::zgpu_setup_bary_derivatives:
  case Intrinsic::zgpu_shb:
  case Intrinsic::zgpu_shlg:
  case Intrinsic::zgpu_shlm:
  case Intrinsic::zgpu_shrg:
  case Intrinsic::zgpu_shrm:
  case Intrinsic::zgpu_sign:
  case Intrinsic::zgpu_smad24:
  case Intrinsic::zgpu_smul24:
  case Intrinsic::zgpu_trunc:
  case Intrinsic::zgpu_uadd_sat:
  case Intrinsic::zgpu_uadd_shr:
  case Intrinsic::zgpu_umad:
  case Intrinsic::zgpu_umad24:
  case Intrinsic::zgpu_umadsh:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
  case Intrinsic::zgpu_umul16:
  case Intrinsic::zgpu_umul24:
  case Intrinsic::zgpu_umull16:
  case Intrinsic::zgpu_usub_sat:
  case Intrinsic::zgpu_usub_shr:
    return true;
  default:
    return false;
  }
}

} // namespace zgpu
