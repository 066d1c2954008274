//===- Shapes.cpp - The way in which accesses go over an image or array ---===//

#include "Analysis/AccessPatterns/Shapes.h"
#include "llvm/Analysis/LoopInfo.h"

using namespace llvm;

namespace zgpu {

// Finds the shape that a group of accesses has, with classifyAccessGroup as the way in. A single
// access is judged by the loops that its coordinates vary with, several by the constant distances
// between them: classifyLine handles one coordinate, classifyArea two. Both get the shape to fall
// back on, Unknown, and also read from it whether the group is in a loop. The accesses must come
// in the order of the block, with VaryingLoop and NotInLoop filled in.
StringRef getAccessShapeName(AccessShape Shape) {
  // The number of the shape is the index, so the names have to stay in the order of AccessShape,
  // and a new shape needs its name at the same place.
  static constexpr StringLiteral Names[] = {"Point",
                                            "Row",
                                            "Column/Stride",
                                            "Point in Loop",
                                            "Row in Loop",
                                            "Column/Stride in Loop",
                                            "Diagonal",
                                            "Triangle",
                                            "Row-Major Rectangle",
                                            "Column-Major Rectangle",
                                            "Multiple Accesses in Loop",
                                            "Complex"};
  return Names[uint32_t(Shape)];
}

//===----------------------------------------------------------------------===//
// One access
//===----------------------------------------------------------------------===//

/// Its shape is what loops make of it.
static AccessShapeResult classifySingleAccess(const MemAccess &Access) {
  // For accesses with a coordinate missing: outside of loops a single access is a point wherever
  // it goes, but inside of one nobody can tell.
  const AccessShape InNoLoop = Access.NotInLoop ? AccessShape::Point : AccessShape::Complex;
  const auto &[X, Y, Z] = Access.Coords;
  if (!X.Val && !Y.Val)
    return Z.Val ? AccessShapeResult{InNoLoop, ""}
                 : AccessShapeResult{AccessShape::Complex, "* Coordinate is not analyzable\n"};
  if (!X.Val)
    return {InNoLoop, "* Coordinate is not analyzable\n"};
  // With X alone, NotInLoop decides, and the loop that X varies with isn't asked.
  if (!Y.Val)
    return {Access.NotInLoop ? AccessShape::Point : AccessShape::PointInLoop, ""};
  const Loop *const LoopX = X.VaryingLoop, *const LoopY = Y.VaryingLoop;
  // If X alone varies, the loop walks along a row; if Y alone does, down a column. If neither
  // does, it is a point, even within a loop.
  if (!LoopX || !LoopY)
    return {LoopX ? AccessShape::Row : LoopY ? AccessShape::ColumnStride : AccessShape::Point, ""};
  // Has to come before the test below, since a loop contains itself.
  if (LoopX == LoopY)
    return {AccessShape::Diagonal, ""};
  // The inner loop moves first. With X in the outer loop and Y in the inner one, a column is read
  // to its end before X changes.
  return {LoopX->contains(LoopY) ? AccessShape::ColumnMajorRectangle
                                 : AccessShape::RowMajorRectangle,
          ""};
}

//===----------------------------------------------------------------------===//
// Several accesses with one coordinate
//===----------------------------------------------------------------------===//

namespace {

/// Accesses that follow one another with the same step.
struct Run {
  // Null as long as the run has no step, so a step without a distance must not get into one.
  const SCEV *Step = nullptr;
  unsigned Length = 0;
};

} // namespace

/// The step from one row of a rectangle to the next belongs to neither.
static SmallVector<Run, 4> findRuns(ArrayRef<AccessDistance> Steps,
                                    const AccessDistances &Distances) {
  // Columns 0, 1, 2, 10, 11, 12 have the steps 1, 1, 8, 1, 1. The 8 ends the first run and opens
  // an empty one, which the next 1 fills: two runs, each with step 1 and length 2. If the last
  // step is the odd one, the list ends with an empty run.
  SmallVector<Run, 4> Runs(1);
  for (const AccessDistance &Step : Steps) {
    Run &Current = Runs.back();
    if (!Current.Step || Distances.isSameDistance(Current.Step, Step.X)) {
      Current.Step = Step.X;
      ++Current.Length;
    } else {
      Runs.emplace_back();
    }
  }
  return Runs;
}

// Goes by the width alone, so steps to the left count, and so does 0. A distance that isn't
// constant doesn't.
static bool isInRow(const SCEV *Step) {
  constexpr double WidestStep = 2;
  const Optional<double> Width = getConstantDistance(Step);
  return Width && std::abs(*Width) <= WidestStep;
}

static AccessShape getShapeOfRuns(const SCEV *Step, bool IsOneRun, bool IsInLoop) {
  // Comes first because isInRow accepts 0, too. Columns 0, 0, 5, 5 have two runs with step 0,
  // which makes a stride.
  if (Step->isZero())
    return !IsOneRun  ? AccessShape::ColumnStride
           : IsInLoop ? AccessShape::PointInLoop
                      : AccessShape::Point;
  if (isInRow(Step))
    return !IsOneRun  ? AccessShape::RowMajorRectangle
           : IsInLoop ? AccessShape::RowInLoop
                      : AccessShape::Row;
  // What is left are steps wider than 2, such as 0, 16, 32, and steps that are equal but not
  // constant.
  return !IsOneRun  ? AccessShape::ColumnMajorRectangle
         : IsInLoop ? AccessShape::ColumnStrideInLoop
                    : AccessShape::ColumnStride;
}

static AccessShape classifyLine(ArrayRef<MemAccess> Group, const AccessDistances &Distances,
                                AccessShape Unknown) {
  const DistanceList Steps = Distances.computeStepDistances(Group);
  // findRuns takes a null step for the mark of an empty run, so such steps have to be sorted out
  // before.
  if (any_of(Steps, [](const AccessDistance &Step) { return !Step.X; }))
    return Unknown;
  const SmallVector<Run, 4> Runs = findRuns(Steps, Distances);
  const size_t StepsInRow =
      count_if(Steps, [](const AccessDistance &Step) { return isInRow(Step.X); });
  // Runs with unlike steps can still pass as a row if more than half of all steps are narrow.
  // Columns 0, 1, 3, 5 have the steps 1, 2, 2, thus runs with 1 and 2; all three steps are narrow,
  // and 3 > 3 / 2 holds.
  for (const Run &R : drop_begin(Runs))
    if (!Distances.isSameDistance(R.Step, Runs.front().Step))
      return StepsInRow > Steps.size() / 2 ? AccessShape::Row : Unknown;
  return getShapeOfRuns(Runs.front().Step, Runs.size() == 1,
                        Unknown == AccessShape::MultipleAccessesInLoop);
}

//===----------------------------------------------------------------------===//
// Several accesses with two
//===----------------------------------------------------------------------===//

static AccessShape classifyArea(ArrayRef<MemAccess> Group, ArrayRef<AccessDistance> FromFirst,
                                const AccessDistances &Distances, AccessShape Unknown) {
  const bool IsInLoop = Unknown == AccessShape::MultipleAccessesInLoop;
  // All three start as true and are cleared by the first distance that speaks against them. An
  // unknown X clears IsColumn and IsKnown, but leaves IsRow alone.
  bool IsColumn = true, IsRow = true, IsKnown = true;
  for (const AccessDistance &Distance : FromFirst) {
    const Optional<double> X = getConstantDistance(Distance.X), Y = getConstantDistance(Distance.Y);
    IsKnown &= X.hasValue() && Y.hasValue();
    IsColumn &= X && *X == 0;
    IsRow &= Y && *Y == 0;
  }
  const auto &[X, Y, Z] = Group.front().Coords;
  // Every access goes to the same place as the first.
  if (IsColumn && IsRow)
    return IsInLoop ? AccessShape::PointInLoop : AccessShape::Point;
  // Asked before IsKnown, because a column needs no more than a constant X. If a loop moves the
  // whole column along X, the columns add up to a rectangle; the row below works the same way with
  // Y.
  if (IsColumn)
    return X.VaryingLoop ? AccessShape::ColumnMajorRectangle : AccessShape::ColumnStride;
  if (IsRow)
    return Y.VaryingLoop ? AccessShape::RowMajorRectangle : AccessShape::Row;
  if (!IsKnown)
    return Unknown;
  if (X.VaryingLoop || Y.VaryingLoop)
    return AccessShape::RowMajorRectangle;
  // A filter reads a rectangle at once. The first step along a side tells which side it follows.
  for (const AccessDistance &Step : Distances.computeStepDistances(Group)) {
    // Relies on the return for !IsKnown above: without constant distances there would be nothing
    // to dereference.
    const bool MovesX = *getConstantDistance(Step.X) != 0,
               MovesY = *getConstantDistance(Step.Y) != 0;
    // (0,0), (1,0), (0,1), (1,1) moves along X first, so its rows come first. Steps that change
    // both or neither say nothing and are passed over.
    if (MovesX != MovesY)
      return MovesX ? AccessShape::RowMajorRectangle : AccessShape::ColumnMajorRectangle;
  }
  // No step followed a side, as with (0,0), (1,1), (2,2).
  return AccessShape::Diagonal;
}

//===----------------------------------------------------------------------===//
// All of them
//===----------------------------------------------------------------------===//

/// Lines about the accesses that lack a coordinate.
static std::string explainMissing(ArrayRef<MemAccess> Group, bool HasY) {
  // An empty text is the sign that no coordinate is missing; classifyAccessGroup goes on only
  // then.
  std::string Text;
  for (size_t I = 0; I != Group.size(); ++I) {
    const std::string Access = "* Access " + std::to_string(I);
    if (!Group[I].Coords[0].Val)
      Text += Access + ": Failed to find X Coordinate\n";
    if (HasY && !Group[I].Coords[1].Val)
      Text += Access + ": Failed to find Y Coordinate\n ";
  }
  return Text;
}

static std::string explainUnknown(ArrayRef<AccessDistance> FromFirst, bool HasY) {
  std::string Text;
  for (size_t I = 0; I != FromFirst.size(); ++I) {
    // Access 0 is what the others are measured from and has no entry, so entry 0 belongs to access
    // 1.
    const std::string Access = " *Access " + std::to_string(I + 1);
    if (!getConstantDistance(FromFirst[I].X))
      Text += Access + ": Distance at X to previous access is not computable\n";
    if (HasY && !getConstantDistance(FromFirst[I].Y))
      Text += Access + ": Distance at Y to previous access is not computable\n";
  }
  return Text;
}

AccessShapeResult classifyAccessGroup(ArrayRef<MemAccess> Group, const AccessDistances &Distances,
                                      bool IsInLoop) {
  if (Group.size() == 1)
    return classifySingleAccess(Group.front());
  const AccessShape Unknown = IsInLoop ? AccessShape::MultipleAccessesInLoop : AccessShape::Complex;
  // One access with two dimensions is enough. An access in the same group that has just X is then
  // reported for its missing Y.
  const bool HasY = any_of(Group, [](const MemAccess &Access) { return Access.NumDims > 1; });
  std::string Missing = explainMissing(Group, HasY);
  if (!Missing.empty())
    return {Unknown, std::move(Missing)};
  // From here on each access has its X, and its Y where HasY holds.
  const DistanceList FromFirst = Distances.computeDistances(Group);
  const AccessShape Shape = HasY ? classifyArea(Group, FromFirst, Distances, Unknown)
                                 : classifyLine(Group, Distances, Unknown);
  // The text can be empty for an unknown shape, too: columns 0, 5, 20, 35 have constant distances,
  // but their steps 5, 15, 15 fit no shape.
  return {Shape, Shape == Unknown ? explainUnknown(FromFirst, HasY) : ""};
}

} // namespace zgpu
