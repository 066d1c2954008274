/*
 * Works out which slot and descriptor each resource of a set of shaders gets, from SPIR-V words or
 * from GLSL text. A layout is made with the driver's options, then modules are added one after
 * another, and after that the results are read. Modules share the counters, so their order decides
 * the numbers, and a resource that comes again under the same set, binding and slot type keeps
 * those of its first appearance. When isNeeded finds that nothing hangs on the layout, the
 * bindings are empty and the numbers are marked as not given.
 */
#include "PipelineLayout.h"
#include "Foundation/Chips.h"
#include "Foundation/RayStages.h"
#include "SpirvInstructions.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Endian.h"
#include <map>

using namespace llvm;

namespace zgpu {

namespace ResourceType = zcc::ResourceType;
namespace SlotType = zcc::SlotType;
using zcc::ResourceBinding;

namespace {

constexpr uint32_t DescriptorsOfInlineBlock = 4;       // those that its data take the place of
constexpr uint32_t FirstReserved = 14, FirstFree = 20; // constant buffers of the driver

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
  // The order is that of IsBindless, which is indexed by slot type, and of Lists in getNumbers:
  // textures, samplers, blocks, storage.
  static constexpr const char *Switches[] = {"EnableBindlessTexture", "EnableBindlessSampler",
                                             "EnableBindlessCBuffer", "EnableBindlessRWBuffer"};
  for (size_t I = 0; I != std::size(Switches); ++I)
    IsBindless[I] = DriverOptions.contains(Switches[I]);
  IsBindless[SlotType::Access] |= DriverOptions.contains("EnableBindlessUAV");
  IsVulkan = DriverOptions.contains("GLAPIType=1");
  HasInlineBlocks = DriverOptions.contains("EnableLDGK");
  HasDynamicBlocks = DriverOptions.contains("EnableUBODynamicOffsetPatching=1");
  HasWholeSamplers = DriverOptions.contains("EnableDeterministicBGE=1");
}

// The slot type is part of the key, since the texture and the sampler of a combined sampler have
// the same set and binding and must remain two elements. A repeated resource just adds its stages;
// its slot, descriptor and count stay as they were.
void PipelineLayout::add(const ResourceBinding &New) {
  for (ResourceBinding &Old : Elements)
    if (Old.set == New.set && Old.binding == New.binding && Old.slotType == New.slotType) {
      Old.stages |= New.stages;
      HasSharedBindings = true;
      return;
    }
  uint32_t &Next = NextSlot[New.slotType];
  // Constant buffers 14 to 19 are left out, and an array is never split around them. An array of
  // two at 12 fills 12 and 13; one of three would reach 14 and goes to 20 as a whole.
  if (New.slotType == SlotType::UniformBlock && Next < FirstFree &&
      Next + New.count > FirstReserved)
    Next = FirstFree;
  uint32_t &NextInSet = NextDescriptor[New.set];
  Elements.push_back(New);
  Elements.back().slot = Next;
  Elements.back().descriptor = NextInSet;
  if (HasDynamicBlocks &&
      (New.type == ResourceType::UniformBlock || New.type == ResourceType::StorageBuffer)) {
    // Dynamic offsets are numbered across the sets, one for each array element: if an array of two
    // comes first, the next buffer's first offset is 2.
    Elements.back().isDynamic = true;
    Elements.back().firstOffset = NumOffsets;
    NumOffsets += New.count;
  }
  // Slots are counted for each slot type, across the sets, and descriptors for each set. A whole
  // combined sampler is two descriptors wide, so an array of 3 moves NextInSet by 6.
  Next += New.count;
  NextInSet += New.slotType == SlotType::InlineBlock
                   ? DescriptorsOfInlineBlock
                   : New.count * (New.strideInBytes / DescriptorBytes);
}

// New is a copy, because it can be added twice: first with the slot type it came with, then as the
// sampler. With HasWholeSamplers, one element of double stride takes the place of both.
void PipelineLayout::addCombinedSampler(ResourceBinding New) {
  New.type = ResourceType::CombinedSampler;
  if (HasWholeSamplers) {
    New.slotType = SlotType::CombinedSampler;
    New.strideInBytes = 2 * DescriptorBytes;
  } else {
    add(New);
    New.slotType = SlotType::Sampler;
  }
  add(New);
}

/// What a module declares, as far as a layout depends on it.
struct PipelineLayout::Declarations {
  explicit Declarations(StringRef Module) : Instructions(Module) {
    for (ArrayRef<uint32_t> Instruction : Instructions) {
      // A type has its id in word 1; a constant and a variable have their type there and their id
      // in word 2.
      const uint32_t Code = getSpirvOpcode(Instruction);
      const size_t Length = Instruction.size();
      if (Code == OpDecorate && Length >= 3)
        Decorations[{Instruction[1], Instruction[2]}] = Length > 3 ? Instruction[3] : 1;
      else if (((Code >= OpTypeImage && Code <= OpTypePointer) ||
                Code == OpTypeAccelerationStructure) &&
               Length >= 2)
        define(Instruction[1], Instruction);
      else if ((Code == OpConstant || Code == OpSpecConstant) && Length >= 4)
        define(Instruction[2], Instruction);
      else if (Code == OpVariable && Length >= 4)
        Variables.push_back(Instruction);
    }
  }

  /// Arrays are made of what stands before them, or their elements would have no end.
  void define(uint32_t Id, ArrayRef<uint32_t> Instruction) {
    // try_emplace keeps the first definition of an id, so a later one can't close a circle among
    // arrays that refer to earlier ones. That is what lets the loop in addVariable end.
    const uint32_t Code = getSpirvOpcode(Instruction);
    const bool IsArray = Code == OpTypeArray || Code == OpTypeRuntimeArray;
    if (!IsArray || (Instruction.size() > 2 && Definitions.count(Instruction[2])))
      Definitions.try_emplace(Id, Instruction);
  }

  /// 0 for what isn't there.
  uint32_t getWord(uint32_t Id, size_t Index) {
    // The lookup adds an empty entry for an unknown id, which is why this isn't const. getCode
    // then gives 0, which no case matches.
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
  // An array's length is the id of a constant. If that has a SpecId and Constants holds a value
  // for it, the value's first word wins: with a default of 4 and 8 given, the length is 8. A given
  // value must have at least one word. A length of 0 counts as 1.
  auto getLength = [&](uint32_t Id) {
    const auto Name = Module.Decorations.find({Id, SpecId});
    const auto Given =
        Name == Module.Decorations.end() ? Constants.end() : Constants.find(Name->second);
    return std::max(1u, Given == Constants.end() ? Module.getWord(Id, 3) : Given->second.front());
  };
  // Word 3 of the pointer type is what it points to. Lengths multiply on the way in: [2][3] gives
  // 6, and [][2] gives 16.
  uint32_t Type = Module.getWord(Variable[1], 3), Count = 1;
  while (Module.getCode(Type) == OpTypeArray || Module.getCode(Type) == OpTypeRuntimeArray) {
    constexpr uint32_t SizeOfUnsized = 8; // the application's layout would tell
    const bool HasSize = Module.getCode(Type) == OpTypeArray;
    Count *= HasSize ? getLength(Module.getWord(Type, 3)) : SizeOfUnsized;
    Type = Module.getWord(Type, 2);
  }

  ResourceBinding New;
  New.stages = 1u << Stage;
  New.set = Module.Decorations[{Variable[2], DescriptorSet}];
  New.binding = Place->second;
  New.count = Count;
  New.strideInBytes = DescriptorBytes;
  switch (Module.getCode(Type)) {
  case OpTypeStruct: {
    // Storage buffers come in two forms in SPIR-V: with a storage class of their own, or as
    // Uniform with a struct marked BufferBlock.
    const bool IsStorage =
        Variable[3] == StorageBufferClass || Module.Decorations.count({Type, BufferBlock});
    New.type = IsStorage ? ResourceType::StorageBuffer : ResourceType::UniformBlock;
    New.slotType = IsStorage         ? SlotType::Access
                   : HasInlineBlocks ? SlotType::InlineBlock
                                     : SlotType::UniformBlock;
    break;
  }
  case OpTypeImage: {
    // Word 3 is the dimension, and word 7 says whether the image is used with a sampler. What
    // matches neither test keeps the defaults of ResourceBinding.
    constexpr uint32_t SubpassData = 6, WithoutSampler = 2;
    if (Module.getWord(Type, 3) == SubpassData) {
      New.type = ResourceType::InputAttachment;
    } else if (Module.getWord(Type, 7) == WithoutSampler) {
      New.type = ResourceType::StorageImage;
      New.slotType = SlotType::Access;
    }
    break;
  }
  case OpTypeAccelerationStructure:
    HasScenes = true;
    New.type = ResourceType::AccelerationStructure;
    New.slotType = SlotType::AccelerationStructure;
    break;
  case OpTypeSampler:
    HasSamplers = true;
    New.type = ResourceType::Sampler;
    New.slotType = SlotType::Sampler;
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
    // For the example above, Layout becomes "(set = 0, binding = 1", Head " uniform Block " and
    // Tail " Name[2]".
    Text = Text.substr(At).drop_until([](char C) { return C == '('; });
    const StringRef Layout = Text.take_until([](char C) { return C == ')'; });
    Text = Text.drop_front(Layout.size()).drop_front();
    if (!Layout.contains("binding"))
      continue;
    const StringRef Head = Text.take_until([](char C) { return C == '{' || C == ';'; });
    Text = Text.drop_front(Head.size());
    const bool IsBlock = Text.startswith("{");
    // Lengths in a block's members don't count, so the tail begins after the first closing brace.
    const StringRef Tail = IsBlock ? Text.split('}').second.split(';').first : Head;

    SmallVector<StringRef> Words;
    for (StringRef Rest = Head.split('[').first;
         !(Rest = Rest.drop_until([&](char C) { return Letters.contains(C); })).empty();) {
      Words.push_back(Rest.take_while([&](char C) { return Letters.contains(C); }));
      Rest = Rest.drop_front(Words.back().size());
    }
    if (Words.size() < 2)
      continue;
    ResourceBinding New;
    New.stages = 1u << Stage;
    New.set = GetNumber(Layout, "set");
    New.binding = GetNumber(Layout, "binding");
    New.strideInBytes = DescriptorBytes;
    // Each bracket multiplies the count: [2][3] gives 6. A length that doesn't begin with a number
    // leaves Length at 1.
    for (StringRef Rest = Tail.split('[').second; !Rest.empty(); Rest = Rest.split('[').second) {
      uint32_t Length = 1;
      Rest.ltrim().consumeInteger(10, Length);
      New.count *= Length;
    }
    Names[{New.set, New.binding}] = Words.back().str();
    // The word before the name. The tests below go from narrow to wide: a plain sampler has to be
    // caught before sampler2D and its like, which are combined ones.
    const StringRef Type = Words[Words.size() - 2];
    if (IsBlock) {
      const bool IsStorage = is_contained(Words, "buffer");
      New.type = IsStorage ? ResourceType::StorageBuffer : ResourceType::UniformBlock;
      New.slotType = IsStorage         ? SlotType::Access
                     : HasInlineBlocks ? SlotType::InlineBlock
                                       : SlotType::UniformBlock;
    } else if (Type.contains("image")) {
      New.type = ResourceType::StorageImage;
      New.slotType = SlotType::Access;
    } else if (Type.contains("subpassInput")) {
      New.type = ResourceType::InputAttachment;
    } else if (Type == "sampler" || Type == "samplerShadow") {
      HasSamplers = true;
      New.type = ResourceType::Sampler;
      New.slotType = SlotType::Sampler;
    } else if (Type.contains("sampler")) {
      addCombinedSampler(New);
      continue;
    }
    add(New);
  }
}

void PipelineLayout::addModule(StringRef Module, uint32_t Stage) {
  ++NumModules;
  // Text begins with #version, and anything else is read as SPIR-V. Text is laid out just for
  // Vulkan.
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
  for (const ResourceBinding &E : Elements) {
    // Resources that no text has named are called by set and binding, as in 0.3.
    const auto Given = Names.find({E.set, E.binding});
    const std::string Name = Given != Names.end()
                                 ? Given->second
                                 : std::to_string(E.set) + "." + std::to_string(E.binding);
    if (E.slotType == SlotType::AccelerationStructure)
      All.Scenes[Name] = getDescriptor(E.set, E.descriptor);
    else if (E.slotType == SlotType::CombinedSampler) {
      All.Textures[Name] = getDescriptor(E.set, E.descriptor);
      All.Samplers[Name] = getDescriptor(E.set, E.descriptor + 1);
      All.Combined.insert(Name);
    } else if (E.slotType != SlotType::InlineBlock)
      (*Lists[E.slotType])[Name] =
          IsBindless[E.slotType] ? getDescriptor(E.set, E.descriptor) : E.slot;
  }
  All.AreGiven = isNeeded();
  return All;
}

static bool hasAccelerationStructures(uint32_t ChipId) {
  const ChipSelectionScope Former;
  return selectChip(ChipId) && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_BINDLESS_ACCEL_STRUCT);
}

std::vector<zcc::OptionTag> PipelineLayout::getRayOptions(StringRef Module, uint32_t ChipId) {
  if (!hasAccelerationStructures(ChipId) ||
      none_of(SpirvInstructions(Module), [](ArrayRef<uint32_t> Instruction) {
        return getSpirvOpcode(Instruction) == OpTypeAccelerationStructure;
      }))
    return {};
  return {{zcc::CompileOption::UseIndirectASharp, 0, 1},
          {zcc::CompileOption::UseRayQueryProceedWithRestartTrace, 0, 1},
          {zcc::CompileOption::EnableBindlessAccelerationStructure, 0, 1}};
}

// One texture leaves the next slot of its type at 1 and nothing to choose; a second makes it 2.
// Several modules have to agree on their slots, so for them a single resource is enough.
bool PipelineLayout::isNeeded() const {
  // Without a layout the compiler counts what is used, which nobody here knows.
  const bool HasChoice = any_of(NextSlot, [](auto &Type) { return Type.second > 1; });
  return HasChoice || is_contained(IsBindless, true) || HasWholeSamplers || HasSamplers ||
         HasScenes || HasSharedBindings || NumOffsets ||
         ((NumModules > 1 || HasRayShaders) && !Elements.empty());
}

// The view points into Elements, so it must be fetched anew after a module was added.
ArrayRef<ResourceBinding> PipelineLayout::getBindings() const {
  return isNeeded() ? makeArrayRef(Elements) : ArrayRef<ResourceBinding>();
}

// Goes through getBindings, so it is empty when no layout is needed. Here bindlessIndex takes the
// set and elementOffset the binding.
std::vector<zcc::input::BIND_GROUP_ELEMENT> PipelineLayout::getRayBindings() const {
  std::vector<zcc::input::BIND_GROUP_ELEMENT> Bindings;
  for (const ResourceBinding &From : getBindings()) {
    zcc::input::BIND_GROUP_ELEMENT &To = Bindings.emplace_back();
    To.shaderStageMask = From.stages;
    To.bindlessIndex = From.set;
    To.elementOffset = From.binding;
    To.elementType = From.type;
    To.elementCount = From.count;
    To.slotType = From.slotType;
    To.hwSlot = From.slot;
    To.descriptorSetOffset = From.descriptor;
    To.strideInBytes = From.strideInBytes;
    To.isDynamic = From.isDynamic;
    To.dynamicOffsetArrayIndex = From.firstOffset;
  }
  return Bindings;
}

} // namespace zgpu
