//===- MetadataCheck.h - Is the module's metadata as we read it? ----------===//

#ifndef ZGPU_BACKEND_CODEGEN_METADATACHECK_H
#define ZGPU_BACKEND_CODEGEN_METADATACHECK_H

#include <string>

namespace llvm {
class Module;
}

namespace zgpu {

/// What is wrong with the first list or mark that the code generator couldn't read, or an empty
/// text.
std::string findMetadataProblem(const llvm::Module &M);

} // namespace zgpu

#endif
