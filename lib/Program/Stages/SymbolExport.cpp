//===- SymbolExport.cpp - A shader's variables for the driver -------------===//

#include "Program/Stages/SymbolExport.h"
#include "Symbols/Symbol.h"
#include "Symbols/SymbolTables.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Hashing.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

namespace {
// Turns the Symbols of a front end into the GL_SYMBOL records of the driver's table. An Exporter
// first allocates the records of the requested kinds and notes which symbol got which record, then
// fills them, so that a block member can point to the record of its block. The type codes come
// from getDataTypeCode, and the slot fields depend on the code already stored in the record.
// computeOutputSignature works on a finished table and reads only its outputs.
constexpr uint32_t NoType = 0xFFFFFFFF;

// The key holds the dimension in its low 16 bits and the list, sampler or image, above them. The
// same dimension can thus stand for a sampler type and an image type without a clash. A dimension
// that the definition file doesn't list for the chosen list gives NoType.
uint32_t getOpaqueType(bool IsImage, uint32_t Dimension) {
  enum { Sampler, Image };
  switch (Dimension | (IsImage ? Image : Sampler) << 16) {
#define DIMENSION_TYPE(List, Dimension, Name)                                                      \
  case Dimension | List << 16:                                                                     \
    return DriverType::Name;
#include "zcc/Metadata/DataTypes.def"
  }
  return NoType;
}

/// Of numbers: scalars, vectors, matrices and structures of them.
uint32_t getNumberType(const SymbolType &Type) {
  unsigned Dimension = Type.dimension;
  // Relies on both enumerations listing the matrices in the same order, so that the distance from
  // ST_MAT2 is also the distance from GL_FLOAT_MAT2. The basic type plays no part here.
  if (Type.isMatrix())
    return DriverType::GL_FLOAT_MAT2 + (Dimension - ST_MAT2);
  if (Dimension == ST_STRUCT)
    return DriverType::GL_STRUCT;
  if (Dimension != ST_SCALAR && !Type.isVector())
    return NoType;
  // For each basic type the scalar, then the vector of two.
  struct {
    unsigned Basic;
    uint8_t Scalar, Vector;
  } static constexpr Codes[] = {
      {BasicType::Int, DriverType::GL_INT, DriverType::GL_INT_VEC2},
      {BasicType::Bool, DriverType::GL_BOOL, DriverType::GL_BOOL_VEC2},
      {BasicType::UInt, DriverType::GL_UNSIGNED_INT, DriverType::GL_UNSIGNED_INT_VEC2},
      {BasicType::UInt64, DriverType::GL_UNSIGNED_INT64, DriverType::GL_FLOAT_VEC2}};
  // These stay in force for a basic type that has no row in the table.
  uint8_t Scalar = DriverType::GL_FLOAT, Vector = DriverType::GL_FLOAT_VEC2;
  for (const auto &Row : Codes)
    if (Row.Basic == Type.basicType) {
      Scalar = Row.Scalar;
      Vector = Row.Vector;
    }
  // The vector codes of a basic type must follow each other by size. An unsigned vector of three
  // gives GL_UNSIGNED_INT_VEC2 + 3 - 2, the code after that of the vector of two.
  return Dimension == ST_SCALAR ? Scalar : Vector + Type.getVectorSize() - 2;
}
} // namespace

uint32_t getDataTypeCode(uint32_t Kind, const Symbol &S) {
  switch (Kind) {
  case SymbolKind::UniformBlock:
  case SymbolKind::UniformBlockArray:
    return DriverType::GL_UNIFORM_BUFFER;
  case SymbolKind::BufferBlock:
  case SymbolKind::BufferBlockArray:
    return DriverType::GL_BUFFER_BLOCK;
  case SymbolKind::AtomicCounter:
    return DriverType::GL_ATOMIC_COUNTER;
  case SymbolKind::Sampler:
    return getOpaqueType(false, S.type.dimension);
  case SymbolKind::Image:
    return getOpaqueType(true, S.type.dimension);
  case SymbolKind::UniformSubElement: { // a structure may have samplers
    // The sampler types are tried first, as getNumberType knows nothing of them; a member whose
    // dimension is no sampler's is then treated as a number.
    const uint32_t Type = getOpaqueType(false, S.type.dimension);
    return Type == NoType ? getNumberType(S.type) : Type;
  }
  default:
    // Relies on the order of the kinds: those numbered below Unknown that have no case above hold
    // numbers, and from Unknown on there is no type.
    return Kind < SymbolKind::Unknown ? getNumberType(S.type) : NoType;
  }
}

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

namespace {

/// Fills one table. Members point to the records of their blocks, so places come before contents.
class Exporter {
public:
  Exporter(StageSymbolTable &Table, const StageObjects &Objects) : Table(Table), Objects(Objects) {}

  // Kinds outside the mask are not touched at all. If a member is exported but its block's kind is
  // not, the member's pointer to the block is null.
  void run(uint32_t Kinds) {
    for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind)
      if (Kinds & kindBit(Kind))
        allocate(Kind);
    for (auto [S, Kind, Record] : Exported)
      fill(*S, Kind, *Record);
  }

private:
  static bool isWanted(const Symbol &S, uint32_t Kind);
  void allocate(uint32_t Kind);
  void fill(const Symbol &S, uint32_t Kind, GL_SYMBOL &Record) const;
  void fillSlots(const Symbol &S, uint32_t Kind, GL_SYMBOL &Record) const;
  GL_UBO_LOCATION *createBlockLocation(const Symbol &S) const;

  StageSymbolTable &Table;
  const StageObjects &Objects;
  struct Place {
    const Symbol *S;
    uint32_t Kind;
    GL_SYMBOL *Record;
  };
  // The record pointers stay good because allocate makes the array of a kind once and nothing here
  // moves it afterwards.
  std::vector<Place> Exported;
  // Leads from a symbol to its record, for the links that createBlockLocation sets. Symbols that
  // isWanted turned down are missing.
  DenseMap<const Symbol *, GL_SYMBOL *> Records;
};

} // namespace

/// What the shader uses goes out in any case, the rest only when the driver has given it a place.
bool Exporter::isWanted(const Symbol &S, uint32_t Kind) {
  if (S.has(RecordFlag::Used | RecordFlag::Active))
    return true;
  // From here on the symbol is unused. A block needs a number, a block member needs a block that
  // has been assigned, and a plain uniform needs a location.
  switch (Kind) {
  case SymbolKind::UniformBlock:
    return S.symbolID != NoLocation;
  case SymbolKind::UniformSubElement:
    return S.isInAssignedBlock();
  case SymbolKind::Uniform:
    return S.location != NoLocation;
  // Other kinds, inputs and outputs among them, go out even when unused and without a place.
  default:
    return true;
  }
}

void Exporter::allocate(uint32_t Kind) {
  bool HasNamedConstants =
      Objects[SymbolKind::NamedConstant] && !Objects[SymbolKind::NamedConstant]->empty();
  ArrayRef<Symbol *> Symbols;
  if (Objects[Kind])
    Symbols = *Objects[Kind];
  // The capacity is reckoned from the whole list, before isWanted drops symbols, so the count may
  // end up below it. A kind without a list is reckoned with size 0.
  Table.capacity[Kind] = getSymbolCapacity(Kind, Symbols.size(), HasNamedConstants);
  Table.records[Kind] = allocateSymbols(Table.capacity[Kind]);
  for (const Symbol *S : Symbols)
    if (isWanted(*S, Kind)) {
      // The count is also the next free index, so records lie without gaps in the order of the
      // list. This needs a count of 0 at the start, which is why the table must be empty.
      GL_SYMBOL *Record = &Table.records[Kind][Table.count[Kind]++];
      Exported.push_back({S, Kind, Record});
      // Should a symbol be listed twice, the first record stays the one that members point to.
      Records.try_emplace(S, Record);
    }
}

void Exporter::fill(const Symbol &S, uint32_t Kind, GL_SYMBOL &Record) const {
  // Above the lower half each side has marks of its own; these mean the same on both.
  constexpr uint64_t CommonFlags =
      0xFFFFFFFF | RecordFlag::RootUniform | RecordFlag::MarkedForRemoval | RecordFlag::Unscoped |
      RecordFlag::BypassVarying | RecordFlag::FixedFunction | RecordFlag::ConsumerBypass |
      RecordFlag::FixedFunctionLate | RecordFlag::InputAttachment;
  Record.name = duplicateString(S.name);
  Record.ioBlockName = duplicateString(S.ioBlockName);
  Record.structName = duplicateString(S.structName);
  Record.flags = S.flags & CommonFlags;
  // fillSlots reads the flags and the data type from the record, so both must be set before it is
  // called.
  Record.dataType = getDataTypeCode(Kind, S);

  const SymbolType &Type = S.type;
  if (Type.arrayDimensions && !Type.arrayDimensions->empty()) {
    assert((Kind != SymbolKind::Sampler || Type.arrayDimensions->size() == 1) &&
           "Assert Index:[12] we never create multi-dim sampler array Symbol");
    // The declared dimensions win over those of the type when the symbol has them.
    const PoolUIntVector &Dimensions =
        S.declaredDimensions ? *S.declaredDimensions : *Type.arrayDimensions;
    Record.numDimensions = Dimensions.size();
    Record.arrayDimensions = new uint32_t[Record.numDimensions];
    llvm::copy(Dimensions, Record.arrayDimensions);
  }
  // The size is the type's in both fields, even when the dimensions above came from the
  // declaration.
  Record.arraySize = Record.declaredArraySize = Type.arraySize;

  Record.symbolID = S.symbolID;
  Record.location = S.location;
  Record.component = S.component;
  Record.numLocations = S.numLocations;
  Record.numSubelements = S.numSubelements;
  Record.blockMemberIndex = S.blockMemberIndex;
  Record.structMemberIndex = S.structMemberIndex;
  Record.binding = S.binding;
  Record.bindingSet = S.bindingSet;
  Record.bindingStride = S.layoutOffset;
  Record.dualSrcBlendingIndex = S.dualSrcBlendingIndex;
  Record.inputAttachmentIndex = S.inputAttachmentIndex;
  Record.imageAttachmentIndex = S.imageAttachmentIndex;
  Record.matrixLayout = uint8_t(Type.matrixLayout);
  // Front ends count precisions from 1; what has none counts as high.
  Record.precision = Type.precision ? Type.precision - 1 : SymbolPrecision::High;
  // Shifted in the same way but on its own: with an effective precision of 2 and no declared one,
  // precision becomes 1 and defPrecision becomes High.
  Record.defPrecision = Type.declaredPrecision ? Type.declaredPrecision - 1 : SymbolPrecision::High;
  if (Type.isMatrix())
    Record.placementPriority = Type.getNumCols();
  fillSlots(S, Kind, Record);

  if (S.m_containingUBO)
    Record.uboLocation = createBlockLocation(S);
  // Only the number is known here; the other three fields start at zero.
  if (Kind == SymbolKind::NamedConstant)
    Record.namedConst = new GL_NAMED_CONST{S.symbolID, 0, 0, 0};
}

void Exporter::fillSlots(const Symbol &S, uint32_t Kind, GL_SYMBOL &Record) const {
  // Narrowed to a signed byte: when all 20 low bits are set the result is -1, the same value that
  // marks an empty slot below.
  int8_t Slot = S.locationWord & 0xFFFFF;
  // Set before the switch, so that each kind need only write the slots it has. Kinds without a
  // case keep -1 in all four.
  Record.samplerSlot = Record.textureSlot = Record.textureSlotForIntGather = Record.UAVSlot = -1;
  switch (Kind) {
  case SymbolKind::Output:
    Record.layout = S.formatCode; // `layout(yuv)`
    Record.advancedBlendLayoutMask = S.blendEquations;
    return;
  case SymbolKind::Sampler:
    // A lone sampler gets no texture slot and a texture gets no sampler slot; the other types get
    // both. The two numbers differ in origin: the texture slot comes from locationWord, the
    // sampler slot from symbolID.
    if (Record.dataType != DriverType::ZGL_SAMPLER)
      Record.textureSlot = Slot;
    if (!DriverType::isTexture(Record.dataType))
      Record.samplerSlot = S.symbolID;
    // All bits set means that the symbol has no index. The record shows that as 0, just like a
    // real index of 0.
    Record.YUVIndex = S.YUVIndex == ~0u ? 0 : S.YUVIndex;
    Record.fbFetchMask = S.fetchMask;
    return;
  case SymbolKind::UniformSubElement:
    // Members that are numbers keep -1. The texture slot stays -1 even for a sampler.
    if (DriverType::isSampler(Record.dataType))
      Record.samplerSlot = S.symbolID;
    Record.YUVIndex = S.YUVIndex == ~0u ? 0 : S.YUVIndex;
    return;
  // The flag decides which of the two fields takes the slot; the other one keeps -1.
  case SymbolKind::Image:
    (Record.has(RecordFlag::UseUAVSlot) ? Record.UAVSlot : Record.textureSlot) = Slot;
    Record.imageFormat = S.formatCode;
    return;
  case SymbolKind::BufferBlock:
  case SymbolKind::BufferBlockArray:
    Record.UAVSlot = S.symbolID;
    Record.unsizedArrayOffset = S.unsizedArrayOffset;
    Record.unsizedArrayStride = S.unsizedArrayStride;
    return;
  case SymbolKind::UniformBlock:
  case SymbolKind::UniformBlockArray:
    Record.uboSlot = S.symbolID;
    return;
  case SymbolKind::AtomicCounter:
    Record.atomicOffset = S.layoutOffset;
    return;
  }
}

GL_UBO_LOCATION *Exporter::createBlockLocation(const Symbol &S) const {
  // The samplers of a structure take no bytes of it.
  const bool HasData = S.type.dimension == ST_SCALAR || S.type.isVector() || S.type.isMatrix() ||
                       S.type.isStructure();
  // Looking up a symbol without a record gives null, so a member that lies in no container, or
  // whose block was not exported, gets a null link here.
  return new GL_UBO_LOCATION{Records.lookup(S.m_containingUBO),
                             Records.lookup(S.m_container),
                             S.locationOffset,
                             S.offsetInBytes,
                             HasData ? S.type.getSize() : 0,
                             HasData && S.type.isArray() ? S.type.getArrayStride() : 0,
                             S.type.isMatrix() ? S.type.getMatrixStride() : 0,
                             uint32_t(S.type.blockLayout)};
}

void exportSymbolTables(StageSymbolTable &Table, const StageObjects &Objects, SymbolExport Mode) {
  // Without blocks and uniforms: the four kinds through which stages pass values to each other.
  constexpr uint32_t Interface = kindBit(SymbolKind::Input) | kindBit(SymbolKind::Output) |
                                 kindBit(SymbolKind::BuiltInInput) |
                                 kindBit(SymbolKind::BuiltInOutput);
  Exporter(Table, Objects).run(Mode == SymbolExport::All ? AllSymbolKinds : Interface);
}

uint32_t computeOutputSignature(const StageSymbolTable &Table, bool IsVulkan) {
  if (!IsVulkan)
    return 0;
  DenseMap<unsigned, unsigned> Widths;
  for (const GL_SYMBOL &Output : Table[SymbolKind::Output]) {
    uint32_t Width = getSymbolRecordComponentCount(Output);
    // Scalars and outputs without a location are left out, so adding a scalar output doesn't
    // change the number. If two vectors share a location, the later one in the table sets the
    // width.
    if (Output.location != GL_SYMBOL::NoLocation && Width >= 2)
      Widths[uint16_t(Output.location)] = Width;
  }
  // Numbers as keys: the order of the table is the same in every process.
  return Widths.empty() ? 0 : uint32_t(size_t(hash_combine_range(Widths.begin(), Widths.end())));
}

} // namespace zcc
