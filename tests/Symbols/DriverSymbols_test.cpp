/*
 * Checks how symbol records get their places and properties during a link, against small tables
 * and modules made by hand. Table holds lists of records by kind, and parse turns IR text into a
 * module. The first tests take codes, locations, interface rules and captured names by themselves.
 * The later ones change what they are given: records are added, copied and dropped while pointers
 * to them must keep their aim, slots become bits in a global of 48 words, and the node of a
 * constant block is rewritten. Several tests carry state from one step to the next, so the order
 * of their steps matters.
 */
#include "Foundation/MetaWords.h"
#include "Symbols/Locations.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Support/raw_ostream.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zcc {

namespace {

/// A table that frees itself, with lists made of names.
struct Table : StageSymbolTable {
  // Naming the base with empty parentheses sets its members to their initial values, and fill
  // depends on that because it counts up from count[Kind].
  Table() : StageSymbolTable() {}
  ~Table() { freeStageSymbolTables(*this); }

  // Makes the list of one kind and returns its first record. It takes new memory but goes on from
  // the old count, so it is meant to be called once for a kind.
  GL_SYMBOL *fill(uint32_t Kind, std::initializer_list<const char *> Names) {
    capacity[Kind] = getSymbolCapacity(Kind, Names.size(), false);
    records[Kind] = allocateSymbols(capacity[Kind]);
    for (const char *Name : Names) {
      GL_SYMBOL &Symbol = records[Kind][count[Kind]++];
      // The names passed in are literals, while the table frees itself at the end, so it gets
      // copies of its own.
      Symbol.name = duplicateString(Name);
      Symbol.flags = RecordFlag::Active | RecordFlag::Used;
      // A place of -1 means that none has been chosen yet. Zero would be a real location and
      // component.
      Symbol.component = -1;
      Symbol.location = -1;
    }
    return records[Kind];
  }
  // A space follows each name, the last one too, which is why expected texts end with one.
  std::string names(uint32_t Kind) const {
    std::string Text;
    for (const GL_SYMBOL &Symbol : (*this)[Kind])
      Text += Symbol.getName().str() + " ";
    return Text;
  }
};

// The module lives in the context C, so C has to be declared before the result and outlive it.
// Text that can't be parsed fails the test with the parser's message and gives null.
std::unique_ptr<Module> parse(const char *Text, LLVMContext &C) {
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Text, Problem, C);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  return M;
}

} // namespace

TEST(DriverSymbols, CodesHaveTheirMeanings) {
  EXPECT_STREQ(DriverType::getName(144), "GL_UINT_IMAGE_1D_ARRAY");
  // 144 is the last code with a name here, and 145 gets the fallback. The constants below have the
  // same border between 77 and 78.
  EXPECT_STREQ(DriverType::getName(145), "GL_UNEXPECTED_TYPE");
  EXPECT_STREQ(getNamedConstantName(77), "$DynamicDescriptorUpperBound");
  EXPECT_STREQ(getNamedConstantName(78), "UnknownName");
  GL_SYMBOL S = {};
  // Changes the one record S and returns it, so a type stays set after the check that used it.
  auto WithType = [&](uint8_t Type) -> GL_SYMBOL & { return S.dataType = Type, S; };
  // GL_FLOAT_MAT3x2 has 3 columns of 2 rows, and the component count is that of a column. The
  // columns are counted by getMatrixColumnsOfTypeCode, which gives 3 for GL_FLOAT_MAT3x4.
  EXPECT_EQ(getSymbolRecordComponentCount(WithType(DriverType::GL_FLOAT_MAT3x2)), 2u);
  EXPECT_EQ(getSymbolRecordComponentCount(WithType(DriverType::GL_STRUCT)), 4u);
  EXPECT_EQ(getDefaultInterpolationMode(WithType(DriverType::GL_UNSIGNED_INT64)), 1u);
  EXPECT_EQ(getMatrixColumnsOfTypeCode(DriverType::GL_FLOAT_MAT3x4), 3u);
  // S still has the type GL_UNSIGNED_INT64, whose default mode is 1 too. Centroid next to Flat
  // must not change that.
  S.flags = RecordFlag::Flat | RecordFlag::Centroid;
  EXPECT_EQ(getInterpolationMode(S), 1u);
}

TEST(Locations, VaryingsFindTheirPlaces) {
  LocationKeys Smooth{2, 2}, Flat{1, 1};
  // The cases share this occupancy and build on each other. The first three fill components 1, 0
  // and 2 to 3 of location 0, the flat one takes location 1, and the sixth takes 3 and 4. The last
  // one needs 28 whole locations, but just 5 to 31 are left, which are 27.
  LocationOccupancy Taken;
  struct {
    LocationKeys Keys;
    int32_t Location;
    uint32_t Locations;
    int32_t Component;
    uint32_t Components;
    LinkStatus Status;
    int32_t ChosenLocation, ChosenComponent;
  } Cases[] = {
      {Smooth, 0, 1, 1, 1, LinkStatus::Success, 0, 1},
      {Smooth, -1, 1, -1, 1, LinkStatus::Success, 0, 0},
      {Smooth, -1, 1, -1, 2, LinkStatus::Success, 0, 2},
      {Flat, 1, 1, -1, 1, LinkStatus::Success, 1, 0},
      {Smooth, -1, 1, -1, 1, LinkStatus::Success, 2, 0}, // 0 is full, 1 is flat
      {Smooth, -1, 2, -1, 4, LinkStatus::Success, 3, 0},
      {Smooth, 3, 1, -1, 1, LinkStatus::NoPlace, 3, -1},
      {Smooth, -1, 28, -1, 4, LinkStatus::NoPlace, -1, -1},
  };
  for (auto &Case : Cases) {
    // Both are read and written by the call: -1 asks for a choice, and another value is a demand.
    // Copies keep the table of cases as it was.
    int32_t Location = Case.Location, Component = Case.Component;
    EXPECT_EQ(Taken.assignLocationComponents(Case.Keys, Location, Case.Locations, Component,
                                             Case.Components, true),
              Case.Status);
    EXPECT_EQ(Location, Case.ChosenLocation);
    EXPECT_EQ(Component, Case.ChosenComponent);
  }
  // There are 32 locations of 4 components: 31 + 2 and 3 + 2 go beyond them, whereas 2 + 2 just
  // fits. That success also takes the place, so the same location and component then give a
  // conflict.
  EXPECT_EQ(Taken.findFreeLocation(Smooth, 31, 2, 0, 1), LinkStatus::ExceedsMaximum);
  EXPECT_EQ(Taken.findFreeLocation(Smooth, 9, 1, 3, 2), LinkStatus::ExceedsMaximum);
  EXPECT_EQ(Taken.findFreeLocation(Smooth, 9, 1, 2, 2), LinkStatus::Success);
  EXPECT_EQ(Taken.findFreeLocation(Smooth, 9, 1, 2, 1), LinkStatus::Conflict);

  BitVector Slots(8);
  int32_t First = -1;
  // Slots 1 and 2 are taken first. A run of 5 doesn't fit at 0, where one slot is free, and so
  // goes to 3 to 7. The huge count afterwards is refused for its size and not as a conflict.
  EXPECT_EQ(reserveSlotRange(Slots, 8, 1, 2), LinkStatus::Success);
  EXPECT_EQ(assignSlotRange(Slots, 8, First, 5), LinkStatus::Success);
  EXPECT_EQ(First, 3);
  EXPECT_EQ(reserveSlotRange(Slots, 8, 0, 0xFFFFFFFF), LinkStatus::ExceedsMaximum);
}

TEST(Locations, ClipAndCullDistancesShareAnArray) {
  GL_SYMBOL Clip = {}, Cull = {}, Other = {};
  Clip.symbolID = 1, Clip.arraySize = 6, Clip.flags = RecordFlag::Array;
  Cull.symbolID = 2, Cull.arraySize = 1, Cull.flags = RecordFlag::Array;
  Other.dataType = DriverType::GL_FLOAT_VEC3;
  // Places begin at location 2. Six clip distances fill 2.0 to 3.1, and the cull distance goes on
  // at 3.2 instead of opening a new location. The vectors behind them start at whole locations, 4
  // and 5.
  LocationSequencer Sequence(2, 32, LocationSequencer::Mode::AfterPrevious);
  std::string Places;
  for (GL_SYMBOL *Symbol : {&Clip, &Cull, &Other, &Other}) {
    auto Place = Sequence.assignSymbol(*Symbol);
    Places += std::to_string(Place.Location) + "." + std::to_string(Place.Component) + " ";
  }
  EXPECT_EQ(Places, "2.0 3.2 4.0 5.0 ");
}

TEST(InterfaceMatching, TellsWhatDiffers) {
  // Change spoils a pair of records that would match otherwise, so the status is due to that one
  // difference. Rules is needed where the answer depends on it: a location on one side is fine by
  // default and a mismatch under the strict rule.
  struct {
    const char *What;
    void (*Change)(GL_SYMBOL &Output, GL_SYMBOL &Input);
    InterfaceRules Rules;
    LinkStatus Status;
  } Cases[] = {
      {"nothing", [](GL_SYMBOL &, GL_SYMBOL &) {}, {}, LinkStatus::Success},
      {"type", [](GL_SYMBOL &, GL_SYMBOL &In) { In.dataType = 1; }, {}, LinkStatus::TypeMismatch},
      {"size",
       [](GL_SYMBOL &Out, GL_SYMBOL &) { Out.arraySize = 4; },
       {},
       LinkStatus::TypeMismatch},
      {"invariance, first version",
       [](GL_SYMBOL &Out, GL_SYMBOL &In) { Out.flags |= RecordFlag::Invariant, In.location = 5; },
       {},
       LinkStatus::InvarianceMismatch},
      {"invariance, later version",
       [](GL_SYMBOL &Out, GL_SYMBOL &) { Out.flags |= RecordFlag::Invariant; },
       {1, false, true, false},
       LinkStatus::Success},
      {"interpolation",
       [](GL_SYMBOL &Out, GL_SYMBOL &) { Out.flags |= RecordFlag::Flat; },
       {1, false, true, false},
       LinkStatus::InterpolationMismatch},
      {"one location",
       [](GL_SYMBOL &, GL_SYMBOL &In) { In.location = 3; },
       {},
       LinkStatus::Success},
      {"one location, strict",
       [](GL_SYMBOL &, GL_SYMBOL &In) { In.location = 3; },
       {1, false, false, true},
       LinkStatus::LocationMismatch},
      {"components",
       [](GL_SYMBOL &Out, GL_SYMBOL &In) { Out.component = 1, In.component = 2; },
       {},
       LinkStatus::LocationMismatch},
      {"mask",
       [](GL_SYMBOL &Out, GL_SYMBOL &In) { Out.VIDMask = 3, In.VIDMask = 6; },
       {},
       LinkStatus::MaskMismatch},
  };
  for (auto &Case : Cases) {
    GL_SYMBOL Output = {}, Input = {};
    for (GL_SYMBOL *Symbol : {&Output, &Input}) {
      // Locations and components begin at -1 on both sides. Left at 0, they would count as places
      // that were asked for, and the cases with one location would test something else.
      Symbol->location = Symbol->component = -1;
      Symbol->flags = RecordFlag::Used;
    }
    Case.Change(Output, Input);
    EXPECT_EQ(compareInterfaceSymbols(WrittenSymbol(Output), ReadSymbol(Input), SymbolKind::Output,
                                      Stage::Vertex, Stage::Fragment, Case.Rules),
              Case.Status)
        << Case.What;
  }
}

TEST(InterfaceMatching, NamesMeanOneThing) {
  Table A, B;
  A.fill(SymbolKind::Uniform, {"x", "y"});
  B.fill(SymbolKind::Uniform, {"x"});
  EXPECT_TRUE(checkCrossKindNames(A, B));
  // The name y is now a uniform in A and a sampler in B, which is refused. Sharing x was fine
  // because both stages have it as a uniform.
  B.fill(SymbolKind::Sampler, {"y"});
  EXPECT_FALSE(checkCrossKindNames(A, B));
  EXPECT_TRUE(checkUnscopedMemberNames(A, B));
  // Now x is a member without a scope in A but not in B, and the same name no longer means the
  // same thing.
  A.records[SymbolKind::Uniform][0].flags |= RecordFlag::Unscoped;
  EXPECT_FALSE(checkUnscopedMemberNames(A, B));
}

TEST(CapturedVaryings, NamesSelectRecords) {
  Table T;
  GL_SYMBOL *Outputs = T.fill(SymbolKind::Output, {"pos", "arr", "s.a", "s.b", "m", "b.member"});
  // The flag lets "s" stand for its members, so that it selects both s.a and s.b. The name alone
  // has a dot in other records too, such as b.member.
  Outputs[2].flags |= RecordFlag::InsideStruct;
  Outputs[3].flags |= RecordFlag::InsideStruct;
  Outputs[4].flags |= RecordFlag::Array;
  Outputs[4].dataType = DriverType::GL_FLOAT_MAT3;
  Outputs[5].flags |= RecordFlag::IOBlock;
  // The block has two names: the record is called b.member, and a request may say Block.member. An
  // index may follow either part, so "Block[1].member[3]" gives 1 and 3.
  Outputs[5].ioBlockName = duplicateString("Block.member");
  struct {
    const char *Name;
    unsigned Records;
    std::vector<uint32_t> Indices;
  } Cases[] = {{"pos", 1, {}},  {"arr[2]", 1, {2}}, {"s", 2, {}}, {"Block[1].member[3]", 1, {1, 3}},
               {"none", 0, {}}, {"arr[", 0, {}}};
  for (auto &Case : Cases) {
    SmallVector<GL_SYMBOL *, 4> Found;
    SmallVector<uint32_t, 2> Indices;
    EXPECT_EQ(
        collectTransformFeedbackRecords(Case.Name, T[SymbolKind::Output], Found, Indices, false),
        Case.Records != 0);
    EXPECT_EQ(Found.size(), Case.Records) << Case.Name;
    EXPECT_EQ(makeArrayRef(Indices), makeArrayRef(Case.Indices)) << Case.Name;
  }

  CaptureMap Captures;
  Captures["pos"].symbol = &Outputs[0];
  // Output m is an array of matrices with 3 columns. The expected answers fit indices that count
  // columns: 5 / 3 is element 1, which is captured, and 2 / 3 is element 0, which is not.
  Captures["m[1]"].symbol = &Outputs[4];
  Captures["Block.member"].symbol = &Outputs[5];
  for (const char *Name : {"pos", "pos[0]", "m[5]", "b.member"})
    EXPECT_TRUE(matchTransformFeedbackVarying(Name, Captures)) << Name;
  for (const char *Name : {"arr", "m[2]", "b.other"})
    EXPECT_FALSE(matchTransformFeedbackVarying(Name, Captures)) << Name;
}

TEST(SymbolTables, NamedConstantsGetABlock) {
  Table T;
  T.fill(SymbolKind::UniformBlock, {"Own"});
  // The list of constants is made empty, and the calls below add records to it. First is used
  // again after Second exists, so the list must not move in between.
  T.fill(SymbolKind::NamedConstant, {});
  GL_SYMBOL *First = getOrCreateNamedConstantRecord(T, 12, DriverType::GL_INT);
  GL_SYMBOL *Second = getOrCreateNamedConstantRecord(T, 1, DriverType::GL_FLOAT_VEC3);
  EXPECT_EQ(getOrCreateNamedConstantRecord(T, 12, DriverType::GL_INT), First);
  EXPECT_EQ(First->uboLocation->offsetInBytes, 0u);
  // A vector of three floats is aligned to 16 bytes, so the integer at 0 is followed by a gap. The
  // block ends at 16 + 12 = 28.
  EXPECT_EQ(Second->uboLocation->offsetInBytes, 16u);
  EXPECT_EQ(First->getParent()->uboLocation->sizeInBytes, 28u);
  uint32_t Sizes[] = {3};
  GL_SYMBOL *Matrices = getOrCreateNamedConstantRecord(T, 3, DriverType::GL_FLOAT_MAT2, Sizes);
  // The end at 28 is rounded up to 32. Three matrices of 16 bytes make 48, so their columns are
  // packed at 8 bytes each.
  EXPECT_EQ(Matrices->uboLocation->offsetInBytes, 32u);
  EXPECT_EQ(Matrices->uboLocation->sizeInBytes, 48u);

  Table Copy;
  copyStageSymbolTables(Copy, T, AllSymbolKinds);
  // A parent pointer in the copy has to lead into the copy's own blocks. It is block 1 because
  // "Own" is block 0, and dropping "Own" below moves it to 0.
  EXPECT_EQ(Copy.records[SymbolKind::NamedConstant]->getParent(),
            &Copy.records[SymbolKind::UniformBlock][1]);
  // Members follow a block that moves.
  keepSymbols(Copy, SymbolKind::UniformBlock,
              [](const GL_SYMBOL &Symbol) { return Symbol.getName() != "Own"; });
  EXPECT_EQ(Copy.records[SymbolKind::NamedConstant]->getParent()->getName(), "$NamedConstantUBO");
}

TEST(SymbolTables, FollowTheModule) {
  LLVMContext C;
  auto M = parse("@a = external global float\n", C);
  Table T;
  T.fill(SymbolKind::Output, {"gone", "a", "captured"});
  // The module has no global for "gone" or "captured". The flag alone saves the second one, which
  // then moves from index 2 to 1, and the map must be pointed at its new place.
  T.records[SymbolKind::Output][2].flags |= RecordFlag::Captured;
  CaptureMap Captures;
  Captures["captured"].symbol = &T.records[SymbolKind::Output][2];
  updateSymbolUsageFromModule(*M, T, SymbolKind::Output, false, &Captures);
  EXPECT_EQ(T.names(SymbolKind::Output), "a captured ");
  EXPECT_EQ(Captures["captured"].symbol->getName(), "captured");
}

TEST(ShaderMetaInfo, SlotsBecomeBits) {
  LLVMContext C;
  auto M = parse("@__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer\n", C);
  Table T;
  GL_SYMBOL &Image = *T.fill(SymbolKind::Image, {"image"});
  // The flags are replaced and not added to, so Active and Used from fill are gone. The slots must
  // be counted all the same.
  Image.flags = RecordFlag::UseUAVSlot, Image.UAVSlot = 3;
  GL_SYMBOL &Buffer = *T.fill(SymbolKind::BufferBlock, {"buffer"});
  Buffer.flags = RecordFlag::ReadOnly, Buffer.UAVSlot = 40;
  GL_SYMBOL *Samplers = T.fill(SymbolKind::Sampler, {"sampler", "many"});
  Samplers[0].dataType = Samplers[1].dataType = DriverType::GL_SAMPLER_2D;
  Samplers[0].textureSlot = 33, Samplers[0].samplerSlot = 2;
  // Four textures from slot 126 on would end at 129, past the 128 slots that there are. No bit of
  // this array shows up in Text, and one warning is recorded instead.
  Samplers[1].flags = RecordFlag::Array, Samplers[1].arraySize = 4, Samplers[1].textureSlot = 126;
  Samplers[1].samplerSlot = -1;
  collectDXResourceUsage(*M, T);
  std::string Text;
  StageSummary Info = readDXMetaInfoGlobal(findDXMetaInfo(*M));
  ArrayRef<uint32_t> Words = zgpu::getMetaWords(Info);
  for (unsigned I = 0; I != Words.size(); ++I)
    if (Words[I])
      Text += std::to_string(I) + ":" + std::to_string(Words[I]) + " ";
  // An entry is the index of a word and its value. Sampler slot 2 is 4 in word 8, texture slot 33
  // is bit 1 of word 10, and image slot 3 is 8 in three words. Buffer slot 40 is bit 8, or 256, of
  // a second word.
  EXPECT_EQ(Text, "8:4 10:2 17:8 18:256 19:8 21:8 24:256 ");
  EXPECT_EQ(M->getNamedMetadata("zgpu.warnings")->getNumOperands(), 1u);
}

TEST(ShaderMetaInfo, BuffersAreReadAndWrittenAsTheShaderDoes) {
  // The accesses go through null pointers, so the number of the address space is what tells the
  // buffers apart. The function is left open, and each case adds its end.
  const std::string Head = R"(
    @__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer
    @read = external addrspace(8388608) global i32
    @written = external addrspace(8388609) global i32
    @counted = external addrspace(8388610) global i32
    @sized = external addrspace(8388611) global i32
    @picture = external global i32
    !zgpu.named_addrspace.bases = !{!0, !1, !2, !3}
    !0 = !{i32 addrspace(8388608)* @read}
    !1 = !{i32 addrspace(8388609)* @written}
    !2 = !{i32 addrspace(8388610)* @counted}
    !3 = !{i32 addrspace(8388611)* @sized}
    declare i32 @llvm.zgpu.get.ssbo.unsized.array.length.i32.p8388611i32(i32 addrspace(8388611)*, i32, i32)
    declare i32 @llvm.zgpu.vkptr.get.ssbo.offset.p0i32(i32*)
    declare <4 x float> @llvm.zgpu.image.load.v4f32.p0i32.v2i32(i32*, <2 x i32>, i32, <2 x i32>, i32, i32)
    define void @main() {
      %t = call <4 x float> @llvm.zgpu.image.load.v4f32.p0i32.v2i32(i32* @picture, <2 x i32> zeroinitializer, i32 undef, <2 x i32> zeroinitializer, i32 -1, i32 0)
      %v = load i32, i32 addrspace(8388608)* null
      store i32 %v, i32 addrspace(8388609)* null
      %o = atomicrmw add i32 addrspace(8388610)* null, i32 1 monotonic
      %l = call i32 @llvm.zgpu.get.ssbo.unsized.array.length.i32.p8388611i32(i32 addrspace(8388611)* null, i32 4, i32 0)
  )";
  // Bit 0 is the loaded buffer, bit 1 the stored one, and bit 2 the counter, which an atomic both
  // reads and writes. Asking for a length sets neither bit. Once an offset is taken through a
  // pointer, the buffer can't be told, and all four count as read and written.
  const struct {
    const char *End;
    uint32_t Read, Written;
  } Cases[] = {{"ret void }", 0b0101, 0b0110},
               {"%p = call i32 @llvm.zgpu.vkptr.get.ssbo.offset.p0i32(i32* null)\n ret void }",
                0b1111, 0b1111}};
  for (const auto &Case : Cases) {
    LLVMContext C;
    auto M = parse((Head + Case.End).c_str(), C);
    Table T;
    GL_SYMBOL *Buffers = T.fill(SymbolKind::BufferBlock, {"read", "written", "counted", "sized"});
    for (int8_t I = 0; I != 4; ++I)
      Buffers[I].UAVSlot = I;
    GL_SYMBOL &Picture = *T.fill(SymbolKind::Image, {"picture"});
    // Slot 4 follows the buffers, and the image shares their mask: buffers[0] has five bits. The
    // image is loaded and never stored, so it appears just in imagesRead.
    Picture.flags = RecordFlag::UseUAVSlot, Picture.UAVSlot = 4;
    collectDXResourceUsage(*M, T);
    const StageSummary Info = readDXMetaInfoGlobal(findDXMetaInfo(*M));
    EXPECT_EQ(Info.buffers[0], 0b11111u);
    EXPECT_EQ(Info.imagesRead[0], 0b10000u);
    EXPECT_EQ(Info.imagesWritten[0], 0u);
    EXPECT_EQ(Info.buffersRead[0], Case.Read);
    EXPECT_EQ(Info.buffersWritten[0], Case.Written);
  }
}

TEST(ShaderMetaInfo, SlotsAreThoseOfTheLayout) {
  LLVMContext C;
  auto M = parse("@__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer\n", C);
  StageSummary FrontEnd = {};
  // The module already claims slots 0 to 7, as a front end would have written them. The collected
  // usage must replace these bits and not add to them.
  FrontEnd.samplers = FrontEnd.textures[0] = 0xFF;
  writeDXMetaInfoGlobal(*findDXMetaInfo(*M), FrontEnd);
  Table T;
  GL_SYMBOL *Symbols = T.fill(SymbolKind::Sampler, {"pictures", "sampler"});
  Symbols[0].dataType = DriverType::GL_SAMPLER_2D;
  Symbols[0].flags = RecordFlag::Array, Symbols[0].arraySize = 3;
  Symbols[0].textureSlot = 1, Symbols[0].samplerSlot = 4, Symbols[0].binding = 0;
  Symbols[1].dataType = DriverType::ZGL_SAMPLER;
  Symbols[1].samplerSlot = 2, Symbols[1].binding = 1;
  Symbols[0].bindingSet = Symbols[1].bindingSet = 0;
  BindGroupElement Layout[2] = {};
  for (BindGroupElement &E : Layout) {
    E.shaderStageMask = ~0u;
    // The index serves as binding and as slot type at once. Element 0 matches "pictures" at
    // binding 0, and element 1 matches "sampler" at binding 1.
    E.elementOffset = E.slotType = &E - Layout; // a texture, and a sampler
  }
  const DescriptorBindings Bindings(Layout, /*Stage=*/4);
  collectDXResourceUsage(*M, T, &Bindings);
  const StageSummary Info = readDXMetaInfoGlobal(findDXMetaInfo(*M));
  // Three textures from slot 1 on set bits 1 to 3. Sampler slot 4 of "pictures" is not counted,
  // because the layout has a texture and no sampler at binding 0.
  EXPECT_EQ(Info.textures[0], 0b1110u);
  EXPECT_EQ(Info.samplers, 0b100u);
}

TEST(ShaderMetaInfo, BlocksMoveToTheirSlots) {
  LLVMContext C;
  auto M = parse(R"(
    @b = global i32 0
    !zrodeza_cb_locations = !{!0}
    !0 = !{i32* @b, <13 x i32> <i32 u0x8000003, i32 1, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0>}
  )",
                 C);
  NamedMDNode *List = M->getNamedMetadata("zrodeza_cb_locations");
  CBLocationUpdate Update;
  // An update without any request changes nothing and gives back the same node.
  EXPECT_EQ(updateCBLocationNode(*M, List->getOperand(0), "b", Update), List->getOperand(0));
  Update.Slot = 5;
  Update.LastDynamicOffset = 7;
  MDNode *Node = updateCBLocationNode(*M, List->getOperand(0), "b", Update);
  // Constants can't be changed in place, so a new node is made, and the list must hold it. In word
  // 0 the slot goes from 3 to 5 while the high bit stays.
  EXPECT_EQ(Node, List->getOperand(0));
  auto *Words = mdconst::extract<ConstantDataVector>(Node->getOperand(1));
  EXPECT_EQ(Words->getElementAsInteger(0), 0x8000005u);
  EXPECT_EQ(Words->getElementAsInteger(12), 7u);

  // Those of the program end before the driver's, and go on behind them.
  for (auto [Asked, Slot] : {std::pair(14, 5u), {19, 5u}, {20, 20u}, {31, 31u}, {32, 31u}}) {
    // Each round starts from the node of the round before. A slot that is refused leaves the
    // earlier one: 14 and 19 keep 5, and 32 keeps 31.
    Update.Slot = Asked;
    Node = updateCBLocationNode(*M, List->getOperand(0), "b", Update);
    Words = mdconst::extract<ConstantDataVector>(Node->getOperand(1));
    EXPECT_EQ(Words->getElementAsInteger(0), 0x8000000u + Slot) << Asked;
  }
}

} // namespace zcc
