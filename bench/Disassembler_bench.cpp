//===- Disassembler_bench.cpp - Words a second, on one core ---------------===//
//
// The words are random, but all of them are instructions. Real shaders have fewer
// different ones, so they are not slower.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/Listing.h"
#include "Foundation/Architecture.h"
#include <benchmark/benchmark.h>
#include <random>

using namespace zgpu;

static std::vector<uint64_t> makeInstructions(size_t Count) {
  std::mt19937_64 Random(1);
  std::vector<uint64_t> Words;
  while (Words.size() < Count) {
    uint64_t Word = Random();
    if (decodeISAWord(Oriole, Word).opcode != assembly::Opcode::UNKNOWN)
      Words.push_back(Word);
  }
  return Words;
}

static void Decode(benchmark::State &State) {
  std::vector<uint64_t> Words = makeInstructions(1 << 16);
  ISAInstruction Instruction;
  for (auto _ : State)
    for (uint64_t Word : Words) {
      decodeISAWord(Oriole, Word, Instruction);
      benchmark::DoNotOptimize(Instruction.srcs.data());
    }
  State.SetItemsProcessed(State.iterations() * Words.size());
}
BENCHMARK(Decode)->Unit(benchmark::kMillisecond);

static void Print(benchmark::State &State) {
  std::vector<uint64_t> Words = makeInstructions(1 << 16);
  for (auto _ : State) {
    std::string Text;
    llvm::raw_string_ostream OS(Text);
    printISAListing(OS, Oriole, Words, {true});
    benchmark::DoNotOptimize(Text.data());
  }
  State.SetItemsProcessed(State.iterations() * Words.size());
}
BENCHMARK(Print)->Unit(benchmark::kMillisecond);
