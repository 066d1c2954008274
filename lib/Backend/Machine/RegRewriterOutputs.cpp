//===- RegRewriterOutputs.cpp - Moves into output registers ---------------===//
//
// The object says in which register the hardware finds an output. So instead of
// moving a value there, the output can be declared to lie where the value is:
//
//   r8 = r2; r9 = r3                          position in r2, r3
//   end             position in r8, r9   =>   end
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/Description/OpcodeFlags.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool movesImmediate(const MachineInstr &MI) { return hasFlag(MI, ZGPU::MOV_ImmSource); }

/// Global variables whose places are fixed by a mapping.
static SmallPtrSet<const Value *, 8> getMappedGlobals(const Module &M) {
  SmallPtrSet<const Value *, 8> Mapped;
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::GvMapping))
    for (const MDNode *Node : List->operands())
      if (auto *G = getListedVariable(Node))
        Mapped.insert(G);
  return Mapped;
}

namespace {

/// The moves at the end of the shader.
struct OutputSources {
  std::map<unsigned, unsigned> DstToSrc; ///< 0: the move stays. Itself: it isn't needed any more
  std::map<unsigned, unsigned> UseCount;

  unsigned getSource(unsigned Dst) const {
    auto It = DstToSrc.find(Dst);
    return It == DstToSrc.end() ? 0 : It->second;
  }

  /// Do all components of an output come from registers in a row that feed nothing else?
  bool comesFrom(unsigned Dst, unsigned First, unsigned Count) const {
    for (unsigned I = 0; I < Count; ++I) {
      auto Uses = UseCount.find(First + I);
      unsigned Number = Uses == UseCount.end() ? 0 : Uses->second;
      bool IsOwnOutput = First + I >= Dst && First + I < Dst + Count;
      if (getSource(Dst + I) != First + I || Number > (IsOwnOutput ? 2u : 1u))
        return false;
    }
    return true;
  }
};

} // namespace

/// Reads the moves that stand directly before the end.
static OutputSources collectSources(MachineBasicBlock &Exit, const ZGPURegisterInfo &TRI,
                                    bool IsMergedFile) {
  OutputSources Sources;
  std::set<unsigned> AliasRegs; // in a merged file the registers of two moves may overlap
  auto End = Exit.getFirstTerminator();
  if (End == Exit.end() || End->getOpcode() != ZGPU::END)
    return Sources;
  for (MachineInstr *MI = End->getPrevNode(); MI; MI = MI->getPrevNode()) {
    if (isOutputInstruction(MI->getOpcode()))
      continue;
    if (!ZGPUInstrInfo::hasInstrModifiers(*MI) ||
        !(ZGPUInstrInfo::getInstrModifiers(*MI) & Mod::IntoOutput))
      break;
    assert(ZGPUInstrInfo::isMovInstruction(*MI) && "only moves write output registers");
    if (ZGPUInstrInfo::isMovRelativeDst(*MI))
      continue;

    ZGPUOpdSet Dst;
    ZGPUInstrInfo::getDstOpdSet(Dst, *MI, 0);
    for (unsigned I = 0; I < Dst.getNumElems(); ++I)
      ++Sources.UseCount[Dst.getRegister(I)];
    for (unsigned I = 0; I < ZGPUInstrInfo::getNumISASrcOpds(MI->getOpcode()); ++I) {
      if (I >= Dst.getNumElems())
        break;
      unsigned D = Dst.getRegister(I);
      if (movesImmediate(*MI)) {
        AliasRegs.insert(D);
        continue;
      }
      ZGPUOpdSet Src;
      ZGPUInstrInfo::getSrcOpdSet(Src, *MI, I);
      if (!Src.isRegisters() ||
          TRI.getPhysRegClass(Src.getRegister(0)) != TRI.getPhysRegClass(Dst.getRegister(0)))
        continue;
      unsigned S = Src.getRegister(0);
      if (IsMergedFile) {
        bool Overlaps = false;
        for (MCRegAliasIterator Other(S, &TRI, /*IncludeSelf=*/true); Other.isValid(); ++Other)
          Overlaps |= AliasRegs.count(*Other) != 0;
        AliasRegs.insert({S, D});
        if (Overlaps)
          continue;
      }
      Sources.DstToSrc[D] = S;
      ++Sources.UseCount[S];
    }
  }
  return Sources;
}

void ZGPURegRewriter::handleMovsToOregs() {
  OutputSources Sources;
  if (ExitBlock)
    Sources = collectSources(*ExitBlock, *TRI, TM->Waves.getRegFileMode() == RegFile_Merged);

  SmallPtrSet<const Value *, 8> Mapped = getMappedGlobals(*MF->getFunction().getParent());
  for (auto It = TM->Symbols.symbolRegsByVReg_begin(), E = TM->Symbols.symbolRegsByVReg_end();
       ExitBlock && It != E; ++It) {
    const ZGPUSymbolRegInfo &Symbol = It->second;
    if (!Symbol.extra)
      continue;
    unsigned Dst = Symbol.hwReg, Count = Symbol.numComponents, First = Sources.getSource(Dst);
    auto Store = SymbolStores.find(cast<GlobalValue>(Symbol.value));
    if (!First || Mapped.count(Symbol.value) || !Sources.comesFrom(Dst, First, Count) ||
        Store == SymbolStores.end()) {
      TM->Symbols.clearSymbolRegFlag0(Symbol.value);
      for (unsigned I = 0; I < Count; ++I)
        Sources.DstToSrc[Dst + I] = 0;
      continue;
    }
    TM->Symbols.setHwRegByValue(Symbol.value, First);
    TM->Symbols.addSymbolRegFlags(Symbol.value, ZGPUSymbolRegInfo::Assigned);
    for (unsigned I = 0; I < Count; ++I) {
      Sources.DstToSrc[Dst + I] = Dst + I;
      MachineOperand &Stored = Store->second->getOperand(I);
      assert(Stored.isReg() && "an output has more components than the shader writes");
      Stored.setReg(First + I);
    }
  }

  for (MachineInstr *MI : OutputMoves) {
    ZGPUOpdSet Dst;
    ZGPUInstrInfo::getDstOpdSet(Dst, *MI, 0);
    bool IsRelative = ZGPUInstrInfo::isMovRelativeDst(*MI);
    if (!movesImmediate(*MI) && !IsRelative) {
      bool IsIdentity = true;
      for (unsigned I = 0; I < Dst.getNumElems(); ++I) {
        ZGPUOpdSet Src;
        if (I < ZGPUInstrInfo::getNumISASrcOpds(MI->getOpcode()))
          ZGPUInstrInfo::getSrcOpdSet(Src, *MI, I);
        IsIdentity &= Src.isRegisters() && Src.getRegister(0) == Dst.getRegister(I);
      }
      if (IsIdentity || Sources.getSource(Dst.getRegister(0)) == Dst.getRegister(0)) {
        MI->eraseFromParent();
        continue;
      }
    }
    if (ZGPUInstrInfo::isMultiCopy(*MI)) {
      lowerMultiCopy(*MI);
      MI->eraseFromParent();
    }
  }
}

/// The outputs keep their registers, so nothing was redirected.
void ZGPURegRewriter::releaseFixedOutputs() {
  for (auto It = TM->Symbols.symbolRegsByVReg_begin(), E = TM->Symbols.symbolRegsByVReg_end();
       It != E; ++It) {
    if (!It->second.extra)
      continue;
    assert(Register::isVirtualRegister(It->first) && "Not a virtual register");
    TM->Symbols.clearSymbolRegFlag0(It->second.value);
  }
}

} // namespace zgpu
