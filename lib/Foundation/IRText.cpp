//===- IRText.cpp - Modules as text ---------------------------------------===//
//
// LLVM prints and reads; we translate the text in between, line by line and word by
// word. Strings, names and comments are copied as they are. Three places need more
// than a word:
//
//   the head of a variable      @v = unnamed_addr addrspace(1) global i32 0
//   the end of an atomic        syncscope("zgpu.2.1") monotonic
//   an attribute with a value   "Acc16Bit"="3"
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRText.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MadeOnce.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/Support/FormattedStream.h"
#include "llvm/Support/Regex.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Names in printed IR
//===----------------------------------------------------------------------===//

// In the order of the numbers. Nobody writes the first address space and the usual scope.
static constexpr StringLiteral SpaceNames[] = {"",          "__global", "__constant", "__local",
                                               "__generic", "__ugpr",   "__uav",      "__srv"};
static constexpr StringLiteral ScopeNames[] = {"singlethread",
                                               "",
                                               "memory_scope_device",
                                               "memory_scope_workgroup",
                                               "memory_scope_all_svm_devices",
                                               "memory_scope_cross_subgroup",
                                               "memory_scope_cross_invocation"};
static constexpr StringLiteral MemoryTypeNames[] = {
    "memory_type_uniform",        "memory_type_subgroup",       "memory_type_workgroup",
    "memory_type_crossworkgroup", "memory_type_atomic_counter", "memory_type_image",
    "memory_type_output"};
/// An ordering that has a number and no name.
static constexpr StringLiteral MakeVisibleText = "<bad ordering 12>";

static constexpr StringLiteral AttributeNames[] = {
#define GPU_ATTRIBUTE(Bit, Width, Name) #Name,
#include "Foundation/Attributes.def"
};
/// Attributes that can be more than set or not set.
static constexpr StringLiteral NumericAttributeNames[] = {"Acc16Bit", "SchedulerHint"};

/// The position of Text in a list of names.
template <size_t N>
static Optional<unsigned> findName(const StringLiteral (&Names)[N], StringRef Text) {
  const StringLiteral *Found = find(Names, Text);
  if (Text.empty() || Found == std::end(Names))
    return None;
  return Found - Names;
}

static std::string getSpaceName(unsigned Space, bool IsGPU) {
  if (IsGPU && isNamedAddressSpace(Space))
    return "named_ptr(" + utostr(getNamedAddressSpaceNumber(Space)) + ")";
  if (IsGPU && Space < std::size(SpaceNames))
    return SpaceNames[Space].str();
  return "addrspace(u0x" + utohexstr(Space, /*LowerCase=*/true) + ")";
}

/// The number of an address space that begins Text, in any of its forms. Takes it off Text.
static Optional<unsigned> takeSpace(StringRef &Text) {
  StringRef Rest = Text;
  if (Rest.startswith("__")) {
    StringRef Name = Rest.take_while([](char C) { return isAlnum(C) || C == '_'; });
    Optional<unsigned> Space = findName(SpaceNames, Name);
    if (Space)
      Text = Text.drop_front(Name.size());
    return Space;
  }
  bool IsNamed = Rest.consume_front("named_ptr(");
  if (!IsNamed && !Rest.consume_front("addrspace("))
    return None;
  unsigned Number, Radix = Rest.consume_front("u0x") ? 16 : 10;
  if (Rest.consumeInteger(Radix, Number) || !Rest.consume_front(")"))
    return None;
  Text = Rest;
  return IsNamed ? getNamedAddressSpace(Number) : Number;
}

//===----------------------------------------------------------------------===//
// Walking through the text
//===----------------------------------------------------------------------===//

namespace {

class Translator {
public:
  std::string run(StringRef Text) {
    while (!Text.empty()) {
      std::tie(Rest, Text) = Text.split('\n');
      LineStart = Out.size();
      IsAttributeGroup = Rest.startswith("attributes ");
      HasAttributes = IsAttributeGroup || Rest.startswith("de") || Rest.contains("call ");
      if (Rest.startswith("@"))
        translateVariable();
      while (!Rest.empty())
        translateToken();
      Out += '\n';
    }
    return std::move(Out);
  }

protected:
  Translator(LLVMContext &Context) : Context(Context) {}
  virtual ~Translator() = default;

  /// Rest is at the beginning of a variable's line. Takes off what it translates.
  virtual void translateVariable() = 0;
  /// Word has been taken off Rest.
  virtual void translateWord(StringRef Word) = 0;
  virtual void translateString(StringRef String) { Out += String; }
  virtual void translateComment(StringRef Comment) { Out += Comment; }

  StringRef take(size_t Size) {
    StringRef Text = Rest.take_front(Size);
    Rest = Rest.drop_front(Text.size());
    return Text;
  }

  /// `@v = unnamed_addr ` and so on, up to the keyword. Empty for an alias and the like.
  StringRef takeVariableHead() {
    const Regex &Head = madeOnce(
        [] { return Regex("^@(\"[^\"]*\"|[^ ]*) = ([a-z0-9_() ]* )?(global|constant) "); });
    SmallVector<StringRef, 4> Parts;
    return Head.match(Rest, &Parts) ? take(Parts[3].data() - Rest.data()) : "";
  }

  /// What stands behind the operands of an atomic.
  StringRef takeAtomicSuffix() { return take(Rest.find_first_of(",;!")); }

  LLVMContext &Context;
  StringRef Rest;  // what is left of the line
  std::string Out; // the translation so far
  size_t LineStart = 0;
  bool HasAttributes = false,
       IsAttributeGroup = false; // the line can hold some; holds nothing else

private:
  void translateToken() {
    auto IsWordChar = [](char C) { return isAlnum(C) || C == '_' || C == '.' || C == '$'; };
    auto GetStringEnd = [&](size_t Start) {
      size_t End = Rest.find('"', Start + 1);
      return End == StringRef::npos ? End : End + 1;
    };
    char First = Rest.front();
    if (First == ';')
      translateComment(take(StringRef::npos));
    else if (First == '"')
      translateString(take(GetStringEnd(0)));
    else if (StringRef("@%!#$").contains(First)) // a name, quoted or not
      Out += take(Rest.drop_front().startswith("\"")
                      ? GetStringEnd(1)
                      : 1 + Rest.drop_front()
                                .take_while([&](char C) { return C == '-' || IsWordChar(C); })
                                .size());
    else if (IsWordChar(First) || First == '<')
      translateWord(take(std::max<size_t>(1, Rest.take_while(IsWordChar).size())));
    else
      Out += take(1);
  }
};

//===----------------------------------------------------------------------===//
// From LLVM's form to the printed one
//===----------------------------------------------------------------------===//

class ToPrintedForm : public Translator {
public:
  explicit ToPrintedForm(LLVMContext &Context)
      : Translator(Context), IsGPU(getTargetTriple(Context).isGPU()) {}

private:
  /// The address space goes in front of `unnamed_addr`.
  void translateVariable() override {
    std::string Head = takeVariableHead().str();
    size_t Start = Head.find("addrspace(");
    if (Start != std::string::npos) {
      StringRef Text = StringRef(Head).drop_front(Start);
      unsigned Space = *takeSpace(Text);
      Head.erase(Start, Text.data() + 1 - (Head.data() + Start));
      size_t Place =
          std::min({Start, Head.find("unnamed_addr "), Head.find("local_unnamed_addr ")});
      Head.insert(Place, (IsGPU ? " " : "") + getSpaceName(Space, IsGPU) + " ");
    }
    Out += Head;
  }

  void translateWord(StringRef Word) override {
    if (Word == "addrspace")
      translatePointer();
    else if (Word == "syncscope")
      translateAtomic();
    else
      Out += Word;
  }

  void translatePointer() {
    StringRef Text(Rest.data() - strlen("addrspace"), Rest.size() + strlen("addrspace"));
    Optional<unsigned> Space = takeSpace(Text);
    if (!Space || !Text.startswith("*")) { // of an alloca or a function
      Out += "addrspace";
      return;
    }
    Rest = Text;
    Out += getSpaceName(*Space, IsGPU);
    if (IsGPU &&
        (*Space == AddressSpace::UAV || *Space == AddressSpace::SRV || isNamedAddressSpace(*Space)))
      Out += ' ';
  }

  /// The name in a sync scope tells everything but the ordering, or that there is none.
  void translateAtomic() {
    if (!Rest.startswith("(\"zgpu.") && !Rest.startswith("(\"singlethread")) {
      Out += "syncscope"; // somebody else's
      return;
    }
    SmallVector<StringRef, 3> Words; // ("zgpu.2.1"), the ordering, another one of a cmpxchg
    takeAtomicSuffix().split(Words, ' ', -1, /*KeepEmpty=*/false);
    StringRef Name = Words[0].drop_front(2).drop_back(2);
    Sync S = decodeSync(Context, Context.getOrInsertSyncScopeID(Name));
    unsigned Scope = unsigned(S.Scope);
    if (Scope >= std::size(ScopeNames))
      Out += "<bad synch scope " + itostr(int(Scope)) + ">";
    else if (ScopeNames[Scope].empty())
      Out.pop_back(); // the blank before it
    else
      Out += ScopeNames[Scope];

    if (S.NoOrdering)
      Words[1] = "none";
    if (S.MakeVisible)
      Words[1] = MakeVisibleText;
    for (StringRef Ordering : drop_begin(Words))
      Out += (" " + Ordering).str();
    for (unsigned Bit = 0; Bit != 32; ++Bit)
      if (S.MemoryTypes >> Bit & 1)
        Out += Bit < std::size(MemoryTypeNames)
                   ? " " + MemoryTypeNames[Bit].str()
                   : " <bad memory type " + itostr(int(S.MemoryTypes)) + ">";
    Out += S.HasRead ? " hasRead" : "";
    Out += S.HasWrite ? " hasWrite" : "";
  }

  void translateString(StringRef String) override {
    // Not everything in quotes is an attribute: section "kernel", [ "kernel"(i32 1) ]
    StringRef Before = StringRef(Out).rtrim(' ');
    bool IsOther = Before.endswith("section") || Before.endswith("partition") ||
                   Before.endswith("gc") || Before.endswith("asm") || Rest.startswith("(");
    StringRef Name = String.drop_front().drop_back();
    if (!HasAttributes || IsOther || !findName(AttributeNames, Name)) {
      Out += String;
      return;
    }
    Out += Name;
    if (!findName(NumericAttributeNames, Name))
      return;
    StringRef Value = "1";
    if (Rest.consume_front("=\"")) {
      Value = take(Rest.find('"'));
      Rest = Rest.drop_front();
    }
    Out += (" " + Value).str();
  }

  /// The text before a comment can have another length now. LLVM puts comments into column 50, or
  /// one blank behind the text.
  void translateComment(StringRef Comment) override {
    constexpr size_t Column = 50;
    size_t Width = StringRef(Out).drop_front(LineStart).rtrim(' ').size();
    if (Width)
      Out.resize(LineStart + std::max(Column, Width + 1), ' ');
    Out += Comment;
  }

  bool IsGPU;
};

//===----------------------------------------------------------------------===//
// From the printed form to LLVM's
//===----------------------------------------------------------------------===//

class ToLLVMForm : public Translator {
public:
  explicit ToLLVMForm(LLVMContext &Context) : Translator(Context) {}

private:
  /// The address space goes behind `unnamed_addr`, to the end of the head.
  void translateVariable() override {
    const Regex &Form =
        madeOnce([] { return Regex(" +((addrspace|named_ptr)\\([^)]*\\)|__[a-z]+) +"); });
    static constexpr StringLiteral Initialized = "externally_initialized ";
    std::string Head = takeVariableHead().str();
    SmallVector<StringRef, 3> Parts;
    if (Form.match(Head, &Parts)) {
      StringRef Text = Parts[1];
      if (Optional<unsigned> Space = takeSpace(Text)) {
        Head.replace(Parts[0].data() - Head.data(), Parts[0].size(), " ");
        size_t Place =
            Head.size() - (StringRef(Head).endswith(Initialized) ? Initialized.size() : 0);
        Head.insert(Place, "addrspace(" + utostr(*Space) + ") ");
      }
    }
    Out += Head;
  }

  void translateWord(StringRef Word) override {
    StringRef Text(Word.data(), Word.size() + Rest.size());
    if (Rest.startswith(":")) // a label, or a field of metadata
      Out += Word;
    else if (Optional<unsigned> Space = takeSpace(Text)) {
      Rest = Text.ltrim(' ').startswith("*") ? Text.ltrim(' ') : Text;
      Out += "addrspace(" + utostr(*Space) + ")";
    } else if (beginsAtomicSuffix(Text)) {
      Rest = Text;
      translateAtomic();
    } else
      translateAttribute(Word);
  }

  /// Only what LLVM can't read needs a translation.
  bool beginsAtomicSuffix(StringRef Text) const {
    const Regex &Atomic = madeOnce([] { return Regex("(atomic|cmpxchg|fence )"); });
    const Regex &Suffix = madeOnce([] {
      return Regex("^(singlethread|memory_scope_|(unordered|monotonic|acquire|release|"
                   "acq_rel|seq_cst|none|<bad ordering 12>)( |,|$))");
    });
    return Suffix.match(Text) && Atomic.match(StringRef(Out).drop_front(LineStart));
  }

  void translateAtomic() {
    SmallVector<StringRef, 8> Words;
    std::string Suffix = takeAtomicSuffix().str(), Orderings;
    Sync S;
    size_t Bad = Suffix.find(MakeVisibleText.data());
    if (Bad != std::string::npos) {
      Suffix.replace(Bad, MakeVisibleText.size(), "acq_rel");
      S.MakeVisible = true;
    }
    StringRef(Suffix).split(Words, ' ', -1, /*KeepEmpty=*/false);
    for (StringRef Word : Words)
      if (Optional<unsigned> Scope = findName(ScopeNames, Word))
        S.Scope = MemoryScope(*Scope);
      else if (Optional<unsigned> Type = findName(MemoryTypeNames, Word))
        S.MemoryTypes |= 1u << *Type;
      else if (Word == "hasRead")
        S.HasRead = true;
      else if (Word == "hasWrite")
        S.HasWrite = true;
      else if (Word == "none") {
        bool IsFence = StringRef(Out).drop_front(LineStart).ltrim(' ').startswith("fence");
        S.NoOrdering = true;
        Orderings += IsFence ? "acq_rel " : "monotonic ";
      } else
        Orderings += (Word + " ").str();
    Orderings.pop_back();

    SyncScope::ID Scope = encodeSync(Context, S);
    if (Scope != SyncScope::System) {
      SmallVector<StringRef, 16> Names;
      Context.getSyncScopeNames(Names);
      Out += ("syncscope(\"" + Names[Scope] + "\") ").str();
    }
    Out += Orderings;
    if (!Rest.empty() && Rest.front() != ',')
      Out += ' ';
  }

  void translateAttribute(StringRef Word) {
    // Outside of attribute groups `fast` is a flag of float arithmetic.
    if (!HasAttributes || !findName(AttributeNames, Word) ||
        (Word == "fast" && !IsAttributeGroup)) {
      Out += Word;
      return;
    }
    Out += ("\"" + Word + "\"").str();
    if (!findName(NumericAttributeNames, Word) || !Rest.consume_front(" "))
      return;
    StringRef Value = take(Rest.take_while(isDigit).size());
    if (Value != "1") // is the value of an attribute without one
      Out += ("=\"" + Value + "\"").str();
  }
};

} // namespace

//===----------------------------------------------------------------------===//
// Printing and reading
//===----------------------------------------------------------------------===//

/// Translates what Print writes.
static void printTranslated(LLVMContext &Context, raw_ostream &OS,
                            function_ref<void(raw_ostream &, GpuOpCommentWriter &)> Print) {
  std::string Text;
  raw_string_ostream TextStream(Text);
  GpuOpCommentWriter Comments;
  Print(TextStream, Comments);
  bool EndsLine = StringRef(Text).endswith("\n");
  std::string Translation = ToPrintedForm(Context).run(Text);
  OS << StringRef(Translation).drop_back(EndsLine ? 0 : 1);
}

void printModule(const Module &M, raw_ostream &OS) {
  printTranslated(M.getContext(), OS, [&](raw_ostream &Text, GpuOpCommentWriter &Comments) {
    M.print(Text, &Comments);
  });
}

void printValue(const Value &V, raw_ostream &OS) {
  printTranslated(V.getContext(), OS, [&](raw_ostream &Text, GpuOpCommentWriter &Comments) {
    if (auto *F = dyn_cast<Function>(&V))
      return F->print(Text, &Comments);
    if (auto *Block = dyn_cast<BasicBlock>(&V))
      return Block->print(Text, &Comments);
    formatted_raw_ostream Line(Text);
    V.print(Line);
    Comments.printInfoComment(V, Line);
  });
}

void dump(const Value *V) {
  printValue(*V, errs());
  errs() << '\n';
}

std::unique_ptr<Module> parseModule(StringRef Text, LLVMContext &Context, SMDiagnostic &Problem) {
  return parseAssemblyString(ToLLVMForm(Context).run(Text), Problem, Context);
}

} // namespace zgpu
