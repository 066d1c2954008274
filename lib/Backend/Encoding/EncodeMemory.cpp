//===- EncodeMemory.cpp - Loads, stores and atomics -----------------------===//
//
// The word of a load has an address among its sources, the word of a store has it
// in place of the destination. A resource has a descriptor instead, and its opcode
// moves into the bits of the address.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "ShaderObject/InstructionWord.h"
#include "ShaderObject/ObjectFormat.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

using namespace isa::ldst;

namespace {

// Places count from one, so 1 is the last explicit operand; with seven explicit operands, 4 gives
// operand 3. Implicit operands don't shift the result.
const MachineOperand &fromEnd(const MachineInstr &MI, unsigned Places) {
  return MI.getOperand(MI.getNumExplicitOperands() - Places);
}

bool isImmediate(const ZGPUOprndInfo &Info) { return Info.kind == ZGPUOprndInfo::IntImmediate; }
// As a result, this register means that nobody wants the value. encodeResourceResult treats it
// like a dead result.
bool isDiscarded(const ZGPUOprndInfo &Info) { return Info.Reg == ZGPU::HW_R63; }

// The class is only looked at for a register, so an immediate is neither uniform nor half.
bool isUniform(const ZGPUOprndInfo &Info) {
  return isRegister(Info) && ZGPURegisterInfo::isUGPRRegisterClass(Info.trc);
}

bool isHalfRegister(const ZGPUOprndInfo &Info) {
  return isRegister(Info) && ZGPURegisterInfo::isHalfPrecisionRegisterClass(Info.trc);
}

bool isBlockAccess(const MachineInstr &MI) {
  return LDSTInstrInfo::isLDIB_BLK(MI) || LDSTInstrInfo::isSTIB_BLK(MI);
}

/// Between local and global memory.
bool isTransfer(const MachineInstr &MI) {
  // ISA opcode 7 writes to local memory and 8 to global memory; encodePlainAccess uses this to
  // know which side is which.
  return LDSTInstrInfo::isNonGPRDestTransfer(MI) && hasISAOpcode(MI, 7, 8) && !isBlockAccess(MI);
}

/// Increments and decrements that wrap at a limit.
bool hasWrapLimit(const MachineInstr &MI) {
  // The decision rests on the opcode's name. A renamed opcode loses its limit flag without any
  // error, and a new one with either prefix gains it.
  const StringRef Name = MI.getMF()->getSubtarget().getInstrInfo()->getName(MI.getOpcode());
  return Name.startswith("AINCRANGE") || Name.startswith("ADECRANGE");
}

/// Bits 30 and 31 of accesses to global memory.
unsigned getCacheMode(const MachineInstr &MI) {
  // The first match wins, so a THRCCHE load gets 3 even if a later test would hold for it too. The
  // last test yields 1 or 0, and 0 is the mode of an ordinary access.
  if (LDSTInstrInfo::isTHRCCHELoad(MI))
    return 3;
  if (LDSTInstrInfo::isXLoad(MI) || LDSTInstrInfo::isSTOREXg(MI))
    return 2;
  return LDSTInstrInfo::isTHRLoad(MI) || LDSTInstrInfo::isTHRStore(MI);
}

} // namespace

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

uint64_t ZGPUMachineEncoder::encodeAddress(const MachineInstr &MI, const ZGPUOprndInfo &Info,
                                           bool IsDst) {
  // The low part of the offset goes into the field of its own side, the rest into High, which both
  // sides share. An offset of 300 puts 44 into the 8-bit field and 1 into High.
  const BitField Low = IsDst ? Dst : Src;
  // An absolute address is an immediate operand; otherwise the offset comes along with the base
  // register.
  const int64_t Offset = isImmediate(Info) ? Info.Imm : Info.Offset;
  const uint64_t Word = Low.put(Offset) | High.put(Offset >> Low.Width);
  // No register and the null register both count as having no base. With a base the offset is
  // signed, from -4096 to 4095; without one it runs from 0 to 8191.
  if (Info.Reg && !ZGPURegisterInfo::isNullRegister(Info.Reg)) {
    assert(isInt<13>(Offset) && "The offset behind a base register has 13 bits");
    return Word | (IsDst ? DstOffset : SrcOffset).put(1) |
           (IsDst ? DstBase : SrcBase).put(encodeBase(MI, Info));
  }
  assert(isUInt<13>(Offset) && "An address without a base register has 13 bits");
  // In a global load this flag says that there is an index.
  if (LDSTInstrInfo::isGlobalLoad(MI) && !IsDst)
    return Word;
  // A load from global memory has returned by now, and a store to it must have had a base, so the
  // flag below is only set for the remaining accesses.
  assert(!LDSTInstrInfo::isGlobalStore(MI) && "A global store needs a base register");
  return Word | (IsDst ? DstImmediate : SrcImmediate).put(1);
}

// Fills Src1 with a register or an 8-bit immediate and marks which one it is. Prefetches, shuffles
// and the coordinates of resources all come through here.
uint64_t ZGPUMachineEncoder::encodeCount(const MachineInstr &MI, const ZGPUOprndInfo &Info) {
  if (!isImmediate(Info))
    return Src1.put(encodeMemoryRegister(MI, Info));
  // The distance of a shuffle can be negative.
  assert((isUInt<8>(Info.Imm) || (ZGPUInstrInfo::isUSHFL(MI) && isInt<8>(Info.Imm))) &&
         "src1 eleidx too large");
  // The cast keeps the two's complement bits of a negative distance within the field: -3 is
  // written as 253.
  return Src1Immediate.put(1) | Src1.put(uint8_t(Info.Imm));
}

//===----------------------------------------------------------------------===//
// Memory with addresses
//===----------------------------------------------------------------------===//

uint64_t ZGPUMachineEncoder::encodePlainAccess(const MachineInstr &MI) {
  assert(isUInt<8>(LDSTInstrInfo::getNumComponents(MI)) && "An access has at most 255 elements");
  // Holds the number of elements as an immediate in Src1, together with the cache mode. A prefetch
  // leaves both out, because its second source needs Src1.
  const uint64_t Count = Src1Immediate.put(1) | Src1.put(LDSTInstrInfo::getNumComponents(MI)) |
                         CacheMode.put(getCacheMode(MI));
  if (isTransfer(MI)) {
    // The upper bits of the offset belong to local memory: the first side of a load from global
    // memory, the second one of a store.
    const bool ToLocal = hasISAOpcode(MI, 7);
    uint64_t To = encodeAddress(MI, getResult(MI), true);
    uint64_t From = encodeAddress(MI, getSource(MI, 0), false);
    // Both addresses are ORed into one word and would mix their upper bits in High. So the global
    // side must fit in its low field, from 0 to 255, while the local side may go beyond.
    assert(!High.get(ToLocal ? From : To) && "The global offset of a transfer has 8 bits");
    return Count | To | From;
  }
  // The test for STOREXg serves as the number of the result that holds the address: 1 for that
  // form and 0 for the other stores.
  if (ZGPUInstrInfo::isStoreInstruction(MI))
    return Count | encodeAddress(MI, getResult(MI, LDSTInstrInfo::isSTOREXg(MI)), true) |
           Src.put(encodeMemoryRegister(MI, getSource(MI, 0)));
  const uint64_t Address = encodeAddress(MI, getSource(MI, 0), false);
  // A prefetch writes no register, so its Dst field stays empty.
  if (MI.getOpcode() == ZGPU::PREFETCH)
    return Address | encodeCount(MI, getSource(MI, 1));
  return Count | Address | Dst.put(encodeMemoryRegister(MI, getResult(MI)));
}

/// Kite scales the index: [base + (index << shift) + offset], both in elements.
static uint64_t encodeKiteIndex(const MachineInstr &MI) {
  // Both values are read from the end of the operand list. With 4 elements and a first one of 2,
  // the word gets shift 2 and offset 2, which addresses base + (index << 2) + 2.
  const uint64_t Elements = fromEnd(MI, 4).getImm(), First = fromEnd(MI, 3).getImm();
  // The shift is the logarithm of the element count, so a count that is no power of two can't be
  // written.
  assert(isPowerOf2_64(Elements) && KiteShift.fits(Log2_64(Elements)) && KiteOffset.fits(First) &&
         "An index counts up to eight elements, of which the first four can be accessed");
  return KiteShift.put(Log2_64(Elements)) | KiteOffset.put(First);
}

/// [base + index + offset]; the base can be a constant register.
uint64_t ZGPUMachineEncoder::encodeIndexedAccess(const MachineInstr &MI) {
  // Chips without base pointers use the Kite form, where the index is scaled; the others take a
  // plain index and a wider offset.
  const bool IsKite = !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_BASE_POINTERS);
  assert((!IsKite || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_GEP_ADDRESS_INTRINSICS)) &&
         "The chip has no indexed global accesses");
  const bool IsLoad = LDSTInstrInfo::isLDGA(MI);
  // The base is the first source of a load but the result operand of a store, whose first source
  // is the data. The index is source 1 in both.
  const ZGPUOprndInfo Base = IsLoad ? getSource(MI, 0) : getResult(MI);
  const uint32_t BaseNumber = encodeBase(MI, Base);
  const uint32_t Index = encodeMemoryRegister(MI, getSource(MI, 1));
  if (IsKite) {
    const uint64_t Word =
        Src1Immediate.put(1) | Src1.put(LDSTInstrInfo::getNumComponents(MI)) | encodeKiteIndex(MI);
    // Offset flag and immediate flag together mark an indexed address. encodeAddress sets at most
    // one of them for a side, so the two forms can't be confused.
    return IsLoad ? Word | SrcOffset.put(1) | SrcImmediate.put(1) | SrcBase.put(BaseNumber) |
                        Src.put(Index) | Dst.put(encodeMemoryRegister(MI, getResult(MI)))
                  : Word | DstOffset.put(1) | DstImmediate.put(1) | DstBase.put(BaseNumber) |
                        Dst.put(Index) | Src.put(encodeMemoryRegister(MI, getSource(MI, 0)));
  }
  // The offset runs from 0 to 511 and is split: 300 puts 1 into IndexedOffsetHigh and 44 into the
  // base field of the side that holds the data, which has no base of its own.
  const uint64_t Offset = fromEnd(MI, 4).getImm();
  assert(isUInt<9>(Offset) && "The offset behind an index has 9 bits");

  uint64_t Word = Src1Immediate.put(1) | Src1.put(LDSTInstrInfo::getNumComponents(MI)) |
                  IndexedOffsetHigh.put(Offset >> 8);
  // The number of a constant register can need more than eight bits. BaseHigh takes the upper
  // ones, and ConstantBase says that the number belongs to the constant file.
  if (ZGPURegisterInfo::isConstRegisterClass(Base.trc))
    Word |= ConstantBase.put(1) | BaseHigh.put(BaseNumber >> 8);
  if (IsLoad)
    return Word | SrcOffset.put(1) | SrcImmediate.put(1) | SrcBase.put(BaseNumber) |
           Src.put(Index) | DstBase.put(Offset) | Dst.put(encodeMemoryRegister(MI, getResult(MI)));
  // Mirrors the load: the address moves to the Dst fields, the data to Src, and the low offset
  // bits to SrcBase.
  return Word | DstOffset.put(1) | DstImmediate.put(1) | DstBase.put(BaseNumber) | Dst.put(Index) |
         SrcBase.put(Offset) | Src.put(encodeMemoryRegister(MI, getSource(MI, 0)));
}

uint64_t ZGPUMachineEncoder::encodeAddressAtomic(const MachineInstr &MI, unsigned Kind) {
  // Kind 0 has GPU scope in any case; the other kinds need the GpuLayer modifier for it.
  const bool IsGpuScope = !Kind || ZGPUInstrInfo::getInstrModifiers(MI) & Mod::GpuLayer;
  // encodeAddress sets the base flag in this word. The scope is therefore written over it with
  // set; an OR could never turn the bit off.
  uint64_t Word = encodeAddress(MI, getSource(MI, 0), false) | MemorySpace.put(Kind) |
                  Dst.put(encodeMemoryRegister(MI, getResult(MI))) | HasLimit.put(hasWrapLimit(MI));
  // The address of an atomic always has a base, so the flag for one is free.
  Scope.set(Word, IsGpuScope);
  // An atomic without a data register leaves Src1 at zero.
  if (const ZGPUOprndInfo Data = getSource(MI, 1); isRegister(Data))
    Word |= Src1.put(encodeMemoryRegister(MI, Data));
  return Word;
}

/// Stores into the constant file. Its registers are the address.
uint64_t ZGPUMachineEncoder::encodeConstantStore(const MachineInstr &MI) {
  const ZGPUOprndInfo Data = getSource(MI, 0);
  // The register number is split like an offset: constant register 300 puts 44 into Dst and 1 into
  // High. Twelve bits allow numbers up to 4095.
  const uint32_t To = getHWNumber(getResult(MI).Reg);
  assert(isUInt<12>(To) && "The constant file has no such register");
  uint64_t Word = Dst.put(To) | High.put(To >> Dst.Width) | Src1Immediate.put(1) |
                  Src1.put(LDSTInstrInfo::getNumComponents(MI));
  // The flag tells an immediate value from a register number, as both use the Src field.
  if (isImmediate(Data))
    return Word | SrcImmediate.put(1) | Src.put(Data.Imm);
  return Word | Src.put(encodeMemoryRegister(MI, Data));
}

/// The first constant register that global memory goes to. Those behind the direct ones are in a1.
uint64_t ZGPUMachineEncoder::encodeConstantPlace(const MachineInstr &MI) {
  constexpr uint32_t NumDirect = 128;
  const uint32_t To = getHWNumber(getResult(MI).Reg);
  // Register 127 is written into Dst. From 128 on only the flag is set and the number is missing
  // from the word, so a1 must hold it when the instruction runs.
  return To < NumDirect ? Dst.put(To) : DstOffset.put(1);
}

/// What isn't memory: pipes, shuffles, ray tracing, and questions for the wave.
uint64_t ZGPUMachineEncoder::encodeUnitAccess(const MachineInstr &MI) {
  const ZGPUOprndInfo First = getSource(MI, 0), Second = getSource(MI, 1);
  // Used by all the forms below except the TTU one, which has its result in DstBase.
  const uint64_t Result = Dst.put(encodeMemoryRegister(MI, getResult(MI)));
  // The first source is written twice, into Dst and into Src, so the result has to move to
  // DstBase.
  if (LDSTInstrInfo::isTTUInstruction(MI))
    return Dst.put(encodeMemoryRegister(MI, First)) |
           DstBase.put(encodeMemoryRegister(MI, getResult(MI))) |
           Src.put(encodeMemoryRegister(MI, First)) | Src1.put(encodeMemoryRegister(MI, Second));
  // The first source may be a constant or another register; ConstantBase tells the two apart. The
  // remaining three sources go to Src, Src1 and Descriptor.
  if (LDSTInstrInfo::isRTUInstruction(MI))
    return Result | SrcBase.put(encodeBase(MI, First)) |
           ConstantBase.put(ZGPURegisterInfo::isConstRegisterClass(First.trc)) |
           Src.put(encodeMemoryRegister(MI, Second)) |
           Src1.put(encodeMemoryRegister(MI, getSource(MI, 2))) |
           Descriptor.put(encodeMemoryRegister(MI, getSource(MI, 3)));
  if (ZGPUInstrInfo::isUSHFL(MI)) {
    // On chips with this workaround a distance in a register must be uniform; an immediate is
    // accepted on every chip.
    assert((isImmediate(Second) || isUniform(Second) ||
            !getTargetFeatures().getWorkarounds().has(Workaround::ShuffleOffsetNeedsUGPR)) &&
           "Only UGPR allowed for src1 of shuffle");
    const ZGPUOprndInfo Control = getSource(MI, 2);
    assert(isImmediate(Control) && "Src2 of shfl needs to be immediate val");
    return Result | Src.put(encodeMemoryRegister(MI, First)) | encodeCount(MI, Second) |
           DstBase.put(Control.Imm) | Extended1.put(1);
  }
  if (LDSTInstrInfo::isPipeAccess(MI)) {
    // Reads and writes of a pipe have the same layout, and Variant alone marks the two write
    // opcodes.
    const bool IsWrite = MI.getOpcode() == ZGPU::PIPRw || MI.getOpcode() == ZGPU::PIPCw;
    return Result | SrcOffset.put(1) | Src.put(encodeMemoryRegister(MI, First)) |
           Src1.put(encodeMemoryRegister(MI, Second)) | Variant.put(IsWrite);
  }
  if (LDSTInstrInfo::isLDL_BLK(MI))
    return Result | Src.put(encodeMemoryRegister(MI, First)) |
           Src1.put(encodeMemoryRegister(MI, Second));
  // What gets this far has nothing but a result in its word. On chips with the workaround, that
  // result can't be a uniform register for GETSPID and GETWID.
  assert(!(isFamily(MI, GETSPID, GETWID) && isUniform(getResult(MI)) &&
           getTargetFeatures().getWorkarounds().has(Workaround::NoUGPRForSpidAndWid)) &&
         "Cannot use uGPR as destination for getspid and getwid");
  return Result;
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

/// Notes what the driver must know about accesses to images and buffers.
void ZGPUMachineEncoder::markResourceAccess(const MachineInstr &MI) {
  // The facts are only ever switched on here, so they describe all instructions encoded so far and
  // the order of the calls doesn't matter.
  const bool IsAtomic = ZGPUInstrInfo::isAtomicInstruction(MI);
  const bool IsLoad = LDSTInstrInfo::isLDGB(MI) || LDSTInstrInfo::isLDIB(MI);
  const bool IsStore = LDSTInstrInfo::isSTGB(MI) || LDSTInstrInfo::isSTIB(MI);
  const bool IsMarked = LDSTInstrInfo::isTypedResourceStoreOrQuery(MI) &&
                        ZGPUInstrInfo::getInstrModifiers(MI) & Mod::TwoDimensional;
  // Only hull shaders on chips with the Kite encoding need these two facts. An atomic counts as a
  // read and as a write, with or without the two-dimensional mark.
  if (Shader.Kind == uint32_t(ObjectShaderType::Hull) &&
      getTargetFeatureFlag(ChipFlag::ZF_HAS_KITE_ENCODING)) {
    Facts.HullReadsImages |= IsAtomic || (IsLoad && IsMarked);
    Facts.HullWritesImages |= IsAtomic || (IsStore && IsMarked);
  }
  Facts.StoresImages |= LDSTInstrInfo::isSTIB(MI);
}

/// The resource itself: its number or the register with it, and the heap of its descriptor.
uint64_t ZGPUMachineEncoder::encodeDescriptor(const MachineInstr &MI, const ZGPUOprndInfo &ID) {
  // Constant loads and other resources are noted separately, here and for bindless accesses below.
  const bool IsConstantLoad = LDSTInstrInfo::isLDC(MI);
  (IsConstantLoad ? Facts.LoadsConstants : Facts.AccessesResource) = true;
  // Without an immediate number the buffer isn't known until the shader runs.
  Facts.ChoosesConstantBuffer |= IsConstantLoad && !isImmediate(ID);

  uint64_t Word = 0;
  if (isImmediate(ID)) {
    assert(isUInt<8>(ID.Imm) && "LDST Src2 is in invalid range.");
    Word = Descriptor.put(ID.Imm);
  } else {
    Word = Descriptor.put(encodeMemoryRegister(MI, ID));
  }
  // Without a descriptor the mode follows from the operand: 0 for an immediate, 1 for a uniform
  // register, 2 for another one. Uniform is asked first because a uniform register would pass the
  // second test too.
  if (!ZGPUInstrInfo::usesResourceDescriptor(MI))
    return Word | Mode.put(isUniform(ID) ? 1 : isRegister(ID) ? 2 : 0);

  const int64_t Type = LDSTInstrInfo::getResTypeOperand(MI).getImm();
  Word |= Mode.put(Type);
  // Types 4 to 6 also name a descriptor base. For the others the word is complete here, and no
  // bindless fact is noted.
  if (Type < 4 || Type > 6)
    return Word;
  if (Shader.HasMetaInfo) {
    (IsConstantLoad ? Facts.BindlessConstantLoad : Facts.BindlessResource) = true;
    Facts.BindlessWrite |= ZGPUInstrInfo::isAtomicInstruction(MI) || LDSTInstrInfo::isSTGB(MI) ||
                           LDSTInstrInfo::isSTIB(MI);
  }
  const int64_t BaseID = LDSTInstrInfo::getResIDOperand(MI).getImm();
  const bool HasWideBases = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_32_BINDLESS_BASES);
  // The base has to fit the chip, up to 31 with the wide bases and up to 7 without.
  assert((HasWideBases ? BaseID < 32 : BaseID < 8) && "BaseID must be 0-31, or 0-7");
  // The flag is set only from base 8 on: base 5 leaves it clear, base 12 sets it. On chips without
  // wide bases it therefore stays 0.
  return Word | WideBase.put(BaseID) | HasWideBase.put(BaseID >= 8);
}

/// The registers that a resource access writes or stores. The K forms have a count in their place.
uint64_t ZGPUMachineEncoder::encodeResourceResult(const MachineInstr &MI) {
  // The order of the cases matters: the forms without an ordinary result leave early, and what
  // remains at the end is an atomic.
  const unsigned Components = LDSTInstrInfo::getNumComponents(MI);
  if (LDSTInstrInfo::isLDCK(MI) || LDSTInstrInfo::isLDIBK(MI)) {
    assert(Components > 0 && "Shouldn't load 0 elements");
    // The count is stored less one, so 1 element is written as 0; this is why an empty load can't
    // be expressed.
    return WideCount.put(Components - 1) | Variant.put(1);
  }
  if (LDSTInstrInfo::isSTIB(MI) || LDSTInstrInfo::isSTGB(MI))
    return Dst.put(encodeMemoryRegister(MI, getSource(MI, 0)));
  // The place for a block load is its first source, not its result. In registers it spans all the
  // components; otherwise a single register is named.
  if (LDSTInstrInfo::isLDIB_BLK(MI)) {
    const bool ToRegisters = LDSTInstrInfo::isLDIB_BLK_GPR(MI);
    return Variant.put(ToRegisters) |
           Dst.put(encodeMemoryRegister(MI, getSource(MI, 0), ToRegisters ? Components : 1));
  }
  // From here on a plain load only names its result, while an atomic also has flags and data to
  // place.
  const ZGPUOprndInfo Result = getResult(MI);
  if (!ZGPUInstrInfo::isAtomicInstruction(MI))
    return Dst.put(encodeMemoryRegister(MI, Result));

  uint64_t Word = HasLimit.put(hasWrapLimit(MI)) |
                  Variant.put(LDSTInstrInfo::isIBOAtomicM(MI) &&
                              getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING));
  // Both chip flags are needed, because Packed means something else for other accesses.
  // encodeResource leaves the bit of an atomic alone for the same reason.
  if ((isDiscarded(Result) || MI.getOperand(0).isDead()) &&
      getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DEAD_ATOMIC_RESULT))
    Word |= Packed.put(1);

  // The word names the register of the result. The atomic finds its data in those behind it.
  const ZGPUOprndInfo Data = getSource(MI, 3);
  // Without a data register the word names the result itself. A discarded one is replaced by R0_a,
  // so the number of HW_R63 doesn't get into the word.
  if (!isRegister(Data))
    return Word | Dst.put(isDiscarded(Result) ? getHWNumber(ZGPU::R0_a)
                                              : encodeMemoryRegister(MI, Result));
  // Counts back from the data by the size of the result: data in register 6 behind a result of two
  // registers gives 4.
  const uint32_t First = encodeMemoryRegister(MI, Data) - ZGPUInstrInfo::getDstOprnd(MI, 0).size();
  // The registers must already have been assigned this way, since the encoder can't move them. A
  // discarded result is exempt, as nothing reads it.
  assert((isDiscarded(Result) || getHWNumber(Result.Reg) == First) &&
         "The data of a buffer atomic must be in the registers behind its result");
  return Word | Dst.put(First);
}

// Some forms use another opcode than their instruction description gives. Buffer loads and stores
// come first; IBOAtomicM forms depend on whether they count as STIB or LDIB.
static unsigned getResourceOpcode(const MachineInstr &MI) {
  if (LDSTInstrInfo::isLDGB(MI))
    return 6;
  if (LDSTInstrInfo::isSTGB(MI))
    return 29;
  if (LDSTInstrInfo::isIBOAtomicM(MI) && LDSTInstrInfo::isSTIB(MI))
    return 31;
  if (LDSTInstrInfo::isIBOAtomicM(MI) && LDSTInstrInfo::isLDIB(MI))
    return 10;
  return ZGPUInstrInfo::getISAOpcode(MI);
}

uint64_t ZGPUMachineEncoder::encodeResource(const MachineInstr &MI) {
  const bool IsLDC = LDSTInstrInfo::isLDC(MI), IsStoreBlock = LDSTInstrInfo::isSTIB_BLK(MI);
  // A block store has its coordinates in source 0 and its descriptor in source 1. For the other
  // resources both lie one place further back.
  const ZGPUOprndInfo Place = getSource(MI, IsStoreBlock ? 0 : 1);
  const unsigned Components = LDSTInstrInfo::getNumComponents(MI);
  uint64_t Word = Extended0.put(1) | Extended1.put(1) | ExtendedOpcode.put(getResourceOpcode(MI)) |
                  encodeResourceResult(MI) |
                  encodeDescriptor(MI, getSource(MI, IsStoreBlock ? 1 : 2)) |
                  encodeCount(MI, Place);
  // Chips without half coordinates have the flag all the same, but for constants.
  const bool MayBeHalf = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_16BIT_COORDINATES);
  // On chips with half coordinates the flag is clear only for a half register, so an immediate
  // counts as full.
  Word |= FullCoordinates.put(MayBeHalf ? !isHalfRegister(Place) : !IsLDC);
  // Constant loads end in this branch, so they get no dimension or type and leave the image facts
  // alone.
  if (IsLDC) {
    // The K form already has its count in WideCount and needs none of the fields below.
    if (LDSTInstrInfo::isLDCK(MI))
      return Word;
    const int64_t First = getSource(MI, 0).Imm;
    const bool IsUniformLoad = LDSTInstrInfo::isLDCAUOrLDCU(MI);
    assert(First < 4 && "CompId < 4");
    assert((IsUniformLoad || !isUniform(getResult(MI))) && "regular ldc cannot write uGPR");
    // The first component is 0 to 3, and the count is stored less one: four components are written
    // as 3.
    return Word | Component.put(First) | Uniform.put(IsUniformLoad) | Count.put(Components - 1);
  }

  markResourceAccess(MI);
  Word |= Dimension.put(LDSTInstrInfo::getResourceDim(MI)) |
          Typed.put(!LDSTInstrInfo::isResourceQuery(MI) &&
                    LDSTInstrInfo::isTypedResourceStoreOrQuery(MI));
  const bool IsAtomic = ZGPUInstrInfo::isAtomicInstruction(MI);
  // Reads the type back from the word, so it must follow the line that puts it.
  const bool IsTypedBuffer = LDSTInstrInfo::isLDGB(MI) && Typed.get(Word);
  // The cases exclude each other. An atomic counts the registers of its result, and the maximum
  // keeps a count of 0 from wrapping around when one is taken off. K loads have WideCount instead,
  // and queries and typed buffer loads leave the field at 0.
  if (isBlockAccess(MI))
    Word |= Count.put(3);
  else if (IsAtomic)
    Word |= Count.put(std::max<unsigned>(getResult(MI).NumRegs, 1) - 1);
  else if (!LDSTInstrInfo::isLDIBK(MI) && !LDSTInstrInfo::isResourceQuery(MI) && !IsTypedBuffer)
    Word |= Count.put(Components - 1);
  // The length is in units of four components, so 16 are written as 4.
  if (IsStoreBlock)
    Word |= VectorLength.put(Components / 4);
  if (LDSTInstrInfo::isLDIB(MI) || LDSTInstrInfo::isLDGB(MI))
    Word |= Rck.put(bool(ZGPUInstrInfo::getInstrModifiers(MI) & Mod::ChecksRange));

  const bool MarksPrecision = LDSTInstrInfo::isSTIB(MI) || LDSTInstrInfo::isSTGB(MI) ||
                              getTargetFeatureFlag(ChipFlag::ZF_IMAGE_LOADS_MARK_PRECISION);
  // For buffer loads the flag has the opposite sense: it is set unless the instruction is the A1
  // form.
  if (LDSTInstrInfo::isLDGB(MI))
    Word |= Packed.put(!LDSTInstrInfo::isA1Form(MI));
  else if (!IsAtomic)
    Word |=
        Packed.put(MarksPrecision ? LDSTInstrInfo::isSTIBPForm(MI) : LDSTInstrInfo::isA1Form(MI));
  // The flag is set even for an offset of 0, because it depends on the opcode and not on the
  // value.
  if (ZGPUInstrInfo::isLdibStibWithImmOffset(MI.getOpcode()) &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_COORDINATE_OFFSET)) {
    const int64_t Offset =
        MI.getOperand(LDSTInstrInfo::getLdibStibImmOffsetOpIdx(MI.getOpcode())).getImm();
    Word |= OffsetLow.put(Offset) | OffsetHigh.put(Offset >> OffsetLow.Width) | HasOffset.put(1);
  }
  return Word;
}

//===----------------------------------------------------------------------===//
// The word
//===----------------------------------------------------------------------===//

uint64_t ZGPUMachineEncoder::encodeLdStInstr(const MachineInstr &MI) {
  // Picks one of three layouts: resources, opcodes from 32 on in the extended field, and the rest
  // in the short opcode field. Each helper returns only its own bits, which are ORed into the
  // category and type.
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  assert((!ZGPUInstrInfo::isImageWriteInstruction(MI) ||
          ZGPUInstrInfo::isBufferMemoryInstruction(MI)) &&
         "The chips have no image stores by address");
  Facts.HasAtomics |= ZGPUInstrInfo::isAtomicInstruction(MI);
  // Has no value until isAtomicWithAddrSpace returns true, so it may only be read in that branch.
  unsigned AtomicKind;
  uint64_t Word = isa::CategoryCode.put(uint64_t(isa::Category::Ldst)) |
                  Type.put(LDSTInstrInfo::getDataType(MI));

  // Must be tested before the opcode number, since resources take their opcode from
  // getResourceOpcode and always use the extended field.
  if (LDSTInstrInfo::isResourceStoreOrQuery(MI) || LDSTInstrInfo::isLDC(MI)) {
    Word |= encodeResource(MI);
  } else if (ISAOpcode >= 32) {
    Word |=
        Extended0.put(1) | Extended1.put(1) | ExtendedOpcode.put(ISAOpcode) | encodeUnitAccess(MI);
  } else {
    // The first matching form decides the layout, and what no test claims goes to
    // encodeUnitAccess. A constant load from global memory writes its count less one, so 8 becomes
    // 7.
    Word |= Opcode.put(ISAOpcode);
    if (ZGPUInstrInfo::isAtomicWithAddrSpace(MI, AtomicKind))
      Word |= encodeAddressAtomic(MI, AtomicKind);
    else if (LDSTInstrInfo::isLDGA(MI) || LDSTInstrInfo::isSTGA(MI))
      Word |= encodeIndexedAccess(MI);
    else if (LDSTInstrInfo::isSTOREc(MI) || LDSTInstrInfo::isSTOREsc(MI))
      Word |= encodeConstantStore(MI);
    else if (LDSTInstrInfo::isLDGK(MI))
      Word |= encodeAddress(MI, getSource(MI, 0), false) | encodeConstantPlace(MI) |
              Variant.put(1) | Src1Immediate.put(1) | Src1.put(getSource(MI, 2).Imm - 1);
    else if (LDSTInstrInfo::isPlainMemoryAccess(MI) || isTransfer(MI) ||
             MI.getOpcode() == ZGPU::PREFETCH)
      Word |= encodePlainAccess(MI);
    else
      Word |= encodeUnitAccess(MI);

    // The flag that unlocks a0 would make a resource access of an absolute address.
    if (ZGPUInstrInfo::hasModFlag20(ZGPUInstrInfo::getInstrModifiers(MI))) {
      assert(!SrcImmediate.get(Word) && "A load from an absolute address can't unlock a0");
      Word |= Extended1.put(1);
    }
  }

  // This holds for whichever layout the instruction took above.
  if (LDSTInstrInfo::isLDLV(MI)) {
    Facts.UsesLocalMemory = true;
    assert((TM.getCompileOptions().EnableInitialTexture || !HasBaryEI) && "!hasBaryEI");
  }
  // With this option no exclusion outlives a load or store. Without it the set is kept for the
  // instructions that follow.
  if (TM.getCompileOptions().EnableLDSTAlias)
    ExcludedRegisters.clear();
  return Word;
}

} // namespace zgpu
