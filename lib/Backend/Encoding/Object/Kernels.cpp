//===- Kernels.cpp - The kernels with their arguments ---------------------===//
//
// One section describes all kernels of a module: a header with the registers of
// the values that the driver delivers, then the kernels, each with its arguments
// behind it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/KernelResources.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

using Kernel = ZGPUObjKernelSymbol;
using KernelArg = ZGPUObjKernelArgSymbol;

// Values of waveSize in the kernel records. finishKernelRecords takes a minimum over them, so
// their order matters.
static constexpr uint32_t SingleWave = 8, DoubleWave = 16;

// Walks the records in place. They vary in length, so each is found only through the length of the
// one before. The name stands directly behind the fixed part and leads back to the function. Visit
// gets a reference into the section's bytes and must not resize them. The header must already be
// there, so writeKernelRecords has to come first.
template <typename FunctionT> void ZGPUMachineObjWriter::forEachKernel(FunctionT Visit) {
  std::vector<uint8_t> &Bytes = Object.sections[SECT_KERNELS].bytes;
  const uint32_t Count = reinterpret_cast<KernelSectionHeader *>(Bytes.data())->numKernels;
  size_t Place = sizeof(KernelSectionHeader);
  for (uint32_t I = 0; I < Count; ++I) {
    auto &K = *reinterpret_cast<Kernel *>(&Bytes[Place]);
    Visit(K, M.getFunction({reinterpret_cast<char *>(&K + 1), K.nameLength}));
    // The length covers the name, the samplers and the arguments too, so this lands on the next
    // kernel.
    Place += K.length;
  }
}

//===----------------------------------------------------------------------===//
// Header
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::writeKernelRecords() {
  // Filled while the kernels are appended, and copied to the front of the section only when
  // numKernels is final.
  KernelSectionHeader Header = {};
  // Pairs each header field with the symbol whose register it receives, so a new value from the
  // driver needs only a new row if it has no condition.
  static constexpr std::pair<uint32_t KernelSectionHeader::*, const char *> Symbols[] = {
      {&KernelSectionHeader::dividedGlobalSize, "_CL_divided_global_size"},
      {&KernelSectionHeader::combinedGlobalSize, "_CL_combined_global_size"},
      {&KernelSectionHeader::dividedGlobalOffset, "_CL_divided_global_offset"},
      {&KernelSectionHeader::combinedGlobalOffset, "_CL_combined_global_offset"},
      {&KernelSectionHeader::localSize, "_CL_local_size"},
      {&KernelSectionHeader::workDim, "_CL_work_dim"},
      {&KernelSectionHeader::localId, "_CL_local_id"},
      {&KernelSectionHeader::combinedNumGroups, "_CL_combined_num_groups"},
      {&KernelSectionHeader::dividedNumGroups, "_CL_divided_num_groups"},
      {&KernelSectionHeader::groupIdOffset, "_CL_group_id_offset"},
      {&KernelSectionHeader::dividedGroupId, "_CL_divided_group_id"},
      {&KernelSectionHeader::localOffset, "_CL_local_offset"},
      {&KernelSectionHeader::exLockPtr, "_CL_gpu_ex_lock_ptr"},
      {&KernelSectionHeader::atomicLockPtr, "_CL_gpu_atomic_lock_ptr"},
      {&KernelSectionHeader::privateMemBase, "_CL_private_mem_base"},
      {&KernelSectionHeader::privateMemEnd, "_CL_private_mem_end"},
      {&KernelSectionHeader::localMemBase, "_CL_local_mem_base"},
      {&KernelSectionHeader::localMemEnd, "_CL_local_mem_end"},
      {&KernelSectionHeader::printfBuffer, "_CL_printf_buffer_reg"},
      {&KernelSectionHeader::deviceQueue, "_CL_device_queue_reg"},
      {&KernelSectionHeader::eventQueue, "_CL_event_queue_reg"},
      {&KernelSectionHeader::profilingBuffer, "_CL_profiling_buffer_reg"},
      {&KernelSectionHeader::enqueuedLocalSize, "_CL_enqueued_local_size"},
      {&KernelSectionHeader::scratchLM, "_CL_scratch_LM_reg"},
      {&KernelSectionHeader::ucheTrapBase, "_CL_uche_trap_base_reg"},
  };
  for (auto [Field, Name] : Symbols)
    Header.*Field = getSymbolHWReg(Name);
  // Without the need for it, the field stays 0 from the initialization.
  if (TM.Facts.NeedsLocalLinearId)
    Header.localLinearId = getSymbolHWReg("_CL_local_linear_id");
  // Starts at the largest value, because finishKernelRecords only ever lowers it.
  Header.smallestWaveSize = DoubleWave;
  Header.hasOption125 = TM.getCompileOptions().LlcOption125 != Unset;
  Header.isSplit = hasMetadata(ModuleName::SplitClProgram);

  // Reserves the header's place. The vector can move its bytes as it grows, so a pointer to the
  // header couldn't be kept during the loop.
  std::vector<uint8_t> Section(sizeof(Header));
  for (Function &F : M)
    if (!F.isDeclaration() && isKernel(F)) {
      appendKernel(Section, F);
      ++Header.numKernels;
    }
  std::memcpy(Section.data(), &Header, sizeof(Header));
  // A short section is filled up with zero bytes. Readers that go by numKernels, such as
  // forEachKernel, never reach them.
  constexpr size_t SmallestSection = 348;
  Section.resize(std::max(Section.size(), SmallestSection));
  // Read before the call, because the order in which arguments are evaluated is unspecified and
  // the move could come first.
  const uint32_t Size = Section.size();
  setRaw(SECT_KERNELS, 1, Size, std::move(Section));
}

//===----------------------------------------------------------------------===//
// A kernel
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::appendKernel(std::vector<uint8_t> &Section, Function &F) {
  auto Attribute = [&](FunctionAttribute Kind) -> uint32_t {
    return TM.Functions.getFunctionAttribute(&F, Kind);
  };
  const SmallVector<uint32_t, 8> Samplers = getKernelSamplerLiterals(F);
  const auto &Info = *TM.getMachineFunction(F)->getInfo<ZGPUMachineFunctionInfo>();
  const KernelRecords::Dimensions Size = Info.getWorkGroupSize();
  const StringRef Name = F.getName();

  Kernel K = {};
  copy(Size, K.workGroupSize);
  K.entry = getLabelAddress(Name);
  K.stackSize = Info.get_stack_size();
  K.callDepth = TM.Functions.getCallDepth(F);
  // The chip keeps some of the shared memory for itself, so a kernel is never recorded with more
  // than the rest.
  K.localMemoryBytes =
      std::min(TM.Functions.getLocalMemSize(Name), getChipValue(ChipValue::ZV_SHARED_MEM_BYTES) -
                                                       getChipValue(ChipValue::ExtraLocalMemBytes));
  K.nameLength = Name.size();
  // The literals come as pairs of 32-bit words, so two words make one list element of 8 bytes.
  K.listCount = Samplers.size() / 2;
  // Offsets count from the start of this kernel's record. Rounding up keeps the words of the list
  // aligned whatever the length of the name.
  K.listOffset = alignTo(sizeof(K) + Name.size(), 4);
  K.argumentOffset = K.listOffset + K.listCount * 8;
  K.vecTypeHint = Info.getVecTypeHint();
  copy(Info.getWorkGroupSizeHint(), K.workGroupSizeHint);
  K.waveSize = getTargetFeatureFlag(ChipFlag::ZF_STARTS_KERNELS_DOUBLE) ? DoubleWave : SingleWave;
  const uint32_t Level = Attribute(MaxRCLevel);
  // Rounds up to an even number: 3 becomes 4, and 4 stays 4. The value ~0u needs its own case,
  // since adding 1 would wrap it to 0.
  K.reconvergenceLevels = Level == ~0u ? 64 : (Level + 1) & ~1u;
  K.log2OfWaveSize = getSymbolHWReg("_CL_globalatomic_log2OfWaveSize");
  K.waveSizeMinusOne = getSymbolHWReg("_CL_globalatomic_WaveSizeMinusOne");
  K.yieldContextBase = getSymbolHWReg("_CL_yield_context_baseaddr");
  K.yieldContextSize = YieldStackBytes + 32;
  K.perWaveConstSize = Attribute(FuncPerWaveConstSize);
  K.rasterization = Attribute(FuncRasterization);
  K.wavePairMode = getWavePairMode(F);
  // Only a size that differs from the default chooses a mode: 4x4x4 gives 0, 64x1x1 gives 1 and
  // 8x8x1 gives 2.
  if (Size != KernelRecords::Dimensions())
    K.packingMode = Size[2] >= 2 ? 0 : Size[1] < 2 ? 1 : 2;
  K.matrixAccumulators = Attribute(FuncMatrixAccumulators);
  K.hasYield = Attribute(FuncHasYield) != 0;
  // Only a kernel that yields asks for the address of the restore code; for the others the field
  // stays 0.
  if (K.hasYield)
    K.yieldRestoreEntry = getLabelAddress(ModuleName::InternalYieldRestore);

  // Any nonzero value becomes a single set bit, so attributes that are counts or sizes can't spill
  // into neighboring bits.
  auto Flags = [](std::initializer_list<std::pair<unsigned, uint32_t>> Bits) {
    uint32_t Word = 0;
    for (auto [Bit, Value] : Bits)
      Word |= uint32_t(Value != 0) << Bit;
    return Word;
  };
  constexpr uint32_t LastOrdinaryConst = 0x200003FE;
  K.flagsA = Flags({{0, Attribute(FuncUsesLockPointers)},
                    {2, Attribute(FuncUsesWaveOperations)},
                    {3, getIRAttribute(F, IRAttribute::uniformwgsize)},
                    {4, Attribute(FuncUsesPipes)},
                    {5, Attribute(FuncUsesDeviceQueue)},
                    {6, Attribute(FuncIsEnqueuedBlock)},
                    {7, Attribute(FuncNeedsMoreLocalMem)}});
  // Bit 2 is read again in setKernelWaves, as CanRunDoubleWaves; the two positions must stay the
  // same.
  K.flagsB = Flags({{0, Attribute(FuncHasBarrier)},
                    {1, Attribute(FuncFlag7)},
                    {2, Attribute(FuncPrivateLayout) != PrivatePerFiber},
                    {3, Attribute(FuncHasWorkGroupLimit)},
                    {4, TM.Waves.getRegFileMode() == RegFile_Merged},
                    {5, TM.Arguments.ExtendedConstKernels.count(&F) &&
                            TM.Constants.getMaxConstRegUsed() > LastOrdinaryConst},
                    {6, Attribute(FuncUsesScopedAtomics)},
                    {7, Attribute(FuncUsesWaveMatrix)},
                    {8, hasMetadata(ModuleName::NoSubgroupIfp)},
                    {9, Attribute(FuncUsesGlobalAtomics)},
                    {10, Attribute(FuncBroadcastsLocalMem)}});

  // An index and not a pointer, because appending arguments can move the section's bytes.
  const size_t Start = Section.size();
  Section.resize(Start + K.argumentOffset);
  copy(Name, &Section[Start + sizeof(K)]);
  if (!Samplers.empty())
    std::memcpy(&Section[Start + K.listOffset], Samplers.data(), K.listCount * 8);
  // The slots are looked up once for the whole kernel; appendArgument picks its own by argument
  // number.
  const SmallVector<uint32_t, 8> resArgSlotIDs = getKernelArgumentSlots(F);
  for (unsigned I = 0; I < F.arg_size(); ++I, ++K.numArguments)
    appendArgument(Section, F, I, resArgSlotIDs);
  // The length and numArguments are final only after the last argument, so the fixed part is
  // copied last into the room that was left for it.
  K.length = Section.size() - Start;
  std::memcpy(&Section[Start], &K, sizeof(K));
}

//===----------------------------------------------------------------------===//
// Arguments
//===----------------------------------------------------------------------===//

namespace {

// These numbers go into the records as they are. Plain values have none of them and keep the data
// format that getKernelArgKind receives.
enum ArgumentKind : uint32_t {
  SamplerArgument = 8,
  ImageArgument = 9,
  PointerArgument = 10,
  StructArgument = 11,
  PipeArgument = 15,
  ScaleArgument = 16,
  WeightImageArgument = 17,
  BVHImageArgument = 18,
  QueueArgument = 19,
  TensorArgument = 20,
  AcceleratorTensorArgument = 21
};

// Kinds that keep their own number when the argument sits in an image slot, where other kinds
// become ImageArgument.
bool isSpecialImage(uint32_t Kind) {
  return Kind == WeightImageArgument || Kind == BVHImageArgument || Kind == TensorArgument ||
         Kind == AcceleratorTensorArgument;
}

} // namespace

/// The type that the kernel's source gives an argument.
static StringRef getKernelArgTypeName(const Function &F, unsigned Number) {
  // The debugger's argument stands in front of those that the metadata lists, so with it argument
  // 3 of the function is number 2 there.
  if (!F.arg_empty() && F.getArg(0)->getName() == "__cl_debugger_self") {
    if (Number == 0)
      return "struct.__cl_debugger_params*";
    --Number;
  }
  // Each operand describes one kernel: first the function, then lists that begin with a key. The
  // result is empty if the kernel, the key or the name is absent.
  const NamedMDNode *Kernels = F.getParent()->getNamedMetadata(ModuleName::OpenclKernels);
  if (!Kernels)
    return "";
  for (const MDNode *Node : Kernels->operands()) {
    if (Node->getNumOperands() < 2 || getConstantOperand(Node, 0) != &F)
      continue;
    for (const MDOperand &Operand : drop_begin(Node->operands())) {
      auto *Names = dyn_cast_or_null<MDNode>(Operand);
      auto *Key = Names && Names->getNumOperands()
                      ? dyn_cast_or_null<MDString>(Names->getOperand(0))
                      : nullptr;
      // The key takes operand 0, so the name of argument 0 is operand 1. The bound keeps a list
      // that is too short from being read past its end.
      if (!Key || Key->getString() != "arg_name_type" || Number + 1 >= Names->getNumOperands())
        continue;
      auto *Name = dyn_cast_or_null<MDString>(Names->getOperand(Number + 1));
      return Name ? Name->getString() : "";
    }
  }
  return "";
}

// Images are tested before other pointers because they are pointers as well. Within each group the
// first matching attribute wins, so the order of the tests is a ranking.
static uint32_t getKernelArgKind(const Argument &A, uint32_t ValueKind) {
  auto Has = [&A](IRAttribute Attribute) { return getIRAttribute(A, Attribute); };
  if (isImagePointer(A.getType()))
    return Has(IRAttribute::_weight_image_)  ? WeightImageArgument
           : Has(IRAttribute::_bvh_image_)   ? BVHImageArgument
           : Has(IRAttribute::_tensor_)      ? TensorArgument
           : Has(IRAttribute::_accl_tensor_) ? AcceleratorTensorArgument
                                             : ImageArgument;
  if (A.getType()->isPointerTy())
    return A.hasByValAttr() && A.getParamByValType()->isStructTy() ? StructArgument
           : Has(IRAttribute::_pipe_)                              ? PipeArgument
                                                                   : PointerArgument;
  return Has(IRAttribute::_scale_)   ? ScaleArgument
         : Has(IRAttribute::_queue_) ? QueueArgument
                                     : ValueKind;
}

// Pointers to other address spaces leave the switch and share the 1 of arguments that are no
// pointers.
static uint32_t getAddressQualifier(Type *T) {
  if (T->isPointerTy())
    switch (T->getPointerAddressSpace()) {
    case AddressSpace::Global:
      return 3;
    case AddressSpace::Constant:
      return 4;
    case AddressSpace::Local:
      return 2;
    }
  return 1;
}

// The result is 0 to 3 in the order of the enum. An image without an attribute counts as read
// only, while other arguments without one get None.
static uint32_t getAccessCode(const Argument &A) {
  enum : uint32_t { None, ReadOnly, WriteOnly, ReadWrite };
  return getIRAttribute(A, IRAttribute::read_write)   ? ReadWrite
         : getIRAttribute(A, IRAttribute::write_only) ? WriteOnly
         : isImagePointer(A.getType())                ? ReadOnly
                                                      : None;
}

// The qualifiers are bits and add up: const with restrict gives 3. A pipe reports only its own
// bit.
static uint32_t getTypeQualifiers(const Argument &A) {
  enum : uint32_t { Const = 1, Restrict = 2, Volatile = 4, Pipe = 8 };
  if (getIRAttribute(A, IRAttribute::_pipe_))
    return Pipe;
  return (getIRAttribute(A, IRAttribute::kernel_arg_type_const) ? Const : 0) |
         (A.hasNoAliasAttr() ? Restrict : 0) |
         (getIRAttribute(A, IRAttribute::kernel_arg_type_volatile) ? Volatile : 0);
}

/// An image that the kernel reads as a buffer needs its element's type.
static void describeImageElement(KernelArg &Arg, Type *T, StringRef TypeName) {
  // A typed pointer is replaced by what it points to, since the element matters here and not the
  // pointer.
  if (auto *Pointer = dyn_cast<PointerType>(T); Pointer && !Pointer->isOpaque())
    T = Pointer->getNonOpaquePointerElementType();
  // Two components give 1 and other vectors give 2; a scalar leaves the 0 from the initialization.
  if (auto *Vector = dyn_cast<FixedVectorType>(T))
    Arg.imageVectorWidth = Vector->getNumElements() == 2 ? 1 : 2;
  const Type *ty = T->getScalarType();
  if (ty->isFloatingPointTy()) {
    Arg.imageElementType = ty->isHalfTy() ? 6 : 7;
    return;
  }
  assert(ty->isIntOrIntVectorTy() && "unsupported data type for cl image to buffer");
  // Signed elements of 8, 16 and 32 bits give 0, 1 and 2, and unsigned ones 3, 4 and 5. Wider
  // integers are treated like 32 bits. An LLVM integer type has no sign, so the source's type name
  // must tell: for ushort, 4 - 3 + 3 = 4.
  Arg.imageElementType =
      std::min(Log2_32(ty->getIntegerBitWidth()), 5u) - 3 + (TypeName.startswith("u") ? 3 : 0);
}

// Describes the argument first by its type and attributes, then by where the backend placed it,
// and appends the record with both names behind it.
void ZGPUMachineObjWriter::appendArgument(std::vector<uint8_t> &Section, Function &F,
                                          unsigned Number, ArrayRef<uint32_t> resArgSlotIDs) {
  const Argument &A = *F.getArg(Number);
  const DataLayout &Layout = M.getDataLayout();
  const StringRef Name = A.getName(), TypeName = getKernelArgTypeName(F, Number);
  KernelArg Arg = {};
  Arg.ArgIdx = Number;
  Arg.nameLength = Name.size();
  Arg.typeNameLength = TypeName.size();
  // A first answer from the IR; the placement below can still change it to a sampler or an image.
  Arg.kind = getKernelArgKind(A, getDataFormat(A));
  // A struct passed by value is a pointer in the IR, so its size must come from the type behind
  // the pointer.
  Arg.sizeInBits =
      8 * Layout.getTypeAllocSize(Arg.kind == StructArgument ? A.getParamByValType() : A.getType());
  Arg.addressQualifier = getAddressQualifier(A.getType());
  Arg.access = getAccessCode(A);
  Arg.typeQualifiers = getTypeQualifiers(A);
  std::fill_n(Arg.swizzle, 4, 4);
  Arg.constSlot = TM.Arguments.getSubgroupConstLoadArg(A);
  Arg.hasConstSlot = Arg.constSlot != Unset;

  ZGPUKernelArgInfo Info;
  // An argument without placement information, or with kind 0, keeps zeros in all the fields that
  // are set below.
  if (TM.getMachineFunction(F)->getInfo<ZGPUMachineFunctionInfo>()->getKernelArgInfo(Number,
                                                                                     Info) &&
      Info.kind) {
    enum : uint32_t { InImageSlot = 2, InSamplerSlot = 3 };
    // The slot list can be shorter than the argument list, so the number is checked before it is
    // used as an index.
    const bool HasSlot = Number < resArgSlotIDs.size() && resArgSlotIDs[Number] != Unset &&
                         !getIRAttribute(A, IRAttribute::subgroup_uniform);
    auto Encode = [](uint32_t Reg) {
      return Reg && Reg != Unset ? ZGPURegisterInfo::getHWEncoding(ZGPU::fromStableReg(Reg)) : 0;
    };
    Arg.isFullPrecision = 1;
    // The placement is a slot number here and no register, so it is stored without encoding. The
    // kind is corrected at the same time, because the tests for resources below rely on it.
    if (Info.kind == InSamplerSlot || Info.kind == InImageSlot) {
      Arg.placementClass = Info.kind == InSamplerSlot ? 4 : 5;
      Arg.placement = Info.reg;
      if (Info.kind == InSamplerSlot)
        Arg.kind = SamplerArgument;
      else if (!isSpecialImage(Arg.kind))
        Arg.kind = ImageArgument;
    } else {
      const Register Reg = ZGPU::fromStableReg(Info.reg);
      // Constants are asked first, so the lookup of a physical register class is made only for
      // other registers.
      const bool IsHalf = ZGPU::isConstHalf(Reg) ||
                          (!ZGPU::isConstReg(Reg) && ZGPURegisterInfo::isHalfPrecisionRegisterClass(
                                                         ZGPURegisterInfo::getPhysRegClass(Reg)));
      Arg.isFullPrecision = !IsHalf;
      // Adding IsHalf relies on each half class following directly on its full class in the
      // enumeration.
      Arg.placementClass = (ZGPU::isConstReg(Reg) ? SymbolInConst : SymbolInGPR) + IsHalf;
      // A slot takes the place of the register, except for pointers: they keep the register here
      // and get their slot in imageSlot below.
      Arg.placement =
          HasSlot && Arg.kind != PointerArgument ? resArgSlotIDs[Number] : Encode(Info.reg);
    }
    constexpr uint32_t IsPlacedBuffer = 2;
    // Must come after the kind has been corrected above, or a sampler known only by its placement
    // would be missed.
    const bool IsResource = Arg.kind == SamplerArgument || Arg.kind == ImageArgument ||
                            Arg.kind == ScaleArgument || isSpecialImage(Arg.kind);
    // Resources need the second register only in kernels that enqueue others or are enqueued
    // themselves; a placed buffer has one in any kernel.
    if (Info.extraCount == IsPlacedBuffer ||
        (IsResource && (TM.Functions.getFunctionAttribute(&F, FuncUsesDeviceQueue) ||
                        TM.Functions.getFunctionAttribute(&F, FuncIsEnqueuedBlock))))
      Arg.secondRegister = Encode(Info.info);
    Arg.numRegisters = Info.regCount;
    Arg.placementFlags = Info.extraCount;
    Arg.reserved60 = Info.secondReg;
    Arg.sizeRegister = Info.secondInfo;
    // A pointer with a slot is read through an image, so the record carries the slot and the
    // element's format besides the register.
    if (Arg.kind == PointerArgument && HasSlot) {
      Arg.isImageAsBuffer = 1;
      Arg.imageSlot = resArgSlotIDs[Number];
      describeImageElement(Arg, A.getType(), TypeName);
    }
  }

  // Padding to 4 bytes keeps the next record aligned, and the resize fills it with zeros.
  Arg.length = alignTo(sizeof(Arg) + Name.size() + TypeName.size(), 4);
  const size_t Start = Section.size();
  Section.resize(Start + Arg.length);
  std::memcpy(&Section[Start], &Arg, sizeof(Arg));
  // The inner copy returns the place behind the name, where the type name starts. Nothing
  // separates the two; a reader has to use the two length fields.
  copy(TypeName, copy(Name, Section.begin() + Start + sizeof(Arg)));
}

//===----------------------------------------------------------------------===//
// Waves
//===----------------------------------------------------------------------===//

/// Kernels whose waves are few, or that rather compute than load, run double waves.
static uint32_t chooseKernelWaveSize(const ZGPUTargetMachine &TM, const Function &F,
                                     const CodeFacts &Facts, uint32_t FullRegs, uint32_t HalfRegs) {
  // Chips that start kernels double follow the first rule, which mostly looks for reasons against
  // double waves. The others follow the second, which looks for reasons in favor. Work counts come
  // from the function attributes.
  const uint32_t Registers = getChipValue(ChipValue::ZV_KERNEL_REGISTERS);
  const uint32_t MaxWaves = getChipValue(ChipValue::MaxWaves);
  const uint32_t ALU = TM.Functions.getFunctionAttribute(&F, FuncALUWork);
  const uint32_t Flow = TM.Functions.getFunctionAttribute(&F, FuncFlowWork);
  const uint32_t Memory = TM.Functions.getFunctionAttribute(&F, FuncLoadStoreWork);
  if (getTargetFeatureFlag(ChipFlag::ZF_STARTS_KERNELS_DOUBLE)) {
    const auto [X, Y, Z] =
        TM.getMachineFunction(F)->getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
    constexpr uint32_t SmallGroup = 127, FewWaves = 7, ManyWaves = 10;
    // Sizes 1 to 127 are small. A size of 0 wraps around to a huge number when 1 is subtracted, so
    // it isn't taken for a small group.
    if (X * Y * Z - 1 < SmallGroup)
      return SingleWave;
    // Counted in half registers, a full one being two: 10 full and 4 half registers make 24. When
    // none are used, the division is avoided and MaxWaves stands in.
    const uint32_t Used = HalfRegs + 2 * FullRegs;
    const uint32_t Waves =
        getChipValue(ChipValue::ProcessorCount) * (Used ? Registers / Used : MaxWaves);
    const uint32_t All = ALU + Flow + Memory;
    // Much control flow alone isn't enough; memory work must also exceed 14 percent of the total.
    // With ALU 500, Flow 100 and Memory 150, 600 > 500 and 105 < 150, so the waves are single.
    if (Waves < FewWaves || (6 * Flow > ALU && All * 0.14 < Memory))
      return SingleWave;
    // Chips without the strict flag take double waves at this point. Strict ones also want more
    // than 10 waves, or memory work of at most one part in 80, such as 10 out of 800.
    return !getTargetFeatureFlag(ChipFlag::ZF_STRICT_KERNEL_WAVE_CHOICE) || Waves > ManyWaves ||
                   80 * Memory <= All
               ? DoubleWave
               : SingleWave;
  }
  // A full register counts as four components and a half one as two, so 20 full and 5 half
  // registers make 90.
  if (2 * HalfRegs + 4 * FullRegs > getMaxGPRComponents())
    return SingleWave;
  // Two half registers fill one full register, and an odd one is rounded up: 3 halves count as 2.
  const uint32_t Footprint = FullRegs + (HalfRegs + 1) / 2;
  // Any one of three reasons is enough: registers that leave room for more waves than may run,
  // mostly half precision work, or much control flow. The test of Footprint prevents a division by
  // zero.
  return (Footprint && MaxWaves < Registers / Footprint) || Facts.HalfALU > 4 * Facts.FullALU ||
                 6 * Flow > ALU
             ? DoubleWave
             : SingleWave;
}

/// Now that the kernel's registers are known: how large its waves are, and how many run at once.
void ZGPUMachineObjWriter::setKernelWaves(ZGPUObjKernelSymbol &K, const Function &F) {
  // Runs again whenever a function encoded later raises the counts of a kernel already sized, so
  // everything here is computed afresh from the record.
  const uint32_t NetFootPrint = K.fullRegs + (K.halfRegs + 1) / 2;
  const uint32_t Capacity = getChipValue(ChipValue::ZV_REGISTER_CAPACITY);
  // The same bit 2 of flagsB that appendKernel sets from the private memory layout.
  constexpr uint32_t CanRunDoubleWaves = 1 << 2;
  // A subroutine tells all kernels the same size.
  const bool NeedsSingleWave = any_of(WaveSizeReaders, [&](const Function *Reader) {
    return TM.Functions.hasRecordedCaller(Reader->getName(), F.getName());
  });
  // Compulsory reasons for single waves come first and override a request in the IR; a double wave
  // needs twice the registers, so it must fit. A request of 1 means double and any other nonzero
  // value single. Only without a request do the layout flag and then the estimate decide.
  if (getTargetFeatureFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE) || NeedsSingleWave ||
      Capacity < 2 * NetFootPrint)
    K.waveSize = SingleWave;
  else if (unsigned Asked = getIRAttribute(F, IRAttribute::Acc16Bit))
    K.waveSize = Asked == 1 ? DoubleWave : SingleWave;
  else
    K.waveSize = K.flagsB & CanRunDoubleWaves
                     ? DoubleWave
                     : chooseKernelWaveSize(TM, F, Encoder.Facts, K.fullRegs, K.halfRegs);
  const unsigned Mode = K.waveSize == DoubleWave ? Wavesize_Double : Wavesize_Single;
  // The end of the kernel's code comes from KernelEnds, which updateKernelWaves must have filled
  // before.
  setWaveSize(K.entry, KernelEnds.lookup(&F), getWaveSize(Mode));

  // This can raise K.fullRegs, so NetFootPrint no longer has to match the record afterwards.
  K.MaxConcurrentSubgroups = limitKernelWaves(K, F, NetFootPrint, Mode);
  if (!TM.Functions.getFunctionAttribute(&F, FuncHasBarrier))
    return;
  // Waves at a barrier wait for the rest of their group, so all of them must be resident at once.
  // A partly filled wave counts in full: 100 items in waves of 64 need 2.
  const uint32_t NumWavesInWG =
      divideCeil(TM.Functions.getFunctionAttribute(&F, FuncWorkGroupItems), getWaveSize(Mode));
  if (NumWavesInWG > K.MaxConcurrentSubgroups)
    jumpToRecoveryPoint(("the shader '" + F.getName() + "' needs " + Twine(NumWavesInWG) +
                         " waves for a work group, and its registers leave room for " +
                         Twine(K.MaxConcurrentSubgroups))
                            .str()
                            .c_str());
}

/// A kernel that allows few waves at once gets registers that it doesn't need. Returns how many
/// waves run then.
uint32_t ZGPUMachineObjWriter::limitKernelWaves(ZGPUObjKernelSymbol &K, const Function &F,
                                                uint32_t NetFootPrint, unsigned Mode) const {
  // The method is const, but the record that K refers to does change.
  uint32_t NumWaves = getNumWaves(NetFootPrint, Mode);
  uint32_t ReqdMaxSubgroups = TM.Functions.getFunctionAttribute(&F, FuncMaxSubgroups);
  constexpr uint32_t SafeForCompareSwaps = 8;
  // Here 0 means that no limit was asked for, so a plain minimum would keep 0 and lose the limit
  // of 8.
  if (getTargetFeatures().getWorkarounds().has(Workaround::LocalCompareSwapWaveLimit) &&
      TM.Functions.getFunctionAttribute(&F, FuncUsesScopedAtomics))
    ReqdMaxSubgroups =
        ReqdMaxSubgroups ? std::min(ReqdMaxSubgroups, SafeForCompareSwaps) : SafeForCompareSwaps;
  // The limit holds for the whole chip and the footprint for one processor. With a capacity of 96,
  // Mode 1, two processors and a limit of 8, each processor may run 4 waves, so the footprint must
  // be 96 / 4 = 24.
  if (ReqdMaxSubgroups && ReqdMaxSubgroups < NumWaves) {
    const uint32_t Capacity = getChipValue(ChipValue::ZV_REGISTER_CAPACITY);
    const uint32_t PerProcessor = ReqdMaxSubgroups / getChipValue(ChipValue::ProcessorCount);
    const uint32_t ReqdMinFootPrint = PerProcessor ? (Capacity >> (Mode - 1)) / PerProcessor : 0;
    assert(ReqdMinFootPrint >= NetFootPrint &&
           "Cannot achieve target number of waves by increasing footprint");
    assert(ReqdMinFootPrint <= 48 &&
           "Max concurrent subgroups value is too low for this arch and wavesize combination");
    // A kernel with a footprint of 10 that needs 24 gets 14 more full registers. A later call in
    // the same mode starts from the raised count, finds the limit kept and adds nothing.
    K.fullRegs += ReqdMinFootPrint - NetFootPrint;
    NumWaves = getNumWaves(ReqdMinFootPrint, Mode);
    assert(NumWaves <= ReqdMaxSubgroups &&
           "Inconsistent number of waves calculation in compiler BE");
  }
  assert(NumWaves && "NumWaves cannot be 0");
  return NumWaves;
}

/// A function's registers and work belong to each kernel that calls it.
void ZGPUMachineObjWriter::updateKernelWaves(const Function &F, unsigned FullRegs,
                                             unsigned HalfRegs,
                                             std::pair<uint32_t, uint32_t> ALUWork) {
  // Called with the totals of one function; it spreads them over the records of the kernels that
  // can run it.
  assert(!TM.getCompileOptions().EnableBGPR && "no pgpr for OCL!");
  const bool IsYieldHandler = F.getName().startswith("__tessaly_internal_yield_");
  forEachKernel([&](Kernel &K, const Function *KernelFn) {
    assert(KernelFn != NULL && "Cannot find kernel function");
    // A yield handler belongs to every kernel that yields, a kernel only to itself, and any other
    // function to the kernels recorded as its callers.
    const bool TakesPart =
        IsYieldHandler ? TM.Functions.getFunctionAttribute(KernelFn, FuncHasYield)
        : isKernel(F)  ? KernelFn == &F
                       : TM.Functions.hasRecordedCaller(F.getName(), KernelFn->getName());
    if (!TakesPart)
      return;
    // Registers are shared along the calls, so the largest need counts, while the work below is
    // added up.
    K.fullRegs = std::max(K.fullRegs, FullRegs);
    K.halfRegs = std::max(K.halfRegs, HalfRegs);
    // In a merged file the half registers lie inside the full ones: 5 full and 12 half become 6
    // full and 0 half. Clearing the halves keeps setKernelWaves from counting them a second time.
    if (TM.Waves.getRegFileMode() == RegFile_Merged) {
      K.fullRegs = std::max(K.fullRegs, (K.halfRegs + 1) / 2);
      K.halfRegs = 0;
    }
    // The new total must be stored before setKernelWaves runs below.
    std::pair<uint32_t, uint32_t> Work = TM.Functions.getCalleeRegisterTotals(KernelFn->getName());
    TM.Functions.setCalleeRegisterTotals(
        KernelFn->getName(), {Work.first + ALUWork.first, Work.second + ALUWork.second});
    // The number of words so far marks the end of the kernel's code, and setKernelWaves needs it.
    // A nonzero MaxConcurrentSubgroups shows that a kernel was sized before; only then does a
    // callee trigger a new sizing. A callee that comes before its kernel just leaves its counts in
    // the record.
    if (KernelFn == &F)
      KernelEnds[&F] = Encoder.Words.size();
    // What a kernel calls can also stand behind it.
    if (KernelFn == &F || K.MaxConcurrentSubgroups)
      setKernelWaves(K, *KernelFn);
  });
}

/// What is known only when all code is there.
void ZGPUMachineObjWriter::finishKernelRecords() {
  // The header is changed in place, since the section was already handed over by
  // writeKernelRecords.
  auto &Header =
      *reinterpret_cast<KernelSectionHeader *>(Object.sections[SECT_KERNELS].bytes.data());
  Header.hasLocalAtomics = TM.Facts.getAtomicScopeFlag();
  // By now each record has its final wave size and registers, so the minimum and the hints can be
  // taken in one pass.
  forEachKernel([&](Kernel &K, const Function *) {
    Header.smallestWaveSize = std::min(Header.smallestWaveSize, K.waveSize);
    // Half registers overlap the full ones in a merged file and lie beside them otherwise: 5 full
    // and 6 half registers count as 5 in the first case and 8 in the second.
    K.perfHints = computePerfHintMask(TM.Waves.getRegFileMode() == RegFile_Merged
                                          ? std::max(K.fullRegs, (K.halfRegs + 1) / 2)
                                          : K.fullRegs + (K.halfRegs + 1) / 2);
  });
}

} // namespace zgpu
