/*
 * Checks a SPIR-V module's header, then walks its words and passes each instruction that belongs
 * to the shader to the visitor's handler for its category. decodeModule() lets the visitor scan
 * the module first, because that scan fills the layout from which decodeRange() and
 * decodeFunction() learn where parts begin and what to skip. decodeRange() keeps the number and
 * opcode of the instruction at hand in members, and the error reports read them there. decode()
 * wraps it all, so that a failed check in a handler ends as a message and a false result.
 */
#include "Frontend/SPIRV/SPVDecoder.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/Twine.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include <optional>

using namespace llvm;

namespace zcc {

// The first instruction stands at word 5. decodeRange() also tells the module's declarations from
// a function by this start index.
static constexpr uint32_t HeaderWords = 5;
static constexpr uint32_t MagicNumber = 0x07230203;
/// The limit of SPIR-V. Bit sets have a bit for each id.
static constexpr uint32_t MaxIdBound = 4194303;

static constexpr uint32_t SeverityError = 2, SeverityInternalError = 3;

//===----------------------------------------------------------------------===//
// Header
//===----------------------------------------------------------------------===//

SPVModuleHeader::SPVModuleHeader(const uint32_t *words, uint32_t sizeInBytes)
    : sizeInBytes(sizeInBytes) {
  // No word is read unless something follows the 20 bytes of the header. The fields then stay
  // zero, and validate() has to test the size before it looks at them.
  if (sizeInBytes <= HeaderWords * 4)
    return;
  magic = words[0];
  version = words[1];
  // Word 2 names the tool that generated the module. Nothing here depends on it.
  idBound = words[3];
  schema = words[4];
}

bool SPVModuleHeader::validate(SPVVisitor &visitor) {
  const char *Error = nullptr;
  if (sizeInBytes <= HeaderWords * 4)
    Error = "Invalid SPIR-V module: size";
  else if (magic != MagicNumber)
    Error = "Invalid SPIR-V module: magic number";
  else if (idBound == 0 || idBound > MaxIdBound)
    Error = "Invalid SPIR-V module: ID bound";
  else if (schema != 0)
    Error = "Invalid SPIR-V module: schema";
  if (Error)
    visitor.reportMessage(Error, SeverityInternalError);
  return !Error;
}

//===----------------------------------------------------------------------===//
// Decoder
//===----------------------------------------------------------------------===//

SPVDecoder::SPVDecoder(SPVVisitor &visitor, const uint32_t *words, uint32_t sizeInBytes,
                       const char *entryPointName, bool trackLines)
    : visitor(visitor), header(words, sizeInBytes), trackLines(trackLines) {
  // The division drops up to three bytes at the end: 103 bytes give 25 words. This is a view of
  // the caller's memory, not a copy.
  visitor.mSpirvWords = SPVWords(words, sizeInBytes / 4);
  visitor.mEntryPointName = entryPointName ? entryPointName : "main";
}

bool SPVDecoder::decode() {
  if (!header.validate(visitor))
    return false;

  bool Decoded = false;
  // A check that fails leaves the lambda early, so Decoded keeps its false and the text of the
  // check comes back in Failure.
  std::optional<std::string> Failure = zgpu::runProtected([&] {
    std::optional<zgpu::LiveModule> Live;
    if (Module *M = visitor.getModule())
      Live.emplace(*M);
    Decoded = decodeModule();
  });
  // currentLine and CurrentOpcode still belong to the instruction that decodeRange() read last, so
  // the report can name it.
  if (Failure)
    reportCurrentInstruction(zgpu::getWordsOfCheck(*Failure));
  return Decoded && !Failure;
}

bool SPVDecoder::decodeModule() {
  visitor.mIdBound = header.idBound;
  // An id is its own index here. The header's limit on the bound keeps this set to about 512 KiB.
  selectedFunctions.resize(header.idBound);
  visitor.preScanModule(layout);
  // True means only that nothing failed. No handler has run and finishModule() is left out, so the
  // caller has to look at the three flags.
  if (visitor.mStopSpecArray || visitor.mStopSubpassLoad || visitor.mStopMissingStageInfo)
    return true;

  visitor.onIdBound(header.idBound);
  // moduleSectionEnd is all ones in a module without functions. The smaller of the two is then the
  // end of the words, say 200 instead of 4294967295.
  const uint32_t ModuleEnd = visitor.mSpirvWords.size();
  if (!decodeRange(HeaderWords, std::min(layout.moduleSectionEnd, ModuleEnd)))
    return false;

  if (!visitor.selectReachableFunctions(selectedFunctions)) {
    if (visitor.mEntryPointId == NoId)
      reportError("Invalid SPIR-V module: no entry point of this name and stage");
    return false;
  }
  // set_bits() goes from the lowest id up, wherever the functions stand: with 12 and 40 selected,
  // 12 is decoded first even if 40 comes earlier in the module.
  for (uint32_t Id : selectedFunctions.set_bits())
    if (!decodeFunction(Id))
      return false;
  if (!decodeFunction(visitor.mEntryPointId))
    return false;

  visitor.finishModule();
  return checkOrderOfValues();
}

/// Only now is it known which blocks lie on all ways to a value's readers.
bool SPVDecoder::checkOrderOfValues() {
  Module *M = visitor.getModule();
  if (!M)
    return true;
  for (Function &F : *M) {
    // A declaration has no blocks, and so no dominator tree.
    if (F.isDeclaration())
      continue;
    const DominatorTree DT(F);
    // Operands that are constants or arguments are defined everywhere and are skipped. A value
    // from one arm of a branch fails when it is read behind the join, but passes as a phi's
    // operand for that arm, because LLVM places such a use at the end of the incoming block.
    for (const Instruction &I : instructions(F))
      for (const Use &U : I.operands())
        if (auto *Source = dyn_cast<Instruction>(U); Source && !DT.dominates(Source, U))
          return reportError(
              "Invalid SPIR-V module: a value is used where it isn't always defined");
  }
  return true;
}

bool SPVDecoder::decodeFunction(uint32_t Id) {
  auto Start = layout.functionStart.find(Id);
  if (Start == layout.functionStart.end()) {
    const std::string Text = ("Invalid SPIR-V module: no function has the id " + Twine(Id)).str();
    return reportError(Text.c_str());
  }
  // A function's length isn't known up front, so the range reaches to the end of the module and
  // decodeRange() stops at the OpFunctionEnd.
  if (!decodeRange(Start->second, visitor.mSpirvWords.size()))
    return false;
  // decodeRange() also succeeds when it runs out of words. The last opcode tells the two endings
  // apart.
  return CurrentOpcode == OpFunctionEnd || reportError("Invalid SPIR-V module: ends prematurely");
}

/// Does the shader run this instruction?
static bool needsBlock(const SPVOpcodeInfo &Info) {
  switch (Info.opcode) {
  case OpVariable:
  case OpFunction:
  case OpFunctionParameter:
  case OpFunctionEnd:
  case OpLabel:
  case OpNop:
  case OpUndef:
    return false;
  default:
    // This leans on the order of the categories: those from Memory on are code, those before it
    // declare things. Miscellaneous comes first of all and needs its own test. The cases above are
    // the exceptions within these categories.
    return Info.category >= SPVOpcodeCategory::Memory ||
           Info.category == SPVOpcodeCategory::Miscellaneous;
  }
}

static bool endsBlock(uint32_t Opcode) {
  switch (Opcode) {
  case OpTerminateInvocation:
  case OpIgnoreIntersectionKHR:
  case OpTerminateRayKHR:
  case OpEmitMeshTasksEXT:
    return true;
  default:
    // The branches, the switch, the kill, the returns and OpUnreachable have consecutive opcodes.
    // The cases above lie outside that run.
    return Opcode >= OpBranch && Opcode <= OpUnreachable;
  }
}

bool SPVDecoder::decodeRange(uint32_t startIndex, uint32_t endIndex) {
  if (startIndex == endIndex)
    return true; // a module may begin with its functions
  assert(startIndex < endIndex && "Invalid binary index!");
  // One less than the first instruction's number, because the loop counts up before it uses it: a
  // function whose OpFunction is number 57 starts with 56.
  currentLine = startIndex == HeaderWords ? 0 : layout.lineOfWord.lookup(startIndex) - 1;

  bool IsInBlock = false;
  for (uint32_t Index = startIndex; Index < endIndex;) {
    // The upper half counts the instruction's words, this one included, and the lower half is the
    // opcode: 0x0004003B is an OpVariable (59) of four words.
    const uint32_t FirstWord = visitor.mSpirvWords[Index];
    const uint32_t WordCount = FirstWord >> 16;
    CurrentOpcode = FirstWord & 0xFFFF;
    ++currentLine;
    // A count of zero would leave Index where it is, and the loop would not end.
    if (WordCount == 0)
      return reportError("Invalid SPIR-V module: numWords in instruction is 0");
    // Index is below endIndex, so the difference can't wrap. With two words left, a count of 3 is
    // refused before the operands are sliced.
    if (WordCount > endIndex - Index)
      return reportError("Invalid SPIR-V module: ends prematurely");

    if (trackLines)
      visitor.pushLineInfo(currentLine, false);
    const SPVOpcodeInfo *Info = findOpcodeInfo(CurrentOpcode);
    // IsInBlock still describes the place in front of this instruction. It must be updated after
    // this check, or a terminator would count as outside its own block.
    assert((IsInBlock || !Info || !needsBlock(*Info)) && "an instruction stands outside a block");
    // An unknown instruction outside a block is skipped, but inside one the shader would run it,
    // so it can't be left out.
    if (!Info && IsInBlock)
      return reportError(("Instruction " + Twine(CurrentOpcode) + " not supported").str().c_str());
    IsInBlock = CurrentOpcode == OpLabel || (IsInBlock && !endsBlock(CurrentOpcode));
    const SPVWords Operands = visitor.mSpirvWords.slice(Index + 1, WordCount - 1);
    // Only functions of the shader are walked, so everything in them counts. Among the
    // declarations, the reach decides.
    const bool IsPart =
        Info && (startIndex != HeaderWords || layout.reach.contains(*Info, Operands));
    if (!IsPart && CurrentOpcode == OpVariable)
      visitor.passOver(layout.reach.getSlots(Operands));
    // What isn't part counts as handled. IsPart implies that Info isn't null, which makes the
    // dereference valid.
    const bool Handled = !IsPart || dispatch(*Info, Operands);
    // Popped before the result is tested, so that a handler's false leaves no line behind.
    if (trackLines)
      visitor.popLineInfo(false);

    if (!Handled) {
      reportCurrentInstruction("");
      return false;
    }
    // CurrentOpcode must stay OpFunctionEnd here, since decodeFunction() tests it.
    if (CurrentOpcode == OpFunctionEnd)
      return true;
    Index += WordCount;
  }
  return true;
}

bool SPVDecoder::dispatch(const SPVOpcodeInfo &Info, SPVWords Operands) {
  using Handler = bool (SPVVisitor::*)(SPVWords, uint32_t);
  // The category's value is the index, so the rows must keep the order of SPVOpcodeCategory, and
  // an unused value needs a placeholder. The call through a member pointer is still virtual and
  // reaches the derived visitor.
  static constexpr Handler Handlers[] = {
      &SPVVisitor::visitMiscellaneous,
      &SPVVisitor::visitDebug,
      &SPVVisitor::visitAnnotation,
      &SPVVisitor::visitExtension,
      &SPVVisitor::visitModeSetting,
      &SPVVisitor::visitTypeDeclaration,
      &SPVVisitor::visitConstantInst,
      &SPVVisitor::visitMemoryInst,
      &SPVVisitor::visitFunctionInst,
      &SPVVisitor::visitImageInst,
      &SPVVisitor::visitConversionInst,
      &SPVVisitor::visitCompositeInst,
      &SPVVisitor::visitArithmeticInst,
      &SPVVisitor::visitBitInst,
      &SPVVisitor::visitRelationalInst,
      &SPVVisitor::visitDerivativeInst,
      &SPVVisitor::visitControlFlowInst,
      &SPVVisitor::visitAtomicInst,
      &SPVVisitor::visitPrimitiveInst,
      &SPVVisitor::visitBarrierInst,
      &SPVVisitor::visitGroupInst,
      &SPVVisitor::visitDeviceEnqueueInst,
      &SPVVisitor::visitPipeInst,
      &SPVVisitor::visitSubgroupInst,
      nullptr, // no instruction has category 24
      &SPVVisitor::visitRayTracingInst,
      &SPVVisitor::visitCooperativeMatrixInst,
      &SPVVisitor::visitReservedInst,
  };
  return (visitor.*Handlers[static_cast<uint32_t>(Info.category)])(Operands, Info.opcode);
}

bool SPVDecoder::reportError(const char *Text) {
  visitor.reportMessage(Text, SeverityInternalError);
  return false;
}

/// Handlers say what is wrong, if anything. This says where.
void SPVDecoder::reportCurrentInstruction(StringRef Reason) {
  std::string Text = ("SPIR-V instruction " + Twine(currentLine) + " (" +
                      getOpcodeName(CurrentOpcode) + ") can't be compiled")
                         .str();
  if (!Reason.empty())
    Text += (": " + Reason).str();
  // Without a reason a handler has refused the instruction, which is a plain error. A reason is
  // the text of a failed check and makes it an internal one.
  visitor.reportMessage(Text.c_str(), Reason.empty() ? SeverityError : SeverityInternalError);
}

} // namespace zcc
