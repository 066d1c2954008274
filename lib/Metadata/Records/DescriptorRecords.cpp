//===- DescriptorRecords.cpp - Which descriptors a program uses -----------===//
//
// Descriptors of all stages, in one list for the rendering and one for the binning pass. A group is
// a single descriptor, or a range in which shaders choose at run time. What lies in a range is told
// only once: single descriptors cut the range in pieces where they are used in another way.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/ShaderRegisters.h"
#include <deque>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

using Group = metadata::PAVONA_DESCRIPTOR_GROUP;

constexpr uint32_t CombinedSlots = 16; ///< slot type of what is used as several types

// A stride of 0 counts as 1. The division in RangeSplitter::step relies on that.
uint32_t getStride(const Group &G) { return std::max(G.descriptorStride, 1u); }
bool isRange(const Group &G) { return G.descriptorCount >= 2; }
// One behind the last descriptor's stride: offset 8, stride 2 and count 3 give 14. Computed in 64
// bits, since the product may not fit in 32.
uint64_t getEnd(const Group &G) {
  return G.descriptorSetOffset + uint64_t(getStride(G)) * G.descriptorCount;
}
// The order of the lists: first by bindless index, then by offset.
std::tuple<uint32_t, uint32_t> getPlace(const Group &G) {
  return {G.bindlessIndex, G.descriptorSetOffset};
}

// The access masks are united. Two different slot types become CombinedSlots, and joining a third
// type leaves it at that. The other fields of Into stay.
void joinUses(Group &Into, const Group &Other) {
  Into.readwriteMask |= Other.readwriteMask;
  if (Into.slotType != Other.slotType)
    Into.slotType = CombinedSlots;
}

/// Groups with the same descriptors become one.
void combineEqualRanges(std::vector<Group> &Groups) {
  std::vector<Group> Combined;
  for (const Group &G : Groups) {
    // Looks at the last group alone, so groups with equal places must stand next to each other.
    // Stride and element type aren't compared: those of the first group are kept.
    if (!Combined.empty() && getPlace(Combined.back()) == getPlace(G) &&
        Combined.back().descriptorCount == G.descriptorCount)
      joinUses(Combined.back(), G);
    else
      Combined.push_back(G);
  }
  Groups = std::move(Combined);
}

/// Takes single descriptors out of the ranges that they lie in.
class RangeSplitter {
public:
  // Both queues must be sorted by place, as step looks at nothing but their front elements. The
  // stable sort keeps the incoming order of groups at the same place.
  explicit RangeSplitter(ArrayRef<Group> Groups) {
    for (const Group &G : Groups)
      (isRange(G) ? Ranges : Singles).push_back(G);
    auto InOrder = [](const Group &A, const Group &B) { return getPlace(A) < getPlace(B); };
    stable_sort(Singles, InOrder);
    stable_sort(Ranges, InOrder);
  }

  std::vector<Group> run() {
    while (!Singles.empty() && !Ranges.empty())
      step();
    // At most one queue still has elements here, and with the other one empty there is nothing
    // left to cut.
    Result.insert(Result.end(), Singles.begin(), Singles.end());
    Result.insert(Result.end(), Ranges.begin(), Ranges.end());
    // Moves the list out, so a splitter is good for one run.
    return std::move(Result);
  }

private:
  void step() {
    Group Single = Singles.front(), Range = Ranges.front();
    // The front range has the lowest place of all ranges, so a single descriptor before it lies in
    // none of them.
    if (getPlace(Single) < getPlace(Range)) {
      Singles.pop_front();
      Result.push_back(Single);
      return;
    }
    Ranges.pop_front();
    // The single descriptor isn't before the range, so another bindless index means a later one.
    // No single descriptor that follows can lie in this range either, and it is finished.
    bool IsBehind =
        Single.bindlessIndex != Range.bindlessIndex || Single.descriptorSetOffset >= getEnd(Range);
    if (IsBehind) {
      Result.push_back(Range);
      return;
    }
    Singles.pop_front();
    // Used in the same way, the single descriptor adds nothing to the range. The range goes back
    // whole, as the next one may still cut it.
    if (Single.readwriteMask == Range.readwriteMask && Single.slotType == Range.slotType) {
      Ranges.push_front(Range);
      return;
    }
    // The element to cut out. A range at offset 10 with stride 2 and count 5, cut at 14, gives
    // index 2: the piece before has offset 10 and count 2, the piece after has offset 16 and count
    // 2.
    uint32_t Index = (Single.descriptorSetOffset - Range.descriptorSetOffset) / getStride(Range);
    Group Before = Range, After = Range;
    Before.descriptorCount = Index;
    if (Index)
      Result.push_back(Before);
    // Shaders can still reach this descriptor through the range, so it gets the uses of both.
    joinUses(Single, Range);
    Result.push_back(Single);
    After.descriptorSetOffset += (Index + 1) * getStride(Range);
    After.descriptorCount -= Index + 1;
    // The rest is queued again, not finished, since later descriptors may lie in it. With a count
    // of 1 it has become a single descriptor and changes queues.
    if (After.descriptorCount)
      putBack(isRange(After) ? Ranges : Singles, After);
  }

  // Inserts in front of the first group that has the same or a later place, which keeps the queue
  // sorted.
  static void putBack(std::deque<Group> &Queue, const Group &G) {
    auto Place = std::find_if(Queue.begin(), Queue.end(),
                              [&](const Group &Other) { return getPlace(Other) >= getPlace(G); });
    Queue.insert(Place, G);
  }

  std::deque<Group> Singles, Ranges;
  std::vector<Group> Result;
};

// The order of steps matters. Sorting puts equal places side by side for unique and
// combineEqualRanges, and the splitter gets equal ranges already joined. The second combining
// joins pieces that cutting has made equal.
void mergeGroups(std::vector<Group> &Groups) {
  if (Groups.size() < 2)
    return;
  auto getOrder = [](const Group &G) {
    return std::make_tuple(G.bindlessIndex, G.descriptorSetOffset, G.descriptorCount,
                           int32_t(G.readwriteMask));
  };
  stable_sort(Groups, [&](const Group &A, const Group &B) { return getOrder(A) < getOrder(B); });
  // Slot and element type are not part of the sort order, so equal groups can be kept apart by a
  // third one. With slot types 1, 2, 1 at one place all three survive here, and combineEqualRanges
  // joins them to one group of type 16.
  auto isSame = [&](const Group &A, const Group &B) {
    return getOrder(A) == getOrder(B) && A.slotType == B.slotType && A.elementType == B.elementType;
  };
  Groups.erase(std::unique(Groups.begin(), Groups.end(), isSame), Groups.end());
  combineEqualRanges(Groups);
  Groups = RangeSplitter(Groups).run();
  combineEqualRanges(Groups);
}

/// The elements of a section in the objects of all stages, one list for each pass.
template <typename T>
uint32_t gatherStages(MetadataContext &Context, SectionType Type, std::vector<T> (&Passes)[2]) {
  uint32_t Key = Context.getKey(), Result = MetadataResult::Success;
  bool HasObject = Context.getObject();
  // The first failing stage ends the walk.
  for (uint32_t Slot = 0; Slot != StageSlot::NumSlots && !Result; ++Slot) {
    if (!Context.findObject(Key, Slot))
      continue;
    HasObject = true;
    ObjectSection Section;
    Result = Context.getSectionOfObject(Type, Key, Slot, Section);
    // Even slots belong to the rendering pass, odd ones to the binning pass.
    for (uint32_t I = 0; I != Section.size(); ++I)
      Passes[Slot % 2].push_back(Section.get<T>(I));
  }
  return HasObject ? Result : uint32_t(MetadataResult::NoObject);
}

} // namespace

uint32_t fillDescriptorUsageInfo(Filling &F, metadata::PAVONA_DESCRIPTOR_USAGE_INFO &Record) {
  std::vector<Group> Passes[2];
  if (uint32_t Failure = gatherStages(F.Context, SECT_RESOURCE_USAGE, Passes))
    return Failure;
  for (std::vector<Group> &Groups : Passes)
    mergeGroups(Groups);
  Record.numDescriptorGroupsInRendering = Passes[0].size();
  Record.numDescriptorGroupsInBinning = Passes[1].size();
  // A plain | evaluates both sides, so the second list is copied even when the first one fails.
  return F.copyRecords(makeArrayRef(Passes[0]), Record.renderingDescriptorGroups) |
         F.copyRecords(makeArrayRef(Passes[1]), Record.binningDescriptorGroups);
}

uint32_t fillRootPointerUsageInfo(Filling &F, metadata::PAVONA_ROOT_POINTER_USAGE_INFO &Record) {
  // These groups stay as the stages list them, in the order of the slots. They are not merged as
  // descriptors are.
  std::vector<metadata::PAVONA_ROOT_POINTER_GROUP> Passes[2];
  if (uint32_t Failure = gatherStages(F.Context, SECT_ROOT_POINTERS, Passes))
    return Failure;
  Record.numRootPointerGroupsInRendering = Passes[0].size();
  Record.numRootPointerGroupsInBinning = Passes[1].size();
  return F.copyRecords(makeArrayRef(Passes[0]), Record.renderingRootPointerGroups) |
         F.copyRecords(makeArrayRef(Passes[1]), Record.binningRootPointerGroups);
}

uint32_t fillScreenCoordTexUsageInfo(Filling &F,
                                     metadata::PAVONA_SCREEN_COORD_TEX_USAGE_INFO &Record) {
  return copySection(F, SECT_SCREEN_COORD_TEXTURES, Record.numScreenCoordTexUsages,
                     Record.screenCoordTexUsages);
}

uint32_t fillInputTargetInfo(Filling &F, metadata::PAVONA_INPUT_TARGET_INFO &Record) {
  return copySection(F, SECT_INPUT_TARGETS, Record.numInputTargets, Record.inputTargetInfo);
}

uint32_t fillImageAttachmentInfo(Filling &F, metadata::PAVONA_IMAGE_ATTACHMENT_INFO &Record) {
  return copySection(F, SECT_IMAGE_ATTACHMENTS, Record.numImageAttachmentDataEntries,
                     Record.imageAttachmentDataEntries);
}

} // namespace zcc
