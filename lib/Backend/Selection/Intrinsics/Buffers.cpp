//===- Buffers.cpp - Loads and stores of buffers and images ---------------===//
//
// The data are the bits in memory, as whoever wrote them left them. Accesses that
// convert to and from the format of an image are in FormattedImages.cpp.
//
//   load.uav(element %i of buffer 1)  =>  ULDIBAi %v, null x 3, ..., %i, null x 2, 1, ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

// Selects instructions for loads, stores and size or format queries on buffers and images. Loads
// and stores marked as typed go to other handlers at once. For the rest, the descriptor and the
// type of the data choose a set of opcodes, the way the resource is named picks one of them, and
// Place works out the coordinates. Place may still exchange the opcode for one with an offset, so
// it has to be made before the instruction is emitted. Operands are then added strictly in the
// order of the instruction.
static void checkHeap(const CallInst &Call, BufferDescriptor Descriptor) {
  const uint64_t Heap = cast<ConstantInt>(Call.getArgOperand(1))->getZExtValue();
  // Only bindless resources are limited here; for others the heap number isn't compared.
  assert((!Descriptor.has(BufferDescriptor::Bindless) ||
          Heap <= getChipValue(ChipValue::ZV_MAX_BINDLESS_BASE)) &&
         "Unsupported Bindless Base value (the chip reads and writes buffers in the first sets "
         "only)");
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

namespace {

/// Where in the resource an access goes.
struct Place {
  // The first of NumCoordinates registers that follow one another.
  Register First;
  unsigned NumCoordinates = 0;
  bool HasOffset = false; ///< the instruction adds Offset
  unsigned Offset = 0;

  /// Opcode becomes the form with an offset, when there is one.
  Place(ZGPUFastISel &S, BufferDescriptor Descriptor, const ResourceAccess &Resource,
        const Value *Coordinate, unsigned &Opcode) {
    constexpr uint32_t RoomForHeap = 8;
    // This has to come first: it decides whether Opcode changes and what Offset is, and the
    // structured case below depends on the answer. The callers add Offset as an operand only if
    // HasOffset is set, to match the changed opcode.
    HasOffset = foldTexCoordOffset(S, Descriptor.getKind(), Opcode, Coordinate, Offset,
                                   Resource.Heap >= RoomForHeap);
    if (Descriptor.getKind() == BufferDescriptor::StructuredBuffer && !HasOffset) {
      // If the two parts of the coordinate can be found one by one, they are copied straight into
      // a pair, and the vector isn't needed. If either can't be found, the vector as a whole is
      // used below.
      const Value *Element = findVectorElement(Coordinate, 0);
      const Value *InElement = findVectorElement(Coordinate, 1);
      if (Element && InElement) {
        Register A = S.getRegForValue(Element), B = S.getRegForValue(InElement);
        First = copyToRegPair(S, A, B);
        NumCoordinates = 2;
        return;
      }
    }
    First = getValueGroup(S, Coordinate);
    assert(First && "Uninitialized CoordReg");
    NumCoordinates = S.getNumRegsForValue(Coordinate);
  }

  // Places is the room the instruction has for coordinates; what they don't fill becomes null
  // registers. One coordinate in three places is followed by two nulls.
  void addCoordinates(InstrBuilder &MIB, unsigned Places) const {
    addSources(MIB, First, NumCoordinates, Places);
  }
};

} // namespace

static bool isHalfData(Type *Ty) {
  // Vectors are judged by their elements, so four halves count as well. Bytes don't.
  Type *Element = Ty->getScalarType();
  return Element->isHalfTy() || Element->isIntegerTy(16);
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

/// The opcodes of a load. Scalars come from buffers whose size the hardware checks.
static const AccessOpcodes &getUAVAccessOpcode(const CallInst &Call, BufferDescriptor Descriptor) {
  // Kind is the index, so the rows must stand in the order of DataKind's values. The multisampled
  // forms are left empty, which the load handler tests for.
  static constexpr AccessOpcodes Checked[] = {{ZGPU::FLDIBRCKAi, ZGPU::FLDIBRCKAr},
                                              {ZGPU::ILDIBRCKAi, ZGPU::ILDIBRCKAr},
                                              {ZGPU::ULDIBRCKAi, ZGPU::ULDIBRCKAr}};
  const bool HasNoFormat = Descriptor.getKind() == BufferDescriptor::RawBuffer ||
                           Descriptor.getKind() == BufferDescriptor::StructuredBuffer;
  Type *Ty = Call.getType();
  DataKind Kind =
      Descriptor.has(BufferDescriptor::SignedData) ? DataKind::Signed : DataKind::Unsigned;
  // Raw and structured buffers have no format, so on chips with untyped access floats are loaded
  // as unsigned bits, which leaves them unchanged. Otherwise the type decides, and for integers
  // the descriptor gives the sign.
  if (Ty->isFPOrFPVectorTy())
    Kind = HasNoFormat && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_UNTYPED_BUFFER_ACCESS)
               ? DataKind::Unsigned
               : DataKind::Float;
  // There are no such loads of halves.
  const bool IsHalf = isHalfData(Ty);
  // Vectors and halves take the general loads; a single 32-bit value takes the checked ones.
  return Ty->isVectorTy() || IsHalf ? getResourceLoad(Kind, IsHalf) : Checked[unsigned(Kind)];
}

bool ZGPUHandleLoadUAV(ZGPUFastISel &S, const CallInst &Call) {
  const BufferDescriptor Descriptor(Call);
  if (Descriptor.has(BufferDescriptor::TypedLoad))
    return S.ShaderKindFlags & ZGPUFastISel::DirectImageLoads ? ZGPUHandleTypedUAVLoad(S, Call)
                                                              : UAVImageRead(S, Call);
  const bool IsBindless = Descriptor.has(BufferDescriptor::Bindless);
  const bool ChecksRange = Descriptor.has(BufferDescriptor::RangeCheck);
  assert((!IsBindless || !ChecksRange ||
          !getTargetFeatures().getWorkarounds().has(
              Workaround::LoonplusErrata155ConvertLdibRckToIsamRck)) &&
         "LDIB.RCK Errata unsupported\n");
  const ResourceAccess Resource = getResourceAccess(S, Call, IsBindless || S.HasBindlessUAV);
  checkHeap(Call, Descriptor);

  const AccessOpcodes &Opcodes = getUAVAccessOpcode(Call, Descriptor);
  // The checked scalar loads have no multisampled form. Asking for one would give opcode 0, so the
  // flag counts only if the set has it.
  const bool IsMultisampled =
      Descriptor.has(BufferDescriptor::Multisampled) && Opcodes.MultisampledReg;
  unsigned Opcode = Opcodes.get(Resource, IsMultisampled);
  const Value *Coordinate = Call.getArgOperand(3);
  assert(Coordinate && "CoordOp");
  // Opcode is passed by reference and may be another one afterwards, hence the order: choose,
  // place, emit.
  const Place At(S, Descriptor, Resource, Coordinate, Opcode);

  const Register Dst = S.getRegForValue(&Call);
  const unsigned Count = getNumRegComponents(S.getLegalVT(Call.getType()));
  // Several components are written to consecutive registers, which the allocator has to know.
  if (Count >= 2)
    S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  // A load marked as uniform goes into uniform registers of the matching width first, if the
  // option allows it; the copies at the end bring the values to Dst, where the users of the call
  // expect them.
  Register Result = Dst;
  if (S.ZTM.getCompileOptions().EnableLDIBU && Call.getMetadata(ModuleName::UniformLoad))
    Result = S.createResultRegs(isHalfPrecisionReg(S, Dst) ? &ZGPU::HUGPRCRegClass
                                                           : &ZGPU::UGPRCRegClass,
                                Count, ZGPURI::RegMustVec);

  InstrBuilder MIB = S.emit(Opcode);
  addResults(MIB, Result, Count);
  MIB.addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0).addImm(0);
  At.addCoordinates(MIB, IsMultisampled ? 4 : 3);
  Resource.addNumber(MIB);
  if (At.HasOffset)
    MIB.addImm(At.Offset);
  MIB.addImm(Descriptor.getKind()).addImm(Count);
  Resource.addHeapAndMode(MIB);
  MIB.addImm(Mod::ComponentX | (ChecksRange ? Mod::ChecksRange : 0) |
             (Descriptor.has(BufferDescriptor::SameForShader) ? Mod::SharedLoad : 0));
  // Runs only for the detour over uniform registers; otherwise the load has written Dst itself.
  for (unsigned I = 0; I != Count && Result != Dst; ++I)
    S.emitCopy(Dst + I, Result + I);
  return true;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

bool ZGPUHandleStoreUAV(ZGPUFastISel &S, const CallInst &Call) {
  const BufferDescriptor Descriptor(Call);
  if (Descriptor.has(BufferDescriptor::TypedStore))
    return ZGPUHandleTypedUAVStore(S, Call);

  const Value *Coordinate = Call.getArgOperand(3), *Data = Call.getArgOperand(4);
  assert(Coordinate && Data && "CoordOp && DataToBeStored");
  auto *Vector = dyn_cast<FixedVectorType>(Data->getType());
  // A vector of one element is stored as its scalar if that can be found. Otherwise the vector
  // stays, and everything below reads type and registers from whichever Data is now.
  if (Vector && Vector->getNumElements() == 1)
    if (const Value *Element = findVectorElement(Data, 0))
      Data = Element;

  const ResourceAccess Resource =
      getResourceAccess(S, Call, Descriptor.has(BufferDescriptor::Bindless) || S.HasBindlessUAV);
  checkHeap(Call, Descriptor);
  // Floats are stored as Float whatever the kind of buffer, unlike in loads, where the chip can
  // change this.
  const DataKind Kind = Data->getType()->isFPOrFPVectorTy()            ? DataKind::Float
                        : Descriptor.has(BufferDescriptor::SignedData) ? DataKind::Signed
                                                                       : DataKind::Unsigned;
  const bool IsMultisampled = Descriptor.has(BufferDescriptor::Multisampled);
  unsigned Opcode =
      getResourceStore(Kind, isHalfData(Data->getType())).get(Resource, IsMultisampled);
  const Place At(S, Descriptor, Resource, Coordinate, Opcode);

  // The data's registers are gathered before the instruction is emitted, as this may need copies
  // of its own.
  const unsigned Count = S.getNumRegsForValue(Data);
  const Register Src = getValueGroup(S, Data);

  InstrBuilder MIB = S.emit(Opcode);
  // The kind of the resource is given twice: here in front of the data, and again with the number
  // of components further down.
  MIB.addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0).addImm(Descriptor.getKind());
  addSources(MIB, Src, Count, 4);
  At.addCoordinates(MIB, IsMultisampled ? 4 : 3);
  Resource.addNumber(MIB);
  if (At.HasOffset)
    MIB.addImm(At.Offset);
  MIB.addImm(Descriptor.getKind()).addImm(Count);
  Resource.addHeapAndMode(MIB);
  MIB.addImm(0);
  return true;
}

//===----------------------------------------------------------------------===//
// Queries
//===----------------------------------------------------------------------===//

/// What is asked for: 3 a buffer, else an image by its dimensions. Arrays count as having one more,
/// but cubes are arrays already.
static unsigned getQueryShape(BufferDescriptor Descriptor) {
  constexpr unsigned Buffer = 3, Cube = 4, CubeShape = 2;
  if (Descriptor.getKind() != BufferDescriptor::Image)
    return Buffer;
  const unsigned Dimensions = Descriptor.getDimensions();
  if (Dimensions == Cube)
    return CubeShape;
  // One dimension gives 1 - 1 = 0, two give 1, and an array of the latter gives 2. Three
  // dimensions also give 2, the same as a cube.
  return (Dimensions < Cube ? Dimensions : 0) - !Descriptor.has(BufferDescriptor::Array);
}

bool ZGPUHandleUAVResInfo(ZGPUFastISel &S, const CallInst &Call) {
  const BufferDescriptor Descriptor(Call);
  const bool IsSize = getIntrinsicID(&Call) == Intrinsic::zgpu_uav_resinfo;
  ResourceAccess Resource =
      getResourceAccess(S, Call, Descriptor.has(BufferDescriptor::Bindless) || S.HasBindlessUAV);
  // The answer of the general access is replaced by a test of the resource's index alone, which is
  // why Resource isn't constant here.
  Resource.IsUniform = isResourceIndexUniform(S, Call);

  const Register Dst = S.getRegForValue(&Call);
  // A size query has three answers, a format query two. If the call has fewer registers than that,
  // only those are written; the instruction still has three places for results.
  const unsigned NumAnswers = IsSize ? 3 : 2;
  InstrBuilder MIB = S.emit(Resource.isInRegister() ? IsSize ? ZGPU::RESINFOr : ZGPU::RESFMTr
                            : IsSize                ? ZGPU::RESINFOi
                                                    : ZGPU::RESFMTi);
  addResults(MIB, Dst, std::min(NumAnswers, S.getNumRegsForValue(&Call)), 3);
  Resource.addNumber(MIB);
  MIB.addImm(getQueryShape(Descriptor)).addImm(NumAnswers);
  Resource.addHeapAndMode(MIB);
  MIB.addImm(0);
  return true;
}

} // namespace zgpu
