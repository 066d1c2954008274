//===- AsmProgram.h - A whole assembly text, checked ----------------------===//
//
// The checks make it from the statements of a text that has no mistakes. The encoder
// turns its instructions into words and its declarations into the sections of a shader
// object.
//
// A declaration says one word of a record that the object has once, or it adds a record
// to a section. So that is what the program keeps of it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ASMPROGRAM_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ASMPROGRAM_H

#include "Assembly/Assembler/CheckedInstruction.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "llvm/ADT/StringMap.h"
#include <deque>
#include <map>

namespace zgpu::assembly {

/// The records that an object has once, and the words of them that have names here.
namespace shader_info { // SECT_SHADER_INFO
constexpr uint32_t ProgramStart = 1;
constexpr uint32_t StackMemSize = 2;
constexpr uint32_t FullVec4Regs = 3; ///< follows from FullScalarRegs
constexpr uint32_t HalfVec4Regs = 4;
constexpr uint32_t NumBaryCoords = 5;
constexpr uint32_t ConstRegCount = 6;
constexpr uint32_t KillCount = 7;
constexpr uint32_t MetadataFlags = 8;
constexpr uint32_t FullScalarRegs = 9;
constexpr uint32_t HalfScalarRegs = 10;
constexpr uint32_t ConstantRamMode = 16;
constexpr uint32_t PreambleEnd = 23; ///< 0 without an early preamble
} // namespace shader_info
namespace compute_stage { // SECT_COMPUTE_STAGE
constexpr uint32_t LocalIdRegister = 5;
constexpr uint32_t HasOffsetYield = 11;
constexpr uint32_t OffsetYield = 12;
constexpr uint32_t Flags = 13; ///< bit 0: the shader reads its local id
constexpr uint32_t LocalLinearIdRegister = 14;
constexpr uint32_t FirstPackFactor = 15; ///< of three
constexpr uint32_t LocalDimensionCount = 18;
constexpr uint32_t NoRegister = 252;
} // namespace compute_stage

/// Word number `word` of the only record in a section. A label stands for the index of the
/// instruction behind it.
struct DeclaredWord {
  SectionType section;
  uint32_t word;
  std::variant<uint32_t, std::string> value;
  SourceLocation location = {}; ///< of its declaration
};

/// Up to four neighbours. How halves lie in their registers depends on the kind of the shader,
/// which may be declared further down.
struct DeclaredConstants {
  ConstTableEntry entry; ///< as floats or integers
  uint32_t halves[4];    ///< the same in 16 bits
  uint32_t count;
};

struct AsmProgram {
  uint32_t architecture = Kite;
  std::deque<CheckedInstruction> instructions; ///< large records, which stay where they are
  llvm::StringMap<size_t> labels;              ///< the index of the instruction behind each label

  // Header
  std::optional<ShaderMode> shaderMode;
  std::optional<uint32_t> chipId;
  bool attributes64BitAddress = false;
  bool uavAttributesPerPixel = false;
  bool allowRawInstructions = false;

  // Sections
  std::optional<std::string> baseObject; ///< the bytes of the object that this one changes
  std::vector<DeclaredWord> declaredWords;
  ShaderObject addedRecords; ///< only its sections
  std::vector<DeclaredConstants> declaredConstants;
  std::map<uint32_t, uint32_t> constantValues; ///< by component
  bool erratumWorkaround = false;

  bool isDeclared(SectionType Section, uint32_t Word) const {
    return llvm::any_of(declaredWords, [&](const DeclaredWord &Declared) {
      return Declared.section == Section && Declared.word == Word;
    });
  }
};

} // namespace zgpu::assembly

#endif
