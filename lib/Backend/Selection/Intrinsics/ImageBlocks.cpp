//===- ImageBlocks.cpp - Blocks of images ---------------------------------===//
//
// One instruction moves a whole block: from an image into registers, into local memory
// or into the constants of a wave; from local memory into registers; from registers
// into an image. Addresses and coordinates are the same for all fibers and lie in
// uniform registers.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"

using namespace llvm;

namespace zgpu {

// Selects calls that move blocks between images, local memory, wave constants and registers. The
// image handlers read the constant attributes, collect address words and coordinates in uniform
// registers, and resolve the image to a number or a register. They then pick an opcode from a
// table indexed first by half data and then by whether the image is in a register. Operands are
// appended in the order that the instruction expects, so the helpers that add them must keep their
// sequence. Loads into wave constants also update a function attribute that records how much
// constant space the function needs.
static const TargetRegisterClass *const Uniform = &ZGPU::UGPRCRegClass;

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

namespace {

/// The constant vector that describes an image.
struct ImageAttributes {
  // Element 0 of the vector. It is used here only to find the number of coordinates.
  unsigned ImageType;
  // Element 1 of the vector equals HalfData. This picks the row of the opcode tables and must
  // agree with the class of the data registers, which checkResultClass asserts.
  bool IsHalf;

  explicit ImageAttributes(const Value *V) {
    constexpr unsigned HalfData = 8;
    auto *Attrs = dyn_cast<ConstantDataVector>(V);
    assert(Attrs);
    ImageType = Attrs->getElementAsInteger(0);
    IsHalf = Attrs->getElementAsInteger(1) == HalfData;
  }
  unsigned getNumCoordinates() const { return getNumImageCoordinates(ImageType); }
  bool hasThreeCoordinates() const { return getNumCoordinates() == 3; }
};

} // namespace

// Gives back Reg itself when it is already of the full uniform class, so callers must not write to
// the result. Any other class, half uniform registers included, is copied. Only one register is
// handled; groups go through copyToUGPRGroup.
static Register copyToUGPR(ZGPUFastISel &S, Register Reg) {
  if (S.getRegClass(Reg) == Uniform)
    return Reg;
  Register Copy = S.MRI.createVirtualRegister(Uniform);
  S.emitCopy(Copy, Reg);
  return Copy;
}

/// The image by its number. Images of kernels are descriptors.
static ResourceAccess getBlockImageOperand(ZGPUFastISel &S, const Value *V) {
  constexpr unsigned NumImmediates = 256;
  ResourceAccess Image;
  Image.IsBindless = true;
  // A null pointer leaves both the number and the register at their defaults, with only IsBindless
  // set.
  if (isa<ConstantPointerNull>(V))
    return Image;
  auto *Cast = dyn_cast<Operator>(V);
  auto *Number = Cast && Cast->getOpcode() == Instruction::IntToPtr
                     ? dyn_cast<ConstantInt>(Cast->getOperand(0))
                     : nullptr;
  // Only an inttoptr of a constant below 256 becomes an immediate. Number 17 is stored as it is,
  // while 300, or a pointer known only at run time, goes into a uniform register and selects the
  // register form of the opcode.
  if (Number && Number->getValue().ult(NumImmediates))
    Image.Number = Number->getZExtValue();
  else
    Image.Reg = copyToUGPR(S, S.getRegForValue(V));
  return Image;
}

/// The coordinates in a group of uniform registers, with room for one more in front of them when
/// HasLeading is set.
static Register copyToUGPRGroup(ZGPUFastISel &S, const Value *V, unsigned NumCoordinates,
                                bool HasLeading) {
  const Register Src = S.getRegForValue(V);
  // At least two coordinates are always provided, because the instructions take two even for
  // images that have one.
  const unsigned Available = S.getNumRegsForValue(V), Count = std::max(NumCoordinates, 2u);
  const bool IsUniform = ZGPURegisterInfo::isUGPRRegisterClass(S.getRegClass(Src));
  // The source can be used in place only when it is uniform, long enough and needs no leading
  // slot. The result may thus be the value's own registers, and callers that write to the group
  // must ask for HasLeading.
  if (IsUniform && !HasLeading && Available >= Count)
    return Src;
  // The group keeps the width of the source, half or full, so the copies below never convert.
  const bool IsHalf = isHalfPrecisionReg(S, Src) || S.getRegClass(Src) == &ZGPU::HUGPRCRegClass;
  const Register Group = S.createResultRegs(IsHalf ? &ZGPU::HUGPRCRegClass : Uniform,
                                            Count + HasLeading, ZGPURI::RegMustVec);
  // Missing coordinates become 0. With one coordinate and HasLeading, the group has three
  // registers: the first is left for the caller to fill, the second takes the coordinate and the
  // third is 0.
  for (unsigned I = 0; I != Count; ++I)
    if (I < Available)
      S.emitCopy(Group + HasLeading + I, Src + I);
    else
      S.buildInstr_r(IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri, Group + HasLeading + I, Source::imm(0),
                     0);
  return Group;
}

/// Where the block goes, and its size: a group that begins with First.
static Register copyBlockDescriptor(ZGPUFastISel &S, Register Group, const Value *Descriptor,
                                    unsigned Count) {
  // Word I - 1 of the descriptor goes to Group + I, since slot 0 belongs to the caller, which must
  // define it. A Count of 3 copies two words and a Count of 2 copies only the first.
  const Register Src = S.getRegForValue(Descriptor);
  for (unsigned I = 1; I != Count; ++I)
    S.emitCopy(Group + I, Src + I - 1);
  return Group;
}

/// What all accesses to images end with.
static void addImage(InstrBuilder &MIB, const ResourceAccess &Image) {
  // The image's number is not added here but by the callers, because the load into wave constants
  // places HW_A1 between the number and these operands.
  Image.addHeapAndMode(MIB);
  MIB.addImm(Mod::ComponentX);
}

/// Half data in half registers, all other in full ones.
static void checkResultClass(ZGPUFastISel &S, Register Reg, bool IsHalf) {
  // The first half of the assertion also rules out uniform registers: block data has to be in
  // ordinary ones.
  const TargetRegisterClass *ResultRC = S.getRegClass(Reg);
  assert((ResultRC == &ZGPU::HalfRCRegClass || ResultRC == &ZGPU::FullRCRegClass) &&
         (ResultRC == &ZGPU::HalfRCRegClass) == IsHalf);
}

//===----------------------------------------------------------------------===//
// From images
//===----------------------------------------------------------------------===//

bool ZGPUHandleLdibBlockLM(ZGPUFastISel &S, const CallInst &Call) {
  assert(!S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn) &&
         "!S.ZTM.need_scratch_LM(S.FuncInfo.Fn)");
  const ImageAttributes Attrs(Call.getArgOperand(4));
  // Size serves both groups. The first holds the address and one or two words of the descriptor,
  // the second two or three coordinates. An image with one coordinate counts as two here, which
  // matches the padding in copyToUGPRGroup.
  const unsigned Size = Attrs.hasThreeCoordinates() ? 3 : 2;
  Register To = S.createResultRegs(Uniform, Size, ZGPURI::RegMustVec);
  S.emitCopy(To, S.getRegForValue(Call.getArgOperand(0)));
  copyBlockDescriptor(S, To, Call.getArgOperand(2), Size);
  const Register At =
      copyToUGPRGroup(S, Call.getArgOperand(3), Attrs.getNumCoordinates(), /*HasLeading=*/false);
  const ResourceAccess Image = getBlockImageOperand(S, Call.getArgOperand(1));

  static constexpr unsigned Opcodes[2][2] = {{ZGPU::FLDIB_BLK_LMi, ZGPU::FLDIB_BLK_LMr},
                                             {ZGPU::HFLDIB_BLK_LMi, ZGPU::HFLDIB_BLK_LMr}};
  InstrBuilder MIB = S.emit(Opcodes[Attrs.IsHalf][Image.isInRegister()]);
  addSources(MIB, To, Size, 3);
  addSources(MIB, At, Size, 3);
  Image.addNumber(MIB);
  addImage(MIB, Image);
  return true;
}

/// The registers that a block fills, as far as its descriptor says.
static unsigned getNumBlockRegs(const Value *Descriptor, const ImageAttributes &Attrs) {
  constexpr unsigned MaxRegs = 64;
  // The descriptor gives the size only if it is constant and the image has two or three
  // coordinates. With two, the size is the upper half of word 0, so 0x00100003 gives 16 registers;
  // with three, it is word 1. In all other cases the largest block is assumed, so that no register
  // the instruction may write is left out.
  auto *Words = dyn_cast<ConstantDataVector>(Descriptor);
  const unsigned NumCoordinates = Attrs.getNumCoordinates();
  const unsigned NumDefs = !Words || NumCoordinates == 1 ? MaxRegs
                           : NumCoordinates == 2 ? unsigned(Words->getElementAsInteger(0) >> 16)
                                                 : unsigned(Words->getElementAsInteger(1));
  assert(NumDefs >= 4 && NumDefs <= 64 && (NumDefs % 4 == 0) && "Bad block size!");
  return NumDefs;
}

// Works like the load into local memory, but the block lands in the registers of the call's
// result, so there is no address operand and the destination must be declared on the instruction.
bool ZGPUHandleLdibBlockGPR(ZGPUFastISel &S, const CallInst &Call) {
  const ImageAttributes Attrs(Call.getArgOperand(3));
  const unsigned Size = Attrs.hasThreeCoordinates() ? 3 : 2;
  Register To = S.createResultRegs(Uniform, Size, ZGPURI::RegMustVec);
  // Defines the first slot, which holds the address in the load into local memory, so that the
  // group is complete and the descriptor words keep their places behind it.
  S.emit(ZGPU::PLACEHOLDER, To).addImm(Mod::ComponentX); // allocation knows the result's place
  copyBlockDescriptor(S, To, Call.getArgOperand(1), Size);
  const Register At =
      copyToUGPRGroup(S, Call.getArgOperand(2), Attrs.getNumCoordinates(), /*HasLeading=*/false);
  const ResourceAccess Image = getBlockImageOperand(S, Call.getArgOperand(0));

  const unsigned NumDefs = getNumBlockRegs(Call.getArgOperand(1), Attrs);
  Register Result = S.getRegForValue(&Call);
  // The opcode is chosen from the attributes, not from the result's type, so the two have to
  // agree.
  checkResultClass(S, Result, Attrs.IsHalf);
  const unsigned GroupSize =
      setVectorHintsForValue(S, Result, NumDefs, S.getRegClass(Result), &Call, ZGPURI::RegMustVec);

  static constexpr unsigned Opcodes[2][2] = {{ZGPU::FLDIB_BLK_GPRi, ZGPU::FLDIB_BLK_GPRr},
                                             {ZGPU::HFLDIB_BLK_GPRi, ZGPU::HFLDIB_BLK_GPRr}};
  InstrBuilder MIB = S.emit(Opcodes[Attrs.IsHalf][Image.isInRegister()]);
  addSources(MIB, To, Size, 3);
  addSources(MIB, At, Size, 3);
  Image.addNumber(MIB);
  addImage(MIB, Image);
  // The explicit operands don't name the destination. These implicit definitions tell later passes
  // which registers the load writes; without them, the readers of the result would have no
  // definition.
  for (unsigned I = 0; I != GroupSize; ++I)
    MIB.addReg(Result + I, RegState::ImplicitDefine);
  return true;
}

//===----------------------------------------------------------------------===//
// Constants of a wave
//===----------------------------------------------------------------------===//

/// One behind the other, in the order in which the module lists their sizes.
unsigned getSubgroupConstantStart(ZGPUFastISel &S, const Value *Destination) {
  // The destination must lead back to a function argument within MaxSteps steps of pointer
  // arithmetic and casts, as the metadata lists sizes by argument number.
  constexpr unsigned MaxSteps = 6, Alignment = 4;
  const Function *F = S.FuncInfo.Fn;
  const NamedMDNode *MSCS = F->getParent()->getNamedMetadata(ModuleName::MaxSubgroupConstantSize);
  assert(MSCS && "No `max_subgroup_constant_size` metadata provided!");
  auto *DstAddrArg = dyn_cast<Argument>(getUnderlyingObject(Destination, MaxSteps));
  assert(DstAddrArg && "Destination index isn't an argument!");

  // Each node belongs to one function: operand 0 is the function and operand 1 is a list of pairs,
  // an argument's number followed by its size.
  for (const MDNode *Node : MSCS->operands()) {
    if (mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) != F)
      continue;
    auto *ArgSizes = dyn_cast_or_null<MDNode>(Node->getOperand(1));
    assert(ArgSizes && "ill-formed `max_subgroup_constant_size`!");
    unsigned StartingAddr = 0;
    for (unsigned I = 0; I + 1 < ArgSizes->getNumOperands(); I += 2) {
      auto *ArgNo = mdconst::dyn_extract_or_null<ConstantInt>(ArgSizes->getOperand(I));
      auto *Size = mdconst::dyn_extract_or_null<ConstantInt>(ArgSizes->getOperand(I + 1));
      assert(ArgNo && Size && "ill-formed `max_subgroup_constant_size`!");
      // Every size is rounded up to 4 before the next argument starts. If the pairs are (0, 6) and
      // (2, 16), argument 0 covers 0 to 8, and argument 2 starts at 8 and ends at 24. The order of
      // the pairs decides the layout, not the argument numbers.
      const unsigned End = alignTo(StartingAddr + Size->getZExtValue(), Alignment);
      if (ArgNo->getZExtValue() == DstAddrArg->getArgNo()) {
        assert(isUInt<11>(StartingAddr) && "Destination index out-of-range!");
        // The attribute keeps the largest end seen so far, so several loads into different
        // arguments can be selected in any order.
        S.ZTM.Functions.setFunctionAttribute(
            F, FuncPerWaveConstSize,
            std::max(End, S.ZTM.Functions.getFunctionAttribute(F, FuncPerWaveConstSize)));
        return StartingAddr;
      }
      StartingAddr = End;
    }
  }
  assert(false && "No `max_subgroup_constant_size` entry provided for this arg!");
}

bool ZGPUHandleLdibBlockConst(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned IntoWaveConstants = 0x8000;
  const ImageAttributes Attrs(Call.getArgOperand(4));
  // One register is enough for the descriptor here. The destination travels separately in HW_A1,
  // so no address shares a group with it.
  const Register Block = copyToUGPR(S, S.getRegForValue(Call.getArgOperand(2)));
  const Register At =
      copyToUGPRGroup(S, Call.getArgOperand(3), Attrs.getNumCoordinates(), /*HasLeading=*/false);
  const ResourceAccess Image = getBlockImageOperand(S, Call.getArgOperand(1));
  const unsigned Start = getSubgroupConstantStart(S, Call.getArgOperand(0));
  // HW_A1 must be written before the load that reads it. The start is first turned into units of
  // the data and then marked: 24 becomes 12 for half data and 6 for full data, giving 0x800C or
  // 0x8006. A start below 2048, as asserted above, can't reach the marking bit.
  S.emit(ZGPU::IMOVA1i, ZGPU::HW_A1)
      .addImm(Start / (Attrs.IsHalf ? 2 : 4) | IntoWaveConstants)
      .addImm(Mod::ComponentX);

  static constexpr unsigned Opcodes[2][2] = {{ZGPU::FLDIB_BLK_Ci, ZGPU::FLDIB_BLK_Cr},
                                             {ZGPU::HFLDIB_BLK_Ci, ZGPU::HFLDIB_BLK_Cr}};
  InstrBuilder MIB = S.emit(Opcodes[Attrs.IsHalf][Image.isInRegister()]).addReg(Block);
  addSources(MIB, At, Attrs.hasThreeCoordinates() ? 3 : 2, 3);
  Image.addNumber(MIB);
  MIB.addReg(ZGPU::HW_A1);
  addImage(MIB, Image);
  // The implicit definition of the first constant makes the load count as a writer of the wave
  // constants, so that their readers depend on it.
  MIB.addReg(Attrs.IsHalf ? ZGPU::HPWC0_a : ZGPU::PWC0_a, RegState::ImplicitDefine);
  return true;
}

//===----------------------------------------------------------------------===//
// From local memory
//===----------------------------------------------------------------------===//

/// Operands: three words of the address, the number of vectors, the kind of data.
bool ZGPUHandleLdlBlock(ZGPUFastISel &S, const CallInst &Call) {
  // The kind of data has its own numbering in this call; 55 is not comparable with the 8 that
  // ImageAttributes tests for.
  constexpr unsigned HalfData = 55, NumResults = 32;
  assert(!S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn) &&
         "!S.ZTM.need_scratch_LM(S.FuncInfo.Fn)");
  const bool IsHalf = cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue() == HalfData;
  // A number of vectors that isn't constant leaves the full 32 results reserved. A constant 3
  // reserves 12.
  unsigned Count = NumResults;
  if (auto *Vectors = dyn_cast<ConstantInt>(Call.getArgOperand(3))) {
    const uint64_t NumVecDefs = Vectors->getZExtValue();
    assert(NumVecDefs >= 1 && NumVecDefs <= 8 && "Bad number of vectors!");
    Count = 4 * NumVecDefs;
  }
  Register Result = S.getRegForValue(&Call);
  checkResultClass(S, Result, IsHalf);
  const unsigned GroupSize =
      setVectorHintsForValue(S, Result, Count, S.getRegClass(Result), &Call, ZGPURI::RegMustVec);
  // Arguments 0 and 1 form one pair of adjacent registers, 2 and 3 another; the two pairs need not
  // be neighbours. Argument 3, the number of vectors, is passed in a register even when it is
  // constant.
  Register Words[4];
  for (unsigned I = 0; I != 4; I += 2) {
    Words[I] = S.createResultRegs(Uniform, 2, ZGPURI::RegMustVec);
    Words[I + 1] = Words[I] + 1;
    S.emitCopy(Words[I], S.getRegForValue(Call.getArgOperand(I)));
    S.emitCopy(Words[I + 1], S.getRegForValue(Call.getArgOperand(I + 1)));
  }
  InstrBuilder MIB = S.emit(IsHalf ? ZGPU::HFLDL_BLKr : ZGPU::FLDL_BLKr);
  // The instruction has 32 definitions whatever the block's size, and they must come before the
  // sources. With a group of 12, the other 20 are dead definitions of the null register, which
  // occupy no real ones.
  for (unsigned I = 0; I != NumResults; ++I)
    if (I < GroupSize)
      MIB.addDef(Result + I);
    else
      MIB.addDef(ZGPU::HW_NULL0, RegState::Dead);
  for (Register Word : Words)
    MIB.addReg(Word);
  MIB.addImm(Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Into images
//===----------------------------------------------------------------------===//

bool ZGPUHandleStibBlock(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned NumSources = 64;
  const Value *SrcData = Call.getArgOperand(1);
  assert(SrcData);
  const ImageAttributes Attrs(Call.getArgOperand(5));
  // Unlike in the load from local memory, the number of vectors must be a constant here, because
  // it decides how many registers the store reads. The value may have more registers than that: 3
  // vectors store the first 12 and ignore the rest.
  const uint64_t NumSrcVecs = cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue();
  const uint64_t NumSrcs = 4 * NumSrcVecs;
  assert(NumSrcVecs >= 1 && NumSrcVecs <= 16 && NumSrcs <= S.getNumRegsForValue(SrcData) &&
         "Bad number of vectors!");
  // The data must lie in consecutive registers, since the sources are named by counting up from
  // the first one.
  const Register Src = getValueGroup(S, SrcData);
  checkResultClass(S, Src, Attrs.IsHalf);
  // The leading slot is filled by the copy that follows, so the word from argument 2 stands
  // directly before the coordinates. Asking for it also guarantees a fresh group, so this write
  // can't change the registers of the coordinates' own value.
  const Register Group =
      copyToUGPRGroup(S, Call.getArgOperand(3), Attrs.getNumCoordinates(), /*HasLeading=*/true);
  S.emitCopy(Group, S.getRegForValue(Call.getArgOperand(2)));
  const ResourceAccess Image = getBlockImageOperand(S, Call.getArgOperand(0));

  static constexpr unsigned Opcodes[2][2] = {{ZGPU::FSTIB_BLKi, ZGPU::FSTIB_BLKr},
                                             {ZGPU::HFSTIB_BLKi, ZGPU::HFSTIB_BLKr}};
  InstrBuilder MIB = S.emit(Opcodes[Attrs.IsHalf][Image.isInRegister()]);
  addSources(MIB, Src, NumSrcs, NumSources);
  // The group has one register more than in the loads: four with three coordinates, otherwise
  // three, because of the leading word.
  addSources(MIB, Group, Attrs.hasThreeCoordinates() ? 4 : 3, 4);
  Image.addNumber(MIB);
  addImage(MIB, Image);
  return true;
}

} // namespace zgpu
