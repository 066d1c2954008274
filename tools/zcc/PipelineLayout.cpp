#include "PipelineLayout.h"
#include "Foundation/RayStages.h"
#include "SpirvInstructions.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/raw_ostream.h"
#include <map>

using namespace llvm;

namespace zgpu {

namespace {

enum ElementType : uint32_t {
  Texture = 0,
  Sampler = 1,
  UniformBuffer = 2,
  StorageBuffer = 4,
  StorageImage = 5,
  CombinedSampler = 7,
  InputAttachment = 8,
  AccelerationStructure = 17
};
constexpr uint32_t DescriptorsOfInlineBlock = 4;       // those that its data take the place of
constexpr uint32_t FirstReserved = 14, FirstFree = 20; // constant buffers of the driver
enum SlotType : uint32_t {
  TextureSlot,
  SamplerSlot,
  ConstantSlot,
  AccessSlot,
  SceneSlot = 10,
  InlineSlot = 11,
  CombinedSlot = 15
};

enum Op : uint32_t {
  OpTypeImage = 25,
  OpTypeSampler = 26,
  OpTypeSampledImage = 27,
  OpTypeArray = 28,
  OpTypeRuntimeArray = 29,
  OpTypeStruct = 30,
  OpTypePointer = 32,
  OpConstant = 43,
  OpSpecConstant = 50,
  OpVariable = 59,
  OpDecorate = 71,
  OpTypeAccelerationStructure = 5341
};
enum Decoration : uint32_t { SpecId = 1, BufferBlock = 3, Binding = 33, DescriptorSet = 34 };
enum StorageClass : uint32_t { UniformConstant = 0, Uniform = 2, StorageBufferClass = 12 };

} // namespace

PipelineLayout::PipelineLayout(StringRef DriverOptions,
                               const std::map<uint32_t, std::vector<uint32_t>> &Constants)
    : Constants(Constants) {
  static constexpr const char *Switches[] = {"EnableBindlessTexture", "EnableBindlessSampler",
                                             "EnableBindlessCBuffer", "EnableBindlessRWBuffer"};
  for (size_t I = 0; I != std::size(Switches); ++I)
    IsBindless[I] = DriverOptions.contains(Switches[I]);
  IsBindless[AccessSlot] |= DriverOptions.contains("EnableBindlessUAV");
  IsVulkan = DriverOptions.contains("GLAPIType=1");
  HasInlineBlocks = DriverOptions.contains("EnableLDGK");
  HasDynamicBlocks = DriverOptions.contains("EnableUBODynamicOffsetPatching=1");
  HasWholeSamplers = DriverOptions.contains("EnableDeterministicBGE=1");
}

void PipelineLayout::add(const Element &New) {
  for (Element &Old : Elements)
    if (Old.Set == New.Set && Old.Binding == New.Binding && Old.SlotType == New.SlotType) {
      Old.Stages |= New.Stages;
      return;
    }
  uint32_t &Next = NextSlot[New.SlotType];
  if (New.SlotType == ConstantSlot && Next < FirstFree && Next + New.Count > FirstReserved)
    Next = FirstFree;
  HasBufferArrays |= (New.Type == UniformBuffer || New.Type == StorageBuffer) && New.Count > 1;
  uint32_t &NextInSet = NextDescriptor[New.Set];
  Elements.push_back(New);
  Elements.back().Slot = Next;
  Elements.back().Descriptor = NextInSet;
  if (HasDynamicBlocks && (New.Type == UniformBuffer || New.Type == StorageBuffer)) {
    Elements.back().IsDynamic = true;
    Elements.back().FirstOffset = NumOffsets;
    NumOffsets += New.Count;
  }
  Next += New.Count;
  NextInSet += New.SlotType == InlineSlot ? DescriptorsOfInlineBlock
                                          : New.Count * (New.Stride / DescriptorBytes);
}

void PipelineLayout::addCombinedSampler(Element New) {
  New.Type = CombinedSampler;
  if (HasWholeSamplers) {
    New.SlotType = CombinedSlot;
    New.Stride = 2 * DescriptorBytes;
  } else {
    add(New);
    New.SlotType = SamplerSlot;
  }
  add(New);
}

/// What a module declares, as far as a layout depends on it.
struct PipelineLayout::Declarations {
  explicit Declarations(StringRef Module) : Instructions(Module) {
    for (ArrayRef<uint32_t> Instruction : Instructions) {
      const uint32_t Code = getSpirvOpcode(Instruction);
      const size_t Length = Instruction.size();
      if (Code == OpDecorate && Length >= 3)
        Decorations[{Instruction[1], Instruction[2]}] = Length > 3 ? Instruction[3] : 1;
      else if (((Code >= OpTypeImage && Code <= OpTypePointer) ||
                Code == OpTypeAccelerationStructure) &&
               Length >= 2)
        Definitions[Instruction[1]] = Instruction;
      else if ((Code == OpConstant || Code == OpSpecConstant) && Length >= 4)
        Definitions[Instruction[2]] = Instruction;
      else if (Code == OpVariable && Length >= 4)
        Variables.push_back(Instruction);
    }
  }

  /// 0 for what isn't there.
  uint32_t getWord(uint32_t Id, size_t Index) {
    const ArrayRef<uint32_t> Instruction = Definitions[Id];
    return Index < Instruction.size() ? Instruction[Index] : 0;
  }
  uint32_t getCode(uint32_t Id) { return getWord(Id, 0) & 0xFFFF; }

  const SpirvInstructions Instructions;
  std::map<uint32_t, ArrayRef<uint32_t>> Definitions; ///< types and constants by id
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> Decorations;
  std::vector<ArrayRef<uint32_t>> Variables;
};

void PipelineLayout::addVariable(Declarations &Module, ArrayRef<uint32_t> Variable,
                                 uint32_t Stage) {
  const auto Place = Module.Decorations.find({Variable[2], Binding});
  if (Place == Module.Decorations.end())
    return;
  auto getLength = [&](uint32_t Id) {
    const auto Name = Module.Decorations.find({Id, SpecId});
    const auto Given =
        Name == Module.Decorations.end() ? Constants.end() : Constants.find(Name->second);
    return std::max(1u, Given == Constants.end() ? Module.getWord(Id, 3) : Given->second.front());
  };
  uint32_t Type = Module.getWord(Variable[1], 3), Count = 1;
  while (Module.getCode(Type) == OpTypeArray || Module.getCode(Type) == OpTypeRuntimeArray) {
    constexpr uint32_t SizeOfUnsized = 8; // the application's layout would tell
    const bool HasSize = Module.getCode(Type) == OpTypeArray;
    Count *= HasSize ? getLength(Module.getWord(Type, 3)) : SizeOfUnsized;
    Type = Module.getWord(Type, 2);
  }

  Element New = {1u << Stage,
                 Module.Decorations[{Variable[2], DescriptorSet}],
                 Place->second,
                 Texture,
                 Count,
                 TextureSlot,
                 0,
                 0};
  switch (Module.getCode(Type)) {
  case OpTypeStruct: {
    const bool IsStorage =
        Variable[3] == StorageBufferClass || Module.Decorations.count({Type, BufferBlock});
    New.Type = IsStorage ? StorageBuffer : UniformBuffer;
    New.SlotType = IsStorage ? AccessSlot : HasInlineBlocks ? InlineSlot : ConstantSlot;
    break;
  }
  case OpTypeImage: {
    constexpr uint32_t SubpassData = 6, WithoutSampler = 2;
    if (Module.getWord(Type, 3) == SubpassData) {
      New.Type = InputAttachment;
    } else if (Module.getWord(Type, 7) == WithoutSampler) {
      New.Type = StorageImage;
      New.SlotType = AccessSlot;
      HasStorageImages = true;
    }
    break;
  }
  case OpTypeAccelerationStructure:
    HasScenes = true;
    New.Type = AccelerationStructure;
    New.SlotType = SceneSlot;
    break;
  case OpTypeSampler:
    HasSamplers = true;
    New.Type = Sampler;
    New.SlotType = SamplerSlot;
    break;
  case OpTypeSampledImage:
    return addCombinedSampler(New);
  default:
    return;
  }
  add(New);
}

/// Finds `layout(set = 0, binding = 1) uniform Block {...} Name[2];` and its like.
void PipelineLayout::addText(StringRef Text, uint32_t Stage) {
  const StringRef Letters = "_abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
  auto GetNumber = [](StringRef Layout, StringRef Word) {
    uint32_t Number = 0;
    for (StringRef Part : split(Layout, ','))
      if (Part = Part.trim(" \n("); Part.consume_front(Word))
        Part.ltrim(" =").consumeInteger(0, Number);
    return Number;
  };
  for (size_t At; (At = Text.find("layout")) != StringRef::npos;) {
    Text = Text.substr(At).drop_until([](char C) { return C == '('; });
    const StringRef Layout = Text.take_until([](char C) { return C == ')'; });
    Text = Text.drop_front(Layout.size()).drop_front();
    if (!Layout.contains("binding"))
      continue;
    const StringRef Head = Text.take_until([](char C) { return C == '{' || C == ';'; });
    Text = Text.drop_front(Head.size());
    const bool IsBlock = Text.startswith("{");
    const StringRef Tail = IsBlock ? Text.split('}').second.split(';').first : Head;

    SmallVector<StringRef> Words;
    for (StringRef Rest = Head.split('[').first;
         !(Rest = Rest.drop_until([&](char C) { return Letters.contains(C); })).empty();) {
      Words.push_back(Rest.take_while([&](char C) { return Letters.contains(C); }));
      Rest = Rest.drop_front(Words.back().size());
    }
    if (Words.size() < 2)
      continue;
    Element New = {1u << Stage,
                   GetNumber(Layout, "set"),
                   GetNumber(Layout, "binding"),
                   Texture,
                   1,
                   TextureSlot,
                   0,
                   0};
    for (StringRef Rest = Tail.split('[').second; !Rest.empty(); Rest = Rest.split('[').second) {
      uint32_t Length = 1;
      Rest.ltrim().consumeInteger(10, Length);
      New.Count *= Length;
    }
    Names[{New.Set, New.Binding}] = Words.back().str();
    const StringRef Type = Words[Words.size() - 2];
    if (IsBlock) {
      const bool IsStorage = is_contained(Words, "buffer");
      New.Type = IsStorage ? StorageBuffer : UniformBuffer;
      New.SlotType = IsStorage ? AccessSlot : HasInlineBlocks ? InlineSlot : ConstantSlot;
    } else if (Type.contains("image")) {
      New.Type = StorageImage;
      New.SlotType = AccessSlot;
      HasStorageImages = true;
    } else if (Type.contains("subpassInput")) {
      New.Type = InputAttachment;
    } else if (Type == "sampler" || Type == "samplerShadow") {
      HasSamplers = true;
      New.Type = Sampler;
      New.SlotType = SamplerSlot;
    } else if (Type.contains("sampler")) {
      addCombinedSampler(New);
      continue;
    }
    add(New);
  }
}

void PipelineLayout::addModule(StringRef Module, uint32_t Stage) {
  ++NumModules;
  if (Module.startswith("#version")) {
    if (IsVulkan)
      addText(Module, Stage);
    return;
  }
  HasRayShaders |= getRayStageOfShaderType(Stage) != RayStage::None;
  Declarations Declared(Module);
  for (const ArrayRef<uint32_t> Variable : Declared.Variables)
    addVariable(Declared, Variable, Stage);
}

PipelineLayout::Numbers PipelineLayout::getNumbers() const {
  Numbers All;
  std::map<std::string, uint32_t> *const Lists[] = {&All.Textures, &All.Samplers, &All.Blocks,
                                                    &All.Storage};
  for (const Element &E : Elements) {
    const auto Given = Names.find({E.Set, E.Binding});
    const std::string Name = Given != Names.end()
                                 ? Given->second
                                 : std::to_string(E.Set) + "." + std::to_string(E.Binding);
    if (E.SlotType == SceneSlot)
      All.Scenes[Name] = getDescriptor(E.Set, E.Descriptor);
    else if (E.SlotType == CombinedSlot) {
      All.Textures[Name] = getDescriptor(E.Set, E.Descriptor);
      All.Samplers[Name] = getDescriptor(E.Set, E.Descriptor + 1);
      All.Combined.insert(Name);
    } else if (E.SlotType != InlineSlot)
      (*Lists[E.SlotType])[Name] =
          IsBindless[E.SlotType] ? getDescriptor(E.Set, E.Descriptor) : E.Slot;
  }
  All.AreGiven = isNeeded();
  return All;
}

std::vector<zcc::OptionTag> PipelineLayout::getRayOptions(StringRef Module) {
  if (none_of(SpirvInstructions(Module), [](ArrayRef<uint32_t> Instruction) {
        return getSpirvOpcode(Instruction) == OpTypeAccelerationStructure;
      }))
    return {};
  return {{zcc::CompileOption::UseIndirectASharp, 0, 1},
          {zcc::CompileOption::UseRayQueryProceedWithRestartTrace, 0, 1},
          {zcc::CompileOption::EnableBindlessAccelerationStructure, 0, 1}};
}

bool PipelineLayout::isNeeded() const {
  constexpr uint32_t NumSamplers = 16; // of the hardware
  auto Count = [&](SlotType Type) {
    auto Next = NextSlot.find(Type);
    return Next == NextSlot.end() ? 0 : Next->second;
  };
  const uint32_t Textures = Count(TextureSlot), Samplers = Count(SamplerSlot);
  return is_contained(IsBindless, true) || HasWholeSamplers || HasBufferArrays || HasSamplers ||
         HasScenes || NumOffsets || ((NumModules > 1 || HasRayShaders) && !Elements.empty()) ||
         Count(ConstantSlot) > FirstReserved || (HasStorageImages && Count(AccessSlot) > 1) ||
         (Samplers && (Samplers != Textures || Samplers > NumSamplers));
}

std::vector<zcc::OptionTag> PipelineLayout::getOptions() {
  if (!isNeeded())
    return {};
  static constexpr uint64_t Offsets[] = {
      offsetof(Element, Stages),    offsetof(Element, Set),        offsetof(Element, Binding),
      offsetof(Element, Type),      offsetof(Element, Count),      offsetof(Element, SlotType),
      offsetof(Element, Slot),      offsetof(Element, Descriptor), offsetof(Element, Stride),
      offsetof(Element, IsDynamic), offsetof(Element, FirstOffset)};
  static constexpr uint32_t Fields[] = {zcc::CompileOption::BGEShaderStageMaskPtr,
                                        zcc::CompileOption::BGEBindlessIndexPtr,
                                        zcc::CompileOption::BGEElementOffsetPtr,
                                        zcc::CompileOption::BGEElementTypePtr,
                                        zcc::CompileOption::BGEElementCountPtr,
                                        zcc::CompileOption::BGESlotTypePtr,
                                        zcc::CompileOption::BGEHWSlotPtr,
                                        zcc::CompileOption::BGEDescriptorSetOffsetPtr,
                                        zcc::CompileOption::BGEStrideInBytesPtr,
                                        zcc::CompileOption::BGEIsDynamicPtr,
                                        zcc::CompileOption::BGEDynamicOffsetArrayIndexPtr};
  Data = {Elements.data(), Elements.size() * sizeof(Element)};
  std::vector<zcc::OptionTag> Options = {
      {zcc::CompileOption::BGEData, 0, reinterpret_cast<uint64_t>(&Data)},
      {zcc::CompileOption::BGECount, 0, Elements.size()},
      {zcc::CompileOption::BGESize, 0, sizeof(Element)}};
  for (size_t I = 0; I != std::size(Fields); ++I)
    Options.push_back({Fields[I], 0, reinterpret_cast<uint64_t>(&Offsets[I])});
  return Options;
}

std::string PipelineLayout::describe() const {
  if (!isNeeded())
    return {};
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "<BindGroupElements count=\"" << Elements.size() << "\">";
  for (const Element &E : Elements)
    OS << "<Element shaderStageMask=\"" << E.Stages << "\" bindlessIndex=\"" << E.Set
       << "\" elementOffset=\"" << E.Binding << "\" elementType=\"" << E.Type
       << "\" elementCount=\"" << E.Count << "\" slotType=\"" << E.SlotType << "\" hwSlot=\""
       << E.Slot << "\" descriptorSetOffset=\"" << E.Descriptor << "\" strideInBytes=\"" << E.Stride
       << "\" isDynamic=\"" << E.IsDynamic << "\" dynamicOffsetArrayIndex=\"" << E.FirstOffset
       << "\"/>";
  OS << "</BindGroupElements>";
  return OS.str();
}

} // namespace zgpu
