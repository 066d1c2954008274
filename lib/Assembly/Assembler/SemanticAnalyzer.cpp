//===- SemanticAnalyzer.cpp - Does a parsed text make sense? --------------===//

#include "Assembly/Assembler/SemanticAnalyzer.h"
#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// Gathers a checked program from parsed statements and then judges it as a whole. analyzeStatement
// takes the statements in the order of the text: labels are noted by instruction index, and
// instructions go through dispatchInstructionCheck before they join the program. finish comes last
// and once: it runs the checks that need the whole text, fills in words that the text left out,
// and moves program, warnings and errors out of the analyzer.
AnalyzerOptions::AnalyzerOptions() {
// Every DIAGNOSTIC entry of the included list becomes a setWarning call, so a kind added there
// gets its default without a change here.
#define DIAGNOSTIC(Name, IsWarning) setWarning(DiagnosticKind::Name, IsWarning);
#include "Assembly/Assembler/Diagnostics.def"
}

// Kite is the architecture where the options name none.
SemanticAnalyzer::SemanticAnalyzer(const AnalyzerOptions &Options)
    : options(Options), architecture(Options.architecture.value_or(Kite)) {
  program.allowRawInstructions = Options.allowRawInstructions;
}

void SemanticAnalyzer::analyzeStatement(const AsmStatement &Statement) {
  if (const auto *Label = std::get_if<AsmLabel>(&Statement))
    defineLabel(*Label);
  else
    checkInstruction(std::get<AsmInstruction>(Statement));
}

AnalysisResult SemanticAnalyzer::finish() {
  checkUndefinedLabels();
  checkInitialTextures();
  // A refused instruction isn't in the program. After an error, a refused 'end' would lead
  // checkEnd to a false warning, so both checks wait for a text without errors.
  if (errors.empty()) {
    checkEnd();
    checkDeclaredRegisters();
  }
  placeConstants(program);
  // This must follow checkDeclaredRegisters, which is meant for words from the text.
  // completeProgram adds register counts of its own, capped at NumGprComponents.
  completeProgram();
  return {std::move(program), std::move(warnings), std::move(errors)};
}

void SemanticAnalyzer::defineLabel(const AsmLabel &Label) {
  // A label stands for the index of the next instruction, so several labels can share one, and a
  // label at the end lies one behind the last. On a repeated name try_emplace keeps the first
  // place.
  if (!program.labels.try_emplace(Label.name, program.instructions.size()).second)
    error(DiagnosticKind::LabelRedefinition, Label.location, "Label '", Label.name,
          "' is already defined");
}

void SemanticAnalyzer::checkInstruction(const AsmInstruction &Instruction) {
  CheckedInstruction Checked;
  if (!Instruction.operands.empty())
    firstOperand = Instruction.operands.front().location.offset;
  // A mnemonic without an opcode is checked too, but adds no instruction and so doesn't move the
  // labels behind it.
  if (!dispatchInstructionCheck(*this, Checked, Instruction) ||
      !MnemonicTable[Instruction.mnemonic].opcode)
    return;
  // Aliases pile up until the first other instruction. They are dropped after the dispatch, so
  // that its checks can still see them. The comparison needs the alias opcodes to stand together
  // in Opcode, from ALIAS_TEX to ALIAS_MEM.
  if (Checked.opcode < Opcode::ALIAS_TEX || Checked.opcode > Opcode::ALIAS_MEM) {
    halfAliases.reset(); // they hold for one instruction
    fullAliases.reset();
  }
  program.instructions.push_back(std::move(Checked));
  lastInstruction = Instruction.location;
}

void SemanticAnalyzer::checkUndefinedLabels() {
  // This has to wait for the end of the text, because a use can stand before its label.
  for (const LabelUse &Use : labelUses)
    if (!program.labels.count(Use.name))
      error(DiagnosticKind::UndefinedLabel, Use.location, "Label '", Use.name, "' is undefined");
}

/// Declarations of whole textures have been counted. One can be declared word by word, too, and the
/// base object, which often stands at the end, has its own.
void SemanticAnalyzer::checkInitialTextures() {
  auto Count = [](const ShaderObject &Object) {
    return Object.sections[SECT_INITIAL_TEXTURES].bytes.size() /
           getRecordSize(SECT_INITIAL_TEXTURES);
  };
  size_t NumTextures = Count(program.addedRecords);
  SourceLocation Last = lastInitialTexture;
  const auto Word = find_if(program.declaredWords, [](const DeclaredWord &Declared) {
    return Declared.section == SECT_INITIAL_TEXTURES;
  });
  // However many words are declared, they count as one texture, since encodeDeclaredWords writes
  // them into a single record.
  if (Word != program.declaredWords.end()) {
    ++NumTextures;
    Last = Word->location;
  }
  ShaderObject Base;
  // The base object is read only if the text adds a texture, so its own textures alone are never
  // reported. Two whole textures, one declared by words and two in the base make 5, above the
  // limit of 4.
  if (NumTextures && program.baseObject && readShaderObject(*program.baseObject, Base))
    NumTextures += Count(Base);
  if (NumTextures > MaxInitialTextures)
    error(DiagnosticKind::TooManyInitialTextures, Last,
          "Defining new initial texture would exceed the maximum number of entries (4)");
}

/// Without an instruction that leaves the program the GPU runs on behind it.
void SemanticAnalyzer::checkEnd() {
  auto Leaves = [](const CheckedInstruction &Instruction) {
    return is_contained(
        std::initializer_list<Opcode>{Opcode::END, Opcode::CHSH, Opcode::RET, Opcode::JUMP},
        Instruction.opcode);
  };
  // One such instruction anywhere is enough; its position isn't examined. An empty program gets no
  // warning.
  if (!program.instructions.empty() && none_of(program.instructions, Leaves))
    add(Diagnostic(lastInstruction, DiagnosticSeverity::Warning, DiagnosticKind::EndOfStream,
                   "The program has no 'end'"));
}

/// The driver gives a program as many registers as it declares.
void SemanticAnalyzer::checkDeclaredRegisters() {
  auto Check = [&](uint32_t Word, uint32_t Needed, DiagnosticKind Kind, const char *Registers) {
    for (const DeclaredWord &Declared : program.declaredWords)
      if (Declared.section == SECT_SHADER_INFO && Declared.word == Word)
        if (const auto *Number = std::get_if<uint32_t>(&Declared.value); *Number < Needed)
          report(Kind, Declared.location, "The program uses ", Needed, " components of ", Registers,
                 " registers, but declares ", *Number);
  };
  using namespace shader_info;
  // Both numbers count components, not registers of four: a program that uses 12 and declares 8 is
  // reported, one that declares 12 isn't.
  Check(FullScalarRegs, footprint.gprFull, DiagnosticKind::FullGPRFootprintExceeded, "full");
  Check(HalfScalarRegs, footprint.gprHalf, DiagnosticKind::HalfGPRFootprintExceeded, "half");
}

/// A base object has them already. It can be declared behind the code, as listings do it.
void SemanticAnalyzer::withdrawImpliedOutputs() {
  std::vector<uint8_t> &Bytes = program.addedRecords.sections[SECT_OUTPUT_SYMBOLS].bytes;
  const size_t RecordSize = getRecordSize(SECT_OUTPUT_SYMBOLS);
  // Erasing from the back keeps the remaining indexes valid, provided that impliedOutputs is
  // ascending. With 1 and 3, erasing 1 first would move record 3 to place 2.
  for (size_t Index : reverse(impliedOutputs))
    Bytes.erase(Bytes.begin() + Index * RecordSize, Bytes.begin() + (Index + 1) * RecordSize);
}

/// Fills in what the text doesn't declare but the code shows.
void SemanticAnalyzer::completeProgram() {
  program.architecture = architecture;
  // A word that the text declares wins; the value given here is used where there is none.
  auto Complete = [&](SectionType Section, uint32_t Word, uint32_t Value) {
    if (!program.isDeclared(Section, Word))
      program.declaredWords.push_back({Section, Word, Value});
  };
  using namespace shader_info;
  Complete(SECT_SHADER_INFO, FullScalarRegs, std::min(footprint.gprFull, NumGprComponents));
  Complete(SECT_SHADER_INFO, HalfScalarRegs, std::min(footprint.gprHalf, NumGprComponents));
  // Constants are counted in groups of four, and full and half share them, so the larger footprint
  // decides: 9 and 5 components give 3.
  Complete(SECT_SHADER_INFO, ConstRegCount,
           divideCeil(std::max(footprint.constFull, footprint.constHalf), 4));
  // The defaults below must not reach a program with a base object, because encodeDeclaredWords
  // would write them over the words that the base has.
  if (program.baseObject)
    return withdrawImpliedOutputs();

  constexpr uint32_t DefaultConstantRamMode = 2;
  Complete(SECT_SHADER_INFO, ConstantRamMode, DefaultConstantRamMode);
  // Records that drivers read of each fragment or compute shader.
  const bool IsCompute = program.shaderMode == ShaderMode::CS;
  // Declaring word 0 as 0 is enough to get the whole record: encodeDeclaredWords creates it when
  // the section is still empty. For the compute stage that also brings in setComputeDefaults.
  Complete(SECT_PIXEL_STAGE, 0, 0);
  if (IsCompute)
    Complete(SECT_COMPUTE_STAGE, 0, 0);
  // Kite gets this record in every shader mode, other architectures for compute alone.
  if (IsCompute || architecture == Kite)
    Complete(SECT_COMPUTE_BUILTINS, 0, 0);
}

void SemanticAnalyzer::addArchitectureNotes(ArrayRef<ArchitectureRange> Architectures,
                                            Diagnostic &Finding) const {
  // The match lists separately the architectures that ended support and those that began it, so a
  // finding can get both notes, one or none.
  ArchitectureMatch Match = matchAnyTypeRange(Architectures, architecture);
  auto Names = [](ArrayRef<Architecture> List) {
    std::string Text;
    for (Architecture A : List)
      Text += (Text.empty() ? "" : ", ") + std::string(getArchitectureName(A));
    return Text;
  };
  if (!Match.untilFailures.empty())
    Finding.addNote("This used to be supported, but was removed in ", Names(Match.untilFailures),
                    ".");
  if (!Match.sinceFailures.empty())
    Finding.addNote("Support for this was added in ", Names(Match.sinceFailures),
                    ". Consider updating your `dcl_archtype` declaration.");
}

} // namespace zgpu::assembly
