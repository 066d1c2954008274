//===- ModuleReader.cpp - Modules from bytes that nobody has checked ------===//
//
// LLVM's readers trust their input in many places: a wrong number in bitcode makes
// them read beyond a table, and text that nests deeply enough fills the stack. A driver's
// containers have a checksum, which is looked at first. Our own programs read whatever an
// engineer gives them, so there a guard turns a bad access into a message. Signal handlers
// belong to the program, and a driver's library has none.
//
// Numbers that would make the reader fill the memory are found before.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleReader.h"
#include "Foundation/IRText.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/Bitcode/LLVMBitCodes.h"
#include "llvm/Bitstream/BitstreamReader.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/PrettyStackTrace.h"
#include "llvm/Support/SourceMgr.h"
#include <csetjmp>
#include <csignal>
#include <optional>
#include <utility>

using namespace llvm;

namespace zgpu {

namespace {

thread_local sigjmp_buf *WayOut;

void leaveReader(int Signal) {
  // Only once: with a damaged heap, the message that follows fails as well.
  if (sigjmp_buf *Buffer = std::exchange(WayOut, nullptr))
    siglongjmp(*Buffer, 1);
  signal(Signal, SIG_DFL); // what failed is tried again, and ends the process
}

/// While one lives, a bad access of its thread jumps to Buffer.
class FaultGuard final : Hold {
public:
  FaultGuard() {
    // The handler needs a stack of its own when that of the thread is full.
    stack_t Own = {};
    Own.ss_sp = Stack.get();
    Own.ss_size = StackSize;
    sigaltstack(&Own, &FormerStack);
    WayOut = &Buffer;
  }
  ~FaultGuard() { giveBack(); }
  FaultGuard(const FaultGuard &) = delete;
  FaultGuard &operator=(const FaultGuard &) = delete;

  sigjmp_buf Buffer;

private:
  void giveBack() override {
    WayOut = nullptr;
    sigaltstack(&FormerStack, nullptr);
  }
  static constexpr size_t StackSize = 64 << 10;
  stack_t FormerStack = {};
  std::unique_ptr<char[]> Stack{new char[StackSize]};
};

bool HasHandlers = false;

} // namespace

void handleBadAccessesOfReader() {
  struct sigaction Action = {};
  Action.sa_handler = leaveReader;
  Action.sa_flags = SA_ONSTACK;
  for (int Signal : {SIGSEGV, SIGBUS, SIGABRT}) // the last when a function finds its stack damaged
    sigaction(Signal, &Action, nullptr);
  HasHandlers = true;
}

//===----------------------------------------------------------------------===//
// Sizes in bitcode
//===----------------------------------------------------------------------===//

/// Does a record make the reader allocate a table with more rows than the file has bytes?
static bool isHugeTable(unsigned Block, unsigned Code, ArrayRef<uint64_t> Record, uint64_t Bytes) {
  constexpr uint32_t OfFunction = ~0u; // attributes of the function itself, not of a parameter
  if (Block == bitc::PARAMATTR_GROUP_BLOCK_ID)
    return Record.size() > 1 && Record[1] > Bytes && Record[1] != OfFunction;
  return !Record.empty() && Record[0] > Bytes &&
         ((Block == bitc::TYPE_BLOCK_ID_NEW && Code == bitc::TYPE_CODE_NUMENTRY) ||
          (Block == bitc::FUNCTION_BLOCK_ID && Code == bitc::FUNC_CODE_DECLAREBLOCKS));
}

static bool ignore(Error E) {
  consumeError(std::move(E));
  return false;
}

/// Looks for one in the block that Stream has entered. What can't be read is left to the reader,
/// which says what is wrong. Info: the abbreviations that blocks share.
static bool hasHugeTable(BitstreamCursor Stream, unsigned Block, uint64_t Bytes,
                         BitstreamBlockInfo &Info) {
  SmallVector<uint64_t, 64> Record;
  while (!Stream.AtEndOfStream()) {
    Expected<BitstreamEntry> Entry = Stream.advance();
    if (!Entry)
      return ignore(Entry.takeError());
    if (Entry->Kind == BitstreamEntry::Record && Block == bitc::MODULE_BLOCK_ID) {
      if (Expected<unsigned> Code = Stream.skipRecord(Entry->ID); !Code)
        return ignore(Code.takeError());
      continue;
    }
    if (Entry->Kind == BitstreamEntry::Record) {
      Record.clear();
      Expected<unsigned> Code = Stream.readRecord(Entry->ID, Record);
      if (!Code)
        return ignore(Code.takeError());
      if (isHugeTable(Block, *Code, Record, Bytes))
        return true;
      if (Block == bitc::FUNCTION_BLOCK_ID)
        return false; // the number of its basic blocks comes first
      continue;
    }
    if (Entry->Kind != BitstreamEntry::SubBlock)
      return false;
    BitstreamCursor Inner = Stream;
    switch (Entry->ID) {
    case bitc::BLOCKINFO_BLOCK_ID: {
      Expected<Optional<BitstreamBlockInfo>> Shared = Inner.ReadBlockInfoBlock();
      if (!Shared)
        return ignore(Shared.takeError());
      if (*Shared)
        Info = std::move(**Shared);
      break;
    }
    case bitc::MODULE_BLOCK_ID:
    case bitc::PARAMATTR_GROUP_BLOCK_ID:
    case bitc::TYPE_BLOCK_ID_NEW:
    case bitc::FUNCTION_BLOCK_ID:
      if (Error E = Inner.EnterSubBlock(Entry->ID))
        return ignore(std::move(E));
      if (hasHugeTable(std::move(Inner), Entry->ID, Bytes, Info))
        return true;
    }
    if (Error E = Stream.SkipBlock())
      return ignore(std::move(E));
  }
  return false;
}

static bool hasHugeTable(StringRef Bytes) {
  const unsigned char *Begin = Bytes.bytes_begin(), *End = Bytes.bytes_end();
  if (!isBitcode(Begin, End) ||
      (isBitcodeWrapper(Begin, End) && SkipBitcodeWrapperHeader(Begin, End, true)))
    return false;
  BitstreamCursor Stream(makeArrayRef(Begin, End));
  BitstreamBlockInfo Info;
  Stream.setBlockInfo(&Info);
  constexpr unsigned MagicBits = 32, NoBlock = ~0u;
  Expected<uint64_t> Magic = Stream.Read(MagicBits);
  if (!Magic)
    return ignore(Magic.takeError());
  return hasHugeTable(std::move(Stream), NoBlock, Bytes.size(), Info);
}

static std::unique_ptr<Module> readBitcode(MemoryBufferRef Bytes, LLVMContext &Context,
                                           SMDiagnostic &Problem) {
  Expected<std::unique_ptr<Module>> M = getLazyBitcodeModule(Bytes, Context);
  if (M && isKernelModule(M->get()))
    Context.setDiscardValueNames(false); // a driver learns the names of a kernel's arguments
  Error Failure = M ? (*M)->materializeAll() : M.takeError();
  if (!Failure)
    return std::move(*M);
  Problem =
      SMDiagnostic(Bytes.getBufferIdentifier(), SourceMgr::DK_Error, toString(std::move(Failure)));
  return nullptr;
}

/// Dumps of the compiler have names for what LLVM numbers. Who writes either form wrongly hears
/// from the reader that got further.
static std::unique_ptr<Module> readText(MemoryBufferRef Bytes, LLVMContext &Context,
                                        SMDiagnostic &Problem) {
  Context.setDiscardValueNames(false); // LLVM's reader needs them
  if (std::unique_ptr<Module> M = parseAssembly(Bytes, Problem, Context))
    return M;
  SMDiagnostic InOurs;
  std::unique_ptr<Module> M = parseModule(Bytes.getBuffer(), Context, InOurs);
  if (!M && InOurs.getLineNo() > Problem.getLineNo())
    Problem = InOurs;
  return M;
}

std::unique_ptr<Module> readModule(MemoryBufferRef Bytes, std::unique_ptr<LLVMContext> &Context,
                                   SMDiagnostic &Problem) {
  const StringRef File = Bytes.getBufferIdentifier();
  auto Refuse = [&](const Twine &Message) {
    Problem = SMDiagnostic(File, SourceMgr::DK_Error, Message.str());
    return nullptr;
  };
  const std::string Copy = Bytes.getBuffer().str(); // LLVM's reader wants a zero behind the text
  const MemoryBufferRef Buffer(Copy, File);
  const void *PrettyStack = SavePrettyStackState();
  RecoveryPoint *const Point = RecoveryPoint::getCurrent();
  std::optional<FaultGuard> Guard;
  if (HasHandlers)
    Guard.emplace();
  if (Guard && sigsetjmp(Guard->Buffer, /*savemask=*/1)) {
    RestorePrettyStackState(PrettyStack);
    RecoveryPoint::setCurrent(Point);
    Context.release(); // what is in it can't be trusted
    return Refuse("the module is damaged: it names things that it doesn't have, or it nests too "
                  "deeply");
  }
  std::unique_ptr<Module> M;
  std::optional<std::string> FailedCheck = runProtected([&] {
    const StringRef Text = Buffer.getBuffer();
    if (hasHugeTable(Text))
      Refuse("the module is damaged: a table in it has more rows than the file bytes");
    else if (isBitcode(Text.bytes_begin(), Text.bytes_end()))
      M = readBitcode(Buffer, *Context, Problem);
    else
      M = readText(Buffer, *Context, Problem);
    if (M)
      restoreIntrinsicAttributes(*M);
  });
  if (FailedCheck)
    return Refuse("the module is damaged: " + getWordsOfCheck(*FailedCheck));
  return M;
}

} // namespace zgpu
