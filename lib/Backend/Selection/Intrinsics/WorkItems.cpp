//===- WorkItems.cpp - Where a work item is, and how its kernel starts ----===//
//
// The driver and the hardware put ids, sizes and offsets into registers before a work
// group starts; a query copies one of them. A dimension that is known only at run time
// is selected with the address register.
//
// Kernels of OpenCL can start in several parts. What the user sees as one id is the sum
// of the part's offset and the id in the part; other shaders have one value for it.
//
// Calls that state the size of a work group have no code. They decide how many
// registers the function may use.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Turns queries for ids, sizes and offsets into register reads, and calls that state a work
// group's size into attributes and machine function info. ZGPUHandleWorkItemIntrinsic picks a
// symbol by intrinsic ID; a reader then finds the dimension and the registers bound to that
// symbol. A constant dimension becomes plain copies or an addition. One held in a register needs a
// fixed order: makeIndexable, setIndex, the instructions that read through a0, then keepAlive. A
// reader returns false when the module lacks a symbol.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

static constexpr unsigned NumDimensions = 3;

//===----------------------------------------------------------------------===//
// Reading system values
//===----------------------------------------------------------------------===//

namespace {

// A nonzero Reg wins over Number, so the empty value {} means dimension 0. Calls without an
// argument get that.
struct Dimension {
  Register Reg; ///< 0: it is Number
  unsigned Number = 0;
};

/// The registers of a system value, from which a dimension is taken.
struct SystemValueRegs {
  Register First;
  int Offset = 0; ///< for reads relative to a0
};

} // namespace

static Dimension getDimension(ZGPUFastISel &S, const CallInst &Call) {
  if (Call.arg_empty())
    return {};
  // The constant is cut to 32 bits and wrapped, so Number is at most 2: 3 becomes 0 and 4 becomes
  // 1. A dimension in a register isn't wrapped here.
  if (auto *Number = dyn_cast<ConstantInt>(Call.getArgOperand(0)))
    return {Register(), unsigned(uint32_t(Number->getZExtValue()) % NumDimensions)};
  return {S.getRegForValue(Call.getArgOperand(0))};
}

/// None when the module doesn't have the value.
static Optional<SystemValueRegs> getSystemValue(ZGPUFastISel &S, const CallInst &Call,
                                                StringRef Name, Dimension D) {
  const GlobalVariable *G = Call.getModule()->getNamedGlobal(Name);
  // A run-time dimension may pick any register, so all three are requested. Otherwise the request
  // ends at the last register needed: dimension 1 of a one-register value asks for min(1 + 1, 3) =
  // 2.
  const unsigned Count =
      D.Reg ? NumDimensions : std::min(D.Number + S.getNumRegsForValue(&Call), NumDimensions);
  Register First = G ? getOrCreateSymbolReg(S, G, Count) : Register();
  if (!First)
    return None;
  return SystemValueRegs{First};
}

/// Instructions can't index uniform registers.
static void makeIndexable(ZGPUFastISel &S, SystemValueRegs &Regs) {
  // This has to run before setIndex, which takes its base from Regs.First. All three registers
  // move together, since the index can choose any of them.
  if (S.getRegClass(Regs.First) == &ZGPU::UGPRCRegClass)
    S.moveToGPR(Regs.First, MVT::v3i32);
}

// Loads a0 for the dimension. emitConstRegLoad gets pointers to both the register and the offset,
// so addIndexed must be given the same Regs afterwards, not values saved before the call.
static void setIndex(ZGPUFastISel &S, const CallInst &Call, Dimension D, SystemValueRegs &Regs) {
  uint32_t First = ZGPU::toStableReg(Regs.First);
  emitConstRegLoad(S, D.Reg, &First, &Regs.Offset, S.getUniformity(*Call.getArgOperand(0)),
                   /*LongForm=*/false, 0, 0);
  Regs.First = ZGPU::fromStableReg(First);
}

/// The index may mean any of the registers.
static void keepAlive(ZGPUFastISel &S, const SystemValueRegs &Regs) {
  // An indexed instruction names only First. Without these extra uses the allocator could reuse
  // the registers of the other two dimensions before the read, so callers place this after it.
  if (Regs.First.isVirtual())
    emitExtendRegUses(S, *S.FuncInfo.MBB, S.FuncInfo.InsertPt,
                      {Regs.First, Regs.First + 1, Regs.First + 2});
}

static void addIndexed(InstrBuilder &MIB, const SystemValueRegs &Regs) {
  MIB.addReg(Regs.First).addReg(ZGPU::HW_A0).addImm(Regs.Offset);
}

// The range of 3 matches what getSystemValue requests for a run-time dimension and what keepAlive
// extends.
static constexpr uint64_t IndexedMods = Mod::RelativeRange.with(Mod::ComponentX, NumDimensions);

static bool readValue(ZGPUFastISel &S, const CallInst &Call, StringRef Name,
                      Uniformity U = Varying) {
  const Dimension D = getDimension(S, Call);
  Optional<SystemValueRegs> From = getSystemValue(S, Call, Name, D);
  if (!From)
    return false;
  const Register Dst = S.getRegForValue(&Call);
  if (!D.Reg) {
    // Number is the first register to read: dimension 2 of a one-register value copies First + 2,
    // and dimension 0 of a two-register value copies First and First + 1.
    for (unsigned I = 0; I != S.getNumRegsForValue(&Call); ++I)
      S.emitCopy(Dst + I, From->First + D.Number + I, false, false, U);
    return true;
  }
  makeIndexable(S, *From);
  setIndex(S, Call, D, *From);
  InstrBuilder MIB = S.emit(ZGPU::IMOVra, Dst);
  addIndexed(MIB, *From);
  MIB.addImm(IndexedMods);
  keepAlive(S, *From);
  return true;
}

//===----------------------------------------------------------------------===//
// Sums of an offset and an id
//===----------------------------------------------------------------------===//

static bool readGlobalId(ZGPUFastISel &S, const CallInst &Call, StringRef OffsetName) {
  // Both values are looked up with the same dimension, and the sum is made only when both exist.
  // An offset of 64 and a local id of 5 give 69.
  const Dimension D = getDimension(S, Call);
  Optional<SystemValueRegs> Offset = getSystemValue(S, Call, OffsetName, D);
  Optional<SystemValueRegs> Local = getSystemValue(S, Call, "_CL_local_id", D);
  if (!Offset || !Local)
    return false;
  const Register Dst = S.getRegForValue(&Call);
  if (!D.Reg) {
    S.buildInstr(ZGPU::IADDrr, Dst, Register(Offset->First + D.Number),
                 Register(Local->First + D.Number), S.getUniformityOperandFlags(Call));
    return true;
  }
  // a0 is loaded once and serves both sources of IADDaa, so nothing may write it between setIndex
  // and the addition.
  makeIndexable(S, *Offset);
  setIndex(S, Call, D, *Offset);
  InstrBuilder MIB = S.emit(ZGPU::IADDaa, Dst);
  addIndexed(MIB, *Offset);
  addIndexed(MIB, *Local);
  MIB.addImm(IndexedMods);
  keepAlive(S, *Local);
  keepAlive(S, *Offset);
  return true;
}

/// The id of a group in a kernel that starts in parts.
static bool readDividedGroupId(ZGPUFastISel &S, const CallInst &Call) {
  // With an offset of 4, group 2 of the part is group 6 for the user.
  const Dimension D = getDimension(S, Call);
  Optional<SystemValueRegs> Offset = getSystemValue(S, Call, "_CL_group_id_offset", D);
  Optional<SystemValueRegs> Group = getSystemValue(S, Call, "_CL_divided_group_id", D);
  if (!Offset || !Group)
    return false;
  const Register Dst = S.getRegForValue(&Call), Part = S.MRI.createVirtualRegister(Full);
  if (!D.Reg) {
    S.emitCopy(Part, Group->First + D.Number);
    S.buildInstr(ZGPU::IADDrr, Dst, Register(Offset->First + D.Number), Part,
                 S.getUniformityOperandFlags(Call));
    return true;
  }
  makeIndexable(S, *Group);
  setIndex(S, Call, D, *Offset);
  // IADDra takes a plain register as its first source, so the offset goes to Part first. The same
  // a0 then picks the group id for the addition.
  InstrBuilder Move = S.emit(ZGPU::IMOVra, Part);
  addIndexed(Move, *Offset);
  Move.addImm(0);
  InstrBuilder Add = S.emit(ZGPU::IADDra, Dst).addReg(Part);
  addIndexed(Add, *Group);
  Add.addImm(IndexedMods);
  keepAlive(S, *Group);
  return true;
}

//===----------------------------------------------------------------------===//
// How a kernel starts
//===----------------------------------------------------------------------===//

static unsigned getNumItems(const CallInst &Call) {
  // Sizes of 8, 8 and 4 give 256. A single zero makes the product zero.
  return getNumber(Call, 0) * getNumber(Call, 1) * getNumber(Call, 2);
}

// Stores the size for every kind of module. Outside OpenCL modules it also records the item count
// and the register budget as attributes, and it may change a compile option.
static void setRequiredSize(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned LargeGroup = 512, SmallBudget = 32;
  if (Call.arg_size() < NumDimensions)
    assert(0 && "opencl_reqd_work_group_size without enough parameters");
  const Function *F = S.FuncInfo.Fn;
  if (!(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule)) {
    const unsigned Items = getNumItems(Call);
    const unsigned Budget = ZGPURegisterInfo::getRegisterBudget(S.ZTM, Items, /*LowBudget=*/true);
    S.ZTM.Functions.setFunctionAttribute(F, FuncWorkGroupItems, Items);
    S.ZTM.Functions.setFunctionAttribute(F, RegPerItem, Budget);
    // There is no room for a second wave. A module that forces broadcasts is refused for its size
    // later.
    const bool IsRefused = Items > LargeGroup && !S.LMBroadcastSets[1].empty();
    // The limit includes 512, while IsRefused starts above it. So 8 * 8 * 8 items with a budget of
    // 32 turn the mode off whatever the broadcast sets hold, but 1024 items leave it alone when
    // the second set has a global.
    if (Items >= LargeGroup && Budget <= SmallBudget && !IsRefused)
      S.ZTM.getCompileOptions().EnableSPMLMode = false;
  }
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->setWorkGroupSize(getNumber(Call, 0), getNumber(Call, 1),
                                                             getNumber(Call, 2));
}

// Only stores the hint; unlike a required size, it sets no attribute and changes no compile
// option.
static void setSizeHint(ZGPUFastISel &S, const CallInst &Call) {
  if (Call.arg_size() < NumDimensions)
    assert(0 && "opencl_work_group_size_hint without enough parameters");
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->setWorkGroupSizeHint(
      getNumber(Call, 0), getNumber(Call, 1), getNumber(Call, 2));
}

// The count is checked against the chip's processor count, then stored unchanged.
static void setMaxSubgroups(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned maxGroups = getNumber(Call, 0);
  const unsigned NumEUs = getChipValue(ChipValue::ProcessorCount);
  assert(maxGroups >= NumEUs && "Max concurrent subgroups attribute lower than HW supported value");
  S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncMaxSubgroups, maxGroups);
}

//===----------------------------------------------------------------------===//
// The routines
//===----------------------------------------------------------------------===//

bool ZGPUHandleWorkItemIntrinsic(ZGPUFastISel &S, const CallInst &Call) {
  const bool IsOnePart =
      S.ShaderKindFlags & (ZGPUFastISel::OwnGraphics | ZGPUFastISel::ForeignModule);
  // The attribute is set before the lookup, so it stays even when the read returns false. The
  // constant true lets the call stand in front of && below.
  auto ReadsLocalId = [&] {
    S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncReadsLocalId, 0);
    return true;
  };
  constexpr unsigned UsesLocalSize = 2;

  switch (getIntrinsicID(&Call)) {
  case Intrinsic::opencl_get_work_dim:
    return readValue(S, Call, "_CL_work_dim");
  case Intrinsic::opencl_get_local_id:
    return ReadsLocalId() && readValue(S, Call, "_CL_local_id");
  case Intrinsic::opencl_get_global_id:
    return ReadsLocalId() &&
           readGlobalId(S, Call, IsOnePart ? "_CL_group_offset" : "_CL_local_offset");
  case Intrinsic::opencl_get_group_id:
    // With one part the id is one value for the whole group, so the copy is marked as uniform in a
    // wave. Otherwise it has to be added up.
    return IsOnePart ? readValue(S, Call, "_CL_group_id", WaveUniform)
                     : readDividedGroupId(S, Call);
  case Intrinsic::opencl_get_global_size:
    return readValue(S, Call, IsOnePart ? "_CL_global_size" : "_CL_combined_global_size");
  case Intrinsic::opencl_get_num_groups:
    return readValue(S, Call, IsOnePart ? "_CL_num_groups" : "_CL_combined_num_groups");
  case Intrinsic::opencl_get_global_offset:
    return readValue(S, Call, IsOnePart ? "_CL_global_offset" : "_CL_combined_global_offset");
  case Intrinsic::opencl_get_local_size:
    S.ZTM.Facts.addBuiltinUseBits(UsesLocalSize);
    return readValue(S, Call, "_CL_local_size");
  case Intrinsic::opencl_get_enqueued_local_size:
    return readValue(S, Call, "_CL_enqueued_local_size");
  case Intrinsic::opencl_get_local_linear_id:
    S.ZTM.Facts.NeedsLocalLinearId = true;
    return readValue(S, Call, "_CL_local_linear_id");
  case Intrinsic::zgpu_get_scratch_ptr:
  case Intrinsic::zgpu_gpu_atomic_lock_ptr:
    return readValue(S, Call, "_CL_gpu_atomic_lock_ptr");
  case Intrinsic::zgpu_gpu_ex_lock_ptr:
    return readValue(S, Call, "_CL_gpu_ex_lock_ptr");

  case Intrinsic::opencl_reqd_work_group_size:
    // The setters return nothing, so the comma supplies true: the call counts as handled although
    // it emits no instruction.
    return setRequiredSize(S, Call), true;
  case Intrinsic::opencl_work_group_size_hint:
    return setSizeHint(S, Call), true;
  case Intrinsic::opencl_vec_type_hint:
    if (Call.arg_empty())
      assert(0 && "opencl_vec_type_hint without enough parameters");
    return S.MF->getInfo<ZGPUMachineFunctionInfo>()->setVecTypeHint(getNumber(Call, 0)), true;
  case Intrinsic::zgpu_maximal_concurrent_subgroups:
    return setMaxSubgroups(S, Call), true;
  default:
    return false;
  }
}

/// The driver puts both constants into registers.
bool ZGPUHandleGlobalAtomicWaveConstant(ZGPUFastISel &S, const CallInst &Call) {
  // Any ID other than the size constant is read from the log2 symbol.
  const bool IsSize = getIntrinsicID(&Call) == Intrinsic::zgpu_globalatomic_opt_WaveSizeMinusOne;
  return ZGPUHandleGetKekReg(
      S, Call, IsSize ? "_CL_globalatomic_WaveSizeMinusOne" : "_CL_globalatomic_log2OfWaveSize");
}

/// These locks are globals in local memory.
bool ZGPUHandleSPLockPointer(ZGPUFastISel &S, const CallInst &Call) {
  const bool IsAtomicLock = getIntrinsicID(&Call) == Intrinsic::zgpu_sp_atomic_lock_ptr;
  const GlobalVariable *Lock = Call.getModule()->getNamedGlobal(
      IsAtomicLock ? "_CL_sp_atomic_lock_ptr" : "_CL_sp_ex_lock_ptr");
  if (!Lock)
    return false;
  const Register Dst = S.getRegForValue(&Call);
  S.emit(ZGPU::IMOVri, Dst).addGlobalAddress(Lock).addImm(Mod::ComponentX);
  // When the pointer takes two registers, the address fills the low one and the high one is zero.
  if (S.getNumRegsForValue(&Call) >= 2)
    S.buildInstr_r(ZGPU::IMOVri, Dst + 1, Source::imm(0));
  return true;
}

} // namespace zgpu
