//===- LatencyModel.h - What the hardware needs between two accesses ------===//
//
// The GPU doesn't wait by itself. An instruction that touches a register too soon after another one
// reads an old value, or destroys one that is still being read. So each pair of accesses has a
// requirement: a number of cycles, or a wait that the later instruction must carry:
//
//   (ss)   for the short operations: scalar ALU, transcendental unit, local memory
//   (sy)   for the long ones: textures, global memory, ray tracing
//
// LatencyCalculator holds these rules and nothing else. LatencyState knows what is pending.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_LATENCY_LATENCYMODEL_H
#define ZGPU_BACKEND_LATENCY_LATENCYMODEL_H

#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace zgpu {

/// How an instruction touches a register.
enum class LatencyDepType : uint8_t {
#define LATENCY_DEP(Name, Kind) Name,
#include "Backend/Latency/LatencyDepTypes.def"
};

struct LatencyDepRequirements {
  /// No requirement is longer, so distances are counted up to here.
  static constexpr unsigned MAX_CYCLE_LATENCY = 7;
  /// EitherSync: one of the two. Which one is known when all that an instruction needs is.
  enum : uint8_t { ShortSync = 1, LongSync = 2, BothSyncs = 3, EitherSync = 4 };

  uint8_t nops = 0;
  uint8_t syncs = 0;

  bool isEmpty() const { return !nops && !syncs; }
};

/// What satisfies both.
inline LatencyDepRequirements combineRequirements(LatencyDepRequirements A,
                                                  LatencyDepRequirements B) {
  return {std::max(A.nops, B.nops), uint8_t(A.syncs | B.syncs)};
}

/// A register, or what is known of one.
struct LatencyReg {
  enum RegKind : uint32_t {
    SIMPLE_REG,
    ANY_REG,            ///< not even its class is known
    ANY_FULL_CONST_REG, ///< reached through a0, without a range
    ANY_HALF_CONST_REG,
  };

  RegKind kind = SIMPLE_REG;
  /// Register 0 stands for what isn't in a register: local memory, varyings, the constant memory.
  unsigned reg = 0;

  LatencyReg(unsigned Reg) : reg(Reg) {}
  LatencyReg(RegKind Kind) : kind(Kind) {}

  bool isSimpleReg() const { return kind == SIMPLE_REG; }
  bool hasKnownRegClass() const { return kind != ANY_REG; }
  bool operator==(LatencyReg Other) const { return kind == Other.kind && reg == Other.reg; }
  bool operator!=(LatencyReg Other) const { return !(*this == Other); }

  /// MRI may be null when there are no virtual registers.
  const llvm::TargetRegisterClass *getRegClass(const llvm::MachineRegisterInfo *MRI,
                                               const ZGPURegisterInfo &TRI) const;
};

class LatencyCalculator {
public:
  explicit LatencyCalculator(const ZGPURegisterInfo &TRI,
                             const llvm::MachineRegisterInfo *MRI = nullptr)
      : TRI(TRI), MRI(MRI) {}

  const llvm::MachineRegisterInfo *getMRI() const { return MRI; }
  const ZGPURegisterInfo &getRegisterInfo() const { return TRI; }
  const llvm::TargetRegisterClass *getRegClass(LatencyReg Reg) const {
    return Reg.getRegClass(MRI, TRI);
  }

  static bool isReadDependency(LatencyDepType Type);

  /// What an access needs, whatever comes next.
  LatencyDepRequirements getMaxRequirements(LatencyDepType Type, LatencyReg Reg) const;

  /// Flags of getRequirements: a jump may arrive between the two.
  static constexpr unsigned JumpBetween = 1;

  /// What the access Succ needs to come behind the access Pred.
  LatencyDepRequirements getRequirements(LatencyDepType Pred, LatencyReg PredReg,
                                         LatencyDepType Succ, LatencyReg SuccReg,
                                         unsigned Flags) const;

private:
  LatencyDepRequirements getALURequirements(LatencyReg PredReg, LatencyDepType Succ,
                                            LatencyReg SuccReg, unsigned Flags) const;
  bool isUGPR(LatencyReg Reg) const;
  /// Is one of the registers a half of the other?
  bool hasPrecisionMismatch(LatencyReg A, LatencyReg B) const;

  const ZGPURegisterInfo &TRI;
  const llvm::MachineRegisterInfo *MRI;
};

} // namespace zgpu

#endif
