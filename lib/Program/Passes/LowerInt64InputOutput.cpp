//===- LowerInt64InputOutput.cpp - Varyings of 64 bits travel as words ----===//
//
// What goes through the rasteriser has components of 32 bits. A 64-bit integer that a
// fragment shader reads becomes two of them, on both sides:
//
//   flat in u64vec2 v;  x = v.y;     =>     flat in uvec4 v_i32;  x = the last two of v_i32
//
// The driver's records follow: the variable is now called v_i32. Between other stages vertices
// lie in memory, where 64 bits are no trouble.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Passes/Passes.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

class LowerInt64InputOutput : public ModulePass {
public:
  static char ID;
  LowerInt64InputOutput() : ModulePass(ID) {}
  LowerInt64InputOutput(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols, bool Inputs,
                        bool Outputs)
      : ModulePass(ID), Updater(&Updater), Symbols(&Symbols), Inputs(Inputs), Outputs(Outputs) {}
  StringRef getPassName() const override { return "RODeza Lower Int64 Input Output"; }
  bool runOnModule(Module &M) override;

private:
  GlobalVariable *replaceGlobal(GlobalVariable &Old);
  void replaceRecord(Module &M, StringRef List, GlobalVariable &Old, GlobalVariable &New);
  void renameDriverSymbols(GlobalVariable &Global);

  ModuleUpdaterHelper *Updater = nullptr;
  StageSymbolTable *Symbols = nullptr;
  bool Inputs = false, Outputs = false; ///< which side is next to the rasteriser
};

} // namespace

//===----------------------------------------------------------------------===//
// Types and values
//===----------------------------------------------------------------------===//

/// The same layout in words.
static Type *lowerInt64Type(Type *T) {
  Type *Word = Type::getInt32Ty(T->getContext());
  if (T->getScalarType()->isIntegerTy(64))
    return FixedVectorType::get(Word, 2 * getVectorLength(T));
  if (auto *Array = dyn_cast<ArrayType>(T))
    return ArrayType::get(lowerInt64Type(Array->getElementType()), Array->getNumElements());
  if (auto *Structure = dyn_cast<StructType>(T)) {
    SmallVector<Type *, 8> Members;
    for (Type *Member : Structure->elements())
      Members.push_back(lowerInt64Type(Member));
    return StructType::get(T->getContext(), Members, Structure->isPacked());
  }
  return T;
}

/// V with the same bits as another type of the same layout.
static Value *convertTo(IRBuilder<> &Builder, Value *V, Type *To) {
  if (V->getType() == To)
    return V;
  if (!To->isAggregateType())
    return Builder.CreateBitCast(V, To);
  const unsigned Count =
      isa<ArrayType>(To) ? To->getArrayNumElements() : To->getStructNumElements();
  Value *Result = UndefValue::get(To);
  for (unsigned I = 0; I != Count; ++I)
    Result = Builder.CreateInsertValue(Result,
                                       convertTo(Builder, Builder.CreateExtractValue(V, I),
                                                 ExtractValueInst::getIndexedType(To, I)),
                                       I);
  return Result;
}

/// Components of a variable's register.
static uint32_t countComponents(Type *T) {
  while (auto *Array = dyn_cast<ArrayType>(T))
    T = Array->getElementType();
  return getVectorLength(T);
}

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

void LowerInt64InputOutput::replaceRecord(Module &M, StringRef List, GlobalVariable &Old,
                                          GlobalVariable &New) {
  constexpr unsigned ComponentMaskShift = 18, IdShift = 8;
  NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes)
    return;
  for (MDNode *Node : Nodes->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var != &Old)
      continue;
    const uint32_t Count = countComponents(New.getValueType());
    Info.Var = &New;
    Info.ElementCount = Count;
    Info.IdWord = getSymbolDataTypeCode(Count, false, true) | Info.getId() << IdShift |
                  ((1u << std::min(Count, 4u)) - 1) << ComponentMaskShift;
    replaceInNamedLists(M, Node, ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
    return;
  }
}

void LowerInt64InputOutput::renameDriverSymbols(GlobalVariable &Global) {
  for (uint32_t Kind :
       {SymbolKind::Input, SymbolKind::Output, SymbolKind::PatchInput, SymbolKind::PatchOutput})
    for (GL_SYMBOL &Symbol : (*Symbols)[Kind])
      if (Symbol.getName() == Global.getName()) {
        char *Name = duplicateString((Symbol.getName() + "_i32").str());
        delete[] Symbol.name;
        Symbol.name = Name;
      }
}

GlobalVariable *LowerInt64InputOutput::replaceGlobal(GlobalVariable &Old) {
  Module &M = *Old.getParent();
  Type *T = lowerInt64Type(Old.getValueType());
  assert(countComponents(T) <= 4 &&
         "a fragment shader's inputs have two components of 64 bits at most");
  auto *New = new GlobalVariable(M, T, Old.isConstant(), Old.getLinkage(),
                                 Constant::getNullValue(T), Old.getName() + "_i32", nullptr,
                                 Old.getThreadLocalMode(), Old.getAddressSpace());
  New->setAlignment(Old.getAlign());
  replaceRecord(M, ModuleName::SymbolsInput, Old, *New);
  replaceRecord(M, ModuleName::SymbolsOutput, Old, *New);
  if (Symbols)
    renameDriverSymbols(Old);
  if (!M.getModuleFlag(ModuleName::HasI64Inoutnamedptr))
    M.addModuleFlag(Module::Error, ModuleName::HasI64Inoutnamedptr, 1);
  return New;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

/// The pointer to the same place of the new variable. A component of a vector is two words there,
/// which no pointer denotes: then the pointer is to the whole vector, and Component says which.
static Value *convertPointer(IRBuilder<> &Builder, Value *Pointer, Constant *NewBase,
                             Type *NewValueType, Value *&Component) {
  auto *Address = dyn_cast<GEPOperator>(Pointer);
  if (!Address)
    return NewBase;
  SmallVector<Value *, 4> Indices(Address->idx_begin(), Address->idx_end());
  const Type *Around = GetElementPtrInst::getIndexedType(Address->getSourceElementType(),
                                                         ArrayRef<Value *>(Indices).drop_back());
  if (Indices.size() > 1 && Around->isVectorTy())
    Component = Indices.pop_back_val();
  return Builder.CreateGEP(NewValueType, NewBase, Indices);
}

bool LowerInt64InputOutput::runOnModule(Module &M) {
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases || !Updater || (!Inputs && !Outputs))
    return false;
  SmallPtrSet<const GlobalVariable *, 16> Wide;
  for (auto [IsWanted, Name] : {std::make_pair(Inputs, StringRef(ModuleName::SymbolsInput)),
                                std::make_pair(Outputs, StringRef(ModuleName::SymbolsOutput))})
    if (const NamedMDNode *List = IsWanted ? M.getNamedMetadata(Name) : nullptr)
      for (const MDNode *Node : List->operands())
        if (auto *Global = mdconst::dyn_extract_or_null<GlobalVariable>(Node->getOperand(0));
            Global && typeContainsInt64(Global->getValueType()))
          Wide.insert(Global);
  if (Wide.empty())
    return false;

  SmallVector<std::pair<Instruction *, GlobalVariable *>, 16> Accesses;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (GlobalVariable *Base = getAccessedBase(I, Bases); Wide.contains(Base))
        Accesses.emplace_back(&I, Base);

  MapVector<GlobalVariable *, GlobalVariable *> Replaced;
  for (auto [I, Old] : Accesses) {
    GlobalVariable *&New = Replaced[Old];
    if (!New)
      New = replaceGlobal(*Old);
    IRBuilder<> Builder(I);
    Value *Component = nullptr, *OldPointer = getLoadStorePointerOperand(I);
    Value *Pointer = convertPointer(Builder, OldPointer, Updater->getPointerTo(*New),
                                    New->getValueType(), Component);
    Type *T = Pointer->getType()->getPointerElementType();
    if (auto *Load = dyn_cast<LoadInst>(I)) {
      Value *V = Builder.CreateAlignedLoad(T, Pointer, Load->getAlign());
      if (Component)
        V = Builder.CreateExtractElement(
            Builder.CreateBitCast(
                V, FixedVectorType::get(Builder.getInt64Ty(), getVectorLength(T) / 2)),
            Component);
      else
        V = convertTo(Builder, V, Load->getType());
      Load->replaceAllUsesWith(V);
    } else {
      assert(!Component && "a component of a 64-bit output is written by itself");
      auto *Store = cast<StoreInst>(I);
      Builder.CreateAlignedStore(convertTo(Builder, Store->getValueOperand(), T), Pointer,
                                 Store->getAlign());
    }
    I->eraseFromParent();
    RecursivelyDeleteTriviallyDeadInstructions(OldPointer);
  }
  for (auto [Old, New] : Replaced)
    eraseGlobal(Old);
  return !Replaced.empty();
}

char LowerInt64InputOutput::ID = 0;
static PassEntry<LowerInt64InputOutput> Entry("LowerInt64InputOutput",
                                              "RODeza Lower Int64 Input Output");

ModulePass *createLowerInt64InputOutputPass(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols,
                                            bool Inputs, bool Outputs) {
  return new LowerInt64InputOutput(Updater, Symbols, Inputs, Outputs);
}

} // namespace zcc
