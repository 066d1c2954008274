/*
 * Checks how SPIR-V modules are walked, refused or left early, using small modules assembled from
 * text. Recorder plays the translator: the decoder shows it the module layout, which it passes to
 * a module scan, and then the instructions, whose order it notes in a log. Most tests compare that
 * log, the messages or whether the end was reached; others look at what the scan found, and the
 * last calls the enumerant mappings with no module at all. Expected ids and instruction numbers
 * follow from the order of names and lines in the texts, so an edit there shifts them.
 */
#include "Frontend/SPIRV/ModuleScan.h"
#include "Frontend/SPIRV/SPVDecoder.h"
#include "SPVAssembler.h"
#include "llvm/ADT/StringExtras.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zcc;

namespace {

/// Writes down what it is given.
class Recorder : public SPVVisitor {
public:
  // Log gets "5:" for a line and "function6 " for a function in the order of the calls, so one
  // string shows which functions were decoded and when.
  std::string Log, Messages;
  SPVModuleScan Scan;
  uint32_t Refused = NoId; // an opcode whose handler says no
  bool Finished = false;

  bool reportMessage(const char *text, uint32_t severity) override {
    Messages += std::string(text) + "\n";
    return true;
  }
  void preScanModule(SPVModuleLayout &layout) override {
    // The decoder knows the visitor but not this scan, so the stop flags have to be copied over
    // once the scan has run.
    Scan.run(*this, 4, layout);
    mStopSpecArray = Scan.stopSpecArray;
    mStopSubpassLoad = Scan.stopSubpassLoad;
  }
  void finishModule() override { Finished = true; }
  void pushLineInfo(uint32_t line, bool fromOpLine) override { Log += utostr(line) + ":"; }
  void popLineInfo(bool fromOpLine) override {}
  bool selectReachableFunctions(BitVector &functions) override {
    // Relies on record having seen OpEntryPoint before. Without an entry point the answer is false
    // and the set stays as it came.
    if (mEntryPointId != NoId)
      Scan.markCallees(mEntryPointId, functions);
    return mEntryPointId != NoId;
  }
  // Operands start behind the opcode word, so index 1 is the function's id in both instructions:
  // the execution model precedes it in OpEntryPoint, the result type in OpFunction. Returning
  // false makes the decoder give up on the module.
  bool record(SPVWords Operands, uint32_t Opcode) {
    if (Opcode == OpEntryPoint)
      mEntryPointId = Operands[1];
    if (Opcode == OpFunction)
      Log += "function" + utostr(Operands[1]) + " ";
    return Opcode != Refused;
  }

// The tests don't care which category an opcode belongs to, so each handler leads to record and
// Refused works for an opcode of any of them.
#define HANDLER(Name)                                                                              \
  bool Name(SPVWords operands, uint32_t opcode) override { return record(operands, opcode); }
  HANDLER(visitMiscellaneous)
  HANDLER(visitDebug)
  HANDLER(visitAnnotation)
  HANDLER(visitExtension)
  HANDLER(visitModeSetting)
  HANDLER(visitTypeDeclaration)
  HANDLER(visitConstantInst)
  HANDLER(visitMemoryInst)
  HANDLER(visitFunctionInst)
  HANDLER(visitImageInst)
  HANDLER(visitConversionInst)
  HANDLER(visitCompositeInst)
  HANDLER(visitArithmeticInst)
  HANDLER(visitBitInst)
  HANDLER(visitRelationalInst)
  HANDLER(visitDerivativeInst)
  HANDLER(visitControlFlowInst)
  HANDLER(visitAtomicInst)
  HANDLER(visitPrimitiveInst)
  HANDLER(visitBarrierInst)
  HANDLER(visitGroupInst)
  HANDLER(visitDeviceEnqueueInst)
  HANDLER(visitPipeInst)
  HANDLER(visitSubgroupInst)
  HANDLER(visitRayTracingInst)
  HANDLER(visitCooperativeMatrixInst)
  HANDLER(visitReservedInst)
};

/// Function 3 is called by 5, 5 by the entry function 2, and nobody calls 4.
constexpr char Calls[] = R"(
  OpCapability Shader
  OpEntryPoint Fragment %main "main" ; the bounds of ids are 1 to 11
  %void = OpTypeVoid
  %type = OpTypeFunction %void
  %main = OpFunction %void None %type
  %a = OpLabel
  %r = OpFunctionCall %void %outer
  OpReturn
  OpFunctionEnd
  %unused = OpFunction %void None %type
  OpFunctionEnd
  %outer = OpFunction %void None %type
  %b = OpLabel
  %s = OpFunctionCall %void %inner
  OpFunctionEnd
  %inner = OpFunction %void None %type
  OpFunctionEnd
)";

// The decoder wants the size in bytes, hence the 4 per word.
bool decode(Recorder &Visitor, const std::vector<uint32_t> &Words, bool TrackLines = false) {
  return SPVDecoder(Visitor, Words.data(), Words.size() * 4, nullptr, TrackLines).decode();
}

TEST(SPVDecoder, DecodesReachableFunctionsByIdAndTheEntryFunctionLast) {
  Recorder Visitor;
  ASSERT_TRUE(decode(Visitor, assembleSPIRV(Calls))) << Visitor.Messages;
  // Ids are given at first mention: main is 1, outer 6 because the call in main names it, unused 7
  // and inner 10. The calls lead from 1 to 6 and from there to 10; 7 is left out, and 1 comes last
  // although it is the lowest.
  EXPECT_EQ(Visitor.Log, "function6 function10 function1 ");
  EXPECT_TRUE(Visitor.Finished);
}

TEST(SPVDecoder, LinesAreThoseOfAListing) {
  Recorder Visitor;
  ASSERT_TRUE(decode(Visitor, assembleSPIRV(Calls), true));
  EXPECT_EQ(Visitor.Log, "1:2:3:4:12:function6 13:14:15:16:function10 17:5:function1 6:7:8:9:");
}

// The array %a names itself as its element type, and a variable points to it. Following element
// types down to a scalar would never end here, so whoever does that has to notice the cycle, and
// the module must still decode.
TEST(SPVDecoder, PassesOverAnArrayOfItself) {
  Recorder Visitor;
  EXPECT_TRUE(decode(Visitor, assembleSPIRV(R"(
    OpEntryPoint Fragment %main "main"
    %uint = OpTypeInt 32 0
    %n = OpConstant %uint 4
    %a = OpTypeArray %a %n
    %pointer = OpTypePointer UniformConstant %a
    %unused = OpVariable %pointer UniformConstant
    %main = OpFunction %uint None %uint
    %start = OpLabel
    OpFunctionEnd)")))
      << Visitor.Messages;
}

// Words 0 to 4 are the header, with the magic number in 0, the id bound in 3 and the schema in 4.
// Word 5 starts OpCapability, and OpEntryPoint takes 7 to 11 with its name in the last two.
// Numbers in the messages count instructions from 1.
TEST(SPVDecoder, NamesWhatIsWrong) {
  const std::vector<uint32_t> Good = assembleSPIRV(Calls);
  constexpr uint32_t OneOperand = 2u << 16;
  // The wrong magic number is the right one in the other byte order. The value 17 has no word
  // count in its upper half, while the OR raises that count to 4095, more than the module has.
  // Dropping the last word removes a whole OpFunctionEnd, so no instruction is cut but the last
  // function stays open. Spaces in words 10 and 11 overwrite the zero that ended "main".
  struct {
    const char *Message;
    std::function<void(std::vector<uint32_t> &)> Damage;
  } const Cases[] = {
      {"Invalid SPIR-V module: size", [](auto &Words) { Words.resize(5); }},
      {"Invalid SPIR-V module: magic number", [](auto &Words) { Words[0] = 0x03022307; }},
      {"Invalid SPIR-V module: ID bound", [](auto &Words) { Words[3] = 0; }},
      {"Invalid SPIR-V module: ID bound", [](auto &Words) { Words[3] = 1u << 30; }},
      {"Invalid SPIR-V module: schema", [](auto &Words) { Words[4] = 1; }},
      {"Invalid SPIR-V module: numWords in instruction is 0", [](auto &Words) { Words[5] = 17; }},
      {"Invalid SPIR-V module: ends prematurely", [](auto &Words) { Words[5] |= 0xFFF0000; }},
      {"Invalid SPIR-V module: ends prematurely", [](auto &Words) { Words.pop_back(); }},
      // The entry point's name has no end, and the call in `main` is cut off before the callee.
      {"SPIR-V instruction 0 (OpNop) can't be compiled: a text has no end",
       [](auto &Words) { Words[10] = Words[11] = 0x20202020; }},
      {"SPIR-V instruction 14 (OpFunctionCall) can't be compiled: an instruction stands outside a "
       "block",
       [](auto &Words) {
         // Both labels turn into OpNops of the same length. The message names call 14 in outer and
         // not call 7 in main, because the entry function is decoded last.
         std::replace(Words.begin(), Words.end(), OneOperand | OpLabel, OneOperand | OpNop);
       }},
      {"SPIR-V instruction 8 (OpFunctionCall) can't be compiled: an instruction stands outside a "
       "block",
       [](auto &Words) { // the first call goes behind the return
         // The search meets the call in main first. It has four words and the OpReturn behind it
         // one, so the rotation swaps them: the return becomes instruction 7 and the call 8.
         auto Call = std::find(Words.begin(), Words.end(), 4u << 16 | OpFunctionCall);
         std::rotate(Call, Call + 4, Call + 5);
       }},
      {"SPIR-V instruction 8 (OpEmitMeshTasksEXT) can't be compiled: an instruction stands outside "
       "a block",
       [](auto &Words) { // a task shader ends twice
         // Only the opcode changes, so the word count still fits. The new instruction ends a block
         // itself, and behind OpReturn no block is open.
         auto Call = std::find(Words.begin(), Words.end(), 4u << 16 | OpFunctionCall);
         *Call = 4u << 16 | OpEmitMeshTasksEXT;
         std::rotate(Call, Call + 4, Call + 5);
       }},
  };
  for (const auto &Case : Cases) {
    // Damage works in place, so each case needs a fresh copy.
    std::vector<uint32_t> Words = Good;
    Case.Damage(Words);
    Recorder Visitor;
    EXPECT_FALSE(decode(Visitor, Words));
    EXPECT_EQ(Visitor.Messages, std::string(Case.Message) + "\n");
    EXPECT_FALSE(Visitor.Finished);
  }

  // A refusal by a handler is reported without a reason behind the name. OpTypeVoid is the third
  // instruction of the undamaged module.
  Recorder Visitor;
  Visitor.Refused = OpTypeVoid;
  EXPECT_FALSE(decode(Visitor, Good));
  EXPECT_EQ(Visitor.Messages, "SPIR-V instruction 3 (OpTypeVoid) can't be compiled\n");
}

// An array length that is a specialization constant and a load from a subpass image (dimension 6)
// stop the decoder only if mDeferralCheck is set. Stopping is no failure: decode returns true both
// times, and finishModule is what doesn't get called.
TEST(SPVModuleScan, StopsForWhatOnlyTheLinkKnows) {
  const std::vector<uint32_t> SpecArray = assembleSPIRV(R"(
    OpEntryPoint Fragment %main "main"
    %uint = OpTypeInt 32 0
    %n = OpSpecConstant %uint 4
    %a = OpTypeArray %uint %n
    %main = OpFunction %uint None %uint
    %start = OpLabel
    %x = OpUndef %a
    OpFunctionEnd)");
  const std::vector<uint32_t> SubpassLoad = assembleSPIRV(R"(
    OpEntryPoint Fragment %main "main"
    %float = OpTypeFloat 32
    %image = OpTypeImage %float 6 0 0 0 2 0
    %main = OpFunction %float None %float
    %start = OpLabel
    %x = OpLoad %image %y
    OpFunctionEnd)");
  for (bool Deferral : {false, true}) {
    Recorder First, Second;
    First.mDeferralCheck = Second.mDeferralCheck = Deferral;
    EXPECT_TRUE(decode(First, SpecArray));
    EXPECT_TRUE(decode(Second, SubpassLoad));
    EXPECT_EQ(First.mStopSpecArray, Deferral);
    EXPECT_EQ(Second.mStopSubpassLoad, Deferral);
    EXPECT_EQ(First.Finished, !Deferral);
  }
}

// A write counts if it goes to memory outside the shader, such as a storage buffer or an image.
// The storage class comes from the pointer's type, so the same OpStore counts through %pointer but
// not through %other, which is in class Function. An atomic counts only if it modifies.
TEST(SPVModuleScan, KnowsWhatAGeometryShaderWrites) {
  const std::pair<const char *, bool> Cases[] = {
      {"%p = OpAccessChain %pointer %buffer %i\n OpStore %p %v", true},
      {"%p = OpAccessChain %other %buffer %i\n OpStore %p %v", false},
      {"%p = OpFunctionParameter %pointer\n OpCopyMemory %p %v", true},
      {"%v = OpAtomicLoad %uint %p %i %i", false},
      {"%v = OpAtomicIAdd %uint %p %i %i %v", true},
      {"OpImageWrite %image %i %v", true},
  };
  for (const char *Stage : {"Geometry", "Vertex"})
    for (auto [Body, Writes] : Cases) {
      std::string Text = std::string("OpEntryPoint ") + Stage + R"( %main "main"
        %uint = OpTypeInt 32 0
        %pointer = OpTypePointer StorageBuffer %uint
        %other = OpTypePointer Function %uint
        %main = OpFunction %uint None %uint
        )" + Body + "\nOpFunctionEnd";
      Recorder Visitor;
      // The bodies have no OpLabel and use undefined ids, so the result of decoding says nothing
      // here. The scan has run by then, and its flag is what matters.
      decode(Visitor, assembleSPIRV(Text));
      EXPECT_EQ(Visitor.Scan.writesMemoryInGeometry, Writes && Stage[0] == 'G') << Body;
    }
}

// The same built-in can map to different qualifiers: ClipDistance is 100 as an output and 68 as an
// input. Without a built-in, storage class, stage and the per-primitive flag decide, as in 30
// against 4 for a fragment input.
TEST(SPVEnumerants, QualifiersDependOnStageAndStorageClass) {
  struct {
    uint32_t BuiltIn, Class, Model;
    bool PerPrimitive;
    uint32_t Qualifier;
  } const Cases[] = {
      {BuiltInClipDistance, StorageClassOutput, ModelVertex, false, 100},
      {BuiltInClipDistance, StorageClassInput, ModelVertex, false, 68},
      {BuiltInInstanceId, StorageClassInput, ModelClosestHitKHR, false, 178},
      {BuiltInInstanceId, StorageClassInput, ModelVertex, false, 32},
      {NoId, StorageClassInput, ModelFragment, true, 30},
      {NoId, StorageClassInput, ModelFragment, false, 4},
      {NoId, StorageClassOutput, ModelMeshEXT, true, 29},
      {BuiltInGlobalSize, StorageClassInput, ModelKernel, false, UnsupportedBuiltInQualifier},
      {NoId, StorageClassStorageBuffer, ModelVertex, false, 0},
  };
  for (const auto &C : Cases)
    EXPECT_EQ(mapBuiltInToQualifier(C.BuiltIn, C.Class, C.Model, C.PerPrimitive), C.Qualifier);

  EXPECT_EQ(mapImageFormat(40), mapImageFormat(35));
  EXPECT_EQ(mapImageFormat(7), 0u);
  EXPECT_EQ(mapExecutionModelToStage(ModelKernel), 0u);
  EXPECT_STREQ(getBuiltInName(BuiltInWorkgroupId), "gl_WorkGroupID");
}

} // namespace
