//===- OptionListing.cpp - Chip, limits and options of a compile ----------===//

#include "Foundation/Chips.h"
#include "Program/Stages/RequestDumps.h"
#include "Request/Options/OptionTable.h"
#include "llvm/Support/Endian.h"

using namespace llvm;
using namespace zcc;

namespace {

enum class ListedSection { Options, Highp, Input };
enum class ListedForm { Flag, Number, Hexadecimal };

struct ListedOption {
  ListedSection section;
  ListedForm form;
  StringLiteral text;
  StringLiteral option;
};

constexpr ListedOption ListedOptions[] = {
#define LISTED_OPTION(Section, Form, Text, Option)                                                 \
  {ListedSection::Section, ListedForm::Form, Text, #Option},
#include "Program/Stages/ListedOptions.def"
};

} // namespace

/// The options that have a value in this request.
static void listOptions(CompilerContext &Context, ListedSection Section, uint32_t Stage) {
  for (const ListedOption &Listed : ListedOptions) {
    // The listing calls it doBinningVS, so it stands with vertex shaders only.
    if (Listed.section != Section || (Stage && Listed.option == "EnableBinningShader"))
      continue;
    const OptionRow *Option = findOption(Listed.option);
    assert(Option && "The listing has an option that doesn't exist");
    const void *Field = getOptionField(*Context.compile, *Option, Stage);
    if (!Field)
      continue;
    const uint64_t Value =
        Option->size == 1 ? *static_cast<const uint8_t *>(Field) : support::endian::read32le(Field);
    if (Listed.form == ListedForm::Flag)
      dumpFlagLine(Context, Value, Listed.text);
    else if (Listed.form == ListedForm::Number)
      dumpDecimalLine(Context, Listed.text, Value);
    else
      dumpHexLine(Context, Value, Listed.text);
  }
}

static void listChip(CompilerContext &Context) {
  using zgpu::ChipFlag;
  static constexpr std::pair<ChipFlag, StringLiteral> Abilities[] = {
      {ChipFlag::SupportInitialBary, "SupportInitialBary"},
      {ChipFlag::SupportInitialTexture, "SupportInitialTexture"},
      {ChipFlag::SupportPredication, "SupportPredication"},
      {ChipFlag::SupportRotationModeInTP, "SupportRotationModeInTP"},
      {ChipFlag::SupportOffsetVertexIDInVFD, "SupportOffsetVertexIDInVFD"},
      {ChipFlag::SupportOffsetInstanceIDInVFD, "SupportOffsetInstanceIDInVFD"},
      {ChipFlag::SupportFastColorBypass, "SupportFastColorBypass"},
      {ChipFlag::SupportVRS, "SupportVRS"},
  };
  const zgpu::GpuCapabilities &Chip = zgpu::getTargetFeatures();
  Context.dumpString("");
  Context.dumpString("============ ASIC Info ============\n");
  dumpDecimalLine(Context, "ASIC Family", Context.driverContext->ASICFamily);
  dumpDecimalLine(Context, "ASIC Chip ID", Chip.getChipId());
  for (const auto &[Flag, Name] : Abilities)
    dumpFlagLine(Context, Chip.getFlag(Flag), Name);
  dumpDecimalLine(Context, "LM size", Chip.getUnsignedValue(zgpu::ChipValue::ZV_SHARED_MEM_BYTES));
}

void zcc::dumpCompileOptions(CompilerContext &Context, uint32_t Stage) {
  listChip(Context);
  Context.dumpString("");
  dumpShaderConstants(Context);
  Context.dumpString("============ Enabled Compiler Options ============\n");
  Context.dumpString("ZGLC Options:");
  listOptions(Context, ListedSection::Options, Stage);
  Context.dumpString("");
  Context.dumpString("Force High Precision:");
  listOptions(Context, ListedSection::Highp, Stage);
  Context.dumpString("");
  Context.dumpString("============ Compilation Input Data ============\n");
  listOptions(Context, ListedSection::Input, Stage);
  Context.dumpString("Compiler option string:\n");
  Context.dumpString(Context.compile->optionText.str().c_str());
  Context.dumpString("");
}
