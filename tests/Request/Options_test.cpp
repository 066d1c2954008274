// What becomes of the options that a driver gives, in lists and as text.

#include "Request/Options/OptionDocument.h"
#include "Request/Options/OptionTable.h"
#include "Request/TagList.h"
#include "gtest/gtest.h"
#include <functional>

using namespace zcc;

namespace {

uint64_t address(const void *Record) { return reinterpret_cast<uint64_t>(Record); }

void *allocate(uint64_t, uint64_t, uint32_t, const void *, uint64_t *) { return nullptr; }

/// A context that keeps its messages, and a request in it.
struct Request {
  Request() {
    Context.DebugStringCallback = [](uint64_t Handle, const char *Text) {
      *reinterpret_cast<std::string *>(Handle) += Text;
    };
    Context.CallbackHandle = address(&Messages);
    Context.AllocateShaderMemoryCallback = allocate;
  }
  uint32_t read(std::vector<OptionTag> Entries) {
    const TagList List = {Entries.data(), uint32_t(Entries.size()), 0};
    return processCompileOptions(Data, &List);
  }

  std::string Messages;
  ZGPUCompiler::Context Context;
  CompileData Data{&Context};
};

struct TagCase {
  const char *Name;
  std::vector<OptionTag> Entries;
  uint32_t Result;
  const char *Message;
  std::function<bool(const CompileData &)> Holds;
};

TEST(Options, Lists) {
  OutputRecord Output;
  const NamedOutput Slot20 = {20, 0, nullptr}, Slot3 = {3, 0, &Output};
  const NamedMetadataRequest Request20 = {{}, 20}, Request21 = {{}, 21};
  const OptionTag Fragment[] = {{CompileOption::EnableUGPR, 0, 1},
                                {CompileOption::OutputObjectFile, 0, 64}};
  const TagList FragmentList = {Fragment, 2, 4}, OtherList = {Fragment, 2, 12};
  TagList Endless = {nullptr, 1, 0};
  const OptionTag Itself = {CompileOption::OptionList, 0, address(&Endless)};
  Endless.entries = &Itself;
  const InstrumentationSetting Setting = {5, 7};

  const TagCase Cases[] = {
      {"nothing", {}, 0, "", [](auto &D) { return D.PSAALineWidth == 3 && !D.OptLevel; }},
      {"the last value wins",
       {{CompileOption::OptLevel, 0, 1}, {CompileOption::OptLevel, 0, 0xF00000002}},
       0,
       "",
       [](auto &D) { return D.OptLevel == 2; }},
      {"a flag is a byte",
       {{CompileOption::Use64BitAddr, 0, 0x100}},
       0,
       "",
       [](auto &D) { return !D.Use64BitAddr; }},
      {"a stage's list",
       {{CompileOption::CompilerStageOptionList, 0, address(&FragmentList)}},
       0,
       "",
       [](auto &D) {
         return D.stages[4].EnableUGPR && !D.stages[0].EnableUGPR && D.slots[10].objectResult &&
                D.currentStage == NoStage;
       }},
      {"a stage that doesn't exist is all of them",
       {{CompileOption::CompilerStageOptionList, 0, address(&OtherList)}},
       0,
       "",
       [](auto &D) { return D.stages[8].EnableUGPR && D.slots[0].objectResult; }},
      {"an unknown tag",
       {{4000, 0, 0}, {CompileOption::OptLevel, 0, 3}},
       2,
       "Unrecognized compiler option '4000' ignored.\n",
       [](auto &D) { return D.OptLevel == 3; }},
      {"a tag that only texts can set",
       {{CompileOption::LoopUnrollFactor, 0, 1}},
       2,
       "Unrecognized compiler option '3586 (LoopUnrollFactor)' ignored.\n",
       [](auto &D) { return !D.stages[0].LoopUnrollFactor; }},
      {"a wrong client",
       {{CompileOption::ClientID, 0, 0}},
       5,
       "Unsupported client ID specified\n",
       [](auto &) { return true; }},
      {"a named output",
       {{CompileOption::NamedOutObjectFile, 0, address(&Slot3)}},
       0,
       "",
       [](auto &D) { return D.slots[3].objectResult; }},
      {"a wrong output",
       {{CompileOption::NamedOutObjectFile, 0, address(&Slot20)}},
       2,
       "Unrecognized output name ignored\n",
       [](auto &) { return true; }},
      {"a wrong slot for metadata",
       {{CompileOption::NamedOutMetadata, 0, address(&Request20)}},
       17,
       "Unrecognized output name, metadata request failed\n",
       [](auto &) { return true; }},
      {"a wronger one",
       {{CompileOption::NamedOutMetadata, 0, address(&Request21)}},
       2,
       "Unrecognized output name ignored\n",
       [](auto &) { return true; }},
      {"a list in itself",
       {Itself},
       5,
       "Option list nested too deeply, or in itself\n",
       [](auto &) { return true; }},
      {"instrumentation",
       {{CompileOption::SetInstrumentation, 0, address(&Setting)}},
       0,
       "",
       [](auto &D) {
         const auto &Masks = D.instrumentation;
         return Masks.actions[0] == 7 && !Masks.actions[1] && Masks.actions[2] == 7 &&
                Masks.categories == 5;
       }},
      {"null pointers",
       {{CompileOption::OptionList, 0, 0},
        {CompileOption::CompilerStageOptionList, 0, 0},
        {CompileOption::LLVMOptionStrings, 0, 0},
        {CompileOption::ZCCOptionString, 0, 0},
        {CompileOption::ZCCOptionStringList, 0, 0},
        {CompileOption::SetInstrumentation, 0, 0},
        {CompileOption::OutputMetadata, 0, 0},
        {CompileOption::OutputMetadataList, 0, 0},
        {CompileOption::NamedOutMetadata, 0, 0},
        {CompileOption::NamedOutMetadataList, 0, 0},
        {CompileOption::NamedOutObjectFile, 0, 0},
        {CompileOption::NamedCompileStats, 0, 0}},
       2,
       "Instrumentation setting without a value ignored.\n",
       [](auto &) { return true; }},
  };
  for (const TagCase &Case : Cases) {
    Request R;
    EXPECT_EQ(R.read(Case.Entries), Case.Result) << Case.Name;
    EXPECT_EQ(R.Messages, Case.Message) << Case.Name;
    EXPECT_TRUE(Case.Holds(R.Data)) << Case.Name;
  }
}

TEST(Options, WithoutMemoryForResults) {
  Request R;
  R.Context.AllocateShaderMemoryCallback = nullptr;
  const MetadataRequest Wanted = {};
  EXPECT_EQ(R.read({{CompileOption::OutputMetadata, 0, address(&Wanted)}}), 33u);
  EXPECT_EQ(R.read({{CompileOption::OutputObjectFile, 0, 0}}), 33u);
}

struct TextCase {
  const char *Text;
  uint32_t Result;
  const char *Message; ///< how the messages begin
  std::function<bool(const CompileData &)> Holds;
};

TEST(Options, Documents) {
  const TextCase Cases[] = {
      {" \n ", 0, "", [](auto &D) { return !D.OptLevel; }},
      {"OptLevel=2 Use64BitAddr\nEntryPointName=a{space}b", 0, "",
       [](auto &D) {
         return D.OptLevel == 2 && D.Use64BitAddr && !strcmp(D.EntryPointName, "a b");
       }},
      {"PSAALineWidth=0x40000000", 0, "", [](auto &D) { return D.PSAALineWidth == 2; }},
      {"PSAALineWidth=2.5", 0, "", [](auto &D) { return D.PSAALineWidth == 2.5; }},
      {"ClientID=zglclink ASICFamily=Quail", 0, "",
       [](auto &D) { return D.ClientID == 3 && D.ASICFamily == 8; }},
      {"DriverData=8,1,2", 0, "",
       [](auto &D) {
         const auto *Words = static_cast<const uint32_t *>(D.DriverData->data);
         return D.DriverData->size == 8 && Words[0] == 1 && Words[1] == 2 &&
                address(Words) % 8 == 0;
       }},
      {"DriverData=8,1,2,3", 0, "Expected format of SizeInBytes,Dwords for CSizedBuf value.\n",
       [](auto &D) { return !D.DriverData; }},
      {"DriverData=0xffffffff,1", 0, "Unable to parse DriverData value '0xffffffff,1', option",
       [](auto &D) { return !D.DriverData; }},
      {"OptLevel=x NumViews=3", 0, "Unable to parse OptLevel value 'x', option ignored.\n",
       [](auto &D) { return D.NumViews == 3; }},
      {"<CompilerStageOptionList stage=\"4\">EnableUGPR</CompilerStageOptionList> EnableBGPR", 0,
       "",
       [](auto &D) {
         return D.stages[4].EnableUGPR && !D.stages[3].EnableUGPR && D.stages[3].EnableBGPR;
       }},
      {"<!-- a --><HitGroupList a=\"b\"><x/></HitGroupList>OptLevel=1", 0, "",
       [](auto &D) {
         return D.OptLevel == 1 && D.structuredOptionTexts.lookup("HitGroupList") ==
                                       "<HitGroupList a=\"b\"><x/></HitGroupList>";
       }},
      {"<!-- OptLevel=3 --> OptLevel=1 <!-- OptLevel=2 -->", 0, "",
       [](auto &D) { return D.OptLevel == 1; }},
      {"NumViews=1\n<HitGroupList >OptLevel=3 ", 2,
       "Element 'HitGroupList' without an end ignored.\n(line 2 of the option text)\n"
       "Unrecognized ZCC Compile option '>OptLevel' ignored.\n",
       [](auto &D) { return !D.OptLevel; }},
      {"ZCCOptionString=OptLevel=1{space}NumViews=2", 0, "",
       [](auto &D) { return D.OptLevel == 1 && D.NumViews == 2; }},
      {"OptLevel=1 OptionList NumViews=2", 1, "OptionList parsing is unsupported\n",
       [](auto &D) { return D.OptLevel == 1 && !D.NumViews; }},
      {"Foo=1 OptLevel=1", 2,
       "Unrecognized ZCC Compile option 'Foo' ignored.\n(line 1 of the option text)\nCurrently "
       "available options are: \n"
       "\tCompilerCfgName (__null):\tName of compiler configuration file to use (if any)\n",
       [](auto &D) { return D.OptLevel == 1; }},
  };
  for (const TextCase &Case : Cases) {
    Request R;
    EXPECT_EQ(readOptionDocument(R.Data, Case.Text), Case.Result) << Case.Text;
    EXPECT_EQ(R.Messages.substr(0, strlen(Case.Message)), Case.Message) << Case.Text;
    EXPECT_EQ(R.Messages.empty(), !*Case.Message) << Case.Text << R.Messages;
    EXPECT_TRUE(Case.Holds(R.Data)) << Case.Text;
  }
}

TEST(Options, Strings) {
  // A program of a vertex and a fragment shader, of which the last has the text.
  const struct {
    const char *Text;
    uint32_t VertexFactor, FragmentFactor;
  } Cases[] = {
      {"LoopUnrollFactor=010", 8, 8},
      {" ;; LoopUnrollFactor = 0x10 ;", 16, 16},
      {"LoopUnrollFactor=4294967296, loopunrollfactor=2, LoopUnrollFactor=-1", 0, 0},
      {"crc=0x20, LoopUnrollFactor=3; crc=7, LoopUnrollFactor=4", 0, 3},
      {"crc=0x10&0x20, LoopUnrollFactor=3", 3, 3},
      {"cid=1-9&12, LoopUnrollFactor=3", 3, 3},
      {"cid=1-9, stg=vs&CS, LoopUnrollFactor=3", 3, 0},
      {"cid=6-9, LoopUnrollFactor=3", 0, 0},
      {"-llvm -no-such-option=1 -help; LoopUnrollFactor=3", 3, 3},
      {"-llvm -pass-remarks=( -unroll-runtime=maybe; LoopUnrollFactor=3", 3, 3},
  };
  for (const auto &Case : Cases) {
    Request R;
    R.Data.stages[0].ShaderCRC = 0x10;
    R.Data.stages[4].ShaderCRC = 0x20;
    R.Data.stages[4].CompilerOptionStr = Case.Text;
    testing::internal::CaptureStderr();
    EXPECT_EQ(R.read({{CompileOption::ClientID, 0, 3}, {CompileOption::CompileID, 0, 5}}), 0u);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << Case.Text;
    EXPECT_EQ(R.Data.stages[0].LoopUnrollFactor, Case.VertexFactor) << Case.Text;
    EXPECT_EQ(R.Data.stages[4].LoopUnrollFactor, Case.FragmentFactor) << Case.Text;
  }
}

TEST(Options, StringsReportWhatTheyChange) {
  Request R;
  R.Data.stages[4].CompilerOptionStr = "EnableFastMath=TRUE";
  R.read({{CompileOption::ClientID, 0, 2}, {CompileOption::GLShaderStage, 0, 4}});
  EXPECT_EQ(R.Messages, "Option value overwritten   Client ID: ZGLCCompile        CRC: 0x0   "
                        "Stage: FS    Option: EnableFastMath                             "
                        "Old Value: False    New Value: True");
}

TEST(Options, Contexts) {
  uint32_t Answer = 7;
  const VersionQuery Release = {11, 0, &Answer}, Unknown = {0, 0, &Answer};
  Request R;
  auto read = [&](std::vector<OptionTag> Entries) {
    const TagList List = {Entries.data(), uint32_t(Entries.size()), 0};
    R.Messages.clear();
    return readContextOptionList(R.Context, &List);
  };
  EXPECT_EQ(read({{ContextOption::GetVersionInfo, 0, address(&Release)}}), 0u);
  EXPECT_EQ(Answer, 0x321A0000u);
  EXPECT_EQ(read({{ContextOption::GetVersionInfo, 0, address(&Unknown)}}), 2u);
  EXPECT_EQ(R.Messages, "Unrecognized version query '0 (ZNGC_MajorVersionID)' ignored.\n");
  EXPECT_EQ(read({{256, 0, 1}, {1027, 0, 1}}), 2u);
  EXPECT_EQ(R.Messages, "Unrecognized context option '256 (EnableInstrumentation)' ignored.\n"
                        "Unrecognized context option '1027' ignored.\n");

  auto readText = [&](const char *Text) {
    const OptionTexts Texts = {1, 0, &Text};
    return read({{ContextOption::ZCCOptionStringList, 0, address(&Texts)}});
  };
  EXPECT_EQ(readText("  Shutdown ASICCHIPID=0x1234 UBODescriptorSizeInBytes=32"), 0u);
  EXPECT_TRUE(R.Context.Shutdown);
  EXPECT_EQ(R.Context.ASICCHIPID, 0x1234u);
  EXPECT_EQ(R.Context.UBODescriptorSizeInBytes, 32u);
  EXPECT_EQ(readText("ASICCHIPID=abc CallbackHandle=5"), 0u);
  EXPECT_EQ(R.Messages, "Unable to parse ASICCHIPID value 'abc', option ignored.\n");
  EXPECT_EQ(readText("Foo=1"), 2u);
  EXPECT_NE(R.Messages.find("\tSkipGarbageCollect (false):\tdo not garbage collect"),
            std::string::npos);
  EXPECT_EQ(readText("OptionList=1 SkipGarbageCollect"), 1u);
  EXPECT_FALSE(R.Context.SkipGarbageCollect);
}

TEST(Options, TableIsWhole) {
  for (const OptionRow &Option : getOptionTable()) {
    EXPECT_EQ(findOption(Option.tag), &Option);
    EXPECT_EQ(findOption(llvm::StringRef(Option.name)), &Option);
  }
  EXPECT_EQ(findOption("IsGotcha"), findOption("IsSorrel"));
  EXPECT_EQ(getCompileOptionName(18), "");
}

} // namespace
