/*
 * Puts calls of library functions for rays into a shader's module. A name is looked up in the
 * library, which is parsed at the first lookup and then kept; importFunction declares the function
 * in the shader and notes it in ImportedFunctions; linkImportedFunctions later hands that set to
 * BCTool, which supplies the bodies. So LibraryData has to be set before the first lookup, the
 * variant flags before the calls that they should affect, and an insertion point before a call is
 * built. The rest turns handles of acceleration structures into root addresses and rewrites
 * accesses to arrays of them.
 */
#include "Frontend/Rays/RTCodeGenHelper.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "Frontend/Rays/BCTool.h"
#include "Frontend/Rays/RayLibrary.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

RTCodeGenHelper::RTCodeGenHelper(Module &ShaderModule, const CompileData &Data)
    : ShaderModule(ShaderModule), Data(Data), Builder(ShaderModule.getContext()) {}

RTCodeGenHelper::~RTCodeGenHelper() = default;

void RTCodeGenHelper::setInsertPoint(BasicBlock *Block, DebugLoc Scope) {
  Builder.SetInsertPoint(Block);
  // An empty Scope, the default, clears the location, so that new instructions don't keep one from
  // an earlier place. The other overload takes the location of the instruction itself.
  Builder.SetCurrentDebugLocation(std::move(Scope));
}

void RTCodeGenHelper::setInsertPoint(Instruction *Before) { Builder.SetInsertPoint(Before); }

//===----------------------------------------------------------------------===//
// The library
//===----------------------------------------------------------------------===//

void RTCodeGenHelper::loadLibraryModule(ArrayRef<uint8_t> Bytes) {
  std::string Problem;
  // The library is read into the shader's context, because types can be compared and shared only
  // within one context. Loading again frees the previous module, and with it all functions that
  // findLibraryFunction has returned.
  MFF = readRayLibrary(ShaderModule.getContext(), Bytes.empty() ? getRayLibrary(Data) : Bytes,
                       Problem);
  if (!MFF)
    zgpu::jumpToRecoveryPoint(("false && errorMsg.c_str(): " + Problem).c_str());
}

Function *RTCodeGenHelper::findLibraryFunction(StringRef Name) {
  if (!MFF)
    loadLibraryModule(LibraryData);
  return MFF->getFunction(Name);
}

std::string RTCodeGenHelper::getVariantName(StringRef Name) const {
  const bool HasTraversalUnit =
      zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL);
  // The TTU variant needs both the flag and the chip's feature, and it wins over the restart
  // variant. With both flags set, "proceed" becomes "proceed__RT_TTU" on a chip with the unit and
  // "proceed__RT" on one without.
  return (Name + (UseTTUVariant && HasTraversalUnit ? "__RT_TTU"
                  : UseRestartTraceVariant          ? "__RT"
                                                    : ""))
      .str();
}

Function *RTCodeGenHelper::importFunction(StringRef Name, Function **LibraryFunction) {
  Function *Source = findLibraryFunction(Name);
  assert(Source && "srcFn && \"the requested function is not found in the file\"");
  if (LibraryFunction)
    *LibraryFunction = Source;
  Function *Declared = ShaderModule.getFunction(Name);
  // A shader may have a function of its own with this name. One with a body or another type is
  // renamed; its callers refer to the object and not to the name, so they stay with it. A fitting
  // declaration is used again.
  if (Declared &&
      (!Declared->isDeclaration() || Declared->getFunctionType() != Source->getFunctionType())) {
    Declared->setName(Name + ".own"); // the shader's
    Declared = nullptr;
  }
  if (!Declared)
    Declared = Function::Create(Source->getFunctionType(), GlobalValue::ExternalLinkage, Name,
                                ShaderModule);
  // The set keeps one entry for a function that is imported repeatedly, and the order of the first
  // imports.
  ImportedFunctions.insert(Declared);
  return Declared;
}

CallInst *RTCodeGenHelper::createCall(Function *Callee, ArrayRef<Value *> Arguments) {
  assert(Callee && "callee != NULL && \"callee is not defined\"");
  CallInst *Call = Builder.CreateCall(Callee, Arguments);
  Call->setDoesNotThrow();
  return Call;
}

void RTCodeGenHelper::linkImportedFunctions() {
  if (ImportedFunctions.empty())
    return;
  assert(MFF && "MFF.get() != NULL && \"No loaded module\"");
  BCTool(ShaderModule, *MFF).linkFunctions(ImportedFunctions.getArrayRef(), DeclarationOnlyNames);
  ImportedFunctions.clear();
  // This has to follow the link: the calls that ask for options come into the shader with the
  // copied bodies.
  resolveCompilerOptionCalls(ShaderModule, Data);
}

//===----------------------------------------------------------------------===//
// Ray queries
//===----------------------------------------------------------------------===//

Type *RTCodeGenHelper::getRayQueryType() {
  // The first parameter of "proceed" points to the query, so its pointee is the type to allocate.
  // It is taken from the variant that the flags select at this moment.
  const Function *Proceed = findLibraryFunction(getVariantName("proceed"));
  return Proceed ? Proceed->getArg(0)->getType()->getPointerElementType() : nullptr;
}

CallInst *RTCodeGenHelper::callQueryFunction(StringRef Name, ArrayRef<Value *> Arguments,
                                             const char *Missing) {
  const std::string Variant = getVariantName(Name);
  // The check comes first because importFunction only asserts that the name exists.
  if (!findLibraryFunction(Variant))
    zgpu::jumpToRecoveryPoint(Missing);
  return createCall(importFunction(Variant), Arguments);
}

CallInst *RTCodeGenHelper::createRayQueryCall(StringRef Name, Value *Query, Value *Operand) {
  SmallVector<Value *, 2> Arguments = {Query};
  if (Operand)
    Arguments.push_back(Operand);
  return callQueryFunction(Name, Arguments, "srcFn && \"Ray query call not supported.\"");
}

CallInst *RTCodeGenHelper::createRayQueryProceed(Value *Query) {
  ShaderModule.getOrInsertNamedMetadata(zgpu::ModuleName::ForceRayTracing);
  return callQueryFunction("proceed", Query, "srcFn && \"RayQueryProceed is not supported\"");
}

CallInst *RTCodeGenHelper::createRayQueryTerminate(Value *Query) {
  return callQueryFunction("terminate", Query, "srcFn && \"RayQueryTerminate is not suppported\"");
}

Function *RTCodeGenHelper::getRayQueryInitialize() {
  const std::string Variant = getVariantName("ray_initialize");
  if (!findLibraryFunction(Variant))
    zgpu::jumpToRecoveryPoint("srcFn && \"RayQueryInitialize is not supported\"");
  return importFunction(Variant);
}

//===----------------------------------------------------------------------===//
// Acceleration structures
//===----------------------------------------------------------------------===//

BasicBlock *RTCodeGenHelper::resolveAccelStruct(ResolvedStructure &Result, Value *Word0,
                                                Value *Word1, Value *Word2, Value *Override) {
  constexpr unsigned RootAt = 24;
  LLVMContext &Context = ShaderModule.getContext();
  Type *Pair = FixedVectorType::get(Builder.getInt32Ty(), 2);
  // The builder must be at the end of a block without a terminator, since the conditional branch
  // below becomes its terminator.
  BasicBlock *Before = Builder.GetInsertBlock();
  Function *F = Before->getParent();
  // Each new block goes in front of a given one, so the final order is Before, ByAddress, BySlot,
  // Next.
  BasicBlock *Next = BasicBlock::Create(Context, "", F, Before->getNextNode());
  BasicBlock *ByAddress = BasicBlock::Create(Context, "", F, Next);
  BasicBlock *BySlot = BasicBlock::Create(Context, "", F, Next);

  // Emits the load wherever the builder stands at the time of the call: in ByAddress, or in Next
  // after the join.
  auto LoadRoot = [&](Value *Structure) {
    Value *Address = Builder.CreateBitCast(Structure, Builder.getInt64Ty());
    Value *Place = Builder.CreateIntToPtr(Builder.CreateAdd(Address, Builder.getInt64(RootAt)),
                                          Pair->getPointerTo(zgpu::AddressSpace::Global));
    return Builder.CreateAlignedLoad(Pair, Place, Align(8));
  };
  Value *HasAddress = Builder.CreateICmpEQ(Word2, Builder.getInt32(1));
  Builder.CreateCondBr(HasAddress, ByAddress, BySlot);

  Builder.SetInsertPoint(ByAddress);
  Value *Address = Builder.CreateInsertElement(UndefValue::get(Pair), Word0, uint64_t(0));
  Address = Builder.CreateInsertElement(Address, Word1, 1);
  Value *RootOfAddress = UseIndirectASharp ? nullptr : LoadRoot(Address);
  Builder.CreateBr(Next);

  Builder.SetInsertPoint(BySlot);
  // Override replaces the descriptor set only; the slot is still Word1.
  Value *Set = Override ? Override : Word0;
  Value *Bound = Builder.CreateCall(
      zgpu::Intrinsic::getDeclaration(&ShaderModule, zgpu::Intrinsic::zgpu_get_resbase, {}),
      {Builder.getInt32(1), Set, Word1});
  Builder.CreateBr(Next);

  Builder.SetInsertPoint(Next);
  auto Join = [&](Value *OfAddress, Value *OfSlot) {
    PHINode *Phi = Builder.CreatePHI(Pair, 2);
    Phi->addIncoming(OfAddress, ByAddress);
    Phi->addIncoming(OfSlot, BySlot);
    return Phi;
  };
  if (UseIndirectASharp) {
    // What is bound is the descriptor itself, so all structures have an address.
    Value *Structure = Join(Address, Bound);
    // The phi has to come before the load, as phis must stand at the top of their block.
    Result = {Set, Word1, LoadRoot(Structure), Structure, Builder.getTrue()};
    return Next;
  }
  Value *Root = Join(RootOfAddress, Bound);
  // A slot yields just the root, so the structure is zero on that path and isAddress tells the two
  // apart.
  Result = {Set, Word1, Root, Join(Address, Constant::getNullValue(Pair)), HasAddress};
  return Next;
}

void RTCodeGenHelper::collectAccelStructGeps(User *Use,
                                             SmallVectorImpl<GetElementPtrInst *> &Geps) {
  auto *Gep = dyn_cast<GetElementPtrInst>(Use);
  assert(Gep && "user of AS array should be a gep");
  // A gep that still yields an array is only a step on the way. For [4 x [2 x T]], one that yields
  // [2 x T] is followed to its users, and one that yields T is collected.
  if (!Gep->getResultElementType()->isArrayTy()) {
    Geps.push_back(Gep);
    return;
  }
  for (User *Inner : Gep->users())
    collectAccelStructGeps(Inner, Geps);
}

Value *RTCodeGenHelper::createAccelStructIndexGep(GetElementPtrInst *Gep) {
  Value *Base;
  if (auto *Outer = dyn_cast<GetElementPtrInst>(Gep->getPointerOperand())) {
    Base = createAccelStructIndexGep(Outer);
  } else {
    SmallVector<uint64_t, 4> Dimensions;
    Type *Ty = Gep->getSourceElementType();
    for (; Ty->isArrayTy(); Ty = Ty->getArrayElementType())
      Dimensions.push_back(Ty->getArrayNumElements());
    Ty = Type::getInt32Ty(Gep->getContext());
    // The innermost dimension is wrapped first: {4, 2} gives [2 x i32] and then [4 x [2 x i32]].
    for (uint64_t Size : reverse(Dimensions))
      Ty = ArrayType::get(Ty, Size);
    Base = ConstantPointerNull::get(Ty->getPointerTo());
  }
  const SmallVector<Value *, 4> Indices(Gep->indices());
  // With the base at null, the address is itself the flat index times 4: indices 0, 3, 1 into [4 x
  // [2 x i32]] give (3 * 2 + 1) * 4 = 28. Inserted before Gep, it can use the same index values.
  return GetElementPtrInst::Create(Base->getType()->getPointerElementType(), Base, Indices, "",
                                   Gep);
}

} // namespace zcc
