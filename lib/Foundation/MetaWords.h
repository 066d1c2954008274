//===- MetaWords.h - Records of numbers in a module -----------------------===//
//
// Front ends hand the back end many small records of 32-bit words: as the value
// of a global variable (`__tessaly_DXMetaInfo`) or as the operand of a node in a
// named list (`zgpu.ms.metadata`).
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_METAWORDS_H
#define ZGPU_FOUNDATION_METAWORDS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <cstring>
#include <optional>
#include <type_traits>

namespace llvm {
class Constant;
class GlobalVariable;
class MDNode;
class Module;
} // namespace llvm

namespace zgpu {

/// Fills Record from a constant. Words that the constant doesn't have keep their values. Returns
/// whether it was plain data: a vector of constants that LLVM doesn't keep as data is read too, but
/// gives false.
bool readMetaWords(const llvm::Constant *C, llvm::MutableArrayRef<uint32_t> Record);

/// The same for a record with named fields.
template <typename T> bool readMetaRecord(const llvm::Constant *C, T &Record) {
  static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % sizeof(uint32_t) == 0);
  return readMetaWords(C, {reinterpret_cast<uint32_t *>(&Record), sizeof(T) / sizeof(uint32_t)});
}

/// The words of a record with named fields, for a constant that is made of them.
template <typename T> llvm::ArrayRef<uint32_t> getMetaWords(const T &Record) {
  static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % sizeof(uint32_t) == 0);
  return {reinterpret_cast<const uint32_t *>(&Record), sizeof(T) / sizeof(uint32_t)};
}

/// The value of a global variable of this name; null when there is none.
const llvm::Constant *getGlobalInitializer(const llvm::Module &M, llvm::StringRef Name);

/// Operand I of a node as a constant, or null.
const llvm::Constant *getConstantOperand(const llvm::MDNode *Node, unsigned I);
/// The variable that a node is about, its first operand; null when an optimiser has removed it.
llvm::GlobalVariable *getListedVariable(const llvm::MDNode *Node);
/// Is one of a list's nodes about the variable? Null is in no list.
bool isListed(const llvm::Module &M, llvm::StringRef List, const llvm::GlobalVariable *Variable);
/// Operand I of a node as a number; nothing when it is none.
std::optional<uint32_t> getIntOperand(const llvm::MDNode *Node, unsigned I);
/// The first number of the first node in a named list.
std::optional<uint32_t> getNamedInt(const llvm::Module &M, llvm::StringRef List);
/// Makes the list hold this number and nothing else.
void setNamedInt(llvm::Module &M, llvm::StringRef List, uint32_t Value);
/// Adds a node with this number to the list.
void addNamedInt(llvm::Module &M, llvm::StringRef List, uint32_t Value);
/// Adds a node that holds one vector.
void addNamedWords(llvm::Module &M, llvm::StringRef List, llvm::ArrayRef<uint32_t> Words);
/// The sum of the first numbers of all nodes in a named list.
uint32_t sumNamedInts(const llvm::Module &M, llvm::StringRef List);

} // namespace zgpu

#endif
