//===- UniformLinking.cpp - Uniforms and resources of the whole program ---===//
//
// A uniform that several stages declare is one uniform, with one location. What a shader
// has placed is reserved first; the rest goes where it is free, resources of several
// stages before those of one.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/PassTimers.h"
#include "Program/GLES/RidgeLinker.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/StringMap.h"
#include <numeric>

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Gives the uniforms, samplers, images, counters and blocks of a program the same places in the
// stages that declare them. linkUniforms runs three steps and ends at the first that fails:
// locations, then bindings kind by kind, then the slots that images and storage buffers share.
// Each step has collectResources merge the declarations of the stages by name, lets
// compareDeclarations check that they agree, and writes its result straight into the stages'
// symbols. Locations and slots are handed out by placeResources from a bit vector in which a set
// bit means taken.
static bool isDefaultBlockUniform(const GL_SYMBOL &Symbol) {
  const GL_SYMBOL *Block = Symbol.getParent();
  return Block && Block->uboSlot == UniformBlockSlot::DefaultBlock;
}

uint32_t RidgeLinker::linkUniforms() {
  TimeRegion Timing(getPassTimer("Linker - Link Uniforms"));
  if (!linkDefaultUniformLocations())
    return LinkResult::Failure;
  for (uint32_t Kind : {SymbolKind::UniformBlock, SymbolKind::Sampler, SymbolKind::Image,
                        SymbolKind::AtomicCounter, SymbolKind::BufferBlock})
    if (!linkResourceBindings(Kind))
      return LinkResult::Failure;
  return linkUavSlots() ? LinkResult::Success : LinkResult::Failure;
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

std::vector<RidgeLinker::SharedResource>
RidgeLinker::collectResources(uint32_t Kind, function_ref<bool(const GL_SYMBOL &)> IsWanted) {
  // The lists hold pointers into the stages' symbol tables, which is how later writes reach the
  // tables. No symbol may be added or removed while a list is in use.
  std::vector<SharedResource> Resources;
  // Maps a name to an index and not to a pointer, because Resources may reallocate as it grows.
  StringMap<size_t> ByName;
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    // New names wait here until the stage has been walked, so that they can be sorted first. They
    // aren't in ByName yet, so two symbols of one name in the same stage become two resources, and
    // later stages join the first of them.
    SmallVector<GL_SYMBOL *, 16> New;
    for (GL_SYMBOL &Symbol : stages[I].symbols[Kind]) {
      if (Symbol.isChosenBlock() || !IsWanted(Symbol))
        continue;
      auto Known = ByName.find(Symbol.getName());
      if (Known == ByName.end())
        New.push_back(&Symbol);
      else
        Resources[Known->second].Declarations.push_back({I, &Symbol});
    }
    // The order made here is the order in which placeResources hands out places. Without
    // separateStages it is that of the symbol tables.
    if (separateStages)
      sortPointerVector(New, compareForPlacement);
    for (GL_SYMBOL *Symbol : New) {
      ByName.try_emplace(Symbol->getName(), Resources.size());
      Resources.emplace_back().Declarations.push_back({I, Symbol});
    }
  }
  return Resources;
}

bool RidgeLinker::compareDeclarations(const SharedResource &Resource, uint32_t Kind,
                                      StringRef KindText) {
  // Later declarations are compared with the first one, not with each other, and the first
  // mismatch ends the check. A resource of a single stage passes without a comparison.
  for (const SharedResource::Declaration &Other : drop_begin(Resource.Declarations)) {
    LinkStatus Status = compareResourceSymbols(Resource.front(), *Other.Symbol, Kind,
                                               languageVersionClass, languageVersionClass == 2);
    if (Status == LinkStatus::Success)
      continue;
    reportLinkError(Status, KindText, Resource.front().getName());
    return false;
  }
  return true;
}

/// Finds places for those that have none yet.
bool RidgeLinker::placeResources(ArrayRef<SharedResource> Resources, uint32_t Kind,
                                 BitVector &Slots,
                                 function_ref<void(GL_SYMBOL &, int32_t)> SetPlace) {
  // The list is walked twice, and one walk skips what the other places. Declarations must have
  // been compared before, since the size of the range is taken from the first one alone.
  for (bool IsShared : {true, false})
    for (const SharedResource &Resource : Resources) {
      if ((Resource.Declarations.size() > 1) != IsShared)
        continue;
      int32_t Place = -1;
      LinkStatus Status =
          assignSlotRange(Slots, Slots.size(), Place, Resource.front().numLocations);
      // A failure doesn't undo the places that earlier resources have already received.
      if (Status != LinkStatus::Success) {
        reportLinkError(Status, getSymbolCategoryName(Kind), Resource.front().getName());
        return failLink();
      }
      for (const SharedResource::Declaration &D : Resource.Declarations)
        SetPlace(*D.Symbol, Place);
    }
  return true;
}

//===----------------------------------------------------------------------===//
// Locations
//===----------------------------------------------------------------------===//

bool RidgeLinker::checkImageSizes(ArrayRef<SharedResource> Images) {
  // Stage kinds 0 to 5 index consecutive limits that begin with the one for vertex shaders, so
  // kind 2 reads the entry two after it. Other kinds would read past these entries and get a limit
  // of 0 instead.
  constexpr uint32_t NumImageStages = 6;
  uint32_t Total = 0;
  for (const SharedResource &Image : Images) {
    const GL_SYMBOL &Symbol = Image.front();
    for (const SharedResource::Declaration &D : Image.Declarations) {
      uint32_t Kind = stages[D.Entry].kind;
      uint32_t Most =
          Kind < NumImageStages
              ? context.shaderLimits[unsigned(ShaderLimit::MAX_VERTEX_IMAGE_UNIFORMS) + Kind]
              : 0;
      if (D.Symbol->declaredArraySize > Most) {
        reportLinkError(LinkStatus::ExceedsMaximum, "uniform", Symbol.getName());
        return false;
      }
    }
    // An image with a declared size of 0 still counts as one: sizes 0, 4 and 1 add up to 6.
    Total += std::max(Symbol.declaredArraySize, 1u);
  }
  if (Total <= context.getLimit(ShaderLimit::MAX_COMBINED_IMAGE_UNIFORMS))
    return true;
  reportLinkError(LinkStatus::ExceedsMaximum, "uniform", "combined images");
  return false;
}

bool RidgeLinker::linkDefaultUniformLocations() {
  // One set of locations serves uniforms, samplers and images, so a sampler can't get the location
  // of a uniform.
  BitVector Locations(
      std::min(context.getLimit(ShaderLimit::MAX_UNIFORM_LOCATIONS), MostLocations));
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    LinkedStage &Entry = stages[I];
    clearUnusedSymbolFlags(*Entry.module, Entry.symbols, SymbolKind::Sampler);
    updateSymbolUsageFromModule(*Entry.module, Entry.symbols, SymbolKind::Sampler, false, nullptr);
  }

  // Errors are gathered rather than returned at once, so one link reports the problems of all
  // three kinds.
  bool Succeeded = true;
  struct {
    uint32_t Kind;
    std::vector<SharedResource> Unplaced;
  } Lists[] = {{SymbolKind::Uniform, {}}, {SymbolKind::Sampler, {}}, {SymbolKind::Image, {}}};
  // This loop reserves what has a location and sets the rest aside. Placing must wait until all
  // three kinds are through: a uniform without a location could otherwise take the one that an
  // image, listed last, has declared.
  for (auto &[Kind, Unplaced] : Lists) {
    const bool IsUniform = Kind == SymbolKind::Uniform;
    std::vector<SharedResource> Resources = collectResources(Kind, [&](const GL_SYMBOL &Symbol) {
      // Uniforms that aren't roots of the default block are left out and get no location here.
      return !IsUniform || (Symbol.has(RecordFlag::RootUniform) && isDefaultBlockUniform(Symbol));
    });
    if (Kind == SymbolKind::Image)
      Succeeded &= checkImageSizes(Resources);
    for (SharedResource &Resource : Resources) {
      Succeeded &= compareDeclarations(Resource, Kind, "uniform");
      // One stage may know the location, and the others not.
      auto *Placed = find_if(Resource.Declarations, [](const SharedResource::Declaration &D) {
        return D.Symbol->location != GL_SYMBOL::NoLocation;
      });
      if (Placed == Resource.Declarations.end()) {
        // Resource is empty after the move, so nothing below may read it.
        Unplaced.push_back(std::move(Resource));
        continue;
      }
      // The first stage that has a location decides, and the others take it over. The cast to
      // uint16_t below keeps large locations positive: a stored -32768 stands for 32768.
      int16_t Location = Placed->Symbol->location;
      for (const SharedResource::Declaration &D : Resource.Declarations)
        D.Symbol->location = Location;
      LinkStatus Status = reserveSlotRange(Locations, Locations.size(), uint16_t(Location),
                                           Resource.front().numLocations);
      if (Status != LinkStatus::Success) {
        reportLinkError(Status, "uniform", Resource.front().getName());
        Succeeded = false;
      }
    }
  }
  if (!Succeeded)
    return failLink();
  for (auto &[Kind, Unplaced] : Lists)
    if (!placeResources(Unplaced, Kind, Locations,
                        [](GL_SYMBOL &Symbol, int32_t Location) { Symbol.location = Location; }))
      return false;
  // Sub-elements aren't in the lists above. They come last, when the root uniforms have their
  // locations.
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    resolveDefaultBlockLocations(stages[I].symbols[SymbolKind::UniformSubElement]);
  return true;
}

//===----------------------------------------------------------------------===//
// Bindings
//===----------------------------------------------------------------------===//

bool RidgeLinker::isOnlyListed(const SharedResource::Declaration &Block) const {
  const GL_SYMBOL &Symbol = *Block.Symbol;
  const bool IsBlock = Symbol.dataType == DriverType::GL_UNIFORM_BUFFER ||
                       Symbol.dataType == DriverType::GL_BUFFER_BLOCK;
  // True for a block that the stage declares without using it. Resources of other types don't
  // qualify, used or not.
  if (!IsBlock || Symbol.has(RecordFlag::Used))
    return false;
  // For "lights[2]" Name is "lights" and Element is "2]". An unused element of an array qualifies
  // only if the stage has the whole array among its unused ones, while a block without a bracket
  // qualifies at once.
  const auto [Name, Element] = Symbol.getName().split('[');
  return Element.empty() || unusedBlockArrays[Block.Entry].contains(Name);
}

bool RidgeLinker::linkResourceBindings(uint32_t Kind) {
  const bool IsBlock = Kind == SymbolKind::UniformBlock,
             IsCounter = Kind == SymbolKind::AtomicCounter;
  const StringRef KindText = getSymbolCategoryName(Kind);
  const bool IsUnlimited =
      (Kind == SymbolKind::Sampler && bindlessFlags & BindlessFlag::Textures) ||
      (IsBlock && bindlessFlags & BindlessFlag::UniformBuffers);
  // Returns what failLink gives, so a caller can report and leave in one statement.
  auto Fail = [&](StringRef Name) {
    reportLinkError(LinkStatus::ExceedsMaximum, KindText, Name);
    return failLink();
  };

  // Indexed by the position of the stage in the program, like CounterBindings, and not by its
  // kind.
  std::array<uint32_t, NumShaderStages> Used = {};
  std::array<BitVector, NumShaderStages> CounterBindings;
  const GL_SYMBOL *Excess = nullptr; // the first one that is too many for its stage
  uint32_t StageLimit = 0, CombinedLimit = 0;
  for (const SharedResource &Resource : collectResources(Kind, [&](const GL_SYMBOL &Symbol) {
         // Blocks in reserved slots are skipped, so their bindings stay as they are.
         return !IsBlock || !isReservedUboSlot(Symbol.uboSlot);
       })) {
    const GL_SYMBOL &First = Resource.front();
    context.getSymbolLimits(Kind, stages[Resource.Declarations.front().Entry].kind, StageLimit,
                            CombinedLimit);
    // A block that is merely listed is excused from this limit. The loop over the declarations
    // takes its slot away instead, by setting it to ~0u.
    if (IsBlock && !IsUnlimited && !isOnlyListed(Resource.Declarations.front()) &&
        First.uboSlot >= context.getLimit(ShaderLimit::MAX_UNIFORM_BLOCKS)) {
      reportLinkError(LinkStatus::ExceedsMaximum, KindText, First.getName());
      return false;
    }
    if (!compareDeclarations(Resource, Kind, KindText))
      return failLink();

    // The first stage that gives a binding decides for the others.
    uint32_t Binding = GL_SYMBOL::NoBinding;
    for (const SharedResource::Declaration &D : Resource.Declarations)
      if (Binding == GL_SYMBOL::NoBinding)
        Binding = D.Symbol->binding;
    const bool IsBound = Binding != GL_SYMBOL::NoBinding;
    assert((IsBound || !IsCounter) && "Atomic Counter should have binding set");
    // Added in 64 bits, because a binding near the top of the 32-bit range would wrap to a small
    // number and pass. With a limit of 16, a resource of 3 locations fits at binding 13 (End is
    // 16) but not at 14.
    uint64_t End = uint64_t(Binding) + (IsCounter ? 0 : First.numLocations);
    if (IsBound && !IsUnlimited && End > CombinedLimit)
      return Fail(First.getName());

    for (const SharedResource::Declaration &D : Resource.Declarations) {
      if (!isOnlyListed(D))
        Used[D.Entry] +=
            countReadSamplers(*stages[D.Entry].module, stages[D.Entry].symbols, *D.Symbol);
      else if (IsBlock && D.Symbol->uboSlot >= context.getLimit(ShaderLimit::MAX_UNIFORM_BLOCKS))
        D.Symbol->uboSlot = ~0u;
      uint32_t Count = Used[D.Entry];
      // Counters may share a binding, so distinct bindings are counted: counters at 0, 0 and 2
      // need three bits and count as two. Binding must be set here, as it determines the size of
      // the vector.
      if (IsCounter) {
        BitVector &Bindings = CounterBindings[D.Entry];
        Bindings.resize(std::max<size_t>(Bindings.size(), Binding + 1));
        Bindings.set(Binding);
        Count = Bindings.count();
      }
      context.getSymbolLimits(Kind, stages[D.Entry].kind, StageLimit, CombinedLimit);
      // Noted instead of failing at once, since the limit doesn't matter for blocks or where
      // bindings are unlimited.
      if (Count > StageLimit && !Excess)
        Excess = D.Symbol;
      // Resources without a binding in any stage get 0, so several of them can have the same one.
      D.Symbol->binding = IsBound ? Binding : 0;
      if (IsBound && D.Symbol->has(RecordFlag::Array))
        D.Symbol->bindingStride = 1;
    }
  }

  if (IsUnlimited || IsBlock)
    return true;
  if (Excess)
    return Fail(Excess->getName());
  // A texture counts in each stage that samples it. The limit is 0 when the driver gives none.
  const uint32_t MostTogether = context.getLimit(ShaderLimit::MAX_COMBINED_TEXTURE_IMAGE_UNITS);
  // With a limit of 16, ten textures in each of two stages make 20 and fail. Fail has to be the
  // last operand, because evaluating it reports the error.
  return Kind != SymbolKind::Sampler || !MostTogether ||
         std::accumulate(Used.begin(), Used.end(), 0u) <= MostTogether || Fail("combined samplers");
}

//===----------------------------------------------------------------------===//
// Slots of images and storage buffers
//===----------------------------------------------------------------------===//

bool RidgeLinker::linkUavSlots() {
  constexpr uint32_t NumSlots = 64, SlotsOfStage = 8;
  BitVector Slots(NumSlots);
  // Separate programs run side by side, so each stage has slots of its own.
  uint32_t LastKind = stages[mNumInShaders - 1].kind;
  if (separateStages && LastKind <= Stage::Fragment) {
    // Everything is marked as taken, then the eight slots of the stage are freed: kind 2 gets 16
    // to 23.
    Slots.set();
    Slots.reset(LastKind * SlotsOfStage, (LastKind + 1) * SlotsOfStage);
  }

  bool Succeeded = true;
  std::vector<SharedResource> Images = collectResources(
      SymbolKind::Image, [](const GL_SYMBOL &Image) { return Image.has(RecordFlag::UseUAVSlot); });
  std::vector<SharedResource> Buffers =
      collectResources(SymbolKind::BufferBlock, [](const GL_SYMBOL &) { return true; });
  for (const SharedResource &Image : Images)
    Succeeded &=
        compareDeclarations(Image, SymbolKind::Image, getSymbolCategoryName(SymbolKind::Image));
  for (const SharedResource &Buffer : Buffers)
    Succeeded &= compareDeclarations(Buffer, SymbolKind::BufferBlock,
                                     getSymbolCategoryName(SymbolKind::BufferBlock));
  // Leaves before a slot has been written to any symbol.
  if (!Succeeded)
    return failLink();
  auto SetSlot = [](GL_SYMBOL &Symbol, int32_t Slot) { Symbol.UAVSlot = Slot; };
  // Moves buffers that at least one stage uses to the front, so that the unused ones can't take
  // slots from them. The partition is stable, which keeps the order from collectResources within
  // both groups.
  const auto Listed =
      std::stable_partition(Buffers.begin(), Buffers.end(), [&](const SharedResource &Buffer) {
        return !all_of(Buffer.Declarations, [&](const auto &D) { return isOnlyListed(D); });
      });
  const size_t NumUsed = Listed - Buffers.begin();
  // Images and used buffers draw on the same Slots, images first. These must fit, or the link
  // fails.
  if (!placeResources(Images, SymbolKind::Image, Slots, SetSlot) ||
      !placeResources(makeArrayRef(Buffers).take_front(NumUsed), SymbolKind::BufferBlock, Slots,
                      SetSlot))
    return false;
  // The others get slots as long as there are some.
  for (const SharedResource &Buffer : makeArrayRef(Buffers).drop_front(NumUsed)) {
    // The result is -1 when no slot is free. It is stored as it is and is no error, but it mustn't
    // be used as an index into Slots.
    const int32_t Slot = Slots.find_first_unset();
    if (Slot >= 0)
      Slots.set(Slot);
    for (const SharedResource::Declaration &D : Buffer.Declarations)
      SetSlot(*D.Symbol, Slot);
  }
  return true;
}

} // namespace zcc
