//===- InterfaceMatching.h - Do the stages of a program fit? --------------===//
//
// What one stage writes the next one reads, and a uniform that several stages
// declare is one uniform. These functions find the partner of a record and tell
// what is wrong between the two. They change nothing and report nothing: the
// linker hands their answer to reportLinkError and ends the link.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_INTERFACEMATCHING_H
#define ZCC_SYMBOLS_INTERFACEMATCHING_H

#include "Symbols/DriverSymbols.h"

namespace llvm {
class Module;
}

namespace zcc {

class CompilerContext;

enum class LinkStatus : uint32_t {
#define LINK_STATUS(Code, Name, Text) Name = Code,
#include "Symbols/LinkStatus.def"
};
const char *getLinkStatusText(LinkStatus Status);

/// "Error: input v_color type mismatch with other stage." goes to the program's log and to the
/// context's dump.
void reportLinkError(std::string &InfoLog, LinkStatus Status, llvm::StringRef StageText,
                     llvm::StringRef Name, CompilerContext &Context);

/// The strictness of a shader's language version: 0 for the first one, 2 and above for those that
/// compare the precision of numbers only.
using MatchingLevel = uint32_t;

struct FoundSymbol {
  GL_SYMBOL *Symbol = nullptr;
  int32_t Index = -1;
  explicit operator bool() const { return Symbol; }
  GL_SYMBOL *operator->() const { return Symbol; }
  GL_SYMBOL &operator*() const { return *Symbol; }
};

/// By which of their properties two records belong together. Without any it is the name, for
/// members of a block the block's name and the place in it.
struct MatchBy {
  bool Binding = false;
  bool Location = false;
  bool PlainName = false; ///< also for members of a block
};
FoundSymbol findMatchingSymbolRecord(const GL_SYMBOL &Symbol, uint32_t Kind,
                                     llvm::MutableArrayRef<GL_SYMBOL> Symbols, MatchBy By);

/// With UseBlockName the name of the block that holds the record is compared.
FoundSymbol findRecordByName(llvm::StringRef Name, llvm::MutableArrayRef<GL_SYMBOL> Symbols,
                             bool UseBlockName = false);

/// How compareInterfaceSymbols looks at a pair of stages.
struct InterfaceRules {
  MatchingLevel Level = 0;
  bool BlockPrecision = false;
  bool Interpolation = false;
  bool Strict = false;
};
/// The two sides of a varying. They have types of their own since some rules look at one side only.
struct WrittenSymbol {
  explicit WrittenSymbol(const GL_SYMBOL &Output) : Record(Output) {}
  const GL_SYMBOL &Record;
};
struct ReadSymbol {
  explicit ReadSymbol(const GL_SYMBOL &Input) : Record(Input) {}
  const GL_SYMBOL &Record;
};
LinkStatus compareInterfaceSymbols(WrittenSymbol Written, ReadSymbol Read, uint32_t Kind,
                                   uint32_t Producer, uint32_t Consumer, InterfaceRules Rules);

/// For uniforms, samplers, images and atomic counters.
LinkStatus compareResourceSymbols(const GL_SYMBOL &A, const GL_SYMBOL &B, uint32_t Kind,
                                  MatchingLevel Level, bool ComparePrecision);

/// For one member of two blocks, and for uniforms outside of blocks.
LinkStatus compareBlockMember(const GL_SYMBOL &A, const GL_SYMBOL &B, MatchingLevel Level,
                              bool ComparePrecision, bool CompareBlockLayout, bool CompareName);

/// Compares the blocks A and B member by member. MembersA and MembersB are the lists in which their
/// members stand.
LinkStatus compareBlockMembers(const GL_SYMBOL &A, const GL_SYMBOL &B,
                               llvm::ArrayRef<GL_SYMBOL> MembersA,
                               llvm::ArrayRef<GL_SYMBOL> MembersB, MatchingLevel Level,
                               bool ComparePrecision);

/// Compares the members of gl_PerVertex that the next stage reads with those that are written. Each
/// stage has those that it uses, so either can lack some. Name gets the one that doesn't fit.
LinkStatus compareIOBlockMembers(llvm::ArrayRef<GL_SYMBOL> Written, llvm::ArrayRef<GL_SYMBOL> Read,
                                 uint32_t Producer, uint32_t Consumer, llvm::StringRef &Name);

/// A fragment shader with an invariant gl_FragCoord needs an invariant gl_Position, and so for
/// gl_PointCoord and gl_PointSize.
LinkStatus checkBuiltInInvariance(const llvm::Module &Producer, const llvm::Module &Consumer);

/// Members of blocks without an instance name are known by their names alone. False when such a
/// member of A is something else in B. Culprit, if given, gets its name.
bool checkUnscopedMemberNames(const StageSymbolTable &A, const StageSymbolTable &B,
                              llvm::StringRef *Culprit = nullptr);
/// False when a name is a sampler in A and a block in B, for example.
bool checkCrossKindNames(const StageSymbolTable &A, const StageSymbolTable &B,
                         llvm::StringRef *Culprit = nullptr);

/// Can Consumer follow on Producer in a pipeline?
bool isNextStageOf(uint32_t Producer, uint32_t Consumer);

/// Orders for records and pointers to them; each says whether A comes before B.
bool compareByMemberIndex(const GL_SYMBOL *A, const GL_SYMBOL *B);

} // namespace zcc

#endif
