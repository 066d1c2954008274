//===- TextureRecords.cpp - Texture reads that the driver takes part in ---===//
//
// Fetches that the hardware starts before a fragment shader, and instructions that the driver
// changes when it knows the format of a texture.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/ShaderRegisters.h"
#include "Metadata/Records/SystemValues.h"
#include <bitset>

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// Fetches in front of the shader
//===----------------------------------------------------------------------===//

namespace {

using metadata::PAVONA_INITIAL_TEXTURE_LOAD;

// Turns the sections about texture reads into records for the driver. fillInitialTextureData makes
// a load of each table entry with makeLoad, lets findProblem judge it, and then looks for the
// barycentrics in full register 0. The patching functions share another path: convertSection reads
// each element as five words, a lambda sorts these into a structure and enters the textures in a
// TextureSet, and the set becomes the record's bitmask at the end. A wrong element ends the work
// with a message.
PAVONA_INITIAL_TEXTURE_LOAD makeLoad(const ZGPU_PS_INITIAL_TEXTURE_ENTRY &From) {
  PAVONA_INITIAL_TEXTURE_LOAD Load = {};
  Load.uvVirtualRegAndComp = From.uvRegister;
  Load.samplerID = From.samplerID;
  Load.textureID = From.textureID;
  Load.destRegID = From.destRegID;
  Load.destMask = From.destMask;
  // Opcodes above SampleL become ~0u here, which findProblem later refuses with its own message.
  Load.opcode = From.opcode <= InitialFetch::SampleL ? From.opcode : ~0u;
  // Precisions 0, 2, 4 and 6 are half ones. Odd numbers and those above 6 count as full.
  Load.isHalfPrecision = From.precision <= 6 && From.precision % 2 == 0;
  Load.constMulTexEnable = From.constMulTexEnable;
  if (From.constMulTexEnable) {
    auto getSwizzle = [&From](unsigned I) {
      constexpr uint32_t Invalid = 7;
      // Eight selectors of three bits lie side by side, the texture's four first, then the
      // constant's. With swizzles 0x88, TexSwizzleY is 0x88 >> 3 & 7 = 1 and TexSwizzleZ is 0x88
      // >> 6 & 7 = 2. Both 6 and 7 become 7.
      uint32_t Swizzle = From.swizzles >> (3 * I) & 7;
      return Swizzle < 6 ? Swizzle : Invalid;
    };
    Load.TexSwizzleX = getSwizzle(0);
    Load.TexSwizzleY = getSwizzle(1);
    Load.TexSwizzleZ = getSwizzle(2);
    Load.TexSwizzleW = getSwizzle(3);
    Load.ConstSwizzleX = getSwizzle(4);
    Load.ConstSwizzleY = getSwizzle(5);
    Load.ConstSwizzleZ = getSwizzle(6);
    Load.ConstSwizzleW = getSwizzle(7);
  }
  Load.constantS = bool(From.Flags & ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_ConstantS);
  Load.constantT = bool(From.Flags & ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_ConstantT);
  if (From.Flags & ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_Bindless) {
    Load.isBindlessLoad = 1;
    Load.bindlessIndexSampler = From.samplerExtra;
    Load.bindlessIndexTexture = From.textureExtra;
  }
  return Load;
}

/// What the hardware can't do; null when the load is right.
const char *findProblem(const PAVONA_INITIAL_TEXTURE_LOAD &Load,
                        const ZGPU_PS_INITIAL_TEXTURE_ENTRY &From) {
  constexpr uint32_t LastBindless = 0x10000;
  if (From.constMulTexEnable && From.opcode != InitialFetch::Sample)
    return "Invalid Texture * Const is limited to sam opcode only.";
  // The entry is asked, not the load, since isHalfPrecision no longer tells 0 from 2, 4 or 6. With
  // a constant factor only 0 passes.
  if (From.constMulTexEnable && From.precision)
    return "Invalid Texture * Const is only enable when fp16 is the return GPR format.";
  if (Load.destMask >= 16)
    return "Invalid initial texture destination mask";
  if (Load.destRegID >= 64)
    return "Invalid initial texture destination register";
  if (Load.opcode == ~0u)
    return "Invalid initial texture opcode";
  // Bindless loads have a much wider limit than bound ones. The limit itself still passes: 15 for
  // a bound sampler, 0x10000 for a bindless one.
  if (Load.samplerID > (Load.isBindlessLoad ? LastBindless : 15))
    return "Invalid initial texture sampler ID";
  if (Load.textureID > (Load.isBindlessLoad ? LastBindless : 31))
    return "Invalid initial texture texture ID";
  if (Load.uvVirtualRegAndComp >= 127)
    return "Invalid initial texture texture UV location";
  // This opcode writes a pair of components: the lower, 3, or the upper, 12.
  if (Load.opcode == InitialFetch::PI2Color && Load.destMask != 3 && Load.destMask != 12)
    return "Invalid Fast color bypass: writeMask for InitialBary is not 0x3 or 0xc";
  return nullptr;
}

} // namespace

uint32_t fillInitialTextureData(Filling &F, metadata::PAVONA_INITIAL_TEXTURE_DATA &Record) {
  // ~0u stands for none. The barycentric search below also relies on it to notice a second match.
  Record.initialIJCoordinate = Record.constSlotID = Record.constSlotID4Coord = ~0u;
  SystemValues Values(F.Context);
  auto fail = [&](const Twine &Problem) {
    F.Context.report(Problem + ", error in compiler-generated metadata.\n");
    return MetadataResult::Reported;
  };
  ObjectSection Entries, Header, Code;
  uint32_t Result = F.Context.getSection(SECT_INITIAL_TEXTURES, Entries) |
                    F.Context.getSection(SECT_INITIAL_TEXTURE_DATA, Header);
  // A section without data is a failure, in contrast to an empty header, which below just ends the
  // work with success.
  for (auto [Section, Message] : {std::make_pair(&Entries, "No InitialTextures Meta\n"),
                                  std::make_pair(&Header, "No InitialTexture Meta\n")})
    if (!Section->data) {
      F.Context.report(Message);
      return Result | MetadataResult::Reported;
    }
  if (Header.empty())
    return MetadataResult::Success;

  std::vector<PAVONA_INITIAL_TEXTURE_LOAD> Loads;
  for (uint32_t I = 0; I != Entries.size(); ++I) {
    auto Entry = Entries.get<ZGPU_PS_INITIAL_TEXTURE_ENTRY>(I);
    Loads.push_back(makeLoad(Entry));
    if (const char *Problem = findProblem(Loads.back(), Entry))
      return fail(Problem);
  }
  auto Data = Header.get<ZGPU_PS_INITIAL_TEXTURE_DATA>();
  constexpr uint32_t EndOfQuad = InitialNeedsNoHelperPixels;
  Record.numLoads = Loads.size();
  Record.initialIJWriteDis = bool(Data.flags & InitialIJNotWritten);
  Record.endOfQuad = bool(Data.flags & EndOfQuad);
  Record.constColorBypass = bool(Data.flags & InitialConstColor);
  Record.constant3rdCoordEn = bool(Data.flags & InitialHasThirdCoord);
  bool Multiplies = any_of(Loads, [](auto &Load) { return Load.constMulTexEnable; });
  // The slot is only given for a constant color or when at least one load has a constant factor.
  // Otherwise it stays ~0u.
  if (Record.constColorBypass || Multiplies)
    Record.constSlotID = Data.constSlot;
  if (Record.constant3rdCoordEn)
    Record.constSlotID4Coord = Data.thirdCoordSlot;

  // A shader of one instruction does nothing but end: the fetches are all of it.
  if (uint32_t Failure = F.Context.getSection(SECT_SHADER_CODE, Code))
    return Failure;
  if (Code.entry.SectSize == sizeof(uint64_t)) {
    // Exactly two PI2Color fetches make the color case, and a single fetch from Sample to Gather4A
    // makes the texture case, so both can't hold at once.
    Record.fastColorBypass = Loads.size() == 2 && all_of(Loads, [](auto &Load) {
                               return Load.opcode == InitialFetch::PI2Color;
                             });
    Record.initialTexBypass = Loads.size() == 1 && Loads[0].opcode >= InitialFetch::Sample &&
                              Loads[0].opcode <= InitialFetch::Gather4A;
  }

  if (Record.constColorBypass && !Loads.empty())
    return fail("Invalid Const color bypass enable but num of initialTexture is non-zero!");
  if (!Loads.empty()) {
    for (uint32_t Kind = Semantic::FirstBarycentrics; Kind <= Semantic::LastBarycentrics; ++Kind) {
      auto IJ = Values.find(Kind, {SECT_SPECIAL_INPUT_SYMBOLS});
      // The loads take the barycentrics that begin in full register 0. After a failure
      // getFullRegister gives NoRegister, which isn't 0, so the loop runs out without a further
      // match and the check behind it returns the failure.
      if (!IJ || Values.getFullRegister(*IJ) != 0)
        continue;
      if (Record.initialIJCoordinate != ~0u)
        return fail("Invalid bary coordinate locations, multiple found with the same register "
                    "location");
      // The number is relative: the third kind from FirstBarycentrics on gives 2.
      Record.initialIJCoordinate = Kind - Semantic::FirstBarycentrics;
    }
    // Must come before the test for no match, or a failed search would be reported as a missing
    // coordinate.
    if (Values.failed())
      return Values.getResult();
    if (Record.initialIJCoordinate == ~0u)
      return fail("Invalid initial texture bary coordinate");
  }
  return F.copyRecords(makeArrayRef(Loads), Record.loads);
}

//===----------------------------------------------------------------------===//
// Instructions that the driver changes
//===----------------------------------------------------------------------===//

namespace {

/// The textures whose format matters.
class TextureSet {
public:
  bool addRange(uint32_t First, uint32_t Count) {
    // Count is compared with what is left after First, not added to it, so a huge Count can't wrap
    // around and pass. The test of First has to come first, since 127 - First would wrap for a
    // larger one. An empty range adds nothing.
    if (First > 127 || Count > 127 - First)
      return false;
    for (uint32_t I = First; I != First + Count; ++I)
      add(I);
    return true;
  }
  bool add(uint32_t Texture) {
    if (Texture >= 128)
      return false;
    Words[Texture / 32] |= 1u << Texture % 32;
    return true;
  }
  uint32_t fill(Filling &F, metadata::BITMASK &Mask) const { return fillBitmask(F, Words, Mask); }

private:
  uint32_t Words[4] = {};
};

/// Makes a structure of each element of a section. Convert returns the message for a wrong one.
template <typename T, typename Number, typename Function>
uint32_t convertSection(Filling &F, SectionType Type, Number &Count, const T *&Field,
                        Function Convert) {
  ObjectSection Section;
  if (uint32_t Failure = F.Context.getSection(Type, Section))
    return Failure;
  std::vector<T> Elements;
  for (uint32_t I = 0; I != Section.size(); ++I) {
    T &Element = Elements.emplace_back();
    if (const char *Problem = Convert(Element, Section.get<std::array<uint32_t, 5>>(I))) {
      F.Context.report(Problem);
      return MetadataResult::Reported;
    }
  }
  // Count and Field are set only when every element is converted, so a wrong element leaves both
  // as they were.
  Count = Elements.size();
  return F.copyRecords(makeArrayRef(Elements), Field);
}

constexpr const char *HighTexture = "Unexpectedly high texture index in patching metadata.\n";
using Words = std::array<uint32_t, 5>;

} // namespace

uint32_t fillAstcPatchingInfo(Filling &F, metadata::PAVONA_ASTC_PATCHING_INFO &Record) {
  TextureSet Textures;
  if (uint32_t Failure =
          convertSection(F, SECT_40, Record.numStaticReads, Record.staticReads,
                         [&](metadata::PAVONA_ASTC_PATCHING_STATIC_READ &Read, const Words &W) {
                           Read = {W[0], W[1]};
                           return Textures.add(W[1]) ? nullptr : HighTexture;
                         }))
    return Failure;
  if (uint32_t Failure =
          convertSection(F, SECT_41, Record.numDynamicReads, Record.dynamicReads,
                         [&](metadata::PAVONA_ASTC_PATCHING_DYNAMIC_READ &Read, const Words &W) {
                           Read = {W[0], W[1], W[2]};
                           // A dynamic read can reach W[2] textures from W[1] on, so all of them
                           // go into the mask: 30 and 4 set bits 30 and 31 of word 0 and bits 0
                           // and 1 of word 1.
                           return Textures.addRange(W[1], W[2]) ? nullptr : HighTexture;
                         }))
    return Failure;
  return Textures.fill(F, Record.textureIndices);
}

uint32_t fillGatherSwizzlePatchingInfo(Filling &F,
                                       metadata::PAVONA_GATHER_SWIZZLE_PATCHING_INFO &Record) {
  TextureSet Textures;
  if (uint32_t Failure =
          convertSection(F, SECT_42, Record.numGathers, Record.gathers,
                         [&](metadata::PAVONA_GATHER_SWIZZLE_PATCHING_READ &Read, const Words &W) {
                           Read.instructionOffset = W[0];
                           Read.textureIndex = W[1];
                           Read.numTextures = W[2];
                           Read.is8BitIntWA = W[3];
                           return Textures.addRange(W[1], W[2]) ? nullptr : HighTexture;
                         }))
    return Failure;
  if (uint32_t Failure =
          convertSection(F, SECT_43, Record.numExtracts, Record.extracts,
                         [&](metadata::PAVONA_GATHER_SWIZZLE_PATCHING_READRGB10A2_EXTRACT &Extract,
                             const Words &W) {
                           Extract.instructionOffset = W[0];
                           Extract.originalComponent = W[1];
                           Extract.textureIndex = W[2];
                           Extract.numTextures = W[3];
                           // W[4] packs three flags: bit 0 for left, bit 1 for right, bit 2 for
                           // reversed. The shifts don't mask, so the type of each field decides
                           // what stays of the higher bits.
                           Extract.isLeftShift = W[4];
                           Extract.isRightShift = W[4] >> 1;
                           Extract.isReversed = W[4] >> 2;
                           return Textures.addRange(W[2], W[3]) ? nullptr : HighTexture;
                         }))
    return Failure;
  return Textures.fill(F, Record.textureIndices);
}

uint32_t fillR24UnormPatchingInfo(Filling &F, metadata::PAVONA_R24_UNORM_PATCHING_INFO &Record) {
  TextureSet Textures;
  if (uint32_t Failure =
          convertSection(F, SECT_44, Record.numReads, Record.reads,
                         [&](metadata::PAVONA_R24_UNORM_PATCHING_READ &Read, const Words &W) {
                           Read = {W[0], W[1], W[2]};
                           if (!Textures.add(W[1]))
                             return HighTexture;
                           // Must be tested before the shift, which C++ leaves undefined from 32
                           // on.
                           if (W[2] >= 32)
                             return "Unexpectedly high sampler index in patching metadata.\n";
                           Record.samplerIndices.word |= 1u << W[2];
                           // The cast gives all returns of the lambda one type. A bare nullptr
                           // would be deduced as another and not compile.
                           return static_cast<const char *>(nullptr);
                         }))
    return Failure;
  return Textures.fill(F, Record.textureIndices);
}

/// Conditions on constants that the driver evaluates, so that branches can test a bit.
uint32_t fillBooleanCfMaskInfo(Filling &F, metadata::PAVONA_BOOLEAN_CF_MASK_INFO &Record) {
  return convertSection(
      F, SECT_BRANCHES, Record.numConstantExpressions, Record.constantExpressions,
      [](metadata::PAVONA_BOOLEAN_CONSTANT_EXPRESSION &Expression, const Words &W) {
        // Values 0, 1 and 16 to 31 are passed on. Another one, such as 5, becomes ~0u but isn't a
        // failure, unlike an index of 32 or more.
        bool IsKnown = W[4] <= 1 || (W[4] >= 16 && W[4] <= 31);
        Expression = {W[0], W[1], W[2], W[3], IsKnown ? W[4] : ~0u};
        return W[0] < 32 ? nullptr : "Unexpectedly high cf mask index.\n";
      });
}

} // namespace zcc
