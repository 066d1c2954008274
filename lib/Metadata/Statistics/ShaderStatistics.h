//===- ShaderStatistics.h - How much work a shader is ---------------------===//
//
// Counts a shader's instructions by what they do, and says what it needs: registers, constants,
// waves. The record goes to drivers as it is, and as two lines of text with commas.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_STATISTICS_SHADERSTATISTICS_H
#define ZCC_METADATA_STATISTICS_SHADERSTATISTICS_H

#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <cstdint>

namespace zcc {

class MetadataContext;

#pragma pack(push, 2)
struct ShaderStatistics {
#define STATISTIC(Name, Text, Type, Initial, Column) Type Name = Initial;
#include "Metadata/Statistics/ShaderStatistics.def"
};
#pragma pack(pop)
static_assert(sizeof(ShaderStatistics) == 884 * sizeof(uint32_t) + sizeof(uint16_t));

/// Measures the context's current object. After a failure Statistics is as it was.
uint32_t collectShaderStatistics(MetadataContext &Context, ShaderStatistics *Statistics);

/// The two lines of text. Bit 0 of Flags asks for the line break.
void writeShaderStatsCsvHeader(llvm::raw_ostream &OS, uint32_t Flags);
void writeShaderStatsCsvRow(const ShaderStatistics &Statistics, llvm::raw_ostream &OS,
                            llvm::StringRef Name, uint32_t Flags);

/// The same for people: a line for each counter that isn't 0.
void printShaderStatisticsReport(const ShaderStatistics &Statistics, llvm::raw_ostream &OS);

} // namespace zcc

#endif
