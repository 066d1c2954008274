//===- SymbolTables.h - A stage's table from its making to its end --------===//
//
// Front ends make the table, later steps change the module, and the table has to
// follow: variables disappear, are cut in two, or come in by the compiler's hand.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_SYMBOLTABLES_H
#define ZCC_SYMBOLS_SYMBOLTABLES_H

#include "Symbols/CapturedVaryings.h"

namespace llvm {
class GlobalVariable;
class LLVMContext;
class Module;
class Type;
} // namespace llvm

namespace zcc {

class ModuleUpdaterHelper;

/// Sets of kinds have a bit for each: `kindBit(SymbolKind::Input)`.
constexpr uint32_t kindBit(uint32_t Kind) { return 1u << Kind; }
constexpr uint32_t AllSymbolKinds = (1u << NumSymbolKinds) - 1;

/// Frees the records of the kinds in the set, with all they own.
void freeStageSymbolTables(StageSymbolTable &Table, uint32_t Kinds = AllSymbolKinds);
/// Copies records with all they own. The destination's lists must be empty. Members of the copied
/// blocks point to the copies.
void copyStageSymbolTables(StageSymbolTable &To, const StageSymbolTable &From, uint32_t Kinds);

/// A list must have room for what the linker adds: all named constants, their block, gl_Position.
uint32_t getSymbolCapacity(uint32_t Kind, uint32_t Count, bool HasNamedConstants);
/// Zeroed records for a list. Capacity 0 gives null.
GL_SYMBOL *allocateSymbols(uint32_t Capacity);
/// Null for an empty text.
char *duplicateString(llvm::StringRef Text);

/// The record of a value that the driver gives, made with its block when it isn't there yet.
GL_SYMBOL *getOrCreateNamedConstantRecord(StageSymbolTable &Table, uint32_t Number, uint32_t Type,
                                          llvm::ArrayRef<uint32_t> Dimensions = {});

/// Drops the records of variables that M no longer has. KeepSpecial keeps the copies of position
/// and point size. Captures follow their records.
void updateSymbolUsageFromModule(const llvm::Module &M, StageSymbolTable &Table, uint32_t Kind,
                                 bool KeepSpecial, CaptureMap *Captures);
/// Records stay, but lose the marks of use when their variable is gone or unused.
void clearUnusedSymbolFlags(const llvm::Module &M, StageSymbolTable &Table, uint32_t Kind);
/// Removes the records with RecordFlag::MarkedForRemoval and the accesses to their variables.
void removeMarkedSymbols(StageSymbolTable &Table, uint32_t Kind, ModuleUpdaterHelper &Updater);
/// Keeps the records for which Keep is true, in their order. The others lie behind the new end
/// until the table is freed. Members of blocks, and Captures, follow the records that move.
void keepSymbols(StageSymbolTable &Table, uint32_t Kind,
                 llvm::function_ref<bool(const GL_SYMBOL &)> Keep, CaptureMap *Captures = nullptr);

/// Begins the record of a built-in: of a member of the per-vertex block, or of a plain variable.
void initBuiltInRecord(GL_SYMBOL &Symbol, bool IsPlain);

/// The type that holds a variable of a driver type.
llvm::Type *getLLVMTypeForSymbolType(llvm::LLVMContext &Context, uint32_t Type,
                                     llvm::ArrayRef<uint32_t> Dimensions = {});

} // namespace zcc

#endif
