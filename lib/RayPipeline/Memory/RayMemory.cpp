//===- RayMemory.cpp - Where a ray keeps what ------------------------------===//

#include "RayPipeline/Memory/RayMemory.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Request/CompileData.h"
#include "Request/StructuredOptions.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

static constexpr uint32_t RegisterBytes = 4;

// Logs the reason and returns Code, so that callers can refuse in a single expression.
static uint32_t refuse(CompileData &Data, uint32_t Buffer, StringRef Problem, uint32_t Code) {
  Data.infoLog +=
      ("Error: hardware buffer " + Twine(Buffer) + ", which ray shaders read, " + Problem + "\n")
          .str();
  return Code;
}

// Ties a constant from the driver to a global whose symbol info fixes its registers. A buffer that
// the request doesn't have counts as success and leaves the constant unset; createConstants()
// decides later whether it was needed. A buffer in the wrong place or too small is an error at
// once.
uint32_t RayMemory::createConstant(RayConstant Constant, StringRef Name, uint32_t Buffer,
                                   uint32_t FirstByte, uint32_t Registers) {
  const std::optional<HardwareBufferRecord> Place = findHardwareBuffer(Data, Buffer);
  if (!Place)
    return Result::Success;
  constexpr uint32_t InConstantRegisters = 20;
  if (Place->bufferLocation != InConstantRegisters)
    return refuse(Data, Buffer, "isn't in constant registers", Result::InvalidRequest);
  // FirstByte is in bytes, while the buffer's size and offset count registers. FirstByte 16 with
  // four registers gives First 4, so the buffer needs at least 8 registers.
  const uint32_t First = FirstByte / RegisterBytes;
  if (Place->bufferSize < First + Registers)
    return refuse(Data, Buffer, "is too small", Result::Missing);

  // Refers to the entry in Constants, so the global found or made below is the one that
  // getNumber() reads.
  GlobalVariable *&Global = Constants[unsigned(Constant)];
  Global = M.getGlobalVariable(Name, true);
  // A global that the module already has is used as it is and gets no second symbol info.
  if (Global)
    return Result::Success;
  Type *Ty = FixedVectorType::get(Type::getInt32Ty(M.getContext()), Registers);
  // Not marked constant, as LLVM could otherwise replace reads by the undefined initializer.
  Global =
      new GlobalVariable(M, Ty, false, GlobalValue::ExternalLinkage, UndefValue::get(Ty), Name);
  Global->setAlignment(Align(RegisterBytes));
  constexpr uint32_t IntegerType = 4;
  ModuleUpdaterHelper::addSymbolInfo(&M, Global,
                                     (Place->bufferOffset + First) | LocationField::IsPlaced,
                                     IntegerType, Registers, LGT_UNIFORM);
  return Result::Success;
}

// Goes through RayConstants.def twice, first to create the constants and then to check for needed
// ones. Codes are combined instead of returned at once, so the log names every problem of a pass.
uint32_t RayMemory::createConstants() {
  uint32_t Code = Result::Success;
#define RAY_CONSTANT(Id, Name, Buffer, FirstByte, Registers, IsNeeded)                             \
  if (RayConstant::Id != RayConstant::DispatchPointer ||                                           \
      Data.LoadCSUberDispatchDimensionsAsPointer)                                                  \
    Code |= createConstant(RayConstant::Id, Name, Buffer, FirstByte, Registers);
// Applies only while the constant is still unset, so in the list a fallback has to come after the
// entry it stands in for.
#define RAY_CONSTANT_FALLBACK(Id, Name, Buffer, FirstByte, Registers)                              \
  if (!has(RayConstant::Id))                                                                       \
    Code |= createConstant(RayConstant::Id, Name, Buffer, FirstByte, Registers);
#include "RayPipeline/Memory/RayConstants.def"
  // Stops before the second pass, which would report a refused constant as missing too.
  if (Result::failed(Code))
    return Code;

#define RAY_CONSTANT(Id, Name, Buffer, FirstByte, Registers, IsNeeded)                             \
  if (IsNeeded && !has(RayConstant::Id))                                                           \
    Code |= refuse(Data, Buffer, "is missing", Result::Missing);
#include "RayPipeline/Memory/RayConstants.def"
  return Code;
}

// Reads one 32-bit register, counted from the start of the constant and not of the hardware
// buffer. The constant must have been created.
Value *RayMemory::getNumber(IRBuilderBase &Builder, RayConstant Constant, unsigned Register,
                            const Twine &Name) {
  GlobalVariable *Global = Constants[unsigned(Constant)];
  assert(Global && "the driver hasn't given a constant that the ray pipeline reads");
  CallInst *Read = createCall(Builder, Intrinsic::zgpu_global_iget_reg,
                              {Builder.getInt32Ty(), Global->getType()},
                              {Global, Builder.getInt32(Register), Builder.getInt32(1)});
  Read->setName(Name);
  return Read;
}

// With 64-bit addresses the low half is in Register and the high half in the next one: 0x1000 and
// 0x2 give 0x200001000. With 32-bit addresses the next register isn't read.
Value *RayMemory::getAddress(IRBuilderBase &Builder, RayConstant Constant, unsigned Register,
                             const Twine &Name) {
  Value *Address = getNumber(Builder, Constant, Register);
  if (Data.Use64BitAddr) {
    Value *High =
        Builder.CreateZExt(getNumber(Builder, Constant, Register + 1), Builder.getInt64Ty());
    // The low half is extended with zeros, since a copied sign bit would overwrite the high half.
    Address = Builder.CreateOr(Builder.CreateShl(High, 32),
                               Builder.CreateZExt(Address, Builder.getInt64Ty()));
  }
  return Builder.CreateIntToPtr(Address, Builder.getInt8PtrTy(AddressSpace::Global), Name);
}

// Size and stride trade places under SwapShaderTableSizeAndStride, so this and getTableSize() must
// change together.
Value *RayMemory::getTableStride(IRBuilderBase &Builder, RayConstant Table) {
  return getNumber(Builder, Table, Data.SwapShaderTableSizeAndStride ? 4 : 2,
                   "shader.table.stride");
}

Value *RayMemory::getTableSize(IRBuilderBase &Builder, RayConstant Table) {
  return getNumber(Builder, Table, Data.SwapShaderTableSizeAndStride ? 2 : 4, "shader.table.size");
}

// Offset counts bytes whatever Ty is, because the step is made on an i8 pointer. Ty is the type
// pointed to, not that of the pointer.
Value *RayMemory::getPointer(IRBuilderBase &Builder, Value *Base, Value *Offset, Type *Ty,
                             const Twine &Name) {
  Value *Address = Builder.CreateGEP(Builder.getInt8Ty(), Base, Offset);
  return Builder.CreatePointerCast(Address, Ty->getPointerTo(AddressSpace::Global), Name);
}

} // namespace zcc
