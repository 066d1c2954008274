//===- Interpolation.cpp - Inputs of a fragment at another point ----------------===//
//
// The GPU gives a fragment the weights of its triangle's corners, the barycentric
// coordinates, for the point where its inputs are interpolated. For another point they
// are computed from those at the center and from how they change, and the input is
// interpolated once more:
//
//   main:        setup.bary.derivatives(w, i, j)      once for all
//   the call:    calc.offset.bary.coords(..., x, y)   the coordinates at x, y
//                interp(mode, location, (i, j))       for each component
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Interpolation.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/StageVariables.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

// Emits the code that reads a fragment input at its centroid, at a sample or at an offset, and
// picks the mode for an input's qualifiers. Setup code goes into the entry block of main in front
// of one marker instruction; its results are cached in the builder and stored in globals. The
// generate functions load these globals where the call stands, so a call outside main works too,
// form an (i, j) pair and pass it to interpolateInputAt. Inputs whose value would not change by
// this are simply read. loadBaryDerivatives must run before the linear center coordinates are
// loaded, because it makes sure that they exist.
uint32_t getInterpolationMode(bool IsFlat, bool IsNoPerspective, bool IsCentroid, bool IsSample) {
  using namespace InterpolationMode;
  // The order of the tests is the priority: flat hides all other qualifiers, and an input that is
  // both centroid and sample gets a centroid mode.
  if (IsFlat)
    return Flat;
  if (IsCentroid)
    return IsNoPerspective ? NoPerspectiveCentroid : SmoothCentroid;
  if (IsSample)
    return IsNoPerspective ? NoPerspectiveSample : SmoothSample;
  return IsNoPerspective ? NoPerspective : Smooth;
}

//===----------------------------------------------------------------------===//
// Barycentric coordinates
//===----------------------------------------------------------------------===//

/// Code that belongs in front of everything else goes before this instruction, in its order.
static Instruction *getMainStart(CodeGenHelper &Builder) {
  // The marker is made once and then kept. Whatever is inserted before it lands behind what was
  // inserted earlier, so a later setup step can use the values of an earlier one.
  if (!Builder.mMainStart) {
    BasicBlock *Entry = Builder.mMainEntryBB;
    // The marker is an alloca itself and goes behind the leading ones. If the block holds nothing
    // else yet, the search yields its end and the marker is appended.
    auto First = find_if(*Entry, [](const Instruction &I) { return !isa<AllocaInst>(I); });
    Builder.mMainStart = Builder.createAlloca(Builder.mInt32Ty);
    Entry->getInstList().insert(First, Builder.mMainStart);
  }
  return Builder.mMainStart;
}

// Loads the (i, j) pair of a mode from a special input and returns it as a vector. On the first
// request for a mode it also registers the input's symbol and stores i and j in two globals.
Value *getBaryCoordinate(CodeGenHelper &Builder, unsigned Mode, Instruction *Before) {
  // A mode beyond the table falls back to entry 0, so the caches below are never indexed with it.
  if (Mode >= array_lengthof(BaryInputs))
    Mode = 0;
  // The first caller's Before decides where the load stands. Later callers get that same value
  // whatever Before they pass, so it has to dominate their uses.
  if (Builder.mBaryCoordinates[Mode])
    return Builder.mBaryCoordinates[Mode];
  const StringLiteral Name = BaryInputs[Mode];
  GlobalVariable *GV =
      getOrInsertSymbolGlobal(Builder, Name, false, FixedVectorType::get(Builder.mFloat32Ty, 2),
                              zgpu::LGT_SPECIAL_INPUT, nullptr, true);
  // The mode enters the symbol twice: shifted into the interpolation field of the location, and
  // added to the first barycentric semantic. Mode 1, for example, gives FirstBarycentrics + 1,
  // with two components.
  Builder.getModuleUpdater().addSymbolInfo(
      Builder.getModule(), GV, uint64_t(Mode) << zgpu::LocationField::Interpolation,
      zgpu::makeSymbolIdWord(zgpu::Semantic::FirstBarycentrics + Mode, 2, /*IsInteger=*/false), 2,
      zgpu::LGT_SPECIAL_INPUT);
  LLVMOperand Coordinate = Builder.getModuleUpdater().createAddressOperand(GV, 2, Before);
  createComponentMap(Builder, Coordinate, Before);
  // Other functions than `main` find them here.
  Builder.mBaryComponents[Mode][0] = declareFloatGlobal(Builder, (Name + "_i").str());
  Builder.mBaryComponents[Mode][1] = declareFloatGlobal(Builder, (Name + "_j").str());
  // These stores stand directly behind the load, so the globals are filled for all code that runs
  // after Before.
  for (unsigned I = 0; I < 2; ++I)
    Builder.createStore(Coordinate.mValues[I], Builder.mBaryComponents[Mode][I], Before);
  Builder.mBaryCoordinates[Mode] = Coordinate.mMap;
  return Coordinate.mMap;
}

/// The nine values that tell how the coordinates change, computed when `main` begins.
static LLVMOperand loadBaryDerivatives(CodeGenHelper &Builder, bool HasPerspective) {
  // The order is that of the intrinsic's result and is relied on by the caller: entries 0 to 5 are
  // the slopes, 6 to 8 the values divided by w.
  static constexpr StringLiteral Parts[InterpolationState::NumBaryDerivatives] = {
      "i_slope_dx", "j_slope_dx", "w_slope_dx", "i_slope_dy", "j_slope_dy",
      "w_slope_dy", "i_over_w",   "j_over_w",   "one_over_w"};
  auto &Globals = Builder.mBaryDerivatives[HasPerspective];
  // All nine globals are filled together, so the first one tells for the whole set. Perspective
  // and linear inputs have separate sets, told apart by P_ and N_ in their names.
  if (!Globals[0]) {
    Instruction *Start = getMainStart(Builder);
    // Perspective coordinates are mode 0, linear ones mode 1.
    unsigned Mode = !HasPerspective;
    Value *Center = getBaryCoordinate(Builder, Mode, Start), *W = Builder.mConstF32Zero;
    // Linear coordinates need no w and pass zero. The perspective w arrives as an integer input
    // that holds the bits of a float, hence a bit cast and not a conversion.
    if (HasPerspective) {
      constexpr uint64_t AtPoint = 2ull << zgpu::LocationField::Interpolation;
      constexpr uint32_t CenterW = zgpu::makeIntegerIdWord(zgpu::Semantic::CenterW);
      W = Builder.createCast(Instruction::BitCast,
                             readHiddenInput(Builder, "vCenterW", AtPoint, CenterW, Start),
                             Builder.mFloat32Ty, 0, "", Start);
    }
    Value *Derivatives = Builder.callIntrinsic(Intrinsic::zgpu_setup_bary_derivatives, {},
                                               {W, Builder.createExtractElement(Center, 0, Start),
                                                Builder.createExtractElement(Center, 1, Start),
                                                ConstantInt::get(Builder.mInt1Ty, HasPerspective)},
                                               Start);
    for (unsigned I = 0; I < InterpolationState::NumBaryDerivatives; ++I) {
      Globals[I] = declareFloatGlobal(
          Builder, (Twine("$setupBary") + (HasPerspective ? "P_" : "N_") + Parts[I]).str());
      Builder.createStore(Builder.createExtractValue(Derivatives, I, "", Start), Globals[I], Start);
    }
  }
  // The loads go to the current insertion point, not to the start of main, which lets any function
  // of the shader use the values.
  LLVMOperand Record;
  for (unsigned I = 0; I < InterpolationState::NumBaryDerivatives; ++I)
    Record.set(I, Builder.createLoad(Globals[I]));
  return Record;
}

//===----------------------------------------------------------------------===//
// The input
//===----------------------------------------------------------------------===//

/// The way that Address takes through its variable, from the null pointer on.
static Value *rebaseAddressOnNull(CodeGenHelper &Builder, Value *Address, GlobalVariable *&GV) {
  // The recursion ends at the variable, which is handed back through GV. Null takes its place, so
  // that the rebuilt address is nothing but an offset.
  if ((GV = dyn_cast<GlobalVariable>(Address)))
    return ConstantPointerNull::get(GV->getType());
  // Only address chains that lead to a global variable are accepted; a pointer from anywhere else
  // trips the assertion.
  auto *Chain = dyn_cast<GEPOperator>(Address);
  assert(Chain && "Couldn't find a global variable for interpolant!");
  Value *Base = rebaseAddressOnNull(Builder, Chain->getPointerOperand(), GV);
  // The same indices are applied again, innermost step first. Index 2 into an array of 16-byte
  // elements, for example, ends as the address 32.
  SmallVector<Value *, 4> Indices(Chain->indices());
  return Builder.insertInstruction(
      GetElementPtrInst::Create(Chain->getSourceElementType(), Base, Indices));
}

/// The number of an input's first component among all inputs. The input is entered in List, so that
/// the linker keeps it.
Value *getInputLocation(CodeGenHelper &Builder, Value *Address, StringRef List) {
  GlobalVariable *GV;
  // This call also sets GV, which the lines below need, so it has to come first.
  Value *Offset = Builder.createCast(Instruction::PtrToInt,
                                     rebaseAddressOnNull(Builder, Address, GV), Builder.mInt32Ty);
  Type *PlaceTy =
      Address->getType()->getPointerElementType()->getPointerTo(getNamedAddressSpace(Builder, GV));
  // The offset becomes a pointer again, now in the address space obtained for the variable, since
  // the intrinsic takes its place as a pointer of that type.
  Value *Place = Builder.createCast(Instruction::IntToPtr, Offset, PlaceTy);
  constexpr unsigned LocationOfInput = 8;
  Value *Location = Builder.callIntrinsic(
      Intrinsic::zgpu_get_sym_loc_by_enum, {Builder.mInt32Ty, PlaceTy, Builder.mInt32Ty},
      {Place, Builder.mConstI32Zero, ConstantInt::get(Builder.mInt32Ty, LocationOfInput)});
  // Each call appends an entry, so an input that is interpolated twice is listed twice.
  Builder.getModule()->getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(Builder.getContext(), ValueAsMetadata::get(GV)));
  return Location;
}

// Issues one interp call per component of the interpolant, all with the same coordinates, and
// converts the results to the input's own scalar type.
static Operand *interpolateInputAt(CodeGenHelper &Builder, Operand *Interpolant, Value *Coordinate,
                                   unsigned Interpolation) {
  Value *Variable = Interpolant->getAddress(), *Chosen = nullptr;
  assert(Variable && "an interpolant is an input of the shader");
  // If the address selects a single component, Variable becomes the address of the whole vector
  // and Chosen the component's index, which may be known only at run time. Otherwise Chosen stays
  // null.
  splitComponentAddress(Builder, Interpolant->getAddress(), Variable, Chosen);
  Term Location(Builder,
                getInputLocation(Builder, Variable, zgpu::ModuleName::SymbolsInterpolateAt));
  Value *Mode = ConstantInt::get(Builder.mInt32Ty, getBaryModeOfInterpolation(Interpolation));
  Type *Ty = getScalarType(Builder, Interpolant->getTypeFlags());
  LLVMOperand Result;
  // A chosen component gives one result. Otherwise the swizzle counts: for .yx its entries are 1
  // and 0, so the calls read Location + 1 and then Location + 0.
  for (int I = 0, Count = Chosen ? 1 : Interpolant->getSize(); I < Count; ++I) {
    if (!Chosen && Interpolant->mSwizzle[I] == NoComponent)
      break;
    Value *Component =
        Chosen ? Chosen : ConstantInt::get(Builder.mInt32Ty, Interpolant->mSwizzle[I]);
    CallInst *Part = Builder.callIntrinsic(
        Intrinsic::zgpu_interp, Builder.mFloat32Ty,
        {Mode, Location + Term(Builder, Component), Builder.mConstI32Two, Coordinate});
    // The mark lets later passes tell these calls from the ordinary interpolation of inputs.
    Part->setMetadata(
        zgpu::ModuleName::OriginFromInterpolateAt,
        MDNode::get(Builder.getContext(), ConstantAsMetadata::get(Builder.mConstI32One)));
    Result.set(I, Term(Builder, Part).toFloat(Ty));
  }
  return Builder.createOperand(Result, Interpolant->getTypeFlags());
}

/// Interpolation codes: the next one means the centroid.
static unsigned getInterpolation(bool HasPerspective) { return HasPerspective ? 2 : 4; }

// Reads the input with the centroid coordinates that the hardware supplies, so no derivatives are
// needed.
Operand *generateInterpolateAtCentroid(CodeGenHelper &Builder, Operand *Interpolant) {
  const Symbol *Sym = Interpolant->mSymbol;
  assert(Sym && "symbol is expected");
  // A flat input is the same at every point, and a centroid input has been interpolated there
  // already, so the plain value is the answer.
  if (Sym->has(SymbolFlag::isFlat | SymbolFlag::isCentroid))
    return Builder.createOperand(Builder.getOperandValue(Interpolant), Interpolant->getTypeFlags());
  bool HasPerspective = !Sym->has(SymbolFlag::isNoPerspective);
  unsigned Mode = HasPerspective ? 2 : 3;
  // The returned vector is ignored on purpose: it lives in main, while this call may stand in
  // another function. What counts is that the globals loaded next are filled.
  getBaryCoordinate(Builder, Mode, getMainStart(Builder));
  Value *Parts[] = {Builder.createLoad(Builder.mBaryComponents[Mode][0]),
                    Builder.createLoad(Builder.mBaryComponents[Mode][1])};
  return interpolateInputAt(Builder, Interpolant, packComponents(Builder, Parts),
                            getInterpolation(HasPerspective) + 1);
}

// Handles both a sample number and an offset. A sample is first turned into its offset from the
// pixel center; from there on the two take the same path.
Operand *generateInterpolateAtSampleOffset(CodeGenHelper &Builder, Operand *Interpolant,
                                           Operand *SampleOrOffset, unsigned Operator) {
  const Symbol *Sym = Interpolant->mSymbol;
  assert(Sym && "symbol is expected");
  if (Sym->has(SymbolFlag::isFlat))
    return Builder.createOperand(Builder.getOperandValue(Interpolant), Interpolant->getTypeFlags());

  LLVMOperand Position = Builder.getOperandValue(SampleOrOffset);
  // The sample number is converted to a signed or unsigned source's 32-bit integer value, looked
  // up as a position in a narrower float type, and widened before the matrix is applied.
  if (Operator == EOpInterpolateAtSample) {
    Value *Sample = Builder.createImplicitCast(Position.mValues[0], Builder.mInt32Ty,
                                               !SampleOrOffset->isUint(), true);
    Value *Place = Builder.callIntrinsic(Intrinsic::zgpu_rgetpos, {}, Sample);
    LLVMOperand Pixel;
    for (unsigned I = 0; I < 2; ++I)
      Pixel.set(I, Builder.createCast(Instruction::FPExt, Builder.createExtractElement(Place, I),
                                      Builder.mFloat32Ty));
    // The looked-up position does not know of a turned picture, so it goes through the rotation
    // matrix. An offset from the shader skips this step.
    Symbol *Rotation = getOrCreateNamedConstantSymbol(
        Builder, NamedConstant::FragCoordRot, SymbolType(ST_MAT2, EvpqHigh, false, EvqUniform, 0));
    Position = Builder.getOperandValue(
        generateVectorTimesMatrix(Builder, Builder.createOperand(Pixel, 0),
                                  loadRotationMatrixConstant(Builder, Rotation, true)));
  }
  Term X = Term(Builder, Position.mValues[0]).toFloat(Builder.mFloat32Ty);
  Term Y = Term(Builder, Position.mValues[1]).toFloat(Builder.mFloat32Ty);
  // Applies to samples and offsets alike: the factor is a named constant, so its value need not be
  // known here. X is left as it is.
  if (turnsDerivatives(Builder)) {
    Symbol *Flip =
        getOrCreateNamedConstantSymbol(Builder, NamedConstant::DSYFlipPatching,
                                       SymbolType(ST_SCALAR, EvpqHigh, false, EvqUniform, 0));
    Y = Y *
        Term(Builder, Builder.getOperandValue(declareFloatConstantOne(Builder, Flip)).mValues[0]);
  }

  bool HasPerspective = !Sym->has(SymbolFlag::isNoPerspective);
  LLVMOperand D = loadBaryDerivatives(Builder, HasPerspective);
  // The argument order is fixed by the intrinsic: six slopes, x and y, three values at the center,
  // and the perspective flag, twelve in all.
  SmallVector<Value *, 12> Args(D.mValues, D.mValues + 6);
  Args.append({X, Y});
  // Perspective inputs pass i/w, j/w and 1/w. Linear ones pass the plain i and j of mode 1, which
  // loadBaryDerivatives has stored, and zero in place of 1/w.
  if (HasPerspective)
    Args.append(D.mValues + 6, D.mValues + InterpolationState::NumBaryDerivatives);
  else
    Args.append({Builder.createLoad(Builder.mBaryComponents[1][0]),
                 Builder.createLoad(Builder.mBaryComponents[1][1]), Builder.mConstF32Zero});
  Args.push_back(ConstantInt::get(Builder.mInt1Ty, HasPerspective));
  Value *Coordinate = Builder.callIntrinsic(Intrinsic::zgpu_calc_offset_bary_coords, {}, Args);
  Value *Parts[] = {Builder.createExtractValue(Coordinate, 0),
                    Builder.createExtractValue(Coordinate, 1)};
  return interpolateInputAt(Builder, Interpolant, packComponents(Builder, Parts),
                            getInterpolation(HasPerspective));
}

} // namespace zcc
