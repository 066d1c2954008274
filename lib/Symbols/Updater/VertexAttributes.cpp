//===- VertexAttributes.cpp - Inputs at the corners of a triangle ---------===//
//
// A fragment shader can ask for what a certain vertex has written. The hardware gives the
// values of all three. Points and lines have fewer: there a higher number means the last.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/StageRecords.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/LinkSteps.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

// Takes the primitive kind from the record that the mesh stage keeps in its module. Whatever is
// neither lines nor points counts as triangles and gives 3.
static uint32_t getMeshPrimitiveVertexCount(const Module &Mesh) {
  const NamedMDNode *MSMetadataNMD = Mesh.getNamedMetadata(ModuleName::MsMetadata);
  assert(MSMetadataNMD && "MS metadata NMD should have been created!");
  // The record starts zeroed, so the choice below has a defined topology even if the list is
  // empty.
  MeshStageRecord Stage = {};
  if (MSMetadataNMD->getNumOperands())
    readMetaRecord(getConstantOperand(MSMetadataNMD->getOperand(0), 0), Stage);
  return Stage.topology == MeshStageRecord::Lines    ? 2
         : Stage.topology == MeshStageRecord::Points ? 1
                                                     : 3;
}

/// Nothing when only the driver knows, at run time.
static std::optional<uint32_t> getPrimitiveVertexCount(const ModuleUpdaterHelper *Previous,
                                                       uint32_t ApplicationVertexCount) {
  // Without a stage before, the fragment shader is for any program.
  const uint32_t Kind = Previous ? Previous->getStage() : Stage::Vertex;
  // Previous may be null only on the way to the vertex case, which doesn't touch it. The other
  // cases dereference it.
  switch (Kind) {
  case Stage::TessEval:
  case Stage::Geometry: {
    std::optional<uint32_t> Count =
        getNamedInt(*Previous->getModule(), ModuleName::OutputTopologyVertexCount);
    assert(Count && "vertex count topology info missing");
    return Count;
  }
  case Stage::Vertex:
    // A count of 0 means that the application hasn't told; the shader then reads the topology from
    // a driver constant.
    return ApplicationVertexCount ? std::optional(ApplicationVertexCount) : std::nullopt;
  case Stage::Mesh:
    return getMeshPrimitiveVertexCount(*Previous->getModule());
  }
  llvm_unreachable("Invalid vulkan pipeline");
}

namespace {

// Replaces reads of an attribute at a vertex by one read of all three values and a choice among
// them. One object serves all reads of a module, so that they share the load of the topology.
class VertexAttributes {
public:
  VertexAttributes(ModuleUpdaterHelper &Updater, std::optional<uint32_t> VertexCount)
      : Updater(Updater), VertexCount(VertexCount) {}
  // Erases Read, so a caller that walks over the users of the intrinsic has to collect them first.
  void lower(CallInst &Read);

private:
  Value *getLastVertex(Instruction &InsertBefore);
  Value *selectVertex(IRBuilder<> &Builder, CallInst &Read, Value *Values, Value *Index);

  ModuleUpdaterHelper &Updater;
  // Empty when the count is known only at run time.
  std::optional<uint32_t> VertexCount;
  // Null until a read needs the topology at run time; afterwards the value at the start of main,
  // which later reads reuse.
  Value *Topology = nullptr;
};

} // namespace

/// The number of the last vertex. `$PrimitiveTopologyType` counts that way too.
Value *VertexAttributes::getLastVertex(Instruction &InsertBefore) {
  Type *Int32 = Type::getInt32Ty(InsertBefore.getContext());
  // Three vertices give 2, a line gives 1.
  if (VertexCount)
    return ConstantInt::get(Int32, *VertexCount - 1);
  if (!Topology) {
    // The global isn't created here: it has to be in the module before the reads are lowered.
    GlobalVariable *gv = Updater.getModule()->getNamedGlobal(
        getNamedConstantName(NamedConstant::PrimitiveTopologyType));
    assert(gv && "gv is null");
    // At the start of main the value dominates the reads further down, wherever the first of them
    // stands.
    Instruction *Start = &*getMainEntryBlock(*Updater.getModule())->getFirstInsertionPt();
    Constant *Pointer =
        ModuleUpdaterHelper::getNamedPointer(gv->getValueType(), gv->getAddressSpace());
    IRBuilder<> Builder = Updater.getBuilder(Start);
    Topology = Builder.CreateZExtOrTrunc(
        Builder.CreateAlignedLoad(gv->getValueType(), Pointer, Align(4)), Int32);
  }
  return Topology;
}

// Picks the value of the smaller of Index and the last vertex. The comparison is unsigned, so a
// negative index counts as a large one and also leads to the last vertex.
Value *VertexAttributes::selectVertex(IRBuilder<> &Builder, CallInst &Read, Value *Values,
                                      Value *Index) {
  Value *Last = getLastVertex(Read);
  auto *Number = dyn_cast<ConstantInt>(Index);
  // If both are constants, the builder folds the comparison: for a line (Last 1) and index 2 just
  // an extract of element 1 remains.
  if (!Number || isa<Constant>(Last)) {
    Value *Vertex = Builder.CreateSelect(Builder.CreateICmpULE(Last, Index), Last, Index);
    return Builder.CreateExtractElement(Values, Vertex);
  }
  // With a constant index two selects are enough.
  Value *Result = Builder.CreateExtractElement(Values, uint64_t(0));
  // For index 2 the chain starts with value 0, takes value 1 if Last is at least 1, then value 2
  // if Last is at least 2. A line has Last 1 and ends with value 1. The bound of 2 keeps an index
  // such as 5 within the three values.
  for (uint64_t I = 1; I <= std::min<uint64_t>(Number->getZExtValue(), 2); ++I)
    Result = Builder.CreateSelect(Builder.CreateICmpUGE(Last, Builder.getInt32(I)),
                                  Builder.CreateExtractElement(Values, I), Result);
  return Result;
}

void VertexAttributes::lower(CallInst &Read) {
  auto *Index = Read.getArgOperand(1);
  Value *Attribute = Read.getArgOperand(2);
  Type *T = Read.getType();
  auto ReadAll = [&](Type *Result) {
    CallInst *Call =
        Updater.emitIntrinsicCall(Intrinsic::zgpu_gl_vk_ldlv, Result, Attribute, "", &Read);
    // The new call has to keep what the attributes of the old one promise.
    Call->setAttributes(Read.getAttributes());
    return Call;
  };
  auto *Number = dyn_cast<ConstantInt>(Index);
  // Vertex 0 exists in each primitive, and with a single vertex every index falls back to it. The
  // read then keeps its own type and needs no choice.
  if ((Number && Number->isZero()) || VertexCount == 1u) {
    Read.replaceAllUsesWith(ReadAll(T));
  } else {
    IRBuilder<> Builder(&Read);
    Value *Values = ReadAll(FixedVectorType::get(T->getScalarType(), 3));
    // The index is brought to 32 bits because the last vertex has that width and a comparison
    // needs equal types.
    Value *Chosen =
        selectVertex(Builder, Read, Values, Builder.CreateZExtOrTrunc(Index, Builder.getInt32Ty()));
    // A read with a vector type gets its value in element 0; the other elements stay undefined.
    Read.replaceAllUsesWith(
        T->isVectorTy() ? Builder.CreateInsertElement(UndefValue::get(T), Chosen, uint64_t(0))
                        : Chosen);
  }
  Read.eraseFromParent();
}

/// Their records say that the registers hold the values of the vertices.
static void markPerVertexInputs(Module &M) {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsPervertexKHR);
  NamedMDNode *Inputs = M.getNamedMetadata(ModuleName::SymbolsInput);
  if (!List || !Inputs)
    return;
  SmallPtrSet<const GlobalVariable *, 8> PerVertex;
  for (const MDNode *Node : List->operands()) {
    auto *Global = getListedVariable(Node);
    if (!Global)
      continue;
    // Nested arrays are counted through: [3 x [2 x float]] gives 6, and the elements have the
    // numbers 0 to 5.
    uint64_t Count = 1;
    for (auto *T = dyn_cast<ArrayType>(Global->getValueType()); T;
         T = dyn_cast<ArrayType>(T->getElementType()))
      Count *= T->getNumElements();
    // The input records name the elements of an array, not the array. An element that isn't in the
    // module puts a null into the set, which the test of Info.Var below keeps from matching.
    if (Global->getValueType()->isArrayTy()) {
      for (uint64_t I = 0; I != Count; ++I)
        PerVertex.insert(M.getNamedGlobal(makeArrayElementName(Global->getName(), I)));
    } else {
      PerVertex.insert(Global);
    }
  }
  constexpr uint64_t Interpolation = uint64_t(7) << 54;
  constexpr uint64_t AtVertices = uint64_t(3) << 35 | LocationField::Flat;
  for (unsigned I = 0, E = Inputs->getNumOperands(); I != E; ++I) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Inputs->getOperand(I), Info);
    if (!Info.Var || !PerVertex.contains(Info.Var))
      continue;
    // The old bits 54 to 56 are cleared first; setting the new ones alone would mix both modes.
    Info.LocationWord = (Info.LocationWord & ~Interpolation) | AtVertices;
    replaceInNamedLists(M, Inputs->getOperand(I),
                        ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
  }
}

void lowerAttributeAtVertex(ModuleUpdaterHelper &Updater, const ModuleUpdaterHelper *Previous,
                            StageSymbolTable &Symbols, uint32_t ApplicationVertexCount) {
  Module &M = *Updater.getModule();
  // Collected before any change, because lower erases the calls whose users are being walked here.
  SmallVector<CallInst *, 16> Reads;
  for (Function &F : M)
    if (getIntrinsicID(F) == Intrinsic::zgpu_get_attr_at_vertex)
      for (User *U : F.users())
        Reads.push_back(cast<CallInst>(U));
  if (Reads.empty())
    return;
  std::optional<uint32_t> Count = getPrimitiveVertexCount(Previous, ApplicationVertexCount);
  VertexAttributes Attributes(Updater, Count);
  for (CallInst *Read : Reads)
    Attributes.lower(*Read);
  // The shader may now read the constant at run time, so its record is marked as used and active.
  // This doesn't depend on whether a load was really made: reads of vertex 0 need none.
  if (!Count)
    for (GL_SYMBOL &Symbol : Symbols[SymbolKind::NamedConstant])
      if (Symbol.symbolID == NamedConstant::PrimitiveTopologyType)
        Symbol.flags |= RecordFlag::Used | RecordFlag::Active;
  markPerVertexInputs(M);
}

} // namespace zcc
