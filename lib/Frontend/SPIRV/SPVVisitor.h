//===- SPVVisitor.h - Who the decoder hands the instructions to ------------===//
//
// A handler gets the words behind an instruction's first one. An index past their
// end fails a check, and the decoder names the instruction. False ends the decoding
// as failed.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_SPVVISITOR_H
#define ZCC_FRONTEND_SPIRV_SPVVISITOR_H

#include "Frontend/SPIRV/Enumerants.h"
#include "Frontend/SPIRV/ModuleReach.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/DenseMap.h"
#include <cassert>
#include <cstring>

namespace llvm {
class Module;
}

namespace zcc {

using SPVWords = llvm::ArrayRef<uint32_t>;

/// The text that begins with the first word. It must end within the words.
inline const char *readText(SPVWords Words) {
  const auto *Text = reinterpret_cast<const char *>(Words.data());
  assert(!Words.empty() && std::memchr(Text, 0, Words.size() * 4) && "a text has no end");
  return Text;
}

/// What belongs to the shader, and where the parts of a module lie, in words.
struct SPVModuleLayout {
  SPVModuleReach reach;
  /// The first instruction of the function category, all ones when there is none.
  uint32_t moduleSectionEnd = ~0u;
  /// From the id of a function to its OpFunction. Only functions of the shader are here.
  llvm::DenseMap<uint32_t, uint32_t> functionStart;
  /// From an OpFunction to its number among all instructions, from 1.
  llvm::DenseMap<uint32_t, uint32_t> lineOfWord;
};

class SPVVisitor {
public:
  virtual ~SPVVisitor() = default;

  /// Writes a line to the log. Severity 2 is an error, 3 an internal error. True.
  virtual bool reportMessage(const char *text, uint32_t severity) = 0;
  virtual void onIdBound(uint32_t bound) {}
  /// Reads through the whole module before any handler runs.
  virtual void preScanModule(SPVModuleLayout &layout) = 0;
  virtual void finishModule() = 0;
  virtual void pushLineInfo(uint32_t line, bool fromOpLine) = 0;
  virtual void popLineInfo(bool fromOpLine) = 0;
  /// Marks the functions that the entry function calls. False without an entry function.
  virtual bool selectReachableFunctions(llvm::BitVector &functions) = 0;

  /// A resource that isn't part of the shader, but counts.
  virtual void passOver(SPVSlots slots) {}

  virtual bool visitMiscellaneous(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitDebug(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitAnnotation(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitExtension(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitModeSetting(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitTypeDeclaration(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitConstantInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitMemoryInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitFunctionInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitImageInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitConversionInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitCompositeInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitArithmeticInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitBitInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitRelationalInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitDerivativeInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitControlFlowInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitAtomicInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitPrimitiveInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitBarrierInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitGroupInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitDeviceEnqueueInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitPipeInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitSubgroupInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitRayTracingInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitCooperativeMatrixInst(SPVWords operands, uint32_t opcode) = 0;
  virtual bool visitReservedInst(SPVWords operands, uint32_t opcode) = 0;

  /// The module that is being built, null when there is none. After a failed check it can only be
  /// deleted.
  virtual llvm::Module *getModule() { return nullptr; }

  /// The whole module, header included, without trailing bytes.
  SPVWords mSpirvWords;
  uint32_t mIdBound = 0;
  const char *mEntryPointName = "main";
  /// NoId while no entry point has matched.
  uint32_t mEntryPointId = NoId;

  /// Set by the caller before decoding: stop instead of compiling a shader that needs what only the
  /// link knows. One of the three others then says why nothing was built.
  bool mDeferralCheck = false;
  bool mStopSpecArray = false;
  bool mStopSubpassLoad = false;
  bool mStopMissingStageInfo = false;
};

} // namespace zcc

#endif
