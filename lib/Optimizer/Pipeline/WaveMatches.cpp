/*
 * Joins wave matches whose result words meet, index by index, in the same `and` instructions.
 * Going down a block, the pass describes a call with `read`, seeks an earlier partner with `fits`,
 * and has `join` build one call over the elements of both. That call is read again at once, so a
 * chain of matches shrinks pair by pair. What finds no partner waits in a list that lasts for one
 * block.
 */
#include "Optimizer/Pipeline/WaveMatches.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"
#include <array>
#include <optional>

using namespace llvm;

namespace zgpu {

static constexpr unsigned MaxElements = 4, MaxWords = 4;

namespace {

/// A match whose words are read only to be joined with those of others.
struct WaveMatch {
  CallInst *Call;
  // By index of the result: the extracted word and the `and` that reads it. Both are null where
  // nobody reads that word.
  std::array<Instruction *, MaxWords> Words = {}, Joins = {};

  static std::optional<WaveMatch> read(CallInst &Call);
  unsigned getNumElements() const {
    auto *Vector = dyn_cast<FixedVectorType>(Call->getArgOperand(0)->getType());
    return Vector ? Vector->getNumElements() : 1;
  }
  // Equal Joins mean that both calls have the same words read, and word i of one meets word i of
  // the other. Sizes add up: 3 + 1 elements fit, 3 + 2 don't.
  bool fits(const WaveMatch &Other) const {
    return Joins == Other.Joins && getIntrinsicID(Call) == getIntrinsicID(Other.Call) &&
           Call->getArgOperand(0)->getType()->getScalarType() ==
               Other.Call->getArgOperand(0)->getType()->getScalarType() &&
           getNumElements() + Other.getNumElements() <= MaxElements;
  }
};

} // namespace

std::optional<WaveMatch> WaveMatch::read(CallInst &Call) {
  WaveMatch Match = {&Call};
  for (User *U : Call.users()) {
    auto *Word = dyn_cast<ExtractElementInst>(U);
    // An index may occur only once, since there is one slot for it. A word with a second reader
    // must stay, but `join` erases the words.
    auto *Index = Word ? dyn_cast<ConstantInt>(Word->getIndexOperand()) : nullptr;
    if (!Index || Index->getValue().uge(MaxWords) || Match.Words[Index->getZExtValue()] ||
        Word->getParent() != Call.getParent() || !Word->hasOneUse())
      return std::nullopt;
    auto *Join = cast<Instruction>(Word->user_back());
    if (Join->getOpcode() != Instruction::And)
      return std::nullopt;
    Match.Words[Index->getZExtValue()] = Word;
    Match.Joins[Index->getZExtValue()] = Join;
  }
  // Two calls that nobody reads would have equal, empty Joins and so seem to fit.
  return Call.use_empty() ? std::nullopt : std::optional(Match);
}

/// The match of what First and Second look for. Second stands further down.
static CallInst *join(const WaveMatch &First, const WaveMatch &Second) {
  // Here the operands of both calls are known, and the joins still come later.
  IRBuilder<> Builder(Second.Call);
  SmallVector<Value *, MaxElements> Elements;
  for (const WaveMatch *Match : {&First, &Second}) {
    Value *V = Match->Call->getArgOperand(0);
    for (unsigned I = 0; I != Match->getNumElements(); ++I)
      Elements.push_back(V->getType()->isVectorTy() ? Builder.CreateExtractElement(V, uint64_t(I))
                                                    : V);
  }
  auto *T = FixedVectorType::get(Elements.front()->getType(), Elements.size());
  Value *Vector = PoisonValue::get(T);
  for (unsigned I = 0; I != Elements.size(); ++I)
    Vector = Builder.CreateInsertElement(Vector, Elements[I], uint64_t(I));
  auto *Joined = cast<CallInst>(createCall(Builder, getIntrinsicID(First.Call), {T}, {Vector}));
  for (unsigned I = 0; I != MaxWords; ++I)
    if (Instruction *Join = First.Joins[I]) {
      // Readers go before what they read: the `and`, its two words, then the calls.
      Join->replaceAllUsesWith(Builder.CreateExtractElement(Joined, uint64_t(I)));
      Join->eraseFromParent();
      First.Words[I]->eraseFromParent();
      Second.Words[I]->eraseFromParent();
    }
  First.Call->eraseFromParent();
  Second.Call->eraseFromParent();
  return Joined;
}

bool joinWaveMatches(Function &F) {
  if (!isCalled(*F.getParent(),
                {Intrinsic::zgpu_subgroup_wavematch_int, Intrinsic::zgpu_subgroup_wavematch_float}))
    return false;
  bool Changed = false;
  for (BasicBlock &Block : F) {
    SmallVector<WaveMatch, 8> Matches; // that wait for a partner
    for (auto It = Block.begin(); It != Block.end();) {
      auto *Call = dyn_cast<CallInst>(&*It++);
      const unsigned ID = Call ? getIntrinsicID(Call) : unsigned(Intrinsic::not_intrinsic);
      if (ID != Intrinsic::zgpu_subgroup_wavematch_int &&
          ID != Intrinsic::zgpu_subgroup_wavematch_float)
        continue;
      // For a & b & c, b joins a, then the new call waits and c joins it: 1 + 1, then 2 + 1
      // elements.
      while (std::optional<WaveMatch> Match = WaveMatch::read(*Call)) {
        auto *Partner = find_if(Matches, [&](const WaveMatch &M) { return M.fits(*Match); });
        if (Partner == Matches.end()) {
          Matches.push_back(*Match);
          break;
        }
        // What follows the call may be a word of it, which goes.
        Call = join(*Partner, *Match);
        It = std::next(Call->getIterator());
        Matches.erase(Partner);
        Changed = true;
      }
    }
  }
  return Changed;
}

} // namespace zgpu
