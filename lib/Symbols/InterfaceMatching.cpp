//===- InterfaceMatching.cpp - Do the stages of a program fit? ------------===//
//
// The order of the comparisons decides which of several mismatches a program's
// author reads first.
//
//===----------------------------------------------------------------------===//

#include "Symbols/InterfaceMatching.h"
#include "Foundation/ModuleNames.h"
#include "Request/CompilerContext.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

// Decides whether the records of two shader stages belong together and whether they agree, and
// words the message when they don't. The find functions pair records by location, binding, block
// place or name and give back a pointer into the caller's own list. The compare functions take
// such a pair, test one property after another and return a LinkStatus. The name checks work on
// whole symbol tables instead and answer with a bool and a culprit. Nothing is kept between calls,
// and reportLinkError turns a status into text.
const char *getLinkStatusText(LinkStatus Status) {
  // The texts stand in the order of LinkStatus.def while the enum takes its values from the codes
  // there, so the codes have to count up from 0 without gaps. Otherwise a status shows the text of
  // another one.
  static constexpr const char *Texts[] = {
#define LINK_STATUS(Code, Name, Text) Text,
#include "Symbols/LinkStatus.def"
  };
  assert(uint32_t(Status) < std::size(Texts) && "unknown link status");
  return Texts[uint32_t(Status)];
}

void reportLinkError(std::string &InfoLog, LinkStatus Status, StringRef StageText, StringRef Name,
                     CompilerContext &Context) {
  // No space is put between Name and the text, so a text that needs one begins with it. The pieces
  // are joined in one expression because a Twine only refers to its temporaries.
  std::string Line = ("Error: " + StageText + " " + Name + getLinkStatusText(Status) + "\n").str();
  InfoLog += Line;
  Context.dumpString(Line.c_str());
}

//===----------------------------------------------------------------------===//
// Partners
//===----------------------------------------------------------------------===//

namespace {

template <typename Predicate>
FoundSymbol findFirst(MutableArrayRef<GL_SYMBOL> Symbols, Predicate Fits) {
  // Pointer and index refer to the caller's list and hold only until it is moved or reordered.
  // Without a hit the result is false and its Index -1.
  for (GL_SYMBOL &Symbol : Symbols)
    if (Fits(Symbol))
      return {&Symbol, int32_t(&Symbol - Symbols.data())};
  return {};
}

bool hasBinding(uint32_t Kind) {
  switch (Kind) {
  case SymbolKind::UniformBlock:
  case SymbolKind::Sampler:
  case SymbolKind::Image:
  case SymbolKind::AtomicCounter:
  case SymbolKind::BufferBlock:
  case SymbolKind::UniformBlockArray:
  case SymbolKind::BufferBlockArray:
  // Unknown counts as bound, so a search by binding doesn't fall back to the name for it.
  case SymbolKind::Unknown:
    return true;
  default:
    return false;
  }
}

FoundSymbol findByMeaning(const GL_SYMBOL &Symbol, uint32_t Kind,
                          MutableArrayRef<GL_SYMBOL> Symbols, MatchBy By) {
  if (By.Binding && hasBinding(Kind)) {
    // A symbol without a binding finds nothing here instead of being looked up by its name.
    if (Symbol.binding == GL_SYMBOL::NoBinding)
      return {};
    // Set and binding have to agree together: binding 0 of set 1 is no partner for binding 0 of
    // set 0. For a uniform block, records in reserved slots are passed over even if their numbers
    // fit.
    return findFirst(Symbols, [&](const GL_SYMBOL &Other) {
      return Other.bindingSet == Symbol.bindingSet && Other.binding == Symbol.binding &&
             !(Kind == SymbolKind::UniformBlock && Other.uboLocation &&
               isReservedUboSlot(Other.uboSlot));
    });
  }

  // Only blocks of GLSL have names.
  bool ByBlock = !By.PlainName && Symbol.has(RecordFlag::IOBlock) && Symbol.ioBlockName;
  assert((ByBlock || Symbol.name) && "Assert Index:[27] name is not NULL or IOBlock name");
  if (!ByBlock)
    return findRecordByName(Symbol.getName(), Symbols);
  // A block has one place for each member, whatever the members are called.
  FoundSymbol Found = findFirst(Symbols, [&](const GL_SYMBOL &Other) {
    // The test of ioBlockName keeps records without a block out. Where records inside a structure
    // share one blockMemberIndex, structMemberIndex tells them apart.
    return Other.ioBlockName && Other.getBlockName() == Symbol.getBlockName() &&
           Other.blockMemberIndex == Symbol.blockMemberIndex &&
           (!Symbol.has(RecordFlag::InsideStruct) ||
            Other.structMemberIndex == Symbol.structMemberIndex);
  });
  return Found;
}

} // namespace

FoundSymbol findRecordByName(StringRef Name, MutableArrayRef<GL_SYMBOL> Symbols,
                             bool UseBlockName) {
  return findFirst(Symbols, [&](const GL_SYMBOL &Symbol) {
    // Records whose name is null are passed over, so they don't match even an empty Name.
    const char *Own = UseBlockName ? Symbol.ioBlockName : Symbol.name;
    return Own && Name == Own;
  });
}

FoundSymbol findMatchingSymbolRecord(const GL_SYMBOL &Symbol, uint32_t Kind,
                                     MutableArrayRef<GL_SYMBOL> Symbols, MatchBy By) {
  // A location settles the matter: when no record has the same location and component, neither
  // binding nor name is tried. Only a symbol without a location goes on to findByMeaning.
  if (By.Location && Symbol.location != GL_SYMBOL::NoLocation)
    return findFirst(Symbols, [&](const GL_SYMBOL &Other) {
      return Other.location == Symbol.location && Other.component == Symbol.component;
    });

  FoundSymbol Found = findByMeaning(Symbol, Kind, Symbols, By);
  if (!Found)
    return {};
  // A member of a structure may not pair with a plain variable of the same name, nor with a member
  // at another index. Only the first hit is judged; the search isn't resumed.
  bool Inside = Symbol.has(RecordFlag::InsideStruct);
  if (Inside != Found->has(RecordFlag::InsideStruct) ||
      (Inside && Symbol.structMemberIndex != Found->structMemberIndex))
    return {};
  return Found;
}

//===----------------------------------------------------------------------===//
// Comparisons
//===----------------------------------------------------------------------===//

namespace {

/// Arrays over the vertices of a primitive surround what these stages hand to each other, and only
/// the inner type has to fit. Between all other pairs the arrays themselves are compared.
bool hasEqualArrayForm(uint32_t Producer, uint32_t Consumer) {
  bool ConsumerReadsPrimitives =
      Consumer == Stage::TessControl || Consumer == Stage::TessEval || Consumer == Stage::Geometry;
  // Vertex to Fragment gives false == false, so the arrays are compared. Vertex to Geometry gives
  // false == true, and they aren't. TessControl to TessEval gives true == true and compares again,
  // since both sides have the vertex dimension.
  return (Producer == Stage::TessControl) == ConsumerReadsPrimitives;
}

LinkStatus compareArrayForm(const GL_SYMBOL &Output, const GL_SYMBOL &Input, uint32_t Producer,
                            uint32_t Consumer) {
  // Success means here that there is nothing to compare. The callers have tested the data type
  // before.
  if (!hasEqualArrayForm(Producer, Consumer))
    return LinkStatus::Success;
  if (Output.has(RecordFlag::Array) != Input.has(RecordFlag::Array))
    return LinkStatus::TypeMismatch;
  // The size of a patch is no matter of the interface.
  if (Producer != Stage::TessControl && Output.arraySize != Input.arraySize)
    return LinkStatus::TypeMismatch;
  return LinkStatus::Success;
}

// -1 stands for a value that isn't set, and it agrees with everything: differ(-1, 3) is false,
// differ(2, 3) is true. Where set against unset is a mismatch, != is needed instead.
bool differ(int32_t A, int32_t B) { return A != -1 && B != -1 && A != B; }

/// One has a structure, or both have different ones.
bool differInStruct(const GL_SYMBOL &A, const GL_SYMBOL &B) {
  return !A.structName != !B.structName || A.getStructName() != B.getStructName();
}

/// From level 2 on bools have no precision that could differ.
bool hasComparedPrecision(const GL_SYMBOL &Symbol, MatchingLevel Level) {
  // One record is enough to ask, because the callers have already found the data types equal.
  return Level < 2 || typeCodeHasPrecision(Symbol);
}

constexpr uint64_t InterpolationFlags =
    RecordFlag::Flat | RecordFlag::Smooth | RecordFlag::NoPerspective;

} // namespace

LinkStatus compareInterfaceSymbols(WrittenSymbol Written, ReadSymbol Read, uint32_t Kind,
                                   uint32_t Producer, uint32_t Consumer, InterfaceRules Rules) {
  const GL_SYMBOL &Output = Written.Record, &Input = Read.Record;
  // The bits that are set here are the flags on which the two sides disagree.
  uint64_t Different = Output.flags ^ Input.flags;
  if (Output.dataType != Input.dataType || Different & RecordFlag::IOBlock)
    return LinkStatus::TypeMismatch;
  if (Rules.Level == 0 && Different & RecordFlag::Invariant)
    return LinkStatus::InvarianceMismatch;
  // Any difference among the three flags counts, so Flat against none of them is a mismatch, too.
  if (Rules.Level >= 1 && Rules.Interpolation && Different & InterpolationFlags)
    return LinkStatus::InterpolationMismatch;
  if (Rules.Strict && Rules.BlockPrecision && Output.has(RecordFlag::IOBlock) &&
      hasComparedPrecision(Output, Rules.Level) && Output.defPrecision != Input.defPrecision)
    return LinkStatus::PrecisionMismatch;
  if (Kind == SymbolKind::Output) {
    LinkStatus Status = compareArrayForm(Output, Input, Producer, Consumer);
    if (Status != LinkStatus::Success)
      return Status;
  }
  // Strict takes an unset location as a value of its own, so -1 against 2 fails. Otherwise only
  // two set locations can clash.
  if (Rules.Strict ? Output.location != Input.location : differ(Output.location, Input.location))
    return LinkStatus::LocationMismatch;
  // A clash of components counts only when the input carries the Used flag.
  if (differ(Output.component, Input.component) && Input.has(RecordFlag::Used))
    return LinkStatus::LocationMismatch;
  if (Output.layout != Input.layout || Output.matrixLayout != Input.matrixLayout)
    return LinkStatus::MatrixLayoutMismatch;
  if (Kind == SymbolKind::AtomicCounter &&
      (Output.binding != Input.binding || Output.atomicOffset != Input.atomicOffset))
    return LinkStatus::BindingMismatch;
  if (Kind == SymbolKind::Image && Output.imageFormat != Input.imageFormat)
    return LinkStatus::ImageLayoutMismatch;
  if (Rules.Strict) {
    if (Output.VIDMask != Input.VIDMask)
      return LinkStatus::MaskMismatch;
    return differInStruct(Output, Input) ? LinkStatus::NameMismatch : LinkStatus::Success;
  }
  // The writer may cover more than is read, but not less: written 0b0010 and read 0b0110 leave
  // 0b0100, which has no source.
  return Input.VIDMask & ~Output.VIDMask ? LinkStatus::MaskMismatch : LinkStatus::Success;
}

LinkStatus compareResourceSymbols(const GL_SYMBOL &A, const GL_SYMBOL &B, uint32_t Kind,
                                  MatchingLevel Level, bool ComparePrecision) {
  if (A.dataType != B.dataType)
    return LinkStatus::TypeMismatch;
  if (ComparePrecision && hasComparedPrecision(A, Level) && A.defPrecision != B.defPrecision)
    return LinkStatus::PrecisionMismatch;
  // One side may leave the location open, and then the other's is accepted. The same goes for the
  // binding below.
  if (differ(A.location, B.location))
    return LinkStatus::LocationMismatch;
  if (A.layout != B.layout || A.matrixLayout != B.matrixLayout)
    return LinkStatus::MatrixLayoutMismatch;
  if (Kind == SymbolKind::Image && A.imageFormat != B.imageFormat)
    return LinkStatus::ImageLayoutMismatch;
  if (differ(A.binding, B.binding))
    return LinkStatus::BindingMismatch;
  // Comes after the binding, so counters that differ in both are reported with the binding.
  if (Kind == SymbolKind::AtomicCounter && A.atomicOffset != B.atomicOffset)
    return LinkStatus::OffsetMismatch;
  return LinkStatus::Success;
}

LinkStatus compareBlockMember(const GL_SYMBOL &A, const GL_SYMBOL &B, MatchingLevel Level,
                              bool ComparePrecision, bool CompareBlockLayout, bool CompareName) {
  if (A.dataType != B.dataType)
    return LinkStatus::TypeMismatch;
  bool IsBlockOrStruct = A.dataType == DriverType::GL_UNIFORM_BUFFER ||
                         A.dataType == DriverType::GL_BUFFER_BLOCK ||
                         A.dataType == DriverType::GL_STRUCT;
  if (ComparePrecision && !IsBlockOrStruct && hasComparedPrecision(A, Level) &&
      A.defPrecision != B.defPrecision)
    return LinkStatus::PrecisionMismatch;

  // A record without a place counts as offset 0 and so agrees with a member at the very start.
  uint32_t OffsetA = A.uboLocation ? A.uboLocation->locationOffset : 0;
  uint32_t OffsetB = B.uboLocation ? B.uboLocation->locationOffset : 0;
  bool IsArray = A.has(RecordFlag::Array);
  // A shifted member is reported as a type mismatch: offsets 16 and 32 fail although the types are
  // equal. The declared size matters only for arrays, so on other members its value has no effect.
  if (OffsetA != OffsetB || IsArray != B.has(RecordFlag::Array) ||
      (IsArray && A.declaredArraySize != B.declaredArraySize))
    return LinkStatus::TypeMismatch;
  if (A.matrixLayout != B.matrixLayout)
    return LinkStatus::MatrixLayoutMismatch;
  if (CompareBlockLayout && A.uboLocation && B.uboLocation &&
      A.uboLocation->blockLayout != B.uboLocation->blockLayout)
    return LinkStatus::BlockLayoutMismatch;
  // CompareName governs only the member's own name. The structure's name is compared in either
  // case.
  if ((CompareName && A.getName() != B.getName()) || differInStruct(A, B))
    return LinkStatus::NameMismatch;
  return LinkStatus::Success;
}

/// The members of a block stand in a row.
static ArrayRef<GL_SYMBOL> getMembers(const GL_SYMBOL &Block, ArrayRef<GL_SYMBOL> All) {
  // Those of a uniform structure belong to the default block, too.
  auto IsMember = [&](const GL_SYMBOL &Symbol) {
    const GL_UBO_LOCATION *Place = Symbol.uboLocation;
    // Compared by address: Block has to be the very record that its members point to, not a copy.
    return Place && (Place->parent == &Block || Place->uniform == &Block);
  };
  // Takes the first unbroken run of members; a foreign record among them would cut off the rest.
  // Without members both iterators are the end, and the result is empty.
  const GL_SYMBOL *First = find_if(All, IsMember);
  const GL_SYMBOL *Last = std::find_if_not(First, All.end(), IsMember);
  return {First, Last};
}

LinkStatus compareBlockMembers(const GL_SYMBOL &A, const GL_SYMBOL &B, ArrayRef<GL_SYMBOL> AllA,
                               ArrayRef<GL_SYMBOL> AllB, MatchingLevel Level,
                               bool ComparePrecision) {
  if (A.numSubelements != B.numSubelements)
    return LinkStatus::TypeMismatch;
  ArrayRef<GL_SYMBOL> MembersA = getMembers(A, AllA), MembersB = getMembers(B, AllB);
  // Two empty lists would skip the loop and pass as equal.
  if (MembersA.empty() || MembersB.empty())
    return LinkStatus::TypeMismatch;
  // Members of uniform and buffer blocks may differ in precision, whatever the caller asked for.
  if (A.dataType == DriverType::GL_UNIFORM_BUFFER || A.dataType == DriverType::GL_BUFFER_BLOCK)
    ComparePrecision = false;
  // The common part comes first, so that a wrong member is reported for what it is. With 3 against
  // 4 members three pairs are compared, and only then does the length give a type mismatch.
  for (size_t I = 0, E = std::min(MembersA.size(), MembersB.size()); I != E; ++I) {
    LinkStatus Status =
        compareBlockMember(MembersA[I], MembersB[I], Level, ComparePrecision, false, true);
    if (Status != LinkStatus::Success)
      return Status;
  }
  return MembersA.size() == MembersB.size() ? LinkStatus::Success : LinkStatus::TypeMismatch;
}

bool compareByMemberIndex(const GL_SYMBOL *A, const GL_SYMBOL *B) {
  // Unsigned, so that members without a place come last.
  auto Less = [](int32_t A, int32_t B) { return uint32_t(A) < uint32_t(B); };
  // The place in the block comes first, and the index in the structure decides among members that
  // share it. As unsigned, -1 is 4294967295 and sorts behind 0.
  if (A->has(RecordFlag::IOBlock) && A->blockMemberIndex != B->blockMemberIndex)
    return Less(A->blockMemberIndex, B->blockMemberIndex);
  return Less(A->structMemberIndex, B->structMemberIndex);
}

LinkStatus compareIOBlockMembers(ArrayRef<GL_SYMBOL> Written, ArrayRef<GL_SYMBOL> Read,
                                 uint32_t Producer, uint32_t Consumer, StringRef &Name) {
  for (const GL_SYMBOL &Input : Read) {
    // Pairing goes by symbolID and not by position, so gaps in either list do no harm: an input
    // without a writer is skipped.
    const GL_SYMBOL *Output = find_if(Written, [&](const GL_SYMBOL &Symbol) {
      return Symbol.has(RecordFlag::IOBlock) && Symbol.symbolID == Input.symbolID;
    });
    if (!Input.has(RecordFlag::IOBlock) || Output == Written.end())
      continue;
    // Set before the tests, so that on a mismatch it names the member concerned. After success it
    // holds just the last one compared.
    Name = Input.getName();
    if (Output->dataType != Input.dataType ||
        compareArrayForm(*Output, Input, Producer, Consumer) != LinkStatus::Success)
      return LinkStatus::TypeMismatch;
    // The outer dimension of an array of blocks counts vertices.
    if (Output->numDimensions != 2 || !Output->arrayDimensions || !Input.arrayDimensions)
      continue;
    unsigned Inner = Producer == Stage::TessControl || Producer == Stage::Geometry ? 1 : 0;
    // A shader that reads only the first distances has a shorter array.
    if (Inner >= Input.numDimensions || Output->arrayDimensions[1] < Input.arrayDimensions[Inner])
      return LinkStatus::TypeMismatch;
  }
  return LinkStatus::Success;
}

LinkStatus checkBuiltInInvariance(const Module &Producer, const Module &Consumer) {
  auto IsMissing = [&](StringRef Read, StringRef Written) {
    // Only the presence of an entry matters, not its content. The rule has one direction: an
    // invariant gl_Position with a plain gl_FragCoord passes.
    return Consumer.getNamedMetadata(Read) && !Producer.getNamedMetadata(Written);
  };
  bool Differ =
      IsMissing(zgpu::ModuleName::InvariantFragcoord, zgpu::ModuleName::InvariantPosition) ||
      IsMissing(zgpu::ModuleName::InvariantPointcoord, zgpu::ModuleName::InvariantPointsize);
  return Differ ? LinkStatus::BuiltInInvarianceMismatch : LinkStatus::Success;
}

//===----------------------------------------------------------------------===//
// Names
//===----------------------------------------------------------------------===//

static bool blame(const GL_SYMBOL &Symbol, StringRef *Culprit) {
  // The result is false throughout, so a check can name the culprit and fail in one statement.
  if (Culprit)
    *Culprit = Symbol.getName();
  return false;
}

bool checkUnscopedMemberNames(const StageSymbolTable &A, const StageSymbolTable &B,
                              StringRef *Culprit) {
  constexpr uint32_t Kinds[] = {SymbolKind::Uniform, SymbolKind::UniformSubElement,
                                SymbolKind::BufferSubElement};
  struct Place {
    const GL_SYMBOL *Symbol;
    uint32_t Kind;
  };
  StringMap<Place> Names;
  // try_emplace keeps the first entry, so when a name occurs twice in B, the order of Kinds
  // decides which record stands for it.
  for (uint32_t Kind : Kinds)
    for (const GL_SYMBOL &Symbol : B[Kind])
      Names.try_emplace(Symbol.getName(), Place{&Symbol, Kind});

  auto GetBlockName = [](const GL_SYMBOL &Symbol) {
    assert(Symbol.getParent() &&
           "Assert Index:[28] unscoped UBO/SSBO member do not have parent symbol");
    return Symbol.getParent()->getName();
  };
  for (uint32_t Kind : Kinds)
    for (const GL_SYMBOL &Symbol : A[Kind]) {
      // Only unscoped members of A start a comparison. To have those of B examined as well, the
      // call has to be made with the tables exchanged.
      if (!Symbol.has(RecordFlag::Unscoped))
        continue;
      auto Found = Names.find(Symbol.getName());
      if (Found == Names.end())
        continue;
      const Place &Other = Found->second;
      // Kind and flag are tested before the blocks, because a plain uniform need not have the
      // parent that GetBlockName asserts.
      if (Other.Kind != Kind || !Other.Symbol->has(RecordFlag::Unscoped) ||
          GetBlockName(Symbol) != GetBlockName(*Other.Symbol))
        return blame(Symbol, Culprit);
    }
  return true;
}

bool checkCrossKindNames(const StageSymbolTable &A, const StageSymbolTable &B, StringRef *Culprit) {
  constexpr uint32_t Kinds[] = {SymbolKind::UniformBlock,  SymbolKind::Uniform,
                                SymbolKind::Sampler,       SymbolKind::Image,
                                SymbolKind::AtomicCounter, SymbolKind::BufferBlock};
  StringMap<uint32_t> KindsOfNames; // a bit for each kind
  // A name can stand for several kinds in B, hence a set of bits. The shift needs kinds below 32.
  for (uint32_t Kind : Kinds)
    for (const GL_SYMBOL &Symbol : B[Kind])
      KindsOfNames[Symbol.getName()] |= 1u << Kind;
  // Takes the bit of A's own kind away: if B has a name with kinds 1 and 3, the mask is 0b1010,
  // and for kind 3 in A 0b0010 remains, a clash. A name that B lacks yields 0 and passes.
  for (uint32_t Kind : Kinds)
    for (const GL_SYMBOL &Symbol : A[Kind])
      if (KindsOfNames.lookup(Symbol.getName()) & ~(1u << Kind))
        return blame(Symbol, Culprit);
  return true;
}

bool isNextStageOf(uint32_t Producer, uint32_t Consumer) {
  switch (Producer) {
  case Stage::Vertex:
    // A range, so it relies on the numeric order of the Stage values: whatever lies from
    // TessControl to Fragment counts as a successor.
    return Consumer >= Stage::TessControl && Consumer <= Stage::Fragment;
  case Stage::TessControl:
    return Consumer == Stage::TessEval;
  case Stage::TessEval:
    return Consumer == Stage::Geometry || Consumer == Stage::Fragment;
  case Stage::Geometry:
    return Consumer == Stage::Fragment;
  case Stage::Task:
    return Consumer == Stage::Mesh;
  case Stage::Mesh:
    return Consumer == Stage::Fragment;
  default:
    return false;
  }
}

} // namespace zcc
