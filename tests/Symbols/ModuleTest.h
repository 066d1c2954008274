//===- ModuleTest.h - Tests of steps that edit a module ---------------------===//

#ifndef ZCC_TESTS_SYMBOLS_MODULETEST_H
#define ZCC_TESTS_SYMBOLS_MODULETEST_H

#include "Foundation/IRText.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Verifier.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/InstIterator.h"
#include "gtest/gtest.h"

namespace zcc {

/// Modules come as text, and what a step makes of them is compared as text.
struct ModuleTest : testing::Test {
  std::unique_ptr<llvm::Module> parse(llvm::StringRef Text) {
    llvm::SMDiagnostic Problem;
    std::unique_ptr<llvm::Module> M = zgpu::parseModule(Text, Context, Problem);
    EXPECT_TRUE(M) << Problem.getMessage().str();
    for (llvm::Function &F : *M) // spares the texts all attributes
      if (unsigned ID = zgpu::getIntrinsicID(F))
        F.setAttributes(zgpu::Intrinsic::getAttributes(Context, ID, F.getFunctionType()));
    return M;
  }
  std::unique_ptr<llvm::Module> make(uint32_t Stage, llvm::StringRef Text = "") {
    auto M = Text.empty() ? std::make_unique<llvm::Module>("m", Context) : parse(Text);
    U.initialize(M.get(), nullptr, Stage);
    return M;
  }
  /// The instructions of `main`, without the arguments' types.
  static std::string getBody(llvm::Module &M) {
    std::string Text, Problems;
    llvm::raw_string_ostream OS(Text), Errors(Problems);
    EXPECT_FALSE(zgpu::verifyModule(M, &Errors)) << Errors.str();
    for (llvm::Instruction &I : llvm::instructions(*M.getFunction("main")))
      OS << I << "\n";
    return OS.str();
  }
  static void expectText(llvm::StringRef Body, std::initializer_list<llvm::StringRef> Texts) {
    size_t Position = 0;
    for (llvm::StringRef Text : Texts) {
      size_t Found = Body.find(Text, Position);
      EXPECT_NE(Found, llvm::StringRef::npos) << "missing: " << Text.str() << "\nin:\n"
                                              << Body.str();
      Position = Found == llvm::StringRef::npos ? Position : Found;
    }
  }

  llvm::LLVMContext Context;
  ModuleUpdaterHelper U;
};

} // namespace zcc

#endif
