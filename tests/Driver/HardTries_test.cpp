//===- HardTries_test.cpp - Requests that are wrong in any way ------------===//
//
// Takes right requests and changes them by chance: unknown tags, missing or empty records, numbers
// that nobody expects, damaged files, structures of other versions. Each must be answered, and the
// next right request on the same context must bring what it always brings.
//
//   HARD_TRIES=10000 Driver_tests --gtest_filter='HardTries.*'     so many of each
//   HARD_TRIES=1 FIRST_TRY=4711 ...                                this one alone
//
//===----------------------------------------------------------------------===//

#include "RightRequests.h"
#include "Shaders.h"
#include "Signing.h"
#include "gtest/gtest.h"
#include <cstring>
#include <functional>
#include <random>
#include <string_view>
#include <thread>

using namespace zcc;
using namespace right;

namespace {

uint32_t getNumber(const char *Variable, uint32_t Default) {
  const char *Text = getenv(Variable);
  return Text ? strtoul(Text, nullptr, 0) : Default;
}

/// Calls Try with a number for each try. When the numbers were asked for, the last one is seen.
void tryOften(uint32_t Usually, const std::function<void(uint32_t)> &Try) {
  const uint32_t First = getNumber("FIRST_TRY", 0), Count = getNumber("HARD_TRIES", Usually);
  for (uint32_t Number = First; Number != First + Count; ++Number) {
    if (getenv("HARD_TRIES"))
      fprintf(stderr, "\rtry %u ", Number);
    SCOPED_TRACE(Number);
    Try(Number);
    if (testing::Test::HasFailure())
      return;
  }
}

class Chance {
public:
  explicit Chance(uint32_t Seed) : Generator(Seed) {}
  uint32_t below(uint32_t Limit) { return Generator() % Limit; }
  /// Often one that lies at a border.
  uint32_t number() {
    constexpr uint32_t Borders[] = {0, 1, 2, 31, 32, 255, 256, 65535, 0x7FFFFFFF, 0xFFFFFFFF};
    return below(2) ? Borders[below(std::size(Borders))] : Generator() >> below(32);
  }

private:
  std::mt19937 Generator;
};

const Files &getFiles() {
  static const Files Made = [] {
    Client Driver;
    return makeFiles(Driver);
  }();
  return Made;
}

void expectRightAnswers(Client &Driver) {
  const Files Made = makeFiles(Driver);
  for (int I = 0; I != 2; ++I)
    EXPECT_TRUE(Made.Shaders[I] == getFiles().Shaders[I]);
  EXPECT_TRUE(Made.Program == getFiles().Program);
}

//===----------------------------------------------------------------------===//
// Wrong options
//===----------------------------------------------------------------------===//

struct KnownOption {
  uint32_t Tag;
  std::string_view Type;
  bool isNumber() const { return Type.back() != '*' && Type != "void"; }
};
constexpr KnownOption Options[] = {
#define OPTION(Tag, Name, Kind, Scope, Type, ...) {Tag, #Type},
#include "zcc/Options.def"
};
/// These write files.
bool isLeftOut(uint32_t Tag) { return Tag == 1794 || Tag == 1795; }

/// What wrong options point to. Zeros are an empty text, an empty list, a buffer without data.
struct Records {
  uint64_t Empty[64] = {};
  char Text[64] = {};
  uint64_t Data[64] = {};
  std::vector<std::unique_ptr<SizedBuffer>> Buffers;
};

/// An option with a value that it can have, right or not.
Entry makeOption(const KnownOption &Option, Records &Memory, Chance &C) {
  if (Option.isNumber())
    return number(Option.Tag, C.number());
  if (C.below(8) == 0)
    return number(Option.Tag, 0);
  auto addBuffer = [&](const void *First, uint64_t Second) {
    Memory.Buffers.push_back(std::make_unique<SizedBuffer>(SizedBuffer{First, Second}));
    return pointer(Option.Tag, Memory.Buffers.back().get());
  };
  if (Option.Type == "const CSizedBuf *")
    return addBuffer(Memory.Data, C.below(sizeof Memory.Data + 1));
  if (Option.Type == "const BufferRef *" || Option.Type == "const uint64_t *") // offsets
    return addBuffer(reinterpret_cast<void *>(C.below(4) ? C.below(32) : C.number()),
                     C.below(4) ? C.below(512) : C.number());
  return pointer(Option.Tag, &Memory.Empty);
}

void changeEntries(std::vector<Entry> &Entries, Records &Memory, Chance &C) {
  const size_t At = C.below(Entries.size());
  const KnownOption &Other = Options[C.below(std::size(Options))];
  switch (C.below(8)) {
  case 0:
    Entries.erase(Entries.begin() + At);
    [[fallthrough]];
  case 1: {
    constexpr uint32_t FirstUnknown = 3924;
    Entries.push_back(number(FirstUnknown + C.number() / 2, C.number()));
    return;
  }
  case 2: {
    constexpr char Words[] = "OptLevel=x <a b=\"/\" ClientID=3 </a> <!-- -llvm ,;= crc=&1 cid=-";
    std::memcpy(Memory.Text, Words + C.below(20), C.below(40));
    Entries.insert(Entries.begin() + At, pointer(ZCCOptionString, Memory.Text));
    return;
  }
  case 3:
    for (const KnownOption &Option : Options)
      if (Option.Tag == Entries[At].tag)
        Entries[At].value = Option.isNumber() ? C.number() : 0;
    return;
  case 4: // whole groups describe lists of records; what is there stays
    for (const KnownOption &Option : Options)
      if (Option.Tag / 256 == Other.Tag / 256 && C.below(4) && !isLeftOut(Option.Tag))
        Entries.insert(Entries.begin(), makeOption(Option, Memory, C));
    return;
  default:
    if (!isLeftOut(Other.Tag))
      Entries.insert(Entries.begin() + At, makeOption(Other, Memory, C));
  }
}

void tryWrongOptions(uint32_t Number, Client &Driver) {
  Chance C(Number);
  const uint32_t Kind = C.below(4);
  auto R = Kind < 2    ? makeShaderRequest(Kind)
           : Kind == 2 ? makeLinkRequest(getFiles().Shaders)
                       : makeLoadRequest(getFiles().Program);
  Records Memory;
  for (uint64_t &Word : Memory.Data)
    Word = C.below(2) ? C.below(64) : C.number();
  for (uint32_t I = 0, Count = 1 + C.below(3); I != Count; ++I)
    changeEntries(R->Entries, Memory, C);
  Driver.compile(R->get());
  Driver.releaseAll();
}

TEST(HardTries, WrongOptions) {
  Client Driver;
  tryOften(60, [&](uint32_t Number) {
    tryWrongOptions(Number, Driver);
    expectRightAnswers(Driver);
  });
}

/// Callbacks and the layout of structures are the driver's word: they are right or missing.
TEST(HardTries, WrongContexts) {
  struct ContextOption {
    uint32_t Tag;
    std::string_view Type;
  };
  static constexpr ContextOption Known[] = {
#define CONTEXT_OPTION(Tag, Name, Kind, Type, ...) {Tag, #Type},
#include "zcc/ContextOptions.def"
  };
  Client Driver;
  tryOften(1000, [&](uint32_t Number) {
    Chance C(Number);
    Records Memory;
    std::vector<Entry> List;
    for (uint32_t I = 0, Count = C.below(8); I != Count; ++I) {
      const ContextOption &Option = Known[C.below(std::size(Known))];
      const bool IsNumber = Option.Type == "uint32_t" || Option.Type == "bool";
      List.push_back(C.below(8) == 0         ? number(C.number() | 1 << 12, C.number())
                     : IsNumber              ? number(Option.Tag, C.number())
                     : Option.Type == "void" ? pointer(Option.Tag, &Memory.Empty)
                                             : number(Option.Tag, 0));
    }
    Driver.tryContext({List.data(), uint32_t(List.size()), 0});
  });
  expectRightAnswers(Driver);
}

TEST(HardTries, WrongOptionsOnManyThreads) {
  getFiles();
  std::vector<std::thread> Threads;
  for (uint32_t Thread = 0; Thread != 4; ++Thread)
    Threads.emplace_back([Thread] {
      Client Driver;
      for (uint32_t I = 0, Count = getNumber("HARD_TRIES", 100) / 4; I != Count; ++I) {
        tryWrongOptions(Thread << 24 | I, Driver);
        expectRightAnswers(Driver);
      }
    });
  for (std::thread &Thread : Threads)
    Thread.join();
}

//===----------------------------------------------------------------------===//
// Requests that follow other ones
//===----------------------------------------------------------------------===//

/// More passes have something to do here than in the small one.
constexpr char LongFragmentText[] =
    "#version 320 es\nprecision highp float; in vec2 b; out vec4 c; uniform sampler2D s;\n"
    "uniform int n; uniform vec4 t[4];\n"
    "float wave(float x) { return x < 0.5 ? sin(x) / (x + 2.0) : sqrt(x); }\n"
    "void main() { vec4 sum = vec4(0); if (b.x < t[0].x) discard;\n"
    "for (int i = 0; i < n; ++i) { if (i % 3 == 1) continue;\n"
    "vec4 x = textureLod(s, b * float(i), 0.0); sum += x * t[i & 3] * b.y;\n"
    "if (sum.x > t[1].x) break; if (sum.y > 9.0) { c = sum.wzyx; return; } }\n"
    "for (int i = 0; i < 4; ++i) sum += wave(b.x * float(i)) * t[i];\n"
    "c = normalize(sum) + texture(s, b.yx); }\n";

/// All that comes of a vertex shader, a fragment shader or their program, with options by chance.
std::string makeWithAnyOptions(uint32_t Number, Client &Driver) {
  constexpr uint32_t Chips[] = {QuailChip, 0x01010000, 0x01290000, 0x02040000,
                                0x03010000, 0x4E010000, 0x4F010000, 0x4F250000};
  Chance C(Number);
  std::vector<Entry> Changes = {number(ASICCHIPID, Chips[C.below(std::size(Chips))]),
                                number(OptLevel, C.below(4))};
  for (uint32_t I = 0, Count = C.below(4); I != Count;) {
    const KnownOption &Option = Options[C.below(std::size(Options))];
    if (!Option.isNumber() || isLeftOut(Option.Tag) || Option.Tag / 256 == ClientID / 256)
      continue;
    Changes.push_back(number(Option.Tag, C.below(3)));
    ++I;
  }
  const bool IsLong = C.below(2);
  Files Made;
  std::string All;
  for (int I = 0; I != 3; ++I) {
    auto R = I < 2 ? makeShaderRequest(I) : makeLinkRequest(Made.Shaders);
    if (I == 1 && IsLong)
      R->Buffers[0] = {LongFragmentText, sizeof LongFragmentText - 1};
    R->Entries.insert(R->Entries.end(), Changes.begin(), Changes.end());
    const bool IsMade = Driver.compile(R->get());
    All += std::to_string(Driver.Result) + Driver.LastLog;
    auto *Shader = IsMade && I < 2 ? static_cast<const IRShader *>(R->Answer) : nullptr;
    if (Shader)
      All += Made.Shaders[I].assign(static_cast<const char *>(Shader->container),
                                    Shader->containerSize);
    if (IsMade && R->Binary.address)
      All.append(static_cast<const char *>(R->Binary.address), R->Binary.size);
  }
  Driver.releaseAll();
  return All;
}

/// A context keeps much for its next request, but no request may see what was before it: other chips
/// and options, failures, and memory that ran out.
TEST(HardTries, EarlierRequestsDoNotMatter) {
  auto Try = [](uint32_t First) {
    Client Driver;
    tryOften(20, [&](uint32_t Number) {
      Chance C(First + Number);
      const uint32_t Kind = First + C.below(Number + 1); // some come again
      if (C.below(4) == 0) {
        Driver.RefusedBlock = C.below(16);
        makeWithAnyOptions(First + C.below(Number + 1), Driver);
        Driver.RefusedBlock = -1;
      }
      Client Fresh;
      EXPECT_TRUE(makeWithAnyOptions(Kind, Driver) == makeWithAnyOptions(Kind, Fresh)) << Kind;
    });
  };
  std::thread Other(Try, 1 << 24);
  Try(0);
  Other.join();
}

//===----------------------------------------------------------------------===//
// Damaged files
//===----------------------------------------------------------------------===//

void damage(std::string &File, size_t From, Chance &C) {
  const size_t At = From + C.below(File.size() - From);
  if (C.below(8) == 0)
    return File.resize(At);
  File[At] = C.below(2) ? File[At] ^ 1 << C.below(8) : C.number();
}

TEST(HardTries, DamagedFiles) {
  Client Driver;
  tryOften(150, [&](uint32_t Number) {
    Chance C(Number);
    Files Damaged = getFiles();
    const bool IsProgram = C.below(2);
    std::string &File = IsProgram ? Damaged.Program : Damaged.Shaders[C.below(2)];
    const std::string Whole = File;
    damage(File, 0, C);
    auto makeRequest = [&] {
      return IsProgram ? makeLoadRequest(File) : makeLinkRequest(Damaged.Shaders);
    };
    EXPECT_EQ(Driver.compile(makeRequest()->get()), File == Whole);

    // Signed again, it is anybody's guess what is right. Bitcode is LLVM's own affair.
    File = Whole;
    sign(File);
    EXPECT_TRUE(File == Whole);
    uint32_t Module[3]; // the first section: type, offset, length
    std::memcpy(Module, &File[80], sizeof Module);
    damage(File, IsProgram ? 0 : Module[1] + Module[2], C);
    sign(File);
    Driver.compile(makeRequest()->get());
    Driver.releaseAll();
    if (Number % 16 == 0)
      expectRightAnswers(Driver);
  });
}

//===----------------------------------------------------------------------===//
// Structures of other versions
//===----------------------------------------------------------------------===//

struct KnownStructure {
  uint32_t Id, Major, Minor, Size;
};
constexpr KnownStructure Structures[] = {
#define STRUCTURE(Id, Name, Major, Minor, Size) {Id, Major, Minor, Size},
#include "zcc/Metadata/Structures.def"
};

/// Elements of arrays have versions, too: those that the structure asks for, or others.
TEST(HardTries, OtherVersions) {
  Client Driver;
  tryOften(300, [&](uint32_t Number) {
    Chance C(Number);
    auto pick = [&C] {
      KnownStructure S = Structures[C.below(std::size(Structures))];
      if (C.below(2))
        S.Size = C.below(2 * S.Size);
      if (C.below(2))
        S.Minor = C.below(2 * S.Minor + 2);
      if (C.below(16) == 0)
        S.Major = C.number();
      return structure(S.Id, S.Major, S.Minor, S.Size);
    };
    const Descriptor Innermost[] = {pick(), {}};
    const Descriptor Elements[] = {pick(), array(8, Innermost->size, Innermost), {}};
    const Descriptor Members[] = {
        pick(), array(8, Elements->size, Elements), array(16, Innermost->size, Innermost), {}};
    constexpr uint64_t Selectors[] = {0, 1, 17, 22, 23, 33, 38, 51, 99};
    const uint64_t Size = std::max<uint64_t>(Members->size, 24);
    const Descriptor Tree[] = {
        group(0, Size, Members),
        array((Size + 7) / 8 * 8, Size, Members, Selectors[C.below(std::size(Selectors))]),
        {}};
    auto R = makeLoadRequest(getFiles().Program);
    R->Wanted = {Tree, &R->Answer};
    Driver.compile(R->get());
    Driver.releaseAll(); // sees whether somebody has written behind a block
    if (Number % 64 == 0)
      expectRightAnswers(Driver);
  });
}

} // namespace
