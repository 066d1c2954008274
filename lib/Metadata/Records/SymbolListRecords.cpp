//===- SymbolListRecords.cpp - A program's variables, by their names ------===//
//
// An OpenGL ES driver gets the variables of each stage as the linker has left them. The request
// chooses one of the 20 lists; see SymbolKind.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/GlslType.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

// The lowest 30 bits have the same meaning on both sides and are copied as they are. Three more
// flags move to bits 30 to 32, wherever they lie in the source, and all other high bits are
// dropped.
uint64_t convertGlSymbolFlags(uint64_t Flags) {
  constexpr uint64_t SameBits = (uint64_t(1) << 30) - 1;
  struct {
    uint64_t From;
    unsigned To;
  } Others[] = {{RecordFlag::RootUniform, 30},
                {RecordFlag::BypassVarying, 31},
                {RecordFlag::SamplerForBlockMacro, 32}};
  uint64_t Result = Flags & SameBits;
  for (auto &Other : Others)
    if (Flags & Other.From)
      Result |= uint64_t(1) << Other.To;
  return Result;
}

// These numbers are written into the driver's record, so their order matters. NoInfo has to stay
// zero, because convertGlSymbol tests the type as a condition.
enum SymbolInfoType : uint32_t {
  NoInfo,
  NamedConstantInfo,
  SamplerInfo,
  AtomicCounterInfo,
  UniformBlockInfo,
  InputOutputInfo,
  BufferBlockInfo,
  ImageInfo
};

// Combined samplers, textures and separate samplers all share one form of information.
SymbolInfoType getInfoOfType(uint32_t DataType) {
  switch (DriverType::getGroup(DataType)) {
  case DriverType::Group::Sampler:
  case DriverType::Group::Texture:
  case DriverType::Group::SeparateSampler:
    return SamplerInfo;
  case DriverType::Group::UniformBlock:
    return UniformBlockInfo;
  case DriverType::Group::Image:
    return ImageInfo;
  case DriverType::Group::AtomicCounter:
    return AtomicCounterInfo;
  case DriverType::Group::BufferBlock:
    return BufferBlockInfo;
  default:
    return NoInfo;
  }
}

// The list mostly decides the form. Uniforms are the exception, as samplers, images and counters
// can be among them, so there the data type decides.
SymbolInfoType getInfoType(uint32_t Kind, const GL_SYMBOL &Symbol) {
  switch (Kind) {
  case SymbolKind::Input:
  case SymbolKind::Output:
  case SymbolKind::PatchInput:
  case SymbolKind::PatchOutput:
  case SymbolKind::BuiltInInput:
  case SymbolKind::BuiltInOutput:
    return InputOutputInfo;
  case SymbolKind::UniformBlock:
    return UniformBlockInfo;
  case SymbolKind::Uniform:
  case SymbolKind::UniformSubElement:
    return getInfoOfType(Symbol.dataType);
  case SymbolKind::Sampler:
    return SamplerInfo;
  case SymbolKind::NamedConstant:
    return NamedConstantInfo;
  case SymbolKind::Image:
    return ImageInfo;
  case SymbolKind::AtomicCounter:
    return AtomicCounterInfo;
  case SymbolKind::BufferBlock:
    return BufferBlockInfo;
  default:
    return NoInfo;
  }
}

/// The record's last three words mean something else in each list.
metadata::GL_SYMBOL_INFOS makeInfos(SymbolInfoType Type, const GL_SYMBOL &Symbol) {
  metadata::GL_SYMBOL_INFOS Infos;
  std::memset(&Infos, 0, sizeof Infos); // `= {}` clears only the union's first member
  Infos.symbolInfoType = Type;
  // These two words are read up front because several forms use them under other names: A serves
  // as a mask for inputs, counters and images, B as a slot or as a packed buffer position.
  uint32_t A = Symbol.VIDMask, B = Symbol.uboSlot;
  switch (Type) {
  case NoInfo:
    break;
  case NamedConstantInfo:
    Infos.namedConstInfo = {Symbol.globalScratchSize};
    break;
  case SamplerInfo:
    Infos.samplerInfo = {Symbol.YUVIndex, Symbol.fbFetchMask};
    break;
  case AtomicCounterInfo:
    Infos.atomicCounterInfo = {A};
    break;
  case UniformBlockInfo:
    Infos.uboInfo = {B};
    break;
  case InputOutputInfo:
    Infos.inputOutputInfo.virtualRegIDMask = A;
    Infos.inputOutputInfo.bufferIndex = B;
    // The offset starts at bit 4 of the word, above the buffer's index: 0x35 gives offset 3.
    Infos.inputOutputInfo.bufferOffset = B >> 4;
    break;
  case BufferBlockInfo:
    Infos.ssboInfo = {Symbol.unsizedArrayOffset, Symbol.unsizedArrayStride, Symbol.textureFormat};
    break;
  case ImageInfo:
    Infos.imageInfo = {A};
    break;
  }
  return Infos;
}

// The location's own numbers come first, then those of the block around it. A location without a
// parent ends early, and the parent's fields stay as they were.
uint32_t fillGlUboLocation(Filling &F, metadata::GL_UBO_LOCATION &Record,
                           const GL_UBO_LOCATION &Location) {
  Record.locationOffset = Location.locationOffset;
  Record.offsetInBytes = Location.offsetInBytes;
  Record.sizeInBytes = Location.sizeInBytes;
  Record.matrixStrideInBytes = Location.matrixStride;
  Record.blockLayout = Location.blockLayout;
  if (!Location.parent)
    return MetadataResult::Success;
  // A storage buffer has the stride of its open array there.
  if (Location.parent->dataType != DriverType::GL_BUFFER_BLOCK)
    Record.parentUBOSlot = Location.parent->uboSlot;
  // The parent's size is known only if the parent has a location of its own.
  if (Location.parent->uboLocation)
    Record.parentUBOSizeInBytes = Location.parent->uboLocation->sizeInBytes;
  return F.copyText(Location.parent->getName(), Record.parentUBOName);
}

// Copies only plain numbers. Whatever needs memory of its own, such as names, dimensions and
// nested records, is left to convertGlSymbol.
void convertGlSymbolLayout(metadata::GL_SYMBOL &Record, const GL_SYMBOL &Symbol) {
  Record.arraySize = Symbol.arraySize;
  Record.declaredArraySize = Symbol.declaredArraySize;
  Record.bindlessOffset = Symbol.bindlessOffset;
  Record.bindlessSamplerOffset = Symbol.bindlessSamplerOffset;
  Record.binding = Symbol.binding;
  Record.symbolID = Symbol.symbolID;
  Record.location = Symbol.location;
  Record.numLocations = Symbol.numLocations;
  Record.numSubelements = Symbol.numSubelements;
  Record.bindingStride = Symbol.bindingStride;
  Record.blockMemberIndex = Symbol.blockMemberIndex;
  Record.structMemberIndex = Symbol.structMemberIndex;
  Record.advancedBlendLayoutMask = Symbol.advancedBlendLayoutMask;
  Record.samplerSlot = Symbol.samplerSlot;
  Record.textureSlot = Symbol.textureSlot;
  Record.textureSlotForIntGather = Symbol.textureSlotForIntGather;
  Record.UAVSlot = Symbol.UAVSlot;
  Record.numDimensions = Symbol.numDimensions;
  Record.dataType = Symbol.dataType;
  Record.layout = Symbol.layout;
  Record.component = Symbol.component;
  Record.matrixLayout = Symbol.matrixLayout;
  Record.unsizedArrayIndex = Symbol.unsizedArrayIndex;
  Record.precision = Symbol.precision;
  Record.defPrecision = Symbol.defPrecision;
  Record.bindingSet = Symbol.bindingSet;
  Record.dualSrcBlendingIndex = Symbol.dualSrcBlendingIndex;
}

/// What an application learns about the variable, wherever the compiler has put it.
void describeToApplication(metadata::GL_SYMBOL &Record, uint32_t Kind, const GL_SYMBOL &Symbol) {
  if (Kind == SymbolKind::BuiltInInput) { // the list has only what is read
    Record.flags.isUsed = Record.flags.isActive = 1;
    Record.location = uint16_t(GL_SYMBOL::NoLocation);
  }
  // Only packed blocks lose members that nobody reads.
  if (Kind == SymbolKind::BufferBlock || Kind == SymbolKind::BufferSubElement)
    Record.flags.isActive |=
        Symbol.uboLocation && Symbol.uboLocation->blockLayout != uint32_t(BlockLayout::Packed);
}

// Partial results are merged with |=, so a text that can't be copied doesn't keep the remaining
// members from being filled.
uint32_t convertGlSymbol(Filling &F, metadata::GL_SYMBOL &Record, uint32_t Kind,
                         const GL_SYMBOL &Symbol) {
  uint64_t Flags = convertGlSymbolFlags(Symbol.flags);
  static_assert(sizeof(Record.flags) == sizeof(Flags));
  // The record's flags are a structure of single bits, so the whole word is copied over them at
  // once; the assertion keeps the two the same size.
  std::memcpy(&Record.flags, &Flags, sizeof(Flags));
  convertGlSymbolLayout(Record, Symbol);
  // Has to follow the flags and the layout, since it overrides some of both: for a built-in input
  // it replaces the location that was just copied.
  describeToApplication(Record, Kind, Symbol);

  uint32_t Result = MetadataResult::Success;
  // An unnamed variable has an empty name; the other texts are optional.
  Result |= F.copyText(Symbol.getName(), Record.name);
  if (Symbol.ioBlockName)
    Result |= F.copyText(Symbol.getBlockName(), Record.ioBlockName);
  if (Symbol.structName)
    Result |= F.copyText(Symbol.getStructName(), Record.structName);
  // The pointer tells whether there are dimensions, and numDimensions tells how many.
  if (Symbol.arrayDimensions)
    Result |= F.copyArray(makeArrayRef(Symbol.arrayDimensions, Symbol.numDimensions),
                          Record.arrayDimensions);
  // With NoInfo the pointer in the record isn't touched. The temporary from makeInfos lives until
  // the end of this statement, so its contents must have been copied by then.
  if (SymbolInfoType Type = getInfoType(Kind, Symbol))
    Result |= F.copyRecords(makeArrayRef(makeInfos(Type, Symbol)), Record.infos);
  // An array of one element, so that the location gets a Filling of its own, through which the
  // parent's name is copied.
  if (Symbol.uboLocation)
    Result |= F.fillArray(1, Record.uboLocation,
                          [&](metadata::GL_UBO_LOCATION &Location, uint64_t, Filling &Inner) {
                            return fillGlUboLocation(Inner, Location, *Symbol.uboLocation);
                          });
  if (Symbol.namedConst) {
    metadata::GL_NAMED_CONST Constant;
    // The constant is taken over byte by byte, which needs both types to have the same layout; the
    // assertion checks only their size.
    static_assert(sizeof(Constant) == sizeof(GL_NAMED_CONST));
    std::memcpy(&Constant, Symbol.namedConst, sizeof(Constant));
    Result |= F.copyRecords(makeArrayRef(Constant), Record.namedConst);
  }
  return Result;
}

} // namespace

uint32_t fillGlSymbolList(Filling &F, metadata::GL_SYMBOLLIST &Record) {
  // The list is chosen by the request, the stage by the context. Both serve as indexes below, so
  // both are checked first; a value out of range gives an empty answer and not an error.
  uint32_t Kind = F.Answer.symbolList, Slot = F.Context.getStage();
  if (!F.Context.Compile || Slot >= StageSlot::NumSlots || Kind >= NumSymbolKinds)
    return MetadataResult::Success;
  const StageSymbolTable *Table = F.Context.Compile->slots[Slot].symbols;
  if (!Table)
    return MetadataResult::Success;
  ArrayRef<GL_SYMBOL> Symbols = (*Table)[Kind];
  Record.numSymbols = Symbols.size();
  // Kind goes along to each element, because the same symbol fields are read differently from list
  // to list. Symbols only refers to the compile data's table, which has to outlive the call.
  return F.fillArray(Symbols.size(), Record.pSymbols,
                     [&](metadata::GL_SYMBOL &Element, uint64_t I, Filling &Inner) {
                       return convertGlSymbol(Inner, Element, Kind, Symbols[I]);
                     });
}

} // namespace zcc
