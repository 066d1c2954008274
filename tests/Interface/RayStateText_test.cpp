// A dispatch of rays that a driver has caught, as text.

#include "Metadata/Records/StructureTrees.h"
#include "zcc/LoadZCC.h"
#include "zcc/Metadata/Records.h"
#include "gtest/gtest.h"
#include <string>
#include <vector>

using namespace zcc;

namespace {

/// The text comes as a message, and as an answer with a NUL.
std::string describe(const char *Options) {
  ZccInterface Compiler = {sizeof Compiler, 0, InterfaceVersion, 0, {}, {}, {}, {}};
  LoadZCC(&Compiler);
  std::string Text;
  PrintCallback *const Print = [](uint64_t Handle, const char *Text) {
    *reinterpret_cast<std::string *>(Handle) += Text;
  };
  static std::vector<char> Memory;
  AllocateCallback *const Allocate = [](uint64_t, uint64_t Size, uint32_t, const void *,
                                        uint64_t *) -> void * {
    Memory.assign(Size, 'x');
    return Memory.data();
  };
  const InputStructureLayoutList NoLayouts = {};
  const OptionTag Settings[] = {
      {ContextOption::DebugStringCallback, 0, reinterpret_cast<uint64_t>(Print)},
      {ContextOption::CallbackHandle, 0, reinterpret_cast<uint64_t>(&Text)},
      {ContextOption::AllocateShaderMemoryCallback, 0, reinterpret_cast<uint64_t>(Allocate)},
      {ContextOption::InputStructureLayouts, 0, reinterpret_cast<uint64_t>(&NoLayouts)}};
  const TagList SettingList = {Settings, std::size(Settings), 0};
  void *Context = nullptr;
  EXPECT_EQ(Compiler.createContext(&SettingList, &Context), 0u);
  struct Dump {
    metadata::ALLOCATION allocation;
    metadata::PAVONA_RPDUMP_STRING text;
  } *Answer = nullptr;
  const MetadataRequest Question = {getRecordTree(StandardRecord::RayPipelineDump),
                                    reinterpret_cast<void **>(&Answer)};
  const OptionTag Request[] = {
      {CompileOption::OutputMetadata, 0, reinterpret_cast<uint64_t>(&Question)},
      {CompileOption::ClientID, 0, RequestKind::DumpRayPipeline},
      {CompileOption::ZCCOptionString, 0, reinterpret_cast<uint64_t>(Options)}};
  const TagList List = {Request, std::size(Request), 0};
  EXPECT_EQ(Compiler.compile(Context, &List), 0u);
  Compiler.destroyContext(Context, nullptr);
  EXPECT_TRUE(Answer);
  if (Answer)
    EXPECT_EQ(std::string(Answer->text.str, Answer->text.length), Text + '\0');
  return Text;
}

TEST(RayStateText, WithoutState) { EXPECT_EQ(describe(""), "{\n}\n"); }

TEST(RayStateText, Dispatch) {
  // The second buffer lies behind the constants. Substate 9 isn't in any collected object.
  EXPECT_EQ(describe(R"(
<DumpDispatchInfo uDispatchRaysIndex="2" uDispatchFlags="1000000"/>
DumpDispatchConstantData=32,15,0,3,4,0x40000000,5,6,7
<DefaultHardwareBufferList numBuffers="3">
  <Buffer bufferType="47" bufferOffset="4" bufferSize="4"/>
  <Buffer bufferType="48" bufferOffset="5" bufferSize="4"/>
  <Buffer bufferType="49" bufferOffset="0" bufferSize="8"/>
</DefaultHardwareBufferList>
<DumpDispatchStateObjectList uTopLevelIndex="1">
  <StateObjectTree><StateObjectInfo uPipelineCRC="7">
    <Shader uBaseSubstate="3" uSubstateCount="2" uShaderCRC="255" uExportType="9" pName="hit"/>
  </StateObjectInfo></StateObjectTree>
  <StateObjectTree uNumParents="2"><StateObjectInfo pHandle="0x12" pWideName="a\b">
    <Export uBaseSubstate="3" uAnyHitSubstate="9" uExportType="11"/>
  </StateObjectInfo><Parents>0,5,</Parents></StateObjectTree>
</DumpDispatchStateObjectList>)"),
            R"({
  "DispatchRaysIndex": 2,
  "DispatchFlags": 0xf4240,
  "TopLevelPipelineCRC": 0,
  "Constants": [
    {0x0000000f, 0x00000000, 0x00000003, 0x00000004},
    {0x40000000, 0x00000005, 0x00000006, 0x00000007}
  ],
  "PipelineState": {"NumSubstates": 0x40000000,"NumMailBoxes": 5,"MailBoxSize": 6,"RayStackSize": 7},
  "MailboxState": {"MailboxCountsLow": 0x0000000f, "MailboxBufferLow": 0x00000003, "MailboxBufferHigh": 0x00000004},
  "substateArray": [
    {"Id": 3,"PipelineCRC": 7,"CRC": 0xff,"Name": "hit"}
  ],
  "TopLevelIndex": 1,
  "StateObjects": [
    {
      "StateObject": {
        "Handle": 0x12,
        "WideName": "a b",
        "PipelineCRC": 0x0,
        "NumShaders": 0,
        "NumExports": 1,
        "Exports": [
          {
            "BaseSubstate": 3,
            "BasePipelineCRC": 7,
            "AnyHit": 9,
            "AnyHitParent": "missing",
            "ExportType": 11
          }
        ]
      },
      "Idx": 1,
      "NumParents": 2,
      "Parents": [
        "Idx": 0,
        "Idx": 5
      ]
    },
    {
      "StateObject": {
        "PipelineCRC": 0x7,
        "NumShaders": 1,
        "Shaders": [
          {
            "Name": "hit",
            "BaseSubstate": 3,
            "SubstateCount": 2,
            "ShaderCRC": 0xff,
            "ExportType": 9
          }
        ],
        "NumExports": 0
      },
      "Idx": 0,
      "NumParents": 0
    }
  ]
}
)");
}

/// What lies in the constants, and where the driver has its buffers. Halves that are 0 are left
/// out.
TEST(RayStateText, Buffers) {
  const std::string Request = R"(
<DumpDispatchAllocations schedulerContext="4096" schedulerContextSize="64"/>
DumpDispatchConstantData=96,1,2,3,0,5,0,7,8,9,10,11,12,13,14,15,0,17,0,19,20,21,22,23,24
<DefaultHardwareBufferList numBuffers="3">
  <Buffer bufferType="2" bufferOffset="0" bufferSize="16"/>
  <Buffer bufferType="48" bufferOffset="4" bufferSize="4"/>
  <Buffer bufferType="51" bufferOffset="0" bufferSize="24"/>
</DefaultHardwareBufferList>)";
  const std::string Text = describe(Request.c_str());
  const auto contains = [](const std::string &Text, const char *Part) {
    return Text.find(Part) != std::string::npos;
  };
  EXPECT_TRUE(contains(Text, R"(
  "Allocations": {
    "schedulerContext": 0x1000,
    "schedulerContextSize": 0x40,
    "substateToMailbox": 0x0,
)")) << Text;
  EXPECT_TRUE(contains(Text, R"(
  "BindlessBase": {"Base0Low": 0x00000001, "Base0High": 0x00000002, "Base1Low": 0x00000003},
  "DispatchState": {"TotalRayCount": 5,"DispatchWidth": 0,"DispatchHeight": 7,"DispatchDepth": 8},
  "SBT": {
    "Raygen": {"AddrLo": 0x00000001, "AddrHi": 0x00000002, "SizeLo": 0x00000003},
    "Miss": {"AddrLo": 0x00000005, "SizeLo": 0x00000009, "SizeHi": 0x0000000a, "StrideLo": 0x00000007, "StrideHi": 0x00000008},
)")) << Text;
  EXPECT_TRUE(contains(describe(("SwapShaderTableSizeAndStride=1\n" + Request).c_str()),
                       R"("SizeLo": 0x00000007, "SizeHi": 0x00000008, "StrideLo": 0x00000009)"));
}

} // namespace
