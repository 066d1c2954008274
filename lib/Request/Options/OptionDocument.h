//===- OptionDocument.h - Options of a request as text --------------------===//
//
//   OptLevel=2 EnableUGPR <CompilerStageOptionList stage=4> ShaderName=fog
//   </CompilerStageOptionList>
//
// Each word does what the same entry of a list would do. Structured options are elements.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_OPTIONS_OPTIONDOCUMENT_H
#define ZCC_REQUEST_OPTIONS_OPTIONDOCUMENT_H

#include "Request/CompileData.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

namespace zcc {

/// Elements are noted, not copied: the text must stay as it is until the request ends.
uint32_t readOptionDocument(CompileData &Data, llvm::StringRef Text);
uint32_t readCompileOptionStringList(CompileData &Data, llvm::ArrayRef<const char *> Texts);

/// Notes the text of a structured option. Other names are passed over.
void storeStructuredOptionText(CompileData &Data, llvm::StringRef Name, llvm::StringRef Element);

} // namespace zcc

#endif
