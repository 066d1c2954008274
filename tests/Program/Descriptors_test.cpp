//===- Descriptors_test.cpp - Resources where the pipeline layout puts them --===//

#include "../Symbols/ModuleTest.h"
#include "Foundation/SymbolLookups.h"
#include "Program/Link/Descriptors.h"
#include "Request/CompileData.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"

using namespace llvm;

namespace zcc {

namespace {

struct DescriptorTest : ModuleTest {
  CompileData Data;
  StageSymbolTable Symbols = {};
  std::vector<BindGroupElement> Layout;
  ~DescriptorTest() override { freeStageSymbolTables(Symbols); }

  void add(int32_t Type, uint32_t SlotType, uint32_t Binding, uint32_t Offset, uint32_t Slot = 0) {
    BindGroupElement &Entry = Layout.emplace_back();
    Entry.shaderStageMask = 1 << Stage::Fragment;
    Entry.bindlessIndex = 1;
    Entry.elementType = Type;
    Entry.elementCount = 1;
    Entry.elementOffset = Binding;
    Entry.slotType = SlotType;
    Entry.descriptorSetOffset = Offset;
    Entry.hwSlot = Slot;
    Entry.strideInBytes = 128;
  }
  GL_SYMBOL &addSymbol(uint32_t Kind, StringRef Name, uint32_t Binding) {
    if (!Symbols.records[Kind]) {
      Symbols.capacity[Kind] = getSymbolCapacity(Kind, 1, true);
      Symbols.records[Kind] = allocateSymbols(Symbols.capacity[Kind]);
    }
    GL_SYMBOL &Symbol = Symbols.records[Kind][Symbols.count[Kind]++];
    Symbol.name = duplicateString(Name);
    Symbol.bindingSet = 1;
    Symbol.binding = Binding;
    Symbol.flags |= RecordFlag::Used;
    return Symbol;
  }
  uint32_t assign(Module &M) {
    Data.lists.bindGroupElements = Layout;
    U.initialize(&M, &Data, Stage::Fragment, Stage::Fragment, true);
    BindlessLinkContext Context{U, Symbols, Data, Stage::Fragment, true, nullptr};
    return assignBindlessDescriptors(Context);
  }
};

constexpr const char *Text = R"(
  @__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer
  @tex = external global i16
  @data = addrspace(8388608) global [0 x i32] zeroinitializer
  @block = addrspace(8388609) global <4 x float> zeroinitializer
  define void @main() { ret void }
  !zgpu.named_addrspace.bases = !{!0, !1}
  !0 = !{[0 x i32] addrspace(8388608)* @data}
  !1 = !{<4 x float> addrspace(8388609)* @block}
  !zgpu.symbols.buffer = !{!2}
  !2 = !{[0 x i32] addrspace(8388608)* @data, i32 24, i32 1, i64 0, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 1, i32 4, i32 0}
  !zrodeza_cb_locations = !{!3}
  !3 = !{<4 x float> addrspace(8388609)* @block, <13 x i32> <i32 2, i32 -1, i32 0, i32 0, i32 16, i32 1, i32 0, i32 5, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
)";

TEST_F(DescriptorTest, ResourcesLieWhereTheLayoutSays) {
  for (bool IsBindless : {true, false}) {
    Symbols = {};
    Layout.clear();
    Data.EnableBindlessTexture = Data.EnableBindlessSampler = IsBindless;
    Data.EnableBindlessRWBuffer = Data.EnableBindlessCBuffer = IsBindless;
    auto M = parse(Text);
    add(7, HwSlotType::Sampler, 3, 30, 2);
    add(7, HwSlotType::Texture, 3, 20, 1);
    add(4, HwSlotType::UAV, 4, 40, 6);
    add(2, HwSlotType::ConstantBuffer, 5, 50, 7);
    GL_SYMBOL &Texture = addSymbol(SymbolKind::Sampler, "tex", 3);
    GL_SYMBOL &Buffer = addSymbol(SymbolKind::BufferBlock, "data", 4);
    addSymbol(SymbolKind::UniformBlock, "block", 5);
    ASSERT_EQ(assign(*M), 0u) << Data.infoLog;

    EXPECT_EQ(Texture.textureSlot, IsBindless ? -1 : 1);
    EXPECT_EQ(Texture.samplerSlot, IsBindless ? -1 : 2);
    EXPECT_EQ(Texture.bindlessOffset, 20u) << "the texture's entry, wherever it stands";
    EXPECT_EQ(Texture.bindlessSamplerOffset, 30u);
    EXPECT_EQ(Buffer.UAVSlot, IsBindless ? -1 : 6);

    zgpu::ZGPUSymbolInfo Info;
    zgpu::ZGPUSymbolInfo::readFromMDNode(M->getNamedMetadata("zgpu.symbols.buffer")->getOperand(0),
                                         Info);
    EXPECT_EQ(Info.getLocation(), IsBindless ? 40u : 6u);
    zgpu::CBLocation Location;
    ASSERT_TRUE(zgpu::decodeCBLocation(M->getNamedMetadata("zrodeza_cb_locations")->getOperand(0),
                                       Location));
    EXPECT_EQ(IsBindless ? Location.BindlessIndex : Location.getSlot(), IsBindless ? 50u : 7u);
    EXPECT_EQ(Location.DescriptorStride, 128u);
    freeStageSymbolTables(Symbols);
  }
}

/// The hardware takes texture and sampler both from slots, or both from descriptors.
TEST_F(DescriptorTest, SamplersThatTheHardwareCannotReachEndTheLink) {
  constexpr const char *Sample = R"(
    @__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer
    @tex = external global i16
    declare i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16*, i32, i32)
    declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)
    define <2 x i32> @main() {
      %t = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 0, i32 2)
      %s = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 0, i32 1)
      %slots = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %t, i32 %s)
      ret <2 x i32> %slots
    })";
  struct {
    bool HasLayout, IsTextureBindless, IsSamplerBindless;
    int8_t Slot;
    StringRef Problem;
  } Cases[] = {
      {true, false, false, 15, ""},
      {true, true, true, 99, ""},
      {true, true, false, 0, "the sampler in a slot, but the texture in a descriptor"},
      {true, false, true, 0, "the sampler in a descriptor, but the texture in a slot"},
      {false, false, false, 15, ""},
      {false, false, false, 16, "no slot for the sampler tex (set=1,binding=3)"},
  };
  for (const auto &Case : Cases) {
    Symbols = {};
    Layout.clear();
    Data.infoLog.clear();
    Data.EnableBindlessTexture = Case.IsTextureBindless;
    Data.EnableBindlessSampler = Case.IsSamplerBindless;
    if (Case.HasLayout) {
      add(7, HwSlotType::Texture, 3, 20, Case.Slot);
      add(7, HwSlotType::Sampler, 3, 30, Case.Slot);
    }
    GL_SYMBOL &Texture = addSymbol(SymbolKind::Sampler, "tex", 3);
    Texture.textureSlot = Texture.samplerSlot = Case.Slot;
    auto M = parse(Sample);
    EXPECT_EQ(assign(*M), Case.Problem.empty() ? 0u : 4u);
    EXPECT_EQ(Data.infoLog.empty(), Case.Problem.empty()) << Data.infoLog;
    EXPECT_TRUE(StringRef(Data.infoLog).contains(Case.Problem)) << Data.infoLog;
    freeStageSymbolTables(Symbols);
  }
  Symbols = {};
}

/// One row is enough for what is only fetched.
TEST_F(DescriptorTest, SamplesNeedARowForTextureAndSampler) {
  const std::string Text = R"(
    @__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer
    @tex = external global i16
    declare i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16*, i32, i32)
    declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)
    declare <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
    declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
    define <4 x float> @main() {
      %t = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 0, i32 2)
      %s = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 0, i32 1)
      %slots = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %t, i32 %s)
      %colour = call <4 x float> @llvm.zgpu.)";
  const std::string
      Fetch = "isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> %slots, i32 1, "
              "<2 x i32> zeroinitializer, i32 0)\n ret <4 x float> %colour }",
      Sample = "fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> %slots, i32 1, "
               "<2 x float> zeroinitializer, i32 0)\n ret <4 x float> %colour }";
  struct {
    StringRef Access;
    bool HasTexture, HasSampler;
    int32_t ElementType;
    StringRef Problem;
  } Cases[] = {{Sample, true, true, 7, ""},
               {Sample, true, true, -1, ""},
               {Sample, true, false, 7, "no sampler for tex (set=1,binding=3)"},
               {Sample, true, false, 0, "no sampler for tex (set=1,binding=3)"},
               {Sample, false, true, 7, "no texture for tex (set=1,binding=3)"},
               {Fetch, true, false, 7, ""},
               {Fetch, false, true, 7, "no texture for tex (set=1,binding=3)"}};
  for (const bool IsBindless : {false, true})
    for (const auto &Case : Cases) {
      Symbols = {};
      Layout.clear();
      Data.infoLog.clear();
      Data.EnableBindlessTexture = Data.EnableBindlessSampler = IsBindless;
      const bool IsApart = Case.ElementType < 0; // each row has a type of its own
      if (Case.HasTexture)
        add(IsApart ? 0 : Case.ElementType, HwSlotType::Texture, 3, 20, 1);
      if (Case.HasSampler)
        add(IsApart ? 1 : Case.ElementType, HwSlotType::Sampler, 3, 30, 2);
      GL_SYMBOL &Texture = addSymbol(SymbolKind::Sampler, "tex", 3);
      Texture.dataType = DriverType::GL_SAMPLER_2D;
      auto M = parse(Text + Case.Access.str());
      EXPECT_EQ(assign(*M), Case.Problem.empty() ? 0u : 4u);
      EXPECT_EQ(Data.infoLog.empty(), Case.Problem.empty()) << Data.infoLog;
      EXPECT_TRUE(StringRef(Data.infoLog).contains(Case.Problem)) << Data.infoLog;
      if (Case.Problem.empty())
        EXPECT_EQ(Texture.textureSlot, IsBindless ? -1 : 1);
      if (Case.Problem.empty() && Case.HasSampler)
        EXPECT_EQ(Texture.samplerSlot, IsBindless ? -1 : 2);
      freeStageSymbolTables(Symbols);
    }
  Symbols = {};
}

TEST_F(DescriptorTest, UniformBlocksStayOutOfTheDriversSlots) {
  for (const uint32_t Slot : {13, 14, 17, 19, 20}) {
    Symbols = {};
    Layout.clear();
    Data.infoLog.clear();
    auto M = parse(Text);
    add(2, HwSlotType::ConstantBuffer, 5, 0, Slot);
    addSymbol(SymbolKind::UniformBlock, "block", 5);
    const bool IsFree = Slot < 14 || Slot > 19;
    EXPECT_EQ(assign(*M), IsFree ? 0u : 4u) << Slot;
    EXPECT_EQ(Data.infoLog.empty(), IsFree) << Data.infoLog;
    freeStageSymbolTables(Symbols);
  }
  Symbols = {};
}

TEST_F(DescriptorTest, OnlyMissingResourcesThatAreUsedEndTheLink) {
  auto M = parse(Text);
  add(2, HwSlotType::ConstantBuffer, 9, 0);
  GL_SYMBOL &Texture = addSymbol(SymbolKind::Sampler, "tex", 3);
  EXPECT_EQ(assign(*M), 4u);
  EXPECT_EQ(Data.infoLog, "Error: Bind group info mismatches the shader source for symbol tex "
                          "(set=1,binding=3)\n");
  Texture.flags = 0;
  EXPECT_EQ(assign(*M), 0u);
}

TEST_F(DescriptorTest, DescriptorsNeedALayout) {
  addSymbol(SymbolKind::UniformBlock, "block", 5);
  for (bool IsBindless : {true, false}) {
    auto M = parse(Text);
    Data.EnableBindlessCBuffer = IsBindless;
    EXPECT_EQ(assign(*M), IsBindless ? 4u : 0u);
  }
  EXPECT_EQ(Data.infoLog,
            "Error: There is no pipeline layout with a descriptor for block (set=1,binding=5)\n");
}

/// 34 has the lower bits of a uniform block's 2, but is no type.
TEST_F(DescriptorTest, BindingsOfAnotherKindEndTheLink) {
  addSymbol(SymbolKind::UniformBlock, "block", 5);
  for (const uint32_t SlotType : {uint32_t(HwSlotType::UAV), 34u}) {
    auto M = parse(Text);
    Layout.clear();
    Data.infoLog.clear();
    add(4, SlotType, 5, 0);
    EXPECT_EQ(assign(*M), 4u);
    EXPECT_EQ(Data.infoLog, "Error: The pipeline layout has another kind of resource for block "
                            "(set=1,binding=5): its slot type is " +
                                std::to_string(SlotType) +
                                ", but the shader has a uniform block\n");
  }
}

} // namespace

} // namespace zcc
