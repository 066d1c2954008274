// What zgpu-exec makes of processes that end badly.

#include "../../tools/zgpu-exec/TestRuns.h"
#include <csignal>
#include <gtest/gtest.h>

using namespace zgpu;

// Runs three programs together and a fourth apart, with a predicate that plays the part of the
// test.
static bool runFour(bool (*IsRight)(const TestRun &)) {
  return runAll({{{}, {{"a"}, {"b"}, {"c"}}}, {{}, {{"d"}}}}, 2, IsRight);
}

TEST(TestRuns, FindWhatIsWrong) {
  EXPECT_TRUE(runFour([](const TestRun &) { return true; }));
  EXPECT_FALSE(runFour([](const TestRun &Run) { return Run.Programs.back() != Words{"c"}; }));
  EXPECT_FALSE(runFour([](const TestRun &Run) { return Run.Programs.size() == 1; }))
      << "programs that are wrong only together";
  // The signal ends a run of several programs, but each passes alone, so the whole counts as
  // right.
  EXPECT_TRUE(runFour([](const TestRun &Run) {
    return Run.Programs.size() == 1 || raise(SIGXCPU);
  })) << "together they have too little time";
}
