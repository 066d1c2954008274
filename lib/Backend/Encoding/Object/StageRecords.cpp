//===- StageRecords.cpp - What holds for one stage only -------------------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

// Fills the sections that depend on the shader's stage, partly by copying constant words from the
// module's metadata and partly by assembling records from the target's state. With meta
// information the stage's general record comes first, then the one for its kind; compute-like
// shaders get theirs from writeComputeInfo. Mesh records, compute builtins and the constant
// register count follow whether or not meta information exists. finishPixelStage is a separate,
// later step: it patches the copied pixel record once the code is encoded and the input symbols
// are in their sections.
void ZGPUMachineObjWriter::writeStageRecords() {
  if (Shader.HasMetaInfo) {
    auto Read = [this](SectionType Type, StringRef Name) {
      // The buffer has the size of the section's record and starts as zeros, so the section gets
      // its full length whatever the metadata provides.
      std::vector<uint32_t> Record(getRecordSize(Type) / sizeof(uint32_t));
      readMetaWords(getGlobalInitializer(M, Name), Record);
      auto *Begin = reinterpret_cast<const uint8_t *>(Record.data());
      Object.sections[Type].bytes.assign(Begin, Begin + Record.size() * sizeof(uint32_t));
    };
    Read(SECT_STAGE_META_INFO, ModuleName::DXMetaInfo);
    writeDefaultConstantBuffer();
    // A vertex or domain shader also carries a geometry record when the object's header announces
    // a dummy geometry stage.
    if (isKind(ObjectShaderType::Geometry) ||
        (Object.header.flags & ObjectHasDummyGeometryStage &&
         (isKind(ObjectShaderType::Vertex) || isKind(ObjectShaderType::Domain))))
      Read(SECT_GEOMETRY_STAGE, ModuleName::GSMetaInfo);
    if (isKind(ObjectShaderType::Fragment))
      Read(SECT_PIXEL_STAGE, ModuleName::PSMetaInfo);
    else if (isKind(ObjectShaderType::Hull))
      Read(SECT_HULL_STAGE, ModuleName::HSMetaInfo);
    else if (isKind(ObjectShaderType::Domain))
      Read(SECT_DOMAIN_STAGE, ModuleName::DSMetaInfo);
    else if (isComputeLike())
      writeComputeInfo();
    Object.sections[SECT_27].bytes.resize(getRecordSize(SECT_27)); // readers expect a record
  }
  if (isKind(ObjectShaderType::Compute))
    writeMeshRecords();
  if (isComputeLike())
    writeComputeBuiltins();
  // Adding 1 and clearing the lowest bit rounds odd levels up and leaves even ones alone: 3
  // becomes 4, and 4 stays 4.
  addRecord(SECT_CONST_REG_COUNT, std::array<uint32_t, 2>{0, (TM.Facts.ModuleMaxRCLevel + 1) &
                                                                 ~1u}); // levels come in pairs
}

//===----------------------------------------------------------------------===//
// Compute shaders
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::writeComputeInfo() {
  // A size recorded for main takes precedence; the metadata only fills in when that size is 0.
  // This has to happen before the kernel's local memory size is read for the record below.
  if (isOwnGraphicsModule(&M) && !TM.Functions.getLocalMemSize(ModuleName::Main)) {
    if (std::optional<uint32_t> Scratch = getNamedInt(M, ModuleName::LocalScratchMemUsed))
      TM.Functions.addLocalMemSize(ModuleName::Main, *Scratch);
    TM.Globals.setLocalAddrAllocDone();
  }

  ComputeStageRecord Record = {};
  Record.localLinearId = 252; // no register
  if (const Function *Kernel = getComputeEntry()) {
    // The result is dereferenced at once, so the compute entry must already have its machine
    // function.
    const MachineFunction &MF = *TM.getMachineFunction(*Kernel);
    // The three sizes also choose the packing mode below, if packing is allowed: 8x1x1 gives 1,
    // 8x8x1 gives 2, and a third size of 2 or more gives 0.
    const auto Size = MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
    copy(Size, Record.workGroupSize);
    loadWorkGroupSize(MF); // the wave size depends on it
    // The optimiser's requests allow the hardware to pack small groups with option 94. A driver's
    // own packing comes with a factor.
    if (TM.getCompileOptions().AllowGroupPacking && !hasMetadata(ModuleName::EnableWgPacking) &&
        !(hasMetadata(ModuleName::EnableWgPackingGl) &&
          hasMetadata(ModuleName::SmallWorkgroupuPackfactor)))
      Record.packingMode = Size[2] >= 2 ? 0 : Size[1] < 2 ? 1 : 2;
    Record.localMemoryBytes = TM.Functions.getLocalMemSize(Kernel->getName());
    // The address of the restore code is looked up only for kernels that yield. For others the
    // field keeps its initial 0.
    Record.hasYield = TM.Functions.getFunctionAttribute(Kernel, FuncHasYield);
    if (Record.hasYield)
      Record.yieldRestoreEntry = getLabelAddress(ModuleName::InternalYieldRestore);
    Record.readsLocalId = TM.Functions.getFunctionAttribute(Kernel, FuncReadsLocalId);
    if (TM.Facts.NeedsLocalLinearId) {
      Record.localLinearId = getSymbolHWReg("_CL_local_linear_id");
      countSymbol("_CL_local_linear_id");
    }
  }

  Record.groupId = getSymbolHWReg("_CL_group_id");
  Record.emptyVec4 = getSymbolHWReg("$DX_empty_vec4");
  Record.localSize = getSymbolHWReg("_CL_local_size");
  Record.groupOffset = getSymbolHWReg("_CL_group_offset");
  Record.numGroups = getSymbolHWReg("_CL_num_groups");
  Record.localId = getSymbolHWReg("_CL_local_id");
  // A register number of 0 means that the symbol has none. The offset and the size then point to
  // the empty vector; the other builtins keep their 0.
  for (uint32_t *Reg : {&Record.groupOffset, &Record.localSize})
    if (!*Reg)
      *Reg = Record.emptyVec4;

  // writeWaves reads the two barrier bits back from the finished record to work out how many waves
  // fit, so they have to be set before the record is added.
  Record.flags =
      (TM.Waves.ShareMode ? ComputeSavesRegistersAtBarriers : 0) |
      (TM.Facts.HasBarrier ? ComputeHasBarrier : 0) |
      (hasMetadata(ModuleName::DisableTiledWiRasterization) ? ComputeHasNoTiledRasterization : 0) |
      (hasMetadata(ModuleName::EnableWgPacking) ? ComputePacksWorkGroups : 0);
  // Only the first node of the list is read, and it has to hold three numbers, one for each
  // dimension. Without the list each factor is 1, which changes nothing when multiplied.
  const NamedMDNode *Factors = M.getNamedMetadata(ModuleName::SmallWorkgroupuPackfactor);
  static constexpr StringRef Rates[] = {ModuleName::TileshadingShadingrateX,
                                        ModuleName::TileshadingShadingrateY,
                                        ModuleName::TileshadingShadingrateZ};
  for (unsigned I = 0; I < 3; ++I) {
    Record.packFactor[I] = 1;
    if (Factors && Factors->getNumOperands()) {
      std::optional<uint32_t> Factor = getIntOperand(Factors->getOperand(0), I);
      assert(Factor && "The pack factor of a work group isn't a number");
      Record.packFactor[I] = *Factor;
    }
    Record.shadingRate[I] = getNamedInt(M, Rates[I]).value_or(0);
  }
  // The record is added even when the module has no compute entry. The fields that come from the
  // kernel are then zero, except for localLinearId with its 252.
  addRecord(SECT_COMPUTE_STAGE, Record);
}

/// Registers of values that the driver computes for each group.
void ZGPUMachineObjWriter::writeComputeBuiltins() {
  // Uniform registers are numbered after the full ones, so subtracting the number of full
  // registers makes them count from 0. This applies only to the form with meta information.
  const uint32_t FirstUniform = ZGPU::FullRCRegClass.getNumRegs();
  // Bits 0 and 2 are set in any case; the bits for the builtins in use are added to them.
  std::array<uint32_t, 4> Words = {5 | uint32_t(TM.Facts.getBuiltinUseBits())};
  if (Shader.HasMetaInfo)
    Words = {Words[0], getSymbolHWReg("_CL_group_id") - FirstUniform,
             getSymbolHWReg("_CL_local_size") - FirstUniform,
             getSymbolHWReg("_CL_group_offset") - FirstUniform};
  else
    Words = {Words[0], getSymbolHWReg("_CL_divided_group_id"), getSymbolHWReg("_CL_local_size"),
             getSymbolHWReg("_CL_local_offset")};
  addRecord(SECT_COMPUTE_BUILTINS, Words);
}

//===----------------------------------------------------------------------===//
// Fragment shaders
//===----------------------------------------------------------------------===//

/// What is known of the stage when its code is there.
void ZGPUMachineObjWriter::finishPixelStage() {
  using Record = std::array<uint32_t, 12>;
  auto *Stage = findRecord<Record>(SECT_PIXEL_STAGE);
  if (!Stage)
    return;
  // Both refer to words inside the section: word 0 holds the flags and word 1 the number of input
  // components. Changes below add to what the metadata put there.
  enum : uint32_t { UsesLocalMemory = 1 << 0, NeedsFineDerivatives = 1 << 2 };
  uint32_t &Flags = (*Stage)[0], &InputComponents = (*Stage)[1];
  Flags |= (Encoder.Facts.UsesLocalMemory ? UsesLocalMemory : 0) |
           (Encoder.Facts.FineDerivatives ? NeedsFineDerivatives : 0);

  auto *Initial = findRecord<ZGPU_PS_INITIAL_TEXTURE_DATA>(SECT_INITIAL_TEXTURE_DATA);
  const bool IJNotWritten = Initial && Initial->flags & InitialIJNotWritten;
  // Needs the input sections to be complete. The components are added to the existing number, so a
  // second call would count them twice.
  for (SectionType Section : {SECT_INPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS})
    for (const ZGPUObjSymbol &Input : Object.records<ZGPUObjSymbol>(Section)) {
      // The IJ pair is recognised by its place: a special input of two components that begins at
      // component 0 of register 0.
      const bool IsIJ = Section == SECT_SPECIAL_INPUT_SYMBOLS && Input.numComponents == 2 &&
                        !Input.firstRegister && !Input.swizzle[0];
      // Relies on the order of the class codes, where those up to SymbolInHalfGPR stand for
      // general registers. An IJ pair and an input of four components add 6, or 4 if the initial
      // texture data says that IJ isn't written.
      if (Input.registerClass <= SymbolInHalfGPR && !(IsIJ && IJNotWritten))
        InputComponents += Input.numComponents;
    }
}

//===----------------------------------------------------------------------===//
// Mesh pipelines
//===----------------------------------------------------------------------===//

void ZGPUMachineObjWriter::writeMeshRecords() {
  // Appends one record for each node of a list. Lists of attributes may be missing and then add
  // nothing, but a stage's own list, read with OnlyFirst, must have at least one node.
  auto AddAll = [this](SectionType Type, StringRef List, bool OnlyFirst) {
    const NamedMDNode *Nodes = M.getNamedMetadata(List);
    assert((!OnlyFirst || (Nodes && Nodes->getNumOperands())) && "Unexpected metadata operand");
    if (!Nodes)
      return;
    std::vector<uint32_t> Record(getRecordSize(Type) / sizeof(uint32_t));
    for (const MDNode *Node : Nodes->operands()) {
      // The buffer is reused for each node. Clearing it keeps words of the previous node out of a
      // record whose node has fewer.
      std::fill(Record.begin(), Record.end(), 0);
      readMetaWords(getConstantOperand(Node, 0), Record);
      auto *Begin = reinterpret_cast<const uint8_t *>(Record.data());
      std::vector<uint8_t> &Bytes = Object.sections[Type].bytes;
      Bytes.insert(Bytes.end(), Begin, Begin + getRecordSize(Type));
      if (OnlyFirst)
        return;
    }
  };
  // Tested apart from the mesh flag, so a module with just an amplification shader still gets its
  // record before the return below.
  if (M.getModuleFlag(ModuleName::AmplificatilonShader))
    AddAll(SECT_AMPLIFICATION_STAGE, ModuleName::AsMetadata, true);
  if (!M.getModuleFlag(ModuleName::MeshShader))
    return;
  AddAll(SECT_MESH_STAGE, ModuleName::MsMetadata, true);
  AddAll(SECT_MESH_VERTEX_ATTRIBUTES, ModuleName::MsVertAttr, false);
  AddAll(SECT_MESH_PRIMITIVE_ATTRIBUTES, ModuleName::MsPrimAttr, false);
  AddAll(SECT_MESH_PRIMITIVE_ATTRIBUTES_ENABLED, ModuleName::MsPrimAttrEnabled, false);
}

} // namespace zgpu
