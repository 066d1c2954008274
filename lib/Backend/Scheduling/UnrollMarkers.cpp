/*
 * Finds, thins out and erases the markers between the copies of an unrolled loop's body. For each
 * pair of begin and end, thinUnrollMarkers has the loop described, asks how many copies belong in
 * one region, and collects the fences inside such groups. They are erased only after the whole
 * block has been walked, so the description of an outer loop still counts the fences of the loops
 * within it.
 */
#include "Backend/Scheduling/UnrollMarkers.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/Chips.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

bool isUnrollMarker(const MachineInstr &MI) {
  const unsigned Opcode = MI.getOpcode();
  return Opcode == ZGPU::UNROLL_BEGIN || Opcode == ZGPU::UNROLL_END || Opcode == ZGPU::UNROLL_FENCE;
}

bool hasUnrollMarkers(const MachineBasicBlock &MBB) { return any_of(MBB, isUnrollMarker); }

// A declaration in the module is enough, so the answer may be yes although no function holds a
// marker.
bool mayHaveUnrollMarkers(const Module &M) {
  return M.getFunction("llvm.zgpu.unroll.begin") || M.getFunction("llvm.zgpu.unroll.end") ||
         M.getFunction("llvm.zgpu.unroll.fence");
}

void eraseUnrollMarkers(MachineFunction &MF) {
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : make_early_inc_range(MBB))
      if (isUnrollMarker(MI))
        MI.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// How many copies are scheduled together
//===----------------------------------------------------------------------===//

namespace {

struct UnrolledLoop {
  // Fences stand between the copies, so n fences make n + 1 copies.
  unsigned Copies = 1;
  unsigned Textures = 0; ///< of all copies
  // Of the first copy.
  unsigned TexturesOfCopy = 0, LoadStores = 0;
  unsigned FullResults = 0, HalfResults = 0; ///< of arithmetic
  SmallSet<int64_t, 4> TextureIds;
};

} // namespace

// Only a virtual register of exactly the half class counts; describeLoop takes any other result
// for a full one.
static bool hasHalfResult(const MachineInstr &MI) {
  const MachineOperand &Op = MI.getOperand(0);
  return Op.isReg() && Op.isDef() && Op.getReg().isVirtual() &&
         MI.getMF()->getRegInfo().getRegClass(Op.getReg()) == &ZGPU::HalfRCRegClass;
}

static UnrolledLoop describeLoop(const MachineInstr &Begin, const MachineInstr &End) {
  UnrolledLoop Loop;
  for (auto I = std::next(Begin.getIterator()), E = End.getIterator(); I != E; ++I) {
    const MachineInstr &MI = *I;
    const bool IsTexture = ZGPUInstrInfo::isTextureInstruction(MI);
    Loop.Textures += IsTexture;
    Loop.Copies += MI.getOpcode() == ZGPU::UNROLL_FENCE;
    // The fence itself has been counted just before, so all that follows the first one adds only
    // to Textures and Copies.
    if (Loop.Copies > 1)
      continue;
    const unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
    if (Class == ZGPU::ZIC_MOV || Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3)
      ++(hasHalfResult(MI) ? Loop.HalfResults : Loop.FullResults);
    Loop.LoadStores += ZGPUInstrInfo::isLoadStoreInstruction(MI);
    if (!IsTexture)
      continue;
    ++Loop.TexturesOfCopy;
    const MachineOperand *Id = ZGPUInstrInfo::getTexIDOperand(MI);
    if (Id && (Id->isReg() || Id->isImm()))
      Loop.TextureIds.insert(Id->isReg() ? int64_t(Id->getReg()) : Id->getImm());
  }
  return Loop;
}

/// The copies that one region takes, or 0 for all. Found by trying on the loops that games have.
static unsigned getCopiesOfRegion(const UnrolledLoop &Loop) {
  // Two half results weigh as much as a full one, rounded down: 100 full and 5 half make 102.
  const unsigned Work = Loop.FullResults + Loop.HalfResults / 2;
  const bool HasOneTexture = Loop.TextureIds.size() == 1;
  const bool HasLargeRegions = getTargetFeatureFlag(ChipFlag::ZF_SCHEDULES_UNROLLED_REGIONS);
  const unsigned Some = HasLargeRegions ? 4 : 2;
  if (Loop.TexturesOfCopy >= 4 && Loop.Copies >= 3)
    return 1;
  if (Loop.TexturesOfCopy == 3 && Loop.Textures > 12) {
    if (!HasOneTexture)
      return Work <= 200 ? Some : 1;
    return Work > 250 ? 1 : Work > 120 ? Some : 0;
  }
  // The comparison itself is the answer: true is 1, each copy by itself, and false is 0, all
  // together.
  if (Loop.TexturesOfCopy == 3 && Loop.Textures == 12)
    return Work == 17 && Loop.Copies == 4;
  if (Loop.TexturesOfCopy == 2 && Loop.Textures == 32)
    return HasOneTexture && Work >= 80 && Loop.Copies == 16 ? 2 : 0;
  if (Loop.TexturesOfCopy == 1 && Loop.Textures == 32)
    return HasLargeRegions &&
                   getTargetFeatureFlag(ChipFlag::ZF_SCHEDULES_UNROLLED_TEXTURES_BY_EIGHT)
               ? 8
               : 0;
  if (Loop.TexturesOfCopy == 1 && Loop.Textures == 5)
    return HasOneTexture && !Loop.HalfResults && Loop.FullResults == 11 && Loop.Copies == 5;
  if (Loop.Textures)
    return 0;
  if (Loop.Copies == 4)
    return (Work > 100 && Work <= 105) || (Loop.LoadStores == 8 && Work == 79);
  // 7 doesn't divide 32: the fences 7, 14, 21 and 28 stay, which makes four groups of 7 copies and
  // one of 4.
  return Loop.Copies == 32 && Work > 42 && Work <= 47 ? 7 : 0;
}

void thinUnrollMarkers(MachineBasicBlock &MBB) {
  constexpr unsigned MostNested = 8;
  SmallVector<MachineInstr *, 4> Begins;
  // A set, because a fence of an inner loop is also walked over for the outer one, and must not be
  // erased twice.
  SmallSetVector<MachineInstr *, 16> Superfluous;
  for (MachineInstr &MI : MBB) {
    if (MI.getOpcode() == ZGPU::UNROLL_BEGIN)
      Begins.push_back(&MI);
    if (MI.getOpcode() != ZGPU::UNROLL_END || Begins.empty())
      continue;
    MachineInstr &Begin = *Begins.pop_back_val();
    // The begin has been popped, so this is the number of loops around this one.
    if (Begins.size() >= MostNested)
      continue;
    const UnrolledLoop Loop = describeLoop(Begin, MI);
    if (Loop.Copies == 1)
      continue;
    unsigned Together = getCopiesOfRegion(Loop);
    if (!Together || Together == Loop.Copies) {
      // With all copies together no fence number is divisible by Together, so the walk below
      // collects every fence, and both ends go too.
      Together = Loop.Copies;
      Superfluous.insert(&Begin);
      Superfluous.insert(&MI);
    } else if (Loop.Copies % 2) {
      // An odd number of copies that isn't joined as a whole keeps its markers.
      continue;
    }
    unsigned Copy = 0;
    // A fence stays when its number is a multiple of Together. 8 copies have 7 fences; in groups
    // of 4, only the fourth stays.
    for (auto I = Begin.getIterator(), E = MI.getIterator(); I != E; ++I)
      if (I->getOpcode() == ZGPU::UNROLL_FENCE && ++Copy % Together)
        Superfluous.insert(&*I);
  }
  for (MachineInstr *MI : Superfluous)
    MI->eraseFromParent();
}

} // namespace zgpu
