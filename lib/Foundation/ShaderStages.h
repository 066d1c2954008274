//===- ShaderStages.h - The stages, by each of their numbers --------------===//
//
// ShaderStages.def tells who counts how.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_SHADERSTAGES_H
#define ZGPU_FOUNDATION_SHADERSTAGES_H

#include <cstdint>

namespace zgpu {

struct ShaderStageRow {
  uint8_t Type, Builder, Stage, Language, GLSL;
  const char *ShortName, *Name;
};

constexpr ShaderStageRow ShaderStageRows[] = {
#define SHADER_STAGE(Id, Type, Builder, Stage, Language, GLSL, ShortName, Name)                    \
  {Type, Builder, Stage, Language, GLSL, ShortName, Name},
#include "Foundation/ShaderStages.def"
};

/// The row whose field has this number, or null: findShaderStage(&ShaderStageRow::Type, 4).
constexpr const ShaderStageRow *findShaderStage(uint8_t ShaderStageRow::*Numbering,
                                                unsigned Number) {
  for (const ShaderStageRow &Row : ShaderStageRows)
    if (Row.*Numbering == Number)
      return &Row;
  return nullptr;
}

} // namespace zgpu

#endif
