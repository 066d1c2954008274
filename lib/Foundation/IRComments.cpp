//===- IRComments.cpp - Comments behind printed instructions --------------===//
//
// Calls of the GPU's intrinsics carry their modes packed into integers. The comment
// names what is set:
//
//   ... @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, ...)    ; Bias NonBindless Tex2D
//
//===----------------------------------------------------------------------===//

#include "Foundation/Context.h"
#include "Foundation/IRText.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/FormattedStream.h"
#include <cmath>

using namespace llvm;

namespace zgpu {

namespace {

/// Writes one comment. It begins with the first item, so a line without items stays as it is.
class Comment {
public:
  explicit Comment(formatted_raw_ostream &OS) : OS(OS) {}

  void token(const Twine &Text) {
    constexpr unsigned Column = 50;
    if (!IsStarted)
      OS.PadToColumn(Column) << ';';
    IsStarted = true;
    OS << ' ' << Text;
  }
  void flag(bool Condition, const char *Name) {
    if (Condition)
      token(Name);
  }
  void field(const char *Name, uint64_t Value) { token(Twine(Name) + "=" + Twine(Value)); }

private:
  formatted_raw_ostream &OS;
  bool IsStarted = false;
};

struct BitName {
  unsigned Bit;
  const char *Name;
};

struct CodeName {
  uint64_t Code;
  const char *Name;
};

void writeFlags(Comment &C, uint64_t Word, ArrayRef<BitName> Names) {
  for (const BitName &Flag : Names)
    C.flag(Word >> Flag.Bit & 1, Flag.Name);
}

/// Returns whether the code has a name.
bool writeCode(Comment &C, uint64_t Code, ArrayRef<CodeName> Names, StringRef Before = "",
               StringRef After = "") {
  for (const CodeName &Entry : Names)
    if (Entry.Code == Code) {
      C.token(Before + Entry.Name + After);
      return true;
    }
  return false;
}

void writeBinding(Comment &C, uint64_t Descriptor) {
  C.token(Descriptor & 1 ? "Bindless" : "NonBindless");
}

//===----------------------------------------------------------------------===//
// Descriptor words
//===----------------------------------------------------------------------===//

void writeTexture(Comment &C, uint64_t D) {
  writeBinding(C, D);
  writeFlags(C, D, {{23, "Feedback"}, {24, "LowLevelFB"}});
  if (uint64_t Mask = D >> 25 & 7)
    C.field("FeedbackMask", Mask);
  if (!writeCode(C, D & 0xC, {{8, "SBuf"}, {4, "RawBuf"}, {0xC, "Buf"}}))
    writeCode(C, D & 0x70, {{0x10, "Tex1D"}, {0x20, "Tex2D"}, {0x30, "Tex3D"}, {0x40, "TexCube"}});
  writeFlags(C, D,
             {{11, "Shadow"},
              {10, "Array"},
              {8, "Proj"},
              {14, "Linear"},
              {12, "ResCheck"},
              {9, "Offset"},
              {13, "Clamp"},
              {15, "NV12WA"},
              {16, "FovSampled"},
              {17, "CBFovSampled"},
              {18, "FbFetch"}});
}

void writeUAV(Comment &C, uint64_t D) {
  writeBinding(C, D);
  writeFlags(C, D, {{6, "Signed"}, {26, "FromImage"}});
  if (!writeCode(C, D & 6, {{4, "SBuf"}, {2, "RawBuf"}, {6, "Buf"}}))
    writeCode(C, D & 0x38, {{8, "Tex1D"}, {0x10, "Tex2D"}, {0x18, "Tex3D"}, {0x20, "TexCube"}});
  writeFlags(C, D,
             {{7, "Scalar"},
              {8, "Array"},
              {9, "ImageRW"},
              {10, "ImagePackedWrite"},
              {11, "Rck"},
              {12, "Multisample"}});
}

constexpr CodeName ElementTypes[] = {{2, "f16"},  {3, "f32"},  {4, "f64"}, {5, "s8"},
                                     {6, "s16"},  {7, "s32"},  {8, "s64"}, {9, "u8"},
                                     {10, "u16"}, {11, "u32"}, {12, "u64"}};

void writeSize(Comment &C, uint64_t Value) {
  if (Value)
    C.token(Twine(Value));
}

void writeMatrixAccess(Comment &C, uint64_t D) {
  writeSize(C, D >> 16 & 0xFF);
  C.token("X");
  writeSize(C, D >> 8 & 0xFF);
  writeCode(C, D & 0xFF, ElementTypes);
  writeCode(C, D >> 24 & 0xFF,
            {{0x0E, "FoldedKLastF32"},
             {0x0F, "FoldedKLastF16"},
             {0x10, "FoldedKLastI8"},
             {0x0B, "FoldedKFirstF32"},
             {0x0C, "FoldedKFirstF16"},
             {0x0D, "FoldedKFirstI8"},
             {1, "RowMajorLinear"},
             {2, "ColMajorLinear"}});
}

void writeMatrixProduct(Comment &C, uint64_t D) {
  writeSize(C, D >> 18 & 0xFF);
  C.token("X");
  writeSize(C, D >> 34 & 0xFF);
  C.token("X");
  writeSize(C, D >> 26 & 0xFF);

  // The layout closes the parenthesis that the type opens.
  constexpr CodeName Layouts[] = {{0x0E, "FoldedKLastF32"}, {0x0B, "FoldedKLastF32"},
                                  {0x0F, "FoldedKLastF16"}, {0x0C, "FoldedKLastF16"},
                                  {0x10, "FoldedKLastI8"},  {0x0D, "FoldedKLastI8"},
                                  {1, "RowMajorLinear"},    {2, "ColMajorLinear"}};
  writeCode(C, D >> 42 & 0xF, ElementTypes, "matA(");
  writeCode(C, D & 0xFF, Layouts, "", ")");
  writeCode(C, D >> 46 & 0xF, ElementTypes, "matB(");
  writeCode(C, D >> 8 & 0xFF, Layouts, "", ")");
  writeCode(C, D >> 50 & 0xF, ElementTypes, "matC(", ")");
  writeFlags(C, D, {{16, "accumulate"}, {17, "saturate"}});
}

void writeCall(Comment &C, const Instruction &I) {
  unsigned ID = getIntrinsicID(&I);
  auto Constant = [&](unsigned Operand) -> Optional<uint64_t> {
    auto *Value = dyn_cast<ConstantInt>(I.getOperand(Operand));
    return Value ? Optional<uint64_t>(Value->getZExtValue()) : None;
  };
  auto WriteMode = [&](ArrayRef<CodeName> Names) {
    if (Optional<uint64_t> Mode = Constant(4))
      writeCode(C, *Mode, Names);
  };
  auto Write = [&](void (*WriteDescriptor)(Comment &, uint64_t)) {
    if (Optional<uint64_t> Descriptor = Constant(0))
      WriteDescriptor(C, *Descriptor);
  };
  switch (ID) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_fsample16_packed:
    WriteMode({{1, "Bias"}, {2, "Level"}, {3, "QuadGrad"}, {4, "PixelGrad"}});
    return Write(writeTexture);
  case Intrinsic::zgpu_isample:
    WriteMode({{1, "Level"}, {2, "Multisample"}});
    return Write(writeTexture);
  case Intrinsic::zgpu_ldc:
    return Write(writeBinding);
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
    return Write(writeUAV);
  case Intrinsic::zgpu_ldm:
  case Intrinsic::zgpu_stm:
    return Write(writeMatrixAccess);
  case Intrinsic::zgpu_malu_wmma:
    return Write(writeMatrixProduct);
  default:
    return;
  }
}

//===----------------------------------------------------------------------===//
// Floats
//===----------------------------------------------------------------------===//

/// LLVM prints a float in hexadecimal when six digits don't say it all. Those get a comment.
void writeFloat(Comment &C, unsigned Operand, const ConstantFP &Constant) {
  APFloat Exact = Constant.getValueAPF();
  bool LosesInfo;
  Exact.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven, &LosesInfo);
  double Value = Exact.convertToDouble();
  std::string Text;
  raw_string_ostream(Text) << format("%e", Value);
  if (std::isfinite(Value)) {
    APFloat Printed(APFloat::IEEEdouble());
    cantFail(Printed.convertFromString(Text, APFloat::rmNearestTiesToEven).takeError());
    if (Printed.bitwiseIsEqual(Exact))
      return;
  }
  C.token("Op" + Twine(Operand) + "=~" + Text);
}

} // namespace

void GpuOpCommentWriter::printInfoComment(const Value &V, formatted_raw_ostream &OS) {
  auto *I = dyn_cast<Instruction>(&V);
  if (!I)
    return;
  Comment C(OS);
  writeCall(C, *I);
  for (const Use &Operand : I->operands())
    if (auto *Constant = dyn_cast<ConstantFP>(Operand))
      if (Constant->getType()->isHalfTy() || Constant->getType()->isFloatTy() ||
          Constant->getType()->isDoubleTy())
        writeFloat(C, Operand.getOperandNo(), *Constant);
}

} // namespace zgpu
