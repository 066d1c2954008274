//===- GlueCode.cpp - Outputs go to memory for the next stage -------------===//
//
// A tessellation control or geometry shader reads whole primitives. The stage before it
// ends with code that writes its outputs to local memory:
//
//   built-ins   base + vertex * size + offset of the member
//   others      base + vertices * (size + 16 * location) + vertex * size of the value
//
// where base belongs to the primitive. In Vulkan the built-ins lie like the others.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Symbols/Locations.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ElementPlaces.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// The stage's values, as the stores use them.
struct ModuleUpdaterHelper::VertexMemory {
  StageSymbolTable &Symbols;
  Value *Base;        ///< of the primitive
  Value *Vertex;      ///< within the primitive
  Value *VertexCount; ///< of a primitive
  uint32_t BuiltInSize;
  bool IsSeparate; ///< clip and cull distances are combined already
  SymbolInfoMap Infos;
};

uint32_t ModuleUpdaterHelper::insertGlueCode(StageSymbolTable &Symbols, uint32_t NextKind,
                                             uint32_t VertexSize, bool IsSeparate,
                                             bool InputsInLocalMemory) {
  constexpr uint32_t NoNextStage = 8;
  if (StageNumber >= Stage::Fragment || (!IsVulkan && !LinkLevelFlag))
    return 0;
  if (StageNumber >= Stage::TessControl) {
    resolveSymbolLocations(Symbols[SymbolKind::Input], SymbolKind::Input);
    if (StageNumber == Stage::TessEval)
      resolveSymbolLocations(Symbols[SymbolKind::PatchInput], SymbolKind::PatchInput);
    if (StageNumber == Stage::TessControl) {
      resolveSymbolLocations(Symbols[SymbolKind::Output], SymbolKind::Output);
      resolveSymbolLocations(Symbols[SymbolKind::PatchOutput], SymbolKind::PatchOutput);
    }
  }
  if (StageNumber == Stage::TessControl || StageNumber == Stage::Geometry ||
      NextKind == Stage::Fragment || (NextKind == NoNextStage && !IsSeparate))
    return 0;

  NamedMDNode *Mark = mLLVMModule->getOrInsertNamedMetadata(ModuleName::Gluecode);
  if (NextKind == NoNextStage && !Mark->getNumOperands()) // or none that reads this memory
    Mark->addOperand(MDNode::get(getContext(), None));
  CurrentBlock = getReturnBlock(*Main);
  emitIntrinsicCall(Intrinsic::zgpu_endvs, {}, {}, "", nullptr);
  emitOutputsToLocalMemory(Symbols, NextKind, VertexSize, IsSeparate, InputsInLocalMemory);
  emitIntrinsicCall(Intrinsic::zgpu_chmask, {}, {}, "", nullptr);
  emitIntrinsicCall(Intrinsic::zgpu_chsh, {}, {}, "", nullptr);
  return 0;
}

void ModuleUpdaterHelper::emitOutputsToLocalMemory(StageSymbolTable &Symbols, uint32_t NextKind,
                                                   uint32_t VertexSize, bool IsSeparate,
                                                   bool InputsInLocalMemory) {
  constexpr uint32_t SystemValues = 4;
  Instruction *insertPoint = CurrentBlock->getTerminator();
  assert(insertPoint && "Insert point is NULL.");
  auto Read = [&](GlobalVariable *Global, const char *Name) -> Value * {
    assert(Global && "allocRegInst is Null");
    Type *Word = Type::getInt32Ty(getContext());
    return emitIntrinsicCall(Intrinsic::zgpu_global_iget_reg, {Word, Global->getType()},
                             {Global, ConstantInt::get(Word, 0), ConstantInt::get(Word, 1)}, Name,
                             insertPoint);
  };
  if (mLLVMModule->getNamedMetadata(ModuleName::NeedReservePrimitiveID))
    Read(getOrCreatePrimitiveIdInput(), "");
  Value *Misc =
      Read(getOrCreateSystemValueInput("vMisc", SystemValues, Semantic::MergedShaderInfo, 0, true),
           "reg_vMisc");
  Read(getOrCreateSystemValueInput("vRelPatchId", SystemValues, Semantic::RelativePatchId, 1, true),
       "reg_vRelPatchId");

  IRBuilder<> Builder = getBuilder(insertPoint);
  auto GetField = [&](ChipValue Shift, ChipValue Width) {
    const GpuCapabilities &Chip = getTargetFeatures();
    return Builder.CreateAnd(Builder.CreateLShr(Misc, Chip.getValue(Shift)),
                             (1u << Chip.getValue(Width)) - 1);
  };
  Value *Vertex = GetField(ChipValue::ZV_VERTEX_SHIFT, ChipValue::ZV_VERTEX_WIDTH);
  Value *Primitive = GetField(ChipValue::ZV_PRIMITIVE_SHIFT, ChipValue::ZV_PRIMITIVE_WIDTH);

  // A program of its own learns from the driver what primitives the next one reads.
  uint32_t Count = 0;
  readNamedMDInteger(*mLLVMModule, ModuleName::TcsgsVertexCount, Count);
  auto GetNumber = [&](uint32_t Known, uint32_t Constant) -> Value * {
    return Count ? Builder.getInt32(Known)
                 : static_cast<Value *>(loadNamedConstant(Constant, insertPoint, Symbols,
                                                          DriverType::GL_UNSIGNED_INT));
  };
  Value *Size = GetNumber(Count * VertexSize, NamedConstant::LWMPrimSize);
  Value *VertexCount = GetNumber(Count, NamedConstant::VertexCount);
  Value *Base = emitIntrinsicCall(Intrinsic::zgpu_umul24, {Builder.getInt32Ty()}, {Primitive, Size},
                                  "", insertPoint);
  VertexMemory Memory{Symbols,
                      Base,
                      Vertex,
                      VertexCount,
                      getPerVertexSize(true),
                      IsSeparate,
                      buildSymbolInfoMap(*mLLVMModule)};

  // Tessellation control shaders read memory that others don't.
  if (!IsSeparate || !InputsInLocalMemory || StageNumber != Stage::Vertex) {
    storeOutputsToLocalMemory(Memory, NextKind != Stage::TessControl || !InputsInLocalMemory ||
                                          StageNumber != Stage::Vertex);
    return;
  }
  Value *Next = loadNamedConstant(NamedConstant::IsNextShaderStageTessControl, insertPoint, Symbols,
                                  DriverType::GL_UNSIGNED_INT);
  Instruction *Then, *Else;
  SplitBlockAndInsertIfThenElse(Builder.CreateIsNotNull(Next), insertPoint, &Then, &Else);
  CurrentBlock = Then->getParent();
  storeOutputsToLocalMemory(Memory, false);
  CurrentBlock = Else->getParent();
  storeOutputsToLocalMemory(Memory, true);
  CurrentBlock = insertPoint->getParent();
}

/// What an output's place holds in the variable that all of the location have become.
Value *ModuleUpdaterHelper::getPackedOutputValue(const GL_SYMBOL &Symbol, uint32_t Element) {
  GlobalVariable *Packed =
      Symbol.has(RecordFlag::Packed)
          ? mLLVMModule->getNamedGlobal(("$gv" + Twine(Symbol.location + Element)).str())
          : nullptr;
  CallInst *Write = Packed ? findRegisterSetCall(Packed) : nullptr;
  if (!Write)
    return nullptr;
  const int First = std::max<int>(Symbol.component, 0);
  const uint32_t Count = getSymbolRecordComponentCount(Symbol);
  if (Count == 1)
    return emitExtractElement(Write->getArgOperand(1), First, "", Write);
  SmallVector<int, 4> Lanes(Count);
  std::iota(Lanes.begin(), Lanes.end(), First);
  return getBuilder(Write).CreateShuffleVector(Write->getArgOperand(1), Lanes);
}

/// A distance of the two vectors that combineClipCullDistances has made.
Value *ModuleUpdaterHelper::getClipCullDistanceValue(const StageSymbolTable &Symbols,
                                                     const GL_SYMBOL &Symbol, uint32_t Element,
                                                     bool CullAtEnd) {
  constexpr uint32_t GroupSize = 4;
  uint32_t Place = Element;
  if (Symbol.symbolID == BuiltInIndex::CullDistance && CullAtEnd) {
    const bool HasBoth = mLLVMModule->getNamedGlobal("gl_CombinedClipCullDistances1");
    Place = (HasBoth ? 2 * GroupSize : GroupSize) - 1 - Element;
  } else if (Symbol.symbolID == BuiltInIndex::CullDistance) {
    const GL_SYMBOL *Clip = nullptr;
    for (const GL_SYMBOL &Output : Symbols[SymbolKind::BuiltInOutput])
      if (Output.symbolID == BuiltInIndex::ClipDistance)
        Clip = &Output;
    Place += Clip ? Clip->arraySize : 0;
  }
  GlobalVariable *Vector = mLLVMModule->getNamedGlobal(
      Place < GroupSize ? "gl_CombinedClipCullDistances0" : "gl_CombinedClipCullDistances1");
  CallInst *Write = Vector ? findRegisterSetCall(Vector) : nullptr;
  if (!Write)
    return nullptr;
  Value *V = Write->getArgOperand(1);
  return V->getType()->isVectorTy() ? emitExtractElement(V, Place % GroupSize, "", Write) : V;
}

void ModuleUpdaterHelper::storeOutputsToLocalMemory(const VertexMemory &Memory, bool UseStlw) {
  constexpr uint32_t ComponentBytes = 4;
  const uint32_t LocationBytes = getLocationBytes(IsVulkan);
  Type *Word = Type::getInt32Ty(getContext());
  auto MultiplyAdd = [&](Value *A, Value *B, Value *C) -> Value * {
    return emitIntrinsicCall(Intrinsic::zgpu_umad24, {Word}, {A, B, C}, "", nullptr);
  };
  auto Number = [&](uint32_t N) { return ConstantInt::get(Word, N); };
  const bool HasElementsApart = hasElementsApart(*mLLVMModule, /*IsOutput=*/true);
  const bool PacksTriples = IsVulkan && mLLVMModule->getNamedMetadata(ModuleName::AllocsizeVec312);

  for (uint32_t Kind : {SymbolKind::BuiltInOutput, SymbolKind::Output})
    for (const GL_SYMBOL &Symbol : Memory.Symbols[Kind]) {
      const bool IsBuiltIn = Kind == SymbolKind::BuiltInOutput;
      if (IsBuiltIn && !getPerVertexSemantic(Symbol))
        continue;
      // A matrix has a variable for each column, like an array of them.
      const uint32_t Columns = getMatrixColumnsOfTypeCode(Symbol.dataType);
      const bool IsArray = Symbol.has(RecordFlag::Array) || Columns;
      uint32_t Count = Symbol.getSlotCount() * std::max(Columns, 1u);
      for (unsigned D = 1; D < Symbol.numDimensions && Symbol.arrayDimensions; ++D)
        Count *= Symbol.arrayDimensions[D];
      for (uint32_t Element = 0; Element != Count; ++Element) {
        std::string Name =
            IsArray ? makeArrayElementName(Symbol.getName(), Element) : Symbol.getName().str();
        GlobalVariable *Global = mLLVMModule->getNamedGlobal(Name);
        CallInst *Write = Global ? findRegisterSetCall(Global) : nullptr;
        Value *valueToStore = Write ? Write->getArgOperand(1) : nullptr;
        if (!valueToStore && !IsBuiltIn)
          valueToStore = getPackedOutputValue(Symbol, Element);
        if (!valueToStore && IsBuiltIn && isClipOrCullDistance(Symbol))
          valueToStore =
              getClipCullDistanceValue(Memory.Symbols, Symbol, Element, Memory.IsSeparate);
        if (!valueToStore)
          continue;
        Type *InMemory = IsBuiltIn ? nullptr : TypesInMemory.lookup(Symbol.getName());
        // Three components of 64 bits are four words and two more.
        const bool IsLongTriple =
            InMemory && InMemory->getScalarSizeInBits() == 64 && getVectorLength(InMemory) == 3;
        IRBuilder<> Builder = getBuilder(nullptr);
        if (InMemory && InMemory->getScalarSizeInBits() == 16)
          valueToStore =
              Builder.CreateTrunc(valueToStore, valueToStore->getType()->getWithNewBitWidth(16));
        if (IsLongTriple && Element % 2)
          valueToStore = Builder.CreateShuffleVector(valueToStore, ArrayRef<int>{0, 1});

        auto GetSize = [&](Type *T) -> uint32_t {
          const bool IsPacked = getVectorLength(T) == 3 && (IsVulkan ? PacksTriples : Columns != 0);
          return IsPacked ? 3 * getTargetData().getTypeAllocSize(T->getScalarType())
                          : getTargetData().getTypeAllocSize(T);
        };
        const uint32_t elementSize = GetSize(valueToStore->getType());
        assert(elementSize && "elmentSize is zero");
        uint32_t VertexSize = Count * elementSize, ElementOffset = Element * elementSize;
        if (IsLongTriple) {
          constexpr uint32_t FirstWords = 16;
          VertexSize = Count / 2 * GetSize(InMemory);
          ElementOffset = Element / 2 * GetSize(InMemory) + Element % 2 * FirstWords;
        }
        if (IsBuiltIn && !IsVulkan) {
          Value *Address =
              MultiplyAdd(Memory.Vertex, Number(getPerVertexSize(true, 1)), Memory.Base);
          emitLocalStore(Address,
                         getPerVertexOffset(getPerVertexSemantic(Symbol), true) +
                             Element * elementSize,
                         valueToStore, UseStlw, std::nullopt);
          continue;
        }
        uint32_t FirstLocation = Symbol.location, Elements = Count;
        if (HasElementsApart && !IsBuiltIn &&
            (!InMemory || GetSize(InMemory) <= MostBytesOfElementsApart)) {
          FirstLocation += Element;
          Elements = 1;
          VertexSize = elementSize;
          ElementOffset = 0;
        }
        uint32_t Offset = IsBuiltIn
                              ? getPerVertexOffset(getPerVertexSemantic(Symbol), true)
                              : Memory.BuiltInSize + LocationBytes * FirstLocation +
                                    ComponentBytes * std::max<int>(Symbol.component, 0) * Elements;
        Value *First = MultiplyAdd(Memory.VertexCount, Number(Offset), Memory.Base);
        Value *Address = MultiplyAdd(Memory.Vertex, Number(VertexSize), First);
        std::optional<uint32_t> Location;
        if (!IsBuiltIn && Global) {
          auto gvInfoIt = Memory.Infos.find(Global);
          assert(gvInfoIt != Memory.Infos.end() && "Unable to find GV info in the map");
          Location = gvInfoIt->second.getLocation();
        }
        emitLocalStore(Address, ElementOffset, valueToStore, UseStlw, Location);
      }
    }
}

void ModuleUpdaterHelper::emitLocalStore(Value *Address, uint32_t Offset, Value *V, bool UseStlw,
                                         std::optional<uint32_t> Location) {
  constexpr unsigned LocalMemory = 3;
  IRBuilder<> Builder = getBuilder(nullptr);
  if (Offset)
    Address = Builder.CreateAdd(Address, Builder.getInt32(Offset));
  Type *T = V->getType();
  const bool IsInteger = T->isIntOrIntVectorTy();
  Type *Pointee = !UseStlw ? T : IsInteger ? Builder.getInt32Ty() : Builder.getFloatTy();
  Value *Pointer = Builder.CreateIntToPtr(Address, Pointee->getPointerTo(LocalMemory));
  Instruction *Store;
  if (UseStlw)
    Store = emitIntrinsicCall(IsInteger ? Intrinsic::zgpu_stlw : Intrinsic::zgpu_fstlw,
                              {Pointer->getType(), T}, {Pointer, V}, "", nullptr);
  else
    Store = Builder.CreateStore(V, Pointer);
  if (Location)
    Store->setMetadata(
        ModuleName::VsStlwHint,
        MDNode::get(getContext(), ConstantAsMetadata::get(Builder.getInt32(*Location))));
}

} // namespace zcc
