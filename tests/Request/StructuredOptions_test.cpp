// Options that are whole structures, in a layout of the driver's own and from text.

#include "DriverLayout.h"
#include "Request/Context.h"
#include "Request/InputStructures.h"
#include "Request/StructuredOptions.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

/// A driver that has the fields in another order than we.
struct Buffer {
  // The order of these fields sets the offsets that BufferElements states by hand: Size at 0,
  // Offset at 4, Location at 8 and Type at 12. Whoever moves a field must change that table too.
  uint32_t Size, Offset, Location, Type;
};
struct BufferList {
  const Buffer *Buffers;
  uint32_t Count;
};
// An entry begins with the number of a field, its size in bytes and its offset in the driver's
// structure. Field 7 lies at 0 and so reads Size, field 0 lies at 12 and reads Type.
const InputStructureElement BufferElements[] = {{0, 4, 12, 0, nullptr, nullptr},
                                                {1, 4, 8, 0, nullptr, nullptr},
                                                {5, 4, 4, 0, nullptr, nullptr},
                                                {7, 4, 0, 0, nullptr, nullptr}};
const InputStructureElementType Buffers = {7, 1 << 6 | 0};
// The count is field 0 but lies at offset 8, behind the pointer, which takes 8 bytes. Field 1
// names Buffers, and through it structure 7, as what it leads to.
const InputStructureElement ListElements[] = {{0, 4, 8, 0, nullptr, nullptr},
                                              {1, 8, 0, 0, nullptr, &Buffers}};
// The third number is the length of the element table beside it, 4 and 2 here, and has to grow
// with that table.
const InputStructureLayout Layouts[] = {{7, sizeof(Buffer), 4, 0, BufferElements},
                                        {8, sizeof(BufferList), 2, 0, ListElements}};

struct Request {
  Request() {
    Context.structureBindings = std::make_unique<InputStructureBindings>();
    // List is gone when the constructor returns, while the tests read structures later. Layouts
    // and the tables it leads to are constants of the file and stay.
    const InputStructureLayoutList List = {2, 0, Layouts};
    EXPECT_EQ(Context.structureBindings->bind(&List), 0u);
  }
  ZGPUCompiler::Context Context;
  CompileData Data{&Context};
};

TEST(StructuredOptions, FromTheDriver) {
  Request R;
  BufferListRecord List;
  bool NotPresent = false;
  // With neither a reference nor a text, the call still succeeds. Absence is told through
  // NotPresent and not through the result.
  EXPECT_EQ(R.Data.getHardwareBufferList(List, &NotPresent), 0u);
  EXPECT_TRUE(NotPresent);

  const Buffer Given[] = {{100, 4, 20, 1}, {200, 8, 10, 0}};
  const BufferList GivenList = {Given, 2};
  const StructuredOptionRef Reference = {0, &GivenList, 0};
  R.Data.HardwareBufferList = &Reference;
  EXPECT_EQ(R.Data.getHardwareBufferList(List, &NotPresent), 0u);
  EXPECT_FALSE(NotPresent);
  ASSERT_EQ(List.buffers.size(), 2u);
  EXPECT_EQ(List.buffers[1].bufferSize, 200u);
  EXPECT_EQ(List.buffers[0].bufferLocation, 20u);
  // The driver's structure has no such field, so the record shows its default instead of something
  // read from memory.
  EXPECT_EQ(List.buffers[0].bindlessBase, ~0u);

  // The reference is still set, but without bindings nobody knows the driver's layout, and the
  // call gives 33. NotPresent may be left out.
  R.Context.structureBindings.reset();
  EXPECT_EQ(R.Data.getHardwareBufferList(List), 33u);
}

TEST(StructuredOptions, FromText) {
  Request R;
  // The attribute says 3 while one Buffer stands in the text. Both are kept as they are:
  // numBuffers becomes 3, the list gets one record, and Other adds none. "RootTable:1" reads as 1
  // and "0x10" as 16.
  R.Data.structuredOptionTexts["DriverManagedResources"] =
      "<DriverManagedResources numBuffers=\"3\"><Buffer bufferType=\"RootTable:1\" "
      "bufferSize=\"0x10\"/><Other/></DriverManagedResources>";
  BufferListRecord List;
  EXPECT_EQ(R.Data.getDriverManagedResources(List), 0u);
  EXPECT_EQ(List.numBuffers, 3u);
  ASSERT_EQ(List.buffers.size(), 1u);
  EXPECT_EQ(List.buffers[0].bufferType, 1u);
  EXPECT_EQ(List.buffers[0].bufferSize, 16u);

  R.Data.structuredOptionTexts["ColorAttachmentLocations"] =
      "<a numColorAttachmentCount=\"4\"><colorAttachmentLocations>0,1,3,2"
      "</colorAttachmentLocations></a>";
  ColorAttachmentLocationList Locations;
  EXPECT_EQ(R.Data.getColorAttachmentLocations(Locations), 0u);
  ASSERT_EQ(Locations.pColorAttachmentLocations.size(), 4u);
  EXPECT_EQ(Locations.pColorAttachmentLocations[2], 3u);

  // The first shader gives two numbers but a dataSize of 5, and the size decides how long the data
  // gets. The second asks for more than can be allocated.
  R.Data.structuredOptionTexts["ReplacementShadersInfo"] =
      "<a numReplacementShaders=\"9\">"
      "<replacementShader shaderType=\"4\" dataSize=\"5\"><data>1,2,</data></replacementShader>"
      "<replacementShader dataSize=\"99999999999\"><data>1</data></replacementShader></a>";
  ReplacementShaderList Shaders;
  EXPECT_EQ(R.Data.getReplacementShadersInfo(Shaders), 17u); // nobody has so much memory
  // A failure doesn't empty the list: the first shader keeps its 5 bytes, and the second stays as
  // a record without data.
  ASSERT_EQ(Shaders.pReplacementShaders.size(), 2u);
  EXPECT_EQ(Shaders.pReplacementShaders[0].data.size(), 5u);
  EXPECT_EQ(Shaders.pReplacementShaders[1].data.size(), 0u);
}

/// What a ray pipeline asks for, from either source.
void checkRayStages(CompileData &Data, uint32_t NumStages) {
  // NumStages differs between the sources because the text claims 4 stages and holds two elements
  // spelled Stage. The list itself has two entries either way.
  RayShaderStageList List;
  ASSERT_EQ(Data.getRayShaderStagesVk(List), 0u);
  EXPECT_EQ(List.numStages, NumStages);
  ASSERT_EQ(List.pStages.size(), 2u);
  const RayShaderStage &Hit = List.pStages[1];
  EXPECT_EQ(List.pStages[0].pName, nullptr);
  EXPECT_EQ(List.pStages[0].CIStage, nullptr);
  EXPECT_EQ(Hit.stage, 9u);
  EXPECT_STREQ(Hit.pName, "hit<int>");
  EXPECT_EQ(StringRef(Hit.shaderSource.data(), Hit.shaderSource.size()), "source");
  ASSERT_NE(Hit.CIStage, nullptr);
  EXPECT_STREQ(Hit.CIStage->fileName, "/tmp/a file");
  ASSERT_EQ(Hit.specializationValues.size(), 2u);
  // The first value is known by its name and the second by its number. In the driver's array the
  // second also has the name "ignored", which must come out as null.
  EXPECT_STREQ(Hit.specializationValues[0].resourceName, "name");
  EXPECT_EQ(Hit.specializationValues[0].resourceConstantId, 0u);
  EXPECT_EQ(Hit.specializationValues[1].resourceName, nullptr);
  EXPECT_EQ(Hit.specializationValues[1].resourceConstantId, 7u);
  EXPECT_EQ(Hit.specializationValues[1].resourceValue, makeArrayRef<char>({1, 2, 3, 4, 5}));
}

TEST(StructuredOptions, RayStages) {
  using namespace StructureKind;
  const DriverLayout Layout;
  ZGPUCompiler::Context Context;
  Context.structureBindings = std::make_unique<InputStructureBindings>();
  ASSERT_EQ(Context.structureBindings->bind(Layout.getList()), 0u);

  static constexpr char Value[] = {1, 2, 3, 4, 5};
  DriverArray Constants(Layout, SPECIALIZATION_VALUES, 2);
  // The last argument of set picks the element and is 0 when left out. Field 2 is 1 for the second
  // element, so its number 7 counts and its name doesn't.
  Constants.set(3, "name").set(2, 1, 1).set(3, "ignored", 1).set(4, 7, 1);
  Constants.set(5, &Value, 1).set(6, uint64_t(5), 1);
  DriverArray Internal(Layout, RTCOMPILERINTERNAL);
  Internal.set(0, "/tmp/a file");
  DriverArray Stages(Layout, RTSHADERSTAGE, 2);
  // Just element 1 is filled. Element 0 stays as DriverArray made it, and checkRayStages expects
  // null pointers there.
  Stages.set(1, 9, 1).set(3, uint64_t(6), 1).set(4, "hit<int>", 1).set(5, 2, 1);
  Stages.set(6, Constants.data(), 1).set(7, Internal.data(), 1).set(9, "source", 1);
  DriverArray List(Layout, RTSHADERSTAGES);
  List.set(0, 2).set(1, Stages.data());
  const StructuredOptionRef Reference = {0, List.data(), 0};

  CompileData FromDriver(&Context);
  FromDriver.RayShaderStagesVk = &Reference;
  checkRayStages(FromDriver, 2);

  CompileData FromText(&Context);
  // Numbers in shaderSource are 32-bit words, lowest byte first: 1920298867 is 0x72756F73, "sour",
  // and 25955 is 0x6563, "ce", cut to the 6 bytes of shaderSize. Of two CIStage elements the last
  // one wins, the lower-case stage is passed over, and a "<" may stand inside an attribute.
  FromText.structuredOptionTexts["RayShaderStagesVk"] = R"(<RayShaderStagesVk numStages="4">
    <Stage stage="0"/><stage/>
    <Stage stage="9" pName="hit<int>" shaderSize="6"><Other/>
      <CIStage fileName="first"/><CIStage fileName="/tmp/a file"/>
      <shaderSource>1920298867,25955</shaderSource>
      <Specialization resourceIdentityType="0" resourceName="name"/>
      <Specialization resourceIdentityType="1" resourceConstantId="7" resourceValueSize="5">
        <Value>0x4030201,5</Value></Specialization>
    </Stage></RayShaderStagesVk>)";
  checkRayStages(FromText, 4);

  // A hexadecimal number gives the bits of the float, and 0x3f800000 is 1.0. Other text is read as
  // a decimal number.
  FromText.structuredOptionTexts["TraceRayOverrideData"] =
      "<a rayFlags=\"4\" tMax=\"0x3f800000\" tMin=\"2.5e-01\"/>";
  TraceRayOverride Override;
  EXPECT_EQ(FromText.getTraceRayOverrideData(Override), 0u);
  EXPECT_EQ(Override.rayFlags, 4u);
  EXPECT_EQ(Override.tMax, 1.0f);
  EXPECT_EQ(Override.tMin, 0.25f);
}

TEST(StructuredOptions, LayoutsWithoutWhatIsOptional) {
  using namespace StructureKind;
  constexpr uint32_t CIStage = 7;
  // The layout leaves out field 7 of the stage, the one RayStages fills with Internal. Binding
  // must still succeed, and the record then has a null CIStage.
  const DriverLayout Layout({RTSHADERSTAGE, CIStage});
  ZGPUCompiler::Context Context;
  Context.structureBindings = std::make_unique<InputStructureBindings>();
  ASSERT_EQ(Context.structureBindings->bind(Layout.getList()), 0u);
  DriverArray Stage(Layout, RTSHADERSTAGE), List(Layout, RTSHADERSTAGES);
  Stage.set(1, 9).set(4, "main");
  List.set(0, 1).set(1, Stage.data());
  const StructuredOptionRef Reference = {0, List.data(), 0};
  CompileData Data(&Context);
  Data.RayShaderStagesVk = &Reference;
  RayShaderStageList Read;
  EXPECT_EQ(Data.getRayShaderStagesVk(Read), 0u);
  ASSERT_EQ(Read.pStages.size(), 1u);
  EXPECT_STREQ(Read.pStages[0].pName, "main");
  EXPECT_EQ(Read.pStages[0].CIStage, nullptr);
}

TEST(StructuredOptions, Lists) {
  Request R;
  // Names of the children don't matter, but their number does: more than count are cut off, as d
  // is, and fewer give 65. A missing count gives 65 as well, whereas "abc" reads as 0 and gives an
  // empty list.
  const struct {
    const char *Text;
    uint32_t Result;
    size_t Count;
  } Cases[] = {
      {"<a count=\"2\"><b bindlessIndex=\"1\"/><c><colorSpaceTransform "
       "model=\"3\"/><x/></c><d/></a>",
       0, 2},
      {"<a count=\"3\"><b/><c/></a>", 65, 0},
      {"<a><b/></a>", 65, 0},
      {"<a count=\"abc\"><b/></a>", 0, 0},
  };
  // List is used again for every case, so a case with 65 must also clear the two elements that the
  // first one left.
  ArrayRef<capture::BindGroupElement> List;
  for (const auto &Case : Cases) {
    R.Data.structuredOptionTexts["BindGroupElements"] = Case.Text;
    EXPECT_EQ(R.Data.getBindGroupElements(List), Case.Result) << Case.Text;
    ASSERT_EQ(List.size(), Case.Count) << Case.Text;
    if (Case.Count) {
      EXPECT_EQ(List[0].bindlessIndex, 1u);
      EXPECT_EQ(List[0].elementCount, 1u);
      ASSERT_EQ(List[1].colorSpaceTransform.size(), 1u);
      EXPECT_EQ(List[1].colorSpaceTransform[0].model, 3u);
    }
  }
  R.Data.structuredOptionTexts.clear();
  // A null pointer is fine as long as the count is 0. With a count of 2 it is an error, 65.
  StructuredOptionRef Reference = {0, nullptr, 0};
  R.Data.BindGroupElements = &Reference;
  EXPECT_EQ(R.Data.getBindGroupElements(List), 0u);
  Reference.count = 2;
  EXPECT_EQ(R.Data.getBindGroupElements(List), 65u);
}

TEST(StructuredOptions, WrongLayouts) {
  const InputStructureElement Wide[] = {{0, 8, 0, 0, nullptr, nullptr},
                                        {99, 4, 0, 0, nullptr, nullptr}};
  const InputStructureLayout Wrong[] = {{19, 24, 2, 0, Wide},
                                        {19, 24, 0, 0, nullptr},
                                        {14, 4, 0, 0, nullptr},
                                        {60, 4, 0, 0, nullptr}};
  // The two codes can be joined: structure 19 without fields gives 65, the numbers 14 and 60 give
  // 0x80, and the first layout, with fields 0 and 99, gives both.
  const uint32_t Results[] = {65 | 0x80, 65, 0x80, 0x80};
  for (unsigned I = 0; I != 4; ++I) {
    InputStructureBindings Bindings;
    const InputStructureLayoutList List = {1, 0, &Wrong[I]};
    EXPECT_EQ(Bindings.bind(&List), Results[I]) << I;
  }
  EXPECT_EQ(getBuiltinStructureDescription(14).size, 0u);
  EXPECT_EQ(getBuiltinStructureDescription(51).size, 1136u);
}

} // namespace
