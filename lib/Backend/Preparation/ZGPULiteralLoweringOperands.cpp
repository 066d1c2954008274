//===- ZGPULiteralLoweringOperands.cpp - Which operands become literals ---===//
//
// An operand stays a number where the instruction can hold it, and where it must be
// one: an index, an address, a switch's case. What doesn't fit into the budget stays
// as well; selection then moves it into a general register.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/CodeGen/TargetLowering.h"
#include "llvm/IR/InlineAsm.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Immediates
//===----------------------------------------------------------------------===//

static constexpr unsigned ImmediateBits = 10, DisplacementBits = 13;

/// Is the sum an address only? Accesses to memory have room for a number behind their base.
static bool isAddress(const Instruction &Sum) {
  // all_of is true for an empty list, so a sum without users has to be ruled out first.
  return !Sum.use_empty() &&
         all_of(Sum.users(), [](const User *U) { return isa<IntToPtrInst>(U); });
}

// True keeps C as a number, false asks for a register. An instruction that isn't listed gives
// false for each value: zgpu_imad takes even a 0 from a register.
bool ZGPULiteralLowering::isIntImmediateEncodable(const Instruction &I,
                                                  const ConstantInt &C) const {
  const APInt &V = C.getValue();
  // Ten bits reach from -512 to 511 signed and from 0 to 1023 unsigned. 600 passes only the second
  // test, a 32-bit -1 only the first.
  const bool FitsSigned = V.isSignedIntN(ImmediateBits), FitsUnsigned = V.isIntN(ImmediateBits);
  switch (I.getOpcode()) {
  case Instruction::Add:
    // A sum used only as an address may hold -4096 to 4095. There 3000 stays a number, while in
    // other sums it needs a register.
    return FitsSigned || (V.isSignedIntN(DisplacementBits) && isAddress(I));
  case Instruction::Sub:
  case Instruction::SDiv:
  case Instruction::SRem:
    return FitsSigned;
  case Instruction::Mul:
    // Products of 32 bits take 0 to 127, and only with EnableSignedImmInALU3. Other widths follow
    // the signed range.
    if (!I.getType()->isIntegerTy(32))
      return FitsSigned;
    return options().EnableSignedImmInALU3 && V.isIntN(7);
  case Instruction::UDiv:
  case Instruction::URem:
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::AShr:
  case Instruction::Alloca:
  case Instruction::Load:
  case Instruction::Store:
  case Instruction::GetElementPtr:
  case Instruction::PHI:
  case Instruction::InsertElement:
  case Instruction::ShuffleVector:
  case Instruction::ExtractValue:
  case Instruction::InsertValue:
    return FitsUnsigned;
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    // The complement counts as well: 0xFFFFFF00 is too large, but its complement is 255 and fits.
    return FitsUnsigned || (~V).isIntN(ImmediateBits);
  case Instruction::AtomicRMW: {
    auto &Atomic = cast<AtomicRMWInst>(I);
    const bool IsSum =
        Atomic.getOperation() == AtomicRMWInst::Add || Atomic.getOperation() == AtomicRMWInst::Sub;
    [[maybe_unused]] const Instruction *inst = &I;
    [[maybe_unused]] const ConstantInt *CI = &C;
    assert(inst->getOperand(1) == CI);
    // Just the steps 1 and -1 stay numbers, and for 64 bits the chip must support them too.
    return IsSum && (V.isOne() || V.isAllOnes()) &&
           (!I.getType()->isIntegerTy(64) || getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64));
  }
  case Instruction::Trunc:
  case Instruction::ZExt:
  case Instruction::UIToFP:
  case Instruction::PtrToInt:
  case Instruction::IntToPtr:
  case Instruction::BitCast:
    // Each value of up to 32 bits passes, so whatever isLiteral lets through stays a number in
    // these conversions.
    return V.isIntN(32);
  case Instruction::SExt:
  case Instruction::SIToFP:
    return V.isSignedIntN(32);
  case Instruction::ICmp:
    // Equality is not an unsigned predicate in LLVM, so eq and ne use the signed range: 600 needs
    // a register for eq but not for ult.
    return cast<ICmpInst>(I).isUnsigned() ? FitsUnsigned : FitsSigned;
  default:
    break;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_isub_sat:
  case Intrinsic::zgpu_isub_shr:
  case Intrinsic::zgpu_iadd_sat:
  case Intrinsic::zgpu_iadd_shr:
  case Intrinsic::zgpu_mul16:
  case Intrinsic::zgpu_smul24:
    return FitsSigned;
  case Intrinsic::zgpu_uadd_sat:
  case Intrinsic::zgpu_uadd_shr:
  case Intrinsic::zgpu_usub_sat:
  case Intrinsic::zgpu_usub_shr:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
  case Intrinsic::zgpu_umul16:
  case Intrinsic::zgpu_umul24:
  case Intrinsic::zgpu_umull16:
    return FitsUnsigned;
  default:
    return false;
  }
}

bool ZGPULiteralLowering::isFPImmediateEncodable(const Instruction &I, const ConstantFP &C) const {
  // The switch settles only whether the place can hold a number at all. Whether this value fits is
  // for the target to say at the end.
  switch (I.getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
  case Instruction::FDiv:
  case Instruction::FRem:
  case Instruction::FCmp:
  case Instruction::InsertElement:
    break;
  default:
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_max:
    case Intrinsic::zgpu_min:
    case Intrinsic::zgpu_add_div2:
    case Intrinsic::zgpu_add_mul2:
      break;
    // The answer changes while operands are lowered. In mad(2.0, x, 1.0) operand 0 sees a second
    // number in operand 2 and goes to a register. When operand 2 has its turn, operand 0 is a
    // read, so 1.0 may stay if the target accepts it.
    case Intrinsic::zgpu_mad:
      // A product with a sum has room for one number, and not as the second factor.
      if (options().EnableSignedImmInALU3 && !isa<ConstantFP>(I.getOperand(1)) &&
          !(isa<ConstantFP>(I.getOperand(0)) && isa<ConstantFP>(I.getOperand(2))))
        break;
      return false;
    default:
      return false;
    }
  }
  const TargetLowering &TLI = *m_targetMachine->getSubtarget().getTargetLowering();
  // With true, getEVT answers MVT::Other for a type that it can't map, instead of failing.
  return TLI.isFPImmLegal(C.getValueAPF(), EVT::getEVT(I.getType(), true), false);
}

// Takes a scalar or one element of a vector. Undef fits everywhere because any bits will do; other
// kinds of constant, such as expressions, don't fit.
bool ZGPULiteralLowering::isImmediateEncodable(const Instruction &I, const Constant &C) const {
  if (auto *Int = dyn_cast<ConstantInt>(&C))
    return isIntImmediateEncodable(I, *Int);
  if (auto *Float = dyn_cast<ConstantFP>(&C))
    return isFPImmediateEncodable(I, *Float);
  return isa<UndefValue>(C);
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

bool ZGPULiteralLowering::isLowerableOperand(const Instruction &I, unsigned Operand) {
  // This is more than a query: isLowerableInMap and isLowerableInSample may set the flag again,
  // and getLiteral reads it. lowerOperand has to follow for the same operand before the next one
  // is asked about.
  m_routeToPreamble = false;
  switch (I.getOpcode()) {
  case Instruction::InsertElement:
    // The index in operand 2 has to remain a number.
    return Operand == 1;
  case Instruction::ShuffleVector:
    return Operand < 2;
  case Instruction::ExtractElement:
  case Instruction::Switch:
  case Instruction::GetElementPtr:
    return Operand == 0;
  case Instruction::Alloca:
  case Instruction::Store:
    return false;
  case Instruction::Call:
    break;
  default:
    // Place is no obstacle for the remaining instructions; getRegisterValue decides by the value.
    return true;
  }

  auto &Call = cast<CallInst>(I);
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_add_div2:
  case Intrinsic::zgpu_add_mul2:
  case Intrinsic::zgpu_iadd_sat:
  case Intrinsic::zgpu_iadd_shr:
  case Intrinsic::zgpu_isub_sat:
  case Intrinsic::zgpu_isub_shr:
  case Intrinsic::zgpu_uadd_sat:
  case Intrinsic::zgpu_uadd_shr:
  case Intrinsic::zgpu_usub_sat:
  case Intrinsic::zgpu_usub_shr:
  case Intrinsic::zgpu_imad:
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_mmadsh:
  case Intrinsic::zgpu_mul16:
  case Intrinsic::zgpu_roundaz:
  case Intrinsic::zgpu_roundne:
  case Intrinsic::zgpu_selge:
  case Intrinsic::zgpu_smad24:
  case Intrinsic::zgpu_smul24:
  case Intrinsic::zgpu_umad:
  case Intrinsic::zgpu_umad24:
  case Intrinsic::zgpu_umadsh:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
  case Intrinsic::zgpu_umul16:
  case Intrinsic::zgpu_umul24:
  case Intrinsic::zgpu_umull16:
    return true;
  case Intrinsic::zgpu_iselx:
    return Operand == 2;
  case Intrinsic::zgpu_fcreate_map2:
  case Intrinsic::zgpu_fcreate_map3:
  case Intrinsic::zgpu_fcreate_map4:
  case Intrinsic::zgpu_fcreate_map8:
  case Intrinsic::zgpu_fcreate_map16:
  case Intrinsic::zgpu_fcreate_map60:
  case Intrinsic::zgpu_icreate_map2:
  case Intrinsic::zgpu_icreate_map3:
  case Intrinsic::zgpu_icreate_map4:
  case Intrinsic::zgpu_icreate_map8:
  case Intrinsic::zgpu_icreate_map16:
    return isLowerableInMap(Call);
  case Intrinsic::zgpu_fsample:
    return Operand == 6 && isLowerableInSample(Call);
  case Intrinsic::zgpu_global_fset_reg:
  case Intrinsic::zgpu_global_iset_reg:
    return Operand == 1 && isLowerableInOutput();
  default:
    return false;
  }
}

/// The first user in the order of V's uses; null when there is none.
static const User *getFirstUser(const Value &V) {
  return V.use_empty() ? nullptr : *V.user_begin();
}

/// Coordinates that a fetch takes from constant registers must lie side by side there, so each one
/// gets a register of its own.
bool ZGPULiteralLowering::isLowerableInMap(const CallInst &Map) {
  // The kind of fetch is judged by the first user alone, while the routing at the end looks at all
  // users.
  const User *FirstUser = getFirstUser(Map);
  const unsigned UserID = getIntrinsicID(FirstUser);
  // With shared constants a map is turned down only if EnableAliasTP is on and its first user is
  // one of these fetches.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHARED_CONSTANTS) && !m_isLang8to13) {
    if (options().EnableAliasTP)
      switch (UserID) {
      case Intrinsic::zgpu_fsample:
      case Intrinsic::zgpu_fsample16_packed:
      case Intrinsic::zgpu_gather_4x:
      case Intrinsic::zgpu_sampler:
      case Intrinsic::zgpu_samplergq:
      case Intrinsic::zgpu_isample:
        return false;
      default:
        break;
      }
  } else {
    if (!options().Enable3rdCoordForInitialTexture)
      return false;
    // Without shared constants just two fetches qualify, and zgpu_fsample also needs a constant
    // mode other than 4.
    if (UserID == Intrinsic::zgpu_fsample) {
      auto *Mode = dyn_cast<ConstantInt>(cast<CallInst>(FirstUser)->getArgOperand(4));
      if (!Mode || Mode->equalsInt(4))
        return false;
    } else if (UserID != Intrinsic::zgpu_fsample16_packed) {
      return false;
    }
  }
  // One user that is neither inline assembly nor zgpu_store_uav is enough for the preamble.
  // getLiteral then skips its reuse of equal literals, so the coordinates (0.5, 0.5) become two
  // globals.
  m_routeToPreamble = !all_of(Map.users(), [](const User *U) {
    auto *Call = dyn_cast<CallBase>(U);
    return (Call && Call->isInlineAsm()) || getIntrinsicID(U) == Intrinsic::zgpu_store_uav;
  });
  return true;
}

/// The level or third coordinate of a fetch that can start before the shader does.
bool ZGPULiteralLowering::isLowerableInSample(const CallInst &Sample) {
  if (!options().Enable3rdCoordForInitialTexture || Sample.use_empty())
    return false;
  // A constant mode must be 1, or 2 with a level other than zero: mode 2 is refused with level 0.0
  // and accepted with 1.5. A mode that isn't constant passes.
  if (auto *Mode = dyn_cast<ConstantInt>(Sample.getArgOperand(4))) {
    auto *Level = dyn_cast<Constant>(Sample.getArgOperand(6));
    if (!Mode->isOne() && !(Mode->equalsInt(2) && !(Level && Level->isNullValue())))
      return false;
  }
  // Assigns and answers at once: the flag is set only when the operand is accepted.
  return m_routeToPreamble = true;
}

/// A fragment shader with one colour can leave writing a constant one to the hardware.
bool ZGPULiteralLowering::isLowerableInOutput() const {
  const CompileOptions &Opts = options();
  const bool WritesEarly = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_OUTPUTS) &&
                           Opts.EnableAliasRT && Opts.EnableEarlyPreamble;
  const NamedMDNode *Outputs = m_module->getNamedMetadata(ModuleName::SymbolsOutput);
  // The test for a missing list has to come before its operands are counted.
  if (!(Opts.EnableConstColorBypass || WritesEarly) || m_shaderType != ShaderType::Fragment ||
      !Outputs || Outputs->getNumOperands() != 1)
    return false;
  ZGPUSymbolInfo Symbol;
  ZGPUSymbolInfo::readFromMDNode(Outputs->getOperand(0), Symbol);
  // The single output must have location 0, and its first element must be 0 too; without a list of
  // elements its id is taken instead.
  return !Symbol.getLocation() &&
         !(Symbol.Elements.empty() ? Symbol.getId() : Symbol.Elements.front());
}

/// Does U need V as an address? An integer that becomes a pointer is one only in global memory.
static bool needsAddress(const Instruction &U, const Value &V) {
  // Pointers to other address spaces leave early, so an integer converted to one may still come
  // from a register.
  if (auto *Pointer = dyn_cast<IntToPtrInst>(&U))
    if (Pointer->getAddressSpace() != 1)
      return false;
  return isUsedAsAddressOrIndex(&U, &V);
}

// One user that needs the address is enough here to leave the whole sum alone, whereas isAddress
// asks it of all users.
static bool isAddressComputation(const Instruction &I) {
  if (I.getOpcode() != Instruction::Add && I.getOpcode() != Instruction::Or)
    return false;
  return any_of(I.operands(), [](const Use &U) { return isa<Constant>(U); }) &&
         any_of(I.users(), [&](const User *U) { return needsAddress(*cast<Instruction>(U), I); });
}

/// For each operand of inline assembly, whether it must come from a constant register.
static SmallVector<bool, 8> getConstantOperands(const CallBase &Call) {
  SmallVector<bool, 8> Result;
  // Entries begin with the first input, so that entry N belongs to argument N: "=r,r,c" gives
  // {false, true}. Clobbers behind the inputs add entries as well, but these lie past the last
  // argument.
  for (const InlineAsm::ConstraintInfo &Info :
       cast<InlineAsm>(Call.getCalledOperand())->ParseConstraints())
    if (Info.Type == InlineAsm::isInput || !Result.empty())
      Result.push_back(Info.Codes.size() == 1 && Info.Codes[0] == "c");
  return Result;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// Can a constant register hold C? Wide integers are split into words before selection, and truth
/// values belong to the forms of logic that selection looks for.
static bool isLiteral(const Value *V) {
  auto *C = dyn_cast<Constant>(V);
  if (!C || isa<UndefValue>(C) || C->getType()->isPtrOrPtrVectorTy())
    return false;
  Type *Scalar = C->getType()->getScalarType();
  if (Scalar->isIntegerTy() && Scalar->getIntegerBitWidth() > 32)
    return false;
  // This leaves 8, 16 and 32 bits; i1 and odd widths such as i24 are out.
  if (auto *Int = dyn_cast<ConstantInt>(C))
    return Int->getBitWidth() >= 8 && isPowerOf2_32(Int->getBitWidth());
  // An element that is an expression rules out the whole vector. Narrow or odd element widths are
  // left to getRegisterValue.
  if (isa<ConstantVector>(C))
    return all_of(C->operands(), [](const Use &U) {
      return isa<ConstantInt>(U) || isa<ConstantFP>(U) || isa<UndefValue>(U);
    });
  return isa<ConstantFP>(C) || isa<ConstantDataVector>(C) ||
         (isa<ConstantAggregateZero>(C) && C->getType()->isVectorTy());
}

static bool hasNaN(const Constant &C) {
  if (auto *Float = dyn_cast<ConstantFP>(&C))
    return Float->isNaN();
  auto *Vector = dyn_cast<FixedVectorType>(C.getType());
  // A scalar that isn't a float has no elements to visit and gives false.
  for (unsigned I = 0, E = Vector ? Vector->getNumElements() : 0; I != E; ++I)
    if (hasNaN(*C.getAggregateElement(I)))
      return true;
  return false;
}

Constant *widenLiteralTo32Bit(Constant &K) {
  Type *Wide = K.getType()->isIntOrIntVectorTy() ? Type::getInt32Ty(K.getContext())
                                                 : Type::getFloatTy(K.getContext());
  if (!K.getType()->isVectorTy()) {
    // Integers are extended with zeros: a 16-bit -1 becomes 65535, and the truncation in narrow()
    // returns the same 16 bits.
    if (auto *Int = dyn_cast<ConstantInt>(&K))
      return ConstantInt::get(Wide, Int->getZExtValue());
    auto *Float = dyn_cast<ConstantFP>(&K);
    // Undefined elements of a vector arrive here and become 0.
    if (!Float)
      return Constant::getNullValue(Wide);
    bool LosesInfo; // never: each half is a float as well
    APFloat Value = Float->getValueAPF();
    Value.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
    return ConstantFP::get(K.getContext(), Value);
  }
  SmallVector<Constant *, 16> Elements;
  for (unsigned I = 0, E = cast<FixedVectorType>(K.getType())->getNumElements(); I != E; ++I)
    Elements.push_back(widenLiteralTo32Bit(*K.getAggregateElement(I)));
  return ConstantVector::get(Elements);
}

/// A PHI may hold a number that some other instruction reads from a register. It then takes the
/// register as well. Reads in the shader don't reach the preamble.
void ZGPULiteralLowering::collectPHIUses(Function &F) {
  // This has to run before operands are lowered. PHIUses holds pointers to the uses, so the PHIs
  // must keep their operand lists until lowerOperand has worked through the entries.
  auto IsZero = [](const Value *V) {
    auto *Int = dyn_cast<ConstantInt>(V);
    return Int && Int->isZero();
  };
  for (BasicBlock &BB : F)
    for (PHINode &Phi : BB.phis())
      for (Use &U : Phi.incoming_values()) {
        // A PHI such as [0, entry], [next, loop] keeps its zero. The zero must come first: in
        // [next, loop], [0, entry] it is collected like other literals.
        const bool CountsFromZero =
            IsZero(U) && Phi.getNumIncomingValues() == 2 && IsZero(Phi.getIncomingValue(0));
        // A PHI takes its value at the end of the incoming block, so the region of that block
        // counts, not that of the PHI.
        if (isLiteral(U) && !CountsFromZero &&
            getRegion(*Phi.getIncomingBlock(U)) == Region::Shader)
          PHIUses[cast<Constant>(U)].push_back(&U);
      }
}

/// The element of a constant vector at a constant index.
static Constant *getKnownElement(ExtractElementInst &Extract) {
  auto *Vector = dyn_cast<Constant>(Extract.getVectorOperand());
  auto *Index = dyn_cast<ConstantInt>(Extract.getIndexOperand());
  // getAggregateElement gives null for an index past the end, and the extract then takes the
  // ordinary path.
  return Vector && Index ? Vector->getAggregateElement(Index) : nullptr;
}

void ZGPULiteralLowering::lowerInstructionLiterals(Instruction &I) {
  if (isAddressComputation(I))
    return;
  if (auto *Extract = dyn_cast<ExtractElementInst>(&I))
    if (Constant *Element = getKnownElement(*Extract)) {
      // The users now hold the element itself and are judged by their own rules for numbers.
      I.replaceAllUsesWith(Element);
      m_eraseQueue.push_back(&I);
      return;
    }
  auto *Call = dyn_cast<CallBase>(&I);
  if (!Call || !Call->isInlineAsm()) {
    for (Use &U : I.operands())
      if (isLiteral(U) && isLowerableOperand(I, U.getOperandNo()) &&
          lowerOperand(I, U) == Next::Instruction)
        return;
    return;
  }
  // Inline assembly doesn't go through isLowerableOperand, so the route of an earlier operand
  // would still be set here.
  m_routeToPreamble = false;
  const SmallVector<bool, 8> IsConstant = getConstantOperands(*Call);
  for (Use &U : Call->args())
    if (isLiteral(U) && U.getOperandNo() < IsConstant.size() && IsConstant[U.getOperandNo()] &&
        lowerOperand(I, U) == Next::Instruction)
      return;
}

/// What a register must hold for the operand C of I: C itself, or C with elements of 32 bits. Null
/// when I can do without a register, or must.
Constant *ZGPULiteralLowering::getRegisterValue(const Instruction &I, Constant &C) const {
  if (isa<ConstantAggregateZero>(C) && isa<SelectInst>(I))
    return nullptr;
  if (isa<FCmpInst>(I) && hasNaN(C)) // selection takes a literal for a number
    return nullptr;

  Constant *K = &C;
  auto *Vector = dyn_cast<FixedVectorType>(C.getType());
  const unsigned Bits = C.getType()->getScalarSizeInBits();
  // In graphics, a vector of narrow elements gets a register only for an extractelement with a
  // variable index. Of the narrow scalars only those of 16 bits do.
  if (m_isGraphics && Bits < 32) {
    auto *Extract = dyn_cast<ExtractElementInst>(&I);
    if (Vector ? !Extract || isa<Constant>(Extract->getIndexOperand()) : Bits != 16)
      return nullptr;
    // The tests below see the widened value: in a 16-bit add, -1 is judged as 65535, doesn't fit
    // ten signed bits and goes to a register.
    K = widenLiteralTo32Bit(C);
  } else if (Bits < 8 || !isPowerOf2_32(Bits)) {
    return nullptr;
  }
  if (!Vector)
    return isImmediateEncodable(I, *K) ? nullptr : K;

  constexpr unsigned MaxPreambleElements = 64;
  const unsigned Count = Vector->getNumElements();
  if (writesLiteralsInPreamble() && Count > MaxPreambleElements)
    return nullptr;
  // One element that doesn't fit takes the whole vector along: in an add of <3, 5000> the 3 would
  // fit, but 5000 doesn't.
  for (unsigned E = 0; E != Count; ++E)
    if (!isImmediateEncodable(I, *K->getAggregateElement(E)))
      return K;
  return nullptr;
}

/// The fake preamble is found by the calls with which its first and last block begin.
static Instruction *getFirstBehindMark(BasicBlock &BB) {
  // PHIs must stay at the head of their block. A read goes behind the mark as well, so that the
  // mark is still the first call when the block is looked for.
  Instruction *First = BB.getFirstNonPHI();
  const unsigned ID = getIntrinsicID(First);
  const bool IsMark =
      ID == Intrinsic::zgpu_fake_preamble_begin || ID == Intrinsic::zgpu_fake_preamble_end;
  return IsMark ? First->getNextNode() : First;
}

/// Where a literal is read for the code in BB; null for the top of the function.
Instruction *ZGPULiteralLowering::getLoadPlace(BasicBlock &BB) {
  // Without a preamble, createLiteralLoad gathers the reads in the entry block.
  if (!m_preambleBegin)
    return nullptr;
  // Preamble and shader have one common place each, while a block of the fake preamble reads for
  // itself.
  switch (getRegion(BB)) {
  case Region::Preamble:
    return m_preambleBegin->getNextNode();
  case Region::FakePreamble:
    return getFirstBehindMark(BB);
  case Region::Shader:
    break;
  }
  return &getMainBlock().front();
}

ZGPULiteralLowering::Next ZGPULiteralLowering::lowerOperand(Instruction &I, Use &Operand) {
  const Region Place = getRegion(*I.getParent());
  // A value that the preamble writes is read only in the shader. A PHI of the fake preamble is
  // left alone because the read would stand behind it in its own block, too late for a value that
  // comes from a predecessor.
  if ((writesLiteralsInPreamble() && Place != Region::Shader) || needsAddress(I, *Operand) ||
      (isa<PHINode>(I) && Place == Region::FakePreamble))
    return Next::Operand;
  // PHIUses is keyed by the constant as written, not by the widened K, and Operand is overwritten
  // before the lookup.
  auto *Original = cast<Constant>(Operand);
  Constant *K = getRegisterValue(I, *Original);
  if (!K)
    return Next::Operand;
  MDNode *Symbol = getLiteral(*K);
  if (!Symbol)
    return Next::Instruction;
  if (writesLiteralsInPreamble())
    m_preambleGlobals.insert(mdconst::extract<GlobalVariable>(Symbol->getOperand(0)));

  // The index is known only at run time, so the read replaces the extractelement itself and not
  // its vector operand.
  if (auto *Extract = dyn_cast<ExtractElementInst>(&I)) {
    CallInst *Load = createIndexedLiteralLoad(*Symbol, K->getType()->getScalarType(),
                                              Extract->getIndexOperand(), I);
    I.replaceAllUsesWith(narrow(*Load, I.getType()));
    m_eraseQueue.push_back(&I);
    return Next::Instruction;
  }

  // Reads in the width of the register and gives back the type that the operand had.
  auto Read = [&](Instruction *Where) {
    return narrow(*createLiteralLoad(*Symbol, K->getType(), Where), Original->getType());
  };
  Value *New = Read(getLoadPlace(*I.getParent()));
  Operand.set(New);

  auto Others = PHIUses.find(Original);
  if (Others == PHIUses.end())
    return Next::Operand;
  // This read is filed under the main block, where later users in the shader find it too.
  if (Place != Region::Shader) // what the preamble reads doesn't reach the shader
    New = Read(&getMainBlock().front());
  // The value is ready in time for each of these: the read stands at the top, and collectPHIUses
  // took only uses whose incoming block is in the shader.
  for (Use *U : Others->second)
    U->set(New);
  // The list is used up, so the next operand with this constant changes only itself.
  PHIUses.erase(Others);
  return Next::Operand;
}

} // namespace zgpu
