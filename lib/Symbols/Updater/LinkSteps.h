//===- LinkSteps.h - What a link changes in the module of a stage ---------===//
//
// Single steps, each of which leaves a complete module. The linker knows their order.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_UPDATER_LINKSTEPS_H
#define ZCC_SYMBOLS_UPDATER_LINKSTEPS_H

#include "Request/ElementLists.h"
#include "Symbols/CapturedVaryings.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include <map>
#include <optional>
#include <set>

namespace zcc {

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

/// The resources that the pipeline layout gives to one stage.
class DescriptorBindings {
public:
  DescriptorBindings(llvm::ArrayRef<BindGroupElement> Layout, uint32_t Stage);

  /// In the order of the layout. A sampler with a texture has two entries or more.
  llvm::ArrayRef<const BindGroupElement *> find(uint32_t Set, uint32_t Binding) const;
  /// Slots of a buffer, and of those behind it in an array: only the first one has a record.
  uint32_t countSlots(const GL_SYMBOL &Buffer, uint32_t Slot) const;

private:
  llvm::DenseMap<std::pair<uint32_t, uint32_t>, llvm::SmallVector<const BindGroupElement *, 2>>
      Entries;
};

/// What the images of a sampler hold: codes of the driver.
struct ColorSpaceTransform {
  uint32_t Model, Encoding, BitDepth;
};

/// What the pipeline layout says of a sampler beside its place.
struct SamplerLayout {
  uint32_t DescriptorSet = 0;
  llvm::ArrayRef<ColorSpaceTransform> ColorSpaces; ///< one for each element, or none
  bool IsSubsampled = false; ///< the tables of its tiles are named constants, or else...
  std::optional<uint32_t> ConstantBuffer; ///< ...in this slot, or behind this descriptor
};

struct ResourceLayout {
  ResourceLayout(llvm::ArrayRef<BindGroupElement> Layout, uint32_t Stage)
      : Bindings(Layout, Stage) {}
  const SamplerLayout *findSampler(const GL_SYMBOL &Symbol) const {
    auto Found = Samplers.find(&Symbol);
    return Found == Samplers.end() ? nullptr : &Found->second;
  }

  DescriptorBindings Bindings;
  std::map<const GL_SYMBOL *, SamplerLayout> Samplers;
  /// Those with a constant buffer.
  llvm::DenseMap<const llvm::CallInst *, const SamplerLayout *> SubsampledSamples;
};

/// What an instruction does with a resource.
enum class ResourceAccess : uint32_t { Query, Read, ReadWrite };

/// Marks Access with the descriptors that it may touch. Without an index these are all elements.
void setDescriptorResourceUsage(const ModuleUpdaterHelper &Updater, llvm::CallInst &Access,
                                const BindGroupElement &Entry, std::optional<uint32_t> Distance,
                                ResourceAccess Kind, const llvm::GlobalVariable &Global);
/// What a descriptor holds whose type the application chooses late.
uint32_t getMutableResourceSlotType(const llvm::GlobalVariable &Global);

/// Textures with the samplers that the shader reads them through. A fetch needs no sampler.
struct SampledTexture {
  const llvm::GlobalVariable *Texture, *Sampler;
  bool IsProcessed; ///< in blocks, not sampled at a place
};
llvm::SmallVector<SampledTexture, 8> collectSampledTextures(const llvm::Module &M);

/// A member of a structure, and where it lies in the array of the structure's samplers.
struct NestedSampler {
  GL_SYMBOL *Symbol;
  uint32_t Element;
};
/// How many slots a sampler needs. For a structure these are the members that the stage reads.
uint32_t countReadSamplers(const llvm::Module &M, const StageSymbolTable &Symbols,
                           const GL_SYMBOL &Sampler);
/// Leaves only those in Array, and returns them. Of other samplers it returns none.
llvm::SmallVector<NestedSampler, 8>
dropUnreadSamplers(llvm::Module &M, const StageSymbolTable &Symbols, GL_SYMBOL &Array);

/// Marks the samples whose slots Query asks for, or the accesses to an image.
void attachQueryResourceUsage(const ModuleUpdaterHelper &Updater,
                              const DescriptorBindings &Bindings, llvm::CallInst &Query,
                              const GL_SYMBOL &Symbol, bool IsImage,
                              const llvm::GlobalVariable &Global);
/// Marks the accesses to images. Their arrays must be gone by then.
void attachImageAccessResourceUsage(const ModuleUpdaterHelper &Updater,
                                    const DescriptorBindings &Bindings);

/// Each access to an image learns the image's descriptor set.
void setImageDescriptorSets(llvm::Module &M, llvm::ArrayRef<GL_SYMBOL> Images);
/// Gives every element of an array a variable of its own.
void unrollImageArrays(const ModuleUpdaterHelper &Updater, llvm::ArrayRef<GL_SYMBOL> Images);
/// What the shader writes to this image is packed into its format.
void setImageStoreAttributeFlag(const llvm::Module &M, const GL_SYMBOL &Image);

/// Makes RGB of what a sample of a video image gives.
void applyColorSpaceConversion(ModuleUpdaterHelper &Updater, llvm::CallInst &Sample,
                               const ColorSpaceTransform &Transform);
/// Moves the coordinates of samples to where the tiles of foveated textures are stored. Returns
/// whether there were any.
bool remapSubsampledTextureCoordinates(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols,
                                       const ResourceLayout &Layout);

/// Some variables only stand for a resource that isn't there. Reading one gives zeros.
void removeDummyResourceAccesses(llvm::Module &M);

/// What a stage does with a buffer or image.
struct BufferUse {
  bool IsRead = false, IsWritten = false;
};
/// Buffers that aren't here may be read and written.
using BufferUses = llvm::DenseMap<const llvm::GlobalVariable *, BufferUse>;
BufferUses collectBufferUses(const llvm::Module &M);
/// The same of an image that isn't an array.
BufferUse getImageUse(const llvm::GlobalVariable &Image);

/// Resources by name, or by descriptor set and binding: the set is in the upper half.
template <typename Key> struct ReadOnlySets { std::set<Key> readOnly, written; };
using BindingKeys = llvm::DenseMap<const llvm::GlobalVariable *, uint64_t>;
/// Each is called for every stage of a program, with the same sets. The second also lists coherent
/// buffers that the stage both reads and writes.
void classifyReadOnlyBuffers(ModuleUpdaterHelper &Updater, ReadOnlySets<std::string> &Sets);
void classifyReadOnlyBuffersByBinding(ModuleUpdaterHelper &Updater, ReadOnlySets<uint64_t> &Sets,
                                      const BindingKeys &Keys);
void classifyReadOnlyImages(const llvm::Module &M, ReadOnlySets<uint64_t> &Sets,
                            const BindingKeys &Keys);

//===----------------------------------------------------------------------===//
// Several views, and layers of the framebuffer
//===----------------------------------------------------------------------===//

/// Constants that differ between the views are read at the view's place.
void indexPerViewArrays(ModuleUpdaterHelper &Updater);
/// Draws nothing for views that aren't in the mask.
void maskPositionByViewMask(ModuleUpdaterHelper &Updater, uint32_t ViewMask);
/// Keeps the view's number in its register up to the end of the stage.
llvm::Value *createViewIndexRead(ModuleUpdaterHelper &Updater);
/// The view's number as a constant that the driver sets.
llvm::GlobalVariable *getOrCreateViewIdConstant(llvm::Module &M);
/// Reads the view's number from where the stage before has put it. Slot counts components.
void bindViewIndexInputSlot(ModuleUpdaterHelper &Updater, uint32_t Slot);

/// Reads of the framebuffer.
llvm::SmallVector<llvm::CallInst *, 4> collectFramebufferFetchSamples(llvm::Module &M);
/// They read the layer of the view, or the one that the triangle is drawn to.
void patchFramebufferFetchWithViewId(ModuleUpdaterHelper &Updater,
                                     llvm::ArrayRef<llvm::CallInst *> Samples);
void patchFramebufferFetchWithLayer(ModuleUpdaterHelper &Updater,
                                    llvm::ArrayRef<llvm::CallInst *> Samples);
bool writesLayerOutput(const llvm::Module &M);

//===----------------------------------------------------------------------===//
// Inputs and outputs
//===----------------------------------------------------------------------===//

/// An input that is the same for the whole primitive is read from memory. Offset is in bytes.
void replaceGetRegInterpolation(ModuleUpdaterHelper &Updater, llvm::GlobalVariable &Input,
                                uint32_t Offset);
/// Reads of an input at a vertex of the triangle. ApplicationVertexCount is 0 when the application
/// chooses late how many vertices its primitives have.
void lowerAttributeAtVertex(ModuleUpdaterHelper &Updater, const ModuleUpdaterHelper *Previous,
                            StageSymbolTable &Symbols, uint32_t ApplicationVertexCount);
/// Outputs in half precision whose colour is computed with floats take it without a conversion.
/// When the shader's language HasOwnHalves, it may ask for the rounding, and only what carries the
/// mark of medium precision goes.
void widenConvertedOutputs(ModuleUpdaterHelper &Updater, bool HasOwnHalves);
/// A lone output that is a constant in half precision becomes one of floats, without a conversion.
void widenSingleHalfOutput(ModuleUpdaterHelper &Updater);
/// Lists the colours of a shader that writes nothing but constants.
void recordConstantColorOutputs(llvm::Module &M);
/// Writes the colour (r, g, b, a) of the first output as (g, b, r, a).
void swizzleColorOutput(llvm::Module &M, const StageSymbolTable &Symbols);
/// An input that the stage before doesn't write reads as 0, and goes.
void removeUnwrittenBuiltinInput(ModuleUpdaterHelper &Updater, llvm::StringRef Name);
/// Some chips need a shader that reads the sample mask.
void addDummySampleMaskInput(ModuleUpdaterHelper &Updater);

//===----------------------------------------------------------------------===//
// Variants for the binning pass. All return whether there was something to remove.
//===----------------------------------------------------------------------===//

struct StageSize {
  uint32_t inputLocations, outputLocations, builtInOutputs;
};
/// Would the variant be no cheaper than the shader itself? Tiny shaders aren't worth a look, unless
/// AlwaysLook is set.
bool isRenderSameAsBinning(ModuleUpdaterHelper &Updater, const CaptureMap *Captures,
                           const StageSize &Size, bool AlwaysLook = false);
/// Of the last stage before the triangles: what isn't the position and isn't captured. Without
/// Erase the module stays as it is.
bool stripNonPositionOutputs(ModuleUpdaterHelper &Updater, const CaptureMap *Captures, bool Erase);
/// Of a stage before tessellation: what the variant of the next stage doesn't read.
bool stripOutputsUnreadByTCS(ModuleUpdaterHelper &Updater, const ModuleUpdaterHelper &Next);
bool stripOutputsUnreadByTES(ModuleUpdaterHelper &Updater, const ModuleUpdaterHelper &Next);
/// Moves position and point size behind the outputs that are left.
void relocateBuiltInOutputs(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols);

//===----------------------------------------------------------------------===//
// Before code is generated
//===----------------------------------------------------------------------===//

/// Gives each access to a buffer a constant descriptor set. When there was one without, a warning
/// is appended to InfoText and the result is true.
bool expandVariableDescriptorAccesses(llvm::Module &M, std::string &InfoText);

} // namespace zcc

#endif
