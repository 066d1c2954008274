//===- ViewInputs.cpp - Rendering several views at once -------------------===//
//
// With multiview a program draws the same for each view, for both eyes for instance. The
// number of the view is an input; constants that differ between the views are arrays, and
// the framebuffer has a layer for each view.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

// Gives null if the module doesn't have the list, so callers need no test of their own for that.
static GlobalVariable *findSymbol(const Module &M, StringRef List, unsigned Id) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  return Nodes ? findSymbolGlobalById(Nodes, Id) : nullptr;
}

/// Behind what must come first in `main`.
static Instruction *getStartOfMain(Module &M) {
  return getMainEntryBlock(M)->getFirstNonPHIOrDbgOrLifetime();
}

// Keeps one load of the view number for all users, at a place in main that dominates them. Calling
// it again moves that load to the front rather than adding another, so code that was inserted at
// the start in the meantime can use it too.
LoadInst *ModuleUpdaterHelper::hoistViewIdLoad() {
  Instruction *Start = getStartOfMain(*mLLVMModule);
  // The allocas of the entry block stay together in front of the load.
  while (isa<AllocaInst>(Start))
    Start = Start->getNextNode();
  if (auto *Load = cast_or_null<LoadInst>(static_cast<Value *>(mLoadInstOfViewID))) {
    // The load may already be the first instruction, and an instruction can't be moved before
    // itself.
    if (Load != Start)
      Load->moveBefore(Start);
    return Load;
  }
  if (!mViewIEDGV)
    mViewIEDGV = findSymbol(*mLLVMModule, ModuleName::SymbolsInput, Semantic::ViewId);
  // A shader that never asked for the view gets the input now, so this call can change the
  // interface of the module.
  if (!mViewIEDGV)
    mViewIEDGV = getOrCreateViewIdInput();
  LoadInst *Load =
      getBuilder(Start).CreateLoad(mViewIEDGV->getValueType(), getPointerTo(*mViewIEDGV));
  mLoadInstOfViewID = Load;
  return Load;
}

//===----------------------------------------------------------------------===//
// Constants and the position
//===----------------------------------------------------------------------===//

void indexPerViewArrays(ModuleUpdaterHelper &Updater) {
  Module &M = *Updater.getModule();
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  auto Find = [&](unsigned Number) { return M.getNamedGlobal(getNamedConstantName(Number)); };
  SmallPtrSet<GlobalVariable *, 6> Arrays;
  // Scales are of no use without their offsets.
  for (unsigned Number : {NamedConstant::FragmentSize, NamedConstant::PointSizeFovScaleFactor})
    if (GlobalVariable *Array = Find(Number))
      Arrays.insert(Array);
  // Relies on the numbering of the constants: the offset has the number right after its scale.
  // Either both become arrays or neither does.
  for (unsigned Number :
       {NamedConstant::FragCoordFovScaleFactor, NamedConstant::SubpassFragCoordFovScaleFactor})
    if (GlobalVariable *Scale = Find(Number), *Offset = Find(Number + 1); Scale && Offset)
      Arrays.insert({Scale, Offset});
  // Leaves before the view number is loaded, so a module without such constants gets no new input.
  if (Arrays.empty() || !Bases)
    return;

  // The loads are gathered first, since the view load and the new pointers are inserted into the
  // same blocks.
  SmallVector<std::pair<LoadInst *, GlobalVariable *>, 8> Loads;
  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      auto *Load = dyn_cast<LoadInst>(&I);
      // A named variable is read through a null pointer whose address space says which one it is.
      // A load that was already given an index has another pointer operand and isn't taken twice.
      if (!Load || !isa<ConstantPointerNull>(Load->getPointerOperand()))
        continue;
      // Without the marking bit the address space is an index into Bases: the bit together with 5
      // leads to operand 5. Spaces without the bit, or beyond the end of the list, belong to no
      // named variable.
      unsigned Space = Load->getPointerAddressSpace(), Index = Space & ~NamedAddressSpaceBit;
      if (!isNamedAddressSpace(Space) || Index >= Bases->getNumOperands() ||
          !Bases->getOperand(Index)->getNumOperands())
        continue;
      auto *Global = getListedVariable(Bases->getOperand(Index));
      if (Arrays.contains(Global))
        Loads.emplace_back(Load, Global);
    }
  LoadInst *View = Updater.hoistViewIdLoad();
  for (auto [Load, Array] : Loads) {
    Type *T = Array->getValueType();
    Constant *Pointer = ModuleUpdaterHelper::getNamedPointer(T, Load->getPointerAddressSpace());
    IRBuilder<> Builder(Load);
    // The 0 stays at the array itself, and the view number then picks the element.
    Load->setOperand(0, Builder.CreateGEP(T, Pointer, {Builder.getInt32(0), View}));
    // The start of the array was aligned better than its elements are.
    Load->setAlignment(Align(Load->getType()->getScalarSizeInBits() / 8));
  }
}

// Replaces the value of the position by zeros in views whose bit in ViewMask is not set. The
// module must have a position output and a call that sets its register; both are asserted.
void maskPositionByViewMask(ModuleUpdaterHelper &Updater, uint32_t ViewMask) {
  Module &M = *Updater.getModule();
  GlobalVariable *position = findSymbol(M, ModuleName::SymbolsOutput, Semantic::Position);
  assert(position != NULL);
  CallInst *setRegOfPosition = findRegisterSetCall(position);
  assert(setRegOfPosition != NULL);
  GlobalVariable *Input = findSymbol(M, ModuleName::SymbolsInput, Semantic::ViewId);
  if (!Input)
    Input = Updater.getOrCreateViewIdInput();
  // Read at the start of main, so the value is available wherever the position is set.
  Value *View = Updater.createAddressOperand(Input, 1, getStartOfMain(M)).mValues[0];

  IRBuilder<> Builder(setRegOfPosition);
  // With mask 0b101, view 1 tests bit 0b010 and gets 0, so it isn't drawn; view 2 tests 0b100 and
  // is. The view number has to be below 32, as a longer shift of a 32-bit value has no defined
  // result.
  Value *IsDrawn = Builder.CreateIsNotNull(
      Builder.CreateAnd(Builder.getInt32(ViewMask), Builder.CreateShl(Builder.getInt32(1), View)));
  Value *Position = setRegOfPosition->getArgOperand(1);
  setRegOfPosition->setArgOperand(
      1, Builder.CreateSelect(IsDrawn, Position, Constant::getNullValue(Position->getType())));
}

Value *createViewIndexRead(ModuleUpdaterHelper &Updater) {
  // The read stands right before the end of the return block, so only code inserted between the
  // two can use the value.
  Instruction *End = getReturnBlock(*Updater.getMain())->getTerminator();
  return Updater.createAddressOperand(Updater.getOrCreateViewIdInput(), 1, End).mValues[0];
}

GlobalVariable *getOrCreateViewIdConstant(Module &M) {
  constexpr const char *Name = "$constRam_viewID";
  // The name is the key: a second call finds the global and adds no second symbol record.
  if (GlobalVariable *Existing = M.getNamedGlobal(Name))
    return Existing;
  Type *Int32 = Type::getInt32Ty(M.getContext());
  auto *Global = new GlobalVariable(M, Int32, true, GlobalValue::ExternalLinkage, nullptr, Name);
  // The triple must be set before this call, because the location word differs between 64-bit
  // targets and others. A module without a triple counts as one of the others.
  bool Is64Bit = Triple(M.getTargetTriple()).isArch64Bit();
  ModuleUpdaterHelper::addSymbolInfo(&M, Global, LocationField::IsPlaced | (Is64Bit ? 0x8 : 0x18),
                                     makeIntegerIdWord(Semantic::ViewId), 1, LGT_UNIFORM);
  return Global;
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

void bindViewIndexInputSlot(ModuleUpdaterHelper &Updater, uint32_t Slot) {
  Module &M = *Updater.getModule();
  // May be null, but then findSymbol below finds nothing either, and the function returns before
  // the list is used.
  NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsInput);
  GlobalVariable *Input = findSymbol(M, ModuleName::SymbolsInput, Semantic::ViewId);
  if (!Input)
    return;
  // Declared outside the loop because the loads at the end are lowered with the record that the
  // loop leaves here.
  ZGPUSymbolInfo Info;
  for (MDNode *Node : List->operands()) {
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var != Input)
      continue;
    // Starts from an empty record so that nothing of the old place survives. Only the descriptor
    // set and the binding are carried over.
    ZGPUSymbolInfo New;
    New.Var = Input;
    New.Category = LGT_INTERPOLATED_VARYING;
    New.ElementCount = 1;
    New.LocationWord = LocationField::makeFlatInput(Slot);
    New.IdWord = makeIntegerIdWord(Semantic::ViewId);
    New.DescriptorSet = Info.DescriptorSet;
    New.Binding = Info.Binding;
    Info = New;
    Updater.replaceSymbolInfoNode(Node, New);
    // The list was changed while it is being walked, so the loop has to end here.
    break;
  }

  // Loads don't mention the variable itself; the address space of its pointer is what identifies
  // them.
  unsigned Space = ModuleUpdaterHelper::getPointerTo(*Input)->getType()->getPointerAddressSpace();
  SmallVector<LoadInst *, 4> Loads;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (auto *Load = dyn_cast<LoadInst>(&I); Load && Load->getPointerAddressSpace() == Space)
        Loads.push_back(Load);
  // Emptied first so that the erasing at the end concerns only what the lowering of these loads
  // leaves behind.
  Updater.clearDeadInstructions();
  for (LoadInst *Load : Loads)
    Updater.lowerInputLoad(Load, Info, false);
  Updater.eraseDeadInstructions();
}

// Turns each pair of a register read and its interpolation into one load of the primitive's
// attribute at Offset. Input stays in the module, as the new calls refer to it.
void replaceGetRegInterpolation(ModuleUpdaterHelper &Updater, GlobalVariable &Input,
                                uint32_t Offset) {
  // Collected first, since erasing a read changes the list of users of Input.
  SmallVector<CallInst *, 8> Reads;
  for (User *U : Input.users())
    if (Intrinsic::isRegisterRead(getIntrinsicID(U)))
      Reads.push_back(cast<CallInst>(U));
  for (CallInst *Read : Reads) {
    for (User *U : make_early_inc_range(Read->users())) {
      // The read is erased below, which is possible only if no other kind of user is left.
      assert(getIntrinsicID(U) == Intrinsic::zgpu_interpolate &&
             "Where else is getreg used in FS?");
      auto *Interpolation = cast<CallInst>(U);
      Type *Int32 = Type::getInt32Ty(U->getContext());
      // The new call has the type of the interpolation, and the second argument of the register
      // read is passed on as its last one.
      Interpolation->replaceAllUsesWith(
          Updater.emitIntrinsicCall(Intrinsic::zgpu_load_prim_attr, {U->getType(), Input.getType()},
                                    {&Input, ConstantInt::get(Int32, Offset),
                                     ConstantInt::get(Int32, 0), Read->getArgOperand(1)},
                                    "", Interpolation));
      Interpolation->eraseFromParent();
    }
    Read->eraseFromParent();
  }
}

// Makes reads of the input give zero and then removes the variable. Without a variable of this
// name nothing happens.
void removeUnwrittenBuiltinInput(ModuleUpdaterHelper &Updater, StringRef Name) {
  GlobalVariable *Input = Updater.getModule()->getNamedGlobal(Name);
  if (!Input)
    return;
  SmallVector<CallInst *, 8> Reads;
  for (User *U : Input->users())
    if (auto *Read = dyn_cast<CallInst>(U))
      Reads.push_back(Read);
  for (CallInst *Read : Reads) {
    // Interpolations go first: if the read became zero before them, they would remain as calls on
    // a constant. The iterator steps ahead because the user is erased.
    for (User *U : make_early_inc_range(Read->users()))
      if (unsigned ID = getIntrinsicID(U);
          ID == Intrinsic::zgpu_interpolate || ID == Intrinsic::zgpu_ldlv) {
        U->replaceAllUsesWith(Constant::getNullValue(U->getType()));
        cast<CallInst>(U)->eraseFromParent();
      }
    // Users of the raw register value, if there are any, get zero as well.
    Read->replaceAllUsesWith(Constant::getNullValue(Read->getType()));
    Read->eraseFromParent();
  }
  // Must come last, when the calls that referred to the variable are gone.
  eraseGlobal(Input);
}

void addDummySampleMaskInput(ModuleUpdaterHelper &Updater) {
  Module &M = *Updater.getModule();
  // A shader that has a sample mask input of its own is left unchanged, which also makes a second
  // call do nothing once the record below exists.
  if (findSymbol(M, ModuleName::SymbolsInput, Semantic::CoverageMaskInput))
    return;
  constexpr const char *Name = "$dummySampleMaskIn";
  Type *Int32 = Type::getInt32Ty(M.getContext());
  GlobalVariable *Input = M.getNamedGlobal(Name);
  if (!Input) {
    Input = new GlobalVariable(M, Int32, false, GlobalValue::ExternalLinkage,
                               Constant::getNullValue(Int32), Name);
    Input->setAlignment(Align(4));
  }
  Updater.addSymbolInfo(&M, Input, 0, makeIntegerIdWord(Semantic::CoverageMaskInput), 1,
                        LGT_BUILTIN_INPUT);
  Instruction *Start = &*getMainEntryBlock(M)->getFirstInsertionPt();
  Value *Mask = Updater.createAddressOperand(Input, 1, Start).mValues[0];
  auto *Vector = FixedVectorType::get(Int32, 1);
  // The value is wrapped into a vector of one element to be handed to the last-use call. That call
  // gives the read a user; without one it would be dead code.
  Value *Used = Updater.createInsertElement(Constant::getNullValue(Vector), Mask, 0, "", Start);
  Updater.emitIntrinsicCall(Intrinsic::zgpu_lastuse, {Vector}, {Used}, "", Start);
}

//===----------------------------------------------------------------------===//
// Reading the framebuffer
//===----------------------------------------------------------------------===//

SmallVector<CallInst *, 4> collectFramebufferFetchSamples(Module &M) {
  // Bit 18 of the first argument marks these samples. An argument that isn't a constant can't be
  // tested and is left out, and patchFramebufferFetchSample relies on that when it casts it.
  constexpr uint64_t IsFramebufferFetch = 1 << 18;
  SmallVector<CallInst *, 4> Samples;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (getIntrinsicID(&I) == Intrinsic::zgpu_isample)
        if (auto *Attributes = dyn_cast<ConstantInt>(cast<CallInst>(I).getArgOperand(0));
            Attributes && (Attributes->getZExtValue() & IsFramebufferFetch))
          Samples.push_back(cast<CallInst>(&I));
  return Samples;
}

/// Adds a layer to the coordinates of a sample, as the third one.
static void patchFramebufferFetchSample(ModuleUpdaterHelper &Updater, CallInst *Sample,
                                        Value *Layer) {
  constexpr uint64_t HasLayer = 0x400;
  constexpr unsigned Coordinates = 5;
  SmallVector<Value *, 7> Arguments(Sample->args());
  IRBuilder<> Builder(Sample);
  Value *Old = Arguments[Coordinates];
  unsigned Count = getVectorLength(Old->getType());
  Value *New = UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), Count + 1));
  // The first two coordinates keep their places and later ones move up by one: (x, y) becomes (x,
  // y, layer), and (x, y, s) becomes (x, y, layer, s). Old needs at least two elements, and Layer
  // must be a 32-bit integer.
  for (unsigned I = 0; I != Count; ++I)
    New = Builder.CreateInsertElement(New, Builder.CreateExtractElement(Old, I), I < 2 ? I : I + 1);
  Arguments[Coordinates] = Builder.CreateInsertElement(New, Layer, 2);
  Arguments[0] = Builder.getInt32(cast<ConstantInt>(Arguments[0])->getZExtValue() | HasLayer);
  // The coordinates have another type now, and the intrinsic is overloaded on it, so the old call
  // can't just be given new arguments.
  CallInst *Layered =
      Updater.emitIntrinsicCall(Intrinsic::zgpu_isample,
                                {Sample->getType(), Arguments[3]->getType(),
                                 Arguments[Coordinates]->getType(), Arguments[6]->getType()},
                                Arguments, "", Sample);
  Layered->copyMetadata(*Sample);
  Layered->takeName(Sample);
  Sample->replaceAllUsesWith(Layered);
  Sample->eraseFromParent();
  if (auto *I = dyn_cast<Instruction>(Old); I && I->use_empty())
    I->eraseFromParent();
}

void patchFramebufferFetchWithViewId(ModuleUpdaterHelper &Updater, ArrayRef<CallInst *> Samples) {
  // Loaded once at the start of main and shared by the samples. This happens even if Samples is
  // empty, so callers should ask first whether there are any.
  LoadInst *View = Updater.hoistViewIdLoad();
  for (CallInst *Sample : Samples)
    patchFramebufferFetchSample(Updater, Sample, View);
}

bool writesLayerOutput(const Module &M) {
  // Decided by the symbol record; whether a store to the output is ever reached plays no part.
  return findSymbol(M, ModuleName::SymbolsOutput, Semantic::Layer);
}

/// Moves I and what it needs before Point, which itself may be among them.
static void hoistWithOperands(Instruction *I, Instruction *&Point) {
  for (Value *Operand : I->operands())
    if (auto *Needed = dyn_cast<Instruction>(Operand);
        Needed && (Needed->getParent() != Point->getParent() || !Needed->comesBefore(Point)))
      hoistWithOperands(Needed, Point);
  if (I == Point)
    Point = I->getNextNode();
  else
    I->moveBefore(Point);
}

/// The value of gl_Layer at the start of `main`, whether the shader reads it or not.
static Value *readLayer(ModuleUpdaterHelper &Updater) {
  Module &M = *Updater.getModule();
  Instruction *Start = getStartOfMain(M);
  Type *Int32 = Type::getInt32Ty(M.getContext());
  GlobalVariable *Layer = M.getNamedGlobal("gl_Layer");
  // A shader without the input gets one as a flat varying with its own record, so that the stage
  // before can be linked to it.
  if (!Layer) {
    Layer = new GlobalVariable(M, Int32, false, GlobalValue::ExternalLinkage, nullptr, "gl_Layer");
    Layer->setAlignment(Align(4));
    Updater.addSymbolInfo(&M, Layer,
                          LocationField::Flat | uint64_t(EvqLayerIn) << LocationField::Qualifier,
                          makeIntegerIdWord(Semantic::User), 1, LGT_INTERPOLATED_VARYING, 0, 0, 1);
  }
  // If the shader already interpolates the input, that result is reused: it is hoisted together
  // with what it needs, and the first one found is enough.
  for (User *Read : Layer->users())
    for (User *U : Read->users())
      if (unsigned ID = getIntrinsicID(U);
          ID == Intrinsic::zgpu_interpolate || ID == Intrinsic::zgpu_ldlv) {
        auto *Number = cast<Instruction>(U);
        hoistWithOperands(Number, Start);
        // Start may have moved during the hoisting, so the builder is made only now and inserts
        // behind Number.
        IRBuilder<> Builder(Start);
        // The result may have a floating-point type while its bits are an integer, so it is
        // reinterpreted and not converted. Of a vector the first element counts.
        if (!Number->getType()->isVectorTy())
          return Builder.CreateBitCast(Number, Int32);
        return Builder.CreateBitCast(Builder.CreateExtractElement(Number, uint64_t(0)), Int32);
      }
  // Reached when the input is new or has no interpolation among its reads.
  return Updater.getBuilder(Start).CreateLoad(Int32, ModuleUpdaterHelper::getPointerTo(*Layer));
}

void patchFramebufferFetchWithLayer(ModuleUpdaterHelper &Updater, ArrayRef<CallInst *> Samples) {
  // One value for all samples, read before the first of them is replaced.
  Value *Layer = readLayer(Updater);
  for (CallInst *Sample : Samples)
    patchFramebufferFetchSample(Updater, Sample, Layer);
}

} // namespace zcc
