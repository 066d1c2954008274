//===- ModuleUpdaterHelper.cpp - Variables of a stage's module --------------===//
//
// How the updater is bound to a module, and how the variables behind symbols are made,
// found and erased.
//
//===----------------------------------------------------------------------===//

#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using zgpu::ZGPUNamedPointer;
namespace LocationField = zgpu::LocationField;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

/// The first number that isn't a named address space any more.
constexpr unsigned NAMED_ADDR_SPACE = zgpu::NamedAddressSpaceBit;

BasicBlock *getReturnBlock(Function &F) {
  for (BasicBlock &Block : F)
    if (isa<ReturnInst>(Block.getTerminator()))
      return &Block;
  assert(false && "the shader doesn't return");
  return nullptr;
}

BasicBlock *getMainEntryBlock(Module &M) {
  Function *func = M.getFunction(ModuleName::Main);
  assert(func && !func->empty() && "main function is expected");
  return &func->getEntryBlock();
}

//===----------------------------------------------------------------------===//
// Binding
//===----------------------------------------------------------------------===//

GlobalVariable *getAccessedBase(const Instruction &I, const NamedMDNode *Bases) {
  const Value *Pointer = getLoadStorePointerOperand(&I);
  return Bases && Pointer && ZGPUNamedPointer::IsNamedPointer(Pointer)
             ? ZGPUNamedPointer::getAddrSpaceBase(Pointer->getType(), Bases)
             : nullptr;
}

/// Tessellation levels can only be kept in registers when each access says which level it means.
static bool accessesTessLevelsAtConstants(const Module &M) {
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  const NamedMDNode *Io = M.getNamedMetadata(ModuleName::TcsIo);
  if (!Bases || !Io)
    return true;
  enum { OuterLevel = 8, InnerLevel = 9 };
  SmallPtrSet<const GlobalVariable *, 2> Levels;
  for (const MDNode *Node : Io->operands()) {
    uint32_t Kind = 0;
    zgpu::readMetaWords(zgpu::getConstantOperand(Node, 1), Kind);
    if (Kind == OuterLevel || Kind == InnerLevel)
      Levels.insert(dyn_cast_or_null<GlobalVariable>(zgpu::getConstantOperand(Node, 0)));
  }
  for (const Function &F : M)
    for (const Instruction &I : instructions(F)) {
      const GlobalVariable *Base = getAccessedBase(I, Bases);
      if (!Base || !Levels.contains(Base))
        continue;
      const Value *Pointer = getLoadStorePointerOperand(&I);
      auto *Cast = dyn_cast<IntToPtrInst>(Pointer);
      if (!isa<Constant>(Pointer) && !(Cast && isa<ConstantInt>(Cast->getOperand(0))))
        return false;
    }
  return true;
}

void ModuleUpdaterHelper::initialize(Module *M, CompileData *CompileData, uint32_t Stage,
                                     uint32_t Kind, bool Vulkan) {
  mLLVMModule = M;
  Data = CompileData;
  StageNumber = Stage;
  StageKind = Kind;
  IsVulkan = Vulkan;
  LinkLevelFlag = false;
  CurrentBlock = nullptr;
  BaryCoordinates = {};
  mViewIEDGV = nullptr;
  mLoadInstOfViewID = nullptr;
  SplitSymbols.clear();
  TypesInMemory.clear();

  if (const NamedMDNode *Sizes = M->getNamedMetadata(ModuleName::BindlessDescriptorSize);
      Sizes && Sizes->getNumOperands()) {
    auto Size = [&](unsigned I) {
      return zgpu::getIntOperand(Sizes->getOperand(0), I).value_or(0);
    };
    mSamplerDescSize = Size(0);
    mTextureDescSize = Size(1);
    mUAVDescSize = Size(3);
    assert(mUAVDescSize && "uavDescSize is zero!");
    assert(mTextureDescSize && "textureDescSize is zero!");
    assert(mSamplerDescSize && "samplerDescSize is zero!");
  }
  Main = M->getFunction(ModuleName::Main);
  if (Main && Main->isDeclaration())
    Main = nullptr;
  ConstantTcsIoAddresses = Stage != Stage::TessControl || accessesTessLevelsAtConstants(*M);
}

//===----------------------------------------------------------------------===//
// Making variables
//===----------------------------------------------------------------------===//

NamedMDNode *ModuleUpdaterHelper::getNamedAddressSpaceList(Module &M) {
  return M.getOrInsertNamedMetadata(ModuleName::NamedAddrspaceBases);
}

static void appendGlobal(NamedMDNode *List, GlobalVariable *Global) {
  List->addOperand(MDNode::get(Global->getContext(), ConstantAsMetadata::get(Global)));
}

unsigned ModuleUpdaterHelper::appendNamedAddressSpace(GlobalVariable *Global) {
  NamedMDNode *Bases = getNamedAddressSpaceList(*Global->getParent());
  unsigned index = Bases->getNumOperands();
  assert(index < NAMED_ADDR_SPACE && "Too many named variables defined");
  appendGlobal(Bases, Global);
  return zgpu::getNamedAddressSpace(index);
}

Constant *ModuleUpdaterHelper::getNamedPointer(Type *ValueType, unsigned AddressSpace) {
  return ConstantPointerNull::get(PointerType::get(ValueType, AddressSpace));
}

/// Does code reach variables of this category through an address space of their own?
static bool hasNamedAddressSpace(uint32_t Category, uint32_t Stage, bool NoNamedSpace) {
  switch (Category) {
  case zgpu::LGT_UNIFORM:
  case zgpu::LGT_UNIFORM_BLOCK:
  case zgpu::LGT_STORAGE_BUFFER:
  case zgpu::LGT_SHARED:
  case zgpu::LGT_RAY_PAYLOAD:
  case zgpu::LGT_INCOMING_RAY_PAYLOAD:
  case zgpu::LGT_HIT_ATTRIBUTE:
  case zgpu::LGT_CALLABLE_DATA:
  case zgpu::LGT_INCOMING_CALLABLE_DATA:
  case zgpu::LGT_SHADER_RECORD_BUFFER:
  case zgpu::LGT_ACCELERATION_STRUCTURE:
    return true;
  case zgpu::LGT_ATTRIBUTE:
  case zgpu::LGT_BUILTIN_INPUT:
    return !NoNamedSpace && Stage >= Stage::TessControl && Stage <= Stage::Geometry;
  case zgpu::LGT_VARYING:
  case zgpu::LGT_BUILTIN_OUTPUT:
    return !NoNamedSpace && Stage == Stage::TessControl;
  default:
    return false;
  }
}

Constant *ModuleUpdaterHelper::getPointerTo(GlobalVariable &Global) {
  const NamedMDNode *Bases = getNamedAddressSpaceList(*Global.getParent());
  unsigned Space = 0;
  for (unsigned I = 0, E = Bases->getNumOperands(); I != E && !Space; ++I)
    if (const MDNode *Node = Bases->getOperand(I); zgpu::getListedVariable(Node) == &Global)
      Space = zgpu::getNamedAddressSpace(I);
  if (!Space)
    Space = appendNamedAddressSpace(&Global);
  return getNamedPointer(Global.getValueType(), Space);
}

GlobalVariable *ModuleUpdaterHelper::getOrInsertSymbolGlobal(Module *M, uint32_t Stage,
                                                             StringRef Name, bool SmallAlignment,
                                                             Type *Type, uint32_t Category,
                                                             Constant *Initializer,
                                                             bool NoNamedSpace) {
  if (GlobalVariable *Existing = M->getGlobalVariable(Name))
    return Existing;
  assert(!M->getNamedValue(Name) && "Redefined global variable with different type?");

  unsigned AddressSpace = zgpu::AddressSpace::Private;
  bool IsNamed = hasNamedAddressSpace(Category, Stage, NoNamedSpace);
  bool IsZeroed = Category == zgpu::LGT_SHARED && Initializer && Initializer->isNullValue();
  if (IsNamed) {
    unsigned addrSpace = getNamedAddressSpaceList(*M)->getNumOperands();
    assert(addrSpace < NAMED_ADDR_SPACE && "Too many uniforms defined?");
    AddressSpace = zgpu::getNamedAddressSpace(addrSpace);
    if (!Initializer && Category != zgpu::LGT_ACCELERATION_STRUCTURE)
      Initializer = Constant::getNullValue(Type);
  }
  auto *Global = new GlobalVariable(*M, Type, false, GlobalValue::ExternalLinkage, Initializer,
                                    Name, nullptr, GlobalValue::NotThreadLocal, AddressSpace);
  Global->setAlignment(Align(SmallAlignment ? 4 : 16));
  if (IsNamed)
    appendNamedAddressSpace(Global);
  if (IsZeroed)
    appendGlobal(M->getOrInsertNamedMetadata(ModuleName::ZeroiinitializedSymbol), Global);
  return Global;
}

GlobalVariable *ModuleUpdaterHelper::getOrCreateSystemValueInput(StringRef Name, uint32_t Category,
                                                                 uint32_t Semantic,
                                                                 uint32_t Location, bool IsInteger,
                                                                 bool NoNamedSpace) {
  if (GlobalVariable *Existing = mLLVMModule->getGlobalVariable(Name))
    return Existing;
  Type *T = IsInteger ? Type::getInt32Ty(getContext()) : Type::getFloatTy(getContext());
  GlobalVariable *Global = getOrInsertSymbolGlobal(mLLVMModule, StageNumber, Name, true, T,
                                                   Category, nullptr, NoNamedSpace);
  uint32_t TypeWord = zgpu::makeSymbolIdWord(Semantic, 1, IsInteger);
  addSymbolRecord(Global, Category, 1,
                  LocationField::withLocation(LocationField::SystemSlot, Location), TypeWord);
  return Global;
}

/// An input that no address space belongs to, since `main` reads its register.
static GlobalVariable *createFixedInput(ModuleUpdaterHelper &Updater, StringRef Name,
                                        uint32_t Location, uint32_t Semantic) {
  Type *Int32 = Type::getInt32Ty(Updater.getContext());
  GlobalVariable *Global =
      Updater.getOrInsertSymbolGlobal(Updater.getModule(), Updater.getStage(), Name, true, Int32,
                                      zgpu::LGT_BUILTIN_INPUT, UndefValue::get(Int32), true);
  Updater.addSymbolRecord(Global, zgpu::LGT_BUILTIN_INPUT, 1, LocationField::SystemSlot | Location,
                          zgpu::makeIntegerIdWord(Semantic));
  return Global;
}

GlobalVariable *ModuleUpdaterHelper::getOrCreatePrimitiveIdInput() {
  if (GlobalVariable *Existing = mLLVMModule->getGlobalVariable("gl_PrimitiveID"))
    return Existing;
  GlobalVariable *Global =
      createFixedInput(*this, "gl_PrimitiveID", 2, zgpu::Semantic::PrimitiveId);
  GlobalVariable *metaGV = findDXMetaInfo(*mLLVMModule);
  assert(metaGV && "metaGV is Null");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  Info.flags |= zgpu::StageFlag::NeedsPrimitiveId;
  writeDXMetaInfoGlobal(*metaGV, Info);
  return Global;
}

GlobalVariable *ModuleUpdaterHelper::getOrCreateViewIdInput() {
  GlobalVariable *Existing = mLLVMModule->getGlobalVariable("gl_ViewID_OVR");
  return Existing ? Existing : createFixedInput(*this, "gl_ViewID_OVR", 3, zgpu::Semantic::ViewId);
}

void ModuleUpdaterHelper::addDummyVertexIdInput() {
  if (!zgpu::getTargetFeatures().getWorkarounds().has(zgpu::Workaround::DummyVertexIdInput) ||
      hasInputSymbols())
    return;
  Type *Int32 = Type::getInt32Ty(getContext());
  GlobalVariable *Global = getOrInsertSymbolGlobal(mLLVMModule, StageNumber, "dummyVertexID", false,
                                                   Int32, zgpu::LGT_BUILTIN_INPUT);
  addSymbolInfo(mLLVMModule, Global, uint64_t(EvqUnsupported) << zgpu::LocationField::Qualifier,
                zgpu::makeIntegerIdWord(zgpu::Semantic::VertexId), 1, zgpu::LGT_BUILTIN_INPUT);
  Instruction *Start = &*getMainEntryBlock(*mLLVMModule)->getFirstInsertionPt();
  createAddressOperand(Global, 1, Start);
}

//===----------------------------------------------------------------------===//
// Erasing variables
//===----------------------------------------------------------------------===//

static bool isRegisterSet(const Value *V, bool IsScalar) {
  unsigned ID = zgpu::getIntrinsicID(V);
  return IsScalar ? ID == zgpu::Intrinsic::zgpu_global_scalar_fset_reg ||
                        ID == zgpu::Intrinsic::zgpu_global_scalar_iset_reg
                  : ID == zgpu::Intrinsic::zgpu_global_fset_reg ||
                        ID == zgpu::Intrinsic::zgpu_global_iset_reg;
}

/// The calls that write an output. Those of a vector name it by a pointer to its first component.
static void findRegisterSetCalls(GlobalVariable *Global, SmallVectorImpl<CallInst *> &Calls) {
  bool IsScalar =
      Global->getValueType()->isFloatingPointTy() || Global->getValueType()->isIntegerTy();
  const auto *Vector = dyn_cast<FixedVectorType>(Global->getValueType());
  const bool HasOneComponent = Vector && Vector->getNumElements() == 1;
  for (User *U : Global->users()) {
    if (isRegisterSet(U, IsScalar))
      Calls.push_back(cast<CallInst>(U));
    else if (!IsScalar && !isa<GlobalValue>(U))
      for (User *Outer : U->users())
        if (isRegisterSet(Outer, HasOneComponent))
          Calls.push_back(cast<CallInst>(Outer));
  }
}

CallInst *findRegisterSetCall(GlobalVariable *Global) {
  SmallVector<CallInst *, 4> Calls;
  findRegisterSetCalls(Global, Calls);
  return Calls.empty() ? nullptr : Calls.front();
}

/// Loads and stores of the pointer and of its parts go. Left behind without a place in memory, they
/// would tell LLVM that the code is never reached.
static void eraseAccesses(Value *Pointer) {
  for (User *U : make_early_inc_range(Pointer->users())) {
    if (isa<GEPOperator>(U) || isa<BitCastOperator>(U)) {
      eraseAccesses(U);
    } else if (auto *Load = dyn_cast<LoadInst>(U)) {
      Load->replaceAllUsesWith(UndefValue::get(Load->getType()));
      Load->eraseFromParent();
    } else if (auto *Store = dyn_cast<StoreInst>(U);
               Store && Store->getPointerOperand() == Pointer) {
      Store->eraseFromParent();
    }
  }
}

/// Not with replaceAllUsesWith, which would put an undef into the records.
void eraseGlobal(GlobalVariable *Global) {
  eraseAccesses(Global);
  Global->removeDeadConstantUsers();
  Global->replaceUsesWithIf(UndefValue::get(Global->getType()), [](Use &) { return true; });
  Global->eraseFromParent();
}

bool ModuleUpdaterHelper::eraseGlobalByName(StringRef Name) {
  GlobalVariable *Global = mLLVMModule->getGlobalVariable(Name);
  CallInst *Set = Global ? findRegisterSetCall(Global) : nullptr;
  if (!Set)
    return false;
  Set->eraseFromParent();
  eraseGlobal(Global);
  return true;
}

void ModuleUpdaterHelper::collectNamedAddressSpaceUses(const StringSet<> &Names,
                                                       SmallVectorImpl<Value *> &Uses) {
  const NamedMDNode *Bases = mLLVMModule->getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases)
    return;
  SmallPtrSet<GlobalVariable *, 32> Seen;
  for (Function &F : *mLLVMModule)
    for (Instruction &I : instructions(F)) {
      GlobalVariable *Base = isa<StoreInst>(I) ? getAccessedBase(I, Bases) : nullptr;
      if (!Base || !Names.contains(Base->getName()))
        continue;
      Uses.push_back(&I);
      if (Seen.insert(Base).second)
        Uses.push_back(Base);
    }
}

void ModuleUpdaterHelper::eraseNamedAddressSpaceUses(const StringSet<> &Names) {
  // What nobody writes reads as zeros.
  if (const NamedMDNode *Bases = mLLVMModule->getNamedMetadata(ModuleName::NamedAddrspaceBases))
    for (Function &F : *mLLVMModule)
      for (Instruction &I : make_early_inc_range(instructions(F)))
        if (GlobalVariable *Base = isa<LoadInst>(I) ? getAccessedBase(I, Bases) : nullptr;
            Base && Names.contains(Base->getName())) {
          I.replaceAllUsesWith(Constant::getNullValue(I.getType()));
          I.eraseFromParent();
        }

  SmallVector<Value *, 32> Uses;
  collectNamedAddressSpaceUses(Names, Uses);
  for (Value *V : Uses) {
    if (auto *Global = dyn_cast<GlobalVariable>(V))
      eraseGlobal(Global);
    else
      cast<Instruction>(V)->eraseFromParent();
  }
}

void ModuleUpdaterHelper::eraseMeshOutputGlobals(const StringSet<> &Names) {
  SmallVector<GlobalVariable *, 16> Globals;
  for (GlobalVariable &Global : mLLVMModule->globals())
    if (Names.contains(Global.getName()) && !Global.use_empty())
      Globals.push_back(&Global);

  for (GlobalVariable *Global : Globals) {
    SmallVector<CallInst *, 8> Calls;
    findRegisterSetCalls(Global, Calls);
    for (User *U : Global->users()) {
      unsigned ID = zgpu::getIntrinsicID(U);
      if (ID == zgpu::Intrinsic::zgpu_set_mesh_attr)
        Calls.push_back(cast<CallInst>(U));
      else
        assert((!ID || is_contained(Calls, U)) && "unexpected intrinsic containing GV in MS!");
    }
    for (CallInst *Call : Calls)
      Call->eraseFromParent();
    // The shader can clear an array before it writes the elements.
    for (Function &F : *mLLVMModule)
      for (Instruction &I : make_early_inc_range(instructions(F)))
        if (auto *Store = dyn_cast<StoreInst>(&I);
            Store && getUnderlyingObject(Store->getPointerOperand(), 0) == Global)
          Store->eraseFromParent();
    eraseGlobal(Global);
  }
}

bool ModuleUpdaterHelper::isTcsOutputReadBack(StringRef Name) const {
  const NamedMDNode *List = mLLVMModule->getNamedMetadata(ModuleName::TcsOutputReadBack);
  if (!List || !List->getNumOperands())
    return false;
  return any_of(List->getOperand(0)->operands(), [&](const MDOperand &Operand) {
    auto *Global = mdconst::dyn_extract_or_null<GlobalVariable>(Operand);
    return Global && Global->getName() == Name;
  });
}

//===----------------------------------------------------------------------===//
// Numbers in lists
//===----------------------------------------------------------------------===//

void ModuleUpdaterHelper::setDXMetaInfoWord1(uint32_t Value) {
  GlobalVariable *metaGV = findDXMetaInfo(*mLLVMModule);
  assert(metaGV && "metaGV is Null");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  Info.outputBytes = Value;
  writeDXMetaInfoGlobal(*metaGV, Info);
}

bool ModuleUpdaterHelper::hasDXMetaFlag(const Module &M) {
  const GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  return readDXMetaInfoGlobal(metaGV).flags & zgpu::StageFlag::NeedsPrimitiveId;
}

bool replaceNamedMDInteger(Module &M, StringRef Name, uint32_t Value) {
  if (!M.getNamedMetadata(Name))
    return false;
  zgpu::setNamedInt(M, Name, Value);
  return true;
}

bool readNamedMDInteger(const Module &M, StringRef Name, uint32_t &Value) {
  std::optional<uint32_t> Number = zgpu::getNamedInt(M, Name);
  Value = Number.value_or(Value);
  return Number.has_value();
}

bool ModuleUpdaterHelper::readLinkErrors(const Module &M, std::string &InfoText) {
  static constexpr const char *Texts[] = {
      "Error: Geomery shader didn't specify input primtive type",
      "Error: Geomery shader didn't specify output primtive type",
      "Error: Geomery shader didn't specify maximum output vertex",
      "Error: Compute shader is linked with other shader(s)",
      "Error: Compute shader didn't specify fixed local group size",
      "Error: Compute shader work group size exceed limit",
      "Error: Compute shader declared shared variable exceed limit",
      "Error: Tessellation evaluation shader didn't specifiy primitive type",
      "Error: Atomic units exceed limit",
      "Error: Tessellation control shader specify invalid out vertices number"};
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::GlslLinkError);
  if (!List)
    return false;
  assert(List->getNumOperands() && "invalid link error code detected. node is NULL");
  const MDNode *Codes = List->getOperand(0);
  for (unsigned I = 0; I != Codes->getNumOperands(); ++I) {
    std::optional<uint32_t> Code = zgpu::getIntOperand(Codes, I);
    assert(Code && "Invalid Metadata for link error");
    InfoText += *Code < std::size(Texts) ? Texts[*Code] : "Unknown Description";
    InfoText += "\n";
  }
  return true;
}

} // namespace zcc
