//===- NamedRegisters.cpp - Registers that the IR reads and writes itself -===//
//
//   get.reg, set.reg      globals in registers: the shader's inputs and outputs
//   ...temp.regs          groups that a pass has reserved for itself
//   get.<name>.reg        what the driver puts into registers before a kernel starts
//
// A read with a constant offset mostly needs no instruction: its value has the
// global's register. An index known only at run time goes through the address register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

// Selects instructions for calls that read, write, reserve or keep registers. Handlers ask
// ZGPUFastISel for the registers of operands and results and treat a group as consecutive numbers,
// so a component is the first register plus an offset. ZTM.Symbols tells how many components a
// global has. getRegOffset splits an offset into an index register and a number, and
// emitConstRegLoad has to come before the moves that use the index. Writes and last uses also
// leave notes in S, such as defined components and deferred hints. Constant operands go through
// getNumber, whose cast accepts nothing but a ConstantInt.
static uint64_t getNumber(const Value *V) {
  const APInt &Value = cast<ConstantInt>(V)->getValue();
  assert(Value.isIntN(64) && "Too many bits for uint64_t");
  return Value.getZExtValue();
}

namespace {

/// Where an access begins within its group.
struct RegOffset {
  Register Index; ///< 0 for a constant offset
  int Offset = 0;
};

} // namespace

// The constant 5 gives {0, 5}, get.offset(%i, 3) gives {register of %i, 3}, and another value %i
// gives {register of %i, 0}. The number is read without its sign and then cut to int: an i32 of -1
// arrives as 4294967295 and becomes -1 again.
static RegOffset getRegOffset(ZGPUFastISel &S, const Value *V) {
  if (isa<ConstantInt>(V))
    return {Register(), int(getNumber(V))};
  if (getIntrinsicID(V) == Intrinsic::zgpu_get_offset) {
    auto *Sum = cast<CallInst>(V);
    return {S.getRegForValue(Sum->getArgOperand(0)), int(getNumber(Sum->getArgOperand(1)))};
  }
  return {S.getRegForValue(V), 0};
}

//===----------------------------------------------------------------------===//
// Reading globals
//===----------------------------------------------------------------------===//

/// A read that nobody uses says that the register must keep its value up to here.
static bool keepAlive(ZGPUFastISel &S, const Value *Source, Register Base, Register Reg) {
  const AllocRegInfo *Info = findAllocReg(S, Source);
  if (!Info)
    return false;
  assert(Base.isVirtual() && "Not a virtual register");
  // Reserved registers and those hinted as constants get no marker, yet the read counts as
  // handled.
  if (!(Info->Flags & AllocRegInfo::Reserved) && S.getHintType(Base) != ZGPURI::RegConst)
    S.emit(ZGPU::EXTENDREGUSE).addReg(Reg).addImm(0);
  return true;
}

/// The number of registers that an index may reach.
static unsigned getGroupSize(ZGPUFastISel &S, const Value *Source) {
  auto *G = dyn_cast<GlobalVariable>(Source);
  assert(G && "cannot compute gv size for relative getreg (not a GV)");
  const SymbolEntry *Known = S.findSymbol(G);
  assert(Known && "cannot compute gv size for relative getreg (no global info)");
  assert(Known->AllocReg && "cannot compute gv size for relative getreg (no allocreg info)");
  ZGPUSymbolRegInfo Symbol;
  const bool IsPlaced = S.ZTM.Symbols.getSymbolRegByVReg(Known->AllocReg->VirtualReg, Symbol);
  assert(IsPlaced && "cannot compute gv size for relative getreg (no gv info)");
  return Symbol.numComponents;
}

bool ZGPUHandleGlobalGetReg(ZGPUFastISel &S, const CallInst &Call) {
  EVT VT = S.getLegalVT(Call.getType());
  const unsigned Count = getNumRegComponents(VT);
  const Value *Source = Call.getArgOperand(0)->stripPointerCasts();
  // The offset decides between the two ways below: a number needs only register arithmetic,
  // another value goes through a0. An indexed read for which useCountDiffers gives false ends here
  // without an instruction.
  const bool IsIndexed = !isa<ConstantInt>(Call.getArgOperand(1));
  if (IsIndexed && !useCountDiffers(S, Call, /*CountAll=*/true))
    return true;

  Register Base = S.getRegForValue(Source);
  if (!Base)
    return false;
  if (!IsIndexed) {
    assert(S.getRegClass(Base) && "Null register class");
    // With Base at virtual register 10, offset 2 and two components, the read covers 12 and 13, so
    // at least 14 virtual registers must exist.
    const uint64_t Offset = getNumber(Call.getArgOperand(1));
    assert((!Base.isVirtual() ||
            Register::virtReg2Index(Base) + Offset + Count <= S.MRI.getNumVirtRegs()) &&
           "a read beyond the registers of a global");
    Register Reg = Base + Offset;
    if (Call.use_empty())
      return keepAlive(S, Source, Base, Reg);
    Register Dst = S.getRegForValue(&Call);
    unsigned Move = S.TII.getMoveOpcodeForVT(getRegComponentVT(VT));
    // If the result already has the global's registers, Dst equals Reg and no move is made. Both
    // groups are consecutive, so comparing their first registers is enough.
    for (unsigned I = 0; I != Count && Dst != Reg; ++I)
      S.TII.buildHWRegMove(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Dst + I,
                           MachineOperand::CreateReg(Reg + I, false), Move);
    return Dst.isValid();
  }

  Register Dst = S.getRegForValue(&Call);
  unsigned GroupSize = getGroupSize(S, Source);
  RegOffset From = getRegOffset(S, Call.getArgOperand(1));
  // emitConstRegLoad gets pointers to FirstReg and From.Offset and can change both. The moves
  // below must therefore use these variables and not Base or the number in the call.
  uint32_t FirstReg = Base;
  emitConstRegLoad(S, From.Index, &FirstReg, &From.Offset, S.getUniformity(*Call.getArgOperand(1)),
                   /*LongForm=*/false, 0, 0);
  unsigned Move = S.TII.getMoveOpcodeForVT(getRegComponentVT(VT), MoveForm::RelativeSource);
  // One move for each component, all relative to a0: offset 3 and two components read at 3 and 4.
  // The stated range is capped, so a group of 200 registers is given as 127.
  for (unsigned I = 0; I != Count; ++I)
    S.emit(Move, Dst + I)
        .addReg(ZGPU::fromStableReg(FirstReg))
        .addReg(ZGPU::HW_A0)
        .addImm(From.Offset + I)
        .addImm(Mod::RelativeRange.with(Mod::ComponentX, std::min(GroupSize, 127u)));
  if (!S.TRI.isConstRegisterClass(S.getRegClass(Base))) {
    // Nobody sees which register the index picks: all must keep their value up to here.
    SmallVector<Register, 16> Group;
    for (unsigned I = 0; I != GroupSize; ++I)
      Group.push_back(Base + I);
    emitExtendRegUses(S, *S.FuncInfo.MBB, S.FuncInfo.InsertPt, Group);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Writing globals
//===----------------------------------------------------------------------===//

/// Outputs of a vertex or tessellation shader that are stored to local memory, too, can be computed
/// where they are needed. Returns the first register of such a value.
static Register findSharableRegs(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned OldKinds = ZGPUFastISel::ForeignVertex | ZGPUFastISel::ForeignTessellation;
  const bool IsVertexWork =
      (S.ShaderKindFlags & OldKinds) ||
      ((S.ShaderKindFlags & ZGPUFastISel::OwnGraphics) && S.StageCode == ShaderType::Vertex);
  const Value *V = Call.getArgOperand(1);
  auto IsLocalStore = [](const User *U) {
    unsigned ID = getIntrinsicID(U);
    return ID == Intrinsic::zgpu_stlw || ID == Intrinsic::zgpu_fstlw;
  };
  // This write is one of the two uses, so the other one must be the local store. An offset that is
  // itself an intrinsic call, such as get.offset, rules sharing out, too.
  if (getIntrinsicID(Call.getArgOperand(2)) || !IsVertexWork || !V->hasNUses(2) ||
      none_of(V->users(), IsLocalStore))
    return Register();

  if (Register Known = S.lookUpRegForValue(V))
    return Known;
  if (!isCreateMapCall(V))
    return Register();
  Register First;
  // The components must already lie side by side: registers 20, 21 and 22 give 20, while 20 and 22
  // fail at the second component, where 21 is expected.
  for (unsigned I = 0; I != cast<CallInst>(V)->arg_size(); ++I) {
    const Value *Component = cast<CallInst>(V)->getArgOperand(I);
    assert(Component && "MapOpd");
    if (!Intrinsic::isRegisterRead(getIntrinsicID(Component)) || !Component->hasOneUse())
      return Register();
    Register Reg = S.getRegForValue(Component);
    if (I == 0)
      First = Reg;
    else if (Reg != First + I)
      return Register();
  }
  return First;
}

/// The global receives what another one holds: it may take the other one's place.
static void shareGroupOfSymbol(ZGPUFastISel &S, Register Own, Register Other, unsigned Count) {
  const unsigned Type = S.getHintType(Other);
  if (Type != ZGPURI::RegOpMustVec && Type != ZGPURI::RegIpMustVec)
    return;
  auto HasAlias = [&](Register Reg) { return ZGPURI::hasRegAliasHint(*S.MF, Reg); };
  const bool Aliased = HasAlias(Other);
  for (unsigned I = 0; I != Count && S.getHintType(Other + I) == Type; ++I) {
    // Components with and without an alias hint are not mixed. The function stops at the first
    // change, and the hints set before it stay.
    if (HasAlias(Other + I) != Aliased)
      return;
    S.setRegAllocationHint(Own + I, ZGPURI::RegNone, 0);
    S.DeferredRegHints[Own + I] = Other + I;
  }
}

namespace {

/// Writes the components of a value in groups as large as the moves allow.
class GroupWriter {
public:
  GroupWriter(ZGPUFastISel &S, const RegArrayAccess &Access) : S(S), Access(Access) {}

  // Start remembers only where the first pending register goes, so later calls must follow on
  // without a gap, and the caller has to flush before it skips a position. A change of register
  // class begins a new group.
  void add(Register First, unsigned Count, unsigned Position) {
    if (!Pending.empty() && S.getRegClass(First) != S.getRegClass(Pending.front()))
      flush();
    if (Pending.empty())
      Start = Position;
    for (unsigned I = 0; I != Count; ++I)
      Pending.push_back(First + I);
  }

  // Six registers pending from position 1 become a store of four at 1 and one of two at 5. The
  // position comes from the distance between Left and the start of Pending, which must stay intact
  // until the loop ends.
  void flush() {
    constexpr unsigned LargestMove = 4;
    for (ArrayRef<Register> Left = Pending; !Left.empty();
         Left = Left.drop_front(std::min<size_t>(LargestMove, Left.size()))) {
      ArrayRef<Register> Group = Left.take_front(LargestMove);
      storeRegsToRegArray(S, at(Start + Left.data() - Pending.data(), Group.size()), 0, Group);
    }
    Pending.clear();
  }

  void addConstant(const Constant &C, unsigned Count, unsigned Position) {
    storeConstToRegArray(S, at(Position, Count), Count, &C);
  }

private:
  // BaseComponent already holds the offset within the global, and the position within the value is
  // added: offset 4 and position 2 reach component 6.
  RegArrayAccess at(unsigned Position, unsigned Width) const {
    RegArrayAccess Part = Access;
    Part.BaseComponent += Position;
    Part.Width = Width;
    return Part;
  }

  ZGPUFastISel &S;
  const RegArrayAccess &Access;
  SmallVector<Register, 4> Pending;
  unsigned Start = 0;
};

} // namespace

// Peels off nested arrays, then the vector: [8 x <4 x float>] ends at the type of one float
// component.
static MVT getComponentType(ZGPUFastISel &S, const GlobalVariable &G) {
  Type *Ty = G.getValueType();
  while (auto *Array = dyn_cast<ArrayType>(Ty))
    Ty = Array->getElementType();
  return getRegComponentVT(S.getLegalVT(Ty->getScalarType())).getSimpleVT();
}

/// The scalars that make up the written vector. A vector of another block is read as a whole.
static void getWrittenComponents(ZGPUFastISel &S, const CallInst &Call,
                                 SmallVectorImpl<const Value *> &Components) {
  // A map in the same block is split so that its operands can be stored directly, and
  // addFoldedUses is told of the use that this takes over. Otherwise the list has a single entry,
  // which may cover several registers.
  const Value *V = Call.getArgOperand(1);
  auto *Map = dyn_cast<CallInst>(V);
  if (Map && isCreateMapCall(Map) && Map->getParent() == Call.getParent()) {
    addFoldedUses(S, *Map, 1);
    Components.append(Map->arg_begin(), Map->arg_end());
  } else {
    Components.push_back(V);
  }
  for (const Value *&C : Components)
    if (auto *Cast = dyn_cast<BitCastInst>(C)) {
      assert(Cast->getOperand(0) && "bitCastOpnd is Null");
      if (Cast->getSrcTy() == Cast->getDestTy())
        C = Cast->getOperand(0);
    }
}

bool ZGPUHandleGlobalSetReg(ZGPUFastISel &S, const CallInst &Call) {
  auto *G = dyn_cast<GlobalVariable>(Call.getArgOperand(0)->stripPointerCasts());
  assert(G && "No alloc.reg");
  // The limit applies before the count is narrowed to 32 bits. Without it, a count of 2^32 would
  // wrap to 0 and look like an empty write.
  const unsigned Count = std::min<uint64_t>(getNumber(Call.getArgOperand(3)), UINT32_MAX);
  if (!Count)
    return false;
  assert(Count <= ZGPU::NUM_CONST_FULL && "a write of more components than any variable has");

  // Shared is a group that the global could take over. If it belongs to a symbol, the swap empties
  // Shared and keeps the register in SymbolReg, so that only hints link the two. A group in
  // constant registers is dropped, since the global is written.
  Register Shared = findSharableRegs(S, Call), SymbolReg;
  ZGPUSymbolRegInfo Symbol;
  if (Shared && S.ZTM.Symbols.getSymbolRegByVReg(Shared, Symbol))
    std::swap(SymbolReg, Shared);
  else if (Shared && S.TRI.isConstRegisterClass(S.getRegClass(Shared)))
    Shared = Register();

  // Shared is an offer. If the global gets these registers, the value is already in place and the
  // stores below are skipped; if Base differs, the components are written.
  Register Base = S.getRegForValue(G, nullptr, Shared);
  const SymbolEntry *Entry = S.findSymbol(G);
  AllocRegInfo *Info = Entry ? Entry->AllocReg : nullptr;
  assert(Info && "No AllocRegInfo object?");
  // Fills Symbol anew: from here on it describes the written global and no longer the shared
  // symbol, which the uses of numComponents below rely on.
  bool HasSymbol = S.ZTM.Symbols.getSymbolRegByVReg(Info->VirtualReg, Symbol);
  assert(HasSymbol && "No global variable info.");
  if (SymbolReg)
    shareGroupOfSymbol(S, Base, SymbolReg, Symbol.numComponents);

  RegOffset To = getRegOffset(S, Call.getArgOperand(2));
  if (To.Index)
    emitConstRegLoad(S, To.Index, nullptr, &To.Offset, S.getUniformity(*Call.getArgOperand(2)),
                     /*LongForm=*/false, 0, 0);
  // Nothing lies there. The shader may find any value in the symbol.
  const bool OutOfRange = To.Offset >= int(Symbol.numComponents) || (To.Offset < 0 && !To.Index);
  // In a symbol of four components, offset 3 is inside and 4 is outside. A constant -1 is outside
  // as well, but together with an index it is kept, because the index may bring the sum back into
  // the group.
  if (OutOfRange)
    To.Offset = 0;

  RegArrayAccess Access;
  Access.FirstReg = Base;
  Access.BaseComponent = To.Offset;
  Access.IsRelative = To.Index.isValid();
  Access.Global = G;
  Access.ComponentType = getComponentType(S, *G);
  Access.RC = S.getRegClass(Base);
  Access.Modifiers = Mod::ComponentX | Mod::IntoOutput;
  if (Access.IsRelative)
    Access.Modifiers =
        Mod::RelativeRange.with(Access.Modifiers, std::min(Symbol.numComponents, 127u));
  Access.Group = Info;

  if (!Shared || Base != Shared) {
    SmallVector<const Value *, 4> Components;
    getWrittenComponents(S, Call, Components);

    // Registers first, then numbers: fewer and larger moves.
    GroupWriter Writer(S, Access);
    SmallVector<std::pair<const Value *, unsigned>, 4> Numbers;
    // Counts registers, not list entries. With Count 3 and two values of two registers each, the
    // second one starts at 2 and is cut to one register.
    unsigned Position = 0;
    for (const Value *C : Components) {
      if (Position >= Count)
        break;
      // Numbers of 64 bits that only go to memory have one register each in the symbol.
      unsigned Size = std::min(getNumRegComponents(S.getLegalVT(C->getType())), Count - Position);
      bool IsNumber = isa<ConstantData>(C) || isa<ConstantAggregate>(C);
      // For x, 1.0, y this flush stores x at 0, 1.0 waits with position 1, y opens a new group at
      // 2, and 1.0 is written last. Out of range, variables wait here, too, and their registers
      // are not asked for.
      if (IsNumber || OutOfRange) {
        Writer.flush();
        Numbers.push_back({C, Position});
      } else {
        Writer.add(S.getRegForValue(C), Size, Position);
      }
      Position += Size;
    }
    // The writer has no destructor that stores what is pending, so the last group would be lost
    // without this call.
    Writer.flush();
    for (auto [C, At] : Numbers) {
      // Undefined values are ConstantData and so reached this list. They are stored as null, like
      // the variables of a write out of range.
      bool IsNumber = (isa<ConstantData>(C) && !isa<UndefValue>(C)) || isa<ConstantAggregate>(C);
      auto *Number = IsNumber ? cast<Constant>(C) : Constant::getNullValue(C->getType());
      Writer.addConstant(*Number,
                         std::min(getNumRegComponents(S.getLegalVT(C->getType())), Count - At), At);
    }
  }

  // Offset 2 and count 2 set bits 2 and 3. The vector grows when it is shorter than four bits and
  // is not shrunk when it is longer.
  if (!(Info->Flags & AllocRegInfo::Indexed)) {
    SmallBitVector &Defined = Info->DefinedComponents;
    if (Defined.size() < To.Offset + Count)
      Defined.resize(To.Offset + Count);
    Defined.set(To.Offset, To.Offset + Count);
  }
  S.LastBBInfo.PendingFakeStores.insert(Info);
  return true;
}

//===----------------------------------------------------------------------===//
// Last uses
//===----------------------------------------------------------------------===//

/// The registers must keep their value until the shader ends.
bool ZGPUHandleGlobalLastRegUse(ZGPUFastISel &S, const CallInst &Call) {
  auto *Def = dyn_cast<Instruction>(Call.getArgOperand(0)->stripPointerCasts());
  Register First = Def ? S.getRegForValue(Def) : Register();
  if (!First)
    return false;
  ZGPUSymbolRegInfo Symbol;
  // The origin of First tells how many registers follow it: a symbol gives its component count, a
  // temporary group the size it was allocated with, and another value counts as one.
  unsigned Count = 1;
  if (S.ZTM.Symbols.getSymbolRegByVReg(First, Symbol))
    Count = Symbol.numComponents;
  else if (getIntrinsicID(Def) == Intrinsic::zgpu_alloc_temp_regs)
    Count = getNumber(Def->getOperand(1));
  for (unsigned I = 0; I != Count; ++I)
    S.RawFakeStoreRegs.push_back(First + I);
  return true;
}

/// The read of the global that the operand stands for has done the work; the global must only have
/// registers.
bool ZGPUHandleGlobalLastRegVUse(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Read = Call.getArgOperand(0);
  return isa<Constant>(Read) ||
         S.getRegForValue(cast<Instruction>(Read)->getOperand(0)->stripPointerCasts()).isValid();
}

//===----------------------------------------------------------------------===//
// Temporary registers
//===----------------------------------------------------------------------===//

bool ZGPUHandleAllocTempRegs(ZGPUFastISel &S, const CallInst &Call) {
  // Kinds 0 and 2 select IMOVri, kinds 1 and 3 HIMOVri. The move is not emitted here: its opcode
  // travels as an operand of each CREATE_REGi.
  static constexpr unsigned Moves[] = {ZGPU::IMOVri, ZGPU::HIMOVri, ZGPU::IMOVri, ZGPU::HIMOVri};
  uint64_t Kind = getNumber(Call.getArgOperand(0)), Count = getNumber(Call.getArgOperand(1));
  assert(Kind < array_lengthof(Moves) && "unknown allocation cat for alloc_temp");
  Register First = S.getRegForValue(&Call);
  for (unsigned I = 0; I != Count; ++I)
    S.emit(ZGPU::CREATE_REGi, First + I).addImm(0).addImm(Moves[Kind]).addImm(Mod::ComponentX);
  return true;
}

namespace {

struct TempRegs {
  Register First;
  EVT ElementVT;
  unsigned Move;
  uint64_t Count; ///< of all elements

  /// The first of Size registers from Offset on.
  Register get(uint64_t Offset, uint64_t Size) const {
    // Checking Offset first keeps Count - Offset from wrapping. In a group of 8, offset 6 passes
    // with size 2 and fails with size 3.
    assert(Offset < Count && Size <= Count - Offset && "an access behind the temporary registers");
    return First + Offset;
  }
};

} // namespace

static TempRegs getTempRegs(ZGPUFastISel &S, const Value *V) {
  auto *Alloc = cast<CallInst>(V);
  assert(getIntrinsicID(Alloc) == Intrinsic::zgpu_alloc_temp_regs && "Invalid intrinsic");
  EVT VT = S.getLegalVT(cast<PointerType>(Alloc->getType())->getNonOpaquePointerElementType());
  return {S.getRegForValue(Alloc), VT, S.TII.getMoveOpcodeForVT(getRegComponentVT(VT)),
          getNumber(Alloc->getArgOperand(1))};
}

bool ZGPUHandleReadTempRegs(ZGPUFastISel &S, const CallInst &Call) {
  TempRegs From = getTempRegs(S, Call.getArgOperand(0));
  // The call's index counts elements and is scaled to registers: with elements of two registers,
  // index 3 starts at register 6.
  unsigned Count = getNumRegComponents(S.getLegalVT(Call.getType()));
  Register Src =
      From.get(getNumRegComponents(From.ElementVT) * getNumber(Call.getArgOperand(1)), Count);
  Register Dst = S.getRegForValue(&Call);
  for (unsigned I = 0; I != Count; ++I)
    S.emit(ZGPU::READ_REG, Dst + I).addReg(Src + I).addImm(From.Move).addImm(Mod::ComponentX);
  return true;
}

bool ZGPUHandleWriteTempRegs(ZGPUFastISel &S, const CallInst &Call) {
  TempRegs To = getTempRegs(S, Call.getArgOperand(0));
  uint64_t Count = getNumber(Call.getArgOperand(3));
  Register Dst = To.get(getNumber(Call.getArgOperand(2)), Count);
  Register Src = S.getRegForValue(Call.getArgOperand(1));
  // WRITE_REG takes its destination as an ordinary operand and not as a definition. The move and
  // the destination's class go along as numbers.
  for (unsigned I = 0; I != Count; ++I)
    S.emit(ZGPU::WRITE_REG)
        .addReg(Dst + I)
        .addReg(Src + I)
        .addImm(To.Move)
        .addImm(S.getRegClass(Dst + I)->getID())
        .addImm(Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Registers that the driver fills
//===----------------------------------------------------------------------===//

static bool copyDriverRegs(ZGPUFastISel &S, const CallInst &Call, const ZGPUSymbolRegInfo &Symbol) {
  unsigned Count = S.getNumRegsForValue(&Call);
  Register Dst = S.getRegForValue(&Call), Src = ZGPU::fromStableReg(Symbol.hwReg);
  if (Count > 1)
    S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  for (unsigned I = 0; I != Count; ++I)
    S.emitCopy(Dst + I, Src + I);
  return true;
}

// Internal globals are found, too. False means that the module has no global of this name or that
// it has no registers; Symbol may be used only after true.
static bool findDriverRegs(ZGPUFastISel &S, StringRef Name, ZGPUSymbolRegInfo &Symbol) {
  const Module &M = *S.FuncInfo.Fn->getParent();
  const GlobalVariable *G = M.getGlobalVariable(Name, /*AllowInternal=*/true);
  return G && S.ZTM.Symbols.getSymbolRegByValue(G, Symbol);
}

bool ZGPUHandleGetPrintfBufferReg(ZGPUFastISel &S, const CallInst &Call) {
  return ZGPUHandleGetKekReg(S, Call, "_CL_printf_buffer_reg");
}

bool ZGPUHandleGetKekReg(ZGPUFastISel &S, const CallInst &Call, StringRef Name) {
  // The attribute is set before the lookup, so the function carries it even when no registers are
  // found and the handler returns false.
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_get_kek_device_queue_reg)
    S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncUsesDeviceQueue, 0);
  ZGPUSymbolRegInfo Symbol;
  return findDriverRegs(S, Name, Symbol) && copyDriverRegs(S, Call, Symbol);
}

bool ZGPUHandleGetUcheTrapBaseReg(ZGPUFastISel &S, const CallInst &Call) {
  ZGPUSymbolRegInfo Symbol;
  // Unlike the lookup in ZGPUHandleGetKekReg, this one must succeed: a missing symbol is an error
  // here, not a false result.
  bool Known = findDriverRegs(S, "_CL_uche_trap_base_reg", Symbol);
  assert(Known && "Cannot get RegInfo of Uche Trap Base.");
  assert(S.getNumRegsForValue(&Call) <= 2 && "Uche Trap Base is 32-bit or 64-bit register");
  return copyDriverRegs(S, Call, Symbol);
}

/// Local memory beyond what the kernel declares.
bool ZGPUHandleInternalAllocLM(ZGPUFastISel &S, const CallInst &Call) {
  const Module &M = *S.FuncInfo.Fn->getParent();
  const GlobalVariable *G = M.getGlobalVariable("_CL_extra_lm_var", /*AllowInternal=*/true);
  assert(G && "GV is NULL. Should have been created by CallGraphSCCPass\n");
  Register Dst = S.getRegForValue(&Call);
  S.emit(ZGPU::IMOVri, Dst).addGlobalAddress(G).addImm(Mod::ComponentX);
  // The global's address fills only the first register. A result of two registers gets 0 as its
  // high word.
  if (S.getNumRegsForValue(&Call) >= 2)
    S.emit(ZGPU::IMOVri, Dst + 1).addImm(0).addImm(Mod::ComponentX);
  return true;
}

} // namespace zgpu
