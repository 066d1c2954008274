//===- ApiPatchers.cpp - What the driver knows better than the shader -----===//
//
// Some inputs aren't what the hardware delivers: the number of a vertex lacks the first
// vertex of the draw, the place in a patch its third coordinate, and the tile's size comes
// from the driver. In Vulkan the driver can also ask for a blend equation that the hardware
// doesn't have; then the shader blends what it writes with what it reads from the
// framebuffer.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolLookups.h"
#include "Program/Passes/AdvancedBlend.h"
#include "Program/Passes/Passes.h"
#include "Request/CompileData.h"
#include "Request/StructuredOptions.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

// Replaces what a shader reads from some built-in inputs and, in ZGLPatcher, what a fragment
// shader writes as colour. runOnModule first gathers the accesses to recorded variables, then
// hands the colour stores to the virtual patchFragmentFunction and the loads to the patcher for
// their semantic id. Accesses to be patched go through accessNumbers, which may erase them, so
// from then on the reference it returns must be used. The shared Updater supplies driver
// constants, registers and new inputs; for blending, ZGLPatcher reads the destination and passes
// it to emitAdvancedBlend.
class ApiPatcher : public ModulePass {
public:
  // LLVM tells passes apart by the address of ID, so each derived class hands in its own static.
  ApiPatcher(char &ID, ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols)
      : ModulePass(ID), Updater(Updater), Symbols(Symbols) {}
  bool runOnModule(Module &M) override;

protected:
  /// A store to an output of a fragment shader that isn't a built-in.
  virtual void patchFragmentFunction(StoreInst &Store) {}

  ModuleUpdaterHelper &Updater;

private:
  void addVertexIdBase(LoadInst &Load);
  void patchTessCoord(LoadInst &Load);
  void patchTileShadingBuiltin(LoadInst &Load, uint32_t Id);
  /// Make gives a value from that of Load, which everybody else then gets.
  void replaceUses(LoadInst &Load, function_ref<Value *(IRBuilder<> &)> Make);

  StageSymbolTable &Symbols;
};

// Keeps the empty patchFragmentFunction, so it patches inputs and leaves colours alone.
class RidgePatcher : public ApiPatcher {
public:
  static char ID;
  RidgePatcher(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols)
      : ApiPatcher(ID, Updater, Symbols) {}
  StringRef getPassName() const override { return "RidgePatcher"; }
};

// Patches the same inputs and blends colour stores as well.
class ZGLPatcher : public ApiPatcher {
public:
  static char ID;
  ZGLPatcher(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols)
      : ApiPatcher(ID, Updater, Symbols) {}
  StringRef getPassName() const override { return "ZGLPatcher"; }

private:
  void patchFragmentFunction(StoreInst &Store) override;
  Value *loadInput(Type *T, uint32_t Id, StringRef Name, uint64_t Interpolation);
  Value *fetchDestination(StoreInst &Store);
};

char RidgePatcher::ID, ZGLPatcher::ID;

} // namespace

/// LLVM loads and stores other numbers with the same bits where the shader only moves these. The
/// new access in place of this one has the variable's own kind.
template <typename LoadOrStore> static LoadOrStore &accessNumbers(LoadOrStore &Access) {
  const NamedMDNode *Bases = Access.getModule()->getNamedMetadata(ModuleName::NamedAddrspaceBases);
  // Given is what the access moves, Number what the variable holds. A float variable that is read
  // as i32 gets a load of float here, with a cast back to i32 for the old users.
  Type *Given = getLoadStoreType(&Access), *Number = getAccessedBase(Access, Bases)->getValueType();
  while (Number->isArrayTy())
    Number = Number->getArrayElementType();
  Number = Number->getScalarType();
  // With equal kinds there is nothing to do, and kinds of different size can't be cast bit for
  // bit; both keep their access.
  if (Number == Given->getScalarType() ||
      Number->getPrimitiveSizeInBits() != Given->getScalarSizeInBits())
    return Access;
  Type *Own = Given->getWithNewType(Number);
  IRBuilder<> Builder(&Access);
  Value *Address = Builder.CreateBitCast(Access.getPointerOperand(),
                                         Own->getPointerTo(Access.getPointerAddressSpace()));
  Instruction *New;
  if (isa<LoadInst>(Access)) {
    New = Builder.CreateLoad(Own, Address);
    // The old users now hang on this cast, which itself uses the new load. A patch that replaces
    // the uses of that load thus reaches them all.
    Access.replaceAllUsesWith(Builder.CreateBitCast(New, Given));
  } else {
    New = Builder.CreateStore(Builder.CreateBitCast(Access.getOperand(0), Own), Address);
  }
  New->copyMetadata(Access);
  Access.eraseFromParent();
  return *cast<LoadOrStore>(New);
}

bool ApiPatcher::runOnModule(Module &M) {
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases)
    return false;
  SymbolInfoMap Infos = buildSymbolInfoMap(M);
  // Both lists are complete before the first patch, because patches insert and erase instructions,
  // which would disturb the walk.
  SmallVector<std::pair<LoadInst *, uint32_t>, 16> Inputs;
  SmallVector<StoreInst *, 8> Colors;
  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      auto Info = Infos.find(getAccessedBase(I, Bases));
      if (Info == Infos.end())
        continue;
      // Loads are listed whatever their id; the switch below skips those it doesn't know.
      if (auto *Load = dyn_cast<LoadInst>(&I))
        Inputs.emplace_back(Load, Info->second.getId());
      else if (Updater.getStage() == Stage::Fragment && !Info->second.getId())
        Colors.push_back(cast<StoreInst>(&I));
    }

  for (StoreInst *Store : Colors)
    patchFragmentFunction(*Store);
  for (auto [Load, Id] : Inputs)
    switch (Id) {
    case Semantic::VertexId:
      addVertexIdBase(accessNumbers(*Load));
      break;
    case Semantic::DomainLocation:
      patchTessCoord(accessNumbers(*Load));
      break;
    case Semantic::TileOffset:
    case Semantic::TileSize:
    case Semantic::TileApronSize:
      patchTileShadingBuiltin(accessNumbers(*Load), Id);
      break;
    }
  return true;
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

void ApiPatcher::replaceUses(LoadInst &Load, function_ref<Value *(IRBuilder<> &)> Make) {
  // The uses are gathered before Make runs, since the new value is itself computed from Load.
  // Replacing all uses afterwards would make it its own operand.
  SmallVector<Use *, 8> Uses;
  for (Use &U : Load.uses())
    Uses.push_back(&U);
  // Right behind the load, so the new value is there before the old users in that block need it.
  IRBuilder<> Builder(Load.getNextNode());
  Value *New = Make(Builder);
  for (Use *U : Uses)
    U->set(New);
}

void ApiPatcher::addVertexIdBase(LoadInst &Load) {
  // With this feature the number needs no correction.
  if (getTargetFeatureFlag(ChipFlag::SupportOffsetVertexIDInVFD))
    return;
  replaceUses(Load, [&](IRBuilder<> &Builder) {
    Value *Base = Updater.loadNamedConstant(NamedConstant::GLBaseVertex, &*Builder.GetInsertPoint(),
                                            Symbols, DriverType::GL_INT);
    // In a draw that starts at vertex 100, a delivered 2 becomes 102.
    return Builder.CreateAdd(Base, &Load);
  });
}

/// Barycentric coordinates of a triangle sum up to 1; in other patches there are only two.
void ApiPatcher::patchTessCoord(LoadInst &Load) {
  constexpr uint32_t Triangles = 2;
  uint32_t Words[7] = {};
  const Module &M = *Load.getModule();
  assert(M.getNamedGlobal(ModuleName::DSMetaInfo) && "the shader has no record of its domain");
  // If the record has no initializer, the words stay 0, which isn't Triangles, and the third
  // coordinate becomes 0.
  if (const Constant *Record = getGlobalInitializer(M, ModuleName::DSMetaInfo))
    readMetaWords(Record, Words);
  // A load of fewer than three components doesn't ask for the third one.
  if (getVectorLength(Load.getType()) < 3)
    return;
  replaceUses(Load, [&](IRBuilder<> &Builder) -> Value * {
    Type *Element = Load.getType()->getScalarType();
    Value *Z = ConstantFP::get(Element, 0);
    if (Words[1] == Triangles) {
      auto Get = [&](uint64_t I) { return Builder.CreateExtractElement(&Load, I); };
      // Coordinates 0.2 and 0.3 give 1 - 0.3 - 0.2 = 0.5.
      Value *Rest = Builder.CreateFSub(ConstantFP::get(Element, 1), Get(1));
      Z = Builder.CreateFSub(Rest, Get(0), "reg_gl_TessCoord_2");
    }
    return Builder.CreateInsertElement(&Load, Z, 2);
  });
}

/// From registers that the driver fills, or else from its constants.
void ApiPatcher::patchTileShadingBuiltin(LoadInst &Load, uint32_t Id) {
  constexpr uint32_t FirstBuffer = 53;
  IRBuilder<> Builder(&Load);
  Value *New = nullptr;
  // TileOffset belongs to buffer 53, and the other two follow by the distance of their ids from
  // it. The ids and the buffers must therefore keep the same order.
  if (std::optional<HardwareBufferRecord> Buffer =
          findHardwareBuffer(*Updater.getCompileData(), Id - Semantic::TileOffset + FirstBuffer)) {
    assert(Buffer->bufferLocation == BufferLocation::InRegisters &&
           "these buffers lie in shared constants");
    assert(Buffer->bufferSize == getVectorLength(Load.getType()) &&
           "Incorrect shared constant reg size programmed");
    // Offset and size count units of four bytes, so the limit in bytes is divided by 4.
    assert(uint64_t(Buffer->bufferOffset) + Buffer->bufferSize <=
               getChipValue(ChipValue::ZV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES) / 4 &&
           "Compilation failure as we are exceeding SC limit");
    unsigned ID = Load.getType()->getScalarType()->isFloatTy() ? Intrinsic::zgpu_fget_sc_reg
                                                               : Intrinsic::zgpu_iget_sc_reg;
    Type *Pointer = Builder.getInt32Ty()->getPointerTo();
    New = Updater.emitIntrinsicCall(ID, {Load.getType(), Pointer},
                                    {Constant::getNullValue(Pointer),
                                     Builder.getInt32(Buffer->bufferOffset),
                                     Builder.getInt32(Buffer->bufferSize)},
                                    "", &Load);
  } else {
    // The named constants are found by the same distance, so they too must stay in the order of
    // the ids. The size has three components, the others two.
    New = Updater.loadNamedConstant(Id - Semantic::TileOffset + NamedConstant::TileOffset, &Load,
                                    Symbols,
                                    Id == Semantic::TileSize ? DriverType::GL_UNSIGNED_INT_VEC3
                                                             : DriverType::GL_UNSIGNED_INT_VEC2);
  }
  // Unlike in replaceUses, the new value doesn't depend on the load, which can go.
  Load.replaceAllUsesWith(New);
  Load.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Blending
//===----------------------------------------------------------------------===//

/// A built-in input, which the shader itself may read or not.
Value *ZGLPatcher::loadInput(Type *T, uint32_t Id, StringRef Name, uint64_t Interpolation) {
  constexpr uint64_t BuiltInLocation = uint64_t(EvqUnsupported) << LocationField::Qualifier;
  Module *M = Updater.getModule();
  const NamedMDNode *Inputs = M->getNamedMetadata(ModuleName::SymbolsInput);
  // A variable that the shader already has for this id is used again; otherwise one is made and
  // recorded under Name.
  GlobalVariable *Input = Inputs ? findSymbolGlobalById(Inputs, Id) : nullptr;
  unsigned Count = getVectorLength(T);
  if (!Input) {
    Input = Updater.getOrInsertSymbolGlobal(M, Updater.getStage(), Name, !T->isVectorTy(), T,
                                            LGT_BUILTIN_INPUT, nullptr, true);
    Type *Element = T->getScalarType();
    Updater.addSymbolInfo(M, Input, BuiltInLocation | Interpolation << LocationField::Interpolation,
                          makeSymbolIdWord(Id, Count, Element->isIntegerTy(),
                                           ModuleUpdaterHelper::isHalfPrecisionType(Element)),
                          Count, LGT_BUILTIN_INPUT);
  }
  // At the start of the main entry block the value comes before any colour store in that function.
  Instruction *Start = &*getMainEntryBlock(*M)->getFirstInsertionPt();
  return Updater.getBuilder(Start).CreateLoad(T, ModuleUpdaterHelper::getPointerTo(*Input));
}

/// The colour that the pixel has now.
Value *ZGLPatcher::fetchDestination(StoreInst &Store) {
  constexpr double PixelsPerUnit = 0.0625;
  const CompileData &Data = *Updater.getCompileData();
  IRBuilder<> Builder(&Store);
  Type *Int32 = Builder.getInt32Ty();
  Value *Position = loadInput(FixedVectorType::get(Builder.getFloatTy(), 4), Semantic::Position,
                              "$unpatchedFragCoord", 4);
  SmallVector<Value *, 3> Coordinates;
  for (uint64_t I = 0; I != 2; ++I) {
    // The bits of this position are an integer that counts sixteenths of a pixel, hence a cast of
    // bits before the conversion. 168 units become 10.5, and the conversion back to an integer
    // cuts that to column or row 10.
    Value *Units = Builder.CreateBitCast(Builder.CreateExtractElement(Position, I), Int32);
    Value *Pixels = Builder.CreateFMul(Builder.CreateSIToFP(Units, Builder.getFloatTy()),
                                       ConstantFP::get(Builder.getFloatTy(), PixelsPerUnit));
    Coordinates.push_back(Builder.CreateFPToSI(Pixels, Int32));
  }
  // The third coordinate makes emitFramebufferRead ask for a single sample. The number comes in 16
  // bits and is widened to match the others.
  if (Data.EnableSampleShading)
    Coordinates.push_back(Builder.CreateZExt(
        loadInput(Builder.getInt16Ty(), Semantic::SampleId, "$sampleIndex", 0), Int32));
  // Turns the offset of the descriptor into its index: at twice the size of a descriptor, it is 2.
  // Both halves of the pair get this index.
  Value *Descriptor = Builder.getInt32(Data.ABTexDescriptorOffset / Updater.mTextureDescSize);
  Type *Pair = FixedVectorType::get(Int32, 2);
  Value *Slots = Updater.emitIntrinsicCall(Intrinsic::zgpu_icreate_map2, {Pair, Int32},
                                           {Descriptor, Descriptor}, "", &Store);
  return emitFramebufferRead(Builder, Coordinates, Data.ABTexDescriptorBase, Slots);
}

void ZGLPatcher::patchFragmentFunction(StoreInst &Found) {
  const CompileData &Data = *Updater.getCompileData();
  // Opcode 0 asks for no blending, and numbers past the last equation must not reach Blender::mix.
  // Libraries are left alone unless they belong to a graphics pipeline.
  if (!Data.ABOpcode || Data.ABOpcode > uint32_t(BlendEquation::HslLuminosity) ||
      (Data.ClientID == RequestKind::ZGLCCreateLib && !Data.IsGraphicsPipelineLibrary))
    return;
  // Comes before the check of the type: a colour that was moved as four integers of 32 bits shows
  // its floats only now. Found may be gone afterwards.
  StoreInst &Store = accessNumbers(Found);
  Value *Color = Store.getValueOperand();
  if (getVectorLength(Color->getType()) != 4 || !Color->getType()->isFPOrFPVectorTy())
    return;
  Value *Destination = fetchDestination(Store);
  IRBuilder<> Builder(&Store);
  // Only the stored value changes; the store keeps its address and its place, behind all that was
  // emitted before it.
  Store.setOperand(0, emitAdvancedBlend(Builder, Color, Destination, BlendEquation(Data.ABOpcode)));
}

// The pass keeps references to Updater and Symbols, so both must outlive it.
ModulePass *createRidgePatcherPass(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols) {
  return new RidgePatcher(Updater, Symbols);
}

ModulePass *createZGLPatcherPass(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols) {
  return new ZGLPatcher(Updater, Symbols);
}

} // namespace zcc
