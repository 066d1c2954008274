//===- TagList.h - Reading what a driver has asked for --------------------===//
//
// Every entry of a list is applied, also after a failure; the result says what happened.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_TAGLIST_H
#define ZCC_REQUEST_TAGLIST_H

#include "Request/CompileData.h"
#include "zcc/Requests.h"
#include "llvm/ADT/ArrayRef.h"

namespace zcc {

namespace ZGPUCompiler {
struct Context;
}

/// The entries of a list. None for a null list.
inline llvm::ArrayRef<OptionTag> getEntries(const TagList *List) {
  return List && List->entries ? llvm::makeArrayRef(List->entries, List->count)
                               : llvm::ArrayRef<OptionTag>();
}

/// Reads the options of a request, and then the option strings that came with it.
uint32_t processCompileOptions(CompileData &Data, const TagList *List);

/// Reads a list of options.
uint32_t processOptionTagList(CompileData &Data, const TagList *List);

/// Notes a question that the driver has about the object in a slot.
uint32_t addOutputMetadataRequest(CompileData &Data, const MetadataRequest *Request, uint32_t Slot);

/// Sets the actions of the selected categories, or adds some.
void setInstrumentationWords(InstrumentationMasks &Masks, InstrumentationSetting Setting);
void addInstrumentationWords(InstrumentationMasks &Masks, InstrumentationSetting Setting);

/// Reads the settings of a context.
uint32_t readContextOptionList(ZGPUCompiler::Context &Context, const TagList *List);

} // namespace zcc

#endif
