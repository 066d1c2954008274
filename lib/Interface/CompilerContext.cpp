//===- CompilerContext.cpp - The life of the front ends' state ------------===//
//
// Learns what chip and driver can do, and lets one request at a time use the pool.
//
//===----------------------------------------------------------------------===//

#include "Request/CompilerContext.h"
#include "Foundation/Chips.h"
#include "Foundation/TargetTriple.h"
#include "Metadata/ModuleCache.h"
#include "Request/Instrumentation.h"
#include "Symbols/PoolAllocator.h"
#include "llvm/Support/FormatVariadic.h"

using namespace zcc;
using zgpu::ChipFlag;

CompilerContext::CompilerContext(ZGPUCompiler::Context *Context) : driverContext(Context) {
  initTargetAndLimits();
  pool = std::make_unique<PoolAllocator>();
  // This mark lies below those of the requests. Each attachCompile pushes one more, and the pop in
  // detachCompile returns the pool to this level.
  pool->pushBaseMark();
}

CompilerContext::~CompilerContext() {
  // The cleanups run with the pool set for this thread, as they may touch what lies in it. The
  // thread lets go of the pool before its contents are dropped.
  setThreadPoolAllocator(pool.get());
  for (const auto &Cleanup : cleanups)
    Cleanup(*this);
  setThreadPoolAllocator(nullptr);
  pool->popAll();
}

//===----------------------------------------------------------------------===//
// Limits
//===----------------------------------------------------------------------===//

namespace {

struct LimitRow {
  uint32_t QueryId;
  uint32_t Default;
};
constexpr LimitRow Limits[] = {
#define SHADER_LIMIT(Name, QueryId, Default, ...) {QueryId, uint32_t(Default)},
#include "zcc/ShaderLimits.def"
};
// The position in this table is the index into extensionSwitches, which ExtensionSwitch values use
// as well.
constexpr uint32_t Switches[] = {
#define EXTENSION_SWITCH(Name, QueryId) QueryId,
#include "zcc/ShaderLimits.def"
};
constexpr uint32_t KiteFamily = 3;

} // namespace

void CompilerContext::selectTarget(uint32_t ChipId) {
  // The flag itself is the index: 0 holds the triple without 64-bit addresses and 1 the one with
  // them.
  for (bool Use64BitAddr : {false, true})
    triples[Use64BitAddr] = zgpu::makeTargetTriple(ChipId, Use64BitAddr);
}

void CompilerContext::initTargetAndLimits() {
  selectTarget(driverContext->ASICCHIPID);
  // The chip must be selected before setDefaultLimits, which asks for the features of the selected
  // chip.
  zgpu::selectChip(driverContext->ASICCHIPID);
  if (!driverContext->GetGLShaderLimits)
    return setDefaultLimits();

  for (unsigned I = 0; I != std::size(Limits); ++I) {
    const uint32_t Id = Limits[I].QueryId;
    if (!Id) {
      shaderLimits[I] = Limits[I].Default;
      continue;
    }
    // Sizes of three dimensions are asked for once.
    if (I + 2 < std::size(Limits) && Limits[I + 2].QueryId == Id) {
      // The three rows must be neighbours with the same id. If rows 10, 11 and 12 share one, a
      // single query fills all three, and the step of 2 plus the loop's own leads to row 13.
      ShaderLimitQuery Query = {ShaderLimitQuery::Signed3, {}};
      queryShaderLimit(Id, Query);
      for (unsigned Dimension = 0; Dimension != 3; ++Dimension)
        shaderLimits[I + Dimension] = Query.size[Dimension];
      I += 2;
      continue;
    }
    ShaderLimitQuery Query = {ShaderLimitQuery::Signed, {}};
    queryShaderLimit(Id, Query);
    shaderLimits[I] = Query.integer;
  }
  for (unsigned I = 0; I != std::size(Switches); ++I) {
    ShaderLimitQuery Query = {ShaderLimitQuery::Flag, {}};
    queryShaderLimit(Switches[I], Query);
    extensionSwitches[I] = Query.flag != 0;
  }
}

void CompilerContext::setDefaultLimits() {
  if (driverContext->ASICFamily == KiteFamily)
    for (unsigned I = 0; I != std::size(Limits); ++I)
      shaderLimits[I] = Limits[I].Default;

  // Every switch starts as on, and the calls below then correct single ones. The fill has to stay
  // in front of them.
  std::fill(std::begin(extensionSwitches), std::end(extensionSwitches), 1);
  auto setSwitch = [&](ExtensionSwitch Switch, bool IsOn) {
    extensionSwitches[unsigned(Switch)] = IsOn;
  };
  setSwitch(ExtensionSwitch::GEOMETRY_POINT_SIZE, false);
  setSwitch(ExtensionSwitch::TESSELLATION_POINT_SIZE, false);
  setSwitch(ExtensionSwitch::POST_DEPTH_COVERAGE,
            zgpu::getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_POST_DEPTH_COVERAGE));
  // Shading rates need both features, so a chip with only one of them has the switch off.
  setSwitch(ExtensionSwitch::EXT_fragment_shading_rate,
            zgpu::getTargetFeatureFlag(ChipFlag::SupportVRS) &&
                zgpu::getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIMITIVE_SHADING_RATE));
}

static void logShaderLimit(ZGPUCompiler::Context &Context, uint32_t QueryId,
                           const ShaderLimitQuery &Query) {
  Instrumentation Log(Context);
  // This test comes before any formatting, so the queries cost little when the category isn't
  // logged.
  if (!Log.isEnabled(LogCategories::FailedContexts))
    return;
  // This text remains if the type is none of those below, for instance because the driver has
  // changed it.
  std::string Value = "Unknown_value_type";
  switch (Query.type) {
  case ShaderLimitQuery::Unsigned:
    Value = std::to_string(Query.number);
    break;
  case ShaderLimitQuery::Flag:
    Value = Query.flag ? "true" : "false";
    break;
  case ShaderLimitQuery::Signed:
    Value = std::to_string(Query.integer);
    break;
  case ShaderLimitQuery::Signed3:
    // Sizes of 1024, 1024 and 64 are written as (1024,1024,64).
    Value = llvm::formatv("({0},{1},{2})", Query.size[0], Query.size[1], Query.size[2]);
    break;
  }
  Log.logText(LogCategories::FailedContexts, LogRecord::ShaderLimit,
              "<GLShaderLimit name=\"" + getShaderLimitName(QueryId) + ":" + llvm::Twine(QueryId) +
                  "\" value=\"" + Value + "\"/>\n");
}

bool CompilerContext::queryShaderLimit(uint32_t QueryId, ShaderLimitQuery &Query) {
  // Without the callback Query stays untouched and the caller has to bring its own value, as
  // refreshLimit does. initTargetAndLimits has tested for the callback already and ignores the
  // result.
  if (!driverContext->GetGLShaderLimits)
    return false;
  driverContext->GetGLShaderLimits(driverContext->CallbackHandle, QueryId, &Query);
  logShaderLimit(*driverContext, QueryId, Query);
  return true;
}

// Asks again for one limit after construction, where the answer may have changed. Default counts
// only when there is no callback, and it is independent of the default in the table.
void CompilerContext::refreshLimit(ShaderLimit Limit, uint32_t Default) {
  ShaderLimitQuery Query = {ShaderLimitQuery::Signed, {}};
  const bool IsKnown = queryShaderLimit(Limits[unsigned(Limit)].QueryId, Query);
  shaderLimits[unsigned(Limit)] = IsKnown ? Query.integer : Default;
}

void CompilerContext::refreshMaxDrawBuffers() { refreshLimit(ShaderLimit::MAX_DRAW_BUFFERS, 8); }

//===----------------------------------------------------------------------===//
// The running request
//===----------------------------------------------------------------------===//

uint32_t CompilerContext::attachCompile(CompileData *Data) {
  // A second request is refused before anything changes. Its Data gets no pointer to this context,
  // so its cleanup can't detach the request that is running.
  if (compile)
    return Result::Missing;
  compile = Data;
  Data->compilerContext = this;
  // What the former request has handed over and said.
  metadataExported = false;
  problem.clear();
  // The request may be for another chip than the context.
  selectTarget(Data->ASICCHIPID);
  setThreadPoolAllocator(pool.get());
  // Everything that the request puts into the pool lies above this mark. Each push here needs the
  // one pop in detachCompile.
  pool->push();
  return Result::Success;
}

uint32_t CompilerContext::detachCompile(CompileData *Data) {
  // Only the request that is attached can detach itself. For another one the pool and the thread
  // stay as they are.
  if (compile != Data)
    return Result::Missing;
  compile = nullptr;
  Data->compilerContext = nullptr;
  pool->pop(); // all types, names and trees of the request
  pool->releaseFreePages();
  setThreadPoolAllocator(nullptr);
  return Result::Success;
}

// For work that was left in the middle. It doesn't touch the CompileData, and it drops all marks
// of the pool at once, however many the work had pushed.
void CompilerContext::abandonCompile() {
  compile = nullptr;
  dumpBuffer = nullptr;
  problem.clear();
  if (moduleCache)
    moduleCache->forgetAll();
  pool->popAll();
  pool->releaseFreePages();
}

uint32_t CompilerContext::detachCompileAndReleaseObjects(CompileData *Data) {
  // The slots are pointed at nothing while the request is still attached, before detachCompile
  // drops what it has in the pool.
  for (CompileSlot &Slot : Data->slots)
    Slot.referToObject({});
  return detachCompile(Data);
}
