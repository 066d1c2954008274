//===- MemoryPreloads.cpp - Memory and images in constant registers -------===//
//
//   ldgk                   global memory moves into constant registers
//   load.readonly.memory   reads them at an index
//   ldibk                  texels of an image move into the registers of an argument
//   stsc                   constants that several stages of a program share
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

// Turns calls that fill or read constant registers into machine instructions. Each handler that
// fills registers decodes constant operands of the call, finds the registers of the variable or
// argument that receives the data, and emits one instruction that names them as results. Where the
// destination doesn't go into the instruction directly, setPreloadDestination runs first, because
// the instruction reads it from a1. The read handler emits no fill: it finds the variable through
// metadata of the call and reads it at an index. A row is four components, which is what the
// constant below counts.
static constexpr unsigned NUM_CHANNELS = 4;

/// Adds Size results: Count constant registers, and null registers for the rest.
static void addConstResults(InstrBuilder &MIB, Register First, unsigned Count, unsigned Size) {
  // An opcode has a fixed number of result places, so those past Count take the null register,
  // marked dead. A preload of 3 rows with the 16-place opcode defines First to First + 11 and then
  // four null registers.
  for (unsigned I = 0; I != Size; ++I)
    if (I < Count)
      MIB.addDef(First + I);
    else
      MIB.addDef(ZGPU::HW_NULL0, RegState::Dead);
}

//===----------------------------------------------------------------------===//
// Global memory
//===----------------------------------------------------------------------===//

/// The address in a pair of uniform registers. A short one stands there twice.
static Register getUniformAddress(ZGPUFastISel &S, const Value *Pointer) {
  const TargetRegisterClass *Uniform = &ZGPU::UGPRCRegClass;
  // The result is dropped on purpose: the call asks for the integer's register in the uniform
  // class before computeAddress looks at the pointer made from it.
  if (auto *Cast = dyn_cast<IntToPtrInst>(Pointer))
    S.getRegForValue(Cast->getOperand(0), Uniform);
  ZGPUAddressMode AM;
  // Just the base register of AM is read below, so no bits are allowed for a displacement, which
  // would otherwise be lost.
  if (!computeAddress(S, Pointer, AM, /*GVOnly=*/false, /*MaxDispBits=*/0))
    assert(false && "bad LDGK address");
  Register Address = S.createResultRegs(Uniform, 2, ZGPURI::RegNone);
  S.emitCopy(Address, AM.BaseReg);
  // A 64-bit address has its own high word, and the hint asks for the pair to be adjacent. In the
  // other case the single register is copied into both places.
  if (S.Is64Bit && S.getNumRegsForValue(Pointer) == 2) {
    S.setVectorRegHints(Address, ZGPURI::RegMustVec, 2, 0);
    S.emitCopy(Address + 1, AM.BaseReg + 1);
    return Address;
  }
  S.emitCopy(Address + 1, AM.BaseReg);
  return Address;
}

// Checks the constant operands, picks the smallest opcode that holds Length rows, and puts the
// destination into a1 if it is too far to name directly. The address registers and a1 must be
// written before the instruction that reads them is emitted.
bool ZGPUHandleLdgk(ZGPUFastISel &S, const CallInst &Call) {
  struct Size {
    unsigned Rows, LDGKSize, Opcode;
  };
  // The order must stay ascending, since the search below takes the first entry that fits.
  // LDGKSize is four times Rows.
  static constexpr Size Sizes[] = {
      {4, 16, ZGPU::LDGK4ri}, {128, 512, ZGPU::LDGK128ri}, {256, 1024, ZGPU::LDGK256ri}};
  constexpr unsigned NumDirect = 128; // components that the instruction reaches without a1

  S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncUsesSubgroupConstLoad, 0);
  auto *ConstBaseRegCI = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto *GV = dyn_cast<GlobalVariable>(Call.getArgOperand(1));
  auto *AddrOffsetCI = dyn_cast<ConstantInt>(Call.getArgOperand(3));
  auto *DstOffsetCI = dyn_cast<ConstantInt>(Call.getArgOperand(4));
  auto *LengthCI = dyn_cast<ConstantInt>(Call.getArgOperand(5));
  assert(ConstBaseRegCI && GV && AddrOffsetCI && LengthCI);
  assert(DstOffsetCI);
  const uint32_t ConstBaseReg = ConstBaseRegCI->getZExtValue();
  assert((ConstBaseReg != UINT32_MAX) && "Const reg for kernel arg not assigned");
  const unsigned Length = LengthCI->getZExtValue();
  // Five rows don't fit the first entry and take the 128-row opcode: 20 results are real and the
  // other 492 places are null.
  const Size *Row = find_if(Sizes, [&](const Size &P) { return Length <= P.Rows; });
  assert(Row != std::end(Sizes) && "a preload has at most 256 rows");

  const Register Address = getUniformAddress(S, Call.getArgOperand(2));
  // Register 127 is still reached directly and passes the null register as its a1 operand; 128 is
  // the first that needs a1.
  const bool NeedsA1 = ConstBaseReg >= NumDirect;
  if (NeedsA1)
    setPreloadDestination(S, ConstBaseReg, DstOffsetCI);
  // The destination offset counts rows, while registers are single components: an offset of 2
  // starts 8 registers into the variable.
  const Register First = S.getRegForValue(GV) + DstOffsetCI->getZExtValue() * NUM_CHANNELS;
  InstrBuilder MIB = S.emit(Row->Opcode);
  addConstResults(MIB, First, Length * NUM_CHANNELS, Row->LDGKSize);
  MIB.addReg(Address)
      .addReg(Address + 1)
      .addImm(AddrOffsetCI->getSExtValue())
      .addReg(NeedsA1 ? ZGPU::HW_A1 : ZGPU::HW_NULL0)
      .addImm(Length)
      .addImm(Mod::ComponentX);
  return true;
}

// Finds the variable that holds the preloaded memory in the metadata of the call, loads the index,
// then emits the reads. The metadata has to name a variable, as a start register of 0 stands for
// none and is asserted against.
bool ZGPUHandleLoadReadOnlyMemory(ZGPUFastISel &S, const CallInst &Call) {
  const MDNode *Node = Call.getMetadata(ModuleName::Ldgk);
  auto *GV = getListedVariable(Node);
  uint32_t GVStartReg = GV ? ZGPU::toStableReg(getSymbolValueReg(S, GV)) : 0;
  assert(GVStartReg != 0);
  auto *StartByteOffsetCI = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  assert(StartByteOffsetCI);
  // Bytes become 32-bit components: a byte offset of 20 is component 5.
  int Offset = StartByteOffsetCI->getZExtValue() / 4;
  // The start register and the offset are passed by address, so this call can change them. The
  // reads below must come after it and use the values it leaves.
  emitConstRegLoad(S, S.getRegForValue(Call.getArgOperand(1)), &GVStartReg, &Offset, Varying,
                   /*LongForm=*/false, 0, 0);
  emitIndexedConstReads(S, Call, GVStartReg, Offset, Register());
  return true;
}

//===----------------------------------------------------------------------===//
// Images
//===----------------------------------------------------------------------===//

static unsigned getImagePreloadOpcode(unsigned DataBits) {
  // The position of the single set bit is the index into the table, so the order of the opcodes is
  // tied to the encoding of the operand: 8 has bit 3 set and gives HFLDIBK.
  constexpr unsigned NumKinds = 6;
  static constexpr unsigned Opcodes[NumKinds] = {ZGPU::FLDIBK,  ZGPU::ILDIBK,  ZGPU::ULDIBK,
                                                 ZGPU::HFLDIBK, ZGPU::HILDIBK, ZGPU::HULDIBK};
  DataBits &= (1 << NumKinds) - 1;
  // After bits above the sixth are dropped, zero and a mix of several kinds both end here.
  if (!isPowerOf2_32(DataBits))
    llvm_unreachable("Unknow dst type for ldib.k");
  return Opcodes[Log2_32(DataBits)];
}

bool ZGPUHandleLdibk(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned BufferType = 3, BufferDimension = 3;
  auto *Count = dyn_cast<ConstantInt>(Call.getArgOperand(5));
  // Returning false has to happen here, before anything is emitted for the call.
  if (!Count || !isa<Constant>(Call.getArgOperand(4)))
    return false;
  // Element 0 is the type of the image, which sets the number of coordinates; element 1 has the
  // bits that choose the opcode.
  auto *Format = cast<ConstantDataVector>(Call.getArgOperand(4));
  const unsigned ImageType = Format->getElementAsInteger(0);
  const unsigned Opcode = getImagePreloadOpcode(Format->getElementAsInteger(1));
  const Value *UavCoordVal = Call.getArgOperand(3);
  assert(UavCoordVal);

  const TexelCoordinates At =
      getTexelCoordinates(S, UavCoordVal, getNumImageCoordinates(ImageType));
  const KernelArgConstInfo Filled = getFilledArgument(S, Call);
  // Has to precede the instruction, whose first operand is a1.
  setPreloadDestination(S, Filled.offset, Call.getArgOperand(2));
  ResourceAccess Image;
  Image.Number = getImageResourceId(S, Call.getArgOperand(1));
  Image.IsBindless = S.HasBindlessUAV;
  InstrBuilder MIB = S.emit(Opcode).addReg(ZGPU::HW_A1);
  addSources(MIB, At.First, At.Count, 3);
  Image.addNumber(MIB);
  MIB.addImm(ImageType == BufferType ? BufferDimension : 0).addImm(Count->getZExtValue());
  Image.addHeapAndMode(MIB);
  MIB.addImm(Mod::ComponentX);
  // The argument's registers are appended after the other operands, unlike the results of ldgk,
  // which come first.
  addArgumentResults(MIB, Filled);
  return true;
}

//===----------------------------------------------------------------------===//
// Shared constants
//===----------------------------------------------------------------------===//

bool ZGPUHandleStsc(ZGPUFastISel &S, const CallInst &Call) {
  // Results are padded to this number with null registers, whatever the size in the call.
  constexpr unsigned NumResults = 256;
  assert(getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC) && "Requires loonplus");
  auto *GV = cast<GlobalVariable>(Call.getArgOperand(0));
  auto *Offset = cast<ConstantInt>(Call.getArgOperand(1));
  auto *SizeCI = cast<ConstantInt>(Call.getArgOperand(2));
  // The size counts 32-bit words and the chip's limit counts bytes, hence the division: a limit of
  // 1024 bytes would allow 256 words.
  assert(SizeCI->getZExtValue() <=
         getChipValue(ChipValue::ZV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES) / sizeof(uint32_t));
  const Register First = S.getRegForValue(GV);
  InstrBuilder MIB = S.emit(ZGPU::FSTOREsc);
  addConstResults(MIB, First, SizeCI->getZExtValue(), NumResults);
  MIB.addImm(Offset->getZExtValue()).addImm(SizeCI->getZExtValue()).addImm(Mod::ComponentX);
  // A function with several such calls is listed once.
  if (!is_contained(S.ZTM.Constants.SharedConstantFunctions, S.FuncInfo.Fn))
    S.ZTM.Constants.SharedConstantFunctions.push_back(S.FuncInfo.Fn);
  return true;
}

} // namespace zgpu
