//===- LibraryBlob_test.cpp - Parts of a pipeline on their way ------------===//

#include "Metadata/MetadataContext.h"
#include "Program/Link/LibraryBlob.h"
#include "Request/CompilerContext.h"
#include "gtest/gtest.h"

using namespace zcc;

// Has static storage so that the callback below can use it without a capture.
static std::string Memory;

TEST(LibraryBlob, PartsComeBackByTheirStages) {
  ZGPUCompiler::Context Driver;
  Driver.AllocateShaderMemoryCallback = [](uint64_t, uint64_t Size, uint32_t, const void *,
                                           uint64_t *Handle) -> void * {
    // The blob is written straight into this string, so its size is the size that the writer asked
    // for.
    Memory.assign(Size, 0);
    *Handle = 7;
    return &Memory[0];
  };
  MetadataContext Metadata;
  Metadata.attach(Driver);
  CompileData Data;
  PipelineParts Parts;
  Parts[Stage::Vertex] = "vertex";
  Parts[Stage::MeshFragment] = "pixel";
  writeLibraryBlob(Parts, Data, Metadata);
  // The parts take 6 and 5 bytes, and 52 come on top: 63 in all.
  EXPECT_EQ(Memory.size(), 52u + 6 + 5);

  PipelineParts Read;
  ASSERT_TRUE(readLibraryBlob(Memory, Read));
  EXPECT_EQ(Read[Stage::Vertex], "vertex");
  // What was stored for MeshFragment comes back as Fragment.
  EXPECT_EQ(Read[Stage::Fragment], "pixel");
  EXPECT_TRUE(Read[Stage::Mesh].empty());
  for (size_t Size : {size_t(0), size_t(51), Memory.size() - 1})
    EXPECT_FALSE(readLibraryBlob(llvm::StringRef(Memory).take_front(Size), Read)) << Size;
  // Flips one bit of each byte in turn, and no such change may go unnoticed.
  for (size_t At = 0; At != Memory.size(); ++At) {
    std::string Damaged = Memory;
    Damaged[At] ^= 4;
    EXPECT_FALSE(readLibraryBlob(Damaged, Read)) << At;
  }
  Memory.replace(32, 4, 4, 0); // as earlier versions have made them
  // Four zeros at byte 32 are accepted, although a flipped bit there was refused above.
  EXPECT_TRUE(readLibraryBlob(Memory, Read));
}
