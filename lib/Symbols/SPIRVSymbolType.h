//===- SPIRVSymbolType.h - The symbol type of a SPIR-V type ----------------===//

#ifndef ZCC_SYMBOLS_SPIRVSYMBOLTYPE_H
#define ZCC_SYMBOLS_SPIRVSYMBOLTYPE_H

#include "Symbols/SymbolType.h"
#include "Symbols/TypeManager.h"
#include "llvm/ADT/ArrayRef.h"

namespace zcc {

/// Qualifier is a StorageQualifier, Precision a Precision. DefaultPrecision 0 means the same as
/// Precision. OuterDimensions are those of arrays around the type.
SymbolType makeSymbolTypeFromTypeId(const TypeManager &Types, uint32_t TypeId, unsigned Qualifier,
                                    unsigned Precision, unsigned DefaultPrecision = 0,
                                    llvm::ArrayRef<uint32_t> OuterDimensions = {});

} // namespace zcc

#endif
