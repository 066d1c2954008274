// Requests as text: how options and structures are written, and that they come back as they were.
// --gtest_random_seed=N takes other requests.

#include "DriverLayout.h"
#include "Request/Capture/OptionLog.h"
#include "Request/Capture/StructureReader.h"
#include "Request/Capture/StructureWriter.h"
#include "Request/Options/OptionDocument.h"
#include "Request/Options/OptionTable.h"
#include "Request/StructuredOptions.h"
#include "Request/TagList.h"
#include "gtest/gtest.h"
#include <random>

using namespace llvm;
using namespace zcc;
using namespace StructureKind;

namespace {

// Checks the text form of requests in both directions. The first tests write structures and
// options and compare them with exact strings. The others make random requests from a seed, log
// them through a Driver that collects its output, and read the log into a second CompileData,
// whose description must equal that of the first; damaged logs must merely be survived. This
// layout gives the sizes and offsets of the driver's structures to all of them, and nothing
// changes it.
const DriverLayout Layout;

/// A driver that prints its log.
struct Driver {
  Driver() {
    // The context keeps the address of the member Text, so a Driver must stay where it was built:
    // a copy would print into the string of the first one.
    Context.CallbackHandle = reinterpret_cast<uint64_t>(&Text);
    // The callback captures nothing and finds the string through its handle. Its parameter Text
    // hides the member of the same name.
    Context.DebugStringCallback = [](uint64_t Handle, const char *Text) {
      *reinterpret_cast<std::string *>(Handle) += Text;
    };
    constexpr uint32_t PrintText = 4;
    Context.instrumentation.actions[3] = PrintText;
    // 8 is 1 << 3 and goes with the action at index 3; log() passes the same 8.
    Context.instrumentation.categories = 8;
    Context.structureBindings = std::make_unique<InputStructureBindings>();
    EXPECT_EQ(Context.structureBindings->bind(Layout.getList()), 0u);
  }
  // A single OptionTag converts to a list of one. The text is cleared first and moved out at the
  // end, so the result holds nothing from earlier calls, and messages of later calls start from an
  // empty string. Whoever wants earlier messages has to take them before calling this.
  std::string log(ArrayRef<OptionTag> Entries) {
    const TagList List = {Entries.data(), uint32_t(Entries.size()), 4};
    Instrumentation Log(Context);
    Text.clear();
    logCompilerOptions(Log, 8, Context, &List);
    return std::exchange(Text, {});
  }

  // Declared before the context and so destroyed after it, which keeps the handle valid as long as
  // the context exists.
  std::string Text;
  ZGPUCompiler::Context Context;
};

// The entry holds just the address as a number. The value has to outlive each use of the entry,
// and nothing here frees it.
template <typename T> OptionTag makeEntry(uint32_t Tag, const T *Value) {
  return {Tag, 0, reinterpret_cast<uint64_t>(Value)};
}

// "A" is the name given to the outermost element and the blank is its indentation, which is why
// the expected lines begin with " <A". A bind group element comes out under a name of its own
// instead.
std::string write(uint32_t Kind, DriverArray &Structure) {
  InputStructureBindings Bindings;
  Bindings.bind(Layout.getList());
  std::string Text;
  raw_string_ostream OS(Text);
  writeStructure(OS, Bindings, Kind, Structure.data(), "A", " ");
  return OS.str();
}

//===----------------------------------------------------------------------===//
// Texts
//===----------------------------------------------------------------------===//

TEST(Capture, Structures) {
  DriverArray Buffer(Layout, HARDWARE_BUFFER_DESC);
  // Offset 1000000 is written in hexadecimal as 0xf4240, and -1 keeps its sign. Field 3 is set to
  // all ones and has no attribute in the expected text, while the size, which isn't set, is
  // written as 0.
  Buffer.set(0, 1).set(1, 10).set(3, ~0u).set(5, 1000000).set(8, -1);
  EXPECT_EQ(write(HARDWARE_BUFFER_DESC, Buffer),
            " <A bufferType=\"RootTable:1\" bufferLocation=\"ConstantBuffer:10\" "
            "bufferOffset=\"0xf4240\" bufferSize=\"0\" shaderVisibility=\"-1\"/>\n");

  DriverArray Element(Layout, BIND_GROUP_ELEMENT), Transform(Layout, COLOR_SPACE_TRANSFORM);
  // A flag is written as 0 or 1, so the byte 3 becomes subsampled="1". The nested structure turns
  // the element from a closed tag into a pair of tags.
  Element.set(2, 3).set(3, 1).set(5, 12).set(11, uint8_t(3)).set(14, Transform.data());
  EXPECT_EQ(write(BIND_GROUP_ELEMENT, Element),
            " <bindlessElement shaderStageMask=\"0\" elementType=\"Vertex:3\" slotType=\"12\" "
            "descriptorSetOffset=\"0\" hwSlot=\"0\" subsampled=\"1\">\n"
            "   <colorSpaceTransform model=\"0\" encoding=\"0\" bitdepth=\"0\"/>\n"
            " </bindlessElement>\n");

  // States are written as far as they differ from the usual ones.
  DriverArray Blend(Layout, ZCC_METADATA_PASSTHROUGH_SUBOBJECT_RENDER_TARGET_BLEND_DESC);
  // All ten fields get a value, yet a single attribute is expected.
  Blend.set(0, uint8_t(3)).set(1, uint8_t(3)).set(2, 2).set(3, 1).set(4, 1).set(5, 2).set(6, 1);
  Blend.set(7, 1).set(8, 4).set(9, 15);
  EXPECT_EQ(write(ZCC_METADATA_PASSTHROUGH_SUBOBJECT_RENDER_TARGET_BLEND_DESC, Blend),
            " <A logicOpEnable=\"1\"/>\n");

  // Names are made of 32-bit characters and end with a zero; the text has them in UTF-8, so 0xE4
  // takes two bytes there.
  static constexpr uint32_t Words[] = {7, 8}, Name[] = {'a', 0xE4, 0};
  DriverArray Program(Layout, STATEOBJECT_GENERIC_PROGRAM_DESC);
  DriverArray StreamOut(Layout, SUBOBJECT_STREAM_OUT_DESC);
  DriverArray Formats(Layout, ZCC_METADATA_PASSTHROUGH_SUBOBJECT_RT_FORMATS_DESC);
  // Field 3 says how many words field 2 points to; with 2 the text has "7,8,". The formats below
  // are written as a whole array, "28,0,0,", although the number of render targets is 1.
  StreamOut.set(2, &Words).set(3, 2);
  Formats.set(0, 28).set(1, 1);
  Program.set(0, &Name).set(10, StreamOut.data()).set(15, Formats.data());
  EXPECT_EQ(write(STATEOBJECT_GENERIC_PROGRAM_DESC, Program),
            " <A programName=\"a\u00e4\">\n"
            "   <StreamOut numStrides=\"2\">\n"
            "     <pBufferStrides>\n       7,8,\n     </pBufferStrides>\n"
            "   </StreamOut>\n"
            "   <RTFormatArray formats=\"28,0,0,\" numRenderTargets=\"1\"/>\n"
            " </A>\n");
}

/// Behind a list that the driver doesn't have, a signature has no others.
TEST(Capture, MissingLayouts) {
  DriverArray Signature(Layout, RESOURCE_SIGNATURE),
      Constants(Layout, RESOURCE_SIGNATURE_INLINE_CONSTANTS);
  // Fields 1 and 3 are the counts that appear in the text, 7 and 9 the lists. Both lists point to
  // the same memory, which will do because neither may be written: the layout of the first is
  // missing, and the second comes behind it.
  Signature.set(1, 1).set(3, 1).set(7, Constants.data()).set(9, Constants.data());
  InputStructureBindings Bindings;
  // A copy is thinned out, because the other tests share the complete list.
  std::vector<InputStructureLayout> Known(Layout.getList()->layouts,
                                          Layout.getList()->layouts + Layout.getList()->count);
  erase_if(Known, [](auto &L) { return L.kind == RESOURCE_SIGNATURE_INLINE_CONSTANTS; });
  const InputStructureLayoutList List = {uint32_t(Known.size()), 0, Known.data()};
  EXPECT_EQ(Bindings.bind(&List), 0u);
  std::string Text;
  raw_string_ostream OS(Text);
  writeStructure(OS, Bindings, RESOURCE_SIGNATURE, Signature.data(), "A");
  EXPECT_EQ(OS.str(), "<A numRootConstants=\"1\" numRootCBVs=\"1\">\n</A>\n");
}

TEST(Capture, OptionLines) {
  static constexpr uint32_t Words[] = {1, 2};
  // Sizes are in bytes, so 8 gives the two words "1,2,". A null pointer counts as empty whatever
  // size comes with it, and is written with size 0.
  const CSizedBuf Buffer = {Words, 8}, Null = {nullptr, 8};
  const BufferRef Reference = {16, 256};
  const ConstLimits Limits = {};
  const InstrumentationSetting Masks = {255, 1};
  static constexpr const char *Arguments[] = {"-a", "-b"};
  const OptionTexts Texts = {2, 0, Arguments};
  const OptionTag Inner = {CompileOption::OptLevel, 0, 2};
  // The last number is the stage: 4 is written as FragmentShader, and 12 has no name but is still
  // written with its options.
  const TagList StageList = {&Inner, 1, 4}, Unknown = {&Inner, 1, 12};
  const StructuredOptionRef NoKind = {14, Words, 0};
  // The width of an option decides what is taken from the 64-bit value. EnablePreamble looks at
  // the low byte, so 0x100 is false. OptLevel writes one word, NamedOutObjectFile the low and the
  // high word, "5,0,".
  const struct {
    // Unknown tags are written with both words of the value, and the tag as a signed number:
    // 0x80000000 becomes -2147483648.
    OptionTag Entry;
    // In the entry point's name the brace of "{tab}" becomes "{brace}", or else it would be read
    // back as a tab. The last brace has nothing behind it and stays as it is.
    const char *Text;
  } Cases[] = {
      {{CompileOption::EnablePreamble, 0, 0x100}, "EnablePreamble=false\n"},
      {{CompileOption::OptLevel, 0, 5}, "OptLevel=5,\n"},
      {{CompileOption::NamedOutObjectFile, 0, 5}, "NamedOutObjectFile=5,0,\n"},
      {{CompileOption::ShaderCRC, 0, 0}, "ShaderCRC=0x0\n"},
      {{CompileOption::BGESize, 0, 255}, "BGESize=:0xff\n"},
      {{CompileOption::PSAALineWidth, 0, 0x3f800000}, "PSAALineWidth=1.000000e+00:0x3f800000\n"},
      {{CompileOption::ASICFamily, 0, 4}, "ASICFamily=ASICFamilyUnknown:4\n"},
      {{CompileOption::ClientID, 0, 3}, "ClientID=ZGLCLink:3\n"},
      {makeEntry(CompileOption::EntryPointName, "a b\n{tab}{"),
       "EntryPointName=a{space}b{newline}{brace}tab}{\n"},
      {{CompileOption::EntryPointName, 0, 0}, "EntryPointName=NULL\n"},
      {makeEntry(CompileOption::BGEData, &Buffer), "BGEData=Size:0x8,1,2,\n"},
      {makeEntry(CompileOption::BGEData, &Null), "BGEData=Size:0x0,0\n"},
      {{CompileOption::BGEData, 0, 0}, ""},
      {makeEntry(CompileOption::TFDataVaryings, &Reference), "TFDataVaryings=Offset:16,Size:256\n"},
      {makeEntry(CompileOption::AvailableGprLimits, &Limits),
       "AvailableGprLimits=VS:0x0,HS:0x0,DS:0x0,GS:0x0,PS:0x0,CS:0x0\n"},
      {makeEntry(CompileOption::SetInstrumentation, &Masks),
       "SetInstrumentation=ProfileMask:0xff,OutputMask:0x1\n"},
      {makeEntry(CompileOption::LLVMOptionStrings, &Texts), "-a\n-b\n"},
      {makeEntry(CompileOption::CompilerStageOptionList, &StageList),
       "<CompilerStageOptionList stage=FragmentShader:4>\nOptLevel=2,\n"
       "</CompilerStageOptionList>\n"},
      {makeEntry(CompileOption::CompilerStageOptionList, &Unknown),
       "<CompilerStageOptionList stage=ShaderStageUnknown:12>\nOptLevel=2,\n"
       "</CompilerStageOptionList>\n"},
      {{CompileOption::BGESRef, 0, 7}, ""},
      {{4000, 0, 7}, "unknown_compiler_input_4000=7,0,\n"},
      {{0x80000000, 0, 7}, "unknown_compiler_input_-2147483648=7,0,\n"},
      {makeEntry(CompileOption::GlobalRootSignature, &NoKind),
       "<!-- Unknown structured pointer \"GlobalRootSignature\" -->\n"},
  };
  Driver D;
  for (const auto &Case : Cases)
    EXPECT_EQ(D.log(Case.Entry), Case.Text);
  // A comparable log leaves out NamedOutObjectFile, which has to remain the third case for this
  // check.
  D.Context.EnableComparableLog = true;
  EXPECT_EQ(D.log(Cases[2].Entry), "");
  // From here on this driver can't write structures, so checks that need them belong above.
  D.Context.structureBindings.reset();
  EXPECT_EQ(D.log({{CompileOption::BindGroupElements, 0, 0}}),
            "<!-- Loader is not initialized. Unable to dump structure -->\n");
  // A list in itself is refused, and logged.
  TagList Endless;
  // Each of the two holds the address of the other, so the list exists first and is filled once
  // the entry does.
  const OptionTag Self = makeEntry(CompileOption::OptionList, &Endless);
  Endless = {&Self, 1, 0};
  EXPECT_EQ(D.log(Self), "");
}

TEST(Capture, ContextOptions) {
  static constexpr InputStructureElementType Type = {RESOURCE_SIGNATURE_DESCRIPTOR_RANGE, 0x41};
  // Id, size and offset come first. Id 9 isn't known for the structure and gives UNKNOWN-ELEMENT,
  // and the missing variable name gives "NULL". The last member describes an array of a child
  // structure; the first element has none.
  static constexpr InputStructureElement Elements[] = {{0, 4, 8, 0, "model", nullptr},
                                                       {9, 8, 0, 0, nullptr, &Type}};
  // Kind, size and number of elements. The second layout has no elements and a kind without a
  // name; it is written nevertheless, with an empty body.
  static constexpr InputStructureLayout Layouts[] = {{17, 12, 2, 0, Elements}, {14, 4, 0, 0, {}}};
  const InputStructureLayoutList List = {2, 0, Layouts};
  const OptionTag Entries[] = {{ContextOption::SkipGarbageCollect, 0, 1},
                               {ContextOption::ASICCHIPID, 0, 0x51010000},
                               {1027, 0, 5},
                               makeEntry(ContextOption::InputStructureLayouts, &List)};
  const TagList Options = {Entries, std::size(Entries), 0};
  Driver D;
  // This goes around Driver::log(), which is for compiler options, so the output is read from
  // D.Text directly.
  Instrumentation Log(D.Context);
  logContextOptions(Log, 8, D.Context, &Options);
  EXPECT_EQ(
      D.Text,
      "SkipGarbageCollect=true\nASICCHIPID=0x51010000,\nunknown_context_input_1027=5,0,\n"
      "<InputStructureLayouts count=\"2\">\n"
      "  <InputStructureLayout structureName=\"17\" name=\"COLOR_SPACE_TRANSFORM\" "
      "numElements=\"2\" structureSize=\"12\">\n"
      "    <InputStructureElement elementName=\"0\" size=\"4\" offset=\"8\" varName=\"model\" "
      "type=\"ZGLC_COLORSPACE_MODEL\"/>\n"
      "    <InputStructureElement elementName=\"9\" size=\"8\" offset=\"0\" varName=\"NULL\" "
      "type=\"UNKNOWN-ELEMENT\" isArray=\"true\" arraySizeName=\"1\" structureName=\"1\" "
      "childName=\"RESOURCE_SIGNATURE_DESCRIPTOR_RANGE\"/>\n"
      "  </InputStructureLayout>\n"
      "  <InputStructureLayout structureName=\"14\" name=\"UNKNOWN-STRUCTURE\" "
      "numElements=\"0\" structureSize=\"4\">\n"
      "  </InputStructureLayout>\n"
      "</InputStructureLayouts>\n");
}

//===----------------------------------------------------------------------===//
// Random requests
//===----------------------------------------------------------------------===//

class RandomRequest {
public:
  explicit RandomRequest(uint64_t Seed) : Random(Seed) {}

  // Gives 0 to Bound - 1. Bound must not be 0, so callers that pick from a text or a list have to
  // make sure that it isn't empty.
  uint32_t pick(uint32_t Bound) { return Random() % Bound; }

  /// Small numbers are frequent, and so are all bits.
  uint64_t makeNumber() {
    switch (pick(4)) {
    case 0:
      return pick(5);
    case 1:
      return ~0ull;
    case 2:
      return Random() & 0xFFFFFF;
    default:
      return Random();
    }
  }
  void *makeBytes(uint64_t Size) {
    // The additional word makes the block non-empty even for size 0, so the address is never null.
    // 200 bytes take 26 words, or 208 bytes.
    Memory.emplace_back(Size / 8 + 1);
    for (uint64_t &Word : Memory.back())
      Word = pick(2) ? Random() : pick(99);
    return Memory.back().data();
  }
  const char *makeText(StringRef Letters) {
    auto *Text = static_cast<char *>(makeBytes(12));
    // Between 1 and 11 letters, so that the terminating zero is at index 11 at most and fits into
    // the 12 bytes. An empty text is never made.
    const uint32_t Length = 1 + pick(11);
    for (uint32_t I = 0; I != Length; ++I)
      Text[I] = Letters[pick(Letters.size())];
    Text[Length] = 0;
    return Text;
  }

  char *makeStructures(uint32_t Kind, uint32_t Count) {
    const uint32_t Stride = Layout.getSize(Kind);
    // The block is full of random bytes already. fill() then overwrites the fields that have a
    // description, and whatever lies between them stays random, so that a reader that looks there
    // gives different results.
    auto *First = static_cast<char *>(makeBytes(uint64_t(Stride) * Count));
    for (uint32_t I = 0; I != Count; ++I)
      fill(Kind, First + I * Stride);
    return First;
  }

private:
  void fill(uint32_t Kind, char *Address) {
    // Copies the low bytes of the value, as many as the field is wide: ~0 in a field of one byte
    // becomes 0xFF. The offset is the driver's, from Layout, not that of the compiler's own
    // record.
    auto set = [&](const StructureField &Field, uint64_t Value) {
      std::memcpy(Address + Layout.getOffset(Kind, Field.id), &Value, Field.width);
    };
    const ArrayRef<StructureField> Fields = getBuiltinStructureDescription(Kind).fields;
    // Plain values go first, and this order matters: a count is a plain value too and gets a
    // random number here, which the loop below replaces with the real length of its array. The
    // other way round, readers would run past the end of the arrays.
    for (const StructureField &Field : Fields)
      if (Field.shape == StructureShape::Value)
        set(Field, Field.form == ValueForm::Text       ? pick(3) ? getAddress(makeText(Letters)) : 0
                   : Field.form == ValueForm::Flag     ? pick(2)
                   : Field.form == ValueForm::WideText ? 0
                                                       : makeNumber());
    // An array has as many elements as another field says.
    for (const StructureField &Field : Fields)
      if (Field.shape == StructureShape::CountedArray) {
        // At least a quarter of the arrays are empty. Nested structures are limited to three,
        // since each may have arrays of its own; plain arrays have up to 98 elements.
        const uint32_t Count = pick(4) ? pick(Field.child ? 4 : 99) : 0;
        set(Field, getAddress(Field.child ? makeStructures(Field.child, Count)
                              : Field.form == ValueForm::WideText ? makeWideText(Count)
                                                                  : makeBytes(4 * Count)));
        // An array whose countId matches no field gets no count written.
        for (const StructureField &Length : Fields)
          if (int32_t(Length.id) == Field.countId)
            set(Length, Count);
      } else if (Field.shape == StructureShape::Structure) {
        set(Field, pick(3) ? getAddress(makeStructures(Field.child, 1)) : 0);
      }
  }
  void *makeWideText(uint32_t Count) {
    auto *Text = static_cast<uint32_t *>(makeBytes(4 * Count));
    // These characters take one, two, three and four bytes in UTF-8, and the blank and the slash
    // are ones that a text format may treat specially. There is no terminating zero: the count is
    // the length.
    static constexpr uint32_t Characters[] = {'a', ' ', '/', 0xE4, 0x20AC, 0x1F600, '0'};
    for (uint32_t I = 0; I != Count; ++I)
      Text[I] = Characters[pick(std::size(Characters))];
    return Text;
  }
  static uint64_t getAddress(const void *Pointer) { return reinterpret_cast<uint64_t>(Pointer); }

  // For texts within structures. Quotation marks, braces and line breaks are missing here, whereas
  // makeRequest() uses them for options that are texts.
  static constexpr char Letters[] = "aZ0_ /=.<:,(";
  // The standard fixes the sequence of this generator, so a seed that a failure prints gives the
  // same numbers again.
  std::mt19937_64 Random;
  // Owns everything that the pointers in a request lead to, so a request must not outlive its
  // RandomRequest. Adding a block doesn't move the earlier ones.
  std::deque<std::vector<uint64_t>> Memory;
};

/// All that a record holds. Null and empty lists are the same.
void printRecord(raw_ostream &OS, uint32_t Kind, const void *Record) {
  for (const StructureField &Field : getBuiltinStructureDescription(Kind).fields) {
    // Such a field has no place in the compiler's record, so there is nothing to compare.
    if (Field.member == StructureField::NoMember)
      continue;
    OS << Kind << '.' << Field.name << '=';
    const char *Member = static_cast<const char *>(Record) + Field.member;
    if (Field.shape == StructureShape::Value) {
      // Cleared first, because a narrow field fills only its low bytes.
      uint64_t Value = 0;
      std::memcpy(&Value, Member, Field.width);
      // Texts are printed by content. The two requests that are compared have their copies at
      // different addresses.
      if (Field.form == ValueForm::Text)
        OS << (Value ? reinterpret_cast<const char *>(Value) : "null") << '\n';
      else
        OS << Value << '\n';
      continue;
    }
    const char *First;
    std::memcpy(&First, Member, 8);
    // A single structure has no count: it is there once, or not at all if the pointer is null. A
    // counted array has its length in the eight bytes behind the pointer.
    size_t Count = First != nullptr;
    if (Field.shape == StructureShape::CountedArray)
      std::memcpy(&Count, Member + 8, 8);
    OS << Count << '\n';
    // Arrays without a child are printed as raw bytes in hexadecimal. The count means bytes for
    // ValueForm::Bytes and words of four bytes otherwise.
    if (!Field.child)
      OS << toHex(StringRef(First, Count * (Field.form == ValueForm::Bytes ? 1 : 4))) << '\n';
    for (size_t I = 0; Field.child && I != Count; ++I)
      printRecord(OS, Field.child,
                  First + I * getBuiltinStructureDescription(Field.child).recordSize);
  }
}

template <typename T> void printOption(raw_ostream &OS, uint32_t Kind, const T &Record) {
  printRecord(OS, Kind, &Record);
}
// The more specialized overload, so lists come here and single records go to the one above. The
// macros in describe() rely on this to treat both alike.
template <typename T> void printOption(raw_ostream &OS, uint32_t Kind, ArrayRef<T> List) {
  OS << List.size() << " elements\n";
  for (const T &Record : List)
    printRecord(OS, Kind, &Record);
}

/// What the compiler knows of a request.
std::string describe(Driver &D, CompileData &Data) {
  std::string Text;
  raw_string_ostream OS(Text);
#define STRUCTURE_OPTION(Name, Kind, Type)                                                         \
  {                                                                                                \
    Type Record = {};                                                                              \
    EXPECT_EQ(Data.get##Name(Record), 0u) << #Name;                                                \
    printOption(OS << #Name << ": ", StructureKind::Kind, Record);                                 \
  }
// A list differs from a single structure by its record type alone, so one macro serves both.
#define STRUCTURE_LIST_OPTION(Name, Kind, Type) STRUCTURE_OPTION(Name, Kind, ArrayRef<Type>)
#include "Request/StructuredOptions.def"
  for (const OptionRow &Option : getOptionTable()) {
    // These have been printed above by their getters.
    if (Option.log == LogForm::Structure || Option.log == LogForm::Structures)
      continue;
    // Each stage is asked, since an option given for one stage may differ from the common one.
    // Options without a field for a stage are left out.
    for (unsigned Stage = 0; Stage != NumStages; ++Stage)
      if (const void *Field = getOptionField(Data, Option, Stage)) {
        uint64_t Value = 0;
        std::memcpy(&Value, Field, Option.size);
        // Writing the value through the log compares what pointers lead to and not the addresses.
        // It also clears D.Text, so messages from reading have to be used before describe() is
        // called.
        OS << Stage << ' ' << D.log({{Option.tag, 0, Value}});
      }
  }
  return OS.str();
}

/// Reads all structures that a request has, whatever the results are.
void readStructures(CompileData &Data) {
// The macros can be defined anew because the list included in describe() has undefined them.
// Unlike there, an error is allowed here, as the text may be damaged.
#define STRUCTURE_OPTION(Name, Kind, Type)                                                         \
  {                                                                                                \
    Type Record = {};                                                                              \
    Data.get##Name(Record);                                                                        \
  }
#define STRUCTURE_LIST_OPTION(Name, Kind, Type) STRUCTURE_OPTION(Name, Kind, ArrayRef<Type>)
#include "Request/StructuredOptions.def"
}

// Compares requests before and after their way through text. Entries point into the lists that
// this fixture holds, and those point into the memory of the RandomRequest, so both have to live
// as long as the entries are used.
class CaptureCircle : public testing::Test {
protected:
  /// A driver's list with any options that a text can give.
  std::vector<OptionTag> makeRequest(RandomRequest &Random) {
    std::vector<OptionTag> Entries;
    for (const OptionRow &Option : getOptionTable()) {
      const bool IsStructure =
          Option.log == LogForm::Structure || Option.log == LogForm::Structures;
      // Takes about a third of the structure options and an eighth of the others. The number is
      // drawn for each row, whether or not the option is stored.
      if (Random.pick(IsStructure ? 3 : 8) || Option.handling != OptionHandling::Stored)
        continue;
      OptionTag Entry = {Option.tag, 0, Random.makeNumber()};
      switch (Option.log) {
      case LogForm::Boolean:
      case LogForm::Number:
      case LogForm::Checksum:
      case LogForm::Family:
      case LogForm::Hexadecimal:
        break;
      case LogForm::Float:
        // A float has four bytes, so the upper half of the random number is dropped.
        Entry.value = uint32_t(Entry.value);
        break;
      case LogForm::Text:
        // Contains the characters that the log has to escape or that mean something in it, such as
        // tabs, line breaks, tags and braces.
        Entry = makeEntry(Option.tag, Random.makeText("aZ0_ \t\n\r/=.<>:,({\""));
        break;
      case LogForm::Buffer: {
        // Sizes from 0 to 199, so buffers may be empty or end within a word.
        const uint64_t Size = Random.pick(200);
        Buffers.push_back({Random.makeBytes(Size), Size});
        Entry = makeEntry(Option.tag, &Buffers.back());
        break;
      }
      case LogForm::BufferReference:
        References.push_back({Random.pick(~0u), Random.pick(~0u)});
        Entry = makeEntry(Option.tag, &References.back());
        break;
      case LogForm::StageWords:
        // The value points straight to the words, without a reference in between as for buffers.
        Entry = makeEntry(Option.tag, Random.makeBytes(sizeof(ConstLimits)));
        break;
      case LogForm::Structure:
      case LogForm::Structures: {
        const uint32_t Kind = getOptionStructure(Option.tag), Count = Random.pick(4);
        if (!Kind)
          continue;
        // The count may be 0, but one structure is made all the same, so there is always a
        // complete one behind the pointer.
        Structures.push_back({0, Random.makeStructures(Kind, std::max(Count, 1u)), Count});
        Entry = makeEntry(Option.tag, &Structures.back());
        break;
      }
      default:
        // Continues the loop over the options, so forms that aren't handled above add no entry.
        continue;
      }
      Entries.push_back(Entry);
    }
    return Entries;
  }

private:
  // Deques, because entries keep the addresses of the elements and push_back() leaves those where
  // they are. A vector would move them when it grows.
  std::deque<CSizedBuf> Buffers;
  std::deque<BufferRef> References;
  std::deque<StructuredOptionRef> Structures;
};

TEST_F(CaptureCircle, RandomRequests) {
  // Neighbouring seeds give separate ranges: 3 stands for requests 60 to 79, and 4 for 80 to 99.
  const uint64_t Seed = uint64_t(testing::UnitTest::GetInstance()->random_seed()) * 20;
  Driver D;
  for (uint64_t I = 0; I != 20; ++I) {
    RandomRequest Random(Seed + I);
    const std::vector<OptionTag> Common = makeRequest(Random), OfStage = makeRequest(Random);
    // The second request becomes a list for a random stage, nested in the first one. That way
    // options for all stages and for a single stage meet in one log.
    const TagList StageList = {OfStage.data(), uint32_t(OfStage.size()), Random.pick(NumStages)};
    std::vector<OptionTag> Entries = Common;
    Entries.push_back(makeEntry(CompileOption::CompilerStageOptionList, &StageList));
    const TagList List = {Entries.data(), uint32_t(Entries.size()), 0};

    CompileData Given(&D.Context), Replayed(&D.Context);
    EXPECT_EQ(processOptionTagList(Given, &List), 0u);
    // Logging empties D.Text, so what is printed on a failure below comes from reading the
    // document and not from the request itself.
    const std::string Log = D.log(Entries);
    EXPECT_EQ(readOptionDocument(Replayed, Log), 0u) << Seed + I << '\n' << D.Text;
    // The descriptions are compared, not the logs. The first difference ends the test, since a
    // request and its log can be long.
    ASSERT_EQ(describe(D, Given), describe(D, Replayed)) << Seed + I << '\n' << Log;
  }
}

/// Any text ends with a result and, if something can't be read, a message with the line.
TEST_F(CaptureCircle, DamagedLogs) {
  const uint64_t Seed = uint64_t(testing::UnitTest::GetInstance()->random_seed()) * 100;
  Driver D;
  for (uint64_t I = 0; I != 100; ++I) {
    RandomRequest Random(Seed + I);
    std::string Log = D.log(makeRequest(Random));
    // Up to 20 changes. An empty log ends the loop, because pick() can't choose a position in it.
    for (uint32_t Damage = 1 + Random.pick(20); Damage && !Log.empty(); --Damage) {
      // Both positions are below the size, as replace() and substr() demand; lengths that reach
      // past the end are cut by the string itself.
      const size_t At = Random.pick(Log.size()), From = Random.pick(Log.size());
      // Ends and beginnings of tags and comments without their counterparts, a number too large
      // for 32 bits, and a buffer that claims 0x3fffffff bytes which the text doesn't have.
      static constexpr const char *Pieces[] = {"<",    ">",
                                               "\"",   "</",
                                               "/>",   "<!--",
                                               "-->",  "9999999999",
                                               "b64#", "Size:0x3fffffff,",
                                               ":",    "getFileSize(\"/\")",
                                               "{",    "\n"};
      // Half of the changes overwrite up to 29 characters with a piece. The others copy up to 299
      // characters to another place, which doubles options or tears tags apart.
      if (Random.pick(2))
        Log.replace(At, Random.pick(30), Pieces[Random.pick(std::size(Pieces))]);
      else
        Log.insert(At, Log.substr(From, Random.pick(300)));
    }
    CompileData Data(&D.Context);
    readOptionDocument(Data, Log);
    readStructures(Data);
    // Finds "Unable to" as well as "unable to". A text that is still readable has no such message
    // and passes too.
    EXPECT_EQ(D.Text.find("nable to") == std::string::npos ||
                  D.Text.find("\n(line ") != std::string::npos,
              true)
        << Seed + I << D.Text;
    D.Text.clear();
  }

  // Nothing is searched for again and again.
  std::string Long;
  // Repeats beginnings that lack their end, or nests them 100000 deep. If the reader searched the
  // rest of the text for each one, the time would grow with the square of the length; that would
  // show as a test that hardly ends, since no time is measured here.
  for (const char *Piece :
       {"<a>", "<!--", "<a ", "<!-- -", "a ", "<a1></b>", "<CompilerStageOptionList>"}) {
    for (int I = 0; I != 100000; ++I)
      Long += Piece;
    Long += ">\n";
  }
  CompileData Data(&D.Context);
  readOptionDocument(Data, Long);
}

} // namespace
