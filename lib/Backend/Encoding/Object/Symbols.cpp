//===- Symbols.cpp - Inputs, outputs, uniforms ----------------------------===//
//
// The driver links stages and binds resources by these records: a symbol's name,
// its register, and what its components are.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

// Fields of the location word.
constexpr unsigned ComponentBits = 20; // components, four for each location
// Marks a location that carries its slot in bits 44 to 51. writeMeshVertexSymbols sets it together
// with the slot, and writeSymbol tests it to decide whether to read the slot from there or from
// the low 20 bits.
constexpr uint64_t VPCLocation = 1ull << 60;

// Copies the characters without a terminator, so the record has to be zeroed beforehand and the
// field has to hold Longest characters. With limits of 77 and 76 a name of 77 characters is kept
// whole, while one of 78 is cut to 76.
template <size_t Size>
void copyName(char (&Field)[Size], StringRef Name, size_t Longest, size_t Cut) {
  copy(Name.size() > Longest ? Name.take_front(Cut) : Name, Field);
}

// Picks the symbols that connect stages. Only their locations are packed by makeSymbol; resources,
// constants and special inputs keep the location word as it came.
bool isInterfaceCategory(uint32_t Category) {
  switch (Category) {
  case LGT_ATTRIBUTE:
  case LGT_VARYING:
  case LGT_BUILTIN_INPUT:
  case LGT_BUILTIN_OUTPUT:
  case LGT_INTERPOLATED_VARYING:
  case LGT_INSTANCED_ATTRIBUTE:
  case LGT_COLOR_OUTPUT:
  case LGT_SECOND_OUTPUT:
    return true;
  default:
    return false;
  }
}

/// The form in which the driver stores a location: the register first, its component in bits 58
/// and 59.
uint64_t packLocation(uint64_t Location) {
  // The mask clears the low 20 bits and bits 58 and 59 and keeps everything else. Location 6
  // becomes register 1 in the low bits and component 2 at bit 58.
  return (Location & 0xF3FFFFFFFFF00000) | (Location >> 2 & 0x3FFFF) | (Location & 3) << 58;
}

// Two values stand for "no register", 0 and NoRegister. Both become 0 here, so callers need a
// single test.
Register getRegister(const ZGPUSymbolRegInfo &Symbol) {
  bool HasNone = !Symbol.hwReg || Symbol.hwReg == ZGPUSymbolRegInfo::NoRegister;
  return HasNone ? 0 : ZGPU::fromStableReg(Symbol.hwReg);
}

// A symbol without a register gets the same code as one in a full register. The class alone
// doesn't tell them apart; makeSymbol leaves such a symbol's swizzle at 4.
uint32_t getRegisterClassCode(Register Reg) {
  if (!Reg)
    return SymbolInGPR;
  if (ZGPU::isConstReg(Reg))
    return ZGPU::isConstFull(Reg) ? SymbolInConst : SymbolInHalfConst;
  const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
  bool IsHalfGPR = ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC) &&
                   ZGPURegisterInfo::isAnyGPRRegisterClass(RC);
  return IsHalfGPR ? SymbolInHalfGPR : SymbolInGPR;
}

/// Elements of an array; 0 for a symbol that is none.
uint32_t getArraySize(const ZGPUSymbolRegInfo &Symbol, bool IsKernelModule) {
  enum { Shaders, Kernels };
  // Graphics symbols keep other data above the low byte, such as a vertex stream in bits 16 and
  // 17, so just that byte is compared with the table. Kernels use the whole value as the type.
  const uint32_t Type =
      IsKernelModule ? uint32_t(Symbol.componentMask) : Symbol.componentMask & 0xFF;
  // The size for types that the included table doesn't list: one component in kernels, four in
  // shaders. A matching entry replaces it.
  uint32_t PerElement = IsKernelModule ? 1 : 4;
#define ELEMENT_SIZE(Module, Code, Size)                                                           \
  if (IsKernelModule == (Module == Kernels) && Type == Code)                                       \
    PerElement = Size;
#include "Backend/Encoding/Object/ElementSizes.def"
  const uint32_t Elements = Symbol.numComponents / PerElement;
  // A single element isn't an array in either case. A kernel symbol of 5 components of size 1 has
  // 5 elements; a shader symbol of 12 components in fours has 3, and one of 4 components gives 0.
  if (IsKernelModule)
    return Elements == 1 ? 0 : Elements;
  return Symbol.numComponents <= PerElement ? 0 : Elements;
}

} // namespace

// The IR's integer types have no sign, so a value counts as unsigned only when the module's list
// names it. That matters for 16 and 32 bits; i1 and i8 share one format. Types without a case,
// such as f16, are reported as unknown.
uint32_t ZGPUMachineObjWriter::getDataFormat(const Value &V) const {
  MVT Type = getElementValueType(V);
  if (!Type.isValid())
    return FormatUnknown;
  bool IsUnsigned = false;
  if (const NamedMDNode *Unsigned = M.getNamedMetadata(ModuleName::SymbolsUnsigned))
    IsUnsigned = any_of(Unsigned->operands(),
                        [&V](const MDNode *Node) { return getConstantOperand(Node, 0) == &V; });
  switch (Type.getScalarType().SimpleTy) {
  case MVT::i1:
  case MVT::i8:
    return FormatInt8;
  case MVT::i16:
    return IsUnsigned ? FormatUInt16 : FormatInt16;
  case MVT::i32:
    return IsUnsigned ? FormatUInt32 : FormatInt32;
  case MVT::f32:
    return FormatFloat;
  default:
    return FormatUnknown;
  }
}

// Fills in what doesn't depend on the section. writeSymbol and writeResource then overwrite fields
// according to the category. IsPackedInterface has to be set before, because the component mask
// depends on it.
ZGPUObjSymbol ZGPUMachineObjWriter::makeSymbol(const ZGPUSymbolRegInfo &Symbol) const {
  ZGPUObjSymbol Record = {};
  copyName(Record.name, Symbol.value->getName(), 77, 76);
  const bool IsPacked = Shader.HasMetaInfo && isInterfaceCategory(Symbol.category);
  Record.location = IsPacked ? packLocation(Symbol.location) : Symbol.location;
  Record.numComponents = Symbol.numComponents;
  // In a swizzle 4 means that there is no component. The entries are replaced below only for
  // components that have a register.
  std::fill_n(Record.swizzle, 4, 4);
  // Other values get no further than name, location and number of components; type, format and
  // register need a global variable.
  if (!isa<GlobalVariable>(Symbol.value))
    return Record;

  Record.type = Symbol.SymbolID.get(Symbol.componentMask);
  if (!isKernelModule()) {
    Record.componentMask = Symbol.ComponentMask.get(Symbol.componentMask);
    // Moves the mask to the component where the symbol begins and keeps eight bits. A mask of 0x3
    // at location 6, which is component 2, becomes 0xC.
    if (IsPacked && IsPackedInterface)
      Record.componentMask = Record.componentMask << (Symbol.location & 3) & 0xFF;
  }
  Record.arraySize = getArraySize(Symbol, isKernelModule());
  // Outputs of geometry shaders have the vertex stream there.
  if (isKind(ObjectShaderType::Geometry) && Symbol.category == LGT_VARYING && !Record.arraySize)
    Record.arraySize = Symbol.componentMask >> 16 & 3;
  // Here the stream replaces the array size outright, whereas a varying that is a real array keeps
  // its size. A componentMask of 0x2000F means stream 2.
  if (isKind(ObjectShaderType::Geometry) &&
      (Symbol.category == LGT_BUILTIN_OUTPUT || Symbol.category == LGT_SECOND_OUTPUT ||
       Symbol.category == LGT_COLOR_OUTPUT || Symbol.category == LGT_BUILTIN_INPUT)) {
    [[maybe_unused]] const uint32_t arraySize = Record.arraySize;
    assert(arraySize <= 1);
    Record.arraySize = Symbol.componentMask >> 16 & 3;
  }
  if (isKind(ObjectShaderType::Fragment) && !isKernelModule())
    Record.interpolation = Symbol.location >> 53 & 0xF;

  const Register Reg = getRegister(Symbol);
  Record.registerClass = getRegisterClassCode(Reg);
  Record.dataFormat = getDataFormat(*Symbol.value);
  // Constant registers need another format. An unknown one is taken as float, and the 16-bit
  // integer formats move to the next code, which ties this line to the order of the enumerators.
  if (Shader.HasMetaInfo && Record.registerClass == SymbolInConst) {
    if (Record.dataFormat == FormatUnknown)
      Record.dataFormat = FormatFloat;
    else if (Record.dataFormat == FormatUInt16 || Record.dataFormat == FormatInt16)
      ++Record.dataFormat;
  }
  if (!Reg)
    return Record;
  // Encodings count components, not registers. A symbol of two components at encoding 6 gets
  // register 1 and the swizzle 2, 3, 4, 4.
  uint32_t Encoding = ZGPURegisterInfo::getHWEncoding(Reg);
  // The fragment's coordinate begins with the first component that is read.
  if (isOwnGraphicsModule(&M) && isKind(ObjectShaderType::Fragment) &&
      Record.type == Semantic::Position && Record.componentMask)
    Encoding += countTrailingZeros(Record.componentMask);
  Record.firstRegister = isKernelModule() ? Encoding : Encoding / 4;
  // Past the register's end the swizzle wraps: four components from encoding 6 give 2, 3, 0, 1.
  for (unsigned I = 0; I < std::min(Symbol.numComponents, 4u); ++I)
    Record.swizzle[I] = (Encoding + I) % 4;
  return Record;
}

/// Inputs and outputs take registers even when no instruction names them.
void ZGPUMachineObjWriter::countSymbolRegister(const ZGPUSymbolRegInfo &Symbol) {
  const Register Reg = getRegister(Symbol);
  if (!Reg || isKernelModule())
    return;
  // Interpolated varyings and colour outputs aren't in this list and add nothing to the register
  // count.
  switch (Symbol.category) {
  case LGT_ATTRIBUTE:
  case LGT_VARYING:
  case LGT_BUILTIN_INPUT:
  case LGT_BUILTIN_OUTPUT:
  case LGT_SPECIAL_INPUT:
  case LGT_SECOND_OUTPUT:
    // The highest component decides. Three components from encoding 4 count encoding 6; a symbol
    // with a count of 0 still takes its first component.
    const unsigned Last = Symbol.numComponents ? std::min(Symbol.numComponents, 4u) - 1 : 0;
    Encoder.countRegister(ZGPURegisterInfo::getHWEncoding(Reg) + Last,
                          ZGPURegisterInfo::getPhysRegClass(Reg));
  }
}

//===----------------------------------------------------------------------===//
// Which section
//===----------------------------------------------------------------------===//

/// Uniforms and their blocks, textures, images and buffers.
void ZGPUMachineObjWriter::writeResource(const ZGPUSymbolRegInfo &Symbol, ZGPUObjSymbol Record) {
  // The record is a copy, so clearing these fields affects the resource's entry alone. The
  // calculation below uses the count that is still in Symbol.
  Record.numComponents = Record.componentMask = 0;
  if (Shader.HasMetaInfo)
    Record.location &= (1u << ComponentBits) - 1;
  const Register Reg = getRegister(Symbol);
  if (Symbol.category == LGT_UNIFORM) {
    constexpr uint32_t HasNoRegister = 0xB4;
    // A uniform takes its constants even if no instruction reads them. What is recorded is the
    // last component: four components at encoding 8 with 3 elements end at 8 + 4 * 3 - 1 = 19.
    if (!isKernelModule() && Record.type != HasNoRegister && ZGPU::isConstReg(Reg))
      TM.Constants.recordConstRegUse(ZGPU::toStableReg(ZGPU::constFull(
          ZGPURegisterInfo::getHWEncoding(Reg) +
          std::min(Symbol.numComponents, 4u) * std::max(Record.arraySize, 1u) - 1)));
  } else if (Symbol.category != LGT_UNIFORM_BLOCK) {
    Record.registerClass = SymbolIsResource;
    Record.dataFormat = FormatResource;
    // With meta information the register is the plain encoding, not the quotient that makeSymbol
    // stored, and the swizzle is emptied again.
    if (Shader.HasMetaInfo) {
      if (Reg)
        Record.firstRegister = ZGPURegisterInfo::getHWEncoding(Reg);
      std::fill_n(Record.swizzle, 4, 4);
      auto *G = dyn_cast<GlobalVariable>(Symbol.value);
      if (G && G->hasInitializer()) {
        const Constant *C = G->getInitializer();
        auto *CV = dyn_cast<ConstantVector>(C);
        auto *CZ = dyn_cast<ConstantAggregateZero>(C);
        auto *CDV = dyn_cast<ConstantDataSequential>(C);
        assert((CV != NULL || CZ != NULL || CDV != NULL) && "Expected a constant global variable");
        // The words start as zeros and go to their own section, for textures or for the other
        // resources, in addition to the symbol's entry below.
        std::array<uint32_t, 6> Words = {};
        readMetaWords(C, Words);
        addRecord(Symbol.category == LGT_TEXTURE ? SECT_TEXTURE_RESOURCES : SECT_UAV_RESOURCES,
                  Words);
      }
    }
  }
  addRecord(SECT_UNIFORM_SYMBOLS, Record);
}

// Counts the symbol's registers before anything else, so even a symbol that ends up in no section,
// such as an attribute outside a vertex shader, still reserves them. The category then selects the
// section; one without a case writes nothing.
void ZGPUMachineObjWriter::writeSymbol(const ZGPUSymbolRegInfo &Symbol) {
  countSymbolRegister(Symbol);
  ZGPUObjSymbol Record = makeSymbol(Symbol);
  // The interpolation is taken out of the record so that it can't reach outputs or resources. The
  // cases for fragment varyings, builtin inputs and special inputs put it back.
  const uint32_t Interpolation = std::exchange(Record.interpolation, 0);
  const uint64_t Location = Symbol.location;
  // Flags that linkers have put into the location word.
  const uint32_t FlagA = (Location >> 35 & 1) << 2, FlagB = (Location >> 36 & 1) << 3;
  const bool IsFragment = isKind(ObjectShaderType::Fragment);

  switch (Symbol.category) {
  case LGT_UNIFORM:
  case LGT_UNIFORM_BLOCK:
  case LGT_TEXTURE:
  case LGT_UAV:
    return writeResource(Symbol, Record);

  case LGT_ATTRIBUTE:
  case LGT_INSTANCED_ATTRIBUTE:
    if (isKind(ObjectShaderType::Vertex))
      addRecord(SECT_INPUT_SYMBOLS, Record);
    return;

  case LGT_VARYING:
  case LGT_INTERPOLATED_VARYING:
    // The name decides here, before the stage does. Such a varying goes to the special inputs with
    // no components.
    if (Symbol.value->getName().startswith(ModuleName::BarycentricPrefix)) {
      Record.numComponents = 0;
      if (Shader.HasMetaInfo)
        Record.location *= 4;
      return addRecord(SECT_SPECIAL_INPUT_SYMBOLS, Record);
    }
    if (isKind(ObjectShaderType::Vertex) || isKind(ObjectShaderType::Geometry) ||
        (isKind(ObjectShaderType::Domain) && isOwnGraphicsModule(&M))) {
      Record.aliasMask = Symbol.aliasMask;
      return addRecord(SECT_OUTPUT_SYMBOLS, Record);
    }
    if (!IsFragment)
      return;
    // For these inputs the field isn't a register of the shader but the place of the varying:
    // hwReg2 without meta information, otherwise the slot at bit 44 or the low 20 bits. It is read
    // from the symbol's own location, since the one in the record is already packed.
    if (Symbol.category == LGT_INTERPOLATED_VARYING) {
      Record.registerClass = SymbolIsInterpolated;
      if (!Shader.HasMetaInfo)
        Record.firstRegister = Symbol.hwReg2;
      else
        Record.firstRegister =
            Location & VPCLocation ? Location >> 44 & 0xFF : Location & ((1u << ComponentBits) - 1);
    }
    Record.interpolation = Interpolation;
    // Bit 35 of the location arrives as 4 and bit 36 as 8.
    Record.flags = FlagA | FlagB;
    return addRecord(SECT_INPUT_SYMBOLS, Record);

  case LGT_BUILTIN_INPUT:
    Record.interpolation = Interpolation;
    Record.flags = 1 | FlagA;
    return addRecord(SECT_INPUT_SYMBOLS, Record);

  case LGT_BUILTIN_OUTPUT:
  case LGT_SECOND_OUTPUT: {
    const bool IsZNGC = M.getModuleFlag(ModuleName::IsZngc);
    if (!IsZNGC && IsPackedInterface)
      return; // the attributes of a mesh shader stand for them
    Record.aliasMask = Symbol.aliasMask;
    Record.flags = 1;
    // The copy is kept for redirectColorOutputs, which looks up registers in it. Unless the module
    // is ZNGC, the output itself isn't written.
    if (Shader.Mode == 4 && !Record.type) {
      ColorSources.push_back(Record);
      if (!IsZNGC)
        return;
    }
    return addRecord(SECT_OUTPUT_SYMBOLS, Record);
  }

  case LGT_COLOR_OUTPUT:
    Record.aliasMask = Symbol.aliasMask;
    // The index has to be taken before the record is added: the present size is the position that
    // the record is about to get.
    RedirectedOutputs.push_back(Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS).size());
    return addRecord(SECT_OUTPUT_SYMBOLS, Record);

  case LGT_SPECIAL_INPUT:
  case LGT_SPECIAL_INPUT_2:
    Record.interpolation = Interpolation;
    return addRecord(SECT_SPECIAL_INPUT_SYMBOLS, Record);

  case LGT_LITERAL:
  case LGT_KEPT_LITERAL:
  case LGT_MEMORY_GLOBAL:
    return writeConstant(Symbol);
  case LGT_CONSTANT_BUFFER:
    return writeConstantBuffer(Symbol);
  }
}

//===----------------------------------------------------------------------===//
// All symbols of the module
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::writeConstantsAndSymbols() {
  // Set before any symbol is made, because makeSymbol shifts masks by it and writeSymbol uses it
  // to drop outputs.
  IsPackedInterface =
      hasMetadata(ModuleName::MsVertAttr) || getShaderLangFirstElement(&M) == ShaderType::Mesh;
  writeMeshVertexSymbols();
  for (auto I = TM.Symbols.symbolRegs_begin(), E = TM.Symbols.symbolRegs_end(); I != E; ++I)
    if (I->value)
      writeSymbol(*I);
  // Has to wait for the whole loop, since a source may come after the output that hands it on.
  if (Shader.HasMetaInfo)
    redirectColorOutputs();
  // Mappings store positions in the input and output sections, so those sections must be filled
  // first and keep their order afterwards.
  writeVMMappings();

  MutableArrayRef<ConstTableEntry> Constants = Object.records<ConstTableEntry>(SECT_CONST_TAB);
  // A stable sort keeps constants with the same register in the order in which they were written.
  llvm::stable_sort(Constants, [](const ConstTableEntry &A, const ConstTableEntry &B) {
    return A.RegIdx < B.RegIdx;
  });
  writeCommandStreamBuffers();
  if (isKernelModule() && TM.Constants.ConstPaddingEncoding) {
    // Gaps between the symbols, and what fills up the last register of four components.
    const uint32_t End = TM.Constants.ConstPaddingEncoding + 1;
    BitVector Known(End);
    // Entries of full precision give the component directly; for half precision two share one, so
    // index 7 belongs to component 3. Components past the end are skipped to stay within the bit
    // vector.
    for (const ConstTableEntry &Entry : Constants)
      if (const uint32_t Component = Entry.RegPrecision ? Entry.RegIdx : Entry.RegIdx / 2;
          Component < End)
        Known.set(Component);
    // Covers the last getConstRegCount() components up to the end. With an end of 16 and a count
    // of 10 it checks 6 to 15; a count larger than the end starts at 0 instead of wrapping. The
    // new entries follow the sorted ones.
    for (uint32_t I = End - std::min(End, TM.Constants.getConstRegCount()); I < End; ++I)
      if (!Known.test(I))
        addRecord(SECT_CONST_TAB, ConstTableEntry{{}, I, FormatFloat, 1, 0, {}});
  }
  writeGlobalConstants();
  writeProgramVariables();
}

void ZGPUMachineObjWriter::writeMeshVertexSymbols() {
  const NamedMDNode *Attributes = M.getNamedMetadata(ModuleName::MsVertAttr);
  if (!Attributes)
    return;
  const bool IsZNGC = M.getModuleFlag(ModuleName::IsZngc);
  for (const MDNode *Node : Attributes->operands()) {
    // Of the eight words five are used: 2 is the number of components, 4 the first component, 5
    // the mask, 6 the slot and 7 the type. Missing words read as 0.
    std::array<uint32_t, 8> W = {};
    readMetaWords(getConstantOperand(Node, 0), W);
    const uint32_t NumComponents = W[2], Component = W[4], Mask = W[5], Slot = W[6], Type = W[7];
    ZGPUObjSymbol Record = {};
    // The slot is printed as a signed number, so 0xFFFFFFFF appears as -1 in the name.
    copyName(Record.name, ("$vpc[" + Twine(int32_t(Slot)) + "]").str(), 77, 76);
    Record.firstRegister = Component / 4;
    Record.dataFormat = FormatUInt32;
    // The slot is stored twice. Slot 9 gives register 2 in the low bits with component 1 at bit
    // 58, the form that packLocation produces, and the whole 9 at bit 44.
    Record.location = (IsZNGC ? VPCLocation : 0) | (Slot / 4 & 0x3FFFF) | uint64_t(Slot & 3) << 58 |
                      uint64_t(Slot & 0xFF) << 44;
    // Three components from component 2 give the swizzle 2, 3, 0, 4.
    for (uint32_t I = 0; I < 4; ++I)
      Record.swizzle[I] = I < NumComponents ? (I + Component) % 4 : 4;
    Record.numComponents = NumComponents;
    Record.type = Type;
    Record.componentMask = IsZNGC ? Mask << (Slot & 3) : Mask;
    addRecord(SECT_OUTPUT_SYMBOLS, Record);
  }
}

/// A colour output may only hand on what another output holds.
void ZGPUMachineObjWriter::redirectColorOutputs() {
  struct Place {
    uint32_t registerClass, component;
  };
  // The key is a location times 4 plus a component, and the value is where that component lives.
  // If two sources claim the same key, the later one wins.
  std::map<uint32_t, Place> Places;
  // The first 4 in the swizzle ends a source. A source at location 1 in register 2 from component
  // 1 fills key 4 with component 9, key 5 with 10, and so on.
  for (const ZGPUObjSymbol &Source : ColorSources)
    for (uint32_t I = 0; I < 4 && Source.swizzle[I] != 4; ++I)
      Places[(uint32_t(Source.location) & 0x3FFFFFFF) * 4 + I] = {
          Source.registerClass, Source.firstRegister * 4 + Source.swizzle[0] + I};
  MutableArrayRef<ZGPUObjSymbol> Outputs = Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS);
  for (unsigned Index : RedirectedOutputs) {
    ZGPUObjSymbol &Output = Outputs[Index];
    // The lowest bit of the mask is the first component handed on. An output at location 1 with
    // mask 0xC looks for key 2 + 4 = 6. The cast drops the upper half of the location word with
    // its flags.
    const uint32_t First = Output.componentMask ? countTrailingZeros(Output.componentMask) : 0;
    auto Found = Places.find(First + 4 * uint32_t(Output.location));
    // An output without a source keeps the register that makeSymbol gave it.
    if (Found == Places.end())
      continue;
    Output.registerClass = Found->second.registerClass;
    // Splits the component number again: 11 becomes register 2 and component 3. A mask with two
    // bits then gives the swizzle 3, 0, 4, 4.
    Output.firstRegister = Found->second.component / 4;
    for (uint32_t I = 0; I < 4; ++I)
      Output.swizzle[I] =
          I < countPopulation(Output.componentMask) ? (Found->second.component + I) % 4 : 4;
  }
}

//===----------------------------------------------------------------------===//
// Variables that stand for components of symbols
//===----------------------------------------------------------------------===//

/// The variable that a constant names, and which element of it.
static std::pair<const GlobalVariable *, uint32_t> getMappedElement(const Constant *C) {
  // In an address expression operand 0 is the variable and operand 2 the index within it. With
  // fewer operands, or an index that isn't a constant, the element is 0. A null constant gives a
  // null variable.
  if (auto *Expression = dyn_cast_or_null<ConstantExpr>(C)) {
    auto *G = dyn_cast<GlobalVariable>(Expression->getOperand(0));
    auto *Element = Expression->getNumOperands() > 2
                        ? dyn_cast<ConstantInt>(Expression->getOperand(2))
                        : nullptr;
    return {G, Element ? Element->getLimitedValue() : 0};
  }
  return {dyn_cast_or_null<GlobalVariable>(C), 0};
}

// Gathers the nodes by mapped variable, so that four nodes for the elements of one vector end up
// in one record. Each element holds the position of a symbol in its section and the component of
// that symbol.
void ZGPUMachineObjWriter::writeVMMappings() {
  const NamedMDNode *Mappings = M.getNamedMetadata(ModuleName::VmMapping);
  if (!Mappings || !Shader.HasMetaInfo)
    return;
  // Searches from the end, so of several symbols with the same name the last one is found.
  auto FindLast = [this](SectionType Section, StringRef Name) -> std::optional<uint32_t> {
    ArrayRef<ZGPUObjSymbol> Symbols = Object.records<ZGPUObjSymbol>(Section);
    for (uint32_t I = Symbols.size(); I--;)
      if (Name == Symbols[I].getName())
        return I;
    return std::nullopt;
  };
  // Keeps the order of first insertion, which makes the order of the written records follow the
  // metadata.
  MapVector<StringRef, ZGPUObjVMMapping> Records;
  for (const MDNode *Node : Mappings->operands()) {
    constexpr unsigned SubNodes = 3, IsInitial = 4;
    // A node takes part only if it has at least five operands, operand 3 is empty and operand 4 is
    // a number other than 0.
    if (Node->getNumOperands() <= IsInitial || Node->getOperand(SubNodes) ||
        !getIntOperand(Node, IsInitial).value_or(0))
      continue;
    auto [Mapped, Element] = getMappedElement(getConstantOperand(Node, 0));
    auto [Symbol, SymbolElement] = getMappedElement(getConstantOperand(Node, 1));
    if (!Mapped || !Symbol)
      continue;
    assert(Element < 4 && "A mapped variable has at most four elements");
    auto [It, IsNew] = Records.insert({Mapped->getName(), {}});
    ZGPUObjVMMapping &Record = It->second;
    // Filling with 0xFF distinguishes elements that no node maps from a mapping to position 0. It
    // is done once, so that later nodes for the same variable don't wipe out earlier ones.
    if (IsNew) {
      copyName(Record.name, Mapped->getName(), 78, 78);
      std::memset(Record.elements, 0xFF, sizeof(Record.elements));
    }
    const std::optional<uint32_t> InInputs = FindLast(SECT_INPUT_SYMBOLS, Symbol->getName());
    const std::optional<uint32_t> InOutputs = FindLast(SECT_OUTPUT_SYMBOLS, Symbol->getName());
    // If both sections have the name, the output is preferred, and the position stored below is
    // the one among the outputs. The flag belongs to the whole record, so the last node sets it
    // for all elements.
    Record.isOutput = InOutputs.has_value();
    Record.elements[Element] = {InOutputs ? *InOutputs : InInputs.value_or(0), SymbolElement};
    ++Record.numElements;
  }
  // Written only after every node has been merged, because addRecord takes a finished record.
  for (const auto &[Name, Record] : Records)
    addRecord(SECT_VM_MAPPINGS, Record);
}

} // namespace zgpu
