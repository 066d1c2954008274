//===- ShaderMetaInfo.h - Which slots a stage uses ------------------------===//
//
// `__tessaly_DXMetaInfo` is a record of 48 words that every stage carries. Front
// ends write it, the linker adds what it has bound where, and the back end copies
// it into the shader object, from where the driver reads it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_SHADERMETAINFO_H
#define ZCC_SYMBOLS_SHADERMETAINFO_H

#include "Foundation/StageRecords.h"
#include "Symbols/DriverSymbols.h"

namespace llvm {
class GlobalVariable;
class MDNode;
class Module;
class Type;
} // namespace llvm

namespace zcc {

using zgpu::StageSummary;

/// The module's record; null when it has none.
llvm::GlobalVariable *findDXMetaInfo(llvm::Module &M);
const llvm::GlobalVariable *findDXMetaInfo(const llvm::Module &M);
/// Global can be null or without a value: then all words are 0.
StageSummary readDXMetaInfoGlobal(const llvm::GlobalVariable *Global);
void writeDXMetaInfoGlobal(llvm::GlobalVariable &Global, const StageSummary &Info);

/// Says which stage of the pipeline the module is, in place of what it said before.
void setModuleShaderStage(llvm::Module &M, uint32_t Stage);

class DescriptorBindings;

/// Adds the slots of a stage's images, storage buffers, textures and samplers to its record.
void collectDXResourceUsage(llvm::Module &M, const StageSymbolTable &Symbols,
                            const DescriptorBindings *Bindings = nullptr);

/// Kinds of slots that a pipeline layout gives.
namespace HwSlotType {
enum : uint32_t {
  Texture = 0,
  Sampler = 1,
  ConstantBuffer = 2,
  UAV = 3,
  InlineUniformBlock = 6,
  AccelerationStructure = 10,
  SharedConstants = 11,
  SharedConstantsAlternate = 12,
  Combined = 15,
  Mutable = 16
};
}
void setHwSlot(GL_SYMBOL &Symbol, uint32_t SlotType, uint32_t Slot);

/// Words of a node in `zrodeza_cb_locations` that the linker changes.
struct CBLocationUpdate {
  int32_t Slot = -1; ///< -1: as it is
  uint32_t BindlessIndex = 0, InlineForm = 0, DescriptorStride = 0;
  bool HasDynamicOffset = false;
  uint32_t DynamicOffset = 0, LastDynamicOffset = 0;
};
/// Returns the node that stands in the list afterwards.
llvm::MDNode *updateCBLocationNode(llvm::Module &M, llvm::MDNode *Node, llvm::StringRef GlobalName,
                                   const CBLocationUpdate &Update);

/// The format of a buffer that is read as an image: four words at once when its type has such
/// vectors.
uint32_t selectImageFormatForType(const llvm::Type *T);

} // namespace zcc

#endif
