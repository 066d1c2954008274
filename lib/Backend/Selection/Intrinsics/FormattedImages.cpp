//===- FormattedImages.cpp - Images, read and written through their format ===//
//
// The hardware converts between the format of an image in memory and the numbers of
// the shader. Which conversions it knows depends on the chip; the rest is done here,
// one component at a time. An image with one channel reads as (x, 0, 0, 1).
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace zgpu {

// Lowers image loads and stores that go through the format of the image. The descriptor decoded
// from the call drives everything: the kind of data, the number of coordinates, samples, and
// whether the image is bindless. Loads pick an opcode, write four components or the call's
// registers, and then narrow or fill in what is missing. Stores go the other way: they convert the
// data to the image's type first, unless the hardware does it, and then pick the opcode for the
// converted registers. Both end in addTexel, which appends the operands they share.
static constexpr uint32_t UnsignedFormats =
    BufferDescriptor::Unsigned32 | BufferDescriptor::Unsigned16;

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

// Loads and stores with a descriptor for several samples both pass through here before anything is
// emitted.
static void checkSamples(BufferDescriptor Descriptor) {
  const bool isMSAA = Descriptor.has(BufferDescriptor::Multisampled);
  assert((!isMSAA || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_WRITEABLE_MSAA_TEXTURES)) &&
         "this GPU can't write images with several samples");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// The last coordinate is the number of the sample, if there are several.
static TexelCoordinates getTexel(ZGPUFastISel &S, const CallInst &Call,
                                 BufferDescriptor Descriptor) {
  // The flag adds 1 as a number: an image with two coordinates and several samples reads three
  // values from operand 3.
  return getTexelCoordinates(S, Call.getArgOperand(3),
                             Descriptor.getNumCoordinates() +
                                 Descriptor.has(BufferDescriptor::Multisampled));
}

/// Everything behind the data, which is the same for loads and stores.
static void addTexel(InstrBuilder &MIB, BufferDescriptor Descriptor, const ResourceAccess &Resource,
                     const TexelCoordinates &At, unsigned Count, bool IsTwoDimensional) {
  // The sample number needs a slot of its own, so there are 4 instead of 3. The opcode is chosen
  // by the same flag in the callers, and the two have to agree.
  addSources(MIB, At.First, At.Count, Descriptor.has(BufferDescriptor::Multisampled) ? 4 : 3);
  Resource.addNumber(MIB);
  MIB.addImm(Descriptor.getKind()).addImm(Count);
  Resource.addHeapAndMode(MIB);
  MIB.addImm(Mod::AllComponents | (IsTwoDimensional ? Mod::TwoDimensional : 0));
}

// A call counts as bindless if its own descriptor says so or if the selector has HasBindlessUAV
// set.
static ResourceAccess getImage(ZGPUFastISel &S, const CallInst &Call, BufferDescriptor Descriptor) {
  return getResourceAccess(S, Call, Descriptor.has(BufferDescriptor::Bindless) || S.HasBindlessUAV);
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

static void emitTexelLoad(ZGPUFastISel &S, const CallInst &Call, BufferDescriptor Descriptor,
                          const AccessOpcodes &Opcodes, Register Result, unsigned Count) {
  constexpr unsigned NumResults = 4, Plane = 2;
  const ResourceAccess Image = getImage(S, Call, Descriptor);
  const TexelCoordinates At = getTexel(S, Call, Descriptor);
  InstrBuilder MIB = S.emit(Opcodes.get(Image, Descriptor.has(BufferDescriptor::Multisampled)));
  addResults(MIB, Result, Count);
  MIB.addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0).addImm(0);
  // The instruction is told that it gives four components, even if Count, the number of result
  // registers, is smaller.
  addTexel(MIB, Descriptor, Image, At, NumResults, Descriptor.getDimensions() == Plane);
}

// LLVM integers have no sign, so for them the format in the descriptor decides; for floats the
// type of the call is enough.
static DataKind getLoadedKind(const CallInst &Call, BufferDescriptor Descriptor) {
  return Call.getType()->isFPOrFPVectorTy() ? DataKind::Float
         : Descriptor.has(UnsignedFormats)  ? DataKind::Unsigned
                                            : DataKind::Signed;
}

/// The hardware converts to the type of the result.
bool ZGPUHandleTypedUAVLoad(ZGPUFastISel &S, const CallInst &Call) {
  const BufferDescriptor Descriptor(Call);
  checkSamples(Descriptor);
  assert(Call.getType()->isVectorTy() && "Data should be in vector type");
  const Register Dst = S.getRegForValue(&Call);
  const unsigned Count = S.getNumRegsForValue(&Call);
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  // The results go straight to the destination. Its precision picks the half or full opcode, so no
  // conversion follows, in contrast to UAVImageRead.
  emitTexelLoad(S, Call, Descriptor,
                getResourceLoad(getLoadedKind(Call, Descriptor), isHalfPrecisionReg(S, Dst)), Dst,
                Count);
  return true;
}

/// Sets a component that the image doesn't have to 0 or 1.
static void setMissingComponent(ZGPUFastISel &S, Register Dst, Type *Element, unsigned Value) {
  const unsigned Move = S.TII.getMoveOpcodeForVT(S.getLegalVT(Element), MoveForm::Immediate);
  InstrBuilder MIB = S.emit(Move, Dst);
  // A floating-point move takes a ConstantFP, so the value 1 becomes 1.0 in the element's own type
  // and not the integer bit pattern 1.
  if (Element->isFloatingPointTy())
    MIB.addFPImm(cast<ConstantFP>(ConstantFP::get(Element, Value)));
  else
    MIB.addImm(Value);
  MIB.addImm(Mod::ComponentX);
}

/// Does nobody ask for what an image with one channel doesn't have?
static bool readsFirstChannel(const CallInst &Call) {
  // Any user other than an extract of constant index 0 makes this false, including an extract with
  // an unknown index. A call without users gives true.
  return all_of(Call.users(), [](const User *U) {
    auto *Element = dyn_cast<ExtractElementInst>(U);
    return Element && match(Element->getIndexOperand(), PatternMatch::m_Zero());
  });
}

/// The hardware gives four full registers, whatever the image has.
bool UAVImageRead(ZGPUFastISel &S, const CallInst &Call) {
  // Indexed by DataKind, so the rows must stay in the order float, signed, unsigned. The table of
  // narrowing conversions below relies on the same order.
  static constexpr AccessOpcodes BufferLoads[] = {{ZGPU::FLDGBAi, ZGPU::FLDGBAr},
                                                  {ZGPU::ILDGBAi, ZGPU::ILDGBAr},
                                                  {ZGPU::ULDGBAi, ZGPU::ULDGBAr}};
  const BufferDescriptor Descriptor(Call);
  assert(Call.getType()->isVectorTy() && "UAVImageRead: image.load type NOT vector");
  const Register Dst = S.getRegForValue(&Call);
  const unsigned Count = S.getNumRegsForValue(&Call);
  constexpr unsigned NumLoaded = 4;
  const bool IsHalf = isHalfPrecisionReg(S, Dst);
  // Filling in 0, 0, 1 can be skipped if a single-channel image is read into four full registers
  // and nobody looks past the first. The load may then write directly to the destination, and the
  // other three registers keep whatever it left there.
  const bool HasOthers = Descriptor.has(BufferDescriptor::SingleChannel) &&
                         (IsHalf || Count != NumLoaded || !readsFirstChannel(Call));
  const unsigned NumChannels = HasOthers ? 1 : Count;
  const DataKind Kind = getLoadedKind(Call, Descriptor);

  // Otherwise the four loaded registers go to a temporary: a smaller destination has no room for
  // them, a half one has the wrong width, and missing components are set separately.
  const bool IsDirect = !IsHalf && NumChannels == NumLoaded;
  const Register Result = IsDirect ? Dst : S.createResultRegs(Full, NumLoaded, ZGPURI::RegMustVec);
  if (IsDirect)
    S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  emitTexelLoad(S, Call, Descriptor,
                getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TYPED_IBO_ACCESS)
                    ? getResourceLoad(Kind, /*IsHalf=*/false)
                    : BufferLoads[unsigned(Kind)],
                Result, NumLoaded);

  constexpr unsigned Narrow[] = {FloatToHalf, IntToShort, conversion(ZGPU::U32, ZGPU::U16)};
  // Of this loop and the next, at most one runs, and neither does for a direct load. A single
  // channel read as four halves converts component 0 here; the last loop then sets components 1
  // and 2 to 0 and component 3 to 1.
  for (unsigned I = 0; I != NumChannels && IsHalf; ++I)
    S.buildInstr(ZGPU::CVTr, Dst + I, Register(Result + I), Source::imm(Narrow[unsigned(Kind)]), 0);
  for (unsigned I = 0; I != NumChannels && !IsHalf && !IsDirect; ++I)
    S.emit(TargetOpcode::COPY, Dst + I).addReg(Result + I);
  // Just the fourth component becomes 1. A result with two components therefore reads as (x, 0).
  for (unsigned I = NumChannels; I < Count; ++I)
    setMissingComponent(S, Dst + I, Call.getType()->getScalarType(), I == 3);
  return true;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

/// The type of a component of the image.
static unsigned getFormatType(BufferDescriptor Descriptor) {
  // The first flag that matches wins. A descriptor without any of the six is not allowed and
  // reaches the unreachable below.
  static constexpr std::pair<uint32_t, unsigned> Types[] = {
      {BufferDescriptor::Float32, ZGPU::F32},    {BufferDescriptor::Unsigned32, ZGPU::U32},
      {BufferDescriptor::Signed32, ZGPU::S32},   {BufferDescriptor::Float16, ZGPU::F16},
      {BufferDescriptor::Unsigned16, ZGPU::U16}, {BufferDescriptor::Signed16, ZGPU::S16}};
  for (auto [Bit, Type] : Types)
    if (Descriptor.has(Bit))
      return Type;
  llvm_unreachable("Unknow dst type for stib");
}

// Describes the data as it lies in the registers: the width comes from their class, but the sign
// of an integer comes from the image, since its LLVM type has none.
static unsigned getDataType(const Value *Data, bool IsHalf, BufferDescriptor Descriptor) {
  if (Data->getType()->isFPOrFPVectorTy())
    return IsHalf ? ZGPU::F16 : ZGPU::F32;
  if (Descriptor.has(UnsignedFormats))
    return IsHalf ? ZGPU::U16 : ZGPU::U32;
  return IsHalf ? ZGPU::S16 : ZGPU::S32;
}

/// Chips without images of known format store full registers.
static bool usesBufferStore(BufferDescriptor Descriptor) {
  return Descriptor.has(BufferDescriptor::TypedLoad) &&
         !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TYPED_IBO_ACCESS);
}

static const AccessOpcodes &getTypedStore(BufferDescriptor Descriptor, bool IsHalf) {
#define PACKED(Name)                                                                               \
  { ZGPU::Name##APi, ZGPU::Name##APr }
  // Rows follow DataKind, and the second index is IsHalf: 0 for full registers, 1 for half.
  static constexpr AccessOpcodes Packed[][2] = {{PACKED(FSTIB), PACKED(HFSTIB)},
                                                {PACKED(ISTIB), PACKED(HISTIB)},
                                                {PACKED(USTIB), PACKED(HUSTIB)}};
#undef PACKED
  static constexpr AccessOpcodes BufferStore = {ZGPU::STGBAi, ZGPU::STGBAr};
  // Checked first, so on these chips the buffer store is taken even if the descriptor asks for a
  // packed write.
  if (usesBufferStore(Descriptor))
    return BufferStore;
  // The kind comes from the image and not from the data, because the caller has converted the
  // components by now or leaves the conversion to the instruction.
  const DataKind Kind = Descriptor.has(BufferDescriptor::Float32 | BufferDescriptor::Float16)
                            ? DataKind::Float
                        : Descriptor.has(UnsignedFormats) ? DataKind::Unsigned
                                                          : DataKind::Signed;
  return Descriptor.has(BufferDescriptor::PackedWrite) ? Packed[unsigned(Kind)][IsHalf]
                                                       : getResourceStore(Kind, IsHalf);
}

bool ZGPUHandleTypedUAVStore(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned Plane = 2;
  const BufferDescriptor Descriptor(Call);
  checkSamples(Descriptor);

  const Value *Data = Call.getArgOperand(4);
  Register Src = getValueGroup(S, Data);
  // An image with one channel takes the first component; the rest of the data is neither converted
  // nor stored.
  const unsigned Count =
      Descriptor.has(BufferDescriptor::SingleChannel) ? 1 : S.getNumRegsForValue(Data);

  bool IsHalf = isHalfPrecisionReg(S, Src);
  const unsigned From = getDataType(Data, IsHalf, Descriptor), To = getFormatType(Descriptor);
  // Both conditions are needed: a packed write on a chip without typed access is converted here
  // like any other.
  const bool HardwareConverts = Descriptor.has(BufferDescriptor::PackedWrite) &&
                                getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TYPED_IBO_ACCESS);
  // Half data for a Float32 image, for instance, goes from F16 to F32 into full registers. If the
  // types already match, the source registers are used as they are.
  if (From != To && !HardwareConverts) {
    // The buffer store reads full registers, so even a 16-bit format is converted into a full
    // register there. IsHalf is updated because the opcode below depends on the registers actually
    // stored.
    IsHalf = ZGPUInstrInfo::isHalfDataType(To) && !usesBufferStore(Descriptor);
    Register Converted =
        S.createResultRegs(IsHalf ? &ZGPU::HalfRCRegClass : Full, Count, ZGPURI::RegMustVec);
    for (unsigned I = 0; I != Count; ++I)
      S.buildInstr(ZGPU::CVTr, Converted + I, Register(Src + I), Source::imm(conversion(From, To)),
                   0);
    Src = Converted;
  }

  const ResourceAccess Image = getImage(S, Call, Descriptor);
  const TexelCoordinates At = getTexel(S, Call, Descriptor);
  InstrBuilder MIB = S.emit(
      getTypedStore(Descriptor, IsHalf).get(Image, Descriptor.has(BufferDescriptor::Multisampled)));
  MIB.addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0).addImm(0);
  // The data comes before the coordinates and the image's number, which addTexel appends. Count is
  // passed again there, so it must be the number of components that were prepared above.
  addSources(MIB, Src, Count, 4);
  addTexel(MIB, Descriptor, Image, At, Count, Descriptor.getNumCoordinates() == Plane);
  return true;
}

} // namespace zgpu
