//===- ZGPUInstPrinter.h - Instructions as text ---------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUINSTPRINTER_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUINSTPRINTER_H

#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/MC/MCInstPrinter.h"

namespace llvm {
class MCContext;
class MachineFunctionPass;
} // namespace llvm

namespace zgpu {

struct AsmItem;

/// Prints the back end's dumps and listings; AsmText.h shows how they look. (The disassembler has a
/// writer of its own, for instruction words.)
class ZGPUInstPrinter : public llvm::MCInstPrinter {
public:
  using MCInstPrinter::MCInstPrinter;

  void printInst(const llvm::MCInst *MI, uint64_t Address, llvm::StringRef Annot,
                 const llvm::MCSubtargetInfo &STI, llvm::raw_ostream &OS) override;
  void printRegName(llvm::raw_ostream &OS, unsigned Reg) const override;
  std::pair<const char *, uint64_t> getMnemonic(const llvm::MCInst *MI) override;

  /// "R0.X", for a register of the table.
  static const char *getRegisterName(unsigned Reg);

private:
  void printInstruction(const llvm::MCInst &MI, llvm::raw_ostream &OS) const;
  void printItem(const llvm::MCInst &MI, const AsmItem &Item, llvm::raw_ostream &OS) const;
  void printOperand(const llvm::MCInst &MI, unsigned OpNum, llvm::raw_ostream &OS) const;
  void printOperandGroup(const llvm::MCInst &MI, unsigned First, unsigned Last,
                         llvm::raw_ostream &OS) const;
  void printValue(const llvm::MCInst &MI, unsigned OpNum, llvm::raw_ostream &OS) const;
  void printOffset(const llvm::MCInst &MI, unsigned OpNum, llvm::raw_ostream &OS) const;
};

/// The instruction as the printer takes it. Blocks become the symbols bb.0, bb.1 ...
llvm::MCInst lowerToMCInst(const llvm::MachineInstr &MI, llvm::MCContext &Context);

/// A pass that prints each function as text. Instructions of LLVM's own stand behind a ';'.
llvm::MachineFunctionPass *createPrintAsmPass(llvm::raw_ostream &OS);

} // namespace zgpu

#endif
