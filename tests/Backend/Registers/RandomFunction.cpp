//===- RandomFunction.cpp - Machine functions for testing allocators ------===//
//
// The code is structured: a statement is an instruction, a branch with its two arms or
// a loop with its body. Behind an arm its values are gone, except those that PHIs
// hand on.
//
//===----------------------------------------------------------------------===//

#include "RandomFunction.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {
namespace {

// Generates a machine function in SSA form from a seed and the percentages in Shape. Block is the
// place where emit appends, and Values lists by kind the registers that can be read there.
// Statements pick their inputs from these lists and add their results. Branches, loops and knots
// move Block and reset the lists where a definition no longer reaches. The random numbers come
// from one State, so adding, dropping or reordering a draw changes the rest of the function.
enum Kind { Full, Half, Predicate, Uniform, NumKinds };
using ValueLists = std::array<std::vector<Register>, NumKinds>;

class Builder {
public:
  Builder(MachineFunction &MF, const RandomFunctionShape &Shape)
      : MF(MF), MRI(MF.getRegInfo()), TII(*getTargetMachine(MF).getInstrInfo()), Shape(Shape),
        State(Shape.Seed * 2 + 1) {}

  void build() {
    // Each kind gets a value before the statements begin, because pick can't take from an empty
    // list. The comparison reads full values and so follows them.
    Block = newBlock();
    for (unsigned I = 0; I < 3; ++I)
      addConstant(Full);
    addConstant(Half);
    addComparison();
    addUniform();
    if (Shape.InputsAndOutputs)
      for (unsigned I = 0, N = 1 + random(3); I < N; ++I)
        addInputs();
    addStatements(Shape.Statements);
    if (Shape.InputsAndOutputs)
      for (unsigned I = 0, N = 1 + random(2); I < N; ++I)
        addOutputs();
    // This makes sure that even a function whose statements store nothing has something to show.
    addStore();
    // Reading these registers at the very end keeps them alive through the whole function, across
    // its loops and calls.
    for (Register Reg : LongLived)
      emit(ZGPU::ISTOREg)
          .addReg(Reg)
          .addImm(1)
          .addReg(Reg)
          .addReg(ZGPU::HW_NULL0)
          .addReg(ZGPU::HW_NULL1)
          .addReg(ZGPU::HW_NULL2)
          .addImm(1)
          .addImm(1);
    emit(ZGPU::END).addImm(1);
  }

private:
  unsigned random(unsigned Count) {
    // The result comes from the upper bits, since the low bits of such a generator repeat after
    // short periods. Count must not be 0, which also holds for Shape.MaxPHIs.
    State = State * 6364136223846793005ull + 1442695040888963407ull;
    return (State >> 33) % Count;
  }
  bool chance(unsigned Percent) { return random(100) < Percent; }

  MachineBasicBlock *newBlock() {
    MachineBasicBlock *MBB = MF.CreateMachineBasicBlock();
    MF.push_back(MBB);
    return MBB;
  }
  MachineInstrBuilder emit(unsigned Opcode) { return BuildMI(Block, DebugLoc(), TII.get(Opcode)); }
  Register newRegister(Kind K) {
    // The order of the classes follows Kind, which is the index.
    static const TargetRegisterClass *const Classes[NumKinds] = {
        &ZGPU::FullRCRegClass, &ZGPU::HalfRCRegClass, &ZGPU::PredRCRegClass, &ZGPU::UGPRCRegClass};
    return MRI.createVirtualRegister(Classes[K]);
  }
  // The register can be picked as soon as this returns, before its instruction is complete. So
  // callers draw their operands first; otherwise an instruction could read its own result.
  Register define(Kind K) {
    Register Reg = newRegister(K);
    Values[K].push_back(Reg);
    // Outside of arms and loops a definition lies on each path to the end, where build reads it.
    if (K == Full && LoopDepth == 0 && ArmDepth == 0 && LongLived.size() < Shape.LongLived)
      LongLived.push_back(Reg);
    return Reg;
  }
  // Prefers recent values: from 10 registers with a reach of 4 it takes one of the indices 6 to 9.
  // Now and then the reach is four times as long, here the whole list, which makes some values
  // live longer. A reach of 0 means no limit.
  Register pickFrom(const std::vector<Register> &List) {
    unsigned Count = List.size(), Reach = Shape.Reach ? Shape.Reach : Count;
    if (chance(3))
      Reach *= 4;
    return List[Count - 1 - random(std::min(Count, Reach))];
  }
  Register pick(Kind K) { return pickFrom(Values[K]); }

  // Instructions

  void addConstant(Kind K) {
    bool FromConstFile = chance(30);
    unsigned N = random(60);
    if (K == Half)
      emit(FromConstFile ? ZGPU::HIMOVrr : ZGPU::HIMOVri).addDef(define(K));
    else
      emit(FromConstFile ? ZGPU::IMOVrr : ZGPU::IMOVri).addDef(define(K));
    // Either branch has just appended the instruction, so the operands that both forms share are
    // added to the last one in the block.
    MachineInstrBuilder MIB(MF, &Block->back());
    if (FromConstFile)
      MIB.addReg(K == Half ? ZGPU::constHalf(N) : ZGPU::constFull(N));
    else
      MIB.addImm(N);
    MIB.addImm(1);
  }
  void addArithmetic(Kind K) {
    // The three operands are drawn before define, whichever form is chosen below.
    Register A = pick(K), B = pick(K), C = pick(K);
    if (K == Full && chance(20)) {
      emit(ZGPU::IMAD24rrr).addDef(define(K)).addReg(A).addReg(B).addReg(C).addImm(1);
    } else if (chance(20)) {
      emit(K == Full ? ZGPU::FMOVrr : ZGPU::HFMOVrr).addDef(define(K)).addReg(A).addImm(1);
    } else {
      unsigned Opcode = K == Full ? ZGPU::IADDrr : ZGPU::HIADDrr;
      emit(Opcode).addDef(define(K)).addReg(A).addReg(B).addImm(1);
    }
  }
  void addConversion() {
    if (chance(50)) {
      Register A = pick(Full);
      emit(ZGPU::CVTr).addDef(define(Half)).addReg(A).addImm(770).addImm(1);
    } else {
      Register A = pick(Half);
      emit(ZGPU::CVTr).addDef(define(Full)).addReg(A).addImm(515).addImm(1);
    }
  }
  void addComparison() {
    Register A = pick(Full), B = pick(Full);
    emit(ZGPU::ICMP32prr).addDef(define(Predicate)).addReg(A).addReg(B).addImm(random(2)).addImm(1);
  }
  void addExtract() {
    Register A = pick(Full);
    emit(ZGPU::EXTRACT_HALFREG).addDef(define(Half)).addReg(A).addImm(random(2)).addImm(1);
  }
  void addStore() {
    bool IsHalf = chance(Shape.Halves);
    Register Base = pick(Full), Data = pick(IsHalf ? Half : Full);
    emit(IsHalf ? ZGPU::HISTOREg : ZGPU::ISTOREg)
        .addReg(Base)
        .addImm(random(9))
        .addReg(Data)
        .addReg(ZGPU::HW_NULL0)
        .addReg(ZGPU::HW_NULL1)
        .addReg(ZGPU::HW_NULL2)
        .addImm(1)
        .addImm(1);
  }
  Register newGroup(unsigned Count, unsigned Hint = ZGPURI::RegMustVec) {
    Register First = newRegister(Full);
    for (unsigned I = 1; I < Count; ++I)
      newRegister(Full);
    ZGPURI::setVectorRegHints(MF, First, Hint, Count);
    return First;
  }
  void addGroupLoad() {
    Register Base = pick(Full), First = newGroup(4);
    MachineInstrBuilder Load = emit(ZGPU::VFLOADg);
    for (unsigned I = 0; I < 4; ++I)
      Load.addDef(First + I);
    Load.addReg(Base).addImm(random(9)).addImm(4).addImm(1);
    for (unsigned I = 0; I < 4; ++I)
      Values[Full].push_back(First + I);
    // A remembered group can be stored later as it is, which keeps its four members alive
    // together.
    if (chance(40))
      Groups.push_back(First);
  }
  void addGroupStore() {
    Register First;
    // Either takes one of the last 8 groups without any copy, or gathers four values, which may
    // repeat, into a new group.
    if (!Groups.empty() && chance(50)) {
      First = Groups[Groups.size() - 1 - random(std::min<unsigned>(Groups.size(), 8))];
    } else {
      Register Sources[4];
      for (Register &Reg : Sources)
        Reg = pick(Full);
      First = newGroup(4);
      for (unsigned I = 0; I < 4; ++I)
        emit(TargetOpcode::COPY).addDef(First + I).addReg(Sources[I]);
      if (chance(40))
        Groups.push_back(First);
    }
    Register Base = pick(Full);
    MachineInstrBuilder Store = emit(ZGPU::ISTOREg).addReg(Base).addImm(random(9));
    for (unsigned I = 0; I < 4; ++I)
      Store.addReg(First + I);
    Store.addImm(4).addImm(1);
  }
  /// Keeps the upper half of the registers that the calling convention lets a call destroy.
  void addCall() {
    // The mask starts out as zeros, and a set bit means that the call preserves the register. Full
    // registers are kept from encoding 8 on and halves from 16 on, the same border as two halves
    // fill one full register. Register 70, for example, is bit 6 of word 2.
    uint32_t *Mask = MF.allocateRegMask();
    const ZGPURegisterInfo &TRI = TII.getRegisterInfo();
    for (unsigned Reg = 1; Reg < ZGPU::NUM_TABLE_REGS; ++Reg)
      if (TRI.getEncodingValue(Reg) >=
          (TRI.isHalfPrecisionRegisterClass(TRI.getPhysRegClass(Reg)) ? 16 : 8))
        Mask[Reg / 32] |= 1u << Reg % 32;
    Register Arg = pick(Full);
    // The argument and the result share one physical register, whose name depends on the register
    // file mode. The copies stand right beside the call, so nothing else can come between them and
    // want that register.
    bool IsMerged = decideRegFileModeForFunction(MF);
    unsigned R0 = IsMerged ? ZGPU::R0_a : ZGPU::DP_R0_a;
    emit(TargetOpcode::COPY).addDef(R0).addReg(Arg);
    emit(ZGPU::CALL)
        .addGlobalAddress(&MF.getFunction())
        .addReg(R0, RegState::Implicit)
        .addReg(R0, RegState::ImplicitDefine)
        .addRegMask(Mask)
        .addImm(0);
    emit(TargetOpcode::COPY).addDef(define(Full)).addReg(R0);
  }

  /// Reads or writes a member of an array that only a0 knows.
  void addArrayAccess() {
    // Arrays have 2 to 8 members, and the index is drawn below Count, so an access stays inside.
    unsigned Count = 2 + random(7);
    Register Array = newGroup(Count);
    for (unsigned I = 0; I < Count; ++I)
      emit(TargetOpcode::COPY).addDef(Array + I).addReg(pick(Full));
    // Up to two members are replaced. Each insertion defines a new group, as SSA form demands, and
    // the next access works on that one. a0 is set anew before each access.
    for (unsigned N = random(3); N; --N) {
      Register Value = pick(Full), Changed = newGroup(Count);
      emit(ZGPU::IMOVAi).addDef(ZGPU::HW_A0).addImm(random(Count)).addImm(1);
      MachineInstrBuilder Insert = emit(ZGPU::IINSERT);
      for (unsigned I = 0; I < Count; ++I)
        Insert.addDef(Changed + I);
      for (unsigned I = 0; I < Count; ++I)
        Insert.addReg(Array + I);
      Insert.addReg(ZGPU::HW_A0).addReg(Value).addImm(0).addImm(1);
      Array = Changed;
    }
    emit(ZGPU::IMOVAi).addDef(ZGPU::HW_A0).addImm(random(Count)).addImm(1);
    emit(ZGPU::IMOVra).addDef(define(Full)).addReg(Array).addReg(ZGPU::HW_A0).addImm(0).addImm(1);
    // A few members become ordinary values, so parts of the array may outlive the access.
    for (unsigned I = 0; I < Count; ++I)
      if (chance(20))
        Values[Full].push_back(Array + I);
  }
  void addUniform() {
    // Constants come first until there are two uniform values to combine. Mixing a uniform with a
    // full value gives a full one.
    if (Values[Uniform].size() < 2 || chance(30)) {
      emit(ZGPU::IMOVri).addDef(define(Uniform)).addImm(random(99)).addImm(1);
    } else if (chance(50)) {
      Register A = pick(Uniform), B = pick(Uniform);
      emit(ZGPU::IADDrr).addDef(define(Uniform)).addReg(A).addReg(B).addImm(1);
    } else {
      Register A = pick(Uniform), B = pick(Full);
      emit(ZGPU::IADDrr).addDef(define(Full)).addReg(A).addReg(B).addImm(1);
    }
  }
  void addPeak() {
    // Four values are alive at once for a moment. They stay out of Values, so the pressure ends
    // with the last addition and just the sum remains.
    Register Parts[4];
    for (Register &Part : Parts) {
      Part = newRegister(Full);
      emit(ZGPU::IMOVri).addDef(Part).addImm(random(99)).addImm(1);
    }
    Register Sum = newRegister(Full);
    emit(ZGPU::IMAD24rrr).addDef(Sum).addReg(Parts[0]).addReg(Parts[1]).addReg(Parts[2]).addImm(1);
    emit(ZGPU::IADDrr).addDef(define(Full)).addReg(Sum).addReg(Parts[3]).addImm(1);
  }
  void addInputs() {
    Register First = newGroup(4, ZGPURI::RegIpMustVec);
    MachineInstrBuilder Input = emit(ZGPU::IFAKEMOV4ri);
    for (unsigned I = 0; I < 4; ++I) {
      Input.addDef(First + I);
      Values[Full].push_back(First + I);
    }
    Input.addImm(random(99)).addGlobalAddress(&MF.getFunction()).addImm(1);
  }
  void addOutputs() {
    // The four values are moved into a fresh group, because a group needs consecutive registers
    // and the picked ones may be anywhere.
    Register First = newGroup(4, ZGPURI::RegOpMustVec);
    for (unsigned I = 0; I < 4; ++I)
      emit(ZGPU::FMOVrr).addDef(First + I).addReg(pick(Full)).addImm(1);
    MachineInstrBuilder Output = emit(ZGPU::FAKESTOREv4);
    for (unsigned I = 0; I < 4; ++I)
      Output.addReg(First + I);
    Output.addGlobalAddress(&MF.getFunction()).addImm(0).addImm(1);
  }

  // Control flow

  /// Ends the block with a choice between the two.
  void addBranch(MachineBasicBlock *Taken, MachineBasicBlock *Other) {
    if (chance(Shape.LaneChoices))
      emit(ZGPU::GETONE).addMBB(Taken).addImm(1);
    else
      emit(ZGPU::BRANCH).addReg(pick(Predicate)).addMBB(Taken).addImm(1);
    // The explicit jump means that this block never falls through, so the order of Taken and Other
    // in the layout doesn't matter.
    emit(ZGPU::JUMP).addMBB(Other).addImm(1);
    Block->addSuccessor(Taken);
    Block->addSuccessor(Other);
  }
  void jumpTo(MachineBasicBlock *Next) {
    // If Next follows directly, half of the cases leave out the jump and fall through. Otherwise
    // the jump is required.
    if (Block->getNextNode() != Next || chance(50))
      emit(ZGPU::JUMP).addMBB(Next).addImm(1);
    Block->addSuccessor(Next);
  }
  void addInput(MachineInstrBuilder &PHI, Register Reg, MachineBasicBlock *From) {
    // Predicates are always passed in registers; other kinds may be replaced by a constant.
    if (MRI.getRegClass(Reg) != &ZGPU::PredRCRegClass && chance(Shape.Immediates))
      PHI.addImm(random(50)).addMBB(From);
    else
      PHI.addReg(Reg).addMBB(From);
  }
  Kind randomKind() {
    // Each percentage applies to what the ones before have left: with Predicates 10 and Halves 50,
    // 45 of 100 are halves.
    return chance(Shape.Predicates) ? Predicate
           : chance(Shape.Halves)   ? Half
           : chance(Shape.Uniforms) ? Uniform
                                    : Full;
  }

  void addIf(unsigned Statements) {
    MachineBasicBlock *From = Block, *Then = newBlock();
    MachineBasicBlock *Else = chance(70) ? newBlock() : nullptr, *Join = newBlock();
    addBranch(Then, Else ? Else : Join);
    // Both arms begin with what was known before the branch, since neither can read what the other
    // defines.
    ValueLists Before = Values;
    std::vector<Register> GroupsBefore = Groups;
    std::pair<MachineBasicBlock *, ValueLists> Ends[2];
    for (unsigned Arm : {0, 1}) {
      Values = Before;
      Groups = GroupsBefore;
      // Without an else, the second way into Join comes from the branching block itself. addBranch
      // has already made that edge, so nothing is emitted.
      Block = Arm ? (Else ? Else : From) : Then;
      if (Arm == 0 || Else) {
        ++ArmDepth;
        addStatements(Statements / 2);
        --ArmDepth;
        jumpTo(Join);
      }
      // Nested statements may have moved Block on. The PHIs must name the block that really jumps
      // to Join, not the one where the arm began.
      Ends[Arm] = {Block, Values};
    }
    Values = Before;
    Groups = GroupsBefore;
    Block = Join;
    // PHIs have to stand at the top of Join, so they come before any other statement. Their inputs
    // are taken from the lists at the arm ends, which don't hold the results of this join.
    for (unsigned I = 0, N = random(Shape.MaxPHIs); I < N; ++I) {
      Kind K = randomKind();
      MachineInstrBuilder PHI = emit(TargetOpcode::PHI).addDef(newRegister(K));
      for (auto &[End, EndValues] : Ends)
        addInput(PHI, pickFrom(EndValues[K]), End);
      Values[K].push_back(PHI->getOperand(0).getReg());
    }
  }

  void addLoop(unsigned Statements) {
    MachineBasicBlock *From = Block, *Header = newBlock();
    jumpTo(Header);
    Block = Header;
    std::vector<std::pair<MachineInstr *, Kind>> PHIs;
    for (unsigned I = 0, N = random(Shape.MaxPHIs); I < N; ++I) {
      Kind K = randomKind();
      // The initial value must be known in From. That is why the results enter Values only after
      // the last PHI has made its choice.
      Register Initial = pick(K), Result = newRegister(K);
      MachineInstrBuilder PHI = emit(TargetOpcode::PHI).addDef(Result);
      addInput(PHI, Initial, From);
      PHIs.push_back({PHI, K});
    }
    for (auto [PHI, K] : PHIs)
      Values[K].push_back(PHI->getOperand(0).getReg());

    ++LoopDepth;
    addStatements(Statements);
    --LoopDepth;
    addStore(); // so that no loop goes on for ever without being seen
    if (chance(50))
      addComparison();
    // The second input can be drawn only now that the body exists. It belongs to Block, the end of
    // the body, from which the jump back is made.
    for (auto [PHI, K] : PHIs) {
      MachineInstrBuilder MIB(MF, PHI);
      addInput(MIB, pick(K), Block);
    }
    MachineBasicBlock *Exit = newBlock();
    addBranch(Header, Exit);
    // Values isn't reset: the body runs at least once and Exit is reached from its end alone, so
    // whatever can be read there can be read here.
    Block = Exit;
  }

  /// Two blocks that lead to each other, and both can be entered from outside.
  void addKnot(unsigned Statements) {
    MachineBasicBlock *From = Block, *Nodes[] = {newBlock(), newBlock()}, *Exit = newBlock();
    addBranch(Nodes[0], Nodes[1]);
    ValueLists Before = Values;
    std::vector<std::pair<MachineInstr *, Kind>> PHIs[2];
    MachineBasicBlock *Ends[2];
    ValueLists EndValues[2];
    for (unsigned I : {0, 1}) {
      // Control can enter either node first, so each starts with the values from before the knot
      // and gets the other's through PHIs.
      Values = Before;
      Block = Nodes[I];
      for (unsigned N = 1 + random(Shape.MaxPHIs); N; --N) {
        Kind K = randomKind();
        MachineInstrBuilder PHI = emit(TargetOpcode::PHI).addDef(newRegister(K));
        addInput(PHI, pickFrom(Before[K]), From);
        PHIs[I].push_back({PHI, K});
      }
      for (auto [PHI, K] : PHIs[I])
        Values[K].push_back(PHI->getOperand(0).getReg());
      std::vector<Register> GroupsBefore = Groups;
      ++LoopDepth;
      addStatements(1 + Statements / 2);
      --LoopDepth;
      // Groups from inside a node don't reach the other one, so they are forgotten.
      Groups = GroupsBefore;
      addStore();
      if (I == 0)
        jumpTo(Nodes[1]);
      else
        addBranch(Nodes[0], Exit);
      Ends[I] = Block;
      EndValues[I] = Values;
    }
    // The nodes feed each other, so these inputs have to wait until both ends are known.
    for (unsigned I : {0, 1})
      for (auto [PHI, K] : PHIs[I]) {
        MachineInstrBuilder MIB(MF, PHI);
        addInput(MIB, pickFrom(EndValues[1 - I][K]), Ends[1 - I]);
      }
    // The knot is left from the second node, and Values still holds the list from its end.
    Block = Exit;
  }

  /// Returns how many statements it has added.
  unsigned addStatement(unsigned Budget) {
    // A nested statement counts as its whole budget, whatever it really added.
    if (chance(Shape.Branches))
      return addIf(Budget), Budget;
    if (chance(Shape.Loops))
      return addLoop(Budget), Budget;
    if (chance(Shape.Knots))
      return addKnot(Budget), Budget;
    // The entries are tried in order and the first hit wins, so a percentage is a share of what
    // earlier entries let pass. With Groups 20 and Predicates 10, 8 of 100 are comparisons. If
    // none hits, full arithmetic is added.
    const std::pair<unsigned, std::function<void()>> Choices[] = {
        {Shape.Groups, [&] { chance(50) ? addGroupLoad() : addGroupStore(); }},
        {Shape.Predicates, [&] { addComparison(); }},
        {Shape.Extracts, [&] { addExtract(); }},
        {Shape.Calls, [&] { addCall(); }},
        {Shape.Arrays, [&] { addArrayAccess(); }},
        {Shape.Uniforms, [&] { addUniform(); }},
        {Shape.Peaks, [&] { addPeak(); }},
        {Shape.Halves, [&] { chance(20) ? addConversion() : addArithmetic(Half); }},
        {10, [&] { addStore(); }},
        {10, [&] { addConstant(chance(Shape.Halves) ? Half : Full); }},
    };
    for (const auto &[Percent, Add] : Choices)
      if (chance(Percent))
        return Add(), 1;
    return addArithmetic(Full), 1;
  }
  void addStatements(unsigned Count) {
    constexpr unsigned MaxNested = 60;
    // A budget is at most half of what is left, and at most 60: with 10 left it is 1 to 5, with
    // 200 left 1 to 60, with 1 left it is 1. As each statement counts at least 1, the loop ends
    // exactly at Count.
    for (unsigned Done = 0; Done < Count;)
      Done += addStatement(1 + random(std::clamp((Count - Done) / 2, 1u, MaxNested)));
  }

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const ZGPUInstrInfo &TII;
  // Held by reference, so the shape has to live as long as the builder.
  const RandomFunctionShape &Shape;
  uint64_t State;
  MachineBasicBlock *Block = nullptr;
  ValueLists Values; ///< those that can be read here
  // Groups holds the first registers of groups of four that are defined on the way here; it is
  // saved and restored along with Values.
  std::vector<Register> Groups, LongLived;
  unsigned LoopDepth = 0, ArmDepth = 0;
};

} // namespace

void buildRandomFunction(MachineFunction &MF, const RandomFunctionShape &Shape) {
  Builder(MF, Shape).build();
}

} // namespace zgpu
