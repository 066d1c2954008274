/*
 * Looks up the ZGPU target by triple and uses its factories to build the parts of LLVM's machine
 * code layer, up to a small ELF object in memory. The register info comes first, since the
 * assembler info, the context and the backend are made from it. The streamer takes over the
 * backend, the writer and the emitter, and the bytes can be inspected only after it has finished.
 */
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "llvm/MC/MCAsmBackend.h"
#include "llvm/MC/MCAsmInfo.h"
#include "llvm/MC/MCAssembler.h"
#include "llvm/MC/MCCodeEmitter.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCFixup.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCInstPrinter.h"
#include "llvm/MC/MCObjectWriter.h"
#include "llvm/MC/MCSectionELF.h"
#include "llvm/MC/MCStreamer.h"
#include "llvm/MC/MCSubtargetInfo.h"
#include "llvm/MC/MCTargetOptions.h"
#include "llvm/MC/MCValue.h"
#include "llvm/Support/Endian.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu;

TEST(Target, IsFoundByTriple) {
  for (auto [Triple, Name, PointerSize] :
       {std::tuple("zgpu-unknown-linux", "zgpu", 4u), {"o300v1_64-mobile-win32", "zgpu_64", 8u}}) {
    SCOPED_TRACE(Triple);
    const Target *T = findZGPUTarget(Triple);
    ASSERT_TRUE(T);
    EXPECT_STREQ(T->getName(), Name);
    // The same pointer must come back, so a second lookup doesn't register another target.
    EXPECT_EQ(T, findZGPUTarget(Triple));
    std::unique_ptr<MCRegisterInfo> MRI(T->createMCRegInfo(Triple));
    std::unique_ptr<MCAsmInfo> MAI(T->createMCAsmInfo(*MRI, Triple, MCTargetOptions()));
    EXPECT_EQ(MAI->getCodePointerSize(), PointerSize);
  }
  EXPECT_FALSE(findZGPUTarget("x86_64-linux"));
}

TEST(Target, ObjectsHaveRoomForInstructions) {
  const char *TripleText = "zgpu-unknown-linux";
  const Target &T = *findZGPUTarget(TripleText);
  MCTargetOptions Options;
  std::unique_ptr<MCRegisterInfo> MRI(T.createMCRegInfo(TripleText));
  std::unique_ptr<MCAsmInfo> MAI(T.createMCAsmInfo(*MRI, TripleText, Options));
  std::unique_ptr<MCInstrInfo> MII(T.createMCInstrInfo());
  std::unique_ptr<MCSubtargetInfo> STI(T.createMCSubtargetInfo(TripleText, "kite", ""));
  EXPECT_TRUE(std::unique_ptr<MCInstPrinter>(
      T.createMCInstPrinter(Triple(TripleText), 0, *MAI, *MII, *MRI)));
  // Only syntax variant 0 has a printer; another one gives null.
  EXPECT_FALSE(T.createMCInstPrinter(Triple(TripleText), 1, *MAI, *MII, *MRI));

  MCContext Context(Triple(TripleText), MAI.get(), MRI.get(), STI.get());
  std::unique_ptr<MCAsmBackend> Backend(T.createMCAsmBackend(*STI, *MRI, Options));
  SmallString<256> Object;
  raw_svector_ostream OS(Object);
  auto Writer = Backend->createObjectWriter(OS);
  std::unique_ptr<MCCodeEmitter> Emitter(T.createMCCodeEmitter(*MII, *MRI, Context));

  char Data[8] = {};
  auto Fixup = MCFixup::create(4, nullptr, FK_Data_4);
  MCAssembler Assembler(Context, nullptr, nullptr, nullptr);
  // This has to come before the streamer is made, which takes the backend away. The fixup at
  // offset 4 must leave the first four bytes alone and write 0x01020304 in little endian order, as
  // 4, 3, 2, 1.
  Backend->applyFixup(Assembler, Fixup, MCValue(), Data, 0x01020304, true, STI.get());
  EXPECT_EQ(StringRef(Data, 8), StringRef("\0\0\0\0\4\3\2\1", 8));

  std::unique_ptr<MCStreamer> Streamer(createELFStreamer(
      Context, std::move(Backend), std::move(Writer), std::move(Emitter), /*RelaxAll=*/false));
  MCSectionELF *Section =
      Context.getELFSection("code", ELF::SHT_PROGBITS, ELF::SHF_ALLOC | ELF::SHF_EXECINSTR);
  Streamer->SwitchSection(Section);
  MCInst End;
  End.setOpcode(ZGPU::END);
  End.addOperand(MCOperand::createImm(0));
  Streamer->emitInstruction(End, *STI);
  Streamer->emitInstruction(End, *STI);
  Streamer->emitIntValue(0x11223344, 4);
  Streamer->Finish();
  EXPECT_EQ(uint8_t(Object[ELF::EI_CLASS]), ELF::ELFCLASS32);
  EXPECT_EQ(uint8_t(Object[ELF::EI_OSABI]), ELF::ELFOSABI_LINUX);
  // The machine number follows 16 bytes of identification and 2 bytes of object type, so it is at
  // offset 18.
  EXPECT_EQ(support::endian::read16le(Object.data() + 18), 201);
  // Each END takes 8 zero bytes, so 16 of them precede the integer. The length is given because a
  // C string would end at the first zero.
  EXPECT_NE(Object.str().find(StringRef("\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x44\x33\x22\x11", 20)),
            StringRef::npos);
}
