#include "Optimizer/Generic/ConstantStore.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include <cassert>

using namespace llvm;

// Machine code asks for it: with it, and on chips whose half registers lie in the full ones, the
// two kinds are treated as one set.
cl::opt<bool> EnableFullHalfAliasing("enable-full-half-aliasing", cl::Hidden, cl::init(true),
                                     cl::desc("Enable full half aliasing"));

namespace zgpu {

/// The location of symbols that live beside the constant store.
static constexpr unsigned OutsideLocation = 0x700;

/// Languages 7 and 14 are those of compute kernels.
static bool isKernelLanguage(unsigned Language) { return Language == 7 || Language == 14; }

unsigned getConstantStoreUsage(const Module &M, bool IncludeReserved) {
  unsigned Usage = 0;
  if (IncludeReserved)
    Usage = getNamedInt(M, ModuleName::ConstantStoreReserved)
                .value_or(isKernelLanguage(getShaderKind(&M)) ? 0 : 32);

  const NamedMDNode *Constants = M.getNamedMetadata(ModuleName::SymbolsConst);
  if (!Constants)
    return Usage;
  for (const MDNode *Node : Constants->operands()) {
    ZGPUSymbolInfo Symbol;
    ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
    if (Symbol.isPlaced() && (Symbol.Category == LGT_UNIFORM || Symbol.Category == LGT_CONST_7) &&
        Symbol.getLocation() != OutsideLocation)
      Usage = std::max(Usage, Symbol.getLocation() + Symbol.ElementCount);
  }
  return Usage;
}

unsigned getConstantPromotionLimit(const Module &M) {
  if (std::optional<uint32_t> Limit = getNamedInt(M, ModuleName::ConstantStoreLimits))
    return *Limit;
  const unsigned Language = getShaderKind(&M);
  if (Language > ShaderLanguage::Graphics || Language < 7)
    return 0;
  if (isKernelLanguage(Language))
    assert(false && "Port ZGPULiteralLoweringPass::getBudgetForLiterals()");
  assert(false && "Constant promotion limit not set");
  return 0;
}

} // namespace zgpu
