//===- AllocationRecords.cpp - Where a shader's code and constants are ----===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/ShaderRegisters.h"
#include "ShaderObject/StageRecords.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

using metadata::PAVONA_DEVICE_ALLOCATION;

StringRef getBytes(const ObjectSection &Section) {
  return Section.data ? StringRef(Section.data, Section.entry.SectSize) : StringRef();
}

/// Puts a section of the current object into device memory, unless that was done before.
uint32_t ensureCopy(MetadataContext &Context, DeviceAllocation MetadataObject::*Copy,
                    SectionType Type, uint32_t Kind) {
  MetadataObject *Object = Context.getObject();
  if (!Object)
    return MetadataResult::NoObject;
  if ((Object->*Copy).allocationSize)
    return MetadataResult::Success;
  ObjectSection Section;
  if (uint32_t Failure = Context.getSection(Type, Section))
    return Failure;
  // Those of a collection go back to the driver when the request fails.
  const auto Allocate = Context.IsCollection ? allocateAndRecord : allocateShaderDeviceMemory;
  return Allocate(Context, getBytes(Section), Kind, Object->*Copy, nullptr);
}

uint32_t ensureShaderCodeCopy(MetadataContext &Context) {
  return ensureCopy(Context, &MetadataObject::code, SECT_SHADER_CODE, AllocateShaderCode);
}
uint32_t ensureImmediateConstantsCopy(MetadataContext &Context) {
  return ensureCopy(Context, &MetadataObject::immediateConstants, SECT_IMM_CONST_BUF_TAB,
                    AllocateImmediateConstants);
}
uint32_t ensureDefaultConstantsCopy(MetadataContext &Context) {
  return ensureCopy(Context, &MetadataObject::defaultConstants, SECT_DEF_CONST_BUF_TAB,
                    AllocateDefaultConstants);
}

PAVONA_DEVICE_ALLOCATION makeRecord(const DeviceAllocation &A) {
  return {A.allocationSize, A.allocationHandle};
}

/// Memory that an object names itself, because it was made before.
PAVONA_DEVICE_ALLOCATION makeRecord(const DeviceMemoryRecord &Memory) {
  return {Memory.size, Memory.getHandle()};
}

/// Fills what the object doesn't name. ImmediateConstants can be null.
uint32_t fillHandles(MetadataContext &Context, PAVONA_DEVICE_ALLOCATION &Code,
                     PAVONA_DEVICE_ALLOCATION *ImmediateConstants,
                     PAVONA_DEVICE_ALLOCATION &DefaultConstants) {
  StageSummary Stage;
  ObjectSection Made;
  if (uint32_t Failure = Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  if (uint32_t Failure = Context.getSection(SECT_27, Made))
    return Failure;
  DefaultConstants = makeRecord(Stage.defaultConstants);
  if (ImmediateConstants)
    *ImmediateConstants = makeRecord(Stage.immediateConstants);
  if (!Made.empty()) {
    Code = makeRecord(Made.get<DeviceMemoryRecord>());
  }

  MetadataObject &Object = *Context.getObject();
  if (!DefaultConstants.allocationSize) {
    // Whichever variant the driver asks for first: both share one copy.
    const MetadataContext::Selection Former = Context.getSelection();
    uint32_t Slot = getSlotWithConstants(Context);
    if (Slot != Former.stage && Context.findObject(Former.key, Slot))
      Context.selectObject(Former.key, Slot);
    uint32_t Failure = ensureDefaultConstantsCopy(Context);
    DefaultConstants = makeRecord(Context.getObject()->defaultConstants);
    Context.select(Former);
    if (Failure)
      return Failure;
  }
  if (ImmediateConstants && !ImmediateConstants->allocationSize) {
    if (uint32_t Failure = ensureImmediateConstantsCopy(Context))
      return Failure;
    *ImmediateConstants = makeRecord(Object.immediateConstants);
  }
  if (!Code.allocationSize) {
    if (uint32_t Failure = ensureShaderCodeCopy(Context))
      return Failure;
    Code = makeRecord(Object.code);
  }
  return MetadataResult::Success;
}

uint32_t collectCodeAndConstants(MetadataContext &Context, std::vector<DeviceAllocation> &Found) {
  for (auto ensure : {ensureShaderCodeCopy, ensureDefaultConstantsCopy})
    if (uint32_t Failure = ensure(Context))
      return Failure;
  for (const DeviceAllocation &A :
       {Context.getObject()->code, Context.getObject()->defaultConstants})
    if (A.allocationSize)
      Found.push_back(A);
  return MetadataResult::Success;
}

/// All that was put into device memory for the request's objects.
uint32_t collectAllocations(MetadataContext &Context, std::vector<DeviceAllocation> &Found) {
  auto collect = [&]() -> uint32_t {
    for (auto ensure :
         {ensureShaderCodeCopy, ensureDefaultConstantsCopy, ensureImmediateConstantsCopy})
      if (uint32_t Failure = ensure(Context))
        return Failure;
    const MetadataObject &Object = *Context.getObject();
    for (const DeviceAllocation &A :
         {Object.code, Object.defaultConstants, Object.immediateConstants})
      if (A.allocationSize)
        Found.push_back(A);
    return MetadataResult::Success;
  };
  if (Context.isAboutCollection())
    return forEachShaderOfCollection(Context, [&] {
      const uint32_t Key = Context.getKey();
      uint32_t Result = collectCodeAndConstants(Context, Found);
      if (!Result && Context.findObject(Key, StageSlot::Compute)) {
        Context.selectObject(Key, StageSlot::Compute);
        Result = collectCodeAndConstants(Context, Found);
      }
      return Result;
    });
  if (!Context.IsProgram)
    return collect();
  const MetadataContext::Selection Former = Context.getSelection();
  uint32_t Result = MetadataResult::Success;
  for (uint32_t Slot = 0; Slot != StageSlot::NumSlots && !Result; ++Slot)
    if (Context.findObject(Former.key, Slot)) {
      Context.selectObject(Former.key, Slot);
      Result = collect();
    }
  Context.select(Former);
  return Result;
}

} // namespace

uint32_t fillShaderBinary(Filling &F, metadata::PAVONA_SHADER_BINARY &Record) {
  ObjectSection Code;
  if (uint32_t Failure = F.Context.getSection(SECT_SHADER_CODE, Code))
    return Failure;
  Record.hwShaderSize = Code.entry.SectSize;
  if (!Code.empty() && Code.entry.entrySize != sizeof(uint64_t)) {
    F.Context.report("Invalid instruction size, error in compiler-generated metadata.\n");
    return MetadataResult::Reported;
  }
  return F.copyBytes(getBytes(Code), Record.hwShaderPointer);
}

uint32_t fillShaderDeviceAllocations(Filling &F,
                                     metadata::PAVONA_SHADER_DEVICE_ALLOCATIONS &Record) {
  std::vector<PAVONA_DEVICE_ALLOCATION> Found;
  if (F.Context.IsProgram || F.Context.isAboutCollection()) {
    std::vector<DeviceAllocation> Made;
    if (uint32_t Failure = collectAllocations(F.Context, Made))
      return Failure;
    for (const DeviceAllocation &A : Made)
      Found.push_back(makeRecord(A));
  } else {
    PAVONA_DEVICE_ALLOCATION Code = {}, ImmediateConstants = {}, DefaultConstants = {};
    if (uint32_t Failure = fillHandles(F.Context, Code, &ImmediateConstants, DefaultConstants))
      return Failure;
    for (const PAVONA_DEVICE_ALLOCATION &A : {Code, DefaultConstants, ImmediateConstants})
      if (A.allocationSize)
        Found.push_back(A);
  }
  Record.numAllocations = Found.size();
  return F.copyRecords(makeArrayRef(Found), Record.deviceAllocations);
}

uint32_t
fillShaderDeviceTypedAllocations(Filling &F,
                                 metadata::PAVONA_SHADER_DEVICE_TYPED_ALLOCATIONS &Record) {
  std::vector<DeviceAllocation> Found;
  // The summary names those of a collection.
  if (!F.Context.IsCollection || !F.Answer.asksForProgramSummary)
    if (uint32_t Failure = collectAllocations(F.Context, Found))
      return Failure;
  Record.numAllocations = Found.size();
  return F.fillArray(
      Found.size(), Record.deviceAllocations,
      [&](metadata::PAVONA_DEVICE_TYPED_ALLOCATION &Element, uint64_t I, Filling &) {
        Element = {Found[I].allocationSize, Found[I].allocationHandle, Found[I].kind};
        return uint32_t(MetadataResult::Success);
      });
}

uint32_t fillNamedShaderHandles(Filling &F, metadata::PAVONA_NAMED_SHADER_HANDLES &Record) {
  return fillHandles(F.Context, Record.hwShader, &Record.icb, Record.dcb);
}

uint32_t fillNamedShaderHandlesV2(Filling &F, metadata::PAVONA_NAMED_SHADER_HANDLESV2 &Record) {
  return fillHandles(F.Context, Record.hwShader, nullptr, Record.dcb);
}

/// The code that the driver will patch for itself.
uint32_t fillPatchedShaderHandles(Filling &F, metadata::PAVONA_PATCHED_SHADER_HANDLES &Record) {
  if (uint32_t Failure = ensureShaderCodeCopy(F.Context))
    return Failure;
  Record.hwShader = makeRecord(F.Context.getObject()->code);
  return MetadataResult::Success;
}

} // namespace zcc
