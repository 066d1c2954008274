//===- Symbols.cpp - Registers of the shader's interface ------------------===//
//
// Inputs, outputs and constants are globals in the IR, and a record in the module
// says what each one is. A symbol gets a group of registers of the file that its
// category asks for. Symbols with a fixed place are bound to it by a hint. The target
// machine's table tells later passes which symbol a register belongs to.
//
// The IR reads and writes these registers by calls, so a read mostly needs no
// instruction: its value simply has the symbol's register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "Foundation/Semantics.h"

using namespace llvm;

namespace zgpu {

static constexpr uint64_t categories(std::initializer_list<unsigned> List) {
  uint64_t Set = 0;
  for (unsigned Category : List)
    Set |= 1ull << Category;
  return Set;
}
static bool contains(uint64_t Set, unsigned Category) {
  return Category < 64 && Set >> Category & 1;
}

/// Their registers belong to other parts of the compiler.
static constexpr uint64_t ReservedCategories = categories({9, 10, 11, 12, 14, 15, 16, 19, 27, 36});
/// Their registers hold a value when the shader starts.
static constexpr uint64_t LiveCategories = categories({0, 1, 2, 4, 7, 8, 22});
/// Nothing keeps their registers alive.
static constexpr uint64_t FleetingCategories = ReservedCategories | categories({29, 37});
/// They have registers even when no instruction names them.
static constexpr uint64_t StartUpCategories =
    categories({7, 8, 9, 10, 11, 12, 16, 17, 19, 22, 28, 29, 37});

/// The category alone, as a module can have thousands of symbols.
static uint32_t readCategory(const MDNode &Node) {
  auto *Category = Node.getNumOperands() > 1
                       ? mdconst::dyn_extract_or_null<ConstantInt>(Node.getOperand(1))
                       : nullptr;
  return Category ? Category->getZExtValue() : 0;
}

SymbolEntry *ZGPUFastISel::findSymbol(const GlobalVariable *G) {
  auto Known = Symbols.find(G);
  if (Known != Symbols.end())
    return &Known->second;
  const MDNode *Node = SymbolNodes.lookup(G);
  if (!Node)
    return nullptr;
  SymbolEntry &Entry = Symbols[G];
  ZGPUSymbolInfo::readFromMDNode(Node, Entry.Info);
  return &Entry;
}

SymbolEntry &ZGPUFastISel::getSymbol(const GlobalVariable *G) {
  SymbolEntry *Known = findSymbol(G);
  return Known ? *Known : Symbols[G];
}

void initSymbolRegs(ZGPUFastISel &S, const Module &M) {
  uint64_t AtStartUp = StartUpCategories;
  if (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule)
    AtStartUp |= categories({0});
  for (StringRef Name : {ModuleName::SymbolsConst, ModuleName::SymbolsInput,
                         ModuleName::SymbolsOutput, ModuleName::PreambleConst}) {
    const NamedMDNode *List = M.getNamedMetadata(Name);
    if (!List)
      continue;
    for (unsigned I = List->getNumOperands(); I--;) {
      const MDNode *Node = List->getOperand(I);
      auto *G = getListedVariable(Node);
      if (!G)
        continue; // an optimiser has removed it
      S.SymbolNodes[G] = Node;
      const uint32_t Category = readCategory(*Node);
      if (!contains(AtStartUp, Category) || G->hasAttribute("zgpu.system.value"))
        continue;
      // The literals of all functions share the constant registers, and the first function places
      // them.
      ZGPUSymbolRegInfo Placed;
      if (Category != LGT_LITERAL || !S.ZTM.Symbols.getSymbolRegByValue(G, Placed))
        S.getRegForValue(G);
    }
  }
}

Register getSymbolValueReg(ZGPUFastISel &S, const GlobalVariable *G, Register AssignReg) {
  SymbolEntry *Known = S.findSymbol(G);
  if (!Known || Known->Info.Var != G)
    return Register();
  SymbolEntry &Entry = *Known;
  if (Entry.AllocReg && Entry.AllocReg->VirtualReg)
    return Entry.AllocReg->VirtualReg;

  Register First = createSymbolRegs(S, G, Entry.Info, Entry.AllocReg, MVT(), AssignReg);
  if (!First)
    return First;
  S.UpdateValueMap(G, First, 1);
  if ((Entry.AllocReg->Flags & AllocRegInfo::Read) &&
      !contains(FleetingCategories, Entry.Info.Category))
    S.SymbolRegRecords.push_back(Entry.AllocReg);
  return First;
}

Register getOrCreateSymbolReg(ZGPUFastISel &S, const GlobalVariable *G, unsigned NumRegs) {
  SymbolEntry &Entry = S.getSymbol(G);
  if (!Entry.AllocReg || !Entry.AllocReg->VirtualReg) {
    if (!createSymbolRegs(S, G, Entry.Info, Entry.AllocReg, MVT(), Register()))
      return Register();
    S.SymbolRegRecords.push_back(Entry.AllocReg);
  }
  S.UpdateValueMap(G, Entry.AllocReg->VirtualReg, NumRegs);
  return Entry.AllocReg->VirtualReg;
}

//===----------------------------------------------------------------------===//
// Creating the registers of a symbol
//===----------------------------------------------------------------------===//

namespace {

struct SymbolUses {
  bool Read = false;
  bool Written = false;
  bool Indexed = false;       ///< written at an index that isn't a constant
  bool WrittenAtExit = false; ///< in a block that returns
};

} // namespace

/// Looks at the calls that name V, also through casts and addresses of a first element.
static void findSymbolUses(const Value *V, SymbolUses &Uses) {
  for (const User *U : V->users()) {
    auto *GEP = dyn_cast<GEPOperator>(U);
    if (isa<BitCastOperator>(U) || (GEP && GEP->hasAllZeroIndices())) {
      findSymbolUses(U, Uses);
      continue;
    }
    switch (getIntrinsicID(U)) {
    case Intrinsic::zgpu_global_fget_reg:
    case Intrinsic::zgpu_global_iget_reg:
      Uses.Read = true;
      break;
    case Intrinsic::zgpu_global_fset_reg:
    case Intrinsic::zgpu_global_iset_reg:
    case Intrinsic::zgpu_global_scalar_fset_reg:
    case Intrinsic::zgpu_global_scalar_iset_reg:
      Uses.Written = true;
      Uses.Indexed |= !isa<ConstantInt>(cast<CallInst>(U)->getArgOperand(2));
      Uses.WrittenAtExit |= isa<ReturnInst>(cast<Instruction>(U)->getParent()->getTerminator());
      break;
    default:
      break;
    }
  }
}

/// The place of G in the class of its registers, where the module fixes it.
static Optional<unsigned> findMappingIndex(const GlobalVariable &G) {
  if (const NamedMDNode *List = G.getParent()->getNamedMetadata(ModuleName::GvMapping))
    for (const MDNode *Node : List->operands())
      if (getListedVariable(Node) == &G)
        return mdconst::extract<ConstantInt>(Node->getOperand(1))->getZExtValue();
  return None;
}

/// The type of one component: of an element, when G is an array or a vector.
static MVT getSymbolType(const GlobalVariable &G, const TargetLowering &TLI, const DataLayout &DL) {
  Type *Ty = G.getValueType();
  if (auto *Array = dyn_cast<ArrayType>(Ty))
    Ty = Array->getElementType();
  EVT VT = TLI.getValueType(DL, Ty->getScalarType(), /*AllowUnknown=*/true);
  return VT.isSimple() ? VT.getSimpleVT() : MVT(MVT::Other);
}

/// The symbol's first hardware register, 0 when it may have any. Nothing when its place isn't one.
static Optional<uint32_t> findHardwareReg(ZGPUFastISel &S, const GlobalVariable &G,
                                          const ZGPUSymbolInfo &Info,
                                          const TargetRegisterClass &RC) {
  ZGPUSymbolRegInfo Known;
  Optional<unsigned> MappingIndex = findMappingIndex(G);
  if (S.ZTM.Symbols.getSymbolRegByValue(&G, Known))
    return Known.hwReg;
  if (!Info.isPlaced() && !MappingIndex)
    return 0;
  unsigned Index = MappingIndex.getValueOr(Info.getLocation());
  uint32_t HwReg = 0;
  if (!MappingIndex && &RC == &ZGPU::FullCCRegClass)
    HwReg = ZGPU::FirstStableFull + Index;
  else if (!MappingIndex && &RC == &ZGPU::HalfCCRegClass)
    HwReg = ZGPU::FirstStableHalf + Index;
  else if (Index < RC.getNumRegs())
    HwReg = ZGPU::toStableReg(RC.getRegister(Index));
  if (!HwReg)
    return None;
  if (&RC == &ZGPU::FullCCRegClass && (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule))
    S.ZTM.Constants.recordConstRegUse(HwReg + Info.ElementCount - 1);
  return HwReg;
}

Register createSymbolRegs(ZGPUFastISel &S, const GlobalVariable *G, const ZGPUSymbolInfo &Info,
                          AllocRegInfo *&RecordSlot, MVT VT, Register PrefReg) {
  if (VT == MVT())
    VT = getSymbolType(*G, S.TLI, S.DL);
  unsigned Category = Info.Category, Count = Info.ElementCount;
  const TargetRegisterClass *RC = S.TRI.getRegClassForSymbolKind(Category, VT);
  if (!RC || !Count)
    return Register();
  if (Count > ZGPU::NUM_CONST_FULL)
    jumpToRecoveryPoint(("the symbol '" + G->getName() + "' has " + Twine(Count) +
                         " components and may have " + Twine(ZGPU::NUM_CONST_FULL))
                            .str()
                            .c_str());

  const bool Reserved = contains(ReservedCategories, Category);
  const Optional<uint32_t> Found =
      Reserved ? uint32_t(ZGPUSymbolRegInfo::NoRegister) : findHardwareReg(S, *G, Info, *RC);
  if (!Found)
    return Register();
  const uint32_t HwReg = *Found;

  Register First;
  if (PrefReg) {
    assert(S.getRegClass(PrefReg) == RC && "Register class mistmatch");
    if (ZGPURI::isMustVecHint(S.getHintType(PrefReg)) &&
        ZGPURI::VecRegHint{S.getHintWord(PrefReg)}.getNumRegs() == Count)
      First = PrefReg;
  }
  if (!First)
    First = S.createResultRegs(RC, Count, ZGPURI::RegNone);

  SymbolUses Uses;
  findSymbolUses(G, Uses);
  Register ExitRegs;
  if (Uses.WrittenAtExit && !Reserved)
    ExitRegs = S.createResultRegs(RC, Count, ZGPURI::RegNone);

  unsigned GroupType = Uses.Written ? ZGPURI::RegOpMustVec : ZGPURI::RegIpMustVec;
  if (Reserved) {
    S.clearRegAllocationHintRange(First, Count);
  } else if (HwReg) {
    for (unsigned I = 0; I != Count; ++I)
      S.setRegAllocationHint(First + I, ZGPURI::RegConst, HwReg + I);
  } else if (Count > 1) {
    // The driver puts both packed coordinates into a full register.
    const bool IsPacked =
        ZGPUSymbolRegInfo::SymbolID.get(Info.IdWord) == Semantic::PackedFragmentXY;
    for (unsigned I = 0; I != Count; ++I)
      S.setRegAllocationHint(First + I, GroupType,
                             ZGPURI::VecRegHint::get(I, Count, Count <= 4 ? Info.FirstComponent : 0,
                                                     /*Alignment=*/IsPacked));
  } else if (Uses.Written || Category == LGT_ATTRIBUTE || Category == LGT_BUILTIN_INPUT) {
    S.setRegAllocationHint(First, GroupType, ZGPURI::VecRegHint::get(0, 1, Info.FirstComponent));
  }

  AllocRegInfo *Record = S.newAllocRegInfo();
  Record->VirtualReg = First;
  Record->Global = const_cast<GlobalVariable *>(G);
  Record->DefinedComponents.resize(Count);
  if (Reserved)
    Record->Flags |= AllocRegInfo::Reserved;
  if (Uses.Read || contains(LiveCategories, Category))
    Record->Flags |= AllocRegInfo::Read;
  if (Uses.Written)
    Record->Flags |= AllocRegInfo::Written;
  if (Uses.Indexed)
    Record->Flags |= AllocRegInfo::Indexed;
  if (RC == &ZGPU::FullRCRegClass && Info.isPlaced() && Info.getLocation() == 0 &&
      (S.ShaderKindFlags & (ZGPUFastISel::ForeignVertex | ZGPUFastISel::ForeignTessellation)))
    Record->Flags |= AllocRegInfo::InRegisterZero;
  RecordSlot = Record;

  ZGPUSymbolRegInfo Symbol;
  Symbol.location = Info.LocationWord;
  Symbol.componentMask = Info.IdWord;
  Symbol.value = const_cast<GlobalVariable *>(G);
  Symbol.category = Category;
  Symbol.hwReg = HwReg;
  Symbol.numComponents = Count;
  Symbol.vreg = First;
  Symbol.extra = ExitRegs;
  if (Category == LGT_CONSTANT_BUFFER && Info.Word5 == ~0u)
    Symbol.flags |= ZGPUSymbolRegInfo::TakesNoSlot;
  if (Info.LocationWord & LocationField::IsOutside)
    Symbol.flags |= 8;
  S.ZTM.Symbols.addSymbolReg(First, Symbol);
  return First;
}

//===----------------------------------------------------------------------===//
// Reads of registers that the IR names
//===----------------------------------------------------------------------===//

Register getRegForGetRegCall(ZGPUFastISel &S, const Instruction *I) {
  assert(I && "instruction is Null");
  const Value *Source = I->getOperand(0)->stripPointerCasts();
  Register Base = S.getRegForValue(Source);
  if (!Base)
    return Register();

  SelectionRecord &Record = S.getRecord(*I);
  Register Current = S.lookUpRegForValue(I);
  if (!S.OwnMapMode && !(Record.Flags & SelectionRecord::GetRegVisited)) {
    Current = Register();
    Record.Flags |= SelectionRecord::GetRegVisited;
  }
  if (Current)
    return Current;

  Register Result;
  const unsigned Count = getNumRegComponents(S.getLegalVT(I->getType()));
  auto *Index = dyn_cast<ConstantInt>(I->getOperand(1));
  if (!Index)
    Result = S.createResultRegs(S.getRegClassForType(I->getType()->getScalarType()), Count,
                                ZGPURI::RegMustVec);
  else if (getRegNeedsCopy(S, *I))
    Result = S.createResultRegs(S.getRegClass(Base), Count, ZGPURI::RegMustVec);
  else
    Result = Base + Index->getZExtValue();
  S.UpdateValueMap(I, Result, 1);
  return Result;
}

static bool isSetRegCall(const Value *V) { return Intrinsic::isRegisterWrite(getIntrinsicID(V)); }

static bool feedsInterpolation(ZGPUFastISel &S, const Instruction &I) {
  return any_of(I.users(), [&](const User *U) {
    switch (getIntrinsicID(U)) {
    case Intrinsic::zgpu_interp:
    case Intrinsic::zgpu_interpolate:
    case Intrinsic::zgpu_ldlv:
    case Intrinsic::zgpu_gl_vk_ldlv:
      return true;
    default:
      return isCreateMapCall(U) && feedsInterpolation(S, *cast<Instruction>(U));
    }
  });
}

const AllocRegInfo *findAllocReg(ZGPUFastISel &S, const Value *Source) {
  if (auto *Def = dyn_cast<Instruction>(Source))
    return S.TempRegs.lookup(Def);
  auto *G = dyn_cast<GlobalVariable>(Source);
  assert(G && "Unexpected instruction feeding into get_reg intrinsic");
  const SymbolEntry *Known = S.findSymbol(G);
  return Known ? Known->AllocReg : nullptr;
}

/// An input that is copied to an output needs a register of its own: the output may take the place
/// of the input.
bool getRegNeedsCopy(ZGPUFastISel &S, const Instruction &I) {
  const AllocRegInfo *Info = findAllocReg(S, I.getOperand(0)->stripPointerCasts());
  if (!Info || !(S.ShaderKindFlags & ZGPUFastISel::ForeignModule) ||
      S.TRI.isConstRegisterClass(S.getRegClass(Info->VirtualReg)) ||
      (Info->Flags & AllocRegInfo::InRegisterZero) || I.use_empty() || feedsInterpolation(S, I))
    return false;
  return any_of(I.users(), [](const User *U) {
    return isSetRegCall(U) || (isCreateMapCall(U) && any_of(U->users(), isSetRegCall));
  });
}

Register getAllocTempRegs(ZGPUFastISel &S, const Instruction &I) {
  AllocRegInfo *&Info = S.TempRegs[&I];
  if (!Info)
    Info = S.newAllocRegInfo();
  Register &First = Info->VirtualReg;
  if (First)
    return First;
  static const TargetRegisterClass *const Classes[] = {&ZGPU::FullRCRegClass, &ZGPU::HalfRCRegClass,
                                                       &ZGPU::UGPRCRegClass, &ZGPU::HUGPRCRegClass};
  uint64_t Kind = cast<ConstantInt>(I.getOperand(0))->getZExtValue();
  const uint64_t Count = cast<ConstantInt>(I.getOperand(1))->getZExtValue();
  assert(Count <= ZGPU::FullRCRegClass.getNumRegs() && "more registers than the chip has");
  First = S.createResultRegs(Classes[std::min<uint64_t>(Kind, 3)], Count, ZGPURI::RegMustVec);
  return First;
}

} // namespace zgpu
