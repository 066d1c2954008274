//===- ObjectWriter.h - From a compiled module to its shader object -------===//
//
//   std::string Bytes = ZGPUMachineObjWriter(TM, M, {}).write();
//
// The passes have left machine code in the module's functions, and what else the
// driver must know in the target machine and in the module's metadata:
//
//   ObjectWriter.cpp      order of the work; header; registers of all functions
//   WorkaroundNops.cpp    last changes of the code, for some chips
//   ShaderInfo.cpp        what the shader needs of the hardware
//   Symbols.cpp           inputs, outputs, uniforms
//   Constants.cpp         values and buffers in constant registers
//   ProgramVariables.cpp  a kernel module's variables in memory
//   StageRecords.cpp      what holds for one stage only
//   Usage.cpp             hints that front ends have left in lists
//   InitialTextures.cpp   fetches that start before the shader
//   Kernels.cpp           the kernels with their arguments
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_ENCODING_OBJECT_OBJECTWRITER_H
#define ZGPU_BACKEND_ENCODING_OBJECT_OBJECTWRITER_H

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/MetaWords.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "llvm/ADT/MapVector.h"

namespace zgpu {

struct ObjectRequest {
  llvm::StringRef ModuleName;
  bool WithSourcePositions = false;
};

class ZGPUMachineObjWriter {
public:
  ZGPUMachineObjWriter(const ZGPUTargetMachine &TM, llvm::Module &M, const ObjectRequest &Request);

  /// The stored form of the object. Empty when a function of the module has no machine code.
  std::string write();

private:
  //===--- The module (ObjectWriter.cpp) ----------------------------------===//

  bool collectFunctions();
  void readSubstateList();
  void decidePrivateLayout();
  void chooseFrameRegister();
  void evaluateStackSizes();
  void insertWorkaroundNops();
  void invalidateInstructionCache();
  void stripYieldSaveEnd();
  void encodeFunctions();
  void writeHeader();
  void writeEntryName();
  /// Puts the size of a wave into all moves from this word on.
  void setWaveSize(uint32_t FirstWord, uint32_t EndWord, unsigned Fibers);
  void writeCode();
  void writeStatistics();
  void writeSourceInterleave();
  std::string finish();

  bool isKernelModule() const { return Shader.Mode == KernelMode; }
  bool isKind(ObjectShaderType Type) const { return Shader.Kind == uint32_t(Type); }
  bool isComputeLike() const {
    return isKind(ObjectShaderType::Compute) || isKind(ObjectShaderType::Stage12);
  }
  bool hasMetadata(llvm::StringRef List) const { return M.getNamedMetadata(List); }
  /// The word where a function begins. Its label must exist.
  uint32_t getLabelAddress(llvm::StringRef Name) const;
  /// The register of the global variable that stands for a value of the driver.
  uint32_t getSymbolHWReg(llvm::StringRef Name) const;
  void countSymbol(llvm::StringRef Name);
  /// The function that a compute object is about.
  llvm::Function *getComputeEntry() const;

  //===--- Sections -------------------------------------------------------===//

  template <typename T> void addRecord(SectionType Type, const T &Record) {
    Object.appendRecord(Type, Record);
  }
  template <typename T> T &getRecord(SectionType Type) { return Object.firstRecord<T>(Type); }
  template <typename T> T *findRecord(SectionType Type) {
    llvm::MutableArrayRef<T> Records = Object.records<T>(Type);
    return Records.empty() ? nullptr : Records.begin();
  }
  void setRaw(SectionType Type, uint32_t Count, uint32_t EntrySize, std::vector<uint8_t> Bytes);

  // Constants.cpp, Symbols.cpp
  void writeConstantsAndSymbols();
  void writeConstant(const ZGPUSymbolRegInfo &Symbol);
  void writeConstantBuffer(const ZGPUSymbolRegInfo &Symbol);
  void writeCommandStreamBuffers();
  void addConstantEntries(const ZGPUSymbolRegInfo &Symbol, unsigned Component, unsigned Flags);
  void addGlobalConstant(const llvm::GlobalVariable &G, uint32_t Component);
  void writeGlobalConstants();
  void writeDefaultConstantBuffer();
  void writeMeshVertexSymbols();
  void writeSymbol(const ZGPUSymbolRegInfo &Symbol);
  void writeResource(const ZGPUSymbolRegInfo &Symbol, ZGPUObjSymbol Record);
  ZGPUObjSymbol makeSymbol(const ZGPUSymbolRegInfo &Symbol) const;
  void countSymbolRegister(const ZGPUSymbolRegInfo &Symbol);
  void redirectColorOutputs();
  void writeVMMappings();
  uint32_t getDataFormat(const llvm::Value &V) const;
  uint32_t constantToWord(const llvm::Constant *C) const;

  // ProgramVariables.cpp
  void addProgramVariable(const llvm::GlobalVariable &G, uint32_t Component);
  void writeProgramVariables();

  // StageRecords.cpp
  void writeStageRecords();
  void writeComputeInfo();
  void writeMeshRecords();
  void writeComputeBuiltins();
  void finishPixelStage();

  // Usage.cpp
  void writeUsageSections();
  void writeConstBufferUsage();
  void writeResourceUsage();
  void writeScreenCoordTexUsage();
  void writeMemoryPatternHints();
  void writeStreamOut();
  void writeProfileSections();

  // InitialTextures.cpp
  void startInitialTextures();
  void encodeInitialInstructions();
  void encodeInitialTexture(const llvm::MachineInstr &MI);
  void decideIJWriteDisable();
  void pairInitialTextures();

  // ShaderInfo.cpp
  void writeShaderInfo();
  void writeStageFlags();
  void writeWaves(ZGPUShaderInfo &Info, unsigned Footprint);
  void writeBranchDistances(ZGPUShaderInfo &Info, unsigned Footprint);
  uint32_t getShaderFlags();
  uint32_t computePerfHintMask(unsigned Footprint) const;
  uint32_t getConstantRamMode(uint32_t NumRegisters) const;

  // Kernels.cpp
  void writeKernelRecords();
  void appendKernel(std::vector<uint8_t> &Section, llvm::Function &Kernel);
  void appendArgument(std::vector<uint8_t> &Section, llvm::Function &Kernel, unsigned Number,
                      llvm::ArrayRef<uint32_t> Slots);
  void updateKernelWaves(const llvm::Function &F, unsigned FullRegs, unsigned HalfRegs,
                         std::pair<uint32_t, uint32_t> ALUWork);
  void setKernelWaves(ZGPUObjKernelSymbol &K, const llvm::Function &F);
  uint32_t limitKernelWaves(ZGPUObjKernelSymbol &K, const llvm::Function &F, uint32_t NetFootPrint,
                            unsigned Mode) const;
  void finishKernelRecords();
  template <typename FunctionT> void forEachKernel(FunctionT Visit);

  const ZGPUTargetMachine &TM;
  llvm::Module &M;
  ObjectRequest Request;
  EncodedShader Shader;
  bool HasExtendedMetaInfo = false;
  ZGPUMachineEncoder Encoder;
  ShaderObject Object;

  /// In the order in which their code stands: the yield handlers, then the others.
  std::vector<llvm::MachineFunction *> Functions;
  uint32_t YieldStackBytes = 0; ///< the largest frame that a yield has to save
  std::vector<SubstateRecord> SubstateRecords;
  /// Functions that aren't kernels and ask how large a wave is.
  std::vector<const llvm::Function *> WaveSizeReaders;
  llvm::DenseMap<const llvm::Function *, uint32_t> KernelEnds; ///< one more than the last word
  llvm::MapVector<const llvm::GlobalVariable *, uint32_t> ProgramVariables; ///< address registers
  struct GlobalConstant {
    const llvm::GlobalVariable *Variable;
    uint32_t Component;
  };
  std::vector<GlobalConstant> GlobalConstants;
  /// Places of colour outputs that pass through another output, in SECT_OUTPUT_SYMBOLS.
  std::vector<unsigned> RedirectedOutputs;
  std::vector<ZGPUObjSymbol> ColorSources;
  bool IsPackedInterface = false; ///< varyings keep their components' places
};

} // namespace zgpu

#endif
