//===- Cycles.cpp - What a wave does with its time ------------------------===//

#include "Cycles.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "Machine.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu::execution {

static bool writesUniform(const ISAInstruction &I) {
  return any_of(I.dsts, [](const auto &Operand) {
    return Operand.value.tag == ISAOperandValue::Register &&
           (Operand.value.reg.file == ISARegisterFile::Uniform ||
            Operand.value.reg.file == ISARegisterFile::UniformPredicate);
  });
}

/// What others wait for with (ss) or (sy), and how long it takes. Neither: the word ends in order.
static void addLatency(const ISAInstruction &I, uint64_t Now, uint64_t &Short, uint64_t &Long) {
  constexpr unsigned Elementary = 10, Texture = 47, Memory = 23, LocalMemory = 13,
                     SharedResult = 10;
  switch (getUnit(I)) {
  case Unit::Alu: // the scalar ALU itself reads its results without a wait
    if (writesUniform(I))
      Short = std::max(Short, Now + SharedResult);
    break;
  case Unit::Efu:
    Short = std::max(Short, Now + Elementary);
    break;
  case Unit::Tex:
    Long = std::max(Long, Now + Texture);
    break;
  case Unit::Memory:
    if (isShortMemoryAccess(I))
      Short = std::max(Short, Now + LocalMemory);
    else
      Long = std::max(Long, Now + Memory);
    break;
  default:
    break;
  }
}

void WaveCycles::Times::operator+=(const Times &Other) {
  Work += Other.Work;
  Gaps += Other.Gaps;
  ShortWaits += Other.ShortWaits;
  LongWaits += Other.LongWaits;
}

void WaveCycles::begin(const Program &P, size_t Waves) {
  Clocks.clear();
  NumWaves += Waves;
  FullRegisters = std::max(FullRegisters, P.FullRegisters);
  HalfRegisters = std::max(HalfRegisters, P.HalfRegisters);
  Fibers = std::max(Fibers, P.WaveSize);
  if (P.MaxWaves)
    MaxWaves = std::min(MaxWaves, P.MaxWaves);
}

void WaveCycles::add(const Wave &W, const ISAInstruction &I, uint32_t Number, uint64_t Busy,
                     uint64_t Gap) {
  Clock &C = Clocks[&W];
  Word &Row = Words[Number];
  if (!Row.NumRuns++) {
    raw_string_ostream OS(Row.Text);
    printISAInstruction({Number, {}}, OS, I);
  }
  Times Spent;
  if (I.flags.ss && C.ShortIsDone > C.Now) {
    Spent.ShortWaits = C.ShortIsDone - C.Now;
    C.Now = C.ShortIsDone;
  }
  if (I.flags.sy && C.LongIsDone > C.Now) {
    Spent.LongWaits = C.LongIsDone - C.Now;
    C.Now = C.LongIsDone;
  }
  // Other units take a word in one cycle, and go on by themselves.
  Busy = std::max<uint64_t>(Busy, 1);
  C.Now += Busy;
  Spent.Gaps = Gap;
  Spent.Work = Busy - Gap;
  addLatency(I, C.Now, C.ShortIsDone, C.LongIsDone);
  Row.Spent += Spent;
}

WaveCycles::Times WaveCycles::getSum() const {
  Times Sum;
  for (const auto &[Number, Row] : Words)
    Sum += Row.Spent;
  return Sum;
}

void WaveCycles::print(raw_ostream &OS, StringRef Name, bool AllWords) const {
  const Times Sum = getSum();
  const double All = std::max<uint64_t>(Sum.sum(), 1), Waves = std::max<uint64_t>(NumWaves, 1);
  OS << Name << ": " << format("%.0f", Sum.sum() / Waves) << " cycles a wave, " << FullRegisters
     << " full and " << HalfRegisters << " half registers";
  if (MaxWaves != ~0u)
    OS << ", " << MaxWaves << " waves at a time";
  OS << format("\n  work %.0f %%, gaps %.0f %%, waits for short operations %.0f %%, for loads and "
               "textures %.0f %%\n",
               100 * Sum.Work / All, 100 * Sum.Gaps / All, 100 * Sum.ShortWaits / All,
               100 * Sum.LongWaits / All);

  std::vector<std::pair<uint32_t, const Word *>> Shown;
  for (const auto &[Number, Row] : Words)
    Shown.push_back({Number, &Row});
  if (!AllWords) {
    constexpr size_t Costliest = 10;
    llvm::stable_sort(Shown, [](const auto &A, const auto &B) {
      return A.second->Spent.sum() > B.second->Spent.sum();
    });
    Shown.resize(std::min(Shown.size(), Costliest));
  }
  for (const auto &[Number, Row] : Shown) {
    const Times &Spent = Row->Spent;
    const uint64_t Waits = Spent.ShortWaits + Spent.LongWaits;
    OS << format("  %5.1f %% in %4u runs of ", 100 * Spent.sum() / All, unsigned(Row->NumRuns))
       << Number << "  " << Row->Text;
    if (Spent.Gaps + Waits > Spent.Work)
      OS << (Spent.Gaps > Waits ? "   (a gap)" : "   (waits)");
    OS << '\n';
  }
}

void WaveCycles::printRow(raw_ostream &OS, StringRef Name) const {
  const Times Sum = getSum();
  const uint64_t Waves = std::max<uint64_t>(NumWaves, 1);
  OS << Name;
  for (uint64_t Cycles : {Sum.sum(), Sum.Work, Sum.Gaps, Sum.ShortWaits, Sum.LongWaits})
    OS << '\t' << Cycles / Waves;
  OS << '\t' << FullRegisters << '\t' << HalfRegisters << '\t' << (MaxWaves == ~0u ? 0 : MaxWaves)
     << '\t' << Fibers << '\n';
}

} // namespace zgpu::execution
