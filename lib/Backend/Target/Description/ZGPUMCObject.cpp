/*
 * Lets LLVM lay out an object in which each instruction is eight zero bytes and only data has real
 * contents. The two functions at the end create the emitter and the backend; the backend in turn
 * creates the ELF writer and passes on the OSABI that it took from the triple. The backend patches
 * fixup values into the data, while a fixup that would need a relocation ends in an error.
 */
#include "Backend/Target/Description/ZGPUMCObject.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/BinaryFormat/ELF.h"
#include "llvm/MC/MCAsmBackend.h"
#include "llvm/MC/MCCodeEmitter.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCELFObjectWriter.h"
#include "llvm/MC/MCFixup.h"
#include "llvm/MC/MCFixupKindInfo.h"
#include "llvm/MC/MCSubtargetInfo.h"
#include "llvm/Support/raw_ostream.h"

#define DEBUG_TYPE "mccodeemitter"

using namespace llvm;

STATISTIC(NumMCEmitted, "Number of MC instructions emitted.");

namespace zgpu {

namespace {

class ZGPUMCCodeEmitter : public MCCodeEmitter {
public:
  void encodeInstruction(const MCInst &, raw_ostream &OS, SmallVectorImpl<MCFixup> &,
                         const MCSubtargetInfo &) const override {
    OS.write_zeros(8);
    ++NumMCEmitted;
  }
};

class ZGPUELFObjectWriter : public MCELFObjectTargetWriter {
public:
  static constexpr uint16_t Machine = 201;

  explicit ZGPUELFObjectWriter(uint8_t OSABI)
      : MCELFObjectTargetWriter(/*Is64Bit=*/false, OSABI, Machine, /*HasRelocationAddend=*/false) {}

  unsigned getRelocType(MCContext &Context, const MCValue &, const MCFixup &Fixup,
                        bool) const override {
    // reportError returns after it has recorded the message, so a type must still be given; 0 only
    // fills that place.
    Context.reportError(Fixup.getLoc(), "the address isn't known before the program is linked");
    return 0;
  }
};

class ZGPUAsmBackend : public MCAsmBackend {
public:
  explicit ZGPUAsmBackend(const Triple &TT)
      : MCAsmBackend(support::little), OSABI(TT.isOSFreeBSD() ? ELF::ELFOSABI_FREEBSD
                                             : TT.isOSLinux() ? ELF::ELFOSABI_LINUX
                                                              : ELF::ELFOSABI_NONE) {}

  std::unique_ptr<MCObjectTargetWriter> createObjectTargetWriter() const override {
    return std::make_unique<ZGPUELFObjectWriter>(OSABI);
  }

  unsigned getNumFixupKinds() const override { return 4; }
  const MCFixupKindInfo &getFixupKindInfo(MCFixupKind) const override {
    // Every kind shares this description. Its flags are zero, so no fixup counts as relative to
    // the program counter.
    static constexpr MCFixupKindInfo Info = {};
    return Info;
  }

  /// Data that is shorter than a word gets the bytes that it has room for.
  void applyFixup(const MCAssembler &, const MCFixup &Fixup, const MCValue &,
                  MutableArrayRef<char> Data, uint64_t Value, bool,
                  const MCSubtargetInfo *) const override {
    const size_t Offset = Fixup.getOffset();
    // The bytes are ORed in from the lowest up, so their place must hold zeros before. With Value
    // 0x1234 and two bytes left in Data, the first gets 0x34, the second 0x12, and the loop stops
    // there.
    for (unsigned I = 0; I != 4 && Offset + I < Data.size(); ++I)
      Data[Offset + I] |= char(Value >> 8 * I);
  }

  bool fixupNeedsRelaxation(const MCFixup &, uint64_t, const MCRelaxableFragment *,
                            const MCAsmLayout &) const override {
    return false;
  }
  bool writeNopData(raw_ostream &, uint64_t, const MCSubtargetInfo *) const override {
    return true;
  }

private:
  uint8_t OSABI;
};

} // namespace

MCCodeEmitter *createZGPUMCCodeEmitter(const MCInstrInfo &, const MCRegisterInfo &, MCContext &) {
  return new ZGPUMCCodeEmitter;
}

MCAsmBackend *createZGPUAsmBackend(const Target &, const MCSubtargetInfo &STI,
                                   const MCRegisterInfo &, const MCTargetOptions &) {
  return new ZGPUAsmBackend(STI.getTargetTriple());
}

} // namespace zgpu
