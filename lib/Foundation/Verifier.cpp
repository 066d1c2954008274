//===- Verifier.cpp - Is this module well formed? -------------------------===//
//
// The signature text of the catalogue is also what a declaration is checked
// against: position by position, results first. The first place of an open type
// says of which kind it must be, every later one must repeat it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Verifier.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Messages.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Checks one declaration against the catalogue.
class PrototypeCheck {
public:
  PrototypeCheck(const Function &F, unsigned ID) : F(F), ID(ID), Info(Intrinsic::getInfo(ID)) {}

  /// The messages of all failed checks, one a line; empty when F is all right.
  std::string run() {
    if (checkCounts()) {
      checkTypes();
      checkName();
      checkElementCount();
      if (F.getAttributes() != Intrinsic::getAttributes(F.getContext(), ID, F.getFunctionType()))
        fail("Intrinsic has wrong parameter attributes!");
    }
    return std::move(Messages);
  }

private:
  void fail(const Twine &Message) { Messages += (Message + "\n").str(); }

  bool checkCounts() {
    bool IsVarArg; // LLVM compares it at the calls
    Intrinsic::splitSignature(Info.Signature, ResultTexts, ParameterTexts, IsVarArg);
    if (F.arg_size() != ParameterTexts.size()) {
      fail("Intrinsic prototype has incorrect number of arguments!");
      return false;
    }
    Type *Result = F.getReturnType();
    if (ResultTexts.empty() && !Result->isVoidTy()) {
      fail("Intrinsic should return void");
      return false;
    }
    if (auto *Struct = dyn_cast<StructType>(Result)) {
      if (Struct->getNumElements() != ResultTexts.size()) {
        fail("Intrinsic prototype has incorrect number of return types!");
        return false;
      }
      append_range(Types, Struct->elements());
    } else if (!ResultTexts.empty())
      Types.push_back(Result);
    append_range(Types, F.getFunctionType()->params());
    return true;
  }

  /// The first wrong type ends it.
  void checkTypes() {
    SmallVector<StringRef, 16> Texts(ResultTexts.begin(), ResultTexts.end());
    append_range(Texts, ParameterTexts);
    if (Types.size() != Texts.size()) {
      fail("Intrinsic prototype has incorrect number of return types!");
      return;
    }
    for (unsigned Position = 0; Position != Texts.size(); ++Position)
      if (!checkType(Position, Texts[Position]))
        return;
  }

  std::string describe(unsigned Position) const {
    unsigned Results = ResultTexts.size();
    if (Position >= Results)
      return "Intrinsic parameter #" + utostr(Position - Results);
    return Results == 1 ? "Intrinsic result type" : "Intrinsic result type #" + utostr(Position);
  }

  bool checkType(unsigned Position, StringRef Text) {
    Type *T = Types[Position];
    auto Refuse = [&](const Twine &Message) {
      fail(Message);
      return false;
    };

    unsigned Number;
    if (Text.consume_front("T") && !Text.getAsInteger(10, Number)) {
      if (Number == FirstPlaces.size()) {
        FirstPlaces.push_back(Position);
        return checkKind(Position, Info.Kinds[Number]);
      }
      unsigned First = FirstPlaces[Number], Results = ResultTexts.size();
      return T == Types[First] ||
             Refuse(First < Results ? describe(Position) + " does not match return type."
                                    : describe(Position) + " does not match parameter %" +
                                          utostr(First - Results) + ".");
    }
    if (Text.endswith("*"))
      return T->isPointerTy() ||
             Refuse(describe(Position) + " is not a pointer and a pointer is required.");

    Type *Expected = Intrinsic::parseSignatureType(F.getContext(), Text, {});
    if (auto *Vector = dyn_cast<FixedVectorType>(Expected)) {
      auto *Given = dyn_cast<FixedVectorType>(T);
      return (T->getScalarType() == Vector->getElementType() ||
              Refuse("Intrinsic prototype has incorrect vector element type!")) &&
             ((Given && Given->getNumElements() == Vector->getNumElements()) ||
              Refuse("Intrinsic prototype has incorrect number of vector elements!"));
    }
    return (T->getScalarType() == Expected || Refuse(describe(Position) + " is wrong!")) &&
           (!T->isVectorTy() ||
            Refuse(describe(Position) + " is a vector and a scalar is required."));
  }

  /// Checks an open type and notes the suffix that it gives to the name.
  bool checkKind(unsigned Position, char Kind) {
    Type *T = Types[Position];
    const char *Problem = nullptr;
    switch (Kind) {
    case 'i':
      Problem = T->isIntOrIntVectorTy() ? nullptr : " is not an integer type.";
      break;
    case 'F':
      if (T->isIntOrIntVectorTy())
        break;
      LLVM_FALLTHROUGH;
    case 'f':
      Problem = T->isFPOrFPVectorTy() ? nullptr : " is not a floating-point type.";
      break;
    case 'V':
      if (T->isFloatingPointTy())
        break;
      LLVM_FALLTHROUGH;
    case 'v':
      Problem = isa<FixedVectorType>(T) ? nullptr : " is not a vector type.";
      break;
    case 'P':
      if (T->isIntegerTy())
        break;
      LLVM_FALLTHROUGH;
    case 'p':
      Problem = T->isPointerTy() ? nullptr : " is not a pointer and a pointer is required.";
      break;
    default:
      llvm_unreachable("unknown kind of type in the catalogue of intrinsics");
    }
    if (Problem) {
      fail(describe(Position) + Problem);
      return false;
    }
    if (StringRef(Intrinsic::getTypeSuffix(T)).endswith("ch") && T->isPointerTy()) {
      fail("Intrinsic has pointer to complex type.");
      return false;
    }
    Suffix += Intrinsic::getTypeSuffix(T);
    return true;
  }

  /// The name must end with the types. One more character is all right.
  void checkName() {
    if (Suffix.empty())
      return;
    StringRef Given = F.getName().drop_front(strlen(Info.Name));
    if (!Given.startswith(Suffix) || Given.size() > Suffix.size() + 1)
      fail("Overloaded intrinsic has incorrect suffix: '" + Given + "'. It should be '" + Suffix +
           "'");
  }

  /// A vector that is made of scalars takes one for each element.
  void checkElementCount() {
    auto *Vector = dyn_cast<FixedVectorType>(F.getReturnType());
    if (Messages.empty() && Intrinsic::isCreateMapIntrinsic(ID) &&
        (!Vector || Vector->getNumElements() != F.arg_size()))
      fail("Intrinsic result must be a vector of " + Twine(F.arg_size()) + " elements.");
  }

  const Function &F;
  unsigned ID;
  const Intrinsic::GpuIntrinsicInfo &Info;
  SmallVector<StringRef, 4> ResultTexts;
  SmallVector<StringRef, 16> ParameterTexts;
  SmallVector<Type *, 16> Types;        // the results, then the parameters
  SmallVector<unsigned, 8> FirstPlaces; // where each open type stands first
  std::string Suffix, Messages;
};

/// LLVM's verifier reads its own tables with the IDs that it finds, so ours are out of its sight
/// meanwhile.
class UnboundScope {
public:
  explicit UnboundScope(Module &M) : M(M) { unbindIntrinsics(M); }
  ~UnboundScope() { bindIntrinsics(M); }

private:
  Module &M;
};

} // namespace

/// The checks of the catalogue for all calls in M.
static bool verifyCalls(Module &M, raw_ostream &OS) {
  SmallDenseMap<const Function *, std::string> Problems;
  for (const Function &F : M) {
    const unsigned ID = getIntrinsicID(F);
    if (!Intrinsic::isGpuIntrinsic(ID) || F.use_empty())
      continue;
    std::string Problem = F.isDeclaration() ? PrototypeCheck(F, ID).run()
                                            : "Intrinsic functions should never be defined!\n";
    if (!Problem.empty())
      Problems[&F] = std::move(Problem);
  }
  bool IsBroken = false;
  if (!Problems.empty())
    for (const Function &Caller : M)
      for (const Instruction &I : instructions(Caller))
        if (auto *Call = dyn_cast<CallBase>(&I))
          if (auto Entry = Problems.find(Call->getCalledFunction()); Entry != Problems.end()) {
            IsBroken = true;
            OS << Entry->second << I << '\n';
          }
  return IsBroken;
}

/// LLVM's verifier crashes on them.
static const Instruction *findRangeWithoutLimit(const Module &M) {
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      if (const MDNode *Range = I.getMetadata(LLVMContext::MD_range))
        if (any_of(Range->operands(), [](const MDOperand &Limit) { return !Limit; }))
          return &I;
  return nullptr;
}

/// LLVM walks through the types of variables, again for each time that a structure stands in
/// others. Twenty lines can ask for a million steps, and forty for hours.
static const GlobalVariable *findEndlessType(const Module &M) {
  DenseMap<Type *, uint64_t> Known;
  std::function<uint64_t(Type *)> CountMembers = [&](Type *Ty) -> uint64_t {
    while (auto *Array = dyn_cast<ArrayType>(Ty))
      Ty = Array->getElementType();
    auto *Structure = dyn_cast<StructType>(Ty);
    if (!Structure)
      return 1;
    if (auto It = Known.find(Ty); It != Known.end())
      return It->second;
    uint64_t Sum = 1;
    for (Type *Member : Structure->elements())
      Sum = SaturatingAdd(Sum, CountMembers(Member));
    return Known[Ty] = Sum;
  };
  for (const GlobalVariable &Variable : M.globals())
    if (CountMembers(Variable.getValueType()) > Most::TypeMembers)
      return &Variable;
  return nullptr;
}

bool verifyModule(Module &M, raw_ostream *OS) {
  if (const GlobalVariable *Variable = findEndlessType(M)) {
    if (OS)
      *OS << "the type of '" << Variable->getName()
          << "' is too large: it has more than a million members\n";
    return true;
  }
  if (const Instruction *I = findRangeWithoutLimit(M)) {
    if (OS)
      *OS << "A range has a limit that is null!\n" << *I << '\n';
    return true;
  }
  bool IsBroken;
  {
    UnboundScope Scope(M);
    IsBroken = llvm::verifyModule(M, OS);
  }
  return verifyCalls(M, OS ? *OS : nulls()) || IsBroken;
}

namespace {

class GpuVerifierPass : public ModulePass {
public:
  static char ID;
  explicit GpuVerifierPass(bool IsFatal = true) : ModulePass(ID), IsFatal(IsFatal) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }

  bool runOnModule(Module &M) override {
    if (verifyModule(M, &messages()) && IsFatal)
      report_fatal_error("Broken module found, compilation aborted!");
    return false;
  }

private:
  bool IsFatal;
};

} // namespace

char GpuVerifierPass::ID = 0;

// LLVM's own pass has the same name; the one that is registered later counts.
static PassEntry<GpuVerifierPass> Entry("verify", "Module Verifier");

ModulePass *createVerifierPass(bool IsFatal) { return new GpuVerifierPass(IsFatal); }

} // namespace zgpu
