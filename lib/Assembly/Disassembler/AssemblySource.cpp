//===- AssemblySource.cpp - A shader object as source of the assembler ----===//

#include "Assembly/Base64.h"
#include "Assembly/Disassembler/Listing.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Foundation/Architecture.h"
#include "llvm/Support/Endian.h"

using namespace llvm;

namespace zgpu {

/// Bytes of the first record of SECT_SHADER_INFO that have a declaration.
enum ShaderInfoOffset : size_t {
  ConstantRegCount = 24,
  // A single byte; the other three offsets lead to 32-bit numbers.
  WorkaroundFlags = 35,
  NumFullScalarRegs = 36,
  NumHalfScalarRegs = 40,
};

/// In WorkaroundFlags: Loon erratum 174, Oriole erratum 87.
static constexpr uint8_t RepeatsGprBaseSource = 1 << 2;

// The mode is tested before the stage, so a kernel is "CL" whatever its stage number. Numbers from
// 7 on give "UNKNOWN", a text that printHeader compares with to leave out dcl_sm.
const char *getISAShaderKindName(uint32_t ShaderKind, uint32_t Mode) {
  static constexpr const char *Names[] = {"VS", "FS", "CS", "GS", "HS", "DS", "TS"};
  if (Mode == KernelMode)
    return "CL";
  return ShaderKind < std::size(Names) ? Names[ShaderKind] : "UNKNOWN";
}

static void printHeader(raw_ostream &OS, const ShaderObjectHeader &Header) {
  OS << "// header\ndcl_archtype " << getArchitectureName(Header.architecture) << ";\n";
  // The assembler knows no mode for the other stages, and takes theirs from the object below.
  StringRef Kind = getISAShaderKindName(Header.shaderType, Header.mode);
  if (Kind != "UNKNOWN")
    OS << "dcl_sm " << Kind << ";\n";
  OS << "dcl_chip_id 0x";
  OS.write_hex(Header.chipId);
  OS << ";\ndcl_attributes_addr " << (Header.flags & ObjectIs64Bit ? 64 : 32)
     << ";\ndcl_attributes_uav " << (Header.flags & ObjectUavSizesInElements ? "PIXEL" : "BYTE")
     << ";\n";
}

static void printShaderInfo(raw_ostream &OS, const uint8_t *Info) {
  // read32le takes little-endian bytes at any alignment, so neither the place of the section in
  // memory nor the byte order of the host matters.
  OS << "\n// metadata\ndcl_num_full_scalar_regs "
     << support::endian::read32le(Info + NumFullScalarRegs) << ";\ndcl_num_half_scalar_regs "
     << support::endian::read32le(Info + NumHalfScalarRegs) << ";\ndcl_constant_reg_count "
     << support::endian::read32le(Info + ConstantRegCount) << ";\n";
  if (Info[WorkaroundFlags] & RepeatsGprBaseSource)
    OS << "dcl_wa_errata_loon174_oriole87;\n";
}

// Returns 0 on success, 1 without a header, 2 without metadata and 3 without code. The parts are
// fetched before the first output, so a failure leaves OS untouched.
uint32_t printShaderObjectAsAssembly(raw_ostream &OS, const ShaderObjectReader &Reader) {
  std::optional<ShaderObjectHeader> Header = Reader.getHeader();
  if (!Header)
    return 1;
  std::optional<RawSection> Info = Reader.getSection(SECT_SHADER_INFO);
  // Empty metadata counts as absent, since its first record is read below. Code is only tested for
  // presence.
  if (!Info || Info->bytes.empty())
    return 2;
  std::optional<RawSection> Code = Reader.getSection(SECT_SHADER_CODE);
  if (!Code)
    return 3;
  assert(Header->architecture < NumArchitectures && "Unknown architecture");

  printHeader(OS, *Header);
  printShaderInfo(OS, Info->bytes.data());
  OS << '\n';
  // The division drops a tail shorter than a word: 20 bytes give two words.
  ArrayRef<uint64_t> Words(reinterpret_cast<const uint64_t *>(Code->bytes.data()),
                           Code->bytes.size() / sizeof(uint64_t));
  printISAListing(OS, Header->architecture, Words, AssemblySource);

  OS << "\ndcl_base_object \"\"\"\n";
  // The whole object goes in, not just the sections listed above. The encoder ends with a line
  // break, which puts the closing quotes on a line of their own.
  encodeBase64Stream(OS, Reader.getBytes());
  OS << "\"\"\";\n";
  return 0;
}

} // namespace zgpu
