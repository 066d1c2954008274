//===- Constants.cpp - Values and buffers in constant registers -----------===//
//
// Constants that the shader reads from registers have to get there: the driver
// writes values (SECT_CONST_TAB, SECT_DEF_CONST_BUF_TAB) and copies constant
// buffers (SECT_CONST_BUF_DESCRIPTORS) before the shader starts.
//
//===----------------------------------------------------------------------===//

#include "llvm/IR/Constants.h"
#include "Backend/Encoding/Object/ConstantLayout.h"
#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

/// One scalar in a constant register. Only kernels keep halves as they are.
uint32_t ZGPUMachineObjWriter::constantToWord(const Constant *C) const {
  // Wider integers keep their low 32 bits, so an i64 of 0x100000002 becomes 2. The minimum keeps
  // the extraction within narrower types such as i1.
  if (auto *Int = dyn_cast<ConstantInt>(C))
    return Int->getValue().extractBitsAsZExtValue(std::min(32u, Int->getBitWidth()), 0);
  auto *Float = dyn_cast<ConstantFP>(C);
  // Anything that is neither an integer nor a float, such as undef, becomes 0.
  if (!Float)
    return 0;
  APFloat Value = Float->getValueAPF();
  // A half of 1.0 stays 0x3C00 in a kernel module; elsewhere it is widened to the float
  // 0x3F800000. Doubles are rounded to the nearest float below.
  if (isKernelModule() && Float->getType()->isHalfTy())
    return Value.bitcastToAPInt().getZExtValue();
  bool LosesInfo;
  Value.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
  return Value.bitcastToAPInt().getZExtValue();
}

/// The distance between two elements in constant registers, where every scalar takes a word.
static uint64_t getDistance(Type *T, const DataLayout &Layout) {
  // Goes through nested arrays and vectors to the innermost element, whose size tells how many
  // scalars T holds.
  Type *Scalar = T;
  while (Scalar->isArrayTy() || Scalar->isVectorTy())
    Scalar = Scalar->getContainedType(0);
  uint64_t Size = Layout.getTypeAllocSize(T);
  // [2 x half] takes 4 bytes in memory, so 4 / 2 * 4 = 8 bytes in registers. Structs keep their
  // size in memory, matching the member offsets that forEachScalar takes from the struct layout.
  return Scalar->isStructTy() ? Size : Size / Layout.getTypeStoreSize(Scalar) * 4;
}

void forEachScalar(const Constant &C, const DataLayout &Layout, uint64_t Offset,
                   function_ref<void(const Constant &, uint64_t)> Visit) {
  Type *T = C.getType();
  if (!T->isAggregateType() && !T->isVectorTy())
    return Visit(C, Offset);
  // Nothing is visited for an aggregate that is zero or undefined as a whole, so callers must
  // start from zeroed storage. A single zero scalar inside a mixed aggregate is still visited.
  if (isa<ConstantAggregateZero>(C) || isa<UndefValue>(C))
    return;
  if (auto *Struct = dyn_cast<StructType>(T)) {
    const StructLayout &Places = *Layout.getStructLayout(Struct);
    for (unsigned I = 0; I < Struct->getNumElements(); ++I)
      forEachScalar(*C.getAggregateElement(I), Layout, Offset + Places.getElementOffset(I), Visit);
    return;
  }
  unsigned Count =
      T->isArrayTy() ? T->getArrayNumElements() : cast<FixedVectorType>(T)->getNumElements();
  uint64_t Distance = getDistance(T->getContainedType(0), Layout);
  // Three floats starting at offset 8 are visited at 8, 12 and 16.
  for (unsigned I = 0; I < Count; ++I)
    forEachScalar(*C.getAggregateElement(I), Layout, Offset + I * Distance, Visit);
}

// Writes one record for each component, unlike the end of writeConstant, which puts up to four
// values into one record.
void ZGPUMachineObjWriter::addConstantEntries(const ZGPUSymbolRegInfo &Symbol, unsigned Component,
                                              unsigned Flags) {
  auto *G = cast<GlobalVariable>(Symbol.value);
  const bool IsFull = ZGPU::isConstFull(ZGPU::fromStableReg(Symbol.hwReg));
  if (!IsFull && Shader.HasMetaInfo && !G->getValueType()->isIntegerTy(1))
    assert(!"Only full precision constants expected in DX11 and RODeza");
  // Starts as zeros, which stand for a missing initializer and for the aggregates that
  // forEachScalar leaves out.
  std::vector<uint32_t> Words(Symbol.numComponents);
  if (G->hasInitializer())
    forEachScalar(*G->getInitializer(), M.getDataLayout(), 0,
                  [&](const Constant &Scalar, uint64_t Offset) {
                    // The symbol may cover fewer components than the initializer has; scalars
                    // behind its last one are dropped. Offset 8 lands in word 2.
                    if (Offset / 4 < Words.size())
                      Words[Offset / 4] = constantToWord(&Scalar);
                  });
  uint32_t Format = getDataFormat(*G);
  if (Format == FormatUnknown && !isKernelModule())
    Format = FormatFloat;
  for (uint32_t I = 0; I < Words.size(); ++I)
    addRecord(SECT_CONST_TAB,
              ConstTableEntry{{Words[I]}, Component + I, Format, IsFull, Flags, {}});
}

// Decides how a constant reaches its register: as values in the constant table, or, for something
// that stays in memory, through addProgramVariable or addGlobalConstant. The memory category is
// settled first, and its symbols never reach the code for literals below.
void ZGPUMachineObjWriter::writeConstant(const ZGPUSymbolRegInfo &Symbol) {
  auto *G = dyn_cast<GlobalVariable>(Symbol.value);
  if (!G || !Symbol.hwReg || !ZGPU::isConstReg(ZGPU::fromStableReg(Symbol.hwReg)))
    return; // nobody reads it
  const uint32_t Component = ZGPURegisterInfo::getHWEncoding(ZGPU::fromStableReg(Symbol.hwReg));
  const uint32_t Flags = Symbol.category == LGT_KEPT_LITERAL ? 3 : 0;
  const bool IsVariable = !G->isConstant() && G->getAddressSpace() == AddressSpace::Global;

  if (Symbol.category == LGT_MEMORY_GLOBAL) {
    if (TM.Globals.isPromotedGlobalByUses(G))
      addConstantEntries(Symbol, Component, Flags);
    else if (IsVariable)
      addProgramVariable(*G, Component);
    return;
  }
  // Records the last register in use: component 8 with four components gives FirstStableFull + 11.
  // The maximum makes a symbol without components count as one.
  if (!isKernelModule())
    TM.Constants.recordConstRegUse(ZGPU::FirstStableFull + Component +
                                   std::max(Symbol.numComponents, 1u) - 1);
  if (!(Symbol.flags & ZGPUSymbolRegInfo::OwnVec4)) {
    if (Shader.HasMetaInfo || isKernelModule())
      return addConstantEntries(Symbol, Component, Flags);
  } else if (isKernelModule()) {
    // The register holds the address of something in memory.
    if (Symbol.flags & ZGPUSymbolRegInfo::TakesNoSlot)
      IsVariable ? addProgramVariable(*G, Component) : addGlobalConstant(*G, Component);
    return;
  }
  // Only modules that are no kernels get here, as both branches above return for kernels. The
  // record starts as zeros, so components without a value are 0.
  ConstTableEntry Entry = {};
  if (G->hasInitializer()) {
    const Constant *C = G->getInitializer();
    // A record has room for four values, so further elements of a longer vector are not written.
    if (auto *Vector = dyn_cast<FixedVectorType>(C->getType()))
      for (unsigned I = 0; I < std::min(Vector->getNumElements(), 4u); ++I)
        Entry.Value[I] = constantToWord(C->getAggregateElement(I));
    else
      Entry.Value[0] = constantToWord(C);
  }
  Entry.RegIdx = Component;
  Entry.DataFormatType = std::max<uint32_t>(getDataFormat(*G), FormatFloat);
  Entry.RegPrecision = ZGPU::isConstFull(ZGPU::fromStableReg(Symbol.hwReg));
  Entry.ConstFlags = Flags;
  addRecord(SECT_CONST_TAB, Entry);
}

/// For each constant that a kernel module keeps in memory, the register with its address.
void ZGPUMachineObjWriter::addGlobalConstant(const GlobalVariable &G, uint32_t Component) {
  // Only collects the constant; writeGlobalConstants writes the section from this list, so it has
  // to run after the writeConstant calls, whose order the section keeps.
  GlobalConstants.push_back({&G, Component});
}

// Builds one block of bytes in which each constant has its register, its number of words and then
// that many words of data. A reader can only find the next entry through the number of words, so
// it has to include the padding.
void ZGPUMachineObjWriter::writeGlobalConstants() {
  std::vector<uint8_t> Section;
  auto Append = [&Section](const void *Data, size_t Size) {
    auto *Begin = static_cast<const uint8_t *>(Data);
    Section.insert(Section.end(), Begin, Begin + Size);
  };
  const DataLayout &Layout = M.getDataLayout();
  uint64_t TotalBytes = 0;
  uint32_t Offset = 0; // of the data, in words
  for (size_t I = 0; I < GlobalConstants.size(); ++I) {
    auto [Variable, Component] = GlobalConstants[I];
    std::vector<uint8_t> Data;
    if (Variable->hasInitializer())
      TotalBytes += Layout.getTypeAllocSize(Variable->getValueType());
    // The limit is tested on the type's size before the bytes are made, so a huge constant is
    // turned down without being serialized.
    if (TotalBytes > Most::ConstantBytes)
      jumpToRecoveryPoint(("the module has more than " + Twine(Most::ConstantBytes) +
                           " bytes of constants, with those of '" + Variable->getName() + "'")
                              .str()
                              .c_str());
    // Passing no list means that an initializer holding an address ends the compile here.
    if (Variable->hasInitializer())
      Data = serializeConstant(*Variable->getInitializer(), Layout, nullptr);
    // The bytes already fill whole words, so nothing is lost in the division. A variable without
    // an initializer has no data and gets 0 words.
    uint32_t NumWords = Data.size() / 4;
    // The next one begins at its elements' alignment.
    if (I + 1 < GlobalConstants.size() && GlobalConstants[I + 1].Variable->hasInitializer()) {
      Type *Next = GlobalConstants[I + 1].Variable->getValueType();
      if (Next->isArrayTy() || Next->isVectorTy()) {
        // Padding belongs to the constant before it. With Offset 0, 3 words of data and a next
        // element aligned to 8 bytes, Alignment is 2 and NumWords grows from 3 to 4.
        uint32_t Alignment = divideCeil(Layout.getABITypeAlignment(Next->getContainedType(0)), 4);
        NumWords = alignTo(Offset + NumWords, Alignment) - Offset;
        Offset += NumWords;
      }
    }
    // Fills the padding with zeros, so that the data matches the NumWords written in front of it.
    Data.resize(NumWords * 4);
    Append(&Component, sizeof(Component));
    Append(&NumWords, sizeof(NumWords));
    Append(Data.data(), Data.size());
  }
  if (!GlobalConstants.empty())
    setRaw(SECT_GLOBAL_CONST_DATA, GlobalConstants.size(), 12, std::move(Section));
}

//===----------------------------------------------------------------------===//
// Constant buffers
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::writeConstantBuffer(const ZGPUSymbolRegInfo &Symbol) {
  // Added to a first component and a count, this gives the last register in use: component 4 with
  // 8 components is FirstStableFull + 11.
  constexpr uint32_t BeforeFirst = ZGPU::FirstStableFull - 1;
  auto *G = dyn_cast<GlobalVariable>(Symbol.value);
  if (!G || !Symbol.hwReg || Symbol.hwReg == ZGPUSymbolRegInfo::NoRegister)
    return;
  const Register Reg = ZGPU::fromStableReg(Symbol.hwReg);
  const uint32_t Component = ZGPURegisterInfo::getHWEncoding(Reg);
  // Such a symbol gets no descriptor, but outside kernels its registers still count as used.
  if (Symbol.flags & ZGPUSymbolRegInfo::TakesNoSlot) {
    if (!isKernelModule())
      TM.Constants.recordConstRegUse(BeforeFirst + Component + Symbol.numComponents);
    return;
  }

  // Front ends give buffer, offset and size in the initializer. Those of mode 1 have only numbers
  // of buffers, of which the last ones stand for parts.
  const bool HasNumberOnly = Shader.Mode == 1;
  // In mode 1 the number is in bits 20 to 27, so a location of 0x01D00000 means buffer 29. In
  // other modes this value only serves the test for buffer 15, and the record takes its buffer
  // from the initializer.
  const uint32_t Buffer = HasNumberOnly ? Symbol.location >> 20 & 0xFF : Symbol.location & 0xFFFFF;
  ConstBufferDescriptor Record = {};
  if (Shader.Mode == 4 && Buffer == 15)
    return addRecord(SECT_CONST_BUF_DESCRIPTORS, Record); // the driver copies this one by itself
  const Constant *C = G->hasInitializer() ? G->getInitializer() : nullptr;
  auto ToInteger = [](const APFloat &Float) -> uint32_t {
    APSInt Value(32, /*isUnsigned=*/true);
    bool IsExact;
    Float.convertToInteger(Value, APFloat::rmTowardZero, &IsExact);
    return Value.getZExtValue();
  };
  // Reads one number of the initializer, whether stored as float or integer. A missing
  // initializer, one that is no vector, or an index past a row of floats gives 0.
  auto Element = [&](unsigned I) -> uint32_t {
    // Most are floats in a row. Asking for one as a constant would make that first.
    if (const auto *Row = dyn_cast_or_null<ConstantDataVector>(C);
        Row && Row->getElementType()->isFloatingPointTy())
      return I < Row->getNumElements() ? ToInteger(Row->getElementAsAPFloat(I)) : 0;
    const Constant *E = C && C->getType()->isVectorTy() ? C->getAggregateElement(I) : nullptr;
    if (auto *Float = dyn_cast_or_null<ConstantFP>(E))
      return ToInteger(Float->getValueAPF());
    return E ? constantToWord(E) : 0;
  };
  if (HasNumberOnly) {
    Record.buffer = Buffer;
    // Buffers below 29 keep an offset and a size of 0 here; only the ones from 29 on read them
    // from elements 0 and 1.
    if (Buffer >= 29) {
      Record.byteOffset = Element(0);
      Record.numComponents = Element(1);
    }
  } else {
    Record.buffer = Element(3);
    Record.byteOffset = Element(4);
    Record.numComponents = Element(6);
  }
  // A zero vector would give a size of 0 through Element, so its length is taken instead: eight
  // zero elements mean 8 components. This has to come before the registers are recorded below,
  // which uses the final size.
  if (C && isa<ConstantAggregateZero>(C) && C->getType()->isVectorTy())
    Record.numComponents = cast<FixedVectorType>(C->getType())->getNumElements();
  Record.firstRegister = Component;
  Record.isValid = Record.reserved5 = 1;
  Record.registerClass = ZGPU::isConstFull(Reg)   ? SymbolInConst
                         : ZGPU::isConstHalf(Reg) ? SymbolInHalfConst
                                                  : SymbolInGPR;
  if (!isKernelModule())
    TM.Constants.recordConstRegUse(BeforeFirst + Component + Record.numComponents);
  addRecord(SECT_CONST_BUF_DESCRIPTORS, Record);
}

/// Buffers that the driver copies with a list of commands, for shaders that also sort triangles
/// into tiles.
void ZGPUMachineObjWriter::writeCommandStreamBuffers() {
  const NamedMDNode *States = M.getNamedMetadata(ModuleName::CbScs);
  if (!States)
    return;
  [[maybe_unused]] const bool IsBS = hasMetadata(ModuleName::Binning);
  assert(IsBS && "Found SCS in non BS!");
  const uint32_t DefaultBuffer = Shader.Mode == 4 ? 18 : 16;
  // Stops before the last operand of the list, which gets no record.
  for (unsigned I = 0; I + 1 < States->getNumOperands(); ++I) {
    uint32_t Numbers[4]; // first register, buffer, offset and size in registers of four components
    for (unsigned N = 0; N < 4; ++N)
      Numbers[N] = getIntOperand(States->getOperand(I), N).value_or(0);
    // This is the number that writeDefaultConstantBuffer gives its own descriptor, so it is left
    // out here.
    if (Numbers[1] == DefaultBuffer)
      continue;
    // A register of four components has 16 bytes: offset 2 becomes byte 32, and size 3 becomes 12
    // components.
    addRecord(
        SECT_CONST_BUF_DESCRIPTORS,
        ConstBufferDescriptor{
            Numbers[0], 1, SymbolInConst, Numbers[1], Numbers[2] * 16, 1, Numbers[3] * 4, {}});
    if (!isKernelModule())
      TM.Constants.recordConstRegUse(ZGPU::FirstStableFull - 1 + Numbers[0] + Numbers[3] * 4);
  }
}

/// The buffer that the driver makes for the shader: the front end's data, then the literals.
void ZGPUMachineObjWriter::writeDefaultConstantBuffer() {
  // Reads back the records made by writeConstant, so it has to run once that table is complete and
  // sorted; the first and last entries then bound the registers in use.
  ArrayRef<ConstTableEntry> Literals = Object.records<ConstTableEntry>(SECT_CONST_TAB);
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::ConstantDcbData);
  auto *Data =
      List && List->getNumOperands()
          ? dyn_cast_or_null<ConstantDataVector>(getConstantOperand(List->getOperand(0), 0))
          : nullptr;
  if (!Data && Literals.empty())
    return;
  // The table is sorted by register.
  constexpr uint32_t Block = 16;
  const uint32_t Base = Literals.empty() ? 0 : alignDown(Literals.front().RegIdx, Block);
  // Literals in registers 21 to 34 give Base 16 and a size of 35 - 16 = 19 rounded up to 32, so
  // registers 16 to 47 are covered. Gaps between literals stay zero.
  const uint32_t NumDefs = Literals.empty() ? 0 : alignTo(Literals.back().RegIdx + 1 - Base, Block);
  const uint32_t DataWords = Data ? Data->getNumElements() / 4 * 4 : 0;
  std::vector<uint32_t> Words(DataWords + NumDefs);
  if (Data) {
    StringRef Bytes = Data->getRawDataValues().take_front(Words.size() * 4);
    std::memcpy(Words.data(), Bytes.data(), Bytes.size());
  }
  // Literals follow the front end's data. With 8 data words and Base 16, register 21 goes to word
  // 8 + 21 - 16 = 13.
  for (const ConstTableEntry &Literal : Literals)
    Words[DataWords + Literal.RegIdx - Base] = Literal.Value[0];
  // Both parts are multiples of four words, so the last group is always full and I + 3 stays in
  // range.
  for (size_t I = 0; I < Words.size(); I += 4)
    addRecord(SECT_DEF_CONST_BUF_TAB,
              std::array<uint32_t, 4>{Words[I], Words[I + 1], Words[I + 2], Words[I + 3]});
  // Only the literals get a descriptor here. It skips the front end's data, so 8 data words give a
  // byte offset of 32.
  if (NumDefs)
    addRecord(SECT_CONST_BUF_DESCRIPTORS,
              ConstBufferDescriptor{
                  Base, 0, 0, Shader.Mode == 4 ? 18u : 16u, DataWords * 4, 1, NumDefs, {}});
  // Reached for data without literals too, so each substate is told of the buffer whenever it has
  // contents.
  for (SubstateRecord &Record : SubstateRecords)
    Record.flags |= SubstateHasDefaultBuffer;
}

} // namespace zgpu
