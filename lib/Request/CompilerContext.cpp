//===- CompilerContext.cpp - What the graphics front ends keep ------------===//
//
// Limits, extensions and messages. The life of a context and the export of results need more, and
// are in Interface.
//
//===----------------------------------------------------------------------===//

#include "Request/CompilerContext.h"
#include "Foundation/Chips.h"
#include "zcc/Metadata/Records.h"
#include "llvm/ADT/STLExtras.h"
#include <cstring>

using namespace zcc;

// Answers questions about the target, such as symbol limits, data layouts and capability bits, and
// carries text to the driver's debug callback. Dumps either go out at once or collect in a string
// that a caller installs with setDumpBuffer; both ways end in print, which counts what it sends.
// The log query at the end looks through the slots of the attached request.
constexpr size_t DumpBufferSize = 32768;

//===----------------------------------------------------------------------===//
// Limits and extensions
//===----------------------------------------------------------------------===//

llvm::StringRef zcc::getShaderLimitName(uint32_t QueryId) {
  static constexpr struct {
    uint32_t Id;
    llvm::StringLiteral Name;
  } Names[] = {
#define SHADER_LIMIT(Name, QueryId, ...) {QueryId, #Name},
#define EXTENSION_SWITCH(Name, QueryId) {QueryId, #Name},
#include "zcc/ShaderLimits.def"
  };
  // An entry with id 0 never matches, so a query for 0 gets the fallback name.
  for (const auto &[Id, Name] : Names)
    if (Id == QueryId && Id) {
      llvm::StringRef Plain = Name;
      Plain.consume_back("_X"); // the first of three words that are asked for together
      return Plain;
    }
  return "Unknown_Limit_Name";
}

void CompilerContext::getSymbolLimits(uint32_t SymbolKind, int32_t Stage, uint32_t &StageLimit,
                                      uint32_t &CombinedLimit) const {
  // The first of the stages' limits, in the order of the stages.
  auto getStageLimit = [&](ShaderLimit First) { return shaderLimits[unsigned(First) + Stage]; };
  // Stage plays no part here. A limit of 14 with a stage count of 6 gives a combined limit of 84.
  auto setForAllStages = [&](ShaderLimit Limit) {
    StageLimit = getLimit(Limit);
    CombinedLimit = StageLimit * zgpu::getChipValue(zgpu::ChipValue::ZV_STAGE_COUNT);
  };

  switch (SymbolKind) {
  case 2: // uniform blocks
    return setForAllStages(ShaderLimit::MAX_UNIFORM_BLOCKS);
  case 4: // samplers
    return setForAllStages(ShaderLimit::MAX_FRAGMENT_TEXTURE_IMAGE_UNITS);
  case 6: // images
    CombinedLimit = getLimit(ShaderLimit::MAX_COMBINED_IMAGE_UNITS);
    // Stage is added to the index of the first limit, so a value outside 0 to 5 would read some
    // other limit.
    assert(Stage >= 0 && Stage < 6 && "Assert Index:[9a] Incorrect shader type");
    StageLimit = getStageLimit(ShaderLimit::MAX_VERTEX_IMAGE_UNITS);
    return;
  case 7: // atomic counters
    CombinedLimit = getLimit(ShaderLimit::MAX_COMBINED_ATOMIC_COUNTER_BUFFERS);
    assert(Stage >= 0 && Stage < 6 && "Assert Index:[9b] Incorrect shader type");
    StageLimit = getStageLimit(ShaderLimit::MAX_VERTEX_ATOMIC_COUNTER_BUFFERS);
    return;
  case 8: // buffer blocks; the one of compute shaders lies apart
    CombinedLimit = getLimit(ShaderLimit::MAX_COMBINED_BUFFER_BLOCKS);
    assert(Stage >= 0 && Stage < 6 && "Assert Index:[9c] Incorrect shader type");
    StageLimit = Stage == 5 ? getLimit(ShaderLimit::MAX_COMPUTE_BUFFER_BLOCKS)
                            : getStageLimit(ShaderLimit::MAX_VERTEX_BUFFER_BLOCKS);
    return;
  default:
    assert(false && "Assert Index:[9d] Incorrect symbol type");
  }
}

const char *CompilerContext::getDataLayoutString(bool Use64BitAddr, bool IsVulkan) const {
  static constexpr const char *Layouts[2][2] = {
      {"e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64",
       "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-"
       "i16:16:16-n8:16:32-v64:64:64-v96:32:32"},
      {"e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128",
       "e-p0:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-"
       "i16:16:16-n8:16:32-v64:64:64-v96:128:128"}};
  // The flags serve as indices 0 and 1. Vulkan's row aligns 96-bit vectors to 128 bits instead of
  // 32, and with 64-bit addresses it also widens p2 from 32 to 64 bits.
  return Layouts[IsVulkan][Use64BitAddr];
}

bool CompilerContext::hasShaderCapability(uint32_t Bit) const {
  if (capabilityWords.empty())
    return true;
  // Bit 37 is bit 5 of word 1. Bits behind the last word count as unsupported.
  return Bit / 32 < capabilityWords.size() && capabilityWords[Bit / 32] >> (Bit % 32) & 1;
}

void CompilerContext::addShaderCapabilityWords(const CSizedBuf &Words) {
  // The size is in bytes, and a remainder of less than a word is dropped. A further call appends,
  // so its first bit follows the last one of the words before.
  if (const auto *First = static_cast<const uint32_t *>(Words.data))
    capabilityWords.insert(capabilityWords.end(), First, First + Words.size / sizeof(uint32_t));
}

//===----------------------------------------------------------------------===//
// Messages
//===----------------------------------------------------------------------===//

void CompilerContext::print(const char *Text) {
  // Without a callback the text is dropped and not counted.
  if (!driverContext->DebugStringCallback)
    return;
  driverContext->DebugStringCallback(driverContext->CallbackHandle, Text);
  ++sentCount;
}

void CompilerContext::dumpString(const char *Text) {
  if (!dumpBuffer)
    return print(Text);

  const size_t Length = strlen(Text);
  // What is held goes out first when the new text doesn't fit: 32000 bytes held and 1000 new ones
  // exceed 32768.
  if (!dumpBuffer->empty() && dumpBuffer->size() + Length > DumpBufferSize) {
    print(dumpBuffer->c_str());
    dumpBuffer->clear();
  }
  // The buffer is empty by now, since a text this long has just forced it out. Sending directly
  // therefore keeps the order.
  if (Length >= DumpBufferSize)
    return print(Text);
  if (!dumpBuffer->empty())
    *dumpBuffer += '\n';
  *dumpBuffer += Text;
}

void CompilerContext::setDumpBuffer(std::string *Buffer) {
  // Must come before the pointer changes, or the collected text would never be sent from here. A
  // null Buffer switches back to sending at once.
  if (dumpBuffer && !dumpBuffer->empty()) {
    print(dumpBuffer->c_str());
    dumpBuffer->clear();
  }
  dumpBuffer = Buffer;
}

bool zcc::asksForInfoLog(const MetadataRequest &Request) {
  constexpr uint32_t InfoLogId = 52;
  const MetadataDescriptor *Descriptor = Request.descriptor;
  return Descriptor && Descriptor->m_Type == DescriptorStructure &&
         Descriptor->m_StructureId == InfoLogId;
}

bool CompilerContext::isInfoLogWanted() const {
  // False while no request is attached. One matching request in any slot is enough.
  return compile && llvm::any_of(compile->slots, [](const CompileSlot &Slot) {
           return llvm::any_of(Slot.metadataRequests, asksForInfoLog);
         });
}
