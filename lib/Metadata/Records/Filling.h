//===- Filling.h - How an answer to the driver is built -------------------===//
//
// An answer is one block: the record that the driver's tree describes, and behind it all arrays and
// texts. It is put together in staging memory and copied at the end, when its address is known.
// Pointers in it are therefore fix-ups until then.
//
// The functions of Fillers.def fill one structure each. They write our newest layout; a Filling
// cuts it to what the driver knows, or fills it up with zeros:
//
//   uint32_t fillSomething(Filling &F, metadata::SOMETHING &Record) {
//     Record.numRegs = ...;
//     return F.copyArray(Words, Record.words);
//   }
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_RECORDS_FILLING_H
#define ZCC_METADATA_RECORDS_FILLING_H

#include "Metadata/MetadataContext.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/SmallVector.h"
#include <vector>

namespace zcc {

/// A value that is known only when the answer has its place.
struct MetadataFixup {
  enum Type : uint32_t {
    DynamicPointer, ///< value: offset behind the record
    AllocationHandle,
    TotalSize,
    StaticSize,
    DynamicSize,
    PaddingSize
  };
  void *field; ///< in staging memory
  Type type;
  uint64_t value;
};
using MetadataFixups = llvm::SmallVector<MetadataFixup, 8>;

/// An answer while it is built.
class MetadataAnswer {
public:
  MetadataAnswer(MetadataContext &Context, const MetadataDescriptor *Tree)
      : Context(Context), Tree(Tree) {}

  uint32_t build(void **Answer);

  /// Count elements behind the record. Field is a pointer in the record: it gets their address when
  /// that is known. Without elements both pointers are null.
  uint32_t allocateDynamic(uint64_t ElementSize, uint64_t Count, void *Field, char *&Elements,
                           MetadataFixups &Fixups);

  /// Writes a structure in the driver's layout, together with its fix-ups.
  void placeRecord(char *Destination, uint64_t DriverSize, const void *Record, uint64_t Size,
                   llvm::ArrayRef<MetadataFixup> RecordFixups);

  MetadataContext &Context;

  /// Does the request ask for this structure, too?
  bool asksForProgramSummary = false;

  /// Which of a stage's lists of variables is asked for. Other numbers than those of lists are
  /// none.
  uint32_t symbolList = ~0u;

private:
  struct Chunk {
    char *data;
    uint64_t size;
  };

  uint32_t dispatchList(char *Destination, char *End, const MetadataDescriptor *List,
                        uint32_t Index);
  uint32_t dispatchDescriptor(char *Destination, char *End, const MetadataDescriptor &Entry,
                              uint32_t Index);
  uint32_t dispatchObjects(char *Destination, char *End, const MetadataDescriptor &Entry);
  uint32_t selectObjects(uint32_t Selector);
  void selectProgramObject();
  uint32_t obtainBlock(uint64_t Size, char *&Block);
  void applyFixups(char *Block);

  const MetadataDescriptor *Tree;
  uint64_t StaticSize = 0;
  uint64_t DynamicSize = 0;
  uint64_t PaddingSize = 0;
  uint64_t AllocationHandle = 0;
  std::vector<Chunk> Chunks;
  std::vector<MetadataFixup> Fixups;
};

/// One structure while it is filled.
class Filling {
public:
  Filling(MetadataAnswer &Answer, const MetadataDescriptor &Entry, uint32_t Index)
      : Answer(Answer), Context(Answer.Context), Entry(Entry), Index(Index) {}

  /// What the driver says of the elements that a member of this structure points to.
  uint32_t findVersionedChild(uint32_t StructureId, const MetadataDescriptor *&Child) const;

  /// An array of structures. Fill(Element, Index, Filling of the element) returns a result.
  template <typename T, typename Function>
  uint32_t fillArray(uint64_t Count, const T *&Field, Function Fill);

  /// An array of structures that are known already.
  template <typename T> uint32_t copyRecords(llvm::ArrayRef<T> Records, const T *&Field) {
    return fillArray(Records.size(), Field, [&](T &Element, uint64_t I, Filling &) {
      Element = Records[I];
      return uint32_t(MetadataResult::Success);
    });
  }

  /// An array of numbers.
  template <typename T> uint32_t copyArray(llvm::ArrayRef<T> Elements, const T *&Field) {
    return copyBytes({reinterpret_cast<const char *>(Elements.data()), Elements.size() * sizeof(T)},
                     Field);
  }

  /// Bytes that hold an array of T.
  template <typename T> uint32_t copyBytes(llvm::StringRef Bytes, const T *&Field) {
    char *Copy;
    uint32_t Result = Answer.allocateDynamic(1, Bytes.size(), &Field, Copy, Fixups);
    if (Copy)
      std::memcpy(Copy, Bytes.data(), Bytes.size());
    return Result;
  }

  /// A text with a NUL behind it.
  template <typename Character> uint32_t copyText(llvm::StringRef Text, const Character *&Field) {
    char *Copy;
    uint32_t Result = Answer.allocateDynamic(1, Text.size() + 1, &Field, Copy, Fixups);
    if (Copy)
      std::memcpy(Copy, Text.data(), Text.size());
    return Result;
  }

  /// Field will hold the handle by which the driver can free the whole answer.
  void setAllocationHandle(uint64_t &Field) {
    Fixups.push_back({&Field, MetadataFixup::AllocationHandle, 0});
  }

  MetadataAnswer &Answer;
  MetadataContext &Context;
  const MetadataDescriptor &Entry;
  uint32_t Index;
  MetadataFixups Fixups; ///< their fields lie in the record
};

template <typename T, typename Function>
uint32_t Filling::fillArray(uint64_t Count, const T *&Field, Function Fill) {
  const MetadataDescriptor *Child = nullptr;
  uint32_t Result = findVersionedChild(T::StructureId, Child);
  if (MetadataResult::failed(Result))
    return Result;
  char *Elements;
  Result = Answer.allocateDynamic(Child->m_ElementSize, Count, &Field, Elements, Fixups);
  if (!Elements)
    return Result;
  for (uint64_t I = 0; I != Count; ++I) {
    T Element = {};
    Filling Inner(Answer, *Child, I);
    Result |= Fill(Element, I, Inner);
    Answer.placeRecord(Elements + I * Child->m_ElementSize, Child->m_ElementSize, &Element,
                       sizeof(T), Inner.Fixups);
  }
  return Result;
}

/// Has the driver asked for statistics of any kind?
bool wantsStatistics(const CompileData &Data);

/// Runs Visit with each shader of a collection as the current object, until it fails.
uint32_t forEachShaderOfCollection(MetadataContext &Context, llvm::function_ref<uint32_t()> Visit);

#define FILLER(Structure, Function) uint32_t Function(Filling &F, metadata::Structure &Record);
#include "Metadata/Records/Fillers.def"

} // namespace zcc

#endif
