//===- SystemValues.h - Where a shader has its variables ------------------===//
//
// A variable of the current shader object is a ZGPUObjSymbol. Those that the hardware gives or
// takes are found by their semantic:
//
//   SystemValues Values(F.Context);
//   if (auto Id = Values.find(Semantic::VertexId, {SECT_INPUT_SYMBOLS}))
//     Record.vertexIDRegID = Values.getFullRegister(*Id);
//   return Values.getResult();
//
// After a failure nothing more is found, and the result says what went wrong.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_RECORDS_SYSTEMVALUES_H
#define ZCC_METADATA_RECORDS_SYSTEMVALUES_H

#include "Metadata/MetadataContext.h"
#include "ShaderObject/StageRecords.h"
#include <initializer_list>
#include <optional>
#include <vector>

namespace zcc {

constexpr uint32_t NoRegister = ~0u;

/// Where a symbol lies among the varyings.
uint32_t getVirtualRegister(const zgpu::ZGPUObjSymbol &Symbol);
uint32_t getVirtualRegisterAndComponent(const zgpu::ZGPUObjSymbol &Symbol);
/// The linker's own place, when it has chosen one.
uint32_t getVPCIndex(const zgpu::ZGPUObjSymbol &Symbol);
/// The same for the first component of the vector that the symbol is a part of.
uint32_t getVPCIndexOfX(const zgpu::ZGPUObjSymbol &Symbol);
/// The register of the symbol, or of the vector's first component.
uint32_t getPhysicalRegister(const zgpu::ZGPUObjSymbol &Symbol, bool OfX);
uint32_t countUnusedLowComponents(uint32_t Mask);

class SystemValues {
public:
  explicit SystemValues(MetadataContext &Context) : Context(Context) {}

  using Symbols = std::vector<zgpu::ZGPUObjSymbol>;
  using Sections = std::initializer_list<zgpu::SectionType>;

  /// Only outputs of this stream. Only geometry shaders have others than 0.
  std::optional<uint32_t> Stream;

  /// All symbols of a section with one of these semantics.
  Symbols findAll(std::initializer_list<uint32_t> Semantics, zgpu::SectionType Section);

  /// The one symbol with this semantic, out of the first section that has it.
  std::optional<zgpu::ZGPUObjSymbol> find(uint32_t Semantic, Sections In);

  /// The register of the vector's first component. A symbol of the other precision is a failure.
  uint32_t getFullRegister(const zgpu::ZGPUObjSymbol &Symbol, bool OfX = true);
  uint32_t getHalfRegister(const zgpu::ZGPUObjSymbol &Symbol, bool OfX = true);

  bool failed() const { return MetadataResult::failed(Result); }
  uint32_t getResult() const { return Result; }
  void fail(const char *Message, uint32_t With = MetadataResult::Reported);
  void add(uint32_t Other) { Result |= Other; }

private:
  uint32_t getRegister(const zgpu::ZGPUObjSymbol &Symbol, bool OfX, bool WantsHalf);

  MetadataContext &Context;
  uint32_t Result = MetadataResult::Success;
};

} // namespace zcc

#endif
