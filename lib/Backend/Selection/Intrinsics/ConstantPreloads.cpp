//===- ConstantPreloads.cpp - Buffers that move into constant registers ---===//
//
// One instruction copies a range of a buffer into constant registers, where the shader
// reads it for nothing. Register a1 says where the copy begins. Lengths and offsets
// count rows of four components.
//
// A kernel that copies a buffer argument for which there was no room in the constant
// registers gets a copy through memory.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

// Selects calls that preload constant data; ZGPUHandleLdck is the entry and picks the path by
// intrinsic. A buffer slot fills the registers of a global, while a pointer argument fills the
// registers assigned to a kernel argument or, when the call carries no ArgId metadata, is copied
// row by row with loads and stores. Both register paths settle the source row, write a1, and then
// emit an LDCK form that reads a1 and names the registers it fills as definitions. On all paths
// operand 1 is the source row, operand 3 the destination row and operand 4 the length.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

static constexpr unsigned NUM_CHANNELS = 4;

//===----------------------------------------------------------------------===//
// Where the data goes
//===----------------------------------------------------------------------===//

KernelArgConstInfo getFilledArgument(ZGPUFastISel &S, const CallInst &Call) {
  const MDNode *Node = Call.getMetadata(ModuleName::ArgId);
  KernelArgConstInfo Info;
  const uint64_t ID = Node ? mdconst::extract<ConstantInt>(Node->getOperand(0))->getZExtValue() : 0;
  // The lookup stands in the condition and not inside the assert because it fills Info, and a
  // build without assertions doesn't evaluate what an assert contains.
  if (!S.ZTM.Arguments.getKernelArgConstInfo(ID, Info) || !Info.promoted)
    assert(false && "Const reg for kernel arg not assigned");
  return Info;
}

// Implicit definitions tell later passes that the copy writes these registers. Offset and size
// count single components, not rows: offset 8 and size 4 name registers 8 to 11.
void addArgumentResults(InstrBuilder &MIB, const KernelArgConstInfo &Argument) {
  for (unsigned C = 0; C != Argument.size; ++C)
    MIB.addDef(ZGPU::constFull(Argument.offset + C), RegState::Implicit);
}

// Writes a1 with Base + Row * 4, so Base counts components and Row counts rows. Base 16 and
// constant row 3 give 28. The copy reads a1 implicitly as its destination, so this has to be
// emitted before it, with no other write to a1 in between.
void setPreloadDestination(ZGPUFastISel &S, uint32_t Base, const Value *Row) {
  if (auto *Number = dyn_cast<ConstantInt>(Row)) {
    S.emit(ZGPU::IMOVA1i, ZGPU::HW_A1)
        .addImm(uint32_t(Base + Number->getZExtValue() * NUM_CHANNELS))
        .addImm(Mod::ComponentX);
    return;
  }
  Register Component = S.emitInst_rr(ZGPU::ISHLri, Full, S.getRegForValue(Row), Source::imm(2));
  Component = emitAddNumber(S, Component, Base);
  // The sum has 32 bits, but the register form of the move is fed from a half register.
  Component = S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Component, Source::imm(IntToShort));
  S.emit(ZGPU::IMOVA1r, ZGPU::HW_A1).addReg(Component).addImm(Mod::ComponentX);
}

//===----------------------------------------------------------------------===//
// Uniform buffers
//===----------------------------------------------------------------------===//

namespace {

/// The sizes of the instruction: it names all registers that it may write.
struct PreloadSize {
  // Rows is the greatest length that the form takes, LDCKSize the number of its register
  // definitions, four for each row.
  unsigned Rows, LDCKSize;
  unsigned Opcodes[2][2]; ///< by whether the offset and the slot are in registers
};

} // namespace

// The table ascends, so the first match is the smallest form that fits: 4 rows take LDCK4, 5 take
// LDCK128, and 129 take LDCK256. A new size must keep that order.
static const PreloadSize &getPreloadSize(unsigned LenVal) {
#define FORMS(Name)                                                                                \
  {                                                                                                \
    {ZGPU::Name##ii, ZGPU::Name##ir}, { ZGPU::Name##ri, ZGPU::Name##rr }                           \
  }
  static constexpr PreloadSize Sizes[] = {
      {4, 16, FORMS(LDCK4)}, {128, 512, FORMS(LDCK128)}, {256, 1024, FORMS(LDCK256)}};
#undef FORMS
  const PreloadSize *Size = find_if(Sizes, [&](const PreloadSize &P) { return LenVal <= P.Rows; });
  assert(Size != std::end(Sizes) && "a preload has at most 256 rows");
  return *Size;
}

/// The global that stands for the constant registers. Its initial value says how many there are.
static const GlobalVariable &getPreloadGlobal(const CallInst &Call, unsigned LenVal) {
  constexpr unsigned NumCompToCopyField = 6;
  const MDNode *MD = Call.getMetadata(ModuleName::LdckDef);
  assert(MD && "LDCK without MetaData?");
  auto *GV = getListedVariable(MD);
  assert(GV && "Missing GV in meta-data from literal lowering");
  // The array may hold floats or integers, and the count is read to match: 64.0 and 64 both mean
  // 64 components.
  auto *initializer =
      GV->hasInitializer() ? dyn_cast<ConstantDataSequential>(GV->getInitializer()) : nullptr;
  assert(initializer && initializer->getNumElements() > NumCompToCopyField &&
         "the record of the copy is too short");
  const unsigned NumCompToCopy =
      initializer->getElementType()->isFloatTy()
          ? unsigned(initializer->getElementAsFloat(NumCompToCopyField))
          : unsigned(initializer->getElementAsInteger(NumCompToCopyField));
  // The record counts components and the length counts rows, so 16 rows need a count of at least
  // 64.
  assert(NumCompToCopy >= LenVal * NUM_CHANNELS && "LDCK Length exceeds GV size");
  return *GV;
}

/// Where in the buffer the data begins: 0 in Reg means Number.
static Register getSourceRow(ZGPUFastISel &S, const CallInst &Call, uint64_t &Number) {
  // Rows 0 to 255 go into the instruction as immediates. Row 256 and above need a register, and
  // then Number is set too but addRow ignores it.
  constexpr unsigned NumImmediateRows = 256;
  const Value *Row = Call.getArgOperand(1);
  Register Reg;
  if (auto *Constant = dyn_cast<ConstantInt>(Row)) {
    Number = Constant->getZExtValue();
    if (Number >= NumImmediateRows)
      Reg = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(Number));
    return Reg;
  }
  Reg = S.getRegForValue(Row);
  S.moveToGPR(Reg, MVT::i32);
  return Reg;
}

// Picks register or immediate by the same test that chose the opcode, so operand and form agree.
static void addRow(InstrBuilder &MIB, Register Reg, uint64_t Number) {
  if (Reg)
    MIB.addReg(Reg);
  else
    MIB.addImm(Number);
}

static void emitBufferPreload(ZGPUFastISel &S, const CallInst &Call, unsigned LenVal) {
  constexpr uint32_t NoHeap = ~0u;
  const PreloadSize &Size = getPreloadSize(LenVal);
  const GlobalVariable &GV = getPreloadGlobal(Call, LenVal);
  // All ones in operand 5 means that there is no heap, and the slot is operand 2. Otherwise the
  // heap is operand 5 and the number within it operand 6.
  const bool HasHeap = uint32_t(getNumber(Call, 5)) != NoHeap;
  ResourceAccess Buffer;
  if (HasHeap)
    Buffer = getResourceAccess(S, Call, S.HasBindlessCB, /*HeapOperand=*/5, /*NumberOperand=*/6);
  else
    Buffer.Number = getNumber(Call, 2);
  uint64_t Row = 0;
  const Register RowReg = getSourceRow(S, Call, Row);
  // Operand 0 counts rows here, hence the factor, which setPreloadDestination expects of its
  // caller.
  setPreloadDestination(S, getNumber(Call, 0) * NUM_CHANNELS, Call.getArgOperand(3));

  const Register First = S.getRegForValue(&GV) + getNumber(Call, 3) * NUM_CHANNELS;
  InstrBuilder MIB = S.emit(Size.Opcodes[RowReg.isValid()][Buffer.isInRegister()]);
  // The form has a fixed number of definitions, and those beyond the length go to the null
  // register. Two rows with LDCK4 define 8 real registers and 8 dead null ones.
  for (unsigned I = 0; I != Size.LDCKSize; ++I)
    if (I < LenVal * NUM_CHANNELS)
      MIB.addDef(First + I);
    else
      MIB.addDef(ZGPU::HW_NULL0, RegState::Dead);
  MIB.addReg(ZGPU::HW_A1);
  addRow(MIB, RowReg, Row);
  Buffer.addNumber(MIB);
  MIB.addImm(LenVal);
  Buffer.addHeapAndMode(MIB);
  MIB.addImm(Mod::ComponentX);
}

//===----------------------------------------------------------------------===//
// Copies through memory
//===----------------------------------------------------------------------===//

namespace {

// A row is four components, so RowBytes is 8 for 16-bit elements and 16 for 32-bit ones.
struct RowOpcodes {
  unsigned Load[2], Store[2]; ///< for pointers of 32 and 64 bits
  const TargetRegisterClass *RC;
  unsigned RowBytes;
};

} // namespace

static RowOpcodes getRowOpcodes(Type *Element) {
  const TargetRegisterClass *Half = &ZGPU::HalfRCRegClass;
  if (Element->isHalfTy())
    return {{ZGPU::VHFLOADg, ZGPU::VHFLOADg64}, {ZGPU::HFSTOREg, ZGPU::HFSTOREg64}, Half, 8};
  if (Element->isIntegerTy(16))
    return {{ZGPU::VLOAD16g, ZGPU::VLOAD16g64}, {ZGPU::HISTOREg, ZGPU::HISTOREg64}, Half, 8};
  if (Element->isIntegerTy(32))
    return {{ZGPU::VLOADg, ZGPU::VLOADg64}, {ZGPU::ISTOREg, ZGPU::ISTOREg64}, Full, 16};
  return {{ZGPU::VFLOADg, ZGPU::VFLOADg64}, {ZGPU::FSTOREg, ZGPU::FSTOREg64}, Full, 16};
}

/// Base + Offset, which has 32 bits.
static Register addOffsetToAddressReg(ZGPUFastISel &S, Register Base, Register Offset) {
  if (!S.Is64Bit)
    return S.emitInst_rr(ZGPU::IADDrr, Full, Base, Offset, 0);
  // The low words are added first. If that sum wrapped, it is less than the low word of Base, and
  // the comparison supplies the carry for the high word: 0xFFFFFFF0 + 0x20 gives 0x10, which is
  // less, so 1 is carried. Offset counts as unsigned.
  Register Sum = S.createResultRegs(Full, 2, ZGPURI::RegMustVec);
  S.buildInstr(ZGPU::IADDrr, Sum, Base, Offset, 0);
  Register Carry =
      S.emitInst_rrr(ZGPU::UCMP32rr, Full, Sum, Base, Source::imm(Comparison::Less), 0);
  S.buildInstr(ZGPU::IADDrr, Sum + 1, Register(Base + 1), Carry, 0);
  return Sum;
}

/// The address of a row that counts from Pointer.
static bool getRowAddress(ZGPUFastISel &S, const Value *Pointer, const Value *Row,
                          unsigned RowBytes, uint64_t Mods, ZGPUAddressMode &AM) {
  if (!computeAddress(S, Pointer, AM))
    return false;
  prepareAddress(S, AM);
  // A constant row costs no instruction, it only moves the displacement: row 3 of 16 bytes adds
  // 48. Another row is shifted by the logarithm of RowBytes, which therefore must be a power of
  // two.
  if (auto *Number = dyn_cast<ConstantInt>(Row)) {
    AM.Disp += Number->getSExtValue() * RowBytes;
    return true;
  }
  Register Offset = S.emitInst_rr(ZGPU::ISHLri, Full, S.getRegForValue(Row),
                                  Source::imm(Log2_32(RowBytes)), Mods);
  AM.BaseReg = addOffsetToAddressReg(S, AM.BaseReg, Offset);
  return true;
}

static bool lowerLdckThroughMemory(ZGPUFastISel &S, const CallInst &Call, unsigned LenVal) {
  const Value *To = Call.getArgOperand(0), *From = Call.getArgOperand(5);
  // The element type of the source alone decides how both sides are accessed.
  Type *Ty = cast<PointerType>(From->getType())->getNonOpaquePointerElementType();
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  const RowOpcodes Op = getRowOpcodes(Ty->getScalarType());
  const uint64_t Mods = S.getUniformityOperandFlags(Call);
  ZGPUAddressMode Src, Dst;
  if (!getRowAddress(S, From, Call.getArgOperand(1), Op.RowBytes, Mods, Src) ||
      !getRowAddress(S, To, Call.getArgOperand(3), Op.RowBytes, Mods, Dst))
    return false;

  // The length counts rows, whatever smaller type the pointers have.
  const unsigned Elements = std::max(Vector ? Vector->getNumElements() : 1, NUM_CHANNELS);
  // Scalars and vectors of up to four elements copy LenVal rows. Wider vectors copy more: 8
  // elements with length 3 make 8 * 3 / 4 = 6 rows.
  const unsigned NumRows = Elements * LenVal / NUM_CHANNELS;
  for (unsigned Row = 0; Row != NumRows; ++Row) {
    Register Data = S.createResultRegs(Op.RC, NUM_CHANNELS, ZGPURI::RegMustVec);
    // Disp grows by a row each time round, so both addresses are rebased anew before their access.
    rebaseDisplacement(S, Src);
    InstrBuilder Load = S.emit(Op.Load[S.Is64Bit]);
    addResults(Load, Data, NUM_CHANNELS);
    addAddressOperands(S, Load, Src, S.Is64Bit).addImm(NUM_CHANNELS).addImm(Mod::ComponentX);

    rebaseDisplacement(S, Dst);
    InstrBuilder Store = S.emit(Op.Store[S.Is64Bit]);
    addAddressOperands(S, Store, Dst, S.Is64Bit);
    addSources(Store, Data, NUM_CHANNELS, NUM_CHANNELS);
    Store.addImm(NUM_CHANNELS).addImm(Mod::ComponentX);
    Src.Disp += Op.RowBytes;
    Dst.Disp += Op.RowBytes;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Buffer arguments of kernels
//===----------------------------------------------------------------------===//

static bool emitArgumentPreload(ZGPUFastISel &S, const CallInst &Call, unsigned LenVal) {
  const Function &F = *S.FuncInfo.Fn;
  const uint32_t Slot = getNumber(Call, 2);
  auto *From = dyn_cast<Argument>(Call.getArgOperand(5));
  // Only a pointer that is itself an argument of a kernel is noted with its slot; for a derived
  // pointer the cast gives null.
  if (From && isKernel(F))
    S.ZTM.Arguments.setSubgroupConstLoadArg(*From, Slot);
  const Argument *Arg = findImageIdArgument(Call.getArgOperand(0));
  assert(Arg && "Arg can't be NULL");
  if (!Call.getMetadata(ModuleName::ArgId))
    return lowerLdckThroughMemory(S, Call, LenVal);

  uint64_t Row = 0;
  const Register RowReg = getSourceRow(S, Call, Row);
  const KernelArgConstInfo Filled = getFilledArgument(S, Call);
  // Filled.offset already counts components, unlike operand 0 of the buffer path, so it isn't
  // multiplied.
  setPreloadDestination(S, Filled.offset, Call.getArgOperand(3));
  // The slot is always an immediate here, so the forms differ only in where the row is.
  InstrBuilder MIB = S.emit(RowReg ? ZGPU::LDCKri : ZGPU::LDCKii).addReg(ZGPU::HW_A1);
  addRow(MIB, RowReg, Row);
  ResourceAccess Buffer;
  Buffer.Number = Slot;
  Buffer.IsBindless = S.HasBindlessCB;
  Buffer.addNumber(MIB);
  MIB.addImm(LenVal);
  Buffer.addHeapAndMode(MIB);
  MIB.addImm(Mod::ComponentX);
  // Implicit operands follow the explicit ones, so this comes last.
  addArgumentResults(MIB, Filled);
  return true;
}

// Marks the function first, whichever path follows. The result is false only when the copy through
// memory can't compute an address.
bool ZGPUHandleLdck(ZGPUFastISel &S, const CallInst &Call) {
  S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncUsesSubgroupConstLoad, 0);
  auto *LenInt = dyn_cast<ConstantInt>(Call.getArgOperand(4));
  assert(LenInt &&
         "The 4th argument of tessaly_sub_group_constant_load must be an immediate value");
  constexpr unsigned NumConstantRows = 1024;
  const unsigned LenVal = LenInt->getZExtValue();
  assert(LenVal <= NumConstantRows && "a preload fits into the constant registers");
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_ldck)
    return emitArgumentPreload(S, Call, LenVal);
  emitBufferPreload(S, Call, LenVal);
  return true;
}

} // namespace zgpu
