//===- GraphAnnotations.cpp - Who waits for textures and memory? ----------===//

#include "Backend/Scheduling/SchedGraphBuilder.h"

using namespace llvm;

namespace zgpu {

/// Before register allocation: marks the units that read what comes late, and finds out how much of
/// it stands in a row.
void SchedGraphBuilder::annotate() {
  std::vector<unsigned> Level(DAG.SUnits.size()); // transcendental operations from here down
  std::vector<unsigned> AtLevel(1);
  unsigned NumConsumers = 0;
  for (SchedUnit &Unit : DAG.SUnits) {
    const bool ProducesSy = Unit.isLongSync(DAG.Mode.GlobalLoadsLongSync);
    const bool ProducesSs =
        !ProducesSy && (Unit.IsEFU || (DAG.Mode.TightRegisters && Unit.IsLoadStore && !Unit.IsStore));
    if (ProducesSs) {
      const unsigned Own = ++Level[Unit.NodeNum];
      AtLevel.resize(std::max<size_t>(AtLevel.size(), Own + 1));
      ++AtLevel[Own];
    }
    if (const unsigned Own = Level[Unit.NodeNum])
      for (const SDep &Edge : Unit.Preds)
        if (!Edge.getSUnit()->isBoundaryNode())
          Level[Edge.getSUnit()->NodeNum] = std::max(Level[Edge.getSUnit()->NodeNum], Own);
    if (!ProducesSy && !ProducesSs)
      continue;
    for (const SDep &Edge : Unit.Succs) {
      if (Edge.getKind() != SDep::Data)
        continue;
      SchedUnit &Reader = getUnit(Edge);
      if (ProducesSy) {
        NumConsumers += !Reader.SyConsumer && !Reader.isBoundaryNode();
        Reader.SyConsumer = true;
        Reader.TexConsumer |= Unit.IsTexture;
      } else {
        Reader.SsConsumer = Unit.SsProducer = true;
      }
    }
  }
  DAG.Queue.PendingSyConsumers = NumConsumers;
  DAG.Stats.MaxLongLatencyPreds = *std::max_element(AtLevel.begin(), AtLevel.end());
}

} // namespace zgpu
