//===- Descriptors.cpp - Where the driver puts a stage's resources --------===//

#include "Program/Link/Descriptors.h"
#include "Request/CompilerContext.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

/// Images and buffers share the slots for what can be written.
static void assignPlainSlots(BindlessLinkContext &Context) {
  Module &M = *Context.updater.getModule();
  bool ReadOnlyBuffersAreTextures = Context.data.EnableUseTextureForROSSBO;
  for (uint32_t Kind : {SymbolKind::Image, SymbolKind::BufferBlock})
    updateResourceSymbolLocations(M, Kind, Context.kind, Context.symbols[Kind],
                                  ReadOnlyBuffersAreTextures);
}

uint32_t assignBindlessDescriptors(BindlessLinkContext &Context) {
  assert(Context.data.lists.bindGroupElements.empty() &&
         "resources can't be placed by a pipeline layout yet");
  assignPlainSlots(Context);
  for (uint32_t Kind : {SymbolKind::Sampler, SymbolKind::BufferBlock, SymbolKind::Unknown})
    Context.updater.resolveSymbolLocations(Context.symbols[Kind], Kind);
  collectDXResourceUsage(*Context.updater.getModule(), Context.symbols);
  return 0;
}

} // namespace zcc
