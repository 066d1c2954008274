//===- Entry.cpp - How arguments reach a function -------------------------===//
//
// A function that is called gets its arguments in registers, or in its frame when
// those run out. A kernel gets them in constant registers, where this file lays them
// out:
//
//   written images | all other arguments, in their order
//
// The copies out of the constant registers are made at the end of selection, in the
// block that uses them. Images, samplers and pipes are numbers of resource slots.
//
// Metadata for the driver is made from the records that the target machine gets here.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUFrameLowering.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KernelResources.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/Analysis.h"
#include "llvm/CodeGen/CallingConvLower.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Functions that are called
//===----------------------------------------------------------------------===//

void reserveFrameWords(const Module &M, MachineFunction &MF) {
  // A function keeps two words at the bottom of its frame by default: fixed slots at offsets 0 and
  // 4, with EntryFrameBytes 8. The graphics test comes first, so such a module keeps none,
  // whatever the second test would say.
  unsigned Words = 2;
  if (isGraphicsModule(&M) || isLegacyGraphicsModule(&M))
    Words = 0;
  else if (isForeignModule(&M) && !M.getModuleFlag(ModuleName::UseLibCalls))
    Words = 1;
  for (unsigned I = 0; I != Words; ++I)
    createFixedSlot(MF, 4, 4 * I);
  MF.getInfo<ZGPUMachineFunctionInfo>()->EntryFrameBytes = 4 * Words;
}

/// One piece for each register of each argument.
static void collectIncomingPieces(ZGPUFastISel &S, const Function &F,
                                  SmallVectorImpl<ISD::InputArg> &Pieces) {
  // Pieces come out in the order argument, member, register. lowerFormalArguments and
  // lowerKernelArguments walk their arguments in step with this order and have no other link
  // between the two, so it must not change.
  for (const Argument &A : F.args()) {
    SmallVector<EVT, 4> Types;
    ComputeValueVTs(S.TLI, S.DL, A.getType(), Types);
    for (EVT VT : Types) {
      ISD::ArgFlagsTy Flags;
      if (A.hasAttribute(Attribute::ZExt))
        Flags.setZExt();
      if (A.hasAttribute(Attribute::SExt))
        Flags.setSExt();
      if (A.hasAttribute(Attribute::InReg))
        Flags.setInReg();
      if (A.hasAttribute(Attribute::StructRet))
        Flags.setSRet();
      if (A.hasAttribute(Attribute::Nest))
        Flags.setNest();
      if (A.hasByValAttr()) {
        Type *Pointee = A.getParamByValType();
        Flags.setByVal();
        Flags.setByValSize(S.DL.getTypeAllocSize(Pointee));
        // An alignment written on the parameter wins; the target's choice for the pointee is only
        // the fallback.
        Flags.setMemAlign(
            A.getParamAlign().getValueOr(Align(S.TLI.getByValTypeAlignment(Pointee, S.DL))));
      }
      Flags.setOrigAlign(S.DL.getABITypeAlign(VT.getTypeForEVT(S.Context)));

      MVT RegisterVT = S.TLI.getRegisterType(S.Context, VT);
      unsigned NumRegs = S.TLI.getNumRegisters(S.Context, VT);
      for (unsigned Part = 0; Part != NumRegs; ++Part) {
        ISD::ArgFlagsTy PartFlags = Flags;
        // Only the first register of a split value keeps the value's alignment. With two
        // registers, part 0 is marked as split and part 1 gets alignment 1, so that the second can
        // follow the first without a gap.
        if (NumRegs > 1 && Part == 0)
          PartFlags.setSplit();
        else if (Part > 0)
          PartFlags.setOrigAlign(Align(1));
        // The last operand is the index of the part, not an offset in bytes. The argument number
        // beside it is what countPieces looks for later.
        Pieces.emplace_back(PartFlags, RegisterVT, VT, !A.use_empty(), A.getArgNo(), Part);
      }
    }
  }
}

static void lowerFormalArguments(ZGPUFastISel &S, const Function &F,
                                 ArrayRef<ISD::InputArg> Pieces) {
  SmallVector<CCValAssign, 16> Locations;
  CCState State(F.getCallingConv(), F.isVarArg(), *S.MF, Locations, S.Context);
  // This has to precede the analysis: arguments that end up in the frame are then placed behind
  // the reserved bytes.
  State.AllocateStack(ReservedArgumentBytes, Align(4));
  State.AnalyzeFormalArguments(SmallVector<ISD::InputArg, 16>(Pieces.begin(), Pieces.end()),
                               ZGPUTargetLowering::CCAssignFnForArguments(S.ZTM));
  reserveFrameWords(*F.getParent(), *S.MF);
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->beginKernelArgInfo(Pieces.size());
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->initSamplerLiterals(F);

  MachineBasicBlock &Entry = S.MF->front();
  // Start stays at the instruction that was first on entry, or at the end of an empty block.
  // Everything is inserted directly before it, so the copies and loads keep the order of the
  // arguments.
  MachineBasicBlock::iterator Start = Entry.begin();
  auto Location = Locations.begin();
  for (const Argument &A : F.args()) {
    // Location moves on by this count for each argument. It has to equal the number of pieces
    // collected for the argument, or all later arguments would read their neighbour's place.
    unsigned Count = getNumRegComponents(S.getLegalVT(A.getType()));
    Register First;
    assert(Count <= Locations.end() - Location && "an argument of a type that can't be passed");
    for (unsigned C = 0; C != Count; ++C, ++Location) {
      MVT VT = Location->getLocVT();
      // Only 32-bit locations use full registers, all others use half registers. The first
      // component decides for the whole argument, because its registers are created together and
      // addressed as First + C.
      bool Full = VT == MVT::i32 || VT == MVT::f32;
      if (C == 0) {
        First = S.createResultRegs(Full ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass, Count,
                                   ZGPURI::RegMustVec);
        S.LocalValueMap[&A] = First;
      }
      ZGPUKernelArgInfo Record;
      if (Location->isRegLoc()) {
        Register Reg = Location->getLocReg();
        Record.kind = 1;
        Record.reg = Reg;
        // No instruction of this function defines the physical register, so it must be declared
        // live on entry before the copy may read it.
        S.MRI.addLiveIn(Reg);
        BuildMI(Entry, Start, S.DbgLoc, S.TII.get(TargetOpcode::COPY), First + C).addReg(Reg);
      } else {
        // From here on the record's reg is an offset in the frame and no register; its kind keeps
        // the default value, where a register argument has 1.
        int Offset = getArgumentSlotOffset(Location->getLocMemOffset());
        // The load must match the width and the register class chosen above. Types other than the
        // four named here are loaded as a byte.
        unsigned Opcode = VT == MVT::i16   ? ZGPU::HILOADp
                          : VT == MVT::i32 ? ZGPU::ILOADp
                          : VT == MVT::f16 ? ZGPU::HFLOADp
                          : VT == MVT::f32 ? ZGPU::FLOADp
                                           : ZGPU::BLOADZ8p;
        Record.reg = Offset;
        int Slot = createFixedSlot(*S.MF, VT.getStoreSize(), Offset);
        BuildMI(Entry, Start, S.DbgLoc, S.TII.get(Opcode), First + C)
            .addFrameIndex(Slot)
            .addImm(0)
            .addImm(1)
            .addImm(Mod::ComponentX);
      }
      // Each record tells how many registers are left from its own on: an argument with three
      // components is recorded with 3, 2 and 1.
      S.MF->getInfo<ZGPUMachineFunctionInfo>()->addKernelArgInfo(Record, Count - C, 0);
    }
  }
}

//===----------------------------------------------------------------------===//
// Kernels
//===----------------------------------------------------------------------===//

namespace {

/// What kind of thing a kernel's argument is.
enum class ArgKind { Value, ReadImage, WrittenImage, Sampler };

/// Records of a kernel's argument say so by number.
enum ArgRecordKind : unsigned { InConstants = 1, IsImage = 2, IsSampler = 3 };

} // namespace

/// The stable numbers of the first constant components.
static const uint32_t FullConstants = ZGPU::toStableReg(ZGPU::constFull(0)),
                      HalfConstants = ZGPU::toStableReg(ZGPU::constHalf(0));

namespace {

/// Gives a kernel's arguments their constant components, one behind the other.
struct KernelArgPlaces {
  // Counts 32-bit components from FullConstants on. Half registers are numbered from the same
  // counter, at twice its value.
  unsigned Next;      ///< free component
  unsigned Alignment; ///< of an argument: pointers start at an even component when they take two
  /// With device-side queues, images and samplers need a constant of their own.
  bool ResourcesTakeOne;
  // Indexed by argument number; an entry of Unset means that the argument has no slot.
  SmallVector<uint32_t, 8> resArgSlotIDs;

  // With an alignment of 2, component 5 becomes 6 and 6 stays. Calling it again without taking a
  // component changes nothing.
  void align() { Next = alignTo(Next, Alignment); }
  // The result is a stable register number, or 0 when resources take no constant; Next moves only
  // in the first case.
  uint32_t takeForResource() { return ResourcesTakeOne ? FullConstants + Next++ : 0; }
  uint32_t getSlot(const Argument &Arg) const {
    const Argument *I = &Arg;
    assert(!resArgSlotIDs.empty() && "missing resource ID metadata");
    assert(I->getArgNo() < resArgSlotIDs.size() && "missing resource ID metadata (out of bound)");
    const uint32_t slotID = resArgSlotIDs[I->getArgNo()], ZGPU_INVALID_RESOURCE_ID = Unset;
    assert(slotID != ZGPU_INVALID_RESOURCE_ID);
    return slotID;
  }
};

} // namespace

static ArgKind classifyArgument(const Argument &A, bool IsOpenCL) {
  // An image that is both read and written counts as written, so it is placed in the first pass
  // with the write-only ones.
  if (isImagePointer(A.getType()))
    return getIRAttribute(A, IRAttribute::write_only) || getIRAttribute(A, IRAttribute::read_write)
               ? ArgKind::WrittenImage
               : ArgKind::ReadImage;
  // A sampler has the type of a plain integer. What tells it apart is a call of this intrinsic
  // among its users; without one it is passed as a value.
  auto IsSamplerUse = [](const User *U) {
    return getIntrinsicID(U) == Intrinsic::opencl_kernel_argument_samplert_fake_use;
  };
  if (IsOpenCL && A.getType()->isIntegerTy() && any_of(A.users(), IsSamplerUse))
    return ArgKind::Sampler;
  return ArgKind::Value;
}

/// The record of an image or a sampler, and its constants.
static ZGPUKernelArgInfo placeResource(const Argument &A, ArgKind Kind, KernelArgPlaces &Places) {
  ZGPUKernelArgInfo Record;
  Record.kind = Kind == ArgKind::Sampler ? IsSampler : IsImage;
  // For resources, reg holds the slot number and info the constant, if there is one.
  Record.reg = Places.getSlot(A);
  // A tensor has a second constant: the first of the two when it is written.
  const bool IsTensor = Kind != ArgKind::Sampler && getIRAttribute(A, IRAttribute::_tensor_);
  // The order of these three steps is the layout. If Next is 4 and resources take a constant, a
  // written tensor gets secondInfo 4 and info FullConstants + 5, a read one info FullConstants + 4
  // and secondInfo 5. Note that secondInfo is a bare component index, while info includes
  // FullConstants.
  if (IsTensor && Kind == ArgKind::WrittenImage)
    Record.secondInfo = Places.Next++;
  Record.info = Places.takeForResource();
  if (IsTensor && Kind == ArgKind::ReadImage)
    Record.secondInfo = Places.Next++;
  return Record;
}

static SmallVector<ZGPUKernelArgInfo, 4> placeWrittenImages(const Function &F, bool IsOpenCL,
                                                            KernelArgPlaces &Places) {
  SmallVector<ZGPUKernelArgInfo, 4> Images;
  for (const Argument &A : F.args()) {
    // Runs for every argument, not just for written images. Any argument at all therefore rounds
    // Next up, even in a kernel that writes no image.
    Places.align();
    if (classifyArgument(A, IsOpenCL) == ArgKind::WrittenImage)
      Images.push_back(placeResource(A, ArgKind::WrittenImage, Places));
  }
  return Images;
}

/// The slot, and two registers that later passes may give other contents. Its code goes in front of
/// Start.
static void lowerResourceArgument(ZGPUFastISel &S, const Argument &A, ZGPUKernelArgInfo Record,
                                  MachineBasicBlock::iterator Start) {
  Record.typeName = A.getName().str();
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->addKernelArgInfo(Record, 1, 0);
  MachineBasicBlock &Entry = S.MF->front();
  // Slot keeps the number itself, while users of the argument read Slot + 1. Changing one of the
  // two copies thus leaves the original number intact.
  Register Slot = S.createResultRegs(&ZGPU::FullRCRegClass, 3, ZGPURI::RegNone);
  S.clearRegAllocationHintRange(Slot, 3);
  S.LocalValueMap[&A] = Slot + 1;
  BuildMI(Entry, Start, S.DbgLoc, S.TII.get(ZGPU::IMOVri), Slot)
      .addImm(Record.reg)
      .addImm(Mod::ComponentX);
  for (unsigned I : {1, 2})
    BuildMI(Entry, Start, S.DbgLoc, S.TII.get(TargetOpcode::COPY), Slot + I).addReg(Slot);
}

/// Where the value lies is known now, the copies come at the end of selection. Number counts the
/// arguments of all kernels. Returns how many constant components it takes from Next on.
static unsigned lowerValueArgument(ZGPUFastISel &S, const Argument &A, unsigned Number, MVT VT,
                                   unsigned Components, unsigned Next) {
  const bool HasPipeSize = A.getType()->isPointerTy() && getIRAttribute(A, IRAttribute::_pipe_);
  unsigned Space = A.getType()->isPointerTy() ? A.getType()->getPointerAddressSpace() : 0;
  bool IsStructByValue = A.hasByValAttr() && A.getParamByValType()->isStructTy();
  unsigned Flag = Space == AddressSpace::Constant || IsStructByValue;
  // A pipe takes four components whatever its pointer needs. If the pointer has two, four
  // registers and four constants are set aside, but NumCopies stays at two.
  unsigned Count = HasPipeSize ? 4 : Components;
  KernelArgLoad Load;
  Load.LocationType = VT;
  Load.NumRegs = Count;
  Load.NumCopies = HasPipeSize ? Components : Count;
  ZGPUKernelArgInfo Record;
  Record.typeName = A.getName().str();
  Record.kind = InConstants;

  const TargetRegisterClass *RC = &ZGPU::FullRCRegClass;
  // Size is what the caller's counter advances by, ConstRegs is what the record reports. They part
  // ways only for placed arguments, which still use up their ordinary components.
  unsigned Size = Count, ConstRegs = Count;
  KernelArgConstInfo Placement;
  switch (VT.SimpleTy) {
  case MVT::i32:
  case MVT::i64:
  case MVT::f32:
    Load.ConstReg = FullConstants + Next;
    // Number must count as the analysis did that filled the table, through all kernels. For a
    // placed argument, info names the place it was given and reg still names the ordinary one.
    if (S.ZTM.Arguments.getKernelArgConstInfo(Number, Placement) && Placement.promoted) {
      Load.IsPlaced = true;
      Load.IsPointerPair = S.TLI.getPointerTy(S.DL, Space) == MVT::i64;
      Record.info = Placement.offset + FullConstants;
      ConstRegs = Placement.size;
      Flag = 2;
      // The end of the placement is recorded here because it may lie beyond the components that
      // Next counts.
      S.ZTM.Constants.recordConstRegUse(Record.info + Placement.size);
    }
    break;
  case MVT::i16:
  case MVT::f16:
    // Two half components share a full one, so an argument that starts at full component 3 starts
    // at half component 6.
    Load.ConstReg = HalfConstants + 2 * Next;
    RC = &ZGPU::HalfRCRegClass;
    break;
  case MVT::f64:
    assert(0 && "Not supported type.");
  default:
    Load.ConstReg = HalfConstants + 2 * Next;
    RC = &ZGPU::ByteRCRegClass;
    // Two bytes share a half component: three bytes give (3 + 1) / 2 = 2.
    Size = ConstRegs = (Count + 1) / 2;
    break;
  }
  Record.reg = Load.ConstReg;
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->addKernelArgInfo(Record, ConstRegs, Flag);
  // The registers exist from now on, so that selection can use them, but nothing defines them
  // until emitKernelArgCopy runs. KernelArgLoads is the only link between the two.
  Load.FirstReg = S.createResultRegs(RC, Count, ZGPURI::RegMayVec);
  S.LocalValueMap[&A] = Load.FirstReg;
  S.KernelArgLoads.push_back(Load);
  return Size;
}

/// How many registers does A take? Each member of a structure has its own.
static unsigned countPieces(ZGPUFastISel &S, const Argument &A, ArrayRef<ISD::InputArg> Pieces) {
  // The legal type gives the count for everything but structures; for those, the collected pieces
  // with this argument's number are counted.
  if (!A.getType()->isStructTy())
    return getNumRegComponents(S.getLegalVT(A.getType()));
  return count_if(
      Pieces, [&](const ISD::InputArg &Piece) { return Piece.getOrigArgIndex() == A.getArgNo(); });
}

static unsigned &numLoweredKernelArgs(const ZGPUFastISel &S) {
  // The total outlives the function and is returned by reference so that lowerKernelArguments can
  // raise it. After kernels with 3 and 2 arguments, argument 1 of the next kernel has number 5 + 1
  // = 6.
  return static_cast<const ZGPUTargetLowering &>(S.TLI).ZGPULoweringFuncArgsCount;
}

static void lowerKernelArguments(ZGPUFastISel &S, const Function &F,
                                 ArrayRef<ISD::InputArg> Pieces) {
  constexpr unsigned MaxWrittenImages = 64;
  const bool IsOpenCL = S.ShaderKindFlags & ZGPUFastISel::OpenCLModule;
  S.ZTM.Functions.setFunctionAttribute(&F, FuncBudgetMode,
                                       getIRAttribute(F, IRAttribute::Acc16Bit));
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->beginKernelArgInfo(Pieces.size());
  S.MF->getInfo<ZGPUMachineFunctionInfo>()->initSamplerLiterals(F);

  // The initializers follow the order of the members of KernelArgPlaces: Next, Alignment,
  // ResourcesTakeOne, resArgSlotIDs.
  KernelArgPlaces Places = {S.ZTM.Arguments.KernelSymbolConstStart, S.Is64Bit ? 2u : 1u,
                            S.ZTM.Functions.getFunctionAttribute(&F, FuncUsesDeviceQueue) ||
                                S.ZTM.Functions.getFunctionAttribute(&F, FuncIsEnqueuedBlock),
                            getKernelArgumentSlots(F)};
  // This pass must be complete before the loop below places anything, since it moves Next past the
  // constants of all written images.
  const SmallVector<ZGPUKernelArgInfo, 4> WrittenImages = placeWrittenImages(F, IsOpenCL, Places);
  if (WrittenImages.size() > MaxWrittenImages) {
    S.ZTM.setCompileFailureKind(TooManyResources);
    jumpToRecoveryPoint(("the kernel '" + F.getName() + "' writes " + Twine(WrittenImages.size()) +
                         " images and may write " + Twine(MaxWrittenImages))
                            .str()
                            .c_str());
  }

  // The images were collected in argument order, and the loop below classifies by the same
  // function, so taking one record for each written image pairs them correctly.
  auto NextWrittenImage = WrittenImages.begin();
  // Taken before anything is inserted, so that the code for resources stays in argument order in
  // front of the block's first instruction.
  const MachineBasicBlock::iterator Start = S.MF->front().begin();
  auto Piece = Pieces.begin();
  for (const Argument &A : F.args()) {
    unsigned Components = countPieces(S, A, Pieces);
    assert(Components && Components <= Pieces.end() - Piece &&
           "an argument of a type that can't be passed");
    Places.align();
    const ArgKind Kind = classifyArgument(A, IsOpenCL);
    // lowerValueArgument gets Next by value and returns what it used; only this line moves the
    // counter. The type of the first piece stands for the whole argument.
    if (Kind == ArgKind::Value)
      Places.Next += lowerValueArgument(S, A, numLoweredKernelArgs(S) + A.getArgNo(), Piece->VT,
                                        Components, Places.Next);
    else
      lowerResourceArgument(S, A,
                            Kind == ArgKind::WrittenImage ? *NextWrittenImage++
                                                          : placeResource(A, Kind, Places),
                            Start);
    // Resources have pieces too. Skipping them here keeps Piece on the first piece of the next
    // argument.
    Piece += Components;
  }

  if (Places.Next > ZGPU::NUM_CONST_FULL) // what fits here, but not into the chip, is refused later
    jumpToRecoveryPoint(("the kernel '" + F.getName() + "' has arguments for " +
                         Twine(Places.Next) +
                         " components of constant registers, and the limit is " +
                         Twine(getChipValue(ChipValue::ZV_CONST_REGS_CLASS3) * 4))
                            .str()
                            .c_str());

  // Raised only after the loop, which adds each argument's own number to the old total.
  numLoweredKernelArgs(S) += F.arg_size();
  // A placed argument may already have recorded a higher end, and the test leaves that one alone.
  if (S.ZTM.Constants.getMaxConstRegUsed() < FullConstants + Places.Next)
    S.ZTM.Constants.recordConstRegUse(FullConstants + Places.Next);
}

//===----------------------------------------------------------------------===//
// Copies out of constant registers
//===----------------------------------------------------------------------===//

static void emitKernelArgCopy(ZGPUFastISel &S, const KernelArgLoad &Load, MachineBasicBlock &MBB) {
  S.FuncInfo.MBB = &MBB;
  S.FuncInfo.InsertPt = MBB.getFirstNonPHI();
  Register First = Load.FirstReg;
  auto ConstReg = [&](unsigned I) { return ZGPU::fromStableReg(Load.ConstReg + I); };

  // The value of a placed argument isn't copied from its ordinary constants. The register still
  // needs a definition for its users, so it is set to zero, and so is the second half of a 64-bit
  // pointer.
  if (Load.IsPlaced) {
    S.emit(ZGPU::IMOVri, First).addImm(0).addImm(Mod::ComponentX);
    if (Load.IsPointerPair)
      S.emit(ZGPU::IMOVri, First + 1).addImm(0).addImm(Mod::ComponentX);
    return;
  }
  switch (Load.LocationType.SimpleTy) {
  case MVT::i32:
  case MVT::i64:
  case MVT::f32:
    // NumCopies, not NumRegs, is the limit: a pipe's surplus registers get no copy. The copies run
    // from the last component to the first.
    for (unsigned I = Load.NumCopies; I--;)
      S.emit(TargetOpcode::COPY, First + I).addReg(ConstReg(I));
    return;
  case MVT::i16:
  case MVT::f16:
    for (unsigned I = 0; I != Load.NumRegs; ++I)
      S.emit(TargetOpcode::COPY, First + I).addReg(ConstReg(I));
    return;
  case MVT::i1:
  case MVT::i8:
    break;
  default:
    assert(0 && "Not supported type.");
  }

  // Bytes lie in pairs.
  if (Load.NumRegs == 1) {
    // A single byte is copied as it is, without the mask that separates two bytes of a pair.
    S.emit(TargetOpcode::COPY, First).addReg(ConstReg(0));
    return;
  }
  const TargetRegisterClass *RC = S.MRI.getRegClass(First);
  // Three bytes show the steps: the pair in constant 0 gives First from its low byte and First + 1
  // after a shift by 8, then constant 1 gives First + 2 and the loop ends before its high byte.
  for (unsigned I = 0; I < Load.NumRegs; I += 2) {
    Register Pair = S.MRI.createVirtualRegister(RC);
    S.emit(TargetOpcode::COPY, Pair).addReg(ConstReg(I / 2));
    S.buildInstr(ZGPU::HANDri, First + I, Pair, Source::imm(255));
    if (I + 1 == Load.NumRegs)
      break;
    Register High = S.emitInst_rr(ZGPU::HISHRri, RC, Pair, Source::imm(8));
    S.buildInstr(ZGPU::HANDri, First + I + 1, High, Source::imm(255));
  }
}

void emitKernelArgLoads(ZGPUFastISel &S, const KernelArgLoad &Load) {
  bool IsUsed = false;
  // One used register is enough to copy the whole argument; an argument without uses leaves no
  // instruction behind. finishFunction applies the register fixups before this test, so uses that
  // they redirect are counted.
  for (unsigned I = 0; I != Load.NumRegs; ++I)
    IsUsed |= !S.MRI.use_empty(Load.FirstReg + I);
  if (IsUsed)
    emitKernelArgCopy(S, Load, *getFirstBlockAfterPreamble(*S.MF));
}

//===----------------------------------------------------------------------===//
// All functions
//===----------------------------------------------------------------------===//

bool ZGPUFastISel::selectFunctionEntry(const Function &F) {
  assert(FuncInfo.CanLowerReturn && "A function without sret pointer?");
  SmallVector<ISD::InputArg, 16> Pieces;
  // Both ways of lowering start from the same pieces; only the places they assign to them differ.
  collectIncomingPieces(*this, F, Pieces);
  if (isKernel(F))
    lowerKernelArguments(*this, F, Pieces);
  else
    lowerFormalArguments(*this, F, Pieces);
  // Every block sees the arguments.
  for (const Argument &A : F.args())
    if (Register Reg = LocalValueMap.lookup(&A))
      FuncInfo.ValueMap[&A] = Reg;
  // There is no path that returns false: what can't be lowered ends in an assertion or at the
  // recovery point.
  return true;
}

} // namespace zgpu
