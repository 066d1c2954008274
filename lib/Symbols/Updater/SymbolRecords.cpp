//===- SymbolRecords.cpp - What a module says about its variables -----------===//
//
// Each variable has a node in the list of its category. Those that are read through a
// constant buffer also have one that says where they lie in it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using zgpu::CBLocation;
using zgpu::ZGPUSymbolInfo;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

//===----------------------------------------------------------------------===//
// Symbol records
//===----------------------------------------------------------------------===//

static MDNode *appendRecord(Module &M, const ZGPUSymbolInfo &Info) {
  // The category picks the list, and a list that the module doesn't have yet is created. The
  // returned node is the one in the list, so it can later be passed as Old to
  // replaceSymbolInfoNode.
  MDNode *Node = ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info);
  M.getOrInsertNamedMetadata(ZGPUSymbolInfo::getListName(Info.Category))->addOperand(Node);
  return Node;
}

// Works on the module that it is given and appends without looking for an earlier record of
// Global, so a second call gives the variable a second node. Elements and FirstComponent keep
// their defaults here; addSymbolRecord fills them.
MDNode *ModuleUpdaterHelper::addSymbolInfo(Module *M, GlobalVariable *Global, uint64_t LocationWord,
                                           uint32_t TypeWord, uint32_t Count, uint32_t Category,
                                           uint32_t DescriptorSet, uint32_t Binding,
                                           uint32_t Precision) {
  ZGPUSymbolInfo Info;
  Info.Var = Global;
  Info.Category = Category;
  Info.ElementCount = Count;
  Info.LocationWord = LocationWord;
  Info.IdWord = TypeWord;
  Info.Precision = Precision;
  Info.DescriptorSet = DescriptorSet;
  Info.Binding = Binding;
  return appendRecord(*M, Info);
}

MDNode *ModuleUpdaterHelper::addSymbolRecord(GlobalVariable *Global, uint32_t Category,
                                             uint32_t Count, uint64_t LocationWord,
                                             uint32_t TypeWord) {
  ZGPUSymbolInfo Info;
  Info.Var = Global;
  Info.Category = Category;
  Info.ElementCount = Count;
  Info.LocationWord = LocationWord;
  Info.IdWord = TypeWord;
  // One id for each element: a Count of 3 stores the same id three times.
  Info.Elements.assign(Count, Info.getId());
  // A mask of 0b1100 gives 2 as the first component. An empty mask is left out, because
  // countTrailingZeros would return 32 for it, which is no component.
  if (uint32_t Mask = Info.getComponentMask())
    Info.FirstComponent = countTrailingZeros(Mask);
  return appendRecord(*mLLVMModule, Info);
}

// A changed record becomes a new node that takes the place of Old in the named lists. Callers have
// to go on with the returned node, since Old may no longer be listed.
MDNode *ModuleUpdaterHelper::replaceSymbolInfoNode(MDNode *Old, const ZGPUSymbolInfo &Info) {
  MDNode *New = ZGPUSymbolInfo::writeToMDNode(getContext(), Info);
  if (New != Old)
    zgpu::replaceInNamedLists(*mLLVMModule, Old, New);
  return New;
}

// LLVM sets a metadata operand to null when the value behind it is deleted. A list can therefore
// have nodes and still name no input, so its length alone doesn't answer the question.
bool ModuleUpdaterHelper::hasInputSymbols() const {
  const NamedMDNode *List = mLLVMModule->getNamedMetadata(ModuleName::SymbolsInput);
  return List && any_of(List->operands(), [](const MDNode *Node) {
           return Node->getNumOperands() && Node->getOperand(0);
         });
}

// Covers inputs and outputs, not uniforms. If two records name the same variable, the later one
// wins, and outputs are read after inputs.
SymbolInfoMap buildSymbolInfoMap(const Module &M) {
  SymbolInfoMap Infos;
  for (StringRef Name : {ModuleName::SymbolsInput, ModuleName::SymbolsOutput}) {
    const NamedMDNode *List = M.getNamedMetadata(Name);
    if (!List)
      continue;
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      // The key is read before the assignment moves from Info, so using both in one statement is
      // fine.
      if (Info.Var)
        Infos[Info.Var] = std::move(Info);
    }
  }
  return Infos;
}

//===----------------------------------------------------------------------===//
// Places in constant buffers
//===----------------------------------------------------------------------===//

void ModuleUpdaterHelper::addConstantBufferLocation(Module *M, const CBLocation &Location) {
  M->getOrInsertNamedMetadata(ModuleName::CbLocations)
      ->addOperand(zgpu::writeCBLocationNode(Location));
}

// The map is emptied first, also when the module has no list, so no places from an earlier read
// remain. Of two records for one variable the later one counts.
static void readLocations(const Module &M, CBLocInfo &Info) {
  Info.mCBLocationMap.clear();
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::CbLocations);
  if (!List)
    return;
  for (const MDNode *Node : List->operands()) {
    CBLocation Location;
    // No null key gets into the map. That lets setDynamicDescriptorConstants look up the null that
    // getNamedGlobal returns for a constant the module lacks: the search just finds nothing.
    if (zgpu::decodeCBLocation(Node, Location) && Location.Global)
      Info.mCBLocationMap[Location.Global] = Location;
  }
}

// The module must already state the size of its default block. layoutDefaultUniformBlock appends
// that number as its last step, so the layout comes before this call.
void ModuleUpdaterHelper::readConstantBufferLocations(CBLocInfo &Info) const {
  readLocations(*mLLVMModule, Info);
  const NamedMDNode *defaultUboSizeMD = mLLVMModule->getNamedMetadata(ModuleName::DefaultUboSize);
  assert((defaultUboSizeMD != NULL) && (defaultUboSizeMD->getNumOperands() > 0));
  readNamedMDInteger(*mLLVMModule, ModuleName::DefaultUboSize, Info.mDefaultUboSize);
}

// Changes entries that Info already has and adds none, so the places must have been read before.
// The records in the module keep their old offsets.
void ModuleUpdaterHelper::setDynamicDescriptorConstants(CBLocInfo &Info) const {
  const uint32_t Offsets = Data->OffsetOfDynUboOffsetsInNamedConstantUBO,
                 UpperBounds = Data->OffsetOfDynUboUpperboundsInNamedConstantUBO;
  if (Offsets == UpperBounds) // the request doesn't say where they are
    return;
  for (auto [Constant, Bytes] :
       {std::pair(NamedConstant::DynamicDescriptorOffsets, Offsets),
        std::pair(NamedConstant::DynamicDescriptorUpperBound, UpperBounds)})
    if (auto Location =
            Info.mCBLocationMap.find(mLLVMModule->getNamedGlobal(getNamedConstantName(Constant)));
        Location != Info.mCBLocationMap.end())
      Location->second.Offset = Bytes;
}

// Works in three steps: loads give the uniforms their offsets in the map, then the records in the
// module are rewritten from it, and last the total size is stored. Info must come with a size of
// 0, as the offsets count up from there.
void ModuleUpdaterHelper::layoutDefaultUniformBlock(CBLocInfo &CBLocInfo) {
  assert(CBLocInfo.mDefaultUboSize == 0);
  readLocations(*mLLVMModule, CBLocInfo);
  const NamedMDNode *Bases = mLLVMModule->getNamedMetadata(ModuleName::NamedAddrspaceBases);

  // The first load of a uniform gives it its place. What nobody reads has none.
  uint32_t &Size = CBLocInfo.mDefaultUboSize;
  // The order of the functions and their instructions decides the offsets, so a step that moves
  // loads has to run before the layout if both are to agree.
  for (Function &F : *mLLVMModule)
    for (Instruction &I : instructions(F)) {
      auto *Load = dyn_cast<LoadInst>(&I);
      if (!Load || !zgpu::ZGPUNamedPointer::IsNamedPointer(Load->getPointerOperand()))
        continue;
      GlobalVariable *Base =
          zgpu::ZGPUNamedPointer::getAddrSpaceBase(Load->getPointerOperandType(), Bases);
      // Loads of variables without a place record are passed over, and so is the second load of a
      // uniform, because the first one has already replaced NotPlaced.
      auto It = CBLocInfo.mCBLocationMap.find(Base);
      if (It == CBLocInfo.mCBLocationMap.end() || It->second.Offset != CBLocation::NotPlaced)
        continue;
      assert(It->second.cbSlot == UniformBlockSlot::DefaultBlock &&
             "only loose uniforms wait for a place");
      It->second.Offset = Size;
      // Sizes are rounded up to 16, so each uniform starts at a multiple of 16. A float (4 bytes)
      // at 0 moves Size to 16; an array of five floats (20 bytes) then lies at 16 and moves it to
      // 48. The sum has 64 bits so that the assertion can see an overflow.
      uint64_t End = Size + alignTo(getTargetData().getTypeAllocSize(Base->getValueType()), 16);
      assert(End <= UINT32_MAX && "the uniforms need too much memory");
      Size = End;
    }

  // The block size is known only after the last load has been seen, so the records can't be
  // written during the first pass. A uniform that nobody loads gets the size too but stays
  // NotPlaced.
  if (NamedMDNode *List = mLLVMModule->getNamedMetadata(ModuleName::CbLocations))
    for (unsigned I = 0; I != List->getNumOperands(); ++I) {
      CBLocation Location;
      if (!zgpu::decodeCBLocation(List->getOperand(I), Location) || !Location.Global ||
          Location.cbSlot != UniformBlockSlot::DefaultBlock)
        continue;
      CBLocation &Placed = CBLocInfo.mCBLocationMap[Location.Global];
      Placed.BufferSize = Size;
      Location.BufferSize = Size;
      Location.Offset = Placed.Offset;
      // The node is exchanged at its own index, which keeps the length and the order of the list
      // while the loop runs.
      List->setOperand(I, zgpu::writeCBLocationNode(Location));
    }

  // Stored even when it is 0, because readConstantBufferLocations asserts that the number is
  // there.
  Constant *Number = ConstantInt::get(Type::getInt32Ty(getContext()), Size);
  mLLVMModule->getOrInsertNamedMetadata(ModuleName::DefaultUboSize)
      ->addOperand(MDNode::get(getContext(), ConstantAsMetadata::get(Number)));
}

//===----------------------------------------------------------------------===//
// Values that the driver gives
//===----------------------------------------------------------------------===//

GlobalVariable *ModuleUpdaterHelper::getOrCreateNamedConstantGlobal(uint32_t Number,
                                                                    StageSymbolTable &Symbols,
                                                                    uint32_t DataType,
                                                                    ArrayRef<uint32_t> Dimensions) {
  StringRef Name = getNamedConstantName(Number);
  // An existing global is returned as it is: DataType and Dimensions have no effect then, and no
  // second place record is added.
  if (GlobalVariable *Existing = mLLVMModule->getGlobalVariable(Name))
    return Existing;

  const GL_SYMBOL *Record = getOrCreateNamedConstantRecord(Symbols, Number, DataType, Dimensions);
  Type *gvType = getLLVMTypeForSymbolType(getContext(), DataType, Dimensions);
  assert(gvType && "gvType is null");
  GlobalVariable *Global =
      getOrInsertSymbolGlobal(mLLVMModule, StageNumber, Name, DataType < DriverType::GL_FLOAT_VEC2,
                              gvType, zgpu::LGT_UNIFORM);
  CBLocation Location;
  Location.Global = Global;
  Location.cbSlot = UniformBlockSlot::NamedConstants;
  Location.MemberIndex = ~0u;
  // The place comes from the symbol table, whose parent record knows the buffer size.
  // layoutDefaultUniformBlock has nothing to choose here and rewrites only records of the default
  // block.
  Location.Offset = Record->uboLocation->offsetInBytes;
  Location.BufferSize = Record->getParent()->uboLocation->sizeInBytes;
  Location.Binding = ~0u;
  Location.DescriptorStride = 64;
  Location.DynamicOffset = Location.LastDynamicOffset = ~0u;
  // A CBLocInfo that was read before this point doesn't contain the new constant and must be read
  // again to see it.
  addConstantBufferLocation(mLLVMModule, Location);
  return Global;
}

LoadInst *ModuleUpdaterHelper::loadNamedConstant(uint32_t Number, Instruction *InsertBefore,
                                                 StageSymbolTable &Symbols, uint32_t DataType,
                                                 ArrayRef<uint32_t> Dimensions) {
  GlobalVariable *Global = getOrCreateNamedConstantGlobal(Number, Symbols, DataType, Dimensions);
  // The pointer is built from the type and the address space alone. The load is therefore no use
  // of Global, and its list of users doesn't show this read.
  Constant *Pointer = getNamedPointer(Global->getValueType(), Global->getAddressSpace());
  return getBuilder(InsertBefore)
      .CreateAlignedLoad(Global->getValueType(), Pointer, Global->getAlign());
}

} // namespace zcc
