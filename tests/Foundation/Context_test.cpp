/*
 * Checks what is kept for a context and which context a thread uses. A ThreadContextScope makes a
 * context the thread's own and restores the former one at its end; slots and owned objects belong
 * to the context itself. The remaining tests cover the first error, the target triple that decides
 * between GPU and ordinary float rules, and the names built from chip ids.
 */
#include "Foundation/Context.h"
#include "gtest/gtest.h"
#include <thread>

using namespace llvm;
using namespace zgpu;

TEST(Context, BelongsToTheThread) {
  LLVMContext Mine;
  ThreadContextScope Scope(Mine);
  int A, B;
  setContextSlot(Mine, ContextSlot::CompilerContext, &A);
  std::thread([&] {
    EXPECT_EQ(getReplacementGlobalContext(), nullptr);
    LLVMContext Other;
    // Set inside the new thread, so it must not change which context the outer thread sees, nor
    // may the slot set to &B below touch Mine.
    setReplacementGlobalContext(&Other);
    EXPECT_EQ(getContextSlot(getGlobalContext(), ContextSlot::CompilerContext), nullptr);
    setContextSlot(Other, ContextSlot::CompilerContext, &B);
  }).join();
  EXPECT_EQ(getContextSlot(getGlobalContext(), ContextSlot::CompilerContext), &A);
  {
    LLVMContext Inner;
    ThreadContextScope Scope(Inner);
    EXPECT_EQ(getReplacementGlobalContext(), &Inner);
  }
  EXPECT_EQ(getReplacementGlobalContext(), &Mine);

  // A context that is deleted while it is the thread's own isn't used any more.
  auto Deleted = std::make_unique<LLVMContext>();
  ext(*Deleted);
  setReplacementGlobalContext(Deleted.get());
  Deleted.reset();
  // Deleting the context has to clear the thread's pointer, which would otherwise dangle.
  EXPECT_EQ(getReplacementGlobalContext(), nullptr);
}

TEST(Context, OwnsItsObjects) {
  static std::string Deleted;
  {
    LLVMContext Context;
    auto Set = [&](ContextObject Kind, const char *Name) {
      setExtensionEntry(Context, Kind, const_cast<char *>(Name),
                        [](void *Object) { Deleted += static_cast<char *>(Object); });
    };
    Set(ContextObject::GLSLFrontEnd, "g");
    Set(ContextObject::PassTimers, "t");
    Set(ContextObject::PassFilter, "old");
    Set(ContextObject::PassFilter, "f");
    EXPECT_EQ(Deleted, "old");
  }
  // Replacing "old" deleted it at once. The rest goes as t, f, g, which is neither the order of
  // setting nor its reverse; the front end goes last though it was set first.
  EXPECT_EQ(Deleted, "oldtfg");
}

TEST(Context, KeepsLLVMsFirstError) {
  LLVMContext Context;
  EXPECT_EQ(ext(Context).takeError(), "");
  // In a plain LLVMContext without a handler this would print the error and exit.
  Context.emitError("no such constraint");
  Context.emitError("another one");
  EXPECT_EQ(ext(Context).takeError(), "no such constraint");
  EXPECT_EQ(ext(Context).takeError(), "");
}

TEST(Context, TargetTriple) {
  const struct {
    const char *Text;
    bool IsGPU, Is64Bit;
  } Cases[] = {
      {"", false, false},
      {"zgpu", true, false},
      {"zpu-a-b", true, false},
      {"zgpu_64", true, true},
      {"p110v1-mobile-win32", true, false},
      {"q201v3_64-mobile-win32", true, true},
      {"p410v1-mobile-win32", false, false}, // no generation has this number
      {"n1", false, false},
      {"x86_64-pc-linux", false, true},
      {"arm-none-eabi", false, false},
  };
  LLVMContext Context;
  EXPECT_FALSE(getTargetTriple(Context).isGPU());
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Text);
    setTargetTriple(Context, Case.Text);
    EXPECT_EQ(getTargetTriple(Context).isGPU(), Case.IsGPU);
    EXPECT_EQ(getTargetTriple(Context).is64Bit(), Case.Is64Bit);
    EXPECT_EQ(useGPUFloatSemantics(Context), Case.IsGPU);
    EXPECT_EQ(getContextFPRoundingMode(Context), 0u);
  }
}

TEST(TargetTriple, NamesOfChips) {
  const struct {
    uint32_t ChipId;
    bool Pointers64;
    const char *Name;
  } Cases[] = {
      {0x09010203, false, "p912v4"},           {0x09010203, true, "p912v4_64"},
      {0x4E090731, false, "n907t3v2"},         {0x4E090701, false, "n907v2"},
      {0x51090731, false, "q907v50"},          {0x6F010203, false, "p11112v4"},
      {0xFFFFFFFF, true, "p255255255v256_64"}, // cut below
  };
  for (const auto &Case : Cases) {
    // A name is cut after 15 characters: p255255255v256_64 has 17 and becomes p255255255v256_. The
    // last byte is shown plus one, so 0x03 gives v4 and 0x31 gives v50, but for n907t3v2 the same
    // 0x31 is split into 3 and 1.
    std::string Name = StringRef(Case.Name).take_front(15).str();
    EXPECT_EQ(formatChipName(Case.ChipId, Case.Pointers64), Name);
    EXPECT_EQ(makeTargetTriple(Case.ChipId, Case.Pointers64), Name + "-mobile-win32");
  }
}
