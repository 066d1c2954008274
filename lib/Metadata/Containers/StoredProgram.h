//===- StoredProgram.h - What a program container holds -------------------===//

#ifndef ZCC_METADATA_CONTAINERS_STOREDPROGRAM_H
#define ZCC_METADATA_CONTAINERS_STOREDPROGRAM_H

#include "Metadata/Containers/Container.h"
#include "Metadata/MetadataContext.h"
#include "Request/CompileData.h"
#include "Symbols/SymbolTables.h"
#include <list>
#include <optional>

namespace zcc {

constexpr uint32_t MaxStages = StageSlot::NumSlots;

/// SO_SECTION_INFO_LOG
struct StoredLog {
  uint32_t offset;
  uint32_t length; ///< with the NUL behind the text; 0 without a log
  uint64_t reserved;
};

/// Nothing when the bytes aren't a whole program for this compiler.
std::optional<Container> readProgram(llvm::StringRef Bytes);
struct StoredStage {
  llvm::StringRef Object;
  uint32_t Slot;
  StageSymbolTable Symbols = {};
};

/// The stages of a container, with tables of their own.
class StoredProgram {
public:
  ~StoredProgram() {
    for (StoredStage &Stage : Stages)
      freeStageSymbolTables(Stage.Symbols);
  }

  /// Returns false for a container that isn't what its header says. The log goes on Data's.
  bool read(const Container &C, CompileData &Data);

  std::list<StoredStage> Stages; ///< the compile points to their tables
  llvm::StringRef Extra, DriverData;

private:
  bool readStage(const Container &C, const ContainerSection &Section);
};

/// Puts a stored stage where a link would leave it. Index is its place among the program's stages.
/// Returns the slot, or nothing for an object that belongs to no stage.
std::optional<uint32_t> restoreStage(StoredStage &Stored, uint32_t Index,
                                     const ContainerHeader &Program, CompileData &Data);

/// A binary that is made of a loaded program keeps the driver's data, unless the request has other
/// data.
inline void keepDriverData(CompileData &Data, llvm::StringRef Stored) {
  if (!Data.DriverData)
    Data.DriverData =
        new (Data.arena.Allocate<CSizedBuf>()) CSizedBuf{Stored.data(), Stored.size()};
}

/// The tables of restored stages belong to their StoredProgram, so nobody may find them later.
inline void forgetTables(CompileData &Data) {
  for (CompileSlot &Slot : Data.slots)
    Slot.symbols = nullptr;
}

} // namespace zcc

#endif
