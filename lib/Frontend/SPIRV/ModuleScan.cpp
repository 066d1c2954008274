#include "Frontend/SPIRV/ModuleScan.h"
#include "Frontend/SPIRV/DecorationInfo.h"
#include "llvm/ADT/StringRef.h"

using namespace llvm;

namespace zcc {

namespace {

/// One pass over the words.
class Scanner {
public:
  Scanner(SPVModuleScan &Scan, const SPVVisitor &Visitor, SPVModuleLayout &Layout)
      : Scan(Scan), Visitor(Visitor), Layout(Layout) {}

  void run();

private:
  void visit(const SPVOpcodeInfo &Info, SPVWords Operands, uint32_t WordIndex);
  void visitConstant(uint32_t Opcode, SPVWords Operands);
  void visitType(uint32_t Opcode, SPVWords Operands);
  void visitMemory(uint32_t Opcode, SPVWords Operands);
  void visitFunction(uint32_t Opcode, SPVWords Operands, uint32_t WordIndex);
  /// The front end must know the constant. The driver may give it another value with the link.
  void require(uint32_t Constant) {
    Scan.stopSpecArray |= Visitor.mDeferralCheck && Scan.mSpecConstantIds.count(Constant);
  }
  /// A result of a buffer pointer type is a buffer pointer.
  void propagate(SPVWords Operands);

  uint32_t getExecutionModel() const { return Layout.reach.getExecutionModel(); }
  bool isGeometry() const { return getExecutionModel() == ModelGeometry; }
  bool mustStop() const { return Scan.stopSpecArray || Scan.stopSubpassLoad; }

  SPVModuleScan &Scan;
  const SPVVisitor &Visitor;
  SPVModuleLayout &Layout;

  uint32_t Line = 0;
  uint32_t CurrentFunction = NoId;
  DenseSet<uint32_t> SubpassImageTypes;
  DenseSet<uint32_t> BufferPointerTypes;
  DenseSet<uint32_t> BufferPointers;
  DenseSet<uint32_t> SharedPointerTypes;
  DenseSet<uint32_t> WorkgroupSizes; ///< the vector with all sides, or a constant for each
  DenseSet<uint32_t> ComputedConstants;
};

void Scanner::run() {
  SPVWords Words = Visitor.mSpirvWords;
  for (uint32_t Index = 5; Index < Words.size() && !mustStop();) {
    const uint32_t WordCount = Words[Index] >> 16;
    if (WordCount == 0 || WordCount > Words.size() - Index)
      return; // the decoder reports it
    ++Line;
    const SPVWords Operands = Words.slice(Index + 1, WordCount - 1);
    if (const SPVOpcodeInfo *Info = findOpcodeInfo(Words[Index] & 0xFFFF)) {
      if (Info->category == SPVOpcodeCategory::Function)
        Layout.moduleSectionEnd = std::min(Layout.moduleSectionEnd, Index);
      if (Info->opcode == OpFunction)
        CurrentFunction = Operands[1];
      if (CurrentFunction == NoId ? Layout.reach.contains(*Info, Operands)
                                  : Layout.reach.contains(CurrentFunction))
        visit(*Info, Operands, Index);
    }
    Index += WordCount;
  }
}

static bool choosesPointer(uint32_t Opcode) {
  return Opcode == OpLoad || Opcode == OpPhi || Opcode == OpSelect || Opcode == OpFunctionCall ||
         Opcode == OpPtrAccessChain;
}

void Scanner::visit(const SPVOpcodeInfo &Info, SPVWords Operands, uint32_t WordIndex) {
  if (choosesPointer(Info.opcode))
    Scan.choosesSharedPointers |= SharedPointerTypes.count(Operands[0]) != 0;
  switch (Info.category) {
  case SPVOpcodeCategory::Debug:
    Scan.mUseOpLineInfo |= Info.opcode == OpLine;
    return;
  case SPVOpcodeCategory::ModeSetting:
    if (Info.opcode == OpExecutionModeId && Layout.reach.contains(Operands[0]))
      WorkgroupSizes.insert(Operands.begin() + 2, Operands.end());
    return;
  case SPVOpcodeCategory::Annotation:
    if (Info.opcode == OpDecorate && Operands.size() > 2 && Operands[1] == DecorationBuiltIn &&
        Operands[2] == BuiltInWorkgroupSize)
      WorkgroupSizes.insert(Operands[0]);
    return;
  case SPVOpcodeCategory::TypeDeclaration:
    return visitType(Info.opcode, Operands);
  case SPVOpcodeCategory::ConstantCreation:
    return visitConstant(Info.opcode, Operands);
  case SPVOpcodeCategory::NonUniform:
    if (Info.opcode == OpGroupNonUniformRotateKHR && Operands.size() > 5) // the size of a cluster
      require(Operands[5]);
    return;
  case SPVOpcodeCategory::Memory:
    return visitMemory(Info.opcode, Operands);
  case SPVOpcodeCategory::Function:
    return visitFunction(Info.opcode, Operands, WordIndex);
  case SPVOpcodeCategory::Image:
    Scan.writesMemoryInGeometry |= Info.opcode == OpImageWrite && isGeometry();
    return;
  case SPVOpcodeCategory::Composite: // a copy, or a member of a structure
  case SPVOpcodeCategory::Conversion:
    return propagate(Operands);
  case SPVOpcodeCategory::RelationalAndLogical:
    if (Info.opcode == OpSelect)
      propagate(Operands);
    return;
  case SPVOpcodeCategory::ControlFlow:
    if (Info.opcode == OpPhi)
      propagate(Operands);
    return;
  case SPVOpcodeCategory::Primitive: // the stream of vertices
  case SPVOpcodeCategory::Barrier:   // scopes, and kinds of memory
    for (uint32_t Constant : Operands)
      require(Constant);
    return;
  case SPVOpcodeCategory::Atomic: {
    const size_t Scope = Info.opcode == OpAtomicStore || Info.opcode == OpAtomicFlagClear ? 1 : 3;
    for (size_t I = Scope; I < std::min(Scope + 2, Operands.size()); ++I)
      require(Operands[I]);
    Scan.mHasAtomics = true;
    Scan.writesMemoryInGeometry |= Info.opcode != OpAtomicLoad && isGeometry();
    return;
  }
  default:
    return;
  }
}

void Scanner::visitConstant(uint32_t Opcode, SPVWords Operands) {
  const uint32_t Id = Operands[1];
  if (Opcode >= OpSpecConstantTrue && Opcode <= OpSpecConstantOp &&
      Opcode != OpSpecConstantComposite)
    Scan.mSpecConstantIds.insert(Id);
  if (Opcode == OpSpecConstantOp)
    ComputedConstants.insert(Id);
  if (!WorkgroupSizes.count(Id))
    return;
  // The link finds the sides by the numbers of their constants, which computed ones don't have.
  const bool IsComposite = Opcode == OpConstantComposite || Opcode == OpSpecConstantComposite;
  for (uint32_t Side : IsComposite ? Operands.drop_front(2) : SPVWords(Id))
    if (ComputedConstants.count(Side))
      require(Side);
}

void Scanner::visitType(uint32_t Opcode, SPVWords Operands) {
  switch (Opcode) {
  case OpTypeImage: { // result, sampled type, dimension, depth, arrayed, multisampled ...
    const uint32_t Dim = Operands[2];
    Scan.mHasMsOrSampledImage |= Operands[5] == 1;
    if (Dim == DimSubpassData && Visitor.mDeferralCheck)
      SubpassImageTypes.insert(Operands[0]);
    return;
  }
  case OpTypeSampledImage:
    Scan.mHasMsOrSampledImage = true;
    return;
  case OpTypeArray:
    return require(Operands[2]);
  case OpTypeCooperativeMatrixKHR: // result, component, scope, rows, columns, use
    for (uint32_t Constant : Operands.drop_front(2))
      require(Constant);
    return;
  case OpTypePointer:
    if (Operands[1] == StorageClassUniform || Operands[1] == StorageClassStorageBuffer ||
        Operands[1] == StorageClassPhysicalStorageBuffer)
      BufferPointerTypes.insert(Operands[0]);
    else if (Operands[1] == StorageClassWorkgroup)
      SharedPointerTypes.insert(Operands[0]);
    return;
  }
}

void Scanner::visitMemory(uint32_t Opcode, SPVWords Operands) {
  switch (Opcode) {
  case OpCopyMemory:
  case OpStore:
    Scan.writesMemoryInGeometry |= isGeometry() && BufferPointers.count(Operands[0]);
    return;
  case OpAccessChain:
  case OpInBoundsAccessChain:
    if (getExecutionModel() == ModelMeshEXT) // it may lead to one corner of a primitive
      for (uint32_t Index : Operands.drop_front(3))
        require(Index);
    return propagate(Operands);
  case OpLoad:
    Scan.stopSubpassLoad |= SubpassImageTypes.count(Operands[0]) != 0;
    LLVM_FALLTHROUGH;
  default:
    propagate(Operands);
  }
}

void Scanner::visitFunction(uint32_t Opcode, SPVWords Operands, uint32_t WordIndex) {
  switch (Opcode) {
  case OpFunction: // result type, result, control, function type
    Layout.functionStart[CurrentFunction] = WordIndex;
    Layout.lineOfWord[WordIndex] = Line;
    Scan.mFunctionTypeMap[CurrentFunction] = Operands[3];
    return;
  case OpFunctionParameter:
    assert(CurrentFunction != NoId && "a parameter outside a function");
    Scan.mFunctionParamMap[CurrentFunction].push_back({Operands[0], Operands[1]});
    return propagate(Operands);
  case OpFunctionCall:
    assert(CurrentFunction != NoId && "a call outside a function");
    assert(Operands[2] < Visitor.mIdBound && "a call of an id out of bounds");
    Scan.mCallGraph[CurrentFunction].set(Operands[2]);
    return propagate(Operands);
  }
}

void Scanner::propagate(SPVWords Operands) {
  if (Operands.size() >= 2 && BufferPointerTypes.count(Operands[0]))
    BufferPointers.insert(Operands[1]);
}

} // namespace

void SPVModuleScan::run(const SPVVisitor &visitor, uint32_t stage, SPVModuleLayout &layout) {
  layout.reach.run(visitor, stage);
  Scanner(*this, visitor, layout).run();
}

bool SPVModuleScan::markCallees(uint32_t functionId, BitVector &functions) const {
  using Callees = SparseBitVector<>;
  static const Callees None;
  auto GetCallees = [&](uint32_t Id) -> const Callees & {
    auto Found = mCallGraph.find(Id);
    return Found == mCallGraph.end() ? None : Found->second;
  };
  // The way from the entry function, each with the callees that are still to come.
  SmallVector<std::pair<uint32_t, Callees::iterator>, 16> Path;
  DenseSet<uint32_t> OnPath;
  auto Enter = [&](uint32_t Id) {
    OnPath.insert(Id);
    Path.emplace_back(Id, GetCallees(Id).begin());
  };
  Enter(functionId);
  while (!Path.empty()) {
    auto &[Caller, Next] = Path.back();
    if (Next == GetCallees(Caller).end()) {
      OnPath.erase(Caller);
      Path.pop_back();
      continue;
    }
    const uint32_t Callee = *Next;
    ++Next;
    if (OnPath.count(Callee))
      return false;
    if (!functions.test(Callee)) {
      functions.set(Callee);
      Enter(Callee);
    }
  }
  return true;
}

} // namespace zcc
