/*
 * Picks the bitcode of the ray library, parses it into a module of the given context, and turns
 * calls that ask for compile options into constants once the bodies are in the shader.
 */
#include "Frontend/Rays/RayLibrary.h"
#include "Foundation/Intrinsics.h"
#include "Request/CompileData.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/TypeFinder.h"

using namespace llvm;

namespace zcc {

ArrayRef<uint8_t> getRayLibrary(const CompileData &Data) {
  alignas(4) static constexpr uint8_t Bitcode[] = {
#include "runtime/raytracing.inc"
  };
  // Bytes from the request win over the built-in ones. Either way the result is a view that owns
  // nothing, so the request's buffer must live until the library is parsed.
  if (const CSizedBuf *Own = Data.RayTracingBC)
    return {static_cast<const uint8_t *>(Own->data), size_t(Own->size)};
  return Bitcode;
}

std::unique_ptr<Module> readRayLibrary(LLVMContext &Context, ArrayRef<uint8_t> Bytes,
                                       std::string &Problem) {
  const MemoryBufferRef Buffer(toStringRef(Bytes), "");
  Expected<std::unique_ptr<Module>> Library = parseBitcodeFile(Buffer, Context);
  if (!Library) {
    Problem = toString(Library.takeError());
    return nullptr;
  }
  zgpu::restoreIntrinsicAttributes(**Library);
  for (StructType *Type : (*Library)->getIdentifiedStructTypes())
    Type->setName("");
  return std::move(*Library);
}

void resolveCompilerOptionCalls(Module &M, const CompileData &Data) {
  // Calls are gathered first, because erasing one while its function's users are walked would
  // break the iteration.
  SmallVector<CallInst *, 16> Calls;
  for (Function &F : M)
    if (F.getName().startswith("getCompilerOption"))
      for (User *U : F.users())
        if (auto *Call = dyn_cast<CallInst>(U); Call && Call->getCalledFunction() == &F)
          Calls.push_back(Call);

  for (CallInst *Call : Calls) {
    // The option has to be a literal constant in the library's code; the cast accepts nothing
    // else.
    const uint64_t Option = cast<ConstantInt>(Call->getArgOperand(0))->getZExtValue();
    uint64_t Value = 0;
    switch (Option) {
    case CompileOption::EnablePackingTlas:
      Value = Data.EnablePackingTlas;
      break;
    case CompileOption::EnableBlasObjShift:
      Value = Data.EnableBlasObjShift;
      break;
    case CompileOption::InstanceDescType:
      // Only the low byte counts: 0x102 gives 2.
      Value = Data.InstanceDescType & 0xFF;
      break;
    case CompileOption::EnableDriverControledASharpInstDescSize:
      Value = Data.EnableDriverControledASharpInstDescSize;
      break;
    default:
      assert(Call->use_empty() && "a linked function asks for an option that it can't get");
    }
    if (!Call->use_empty())
      Call->replaceAllUsesWith(ConstantInt::get(Call->getType(), Value));
    Call->eraseFromParent();
  }
}

} // namespace zcc
