//===- RTCodeGenHelper.h - Calls of the functions for rays ----------------===//
//
// A shader with rays calls functions of a library. Here they are found by their names, declared in
// the shader's module and called; at its end the bodies are copied:
//
//   Rays.setInsertPoint(Block);
//   Value *More = Rays.createRayQueryProceed(Query);
//   ...
//   Rays.linkImportedFunctions();
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_RAYS_RTCODEGENHELPER_H
#define ZCC_FRONTEND_RAYS_RTCODEGENHELPER_H

#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include <memory>
#include <string>

namespace zcc {

struct CompileData;

class RTCodeGenHelper {
public:
  /// Both must outlive the object.
  RTCodeGenHelper(llvm::Module &ShaderModule, const CompileData &Data);
  ~RTCodeGenHelper();

  // Which of the library's functions serve a ray query. See runtime/raytracing.cl.
  bool UseRestartTraceVariant = false;
  bool UseTTUVariant = false;
  /// Structures are found by descriptors in memory.
  bool UseIndirectASharp = false;
  /// In place of the library that the driver or the compiler has.
  llvm::ArrayRef<uint8_t> LibraryData;
  /// Functions that are declared, but get no body.
  llvm::SmallVector<std::string, 8> DeclarationOnlyNames;

  /// Where the operations below put their instructions: at the end of a block, or before one.
  void setInsertPoint(llvm::BasicBlock *Block, llvm::DebugLoc Scope = {});
  void setInsertPoint(llvm::Instruction *Before);

  //===--- The library ------------------------------------------------------===//

  void loadLibraryModule(llvm::ArrayRef<uint8_t> Bytes);
  /// Reads the library when that hasn't happened yet. Null when it has no such function.
  llvm::Function *findLibraryFunction(llvm::StringRef Name);
  std::string getVariantName(llvm::StringRef Name) const;
  /// The shader's declaration of a library function, which will get a body.
  llvm::Function *importFunction(llvm::StringRef Name, llvm::Function **LibraryFunction = nullptr);
  llvm::CallInst *createCall(llvm::Function *Callee, llvm::ArrayRef<llvm::Value *> Arguments);
  /// Gives all imported functions their bodies.
  void linkImportedFunctions();

  //===--- Ray queries ------------------------------------------------------===//

  /// What a shader keeps of a query. Null when the library has none.
  llvm::Type *getRayQueryType();
  /// A question or command. Operand may be null.
  llvm::CallInst *createRayQueryCall(llvm::StringRef Name, llvm::Value *Query,
                                     llvm::Value *Operand = nullptr);
  llvm::CallInst *createRayQueryProceed(llvm::Value *Query);
  llvm::CallInst *createRayQueryTerminate(llvm::Value *Query);
  llvm::Function *getRayQueryInitialize();

  //===--- Acceleration structures ------------------------------------------===//

  struct ResolvedStructure {
    llvm::Value *word0, *word1;
    llvm::Value *root;      ///< of the top tree: its address in two words
    llvm::Value *structure; ///< the address of the structure or of its descriptor
    llvm::Value *isAddress; ///< the structure has one
  };
  /// Takes a handle: two words, and 1 when these are an address. Otherwise they are descriptor set
  /// and slot. Ends the insertion block and returns the one to go on in.
  llvm::BasicBlock *resolveAccelStruct(ResolvedStructure &Result, llvm::Value *Word0,
                                       llvm::Value *Word1, llvm::Value *Word2,
                                       llvm::Value *Override = nullptr);

  /// The accesses to single structures in and below an address into an array of them.
  static void collectAccelStructGeps(llvm::User *Use,
                                     llvm::SmallVectorImpl<llvm::GetElementPtrInst *> &Geps);
  /// The same element of an array at address 0, whose elements have 4 bytes.
  static llvm::Value *createAccelStructIndexGep(llvm::GetElementPtrInst *Gep);

private:
  llvm::CallInst *callQueryFunction(llvm::StringRef Name, llvm::ArrayRef<llvm::Value *> Arguments,
                                    const char *Missing);

  llvm::Module &ShaderModule;
  const CompileData &Data;
  llvm::IRBuilder<> Builder;
  std::unique_ptr<llvm::Module> MFF; ///< the library
  llvm::SmallSetVector<llvm::Function *, 16> ImportedFunctions;
};

} // namespace zcc

#endif
