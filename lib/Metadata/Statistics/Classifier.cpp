//===- Classifier.cpp - What each instruction word counts as --------------===//
//
// Every word counts in several ways: as what it is, in front of the shader or within it, and within
// its loops. A family has the counters of one kind for all of these.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Statistics/Classifier.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Foundation/Architecture.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

using S = ShaderStatistics;

/// An instruction class, which is counted in all scopes.
#define CLASS(Name)                                                                                \
  CounterFamily {                                                                                  \
    &S::Name, &S::Name##_rpt, &S::Name##_weighted, &S::Name##_rpt_weighted, &S::preamble_##Name,   \
        &S::preamble_##Name##_rpt                                                                  \
  }
// The preamble slots are null because countInLoop() turns away words of the preamble.
#define IN_LOOP(Name)                                                                              \
  CounterFamily {                                                                                  \
    &S::Name##_in_loop, &S::Name##_in_loop_rpt, &S::Name##_in_loop_weighted,                       \
        &S::Name##_in_loop_rpt_weighted, nullptr, nullptr                                          \
  }
/// Texture forms and flow have no counters for repeats.
#define TEXTURE(Name)                                                                              \
  CounterFamily {                                                                                  \
    &S::tex_##Name, nullptr, &S::tex_##Name##_weighted, nullptr, &S::tex_preamble_##Name, nullptr  \
  }
// Without repeat counters, callers pass the repeat weight to addTo() as the amount, so a word of
// weight 3 adds 3 to the plain counter.
#define FLOW(Name)                                                                                 \
  CounterFamily { &S::Name, nullptr, &S::Name##_weighted, nullptr, &S::preamble_##Name, nullptr }
// With a null preamble slot, addTo() drops whatever is counted within the preamble.
#define MAIN_ONLY(Name)                                                                            \
  CounterFamily { &S::Name, nullptr, &S::Name##_weighted, nullptr, nullptr, nullptr }
// The slots are, in order: plain, repeated, weighted, repeated and weighted, preamble, preamble
// repeated. count() relies on this order when it regroups them.
#define MEMORY(Name)                                                                               \
  CounterFamily {                                                                                  \
    &S::mem_##Name, &S::mem_##Name##_rpt, &S::mem_##Name##_weighted,                               \
        &S::mem_##Name##_rpt_weighted, &S::mem_preamble_##Name, &S::mem_preamble_##Name##_rpt      \
  }
#define MEMORY_MAIN_ONLY(Name)                                                                     \
  CounterFamily {                                                                                  \
    &S::mem_##Name, &S::mem_##Name##_rpt, &S::mem_##Name##_weighted,                               \
        &S::mem_##Name##_rpt_weighted, nullptr, nullptr                                            \
  }
// Has the slots of FLOW, but its amounts are bytes.
#define SIZE(Name)                                                                                 \
  CounterFamily { &S::Name, nullptr, &S::Name##_weighted, nullptr, &S::preamble_##Name, nullptr }

constexpr bool isSet(uint64_t Word, unsigned Bit) { return Word >> Bit & 1; }
// Both ends are included, so bits 40 to 42 give a number from 0 to 7. The range must be narrower
// than 64 bits, or the shift that builds the mask is undefined.
constexpr uint32_t getBits(uint64_t Word, unsigned First, unsigned Last) {
  return Word >> First & ((uint64_t(1) << (Last - First + 1)) - 1);
}
// The value of ei_pos as long as no word has ended the interpolation.
constexpr uint32_t NoPosition = ~0u;

namespace Flow {
// Values of bits 55 to 58. Bit 49 selects a second set of meanings, for which Branch and Jump
// count as stks and stkr. The names without a number continue from 10, so NonPreemptStart is 11
// and PredE is 15, the largest value of the field.
enum : uint32_t {
  Nop,
  Branch,
  Jump,
  Kill = 5,
  End = 6,
  PreambleStart = 7,
  PreambleEnd = 8,
  VertexEnd = 10,
  NonPreemptStart,
  NonPreemptEnd,
  PredT,
  PredF,
  PredE
};
}

} // namespace

//===----------------------------------------------------------------------===//
// Counting
//===----------------------------------------------------------------------===//

void StatisticsClassifier::addTo(const CounterFamily &Family, uint32_t Amount) {
  // A word counts either for the preamble or for the main part, never for both. Loop weights don't
  // apply in the preamble, and a family without a preamble counter adds nothing there.
  if (InPreamble) {
    if (Family.Preamble)
      S.*Family.Preamble += Amount;
    return;
  }
  // Plain is used without a check, so every family that gets here outside the preamble must have
  // it.
  S.*Family.Plain += Amount;
  // An amount of 3 at a loop weight of 8 adds 3 to the plain counter and 24 to the weighted one.
  if (Family.Weighted)
    S.*Family.Weighted += Loops.getWeight() * Amount;
}

// The word itself counts once and its repeats count by Weight: an arithmetic word of weight 4 adds
// 1 to alu and 4 to alu_rpt. For the second step the repeat counters move into the plain slots of
// a temporary family, so addTo() treats preamble and loops alike for both.
void StatisticsClassifier::count(const CounterFamily &Family, uint32_t Weight) {
  addTo(Family, 1);
  if (Family.Repeated)
    addTo({Family.Repeated, nullptr, Family.RepeatedWeighted, nullptr, Family.PreambleRepeated,
           nullptr},
          Weight);
}

void StatisticsClassifier::countInLoop(const CounterFamily &Family, uint32_t Weight) {
  if (!InPreamble && Loops.isInLoop())
    count(Family, Weight);
}

bool StatisticsClassifier::isSince(uint32_t First) const {
  return zgpu::isSince(Architecture, zgpu::Architecture(First));
}

//===----------------------------------------------------------------------===//
// Flow, moves, arithmetic
//===----------------------------------------------------------------------===//

uint32_t StatisticsClassifier::classifyFlow(uint64_t Word) {
  // The three bits hold the additional repeats, which makes the weight 1 to 8. The returned weight
  // is what classify() adds to the repeated total.
  uint32_t Opcode = getBits(Word, 55, 58), Weight = getBits(Word, 40, 42) + 1;
  bool IsSpecial = isSet(Word, 49);
  // Tested before bit 49 is looked at, so a nop is a nop with or without it.
  if (Opcode == Flow::Nop) {
    count(CLASS(nop), Weight);
    count(CLASS(all_nop), Weight);
    countInLoop(IN_LOOP(nop), Weight);
    S.eq_count += !InPreamble && isSet(Word, 48);
    // classify() has already counted this word in all, so subtracting 1 gives its index among the
    // main words, with 0 for the first. A later marked nop overwrites the position.
    if (!InPreamble && isSet(Word, 32))
      S.eolm_pos = S.all - 1;
    if (!InPreamble && isSet(Word, 33))
      S.eogm_pos = S.all - 1;
    return Weight;
  }
  if (IsSpecial) {
    switch (Opcode) {
    case Flow::PreambleStart:
      // Counted before the flag changes, so that the flow count of the starting word goes to the
      // main part.
      addTo(FLOW(flow), Weight);
      InPreamble = true;
      // Keeps a value that is already there and otherwise sets 1.
      S.EP = S.EP ? S.EP : 1;
      return Weight;
    case Flow::PreambleEnd:
      // Cleared ahead of the shared flow count below, which therefore lands in the main part.
      InPreamble = false;
      break;
    case Flow::Branch:
      // The amount is a truth value, 1 in the main part and 0 in the preamble.
      addTo(MAIN_ONLY(stks), !InPreamble);
      break;
    case Flow::Jump:
      addTo(MAIN_ONLY(stkr), !InPreamble);
      break;
    case Flow::NonPreemptStart:
      // Before Kite the amount is 0, and the word counts only as flow.
      addTo(MAIN_ONLY(nps), !InPreamble && isSince(Kite));
      break;
    case Flow::NonPreemptEnd:
      addTo(MAIN_ONLY(npe), !InPreamble && isSince(Kite));
      break;
    case Flow::PredT:
      addTo(FLOW(predt), Weight);
      break;
    case Flow::PredF:
      addTo(FLOW(predf), Weight);
      break;
    case Flow::PredE:
      addTo(FLOW(prede), Weight);
      break;
    }
    // Reached by all special words except the start of the preamble, including those without a
    // case above.
    addTo(FLOW(flow), Weight);
    return Weight;
  }

  if (Opcode == Flow::Branch) {
    enum { Any = 1, All, OnState };
    // From Oriole on, a branch counts once whatever its repeat bits hold. This also reaches the
    // flow count and the returned weight below.
    if (isSince(Oriole))
      Weight = 1;
    // Other values of this field add to none of the three counters; the branch still counts as
    // flow.
    switch (getBits(Word, 37, 39)) {
    case Any:
      addTo(FLOW(brao), Weight);
      break;
    case All:
      addTo(FLOW(braa), Weight);
      break;
    case OnState:
      addTo(FLOW(brac), Weight);
      break;
    }
  }
  // The low 32 bits are read as a signed distance, and a negative one jumps backwards and so
  // closes a loop. 0xFFFFFFFB, for example, is -5.
  if ((Opcode == Flow::Branch || Opcode == Flow::Jump) && int32_t(Word) < 0 && !InPreamble)
    addTo(MAIN_ONLY(loop), 1);
  // Assigned and not added, so the last kill decides: the result is the number of texture words in
  // front of it. The weighted value scales that number by the loop weight at the kill.
  if (Opcode == Flow::Kill) {
    S.tex_befkill = InPreamble ? 0 : S.texld;
    S.tex_befkill_weighted = Loops.getWeight() * S.tex_befkill;
  }
  // syei gathers waits until the interpolation ends. If the shader ends without such a point, what
  // has been gathered so far is dropped.
  if (Opcode == Flow::End && S.ei_pos == NoPosition)
    S.syei = S.syei_weighted = 0;
  addTo(FLOW(flow), Weight);
  return Weight;
}

uint32_t StatisticsClassifier::classifyMove(uint64_t Word) {
  constexpr uint32_t AddressRegister = 244;
  uint32_t Weight = getBits(Word, 40, 41) + 1;
  // The type codes of source and destination. Half and full floats are 0 and 1, so a sum of 1
  // means one of each, in either direction.
  uint32_t From = getBits(Word, 50, 52), To = getBits(Word, 46, 48);
  count(CLASS(move_class), Weight);
  if (From + To == 1) // between half and full floats
    count(CLASS(fpconvert), Weight);
  // Half requires the lowest bit of both type codes to be clear; one full side is enough to make
  // it a full move.
  bool IsHalf = !isSet(Word, 50) && !isSet(Word, 46);
  count(IsHalf ? CLASS(half_move) : CLASS(move), Weight);
  countInLoop(IsHalf ? IN_LOOP(half_move) : IN_LOOP(move), Weight);
  if (getBits(Word, 57, 58) == 3)
    count(CLASS(movmsk), Weight);
  // A write to the address register opens a lock region, or restarts one that is open. LockStart
  // already includes this word, while LockStartRepeated doesn't yet include its weight, because
  // classify() adds weights last.
  if (!isSet(Word, 43) && getBits(Word, 32, 39) == AddressRegister) {
    InLockRegion = true;
    LockStart = S.all;
    LockStartRepeated = S.all_rpt;
  }
  return Weight;
}

/// Is this word of three sources one of half precision?
static bool isHalfAlu3(uint64_t Word, bool IsOriole) {
  // Bit 13 selects a second set of opcodes with rules of its own. There, 8 to 12 are half if bit
  // 42 is clear, 4 and 6 always are, and 1 is from Oriole on if bit 46 is set.
  uint32_t Opcode = getBits(Word, 55, 58);
  if (isSet(Word, 13)) {
    if (Opcode >= 8 && Opcode <= 12)
      return !isSet(Word, 42);
    return Opcode == 4 || Opcode == 6 || (Opcode == 1 && IsOriole && isSet(Word, 46));
  }
  // One bit for each opcode that is always full: 1, 3, 4, 5, 7, 9, 11, 13 and 15. Of the others, 0
  // and 2 are half only while bit 46 is clear. Opcode 6 finds its bit clear and is half.
  constexpr uint32_t FullOpcodes = 0xAABA;
  return !(FullOpcodes >> Opcode & 1) && ((Opcode != 0 && Opcode != 2) || !isSet(Word, 46));
}

uint32_t StatisticsClassifier::classifyArithmetic(uint64_t Word) {
  bool IsAlu2 = isa::getCategory(Word) == isa::Category::Alu2;
  // Words of two sources have an opcode of six bits, those of three sources one of four bits, so
  // the same number means different things in the two.
  uint32_t Opcode = IsAlu2 ? getBits(Word, 53, 58) : getBits(Word, 55, 58);
  uint32_t Repeat = getBits(Word, 40, 41);
  if (!IsAlu2 && isSet(Word, 13) && Opcode == 1 && isSince(Oriole))
    Repeat = 0; // these bits say its types
  uint32_t Weight = Repeat + 1;
  bool IsHalf = IsAlu2 ? !isSet(Word, 52) : isHalfAlu3(Word, isSince(Oriole));
  count(IsHalf ? CLASS(half_alu) : CLASS(alu), Weight);
  countInLoop(IsHalf ? IN_LOOP(half_alu) : IN_LOOP(alu), Weight);

  constexpr uint32_t Interpolation = 57, Flat = 4;
  if (IsAlu2 && Opcode == Interpolation) {
    count(getBits(Word, 48, 50) == Flat ? CLASS(flat_bary) : CLASS(bary), Weight);
    // Marks the end of the interpolation by the index of this word. classifyWaits() runs
    // afterwards and sees the new position, so a wait on this very word no longer counts for syei.
    if (!InPreamble && isSet(Word, 47))
      S.ei_pos = S.all - 1;
  }
  // Two separate bits form a number from 0 to 3, with bit 43 as the low one. They are nops only in
  // a word that isn't repeated; countBankConflict() reads bits 15 and 43 of repeated words as
  // register advances.
  uint32_t Nops = isSet(Word, 43) + 2 * isSet(Word, IsAlu2 ? 51 : 15);
  if (!Repeat && Nops) {
    count(CLASS(post_nop), Nops);
    count(CLASS(all_nop), Nops);
    // These nops have no word of their own, so only the repeated total grows. A word of weight 1
    // with 3 nops adds 4 to all_rpt: 3 here and 1 in classify().
    addTo({&S::all_rpt, nullptr, &S::all_rpt_weighted, nullptr, &S::preamble_all_rpt, nullptr},
          Nops);
  }
  if (!IsAlu2) {
    // The upper three bits of the opcode: values 4 to 6 cover the opcodes 8 to 13.
    if (!isSet(Word, 13) && getBits(Word, 56, 58) >= 4 && getBits(Word, 56, 58) <= 6)
      count(CLASS(sel), Weight);
    // Words of three sources leave here, because the opcodes in the switch below are those of two
    // sources.
    countBankConflict(Word, Repeat, IsHalf);
    return Weight;
  }
  // These classes come on top of alu or half_alu. An opcode without a case has only been counted
  // there.
  switch (Opcode) {
  case 5:
  case 7:
  case 20:
  case 21:
  case 33:
  case 34:
    count(CLASS(cmp), Weight);
    break;
  case 1:
  case 22:
  case 23:
    count(CLASS(min), Weight);
    break;
  case 2:
  case 24:
  case 25:
    count(CLASS(max), Weight);
    break;
  case 11:
  case 12:
    count(CLASS(rnd), Weight);
    break;
  case 9:
    count(CLASS(floor), Weight);
    break;
  case 10:
    count(CLASS(ceil), Weight);
    break;
  }
  return Weight;
}

/// Three registers out of one bank take one more cycle.
void StatisticsClassifier::countBankConflict(uint64_t Word, uint32_t Repeat, bool IsHalf) {
  uint32_t Sources[] = {getBits(Word, 0, 7), getBits(Word, 16, 23), getBits(Word, 47, 54)};
  // Words with one of these bits set, or with the same register in two sources, are left out.
  bool HasOthers = isSet(Word, 11) || isSet(Word, 12) || isSet(Word, 27) || isSet(Word, 28);
  if (HasOthers || Sources[0] == Sources[1] || Sources[1] == Sources[2] || Sources[0] == Sources[2])
    return;
  // A mask for the low bits of a register number: two bits and thus four banks for half registers,
  // one bit and two banks for full ones. Full registers 2, 4 and 8 share a bank; as half registers
  // 2 and 4 don't, while 1, 5 and 9 do.
  uint32_t Banks = IsHalf ? 3 : 1;
  // Comparing the first source with the other two is enough, since two sources equal to it in
  // these bits are equal to each other.
  if ((Sources[0] ^ Sources[1]) & Banks || (Sources[0] ^ Sources[2]) & Banks)
    return;
  // If all three registers advance together they stay in one common bank, so every repetition
  // conflicts: a repeat of 2 counts 3. Otherwise the conflict counts once.
  bool AllAdvance = isSet(Word, 15) && isSet(Word, 29) && isSet(Word, 43);
  count(CLASS(alu3_bank_conflict), Repeat && AllAdvance ? Repeat + 1 : 1);
}

uint32_t StatisticsClassifier::classifyElementary(uint64_t Word) {
  uint32_t Opcode = getBits(Word, 53, 58), Weight = getBits(Word, 40, 41) + 1;
  // Opcodes 9 to 11 are the half forms; the remaining ones count as efu.
  bool IsHalf = Opcode >= 9 && Opcode <= 11;
  count(IsHalf ? CLASS(half_efu) : CLASS(efu), Weight);
  countInLoop(IsHalf ? IN_LOOP(half_efu) : IN_LOOP(efu), Weight);
  return Weight;
}

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

void StatisticsClassifier::countBindless(uint32_t Mode) {
  // Callers translate their own encodings into these three modes. Any value other than the first
  // two counts as divergent.
  enum { Immediate, Uniform, Divergent };
  count(Mode == Immediate ? MEMORY(bindlessi)
        : Mode == Uniform ? MEMORY(bindlessu)
                          : MEMORY(bindlessd));
}

void StatisticsClassifier::countTextureOperation(uint32_t Opcode, uint64_t Word) {
  switch (Opcode) {
  // From Loon on, opcode 8 leaves the switch and takes its row of the table, which counts fsam and
  // sampck instead of conv.
  case 8:
    if (isSince(Loon))
      break;
    return count(TEXTURE(conv));
  // This opcode and the next one always return, which is why their rows in the table are empty.
  case 29:
    return count(isSince(Loon) ? TEXTURE(img_bdl) : TEXTURE(rbi));
  case 30: {
    static constexpr CounterFamily Modes[] = {TEXTURE(hof), TEXTURE(pcmn), TEXTURE(sad),
                                              TEXTURE(ssd)};
    // Counts twice on purpose: once for the group and once for the operation that bits 19 and 20
    // select.
    count(TEXTURE(img));
    return count(Modes[getBits(Word, 19, 20)]);
  }
  }
  // Indexed by the opcode of five bits, so the 32 rows must stay complete and in order. A row
  // names the basic operation and possibly a variant: opcode 5 counts both fsam and lod. Missing
  // columns are empty families.
  static constexpr CounterFamily Operations[][2] = {{TEXTURE(isam)},
                                                    {TEXTURE(isam), TEXTURE(lod)},
                                                    {TEXTURE(isam), TEXTURE(msaa)},
                                                    {TEXTURE(fsam)},
                                                    {TEXTURE(fsam), TEXTURE(bias)},
                                                    {TEXTURE(fsam), TEXTURE(lod)},
                                                    {TEXTURE(fsam), TEXTURE(gquad)},
                                                    {TEXTURE(getlod)},
                                                    {TEXTURE(fsam), TEXTURE(sampck)},
                                                    {TEXTURE(msconv), TEXTURE(msaa)},
                                                    {TEXTURE(getsize)},
                                                    {TEXTURE(getbuf)},
                                                    {TEXTURE(getpos)},
                                                    {TEXTURE(getinfo)},
                                                    {TEXTURE(dsx)},
                                                    {TEXTURE(dsy)},
                                                    {TEXTURE(gatherR), TEXTURE(gather)},
                                                    {TEXTURE(gatherG), TEXTURE(gather)},
                                                    {TEXTURE(gatherB), TEXTURE(gather)},
                                                    {TEXTURE(gatherA), TEXTURE(gather)},
                                                    {TEXTURE(fsam), TEXTURE(gpixel)},
                                                    {TEXTURE(fsam), TEXTURE(gpixel)},
                                                    {TEXTURE(fsam), TEXTURE(gpixel)},
                                                    {TEXTURE(fsam), TEXTURE(gpixel)},
                                                    {TEXTURE(dsxpp)},
                                                    {TEXTURE(dsypp)},
                                                    {TEXTURE(rpos)},
                                                    {TEXTURE(rinfo)},
                                                    {TEXTURE(tcinv)},
                                                    {}, // see above
                                                    {},
                                                    {TEXTURE(tpshfl)}};
  // An empty family has a null plain counter and must be skipped, as addTo() would use that
  // pointer.
  for (const CounterFamily &Family : Operations[Opcode])
    if (Family.Plain)
      count(Family);
}

/// What a sample's word says beside its operation.
void StatisticsClassifier::countSampleForms(uint32_t Opcode, uint64_t Word, bool IsDynamic) {
  // For these three gathers bit 43 isn't taken as reading alpha, whereas opcode 19 gathers alpha
  // and counts whatever its mask says.
  bool IsSingleGather = Opcode >= 16 && Opcode <= 18;
  if (Opcode == 19 || (!IsSingleGather && isSet(Word, 43))) // reads alpha
    count(IsDynamic ? TEXTURE(dyn_a) : TEXTURE(imm_a));
  // Opcodes 8 and 9 are exempt, so bits 48 and 49 say nothing about their coordinates here.
  if (Opcode != 8 && Opcode != 9) {
    if (isSet(Word, 49))
      count(TEXTURE(arr));
    if (isSet(Word, 48))
      count(TEXTURE(threed));
  }
  if (Opcode == 8 && isSet(Word, 53))
    count(TEXTURE(conv_pp));
  if (isSet(Word, 52))
    count(TEXTURE(immoff));
  // Complements classifyTexture(), which may count idx only when bit 51 is set. No word gets it
  // from both places.
  if (!isSet(Word, 51))
    count(TEXTURE(idx));
  if (isSet(Word, 50))
    count(TEXTURE(shadow));
  if (isSet(Word, 18))
    count(TEXTURE(lclamp));
}

uint32_t StatisticsClassifier::classifyTexture(uint64_t Word) {
  // The weight is the number of components written: a mask of 1011 gives 3. An empty mask gives 0,
  // and the word then adds nothing to the repeated counters.
  uint32_t Opcode = getBits(Word, 54, 58), Weight = countPopulation(getBits(Word, 40, 43));
  count(CLASS(texld), Weight);
  countInLoop(IN_LOOP(texld), Weight);
  countTextureOperation(Opcode, Word);

  bool IsFromRegister = isSet(Word, 51);
  // A value of 3 in bits 30 and 31 is the immediate bindless form, so such a word isn't dynamic
  // although bit 51 is set.
  bool IsDynamic = IsFromRegister && getBits(Word, 30, 31) != 3;
  if (Opcode <= 6 && IsFromRegister) {
    static constexpr CounterFamily Modes[] = {TEXTURE(s2mode0), TEXTURE(s2mode1), TEXTURE(s2mode2),
                                              TEXTURE(s2mode3), TEXTURE(s2mode4), TEXTURE(s2mode5),
                                              TEXTURE(s2mode6), TEXTURE(s2mode7)};
    count(Modes[getBits(Word, 29, 31)]);
  }
  count(IsDynamic ? TEXTURE(dyn) : TEXTURE(imm));
  if (Opcode <= 6 || Opcode == 8 || Opcode == 9 || (Opcode >= 16 && Opcode <= 23))
    countSampleForms(Opcode, Word, IsDynamic);
  if (IsFromRegister) {
    // Seen as the three-bit mode of bits 29 to 31, the first test takes modes 6 and 7, the second
    // 1 and 5, the third 2 and 3. Modes 0 and 4 remain, which aren't bindless and count as idx
    // below instead of offset.
    if (getBits(Word, 30, 31) == 3)
      countBindless(0);
    else if (getBits(Word, 29, 30) == 1)
      countBindless(1);
    else if (getBits(Word, 30, 31) == 1)
      countBindless(2);
    uint32_t Mode = getBits(Word, 29, 31);
    count(Mode != 0 && Mode != 4 ? TEXTURE(offset) : TEXTURE(idx));
  }
  // Within a lock region a texture word adds a fixed cost straight to lockR_rpt. The weights of
  // the region's words are added separately when classify() closes it.
  if (InLockRegion && !InPreamble) {
    constexpr uint32_t CyclesOfTexture = 100;
    S.lockR_rpt += CyclesOfTexture;
    S.lockR_rpt_weighted += CyclesOfTexture * Loops.getWeight();
  }
  return Weight;
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

namespace {

// What a decoder of memory words returns. Empty Counters mean that the word wasn't recognized, and
// classifyMemory() then counts it as memory only.
struct MemoryKind {
  CounterFamily Counters = {};
  CounterFamily Size = {}; ///< empty: isn't sized
  bool IsStore = false;
  bool HasAddress = false; ///< an address out of two registers
};

// A single name yields both the mem_ counters and the size counters, so ldg stands for mem_ldg and
// ldgsize.
#define LOAD(Name)                                                                                 \
  MemoryKind { MEMORY(Name), SIZE(Name##size), false, false }
#define STORE(Name)                                                                                \
  MemoryKind { MEMORY(Name), SIZE(Name##size), true, false }
#define PLAIN(Name)                                                                                \
  MemoryKind { MEMORY(Name), {}, false, false }
#define MAIN(Name)                                                                                 \
  MemoryKind { MEMORY_MAIN_ONLY(Name), {}, false, false }

// Works on its own copy, so it can wrap the value of any of the macros above.
MemoryKind withAddress(MemoryKind Kind) {
  Kind.HasAddress = true;
  return Kind;
}

/// The extended form, for resources.
MemoryKind getResourceKind(uint64_t Word) {
  // Bits 14 to 19 hold the operation here; for some of them bit 0 chooses the form with an
  // address. An unknown operation falls through to an empty kind.
  switch (getBits(Word, 14, 19)) {
  case 6:
  case 9:
  case 10:
    return isSet(Word, 0) ? withAddress(LOAD(ldiba)) : LOAD(ldib);
  case 7:
    return PLAIN(ldib_b);
  case 8:
    return PLAIN(ldib_b_c);
  case 12:
    return PLAIN(resbase);
  case 13:
    return PLAIN(reslayout);
  case 27:
  case 28:
  case 29:
  case 31:
    return isSet(Word, 0) ? withAddress(STORE(stiba)) : STORE(stib);
  case 30:
    return isSet(Word, 52) ? PLAIN(ldck) : withAddress(LOAD(ldca));
  case 32:
    return MAIN(pipr);
  case 33:
    return MAIN(pipc);
  case 34:
    return MAIN(emit);
  case 36:
    return MAIN(getspid);
  case 37:
    return MAIN(getwid);
  case 16:
  case 17:
  case 18:
  case 19:
  case 20:
  case 21:
  case 22:
  case 23:
  case 24:
  case 25:
  case 26:
    return PLAIN(atomicg);
  }
  return {};
}

MemoryKind getPlainKind(uint64_t Word, bool IsKite) {
  uint32_t Opcode = getBits(Word, 54, 58);
  switch (Opcode) {
  // The order of the tests matters: with bits 0 and 52 both set it is ldgk, whatever bit 22 says.
  case 0:
    return isSet(Word, 0) && isSet(Word, 52) ? LOAD(ldgk)
           : isSet(Word, 22)                 ? withAddress(LOAD(ldga))
                                             : LOAD(ldg);
  case 1:
    return LOAD(ldl);
  case 2:
    return LOAD(ldp);
  case 3:
    return isSet(Word, 52) ? withAddress(STORE(stga)) : STORE(stg);
  case 4:
    return STORE(stl);
  case 5:
    return STORE(stp);
  case 7:
    return PLAIN(g2l);
  case 8:
    return PLAIN(l2g);
  case 10:
    return LOAD(ldlw);
  case 11:
    return STORE(stlw);
  case 12:
    return LOAD(ldgen);
  case 13:
    return STORE(stgen);
  case 14:
    return PLAIN(ray_int);
  // Opcodes 27 and 28 changed their meaning with Kite, so the architecture has to be asked before
  // bit 0 is.
  case 27:
    return IsKite ? PLAIN(shfl) : isSet(Word, 0) ? LOAD(ldgb) : withAddress(LOAD(ldgba));
  case 28:
    return IsKite ? STORE(stc) : isSet(Word, 0) ? withAddress(STORE(stgba)) : STORE(stgb);
  case 29:
    return STORE(stsc);
  case 31:
    return LOAD(ldlv);
  }
  // The atomics form a range, handled after the switch. Bit 52 separates atomicl from the global
  // ones, and for those bit 0 adds the address.
  if (Opcode >= 16 && Opcode <= 26)
    return !isSet(Word, 52) ? PLAIN(atomicl)
           : isSet(Word, 0) ? withAddress(PLAIN(atomicga))
                            : PLAIN(atomicg);
  return {};
}

/// How many elements a word moves. The last number of an atomic is its buffer's, that of a shuffle
/// its distance.
uint32_t getElementCount(const MemoryKind &Kind, const ISAInstruction &I) {
  // A count from the decoded modifiers wins if it isn't 0; otherwise the last operand may hold it.
  if (auto *Modifiers = std::get_if<ISALdstModifiers>(&I.modifiers); Modifiers && Modifiers->count)
    return Modifiers->count;
  // The two transfers have no size counters, so they are recognized by their counter's member
  // pointer. The last number is trusted as a count only for them and for sized kinds, and a value
  // below 1 becomes 1.
  const bool IsTransfer = Kind.Counters.Plain == &S::mem_g2l || Kind.Counters.Plain == &S::mem_l2g;
  if ((Kind.Size.Plain || IsTransfer) && !I.srcs.empty() &&
      I.srcs.back().value.tag == ISAOperandValue::Integer)
    return std::max(1, I.srcs.back().value.integer());
  return 1;
}

} // namespace

uint32_t StatisticsClassifier::classifyMemory(uint64_t Word) {
  // Needs all three conditions. Before Kite a word with both bits set is still read as a plain
  // one.
  bool IsExtended = isSet(Word, 22) && isSet(Word, 53) && isSince(Kite);
  MemoryKind Kind = IsExtended ? getResourceKind(Word) : getPlainKind(Word, isSince(Kite));
  uint32_t Elements = getElementCount(Kind, decodeISAWord(Architecture, Word));
  // Counted before the kind is checked, so unrecognized words still appear in the memory totals.
  count(CLASS(memory), Elements);
  countInLoop(IN_LOOP(memory), Elements);
  if (!Kind.Counters.Plain)
    return Elements;
  count(Kind.Counters, Elements);
  if (Kind.HasAddress)
    count(MEMORY(addr));
  // From Kite on, plain opcode 27 is the shuffle. It is counted again if its two register fields,
  // bits 32 to 39 and 1 to 8, are equal.
  if (getBits(Word, 54, 58) == 27 && !IsExtended && isSince(Kite) &&
      getBits(Word, 32, 39) == getBits(Word, 1, 8))
    count(MEMORY(shflsame));
  // Values 4 to 6 of this field become 0 to 2, the modes that countBindless() expects.
  if (IsExtended && getBits(Word, 6, 8) >= 4 && getBits(Word, 6, 8) <= 6)
    countBindless(getBits(Word, 6, 8) - 4);
  if (Kind.Size.Plain) {
    // Elements have 1, 2 or 4 bytes, and the test for one byte comes first because it overrides
    // bit 49. A load of 3 elements with only bit 49 set adds 12 to its own size and to that of all
    // loads.
    uint32_t ElementBytes = getBits(Word, 50, 51) == 3 ? 1 : isSet(Word, 49) ? 4 : 2;
    addTo(Kind.Size, ElementBytes * Elements);
    addTo(Kind.IsStore ? SIZE(memory_stAllsize) : SIZE(memory_ldAllsize), ElementBytes * Elements);
  }
  return Elements;
}

//===----------------------------------------------------------------------===//
// Synchronisation
//===----------------------------------------------------------------------===//

void StatisticsClassifier::classifySync(uint64_t Word) {
  // Every word of this category counts as sync; the switch adds what it is in particular. An
  // opcode without a case stops at this count.
  addTo(FLOW(sync), 1);
  uint32_t Variant = getBits(Word, 51, 52);
  switch (getBits(Word, 55, 58)) {
  case 0:
    return addTo(FLOW(bar), 1);
  case 1:
    return addTo(FLOW(fence), 1);
  case 2:
    return addTo(FLOW(sleep), 1);
  case 3:
    return addTo(FLOW(icinv), 1);
  case 4:
    return addTo(FLOW(dccln), 1);
  case 5:
    // Variant 2 is a class of its own only from Loon on; earlier it counts as dcinv like the other
    // variants.
    return addTo(isSince(Loon) && Variant == 2 ? FLOW(ccinv) : FLOW(dcinv), 1);
  case 6:
    return addTo(FLOW(dcflu), 1);
  case 7:
    addTo(FLOW(wavesync), 1);
    // From Loon on the word counts a second time, as a lock for variant 0 and as an unlock for any
    // other.
    if (isSince(Loon))
      addTo(Variant ? FLOW(unlock) : FLOW(lock), 1);
    return;
  case 8:
    return addTo(FLOW(alias), 1);
  case 9:
    return addTo(FLOW(avgs), 1);
  case 10:
    return addTo(FLOW(uvgs), 1);
  case 11:
    if (isSince(Oriole)) {
      addTo(FLOW(dwp), 1);
      addTo(isSet(Word, 51) ? FLOW(rejoin) : FLOW(split), 1);
    }
    return;
  case 14:
    // This form is itself a wait. A made-up word with nothing but bit 60 set passes through
    // classifyWaits(), so lsync and its related counters grow, but not ssync.
    if (isSet(Word, 51))
      classifyWaits(uint64_t(1) << 60);
  }
}

/// Flags by which a word waits for operations in front of it.
void StatisticsClassifier::classifyWaits(uint64_t Word) {
  // Relies on the order of the categories: bit 44 is read as a wait only up to Efu.
  bool CanWaitShortly = isa::getCategory(Word) <= isa::Category::Efu;
  bool IsInLoop = !InPreamble && Loops.isInLoop();
  if (isSet(Word, 60)) {
    addTo(FLOW(lsync), 1);
    if (IsInLoop)
      addTo(MAIN_ONLY(lsync_in_loop), 1);
    // Counts until classifyArithmetic() sets ei_pos, so syei holds the waits in front of the first
    // word that ends the interpolation.
    if (!InPreamble && S.ei_pos == NoPosition)
      addTo(MAIN_ONLY(syei), 1);
    // A move that has just opened the region is already inside it here, so its own wait counts
    // too.
    if (!InPreamble && InLockRegion)
      addTo(MAIN_ONLY(sya0), 1);
  }
  if (CanWaitShortly && isSet(Word, 44)) {
    addTo(FLOW(ssync), 1);
    if (IsInLoop)
      addTo(MAIN_ONLY(ssync_in_loop), 1);
  }
}

//===----------------------------------------------------------------------===//
// All words
//===----------------------------------------------------------------------===//

void StatisticsClassifier::classify(uint64_t Word) {
  constexpr CounterFamily All = {&S::all, nullptr,          &S::all_weighted,
                                 nullptr, &S::preamble_all, nullptr};
  constexpr CounterFamily AllRepeated = {
      &S::all_rpt, nullptr, &S::all_rpt_weighted, nullptr, &S::preamble_all_rpt, nullptr};
  // Must come before the category's function: the positions taken there are S.all - 1. The
  // repeated total has to wait until the weight is known and is added last.
  addTo(All, 1);
  uint32_t Weight = 1;
  switch (isa::getCategory(Word)) {
  case isa::Category::Flow:
    Weight = classifyFlow(Word);
    break;
  case isa::Category::Mov:
    Weight = classifyMove(Word);
    break;
  case isa::Category::Alu2:
  case isa::Category::Alu3:
    Weight = classifyArithmetic(Word);
    break;
  case isa::Category::Efu:
    Weight = classifyElementary(Word);
    break;
  case isa::Category::Tex:
    Weight = classifyTexture(Word);
    break;
  case isa::Category::Ldst:
    Weight = classifyMemory(Word);
    break;
  case isa::Category::Sync:
    classifySync(Word);
    break;
  }
  // Runs after the category's function because it depends on the ei_pos and InLockRegion that this
  // word may just have set.
  classifyWaits(Word);
  // Bit 45 of a word up to Efu closes the region. In the preamble it closes without being counted.
  if (InLockRegion && isa::getCategory(Word) <= isa::Category::Efu && isSet(Word, 45)) {
    if (!InPreamble) {
      // The plain count covers the words after the opening move up to and including this one: a
      // region opened with all at 10 and closed with all at 13 has 3. The repeated count instead
      // includes the opening move's weight and leaves out this word's, which is added only below.
      uint32_t Count = S.all - LockStart, Repeated = S.all_rpt - LockStartRepeated;
      addTo(MAIN_ONLY(lockR), Count);
      addTo(MAIN_ONLY(lockR_rpt), Repeated);
    }
    InLockRegion = false;
  }
  addTo(AllRepeated, Weight);
}

// Walks the words in order, as the preamble, lock and position state all carry over from one word
// to the next.
void StatisticsClassifier::run(bool IsVertexShader) {
  // Bit 49 must be clear, since a special word with the same opcode means something else.
  auto isFlow = [](uint64_t Word, uint32_t Opcode) {
    return isa::getCategory(Word) == isa::Category::Flow && getBits(Word, 55, 58) == Opcode &&
           !isSet(Word, 49);
  };
  uint32_t Last = Flow::End;
  // The end of the vertex part counts as the last word only if the shader has one; otherwise the
  // ordinary end does. This needs a look through all words before the counting starts.
  if (IsVertexShader && any_of(Words, [&](uint64_t Word) { return isFlow(Word, Flow::VertexEnd); }))
    Last = Flow::VertexEnd;
  for (size_t I = 0; I != Words.size(); ++I) {
    // The loop state must be moved to this word first, because classify() reads the weight and the
    // nesting from it.
    Loops.enter(I);
    classify(Words[I]);
    // A vertex shader stops right after its last word, which has been counted by then. Other
    // shaders are counted to the end of the list, even past an end word.
    if (IsVertexShader && isFlow(Words[I], Last))
      return;
  }
}

} // namespace zcc
