//===- Variables.h - What a program takes and gives, by name --------------===//
//
// Asks the compiler, as a driver does, for the variables of each stage and where it put them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TOOL_VARIABLES_H
#define ZCC_TOOL_VARIABLES_H

#include "zcc/Metadata/Records.h"
#include "zcc/Requests.h"
#include "llvm/Support/raw_ostream.h"

namespace zgpu {

class VariableQuestion {
public:
  /// A link fills it in. The object must stay where it is until then.
  zcc::MetadataRequest get() { return {getTree(), &Answer}; }

  /// Prints a line for each variable of a stage. Valid until the next request.
  void print(llvm::raw_ostream &OS, uint32_t Stage) const;

private:
  static const zcc::MetadataDescriptor *getTree();

  void *Answer = nullptr; ///< StageVariables *[], by stage
};

} // namespace zgpu

#endif
