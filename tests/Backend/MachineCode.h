//===- MachineCode.h - Machine functions for unit tests -------------------===//
//
//   MachineCode Code("%0:fullrc = COPY $c0_x\n"
//                    "%1:fullfrc = FADDrr %0, %0, 1\n"
//                    "END 0");
//   EXPECT_TRUE(ZGPUInstrInfo::isCompareInstruction(Code[1]));
//
// The text is the body of a block in a .mir file. It may begin further blocks with "bb.1:".
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TESTS_BACKEND_MACHINECODE_H
#define ZGPU_TESTS_BACKEND_MACHINECODE_H

#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MIRParser/MIRParser.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

namespace zgpu {

class MachineCode {
public:
  /// Header: further keys of the function, such as "stack: [ { id: 0, size: 4 } ]\n". IR: its
  /// module.
  explicit MachineCode(llvm::StringRef Body, llvm::StringRef Header = "", llvm::StringRef IR = "")
      : TM(static_cast<ZGPUTargetMachine *>(findZGPUTarget("zgpu-mobile-win32")
                                                ->createTargetMachine("zgpu-mobile-win32", "", "",
                                                                      llvm::TargetOptions(),
                                                                      llvm::None))),
        MMI(TM.get()) {
    std::string Text;
    if (!IR.empty()) {
      Text = "--- |\n  ";
      for (char C : IR)
        Text += C == '\n' ? "\n  " : std::string(1, C);
      Text += "\n...\n";
    }
    Text += "---\nname: main\n";
    if (!Header.contains("tracksRegLiveness")) // PHIs need it
      Text += "tracksRegLiveness: false\n";
    Text += (Header + "body: |\n").str();
    if (!Body.startswith("bb."))
      Text += "  bb.0:\n";
    for (llvm::StringRef Rest = Body; !Rest.empty();) {
      auto [Line, Next] = Rest.split('\n');
      Text += (llvm::Twine(Line.startswith("bb.") ? "  " : "    ") + Line + "\n").str();
      Rest = Next;
    }
    Text += "...\n";

    auto Parser = llvm::createMIRParser(llvm::MemoryBuffer::getMemBufferCopy(Text), Context);
    M = Parser->parseIRModule();
    M->setDataLayout(TM->createDataLayout());
    bool Failed = Parser->parseMachineFunctions(*M, MMI);
    EXPECT_FALSE(Failed) << Text;
    MF = MMI.getMachineFunction(*M->getFunction("main"));
  }

  /// The instructions of all blocks, counted from 0.
  llvm::MachineInstr &operator[](unsigned Index) const {
    for (llvm::MachineBasicBlock &MBB : *MF)
      for (llvm::MachineInstr &MI : MBB)
        if (!Index--)
          return MI;
    llvm_unreachable("the function has fewer instructions");
  }
  llvm::MachineBasicBlock &getBlock(unsigned Number) const { return *MF->getBlockNumbered(Number); }

  /// What stands in a block, one instruction a line.
  std::string print(unsigned Block = 0) const {
    std::string Text;
    llvm::raw_string_ostream OS(Text);
    for (llvm::MachineInstr &MI : getBlock(Block)) {
      MI.print(OS, /*IsStandalone=*/false, false, false, /*AddNewLine=*/false);
      OS << '\n';
    }
    return OS.str();
  }

  llvm::LLVMContext Context;
  std::unique_ptr<ZGPUTargetMachine> TM;
  std::unique_ptr<llvm::Module> M;
  llvm::MachineModuleInfo MMI;
  llvm::MachineFunction *MF;

  const ZGPUInstrInfo &TII() const { return *TM->getInstrInfo(); }
};

} // namespace zgpu

#endif
