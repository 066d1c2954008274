//===- zcc-times.cpp - How long a driver waits for its shaders ------------===//
//
// Compiles each file to a program of its own, all in one context, as a driver does when a level
// loads. Prints what a usual shader takes, and which ones take longest. `bench/shaders` reads the
// other forms of the output.
//
//===----------------------------------------------------------------------===//

#include "../zcc/Programs.h"
#include "../zcc/Sources.h"
#include "PassAddresses.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/PassTimingInfo.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Support/xxhash.h"
#include <chrono>
#include <cmath>
#include <ctime>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace llvm;
using namespace zgpu;

static constexpr uint32_t Chip = 0x51010000, OptLevel = 2;
/// What the driver asks for: the words `Name=Value` of the command line.
static std::string Options;

namespace {
/// Milliseconds of the two requests that make a program.
struct Times {
  double Shader = 0, Program = 0;
  std::string File;
  double getSum() const { return Shader + Program; }
};
} // namespace

/// The thread's own time, which other work on the machine disturbs least.
static double getMilliseconds() {
  timespec Now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &Now);
  return Now.tv_sec * 1e3 + Now.tv_nsec * 1e-6;
}

/// Profiles count from the begin to the end of this function, so it keeps its name.
extern "C" __attribute__((noinline)) bool
zcc_times_request(ShaderDriver &Driver, const ShaderSource &Shader, Times &Taken) {
  const double Start = getMilliseconds();
  CompiledShader Compiled;
  bool IsDone = Driver.compile(Shader, Compiled).IsDone;
  const double Middle = getMilliseconds();
  if (IsDone)
    IsDone = Driver.link(&Shader, Compiled, /*WantsBinary=*/false).IsDone;
  Taken.Shader = Middle - Start;
  Taken.Program = getMilliseconds() - Middle;
  return IsDone;
}

static void printSummary(ArrayRef<Times> Programs) {
  outs() << format("%8.2f ms  the median of ", Programs[Programs.size() / 2].getSum())
         << Programs.size() << " shaders\n";
  for (const Times &Taken : reverse(Programs.take_back(5)))
    outs() << format("%8.2f ms  ", Taken.getSum()) << Taken.File << '\n';
}

/// The program of a shader.
static std::map<uint32_t, std::string> getObjects(ShaderDriver &Driver,
                                                  const ShaderSource &Shader) {
  CompiledShader Compiled;
  if (!Driver.compile(Shader, Compiled).IsDone)
    return {};
  return Driver.link(&Shader, Compiled, /*WantsBinary=*/false).Objects;
}

/// Does a context that has compiled many shaders make of each what a new one makes?
static bool checkOrder(ArrayRef<ShaderSource> Shaders) {
  ShaderDriver Old(Chip, OptLevel, Options);
  constexpr size_t Step = 7919; // a prime number: all get their turn, and each has new neighbours
  bool IsSame = true;
  for (size_t I = 0; I != Shaders.size(); ++I) {
    const ShaderSource &Shader = Shaders[I * Step % Shaders.size()];
    ShaderDriver New(Chip, OptLevel, Options);
    const std::map<uint32_t, std::string> Objects = getObjects(New, Shader);
    if (!Objects.empty() && getObjects(Old, Shader) == Objects)
      continue;
    errs() << Shader.File
           << (Objects.empty() ? ": doesn't compile\n"
                               : ": another program than in a new context\n");
    IsSame = false;
  }
  return IsSame;
}

/// Does a context that rests between requests hold little, and the process no more without it than
/// after its first shaders?
static bool checkMemory(ArrayRef<ShaderSource> Shaders) {
  auto GetUsed = [] {
    const struct mallinfo2 Memory = mallinfo2();
    return Memory.uordblks + Memory.hblkhd;
  };
  auto CompileAll = [&](ArrayRef<ShaderSource> Some) {
    auto Driver = std::make_unique<ShaderDriver>(Chip, OptLevel, Options);
    size_t MostAtRest = 0;
    for (const ShaderSource &Shader : Some) {
      getObjects(*Driver, Shader);
      MostAtRest = std::max(MostAtRest, GetUsed());
    }
    Driver.reset();
    const size_t Left = GetUsed();
    return std::pair(MostAtRest - Left, Left);
  };
  // Some tables are made when a shader needs them for the first time.
  constexpr size_t First = 50, MostBytes = 2 << 20, LateTables = 64 << 10;
  const size_t LeftByFirst = CompileAll(Shaders.take_front(First)).second;
  const auto [Held, Left] = CompileAll(Shaders);
  outs() << Held / 1024 << " KB at most in a context at rest; without it " << LeftByFirst / 1024
         << " KB in the process after " << First << " shaders, " << Left / 1024 << " KB after "
         << Shaders.size() << " more\n";
  return Held <= MostBytes && Left <= LeftByFirst + LateTables;
}

/// Begins with another shader in each of the Count workers, so that not all compile the same at the
/// same time.
static void compileAll(ShaderDriver &Driver, ArrayRef<ShaderSource> Shaders, unsigned Worker,
                       unsigned Count) {
  const size_t First = Worker * Shaders.size() / Count;
  for (size_t I = 0; I != Shaders.size(); ++I)
    getObjects(Driver, Shaders[(First + I) % Shaders.size()]);
}

static double getSeconds(std::chrono::steady_clock::time_point Start) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - Start).count();
}

/// Seconds until each of these threads has compiled all shaders, in a context of its own.
static double runThreads(unsigned Count, ArrayRef<ShaderSource> Shaders) {
  std::vector<std::unique_ptr<ShaderDriver>> Drivers;
  for (unsigned I = 0; I != Count; ++I)
    Drivers.push_back(std::make_unique<ShaderDriver>(Chip, OptLevel, Options));
  const auto Start = std::chrono::steady_clock::now();
  std::vector<std::thread> Threads;
  for (unsigned I = 0; I != Count; ++I)
    Threads.emplace_back([&, I] { compileAll(*Drivers[I], Shaders, I, Count); });
  for (std::thread &T : Threads)
    T.join();
  return getSeconds(Start);
}

/// The same with processes. These share nothing but the machine.
static double runProcesses(unsigned Count, ArrayRef<ShaderSource> Shaders) {
  const auto Start = std::chrono::steady_clock::now();
  for (unsigned I = 0; I != Count; ++I)
    if (fork() == 0) {
      ShaderDriver Driver(Chip, OptLevel, Options);
      compileAll(Driver, Shaders, I, Count);
      _exit(0);
    }
  while (wait(nullptr) > 0) {
  }
  return getSeconds(Start);
}

/// How much more do eight threads get done than one, and how much would the machine let them?
static void measureThreads(ArrayRef<ShaderSource> Shaders) {
  constexpr unsigned Count = 8, Rounds = 3;
  runThreads(1, Shaders); // what only the first compiles need
  double One = HUGE_VAL, All = HUGE_VAL, Apart = HUGE_VAL;
  for (unsigned I = 0; I != Rounds; ++I) { // in turn; what else the machine does only costs time
    One = std::min(One, runThreads(1, Shaders));
    All = std::min(All, runThreads(Count, Shaders));
    Apart = std::min(Apart, runProcesses(Count, Shaders));
  }
  outs() << format("%.2f s for one thread, %.2f s for %u with as much work each: %.2f times the "
                   "work; as many processes do %.2f times\n",
                   One, All, Count, Count * One / All, Count * One / Apart);
}

static void printPrograms(ArrayRef<ShaderSource> Shaders) {
  ShaderDriver Driver(Chip, OptLevel, Options);
  for (const ShaderSource &Shader : Shaders) {
    uint64_t Hash = 0;
    for (const auto &[Stage, Object] : getObjects(Driver, Shader))
      Hash ^= xxHash64(Object) + Stage;
    outs() << format_hex(Hash, 18) << ' ' << Shader.File << '\n';
  }
}

/// Compiles a shader and ends the process. One that is refused says why.
[[noreturn]] static void compileAndExit(ShaderDriver &Driver, const ShaderSource &Shader) {
  CompiledShader Compiled;
  RequestResult Result = Driver.compile(Shader, Compiled);
  if (Result.IsDone)
    Result = Driver.link(&Shader, Compiled, /*WantsBinary=*/false);
  if (!Result.IsDone)
    outs() << getpid() << " says "
           << StringRef(Result.Log + Result.Messages).trim().split('\n').first << '\n';
  outs().flush();
  _exit(!Result.IsDone);
}

/// Runs Work in a copy of this process, and prints how that ends.
static void runApart(StringRef File, function_ref<void()> Work) {
  outs().flush();
  const pid_t Child = fork();
  if (Child == 0)
    Work();
  int Status = 0;
  rusage Used = {};
  wait4(Child, &Status, 0, &Used);
  const double Seconds = Used.ru_utime.tv_sec + Used.ru_utime.tv_usec * 1e-6;
  outs() << Child << " ends with " << (WIFEXITED(Status) ? WEXITSTATUS(Status) : -WTERMSIG(Status))
         << format(" after %.3f s with %ld MB: ", Seconds, Used.ru_maxrss >> 10) << File << '\n';
}

/// Each file in a process of its own, so that limits and counters of processes hold for it alone.
/// All are copies of one that has compiled a shader, so nobody pays for what is made once.
static void compileApart(ArrayRef<ShaderSource> Shaders, ArrayRef<std::string> Modules) {
  ShaderDriver Driver(Chip, OptLevel, Options);
  getObjects(Driver, Shaders.front());
  outs() << getpid() << " begins\n";
  for (const ShaderSource &Shader : Shaders)
    runApart(Shader.File, [&] { compileAndExit(Driver, Shader); });
  for (const std::string &File : Modules) // what is wrong with them goes to the errors
    runApart(File, [&] { _exit(!makeObject(File, CommandLine())); });
}

int main(int Count, char **Arguments) {
  std::vector<std::string> Files(Arguments + 1, Arguments + Count);
  const std::string Form = !Files.empty() && StringRef(Files[0]).startswith("-") ? Files[0] : "";
  if (Form == "--pass-addresses") {
    printPassAddresses();
    return 0;
  }
  if (!Form.empty())
    Files.erase(Files.begin());
  llvm::erase_if(Files, [](StringRef Word) {
    const bool IsOption = Word.contains('=');
    if (IsOption)
      Options += (Word + " ").str();
    return IsOption;
  });
  if (Files.empty() ||
      (!Form.empty() && Form != "--table" && Form != "--passes" && Form != "--memory" &&
       Form != "--threads" && Form != "--check" && Form != "--programs" && Form != "--apart")) {
    errs()
        << "zcc-times FILE...            how long shaders take from request to program\n"
           "zcc-times --table FILE...    a line for each: the milliseconds of its two requests\n"
           "zcc-times --passes FILE...   the same, and then the times of all passes\n"
           "zcc-times --check FILE...    whether programs depend on what was compiled before\n"
           "zcc-times --memory FILE...   what a context holds between its requests\n"
           "zcc-times --threads FILE...  how much more eight threads get done than one\n"
           "zcc-times --apart FILE...    what each takes in a process of its own, copied from one "
           "that has compiled the first; also LLVM IR (.ll)\n"
           "zcc-times --programs FILE... a hash of each program, to see which ones a change "
           "touches\n"
           "zcc-times --pass-addresses   where the passes stand in their libraries\n"
           "NAME=VALUE among the files is an option of the driver.\n";
    return 2;
  }
  std::vector<std::string> Modules;
  if (Form == "--apart") {
    const auto First = std::stable_partition(Files.begin(), Files.end(),
                                             [](StringRef File) { return !File.endswith(".ll"); });
    Modules.assign(First, Files.end());
    Files.erase(First, Files.end());
  }
  std::vector<ShaderSource> Shaders;
  if (!readShaders(Files, /*EntryPoint=*/"", Shaders)) // it says what is wrong with them
    return 1;
  llvm::erase_if(Shaders, [](const ShaderSource &S) { return S.Stage == ShaderStage::None; });
  if (Shaders.empty()) {
    errs() << "zcc-times: none of the files is a shader\n";
    return 1;
  }
  if (Form == "--check")
    return !checkOrder(Shaders);
  if (Form == "--memory")
    return !checkMemory(Shaders);
  if (Form == "--threads") {
    measureThreads(Shaders);
    return 0;
  }
  if (Form == "--apart") {
    compileApart(Shaders, Modules);
    return 0;
  }
  if (Form == "--programs") {
    printPrograms(Shaders);
    return 0;
  }
  TimePassesIsEnabled = Form == "--passes";
  ShaderDriver Driver(Chip, OptLevel, Options);
  std::vector<Times> Programs;
  for (const ShaderSource &Shader : Shaders) {
    Times Taken;
    Taken.File = Shader.File;
    if (zcc_times_request(Driver, Shader, Taken))
      Programs.push_back(Taken);
    else
      errs() << Shader.File << ": doesn't compile\n";
  }
  if (Programs.empty())
    return 1;
  if (Form.empty()) {
    llvm::sort(Programs, [](auto &A, auto &B) { return A.getSum() < B.getSum(); });
    printSummary(Programs);
    return 0;
  }
  for (const Times &Taken : Programs)
    outs() << format("%.3f %.3f ", Taken.Shader, Taken.Program) << Taken.File << '\n';
  if (TimePassesIsEnabled)
    reportAndResetTimings(&outs());
  return 0;
}
