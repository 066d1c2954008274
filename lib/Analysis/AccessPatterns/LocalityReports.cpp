//===- LocalityReports.cpp - What engineers read about accesses -----------===//

#include "Analysis/AccessPatterns/LocalityReports.h"
#include "Analysis/AccessPatterns/ExpressionText.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

/// Before they get their numbers, a texture and its sampler are a pair of symbols.
static const GlobalVariable *getTextureSymbol(const Value &Base) {
  // The handle can be wrapped, as in create_map2(get_sym_loc_by_enum(@tex)): each level looks at
  // operand 0 without its pointer casts, and the recursion goes on until it meets a global
  // variable. A value that is neither of the two calls ends it with null.
  const unsigned ID = getIntrinsicID(&Base);
  if (ID != Intrinsic::zgpu_icreate_map2 && ID != Intrinsic::zgpu_get_sym_loc_by_enum)
    return nullptr;
  const Value *Source = cast<CallBase>(Base).getArgOperand(0)->stripPointerCasts();
  auto *Symbol = dyn_cast<GlobalVariable>(Source);
  return Symbol ? Symbol : getTextureSymbol(*Source);
}

// Tries names from the most readable to the least: the texture's symbol, the global's own name,
// the expression text, the number of a constant pair, and at last the printed IR. The last step
// takes whatever is left, so a row in a table has something in its first column.
static std::string getBufferName(const Value &Base) {
  if (const GlobalVariable *Texture = getTextureSymbol(Base))
    return Texture->getName().str();
  if (isa<GlobalVariable>(Base) && Base.hasName())
    return Base.getName().str();
  std::string Name = printValueExpr(&Base);
  if (!Name.empty())
    return Name;
  // A texture and its sampler are a pair of numbers.
  auto *Pair = isa<FixedVectorType>(Base.getType()) ? dyn_cast<Constant>(&Base) : nullptr;
  // A pair <i32 3, i32 5> becomes "texture 3". An element that is missing or no integer, such as
  // undef, falls through to the printed IR.
  if (auto *Texture = dyn_cast_or_null<ConstantInt>(Pair ? Pair->getAggregateElement(0u) : nullptr))
    return "texture " + std::to_string(Texture->getZExtValue());
  // Name is empty here, as the return above took the other case, so the stream can reuse it.
  raw_string_ostream OS(Name);
  Base.print(OS);
  return OS.str();
}

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

static std::string describeStep(const AccessDistance &Step, const AccessDistance &WorkItem,
                                const AccessDistances &Distances) {
  // The four entries stand for X, Y, WG-X and WG-Y, so the columns still fit the header when X has
  // no distance.
  if (!Step.X)
    return ",Not Analyzable Coordinate X,N/A,N/A,N/A\n";
  return "," + Distances.print(Step.X) + "," + (Step.Y ? Distances.print(Step.Y) : "") + "," +
         Distances.print(WorkItem.X) + "," + Distances.print(WorkItem.Y) + "\n";
}

std::string getDistanceReport(ArrayRef<AccessGroup> Groups, const AccessDistances &Distances) {
  std::string Report;
  for (const AccessGroup &Group : Groups) {
    DistanceList WorkItems = Distances.computeWorkItemDistances(Group.Accesses);
    if (WorkItems.empty()) // all work items read the same
      WorkItems.assign(Group.Accesses.size(), Distances.getZero());
    const DistanceList Steps = Distances.computeStepDistances(Group.Accesses);
    Report += getBufferName(*Group.Base) + ",X,Y,WG-X,WG-Y\n";
    Report += "Access 0,-,-," + Distances.print(WorkItems[0].X) + "," +
              Distances.print(WorkItems[0].Y) + "\n";
    for (size_t I = 0; I != Steps.size(); ++I)
      Report += "Access " + std::to_string(I + 1) + "-Access " + std::to_string(I) +
                describeStep(Steps[I], WorkItems[I + 1], Distances);
    Report += "\n";
  }
  return Report;
}

// An explanation brings its own line breaks, so a group that has one takes more than one line of
// the table.
std::string getShapeReport(ArrayRef<AccessGroup> Groups) {
  std::string Report = Groups.empty() ? "" : "Buffer,Access Shape,Explanation\n";
  for (const AccessGroup &Group : Groups)
    Report += getBufferName(*Group.Base) + "," + std::to_string(Group.Accesses.size()) + "," +
              getAccessShapeName(Group.Result.Shape).str() + "," + Group.Result.Explanation + "\n";
  return Report;
}

//===----------------------------------------------------------------------===//
// Hints
//===----------------------------------------------------------------------===//

std::vector<const MemAccess *> findOptimalSampleSequence(ArrayRef<MemAccess> Group,
                                                         const AccessDistances &Distances) {
  // Samples holds copies because the distances need an array without the other reads in between.
  // Order holds pointers into Group itself, so the result is valid only as long as the caller's
  // accesses stay where they are.
  std::vector<MemAccess> Samples;
  std::vector<const MemAccess *> Order;
  for (const MemAccess &Access : Group)
    if (getIntrinsicID(Access.Inst) == Intrinsic::zgpu_isample) {
      Samples.push_back(Access);
      Order.push_back(&Access);
    }

  SmallVector<double, 8> Columns;
  for (const AccessDistance &FromFirst : Distances.computeDistances(Samples))
    if (const Optional<double> X = getConstantDistance(FromFirst.X))
      Columns.push_back(*X);
  // A distance that isn't constant was left out of Columns, and the count then no longer matches.
  // The others have to ascend, start left of the first sample and end no further right than it.
  // Columns 3, 0, 1, 2 give -3, -2, -1, which passes; 0, 1, 2 give 1, 2 and fail, being in order
  // already.
  if (Columns.empty() || Columns.size() + 1 != Samples.size() || !is_sorted(Columns) ||
      Columns.front() >= 0 || Columns.back() > 0)
    return {};
  // Moves the first sample to the end: accesses 0, 1, 2, 3 become 1, 2, 3, 0.
  std::rotate(Order.begin(), Order.begin() + 1, Order.end());
  return Order;
}

namespace {

/// What all accesses of a group have in common.
struct Walk {
  // What has to hold for all accesses starts as true and is cleared by the first that breaks it;
  // what one access suffices for starts as false. With a single access the true ones would stay
  // true, so getHints leaves before it asks.
  bool IsRow = true, IsColumn = true;
  bool GoesBack = false;  ///< to the left in a row
  bool TakesLeaps = true; ///< more than a few elements at a time
  bool HasNeighbours = false;
};

} // namespace

// Row and column are judged by distances from the first access, the other three by the steps from
// one access to the next.
static Walk followAccesses(ArrayRef<MemAccess> Group, const AccessDistances &Distances) {
  constexpr double ShortStep = 2;
  Walk Result;
  for (const AccessDistance &Distance : Distances.computeDistances(Group)) {
    const Optional<double> X = getConstantDistance(Distance.X), Y = getConstantDistance(Distance.Y);
    // An unknown distance in X or Y rules out a row. A column needs a constant X of 0, but its Y
    // may be unknown, as long as it isn't known to be 0.
    Result.IsRow &= X && *X != 0 && Y && *Y == 0;
    Result.IsColumn &= X && *X == 0 && !(Y && *Y == 0);
  }
  const DistanceList Steps = Distances.computeStepDistances(Group);
  for (const AccessDistance &Step : Steps) {
    const Optional<double> X = getConstantDistance(Step.X), Y = getConstantDistance(Step.Y);
    const bool StaysInRow = X && Y && *Y == 0;
    // The first step back doesn't count here: columns 3, 0, 1, 2 are the case of
    // findOptimalSampleSequence. Columns 0, 1, 2, 1 do count, by their last step. The test
    // compares addresses, so the loop has to go over Steps by reference.
    Result.GoesBack |= StaysInRow && *X < 0 && &Step != &Steps.front();
    // One step of at most 2, of unknown width or into another row is enough to clear it: columns
    // 0, 4, 8 are leaps, 0, 4, 6 are not.
    Result.TakesLeaps &= StaysInRow && std::abs(*X) > ShortStep;
    // StaysInRow has made sure that Step.X exists. A step of -1 is no neighbour here.
    Result.HasNeighbours |= StaysInRow && Step.X->isOne();
  }
  return Result;
}

// Several hints can apply to one group, each on its own line. The group must have an access, or
// Last would wrap around.
static std::string getHints(const AccessGroup &Group, const AccessDistances &Distances) {
  std::string Hints;
  const size_t Last = Group.Accesses.size() - 1;
  if (!Last)
    return Hints;
  const Walk Way = followAccesses(Group.Accesses, Distances);
  const std::string All = " * Access 0 - " + std::to_string(Last);
  if (Way.GoesBack)
    Hints +=
        All + ": Applying Sample Instructions Reorder Optimization can improve the locality.\n";
  if (Way.IsRow && Way.TakesLeaps)
    Hints += All + ": Large strided (stride > 2) access. Consider 1) Transposing memory acceses, "
                   "and 2) Switch the tranverse order from Column-major to Row-major, to improve "
                   "the locality.\n";
  if (Way.IsColumn)
    Hints += All + ": Switch the traverse order from Column-major to Row-major can improve the "
                   "locality.\n";
  // An image has no instruction that reads neighbours.
  if (Way.HasNeighbours && !isa<CallBase>(Group.Accesses.front().Inst))
    Hints += "* Access : Has distance 1 at X dimension. Can be vectorized. \n";
  // The order itself isn't used, just whether there is one.
  if (!findOptimalSampleSequence(Group.Accesses, Distances).empty())
    Hints += "* Access : Has unsorted constant distance at X dimension. Can be reordered. \n";
  return Hints;
}

// A group without a hint still gets its row, with an empty second column. Groups in local memory
// get none, and if there are no others the header is left out, too.
std::string getLocalityHints(ArrayRef<AccessGroup> Groups, const AccessDistances &Distances) {
  std::string Report;
  for (const AccessGroup &Group : Groups)
    if (!Group.IsLocal)
      Report += getBufferName(*Group.Base) + "," + getHints(Group, Distances) + "\n";
  return Report.empty() ? Report : "Buffer,Locality Improvement Hint\n" + Report;
}

/// One or two say what the others say, too.
static void printLines(raw_ostream &OS, StringRef Text) {
  constexpr size_t MostLines = 3;
  // The pieces point into Text and own nothing, so Text has to outlive this function's loop.
  SmallVector<StringRef, 8> Lines;
  Text.split(Lines, '\n');
  // Drops the empty piece behind the last line break as well, which would otherwise be counted as
  // a line.
  erase_if(Lines, [](StringRef Line) { return Line.trim(" *").empty(); });
  // Three lines are printed whole. Of four, two are printed and the rest becomes "... and 2 more
  // of this kind", so the note takes the place of the third line.
  const size_t Count = Lines.size() > MostLines ? MostLines - 1 : Lines.size();
  for (StringRef Line : makeArrayRef(Lines).take_front(Count))
    OS << "    " << Line.trim(" *") << '\n';
  if (Count != Lines.size())
    OS << "    ... and " << Lines.size() - Count << " more of this kind\n";
}

// Prints a line such as "main: tex, 4 accesses: Row" and puts the explanation and the hints below
// it, each shortened on its own by printLines.
void describeAccesses(raw_ostream &OS, ArrayRef<AccessGroup> Groups,
                      const AccessDistances &Distances) {
  for (const AccessGroup &Group : Groups) {
    const size_t Count = Group.Accesses.size();
    OS << Group.Block->getParent()->getName() << ": " << getBufferName(*Group.Base) << ", " << Count
       << (Count == 1 ? " access: " : " accesses: ") << getAccessShapeName(Group.Result.Shape)
       << '\n';
    printLines(OS, Group.Result.Explanation);
    if (!Group.IsLocal)
      printLines(OS, getHints(Group, Distances));
  }
}

} // namespace zgpu
