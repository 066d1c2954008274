//===- LinkRecords.h - What a link is told besides its shaders -------------===//
//
// The pipeline layout, the values of specialization constants, the locations that an application
// has chosen and the names of captured outputs are lists of records. A driver may lay these out as
// it likes, and says by the tags that end in Ptr where their fields are. Here are such records,
// with the tags for them:
//
//   LinkRecords Records;
//   Records.add({AllStages, 0, 2, ResourceType::UniformBlock, 1, SlotType::UniformBlock, 0});
//   Records.specialize(7, &Value, sizeof(Value));
//   Records.appendTo(Request);               // the records must stay until the request ends
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_LINKRECORDS_H
#define ZCC_LINKRECORDS_H

#include "zcc/Requests.h"
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace zcc {

/// A bit for each stage: 1 << 0 for vertex shaders, 1 << 4 for fragment shaders.
constexpr uint32_t AllStages = ~0u;

/// ResourceBinding::type. Whether a resource is of the right kind, its slot type says.
namespace ResourceType {
enum : uint32_t {
  Texture = 0,
  Sampler = 1,
  UniformBlock = 2,
  StorageBuffer = 4,
  StorageImage = 5,
  CombinedSampler = 7, ///< in both rows, that of the texture and that of the sampler
  InputAttachment = 8, ///< its slot type is Texture, however it is read
  AccelerationStructure = 17
};
} // namespace ResourceType

/// ResourceBinding::slotType. Each type has slots of its own.
namespace SlotType {
enum : uint32_t {
  Texture = 0,
  Sampler = 1,
  UniformBlock = 2,
  Access = 3, ///< of storage buffers and images
  InternalBlock = 6,
  AccelerationStructure = 10,
  InlineBlock = 11, ///< the data of a uniform block, in the place of its descriptor
  InlineBlockAlternate = 12,
  CombinedSampler = 15, ///< with EnableDeterministicBGE: texture and sampler, side by side
  Mutable = 16
};
} // namespace SlotType

/// A binding of the pipeline layout, as one slot type sees it. A texture with its sampler has two,
/// one behind the other.
struct ResourceBinding {
  uint32_t stages = AllStages;
  uint32_t set = 0, binding = 0;
  uint32_t type = ResourceType::Texture;
  uint32_t count = 1; ///< of an array
  uint32_t slotType = SlotType::Texture;
  /// Where the driver binds it. Uniform blocks can't have 14 to 19 (ReservedUniformSlot).
  uint32_t slot = 0;
  // With descriptor sets (EnableBindless...) the slot doesn't count, but these do.
  uint32_t descriptor = 0;    ///< which one in its set. A sampler has another one than its texture
  uint32_t strideInBytes = 0; ///< from one element of an array to the next; 0: side by side
  uint32_t isDynamic = 0;     ///< each draw binds it at an offset: $DynamicDescriptorOffsets
  uint32_t firstOffset = 0;   ///< among those offsets
};

/// The value of a specialization constant.
struct ConstantValue {
  uint32_t stages = AllStages;
  uint32_t category = 0; ///< a specialization constant
  uint32_t identity = 1; ///< by its id
  uint32_t id = 0;
  BufferRef value = {};
};

/// A location that the application has chosen for a variable without one.
struct NamedLocation {
  BufferRef name;
  uint32_t location = 0;
  uint32_t index = 0; ///< of a colour: 1 for the second one that blending takes
};

/// A picture that earlier draws of a render pass have left, which a fragment shader of Vulkan
/// reads.
struct PassInput {
  enum Option : uint32_t {
    CompilerChooses = 0,
    /// The GPU still holds it. It's read as an image, which the driver binds at
    /// ResourceBinding::slot (with EnableBindlessTexture at the descriptor) of the bindless base
    /// that its set has.
    FromPixel = 1,
    AsTexture = 2
  };
  uint32_t option = CompilerChooses;
  /// The driver's number for the format of the surface: 28 has four normalized bytes, 10 four
  /// halves. With 0, and with formats that the GPU can't fetch, the attachment is a texture.
  uint32_t format = 0;
};

/// The lists of a link, and the tags that carry them.
class LinkRecords {
public:
  LinkRecords() = default;
  LinkRecords(const LinkRecords &) = delete;

  void add(const ResourceBinding &Binding) { Bindings.push_back(Binding); }

  /// A link refuses values of another size than the constant's. That of a bool is 4, and smaller
  /// numbers can have 4 bytes, too.
  void specialize(uint32_t Id, const void *Value, size_t Size, uint32_t Stages = AllStages) {
    ConstantValue Constant;
    Constant.stages = Stages;
    Constant.id = Id;
    Constant.value = store(Value, Size);
    Constants.push_back(Constant);
  }

  /// By their indices. These go with both requests; without them all attachments are textures.
  void attach(const PassInput &Attachment) { Attachments.push_back(Attachment); }

  /// In OpenGL ES: where the first stage has an attribute, and the last one a colour.
  void bindAttribute(const std::string &Name, uint32_t Location) {
    Attributes.push_back({store(Name.c_str(), Name.size() + 1), Location, 0});
  }
  void bindColour(const std::string &Name, uint32_t Location, uint32_t Index = 0) {
    Colours.push_back({store(Name.c_str(), Name.size() + 1), Location, Index});
  }

  /// An output of an OpenGL ES program that transform feedback writes: in the order of the buffer.
  void capture(const std::string &Name) {
    Captures.push_back(store(Name.c_str(), Name.size() + 1));
  }
  bool capturesInOneBuffer = true; ///< else each output goes to a buffer of its own

  /// Nothing may be added behind this.
  void appendTo(std::vector<OptionTag> &Request) {
    ConstantList = store(Constants.data(), Constants.size() * sizeof(ConstantValue));
    CaptureList = store(Captures.data(), Captures.size() * sizeof(BufferRef));
    AttributeList = store(Attributes.data(), Attributes.size() * sizeof(NamedLocation));
    ColourList = store(Colours.data(), Colours.size() * sizeof(NamedLocation));
    AttachmentList = store(Attachments.data(), Attachments.size() * sizeof(PassInput));
    Serialized = {Bytes.data(), Bytes.size()};
    if (!Bytes.empty()) // in front of what refers to it
      add(Request, CompileOption::GLSerializedBuffer, &Serialized);
    if (!Bindings.empty())
      appendBindings(Request);
    if (!Constants.empty())
      appendConstants(Request);
    if (!Attachments.empty()) {
      static constexpr uint64_t Option = offsetof(PassInput, option),
                                Format = offsetof(PassInput, format);
      add(Request, CompileOption::InputAttachmentInfoBufferRef, &AttachmentList);
      Request.push_back({CompileOption::InputAttachmentInfoCount, 0, Attachments.size()});
      Request.push_back({CompileOption::InputAttachmentSize, 0, sizeof(PassInput)});
      add(Request, CompileOption::InputAttachmentOptionPtr, &Option);
      add(Request, CompileOption::InputAttachmentFormatPtr, &Format);
    }
    if (!Attributes.empty())
      appendLocations(Request, AttributeList, Attributes.size(), AttributeTags);
    if (!Colours.empty())
      appendLocations(Request, ColourList, Colours.size(), ColourTags);
    if (!Captures.empty()) {
      static constexpr uint64_t NameOffset = 0;
      add(Request, CompileOption::TFDataVaryings, &CaptureList);
      add(Request, CompileOption::TFDataNamePtr, &NameOffset);
      Request.push_back({CompileOption::TFDataVaryingCount, 0, Captures.size()});
      Request.push_back({CompileOption::TFDataSize, 0, sizeof(BufferRef)});
      Request.push_back({CompileOption::TFDataIsInterleaved, 0, capturesInOneBuffer});
    }
  }

private:
  struct Field {
    uint32_t Tag;
    uint64_t Offset;
  };

  template <typename T> static void add(std::vector<OptionTag> &Request, uint32_t Tag, T *Value) {
    Request.push_back({Tag, 0, reinterpret_cast<uint64_t>(Value)});
  }

  /// Records begin at multiples of 8 bytes.
  BufferRef store(const void *Data, size_t Size) {
    Bytes.resize((Bytes.size() + 7) / 8 * 8);
    const BufferRef Place = {Bytes.size(), Size};
    Bytes.append(static_cast<const char *>(Data), Size);
    return Place;
  }

  void appendBindings(std::vector<OptionTag> &Request) {
    static constexpr Field Fields[] = {
        {CompileOption::BGEShaderStageMaskPtr, offsetof(ResourceBinding, stages)},
        {CompileOption::BGEBindlessIndexPtr, offsetof(ResourceBinding, set)},
        {CompileOption::BGEElementOffsetPtr, offsetof(ResourceBinding, binding)},
        {CompileOption::BGEElementTypePtr, offsetof(ResourceBinding, type)},
        {CompileOption::BGEElementCountPtr, offsetof(ResourceBinding, count)},
        {CompileOption::BGESlotTypePtr, offsetof(ResourceBinding, slotType)},
        {CompileOption::BGEHWSlotPtr, offsetof(ResourceBinding, slot)},
        {CompileOption::BGEDescriptorSetOffsetPtr, offsetof(ResourceBinding, descriptor)},
        {CompileOption::BGEStrideInBytesPtr, offsetof(ResourceBinding, strideInBytes)},
        {CompileOption::BGEIsDynamicPtr, offsetof(ResourceBinding, isDynamic)},
        {CompileOption::BGEDynamicOffsetArrayIndexPtr, offsetof(ResourceBinding, firstOffset)}};
    Layout = {Bindings.data(), Bindings.size() * sizeof(ResourceBinding)};
    add(Request, CompileOption::BGEData, &Layout);
    Request.push_back({CompileOption::BGECount, 0, Bindings.size()});
    Request.push_back({CompileOption::BGESize, 0, sizeof(ResourceBinding)});
    for (const Field &F : Fields)
      add(Request, F.Tag, &F.Offset);
  }

  void appendConstants(std::vector<OptionTag> &Request) {
    static constexpr Field Fields[] = {
        {CompileOption::SpecializationStageMaskPtr, offsetof(ConstantValue, stages)},
        {CompileOption::SpecializationResCategoryPtr, offsetof(ConstantValue, category)},
        {CompileOption::SpecializationResIdentityPtr, offsetof(ConstantValue, identity)},
        {CompileOption::SpecializationResConstIdPtr, offsetof(ConstantValue, id)},
        {CompileOption::SpecializationValuePtr, offsetof(ConstantValue, value)}};
    add(Request, CompileOption::SpecializationInfoBufferRef, &ConstantList);
    Request.push_back({CompileOption::SpecializationInfoCount, 0, Constants.size()});
    Request.push_back({CompileOption::SpecializationSize, 0, sizeof(ConstantValue)});
    for (const Field &F : Fields)
      add(Request, F.Tag, &F.Offset);
  }

  struct LocationTags {
    uint32_t List, Count, Size, Name, Location, Index; ///< the last one can be 0
  };
  static constexpr LocationTags AttributeTags = {CompileOption::ReservedLocationsBufferRef,
                                                 CompileOption::ReservedLocationsCount,
                                                 CompileOption::ReservedLocationSize,
                                                 CompileOption::ReservedLocationNamePtr,
                                                 CompileOption::ReservedLocationLocationPtr,
                                                 0},
                                ColourTags = {CompileOption::FragDataBindingBufferRef,
                                              CompileOption::FragDataBindingCount,
                                              CompileOption::FragDataSize,
                                              CompileOption::FragDataNamePtr,
                                              CompileOption::FragDataLocationPtr,
                                              CompileOption::FragDataIndexPtr};

  void appendLocations(std::vector<OptionTag> &Request, const BufferRef &List, uint64_t Count,
                       const LocationTags &Tags) {
    static constexpr uint64_t Name = offsetof(NamedLocation, name),
                              Location = offsetof(NamedLocation, location),
                              Index = offsetof(NamedLocation, index);
    add(Request, Tags.List, &List);
    Request.push_back({Tags.Count, 0, Count});
    Request.push_back({Tags.Size, 0, sizeof(NamedLocation)});
    add(Request, Tags.Name, &Name);
    add(Request, Tags.Location, &Location);
    if (Tags.Index)
      add(Request, Tags.Index, &Index);
  }

  std::vector<ResourceBinding> Bindings;
  std::vector<ConstantValue> Constants;
  std::vector<BufferRef> Captures;
  std::vector<NamedLocation> Attributes, Colours;
  std::vector<PassInput> Attachments;
  std::string Bytes; ///< what lists refer to
  CSizedBuf Serialized = {}, Layout = {};
  BufferRef ConstantList = {}, CaptureList = {}, AttributeList = {}, ColourList = {},
            AttachmentList = {};
};

} // namespace zcc

#endif
