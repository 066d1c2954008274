//===- zcc-times.cpp - How long a driver waits for its shaders ------------===//
//
// Compiles each file to a program of its own, as a driver does when a level loads, and prints what
// a usual shader takes and which ones take longest.
//
//===----------------------------------------------------------------------===//

#include "../zcc/Programs.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"
#include <chrono>

using namespace llvm;
using namespace zgpu;

/// Calls Work and returns the milliseconds that it took.
static double measure(function_ref<void()> Work) {
  const auto Start = std::chrono::steady_clock::now();
  Work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - Start)
      .count();
}

static double getMedian(std::vector<double> Times) {
  llvm::sort(Times);
  return Times[Times.size() / 2];
}

int main(int Count, char **Arguments) {
  const std::vector<std::string> Files(Arguments + 1, Arguments + Count);
  if (Files.empty() || StringRef(Files.front()).startswith("-")) {
    errs() << "zcc-times FILE...   how long each shader takes from its request to its program\n";
    return 2;
  }
  std::vector<double> SetUp;
  std::vector<std::pair<double, std::string>> Programs;
  for (const std::string &File : Files) {
    std::unique_ptr<ShaderDriver> Driver;
    const double Before = measure([&] {
      Driver = std::make_unique<ShaderDriver>(/*ChipId=*/0x51010000, /*OptLevel=*/2, "");
    });
    bool IsDone = false;
    const double Time = measure([&] {
      IsDone = buildProgram(*Driver, File, /*EntryPoint=*/"", /*WantsBinary=*/false).IsDone;
    });
    if (!IsDone)
      continue;
    SetUp.push_back(Before);
    Programs.push_back({Time, File});
  }
  if (Programs.empty())
    return 1;
  llvm::sort(Programs);
  outs() << format("%8.2f ms  set-up of a context\n", getMedian(SetUp))
         << format("%8.2f ms  the median of ", Programs[Programs.size() / 2].first)
         << Programs.size() << " shaders\n";
  for (const auto &[Time, File] : reverse(ArrayRef(Programs).take_back(5)))
    outs() << format("%8.2f ms  ", Time) << File << '\n';
  return 0;
}
