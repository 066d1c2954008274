//===- Types_test.cpp - Pool, types and symbols of the front ends -----------===//

#include "Foundation/Recovery.h"
#include "Symbols/NameTables.h"
#include "Symbols/SPIRVSymbolType.h"
#include "Symbols/SymbolManager.h"
#include "Symbols/TypeManager.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

/// Binds the thread to a pool, as a compile does.
struct Pool : testing::Test {
  Pool() {
    setThreadPoolAllocator(&P);
    P.push();
  }
  ~Pool() override {
    setThreadPoolAllocator(nullptr);
    P.popAll();
  }
  PoolAllocator P;
};

bool isSameText(const TString &S, StringRef Text) { return toStringRef(S) == Text; }

TEST_F(Pool, CutsBlocksOffPagesAndReusesThem) {
  PoolAllocator Small(1000, 3);
  char *OfSmall = static_cast<char *>(Small.allocate(1));
  EXPECT_EQ(static_cast<char *>(Small.allocate(4072)) - OfSmall, 8)
      << "4096 bytes a page, 16 its header";
  Small.popAll();

  char *First = static_cast<char *>(P.allocate(5));
  EXPECT_EQ(static_cast<char *>(P.allocate(16)) - First, 16);

  P.push();
  void *Page = P.allocate(32752); // the largest that fits into a page
  void *Large = P.allocate(32753);
  ASSERT_TRUE(Page && Large);
  char *Next = static_cast<char *>(P.allocate(1));
  EXPECT_TRUE(Next < Large || Next > static_cast<char *>(Large) + 32753);
  P.pop();
  EXPECT_EQ(static_cast<char *>(P.allocate(1)) - First, 32) << "goes on where the mark was set";
  void *Again = P.allocate(32752);
  EXPECT_TRUE(Again == Page || Again == Next) << "takes a page that was released";

  PoolAllocator Empty;
  Empty.pop();
  Empty.pop(); // does nothing
  EXPECT_TRUE(zgpu::runProtected([&] { Empty.allocate(1); }).has_value());
  setThreadPoolAllocator(nullptr);
  EXPECT_TRUE(zgpu::runProtected([] { GetThreadPoolAllocator(); }).has_value());
}

TEST_F(Pool, GlslTypes) {
  GlslType Mat(BasicType::Float, EvqTemporary, 3, true, 4);
  EXPECT_EQ(Mat.getObjectSize(), 12u);
  EXPECT_TRUE(isSameText(Mat.mangledForm(), "mf3x4"));
  EXPECT_TRUE(isSameText(Mat.getColumnType().mangledForm(), "vf4"));

  GlslType Array(BasicType::Float, EvqTemporary, 4, false, 1, true);
  Array.arraySize = 2;
  Array.arrayDimensions = GlslType::newArrayDimensions();
  Array.arrayDimensions->assign({2, 3});
  EXPECT_EQ(Array.getObjectSize(), 4u);
  EXPECT_EQ(zcc::getObjectSize(Array), 24u);
  EXPECT_TRUE(isSameText(Array.mangledForm(), "vf4[2][3]"));
  EXPECT_TRUE(isSameText(Array.getArrayElementType().mangledForm(), "vf4[3]"));
  EXPECT_FALSE(Array.getArrayElementType().getArrayElementType().isArray());

  auto *Fields = new TypeList();
  Fields->push_back({new GlslType(BasicType::Int, EvqTemporary), 1});
  Fields->push_back({new GlslType(Array), 2});
  GlslType Struct(Fields, "S", false, EvpqHigh);
  EXPECT_TRUE(isSameText(Struct.mangledForm(), "struct-S-i1-vf4[2][3]1"));
  EXPECT_EQ(Struct.structComponentCount(), 25u);
  GlslType Copy;
  Copy.deepCopy(Struct);
  EXPECT_NE(Copy.structure->front().type, Fields->front().type);
  EXPECT_EQ(Copy.getTypeName(), "S");
  EXPECT_EQ(zgpu::runProtected([&] { Struct.getFieldName(); }).value_or("").find("fieldName"), 0u);

  GlslType External(BasicType::SeparateSampler, EvqUniform);
  EXPECT_TRUE(External.isSamplerOrTexture() && !External.isSampler());
}

TEST_F(Pool, ClipAndCullDistancesGetTheSizeThatIsUsed) {
  auto MakeBlock = [] {
    auto *Fields = new TypeList();
    for (unsigned Qualifier : {83u, 100u, 101u}) {
      auto *Type = new GlslType(BasicType::Float, Qualifier);
      Type->array = Qualifier != 83;
      Fields->push_back({Type, 0});
    }
    return GlslType(Fields, "gl_PerVertex", false, EvpqHigh);
  };
  GlslType ClipOnly = MakeBlock();
  EXPECT_FALSE(buildTypeFromSymbolForClipCull(ClipOnly, {5, 0, true, false}));
  ASSERT_EQ(ClipOnly.structure->size(), 2u);
  EXPECT_EQ(ClipOnly.structure->back().type->arraySize, 6u);
  GlslType Neither = MakeBlock(), CullOnly = MakeBlock();
  EXPECT_FALSE(buildTypeFromSymbolForClipCull(Neither, {}));
  EXPECT_EQ(Neither.structure->size(), 1u);
  EXPECT_TRUE(buildTypeFromSymbolForClipCull(CullOnly, {0, 1, false, true}));
}

TEST_F(Pool, BlocksAreLaidOutByTheirRules) {
  constexpr BlockLayout None = BlockLayout::None, Std140 = BlockLayout::Std140,
                        Std430 = BlockLayout::Std430;
  struct {
    unsigned Dimension;
    uint32_t ArraySize; // 0: no array
    BlockLayout Layout;
    bool RowMajor;
    uint32_t Size, Alignment, ArrayStride, MatrixStride, Locations;
  } Cases[] = {
      {0, 3, Std140, false, 48, 16, 16, 16, 3}, {0, 3, Std430, false, 12, 4, 4, 0, 3},
      {2, 0, Std140, false, 12, 16, 0, 16, 1},  {2, 2, Std430, false, 32, 16, 16, 0, 2},
      {1, 2, Std430, false, 16, 8, 8, 0, 2},    {2, 2, None, false, 24, 4, 12, 0, 2},
      {39, 0, Std140, false, 48, 16, 0, 16, 3}, {39, 0, None, false, 36, 4, 0, 12, 3},
      {38, 0, Std430, false, 24, 8, 0, 8, 3},   {36, 0, Std140, true, 48, 16, 0, 16, 3},
      {36, 0, Std430, false, 32, 16, 0, 16, 2}, {40, 0, Std430, true, 64, 16, 0, 16, 4},
      {43, 2, Std430, false, 128, 16, 64, 16, 8},
  };
  for (const auto &C : Cases) {
    SCOPED_TRACE(testing::Message() << C.Dimension << " layout " << unsigned(C.Layout));
    SymbolType T(C.Dimension, EvpqHigh, C.ArraySize, EvqUniform, C.ArraySize);
    T.blockLayout = C.Layout;
    T.matrixLayout = C.RowMajor ? MatrixLayout::RowMajor : MatrixLayout::ColumnMajor;
    EXPECT_EQ(T.getSize(), C.Size);
    EXPECT_EQ(T.getBaseAlignment(), C.Alignment);
    EXPECT_EQ(T.getArrayStride(), C.ArrayStride);
    EXPECT_EQ(T.getMatrixStride(), C.MatrixStride);
    EXPECT_EQ(T.getLocationCount(), C.Locations);
  }

  SymbolType Struct(ST_STRUCT, EvpqUndefined, false, EvqUniform, 0);
  Struct.structSize = 20;
  Struct.structAlignment = 8;
  Struct.blockLayout = Std140;
  EXPECT_EQ(Struct.getSize(), 32u);
  Struct.blockLayout = Std430;
  EXPECT_EQ(Struct.getSize(), 24u);

  SymbolType Unsized(0, EvpqHigh, true, EvqBuffer, 0);
  Unsized.blockLayout = Std430;
  EXPECT_EQ(Unsized.getArrayStride(), 4u);

  SymbolType Matrix(41, EvpqHigh, false, EvqUniform, 0); // four columns, two rows
  EXPECT_EQ(Matrix.getMatrixElementOffset(3, 1), 28u);
  EXPECT_TRUE(zgpu::runProtected([&] { Matrix.getMatrixElementOffset(1, 3); }).has_value());
}

TEST_F(Pool, SymbolsKeepTheirLists) {
  SymbolManager Manager;
  Symbol *S = Manager.createSymbol(SymbolType(3, EvpqHigh, true, EvqUniform, 2), 7);
  EXPECT_EQ(S->flags, SymbolFlag::isArray);
  EXPECT_FALSE(S->hasLowLocation());
  S->setLocation(2, -1);
  EXPECT_EQ(S->component, 0);
  EXPECT_TRUE(S->hasLowLocation() && S->has(SymbolFlag::hasLocationQualifier));
  S->setLocation(65536, 0);
  EXPECT_EQ(S->location, 65534) << "no limit is so high";

  Manager.addUnknownSymbol(S);
  EXPECT_EQ(Manager.getSymbolList(19).front(), S);
  EXPECT_TRUE(zgpu::runProtected([&] { Manager.getSymbolList(20); }).has_value());
}

TEST_F(Pool, TypesOfSpirv) {
  TypeManager Types;
  auto Add = [&](uint32_t Id, SPVTypeKind Kind, uint32_t Data1 = 0, uint32_t Data2 = 0,
                 uint32_t Flags = 0, std::vector<uint32_t> Operands = {}) {
    auto Record = std::make_unique<SPVTypeRecord>();
    Record->kind = Kind;
    Record->data1 = Data1;
    Record->data2 = Data2;
    Record->typeFlags = Flags;
    Record->operands = std::move(Operands);
    return Types.addTypeRecord(Id, std::move(Record));
  };
  enum : uint32_t { F32 = 1, U32, I32, U64, U16, Vec4, Mat3x4, Mats, Samplers, Image, Struct, Last };
  Add(F32, SPVTypeKind::Float, 32);
  Add(U32, SPVTypeKind::Int, 32, 0);
  Add(I32, SPVTypeKind::Int, 32, 1);
  Add(U64, SPVTypeKind::Int, 64, 0, TypeFlag::Bits64);
  Add(U16, SPVTypeKind::Int, 16, 0, TypeFlag::Bits16);
  Add(Vec4, SPVTypeKind::Vector, F32, 4);
  Add(Mat3x4, SPVTypeKind::Matrix, Vec4, 3);
  Add(Mats, SPVTypeKind::Array, Mat3x4, 4);
  EXPECT_EQ(Types.getSymbolDimension(Vec4), 3u);
  EXPECT_EQ(Types.getSymbolDimension(Mat3x4), 40u);
  EXPECT_EQ(Types.getComponentCount(Mats), 12u);
  EXPECT_EQ(Types.getLeafElementCount(Mats), 4u);

  SymbolType Symbol = makeSymbolTypeFromTypeId(Types, Mats, EvqUniform, 2, 0, {5});
  EXPECT_EQ(Symbol.dimension, 40u);
  EXPECT_EQ(Symbol.basicType, unsigned(BasicType::Float));
  ASSERT_TRUE(Symbol.arrayDimensions);
  EXPECT_EQ(std::vector<uint32_t>(Symbol.arrayDimensions->begin(), Symbol.arrayDimensions->end()),
            (std::vector<uint32_t>{5, 4}));

  Add(Last, SPVTypeKind::Sampler);
  Add(Last + 1, SPVTypeKind::Array, Last, 2);
  EXPECT_TRUE(Types.isSamplerArray(Add(Samplers, SPVTypeKind::Array, Last + 1, 2)));
  EXPECT_EQ(Types.getSymbolDimension(Samplers), 105u);

  uint32_t Flags = 0;
  Add(Struct, SPVTypeKind::Array, U16, 2);
  Types.getTypeFlags(Struct, Flags);
  EXPECT_EQ(Flags, TypeFlag::Bits16 | TypeFlag::Unsigned);

  struct {
    uint32_t Element, Dim, Depth, Arrayed, MS, Sampled, Code;
  } Images[] = {{U64, 1, 0, 1, 0, 2, 208}, {U32, 1, 0, 1, 0, 2, 186}, {U32, 4, 1, 0, 0, 1, 90},
                {F32, 1, 1, 1, 0, 1, 80},  {I32, 1, 0, 0, 1, 1, 95},  {F32, 6, 0, 0, 0, 2, 65},
                {F32, 3, 0, 1, 0, 2, 170}, {I32, 5, 0, 0, 0, 1, 92}};
  for (const auto &I : Images) {
    Add(Image, SPVTypeKind::Image, I.Element, 6, 0, {I.Dim, I.Depth, I.Arrayed, I.MS, I.Sampled, 0});
    EXPECT_EQ(Types.getSymbolDimension(Image), I.Code);
  }
  Add(Image, SPVTypeKind::Image, F32, 6, 0, {6, 0, 0, 0, 1, 0});
  EXPECT_NE(zgpu::runProtected([&] { Types.getSymbolDimension(Image); })
                .value_or("")
                .find("subpass is expected to be used without sampler"),
            std::string::npos);

  // Each structure holds the one before it twice.
  for (uint32_t Id = 100; Id < 160; ++Id) {
    uint32_t Inner = Id == 100 ? uint32_t(F32) : Id - 1;
    Add(Id, SPVTypeKind::Struct, 2)->members = {{Inner}, {Inner}};
  }
  EXPECT_EQ(Types.getComponentCount(102), 8u);
  EXPECT_EQ(Types.getComponentCount(159), ~0u);
}

TEST(NameTables, PrintCodes) {
  EXPECT_STREQ(getQualifierName(5), "varying");
  EXPECT_STREQ(getQualifierName(100), "unknown qualifier");
  EXPECT_STREQ(getQualifierName(199), "unknown qualifier");
  EXPECT_STREQ(getBasicTypeName(101), "image2DMSArray");
  EXPECT_STREQ(getBasicTypeName(126), "unknown type");
  EXPECT_STREQ(getWarningText(-1), "Unknown Warning");
}

} // namespace
