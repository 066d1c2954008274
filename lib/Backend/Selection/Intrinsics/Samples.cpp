//===- Samples.cpp - Reads of textures ------------------------------------===//
//
// One instruction reads up to four components of a texel, or of the mixture of several:
//
//   results | coordinates | source 1 | texture, sampler | [offset] | attributes | bases
//
// Source 1 holds what a kind of sample needs besides: bias, level of detail, reference,
// gradients. Components that nobody reads, and places that nothing fills, are null
// registers.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Analysis/MemoryLocation.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

extern cl::opt<bool> ExpandedSampInst;

//===----------------------------------------------------------------------===//
// Opcodes
//===----------------------------------------------------------------------===//

namespace {

enum SamplerType : unsigned {
  ZST_SAMPLER_PLAIN,
  ZST_SAMPLER_BIAS,
  ZST_SAMPLER_LOD,
  ZST_SAMPLER_MULTI,
  ZST_SAMPLER_GRADIENT, ///< of the whole quad
  ZST_SAMPLER_GRADIENT_PIXEL,
  NumSamplerTypes
};

struct SampleForms {
  unsigned Float[2], Unsigned[2], Signed[2]; ///< numbers as immediates, in registers
};

} // namespace

#define FORMS(Name, Suffix)                                                                        \
  {                                                                                                \
    {ZGPU::F##Name##i##Suffix, ZGPU::F##Name##r##Suffix},                                          \
        {ZGPU::U##Name##i##Suffix, ZGPU::U##Name##r##Suffix}, {                                    \
      ZGPU::I##Name##i##Suffix, ZGPU::I##Name##r##Suffix                                           \
    }                                                                                              \
  }
static constexpr SampleForms WithFloatCoordinates[NumSamplerTypes] = {
    FORMS(SAM, A1), FORMS(SAMB, ), FORMS(SAML, A1), {}, FORMS(SAMGQ, ), FORMS(SAMGP, )};
static constexpr SampleForms WithIntCoordinates[NumSamplerTypes] = {
    FORMS(ISAM, A1), {}, FORMS(ISAML, A1), FORMS(ISAMM, ), {}, {}};
static constexpr SampleForms Gathers[] = {FORMS(GATHER4R, ), FORMS(GATHER4G, ), FORMS(GATHER4B, ),
                                          FORMS(GATHER4A, )};
#undef FORMS

static const SampleForms &getSampleForms(unsigned ID, uint64_t Kind) {
  if (ID == Intrinsic::zgpu_gather_4x) {
    assert(Kind < array_lengthof(Gathers) && "Invalid GATHER opcode");
    return Gathers[Kind];
  }
  if (ID == Intrinsic::zgpu_isample)
    return WithIntCoordinates[Kind == 0   ? ZST_SAMPLER_PLAIN
                              : Kind == 2 ? ZST_SAMPLER_MULTI
                                          : ZST_SAMPLER_LOD];
  assert(ID == Intrinsic::zgpu_fsample &&
         "fsample, isample, & gather_4x are _currently_ the only support intrinsics for this "
         "function");
  static constexpr SamplerType Types[] = {ZST_SAMPLER_PLAIN, ZST_SAMPLER_BIAS, ZST_SAMPLER_LOD,
                                          ZST_SAMPLER_GRADIENT, ZST_SAMPLER_GRADIENT_PIXEL};
  assert(Kind < array_lengthof(Types) && "Invalid sampler type");
  return WithFloatCoordinates[Types[Kind]];
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

namespace {

/// Registers in a row, from none on.
struct RegRun {
  Register First;
  unsigned Count = 0;
};

class SampleLowering {
public:
  SampleLowering(ZGPUFastISel &S, const CallInst &Call)
      : S(S), Call(Call), ID(getIntrinsicID(&Call)),
        Kind(cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue()),
        D(getIntrinsicDescriptorWord(Call)), Attributes(getSampleAttributes(D)) {}

  void run();

private:
  bool isGradient() const { return ID == Intrinsic::zgpu_fsample && Kind >= 3; }
  bool isKernel() const { return S.ShaderKindFlags & ZGPUFastISel::OpenCLModule; }
  /// Other shaders bring coordinates and gradients as one group.
  bool packsGradients() const { return isGradient() && isKernel(); }
  /// Does the last coordinate say which sample of a pixel is read?
  bool namesSample() const { return ID == Intrinsic::zgpu_isample && Kind == 2; }
  /// Does source 1 say which level of detail is read?
  bool namesLevel() const {
    return (ID == Intrinsic::zgpu_fsample && Kind == 2) ||
           (ID == Intrinsic::zgpu_isample && Kind == 1);
  }
  bool usesSource1() const;
  RegRun getCoordinates(unsigned Opcode, const Value *Coordinate, bool HasOffset);
  void changeDimensions(RegRun &Coordinates, EVT VT);
  void packGradients(RegRun &Coordinates, RegRun &Source1, EVT VT);
  void addSources(InstrBuilder &MIB, RegRun Run, unsigned Places, unsigned Null);
  void addNumbers(InstrBuilder &MIB, unsigned Opcode, const TexSrc2Info &Info);
  void extendCoordinates(RegRun Coordinates);

  ZGPUFastISel &S;
  const CallInst &Call;
  const unsigned ID;
  const uint64_t Kind;
  const uint32_t D; ///< the descriptor word
  uint64_t Attributes;
  unsigned Mask = 0; ///< components of the result that are read
};

} // namespace

bool SampleLowering::usesSource1() const {
  return (D & (DescriptorBits::HasOffset | DescriptorBits::HasReference)) || namesLevel() ||
         packsGradients() || (ID == Intrinsic::zgpu_fsample && Kind == 1);
}

RegRun SampleLowering::getCoordinates(unsigned Opcode, const Value *Coordinate, bool HasOffset) {
  Type *Ty = Coordinate->getType();
  Register First = S.getRegForValue(
      Coordinate, Ty->getScalarSizeInBits() == 32 ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass);
  EVT VT = S.getLegalVT(Ty);
  S.moveToGPR(First, VT);

  // A buffer has one dimension, whatever the vector has.
  const unsigned OffsetMode = D >> DescriptorBits::OffsetModeShift & 3;
  const unsigned Dimensions = D >> DescriptorBits::DimensionsShift & 7;
  const bool IsOneDimensional = !(D & DescriptorBits::FullCoordinate) &&
                                getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ONE_COORDINATE_FETCH) &&
                                (OffsetMode == 1 || OffsetMode == 3 || Dimensions == 1) &&
                                TEXInstrInfo::isISAMOorISAMA1(Opcode);
  return {First, HasOffset || IsOneDimensional ? 1 : getNumRegComponents(VT)};
}

/// The shader's texture is a cube, or has one dimension; the hardware's is an array of planes.
void SampleLowering::changeDimensions(RegRun &Coordinates, EVT VT) {
  constexpr uint64_t IsArray = 1 << 3, FourIsCube = 1 << 5, Two = 1 << 7, One = 1 << 8;
  const unsigned Dimensions = D >> DescriptorBits::DimensionsShift & 7;
  if (Dimensions == 4) {
    Attributes = (Attributes & ~FourIsCube) | IsArray | Two;
  } else if (Dimensions == 1) {
    Attributes = (Attributes & ~One) | Two;
    Register New = S.createResultRegs(S.getRegClass(Coordinates.First), Coordinates.Count + 1,
                                      ZGPURI::RegMustVec);
    S.emitCopy(New, Coordinates.First);
    S.TII.buildZeroInit(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, New + 1, VT.getScalarType());
    if (Coordinates.Count >= 2)
      S.emitCopy(New + 2, Coordinates.First + 1);
    Coordinates = {New, Coordinates.Count + 1};
  }
}

/// Coordinates in four places, then the gradient twice, each part filled up with zeros.
void SampleLowering::packGradients(RegRun &Coordinates, RegRun &Source1, EVT VT) {
  constexpr unsigned CoordinatePlaces = 4;
  const unsigned Size = std::min(Source1.Count, 3u), Places = std::max(Size, 2u);
  const unsigned Total = CoordinatePlaces + 2 * Places;
  Register Group = S.createResultRegs(S.getRegClass(Coordinates.First), Total, ZGPURI::RegNone);
  unsigned Next = 0;
  auto Append = [&](Register First, unsigned Count, unsigned End) {
    for (unsigned I = 0; Next != End; ++I, ++Next)
      if (I < Count)
        S.emitCopy(Group + Next, First + I);
      else
        S.TII.buildZeroInit(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Group + Next, VT.getScalarType());
  };
  Append(Coordinates.First, Coordinates.Count, CoordinatePlaces);
  Append(Source1.First, Size, CoordinatePlaces + Places);
  Append(Source1.First, Size, Total);
  Coordinates = {Group, Total};
  Source1 = {};
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

void SampleLowering::addSources(InstrBuilder &MIB, RegRun Run, unsigned Places, unsigned Null) {
  for (unsigned I = 0; I != Places; ++I)
    MIB.addReg(I < Run.Count ? unsigned(Run.First + I) : Null);
  if (Run.Count > 1)
    S.setVectorRegHints(Run.First, ZGPURI::RegMustVec, Run.Count, 0);
}

static bool isPlainFetch(const User *U) {
  return getIntrinsicID(U) == Intrinsic::zgpu_isample &&
         cast<ConstantInt>(cast<CallInst>(U)->getArgOperand(4))->isZero();
}

void SampleLowering::addNumbers(InstrBuilder &MIB, unsigned Opcode, const TexSrc2Info &Info) {
  const bool NeedsSampler =
      !TEXInstrInfo::isISAMOorISAMA1(Opcode) || (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule);
  if (!Info.IDsInRegs || NeedsSampler)
    return Info.addIDs(MIB);
  // Nobody needs both numbers side by side, unless the texture is also sampled.
  if (all_of(Call.getArgOperand(3)->users(), isPlainFetch))
    S.clearRegAllocationHintRange(Info.getRegister(), 2);
  MIB.addReg(Info.getRegister()).addReg(ZGPU::HW_NULL0);
}

/// Interpolated coordinates must stay where a texture fetch that starts before the shader finds
/// them.
void SampleLowering::extendCoordinates(RegRun Coordinates) {
  static constexpr unsigned Opcodes[] = {ZGPU::EXTENDREGUSE, ZGPU::EXTENDREGUSE2,
                                         ZGPU::EXTENDREGUSE3, ZGPU::EXTENDREGUSE4};
  const unsigned First = getIntrinsicID(findVectorElement(Call.getArgOperand(5), 0));
  const bool IsInterpolated =
      First == Intrinsic::zgpu_interpolate || First == Intrinsic::zgpu_interp;
  MachineBasicBlock &MBB = *S.FuncInfo.MBB;
  const bool FollowsFakePreamble =
      &MBB != &S.MF->front() &&
      S.MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.count(MBB.getPrevNode());
  const bool IsGradientOfPixel = isGradient() && Kind == 4;
  if (!IsGradientOfPixel &&
      (!IsInterpolated || isMainShaderEntryBlock(S, MBB) || FollowsFakePreamble))
    return;
  assert(Coordinates.Count >= 1 && "NumExt should be more than 0");
  assert(Coordinates.Count <= 64 && "Coord more than 64!");
  for (unsigned I = 0, Size; I != Coordinates.Count; I += Size) {
    Size = std::min(4u, Coordinates.Count - I);
    InstrBuilder MIB = S.emit(Opcodes[Size - 1]);
    for (unsigned K = 0; K != Size; ++K)
      MIB.addReg(Coordinates.First + I + K);
    MIB.addImm(Mod::ComponentX);
  }
}

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

void SampleLowering::run() {
  Mask = D & DescriptorBits::FirstComponentOnly ? 1 : getUsedComponentMask(&Call);
  if (!Mask)
    return;
  const Value *Coordinate = Call.getArgOperand(5), *Extra = Call.getArgOperand(6);
  assert(Coordinate && Extra && "OpdCoord && OpdOffset");
  TexSrc2Info Info = getTexSrc2Info(S, Call, D & DescriptorBits::Bindless);

  const SampleForms &Forms = getSampleForms(ID, Kind);
  unsigned Opcode = (Call.getType()->isFPOrFPVectorTy() ? Forms.Float
                     : D & DescriptorBits::Signed       ? Forms.Signed
                                                        : Forms.Unsigned)[Info.IDsInRegs];
  unsigned Offset = 0;
  const bool HasOffset = foldTexCoordOffset(S, D >> DescriptorBits::OffsetModeShift & 3, Opcode,
                                            Coordinate, Offset, /*Narrow=*/false);

  const EVT VT = S.getLegalVT(Coordinate->getType());
  RegRun Coordinates = getCoordinates(Opcode, Coordinate, HasOffset), Source1;
  if (usesSource1()) {
    EVT ExtraVT = S.getLegalVT(Extra->getType());
    Source1 = {S.getRegForValue(Extra), getNumRegComponents(ExtraVT)};
    S.moveToGPR(Source1.First, ExtraVT);
  }
  if (D & DescriptorBits::ChangedDimensions)
    changeDimensions(Coordinates, VT);
  if (packsGradients())
    packGradients(Coordinates, Source1, VT);
  else if ((D & DescriptorBits::ChangedDimensions) && !isGradient() && !namesSample() &&
           !(namesLevel() && isKernel()))
    Coordinates.Count = std::min(Coordinates.Count, 3u);
  assert(Source1.Count <= 4 && "NumSrc1Regs <= 4");

  // The number in a1 becomes an operand; a later pass moves it there again where it must.
  int64_t A1Word = -1;
  const bool IsA1Form = TEXInstrInfo::isISAMA1(Opcode);
  if (IsA1Form && !ExpandedSampInst && Info.A1Move) {
    A1Word = Info.A1Move->getOperand(1).getImm();
    Info.A1Move->eraseFromParent();
    Info.A1Move = nullptr;
  }

  constexpr unsigned CoordinatePlaces = 5, GradientPlaces = 10;
  InstrBuilder MIB = S.emit(Opcode);
  if (MIB->mayLoad()) {
    auto Flags = MachineMemOperand::MOLoad;
    if (!readsImageAsTexture(&Call))
      Flags |= MachineMemOperand::MOInvariant | MachineMemOperand::MODereferenceable;
    MIB.addMemOperand(S.MF->getMachineMemOperand(MachinePointerInfo(), Flags,
                                                 MemoryLocation::UnknownSize, Align(1)));
  }
  const unsigned Null = addSampleResults(S, MIB, Call, Mask);
  addSources(MIB, Coordinates, isGradient() ? GradientPlaces : CoordinatePlaces, Null);
  addSources(MIB, Source1, ZGPUInstrInfo::getSrcOprndByOpcode(Opcode, 1).size(), Null);
  addNumbers(MIB, Opcode, Info);
  if (HasOffset)
    MIB.addImm(Offset);
  if (isGradient())
    MIB.addImm(0);
  MIB.addImm(Attributes);
  Info.addBasesAndMode(MIB);
  if (IsA1Form)
    MIB.addImm(A1Word);
  uint64_t Mods = Mod::Components.with(S.getUniformityOperandFlags(Call), Mask);
  MIB.addImm(Mods | (D & DescriptorBits::FirstComponentOnly ? Mod::BytesInFull : 0));

  Info.keepA1Alive(S);
  extendCoordinates(Coordinates);
}

bool ZGPUHandleSample(ZGPUFastISel &S, const CallInst &Call) {
  // Constants of a fetch in the preamble belong right before it.
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_isample &&
      (S.ShaderKindFlags & ZGPUFastISel::ForeignModule) && isInPreamble(*S.FuncInfo.MBB))
    S.NoLocalValueArea = true;
  SampleLowering(S, Call).run();
  return true;
}

} // namespace zgpu
