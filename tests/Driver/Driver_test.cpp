//===- Driver_test.cpp - The library as a graphics driver sees it ---------===//
//
// Opens libzcc.so like a driver and links nothing of ours: only what the library
// exports can be used here. The tests run in the build folder.
//
//===----------------------------------------------------------------------===//

#include "../Clone.h"
#include "zcc/LoadLLC.h"
#include "gtest/gtest.h"
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

using namespace zgpu;

namespace {

// Reaches the library through one symbol only: SetUp loads it with dlopen, looks up LoadLLC and
// lets that fill the table LLC, through which all further calls go. The method compile runs the
// whole life of one request, from creating the options to freeing the object. Beyond the table it
// uses nothing but locals and its arguments, so several threads can call it on one fixture. The
// tests check which symbols are visible, which result each mistake gives, reopening, and equal
// bytes from all threads.
struct Driver : testing::Test {
  void *Library = nullptr;
  LlcInterface LLC = {};

  void SetUp() override {
    Library = dlopen("./libzcc.so", RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(Library) << dlerror();
    auto Load = reinterpret_cast<decltype(&LoadLLC)>(dlsym(Library, "LoadLLC"));
    ASSERT_TRUE(Load);
    EXPECT_EQ(Load(&LLC), 0u);
  }
  void TearDown() override { dlclose(Library); }

  /// Compiles IR for a chip at an optimisation level. Code gets the object.
  uint32_t compile(const std::string &Text, uint32_t ChipId, uint32_t OptLevel,
                   std::string *Code = nullptr) {
    LlcOptions *Options = LLC.createCompiler("q100v1");
    EXPECT_EQ(LLC.setCompilerOption(Options, LlcOption::ChipID, &ChipId), 1u);
    EXPECT_EQ(LLC.setCompilerOption(Options, LlcOption::OptLevel, &OptLevel), 1u);
    char *Object = nullptr;
    uint32_t Size = 0;
    uint32_t Result =
        LLC.compileIRBuffer(Options, Text.data(), Text.size(), &Object, &Size, nullptr, 0);
    // A failed compile must leave Object null.
    EXPECT_TRUE(Result == LlcSuccess || !Object);
    if (Code)
      Code->assign(Object ? Object : "", Size);
    // The object belongs to the caller, and a null pointer from a failed compile is harmless here.
    delete[] Object;
    LLC.destroyCompiler(Options);
    return Result;
  }
};

} // namespace

TEST_F(Driver, SeesOnlyTheEntries) {
  EXPECT_EQ(LLC.getInterfaceVersion(), 1u);
  EXPECT_FALSE(dlsym(Library, "_ZN4zgpu13registerPassesEv"));
}

TEST_F(Driver, GetsAResultForEachMistake) {
  constexpr uint32_t Quail = 0x51010000;
  const struct {
    const char *Text;
    uint32_t ChipId, OptLevel, Result;
  } Cases[] = {
      {"this is no IR", Quail, 1, LlcUnreadable},
      {"", Quail, 4, LlcBadOptLevel},
      {"", 0x12345678, 1, LlcNoTarget},
      {"target triple = \"x86_64-pc-linux\"", Quail, 1, LlcNoTarget},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(compile(Case.Text, Case.ChipId, Case.OptLevel), Case.Result) << Case.Text;
}

TEST_F(Driver, MayCloseAndReopen) {
  // The fixture calls TearDown once more at the end, so SetUp must leave a handle that is open.
  TearDown();
  SetUp();
  EXPECT_EQ(compile("this is no IR", 0x51010000, 1), uint32_t(LlcUnreadable));
}

TEST_F(Driver, GetsTheSameBytesOnEachThreadAndInEachOrder) {
  constexpr uint32_t Chips[] = {0x51010000, 0x02040000};
  struct Example {
    std::string Text, Expected;
  };
  std::vector<Example> Examples;
  for (const auto &Entry : std::filesystem::directory_iterator(inClone("examples"))) {
    if (Entry.path().extension() != ".ll")
      continue;
    std::stringstream Text;
    Text << std::ifstream(Entry.path()).rdbuf();
    Examples.push_back({Text.str(), ""});
    Example &E = Examples.back();
    // The size is already one more than the index: example 0 gets Chips[1], example 1 gets
    // Chips[0]. The threads find the same chip again with (N + 1) % 2.
    ASSERT_EQ(compile(E.Text, Chips[Examples.size() % 2], 2, &E.Expected), uint32_t(LlcSuccess));
    ASSERT_EQ(E.Expected.substr(4, 3), "ZGO");
  }
  ASSERT_GT(Examples.size(), 6u);

  std::vector<std::thread> Threads;
  for (unsigned T = 0; T < 6; ++T)
    Threads.emplace_back([&, T] {
      const unsigned Count = Examples.size();
      for (unsigned I = 0; I < Count; ++I) {
        // Odd threads walk upwards and even ones downwards, each from its own start. With 7
        // examples, thread 1 takes 1, 2, 3 and so on, thread 2 takes 2, 1, 0, 6. Adding Count
        // keeps the unsigned difference from falling below zero.
        const unsigned N = (T % 2 ? T + I : T + Count - I) % Count;
        std::string Code;
        EXPECT_EQ(compile(Examples[N].Text, Chips[(N + 1) % 2], 2, &Code), uint32_t(LlcSuccess));
        EXPECT_EQ(Code, Examples[N].Expected);
      }
    });
  for (std::thread &Thread : Threads)
    Thread.join();
}
