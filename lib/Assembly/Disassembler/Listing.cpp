//===- Listing.cpp - The text of a sequence of instruction words ----------===//

#include "Assembly/Disassembler/Listing.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Foundation/Architecture.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu {

/// The index column is as wide as this, and the brackets around a word twice as wide as its digits.
static constexpr unsigned IndexWidth = 6;

// Result.count doubles as the index of the current word and ends as the number of words. A branch
// at word 6 with offset -2 gives target 4. A target in front of the first word wraps to a huge
// unsigned value, so it counts as outside just like one behind the end.
ISABranchTargets collectISABranchTargets(uint32_t Arch, ArrayRef<uint64_t> Words) {
  ISABranchTargets Result;
  ISAInstruction Instruction;
  for (uint64_t Word : Words) {
    decodeISAWord(Arch, Word, Instruction);
    for (const ISASrcOperand &Src : Instruction.srcs)
      if (Src.value.tag == ISAOperandValue::BranchOffset)
        Result.targets.insert(Result.count + int64_t(Src.value.integer()));
    ++Result.count;
  }
  return Result;
}

ISAListingContext buildISAListingContext(const ISAListingOptions &Options,
                                         const ISABranchTargets &Targets) {
  ISAListingContext Context;
  Context.options = Options;
  if (!Options.labels)
    return Context;
  // The set is sorted, so labels are numbered in code order: targets 4 and 9 become L0 and L1. The
  // first target outside therefore ends the loop, and the hint at the end of the map always fits.
  for (uint64_t Target : Targets.targets) {
    // The assembler needs every label to stand somewhere. Other targets stay distances.
    if (Options.bare && Target >= Targets.count)
      break;
    std::string Label = "L" + std::to_string(Context.labels.size());
    // The length has to be taken before the label is moved into the map.
    Context.longestLabel = std::max(Context.longestLabel, Label.size());
    Context.labels.emplace_hint(Context.labels.end(), Target, std::move(Label));
  }
  return Context;
}

static void printColumns(const ISAListingContext &Context, raw_ostream &OS, uint64_t Word) {
  if (Context.options.positions)
    OS << format_decimal(Context.position, IndexWidth);
  else
    OS.indent(IndexWidth);
  OS << '[' << format_hex_no_prefix(Word >> 32, 8) << '_'
     << format_hex_no_prefix(Word & 0xFFFFFFFF, 8) << "] ";

  if (!Context.options.labels || Context.labels.empty())
    return;
  auto Label = Context.labels.find(Context.position);
  // A line without a label is indented by two more than the longest one, for the colon and the
  // space, so that the mnemonics line up.
  if (Label != Context.labels.end())
    OS << right_justify(Label->second, Context.longestLabel) << ": ";
  else
    OS.indent(Context.longestLabel + 2);
}

/// In front of the further steps of a word.
static void printContinuation(const ISAListingContext &Context, raw_ostream &OS) {
  size_t LabelWidth = Context.options.labels ? Context.longestLabel : 0;
  OS << '\n';
  if (Context.options.positions)
    OS.indent(IndexWidth + (Context.options.labels ? LabelWidth + 1 : 0));
  else if (Context.options.labels)
    OS.indent(std::max<size_t>(LabelWidth, IndexWidth));
  OS << "[                 ] ";
}

void printISAListingLine(ISAListingContext &Context, raw_ostream &OS,
                         const ISAInstruction &Instruction) {
  // Without expansion this is a view of the caller's single instruction, with it a view of
  // Context.records, which must not change until the loop below is done.
  ArrayRef<ISAInstruction> Records = Instruction;
  if (Context.options.expand) {
    expandISAInstruction(Context, Instruction);
    Records = Context.records;
  }
  if (!Context.options.bare) {
    printColumns(Context, OS, Instruction.word);
  } else if (Context.options.labels) {
    auto Label = Context.labels.find(Context.position);
    if (Label != Context.labels.end())
      OS << Label->second << ":\n";
  }

  bool IsFirst = true;
  for (const ISAInstruction &Record : Records) {
    if (!IsFirst && !Context.options.bare)
      printContinuation(Context, OS);
    printISAInstruction(Context, OS, Record);
    IsFirst = false;
  }
  // Counts words, not steps: all steps of a word share its position, since labels and branch
  // offsets count words too.
  ++Context.position;
}

void printISAListing(raw_ostream &OS, uint32_t Arch, ArrayRef<uint64_t> Words,
                     const ISAListingOptions &Options) {
  // Targets need a pass of their own, because a forward branch shows its label before the target's
  // line is reached.
  ISABranchTargets Targets;
  if (Options.labels)
    Targets = collectISABranchTargets(Arch, Words);
  ISAListingContext Context = buildISAListingContext(Options, Targets);
  ISAInstruction Instruction;
  for (uint64_t Word : Words) {
    decodeISAWord(Arch, Word, Instruction);
    printISAListingLine(Context, OS, Instruction);
    OS << '\n';
  }
}

} // namespace zgpu
