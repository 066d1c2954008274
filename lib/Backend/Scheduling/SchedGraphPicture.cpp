//===- SchedGraphPicture.cpp - Shows the graph of a region ----------------===//
//
// A file for Graphviz. Instructions stand above those that must come behind them; red ones take
// long, and so do red edges. An edge is labelled with its cycles.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/SchedGraph.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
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

void SchedGraph::writePicture(const MachineBasicBlock &MBB) const {
  int File;
  const std::string Name = "dag." + MBB.getFullName();
  if (createGraphFilename(Name, File).empty())
    return;
  raw_fd_ostream Out(File, /*shouldClose=*/true);
  Out << "digraph \"" << DOT::EscapeString(Name) << "\" {\n";
  for (unsigned Node = size(); Node-- != 0;) {
    const MachineInstr &MI = *Nodes[Node].MI;
    const auto [Letter, Colour] = getLetterAndColour(MI);
    Out << "  " << Node << " [shape=Mrecord,style=filled,fillcolor=" << Colour << ",label=\""
        << Node << "\\n"
        << Letter << ": " << MI.getMF()->getSubtarget().getInstrInfo()->getName(MI.getOpcode())
        << "\"];\n";
    forEachEdge(Node, [&](const SchedEdge &Edge) {
      Out << "  " << Node << " -> " << Edge.To << " [color=" << getColour(Edge.Latency)
          << ",label=\"" << Edge.Latency << "\"];\n";
    });
  }
  Out << "}\n";
  errs() << "done.\n";
}

} // namespace zgpu
