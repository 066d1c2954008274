// The process belongs to an application. The library leaves its state alone, and gives the same
// bytes whatever that state is.

#include "RightRequests.h"
#include <cfenv>
#include <clocale>
#include <csignal>
#include <pthread.h>
#include <thread>

using namespace right;

namespace {

// Compiles and links under changed process state and compares the bytes with those of a normal
// run. Tests take the normal files from makeFiles first, then change the arithmetic, the switches
// or the threads, and hand both to expectFiles, where State names the case in a failure. Others
// check that a callback may wait or end its thread and that signal handlers stay. The last tests
// read parts of a compiler's answer, partly through ask, which links one fragment shader and
// returns a record as plain words.
void expectFiles(Client &Driver, const Files &Usual, const char *State) {
  const Files Made = makeFiles(Driver);
  EXPECT_TRUE(Made.Program == Usual.Program && Made.Shaders[0] == Usual.Shaders[0] &&
              Made.Shaders[1] == Usual.Shaders[1])
      << State;
}

TEST(Process, ArithmeticOfTheCallerChangesNothing) {
  Client Driver;
  const Files Usual = makeFiles(Driver);
  const struct {
    const char *Name;
    void (*Set)();
  } States[] = {
      {"rounds up", [] { fesetround(FE_UPWARD); }},
      {"has traps", [] { feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW | FE_INEXACT); }},
      {"writes numbers with a comma", [] { setlocale(LC_ALL, "de_DE.UTF-8"); }},
  };
  for (const auto &State : States) {
    State.Set();
    const int Rounding = fegetround(), Traps = fegetexcept();
    expectFiles(Driver, Usual, State.Name);
    EXPECT_EQ(fegetround(), Rounding);
    EXPECT_EQ(fegetexcept(), Traps);
    // Puts rounding and trap mask back, otherwise the next state would be added to this one
    // instead of standing alone.
    fesetenv(FE_DFL_ENV);
    setlocale(LC_ALL, "C");
  }
}

/// A callback may wait for another thread that opens and closes a context.
TEST(Process, NoLockIsHeldWhileTheDriverIsCalled) {
  // Static, because a lambda that becomes a plain function pointer can't capture. It is set back
  // below since it outlives a run of the test.
  static bool HasWaited;
  HasWaited = false;
  GetLimitCallback *const Wait = [](void *, uint32_t, LimitQuery *) {
    // The first call gets false from exchange and starts the thread, later ones go straight on. If
    // the caller held a lock that opening or closing a context needs, the join would not return
    // and the test would hang.
    if (!std::exchange(HasWaited, true))
      std::thread([] { Client Other; }).join();
  };
  const Entry Options[] = {pointer(context::GetGLShaderLimits, Wait),
                           number(context::ASICCHIPID, QuailChip),
                           number(context::EnableRODezaSupport, 1)};
  Client().tryContext(list(Options));
  EXPECT_TRUE(HasWaited);
}

/// Its request is gone, and another thread closes its context.
TEST(Process, AThreadThatEndsInACallbackEndsAlone) {
  Client Other;
  const Files Usual = makeFiles(Other);
  void (*const Ends[])() = {[] { pthread_exit(nullptr); },
                            [] {
                              // With the default deferred cancellation this only marks the thread;
                              // it ends in pthread_testcancel.
                              pthread_cancel(pthread_self());
                              pthread_testcancel();
                            }};
  for (auto *End : Ends) {
    static bool HasGoneOn;
    HasGoneOn = false;
    Client Driver;
    Driver.Interruption = End;
    pthread_t Thread;
    ASSERT_EQ(pthread_create(
                  &Thread, nullptr,
                  [](void *Driver) -> void * {
                    makeFiles(*static_cast<Client *>(Driver));
                    HasGoneOn = true;
                    return nullptr;
                  },
                  &Driver),
              0);
    // The join orders the thread's writes before the read of HasGoneOn, so a plain bool is enough.
    pthread_join(Thread, nullptr);
    EXPECT_FALSE(HasGoneOn);
    EXPECT_EQ(Driver.close(), 0u);
  }
  expectFiles(Other, Usual, "after threads that have ended");
}

TEST(Process, SwitchesOfOneRequestEndWithIt) {
  Client Driver;
  const Files Usual = makeFiles(Driver);
  // Adds the switches to R and compiles it. Switches and Texts live until the lambda returns while
  // R keeps a pointer to them, so R must not be compiled again.
  auto setSwitches = [&](Request &R, std::vector<const char *> Texts) {
    const struct {
      uint32_t Count, Reserved;
      const char *const *Texts;
    } Switches = {uint32_t(Texts.size()), 0, Texts.data()};
    constexpr uint32_t LLVMOptionStrings = 1;
    R.Entries.push_back(pointer(LLVMOptionStrings, &Switches));
    testing::internal::CaptureStderr(); // LLVM tells there which passes it leaves out
    EXPECT_TRUE(Driver.compile(R.get()));
    testing::internal::GetCapturedStderr();
  };

  // Those of the command line are for all that follow.
  Request None(SetSwitches, OpenGLES, {}), All(SetSwitches, OpenGLES, {});
  setSwitches(None, {"", "-opt-bisect-limit=0"});
  testing::internal::CaptureStderr();
  makeFiles(Driver);
  // Output proves that the limit of 0 from the request before still holds, since LLVM reports the
  // passes that it skips.
  EXPECT_NE(testing::internal::GetCapturedStderr(), "");
  // The largest int is the option's default and turns bisecting off again, so the next files must
  // equal the usual ones.
  setSwitches(All, {"", "-opt-bisect-limit=2147483647"});
  expectFiles(Driver, Usual, "after switches of the command line");

  // These belong to a shader request and must be gone after it. The threshold that isn't a number
  // must not make the compilation fail either.
  setSwitches(*makeShaderRequest(true),
              {"", "-unroll-full-max-count=0", "-instcombine-max-iterations=1",
               "-unroll-threshold=nonsense", "-opt-bisect-limit=0"});
  expectFiles(Driver, Usual, "after switches");
}

TEST(Process, SignalHandlersStay) {
  auto getHandlers = [] {
    std::vector<void (*)(int)> Handlers;
    for (int Signal = 1; Signal != 32; ++Signal) {
      struct sigaction Action = {};
      sigaction(Signal, nullptr, &Action);
      Handlers.push_back(Action.sa_handler);
    }
    return Handlers;
  };
  const auto Before = getHandlers();
  std::atomic<bool> IsDone{false};
  // Handlers belong to the whole process, so this thread can compile while the main one watches
  // them.
  std::thread Compiles([&] {
    Client Driver;
    for (int I = 0; I != 5; ++I)
      makeFiles(Driver);
    IsDone = true;
  });
  while (!IsDone) // also for a moment
    EXPECT_TRUE(getHandlers() == Before);
  Compiles.join();
}

//===----------------------------------------------------------------------===//
// What a driver is told
//===----------------------------------------------------------------------===//

/// Links a fragment shader alone. The answer begins with the structure that Members describe.
std::vector<uint32_t> ask(Client &Driver, const char *Text, const Descriptor *Members,
                          uint64_t Size) {
  constexpr uint32_t IsSSO = 2620, EnableProfiler = 1289, FragmentObjects = 22;
  const IRShader *Shader = Driver.compileShader(OpenGLES, Fragment, Text, strlen(Text));
  EXPECT_TRUE(Shader) << Driver.LastLog;
  // The failure is already recorded; zeros of the full length let callers index the result.
  if (!Shader)
    return std::vector<uint32_t>(Size / 4);
  const std::string Container(static_cast<const char *>(Shader->container), Shader->containerSize);
  Request R(LinkProgram, OpenGLES,
            {number(CompilePipeline, 1), number(IsSSO, 1), number(EnableProfiler, 1)});
  R.Buffers[0] = {Container.data(), Container.size()};
  R.Stages[0] = pointer(GLIRShader, &R.Buffers[0]);
  R.StageLists[0] = {&R.Stages[0], 1, Fragment};
  R.Entries.push_back(pointer(CompilerStageOptionList, &R.StageLists[0]));
  // The size is rounded up to whole 8 bytes, so 76 becomes 80 while 8 and 16 stay. The empty
  // descriptor ends the list.
  const Descriptor Tree[] = {array(0, (Size + 7) / 8 * 8, Members, FragmentObjects), {}};
  R.Wanted = {Tree, &R.Answer};
  EXPECT_TRUE(Driver.compile(R.get())) << Driver.LastLog;
  // The answer's first member is a pointer to the array, hence the two steps. The words are copied
  // out before R goes.
  const uint32_t *Record = R.Answer ? *static_cast<const uint32_t *const *>(R.Answer) : nullptr;
  EXPECT_TRUE(Record);
  return Record ? std::vector<uint32_t>(Record, Record + Size / 4)
                : std::vector<uint32_t>(Size / 4);
}

TEST(Answers, SayNoMoreThanAShaderNeeds) {
  Client Driver;
  const Descriptor Pixel[] = {structure(38, 1, 6, 8), {}},
                   BuiltIns[] = {structure(35, 1, 12, 76), {}},
                   Statistics[] = {structure(46, 1, 0, 16), {}};
  const struct {
    const char *Text;
    const Descriptor *Members;
    uint64_t Size;
    // The first word is compared under Mask: 3 and 1 ask for bit 0 set and bit 1 clear and leave
    // the other bits open.
    uint32_t Mask, FirstWord;
  } Cases[] = {
      // x and y of the position, but not z and w
      {"#version 310 es\nprecision highp float; out vec2 o; void main() { o = gl_FragCoord.xy; }",
       BuiltIns, 76, 3, 1},
      // once for each sample, also when the framebuffer is read
      {"#version 320 es\n#extension GL_EXT_shader_framebuffer_fetch : require\n"
       "precision highp float; inout vec4 o; void main() { o += float(gl_SampleID); }",
       Pixel, 8, 1, 1},
      // one element of the four
      {"#version 320 es\nprecision highp float; in vec4 v[4]; out vec4 c; void main() { c = v[2]; "
       "}",
       InputsTree, 16, ~0u, 1},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(ask(Driver, Case.Text, Case.Members, Case.Size)[0] & Case.Mask, Case.FirstWord)
        << Case.Text;
  EXPECT_GT(ask(Driver, Cases[0].Text, Statistics, 16)[0], 100u) << "the length of the statistics";
}

TEST(Answers, NameTheEntryPoint) {
  Client Driver;
  constexpr uint32_t EntryPointName = 2082;
  const auto R = makeShaderRequest(true);
  // Added before get() is called, since get() hands out the address of the vector's storage and
  // push_back may move it.
  R->Entries.push_back(pointer(EntryPointName, "main"));
  ASSERT_TRUE(Driver.compile(R->get()));
  EXPECT_STREQ(static_cast<const IRShader *>(R->Answer)->entryPoint, "main");
}

} // namespace
