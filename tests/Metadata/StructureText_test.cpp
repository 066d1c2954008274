//===- StructureText_test.cpp - Prints and comparisons of structures ------===//

#include "Metadata/Dump/StructureText.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Records/Fields.h"
#include "Metadata/Records/StructureTrees.h"
#include "llvm/ADT/StringExtras.h"
#include "gtest/gtest.h"
#include <set>

using namespace llvm;
using namespace zcc;

namespace {

/// A block as the compiler makes them: a structure, and behind it all that it leads to.
struct Block {
  // The vector has its full 65536 bytes from the start and doesn't grow, so pointers from add()
  // stay valid while others are added. It is zeroed, so whatever a test leaves out is a null
  // pointer or a count of 0.
  std::vector<char> Bytes = std::vector<char>(1 << 16);
  // The number of bytes in use. get() hands out just these, so memory behind them counts as
  // foreign to the reader.
  size_t End = 0;

  // Sizes are rounded up to 8 to keep the next place aligned: after 13 bytes it starts at 16. The
  // first call gives the outermost structure, since the data begins with it. All sizes together
  // must fit into Bytes.
  char *add(size_t Size) {
    char *Place = &Bytes[End];
    End += alignTo(Size, 8);
    return Place;
  }
  MetadataBuffer get() const { return {Bytes.data(), End}; }
};

// Writes the low bytes of Value, as many as the field has, which relies on little-endian order:
// uint64_t(1) also fills a field of 4 bytes correctly. Neighbours of a bit field are overwritten,
// so the caller must shift and merge.
template <typename T> void put(char *Structure, const FieldRow &Field, T Value) {
  memcpy(Structure + Field.offset, &Value, std::min<size_t>(sizeof Value, Field.size()));
}

// Prints with the registered tree unless Tree gives another, for example one of an older version.
// The result code is checked here, so that callers deal with the text alone.
std::string print(uint32_t Id, MetadataBuffer Data, const DumpRequest &Request = {},
                  const MetadataDescriptor *Tree = nullptr, uint32_t Expected = 0) {
  std::string Text;
  raw_string_ostream OS(Text);
  EXPECT_EQ(printStructure(OS, Request, Tree ? Tree : getStructureTree(Id), Data, 0), Expected);
  return OS.str();
}

/// Byte i of a structure is i + 1. Counts and enumerated fields are 1, and the pointers of the
/// outermost structure lead to one element, an 'A' or such a structure.
void fillExample(Block &Memory, const StructureRow &Structure, char *Data, bool IsOutermost) {
  // Inside the structures that it leads to, pointers become null and counts 0, so the recursion
  // ends even where structures refer to one another.
  for (const FieldRow &Field : Structure.fields) {
    const bool IsCount =
        any_of(Structure.fields, [&](const FieldRow &Other) { return Other.count == &Field; });
    // The test for enumerated fields depends on the order of FieldForm: the forms behind Words are
    // the enumerated ones, except BufferSlot. A new form has to be placed with that in mind.
    if (IsCount || (Field.form > FieldForm::Words && Field.form != FieldForm::BufferSlot))
      put(Data, Field, uint64_t(IsOutermost || !IsCount));
    if (Field.kind == FieldKind::Nested)
      fillExample(Memory, *getStructure(Field.structure), Data + Field.offset, false);
    if (Field.kind != FieldKind::Pointer && Field.kind != FieldKind::Array)
      continue;
    char *Element = nullptr;
    if (IsOutermost) {
      // The additional byte stays 0 and ends a text that consists of one 'A'.
      Element = Memory.add(Field.elementSize + 1);
      // An element of an array is 'A' followed by zeros, so an element of 4 bytes reads as 65 or
      // 0x41. A structure behind a pointer gets the same rising bytes as the outermost one.
      for (size_t I = 0; I != Field.elementSize; ++I)
        Element[I] = Field.kind == FieldKind::Pointer ? I + 1 : I ? 0 : 'A';
      if (Field.kind == FieldKind::Pointer)
        fillExample(Memory, *getStructure(Field.structure), Element, false);
    }
    // This must also happen for null: the rising bytes that were there before would be read as an
    // address.
    put(Data, Field, Element);
  }
}

/// "<N>" for N blanks, where they are many.
std::string squeeze(StringRef Text) {
  std::string Result;
  while (!Text.empty()) {
    // Both searches return npos at the end of the text, and min turns that into the length of what
    // is left. Each turn takes off at least one character, so the loop ends.
    const size_t Blanks = std::min(Text.find_first_not_of(' '), Text.size());
    Result += Blanks < 10 ? std::string(Blanks, ' ') : "<" + utostr(Blanks) + ">";
    Text = Text.drop_front(Blanks);
    const size_t Others = std::min(Text.find(' '), Text.size());
    Result += Text.take_front(Others);
    Text = Text.drop_front(Others);
  }
  return Result;
}

std::string printExample(uint32_t Id) {
  const StructureRow &Structure = *getStructure(Id);
  Block Memory;
  char *Data = Memory.add(Structure.size);
  // The rising bytes go in first, and fillExample then replaces those that need a meaning. The
  // value wraps around in structures of more than 255 bytes.
  for (size_t I = 0; I != Structure.size; ++I)
    Data[I] = I + 1;
  fillExample(Memory, Structure, Data, true);
  return squeeze(print(Id, Memory.get()));
}

TEST(StructureText, PrintsEachField) {
  for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id) {
    const StructureRow *Structure = getStructure(Id);
    if (!Structure)
      continue;
    const std::string Text = printExample(Id);
    std::vector<std::string> Expected, Found;
    // A field of a union is printed only if its choice is the selected one. The example sets
    // enumerated fields to 1, so the fields with choiceValue 1 are expected.
    for (const FieldRow &Field : Structure->fields)
      if (Field.form != FieldForm::Hidden && (!Field.choice || Field.choiceValue == 1))
        Expected.push_back(Field.name);
    SmallVector<StringRef, 64> Lines;
    StringRef(Text).split(Lines, '\n', -1, /*KeepEmpty=*/false);
    EXPECT_TRUE(Lines[0].startswith((Twine("[") + Structure->name + "] (Ver ").str()));
    // A field of the outermost structure has exactly two blanks in front. Deeper lines have more,
    // or a "<" where squeeze() has shortened them.
    for (StringRef Line : drop_begin(Lines))
      if (Line.startswith("  ") && Line[2] != ' ' && Line[2] != '<')
        Found.push_back(Line.trim().split(':').first.str());
    // Both lists keep their order, so fields that are printed in the wrong order fail as well as
    // missing ones.
    EXPECT_EQ(Found, Expected) << Structure->name;
  }
}

/// One field of each form, as it stands in an example. <N> stands for N blanks.
TEST(StructureText, EachFormHasItsText) {
  using namespace metadata;
  // The numbers show where a field was read. The id 67305985 is 0x04030201, bytes 1 to 4, so it
  // lies at offset 0; sourceSlot 202050057 is 0x0c0b0a09 and lies at offset 8. A field that moves
  // changes its text here.
  const struct {
    uint32_t Id;
    const char *Text;
  } Cases[] = {
      {VERSIONED_STRUCTURE_INFO::StructureId, "  id:<78>67305985\n"},
      {VERSIONED_STRUCTURE_INFO::StructureId, "  metadataName:<68>A\n"},
      {ALLOCATION::StructureId, "  metadataHandle:<66>0x807060504030201\n"},
      {BITMASK::StructureId, "  words:<75>unsigned int[1]\n"
                             "    words[0]:<72>0x41\n"},
      {SMALL_BITMASK::StructureId, "  word:<76>0x4030201\n"},
      {PAVONA_SHADER_BINARY::StructureId, "  hwShaderPointer:<65>unsigned char[1]\n"
                                          "    hwShaderPointer[0]:<62>65\n"},
      {PAVONA_SHADER_DEVICE_ALLOCATIONS::StructureId,
       "  deviceAllocations:<63>[PAVONA_DEVICE_ALLOCATION][1]\n"
       "    deviceAllocations[0]:<60>[PAVONA_DEVICE_ALLOCATION] (Ver 1.0)\n"
       "      allocationSize:<66>578437695752307201\n"},
      {PAVONA_REGISTER_USAGE_PER_FIBER::StructureId, "  usesSingleRegisterPool:<58>1\n"},
      {PAVONA_SHADER_CBUFFER_USAGE::StructureId,
       "  constantBufferUsageMask:<57>[SMALL_BITMASK] (Ver 1.0)\n"
       "    word:<76>0x4030201\n"},
      {PAVONA_CBCACHE_ENTRY::StructureId, "  sourceSlot:<70>202050057\n"},
      {PAVONA_GENERIC_SYMBOL::StructureId, "  physicalRegisterPrecision:<55>1 (Half)\n"},
      {PAVONA_GENERIC_SYMBOL::StructureId, "  interplMode:<69>1 (Flat)\n"},
      {PAVONA_GENERIC_SYMBOL::StructureId, "  psInputDeco:<69>1 (pervertex decorated)\n"},
      {IBIS_CLIPCULL_INFO::StructureId, "  regIDs:<74>unsigned int[1]\n"
                                        "    regIDs[0]:<71>65\n"},
      {PAVONA_GS_DESC::StructureId, "  inputPrimitive:<66>1 (Line)\n"},
      {PAVONA_GS_DESC::StructureId, "  outputPrimitive:<65>1 (LineStrip)\n"},
      {PAVONA_DS_DESC::StructureId, "  domainType:<70>1 (Triangle)\n"},
      {PAVONA_DS_DESC::StructureId, "  outPrimType:<69>1 (Line)\n"},
      {PAVONA_DS_DESC::StructureId, "  partitionType:<67>1 (Pow2)\n"},
      {PAVONA_DS_DESC::StructureId, "  orientationType:<65>1 (CW)\n"},
      {PAVONA_PS_GENERATED_INPUTS::StructureId, "  fragCoordSamplePosition:<57>1 (Centroid)\n"},
      {PAVONA_PS_OUTPUTS::StructureId, "  conservativeZMode:<63>1 (GreaterEqual)\n"},
      {PAVONA_CS_DESC::StructureId, "  localSizeDimensionNum:<59>673654309\n"},
      {STRING::StructureId, "  string:<74>char[1] A\n"},
      {SHADER_TYPE::StructureId, "  shaderType:<70>1 (TCS)\n"},
      {PAVONA_RT_DESC::StructureId, "  formats:<73>ZCC_RenderTargetFormat[1]\n"
                                    "    formats[0]:<70>65\n"},
      {PAVONA_INITIAL_TEXTURE_LOAD::StructureId, "  opcode:<74>1 (Sample)\n"},
      {PAVONA_INITIAL_TEXTURE_DATA::StructureId,
       "  initialIJCoordinate:<61>1 (ijNonPerspCenter)\n"},
      {PAVONA_BINDLESS_GROUP_EMULATION_DATA::StructureId, "  resourceType:<68>1 (Sampler)\n"},
      {PAVONA_BINDLESS_MAPPING_DATA::StructureId, "  slotType:<72>1 (Sampler)\n"},
      {PAVONA_OBJ_DATA::StructureId, "  objData:<73>unsigned int[1]\n"},
      {PAVONA_COLOR_SPACE_CONVERSION_INFO::StructureId, "  yuvCSCStandard:<66>1 (ITU_601)\n"},
      {GL_SHADER_DATA::StructureId, "  shaderVersion:<67>1 (GLES3)\n"},
      {GL_SYMBOL_INFOS::StructureId, "  symbolInfoType:<66>1 (NamedConstant)\n"},
      {GL_SYMBOL::StructureId, "  uboLocation:<69>([GL_UBO_LOCATION]*)\n"
                               "<83>[GL_UBO_LOCATION] (Ver 1.0)\n"},
      {GL_IRSHADER::StructureId, "  shaderType:<70>1 (TessellationCntl)\n"},
      {PAVONA_CONST_COLOR_OUTPUT_ENTRY::StructureId, "  constColorValX:<66>4.063216e-34\n"},
      {PAVONA_MS_OUTPUT_DESC::StructureId, "  outputTopology:<66>1 (Line)\n"},
      {PAVONA_SHADER_COLLECTION_SHADER_INFO::StructureId, "  shaderType:<70>1 (HitGroup)\n"},
      {PAVONA_SHADER_COLLECTION_SHADER_INFO::StructureId, "  fixedSubstateID:<65>0x28e\n"},
      {WSTRING::StructureId, "  string:<74>wchar_t[1] L\"A\"\n"},
  };
  // The forms that the cases cover, taken from the field that each text names first. The loops at
  // the end require a case for each form that some structure uses, except Hidden, so a new form
  // can't go untested.
  std::set<FieldForm> Forms;
  for (const auto &[Id, Text] : Cases) {
    const std::string Name = StringRef(Text).trim().split(':').first.str();
    for (const FieldRow &Field : getStructure(Id)->fields)
      if (Field.name == Name)
        Forms.insert(Field.form);
    EXPECT_NE(printExample(Id).find(Text), std::string::npos) << Text << printExample(Id);
  }
  for (uint32_t Id = 0; Id != NumStructureIds; ++Id)
    if (const StructureRow *Structure = getStructure(Id))
      for (const FieldRow &Field : Structure->fields)
        EXPECT_TRUE(Forms.count(Field.form) || Field.form == FieldForm::Hidden) << Field.name;
}

//===----------------------------------------------------------------------===//
// Comparisons
//===----------------------------------------------------------------------===//

std::string compare(uint32_t Id, MetadataBuffer First, MetadataBuffer Second,
                    uint32_t Expected = RESULT_DIFFERS) {
  std::string Text;
  raw_string_ostream OS(Text);
  // The code and the text are separate results: equal structures must give Expected 0 and
  // differing ones RESULT_DIFFERS, which is the default.
  EXPECT_EQ(compareMetadata(OS, Id, First, Second, ""), Expected);
  return OS.str();
}

/// Two structures that differ as a line of a comparison says.
struct Pair {
  Block First, Second;
  // The id of the outermost structure, which is the one that compare() is asked about.
  uint32_t Id = 0;

  // Builds both structures from the expected text. For "[BITMASK].words[1]: 0xff00 != 0x0" each
  // block gets a BITMASK and two words, with a count of 2, and only word 1 differs. Line is a
  // local view that gets shorter as its parts are used.
  explicit Pair(StringRef Line) {
    const StructureRow &Structure = findStructure(Line, Id);
    char *const A = First.add(Structure.size), *const B = Second.add(Structure.size);
    setField(Structure, A, B, Line);
  }

private:
  /// Takes the name in brackets off Line.
  static const StructureRow &findStructure(StringRef &Line, uint32_t &Id) {
    // The opening bracket is dropped and the rest split at "].", so that Line then starts with the
    // name of a field.
    const auto [Name, Rest] = Line.drop_front().split("].");
    Line = Rest;
    // Numbers without a structure are passed over. The search has no other end than a match, so
    // the name in the line must exist.
    for (Id = 0; !getStructure(Id) || Name != getStructure(Id)->name; ++Id)
      ;
    return *getStructure(Id);
  }
  void setField(const StructureRow &Structure, char *A, char *B, StringRef Line) {
    // The name ends at the first character that isn't a letter or digit: "[", ":" or "-". What
    // follows tells how to go on.
    const StringRef Name = Line.take_while([](char C) { return isAlnum(C); });
    const FieldRow &Field =
        *find_if(Structure.fields, [Name](const FieldRow &Field) { return Name == Field.name; });
    Line = Line.drop_front(Name.size());
    // A nested structure lies inside its parent, so no memory is added and the offset is enough.
    if (Field.kind == FieldKind::Nested)
      return setStructure(A + Field.offset, B + Field.offset, Line);
    const bool IsPointer = Field.kind == FieldKind::Pointer || Field.kind == FieldKind::Array;
    // A colon right behind the name of a pointer means that the line compares the pointer or its
    // text, which is left to setValue below. Otherwise the line goes on into what it points to.
    if (IsPointer && !Line.consume_front(": ")) {
      unsigned Index = 0;
      if (Line.consume_front("["))
        Line.consumeInteger(10, Index);
      // Drops "->", which stands for element 0, or the bracket behind an index.
      Line = Line.drop_front(Line.startswith("->") ? 2 : 1);
      // There is room for the elements in front of the named one too. They stay zero in both
      // blocks and therefore cause no lines of their own.
      char *const X = First.add((Index + 1) * Field.elementSize);
      char *const Y = Second.add((Index + 1) * Field.elementSize);
      put(A, Field, X);
      put(B, Field, Y);
      // Both counts are the same and just reach the named element, so the count itself is not a
      // difference.
      if (Field.count) {
        put(A, *Field.count, uint64_t(Index + 1));
        put(B, *Field.count, uint64_t(Index + 1));
      }
      const size_t At = Index * Field.elementSize;
      if (Field.kind == FieldKind::Pointer)
        return setStructure(X + At, Y + At, Line);
      const auto [Left, Right] = Line.drop_front(2).split(" != ");
      const uint64_t Values[] = {parse(Left, Field.form), parse(Right, Field.form)};
      // Copies the low bytes of the parsed number, as many as an element has.
      memcpy(X + At, &Values[0], Field.elementSize);
      memcpy(Y + At, &Values[1], Field.elementSize);
      return;
    }
    Line.consume_front(": ");
    const auto [Left, Right] = Line.split(" != ");
    // Each side goes into its own block, since a pointer must lead into the memory of the
    // structure that holds it.
    setValue(First, A, Field, Left);
    setValue(Second, B, Field, Right);
  }
  void setStructure(char *A, char *B, StringRef Line) {
    // The inner id is thrown away; Id of the pair must go on naming the outermost structure.
    uint32_t Inner;
    const StructureRow &Structure = findStructure(Line, Inner);
    setField(Structure, A, B, Line);
  }
  // Reads a value the way the comparison writes it, and returns its bits. The form decides, since
  // "3" as a character is not the number 3.
  static uint64_t parse(StringRef Text, FieldForm Form) {
    // A zero character is written as a backslash and a 0, two characters that stand for one byte.
    if (Form == FieldForm::Characters || Form == FieldForm::Bytes)
      return Text == "\\0" ? 0 : Text.front();
    if (Form == FieldForm::Float)
      return FloatToBits(std::stof(Text.str()));
    int64_t Value = 0;
    // Only the first word is a number: "2 (CBuffer)" gives 2. Radix 0 accepts both 15 and 0xf, and
    // the signed type is needed for -1.
    EXPECT_FALSE(Text.split(' ').first.getAsInteger(0, Value)) << Text.str();
    return Value;
  }
  static void setValue(Block &Memory, char *Data, const FieldRow &Field, StringRef Text) {
    if (Field.kind == FieldKind::Pointer || Field.kind == FieldKind::Array) {
      // The block is zeroed, so the pointer is null already.
      if (Text == "(null)")
        return;
      // The text is stored with a 0 behind it. For "(non-null)" these words themselves serve as
      // the pointee, with at least as many bytes as an element has.
      char *const Pointee = Memory.add(std::max<size_t>(Field.elementSize, Text.size() + 1));
      memcpy(Pointee, Text.data(), Text.size());
      return put(Data, Field, Pointee);
    }
    uint64_t Word = 0;
    memcpy(&Word, Data + Field.offset, Field.elementSize);
    // The word is read first and the value merged in at its bit position, because put() writes the
    // whole word and would clear other bits in it.
    put(Data, Field, Word | parse(Text, Field.form) << Field.firstBit);
  }
};

TEST(StructureText, NamesWhatDiffers) {
  for (const char *Line :
       {"[BITMASK].words[1]: 0xff00 != 0x0",
        "[IBIS_CLIPCULL_INFO].compMasks[1]: 3 != 15",
        "[PAVONA_BINDLESS_DATA].bindlessTypes[0][PAVONA_BINDLESS_MAPPING_DATA].emulatedGroups[1]["
        "PAVONA_BINDLESS_GROUP_EMULATION_DATA].mappings[0][PAVONA_BINDLESS_EMULATION_MAPPING_RANGE]"
        ".hwSlot: 3 != 4",
        "[PAVONA_BINDLESS_MAPPING_DATA].shaderStageMask[SMALL_BITMASK].word: 0x1 != 0x3",
        "[PAVONA_CBCACHE].constantBufferCacheEntries[2][PAVONA_CBCACHE_ENTRY].sourceSlot: 0 != 1",
        "[PAVONA_CONST_COLOR_OUTPUT_ENTRY].constColorValX: 1.000000e+00 != 5.000000e-01",
        "[PAVONA_DESCRIPTOR_GROUP].readwriteMask: -1 != 3",
        "[PAVONA_DESCRIPTOR_GROUP].slotType: 2 (CBuffer) != 3 (UAV)",
        "[PAVONA_HW_SPECIFIC].MALUMemSizeInDWord: 0 != 4096",
        "[PAVONA_INFO_LOG].logString[STRING].string[7]: e != a",
        "[PAVONA_MS_VSPASSTHRU_LIST].primitiveAttrs->[PAVONA_MS_VPCPASSTHRU].startVaryID4PA: 12 != "
        "16",
        "[PAVONA_MS_VSPASSTHRU_LIST].primitiveAttrs: (non-null) != (null)",
        "[PAVONA_OBJ_DATA].objData[17]: 256 != 0",
        "[PAVONA_RT_DESC].formats[1]: 1 (Float16) != 2 (Int32)",
        "[PAVONA_RT_DESC].numRenderTargets: 2 != 3",
        "[PAVONA_SHADER_COLLECTION_SHADER_INFO].fixedSubstateID: 0x5 != 0xa",
        "[PAVONA_SHADER_COLLECTION_SHADER_INFO].profilerStats: (null) != (non-null)",
        "[PAVONA_SHADER_COLLECTION_SHADER_LIST].symbolTable->[PAVONA_COLLECTION_SYMBOL_TABLE]."
        "numEntries: 3 != 4",
        "[PAVONA_SHADER_PROFILE_INFO].variableLatencyHWInstrProfileInfos[0][PAVONA_VARIABLE_"
        "LATENCY_HW_INSTR_PROFILE_INFO].profileCounterInfos[1][PAVONA_PROFILE_COUNTER_INFO]."
        "counterElementIndexWithinProfileSegment: 5 != 6",
        "[PAVONA_STEREO_RENDERING_INFO].numPositionOutputs: 1 != 2",
        "[PAVONA_STEREO_RENDERING_INFO].perViewStride: 4 != 8",
        "[PAVONA_STEREO_RENDERING_INFO].positionSymbols[0][PAVONA_GENERIC_SYMBOL]."
        "virtualRegisterIndex: 0 != 1",
        "[PAVONA_VSDSGS_OUTPUTS].multiviewRTAI[1][PAVONA_STEREO_RENDERING_PRE_RAS_BUILTIN_INFO]."
        "regID: 5 != 6",
        "[SHADER_TYPE].shaderType: 0 (VS) != 4 (FS)",
        "[VERSIONED_STRUCTURE_INFO].metadataName: (null) != PAVONA_SHADER_BINARY",
        "[VERSIONED_STRUCTURE_INFO].minorVer: 3 != 4",
        "[WSTRING].string[0]: 65 != 97",
        "[PAVONA_SHADER_BINARY].hwShaderPointer[3]: \\0 != A",
        "[PAVONA_CBCACHE_ENTRY].sourceSlot: 14 != 15"}) {
    // Each line is input and expected output at once: the pair is built from it, and the
    // comparison has to give back exactly the same text. A structure compared with itself must
    // give nothing.
    const Pair Two(Line);
    EXPECT_EQ(compare(Two.Id, Two.First.get(), Two.Second.get()), std::string(Line) + "\n");
    EXPECT_EQ(compare(Two.Id, Two.First.get(), Two.First.get(), 0), "");
  }
}

TEST(StructureText, OneFieldOneLine) {
  for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id) {
    const StructureRow *Structure = getStructure(Id);
    if (!Structure || Id == metadata::SHADER_STATS::StructureId)
      continue;
    for (const FieldRow &Field : Structure->fields) {
      if (Field.kind != FieldKind::Value && Field.kind != FieldKind::Bits)
        continue;
      Block A, B;
      A.add(Structure->size);
      // The second structure differs in the lowest bit of one field; the rest is zero in both.
      // More than one line would mean that a field is reported for the bits of another.
      put(B.add(Structure->size), Field, uint64_t(1) << Field.firstBit);
      // Handles and hidden fields may differ without making the structures different, so the
      // result is then 0 and the text empty.
      const bool IsCompared = Field.form != FieldForm::Handle && Field.form != FieldForm::Hidden;
      const std::string Text = compare(Id, A.get(), B.get(), IsCompared ? RESULT_DIFFERS : 0);
      EXPECT_EQ(StringRef(Text).count('\n'), size_t(IsCompared)) << Text;
      EXPECT_EQ(StringRef(Text).contains((Twine("].") + Field.name + ": ").str()), IsCompared);
    }
  }
  // All that lies in a union is compared, whatever counts.
  const Pair Two("[GL_SYMBOL_INFOS].uboInfo[GL_SYMBOL_INFO_UBO].UBOSlot: 0 != 1");
  // The pair sets one value, yet seven lines come out, because fields of other members of the
  // union lie over the same bytes.
  EXPECT_EQ(StringRef(compare(Two.Id, Two.First.get(), Two.Second.get())).count('\n'), 7u);
}

//===----------------------------------------------------------------------===//
// Versions and damage
//===----------------------------------------------------------------------===//

TEST(StructureText, ShowsWhatAVersionHas) {
  using namespace metadata;
  const struct {
    // The version to print as, and the number of fields it has. PAVONA_SHADER_BEHAVIOR grows from
    // 5 fields in 1.0 to 9 in 1.3 and 44 in 1.21; for major version 2 nothing but the title is
    // expected.
    uint32_t Id, Major, Minor, NumFields;
  } Cases[] = {{PAVONA_SHADER_BEHAVIOR::StructureId, 1, 0, 5},
               {PAVONA_SHADER_BEHAVIOR::StructureId, 1, 3, 9},
               {PAVONA_SHADER_BEHAVIOR::StructureId, 1, 21, 44},
               {PAVONA_SHADER_BEHAVIOR::StructureId, 2, 0, 0},
               {PAVONA_CS_DESC::StructureId, 1, 2, 12},
               {PAVONA_HW_SPECIFIC::StructureId, 1, 4, 7},
               {PAVONA_INPUT_TARGET_DATA::StructureId, 1, 0, 4},
               {PAVONA_INPUT_TARGET_DATA::StructureId, 2, 0, 4},
               {PAVONA_INPUT_TARGET_DATA::StructureId, 2, 1, 5},
               {PAVONA_NAMED_SHADER_HANDLESV2::StructureId, 1, 0, 0}};
  for (const auto &Case : Cases) {
    // The descriptor is a copy, so that changing its version leaves the registered tree as it is.
    // The empty element behind it ends the tree.
    MetadataDescriptor Head = *getStructureTree(Case.Id);
    Head.m_MajorVersion = Case.Major;
    Head.m_MinorVersion = Case.Minor;
    const MetadataDescriptor Tree[] = {Head, {}};
    Block Memory;
    Memory.add(Head.m_ElementSize);
    // The memory is zero, so no array or pointer adds lines: there is one for each field and one
    // for the title.
    EXPECT_EQ(StringRef(print(Case.Id, Memory.get(), {}, Tree)).count('\n'), Case.NumFields + 1);
  }

  // The count came later than its array. An older structure ends in front of it.
  MetadataDescriptor Older[] = {*getStructureTree(PAVONA_STEREO_RENDERING_INFO::StructureId), {}};
  Older->m_MinorVersion = 0;
  Older->m_ElementSize = 16;
  Block Memory;
  // The block is larger than the 16 bytes of the old structure and filled with ones, so a count
  // read from behind its end would not be 0. The expected [0] shows that it isn't read.
  memset(Memory.add(24), 1, 24);
  EXPECT_TRUE(StringRef(print(Older->m_StructureId, Memory.get(), {}, Older))
                  .contains("[PAVONA_GENERIC_SYMBOL][0]\n"));
}

TEST(StructureText, ReadsOnlyItsMemory) {
  using namespace metadata;
  constexpr uint32_t Unreadable = MetadataResult::NoData;
  // This memory can be read by the process but lies outside the block. Reading it would not crash,
  // so the tests look for its absence from the text and for the result code.
  char Elsewhere[64] = "elsewhere";
  const auto printWith = [&](auto Structure, uint32_t Expected) {
    Block Memory;
    memcpy(Memory.add(sizeof Structure), &Structure, sizeof Structure);
    Memory.add(64);
    // Comparing the block with itself must also give Expected: unreadable data is reported even
    // where both sides are the same.
    EXPECT_EQ(compare(Structure.StructureId, Memory.get(), Memory.get(), Expected), "");
    return print(Structure.StructureId, Memory.get(), {}, nullptr, Expected);
  };
  const auto *Words = reinterpret_cast<const uint32_t *>(Elsewhere);
  const auto *Bytes = reinterpret_cast<const uint8_t *>(Elsewhere);
  const auto *Symbols = reinterpret_cast<const GL_SYMBOL *>(Elsewhere);
  // 2^62 words of 4 bytes are 2^64 bytes, which wraps around to 0 in 64 bits. A check of the size
  // after multiplying would let this pass. The count is still printed as it stands.
  EXPECT_TRUE(StringRef(printWith(BITMASK{1ull << 62, Words}, Unreadable))
                  .endswith("[4611686018427387904]\n"));
  EXPECT_TRUE(StringRef(printWith(STRING{9, Bytes}, Unreadable)).endswith("char[9] \n"));
  EXPECT_TRUE(StringRef(printWith(WSTRING{2, Words}, Unreadable)).endswith("L\"\"\n"));
  EXPECT_TRUE(StringRef(printWith(PAVONA_OBJ_DATA{5, Words}, Unreadable)).endswith("0x\n"));
  EXPECT_TRUE(StringRef(printWith(GL_SYMBOLLIST{1, Symbols}, Unreadable)).endswith("[1]\n"));
  // Without an address there is nothing to read.
  EXPECT_TRUE(StringRef(printWith(STRING{9, nullptr}, 0)).endswith("char[9] \n"));
  // A structure that ends early.
  Block Memory;
  // Only 8 bytes are there, less than the structure needs. The comparison reports that, while the
  // print succeeds with the title and the one field that fits.
  Memory.add(8);
  EXPECT_EQ(compare(ALLOCATION::StructureId, Memory.get(), Memory.get(), Unreadable), "");
  EXPECT_EQ(StringRef(print(ALLOCATION::StructureId, Memory.get())).count('\n'), 2u);
}

//===----------------------------------------------------------------------===//
// Forms of their own
//===----------------------------------------------------------------------===//

/// What stands behind the label of a structure's array.
template <typename T, typename Element>
std::string printElements(std::vector<Element> Elements, const DumpRequest &Request = {}) {
  // Takes the first array field of T, which must have a count, as that is set below.
  const FieldRow &Field = *find_if(getStructure(T::StructureId)->fields,
                                   [](const FieldRow &F) { return F.kind == FieldKind::Array; });
  Block Memory;
  char *const Data = Memory.add(sizeof(T));
  char *const Copy = Memory.add(Elements.size() * sizeof(Element));
  std::copy(Elements.begin(), Elements.end(), reinterpret_cast<Element *>(Copy));
  put(Data, Field, Copy);
  put(Data, *Field.count, uint64_t(Elements.size()));
  const std::string Text = squeeze(print(T::StructureId, Memory.get(), Request));
  // Cuts off the title and the fields in front of the array, so that the expected texts begin with
  // its label.
  return Text.substr(Text.find(Field.name));
}

TEST(StructureText, Arrays) {
  using namespace metadata;
  using Characters = std::vector<uint32_t>;
  // Words are printed as eight hex digits each, four to a line, so the fifth starts a second line.
  // An empty array still gets its "0x".
  EXPECT_EQ(printElements<PAVONA_OBJ_DATA>(Characters{1, 255, 3, 4, 5}),
            "objData:<73>unsigned int[5]\n<83>0x00000001000000ff0000000300000004\n<85>00000005\n");
  EXPECT_EQ(printElements<PAVONA_OBJ_DATA>(Characters()), "objData:<73>unsigned int[0]\n<83>0x\n");
  // The text goes out with a 0 behind it, so it has none.
  EXPECT_EQ(printElements<STRING>(std::vector<char>{'a', '\0', 'b'}), "string:<74>char[3] ab\n");
  // A byte order mark at the start is taken off, and 0x1F600 becomes four bytes of UTF-8.
  EXPECT_EQ(printElements<WSTRING>(Characters{0xFEFF, 'a', 0x1F600}),
            "string:<74>wchar_t[3] L\"a\xF0\x9F\x98\x80\"\n");
  // 0xFFFE0000 is the mark 0xFEFF with its bytes reversed, so the words behind it are reversed
  // too: 'a' << 24 is read as 'a'.
  EXPECT_EQ(printElements<WSTRING>(Characters{0xFFFE0000, 'a' << 24}),
            "string:<74>wchar_t[2] L\"a\"\n");
  // 0xD800 is half of a surrogate pair and no character by itself, so the conversion fails and a
  // message stands in its place.
  EXPECT_EQ(printElements<WSTRING>(Characters{0xD800}),
            "string:<74>wchar_t[1] L\"*** Unable to convert wchar_t string to UTF8 ***\"\n");
  // Eleven elements reach an index of two digits. The blanks stay at 72, so from words[10] on the
  // values stand one column further right.
  const std::string Eleven = printElements<BITMASK>(Characters(11));
  EXPECT_TRUE(StringRef(Eleven).contains("words[9]:<72>0x0\n"));
  EXPECT_TRUE(StringRef(Eleven).contains("words[10]:<72>0x0\n"));
}

TEST(StructureText, FollowsTheRequest) {
  using namespace metadata;
  DumpRequest Comparable, Graphics;
  Comparable.comparableOutput = 1;
  Graphics.glRecords = true;
  Block Memory;
  Memory.add(sizeof(PAVONA_NAMED_SHADER_HANDLES));
  const std::string Text =
      print(PAVONA_NAMED_SHADER_HANDLES::StructureId, Memory.get(), Comparable);
  // The sizes of the three allocations are printed, but not their handles, which a comparison also
  // passes over.
  EXPECT_EQ(StringRef(Text).count("allocationSize:"), 3u);
  EXPECT_FALSE(StringRef(Text).contains("allocationHandle:"));

  // With comparable output the statistics are reduced to their title.
  EXPECT_EQ(print(SHADER_STATS::StructureId, Memory.get(), Comparable),
            "[SHADER_STATS] (Ver 1.0)\n");

  // The third word is sourceSlot. The number 15 gets its name only if the request has glRecords
  // set, and stays a plain number otherwise.
  const PAVONA_CBCACHE_ENTRY Entry = {1, 0, 15, 0};
  memcpy(Memory.Bytes.data(), &Entry, sizeof Entry);
  EXPECT_TRUE(StringRef(print(Entry.StructureId, Memory.get(), Graphics))
                  .contains(" 15 (ZRODEZA_DEFAULT_UBO_INDEX)\n"));
  EXPECT_TRUE(StringRef(print(Entry.StructureId, Memory.get())).contains(" 15\n"));
}

} // namespace
