// Lists of records, from the driver's own layout and from the log's text.

#include "Request/ElementLog.h"
#include "Request/TagList.h"
#include "zcc/LinkRecords.h"
#include "gtest/gtest.h"
#include <cstring>

using namespace zcc;

namespace {

struct Request {
  Request() {
    Context.DebugStringCallback = [](uint64_t Handle, const char *Text) {
      *reinterpret_cast<std::string *>(Handle) += Text;
    };
    Context.CallbackHandle = reinterpret_cast<uint64_t>(&Messages);
    Data.ClientID = RequestKind::ZGLCLink;
  }
  std::string Messages;
  ZGPUCompiler::Context Context;
  CompileData Data{&Context};
};

/// A driver's record of a specialization value. The names and the value lie behind it.
struct Constant {
  uint32_t Stages, Category, Identity, Id;
  BufferRef Name, Value;
};

/// What GLSerializedBuffer points to.
struct Constants {
  Constant Records[2] = {{0x20, 0, 1, 3, {}, {96, 4}}, {1, 0, 0, 0, {100, 4}, {0, 1000}}};
  uint32_t Value = 7;
  char Name[4] = "abc";
};

constexpr uint64_t Offsets[] = {0, 4, 8, 12, 16, 32};

void giveConstants(CompileData &Data, const CSizedBuf &Buffer, const BufferRef &Where) {
  Data.GLSerializedBuffer = &Buffer;
  Data.SpecializationInfoBufferRef = &Where;
  Data.SpecializationInfoCount = 2;
  Data.SpecializationSize = sizeof(Constant);
  Data.SpecializationStageMaskPtr = &Offsets[0];
  Data.SpecializationResCategoryPtr = &Offsets[1];
  Data.SpecializationResIdentityPtr = &Offsets[2];
  Data.SpecializationResConstIdPtr = &Offsets[3];
  Data.SpecializationResNamePtr = &Offsets[4];
  Data.SpecializationValuePtr = &Offsets[5];
}

TEST(ElementLists, RecordsOfTheDriver) {
  Request R;
  alignas(8) Constants Memory;
  CSizedBuf Buffer = {&Memory, sizeof Memory};
  BufferRef Where = {0, sizeof Memory.Records};
  giveConstants(R.Data, Buffer, Where);

  std::vector<SpecializationElement> List;
  EXPECT_EQ(readSpecializationElements(List, R.Data), 0u);
  ASSERT_EQ(List.size(), 2u);
  EXPECT_EQ(List[0].shaderStageMask, 0x20u);
  EXPECT_EQ(List[0].resourceConstantId, 3u);
  EXPECT_EQ(List[0].resourceValue, &Memory.Value);
  EXPECT_EQ(List[0].resourceValueSize, 4u);
  EXPECT_STREQ(List[1].resourceName, "abc");
  EXPECT_FALSE(List[1].resourceValue); // reaches out of the buffer

  // What isn't given has a default. A name without an end is none.
  R.Data.SpecializationStageMaskPtr = nullptr;
  Memory.Name[3] = 'd';
  readSpecializationElements(List, R.Data);
  EXPECT_EQ(List[0].shaderStageMask, 0u);
  EXPECT_FALSE(List[1].resourceName);

  // Lists that don't fit are absent; only a wrong address is a mistake.
  const BufferRef Wrong[] = {{0, 1000}, {~0ull, 8}, {0, sizeof(Constant)}, {8, 0}};
  for (const BufferRef &Reference : Wrong) {
    Where = Reference;
    EXPECT_EQ(readSpecializationElements(List, R.Data), 0u);
    EXPECT_TRUE(List.empty());
  }
  EXPECT_EQ(R.Messages.find("The list specializationElements isn't in its buffer"), 0u);
  R.Messages.clear();
  Where = {4, sizeof(Constant)};
  EXPECT_EQ(readSpecializationElements(List, R.Data), 1u);
  EXPECT_EQ(R.Messages, "unaligned specialization elements buffer");
}

TEST(ElementLists, PipelineLayout) {
  Request R;
  const uint32_t Records[2][6] = {{0x10, 1, 0, 5, 2, 6}, {1, 0, 4, 1, 3, 3}};
  const CSizedBuf Buffer = {Records, sizeof Records};
  R.Data.BGEData = &Buffer;
  R.Data.BGECount = 2;
  R.Data.BGESize = sizeof Records[0];
  const uint64_t At[] = {0, 4, 8, 12, 16, 20, 24};
  R.Data.BGEShaderStageMaskPtr = &At[0];
  R.Data.BGEBindlessIndexPtr = &At[1];
  R.Data.BGEElementTypePtr = &At[2];
  R.Data.BGEElementCountPtr = &At[3];
  R.Data.BGEElementOffsetPtr = &At[4];
  R.Data.BGESlotTypePtr = &At[5];
  R.Data.BGEHWSlotPtr = &At[6]; // behind the record
  R.Data.BGEIsEmulatedPtr = &At[1];

  std::vector<BindGroupElement> List;
  EXPECT_EQ(readBindGroupElements(List, R.Data), 0u);
  ASSERT_EQ(List.size(), 2u);
  EXPECT_EQ(List[0].elementCount, 1u);
  EXPECT_EQ(List[0].emulatedElementCount, 5u);
  EXPECT_EQ(List[1].elementOffset, 3u);
  EXPECT_EQ(List[1].hwSlot, NotGiven);
  EXPECT_EQ(List[1].strideInBytes, 0u);

  // Without its layout no program is right.
  for (uint64_t Count : {uint64_t(3), ~uint64_t(0)}) {
    R.Data.BGECount = Count;
    EXPECT_EQ(readBindGroupElements(List, R.Data), 1u);
    EXPECT_TRUE(List.empty());
  }
  EXPECT_EQ(R.Messages.find("The list bindlessData isn't in its buffer: it has 3 records of 24 "
                            "bytes, the buffer 48 bytes.\n"),
            0u);
}

TEST(ElementLists, LoggedListsComeBack) {
  Request R;
  alignas(8) Constants Memory;
  Memory.Records[1].Value = {96, 4};
  const CSizedBuf Buffer = {&Memory, sizeof Memory};
  const BufferRef Where = {0, sizeof Memory.Records};
  giveConstants(R.Data, Buffer, Where);
  constexpr uint32_t PrintText = 4;
  R.Context.instrumentation.actions[3] = PrintText;
  R.Context.instrumentation.categories = 8;
  Instrumentation Log(R.Context);
  logElementLists(Log, 8, R.Data);
  EXPECT_EQ(R.Messages.find("<specializationElements>\n"
                            "  <specializationEntry shaderStageMask=\"32\"\n"
                            "                       resourceCategory=\"ConstantId:0\"\n"),
            0u);

  Request Replayed;
  const OptionText Text = {R.Messages.data(), R.Messages.size()};
  Replayed.Data.SpecializationSRef = &Text;
  std::vector<SpecializationElement> List;
  EXPECT_EQ(readSpecializationElements(List, Replayed.Data), 0u);
  EXPECT_EQ(Replayed.Messages, "");
  ASSERT_EQ(List.size(), 2u);
  EXPECT_EQ(List[0].resourceConstantId, 3u);
  EXPECT_EQ(*static_cast<const uint32_t *>(List[0].resourceValue), 7u);
  EXPECT_STREQ(List[1].resourceName, "abc");

  // Every kind of list, from a text to the log and back. What is logged of a log is the same.
  const std::string Lists =
      "<tfData isInterleaved=1>\n  <tfDataEntry name=\"v\"/>\n</tfData>\n"
      "<fragData>\n  <fragDataEntry name=\"c\"\n                 location=\"2\"\n"
      "                 index=\"1\"/>\n</fragData>\n"
      "<inputAttachments>\n  <inputAttachmentEntry option=\"1\"\n"
      "                        format=\"37\"/>\n</inputAttachments>\n"
      "<reservedLocations stage=1>\n  <reservedLocationEntry name=\"u\"\n"
      "                       location=\"5\"\n                       component=\"3\"/>\n"
      "</reservedLocations>\n"
      "<auxBindGroupElements>\n  <auxBindGroupEntry auxDescType=\"8BitSSBO:1\"\n"
      "                       bindlessIndex=\"0\"\n                       elementOffset=\"4\"\n"
      "                       auxBindlessIndex=\"1\"\n"
      "                       auxDescSetOffset=\"2\"\n"
      "                       auxDescStrideInBytes=\"64\"/>\n</auxBindGroupElements>\n";
  Request All;
  const auto findList = [&](const char *Start) {
    const size_t At = Lists.find(Start);
    return OptionText{Lists.data() + At, Lists.size() - At};
  };
  const OptionText Texts[] = {findList("<tfData"), findList("<fragData>"), findList("<input"),
                              findList("<reserved"), findList("<aux")};
  All.Data.TFDataVaryingsSRef = &Texts[0];
  All.Data.FragDataBindingSRef = &Texts[1];
  All.Data.InputAttachmentSRef = &Texts[2];
  All.Data.stages[1].ReservedLocationsSRef = &Texts[3];
  All.Data.ABGESRef = &Texts[4];
  All.Context.instrumentation.actions[3] = PrintText;
  All.Context.instrumentation.categories = 8;
  Instrumentation AllLog(All.Context);
  logElementLists(AllLog, 8, All.Data);
  EXPECT_EQ(All.Messages, Lists);

  const char Damaged[] = "<fragData><fragDataEntry name=\"a\" location=\"1\"/><x></fragData>";
  const OptionText DamagedText = {Damaged, sizeof Damaged};
  Replayed.Data.FragDataBindingSRef = &DamagedText;
  std::vector<FragDataBinding> Outputs;
  EXPECT_EQ(readFragDataBindings(Outputs, Replayed.Data), 0u);
  ASSERT_EQ(Outputs.size(), 1u);
  EXPECT_STREQ(Outputs[0].name, "a");
  EXPECT_EQ(Replayed.Messages,
            "Error parsing frag data element data: Unexpected data ignored: '<x>'\n");
}

TEST(CompileLog, Buffers) {
  struct Sent {
    uint32_t Answer = 0;
    std::vector<std::string> Records;
  } Sent;
  ZGPUCompiler::Context Context;
  Context.CallbackHandle = reinterpret_cast<uint64_t>(&Sent);
  Context.InstrumentationCallback = [](uint64_t Handle, uint64_t, uint32_t Type, uint8_t IsText,
                                       const void *Data, uint64_t Length) {
    auto &S = *reinterpret_cast<struct Sent *>(Handle);
    S.Records.push_back(std::to_string(Type) + (IsText ? "t" : "d") +
                        std::string(static_cast<const char *>(Data), Length));
    return S.Answer;
  };
  Context.instrumentation.actions[0] = 1;
  Context.instrumentation.actions[1] = 2;
  Context.instrumentation.categories = 3;

  Instrumentation Log(Context);
  Log.logText(4, LogRecord::Start, "nobody wants this");
  Log.logText(1, LogRecord::Start, "a");
  Log.logText(1, LogRecord::Start, "b");
  Log.logData(1, LogRecord::Object, "data");
  Log.logData(2, LogRecord::Object, "data");
  Log.flush();
  EXPECT_EQ(Sent.Records, (std::vector<std::string>{"1tab", "1024ddata", "1024t0x61746164 "}));

  Sent.Answer = 16; // no more of this
  Log.logText(1, LogRecord::Start, "c");
  Log.flush();
  Log.logText(1, LogRecord::Start, "d");
  Log.flush();
  EXPECT_EQ(Sent.Records.size(), 4u);
}

/// What drivers fill in with the records of the headers.
TEST(ElementLists, FromLinkRecords) {
  LinkRecords Records;
  ResourceBinding Binding;
  Binding.set = 2, Binding.binding = 3, Binding.slot = 4;
  Records.add(Binding);
  const uint32_t Value = 5;
  Records.specialize(7, &Value, sizeof(Value));
  Records.bindAttribute("position", 6);
  Records.bindColour("glow", 1, 1);
  Records.attach({PassInput::FromPixel, 28});
  Records.capture("normal");
  std::vector<OptionTag> Request;
  Records.appendTo(Request);

  ZGPUCompiler::Context Context;
  CompileData Data(&Context);
  const TagList List = {Request.data(), uint32_t(Request.size()), 0};
  ASSERT_EQ(processCompileOptions(Data, &List), 0u);
  LinkInput Input;
  ASSERT_TRUE(fillLinkInput(Data, Input));
  ASSERT_EQ(Input.bindGroupElements.size(), 1u);
  EXPECT_EQ(Input.bindGroupElements[0].bindlessIndex, 2u);
  EXPECT_EQ(Input.bindGroupElements[0].hwSlot, 4u);
  EXPECT_EQ(Input.specializationElements.size(), 1u);
  ASSERT_EQ(Input.reservedLocations[0].size(), 1u);
  EXPECT_STREQ(Input.reservedLocations[0][0].name, "position");
  EXPECT_EQ(Input.reservedLocations[0][0].location, 6u);
  ASSERT_EQ(Input.fragDataBindings.size(), 1u);
  EXPECT_EQ(Input.fragDataBindings[0].index, 1u);
  ASSERT_EQ(Input.inputAttachments.size(), 1u);
  EXPECT_EQ(Input.inputAttachments[0].option, 1u);
  EXPECT_EQ(Input.inputAttachments[0].format, 28u);
  ASSERT_EQ(Input.tfDataVaryings.size(), 1u);
  EXPECT_STREQ(Input.tfDataVaryings[0].name, "normal");
}

} // namespace
