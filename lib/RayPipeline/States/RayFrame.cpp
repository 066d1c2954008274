/*
 * Lays out one shader's frame on the ray's stack, handing out places from front to back. End moves
 * on with each allocation, and getSize() adds two closing words once the frame is needed. If the
 * frame is listed, allocations are also noted for print().
 */
#include "RayPipeline/States/RayFrame.h"
#include "llvm/IR/Instruction.h"
#include "llvm/Support/FormattedStream.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {

static constexpr uint32_t WordBytes = 4, LaunchIdBytes = 12;

RayFrame::RayFrame(bool IsFirst, bool IsListed)
    : FirstByte(IsFirst ? LaunchIdBytes : 0), End(FirstByte), IsListed(IsListed) {
  if (IsFirst)
    Places.push_back({"Global", 0, LaunchIdBytes, "launchID"});
}

uint32_t RayFrame::allocate(uint64_t Bytes, const Value &For) {
  const uint32_t Offset = End;
  // Whole words keep the offsets multiples of four: 5 bytes at offset 12 put the next place at 20.
  End += alignTo(Bytes, WordBytes);
  if (!IsListed)
    return Offset;
  std::string Name;
  raw_string_ostream OS(Name);
  if (isa<Instruction>(For))
    For.print(OS); // numbers all values of the function
  else
    OS << For.getName();
  Places.push_back({"FPRel", Offset, uint32_t(Bytes), StringRef(OS.str()).trim().str()});
  return Offset;
}

// The launch ID alone doesn't make a frame necessary. With one word allocated behind it the size
// is 12 + 4 + 8 = 24.
uint32_t RayFrame::getSize() const { return Waits || End != FirstByte ? End + 2 * WordBytes : 0; }

void RayFrame::print(raw_ostream &OS, StringRef Shader) const {
  OS << "\nStack Layout for " << Shader << " (total = " << getSize() << ")\n ";
  formatted_raw_ostream Table(OS);
  Table << "| Offset";
  Table.PadToColumn(9) << "| Type";
  Table.PadToColumn(16) << "| Size";
  Table.PadToColumn(22) << "| Name\n---------------------------\n";
  auto PrintPlace = [&](StringRef Base, const Place &P) {
    Table.PadToColumn(3) << Base << P.Offset;
    Table.PadToColumn(12) << P.Kind;
    Table.PadToColumn(19) << P.Size;
    Table.PadToColumn(26) << P.Name << '\n';
  };
  for (const Place &P : Places)
    PrintPlace(StringRef(P.Kind) == "Global" ? "" : "FP+", P);
  if (getSize()) {
    PrintPlace("SP-", {"Arg", 2 * WordBytes, WordBytes, "NextContinuationSubstate"});
    PrintPlace("SP-", {"FP", WordBytes, WordBytes, "PrevFrameOffsetForPush"});
  }
  Table << "---------------------------\n";
}

} // namespace zcc
