//===- SchedGraphPicture.cpp - Shows the graph of a region ----------------===//
//
// Files for Graphviz. Instructions stand above those that must come behind them; red ones take
// long, and so do red edges. An edge is labelled with its cycles.
//
// The second picture has only textures and loads, and who needs whose result. Grey ones are needed
// by no other, green ones by a grey one, and so on.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/ADT/SparseBitVector.h"
#include "llvm/Support/GraphWriter.h"

using namespace llvm;

namespace zgpu {

static std::pair<StringRef, StringRef> getLetterAndColour(const MachineInstr &MI) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_FLOW:
    return {"F", "black"};
  case ZGPU::ZIC_MOV:
    return {"M", "grey"};
  case ZGPU::ZIC_ALU2:
    return {"A2", "orange"};
  case ZGPU::ZIC_ALU3:
    return {"A3", "orange"};
  case ZGPU::ZIC_EFU:
    return {"E", "green"};
  case ZGPU::ZIC_TEX:
    return {"T", "red"};
  case ZGPU::ZIC_LDST:
    return {"L", "red"};
  case ZGPU::ZIC_SYNC:
    return {"S", "yellow"};
  default:
    return {"I", "yellow"};
  }
}

static StringRef getColour(unsigned Latency) {
  return Latency > 10 ? "red" : Latency > 3 ? "green" : Latency ? "yellow" : "grey";
}

/// Null when the file can't be made.
static std::unique_ptr<raw_fd_ostream> startPicture(const std::string &Name) {
  int File;
  if (createGraphFilename(Name, File).empty())
    return nullptr;
  auto Out = std::make_unique<raw_fd_ostream>(File, /*shouldClose=*/true);
  *Out << "digraph \"" << DOT::EscapeString(Name) << "\" {\n";
  return Out;
}

static void endPicture(raw_fd_ostream &Out) {
  Out << "}\n";
  errs() << "done.\n";
}

static StringRef getName(const MachineInstr &MI) {
  return MI.getMF()->getSubtarget().getInstrInfo()->getName(MI.getOpcode());
}

void SchedGraph::writePicture(const MachineBasicBlock &MBB) const {
  const auto Picture = startPicture("dag." + MBB.getFullName());
  if (!Picture)
    return;
  raw_ostream &Out = *Picture;
  for (unsigned Node = size(); Node-- != 0;) {
    const MachineInstr &MI = *Nodes[Node].MI;
    const auto [Letter, Colour] = getLetterAndColour(MI);
    Out << "  " << Node << " [shape=Mrecord,style=filled,fillcolor=" << Colour << ",label=\""
        << Node << "\\n"
        << Letter << ": " << getName(MI) << "\"];\n";
    forEachEdge(Node, [&](const SchedEdge &Edge) {
      Out << "  " << Node << " -> " << Edge.To << " [color=" << getColour(Edge.Latency)
          << ",label=\"" << Edge.Latency << "\"];\n";
    });
  }
  endPicture(*Picture);
}

void ZGPUGrouping::writePicture() const {
  const auto Picture = startPicture("LS_DAG_BB" + std::to_string(DAG.BB->getNumber()));
  if (!Picture)
    return;
  std::vector<SparseBitVector<>> Needed(DAG.SUnits.size()); // by which long-latency units
  std::vector<unsigned> Levels(DAG.SUnits.size());
  for (const SchedUnit &Unit : DAG.SUnits) {
    SparseBitVector<> &By = Needed[Unit.NodeNum];
    for (const SDep &Edge : Unit.Succs)
      if (!Edge.getSUnit()->isBoundaryNode())
        By |= Needed[Edge.getSUnit()->NodeNum];
    if (!Unit.isLongSync(DAG.Mode.GlobalLoadsLongSync))
      continue;
    unsigned &Level = Levels[Unit.NodeNum];
    for (unsigned Reader : By) {
      Level = std::max(Level, Levels[Reader] + 1);
      *Picture << "  " << Unit.NodeNum << " -> " << Reader << ";\n";
    }
    static constexpr StringLiteral Colours[] = {"grey", "green", "yellow", "blue", "white", "red"};
    const MachineInstr &MI = *Unit.getInstr();
    *Picture << "  " << Unit.NodeNum << " [shape=Mrecord,style=filled,fillcolor="
             << Colours[std::min<size_t>(Level, std::size(Colours) - 1)] << ",label=\""
             << Unit.NodeNum << "\\n"
             << getLetterAndColour(MI).first << ": " << getName(MI) << "\"];\n";
    By.clear();
    By.set(Unit.NodeNum);
  }
  endPicture(*Picture);
}

} // namespace zgpu
