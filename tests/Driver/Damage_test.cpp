//===- Damage_test.cpp - Files that somebody has changed ------------------===//
//
// Whatever a cache brings back must be answered: without a crash, in seconds, and with at most
// 200 MB of memory. Here the damage is of the worst sort, as all checksums are right again.
//
//   damage.sh BUILD           makes 100,000 tries
//   HARD_TRIES=1 FIRST_TRY=4711 Driver_tests --gtest_filter='*Damage*Program'     makes one
//
//===----------------------------------------------------------------------===//

#include "EveryRequest.h"
#include "Signing.h"
#include <random>
#include <sys/resource.h>
#include <sys/time.h>

using namespace every;

namespace {

class Damage {
public:
  explicit Damage(uint32_t Seed) : Generator(Seed) {}

  /// Leaves the first bytes alone.
  void change(std::string &File, size_t Begin) {
    for (uint32_t I = 0, Count = 1 + below(3); I != Count && File.size() > Begin + 8; ++I)
      changeOnce(File, Begin);
  }
  uint32_t below(uint32_t Limit) { return Generator() % Limit; }

private:
  void changeOnce(std::string &File, size_t Begin) {
    const size_t At = Begin + below(File.size() - Begin - 8), Word = At / 4 * 4;
    const uint32_t Borders[] = {
        0,          1,          2,          0xFFFF,       0x10000,
        0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, uint32_t(At), uint32_t(File.size())};
    switch (below(8)) {
    case 0:
    case 1:
      File[At] ^= 1 << below(8);
      return;
    case 2:
      File[At] = Generator();
      return;
    case 3:
    case 4: // sizes, offsets and counts stand at such places
      std::memcpy(&File[std::max(Word, Begin)], &Borders[below(std::size(Borders))], 4);
      return;
    case 5: { // a piece stands twice, or over another one
      const size_t From = Begin + below(File.size() - Begin - 8);
      const size_t Size = std::min<size_t>(below(256), File.size() - std::max(At, From));
      std::memmove(&File[At], &File[From], Size);
      return;
    }
    case 6:
      File.insert(At, File, Begin + below(File.size() - Begin), below(64));
      return;
    default:
      if (below(8) == 0)
        File.resize(At);
    }
  }

  std::mt19937 Generator;
};

/// LLVM reads bitcode, and crashes on some that is damaged. So the checksums must be wrong then.
void changeContainer(std::string &File, Damage &D) {
  constexpr uint32_t OfModule = 0xBCBCBCBC;
  uint32_t Magic, Place[2]; // offset and length of the first section
  std::memcpy(&Magic, &File[0], sizeof Magic);
  std::memcpy(Place, &File[84], sizeof Place);
  const std::string Module = Magic == OfModule ? File.substr(Place[0], Place[1]) : "";
  const size_t End = Magic == OfModule ? Place[0] + Place[1] : 0;
  if (!Module.empty() && D.below(4) == 0) {
    D.change(File, Place[0]);
    return;
  }
  D.change(File, End);
  sign(File);
}

std::string changeInput(const Kind &K, std::string Input, uint32_t Seed) {
  Damage D(Seed);
  if (K.Run == linkStages) {
    TwoStages Stages = splitStages(Input);
    changeContainer(Stages.Shaders[D.below(2)], D);
    return joinStages(Stages.Shaders);
  }
  if (K.Run == loadProgram)
    changeContainer(Input, D);
  else
    D.change(Input, 0);
  // Those of earlier versions have no checksum.
  if (constexpr size_t Place = 8; K.Run == loadRays && Input.size() > Place + 4)
    Input.replace(Place, 4, 4, 0);
  return Input;
}

long getMostMemory() {
  rusage Used;
  getrusage(RUSAGE_SELF, &Used);
  return Used.ru_maxrss >> 10;
}

class Damaged : public testing::TestWithParam<Kind> {};

TEST_P(Damaged, InputIsAnswered) {
  const Kind &K = GetParam();
  const std::string Input = prepareInput(K);
  const char *const Tries = getenv("HARD_TRIES"), *const First = getenv("FIRST_TRY");
  static uint32_t &Number = share<uint32_t>();
  Number = First ? strtoul(First, nullptr, 0) : 0;
  const uint32_t End = Number + (Tries ? atoi(Tries) : 20);
  while (Number != End) {
    const bool IsRight = runApart([&] {
      Client Driver;
      ASSERT_FALSE(K.Run(Driver, Input).empty());
      constexpr long MostMegabytes = 200;
      constexpr itimerval MostTime = {{}, {10, 0}}; // seconds of the processor
      const long Usual = getMostMemory();
      for (const uint32_t Last = std::min(End, Number + 200); Number != Last; ++Number) {
        alarm(300); // nobody waits for ever
        setitimer(ITIMER_VIRTUAL, &MostTime, nullptr);
        K.Run(Driver, changeInput(K, Input, Number));
        Driver.releaseAll();
        ASSERT_LT(getMostMemory(), Usual + MostMegabytes) << "megabytes";
      }
    });
    if (!IsRight)
      ADD_FAILURE() << K.Name << ", try " << Number++;
  }
}

constexpr Kind ReadBack[] = {
    {"SPIRV", prepareSpirv, compileSpirv},  {"IR", prepareIR, compileIR},
    {"Program", prepareStages, linkStages}, {"StoredProgram", prepareProgram, loadProgram},
    {"Log", describeRays, compileRays},     {"StoredRays", prepareRays, loadRays},
    {"Object", prepareObject, dumpObject},
};
INSTANTIATE_TEST_SUITE_P(Files, Damaged, testing::ValuesIn(ReadBack),
                         [](const auto &Info) { return std::string(Info.param.Name); });

} // namespace
