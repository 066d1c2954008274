//===- ImageProcessing.cpp - Operations on blocks of an image -------------===//
//
// Differences of two blocks, filters, products of matrices: texture.img has the number
// of the operation as operand 5. The others are the descriptor word, three bases, the
// textures, the coordinate, and what scales it or where the second block is.
//
//   texture.img(d, ..., {0, 0, 1}, 2, %at, %other)   =>   IFAKEMOVA1 a1
//                                                         IMGsad %r, %at, 0, 0, 1, %other, a1, ...
//
// Programs with descriptor heaps have one instruction for all operations, on chips that
// can do it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

// Turns one texture.img call into machine instructions. ZGPUHandleTextureImg builds an
// ImageProcessing for a call whose result is used; the constructor finds the operation's row in a
// table and the components that are read. Then either run emits the operation's own opcode, or
// runBindless emits the common one with the operation as an immediate. Both work in the same
// order: operands into registers, a1 where it is needed, the instruction with its results first,
// then the conversion of the results. emitResults leaves the written registers in Results, and
// convertResults reads them there, so it has to come last.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;
static const TargetRegisterClass *const FullFloat = &ZGPU::FullFRCRegClass;

namespace {

/// The numbers of the operations.
enum ImageOperation : unsigned { BoxFilter, PackedCompare, Filter = 4, MatrixProduct = 5 };

// What sets one operation apart when its operands are built. NumScales counts registers: a product
// of matrices has four, two from operand 6 and two from operand 7, and 0 means that operand 7
// isn't read at all.
struct OperationRow {
  unsigned Opcode;
  unsigned NumNumbers; ///< of textures and samplers
  unsigned NumScales;
  bool ScalesAreWhole; ///< the place of the second block
};

class ImageProcessing {
public:
  ImageProcessing(ZGPUFastISel &S, const CallInst &Call);
  void run();
  void runBindless();

private:
  Optional<int64_t> getNumber(unsigned Index) const;
  // Type holds the source type from bit 8 upwards and the destination type below it. The result is
  // the first of Count new registers in a row.
  Register convert(Register First, unsigned Count, unsigned Type);
  /// An argument in general registers.
  Register getOperand(unsigned Index, EVT &VT);
  Register getCoordinate();
  Register getScales();
  void emitResults(InstrBuilder &MIB);
  void convertResults();
  int64_t getAttributes() const;
  // Whether the texture numbers are known to be the same for all threads, which decides the mode
  // of the bindless instruction.
  bool isUniform() const;

  ZGPUFastISel &S;
  const CallInst &Call;
  // The members are initialized in the order of these declarations: Row needs Operation, so it has
  // to stay behind it.
  const uint32_t D;
  unsigned Operation;
  const OperationRow &Row;
  const unsigned Mask; ///< the components that somebody reads
  // Empty until emitResults has run.
  Register Results;
};

} // namespace

// The operation's number is the index, so the order of the rows is fixed: 4 has to be IMGconv and
// 5 IMGmm to agree with the enumerators. The table is static because each object keeps a reference
// to its row.
static const OperationRow &getRow(unsigned Operation) {
  static constexpr OperationRow Rows[] = {
      {ZGPU::IMGhof, 3, 0, false},     {ZGPU::IMGpcmn, 2, 2, false},
      {ZGPU::IMGsad, 3, 2, true},      {ZGPU::IMGssd, 3, 2, true},
      {ZGPU::IMGconv, 3, 4, false},    {ZGPU::IMGmm, 3, 4, false},
      {ZGPU::IMGmacroSAD, 3, 2, true}, {ZGPU::IMGmacroSSD, 3, 2, true},
      {ZGPU::IMGpack4SAD, 3, 2, true}, {ZGPU::IMGpack4SSD, 3, 2, true}};
  assert(Operation < array_lengthof(Rows) && "Unknown image operation");
  return Rows[Operation];
}

ImageProcessing::ImageProcessing(ZGPUFastISel &S, const CallInst &Call)
    : S(S), Call(Call), D(getIntrinsicDescriptorWord(Call)),
      Operation(cast<ConstantInt>(Call.getArgOperand(5))->getZExtValue()), Row(getRow(Operation)),
      Mask(getUsedComponentMask(&Call) & 15) {
  auto HasComponents = [&](unsigned Operand, unsigned Count) {
    return S.getNumRegsForValue(Call.getArgOperand(Operand)) >= Count;
  };
  assert(HasComponents(4, Row.NumNumbers) && "an image operation lacks textures");
  assert(HasComponents(6, 2) && "the coordinate of an image operation has two components");
  // A product of matrices has only two of its four scales in operand 7, so two components are
  // enough there.
  assert(HasComponents(7, std::min(Row.NumScales, Operation == MatrixProduct ? 2u : 4u)) &&
         "an image operation lacks a second block or a scale");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// A texture's number. It can stand in a constant.
Optional<int64_t> ImageProcessing::getNumber(unsigned Index) const {
  const Value *V = findVectorElement(Call.getArgOperand(4), Index);
  // An element read from a global variable counts as known if the variable has an initializer.
  // Without one V becomes null, and the answer is None.
  if (auto *Load = dyn_cast_or_null<Instruction>(V); Load && Load->getNumOperands())
    if (auto *Global = dyn_cast<GlobalVariable>(Load->getOperand(0)))
      V = Global->hasInitializer() ? Global->getInitializer() : nullptr;
  // An undefined number may be anything, so 0 serves and the number still counts as known.
  if (V && isa<UndefValue>(V))
    return 0;
  auto *Number = dyn_cast_or_null<ConstantInt>(V);
  return Number ? Optional<int64_t>(Number->getSExtValue()) : None;
}

/// Copies in another type.
Register ImageProcessing::convert(Register First, unsigned Count, unsigned Type) {
  Register Group = S.createResultRegs(Full, Count, ZGPURI::RegMustVec);
  for (unsigned C = 0; C != Count; ++C)
    S.buildInstr(ZGPU::CVTr, Group + C, Register(First + C), Source::imm(Type), 0);
  return Group;
}

Register ImageProcessing::getOperand(unsigned Index, EVT &VT) {
  const Value *V = Call.getArgOperand(Index);
  VT = S.getLegalVT(V->getType());
  Register Reg = S.getRegForValue(V);
  S.moveToGPR(Reg, VT);
  return Reg;
}

/// Two floats. A filter takes its coordinate as it is, and a product of matrices has none.
Register ImageProcessing::getCoordinate() {
  EVT VT;
  const Register Coordinate = getOperand(6, VT);
  // Integer coordinates are converted as signed numbers, so -1 becomes -1.0.
  if (VT.isInteger() && Operation != Filter)
    return convert(Coordinate, 2,
                   ZGPUInstrInfo::getCvtType(VT.getScalarSizeInBits(), true) << 8 | ZGPU::F32);
  S.setVectorRegHints(Coordinate, ZGPURI::RegMustVec, 2, 0);
  return Coordinate;
}

Register ImageProcessing::getScales() {
  EVT VT;
  const Register Scales = getOperand(7, VT);
  // The instruction wants four registers in a row, but the pairs come from two operands. Copies
  // join them: components 0 and 1 are those of operand 6, and component 3 is Scales + 3 - 2, the
  // second one of operand 7.
  if (Operation == MatrixProduct) {
    EVT PairVT;
    const Register Pair = getOperand(6, PairVT);
    Register Group = S.createResultRegs(Full, 4, ZGPURI::RegMustVec);
    for (unsigned C = 0; C != 4; ++C)
      S.emitCopy(Group + C, C < 2 ? Register(Pair + C) : Register(Scales + C - 2));
    return Group;
  }
  // The place of a second block is counted in whole numbers, so floats are converted to signed
  // integers. Other scales stay in the type that the call gives them.
  if (Row.ScalesAreWhole && VT.isFloatingPoint())
    return convert(Scales, Row.NumScales, conversion(ZGPU::F32, ZGPU::S32));
  S.setVectorRegHints(Scales, ZGPURI::RegMustVec, Row.NumScales, 0);
  return Scales;
}

// Flags that go with the instruction in both forms. Dimensions of 3 give 128 + 64 = 192, and a
// cube gives 128 + 8 = 136.
int64_t ImageProcessing::getAttributes() const {
  constexpr unsigned Volume = 3, Cube = 4;
  constexpr int64_t Always = 128, OfVolume = 64, OfArray = 8;
  const unsigned Dimensions = D >> DescriptorBits::DimensionsShift & 7;
  return Always | (Dimensions == Volume ? OfVolume : 0) |
         (Dimensions == Cube || D & DescriptorBits::FullCoordinate ? OfArray : 0);
}

//===----------------------------------------------------------------------===//
// Results
//===----------------------------------------------------------------------===//

/// The instruction writes floats.
void ImageProcessing::emitResults(InstrBuilder &MIB) {
  constexpr unsigned NumResults = 4;
  // A call that returns floats gets them straight in its own registers. For integers the
  // instruction writes four temporary floats, which convertResults turns into the call's value.
  Results = Call.getType()->isFPOrFPVectorTy()
                ? S.getRegForValue(&Call)
                : S.createResultRegs(FullFloat, NumResults, ZGPURI::RegMustVec);
  trimVectorHintsToMask(S, MIB, Results, NumResults, Mask, /*KeepLow=*/false);
}

void ImageProcessing::convertResults() {
  if (Call.getType()->isFPOrFPVectorTy())
    return;
  const unsigned Bits = Call.getType()->getScalarSizeInBits();
  assert((Bits == 16 || Bits == 32) && "Unsupported data type");
  const Register Dst = S.getRegForValue(&Call);
  // Integer types in IR have no sign, so the descriptor word tells which conversion to take.
  const unsigned Type = ZGPUInstrInfo::getCvtType(Bits, D & DescriptorBits::Signed);
  // Only components that are read get a conversion: a mask of 5 converts components 0 and 2.
  for (unsigned C = 0; C != 4; ++C)
    if (Mask >> C & 1)
      S.buildInstr(ZGPU::CVTr, Dst + C, Register(Results + C), Source::imm(ZGPU::F32 << 8 | Type),
                   0);
}

//===----------------------------------------------------------------------===//
// The instructions
//===----------------------------------------------------------------------===//

void ImageProcessing::run() {
  // These two operations take the numbers of their textures in half registers, behind the scales.
  // The others take them as immediates in front of the scales, and end with a1 if they have
  // scales.
  const bool HasNumbersInRegs = Operation == Filter || Operation == MatrixProduct;
  const bool HasA1 = Row.NumScales && !HasNumbersInRegs;
  const Register Coordinate = Operation == MatrixProduct ? Register() : getCoordinate();
  const Register Scales = Row.NumScales ? getScales() : Register();
  Register Numbers;
  if (HasNumbersInRegs)
    Numbers = S.createResultRegs(&ZGPU::HalfRCRegClass, Row.NumNumbers, ZGPURI::RegMustVec);
  SmallVector<int64_t, 3> Known;
  for (unsigned N = 0; N != Row.NumNumbers; ++N) {
    const Optional<int64_t> Number = getNumber(N);
    // This form has no way to take a number that is found at run time; runBindless can fall back
    // to registers.
    assert(Number && "the textures of an image operation must be known");
    Known.push_back(*Number);
    if (Numbers)
      S.buildInstr_r(ZGPU::HIMOVri, Numbers + N, Source::imm(*Number), 0);
  }
  if (HasA1)
    S.emit(ZGPU::IFAKEMOVA1, ZGPU::HW_A1).addImm(0);

  // Whatever the instruction reads has been emitted by now, since instructions enter the block in
  // the order of these calls.
  InstrBuilder MIB = S.emit(Row.Opcode);
  emitResults(MIB);
  addSources(MIB, Coordinate, Coordinate ? 2 : 0, 2);
  if (HasNumbersInRegs) {
    addSources(MIB, Scales, Row.NumScales, Row.NumScales);
    addSources(MIB, Numbers, Row.NumNumbers, Row.NumNumbers);
  } else {
    for (int64_t Number : Known)
      MIB.addImm(Number);
  }
  if (HasA1) {
    addSources(MIB, Scales, Row.NumScales, Row.NumScales);
    MIB.addReg(ZGPU::HW_A1);
  }
  MIB.addImm(getAttributes()).addImm(Mask);
  convertResults();
}

// A value that is neither a constant nor an instruction, such as an argument of the function,
// counts as varying unless the call's metadata says otherwise.
bool ImageProcessing::isUniform() const {
  const Value *V = Call.getArgOperand(4);
  return Call.getMetadata(ModuleName::UniformResourceAccess) || isa<Constant>(V) ||
         (isa<Instruction>(V) && S.askUniformity(*V) != Varying);
}

void ImageProcessing::runBindless() {
  constexpr unsigned NumScales = 4;
  constexpr int64_t NumBases = 8, NumShort = 16, NumLong = 256;
  int64_t Bases[3];
  for (unsigned N = 0; N != 3; ++N) {
    auto *Base = dyn_cast<ConstantInt>(Call.getArgOperand(1 + N));
    // A base of -1 counts as 0.
    Bases[N] = Base && !Base->isMinusOne() ? Base->getZExtValue() : 0;
  }
  assert(Bases[0] < NumBases && Bases[1] < NumBases && "BaseID must be 0-7 for IMG* Instructions");
  const bool BasesDiffer = Bases[0] != Bases[1] || Bases[0] != Bases[2];
  // The part of a1 that holds bases: the third from bit 13, the second from bit 0. Bases 1, 2 and
  // 3 give 3 << 13 | 2 = 24578; the first one is only an operand of the instruction.
  const int64_t BaseWord = (Bases[2] & 7) << 13 | Bases[1];

  const Register Coordinate = Operation == MatrixProduct ? Register() : getCoordinate();
  const Register Scales = Row.NumScales ? getScales() : Register();
  const bool IsPair = Operation == PackedCompare;
  // A packed compare has no third number. The 0 in its place keeps AreKnown from failing for it.
  const Optional<int64_t> Texture = getNumber(0), Sampler = getNumber(1),
                          Second = IsPair ? Optional<int64_t>(0) : getNumber(2);
  const bool AreKnown = Texture && Sampler && Second;

  // How the instruction learns the numbers.
  enum : int64_t {
    InRegs = 2,
    InRegsWithBases = 3,
    UniformWithBases = 1,
    Uniform = 5,
    Short,
    Long
  };
  int64_t Mode;
  Register Numbers;
  Optional<int64_t> A1Word;
  // The OR of two numbers is below a power of two only if both are, and as unsigned a negative
  // number is too large. One comparison thus checks both ranges.
  if (IsPair && AreKnown && uint64_t(*Texture | *Sampler) < NumShort && !BasesDiffer &&
      !(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule)) {
    Mode = Short;
  } else if (AreKnown && uint64_t(*Texture | *Sampler) < NumLong && *Second < NumShort &&
             (IsPair || *Sampler < NumShort)) { // the second texture shares bits with the sampler
    Mode = Long;
    // The sampler starts at bit 3 and the second texture at bit 7, so a sampler beside a second
    // texture has four bits. Sampler 2 and second texture 5 give 640 | 16 = 656, and with the base
    // word 24578 that makes 25234. A packed compare has 0 as its second texture, so its sampler
    // may use all eight bits.
    A1Word = ((*Second << 7 | *Sampler << 3) & 0x7F8) | BaseWord;
  } else {
    // The numbers stay in registers, and a1 is needed only for bases that differ.
    Mode = isUniform()   ? BasesDiffer ? UniformWithBases : Uniform
           : BasesDiffer ? InRegsWithBases
                         : InRegs;
    Numbers = S.getRegForValue(Call.getArgOperand(4));
    S.moveToGPR(Numbers, S.getLegalVT(Call.getArgOperand(4)->getType()));
    if (BasesDiffer)
      A1Word = BaseWord;
  }
  // This asks whether there is a word, not whether it is nonzero: the long form loads a1 even with
  // 0.
  if (A1Word)
    S.emit(ZGPU::IMOVA1i, ZGPU::HW_A1).addImm(*A1Word).addImm(Mod::ComponentX);

  InstrBuilder MIB = S.emit(ZGPU::IMG_BINDLESS);
  emitResults(MIB);
  addSources(MIB, Coordinate, Coordinate ? 2 : 0, 2);
  // One opcode serves all operations, so the places are fixed: two for the coordinate, four for
  // scales, three for numbers. The count in front says how many the operation fills, for example
  // two of the four scales when it compares blocks.
  addSources(MIB, Scales, Row.NumScales, NumScales);
  // Numbers is empty in the short and long modes, which are chosen only if all numbers are known,
  // so the optionals hold values here.
  if (Numbers)
    addSources(MIB, Numbers, Row.NumNumbers, 3);
  else
    MIB.addImm(*Texture).addImm(*Sampler).addImm(*Second);
  MIB.addReg(A1Word ? ZGPU::HW_A1 : ZGPU::HW_NULL0);
  MIB.addImm(Operation).addImm(getAttributes());
  // The third base goes first, unlike in the call.
  MIB.addImm(Bases[2]).addImm(Bases[0]).addImm(Bases[1]).addImm(Mode).addImm(Mask);
  convertResults();
}

bool ZGPUHandleTextureImg(ZGPUFastISel &S, const CallInst &Call) {
  ++S.ZTM.Facts.NumIMGInstructions;
  // Without a reader nothing is emitted, but the call still counts in the statistics and as
  // handled.
  if (Call.use_empty())
    return true;
  ImageProcessing Processing(S, Call);
  // The common instruction needs both the descriptor's flag and a chip that has it. Any other call
  // goes to run, which insists on known texture numbers.
  if (getIntrinsicDescriptorWord(Call) & DescriptorBits::Bindless &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS))
    Processing.runBindless();
  else
    Processing.run();
  return true;
}

} // namespace zgpu
