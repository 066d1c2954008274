#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "llvm/IR/DerivedTypes.h"

using namespace llvm;

namespace zgpu {

unsigned getMemTypeSizeInBytes(unsigned Code) {
  constexpr unsigned Bytes[] = {2, 4, 2, 4, 2, 4, 1, 1};
  return Code < std::size(Bytes) ? Bytes[Code] : 0;
}

unsigned getNumRegComponents(EVT VT) {
  unsigned Elements = VT.isVector() ? VT.getVectorNumElements() : 1;
  return VT.getScalarType() == MVT::i64 ? 2 * Elements : Elements;
}

EVT getRegComponentVT(EVT VT) {
  EVT Scalar = VT.getScalarType();
  if (Scalar == MVT::i64)
    return MVT::i32;
  return VT == MVT::i1 ? EVT(MVT::i8) : Scalar;
}

bool isGPROrByteRegClass(const TargetRegisterClass &RC) {
  return &RC == &ZGPU::ByteRCRegClass || ZGPURegisterInfo::isAnyGPRRegisterClass(&RC);
}

static MVT getSimpleVT(Type *T) {
  EVT VT = EVT::getEVT(T, /*HandleUnknown=*/true);
  return VT.isSimple() && VT != MVT::Other ? VT.getSimpleVT() : MVT();
}

/// What an array or a vector consists of; null for other types.
static Type *getElementType(Type *T) {
  if (auto *Array = dyn_cast<ArrayType>(T))
    return Array->getElementType();
  if (auto *Vector = dyn_cast<VectorType>(T))
    return Vector->getElementType();
  return nullptr;
}

MVT getElementValueType(const Value &V) {
  Type *T = V.getType();
  if (T->isPointerTy())
    T = T->getPointerElementType();
  while (Type *Element = getElementType(T))
    T = Element;
  return getSimpleVT(T);
}

} // namespace zgpu
