//===- StageMemory.cpp - Inputs and outputs that lie in memory ---------------===//

#include "Program/NamedPointers/StageMemory.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/StageRecords.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ElementPlaces.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using zgpu::ChipFlag;
using zgpu::ChipValue;
namespace AddressSpace = zgpu::AddressSpace;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

/// What front ends write into the lists of these variables.
enum class StageMemory::Kind : uint32_t {
  // These numbers come straight out of metadata and are cast without translation, so they must
  // keep their values. The numbers 1 and 10 have no name here.
  InvocationId = 0,
  BlockInput = 2, ///< gl_in
  BlockOutput = 3,
  VertexInput = 4,
  VertexOutput = 5,
  PatchInput = 6,
  PatchOutput = 7,
  OuterLevels = 8,
  InnerLevels = 9,
  PatchVertices = 11,
  BoundingBox = 12 ///< of shaders that were stored when it was an output: it keeps its zeros
};

constexpr uint32_t WordBytes = 4;
/// Four outer levels, then two inner ones.
constexpr uint32_t InnerLevelsOffset = 4 * WordBytes, TessLevelBytes = 6 * WordBytes;

// Fills Kinds from the list of the stage, then reads the sizes that the layout is computed from. A
// geometry shader needs just its input vertex count, while both tessellation stages read the hull
// and the domain record. Levels is made for TCS alone, so other code has to check IsTCS before it
// touches Levels.
StageMemory::StageMemory(LoweringState &State, ConstantBuffers &Constants)
    : State(State), Constants(Constants) {
  StringRef List = State.IsTCS   ? ModuleName::TcsIo
                   : State.IsTES ? ModuleName::TesIo
                   : State.IsGS  ? ModuleName::GsIo
                                 : StringLiteral("");
  // Stages other than these three have no list, and leave with Kinds empty.
  if (List.empty())
    return;
  // A shader without any such variable can still have to end a patch.
  const NamedMDNode *Nodes = State.M.getNamedMetadata(List);
  for (unsigned I = 0, E = Nodes ? Nodes->getNumOperands() : 0; I != E; ++I) {
    const MDNode *Node = Nodes->getOperand(I);
    auto *Variable = dyn_cast_or_null<GlobalVariable>(zgpu::getConstantOperand(Node, 0));
    // All bits set stands for a number that could not be read. ~Number is 0 for just that value,
    // so such an entry is skipped, as is one whose first operand is no global variable.
    uint32_t Number = ~0u;
    zgpu::readMetaWords(zgpu::getConstantOperand(Node, 1), Number);
    if (Variable && ~Number)
      Kinds[Variable] = Kind(Number);
  }

  // Hands back the initializer as well as filling the record, so that the caller can tell a module
  // without the record from one whose record holds zeros.
  auto Read = [&](StringRef Name, auto &Record) {
    const Constant *Words = zgpu::getGlobalInitializer(State.M, Name);
    zgpu::readMetaRecord(Words, Record);
    return Words;
  };
  if (State.IsGS) {
    zgpu::GeometryStageRecord Geometry = {};
    const Constant *metaGSGV = Read(ModuleName::GSMetaInfo, Geometry);
    assert((metaGSGV || Kinds.empty()) && "metaGV is null");
    GSInputVertices = Geometry.inputVertices;
    return;
  }
  zgpu::HullStageRecord Hull = {};
  zgpu::DomainStageRecord Evaluation = {};
  bool HasHull = Read(ModuleName::HSMetaInfo, Hull);
  // Read stands before HasHull so that Evaluation is filled in either case. The flag needs both
  // records, because code that sees it set takes the counts and sizes of the hull as constants,
  // too.
  HasDomainRecord = Read(ModuleName::DSMetaInfo, Evaluation) && HasHull;
  OutputControlPoints = Hull.outputPoints;
  // The record has the bytes of all control points together: 96 bytes for 3 points are 32 for
  // each. Without points there is nothing to divide by, and the size stays 0.
  BytesPerVertex = Hull.outputPoints ? Hull.pointBytes / Hull.outputPoints : 0;
  PatchBytes = Hull.patchBytes;
  Domain = Evaluation.domain;
  if (!State.IsTCS)
    return;
  TessLevels::Variables Names;
  // At most one variable of each kind is handed on. A kind that the shader doesn't use leaves its
  // name as Variables initializes it.
  for (const auto &[Variable, K] : Kinds) {
    auto *Named = const_cast<GlobalVariable *>(Variable);
    if (K == Kind::OuterLevels)
      Names.Outer = Named;
    if (K == Kind::InnerLevels)
      Names.Inner = Named;
    if (K == Kind::InvocationId)
      Names.InvocationId = Named;
  }
  Levels.emplace(State, Names);
}

//===----------------------------------------------------------------------===//
// Sizes and places
//===----------------------------------------------------------------------===//

Value *StageMemory::remember(Value *&Known, function_ref<Value *()> Make) {
  // Make runs for the first request, and later ones share its value. Accesses anywhere in the
  // shader use these values, so they have to be built at State.EntryPoint and not at the access
  // that happened to ask first. Known stays referenced while Make runs, so Make must not add
  // entries to SystemValues, where it may lie.
  return Known ? Known : Known = Make();
}

// Builds at the entry point, so both factors must already be available there.
Value *StageMemory::multiply(Value *A, Value *B) {
  IRBuilder<> Builder(State.EntryPoint);
  // Two constants fold into a constant. getPrimitiveStride and stayInside test for constants, and
  // a call would hide from them that the size is known.
  if (isa<Constant>(A) && isa<Constant>(B))
    return Builder.CreateMul(A, B);
  // This multiplies 24-bit numbers, so neither factor may need more bits than that. Counts,
  // strides and patch numbers are what it is used for.
  Function *Mul = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_umul24, {A->getType()});
  return Builder.CreateCall(Mul, {A, B});
}

// Finds the global that stands for the semantic and lets the updater turn it into an operand at
// the entry point. The value is one word and is kept for each semantic, so an input is set up once
// however many fields are taken from it.
Value *StageMemory::getSystemValue(uint32_t Semantic) {
  return remember(SystemValues[Semantic], [&]() -> Value * {
    const NamedMDNode *Inputs = State.M.getNamedMetadata(ModuleName::SymbolsInput);
    GlobalVariable *Input = Inputs ? zgpu::findSymbolGlobalById(Inputs, Semantic) : nullptr;
    assert(Input && "the shader lacks an input of the hardware");
    return State.Updater.createAddressOperand(Input, 1, State.EntryPoint).mValues[0];
  });
}

/// One word says which vertex of which primitive an invocation works on.
Value *StageMemory::getInputField(ChipValue Shift, ChipValue Width) {
  const zgpu::GpuCapabilities &Chip = zgpu::getTargetFeatures();
  IRBuilder<> Builder(State.EntryPoint);
  // Shifts the field down and masks it: a shift of 8 and a width of 5 give (Word >> 8) & 31.
  return Builder.CreateAnd(Builder.CreateLShr(getSystemValue(zgpu::Semantic::MergedShaderInfo),
                                              Chip.getUnsignedValue(Shift)),
                           maskTrailingOnes<uint32_t>(Chip.getUnsignedValue(Width)));
}

Value *StageMemory::getInvocation() {
  return remember(Invocation, [&] {
    return State.IsGS
               ? getInputField(ChipValue::ZV_GS_INVOCATION_SHIFT, ChipValue::ZV_GS_INVOCATION_WIDTH)
               : getInputField(ChipValue::ZV_TCS_INVOCATION_SHIFT,
                               ChipValue::ZV_TCS_INVOCATION_WIDTH);
  });
}

/// Vertices of a primitive that comes in.
Value *StageMemory::getInputVertices() {
  return remember(InputVertices, [&]() -> Value * {
    uint32_t Count = GSInputVertices;
    // For a geometry shader the test ends at IsGS, and Count keeps the number from its record. For
    // the others the call fills Count if the module has the number; otherwise the driver supplies
    // it at run time, and sizes that depend on it are no constants either.
    if (State.IsGS || readNamedMDInteger(State.M, ModuleName::TcsInputControlpoints, Count))
      return IRBuilder<>(State.EntryPoint).getInt32(Count);
    return Constants.loadNamedConstant(NamedConstant::VertexCount);
  });
}

/// The bytes of a primitive's vertices in local memory. Without the stage before, the driver knows.
Value *StageMemory::getPrimitiveStride() {
  return remember(PrimitiveStride, [&]() -> Value * {
    uint32_t VertexSize = 0;
    // Both the vertex count and the size of a vertex must be known: 3 vertices of 32 bytes fold to
    // 96. If one is missing, the whole product is loaded instead of being put together from a
    // known and an unknown half.
    if (isa<Constant>(getInputVertices()) &&
        readNamedMDInteger(State.M, ModuleName::PreviousVertexSize, VertexSize))
      return multiply(getInputVertices(), IRBuilder<>(State.EntryPoint).getInt32(VertexSize));
    return Constants.loadNamedConstant(NamedConstant::LWMPrimSize);
  });
}

/// Where the vertices of this primitive begin in local memory.
Value *StageMemory::getInputBase() {
  return remember(InputBase, [&] {
    // Which field of the word numbers the primitive depends on how the chip passes inputs to a
    // TCS. With a stride of 96 bytes, primitive 2 begins at 192.
    bool InLocalMemory =
        State.IsTCS && zgpu::getTargetFeatureFlag(ChipFlag::ZF_STAGE_INPUTS_IN_LOCAL_MEMORY);
    Value *Primitive =
        InLocalMemory ? getInputField(ChipValue::ZV_LOCAL_PRIMITIVE_SHIFT,
                                      ChipValue::ZV_LOCAL_PRIMITIVE_WIDTH)
                      : getInputField(ChipValue::ZV_PRIMITIVE_SHIFT, ChipValue::ZV_PRIMITIVE_WIDTH);
    return multiply(Primitive, getPrimitiveStride());
  });
}

Value *StageMemory::getOutputVertices() {
  return remember(OutputVertices, [&]() -> Value * {
    // A TCS knows its own outputs, and the stage behind it knows them if the hull record is there.
    // The same condition chooses the source in getPatchConstants, getTessLevels and
    // getPatchStride; it must stay the same in all of them, or the parts of a patch would no
    // longer join up.
    if (State.IsTCS || HasDomainRecord)
      return IRBuilder<>(State.EntryPoint).getInt32(OutputControlPoints);
    return Constants.loadNamedConstant(NamedConstant::TessControlPointCount);
  });
}

/// Where the per-patch outputs begin, behind those of the vertices.
Value *StageMemory::getPatchConstants() {
  return remember(PatchConstants, [&] {
    Value *VertexSize = State.IsTCS || HasDomainRecord
                            ? IRBuilder<>(State.EntryPoint).getInt32(BytesPerVertex)
                            : Constants.loadNamedConstant(NamedConstant::TessControlPointSize);
    // The outputs of all vertices come first in a patch, so their total size is the distance to
    // skip.
    Value *Size = multiply(getOutputVertices(), VertexSize);
    return IRBuilder<>(State.EntryPoint).CreateAdd(getPatchOffset(), Size);
  });
}

Value *StageMemory::getTessLevels() {
  return remember(TessLevels, [&] {
    // The levels follow the per-patch outputs directly, without padding between them.
    Value *Size = State.IsTCS || HasDomainRecord
                      ? IRBuilder<>(State.EntryPoint).getInt32(PatchBytes)
                      : Constants.loadNamedConstant(NamedConstant::TessPatchConstSize);
    return IRBuilder<>(State.EntryPoint).CreateAdd(getPatchConstants(), Size);
  });
}

/// The bytes of a patch.
Value *StageMemory::getPatchStride() {
  return remember(PatchStride, [&]() -> Value * {
    IRBuilder<> Builder(State.EntryPoint);
    // A patch is its vertices, its per-patch outputs and six levels. With 3 control points of 32
    // bytes and 16 bytes for the patch, that is 96 + 16 + 24 = 136. Patch 2 then begins at 272,
    // its per-patch outputs at 368 and its levels at 384, and it ends at 408, where patch 3
    // begins.
    if (State.IsTCS || HasDomainRecord)
      return Builder.getInt32(OutputControlPoints * BytesPerVertex + PatchBytes + TessLevelBytes);
    // The same sum out of the driver's numbers. It isn't a constant, which is how stayInside
    // recognizes stages that were not linked together.
    Value *Vertices = multiply(Constants.loadNamedConstant(NamedConstant::TessControlPointSize),
                               Constants.loadNamedConstant(NamedConstant::TessControlPointCount));
    Value *Constant = Constants.loadNamedConstant(NamedConstant::TessPatchConstSize);
    return Builder.CreateAdd(Builder.CreateAdd(Vertices, Constant),
                             Builder.getInt32(TessLevelBytes));
  });
}

/// Where the memory of this patch begins.
Value *StageMemory::getPatchOffset() {
  return remember(PatchOffset, [&] {
    return multiply(getSystemValue(zgpu::Semantic::RelativePatchId), getPatchStride());
  });
}

/// The stage before may be of another program, and hand on less than this shader reads. Then the
/// first place of the patch or primitive is read, which is there always.
Value *StageMemory::stayInside(Value *Address, Memory Where, Type *T, IRBuilder<> &Builder) {
  if (!State.Options.IsUntrusted)
    return Address;
  const bool IsPatch = Where == Memory::Patch;
  Value *Size = IsPatch ? getPatchStride() : getPrimitiveStride();
  if (isa<Constant>(Size)) // the stages are linked together, and fit
    return Address;
  Value *First = IsPatch ? getPatchOffset() : getInputBase();
  // The last byte of the T has to fit, too: in a patch of 136 bytes, 16 bytes may begin at 120 at
  // the latest, so End is 136 - 15 = 121 and the comparison is a strict one.
  Value *End = Builder.CreateSub(Size, Builder.getInt32(State.DL.getTypeStoreSize(T) - 1));
  // The comparison is unsigned, so an address before First wraps to a large number and fails the
  // same test as one behind the end.
  Value *IsInside = Builder.CreateICmpULT(Builder.CreateSub(Address, First), End);
  return Builder.CreateSelect(IsInside, Address, First);
}

/// The tessellator's record of this patch: the primitive's number, then the levels.
Value *StageMemory::getTessFactorRecord() {
  return remember(TessFactorRecord, [&] {
    // One word for the primitive and one for each level that the domain has: domain 1 has 2 levels
    // and takes 12 bytes, domain 2 has 4 and takes 20, domain 3 has 6 and takes 28. This has to
    // agree with the table in writeTessFactors and with the cases in finish.
    Value *Stride = HasDomainRecord
                        ? IRBuilder<>(State.EntryPoint).getInt32(8 * (Domain - 1) + 12)
                        : Constants.loadNamedConstant(NamedConstant::TessPatchTessFactorSize);
    return multiply(getSystemValue(zgpu::Semantic::RelativePatchId), Stride);
  });
}

/// Vectors of the variable, for each vertex or for the patch.
uint32_t StageMemory::countElements(const GlobalVariable &Variable, Kind K) {
  uint32_t Elements = 1;
  Type *T = Variable.getValueType();
  // The outermost array of a per-vertex variable counts vertices and is left out. [32 x [2 x [3 x
  // <4 x float>]]] has 6 elements for each vertex; as a patch variable, the same type would have
  // 192.
  if (K != Kind::PatchInput && K != Kind::PatchOutput && T->isArrayTy()) // the vertices
    T = T->getArrayElementType();
  for (; T->isArrayTy(); T = T->getArrayElementType())
    Elements *= T->getArrayNumElements();
  return Elements;
}

/// How far the variable's array lies behind the start, for each vertex.
uint32_t StageMemory::getSlotOffset(GlobalVariable *Variable, Kind K) const {
  const zgpu::ZGPUSymbolInfo *Info = State.getSymbolInfo(Variable);
  assert(Info && "the variable has no record");
  // The location counts components: the upper bits are the slot and the lowest two are the
  // component within it.
  uint32_t Location = Info->getLocation();
  const bool IsPatch = K == Kind::PatchInput || K == Kind::PatchOutput;
  bool IsOutput = K == Kind::VertexOutput || K == Kind::BlockOutput;
  // The members of the built-in block have no location of their own, so the updater looks up their
  // offset by the symbol's id.
  if (K == Kind::BlockInput || K == Kind::BlockOutput)
    return State.Updater.getPerVertexOffset(Info->getId(), IsOutput);

  // An array of an array takes its component once for each element.
  const uint32_t Elements = hasElementsApart(*Variable, K) ? 1 : countElements(*Variable, K);
  // User variables lie behind the built-in ones of the vertex; patch variables have none before
  // them.
  uint32_t BuiltInSize = IsPatch ? 0 : State.Updater.getPerVertexSize(IsOutput);
  // With 32 built-in bytes and 16 bytes for a location, location 9 is slot 2, component 1: 32 + 32
  // + 4 = 68. An array of 3 elements that are not kept apart begins at 32 + 32 + 12 = 76, since
  // its first component already takes 3 words.
  return BuiltInSize + Location / 4 * getLocationBytes(State.Options.IsVulkan) +
         Elements * (Location & 3) * WordBytes;
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

Value *StageMemory::getPointer(Type *T, Value *Offset, Memory Where, IRBuilder<> &Builder) {
  // An offset into local memory is the address itself. The other two kinds of memory are reached
  // through a base that the driver supplies, one for patches and one for the tessellator's
  // records.
  if (Where == Memory::Local)
    return Builder.CreateIntToPtr(Offset, T->getPointerTo(AddressSpace::Local));
  bool Is64Bit = State.DL.getPointerSizeInBits(AddressSpace::Global) == 64;
  uint32_t Number = Where == Memory::Patch ? (Is64Bit ? NamedConstant::PatchGlobalBasePtr64
                                                      : NamedConstant::PatchGlobalBasePtr32)
                                           : (Is64Bit ? NamedConstant::TessFactorGlobalBasePtr64
                                                      : NamedConstant::TessFactorGlobalBasePtr32);
  Value *Base = Constants.loadNamedConstant(Number);
  // A constant comes last: instructions add it to the address that neighbours have in common.
  const APInt *Fixed = nullptr;
  // Splits x + 16 so that the sum becomes (Base + x) + 16. Accesses that differ only in the
  // constant then share Base + x.
  if (Value * Variable; match(Offset, m_Add(m_Value(Variable), m_APInt(Fixed))))
    Offset = Variable;
  if (Is64Bit) {
    Base = Builder.CreateBitCast(Base, Builder.getInt64Ty());
    // Without a constant that is added to it, an offset can be negative.
    const bool IsSigned = Fixed && Fixed->isStrictlyPositive();
    // Say the offset was -16 + 32, which is 16. Once 32 is split off, -16 has to be extended with
    // its sign, or the address would land 4 GiB too far. With a constant that isn't positive, the
    // rest is the larger part and is extended with zeros.
    Offset = IsSigned ? Builder.CreateSExt(Offset, Base->getType())
                      : Builder.CreateZExt(Offset, Base->getType());
  }
  Value *Address = Builder.CreateAdd(Base, Offset);
  if (Fixed)
    Address = Builder.CreateAdd(Address,
                                ConstantInt::getSigned(Address->getType(), Fixed->getSExtValue()));
  return Builder.CreateIntToPtr(Address, T->getPointerTo(AddressSpace::Global));
}

/// Numbers from the memory of a wave, one or up to four at once.
Value *StageMemory::readLocalWaveMemory(Type *T, Value *Address, IRBuilder<> &Builder) {
  Type *Element = T->getScalarType();
  const unsigned Count = getVectorLength(T);
  constexpr unsigned MostAtOnce = 4;
  // Longer vectors are put together from single elements, each read by a call of this function
  // with the scalar type. The addresses advance by the element's size, so 8 halves are read at
  // steps of 2 bytes.
  if (Count > MostAtOnce) {
    Value *All = UndefValue::get(T);
    for (unsigned First = 0; First != Count; ++First)
      All = Builder.CreateInsertElement(
          All,
          readLocalWaveMemory(
              Element,
              Builder.CreateAdd(Address,
                                Builder.getInt32(First * State.DL.getTypeAllocSize(Element))),
              Builder),
          First);
    return All;
  }
  const unsigned Bits = Element->getPrimitiveSizeInBits();
  assert(Bits >= 16 && "no stage writes smaller numbers");
  // The intrinsic is declared for integers of the same width, and the result is cast back
  // afterwards: <3 x float> is read as <3 x i32>.
  Type *Number = Builder.getIntNTy(Bits);
  Type *Result = Count == 1 ? Number : FixedVectorType::get(Number, Count);
  Function *Read = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_ldlw, {Result});
  // The pointer is one to i32 whatever is read. How much is read follows from the result type of
  // the intrinsic alone.
  Value *Pointer = Builder.CreateIntToPtr(Address, Builder.getInt32Ty()->getPointerTo());
  return Builder.CreateBitCast(Builder.CreateCall(Read, {Pointer, Builder.getInt32(0)}), T);
}

Value *StageMemory::read(Type *T, Value *Offset, Memory Where, IRBuilder<> &Builder) {
  // An ordinary load reaches local memory just for a TCS on chips with this flag. A geometry
  // shader uses the wave's own read instruction on every chip.
  if (Where == Memory::Local &&
      !(State.IsTCS && zgpu::getTargetFeatureFlag(ChipFlag::ZF_STAGE_INPUTS_IN_LOCAL_MEMORY)))
    return readLocalWaveMemory(T, Offset, Builder);
  // Places are multiples of a word at best, so a double may claim an alignment of 4 and no more,
  // while a half claims 2.
  return Builder.CreateAlignedLoad(T, getPointer(T, Offset, Where, Builder),
                                   Align(std::min<uint64_t>(4, T->getScalarSizeInBits() / 8)));
}

// Has no special path for local memory as read has: what is written here goes to the patch or to
// the tessellator's record, and the inputs in local memory are only read.
void StageMemory::write(Value *V, Value *Offset, Memory Where, IRBuilder<> &Builder) {
  Type *T = V->getType();
  Builder.CreateAlignedStore(V, getPointer(T, Offset, Where, Builder),
                             Align(std::min<uint64_t>(4, T->getScalarSizeInBits() / 8)));
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

/// Built-in inputs that are numbers and need no memory; null for the others.
Value *StageMemory::getNumber(Kind K) {
  if (K == Kind::InvocationId)
    return getInvocation();
  if (K != Kind::PatchVertices)
    return nullptr;
  IRBuilder<> Builder(State.EntryPoint);
  uint32_t Count = 0;
  // A TCS asks for the vertices of the patch that comes in, a TES for those that the TCS has put
  // out. The two come from different records, and the driver's number stands in for whichever is
  // absent.
  if (State.IsTCS && readNamedMDInteger(State.M, ModuleName::TcsInputControlpoints, Count))
    return Builder.getInt32(Count);
  if (State.IsTES && HasDomainRecord)
    return Builder.getInt32(OutputControlPoints);
  return Constants.loadNamedConstant(NamedConstant::GLPatchVerticesIn);
}

/// How many whole units Bytes are, and what is left. Parts of an address can be negative: that of
/// `gl_in[i - 1]` has an offset before the first vertex.
static std::pair<int64_t, uint32_t> divide(int64_t Bytes, uint32_t Unit) {
  // Rounds down where C++ would round toward zero, and keeps the rest in 0 to Unit - 1: -16 bytes
  // in units of 64 are {-1, 48}, which is byte 48 of the vertex before. Unit must not be 0. It is
  // widened to 64 bits with a sign, so the arithmetic stays signed.
  const int64_t Rest = (Bytes % Unit + Unit) % Unit;
  return {(Bytes - Rest) / Unit, Rest};
}

static Type *getInnermostElement(Type *T) {
  while (auto *Array = dyn_cast<ArrayType>(T))
    T = Array->getElementType();
  return T;
}

/// Some modules keep vectors of three without the gap behind them. Those of GLSL have no gap.
bool StageMemory::hasPackedTriples(const GlobalVariable &Variable) const {
  Type *T = getInnermostElement(Variable.getValueType());
  // The last condition compares the allocated size with three scalars. A <3 x float> that takes 16
  // bytes instead of 12 has a gap to remove; a type without one keeps its offsets.
  return State.Options.IsVulkan && State.M.getNamedMetadata(ModuleName::AllocsizeVec312) &&
         getVectorLength(T) == 3 &&
         State.DL.getTypeAllocSize(T) > 3 * State.DL.getTypeAllocSize(T->getScalarType());
}

// Rewrites an offset that counts vectors with a gap into one that counts them without. It works on
// the whole offset from the start of the variable, over vertices and array elements alike, because
// all of them consist of such vectors.
void StageMemory::packTriples(zgpu::AddressTerms &Place, Type *T, IRBuilder<> &Builder) const {
  T = getInnermostElement(T);
  // For <3 x float>, Size is 16 and Packed is 12. Byte 40 is vector 2, byte 8, and moves to 2 * 12
  // + 8 = 32.
  const uint32_t Size = State.DL.getTypeAllocSize(T), Packed = Size / 4 * 3;
  auto Pack = [&](int64_t Offset) {
    const auto [Vectors, Rest] = divide(Offset, Size);
    return Vectors * Packed + Rest;
  };
  // If every index steps over whole vectors, the component is fixed by the constant part alone.
  // Then it is enough to change the factors, and an index times 16 becomes the same index times
  // 12.
  if (all_of(Place.Terms, [&](const auto &Term) { return !divide(Term.second, Size).second; })) {
    // The offset is kept without a sign but can stand for a negative number, so it is read as
    // signed before it is divided.
    Place.Offset = Pack(int32_t(Place.Offset));
    for (auto &Term : Place.Terms)
      Term.second = Pack(Term.second);
    return;
  }
  // Only the shader knows which vector that is.
  Value *Offset = zgpu::emitAddressOffset(Builder, Place);
  // Place may be emptied only now that its sum has been emitted. The shift and the mask need Size
  // to be a power of two, as it is for a vector of three with its gap.
  Place = {};
  Place.Terms.push_back({Builder.CreateLShr(Offset, Log2_32(Size)), Packed});
  Place.Terms.push_back({Builder.CreateAnd(Offset, Size - 1), 1});
}

/// The neighbour's block can have other members than gl_in or gl_out. The link has decided where
/// they are.
void StageMemory::followBlockLayout(zgpu::AddressTerms &Place, const GlobalVariable &Variable,
                                    bool IsOutput, IRBuilder<> &Builder) const {
  auto *Vertices = dyn_cast<ArrayType>(Variable.getValueType());
  auto *Block = Vertices ? dyn_cast<StructType>(Vertices->getElementType()) : nullptr;
  const NamedMDNode *Offsets = State.M.getNamedMetadata(
      IsOutput ? ModuleName::OutputGlPervertexOffset : ModuleName::InputGlPervertexOffset);
  // The bytes of one vertex's block as the link has laid it out. Without them, or without the list
  // of offsets, the place stays as the shader's own type has it.
  const uint32_t Stride = State.Updater.getPerVertexSize(IsOutput, 1);
  if (!Block || !Offsets || !Stride)
    return;
  const StructLayout *Layout = State.DL.getStructLayout(Block);
  const uint32_t Size = State.DL.getTypeAllocSize(Block);
  auto GetNewOffset = [&](unsigned Member) {
    return zgpu::getIntOperand(Offsets->getOperand(Member), 0).value_or(0);
  };
  // If the stride and the offset of each member agree with the shader's own layout, there is
  // nothing to translate, and no instructions are added.
  bool IsSame = Stride == Size && Offsets->getNumOperands() >= Block->getNumElements();
  for (unsigned I = 0; IsSame && I != Block->getNumElements(); ++I)
    IsSame = GetNewOffset(I) == Layout->getElementOffset(I);
  if (IsSame)
    return;
  if (any_of(Place.Terms, [&](const auto &Term) { return divide(Term.second, Size).second; })) {
    // A pointer from several places, or an index such as I - 1, whose constant part lies in another
    // member: only the shader knows which member of which vertex that is.
    Value *Offset = zgpu::emitAddressOffset(Builder, Place), *InBlock = nullptr;
    // Splits the run-time offset into a vertex and a byte within the old block, and translates
    // only the byte.
    Value *InOld = Builder.CreateURem(Offset, Builder.getInt32(Size));
    for (unsigned I = 0; I != std::min(Block->getNumElements(), Offsets->getNumOperands()); ++I) {
      const uint32_t Start = Layout->getElementOffset(I);
      // Moves the byte by the distance between the member's old and new start. If a member moves
      // from 20 to 16, byte 24 becomes 20. The members come in ascending order, so each select
      // replaces the choice before it as long as the byte isn't before that member, and the last
      // one that fits wins.
      Value *Here = Builder.CreateAdd(InOld, Builder.getInt32(GetNewOffset(I) - Start));
      InBlock = InBlock ? Builder.CreateSelect(
                              Builder.CreateICmpUGE(InOld, Builder.getInt32(Start)), Here, InBlock)
                        : Here;
    }
    Place = {};
    Place.Terms.push_back({Builder.CreateUDiv(Offset, Builder.getInt32(Size)), Stride});
    Place.Terms.push_back({InBlock ? InBlock : InOld, 1});
    return;
  }
  // Each index steps over whole blocks here, so the constant part alone names the member.
  const auto [Vertex, Byte] = divide(int32_t(Place.Offset), Size);
  const unsigned Member = Layout->getElementContainingOffset(Byte);
  if (Member >= Offsets->getNumOperands())
    return;
  // With old blocks of 48 bytes, new ones of 32, and a member that moves from 20 to 16, offset -28
  // is vertex -1, byte 20. It becomes -32 + 20 - 20 + 16 = -16, which is byte 16 of the new vertex
  // -1.
  Place.Offset = Vertex * Stride + Byte - Layout->getElementOffset(Member) + GetNewOffset(Member);
  for (auto &Term : Place.Terms)
    Term.second = divide(Term.second, Size).first * Stride;
}

/// Vulkan has each member of the block for all vertices, one after the other, but GLSL's gl_in and
/// gl_out are arrays of blocks. Returns false for other variables.
bool StageMemory::separateMembers(zgpu::AddressTerms &Place, const GlobalVariable &Variable,
                                  bool IsOutput, Value *Vertices, IRBuilder<> &Builder) const {
  auto *Array = dyn_cast<ArrayType>(Variable.getValueType());
  auto *Block = Array ? dyn_cast<StructType>(Array->getElementType()) : nullptr;
  const NamedMDNode *Offsets = State.M.getNamedMetadata(
      IsOutput ? ModuleName::OutputGlPervertexOffset : ModuleName::InputGlPervertexOffset);
  if (!Block || !Offsets)
    return false;
  const StructLayout *Layout = State.DL.getStructLayout(Block);
  const uint32_t Size = State.DL.getTypeAllocSize(Block);
  // The start is given in bytes for one vertex. The array of the member really begins at that
  // number times the vertices, since the members before it are stored for all vertices.
  auto GetStart = [&](unsigned Member) -> uint32_t {
    return Member < Offsets->getNumOperands()
               ? zgpu::getIntOperand(Offsets->getOperand(Member), 0).value_or(0)
               : 0;
  };
  auto GetBytes = [&](unsigned Member) -> uint32_t {
    // The stage before may write more distances than this one reads.
    constexpr unsigned FirstOfMembers = 2;
    // For inputs, the size that the stage before has used decides the step from vertex to vertex.
    // Where there is none, and for outputs, it is the size of the member's own type.
    const uint32_t Written =
        IsOutput ? 0 : State.Updater.getPerVertexSize(/*IsOutput=*/false, FirstOfMembers + Member);
    return Written ? Written : uint32_t(State.DL.getTypeAllocSize(Block->getElementType(Member)));
  };
  if (none_of(Place.Terms, [&](const auto &Term) { return divide(Term.second, Size).second; })) {
    const auto [Vertex, Byte] = divide(int32_t(Place.Offset), Size);
    const unsigned Member = Layout->getElementContainingOffset(Byte);
    // Take gl_in[2].gl_PointSize with blocks of 32 bytes, the member at 16 and 4 bytes long, and 3
    // vertices. This line gives 2 * 4 + 16 - 16 = 8. The start adds 3 * 16 = 48 below, which makes
    // 56: behind three positions and two point sizes.
    Place.Offset = Vertex * GetBytes(Member) + Byte - Layout->getElementOffset(Member);
    for (auto &Term : Place.Terms)
      Term.second = divide(Term.second, Size).first * GetBytes(Member);
    if (GetStart(Member))
      Place.Terms.push_back({Vertices, GetStart(Member)});
    return true;
  }
  // Only the shader knows which member that is.
  Value *Offset = zgpu::emitAddressOffset(Builder, Place), *Found = nullptr;
  // The parts of the address are summed by now, so the vertex and the byte within its block can be
  // found by unsigned division.
  Value *Vertex = Builder.CreateUDiv(Offset, Builder.getInt32(Size));
  Value *InBlock = Builder.CreateURem(Offset, Builder.getInt32(Size));
  for (unsigned I = 0; I != Block->getNumElements(); ++I) {
    Value *const First = Builder.getInt32(Layout->getElementOffset(I));
    // Computes the complete place for each member as if the access were in it, and the selects
    // keep the last member that doesn't begin behind the byte. Start and step both depend on the
    // member, so the vertex can't be split off as a common term.
    Value *Here = Builder.CreateAdd(Builder.CreateMul(Vertices, Builder.getInt32(GetStart(I))),
                                    Builder.CreateMul(Vertex, Builder.getInt32(GetBytes(I))));
    Here = Builder.CreateAdd(Here, Builder.CreateSub(InBlock, First));
    Found = Found ? Builder.CreateSelect(Builder.CreateICmpUGE(InBlock, First), Here, Found) : Here;
  }
  Place = {};
  Place.Terms.push_back({Found, 1});
  return true;
}

/// What the variable takes for each vertex, or for the patch.
uint32_t StageMemory::getBytes(GlobalVariable &Variable, Kind K) const {
  Type *T = Variable.getValueType();
  if (K != Kind::PatchInput && K != Kind::PatchOutput && T->isArrayTy())
    T = T->getArrayElementType();
  const bool IsBlock = K == Kind::BlockInput || K == Kind::BlockOutput;
  // followBlockLayout has already moved a place to the strides of the link, so the size has to be
  // the link's as well. Vulkan's blocks are measured by their type, because their members are
  // separated later.
  const uint32_t BlockBytes = IsBlock && !State.Options.IsVulkan
                                  ? State.Updater.getPerVertexSize(K == Kind::BlockOutput, 1)
                                  : 0;
  const uint32_t Bytes = State.DL.getTypeAllocSize(T);
  // Has to match what packTriples does to the offsets: four <3 x float> take 64 bytes by their
  // type and 48 when packed.
  return BlockBytes ? BlockBytes : hasPackedTriples(Variable) ? Bytes / 4 * 3 : Bytes;
}

/// Whether the link had to give each element of an array the place of its own location.
bool StageMemory::hasElementsApart(GlobalVariable &Variable, Kind K) const {
  const bool IsOutput = K == Kind::VertexOutput || K == Kind::PatchOutput;
  const uint32_t Elements = countElements(Variable, K);
  // Asks for more than one element, for elements that are small enough, and for a module in which
  // the link did this. getSlotOffset asks the same question, so the start of the array and the
  // steps inside of it follow the same layout.
  return Elements > 1 && getBytes(Variable, K) <= Elements * MostBytesOfElementsApart &&
         zcc::hasElementsApart(State.M, IsOutput);
}

void StageMemory::moveElementsApart(zgpu::AddressTerms &Place, GlobalVariable &Variable, Kind K,
                                    Value *Vertices, IRBuilder<> &Builder) {
  if (!hasElementsApart(Variable, K))
    return;
  // Take float[2] for each of 3 vertices, and locations of 16 bytes. Bytes is 8 and ElementBytes
  // is 4. Element 1 of vertex 1 is at offset 12, which becomes 1 * 4 within the element's own
  // array, plus 1 * 3 * 16 to reach that array: 52. The offset must already be packed, since
  // getBytes counts packed vectors.
  const uint32_t Bytes = getBytes(Variable, K), ElementBytes = Bytes / countElements(Variable, K);
  Value *Offset = zgpu::emitAddressOffset(Builder, Place);
  Value *InVertex = Builder.CreateURem(Offset, Builder.getInt32(Bytes));
  Value *Element = Builder.CreateUDiv(InVertex, Builder.getInt32(ElementBytes));
  Place = {};
  Place.Terms.push_back({Builder.CreateUDiv(Offset, Builder.getInt32(Bytes)), ElementBytes});
  Place.Terms.push_back({Builder.CreateURem(InVertex, Builder.getInt32(ElementBytes)), 1});
  Place.Terms.push_back(
      {Builder.CreateMul(Element, Vertices), getLocationBytes(State.Options.IsVulkan)});
}

/// Shaders that nobody trusts stay inside of a variable when they ask for a T in it. It has Bytes
/// for each of Count vertices, and behind it lie other patches. What isn't there is taken from the
/// first vertex.
void StageMemory::limit(zgpu::AddressTerms &Place, Value *Count, uint32_t Bytes, Type *T,
                        IRBuilder<> &Builder) {
  // The constant part, brought into the first vertex, is the fallback: -28 with 32 bytes for a
  // vertex gives 4. It is known here, so it can't depend on the index that led outside.
  const uint32_t InFirst = divide(int32_t(Place.Offset), Bytes).second;
  Value *Offset = zgpu::emitAddressOffset(Builder, Place);
  // 3 vertices of 32 bytes end at 96, so 16 bytes have to begin below 96 - 15 = 81. A negative
  // offset is large when compared without a sign, and takes the fallback, too.
  Value *End = Builder.CreateSub(multiply(Count, Builder.getInt32(Bytes)),
                                 Builder.getInt32(State.DL.getTypeStoreSize(T) - 1));
  Value *IsInside = Builder.CreateICmpULT(Offset, End);
  Place = {};
  Place.Terms.push_back({Builder.CreateSelect(IsInside, Offset, Builder.getInt32(InFirst)), 1});
}

// Begins with the offset inside of the variable as its type describes it and changes it step by
// step: to the layout of the block, to packed vectors, to the limits, to the stored order of
// elements or members, and last to the start of the variable and of the patch. Each step expects
// the form that the one before leaves, so their order matters. Where tells the caller which memory
// the address is for.
Value *StageMemory::getAddress(Instruction *Access, GlobalVariable *Variable, Kind K, Memory &Where,
                               IRBuilder<> &Builder) {
  zgpu::AddressTerms Place = zgpu::decomposeAddressTerms(getAccessedPointer(Access), State.DL);
  Type *T = getLoadStoreType(Access);
  const bool IsUntrusted = State.Options.IsUntrusted;
  Where = Memory::Patch;
  if (K == Kind::OuterLevels || K == Kind::InnerLevels) {
    // Passes PatchOutput so that getBytes doesn't take the array of levels for vertices: four
    // outer levels are 16 bytes, not 4. The limit counts from the start of the variable, so it
    // comes before the inner levels' offset is added.
    if (IsUntrusted)
      limit(Place, Builder.getInt32(1), getBytes(*Variable, Kind::PatchOutput), T, Builder);
    Place.Offset += K == Kind::InnerLevels ? InnerLevelsOffset : 0;
    Place.Terms.push_back({getTessLevels(), 1});
    return zgpu::emitAddressOffset(Builder, Place);
  }

  if (!State.Options.IsVulkan && (K == Kind::BlockInput || K == Kind::BlockOutput))
    followBlockLayout(Place, *Variable, K == Kind::BlockOutput, Builder);
  if (hasPackedTriples(*Variable))
    packTriples(Place, Variable->getValueType(), Builder);

  if (K == Kind::PatchInput || K == Kind::PatchOutput) {
    // The limit must come before the elements are moved apart, because afterwards the variable is
    // no longer one range of bytes that a single comparison can cover.
    if (IsUntrusted)
      limit(Place, Builder.getInt32(1), getBytes(*Variable, K), T, Builder);
    moveElementsApart(Place, *Variable, K, Builder.getInt32(1), Builder);
    Place.Offset += getSlotOffset(Variable, K);
    Place.Terms.push_back({getPatchConstants(), 1});
    return stayInside(zgpu::emitAddressOffset(Builder, Place), Where, T, Builder);
  }
  // A TES reads what the TCS has put into the memory of the patch. TCS and geometry shaders read
  // the vertices of the stage before from local memory.
  bool IsInputFromVertices = !State.IsTES && (K == Kind::BlockInput || K == Kind::VertexInput);
  if (IsInputFromVertices)
    Where = Memory::Local;
  if (IsUntrusted) {
    Value *Count = IsInputFromVertices ? getInputVertices() : getOutputVertices();
    limit(Place, Count, getBytes(*Variable, K), T, Builder);
  }
  // OpenGL ES keeps the built-in block of each vertex together.
  bool IsBlock = K == Kind::BlockInput || K == Kind::BlockOutput;
  // Here each variable is stored for all vertices before the next one begins, so its start is its
  // slot times the vertex count. A block of OpenGL ES skips this: it lies at the start of the
  // patch or primitive, and its vertices already have the right stride.
  if (State.Options.IsVulkan || !IsBlock) {
    Value *Count = IsInputFromVertices ? getInputVertices() : getOutputVertices();
    if (!IsBlock)
      moveElementsApart(Place, *Variable, K, Count, Builder);
    const bool IsSeparate =
        IsBlock && separateMembers(Place, *Variable, K == Kind::BlockOutput, Count, Builder);
    // separateMembers has added the member's start already, so adding the slot again would count
    // it twice.
    const uint32_t Slot = IsSeparate ? 0 : getSlotOffset(Variable, K);
    // With 3 vertices and a slot at 68, 204 goes into the constant part, which getPointer can then
    // add last. A count that is only known at run time needs a term of its own, but not for a slot
    // of 0.
    if (auto *Number = dyn_cast<ConstantInt>(Count))
      Place.Offset += Number->getZExtValue() * Slot;
    else if (Slot) // both are small
      Place.Terms.push_back({zgpu::createCall(Builder, Intrinsic::zgpu_umul24, {Count->getType()},
                                              {Count, Builder.getInt32(Slot)}),
                             1});
  }
  Place.Terms.push_back({IsInputFromVertices ? getInputBase() : getPatchOffset(), 1});
  return stayInside(zgpu::emitAddressOffset(Builder, Place), Where, T, Builder);
}

// Variable must be one of Kinds, since lookup gives 0 for any other and 0 is InvocationId. The
// access is handled by the first case that fits: a constant, a number, a register, and last
// memory.
void StageMemory::lowerAccess(Instruction *Access, GlobalVariable *Variable) {
  Kind K = Kinds.lookup(Variable);
  auto *Store = dyn_cast<StoreInst>(Access);
  if (K == Kind::BoundingBox)
    return State.replace(Access, Store ? nullptr : Constant::getNullValue(Access->getType()));
  IRBuilder<> Builder(Access);
  // The number is a 32-bit integer, but the access may want another width or a float type. It is
  // resized as an unsigned integer first, then its bits are taken as the wanted type.
  if (Value *Number = getNumber(K)) {
    assert(!Store && "Invalid Tessellation I/O stores");
    return State.replace(
        Access, Builder.CreateBitCast(
                    Builder.CreateZExtOrTrunc(
                        Number, Builder.getIntNTy(Access->getType()->getScalarSizeInBits())),
                    Access->getType()));
  }
  bool IsWritten = K == Kind::BlockOutput || K == Kind::VertexOutput || K == Kind::PatchOutput ||
                   K == Kind::OuterLevels || K == Kind::InnerLevels;
  assert((!Store || (State.IsTCS && IsWritten)) && "Invalid Tessellation I/O stores");
  assert((isa<LoadInst>(Access) || Store) && "only loads and stores reach the memory of a stage");
  if ((K == Kind::OuterLevels || K == Kind::InnerLevels) && State.IsTCS) {
    // Set for loads as well as stores, and finish builds the end of the patch by it. So all
    // accesses have to be lowered before finish runs.
    HasTessLevels = true;
    if (Levels->areInRegisters())
      return Levels->lowerAccess(Access);
  }
  Memory Where;
  // Sets Where, which read and write need to pick the base and the kind of instruction.
  Value *Address = getAddress(Access, Variable, K, Where, Builder);
  if (Store) {
    write(Store->getValueOperand(), Address, Where, Builder);
    return State.replace(Access, nullptr);
  }
  State.replace(Access, read(Access->getType(), Address, Where, Builder));
}

//===----------------------------------------------------------------------===//
// The end of a patch
//===----------------------------------------------------------------------===//

/// Other invocations may have written what comes next.
static void waitForOthers(IRBuilder<> &Builder) {
  Function *Sync = Intrinsic::getDeclaration(Builder.GetInsertBlock()->getModule(),
                                             Intrinsic::zgpu_nop_with_sync);
  Builder.CreateCall(Sync, {Builder.getInt16(1), Builder.getInt16(2)});
}

/// The next stage may read the levels, too.
void StageMemory::storeTessFactorsFromLocals(IRBuilder<> &Builder) {
  uint32_t ReadBytes = TessLevelBytes;
  if (HasDomainRecord)
    readNamedMDInteger(State.M, ModuleName::GlslTesReadTessfactorSize, ReadBytes);
  // Keeps the levels that this shader has written and the next stage reads. 24 bytes give the mask
  // 63 for all six; 16 bytes give 15, the outer ones alone.
  const unsigned Wanted = Levels->getWritten() & maskTrailingOnes<unsigned>(ReadBytes / WordBytes);
  if (!Wanted)
    return;
  // The stores may end up in a block of their own. Builder goes back to this instruction
  // afterwards, so that what follows runs for patches without any level, too.
  Instruction *Behind = &*Builder.GetInsertPoint();
  // It doesn't run for a patch whose levels are all 0.
  if (Value *IsDrawn = Levels->getNonZeroTessFactorFlag(Builder))
    Builder.SetInsertPoint(SplitBlockAndInsertIfThen(IsDrawn, Behind, false));
  for (unsigned I = 0; I != TessLevels::Count; ++I)
    if (Wanted >> I & 1)
      write(Levels->get(I, Builder),
            Builder.CreateAdd(getTessLevels(), Builder.getInt32(I * WordBytes)), Memory::Patch,
            Builder);
  Builder.SetInsertPoint(Behind);
}

void StageMemory::writeTessFactors(unsigned Domain, IRBuilder<> &Builder) {
  struct Numbers {
    unsigned Outer, Inner;
  };
  // Outer and inner levels for each domain. Domain 0 has none, and a number beyond the table
  // writes nothing.
  static constexpr Numbers OfDomain[] = {{0, 0}, {2, 0}, {3, 1}, {4, 2}};
  if (Domain >= std::size(OfDomain))
    return;
  // Each read waits for memory, so all come before the first write.
  SmallVector<Value *, TessLevels::Count> Copied;
  // The source differs, but the order in Copied doesn't: first the outer levels, then the inner
  // ones, as the record wants them.
  auto Read = [&](unsigned I) {
    Copied.push_back(Levels->areInRegisters()
                         ? Levels->get(I, Builder)
                         : read(Builder.getFloatTy(),
                                Builder.CreateAdd(getTessLevels(), Builder.getInt32(I * WordBytes)),
                                Memory::Patch, Builder));
  };
  for (unsigned I = 0; I != OfDomain[Domain].Outer; ++I)
    Read(I);
  for (unsigned I = 0; I != OfDomain[Domain].Inner; ++I)
    Read(TessLevels::FirstInner + I);
  // To grows before it is used, so the first level goes to byte 4 and word 0 stays free for
  // writePrimitiveId. Domain 2 writes at 4, 8, 12 and 16, which fills its 20 bytes.
  uint32_t To = 0;
  for (Value *Level : Copied)
    write(Level, Builder.CreateAdd(getTessFactorRecord(), Builder.getInt32(To += WordBytes)),
          Memory::TessFactors, Builder);
}

void StageMemory::writePrimitiveId(IRBuilder<> &Builder) {
  GlobalVariable *Input = State.Updater.getOrCreatePrimitiveIdInput();
  Value *Id = State.Updater.createAddressOperand(Input, 1, State.EntryPoint).mValues[0];
  write(Id, getTessFactorRecord(), Memory::TessFactors, Builder);
}

/// A wave can have more invocations than the patch has control points.
void StageMemory::guardInvocations(BasicBlock *Exit) {
  IRBuilder<> Builder(State.EntryPoint);
  // Chips with this flag get a barrier at the very start of the function and no branch; Exit isn't
  // used then.
  if (zgpu::getTargetFeatureFlag(ChipFlag::ZF_STAGE_INPUTS_IN_LOCAL_MEMORY)) {
    Builder.SetInsertPoint(
        &*State.EntryPoint->getFunction()->getEntryBlock().getFirstInsertionPt());
    Builder.CreateCall(Intrinsic::getDeclaration(&State.M, Intrinsic::tessaly_barrier),
                       {Builder.getInt32(1)});
    return;
  }
  // Asked for before the split, so that it is computed in the entry block and the branch there can
  // use it. All that was built at the entry point before stays in that block as well, and so
  // reaches the blocks at the end on either way.
  Value *Id = getInvocation();
  BasicBlock *Entry = State.EntryPoint->getParent();
  BasicBlock *Body = SplitBlock(Entry, State.EntryPoint);
  Builder.SetInsertPoint(Entry->getTerminator());
  // With 3 control points, invocations 0 to 2 go on and number 3 jumps to Exit, past the shader
  // and the end of the patch.
  Builder.CreateCondBr(Builder.CreateICmpUGE(Id, Builder.getInt32(OutputControlPoints)), Exit,
                       Body);
  // SplitBlock has left a plain branch to Body, and the new branch was put before it. A block can
  // have only one terminator, so the old one goes.
  Entry->getTerminator()->eraseFromParent();
}

/// A shader that nobody trusts may write no outputs, and the next stage would read what another
/// patch had there. Each invocation clears its share.
void StageMemory::clearOutputs() {
  IRBuilder<> Builder(State.EntryPoint);
  auto Clear = [&](Value *Begin, uint32_t Bytes) {
    // Clears 16 bytes at a time and the rest word by word: 28 bytes take one vector and three
    // words.
    for (uint32_t At = 0, Size; At < Bytes; At += Size) {
      Size = Bytes - At < 4 * WordBytes ? WordBytes : 4 * WordBytes;
      Type *T = Builder.getInt32Ty();
      write(Constant::getNullValue(Size == WordBytes ? T : FixedVectorType::get(T, 4)),
            Builder.CreateAdd(Begin, Builder.getInt32(At)), Memory::Patch, Builder);
    }
  };
  // The vertex with the invocation's own number, so that together they cover all vertices.
  Value *Share = Builder.CreateMul(getInvocation(), Builder.getInt32(BytesPerVertex));
  Clear(Builder.CreateAdd(getPatchOffset(), Share), BytesPerVertex);
  // Every invocation clears these, as no single one owns them. Hence the wait that follows:
  // without it, a late invocation could put zeros over what a faster one has already written.
  Clear(getPatchConstants(), PatchBytes);
  waitForOthers(Builder);
}

// Puts the blocks for the end of the patch between the body and the return, then guards the entry.
// It runs once, after the last access is lowered, since it depends on which levels were used.
void StageMemory::finish() {
  if (!State.IsTCS)
    return;
  Function &Main = *State.EntryPoint->getFunction();
  // A shader that does nothing still needs a place before its end.
  if (isa<ReturnInst>(State.EntryPoint)) {
    // The entry point becomes the branch at the end of the entry block. If it remained the return,
    // it would move along with each split below, and the shared values would be built too late for
    // the blocks that need them.
    BasicBlock *Entry = State.EntryPoint->getParent();
    SplitBlock(Entry, State.EntryPoint);
    State.EntryPoint = Entry->getTerminator();
  }
  BasicBlock *Last = getReturnBlock(Main);
  if (HasTessLevels) {
    BasicBlock *End = SplitBlock(Last, Last->getTerminator());
    Levels->skipLastBlock(End);
    Last = End;
  }
  // Exit holds nothing but the return, so invocations with nothing to do can jump to it from the
  // entry or from the end of the body.
  BasicBlock *Exit = SplitBlock(Last, Last->getTerminator());
  bool NeedsPrimitive = State.M.getNamedMetadata(ModuleName::NeedReservePrimitiveID);
  if (HasTessLevels || NeedsPrimitive) {
    BasicBlock *Tail = BasicBlock::Create(Main.getContext(), "patch_end", &Main, Exit);
    IRBuilder<> Builder(Last->getTerminator());
    // The record exists once for each patch, so invocation 0 alone writes it.
    Builder.CreateCondBr(Builder.CreateICmpEQ(getInvocation(), Builder.getInt32(0)), Tail, Exit);
    Last->getTerminator()->eraseFromParent();
    Builder.SetInsertPoint(BranchInst::Create(Exit, Tail));

    if (HasTessLevels && Levels->areInRegisters()) {
      storeTessFactorsFromLocals(Builder);
    } else if (HasTessLevels) {
      // Levels in memory can come from any invocation, so invocation 0 has to wait before it reads
      // them back.
      waitForOthers(Builder);
    }
    if (HasTessLevels && HasDomainRecord)
      writeTessFactors(Domain, Builder);
    if (HasTessLevels && !HasDomainRecord) {
      // Only the size of the record tells which shape the next stage will draw.
      Value *Size = Constants.loadNamedConstant(NamedConstant::TessPatchTessFactorSize);
      // Storing the levels may have split the block, so the current one is looked up again instead
      // of using the block that was created above.
      Tail = Builder.GetInsertBlock();
      BasicBlock *Join = SplitBlock(Tail, Tail->getTerminator());
      // A size that matches no case goes to Join and writes no levels.
      SwitchInst *Choice = SwitchInst::Create(Size, Join, 3, Tail->getTerminator());
      Tail->getTerminator()->eraseFromParent();
      // The cases are 28, 20 and 12 bytes, by the formula of getTessFactorRecord. The addresses
      // that they share are built at the entry point, so it doesn't matter which case asks for
      // them first.
      for (unsigned D : {3, 2, 1}) {
        BasicBlock *Case = BasicBlock::Create(Main.getContext(), "", &Main, Join);
        IRBuilder<> CaseBuilder(BranchInst::Create(Join, Case));
        writeTessFactors(D, CaseBuilder);
        Choice->addCase(Builder.getInt32(8 * (D - 1) + 12), Case);
      }
      // What follows belongs behind all the cases, whichever of them has run.
      Builder.SetInsertPoint(Join->getTerminator());
    }
    if (NeedsPrimitive && HasDomainRecord) {
      writePrimitiveId(Builder);
    } else if (NeedsPrimitive) {
      // Without the record of the next stage, a constant of the driver decides at run time: 0
      // means that the primitive's number is to be written.
      Value *IsWanted = Builder.CreateICmpEQ(
          Constants.loadNamedConstant(NamedConstant::TessPatchDisableVPrim), Builder.getInt32(0));
      IRBuilder<> Inner(SplitBlockAndInsertIfThen(IsWanted, &*Builder.GetInsertPoint(), false));
      writePrimitiveId(Inner);
    }
  }
  // Comes after the end of the patch is built, because it moves the entry point into a new block.
  // Values that both ways need were made before that, and stay in front of the branch.
  guardInvocations(Exit);
  // Follows the guard, so that where it branches, an invocation without a control point doesn't
  // clear a share behind the last vertex.
  if (State.Options.IsUntrusted)
    clearOutputs();
  Levels->finish();
}

} // namespace zcc
