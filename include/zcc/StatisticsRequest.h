//===- StatisticsRequest.h - Statistics of a shader, for its author -------===//
//
// A request whose first tag is `FilterStats` compiles nothing. It takes the statistics that a
// program came with (`SHADER_STATS`) and gives back the few figures that are of use outside:
//
//   StatisticsText All = {Size, Text}, Figures = {};
//   {FilterStats, 0, 1}, {FilterStatsSrc, 0, &All}, {FilterStatsDst, 0, &Figures}
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_STATISTICSREQUEST_H
#define ZCC_STATISTICSREQUEST_H

#include <cstdint>

namespace zcc {

/// A line of names and one of values, with commas. The answer has a NUL behind it, which the size
/// counts, and lies in memory from AllocateShaderMemoryCallback.
struct StatisticsText {
  uint64_t size;
  char *text;
};

} // namespace zcc

#endif
