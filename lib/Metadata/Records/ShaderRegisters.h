//===- ShaderRegisters.h - Facts that several records tell ----------------===//

#ifndef ZCC_METADATA_RECORDS_SHADERREGISTERS_H
#define ZCC_METADATA_RECORDS_SHADERREGISTERS_H

#include "Metadata/Records/Filling.h"
#include "ShaderObject/Records.h"

namespace zcc {

/// Registers of one component that each fiber needs.
struct RegisterCounts {
  uint32_t Full, Half;
};
RegisterCounts getRegisterCounts(const zgpu::ZGPUShaderInfo &Info);

/// The slot of the object that says which constants the current one gets.
uint32_t getSlotWithConstants(const MetadataContext &Context);

/// What the driver copies into constant registers for a range of a buffer.
metadata::PAVONA_CBCACHE_ENTRY makeCacheEntry(const zgpu::ConstBufferDescriptor &From);

/// Mask lies in the record that F fills.
uint32_t fillBitmask(Filling &F, llvm::ArrayRef<uint32_t> Words, metadata::BITMASK &Mask);

/// Copies each element of a section into a structure of the same words.
template <typename T, typename Number>
uint32_t copySection(Filling &F, zgpu::SectionType Type, Number &Count, const T *&Field) {
  ObjectSection Section;
  if (uint32_t Failure = F.Context.getSection(Type, Section))
    return Failure;
  Count = Section.size();
  return F.fillArray(Count, Field, [&Section](T &Element, uint64_t I, Filling &) {
    Element = Section.get<T>(I);
    return uint32_t(MetadataResult::Success);
  });
}

} // namespace zcc

#endif
