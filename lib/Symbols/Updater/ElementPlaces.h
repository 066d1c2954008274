//===- ElementPlaces.h - Arrays that share locations, in memory ----------===//
//
// Between two stages an array lies in one piece. Others can share its locations and have another
// length, as `vec2 a[2]` and `vec2 b[3]` at the components 0 and 2 of location 1. They would
// overlap, so each element of all arrays then goes to the place of its own location. Both stages
// carry a mark that says so.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_UPDATER_ELEMENTPLACES_H
#define ZCC_SYMBOLS_UPDATER_ELEMENTPLACES_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/IR/Module.h"

namespace zcc {

/// Larger elements have two locations, and stay in one piece.
constexpr uint32_t MostBytesOfElementsApart = 16;

/// Whether varyings of this kind would overlap if each array lay in one piece.
bool doArraysOverlap(llvm::ArrayRef<GL_SYMBOL *> Symbols, uint32_t ShaderStage, uint32_t Kind,
                     const llvm::Module &M, bool IsVulkan);

void moveElementsApart(llvm::Module &M, bool IsOutput);
bool hasElementsApart(const llvm::Module &M, bool IsOutput);

} // namespace zcc

#endif
