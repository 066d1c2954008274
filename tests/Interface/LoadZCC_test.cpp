// The entries that a driver gets, with lists that are wrong in one way or another.

#include "Request/CompilerContext.h"
#include "Request/Context.h"
#include "zcc/LoadZCC.h"
#include "zcc/StatisticsRequest.h"
#include "gtest/gtest.h"
#include <thread>

using namespace zcc;

namespace {

constexpr uint32_t QuailChip = 0x51010000;

// Option tags carry pointers as 64-bit numbers. The record must live until the call that reads it
// is over.
uint64_t address(const void *Record) { return reinterpret_cast<uint64_t>(Record); }

// Loads the interface, holds at most one context and destroys it at the end. The context keeps the
// address of this object as its callback handle, so a Driver must stay where it is.
struct Driver {
  Driver() { EXPECT_EQ(LoadZCC(&Compiler), 0u); }
  ~Driver() {
    if (Context)
      EXPECT_EQ(Compiler.destroyContext(Context, nullptr), 0u);
  }
  // The callback tags are added here so that messages from a failing creation arrive too. Call it
  // again only after a failure: a second context would replace the first, and the destructor
  // destroys just the one in Context.
  uint32_t create(std::vector<OptionTag> Options) {
    Options.insert(Options.begin(), {{ContextOption::DebugStringCallback, 0,
                                      reinterpret_cast<uint64_t>(&Driver::print)},
                                     {ContextOption::CallbackHandle, 0, address(this)}});
    const TagList List = {Options.data(), uint32_t(Options.size()), 0};
    return Compiler.createContext(&List, &Context);
  }
  uint32_t compile(std::vector<OptionTag> Options) {
    // Leaves only the messages of this call; create doesn't clear them.
    Messages.clear();
    const TagList List = {Options.data(), uint32_t(Options.size()), 0};
    return Compiler.compile(Context, &List);
  }
  // Several messages may come from one call, so they are joined.
  static void print(uint64_t Handle, const char *Text) {
    reinterpret_cast<Driver *>(Handle)->Messages += Text;
  }

  ZccInterface Compiler = {sizeof Compiler, 0, InterfaceVersion, 0, {}, {}, {}, {}};
  void *Context = nullptr;
  std::string Messages;
};

TEST(LoadZCC, Versions) {
  ZccInterface Compiler = {sizeof Compiler, 0, 4, 0, {}, {}, {}, {}};
  // 0x80 for the other version is no refusal, since the functions are filled in all the same. 0x81
  // for a reserved field that isn't 0 is one, and it clears the functions set before.
  EXPECT_EQ(LoadZCC(&Compiler), 0x80u);
  EXPECT_TRUE(Compiler.compile);
  Compiler.reserved = 1;
  EXPECT_EQ(LoadZCC(&Compiler), 0x81u);
  EXPECT_FALSE(Compiler.compile);

  // What lies behind a short record isn't ours.
  const auto Neighbour = [](void *, const TagList *) -> uint32_t { return 0; };
  // These sizes end before the compile field, so LoadZCC must leave that pointer alone even while
  // it refuses the record.
  for (const uint32_t Size : {0, 8, 24}) {
    Compiler = {Size, 0, InterfaceVersion, 0, {}, {}, Neighbour, {}};
    EXPECT_EQ(LoadZCC(&Compiler), 0x81u) << Size;
    // The plus turns the lambda into a function pointer, which can be compared.
    EXPECT_EQ(Compiler.compile, +Neighbour) << Size;
  }
}

TEST(LoadZCC, Contexts) {
  Driver D;
  EXPECT_EQ(D.Compiler.createContext(nullptr, nullptr), 33u);
  EXPECT_EQ(D.Compiler.destroyContext(nullptr, nullptr), 33u);
  EXPECT_EQ(D.Compiler.compile(nullptr, nullptr), 33u);

  // The 7 differs from the answer, so the 6 expected below shows that the query wrote here.
  uint32_t MaxShaders = 7;
  const VersionQuery Query = {MaxShaderCountQuery, 0, &MaxShaders};
  const OptionTag Asks = {ContextOption::GetVersionInfo, 0, address(&Query)};
  // A query needs a context that knows its chip. The failure leaves Context null, and so the same
  // Driver can try again with a chip id.
  EXPECT_EQ(D.create({Asks}), 49u);
  EXPECT_FALSE(D.Context);
  EXPECT_EQ(D.Messages, "Expected ZGLC context to support deferred queries.\n");

  EXPECT_EQ(D.create({Asks,
                      {ContextOption::ASICCHIPID, 0, QuailChip},
                      {ContextOption::EnableRODezaSupport, 0, 1}}),
            0u);
  EXPECT_EQ(MaxShaders, 6u);
  ASSERT_TRUE(D.Context);

  // Without a callback for limits there are none, but all extensions are on.
  const auto &Graphics = *static_cast<ZGPUCompiler::Context *>(D.Context)->compilerContext;
  EXPECT_EQ(Graphics.getLimit(ShaderLimit::MAX_DRAW_BUFFERS), 0u);
  EXPECT_TRUE(Graphics.isSupported(ExtensionSwitch::OES_TEXTURE_3D));
  EXPECT_FALSE(Graphics.isSupported(ExtensionSwitch::GEOMETRY_POINT_SIZE));
  // No capability buffer was passed, and then even number 1000 counts as present. The next test
  // passes one, which narrows the set.
  EXPECT_TRUE(Graphics.hasShaderCapability(1000));
}

TEST(LoadZCC, Limits) {
  Driver D;
  // Answers an integer limit with its own id, so the numbers expected below show which id was
  // asked for: 0x107 for the draw buffers. A triple gets 1, 2 and 3, which makes Z 3, and a flag
  // is set for id 0x201 alone.
  ShaderLimitCallback *const Answer = [](uint64_t, uint32_t Id, ShaderLimitQuery *Query) {
    if (Query->type == ShaderLimitQuery::Signed3)
      Query->size[0] = 1, Query->size[1] = 2, Query->size[2] = 3;
    else if (Query->type == ShaderLimitQuery::Flag)
      Query->flag = Id == 0x201;
    else
      Query->integer = Id;
  };
  // One bit for each capability, 32 to a word. The 2 in the second word is bit 1 there, capability
  // 32 + 1 = 33, and 32 stays off. The size is in bytes.
  const uint32_t Words[] = {0, 2};
  const CSizedBuf Capabilities = {Words, sizeof Words};
  D.create({{ContextOption::GetGLShaderLimits, 0, reinterpret_cast<uint64_t>(Answer)},
            {ContextOption::ShaderCapabilityBuffer, 0, address(&Capabilities)},
            {ContextOption::ASICCHIPID, 0, QuailChip},
            {ContextOption::EnableRODezaSupport, 0, 1}});
  ASSERT_TRUE(D.Context);
  const auto &Graphics = *static_cast<ZGPUCompiler::Context *>(D.Context)->compilerContext;
  EXPECT_EQ(Graphics.getLimit(ShaderLimit::MAX_DRAW_BUFFERS), 0x107u);
  EXPECT_EQ(Graphics.getLimit(ShaderLimit::MAX_COMPUTE_WORK_GROUP_SIZE_Z), 3u);
  EXPECT_EQ(Graphics.getLimit(ShaderLimit::MAX_GEOMETRY_SHADER_INVOCATIONS), 0x176u);
  EXPECT_TRUE(Graphics.isSupported(ExtensionSwitch::OES_TEXTURE_3D));
  EXPECT_FALSE(Graphics.isSupported(ExtensionSwitch::YUV_TARGET));
  EXPECT_FALSE(Graphics.hasShaderCapability(32));
  EXPECT_TRUE(Graphics.hasShaderCapability(33));
  EXPECT_EQ(Graphics.getTriple(false), "q100v1-mobile-win32");

  uint32_t StageLimit, CombinedLimit;
  // Both results are ids again, echoed by the callback.
  Graphics.getSymbolLimits(8, 5, StageLimit, CombinedLimit);
  EXPECT_EQ(StageLimit, 0x169u);
  EXPECT_EQ(CombinedLimit, 0x186u);
}

// One context serves all cases, so a failed request must leave it usable. Client 4 gets by without
// a chip, while client 2 needs one. The unknown option 4000 is only reported; the result 1 in that
// case comes from the chip id. A known chip with nothing to compile fails without a message.
TEST(LoadZCC, WrongRequests) {
  const struct {
    std::vector<OptionTag> Options;
    uint32_t Result;
    const char *Message;
  } Cases[] = {
      {{}, 5, "chip id not specified!\n"},
      {{{CompileOption::ClientID, 0, 4}}, 0, ""},
      {{{CompileOption::ClientID, 0, 2}}, 5, "chip id not specified!\n"},
      {{{CompileOption::ClientID, 0, 2}, {CompileOption::ASICCHIPID, 0, 0xFFFFFFFF}, {4000, 0, 0}},
       1,
       "Unrecognized compiler option '4000' ignored.\nUnable to initialize target features, "
       "unexpected target or already initialized with other target\n"
       "No chip has the id 0xFFFFFFFF\n"},
      {{{CompileOption::ClientID, 0, 2}, {CompileOption::ASICCHIPID, 0, QuailChip}},
       0x20000021,
       ""},
      {{{CompileOption::ClientID, 0, 5}, {CompileOption::ASICCHIPID, 0, QuailChip}},
       0x20000021,
       ""},
      {{{CompileOption::FilterStats, 0, 0}}, 1, ""},
  };
  Driver D;
  // A context can be created without a chip, which then comes with each request.
  ASSERT_EQ(D.create({}), 0u);
  for (const auto &Case : Cases) {
    EXPECT_EQ(D.compile(Case.Options), Case.Result) << Case.Message;
    EXPECT_EQ(D.Messages, Case.Message);
  }
}

TEST(LoadZCC, FiltersStatistics) {
  static char Memory[200];
  // The lambda captures nothing, as it has to become a plain function pointer, and Memory is
  // static for that reason. Answers over 200 bytes get null.
  AllocateCallback *Allocate = [](uint64_t, uint64_t Size, uint32_t, const void *,
                                  uint64_t *) -> void * {
    return Size <= sizeof(Memory) ? Memory : nullptr;
  };
  Driver D;
  ASSERT_EQ(D.create({{ContextOption::AllocateShaderMemoryCallback, 0,
                       reinterpret_cast<uint64_t>(Allocate)}}),
            0u);
  // Of the columns, the total 20 and the ALU count 0x8 are passed on as written. Memory reads are
  // 3 + 4 = 7, and the miscellaneous count 5 is what remains of 20 after 8 and 7. The text behind
  // the second line is ignored.
  char All[] = "name,all_rpt,preamble_all_rpt,alu_rpt,mem.ldc,mem.ldg,bar,reg_footprint\n"
               "N/A,20,3,0x8,3,4,1,6\nmore";
  const StatisticsText Source = {sizeof(All) - 1, All};
  StatisticsText Answer = {};
  // The two tags after FilterStats have no option of their own: they are its source and its
  // answer, in this order.
  const std::vector<OptionTag> Request = {
      {CompileOption::FilterStats, 0, 1}, {0, 0, address(&Source)}, {0, 0, address(&Answer)}};
  ASSERT_EQ(D.compile(Request), 0u);
  EXPECT_STREQ(
      Answer.text,
      "Total instruction count,ALU instruction count - 32 bit,Memory read instruction count,"
      "Miscellaneous instruction count,Full precision register footprint per shader instance\n"
      "20,0x8,7,5,6");
  // The answer's size includes the terminating zero, unlike that of the source.
  EXPECT_EQ(Answer.size, strlen(Answer.text) + 1);
  // Changes "N/A" to "N-A" at the start of the second line. Source points to this array, so the
  // same request sees the change.
  All[strcspn(All, "\n") + 2] = '-'; // no line of values
  EXPECT_EQ(D.compile(Request), 1u);
}

TEST(LoadZCC, OneThreadAtATime) {
  Driver D;
  ASSERT_EQ(D.create({}), 0u);
  // The handle given to the driver is the context itself, so the state of a busy one can be set by
  // hand.
  auto &C = *static_cast<ZGPUCompiler::Context *>(D.Context);
  CompileData Running(&C);
  C.compile = &Running;
  EXPECT_EQ(D.compile({}), 37u);
  EXPECT_EQ(D.Messages, "Context already in use!\n");
  // Must be reset before Running goes out of scope, or the context would keep a dangling pointer.
  C.compile = nullptr;

  C.bound = true; // by another thread that is just coming in
  EXPECT_EQ(D.compile({}), 5u);
  EXPECT_EQ(D.Compiler.destroyContext(D.Context, nullptr), 5u);
  // The refused destruction has left the context alive. Without this reset, the Driver's
  // destructor would be refused as well.
  C.bound = false;
  EXPECT_EQ(D.compile({{CompileOption::ClientID, 0, 4}}), 0u);
}

} // namespace
