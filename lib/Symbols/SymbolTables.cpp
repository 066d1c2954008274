//===- SymbolTables.cpp - A stage's table from its making to its end ------===//

#include "Symbols/SymbolTables.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

char *duplicateString(StringRef Text) {
  if (Text.empty())
    return nullptr;
  char *Copy = new char[Text.size() + 1];
  memcpy(Copy, Text.data(), Text.size());
  Copy[Text.size()] = 0;
  return Copy;
}

template <typename T> static T *duplicateRecord(const T *Record) {
  return Record ? new T(*Record) : nullptr;
}

static uint32_t *duplicateDimensions(const uint32_t *Dimensions, unsigned Count) {
  if (!Dimensions)
    return nullptr;
  uint32_t *Copy = new uint32_t[Count];
  std::copy_n(Dimensions, Count, Copy);
  return Copy;
}

GL_SYMBOL *allocateSymbols(uint32_t Capacity) {
  return Capacity ? new GL_SYMBOL[Capacity]() : nullptr;
}

uint32_t getSymbolCapacity(uint32_t Kind, uint32_t Count, bool HasNamedConstants) {
  if (Kind == SymbolKind::NamedConstant)
    return std::max<uint32_t>(Count, NamedConstant::Count);
  // Room for the block of the named constants, and for gl_Position.
  if ((Kind == SymbolKind::UniformBlock && !HasNamedConstants) || Kind == SymbolKind::BuiltInOutput)
    return Count + 1;
  return Count;
}

void freeStageSymbolTables(StageSymbolTable &Table, uint32_t Kinds) {
  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind) {
    if (!(Kinds & kindBit(Kind)))
      continue;
    if (GL_SYMBOL *Records = Table.records[Kind])
      for (GL_SYMBOL &Symbol : MutableArrayRef<GL_SYMBOL>(Records, Table.capacity[Kind])) {
        delete[] Symbol.name;
        delete[] Symbol.ioBlockName;
        delete[] Symbol.structName;
        delete[] Symbol.arrayDimensions;
        delete Symbol.uboLocation;
        delete Symbol.namedConst;
      }
    delete[] Table.records[Kind];
    Table.records[Kind] = nullptr;
    Table.capacity[Kind] = Table.count[Kind] = 0;
  }
}

/// The list in which the blocks for members of a kind stand.
static uint32_t getParentKind(uint32_t Kind) {
  bool IsBuffer = Kind == SymbolKind::BufferBlock || Kind == SymbolKind::BufferSubElement ||
                  Kind == SymbolKind::BufferBlockArray;
  return IsBuffer ? SymbolKind::BufferBlock : SymbolKind::UniformBlock;
}

void copyStageSymbolTables(StageSymbolTable &To, const StageSymbolTable &From, uint32_t Kinds) {
  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind) {
    if (!(Kinds & kindBit(Kind)))
      continue;
    To.capacity[Kind] = From.capacity[Kind];
    To.count[Kind] = From.count[Kind];
    To.records[Kind] = allocateSymbols(From.capacity[Kind]);
  }
  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind) {
    if (!(Kinds & kindBit(Kind)))
      continue;
    auto MoveOver = [&](GL_SYMBOL *&Reference, uint32_t List) {
      if (Reference && To.records[List])
        Reference = To.records[List] + (Reference - From.records[List]);
    };
    for (uint32_t I = 0; I != From.count[Kind]; ++I) {
      const GL_SYMBOL &Old = From.records[Kind][I];
      GL_SYMBOL &New = To.records[Kind][I];
      New = Old;
      New.name = duplicateString(Old.getName());
      New.ioBlockName = duplicateString(Old.getBlockName());
      New.structName = duplicateString(Old.getStructName());
      New.arrayDimensions = duplicateDimensions(Old.arrayDimensions, Old.numDimensions);
      New.namedConst = duplicateRecord(Old.namedConst);
      New.uboLocation = duplicateRecord(Old.uboLocation);
      if (!New.uboLocation)
        continue;
      MoveOver(New.uboLocation->parent, getParentKind(Kind));
      MoveOver(New.uboLocation->uniform, SymbolKind::Uniform);
    }
  }
}

//===----------------------------------------------------------------------===//
// Values that the driver gives
//===----------------------------------------------------------------------===//

/// A record at the end of a list, which has room for it.
static GL_SYMBOL &appendSymbol(StageSymbolTable &Table, uint32_t Kind) {
  assert(Table.count[Kind] < Table.capacity[Kind] && "no room for another symbol");
  return Table.records[Kind][Table.count[Kind]++];
}

static GL_SYMBOL &addNamedConstantBlock(StageSymbolTable &Table) {
  GL_SYMBOL &Block = appendSymbol(Table, SymbolKind::UniformBlock);
  Block.name = duplicateString("$NamedConstantUBO");
  Block.symbolID = UniformBlockSlot::NamedConstants;
  Block.uboSlot = UniformBlockSlot::NamedConstants;
  Block.location = GL_SYMBOL::NoLocation;
  Block.flags = RecordFlag::Used | RecordFlag::Active;
  Block.dataType = DriverType::GL_UNIFORM_BUFFER;
  Block.precision = SymbolPrecision::High;
  Block.samplerSlot = Block.textureSlot = Block.UAVSlot = -1;
  Block.component = -1;
  Block.matrixLayout = RecordMatrixLayout::All;
  Block.uboLocation = new GL_UBO_LOCATION{&Block, nullptr, 0xFFFFFFFF, 0, 0, 0, 0, 0xFFFFFFFF};
  return Block;
}

GL_SYMBOL *getOrCreateNamedConstantRecord(StageSymbolTable &Table, uint32_t Number, uint32_t Type,
                                          ArrayRef<uint32_t> Dimensions) {
  for (GL_SYMBOL &Symbol : Table[SymbolKind::NamedConstant])
    if (Symbol.symbolID == Number)
      return &Symbol;

  GL_SYMBOL &Block = Table.count[SymbolKind::NamedConstant]
                         ? *Table.records[SymbolKind::NamedConstant]->getParent()
                         : addNamedConstantBlock(Table);
  SizeAndAlignment Layout = getSymbolTypeSizeAndAlignment(Type);
  uint32_t Size = Layout.Size;
  for (uint32_t Dimension : Dimensions)
    Size *= Dimension;
  uint32_t Offset = alignTo(Block.uboLocation->sizeInBytes, Layout.Alignment);
  Block.uboLocation->sizeInBytes = Offset + Size;

  GL_SYMBOL &Symbol = appendSymbol(Table, SymbolKind::NamedConstant);
  Symbol.name = duplicateString(getNamedConstantName(Number));
  Symbol.symbolID = Number;
  Symbol.location = GL_SYMBOL::NoLocation;
  Symbol.dataType = Type;
  Symbol.precision = SymbolPrecision::High;
  Symbol.component = -1;
  Symbol.matrixLayout = RecordMatrixLayout::All;
  if (!Dimensions.empty()) {
    Symbol.flags = RecordFlag::Array;
    Symbol.arraySize = Dimensions.front();
    Symbol.numDimensions = Dimensions.size();
    Symbol.arrayDimensions = duplicateDimensions(Dimensions.data(), Dimensions.size());
  }
  Symbol.namedConst = new GL_NAMED_CONST{Number, 0, 0, 0};
  Symbol.uboLocation =
      new GL_UBO_LOCATION{&Block, nullptr, 0xFFFFFFFF, Offset, Size, 0, 0, 0xFFFFFFFF};
  return &Symbol;
}

//===----------------------------------------------------------------------===//
// Following the module
//===----------------------------------------------------------------------===//

void keepSymbols(StageSymbolTable &Table, uint32_t Kind, function_ref<bool(const GL_SYMBOL &)> Keep,
                 CaptureMap *Captures) {
  MutableArrayRef<GL_SYMBOL> Symbols = Table[Kind];
  // The dropped ones stay allocated behind the end, so that their memory is freed with the table.
  SmallVector<uint32_t, 32> Order, Dropped;
  for (uint32_t I = 0; I != Symbols.size(); ++I)
    (Keep(Symbols[I]) ? Order : Dropped).push_back(I);
  if (Dropped.empty())
    return;
  Table.count[Kind] = Order.size();
  Order.append(Dropped.begin(), Dropped.end());

  std::vector<GL_SYMBOL> Old(Symbols.begin(), Symbols.end());
  std::vector<GL_SYMBOL *> NewPlaces(Symbols.size());
  for (uint32_t I = 0; I != Order.size(); ++I) {
    Symbols[I] = Old[Order[I]];
    NewPlaces[Order[I]] = &Symbols[I];
  }

  auto Follow = [&](GL_SYMBOL *&Reference) {
    if (Reference >= Symbols.begin() && Reference < Symbols.end())
      Reference = NewPlaces[Reference - Symbols.begin()];
  };
  if (Captures)
    for (auto &Capture : *Captures)
      Follow(Capture.second.symbol);
  if (Kind != SymbolKind::UniformBlock && Kind != SymbolKind::BufferBlock &&
      Kind != SymbolKind::Uniform)
    return;
  for (uint32_t Other = 0; Other != NumSymbolKinds; ++Other)
    for (GL_SYMBOL &Symbol : Table[Other])
      if (Symbol.uboLocation) {
        Follow(Symbol.uboLocation->parent);
        Follow(Symbol.uboLocation->uniform);
      }
}

void updateSymbolUsageFromModule(const Module &M, StageSymbolTable &Table, uint32_t Kind,
                                 bool KeepSpecial, CaptureMap *Captures) {
  constexpr uint64_t Always = RecordFlag::Captured | RecordFlag::Packed |
                              RecordFlag::FixedFunction | RecordFlag::KeepUnread;
  constexpr uint64_t Special = RecordFlag::PositionCopy | RecordFlag::PointSizeCopy;
  keepSymbols(
      Table, Kind,
      [&](const GL_SYMBOL &Symbol) {
        return Symbol.hasAny(Always | (KeepSpecial ? Special : 0)) ||
               (Symbol.has(RecordFlag::Active) && M.getNamedGlobal(Symbol.getName()));
      },
      Captures);
}

void clearUnusedSymbolFlags(const Module &M, StageSymbolTable &Table, uint32_t Kind) {
  for (GL_SYMBOL &Symbol : Table[Kind]) {
    assert(Symbol.name && "a symbol has no name");
    const GlobalVariable *Global = M.getNamedGlobal(Symbol.getName());
    if (!Global || Global->use_empty())
      Symbol.flags &= ~(RecordFlag::Used | RecordFlag::Active);
  }
}

void removeMarkedSymbols(StageSymbolTable &Table, uint32_t Kind, ModuleUpdaterHelper &Updater) {
  StringSet<> Names;
  keepSymbols(Table, Kind, [&](const GL_SYMBOL &Symbol) {
    if (Symbol.has(RecordFlag::MarkedForRemoval))
      Names.insert(Symbol.getName());
    return !Symbol.has(RecordFlag::MarkedForRemoval);
  });
  if (!Names.empty())
    Updater.eraseNamedAddressSpaceUses(Names);
}

void initBuiltInRecord(GL_SYMBOL &Symbol, bool IsPlain) {
  Symbol.dataType = DriverType::GL_FLOAT_VEC4;
  Symbol.matrixLayout = RecordMatrixLayout::ColumnMajor;
  Symbol.numLocations = 1;
  Symbol.precision = Symbol.defPrecision = SymbolPrecision::High;
  Symbol.bindingSet = 0;
  Symbol.dualSrcBlendingIndex = 0;
  Symbol.fromBindGroup = 0;
  Symbol.placementPriority = 0;
  if (IsPlain) {
    Symbol.flags |= RecordFlag::Used | RecordFlag::Active | RecordFlag::PositionCopy;
    Symbol.component = -1;
    return;
  }
  Symbol.symbolID = BuiltInIndex::Position;
  Symbol.flags |= RecordFlag::IOBlock;
  Symbol.blockMemberIndex = 0;
}

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

Type *getLLVMTypeForSymbolType(LLVMContext &Context, uint32_t Code, ArrayRef<uint32_t> Dimensions) {
  using namespace DriverType;
  GL_SYMBOL Symbol = {};
  Symbol.dataType = Code;
  uint32_t Width = getSymbolRecordComponentCount(Symbol);
  bool IsFloat = getDefaultInterpolationMode(Symbol) == InterpolationMode::Smooth;
  Type *Element = IsFloat ? Type::getFloatTy(Context) : Type::getInt32Ty(Context);

  Type *T = nullptr;
  if (Code == GL_UNSIGNED_INT64)
    T = Type::getInt64Ty(Context);
  else if (Code == GL_FLOAT || Code == GL_INT || Code == GL_BOOL || Code == GL_UNSIGNED_INT)
    T = Element;
  else if (getGroup(Code) == Group::Vector)
    T = FixedVectorType::get(Element, Width);
  else if (isMatrix(Code))
    T = ArrayType::get(FixedVectorType::get(Element, Width), getMatrixColumnsOfTypeCode(Code));
  assert(T && "Unrecognized symbol type");
  for (uint32_t Dimension : llvm::reverse(Dimensions))
    T = ArrayType::get(T, Dimension);
  return T;
}

} // namespace zcc
