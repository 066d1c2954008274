//===- RegisterListing.cpp - Where a finished stage keeps its variables ---===//
//
// For engineers who read the code of a shader beside its source:
//
//   uv: *, * (* components are loaded from local memory, e.g. using a bary or flat ... as 4, 5)
//   o: r1.x, r1.y, r1.z, r1.w
//   scale: c0.x - c0.w
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/TextWriter.h"
#include "Foundation/Messages.h"
#include "Metadata/Dump/ObjectDump.h"
#include "Metadata/MetadataContext.h"
#include "Program/Stages/Compiler.h"
#include "Program/Stages/ModuleDumps.h"
#include "Request/CompilerContext.h"
#include "ShaderObject/Records.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

constexpr uint32_t NumComponents = 4;
/// Registers behind the last one say that there is none.
constexpr uint32_t FirstSpecialRegister = 192, NumConstants = 2048;

class RegisterListing {
public:
  RegisterListing(MetadataContext &Object, const StageSymbolTable &Symbols, raw_ostream &OS)
      : Object(Object), Symbols(Symbols), OS(OS) {}

  void print(uint32_t ShaderType) {
    printInputs(ShaderType);
    printOutputs(ShaderType);
    printUniforms();
    printLiterals();
  }

private:
  template <typename T> std::vector<T> getRecords(uint32_t Type) {
    ObjectSection Section;
    std::vector<T> Records;
    if (!MetadataResult::failed(Object.getSection(Type, Section)))
      for (uint32_t I = 0; I != Section.size(); ++I)
        Records.push_back(Section.get<T>(I));
    return Records;
  }
  void printRegister(ISARegisterFile File, uint32_t Number, bool IsHalf) {
    printISARegister(OS, {File, false, int32_t(Number)},
                     IsHalf ? ISAPrecision::Half : ISAPrecision::Full);
  }
  void printRegisters(const ZGPUObjSymbol &Symbol);
  void printInputs(uint32_t ShaderType);
  void printOutputs(uint32_t ShaderType);
  void printUniforms();
  void printLiterals();

  MetadataContext &Object;
  const StageSymbolTable &Symbols;
  raw_ostream &OS;
};

} // namespace

void RegisterListing::printRegisters(const ZGPUObjSymbol &Symbol) {
  const bool IsInterpolated = Symbol.registerClass == SymbolIsInterpolated;
  std::string Places;
  OS << Symbol.getName() << ": ";
  for (uint32_t I = 0; I != std::min(Symbol.numComponents, NumComponents); ++I) {
    OS << (I ? ", " : "");
    if (IsInterpolated) {
      OS << '*';
      Places += (I ? ", " : "") + std::to_string(Symbol.firstRegister + I);
    } else if (Symbol.swizzle[I] < NumComponents) {
      // They follow each other, into the next register, too.
      printRegister(ISARegisterFile::Gpr,
                    NumComponents * Symbol.firstRegister + Symbol.swizzle[0] + I,
                    Symbol.registerClass == SymbolInHalfGPR);
    }
  }
  if (!Places.empty())
    OS << " (* components are loaded from local memory, e.g. using a bary or flat instruction with "
          "second argument (VPC index) as "
       << Places << ")";
  OS << '\n';
}

void RegisterListing::printInputs(uint32_t ShaderType) {
  const bool IsPixel = ShaderType == uint32_t(ObjectShaderType::Fragment);
  for (const ZGPUObjSymbol &Input : getRecords<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS)) {
    // What the hardware tells a stage of its place in a patch.
    const StringRef Name = Input.getName();
    const bool IsHidden = ShaderType == 0 || ShaderType == 4 || ShaderType == 5
                              ? Name == "vMisc" || Name == "vRelPatchId"
                              : ShaderType == 3 && Name == "vMisc";
    if (!IsHidden && (Input.firstRegister < FirstSpecialRegister ||
                      (IsPixel && Input.registerClass == SymbolIsInterpolated)))
      printRegisters(Input);
  }
}

void RegisterListing::printOutputs(uint32_t ShaderType) {
  for (const ZGPUObjSymbol &Output : getRecords<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS))
    if (Output.firstRegister < FirstSpecialRegister &&
        !(ShaderType == 3 && Output.getName() == "oMisc"))
      printRegisters(Output);
}

/// Some uniforms are in the constant registers more than once.
void RegisterListing::printUniforms() {
  const auto Ranges = getRecords<ConstBufferDescriptor>(SECT_CONST_BUF_DESCRIPTORS);
  for (const GL_SYMBOL &Uniform : Symbols[SymbolKind::Uniform]) {
    const GL_UBO_LOCATION *Place = Uniform.uboLocation;
    const GL_SYMBOL *Block = Uniform.getParent();
    if (!Block || Place->offsetInBytes == ~0u)
      continue;
    uint32_t NumPrinted = 0;
    for (const ConstBufferDescriptor &Range : Ranges) {
      const uint64_t RangeEnd = Range.byteOffset + 4 * uint64_t(Range.numComponents);
      const uint64_t End = Place->offsetInBytes + std::max<uint64_t>(Place->sizeInBytes, 4);
      if (Range.buffer != Block->uboSlot || Place->offsetInBytes < Range.byteOffset ||
          End > RangeEnd || NumPrinted == 2)
        continue;
      const uint32_t First = Range.firstRegister + (Place->offsetInBytes - Range.byteOffset) / 4;
      const uint32_t Last = Range.firstRegister + (End - Range.byteOffset - 1) / 4;
      if (Last >= NumConstants)
        continue;
      OS << (NumPrinted ? " or (" : (Uniform.getName() + ": ").str());
      printRegister(ISARegisterFile::Constant, First, false);
      if (First != Last) {
        OS << " - ";
        printRegister(ISARegisterFile::Constant, Last, false);
      }
      OS << (NumPrinted++ ? ")" : "");
    }
    if (NumPrinted)
      OS << '\n';
  }
}

/// The driver copies them from a buffer of their own.
void RegisterListing::printLiterals() {
  constexpr uint32_t LiteralBuffer = 16;
  const auto Rows = getRecords<std::array<uint32_t, NumComponents>>(SECT_DEF_CONST_BUF_TAB);
  if (Rows.empty())
    return;
  OS << "         Literal Constant Values in Constant Registers\n";
  for (const auto &Range : getRecords<ConstBufferDescriptor>(SECT_CONST_BUF_DESCRIPTORS))
    for (uint32_t I = 0; Range.buffer == LiteralBuffer && I < Range.numComponents; ++I) {
      const size_t Word = Range.byteOffset / 4 + I;
      if (Word / NumComponents >= Rows.size())
        break;
      printRegister(ISARegisterFile::Constant, Range.firstRegister + I, false);
      OS << '/';
      printRegister(ISARegisterFile::Constant, Range.firstRegister + I, true);
      OS << ": 0x"
         << utohexstr(Rows[Word / NumComponents][Word % NumComponents], /*LowerCase=*/true)
         << ((I + 1) % NumComponents ? ' ' : '\n');
    }
}

void Compiler::dumpStage(const StageSymbolTable &Symbols) const {
  dumpStageObject(mStage, getObject(), Symbols, mCompileData);
  if (!(mCompileData.ShaderDumpFlags & DumpFlag::Registers))
    return;
  MetadataContext Object(getObject());
  const std::optional<ShaderObjectHeader> Header = Object.getObjectHeader();
  constexpr uint32_t NumShaderTypes = 6;
  if (Header && Header->shaderType < NumShaderTypes)
    RegisterListing(Object, Symbols, messages()).print(Header->shaderType);
}

} // namespace zcc
