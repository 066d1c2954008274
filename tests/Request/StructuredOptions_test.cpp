// Options that are whole structures, in a layout of the driver's own and from text.

#include "Request/Context.h"
#include "Request/InputStructures.h"
#include "Request/StructuredOptions.h"
#include "gtest/gtest.h"

using namespace zcc;

namespace {

/// A driver that has the fields in another order than we.
struct Buffer {
  uint32_t Size, Offset, Location, Type;
};
struct BufferList {
  const Buffer *Buffers;
  uint32_t Count;
};
const InputStructureElement BufferElements[] = {{0, 4, 12, 0, nullptr, nullptr},
                                                {1, 4, 8, 0, nullptr, nullptr},
                                                {5, 4, 4, 0, nullptr, nullptr},
                                                {7, 4, 0, 0, nullptr, nullptr}};
const InputStructureElementType Buffers = {7, 1 << 6 | 0};
const InputStructureElement ListElements[] = {{0, 4, 8, 0, nullptr, nullptr},
                                              {1, 8, 0, 0, nullptr, &Buffers}};
const InputStructureLayout Layouts[] = {{7, sizeof(Buffer), 4, 0, BufferElements},
                                        {8, sizeof(BufferList), 2, 0, ListElements}};

struct Request {
  Request() {
    Context.structureBindings = std::make_unique<InputStructureBindings>();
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
  EXPECT_EQ(List.buffers[0].bindlessBase, ~0u);

  R.Context.structureBindings.reset();
  EXPECT_EQ(R.Data.getHardwareBufferList(List), 33u);
}

TEST(StructuredOptions, FromText) {
  Request R;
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
  ASSERT_EQ(Locations.count, 4u);
  EXPECT_EQ(Locations.locations[2], 3u);

  R.Data.structuredOptionTexts["ReplacementShadersInfo"] =
      "<a numReplacementShaders=\"9\">"
      "<replacementShader shaderType=\"4\" dataSize=\"5\"><data>1,2,</data></replacementShader>"
      "<replacementShader dataSize=\"99999999999\"><data>1</data></replacementShader></a>";
  ReplacementShaderList Shaders;
  EXPECT_EQ(R.Data.getReplacementShadersInfo(Shaders), 17u); // nobody has so much memory
  ASSERT_EQ(Shaders.shaders.size(), 2u);
  EXPECT_EQ(Shaders.shaders[0].length, 5u);
  EXPECT_EQ(Shaders.shaders[1].length, 0u);
}

TEST(StructuredOptions, WrongLayouts) {
  const InputStructureElement Wide[] = {{0, 8, 0, 0, nullptr, nullptr},
                                        {99, 4, 0, 0, nullptr, nullptr}};
  const InputStructureLayout Wrong[] = {{19, 24, 2, 0, Wide},
                                        {19, 24, 0, 0, nullptr},
                                        {14, 4, 0, 0, nullptr},
                                        {60, 4, 0, 0, nullptr}};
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
