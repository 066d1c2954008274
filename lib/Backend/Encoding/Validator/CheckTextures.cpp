//===- CheckTextures.cpp - Rules for texture instructions -----------------===//

#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Backend/Target/CompileOptions.h"

using namespace llvm;

namespace zgpu {

namespace {

// Checks a texture instruction against a rule found by its opcode and against the register kinds
// that each operand may have. The result comes first, then the coordinates, the offset and the
// texture. A finding does not return, so each check can count on the ones before it. For the three
// operations named here the offset is not checked.
enum : unsigned { GetSize = 10, GetPos = 12, GetInfo = 13 };

struct TextureRule {
  enum { Unknown, Unchecked, Checked } State = Unknown;
  unsigned Operation = 0;
  unsigned ResultKinds = 0;
};

} // namespace

// Each table entry becomes a case of this switch. An opcode without an entry gets the default
// rule, whose state is Unknown.
static TextureRule getTextureRule(unsigned Opcode) {
  switch (Opcode) {
#define UNCHECKED_TEXTURE(Name)                                                                    \
  case ZGPU::Name:                                                                                 \
    return {TextureRule::Unchecked};
#define TEXTURE_RULE(Name, Operation, Result)                                                      \
  case ZGPU::Name:                                                                                 \
    return {TextureRule::Checked, Operation, Result};
#include "Backend/Encoding/Validator/TextureRules.def"
  }
  return {};
}

void InstructionChecker::checkTexture(const MachineInstr &MI) {
  const TextureRule Rule = getTextureRule(MI.getOpcode());
  if (Rule.State == TextureRule::Unchecked)
    return;
  // Unchecked instructions have returned by now, so they are missing from the numbers that
  // findings give.
  take(MI);
  if (Rule.State == TextureRule::Unknown)
    report("MIOpcodeUndefinedError: ",
           "MI opcode " + Twine(MI.getOpcode()) + " in Texture class is undefined.");

  const ZGPUOprndInfo Result = getResult(MI);
  if (Result.Reg == ZGPU::HW_R63) // a sample that nobody waits for
    return;
  checkResultRegister(Result, Rule.ResultKinds, false, 0);
  // The expected mask has one bit for each result register: four registers give (1 << 4) - 1 = 15.
  if (!(ZGPUInstrInfo::getInstrModifiers(MI) & Mod::AllComponents))
    report("InvalidTexDstMask: ",
           "Expected " + Twine((1u << Result.NumRegs) - 1) + " , Wrong mask: 0");

  const ZGPUOprndInfo Coordinates = getSource(MI, 0);
  requireRegister(Coordinates);
  requireKind(Coordinates, getRegisterKind(Coordinates), 0x043);

  constexpr uint64_t HasOffset = 1 << 2;
  const ZGPUOprndInfo Offset = getSource(MI, 1);
  const bool IsQuery =
      Rule.Operation == GetSize || Rule.Operation == GetPos || Rule.Operation == GetInfo;
  // 0xC5F admits temporaries, constants, uniforms, scalar registers and the stack pointer.
  if (!IsQuery && TEXInstrInfo::getSamplerAttrs(MI) & HasOffset &&
      !(Options.EnableSrc1ImmSAM && Offset.kind == ZGPUOprndInfo::IntImmediate))
    requireKind(Offset, getRegisterKind(Offset), 0xC5F);

  const ZGPUOprndInfo Texture = getSource(MI, 2);
  if (Texture.kind == ZGPUOprndInfo::IntImmediate && Texture.Imm < 0)
    report("SImmRangeError: ",
           Twine(Texture.Imm) + " is out of range. The valu must must be > 0 and < 256.");
  // 0xC53 is the set for the offset without 0x00C, so constant registers are refused here.
  if (Texture.kind == ZGPUOprndInfo::Register)
    requireKind(Texture, getRegisterKind(Texture), 0xC53);
}

} // namespace zgpu
