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

#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Term.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Barycentric coordinates
//===----------------------------------------------------------------------===//

/// Code that belongs in front of everything else goes before this instruction, in its order.
Instruction *CodeGenHelper::getMainStart() {
  if (!mMainStart) {
    BasicBlock *Entry = getMainEntryBB();
    auto First = find_if(*Entry, [](const Instruction &I) { return !isa<AllocaInst>(I); });
    mMainStart = createAlloca(mInt32Ty);
    Entry->getInstList().insert(First, mMainStart);
  }
  return mMainStart;
}

Value *CodeGenHelper::getBaryCoordinate(unsigned Mode, Instruction *Before) {
  static constexpr struct {
    StringLiteral Name;
    uint32_t Semantic;
  } Modes[] = {{"__tessaly_BARY_Coordinate_center", 9},
               {"__tessaly_BARY_Coordinate_center_non_persp", 10},
               {"__tessaly_BARY_Coordinate_centroid", 11},
               {"__tessaly_BARY_Coordinate_centroid_non_persp", 12},
               {"__tessaly_BARY_Coordinate_sample", 13},
               {"__tessaly_BARY_Coordinate_sample_non_persp", 14}};
  if (Mode >= array_lengthof(Modes))
    Mode = 0;
  if (mBaryCoordinates[Mode])
    return mBaryCoordinates[Mode];
  const auto &[Name, Semantic] = Modes[Mode];
  constexpr unsigned ModeShift = 53;
  constexpr uint32_t TwoFloats = 0xC0023;
  GlobalVariable *GV = getOrInsertSymbolGlobal(Name, false, FixedVectorType::get(mFloat32Ty, 2),
                                               zgpu::LGT_SPECIAL_INPUT, nullptr, true);
  mModuleUpdater->addSymbolInfo(getModule(), GV, uint64_t(Mode) << ModeShift,
                                TwoFloats | Semantic << 8, 2, zgpu::LGT_SPECIAL_INPUT);
  LLVMOperand Coordinate = mModuleUpdater->createAddressOperand(GV, 2, Before);
  createComponentMap(Coordinate, Before);
  // Other functions than `main` find them here.
  mBaryComponents[Mode][0] = declareFloatGlobal((Name + "_i").str());
  mBaryComponents[Mode][1] = declareFloatGlobal((Name + "_j").str());
  for (unsigned I = 0; I < 2; ++I)
    createStore(Coordinate.mValues[I], mBaryComponents[Mode][I], Before);
  mBaryCoordinates[Mode] = Coordinate.mMap;
  return Coordinate.mMap;
}

/// The nine values that tell how the coordinates change, computed when `main` begins.
LLVMOperand CodeGenHelper::loadBaryDerivatives(bool HasPerspective) {
  static constexpr StringLiteral Parts[NumBaryDerivatives] = {
      "i_slope_dx", "j_slope_dx", "w_slope_dx", "i_slope_dy", "j_slope_dy",
      "w_slope_dy", "i_over_w",   "j_over_w",   "one_over_w"};
  auto &Globals = mBaryDerivatives[HasPerspective];
  if (!Globals[0]) {
    Instruction *Start = getMainStart();
    unsigned Mode = !HasPerspective;
    Value *Center = getBaryCoordinate(Mode, Start), *W = mConstF32Zero;
    if (HasPerspective) {
      constexpr uint64_t AtPoint = 2ull << zgpu::LocationField::Interpolation;
      constexpr uint32_t CenterW = 0x4B504;
      W = createCast(Instruction::BitCast, readHiddenInput("vCenterW", AtPoint, CenterW, Start),
                     mFloat32Ty, 0, "", Start);
    }
    Value *Derivatives = callIntrinsic(Intrinsic::zgpu_setup_bary_derivatives, {},
                                       {W, createExtractElement(Center, 0, Start),
                                        createExtractElement(Center, 1, Start),
                                        ConstantInt::get(mInt1Ty, HasPerspective)},
                                       Start);
    for (unsigned I = 0; I < NumBaryDerivatives; ++I) {
      Globals[I] = declareFloatGlobal(
          (Twine("$setupBary") + (HasPerspective ? "P_" : "N_") + Parts[I]).str());
      createStore(createExtractValue(Derivatives, I, "", Start), Globals[I], Start);
    }
  }
  LLVMOperand Record;
  for (unsigned I = 0; I < NumBaryDerivatives; ++I)
    Record.set(I, createLoad(Globals[I]));
  return Record;
}

//===----------------------------------------------------------------------===//
// The input
//===----------------------------------------------------------------------===//

/// The way that Address takes through its variable, from the null pointer on.
static Value *rebaseAddressOnNull(CodeGenHelper &Builder, Value *Address, GlobalVariable *&GV) {
  if ((GV = dyn_cast<GlobalVariable>(Address)))
    return ConstantPointerNull::get(GV->getType());
  auto *Chain = dyn_cast<GEPOperator>(Address);
  assert(Chain && "Couldn't find a global variable for interpolant!");
  Value *Base = rebaseAddressOnNull(Builder, Chain->getPointerOperand(), GV);
  SmallVector<Value *, 4> Indices(Chain->indices());
  return Builder.insertInstruction(
      GetElementPtrInst::Create(Chain->getSourceElementType(), Base, Indices));
}

/// The number of an input's first component among all inputs. The input is entered in List, so that
/// the linker keeps it.
Value *CodeGenHelper::getInputLocation(Value *Address, StringRef List) {
  GlobalVariable *GV;
  Value *Offset =
      createCast(Instruction::PtrToInt, rebaseAddressOnNull(*this, Address, GV), mInt32Ty);
  Type *PlaceTy =
      Address->getType()->getPointerElementType()->getPointerTo(getNamedAddressSpace(GV));
  Value *Place = createCast(Instruction::IntToPtr, Offset, PlaceTy);
  constexpr unsigned LocationOfInput = 8;
  Value *Location =
      callIntrinsic(Intrinsic::zgpu_get_sym_loc_by_enum, {mInt32Ty, PlaceTy, mInt32Ty},
                    {Place, mConstI32Zero, ConstantInt::get(mInt32Ty, LocationOfInput)});
  getModule()->getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(getContext(), ValueAsMetadata::get(GV)));
  return Location;
}

Operand *CodeGenHelper::interpolateInputAt(Operand *Interpolant, Value *Coordinate,
                                           unsigned Interpolation) {
  Value *Variable = Interpolant->getAddress(), *Chosen = nullptr;
  assert(Variable && "an interpolant is an input of the shader");
  splitVectorElementAddress(Interpolant->getAddress(), Variable, Chosen);
  Term Location(*this, getInputLocation(Variable, zgpu::ModuleName::SymbolsInterpolateAt));
  Value *Mode = ConstantInt::get(mInt32Ty, getBaryModeOfInterpolation(Interpolation));
  Type *Ty = getScalarType(Interpolant->getTypeFlags());
  LLVMOperand Result;
  for (int I = 0, Count = Chosen ? 1 : Interpolant->getSize(); I < Count; ++I) {
    if (!Chosen && Interpolant->mSwizzle[I] == NoComponent)
      break;
    Value *Component = Chosen ? Chosen : ConstantInt::get(mInt32Ty, Interpolant->mSwizzle[I]);
    CallInst *Part =
        callIntrinsic(Intrinsic::zgpu_interp, mFloat32Ty,
                      {Mode, Location + Term(*this, Component), mConstI32Two, Coordinate});
    Part->setMetadata("origin_from_interpolateAt",
                      MDNode::get(getContext(), ConstantAsMetadata::get(mConstI32One)));
    Result.set(I, Term(*this, Part).toFloat(Ty));
  }
  return createOperand(Result, Interpolant->getTypeFlags());
}

/// Interpolation codes: the next one means the centroid.
static unsigned getInterpolation(bool HasPerspective) { return HasPerspective ? 2 : 4; }

Operand *CodeGenHelper::generateInterpolateAtCentroid(Operand *Interpolant) {
  const Symbol *Sym = Interpolant->mSymbol;
  assert(Sym && "symbol is expected");
  if (Sym->has(SymbolFlag::isFlat | SymbolFlag::isCentroid))
    return createOperand(getOperandValue(Interpolant), Interpolant->getTypeFlags());
  bool HasPerspective = !Sym->has(SymbolFlag::isNoPerspective);
  unsigned Mode = HasPerspective ? 2 : 3;
  getBaryCoordinate(Mode, getMainStart());
  Value *Parts[] = {createLoad(mBaryComponents[Mode][0]), createLoad(mBaryComponents[Mode][1])};
  return interpolateInputAt(Interpolant, packComponents(Parts),
                            getInterpolation(HasPerspective) + 1);
}

Operand *CodeGenHelper::generateInterpolateAtSampleOffset(Operand *Interpolant,
                                                          Operand *SampleOrOffset,
                                                          unsigned Operator) {
  const Symbol *Sym = Interpolant->mSymbol;
  assert(Sym && "symbol is expected");
  if (Sym->has(SymbolFlag::isFlat))
    return createOperand(getOperandValue(Interpolant), Interpolant->getTypeFlags());

  LLVMOperand Position = getOperandValue(SampleOrOffset);
  if (Operator == EOpInterpolateAtSample) {
    Value *Sample =
        createImplicitCast(Position.mValues[0], mInt32Ty, !SampleOrOffset->isUint(), true);
    Value *Place = callIntrinsic(Intrinsic::zgpu_rgetpos, {}, Sample);
    LLVMOperand Pixel;
    for (unsigned I = 0; I < 2; ++I)
      Pixel.set(I, createCast(Instruction::FPExt, createExtractElement(Place, I), mFloat32Ty));
    Symbol *Rotation =
        getOrCreateNamedConstantSymbol(0, SymbolType(ST_MAT2, EvpqHigh, false, EvqUniform, 0));
    Position = getOperandValue(generateVectorTimesMatrix(
        *this, createOperand(Pixel, 0), loadRotationMatrixConstant(Rotation, true)));
  }
  Term X = Term(*this, Position.mValues[0]).toFloat(mFloat32Ty);
  Term Y = Term(*this, Position.mValues[1]).toFloat(mFloat32Ty);
  if (turnsDerivatives()) {
    constexpr unsigned VerticalFlip = 39;
    Symbol *Flip = getOrCreateNamedConstantSymbol(
        VerticalFlip, SymbolType(ST_SCALAR, EvpqHigh, false, EvqUniform, 0));
    Y = Y * Term(*this, getOperandValue(declareFloatConstantOne(Flip)).mValues[0]);
  }

  bool HasPerspective = !Sym->has(SymbolFlag::isNoPerspective);
  LLVMOperand D = loadBaryDerivatives(HasPerspective);
  SmallVector<Value *, 12> Args(D.mValues, D.mValues + 6);
  Args.append({X, Y});
  if (HasPerspective)
    Args.append(D.mValues + 6, D.mValues + NumBaryDerivatives);
  else
    Args.append(
        {createLoad(mBaryComponents[1][0]), createLoad(mBaryComponents[1][1]), mConstF32Zero});
  Args.push_back(ConstantInt::get(mInt1Ty, HasPerspective));
  Value *Coordinate = callIntrinsic(Intrinsic::zgpu_calc_offset_bary_coords, {}, Args);
  Value *Parts[] = {createExtractValue(Coordinate, 0), createExtractValue(Coordinate, 1)};
  return interpolateInputAt(Interpolant, packComponents(Parts), getInterpolation(HasPerspective));
}

} // namespace zcc
