//===- IREmitter.cpp - The module that a front end fills --------------------===//

#include "Frontend/Builder/IREmitter.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zcc {

namespace {

/// What `__tessaly_gShaderLang` says of a kind of shader, and the flag that tells ray shaders
/// apart.
struct LanguageOfShader {
  uint32_t StageCode;
  StringLiteral ModuleFlag;
};

constexpr LanguageOfShader Languages[] = {
    {0, ""},
    {8, ""},
    {9, ""},
    {2, ""},
    {1, ""},
    {7, ""},
    {10, ""},
    {11, ""},
    {12, zgpu::ModuleName::RaygenShader},
    {12, zgpu::ModuleName::IntersectionShader},
    {12, zgpu::ModuleName::AnyhitShader},
    {12, zgpu::ModuleName::ClosesthitShader},
    {12, zgpu::ModuleName::MissShader},
    {12, zgpu::ModuleName::CallableShader},
};

/// The language of graphics shaders, in the same record.
constexpr uint32_t GraphicsLanguage = 15;

} // namespace

IREmitter::IREmitter(LLVMContext &Context, StringRef ModuleName, StringRef Triple,
                     StringRef DataLayout)
    : Context(Context) {
  zgpu::setTargetTriple(Context, Triple);
  Module = std::make_unique<llvm::Module>(ModuleName, Context);
  Module->setTargetTriple(Triple);
  if (!DataLayout.empty())
    Module->setDataLayout(DataLayout);
}

IREmitter::~IREmitter() = default;

void IREmitter::initLang(unsigned ShaderType) {
  assert(Module && "Init Lang: LLVM module doesn't exist");
  if (ShaderType >= array_lengthof(Languages))
    llvm_unreachable("Unsupported shader type");

  const LanguageOfShader &Language = Languages[ShaderType];
  const uint32_t Words[] = {Language.StageCode, GraphicsLanguage, 0, 0};
  Constant *Record = ConstantDataVector::get(Context, Words);
  auto *GV = new GlobalVariable(*Module, Record->getType(), true, GlobalValue::ExternalLinkage,
                                Record, zgpu::ModuleName::ShaderLang);
  GV->setAlignment(Align(16));
  if (!Language.ModuleFlag.empty())
    Module->addModuleFlag(llvm::Module::Error, Language.ModuleFlag, 1);
}

std::unique_ptr<Module> IREmitter::releaseModule() {
  NamedAddrSpaceList = nullptr;
  return std::move(Module);
}

BasicBlock *IREmitter::createDetachedBlock(const Twine &Name) {
  DetachedBlock.reset(BasicBlock::Create(Context, Name));
  return DetachedBlock.get();
}

NamedMDNode *IREmitter::getNamedAddrSpaceList() {
  if (!NamedAddrSpaceList)
    NamedAddrSpaceList = Module->getOrInsertNamedMetadata(zgpu::ModuleName::NamedAddrspaceBases);
  return NamedAddrSpaceList;
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

void IREmitter::setDebugLineInfo(Instruction *I) const {
  assert(I && "setDebugLineInfo: undefined instruction");
  if (EmitDebugLines && DebugScope && DebugLines.back() != NoSourceLine)
    I->setDebugLoc(DILocation::get(Context, DebugLines.back(), 0, DebugScope));
}

void IREmitter::applyPrecision(Instruction *I, PrecisionKind Precision) {
  if ((Cost += zgpu::getCost(*I)) > zgpu::MostShaderCost)
    zgpu::refuseLargeShader();
  applyFloatPolicy(*I, Precision, Policy);
  if (Precision == PrecisePrecision)
    ShaderFlags |= ShaderFlag::HasPrecise;
  else if (Precision == InvariantPrecision)
    ShaderFlags |= ShaderFlag::HasInvariant;
}

Instruction *IREmitter::insertInstruction(Value *V, Instruction *Before, PrecisionKind Precision) {
  auto *I = dyn_cast_or_null<Instruction>(V);
  assert(I && "Instruction is expected.");
  setDebugLineInfo(I);
  if (!Before)
    Before = CurrentBlock->getTerminator();
  if (Before)
    I->insertBefore(Before);
  else
    CurrentBlock->getInstList().push_back(I);
  applyPrecision(I, Precision);
  return I;
}

Instruction *IREmitter::createBinaryOp(Instruction::BinaryOps Op, Value *L, Value *R,
                                       const Twine &Name, Instruction *Before) {
  assert(L && R && "an operation needs two values");
  return insertInstruction(BinaryOperator::Create(Op, L, R, Name), Before);
}

Instruction *IREmitter::createCmp(CmpInst::Predicate Predicate, Value *L, Value *R,
                                  const Twine &Name, Instruction *Before) {
  auto Op = CmpInst::isFPPredicate(Predicate) ? Instruction::FCmp : Instruction::ICmp;
  return insertInstruction(CmpInst::Create(Op, Predicate, L, R, Name), Before);
}

Instruction *IREmitter::createSelect(Value *Condition, Value *True, Value *False, const Twine &Name,
                                     Instruction *Before) {
  return insertInstruction(SelectInst::Create(Condition, True, False, Name), Before);
}

Align IREmitter::getAccessAlign(const Value *Pointer, Type *Ty) const {
  const DataLayout &DL = Module->getDataLayout();
  // A variable of the interface has its place from the driver, where a vec4 can lie at byte 4.
  if (zgpu::isNamedAddressSpace(Pointer->getType()->getPointerAddressSpace())) {
    while (Ty->isArrayTy() || Ty->isStructTy()) {
      if (Ty->isStructTy() && !Ty->getStructNumElements())
        return Align(1);
      Ty = Ty->getContainedType(0);
    }
    return Align(PowerOf2Floor(std::max<uint64_t>(DL.getTypeStoreSize(Ty->getScalarType()), 1)));
  }
  Align Natural = DL.getABITypeAlign(Ty);
  if (auto *GV = dyn_cast<GlobalVariable>(getUnderlyingObject(Pointer)))
    if (MaybeAlign Declared = GV->getAlign())
      return std::min(Natural, *Declared);
  return Natural;
}

LoadInst *IREmitter::createLoad(Value *Pointer, const Twine &Name, Instruction *Before) {
  Type *Ty = Pointer->getType()->getPointerElementType();
  auto *Load = new LoadInst(Ty, Pointer, Name, false, getAccessAlign(Pointer, Ty));
  insertInstruction(Load, Before);
  return Load;
}

Value *IREmitter::createIsInf(Value *V, Instruction *Before) {
  Type *FloatTy = V->getType();
  Type *IntTy = IntegerType::get(Context, FloatTy->getScalarSizeInBits());
  Value *Bits = insertInstruction(new BitCastInst(V, IntTy), Before);
  Value *Is[2];
  for (bool Negative : {false, true}) {
    APInt Pattern = APFloat::getInf(FloatTy->getFltSemantics(), Negative).bitcastToAPInt();
    Is[Negative] = createCmp(CmpInst::ICMP_EQ, Bits, ConstantInt::get(IntTy, Pattern), "", Before);
  }
  return createBinaryOp(Instruction::Or, Is[0], Is[1], "", Before);
}

void IREmitter::setLoopHints(Instruction *Branch, ArrayRef<LoopHint> Hints) {
  static const char *const Names[] = {nullptr,
                                      "llvm.loop.unroll.enable",
                                      "llvm.loop.unroll.disable",
                                      "llvm.loop.miniterations",
                                      "llvm.loop.maxiterations",
                                      "llvm.loop.iteration.multiple",
                                      "llvm.loop.peel.count",
                                      "llvm.loop.unroll.partial"};

  SmallVector<Metadata *, 8> Nodes = {nullptr};
  for (auto [Kind, Value] : Hints) {
    if (Kind == NoHint || Kind >= array_lengthof(Names))
      continue;
    SmallVector<Metadata *, 2> Hint = {MDString::get(Context, Names[Kind])};
    if (Kind >= HintMin && Value != NoLoopHintValue)
      Hint.push_back(ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), Value)));
    Nodes.push_back(MDNode::get(Context, Hint));
    // As long as nobody knows how many rounds there are.
    if (Kind == HintUnroll)
      Nodes.push_back(
          MDNode::get(Context, MDString::get(Context, "llvm.loop.unroll.runtime.disable")));
  }
  if (Nodes.size() == 1)
    return;
  MDNode *Loop = MDNode::getDistinct(Context, Nodes);
  Loop->replaceOperandWith(0, Loop);
  Branch->setMetadata(LLVMContext::MD_loop, Loop);
}

} // namespace zcc
