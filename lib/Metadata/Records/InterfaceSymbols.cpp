//===- InterfaceSymbols.cpp - Inputs and outputs, and their registers -----===//
//
// A driver connects stages by the registers of their variables. It gets one symbol for each vector
// of four components:
//
//   mat2 in two registers, and a float behind it   ->   two vectors
//   .xy and .zw of one place                        ->   one vector
//
// First every record of the object becomes one symbol, or several when it is longer than a vector.
// Then those of one place are merged.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/InterfaceSymbols.h"
#include "Metadata/Records/Filling.h"
#include "Metadata/Records/SystemValues.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

using metadata::PAVONA_GENERIC_SYMBOL;

// Turns the symbol records of a compiled shader object into the lists of inputs and outputs that a
// driver record carries. A SymbolCollector holds the list of one direction: collectOutputs or
// collectInputs filters the records and hands them to append, and merge, which has to run
// afterwards, folds symbols of one stream and virtual register together, checks them and puts them
// in their final order. fillOutputSymbols and fillInputSymbols run these steps, compare the
// locations with those of the program and copy the list out. countBinningAttributes collects
// inputs as well, but only for a mask of their locations, and selects another object in the
// context while it does so. Result codes are zero on success, so callers test them as conditions.
constexpr uint32_t NoLocation = 0x3FFFF;

enum class Direction { Inputs, Outputs };

/// Components up to the last one that is used, from that of the vector's .x on.
uint32_t countPieceRegisters(const ZGPUObjSymbol &Symbol) {
  constexpr uint32_t Unused = 4;
  uint32_t First = 4, End = 0;
  for (uint32_t I = 0; I != 4; ++I)
    if (Symbol.swizzle[I] != Unused) {
      // First and End span the used entries, holes included. The swizzle {0, 4, 2, 4} gives First
      // 0 and End 3, so three registers although only two are used.
      First = std::min(First, I);
      End = I + 1;
    }
  uint32_t Count = End ? End - First : 0;
  // What is interpolated has no registers to count.
  if (Symbol.registerClass == SymbolIsInterpolated)
    Count = std::min(Symbol.numComponents, 4u);
  // The span begins at the first used component, so the unused ones below it are added to count
  // from .x. A .zw piece spans two registers and has two unused below, which makes four.
  return Count + countUnusedLowComponents(Symbol.componentMask);
}

// The same range of modes for which getSamplePosition in PixelRecords.cpp knows a position.
bool isInterpolated(const ZGPUObjSymbol &Symbol) {
  return Symbol.interpolation >= 2 && Symbol.interpolation <= 7;
}

/// Reads the symbols of one direction.
class SymbolCollector {
public:
  SymbolCollector(MetadataContext &Context, Direction D) : Context(Context), D(D) {}

  // Filled by append in the order of the records. merge replaces the content with one symbol for
  // each pair of stream and virtual register.
  std::vector<PAVONA_GENERIC_SYMBOL> Symbols;

  uint32_t collectOutputs(std::optional<uint32_t> Stream);
  uint32_t collectInputs(bool OnlyIfRead);
  uint32_t merge(std::optional<uint32_t> BinningMask = std::nullopt);

private:
  using Symbol = PAVONA_GENERIC_SYMBOL;

  uint32_t append(const ZGPUObjSymbol &Record, bool WithVPCIndex);
  uint32_t mergeInto(Symbol &Merged, const Symbol &New);
  uint32_t checkInputRegisters();
  // Reports the message and returns the code to pass on, so that a check can fail in one
  // statement.
  uint32_t fail(const char *Message) const {
    Context.report(Message);
    return MetadataResult::Reported;
  }
  bool isFragment() const {
    std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
    return Header && Header->shaderType == uint32_t(ObjectShaderType::Fragment);
  }

  MetadataContext &Context;
  Direction D;
  // Set by collectOutputs and read again by merge for the final order, so it keeps its default for
  // inputs.
  bool ExportsAll = false;
};

/// System values that the hardware delivers in its own way aren't part of the interface. OnlyUser
/// leaves out position and primitive id, too.
bool isExportedSymbol(const ZGPUObjSymbol &Symbol, bool OnlyUser) {
  // Values that live in no general register and aren't interpolated are left out, whatever their
  // type.
  if (Symbol.registerClass != SymbolInGPR && Symbol.registerClass != SymbolInHalfGPR &&
      Symbol.registerClass != SymbolIsInterpolated)
    return false;
  switch (Symbol.type) {
  case Semantic::Depth:
  case Semantic::CoverageMaskOutput:
  case Semantic::VertexId:
  case Semantic::InstanceId:
  case Semantic::CoverageMaskInput:
  case Semantic::FrontFacing:
  case Semantic::SampleId:
  case Semantic::DomainLocation:
  case Semantic::DepthGreaterEqual:
  case Semantic::DepthLessEqual:
  case Semantic::RelativePatchId:
  case Semantic::MergedShaderInfo:
  case Semantic::GeometryFlags:
  case Semantic::CenterW:
  case Semantic::InnerCoverage:
  case Semantic::Stencil:
  case Semantic::ViewId:
  case Semantic::DrawId:
  case Semantic::BaseVertex:
  case Semantic::BaseInstance:
    return false;
  case Semantic::PrimitiveId:
    // An interpolated primitive id comes in like a user's varying, so it stays even when only
    // those are wanted.
    return !OnlyUser || Symbol.registerClass == SymbolIsInterpolated;
  case Semantic::Position:
    return !OnlyUser;
  default:
    // The whole range of barycentrics is left out, both ends included. Types outside it that
    // aren't listed above count as part of the interface.
    return Symbol.type < Semantic::FirstBarycentrics ||
           Symbol.type > Semantic::BarycentricCoordinate;
  }
}

uint32_t SymbolCollector::collectOutputs(std::optional<uint32_t> Stream) {
  StageSummary Stage;
  ObjectSection Table;
  if (uint32_t Failure = Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  if (uint32_t Failure = Context.getSection(SECT_OUTPUT_SYMBOLS, Table))
    return Failure;
  std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
  // Without a header there is nothing to filter by. The list stays empty, and that is no failure.
  if (!Header)
    return MetadataResult::Success;

  ExportsAll =
      Context.getStage() == StageSlot::Vertex && Stage.moreFlags & MoreStageFlag::ExportsAllOutputs;
  auto Type = ObjectShaderType(Header->shaderType);
  bool WithVPCIndex = Type == ObjectShaderType::Vertex || Type == ObjectShaderType::Geometry ||
                      Type == ObjectShaderType::Domain || Context.isBinning();
  uint32_t Result = MetadataResult::Success;
  for (uint32_t I = 0; I != Table.size(); ++I) {
    auto Record = Table.get<ZGPUObjSymbol>(I);
    // With a stream given, only records whose arraySize equals it are taken. append uses the same
    // field as the symbol's streamIndex.
    if (Stream && Record.arraySize != *Stream)
      continue;
    bool IsInterface = Record.type == Semantic::User || Record.type == Semantic::Layer ||
                       Record.type == Semantic::Viewport || Record.type == Semantic::ShadingRate;
    // In graphics mode a record needs a location, and ExportsAll lifts the limit to interface
    // types. Objects of other modes are filtered by register class and type instead.
    if (Header->mode == GraphicsMode
            ? (ExportsAll || IsInterface) && getVirtualRegister(Record) != NoLocation
            : isExportedSymbol(Record, ExportsAll))
      Result |= append(Record, WithVPCIndex);
  }
  return Result;
}

uint32_t SymbolCollector::collectInputs(bool OnlyIfRead) {
  std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
  if (!Context.getObject())
    return MetadataResult::NoObject;
  if (!Header)
    return MetadataResult::NoData;
  // A fragment shader that reads no varyings gets an empty list, even if its object has input
  // records. countBinningAttributes turns this test off.
  if (isFragment() && OnlyIfRead) {
    PixelStageRecord Pixel;
    if (uint32_t Failure = Context.getRecord(SECT_PIXEL_STAGE, Pixel))
      return Failure;
    if (!(Pixel.flags & PixelReadsVaryings))
      return MetadataResult::Success;
  }
  ObjectSection Table;
  uint32_t Result = Context.getSection(SECT_INPUT_SYMBOLS, Table);
  // A failure to get the section stays in Result and is returned after the loop, together with
  // those of append.
  for (uint32_t I = 0; I != Table.size(); ++I) {
    auto Record = Table.get<ZGPUObjSymbol>(I);
    if (Header->mode == GraphicsMode ? Record.type == Semantic::User ||
                                           (Record.type == Semantic::PrimitiveId && isFragment())
                                     : isExportedSymbol(Record, /*OnlyUser=*/true))
      Result |= append(Record, /*WithVPCIndex=*/false);
  }
  return Result;
}

// Adds one symbol for each started group of four components. With nine components the first symbol
// is followed by one of four registers and one of a single register. Each step moves on by four
// physical registers, one virtual register and four VPC components.
uint32_t SymbolCollector::append(const ZGPUObjSymbol &Record, bool WithVPCIndex) {
  uint32_t Result = MetadataResult::Success;
  Symbol New = makeGenericSymbol(Record);
  // Otherwise vpcIndex keeps the zero from makeGenericSymbol, and the stable sort in merge leaves
  // such symbols in the order of their records.
  if (WithVPCIndex || Record.registerClass == SymbolIsInterpolated) {
    New.vpcIndex = getVPCIndexOfX(Record);
    // In the strict check virtual register 3 must have VPC index 12. A mismatch is reported, but
    // the symbol is still added and the loop over the records goes on.
    if (Context.strictMetadata && Context.checksVPCIndices &&
        New.vpcIndex != 4 * New.virtualRegisterIndex)
      Result = fail("Invalid VPC Index, should match virtual register, error in "
                    "compiler-generated metadata.\n");
  }
  uint32_t Count = Record.numComponents;
  // makeGenericSymbol took the stream from arraySize. A record longer than a vector gets stream 0
  // instead, and its further pieces are copies that inherit this, so merge finds them all under
  // one stream.
  if (Count > 4)
    New.streamIndex = 0;
  Symbols.push_back(New);
  // The stored count can be anything; no interface has more vectors than this.
  constexpr uint32_t MaxComponents = 4 * 1024;
  for (uint32_t Done = 4; Done < std::min(Count, MaxComponents); Done += 4) {
    uint32_t Rest = Count - Done;
    New.numRegs = std::min(Rest, 4u);
    // The mask can only get narrower from piece to piece. A last piece with one component left
    // keeps just bit 0 of it, and its used registers are then counted anew.
    New.compMask.word &= (1u << New.numRegs) - 1;
    if (Rest < 4)
      New.numUsedRegs = countPopulation(New.compMask.word);
    // NoRegister is a marker and not a number to count on from. Adding four would turn it into
    // what looks like a real register, which the comparisons with NoRegister would miss.
    if (New.physicalRegisterIndex != NoRegister)
      New.physicalRegisterIndex += 4;
    New.virtualRegisterIndex += 1;
    New.vpcIndex += 4;
    Symbols.push_back(New);
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// Merging
//===----------------------------------------------------------------------===//

uint32_t SymbolCollector::mergeInto(Symbol &Merged, const Symbol &New) {
  bool Strict = Context.strictMetadata;
  uint32_t Old = Merged.compMask.word, Added = New.compMask.word;
  // makeGenericSymbol stores the register of the vector's .x, so two parts of one vector have
  // equal indices here even if they begin at different components.
  bool SamePlace = Merged.physicalRegisterIndex == New.physicalRegisterIndex &&
                   Merged.interplMode == New.interplMode &&
                   Merged.physicalRegisterPrecision == New.physicalRegisterPrecision;
  // Overlapping masks are fine when one symbol covers the other. The larger one is kept and
  // nothing is added up, as the shared components would otherwise count twice in numUsedRegs.
  if (SamePlace && Old & Added && Merged.vpcIndex == New.vpcIndex) {
    if ((Old & Added) == Added && Merged.numRegs >= New.numRegs &&
        Merged.numUsedRegs >= New.numUsedRegs)
      return MetadataResult::Success;
    if ((Old & Added) == Old && New.numRegs >= Merged.numRegs &&
        New.numUsedRegs >= Merged.numUsedRegs) {
      Merged.compMask = New.compMask;
      Merged.numRegs = New.numRegs;
      Merged.numUsedRegs = New.numUsedRegs;
      return MetadataResult::Success;
    }
  }
  if (Strict && (!SamePlace || Old & Added))
    return fail("Expected symbols with same virtual register index to be compatible, error in "
                "compiler-generated metadata.\n");
  // Only fragment inputs must agree in their VPC index. For others the index of the symbol that
  // came first is kept.
  if (Strict && D == Direction::Inputs && isFragment() && Merged.vpcIndex != New.vpcIndex)
    return fail("Symbols with same virtual register index have different vpc indices, error in "
                "compiler-generated metadata.\n");
  Merged.numRegs = std::max(Merged.numRegs, New.numRegs);
  Merged.numUsedRegs += New.numUsedRegs;
  Merged.compMask.word |= Added;
  if (Strict && Merged.numUsedRegs > Merged.numRegs)
    return fail("Number of used regs exceeds the number of regs, error in compiler-generated "
                "metadata.\n");
  return MetadataResult::Success;
}

/// No two inputs may be delivered to one register.
uint32_t SymbolCollector::checkInputRegisters() {
  // One set for full registers and one for half registers, indexed by physicalRegisterPrecision,
  // so equal numbers in different files don't collide.
  BitVector Taken[2];
  constexpr uint32_t NumRegisters = 1024;
  for (BitVector &File : Taken)
    File.resize(NumRegisters);
  for (const Symbol &S : Symbols) {
    if (S.physicalRegisterIndex == NoRegister)
      continue;
    for (uint32_t I = 0; I != S.numRegs; ++I) {
      uint32_t Register = S.physicalRegisterIndex + I;
      // Only components in the mask claim a register: a symbol at register 4 with mask 5 takes 4
      // and 6. The bound of 32 keeps the shift defined, and registers past the end of the set are
      // passed over.
      if (I >= 32 || !(S.compMask.word >> I & 1) || Register >= NumRegisters)
        continue;
      if (Taken[S.physicalRegisterPrecision].test(Register))
        return fail("Collision found in input symbol data, error in compiler-generated "
                    "metadata.\n");
      Taken[S.physicalRegisterPrecision].set(Register);
    }
  }
  return MetadataResult::Success;
}

uint32_t SymbolCollector::merge(std::optional<uint32_t> BinningMask) {
  // try_emplace keeps the first symbol of a place and mergeInto never changes its VPC index, so
  // sorting first makes the merged symbol carry the lowest index.
  stable_sort(Symbols, [](const Symbol &A, const Symbol &B) { return A.vpcIndex < B.vpcIndex; });
  std::map<std::pair<uint32_t, uint32_t>, Symbol> Places;
  for (const Symbol &S : Symbols) {
    auto [Place, IsNew] = Places.try_emplace({S.streamIndex, S.virtualRegisterIndex}, S);
    if (!IsNew)
      if (uint32_t Failure = mergeInto(Place->second, S))
        return Failure;
  }
  Symbols.clear();
  // The map yields the symbols by stream and then by virtual register. The checks and sorts below
  // start from this order.
  for (const auto &[Place, Merged] : Places)
    Symbols.push_back(Merged);

  ObjectSection Info;
  if (Context.strictMetadata && (Context.getSection(SECT_SHADER_INFO, Info) || Info.empty()))
    return fail("Null ZGPUMetaData.\n");
  if (D == Direction::Inputs && Context.strictMetadata) {
    // is_sorted asks whether a later element belongs before an earlier one, so with <= an equal
    // pair fails too. This has to run before the sort for binning, which may break the order.
    if (isFragment() && !is_sorted(Symbols, [](const Symbol &A, const Symbol &B) {
          return A.vpcIndex <= B.vpcIndex; // no two may be equal
        }))
      return fail("VPC Indices should be increasing for each PS input, error in "
                  "compiler-generated metadata.\n");
    if (uint32_t Failure = checkInputRegisters())
      return Failure;
  }
  // Attributes of the binning pass go first within their stream. With mask 5, the locations 0, 1
  // and 2 come out as 0, 2, 1.
  if (BinningMask)
    stable_sort(Symbols, [&](const Symbol &A, const Symbol &B) {
      auto getOrder = [&](const Symbol &S) {
        bool IsBinned = *BinningMask >> (S.virtualRegisterIndex % 32) & 1;
        return std::make_tuple(S.streamIndex, !IsBinned, S.virtualRegisterIndex);
      };
      return getOrder(A) < getOrder(B);
    });
  // This order disregards the stream. As the sort is stable, symbols of one location stay ordered
  // by stream.
  if (ExportsAll)
    stable_sort(Symbols, [](const Symbol &A, const Symbol &B) {
      return A.virtualRegisterIndex < B.virtualRegisterIndex;
    });

  // The hardware exports whole vectors.
  if (D == Direction::Outputs && !isFragment())
    for (Symbol &S : Symbols) {
      // Components below numRegs that nobody writes count as used from here on. Mask 9 with four
      // registers and two used becomes mask 15 with four used. The test for 32 avoids a shift by
      // the full width.
      uint32_t All = S.numRegs < 32 ? (1u << S.numRegs) - 1 : ~0u;
      S.numUsedRegs += countPopulation(All & ~S.compMask.word);
      S.compMask.word |= All;
      if (Context.strictMetadata && S.numUsedRegs > S.numRegs)
        return fail("Number of used regs exceeds the number of regs after filling in holes, error "
                    "in compiler-generated metadata.\n");
    }
  return MetadataResult::Success;
}

/// Each location must belong to a variable of the program.
uint32_t checkLocations(const MetadataContext &Context, ArrayRef<PAVONA_GENERIC_SYMBOL> Symbols,
                        uint32_t Slot, std::initializer_list<uint32_t> Kinds) {
  // Only the stage in Slot is compared, and only for programs that ask for it. Other stages pass
  // unchecked.
  if (!Context.Compile || !Context.Compile->program.validatesLink || Context.getStage() != Slot)
    return MetadataResult::Success;
  const StageSymbolTable *Table = Context.Compile->slots[Slot].symbols;
  if (!Table)
    return MetadataResult::OtherProgram;
  uint32_t Known = 0, Used = 0;
  for (uint32_t Kind : Kinds)
    for (const GL_SYMBOL &Variable : (*Table)[Kind])
      Known |= Variable.VIDMask;
  // Locations are folded into 32 bits, so location 33 is tested with the bit of location 1.
  for (const PAVONA_GENERIC_SYMBOL &Symbol : Symbols)
    Used |= 1u << Symbol.virtualRegisterIndex % 32;
  return Used & ~Known ? MetadataResult::OtherProgram : MetadataResult::Success;
}

} // namespace

bool isGraphicsMode(const MetadataContext &Context) {
  std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
  return Header && Header->mode == GraphicsMode;
}

// Translates one record without splitting it: a record longer than a vector gets its further
// symbols in append. numRegs includes holes and numUsedRegs doesn't. interplMode is 1 for what is
// not interpolated.
PAVONA_GENERIC_SYMBOL makeGenericSymbol(const ZGPUObjSymbol &Record) {
  PAVONA_GENERIC_SYMBOL Symbol = {};
  Symbol.numRegs = countPieceRegisters(Record);
  Symbol.numUsedRegs = countPopulation(Record.componentMask);
  Symbol.compMask.word = Record.componentMask;
  Symbol.physicalRegisterIndex = getPhysicalRegister(Record, /*OfX=*/true);
  Symbol.physicalRegisterPrecision = Record.registerClass == SymbolInHalfGPR;
  Symbol.interplMode = !isInterpolated(Record);
  Symbol.virtualRegisterIndex = getVirtualRegister(Record);
  Symbol.streamIndex = Record.arraySize;
  Symbol.needsPrimitiveOrder = Record.flags >> 2 & 1;
  Symbol.constantMask.word = Record.aliasMask;
  Symbol.psInputDeco = Record.flags >> 3 & 1;
  return Symbol;
}

// An index that names a stream limits the list to it. The record is written only after the checks
// have passed.
uint32_t fillOutputSymbols(Filling &F, metadata::PAVONA_OUTPUT_SYMBOLS &Record) {
  SymbolCollector Outputs(F.Context, Direction::Outputs);
  if (uint32_t Failure = Outputs.collectOutputs(getStreamOfIndex(F.Index)))
    return Failure;
  if (uint32_t Failure = Outputs.merge())
    return Failure;
  if (uint32_t Failure = checkLocations(
          F.Context, Outputs.Symbols, StageSlot::Fragment,
          {SymbolKind::Output, SymbolKind::BuiltInOutput, SymbolKind::SubElementOutput}))
    return Failure;
  Record.numSymbols = Outputs.Symbols.size();
  return F.copyRecords(makeArrayRef(Outputs.Symbols), Record.symbols);
}

uint32_t fillInputSymbols(Filling &F, metadata::PAVONA_INPUT_SYMBOLS &Record) {
  SymbolCollector Inputs(F.Context, Direction::Inputs);
  if (uint32_t Failure = Inputs.collectInputs(/*OnlyIfRead=*/true))
    return Failure;
  // One command stream for both passes reads the attributes in one order.
  std::optional<uint32_t> BinningMask;
  if (F.Context.Compile && F.Context.Compile->EnableSingleCommandStreamBinning) {
    uint32_t Mask = 0, Count = 0;
    // This selects another object for a while but restores the selection before it returns. merge
    // relies on that, since it asks the context for the stage's type.
    if (uint32_t Failure = countBinningAttributes(F.Context, Mask, Count))
      return Failure;
    BinningMask = Mask;
  }
  if (uint32_t Failure = Inputs.merge(BinningMask))
    return Failure;
  if (uint32_t Failure = checkLocations(
          F.Context, Inputs.Symbols, StageSlot::Vertex,
          {SymbolKind::Input, SymbolKind::BuiltInInput, SymbolKind::SubElementInput}))
    return Failure;
  Record.numSymbols = Inputs.Symbols.size();
  return F.copyRecords(makeArrayRef(Inputs.Symbols), Record.symbols);
}

// Sets both results to zero first, so they are defined on every return. The mask has one bit for
// each location modulo 32, and Count is its number of bits, so several symbols of one location
// count once.
uint32_t countBinningAttributes(MetadataContext &Context, uint32_t &Mask, uint32_t &Count) {
  Mask = Count = 0;
  uint32_t Slot = Context.getStage(), Key = Context.getKey();
  if (Slot >= StageSlot::NumSlots)
    return MetadataResult::Reported;
  if (Slot % 2)
    return MetadataResult::Success;
  // The object in the next slot is preferred, and the stage's own one is used if there is none.
  uint32_t From = Context.findObject(Key, Slot + 1) ? Slot + 1 : Slot;
  if (!Context.findObject(Key, From))
    return MetadataResult::Success;
  const MetadataContext::Selection Former = Context.getSelection();
  // From here on there must be no early return: the former selection is restored below, and a
  // failure waits in Result until then.
  Context.selectObject(Key, From, Former.isBinning);
  SymbolCollector Inputs(Context, Direction::Inputs);
  uint32_t Result = Inputs.collectInputs(/*OnlyIfRead=*/false);
  for (const PAVONA_GENERIC_SYMBOL &Symbol : Inputs.Symbols)
    Mask |= 1u << Symbol.virtualRegisterIndex % 32;
  Count = countPopulation(Mask);
  Context.select(Former);
  return Result;
}

uint32_t fillBinningInfo(Filling &F, metadata::PAVONA_BINNING_INFO &Record) {
  uint32_t Mask;
  // Only the count is wanted here, so the mask is dropped.
  return countBinningAttributes(F.Context, Mask, Record.totalBinAttributes);
}

} // namespace zcc
