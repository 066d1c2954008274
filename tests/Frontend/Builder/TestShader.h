//===- TestShader.h - A builder with all that a front end gives it ----------===//

#ifndef ZCC_TESTS_FRONTEND_BUILDER_TESTSHADER_H
#define ZCC_TESTS_FRONTEND_BUILDER_TESTSHADER_H

#include "Foundation/Chips.h"
#include "Frontend/Builder/Finalization.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Request/CompileData.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/raw_ostream.h"

namespace zcc {

/// Opens `main` of a shader, and declares variables as front ends do.
class TestShader {
  // Chip, Pool and Context stand above the other members because C++ destroys members in reverse
  // order: the builder, the module and the symbols go while the context, the pool and the chip are
  // still there.
  struct Selection : zgpu::ChipSelectionScope {
    Selection() { zgpu::selectChip(0x51010000); }
  } Chip;
  // Installs itself as the allocator of the thread and leaves none behind. Two shaders alive on
  // one thread would therefore disturb each other: the first to be destroyed takes the allocator
  // from the other.
  struct BoundPool : PoolAllocator {
    BoundPool() { setThreadPoolAllocator(this), push(); }
    ~BoundPool() { popAll(), setThreadPoolAllocator(nullptr); }
  } Pool;
  llvm::LLVMContext Context;

public:
  explicit TestShader(unsigned Type = ZGLC_SHADERTYPE_Compute, bool IsVulkan = true)
      : Builder({Context, Data, "q100v1-mobile-win32",
                 "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:"
                 "128:128",
                 Type, Type, IsVulkan},
                "shader") {
    // Points into this object, so a copied or moved TestShader would have a builder that still
    // uses the old one's symbols.
    Builder.mSymbolManager = &Symbols;
    Builder.mBuiltinDeclMode = true;
    Builder.createFunction("main", Builder.mVoidTy, {}, {}, true);
  }

  CodeGenHelper *operator->() { return &Builder; }
  CodeGenHelper &operator*() { return Builder; }

  /// Floats, unless the type says that it holds integers.
  Operand *declare(llvm::StringRef Name, const SymbolType &Type, unsigned Category,
                   uint64_t Flags = SymbolFlag::isUsed) {
    // Name, category and flags are set before declareVariable gets the symbol.
    Symbol *Sym = Symbols.createSymbol(Type, 0);
    Sym->name = Name.str();
    Sym->category = Category;
    Sym->flags = Flags;
    uint32_t TypeFlags = 0;
    // Has to run before the operand is made: the flags choose the scalar type of the variable and
    // are stored in the operand too.
    getTypeFlagsForSymbolType(Builder, Type, TypeFlags);
    Sym->operand = Builder.createOperand(
        declareVariable(Builder, Name, getScalarType(Builder, TypeFlags), Sym), TypeFlags, Sym);
    return Sym->operand;
  }
  Operand *variable(unsigned Dimension, unsigned BasicType = BasicType::Float,
                    unsigned Precision = EvpqHigh) {
    SymbolType Type(Dimension, Precision, false, EvqTemporary, 0);
    // Set after construction, since the constructor's arguments don't include it; declare then
    // derives the type flags from it.
    Type.basicType = BasicType;
    return declare("", Type, FunctionCategory);
  }
  Operand *constant(std::initializer_list<double> Components, uint32_t TypeFlags = 0) {
    LLVMOperand Record;
    // Each value is added at the end of the record. With TypeFlag::Integer {1} becomes an i32 1,
    // otherwise a float 1.0; a fraction is cut off for integers.
    for (double V : Components)
      Record.set(Record.mSize, TypeFlags & TypeFlag::Integer
                                   ? llvm::ConstantInt::get(Builder.mInt32Ty, int64_t(V), true)
                                   : llvm::ConstantFP::get(Builder.mFloat32Ty, V));
    return Builder.createOperand(Record, TypeFlags | 0);
  }

  /// Ends the shader and returns its text; in front of it what LLVM's verifier finds.
  std::string finish() {
    // Ends the open block with a jump to the exit block, which joins the function only if it isn't
    // in one yet.
    Builder.createBranch(Builder.mCurrentExitBB);
    if (!Builder.mCurrentExitBB->getParent())
      Builder.appendBlockToFunction(Builder.mCurrentExitBB);
    Builder.setInsertBlock(Builder.mCurrentExitBB);
    finalizeShader(Builder, Symbols);
    emitShaderMetaInfo(Builder, 0, 0);
    // The builder gives up its module here, so finish comes last and is called once.
    Module = Builder.releaseModule();
    std::string Text;
    llvm::raw_string_ostream OS(Text);
    // Writes nothing for a valid module, so the text then starts with "; ModuleID =", which is
    // what a test can look for.
    verifyModule(*Module, &OS);
    Module->print(OS, nullptr);
    return Text;
  }

  SymbolManager Symbols;
  // Null until finish has run.
  std::unique_ptr<llvm::Module> Module;

private:
  // Stays above Builder, whose initializer takes it: members are constructed in the order of
  // declaration.
  CompileData Data;
  CodeGenHelper Builder;
};

} // namespace zcc

#endif
