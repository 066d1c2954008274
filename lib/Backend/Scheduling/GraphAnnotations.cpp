//===- GraphAnnotations.cpp - Who waits for textures and memory? ----------===//

#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

/// Before register allocation: marks the units that read what comes late, and finds out how much of
/// it stands in a row.
void SchedGraphBuilder::findConsumers() {
  std::vector<unsigned> Level(DAG.SUnits.size()); // transcendental operations from here down
  std::vector<unsigned> AtLevel(1);
  unsigned NumConsumers = 0;
  for (SchedUnit &Unit : DAG.SUnits) {
    const bool ProducesSy = Unit.isLongSync(DAG.Mode.GlobalLoadsLongSync);
    const bool ProducesSs =
        !ProducesSy &&
        (Unit.IsEFU || (DAG.Mode.TightRegisters && Unit.IsLoadStore && !Unit.IsStore));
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

/// Behind register allocation: a unit's colour in a window names the next unit of that kind that it
/// leads to.
void SchedGraphBuilder::colourWindows() {
  ZGPUReadyQueue &Queue = DAG.Queue;
  Queue.SyConsumerSet.clear();
  Queue.SsConsumerSet.clear();
  Queue.ReachMemo.clear();
  for (unsigned Window = 0; Window != NumSyncWindows; ++Window) {
    Queue.SyncColourCounts[Window].clear();
    Queue.SyncColours[Window].assign(DAG.SUnits.size(), 0);
  }
  unsigned LastA0Reader = 0; // of the value of a0 that is read here
  for (SchedUnit &Unit : DAG.SUnits) {
    const bool BelongsTo[] = {Unit.SyProducer, Unit.SsProducer,
                              ZGPUInstrInfo::isKill(*Unit.getInstr()), Unit.IsInterpolation,
                              Unit.WritesA0 || Unit.ReadsA0};
    for (unsigned Window = 0; Window != NumSyncWindows; ++Window) {
      std::vector<unsigned> &Colours = Queue.SyncColours[Window];
      unsigned &Colour = Colours[Unit.NodeNum];
      if (BelongsTo[Window])
        Colour = Unit.NodeNum + 1;
      else
        for (const SDep &Edge : Unit.Succs)
          if (!Edge.getSUnit()->isBoundaryNode())
            Colour = std::max(Colour, Colours[Edge.getSUnit()->NodeNum]);
    }
    if (Unit.WritesA0)
      Queue.SyncColours[A0Window][Unit.NodeNum] = std::exchange(LastA0Reader, 0);
    else if (Unit.ReadsA0 && !LastA0Reader)
      LastA0Reader = Unit.NodeNum + 1;
  }
}

} // namespace zgpu
