#include "Foundation/BuiltinMangling.h"
#include "llvm/IR/DerivedTypes.h"

using namespace llvm;

namespace zgpu {

/// "" for a width that no library function takes.
static StringRef getIntegerCode(bool IsSigned, unsigned Width) {
  switch (Width) {
  case 1:
    return "b";
  case 8:
    return IsSigned ? "c" : "h";
  case 16:
    return IsSigned ? "s" : "t";
  case 32:
    return IsSigned ? "i" : "j";
  case 64:
    return IsSigned ? "l" : "m";
  default:
    return "";
  }
}

void mangleScalarFloatType(const Type *T, raw_ostream &OS) {
  if (T->isVoidTy())
    OS << 'v';
  else if (T->isHalfTy())
    OS << "Dh";
  else if (T->isFloatTy())
    OS << 'f';
  else if (T->isDoubleTy())
    OS << 'd';
}

void mangleType(bool IsSigned, const Type *T, raw_ostream &OS) {
  for (;;)
    if (auto *Array = dyn_cast<ArrayType>(T)) {
      OS << 'A' << Array->getNumElements() << '_';
      T = Array->getElementType();
    } else if (auto *Vector = dyn_cast<FixedVectorType>(T)) {
      OS << "Dv" << Vector->getNumElements() << '_';
      T = Vector->getElementType();
    } else if (auto *Pointer = dyn_cast<PointerType>(T)) {
      if (unsigned Space = Pointer->getAddressSpace())
        OS << "_AddrSpace_" << Space;
      else
        OS << 'P';
      T = Pointer->getPointerElementType();
    } else if (T->isIntegerTy()) {
      OS << getIntegerCode(IsSigned, T->getIntegerBitWidth());
      return;
    } else {
      mangleScalarFloatType(T, OS);
      return;
    }
}

/// Types that take part in substitution: a second operand with the type of the first is "S_".
static bool isCompound(const Type *T) {
  return T->isPointerTy() || T->isArrayTy() || T->isVectorTy() || T->isFunctionTy() ||
         T->isStructTy();
}

void mangleBuiltinParams(StringRef BaseName, bool IsSigned, const Instruction &I, raw_ostream &OS) {
  OS << "_Z" << BaseName.size() << BaseName;
  const Type *FirstCompound = nullptr;
  for (const Use &Operand : I.operands()) {
    const Type *T = Operand->getType();
    if (T == FirstCompound) {
      OS << "S_";
      continue;
    }
    mangleType(IsSigned, T, OS);
    if (!FirstCompound && isCompound(T))
      FirstCompound = T;
  }
}

std::string mangleReturnType(const Instruction &I) {
  const Type *T = I.getType();
  return T->isIntegerTy() ? getIntegerCode(true, T->getIntegerBitWidth()).str() : "";
}

void mangleBuiltinName(StringRef BaseName, bool IsSigned, const Instruction &I, raw_ostream &OS) {
  mangleBuiltinParams(BaseName, IsSigned, I, OS);
  OS << mangleReturnType(I);
}

} // namespace zgpu
