//===- LinkSteps_test.cpp - What a link changes in one stage ----------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "ModuleTest.h"
#include "Request/CompileData.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/LinkSteps.h"

using namespace llvm;

namespace zcc {

namespace {

struct LinkSteps : ModuleTest {
  /// How often a text stands in another one.
  static size_t count(StringRef Text, StringRef What) { return Text.count(What); }
  // The stream is a temporary and is gone at the end of its statement, so its text has reached
  // Text before that is returned.
  static std::string print(const Module &M) {
    std::string Text;
    raw_string_ostream(Text) << M;
    return Text;
  }
};

// The record borrows Name without copying it, so callers pass literals and must not give the
// record to a table that frees its names. Slots are -1, for none, and everything else is zero.
GL_SYMBOL makeSymbol(const char *Name) {
  GL_SYMBOL Symbol = {};
  Symbol.name = const_cast<char *>(Name);
  Symbol.samplerSlot = Symbol.textureSlot = Symbol.UAVSlot = -1;
  return Symbol;
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

TEST_F(LinkSteps, EachPossibleDescriptorSetGetsItsAccess) {
  // The number of copies is the number of sets that the index can have. A select between two
  // constants gives two, even for 40 and 41, while an unknown index gives one for each of the sets
  // 0 to 31.
  struct {
    const char *Set;
    bool IsStore;
    unsigned Copies;
    const char *Text;
  } Cases[] = {
      {"%set = select i1 %c, i32 2, i32 5", false, 2, "select i1 %c"},
      {"%set = select i1 %c, i32 1, i32 3", true, 2, "i32 3, label"},
      {"%set = add i32 %x, 0", false, 32, "i32 31, label"},
      {"%set = select i1 %c, i32 40, i32 41", true, 2,
       "i32 41, label"}, // code generation refuses them
  };
  // The chip is chosen for the whole process and not for one module, so it is set once before the
  // cases.
  zgpu::selectChip(0x51010000);
  for (const auto &Case : Cases) {
    // The loaded value is used by an addition, so the expansion also has to bring the results of
    // its copies together. A store has no result and needs just the branches.
    auto M = make(
        Stage::Compute, (Twine(R"(
      define void @main(i1 %c, i32 %x) {
        )") + Case.Set + "\n" +
                         (Case.IsStore ? "call void @llvm.zgpu.store.uav.i32.v4i32(i32 0, i32 "
                                         "%set, i32 0, i32 %x, <4 x i32> zeroinitializer)"
                                       : "%v = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, "
                                         "i32 %set, i32 0, i32 %x)\n"
                                         "%w = add <4 x i32> %v, %v") +
                         R"(
        ret void
      }
      declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
      declare void @llvm.zgpu.store.uav.i32.v4i32(i32, i32, i32, i32, <4 x i32>)
      !zgpu.bindless.uav = !{}
    )")
                            .str());
    std::string Info;
    EXPECT_TRUE(expandVariableDescriptorAccesses(*M, Info));
    EXPECT_FALSE(Info.empty());
    std::string Body = getBody(*M);
    EXPECT_EQ(count(Body, "call "), Case.Copies) << Body;
    expectText(Body, {Case.Text});
    // Each access now has a constant set, so a second run must find no work and say so.
    EXPECT_FALSE(expandVariableDescriptorAccesses(*M, Info)) << "nothing is left";
  }
}

TEST_F(LinkSteps, ElementsOfImageArraysBecomeImages) {
  auto M = make(Stage::Compute, R"(
    @imgs = external global [2 x [4 x i16]]
    define void @main(i32 %i) {
      %a = call <4 x i32> @llvm.zgpu.image.load.v4i32.p0i16.v2i32(i16* getelementptr ([2 x [4 x i16]], [2 x [4 x i16]]* @imgs, i32 0, i32 1, i32 2), <2 x i32> zeroinitializer, i32 0, <2 x i32> zeroinitializer, i32 0, i32 0)
      %p = getelementptr [2 x [4 x i16]], [2 x [4 x i16]]* @imgs, i32 0, i32 0, i32 %i
      %b = call <4 x i32> @llvm.zgpu.image.load.v4i32.p0i16.v2i32(i16* %p, <2 x i32> zeroinitializer, i32 0, <2 x i32> zeroinitializer, i32 0, i32 0)
      ret void
    }
    declare <4 x i32> @llvm.zgpu.image.load.v4i32.p0i16.v2i32(i16*, <2 x i32>, i32, <2 x i32>, i32, i32)
    !zgpu.read.only.image = !{!0}
    !0 = !{[2 x [4 x i16]]* @imgs}
  )");
  GL_SYMBOL Image = makeSymbol("imgs");
  Image.UAVSlot = 2;
  Image.bindingSet = 3;
  // The descriptor sets are written while the accesses still name imgs. Unrolling replaces that
  // name in them by those of the new images.
  setImageDescriptorSets(*M, Image);
  unrollImageArrays(U, Image);
  // Element [1][2] lies at 1 * 4 + 2 = 6 and gets an image of its own with index 0. With a
  // variable index the row is still known, so its first element, imgs[0], is named and %i stays as
  // the index. The 3 is the binding set.
  expectText(getBody(*M), {"i16* @\"imgs[6]\"", "i32 3, i32 0)", "i16* @\"imgs[0]\"",
                           "i32 3, i32 %i), !resource_usage"});
  const NamedMDNode *List = M->getNamedMetadata("zgpu.symbols.const");
  ASSERT_EQ(List->getNumOperands(), 2u);
  for (const MDNode *Node : List->operands()) {
    zgpu::ZGPUSymbolInfo Info;
    zgpu::ZGPUSymbolInfo::readFromMDNode(Node, Info);
    // An image's location is the slot of the array plus its flat index: 2 + 6 = 8 for imgs[6], and
    // 2 + 0 = 2 for the other.
    EXPECT_EQ(Info.getLocation(), Info.Var->getName() == "imgs[6]" ? 8u : 2u);
  }
  // The new images are read-only like their array, so the list grows from one entry to three and
  // the array itself stays in it.
  EXPECT_EQ(M->getNamedMetadata("zgpu.read.only.image")->getNumOperands(), 3u);
}

TEST_F(LinkSteps, StoresToPackedImagesAreMarked) {
  auto M = make(Stage::Compute, R"(
    @imgs = external global [4 x i16]
    define void @main(i32 %i, i1 %c) {
      call void @llvm.zgpu.image.store.p0i16.v2i32.v4i32(i16* getelementptr ([4 x i16], [4 x i16]* @imgs, i32 0, i32 1), <2 x i32> zeroinitializer, i32 0, <4 x i32> zeroinitializer, <2 x i32> <i32 6, i32 1>, i32 0, i32 0)
      %p = getelementptr [4 x i16], [4 x i16]* @imgs, i32 0, i32 %i
      %q = select i1 %c, i16* %p, i16* getelementptr ([4 x i16], [4 x i16]* @imgs, i32 0, i32 2)
      call void @llvm.zgpu.image.store.p0i16.v2i32.v4i32(i16* %q, <2 x i32> zeroinitializer, i32 0, <4 x i32> zeroinitializer, <2 x i32> <i32 6, i32 1>, i32 0, i32 0)
      ret void
    }
    declare void @llvm.zgpu.image.store.p0i16.v2i32.v4i32(i16*, <2 x i32>, i32, <4 x i32>, <2 x i32>, i32, i32)
  )");
  // The image is reached through a constant expression in the first store, and through a select of
  // two addresses in the second. Both have to be followed back to imgs. The mark adds 4096 to the
  // second attribute, which was 1.
  setImageStoreAttributeFlag(*M, makeSymbol("imgs"));
  EXPECT_EQ(count(getBody(*M), "<i32 6, i32 4097>"), 2u) << getBody(*M);
}

TEST_F(LinkSteps, SamplesFindTheirDescriptors) {
  auto M = make(Stage::Fragment, R"(
    @tex = external global i16
    define <4 x float> @main(i1 %c) {
      br i1 %c, label %yes, label %no
    yes:
      %t1 = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 1, i32 2)
      %s1 = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 1, i32 1)
      %slots1 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %t1, i32 %s1)
      br label %end
    no:
      %t2 = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 1, i32 2)
      %s2 = call i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16* @tex, i32 1, i32 1)
      %slots2 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %t2, i32 %s2)
      br label %end
    end: ; jump threading has copied the map
      %slots = phi <2 x i32> [ %slots1, %yes ], [ %slots2, %no ]
      %v = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> %slots, i32 0, <2 x float> zeroinitializer, i32 undef)
      ret <4 x float> %v
    }
    declare i32 @llvm.zgpu.get.sym.loc.by.enum.p0i16(i16*, i32, i32)
    declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)
    declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
  )");
  CompileData Data;
  // The request has to be known before locations are resolved, so the helper is set up again with
  // Data.
  U.initialize(M.get(), &Data, Stage::Fragment, Stage::None, true);
  BindGroupElement Entries[2];
  // Both entries describe the same place, one for the sampler and one with the default slot type.
  // The numbers must fit the record below: bindlessIndex 3 is its bindingSet, and elementOffset 9
  // its binding.
  for (BindGroupElement &Entry : Entries) {
    Entry.shaderStageMask = 1 << Stage::Fragment;
    Entry.bindlessIndex = 3;
    Entry.elementOffset = 9;
    Entry.elementCount = 4;
    Entry.descriptorSetOffset = 20;
  }
  Entries[0].slotType = HwSlotType::Sampler;
  ResourceLayout Layout(Entries, Stage::Fragment);
  GL_SYMBOL Texture = makeSymbol("tex");
  Texture.bindingSet = 3;
  Texture.binding = 9;
  Texture.bindlessOffset = 20;
  Texture.bindlessSamplerOffset = 30;
  Texture.inputAttachmentIndex = ~0u;
  // The address of the record is the key here, so the same object must be passed to
  // resolveSymbolLocations and not a copy of it.
  Layout.Samplers[&Texture].IsSubsampled = true;
  U.resolveSymbolLocations(Texture, SymbolKind::Sampler, &Layout);
  // Flags, both sets, and the places in them.
  expectText(getBody(*M), {"i32 65569, i32 3, i32 3, <2 x i32> <i32 21, i32 31>"});
  // The shader returns the sampled value itself, so the operand of the return leads to the sample
  // that carries the metadata. Its offset is 20 from the entry plus the index 1 in the shader, or
  // 21.
  auto Usage = zgpu::getResourceUsageMetadata(*cast<Instruction>(
      cast<ReturnInst>(M->getFunction("main")->back().getTerminator())->getReturnValue()));
  ASSERT_EQ(Usage.size(), 1u);
  EXPECT_EQ(Usage[0].bindlessIndex, 3u);
  EXPECT_EQ(Usage[0].descriptorSetOffset, 21u);
}

/// Computes what a chain of instructions gives for a sample.
double evaluate(const Value *V, ArrayRef<double> Sample) {
  // Constants are the ends of the chain, and they must be of single precision for convertToFloat.
  if (auto *Number = dyn_cast<ConstantFP>(V))
    return Number->getValueAPF().convertToFloat();
  auto *I = cast<Instruction>(V);
  // Another end of the chain: any extracted element counts as a channel of the sample, whatever
  // vector it is taken from.
  if (auto *Extract = dyn_cast<ExtractElementInst>(I))
    return Sample[cast<ConstantInt>(Extract->getIndexOperand())->getZExtValue()];
  // Whatever is left has to be a multiply-add, a * b + c. The check doesn't stop the test, so the
  // three operands are read even if it fails.
  EXPECT_EQ(zgpu::getIntrinsicID(I), zgpu::Intrinsic::zgpu_mad);
  return evaluate(I->getOperand(0), Sample) * evaluate(I->getOperand(1), Sample) +
         evaluate(I->getOperand(2), Sample);
}

TEST_F(LinkSteps, VideoSamplesBecomeColours) {
  // Channel 1 of a sample is the brightness, and channels 0 and 2 are the colour differences,
  // centred at 128 / 255. In the narrow range 16 is black and 235 is white. With 10 bits the same
  // points are four times as large, so 940 / 1023 is white. The last case just takes away the
  // centre: 1 - 128 / 255 = 0.4980392.
  struct {
    ColorSpaceTransform Transform;
    double Sample[4], Colour[4];
  } Cases[] = {
      {{2, 2, 0}, {128 / 255.0, 16 / 255.0, 128 / 255.0, 0.5}, {0, 0, 0, 0.5}},
      {{2, 2, 0}, {128 / 255.0, 235 / 255.0, 128 / 255.0, 1}, {1, 1, 1, 1}},
      {{2, 2, 1}, {512 / 1023.0, 940 / 1023.0, 512 / 1023.0, 1}, {1, 1, 1, 1}},
      {{3, 1, 0},
       {1, 0.5, 128 / 255.0, 1},
       {0.5 + 1.402 * 127 / 255, 0.5 - 0.7141363 * 127 / 255, 0.5, 1}},
      {{1, 1, 0}, {1, 0.25, 0.75, 1}, {0.4980392, 0.25, 0.2480392, 1}},
  };
  for (const auto &Case : Cases) {
    auto M = make(Stage::Fragment, R"(
      define <4 x float> @main() {
        %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 0, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> zeroinitializer, i32 0)
        ret <4 x float> %s
      }
      declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
    )");
    BasicBlock &Block = M->getFunction("main")->getEntryBlock();
    // The sample is the first instruction of the block. The conversion must read from it and give
    // its users the new colour, so Result is fetched afterwards.
    applyColorSpaceConversion(U, cast<CallInst>(Block.front()), Case.Transform);
    Value *Result = cast<ReturnInst>(Block.getTerminator())->getReturnValue();
    // The colour is built by inserting one channel after another, so the last insert holds channel
    // 3. The loop walks back from there to channel 0.
    for (unsigned I = 4; I-- > 0;) {
      auto *Insert = cast<InsertElementInst>(Result);
      EXPECT_NEAR(evaluate(Insert->getOperand(1), Case.Sample), Case.Colour[I], 1e-4) << I;
      Result = Insert->getOperand(0);
    }
  }
}

TEST_F(LinkSteps, WrittenResourcesAreNotReadOnly) {
  auto M = make(Stage::Compute, R"(
    @a = addrspace(8388608) global [4 x i32] zeroinitializer
    @b = addrspace(8388609) global [4 x i32] zeroinitializer
    @c = addrspace(8388610) global [4 x i32] zeroinitializer
    define void @main(i32 %x) {
      %v = load i32, i32 addrspace(8388608)* null
      store i32 %v, i32 addrspace(8388609)* null
      ret void
    }
    !zgpu.named_addrspace.bases = !{!0, !1, !2}
    !zgpu.symbols.buffer = !{!0, !1, !2}
    !zgpu.glsl.addrspace.alias.set = !{!3}
    !0 = !{[4 x i32] addrspace(8388608)* @a}
    !1 = !{[4 x i32] addrspace(8388609)* @b}
    !2 = !{[4 x i32] addrspace(8388610)* @c}
    !3 = !{i32 8388609, i32 8388610}
  )");
  ReadOnlySets<std::string> Sets;
  // The sets come in with names from elsewhere. Since b is stored to here, it must move over to
  // written, whereas "other" is unknown to this module and has to stay. Buffer a is just loaded
  // and is added.
  Sets.readOnly = {"b", "other"};
  classifyReadOnlyBuffers(U, Sets);
  EXPECT_EQ(Sets.written, std::set<std::string>{"b"});
  EXPECT_EQ(Sets.readOnly, (std::set<std::string>{"a", "other"})) << "c may be b's memory";
}

TEST_F(LinkSteps, CoherentBuffersThatAreReadAndWritten) {
  auto M = make(Stage::Compute, R"(
    @bytes = addrspace(8388608) global [4 x i8] zeroinitializer
    @words = addrspace(8388609) global [4 x i32] zeroinitializer
    define void @main() {
      %v = load i8, i8 addrspace(8388608)* null
      %w = load i32, i32 addrspace(8388609)* null
      ret void
    }
    !zgpu.named_addrspace.bases = !{!0, !1}
    !zgpu.symbols.buffer = !{!0, !1}
    !zgpu.glsl.addrspace.coherent.set = !{!2}
    !0 = !{[4 x i8] addrspace(8388608)* @bytes}
    !1 = !{[4 x i32] addrspace(8388609)* @words}
    !2 = !{i32 8388608, i32 8388609}
  )");
  // The buffers are told apart by binding, so the helper is set up again, this time for Vulkan.
  U.initialize(M.get(), nullptr, Stage::Compute, Stage::Compute, /*IsVulkan=*/true);
  zgpu::selectChip(0x01140000); // loads bytes through a descriptor that can also write
  ReadOnlySets<uint64_t> Sets;
  // Neither buffer is stored to. Still, the byte load keeps binding 1 out of the read-only set on
  // this chip, and binding 2 alone is left.
  classifyReadOnlyBuffersByBinding(
      U, Sets, {{M->getNamedGlobal("bytes"), 1}, {M->getNamedGlobal("words"), 2}});
  EXPECT_EQ(Sets.readOnly, std::set<uint64_t>{2});
  const NamedMDNode *Coherent =
      M->getNamedMetadata(zgpu::ModuleName::GlslAddrspaceCoherentReadwriteGvSet);
  ASSERT_TRUE(Coherent);
  // The coherent set named both address spaces. The new list keeps one, as the buffer that is
  // read-only needs no place in it.
  EXPECT_EQ(Coherent->getOperand(0)->getNumOperands(), 1u);
}

TEST_F(LinkSteps, DriversPlaceTheOffsetsOfDynamicBuffers) {
  // Two zeros mean that the driver has asked for nothing, and the offsets 16 and 32 stay. As soon
  // as one of them is set, both are taken, so the 0 in the last case is a real offset.
  const struct {
    uint32_t Offsets, UpperBounds; ///< in the request
    uint32_t ExpectedOffsets, ExpectedUpperBounds;
  } Cases[] = {{0, 0, 16, 32}, {64, 96, 64, 96}, {0, 96, 0, 96}};
  for (auto [Offsets, UpperBounds, ExpectedOffsets, ExpectedUpperBounds] : Cases) {
    // The module is only parsed here, because the helper must be initialized with Data, which is
    // filled in first.
    auto M = parse(R"(@"$DynamicDescriptorOffsets" = global [3 x i32] zeroinitializer
                      @"$DynamicDescriptorUpperBound" = global [3 x i32] zeroinitializer)");
    CompileData Data;
    Data.OffsetOfDynUboOffsetsInNamedConstantUBO = Offsets;
    Data.OffsetOfDynUboUpperboundsInNamedConstantUBO = UpperBounds;
    U.initialize(M.get(), &Data, Stage::Compute);
    CBLocInfo Info;
    auto *First = M->getNamedGlobal("$DynamicDescriptorOffsets"),
         *Second = M->getNamedGlobal("$DynamicDescriptorUpperBound");
    // These stand for the places that the constants had before. They differ from every offset in
    // the requests, so a kept value can be told from a new one.
    Info.mCBLocationMap[First].Offset = 16;
    Info.mCBLocationMap[Second].Offset = 32;
    U.setDynamicDescriptorConstants(Info);
    EXPECT_EQ(Info.mCBLocationMap[First].Offset, ExpectedOffsets);
    EXPECT_EQ(Info.mCBLocationMap[Second].Offset, ExpectedUpperBounds);
  }
}

//===----------------------------------------------------------------------===//
// Views
//===----------------------------------------------------------------------===//

TEST_F(LinkSteps, FramebufferReadsGetALayer) {
  struct {
    // The view goes behind the coordinates that are there: place 2 for two of them and place 3 for
    // three.
    const char *Type, *Mangled, *LastPlace;
  } Cases[] = {{"<2 x i32>", "v2i32", "i32 %view, i64 2"}, {"<3 x i32>", "v3i32", "i64 3"}};
  for (const auto &Case : Cases) {
    std::string Text = R"(
      define void @main(TYPE %xy) {
        %s = call <4 x i32> @llvm.zgpu.isample.v4i32.i32.NAME.i32(i32 262144, i32 0, i32 0, i32 0, i32 0, TYPE %xy, i32 0)
        %t = call <4 x i32> @llvm.zgpu.isample.v4i32.i32.NAME.i32(i32 0, i32 0, i32 0, i32 0, i32 0, TYPE %xy, i32 0)
        %u = add <4 x i32> %s, %t
        ret void
      }
      declare <4 x i32> @llvm.zgpu.isample.v4i32.i32.NAME.i32(i32, i32, i32, i32, i32, TYPE, i32)
    )";
    // The search starts over from the front each time and ends when no placeholder is left. The
    // text put in must therefore never contain the placeholder itself.
    for (size_t At; (At = Text.find("TYPE")) != std::string::npos;)
      Text.replace(At, 4, Case.Type);
    for (size_t At; (At = Text.find("NAME")) != std::string::npos;)
      Text.replace(At, 4, Case.Mangled);
    auto M = make(Stage::Fragment, Text);
    // The samples differ in their first operand. The one with 262144 is a framebuffer read and is
    // collected, and the one with 0 must be left alone.
    auto Samples = collectFramebufferFetchSamples(*M);
    ASSERT_EQ(Samples.size(), 1u);
    patchFramebufferFetchWithViewId(U, Samples);
    // The load gets a name so that the text can be compared. Asking for it again must not create
    // another one, and the count of loads below checks that.
    U.hoistViewIdLoad()->setName("view");
    std::string Body = getBody(*M);
    // The flags grow by 1024, from 262144 to 263168, to tell that the coordinates now have a
    // layer.
    expectText(Body, {"%view = load i32", Case.LastPlace, "i32 263168"});
    EXPECT_EQ(count(Body, " load "), 1u);
  }
}

TEST_F(LinkSteps, ConstantsOfViewsAreReadAtTheView) {
  const char *Text = R"(
    @"$FragCoordFovScaleFactorVec2Array" = addrspace(8388608) global [2 x <2 x float>] zeroinitializer
    OFFSET
    define void @main() {
      %v = load <2 x float>, <2 x float> addrspace(8388608)* null
      ret void
    }
    !zgpu.named_addrspace.bases = !{!0}
    !0 = !{[2 x <2 x float>] addrspace(8388608)* @"$FragCoordFovScaleFactorVec2Array"}
  )";
  // Without the array of offsets the module must stay as it is. The flag is also the expected
  // number of address computations, 0 or 1.
  for (bool HasOffsets : {false, true}) {
    std::string Full = Text;
    Full.replace(
        Full.find("OFFSET"), 6,
        HasOffsets ? "@\"$FragCoordFovOffsetVec2Array\" = global [2 x <2 x float>] zeroinitializer"
                   : "");
    auto M = make(Stage::Fragment, Full);
    indexPerViewArrays(U);
    EXPECT_EQ(count(getBody(*M), "getelementptr"), HasOffsets) << "scales are useless alone";
  }
}

//===----------------------------------------------------------------------===//
// Inputs and outputs
//===----------------------------------------------------------------------===//

TEST_F(LinkSteps, CornersOfATriangle) {
  // Vertices is the number of vertices known from the stage before, and 0 also means that no such
  // stage is passed. With a known number and a constant index the corner is picked at once.
  // Otherwise the comparison is left to the running shader.
  struct {
    const char *Index;
    uint32_t Vertices;
    const char *Text;
  } Cases[] = {
      {"i32 0", 0, "call <4 x float> @llvm.zgpu.gl.vk.ldlv.v4f32"},
      {"i32 2", 2, "extractelement <3 x float> %1, i32 1"},
      {"i32 %i", 3, "icmp ule i32 2, %i"},
      {"i32 1", 0, "icmp uge i32"},
  };
  for (const auto &Case : Cases) {
    ModuleUpdaterHelper Vertex;
    // The helper of the earlier stage refers to this module, empty as it is, so it must exist
    // until the lowering is done.
    Module Previous("vs", Context);
    Vertex.initialize(&Previous, nullptr, Stage::Vertex);
    auto M = make(Stage::Fragment, (Twine(R"(
      @in = external global <4 x float>
      @"$PrimitiveTopologyType" = addrspace(8388608) global i32 0
      define <4 x float> @main(i32 %i) {
        %v = call <4 x float> @llvm.zgpu.get.attr.at.vertex.v4f32.p0v4f32.i32(<4 x float>* @in, )") +
                                    Case.Index + R"(, i32 7)
        ret <4 x float> %v
      }
      declare <4 x float> @llvm.zgpu.get.attr.at.vertex.v4f32.p0v4f32.i32(<4 x float>*, i32, i32)
      !zgpu.named_addrspace.bases = !{!0}
      !0 = !{i32 addrspace(8388608)* @"$PrimitiveTopologyType"}
    )")
                                       .str());
    StageSymbolTable Symbols = {};
    lowerAttributeAtVertex(U, Case.Vertices ? &Vertex : nullptr, Symbols, Case.Vertices);
    std::string Body = getBody(*M);
    expectText(Body, {Case.Text});
    // Whichever way is chosen, neither a call nor the declaration of the old intrinsic's name may
    // remain in the body.
    EXPECT_EQ(count(Body, "at.vertex"), 0u);
  }
}

TEST_F(LinkSteps, ConstantColours) {
  // The half numbers are 1.0, 0.5, 0.0 and 1.0. They differ enough to show both the widening to
  // float and the later change of order.
  auto M = make(Stage::Fragment, R"(
    @color = global <4 x half> zeroinitializer
    define void @main() {
      call void @llvm.zgpu.global.fset.reg.p0v4f16.v4f16(<4 x half>* @color, <4 x half> <half 0xH3C00, half 0xH3800, half 0xH0000, half 0xH3C00>, i32 0, i32 4)
      ret void
    }
    declare void @llvm.zgpu.global.fset.reg.p0v4f16.v4f16(<4 x half>*, <4 x half>, i32, i32)
  )");
  U.setLinkLevelFlag(true);
  // The output has to be registered with its symbol information before it is widened, since the
  // helper works with such entries and not with the bare global.
  U.addSymbolInfo(M.get(), M->getNamedGlobal("color"), 4, 0x3C0020, 4, zgpu::LGT_VARYING);
  widenSingleHalfOutput(U);
  expectText(getBody(*M), {"@\"$color\"", "<4 x float> <float 1.000000e+00, float 5.000000e-01"});
  // The wide output is a new global with another name, and the old one must be gone so that the
  // colour isn't written twice.
  EXPECT_FALSE(M->getNamedGlobal("color"));
  // The colour is recorded after widening, so the metadata holds floats and still has the order of
  // the shader. The swizzle comes last and changes what is stored.
  recordConstantColorOutputs(*M);
  expectText(print(*M), {"!zgpu_const_color_output_data = !{!",
                         "!{i32 1, float 1.000000e+00, float 5.000000e-01"});
  StageSymbolTable Symbols = {};
  M->getNamedGlobal("$color")->setName("$gv0");
  swizzleColorOutput(*M, Symbols);
  // Green, blue and red come out in that order, so 1.0, 0.5, 0.0 has become 0.5, 0.0, 1.0.
  expectText(getBody(*M),
             {"<4 x float> <float 5.000000e-01, float 0.000000e+00, float 1.000000e+00"});
}

TEST_F(LinkSteps, BinningKeepsPositionsAndCaptures) {
  auto M = make(Stage::Vertex, R"(
    @gl_Position = global float 0.0
    @color = global float 0.0
    @captured = global float 0.0
    define void @main(float %x) {
      call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* @gl_Position, float %x, i32 0, i32 1)
      call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* @color, float %x, i32 0, i32 1)
      call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* @captured, float %x, i32 0, i32 1)
      ret void
    }
    declare void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float*, float, i32, i32)
  )");
  // Registers all three outputs alike, as varyings, so that what sets them apart later is the name
  // of the position and the map of captures.
  for (const char *Name : {"gl_Position", "color", "captured"})
    U.addSymbolInfo(M.get(), M->getNamedGlobal(Name), 0, 0x40008, 1, zgpu::LGT_VARYING);
  GL_SYMBOL Captured = makeSymbol("captured");
  CaptureMap Captures;
  Captures["captured"].symbol = &Captured;
  // Asked before anything is stripped, while the colour is still written. The last argument alone
  // turns the answer from true to false.
  EXPECT_TRUE(isRenderSameAsBinning(U, &Captures, {1, 2, 1}));
  EXPECT_FALSE(isRenderSameAsBinning(U, &Captures, {1, 2, 1}, true));
  // The result tells whether something was removed. The first run drops the store to color, and
  // the second finds nothing more.
  EXPECT_TRUE(stripNonPositionOutputs(U, &Captures, true));
  EXPECT_FALSE(stripNonPositionOutputs(U, &Captures, true));
  std::string Body = getBody(*M);
  // Two stores of three are left: the position is needed for binning, and the captured value would
  // otherwise be lost to transform feedback.
  EXPECT_EQ(count(Body, "call void"), 2u);
  expectText(Body, {"@gl_Position", "@captured"});
}

} // namespace

} // namespace zcc
