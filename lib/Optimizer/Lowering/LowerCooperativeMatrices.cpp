//===- LowerCooperativeMatrices.cpp - Matrices that a subgroup shares -----===//
//
// A cooperative matrix is spread over the lanes of a subgroup. Front ends give each lane a vector
// with room for its part; here it is decided which part that is. Row by row, neighbouring elements
// lie in neighbouring lanes, so the lanes read and write memory side by side:
//
//   element n of the matrix    lane n % size of the subgroup, component n / size
//
// A product needs elements of other lanes, which come by shuffles. Because the sizes are powers of
// two, the component that holds them is mostly known here, and only the lane is computed:
//
//   %d = coopmat.muladd(%a, %b, %c)   =>   for each k: d += shuffle(a, row, k) * shuffle(b, k,
//   column)
//
// Exchanges are most of the work. So what can be done before them is: a lane converts the few
// components that it has, not the many that it gets, and packs bytes, four of which are multiplied
// at a time. Products that stand together and have a factor in common exchange it once.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include <array>

using namespace llvm;

namespace zgpu {

namespace {

/// The front ends' codes of component types.
enum ComponentKind : unsigned {
  Float16 = 2,
  Float64 = 4,
  SignedInt8 = 5,
  UnsignedInt8 = 9,
  UnsignedInt32 = 11
};

constexpr unsigned BytesOfWord = 4;

/// What the front ends say of a product.
enum ProductFlag : uint64_t { ASigned = 1, BSigned = 2, SumSigned = 4 | 8, Saturating = 16 };

enum class Multiplication { OfFloats, OfFourBytes, OfShorts, OfWords };

struct Shape {
  unsigned Rows, Columns, Kind;
  bool operator==(const Shape &Other) const {
    return Rows == Other.Rows && Columns == Other.Columns && Kind == Other.Kind;
  }
  uint64_t getCount() const { return uint64_t(Rows) * Columns; }
  bool hasBytes() const { return Kind == SignedInt8 || Kind == UnsignedInt8; }
  /// Integers of at most 16 bits.
  bool hasShorts() const { return Kind >= SignedInt8 && (Kind - SignedInt8) % 4 < 2; }
};

/// Fixed plus something below Limit that differs from lane to lane.
struct Coordinate {
  unsigned Fixed;
  Value *Variable; ///< may be null
  unsigned Limit;
};

/// A matrix as the lanes exchange it for products.
struct Factor {
  Value *Matrix = nullptr;
  Shape S;
};

class LowerCooperativeMatrices : public FunctionPass {
public:
  static char ID;
  LowerCooperativeMatrices() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower cooperative matrices"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  Value *lower(CallInst &Call);
  Value *lowerLoad(CallInst &Call);
  void lowerStore(CallInst &Call);
  std::array<Shape, 3> getShapes(const CallInst &Product) const;
  bool areAlike(CallInst &X, CallInst &Y) const;
  SmallVector<CallInst *, 4> findProducts(CallInst &First) const;
  using Places = SmallVector<std::pair<Coordinate, Coordinate>, 8>;
  Places getPlaces(IRBuilder<> &Builder, const Shape &S) const;
  void lowerProducts(ArrayRef<CallInst *> Calls);
  Value *finishProduct(IRBuilder<> &Builder, CallInst &Call, const Shape &S,
                       ArrayRef<Value *> Sums) const;

  Shape findShape(Value &Matrix) const;
  const Shape &check(const Shape &S) const {
    assert(isPowerOf2_32(S.Rows) && isPowerOf2_32(S.Columns) && S.getCount() <= 64 * SubgroupSize &&
           "the chip has no matrices of this size");
    return S;
  }
  /// How many elements lie side by side in the lanes.
  unsigned getWidth(const Shape &S) const { return std::min<uint64_t>(SubgroupSize, S.getCount()); }
  unsigned countComponents(const Shape &S) const { return S.getCount() / getWidth(S); }
  std::pair<Coordinate, Coordinate> getElement(IRBuilder<> &Builder, const Shape &S,
                                               unsigned Component) const;
  Value *getIndex(IRBuilder<> &Builder, const CallInst &Access, const Shape &S, Type *Element,
                  unsigned Component) const;
  Value *getAddress(IRBuilder<> &Builder, const CallInst &Access, const Shape &S, Type *Element,
                    unsigned Component) const;
  Value *loadFromWord(IRBuilder<> &Builder, const CallInst &Access, const Shape &S,
                      unsigned Component) const;
  void storeInWord(IRBuilder<> &Builder, const CallInst &Access, const Shape &S,
                   unsigned Component);
  void countAccess();
  Value *exchange(IRBuilder<> &Builder, Value *Part, Value *From);
  Value *fetch(IRBuilder<> &Builder, Value *Matrix, const Shape &S, const Coordinate &Row,
               const Coordinate &Column);
  Value *fetchWord(IRBuilder<> &Builder, Value *Matrix, const Shape &S, Coordinate Row,
                   Coordinate Column, bool GoesAlongRow, unsigned Distance);
  Value *joinBytes(IRBuilder<> &Builder, Value *Matrix, Shape &S, bool GoesAlongRow);
  Factor prepareFactor(IRBuilder<> &Builder, Value *Matrix, Shape S, bool IsLeft,
                       Multiplication How, Type *Wide, bool IsSigned);

  unsigned SubgroupSize = 0, NumAccesses = 0;
  Value *Lane = nullptr;
  DenseMap<CallInst *, Value *> LoweredProducts;
};

} // namespace

static Value *createSum(IRBuilder<> &Builder, const Coordinate &C) {
  Value *Fixed = Builder.getInt32(C.Fixed);
  if (!C.Variable)
    return Fixed;
  return C.Fixed ? Builder.CreateAdd(C.Variable, Fixed) : C.Variable;
}

/// The shape stands in an annotation of the value. Others may have been moved between them.
Shape LowerCooperativeMatrices::findShape(Value &Matrix) const {
  SmallVector<Value *, 8> Worklist{&Matrix};
  SmallPtrSet<Value *, 8> Seen{&Matrix};
  while (!Worklist.empty()) {
    Value *V = Worklist.pop_back_val();
    if (getIntrinsicID(V) == Intrinsic::zgpu_coopmat_layout_annotate) {
      auto GetNumber = [&](unsigned Operand) {
        auto *Number = dyn_cast<ConstantInt>(cast<CallInst>(V)->getArgOperand(Operand));
        assert(Number && "Invalid matrix dimension");
        return Number->getZExtValue();
      };
      return check(
          {unsigned(GetNumber(1)), unsigned(GetNumber(2)), unsigned(GetNumber(0) >> 2 & 0xFF)});
    }
    auto Add = [&](Value *Next) {
      const bool IsCarrier = isa<PHINode, SelectInst>(Next) ||
                             getIntrinsicID(Next) == Intrinsic::zgpu_coopmat_layout_annotate;
      if (IsCarrier && Next->getType() == Matrix.getType() && Seen.insert(Next).second)
        Worklist.push_back(Next);
    };
    for (User *U : V->users())
      Add(U);
    if (isa<PHINode, SelectInst>(V))
      for (Value *Operand : cast<Instruction>(V)->operands())
        Add(Operand);
  }
  llvm_unreachable("a cooperative matrix without a shape");
}

/// As memory has it. Registers hold bytes in 16 bits.
static Type *getMemoryType(LLVMContext &Context, unsigned Kind) {
  if (Kind >= SignedInt8)
    return IntegerType::get(Context, 8u << (Kind - SignedInt8) % 4);
  return Kind == Float16   ? Type::getHalfTy(Context)
         : Kind == Float64 ? Type::getDoubleTy(Context)
                           : Type::getFloatTy(Context);
}

static Value *convert(IRBuilder<> &Builder, Value *V, Type *To, bool IsSigned) {
  return To->isFloatingPointTy() ? Builder.CreateFPCast(V, To)
                                 : Builder.CreateIntCast(V, To, IsSigned);
}

/// As products have it. The upper half of a byte's register says nothing.
static Value *widen(IRBuilder<> &Builder, Value *V, const Shape &S, Type *To, bool IsSigned) {
  if (To->isIntegerTy())
    V = Builder.CreateTrunc(V, getMemoryType(Builder.getContext(), S.Kind));
  return convert(Builder, V, To, IsSigned);
}

//===----------------------------------------------------------------------===//
// Places of elements
//===----------------------------------------------------------------------===//

/// Row and column of a component of this lane. The lanes that a small matrix doesn't need repeat
/// it.
std::pair<Coordinate, Coordinate> LowerCooperativeMatrices::getElement(IRBuilder<> &Builder,
                                                                       const Shape &S,
                                                                       unsigned Component) const {
  const unsigned Width = getWidth(S);
  Value *Own = Width == SubgroupSize ? Lane : Builder.CreateAnd(Lane, Width - 1);
  if (S.Columns >= Width) { // a row takes several components
    const unsigned First = Component * Width;
    return {{First / S.Columns, nullptr, 1}, {First % S.Columns, Own, Width}};
  }
  const unsigned RowsAtOnce = Width / S.Columns;
  return {{Component * RowsAtOnce, Builder.CreateLShr(Own, Log2_32(S.Columns)), RowsAtOnce},
          {0, Builder.CreateAnd(Own, S.Columns - 1), S.Columns}};
}

/// Whether columns follow each other in memory, not rows.
static bool isStoredByColumns(const CallInst &Access) {
  auto *Order = dyn_cast<ConstantInt>(Access.getArgOperand(3));
  assert(Order && "the layout of a matrix in memory isn't constant");
  return Order->isOne();
}

/// How many elements lie in front of this one in memory. Operands of an access: word, pointer,
/// elements from row to row, 1 for columns in place of rows.
Value *LowerCooperativeMatrices::getIndex(IRBuilder<> &Builder, const CallInst &Access,
                                          const Shape &S, Type *Element, unsigned Component) const {
  Value *Stride = Access.getArgOperand(2);
  auto [Row, Column] = getElement(Builder, S, Component);
  if (isStoredByColumns(Access))
    std::swap(Row, Column);
  Stride = isa<UndefValue>(Stride) ? Builder.getInt32(1)
                                   : Builder.CreateZExtOrTrunc(Stride, Builder.getInt32Ty());
  // The stride counts elements of the pointer's type.
  Type *Pointee = Access.getArgOperand(1)->getType()->getPointerElementType();
  const DataLayout &DL = Access.getModule()->getDataLayout();
  const uint64_t Bytes = DL.getTypeAllocSize(Element), PointeeBytes = DL.getTypeAllocSize(Pointee);
  if (Bytes != PointeeBytes)
    Stride = Builder.CreateUDiv(Builder.CreateMul(Stride, Builder.getInt32(PointeeBytes)),
                                Builder.getInt32(Bytes));
  return Builder.CreateAdd(Builder.CreateMul(createSum(Builder, Row), Stride),
                           createSum(Builder, Column));
}

static Value *getElementAddress(IRBuilder<> &Builder, const CallInst &Access, Type *Element,
                                Value *Index) {
  Value *Pointer = Access.getArgOperand(1);
  if (Pointer->getType()->getPointerElementType() != Element)
    Pointer = Builder.CreateBitCast(
        Pointer, Element->getPointerTo(Pointer->getType()->getPointerAddressSpace()));
  return Builder.CreateGEP(Element, Pointer, Index);
}

Value *LowerCooperativeMatrices::getAddress(IRBuilder<> &Builder, const CallInst &Access,
                                            const Shape &S, Type *Element,
                                            unsigned Component) const {
  return getElementAddress(Builder, Access, Element,
                           getIndex(Builder, Access, S, Element, Component));
}

/// Each is written out, with some fifteen instructions.
void LowerCooperativeMatrices::countAccess() {
  if (++NumAccesses > Most::MatrixAccesses)
    refuseLargeShader("its lanes read, write and exchange more than " +
                      Twine(Most::MatrixAccesses) + " elements of cooperative matrices");
}

/// The lane that has it is always active: all of a subgroup take part.
Value *LowerCooperativeMatrices::exchange(IRBuilder<> &Builder, Value *Part, Value *From) {
  countAccess();
  Type *T = Part->getType();
  constexpr unsigned ByIndex = 5;
  return createCall(
      Builder,
      T->isFloatingPointTy() ? Intrinsic::zgpu_subgroup_fshuffle
                             : Intrinsic::zgpu_subgroup_ishuffle,
      {T, T, T, Builder.getInt32Ty()},
      {Part, From, Builder.getInt32(0), UndefValue::get(T), Builder.getInt32(ByIndex), Lane});
}

/// Puts a byte into a word behind those that it has, Place of them.
static Value *addByte(IRBuilder<> &Builder, Value *Word, Value *Byte, unsigned Place) {
  Byte = Builder.CreateZExt(Byte, Builder.getInt32Ty());
  return Word ? Builder.CreateOr(Word, Builder.CreateShl(Byte, 8 * Place)) : Byte;
}

/// Every Step-th component from First on as the bytes of a word.
static Value *packBytes(IRBuilder<> &Builder, Value *Matrix, unsigned First, unsigned Step,
                        unsigned Count) {
  Value *Word = nullptr;
  for (unsigned I = 0; I != Count; ++I) {
    Value *Component = Builder.CreateExtractElement(Matrix, First + I * Step);
    Word = addByte(Builder, Word, Builder.CreateTrunc(Component, Builder.getInt8Ty()), I);
  }
  return Word;
}

/// An element, wherever it is. Bytes come with their neighbours.
Value *LowerCooperativeMatrices::fetch(IRBuilder<> &Builder, Value *Matrix, const Shape &S,
                                       const Coordinate &Row, const Coordinate &Column) {
  const unsigned Width = getWidth(S);
  const unsigned Fixed = Row.Fixed * S.Columns + Column.Fixed;
  const unsigned Limit = (Row.Limit - 1) * S.Columns + Column.Limit;
  Value *Number = Builder.getInt32(Fixed);
  if (Row.Variable)
    Number =
        Builder.CreateAdd(Number, Builder.CreateMul(Row.Variable, Builder.getInt32(S.Columns)));
  if (Column.Variable)
    Number = Builder.CreateAdd(Number, Column.Variable);
  Value *From = Builder.CreateAnd(Number, Width - 1);
  Value *Component = Builder.CreateLShr(Number, Log2_32(Width));

  const unsigned AtOnce = S.hasBytes() ? std::min(BytesOfWord, countComponents(S)) : 1;
  Value *Result = nullptr;
  for (unsigned I = Fixed / Width / AtOnce, Last = (Fixed + Limit - 1) / Width / AtOnce; I <= Last;
       ++I) {
    Value *Got = exchange(Builder,
                          S.hasBytes() ? packBytes(Builder, Matrix, I * AtOnce, /*Step=*/1, AtOnce)
                                       : Builder.CreateExtractElement(Matrix, I),
                          From);
    Value *IsHere =
        Builder.CreateICmpEQ(Builder.CreateLShr(Component, Log2_32(AtOnce)), Builder.getInt32(I));
    Result = Result ? Builder.CreateSelect(IsHere, Got, Result) : Got;
  }
  if (!S.hasBytes())
    return Result;
  Value *Shift = Builder.CreateShl(Builder.CreateAnd(Component, AtOnce - 1), 3);
  return Builder.CreateTrunc(Builder.CreateLShr(Result, Shift), Builder.getInt8Ty());
}

/// Four bytes of a row or a column, with this distance between them.
Value *LowerCooperativeMatrices::fetchWord(IRBuilder<> &Builder, Value *Matrix, const Shape &S,
                                           Coordinate Row, Coordinate Column, bool GoesAlongRow,
                                           unsigned Distance) {
  Value *Word = nullptr;
  for (unsigned I = 0; I != BytesOfWord; ++I) {
    Word = addByte(Builder, Word, fetch(Builder, Matrix, S, Row, Column), I);
    (GoesAlongRow ? Column : Row).Fixed += Distance;
  }
  return Word;
}

/// A factor whose words have the bytes that are multiplied at a time. These lie a quarter of its
/// row or column apart, so that mostly one lane has those of a column already.
Value *LowerCooperativeMatrices::joinBytes(IRBuilder<> &Builder, Value *Matrix, Shape &S,
                                           bool GoesAlongRow) {
  const Shape Bytes = S;
  unsigned &Length = GoesAlongRow ? S.Columns : S.Rows;
  Length /= BytesOfWord;
  S.Kind = UnsignedInt32;
  Value *Words = UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), countComponents(S)));
  const bool IsHere = !GoesAlongRow && getWidth(S) == SubgroupSize;
  for (unsigned I = 0, Count = countComponents(S); I != Count; ++I) {
    auto [Row, Column] = getElement(Builder, S, I);
    Value *Word = IsHere ? packBytes(Builder, Matrix, I, /*Step=*/Count, BytesOfWord)
                         : fetchWord(Builder, Matrix, Bytes, Row, Column, GoesAlongRow, Length);
    Words = Builder.CreateInsertElement(Words, Word, I);
  }
  return Words;
}

//===----------------------------------------------------------------------===//
// Operations
//===----------------------------------------------------------------------===//

/// Drivers that give a buffer of words one descriptor can't have bytes read from it. Its matrices
/// begin with a word, and so does each row.
static bool liesInWords(const CallInst &Access, Type *Element) {
  const Type *Pointer = Access.getArgOperand(1)->getType();
  const DataLayout &DL = Access.getModule()->getDataLayout();
  return isNamedAddressSpace(Pointer->getPointerAddressSpace()) && Element->isIntegerTy(8) &&
         DL.getTypeAllocSize(Pointer->getPointerElementType()) % 4 == 0;
}

Value *LowerCooperativeMatrices::loadFromWord(IRBuilder<> &Builder, const CallInst &Access,
                                              const Shape &S, unsigned Component) const {
  Type *Word = Builder.getInt32Ty();
  Value *Index = getIndex(Builder, Access, S, Builder.getInt8Ty(), Component);
  Value *Bytes = Builder.CreateLoad(
      Word, getElementAddress(Builder, Access, Word, Builder.CreateLShr(Index, 2)));
  Value *Shift = Builder.CreateShl(Builder.CreateAnd(Index, 3), 3);
  return Builder.CreateTrunc(Builder.CreateLShr(Bytes, Shift), Builder.getInt8Ty());
}

/// Four lanes have the bytes of a word. Each gathers them all, and they store the same.
void LowerCooperativeMatrices::storeInWord(IRBuilder<> &Builder, const CallInst &Access,
                                           const Shape &S, unsigned Component) {
  auto [Row, Column] = getElement(Builder, S, Component);
  Coordinate &Place = isStoredByColumns(Access) ? Row : Column;
  const bool MayDiffer = Place.Limit > 4; // between the words of the lanes
  Place.Variable = MayDiffer ? Builder.CreateAnd(Place.Variable, ~3u) : nullptr;
  Place.Limit = MayDiffer ? Place.Limit - 3 : 1;
  Place.Fixed &= ~3u;
  Type *Word = Builder.getInt32Ty();
  Value *Bytes = fetchWord(Builder, Access.getArgOperand(4), S, Row, Column,
                           !isStoredByColumns(Access), /*Distance=*/1);
  Value *Index = getIndex(Builder, Access, S, Builder.getInt8Ty(), Component);
  Builder.CreateStore(Bytes,
                      getElementAddress(Builder, Access, Word, Builder.CreateLShr(Index, 2)));
}

Value *LowerCooperativeMatrices::lowerLoad(CallInst &Call) {
  const Shape S = findShape(Call);
  IRBuilder<> Builder(&Call);
  Type *Element = getMemoryType(Call.getContext(), S.Kind);
  const bool IsInWords = liesInWords(Call, Element);
  Value *Matrix = UndefValue::get(Call.getType());
  for (unsigned I = 0; I != countComponents(S); ++I) {
    countAccess();
    Value *V = IsInWords ? loadFromWord(Builder, Call, S, I)
                         : Builder.CreateLoad(Element, getAddress(Builder, Call, S, Element, I));
    Matrix = Builder.CreateInsertElement(
        Matrix, convert(Builder, V, Call.getType()->getScalarType(), S.Kind < UnsignedInt8), I);
  }
  return Matrix;
}

void LowerCooperativeMatrices::lowerStore(CallInst &Call) {
  Value *Matrix = Call.getArgOperand(4);
  const Shape S = findShape(*Matrix);
  IRBuilder<> Builder(&Call);
  Type *Element = getMemoryType(Call.getContext(), S.Kind);
  const unsigned Side = isStoredByColumns(Call) ? S.Rows : S.Columns;
  const bool IsInWords = liesInWords(Call, Element) && Side % 4 == 0;
  for (unsigned I = 0; I != countComponents(S); ++I) {
    countAccess();
    if (IsInWords)
      storeInWord(Builder, Call, S, I);
    else
      Builder.CreateStore(convert(Builder, Builder.CreateExtractElement(Matrix, I), Element, false),
                          getAddress(Builder, Call, S, Element, I));
  }
}

//===----------------------------------------------------------------------===//
// Products
//===----------------------------------------------------------------------===//

static Multiplication chooseMultiplication(const Shape &A, const Shape &B) {
  if (A.Kind < SignedInt8)
    return Multiplication::OfFloats;
  if (A.hasBytes() && B.hasBytes() && A.Columns % BytesOfWord == 0)
    return Multiplication::OfFourBytes;
  return A.hasShorts() && B.hasShorts() ? Multiplication::OfShorts : Multiplication::OfWords;
}

static Value *multiplyAdd(IRBuilder<> &Builder, Multiplication How, uint64_t Flags, Value *Left,
                          Value *Right, Value *Sum) {
  switch (How) {
  case Multiplication::OfFloats:
    return Builder.CreateFAdd(Builder.CreateFMul(Left, Right), Sum);
  case Multiplication::OfFourBytes:
    Flags &= ASigned | BSigned;
    if (Flags == BSigned) { // a second factor with signs takes more steps
      std::swap(Left, Right);
      Flags = ASigned;
    }
    return createCall(Builder, Intrinsic::zgpu_dot_product_acc, {},
                      {Builder.getInt32(Flags), Left, Right, Sum});
  case Multiplication::OfShorts:
    return createCall(Builder, Intrinsic::zgpu_smad24, {Sum->getType()}, {Left, Right, Sum});
  case Multiplication::OfWords:
    return Builder.CreateAdd(Builder.CreateMul(Left, Right), Sum);
  }
  llvm_unreachable("a multiplication that isn't in the list");
}

Factor LowerCooperativeMatrices::prepareFactor(IRBuilder<> &Builder, Value *Matrix, Shape S,
                                               bool IsLeft, Multiplication How, Type *Wide,
                                               bool IsSigned) {
  if (How == Multiplication::OfFourBytes) {
    Value *Words = joinBytes(Builder, Matrix, S, /*GoesAlongRow=*/IsLeft);
    return {Words, S};
  }
  Value *Result = UndefValue::get(FixedVectorType::get(Wide, countComponents(S)));
  for (unsigned I = 0; I != countComponents(S); ++I) {
    Value *V = Builder.CreateExtractElement(Matrix, I);
    Result = Builder.CreateInsertElement(Result, widen(Builder, V, S, Wide, IsSigned), I);
  }
  return {Result, S};
}

/// The matrix itself, which has an annotation wherever it's used.
static Value *getMatrix(Value *V) {
  while (getIntrinsicID(V) == Intrinsic::zgpu_coopmat_layout_annotate)
    V = cast<CallInst>(V)->getArgOperand(4);
  return V;
}

/// Those of both factors and of what is added.
std::array<Shape, 3> LowerCooperativeMatrices::getShapes(const CallInst &Product) const {
  return {findShape(*Product.getArgOperand(1)), findShape(*Product.getArgOperand(2)),
          findShape(*Product.getArgOperand(3))};
}

bool LowerCooperativeMatrices::areAlike(CallInst &X, CallInst &Y) const {
  return X.isSameOperationAs(&Y) && X.hasSameSubclassOptionalData(&Y) &&
         X.getArgOperand(0) == Y.getArgOperand(0) && getShapes(X) == getShapes(Y);
}

/// First and the products behind it that are computed together, where the last one stands:
///   1. they are alike,
///   2. each has a factor in common with one before it,
///   3. nobody reads a result before, and
///   4. registers have room for the sums and factors of all.
SmallVector<CallInst *, 4> LowerCooperativeMatrices::findProducts(CallInst &First) const {
  constexpr unsigned MostHeld = 128; // components, of 192 that a lane has room for
  const auto [A, B, C] = getShapes(First);
  // Bytes are joined before.
  auto CountHeld = [&](const Shape &S) {
    return S.hasBytes() ? divideCeil(countComponents(S), BytesOfWord) : countComponents(S);
  };
  unsigned Held = 0;
  SmallVector<CallInst *, 4> Products;
  SmallPtrSet<Value *, 8> Lefts, Rights, Results;
  for (Instruction &I : make_range(First.getIterator(), First.getParent()->end())) {
    const bool ReadsResult =
        any_of(I.operands(), [&](const Use &Operand) { return Results.contains(Operand); });
    const unsigned ID = getIntrinsicID(&I);
    if (ReadsResult && ID != Intrinsic::zgpu_coopmat_layout_annotate)
      break;
    if (ID == Intrinsic::zgpu_coopmat_muladd) {
      auto &Call = cast<CallInst>(I);
      Value *Left = getMatrix(Call.getArgOperand(1)), *Right = getMatrix(Call.getArgOperand(2));
      const bool HasNewLeft = Lefts.insert(Left).second, HasNewRight = Rights.insert(Right).second;
      Held +=
          countComponents(C) + (HasNewLeft ? CountHeld(A) : 0) + (HasNewRight ? CountHeld(B) : 0);
      if (&Call != &First &&
          (Held > MostHeld || (HasNewLeft && HasNewRight) || !areAlike(First, Call)))
        break;
      Products.push_back(&Call);
    }
    if (ReadsResult || ID == Intrinsic::zgpu_coopmat_muladd)
      Results.insert(&I);
  }
  return Products;
}

/// Rows and columns of all components.
LowerCooperativeMatrices::Places LowerCooperativeMatrices::getPlaces(IRBuilder<> &Builder,
                                                                     const Shape &S) const {
  Places Result = {getElement(Builder, S, 0)};
  for (unsigned I = 1; I != countComponents(S); ++I) {
    Result.push_back(getElement(Builder, S, I));
    Result[I].first.Variable = Result[0].first.Variable; // the same value for all
    Result[I].second.Variable = Result[0].second.Variable;
  }
  return Result;
}

/// What the lanes exchange for one product serves all that have the factor. Operands: which
/// matrices have signed integers, A, B, what is added.
void LowerCooperativeMatrices::lowerProducts(ArrayRef<CallInst *> Calls) {
  CallInst &Last = *Calls.back();
  const uint64_t Flags = cast<ConstantInt>(Last.getArgOperand(0))->getZExtValue();
  const auto [A, B, C] = getShapes(Last);
  assert(A.Columns == B.Rows && "aConfig.getCol() == bConfig.getRow()");

  IRBuilder<> Builder(&Last);
  Builder.setFastMathFlags(Last.getFastMathFlags());
  Type *Component = Last.getType()->getScalarType();
  const bool IsFloat = Component->isFloatingPointTy();
  Type *Wide = IsFloat ? Component : Builder.getInt32Ty();
  const Multiplication How = chooseMultiplication(A, B);

  struct Product {
    Factor Left, Right;
    SmallVector<Value *, 8> Sums;
  };
  SmallVector<Product, 4> Products;
  SmallDenseMap<Value *, Factor> Lefts, Rights;
  for (CallInst *Call : Calls) {
    Value *MatrixA = Call->getArgOperand(1), *MatrixB = Call->getArgOperand(2);
    Factor &Left = Lefts[getMatrix(MatrixA)], &Right = Rights[getMatrix(MatrixB)];
    if (!Left.Matrix)
      Left = prepareFactor(Builder, MatrixA, A, /*IsLeft=*/true, How, Wide, Flags & ASigned);
    if (!Right.Matrix)
      Right = prepareFactor(Builder, MatrixB, B, /*IsLeft=*/false, How, Wide, Flags & BSigned);
    Products.push_back({Left, Right, {}});
    for (unsigned I = 0; I != countComponents(C); ++I)
      Products.back().Sums.push_back(
          IsFloat ? Builder.CreateExtractElement(Call->getArgOperand(3), I) : Builder.getInt32(0));
  }

  const Places Elements = getPlaces(Builder, C);
  for (unsigned K = 0; K != Products[0].Left.S.Columns; ++K) {
    const Coordinate Step = {K, nullptr, 1};
    SmallDenseMap<std::pair<Value *, unsigned>, Value *> OfRows, OfColumns; // what has been fetched
    for (Product &P : Products)
      for (unsigned I = 0; I != Elements.size(); ++I) {
        const auto &[Row, Column] = Elements[I];
        Value *&X = OfRows[{P.Left.Matrix, Row.Fixed}];
        if (!X)
          X = fetch(Builder, P.Left.Matrix, P.Left.S, Row, Step);
        Value *&Y = OfColumns[{P.Right.Matrix, Column.Fixed}];
        if (!Y)
          Y = fetch(Builder, P.Right.Matrix, P.Right.S, Step, Column);
        P.Sums[I] = multiplyAdd(Builder, How, Flags, X, Y, P.Sums[I]);
      }
  }
  for (unsigned N = 0; N != Calls.size(); ++N)
    LoweredProducts[Calls[N]] = finishProduct(Builder, *Calls[N], C, Products[N].Sums);
}

/// Integers begin with 0, so that only the last sum can saturate.
Value *LowerCooperativeMatrices::finishProduct(IRBuilder<> &Builder, CallInst &Call, const Shape &S,
                                               ArrayRef<Value *> Sums) const {
  const uint64_t Flags = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  const bool IsSigned = Flags & SumSigned;
  Type *Component = Call.getType()->getScalarType();
  Value *Result = UndefValue::get(Call.getType());
  for (unsigned I = 0; I != Sums.size(); ++I) {
    Value *Sum = Sums[I];
    if (Sum->getType()->isIntegerTy()) {
      Value *Start = widen(Builder, Builder.CreateExtractElement(Call.getArgOperand(3), I), S,
                           Sum->getType(), IsSigned);
      Sum = Flags & Saturating
                ? Builder.CreateBinaryIntrinsic(
                      IsSigned ? Intrinsic::sadd_sat : Intrinsic::uadd_sat, Start, Sum)
                : Builder.CreateAdd(Start, Sum);
      Sum = Builder.CreateIntCast(Sum, Component, IsSigned);
    }
    Result = Builder.CreateInsertElement(Result, Sum, I);
  }
  return Result;
}

Value *LowerCooperativeMatrices::lower(CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_coopmat_load:
    return lowerLoad(Call);
  case Intrinsic::zgpu_coopmat_store:
    lowerStore(Call);
    return &Call;
  case Intrinsic::zgpu_coopmat_muladd:
    Call.getModule()->getOrInsertNamedMetadata(ModuleName::ForceWavePairModeSingle);
    if (!LoweredProducts.count(&Call))
      lowerProducts(findProducts(Call));
    return LoweredProducts.lookup(&Call);
  case Intrinsic::zgpu_coopmat_get_depth: {
    auto GetNumber = [&](unsigned Operand) {
      return unsigned(cast<ConstantInt>(Call.getArgOperand(Operand))->getZExtValue());
    };
    return ConstantInt::get(Call.getType(),
                            countComponents(check({GetNumber(2), GetNumber(1), 0})));
  }
  default:
    return nullptr;
  }
}

/// A loop over the elements of a matrix, which ends at its Length, picks registers by an index. The
/// hardware can't, so it becomes a straight line, also where that is longer than usual.
static void unrollElementLoops(const CallInst &Call, uint64_t Length, LoopInfo &Loops) {
  constexpr uint64_t MaxInstructions = 8192;
  for (const User *U : Call.users()) {
    auto *Condition = dyn_cast<ICmpInst>(U);
    Loop *L = Condition ? Loops.getLoopFor(Condition->getParent()) : nullptr;
    if (!L || !L->isLoopExiting(Condition->getParent()) || hasUnrollTransformation(L) & TM_Disable)
      continue;
    uint64_t Size = 0;
    for (const BasicBlock *Block : L->blocks())
      Size += Block->size();
    if (Size * Length <= MaxInstructions)
      addStringMetadataToLoop(L, "llvm.loop.unroll.full");
  }
}

bool LowerCooperativeMatrices::runOnFunction(Function &F) {
  SmallVector<CallInst *, 16> Calls, Annotations;
  for (Instruction &I : instructions(F))
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_coopmat_layout_annotate:
    case Intrinsic::zgpu_malu_layout_convert: // each lane keeps what it has
      Annotations.push_back(cast<CallInst>(&I));
      break;
    case Intrinsic::zgpu_coopmat_load:
    case Intrinsic::zgpu_coopmat_store:
    case Intrinsic::zgpu_coopmat_muladd:
    case Intrinsic::zgpu_coopmat_get_depth:
      Calls.push_back(cast<CallInst>(&I));
      break;
    }
  if (Calls.empty() && Annotations.empty())
    return false;

  Module &M = *F.getParent();
  NumAccesses = 0;
  LoweredProducts.clear();
  SubgroupSize = getChipValue(ChipValue::ZV_SUBGROUP_SIZE);
  setNamedInt(M, ModuleName::Subgroupsize, SubgroupSize);
  setNamedInt(M, ModuleName::SubgroupsizeLog2, Log2_32(SubgroupSize));
  M.getOrInsertNamedMetadata(ModuleName::HasSubgroup);
  IRBuilder<> Entry(&*F.getEntryBlock().getFirstInsertionPt());
  Lane = Entry.CreateAnd(createCall(Entry, Intrinsic::zgpu_get_fiber_id, {}, {}), SubgroupSize - 1);

  DominatorTree Dominators(F);
  LoopInfo Loops(Dominators);
  for (CallInst *Call : Calls) {
    Value *Result = lower(*Call);
    if (auto *Length = dyn_cast_or_null<ConstantInt>(Result))
      unrollElementLoops(*Call, Length->getZExtValue(), Loops);
    if (Result != Call)
      Call->replaceAllUsesWith(Result);
  }
  // The shapes are needed up to here.
  for (CallInst *Call : Annotations) {
    Call->replaceAllUsesWith(Call->getArgOperand(Call->arg_size() - 1));
    Call->eraseFromParent();
  }
  for (CallInst *Call : Calls)
    Call->eraseFromParent();
  return true;
}

char LowerCooperativeMatrices::ID = 0;
static PassEntry<LowerCooperativeMatrices> Entry("LowerCooperativeMatrices",
                                                 "Lower cooperative matrices");

FunctionPass *createLowerCooperativeMatricesPass() { return new LowerCooperativeMatrices(); }

} // namespace zgpu
