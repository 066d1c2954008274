//===- StageCalls.cpp - What a ray shader asks of its pipeline -------------===//

#include "Frontend/Rays/StageCalls.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayStages.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Request/CompileData.h"
#include "Request/StructuredOptions.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/IR/Module.h"

using namespace llvm;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

//===----------------------------------------------------------------------===//
// Functions without a body
//===----------------------------------------------------------------------===//

std::string getTypeSuffix(Type *Ty) {
  // Examples: a <4 x float> pointer in address space 1 gives "p1v4f", a plain i32 gives "v1i", and
  // a pointer to an unnamed struct ends in "st". The width of numbers is left out, so i32 and i64
  // share a suffix; declareRayFunction keeps such functions apart by their types.
  std::string Suffix;
  if (auto *Pointer = dyn_cast<PointerType>(Ty)) {
    Suffix = "p" + std::to_string(Pointer->getAddressSpace());
    Ty = Pointer->getPointerElementType();
  }
  if (auto *Struct = dyn_cast<StructType>(Ty))
    return Suffix + (Struct->hasName() ? Struct->getName().str() : "st");
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  return Suffix + "v" + std::to_string(Vector ? Vector->getNumElements() : 1) +
         (Ty->getScalarType()->isFloatingPointTy() ? "f" : "i");
}

// Finds or creates the declaration with exactly this type. When the name belongs to a variable or
// to a function of another type, Name.1, Name.2 and so on are tried until one is free or fits.
// Types are unique within a context, so comparing pointers is enough.
Function *declareRayFunction(Module &M, StringRef Name, Type *Result, ArrayRef<Type *> Parameters) {
  auto *Ty = FunctionType::get(Result, Parameters, false);
  std::string Candidate = Name.str();
  for (unsigned Number = 1;; ++Number) {
    GlobalValue *Known = M.getNamedValue(Candidate);
    if (!Known)
      return Function::Create(Ty, GlobalValue::ExternalLinkage, Candidate, M);
    if (auto *F = dyn_cast<Function>(Known); F && F->getFunctionType() == Ty)
      return F;
    Candidate = (Name + "." + Twine(Number)).str();
  }
}

// The parameter types are read off the arguments, which means that a different argument type leads
// to a different declaration, possibly with a numbered name. No argument may be null, and the
// builder must stand in a block that already belongs to a module.
CallInst *callRayFunction(IRBuilderBase &Builder, StringRef Name, Type *Result,
                          ArrayRef<Value *> Arguments, const Twine &ValueName) {
  SmallVector<Type *, 10> Parameters;
  for (const Value *Argument : Arguments)
    Parameters.push_back(Argument->getType());
  Module &M = *Builder.GetInsertBlock()->getModule();
  CallInst *Call =
      Builder.CreateCall(declareRayFunction(M, Name, Result, Parameters), Arguments, ValueName);
  Call->setDoesNotThrow();
  return Call;
}

//===----------------------------------------------------------------------===//
// Tracing
//===----------------------------------------------------------------------===//

/// Values of the request that take the place of the shader's, for measurements.
static void applyTraceRayOverrides(IRBuilderBase &Builder, TraceRayOperands &Operands,
                                   CompileData &Data) {
  TraceRayOverride Override = {};
  // A nonzero result means that the request has no overrides, and the operands stay as they are.
  if (Data.getTraceRayOverrideData(Override))
    return;
  unsigned Bit = 0;
  // Each call consumes one bit of the mask, so the order of the calls below defines what the bits
  // mean: 0 to 4 are the five numbers, 5 is TMin, 6 is TMax and 7 to 12 are the lanes of origin
  // and direction. A mask of 0x21 replaces RayFlags and TMin. Adding or skipping a call would
  // shift all later bits.
  auto IsSet = [&] { return Override.overrideMask >> Bit++ & 1; };
  const std::pair<Value **, uint32_t> Numbers[] = {{&Operands.RayFlags, Override.rayFlags},
                                                   {&Operands.CullMask, Override.cullMask},
                                                   {&Operands.SBTOffset, Override.SBTOffset},
                                                   {&Operands.SBTStride, Override.SBTStride},
                                                   {&Operands.MissIndex, Override.missIndex}};
  for (auto [Operand, Number] : Numbers)
    if (IsSet())
      *Operand = Builder.getInt32(Number);
  auto GetFloat = [&](float V) { return ConstantFP::get(Builder.getFloatTy(), V); };
  if (IsSet())
    Operands.TMin = GetFloat(Override.tMin);
  if (IsSet())
    Operands.TMax = GetFloat(Override.tMax);
  const float Lanes[] = {Override.originX,    Override.originY,    Override.originZ,
                         Override.directionX, Override.directionY, Override.directionZ};
  for (unsigned Lane = 0; Lane != 6; ++Lane) {
    // A reference, so that each inserted lane builds on the vector with the earlier ones. Lane 4
    // changes element 1 of Direction; lanes whose bit is clear keep the shader's value.
    Value *&Vector = Lane < 3 ? Operands.Origin : Operands.Direction;
    if (IsSet())
      Vector = Builder.CreateInsertElement(Vector, GetFloat(Lanes[Lane]), Lane % 3);
  }
}

uint32_t getSkippedGeometry(const CompileData &Data) {
  // Each interface has places of its own for "no triangles" and "no boxes".
  const unsigned FirstBit = Data.isVulkan() ? 12 : 8;
  // Whichever interface is used, the two bits end up at 8 and 9. For Vulkan, 0x2000 >> 12 & 3 is
  // 2, which gives 0x200.
  return (Data.PipelineCreateFlags >> FirstBit & 3) << 8;
}

static void storePLCDOffset(IRBuilderBase &Builder, Value *Offset, uint32_t Category) {
  callRayFunction(Builder, "StorePLCDOffset", Builder.getVoidTy(),
                  {Offset, Builder.getInt32(Category)});
}

// TraceRay itself takes no arguments, so whatever it needs has to be stored by the calls before
// it, and their order matters. Operands is a copy: overrides change what is traced here, but not
// the caller's values.
void createTraceRay(IRBuilderBase &Builder, TraceRayOperands Operands, CompileData &Data) {
  applyTraceRayOverrides(Builder, Operands, Data);
  Type *Void = Builder.getVoidTy();
  callRayFunction(Builder, "StoreRayInfo", Void,
                  {Operands.Structure, Operands.RayFlags, Operands.CullMask, Operands.SBTOffset,
                   Operands.SBTStride, Operands.MissIndex, Operands.Origin, Operands.TMin,
                   Operands.Direction, Operands.TMax});
  callRayFunction(Builder, "SetupTraversal", Void, Operands.TMax);
  // Payload may be null. Then no offset is stored, and the module is marked with named metadata
  // instead.
  if (Operands.Payload)
    storePLCDOffset(Builder, Operands.Payload, zgpu::LGT_RAY_PAYLOAD);
  else
    Builder.GetInsertBlock()->getModule()->getOrInsertNamedMetadata(
        ModuleName::RayPipelineReusePayload);
  callRayFunction(Builder, "TraceRay", Void, {});
}

void createCallIndirect(IRBuilderBase &Builder, Value *ShaderIndex, Value *Data) {
  // The offset is stored under the category for callable data and is also passed to the call
  // itself.
  storePLCDOffset(Builder, Data, zgpu::LGT_CALLABLE_DATA);
  callRayFunction(Builder, "CallIndirect", Builder.getVoidTy(), {ShaderIndex, Data});
}

//===----------------------------------------------------------------------===//
// Hits
//===----------------------------------------------------------------------===//

Value *createReportHit(IRBuilderBase &Builder, Value *Distance, Value *HitKind) {
  // The attributes are where the shader has stored them.
  Value *NoAttributes = ConstantPointerNull::get(Builder.getInt32Ty()->getPointerTo());
  // The function answers with an i32; the comparison with zero makes it the i1 that a shader's
  // condition needs.
  return Builder.CreateIsNotNull(callRayFunction(Builder, "ReportHit", Builder.getInt32Ty(),
                                                 {Distance, HitKind, NoAttributes}));
}
void createIgnoreHit(IRBuilderBase &Builder) {
  callRayFunction(Builder, "IgnoreHit", Builder.getVoidTy(), {});
}
void createAcceptHitAndEndSearch(IRBuilderBase &Builder) {
  callRayFunction(Builder, "AcceptHitAndEndSearch", Builder.getVoidTy(), {});
}

//===----------------------------------------------------------------------===//
// Going on
//===----------------------------------------------------------------------===//

SmallVector<Instruction *, 8> findResumptions(const Module &M) {
  // The result holds the instruction behind each call, grouped by function and not in program
  // order. IgnoreHit and AcceptHitAndEndSearch are missing from the list because the shader
  // doesn't go on after them.
  SmallVector<Instruction *, 8> Places;
  for (StringRef Name : {"TraceRay", "CallIndirect", "ReportHit"})
    if (const Function *F = M.getFunction(Name))
      for (const User *U : F->users())
        Places.push_back(const_cast<Instruction *>(cast<CallInst>(U)->getNextNode()));
  return Places;
}

Value *createRayLane(IRBuilderBase &Builder) {
  CallInst *Call = callRayFunction(Builder, "getRayLane", Builder.getInt32Ty(), {}, "lane");
  // Reads between two traces are the same.
  Call->getCalledFunction()->setOnlyReadsMemory();
  // Together with the nounwind mark from callRayFunction, this lets LLVM drop an unused call and
  // merge two that have no write between them. It can't merge across a trace, which counts as a
  // write.
  Call->getCalledFunction()->setWillReturn();
  return Call;
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

/// A call that gives an address, always the same.
static Value *createPointerCall(IRBuilderBase &Builder, StringRef Name, Type *Ty,
                                ArrayRef<Value *> Arguments) {
  Type *Pointer = Ty->getPointerTo(zgpu::AddressSpace::Global);
  // The suffix of the pointer type goes into the name because the result type differs from one Ty
  // to the next.
  CallInst *Call = callRayFunction(Builder, (Name + getTypeSuffix(Pointer)).str(), Pointer,
                                   Arguments, "raystack.ptr");
  // Stronger than read-only: equal calls may be merged or moved even across calls that write
  // memory. That holds only because the same arguments give the same address throughout.
  Call->setDoesNotAccessMemory();
  Call->setMetadata("DisableMemCpyOpt", MDNode::get(Builder.getContext(), {}));
  return Call;
}

Value *createRayStackPointer(IRBuilderBase &Builder, Type *Ty, Value *Offset) {
  return createPointerCall(Builder, zgpu::RayStackPointer, Ty, Offset);
}

// Emits the allocation and then the pointer to it. The caller also gets the offset, from which
// createRayStackPointer can make the pointer again elsewhere in the shader.
Value *createRayStackAlloc(IRBuilderBase &Builder, Type *Ty, uint32_t Category, Value *&Offset) {
  const DataLayout &DL = Builder.GetInsertBlock()->getModule()->getDataLayout();
  auto *Pointer = Ty->getPointerTo(zgpu::AddressSpace::Global);
  // The null pointer carries no address. It brings the type into the signature, so that types with
  // the same suffix still get separate functions. The size includes the padding at the end of the
  // type.
  Offset =
      callRayFunction(Builder, "allocInRayStack" + getTypeSuffix(Pointer), Builder.getInt32Ty(),
                      {Builder.getInt32(Category), Builder.getInt32(DL.getTypeAllocSize(Ty)),
                       ConstantPointerNull::get(Pointer)},
                      "raystack.offset");
  return createRayStackPointer(Builder, Ty, Offset);
}

Value *createRayPipelinePointer(IRBuilderBase &Builder, Type *Ty, uint32_t Category,
                                uint32_t Stage) {
  return createPointerCall(Builder, zgpu::RayPipelinePointer, Ty,
                           {Builder.getInt32(Category), Builder.getInt32(Stage)});
}

Value *createShaderRecordLoad(IRBuilderBase &Builder, Value *ByteOffset, Type *Ty, uint32_t Stage) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  Type *Scalar = Ty->getScalarType();
  // Unlike getTypeSuffix, this name includes the width: <3 x float> gives "LoadSRBv3f32" and i64
  // gives "LoadSRBi64".
  const std::string Name =
      "LoadSRB" + (Vector ? "v" + std::to_string(Vector->getNumElements()) : "") +
      (Scalar->isIntegerTy() ? "i" : "f") + std::to_string(Scalar->getScalarSizeInBits());
  CallInst *Call = callRayFunction(Builder, Name, Ty, {ByteOffset, Builder.getInt32(Stage)},
                                   "shader.record.load");
  // The shader record doesn't change while a shader runs, so equal loads may be merged, even
  // across a trace.
  Call->getCalledFunction()->setDoesNotAccessMemory();
  return Call;
}

/// The type with its numbers one behind the other: arrays aren't aligned as vectors are.
static Type *getPackedType(Type *Ty) {
  // Where <3 x float> takes 16 bytes, [3 x float] takes 12. In such a layout { float, <3 x float>
  // } shrinks from 32 bytes to 16.
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return ArrayType::get(Vector->getElementType(), Vector->getNumElements());
  if (auto *Array = dyn_cast<ArrayType>(Ty))
    return ArrayType::get(getPackedType(Array->getElementType()), Array->getNumElements());
  auto *Struct = dyn_cast<StructType>(Ty);
  if (!Struct)
    return Ty;
  SmallVector<Type *, 8> Members;
  for (Type *Member : Struct->elements())
    Members.push_back(getPackedType(Member));
  // Not a packed struct in LLVM's sense: numbers keep their own alignment, so a gap before an i64
  // can remain. Members keep their count and order, which movePlace relies on when it walks both
  // types side by side.
  return StructType::get(Ty->getContext(), Members);
}

uint64_t getHitAttributeBytes(const DataLayout &DL, Type *Ty) {
  return DL.getTypeAllocSize(getPackedType(Ty));
}

/// What is at Place in a value of type From is there in one of type To.
static Value *movePlace(IRBuilderBase &Builder, const DataLayout &DL, Type *From, Type *To,
                        Value *Place) {
  // Place may be known only at run time, so the conversion is emitted as arithmetic. The element
  // number is Place / old size, and the remainder is converted within the element. For an array of
  // <3 x float> with sizes 16 and 12, place 36 is element 2 with remainder 4, which becomes 2 * 12
  // + 4 = 28.
  if (auto *Array = dyn_cast<ArrayType>(From)) {
    Type *Element = Array->getElementType(), *New = To->getArrayElementType();
    Value *Size = Builder.getInt32(DL.getTypeAllocSize(Element));
    Value *Start = Builder.CreateMul(Builder.CreateUDiv(Place, Size),
                                     Builder.getInt32(DL.getTypeAllocSize(New)));
    return Builder.CreateAdd(Start,
                             movePlace(Builder, DL, Element, New, Builder.CreateURem(Place, Size)));
  }
  auto *Struct = dyn_cast<StructType>(From);
  // Numbers and vectors end the recursion: their lanes lie at the same distances in both types.
  if (!Struct)
    return Place;
  const StructLayout *Old = DL.getStructLayout(Struct);
  const StructLayout *New = DL.getStructLayout(cast<StructType>(To));
  // The member that contains Place isn't known here, so all are computed and selects choose among
  // them. Offsets rise, so the last member that starts at or before Place wins. With { float, <3 x
  // float> } at offsets 0 and 16, then 0 and 4, place 20 first gives 20 and then 20 - 16 + 4 = 8.
  Value *Result = Place;
  for (unsigned I = 0; I != Struct->getNumElements(); ++I) {
    Value *First = Builder.getInt32(Old->getElementOffset(I));
    // For a member behind Place the subtraction wraps around. That does no harm, since the select
    // below drops the value.
    Value *Inside = movePlace(Builder, DL, Struct->getElementType(I), To->getStructElementType(I),
                              Builder.CreateSub(Place, First));
    Inside = Builder.CreateAdd(Inside, Builder.getInt32(New->getElementOffset(I)));
    Result = Builder.CreateSelect(Builder.CreateICmpUGE(Place, First), Inside, Result);
  }
  return Result;
}

Value *packHitAttributeOffset(IRBuilderBase &Builder, const DataLayout &DL, Type *Ty,
                              Value *Offset) {
  // To has to be the packed form of the same Ty, because movePlace casts its parts in step with
  // those of From.
  return movePlace(Builder, DL, Ty, getPackedType(Ty), Offset);
}

/// Attributes go as vectors, also single numbers.
static std::string getAttributeFunction(StringRef Name, FixedVectorType *Ty) {
  // <2 x float> gives "loadHitAttr.vf2" and a single i32 "loadHitAttr.vi1". The width isn't part
  // of the name.
  return (Name + ".v" + (Ty->getElementType()->isFloatingPointTy() ? "f" : "i") +
          Twine(Ty->getNumElements()))
      .str();
}

Value *createHitAttrLoad(IRBuilderBase &Builder, Value *ByteOffset, Type *Ty) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  if (Vector)
    return callRayFunction(Builder, getAttributeFunction("loadHitAttr", Vector), Ty, ByteOffset);
  // A single number is loaded as a vector with one lane and taken out again, to match how
  // createHitAttrStore wraps it.
  Vector = FixedVectorType::get(Ty, 1);
  Value *V =
      callRayFunction(Builder, getAttributeFunction("loadHitAttr", Vector), Vector, ByteOffset);
  return Builder.CreateExtractElement(V, uint64_t(0));
}

void createHitAttrStore(IRBuilderBase &Builder, Value *V, Value *ByteOffset) {
  assert(V && "store instruction has no value to store");
  // The undefined start value doesn't matter, as the only lane is overwritten at once.
  if (!V->getType()->isVectorTy())
    V = Builder.CreateInsertElement(UndefValue::get(FixedVectorType::get(V->getType(), 1)), V,
                                    uint64_t(0));
  auto *Vector = cast<FixedVectorType>(V->getType());
  callRayFunction(Builder, getAttributeFunction("storeHitAttr", Vector), Builder.getVoidTy(),
                  {ByteOffset, V});
}

//===----------------------------------------------------------------------===//
// Built-in variables
//===----------------------------------------------------------------------===//

namespace {
// What the function behind a built-in returns. Vectors stands for an array of three-float vectors,
// which takes one call for each element.
enum BuiltInType { Int, Float, Vec3, Vectors };
struct BuiltInRow {
  unsigned Qualifier;
  const char *Function;
  BuiltInType Result;
  bool TakesStage;
  const char *Name;
};
// The macro makes each entry of the list a row: it puts Evq in front of the qualifier and turns
// the function's bare name into a string. The lookup takes the first row with a matching
// qualifier.
constexpr BuiltInRow BuiltInRows[] = {
#define RAY_BUILTIN(Qualifier, Function, Result, TakesStage, Name)                                 \
  {Evq##Qualifier, #Function, Result, TakesStage, Name},
#include "Frontend/Rays/BuiltIns.def"
};
} // namespace

static Type *getBuiltInType(IRBuilderBase &Builder, BuiltInType Kind) {
  switch (Kind) {
  case Int:
    return Builder.getInt32Ty();
  case Float:
    return Builder.getFloatTy();
  // Both give the type of one call's result; for Vectors that is an element and not the whole
  // array.
  case Vec3:
  case Vectors:
    return FixedVectorType::get(Builder.getFloatTy(), 3);
  }
  llvm_unreachable("no type of a built-in");
}

/// The place of a ray in its launch, or the size of that.
static Value *createLaunchVector(IRBuilderBase &Builder, unsigned ID, Type *Ty) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  Value *Result = UndefValue::get(Ty);
  for (unsigned I = 0, E = Vector ? Vector->getNumElements() : 1; I != E; ++I) {
    // The intrinsic gives one dimension at a time. A scalar Ty gets dimension 0 only, and the
    // result is widened or cut to the element type that the shader declared.
    Value *V = zgpu::createCall(Builder, ID, {}, Builder.getInt32(I));
    V = Builder.CreateZExtOrTrunc(V, Ty->getScalarType());
    Result = Vector ? Builder.CreateInsertElement(Result, V, I) : V;
  }
  return Result;
}

// Emits the read of a built-in and converts it to Ty, the type that the shader declared. Launch
// position and size come from intrinsics, the others from the table. The result is null for a
// qualifier in neither, so callers have to check it.
Value *createRayBuiltIn(IRBuilderBase &Builder, unsigned Qualifier, uint32_t Stage, Type *Ty) {
  if (Qualifier == EvqLaunchID)
    return createLaunchVector(Builder, zgpu::Intrinsic::zgpu_rp_launchid, Ty);
  if (Qualifier == EvqLaunchSize)
    return createLaunchVector(Builder, zgpu::Intrinsic::zgpu_rp_launchsize, Ty);
  for (const BuiltInRow &Row : BuiltInRows) {
    if (Row.Qualifier != Qualifier)
      continue;
    SmallVector<Value *, 2> Arguments;
    if (Row.TakesStage)
      Arguments.push_back(Builder.getInt32(Stage));
    Type *Result = getBuiltInType(Builder, Row.Result);
    // Those of medium precision have 16 bits.
    auto Call = [&](Type *Wanted) {
      Value *V = callRayFunction(Builder, Row.Function, Result, Arguments, Row.Name);
      return Row.Result == Int ? Builder.CreateZExtOrTrunc(V, Wanted)
                               : Builder.CreateFPCast(V, Wanted);
    };
    if (Row.Result != Vectors)
      return Call(Ty);
    Value *All = UndefValue::get(Ty);
    // Makes room for the index in front of the stage, giving { index, stage } or just { index }.
    // The null must be replaced before the first call, because callRayFunction asks each argument
    // for its type.
    Arguments.insert(Arguments.begin(), nullptr);
    for (unsigned I = 0, E = Ty->getArrayNumElements(); I != E; ++I) {
      Arguments[0] = Builder.getInt32(I);
      All = Builder.CreateInsertValue(All, Call(Ty->getArrayElementType()), I);
    }
    return All;
  }
  return nullptr;
}

} // namespace zcc
