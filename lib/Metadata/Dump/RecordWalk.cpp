//===- RecordWalk.cpp - Through an answer, along its tree -----------------===//

#include "Metadata/Dump/RecordWalk.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Records/Fields.h"

using namespace llvm;

namespace zcc {
namespace {

// Copies the bytes, since an offset from a descriptor need not be aligned for T. There is no check
// here: callers have to ask holds() for the same offset and size first.
template <typename T> T read(MetadataBuffer Record, uint64_t Offset) {
  T Value;
  std::memcpy(&Value, Record.data + Offset, sizeof(T));
  return Value;
}

// Compares what is left behind the offset with the size. Adding the two instead could wrap around
// for a huge offset.
bool holds(MetadataBuffer Record, uint64_t Offset, uint64_t Size) {
  return Record.from(Offset).size >= Size;
}

/// What a pointer leads to. Empty when it leads out of the block, or back to the record itself.
MetadataBuffer follow(MetadataBuffer Record, const char *Pointer) {
  // A pointer back to its own record would send the walk round in circles, so it is treated like
  // one that leads nowhere.
  return Pointer == Record.data ? MetadataBuffer() : Record.from(Pointer);
}

//===----------------------------------------------------------------------===//
// Printing
//===----------------------------------------------------------------------===//

class RecordPrinter {
public:
  RecordPrinter(raw_ostream &OS, const DumpRequest &Request, uint32_t Indent)
      : OS(OS), Request(Request), Indent(Indent) {}

  // The heart of the recursion. Groups come straight back here with a later part of the record,
  // pointers come back by way of printPointers and printPointee, and a structure ends the list.
  uint32_t print(const MetadataDescriptor *List, MetadataBuffer Record, const std::string &Path);

private:
  uint32_t printStructureEntry(const MetadataDescriptor &Head, MetadataBuffer Record,
                               const std::string &Path);
  uint32_t printPointers(const MetadataDescriptor &Entry, MetadataBuffer Record,
                         const std::string &Path);
  uint32_t printPointee(const MetadataDescriptor &Entry, MetadataBuffer Record, const char *Pointer,
                        const std::string &Path);
  void complain(const Twine &Problem) { OS.indent(Indent) << Problem << '\n'; }

  raw_ostream &OS;
  const DumpRequest &Request;
  const uint32_t Indent;
};

// A null name and an empty one differ: from "vs", null leads to "vs.[unnamed]", while "" stays at
// "vs". At the root there is no dot, so "vs" is just "vs".
std::string getMemberPath(const std::string &Path, const char *Name) {
  if (Name && !*Name)
    return Path;
  return Path + (Path.empty() ? "" : ".") + (Name ? Name : "[unnamed]");
}

uint32_t RecordPrinter::print(const MetadataDescriptor *List, MetadataBuffer Record,
                              const std::string &Path) {
  uint32_t Result = MetadataResult::Success;
  for (; List && List->m_Type != DescriptorEnd; ++List) {
    switch (List->m_Type) {
    case DescriptorGroup:
    case DescriptorStage:
      // A group that does not fit into the record is skipped without a word, unlike a pointer,
      // which gets a line.
      if (holds(Record, List->m_Offset, List->m_ElementSize))
        Result |=
            print(List->m_Children, Record.from(List->m_Offset), getMemberPath(Path, List->m_Name));
      break;
    case DescriptorObjects:
      Result |= printPointers(*List, Record, getMemberPath(Path, List->m_Name));
      break;
    case DescriptorStructure: // what follows describes its members
      // Going on with the loop would take the descriptors of the structure's members for entries
      // of this list.
      return Result | printStructureEntry(*List, Record, Path);
    default:
      complain("Unexpected descriptor type");
    }
  }
  return Result;
}

uint32_t RecordPrinter::printStructureEntry(const MetadataDescriptor &Head, MetadataBuffer Record,
                                            const std::string &Path) {
  // A record too short for the structure the descriptor announces is no error here; nothing is
  // printed for it.
  if (Record.size < Head.m_ElementSize)
    return MetadataResult::Success;
  if (!getStructure(Head.m_StructureId)) {
    OS.indent(Indent) << "Unrecognized structure id " << Head.m_StructureId;
    return MetadataResult::Success;
  }
  if (!Path.empty())
    OS << Path << ": ";
  return printStructure(OS, Request, &Head, Record, Indent + 2);
}

// Handles both forms of pointer entries. With PointerToOne the record holds the address of the
// object itself; with PointerToPointers it holds the address of an array of addresses, and a count
// at m_CountOffset.
uint32_t RecordPrinter::printPointers(const MetadataDescriptor &Entry, MetadataBuffer Record,
                                      const std::string &Path) {
  if (!holds(Record, Entry.m_Offset, sizeof(char *))) {
    complain(Path + ": Buffer overrun");
    return MetadataResult::Success;
  }
  const char *Pointer = read<const char *>(Record, Entry.m_Offset);
  if (Entry.m_IsPointerArray == PointerToOne)
    return printPointee(Entry, Record, Pointer, Path);
  if (Entry.m_IsPointerArray != PointerToPointers) {
    complain(Path + ": Unsupported Size");
    return MetadataResult::Success;
  }
  if (!holds(Record, Entry.m_CountOffset, sizeof(uint32_t))) {
    complain(Path + ": Size overrun");
    return MetadataResult::Success;
  }
  uint32_t Result = MetadataResult::Success;
  const uint32_t Count = read<uint32_t>(Record, Entry.m_CountOffset);
  const MetadataBuffer Pointers = Record.from(Pointer);
  // The count comes from the record and can't be relied on. Every slot is checked before it is
  // read, and the first one outside ends the loop, so a count of four billion costs one line and
  // not four billion.
  for (uint32_t I = 0; I != Count; ++I) {
    const std::string Element = Path + "[" + std::to_string(I) + "]";
    // Calculated in 64 bits. With pointers of 8 bytes, element 536870912 lies at 2^32, which 32
    // bits would turn into 0.
    const uint64_t Offset = uint64_t(I) * sizeof(char *);
    if (!holds(Pointers, Offset, sizeof(char *))) {
      complain(Element + ": Array buffer overrun");
      break;
    }
    // The array only supplies the address. What it leads to is still looked up from Record,
    // because the block is measured from there.
    Result |= printPointee(Entry, Record, read<const char *>(Pointers, Offset), Element);
  }
  return Result;
}

uint32_t RecordPrinter::printPointee(const MetadataDescriptor &Entry, MetadataBuffer Record,
                                     const char *Pointer, const std::string &Path) {
  // Tells apart four ways of having nothing to print. Null, an address outside the block and a
  // tree without data each get a line; a pointer to the record itself or a pointee shorter than
  // m_ElementSize gets none. All of them count as success.
  const MetadataBuffer Pointee = follow(Record, Pointer);
  if (!Pointer)
    complain(Path + ": NULL");
  else if (!Pointee.data && Pointer != Record.data)
    complain(Path + ": Buffer overrun");
  else if (!Pointee.data || Pointee.size < Entry.m_ElementSize)
    return MetadataResult::Success;
  else if (isMetadataTreeEmpty(Entry.m_Children, Pointee))
    complain(Path + ": NO DATA");
  else
    return print(Entry.m_Children, Pointee, Path);
  return MetadataResult::Success;
}

/// An empty list of variables is nothing to look at.
bool isStructureEmpty(const MetadataDescriptor &Head, MetadataBuffer Record) {
  // The number of variables is the first word of the list, so 0 there, or too few bytes to hold
  // it, means empty. Structures with another id count as filled.
  return Head.m_StructureId == metadata::GL_SYMBOLLIST::StructureId &&
         (Record.size < sizeof(uint32_t) || !read<uint32_t>(Record, 0));
}

} // namespace

uint32_t printMetadataStructure(raw_ostream &OS, const DumpRequest &Request,
                                const MetadataDescriptor *List, MetadataBuffer Record,
                                const std::string &Path, uint32_t Indent) {
  return RecordPrinter(OS, Request, Indent).print(List, Record, Path);
}

// Walks the tree as the printer does but stops at the first thing worth printing. printPointee
// asks this before it descends, so that an empty branch becomes one line "NO DATA" instead of a
// set of empty headings. No list at all counts as empty.
bool isMetadataTreeEmpty(const MetadataDescriptor *List, MetadataBuffer Record) {
  for (; List && List->m_Type != DescriptorEnd; ++List) {
    MetadataBuffer Member;
    switch (List->m_Type) {
    case DescriptorGroup:
    case DescriptorStage:
      Member = Record.from(List->m_Offset);
      break;
    case DescriptorObjects:
      if (holds(Record, List->m_Offset, sizeof(char *)))
        Member = follow(Record, read<const char *>(Record, List->m_Offset));
      break;
    case DescriptorStructure:
      if (Record.size >= List->m_ElementSize)
        return isStructureEmpty(*List, Record);
      continue;
    default:
      // An unknown type counts as content, so that the printer gets there and complains about it.
      return false;
    }
    // A member that can't be reached or is too short for its entry counts as empty and does not
    // end the search.
    if (Member.data && Member.size >= List->m_ElementSize &&
        !isMetadataTreeEmpty(List->m_Children, Member))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Comparing
//===----------------------------------------------------------------------===//

namespace {

/// The comparer knows our newest layout only.
bool hasOurLayout(const MetadataDescriptor *Head) {
  const StructureRow *Structure = getStructure(Head->m_StructureId);
  if (Structure && Structure->size != Head->m_ElementSize)
    return false;
  for (const MetadataDescriptor *Member = Head + 1; Member->m_Type != DescriptorEnd; ++Member)
    if ((Member->m_Type == DescriptorGroup || Member->m_Type == DescriptorObjects) &&
        Member->m_Children && Member->m_Children->m_Type == DescriptorStructure &&
        !hasOurLayout(Member->m_Children))
      return false;
  return true;
}

// Gives back the result to return, so a caller can complain and leave in one statement.
uint32_t refuse(const DumpRequest &Request, const char *Problem) {
  Request.print(Problem);
  return MetadataResult::Reported;
}

uint32_t diffStructures(raw_ostream &OS, const DumpRequest &Request, MetadataBuffer First,
                        MetadataBuffer Second, const MetadataDescriptor *Head, const Twine &Path) {
  // Has to come first: compareMetadata asserts that the id is known, and hasOurLayout lets unknown
  // ids pass.
  if (!getStructure(Head->m_StructureId))
    return refuse(Request, "Unrecognized structure ID, unable to fill out metadata.\n");
  if (!hasOurLayout(Head))
    return refuse(Request, "Structure size mismatch, unable to compare metadata.\n");
  return compareMetadata(OS, Head->m_StructureId, First, Second, Path);
}

} // namespace

uint32_t diffMetadataStructures(raw_ostream &OS, const DumpRequest &Request, MetadataBuffer First,
                                MetadataBuffer Second, const MetadataDescriptor *List,
                                const Twine &Path) {
  // Gathers bits over the whole list, so a difference in one member does not hide those in later
  // ones. Only a structure, an entry it can't handle or a record too short for a pointer ends the
  // walk early.
  uint32_t Result = MetadataResult::Success;
  for (; List && List->m_Type != DescriptorEnd; ++List) {
    if (List->m_Type == DescriptorStructure)
      return Result | diffStructures(OS, Request, First, Second, List, Path);

    const uint64_t Offset = List->m_Offset;
    // A member without a name is shown by its place: at offset 16 it becomes ".*(16)". The string
    // is a local because the Twines below only refer to it.
    const std::string Name = List->m_Name ? List->m_Name : ".*(" + std::to_string(Offset) + ")";
    if (List->m_Type == DescriptorGroup || List->m_Type == DescriptorStage) {
      // An empty name adds no dot either, so such a group leaves no trace in the path.
      Result |= diffMetadataStructures(OS, Request, First.from(Offset), Second.from(Offset),
                                       List->m_Children, Path + Name + (Name.empty() ? "" : "."));
      continue;
    }
    // Arrays of pointers, which the printer can walk, are refused here along with unknown types.
    if (List->m_Type != DescriptorObjects || List->m_IsPointerArray != PointerToOne)
      return Result | refuse(Request, "Unexpected descriptor type, unable to fill out metadata.\n");
    if (!holds(First, Offset, sizeof(char *)) || !holds(Second, Offset, sizeof(char *)))
      return Result | MetadataResult::NoData;

    const char *A = read<const char *>(First, Offset), *B = read<const char *>(Second, Offset);
    // Compares only whether there is a pointer. The addresses themselves belong to two different
    // blocks and say nothing about the content. Two nulls are equal and need no further step.
    if (!A != !B) {
      OS << Path << Name << ": " << (A ? "non-NULL" : "NULL") << " != " << (B ? "non-NULL" : "NULL")
         << '\n';
      Result |= RESULT_DIFFERS;
    } else if (A) {
      // An address that leads out of its block gives an empty buffer here, and a structure below
      // it then ends as NoData in compareMetadata.
      Result |= diffMetadataStructures(OS, Request, follow(First, A), follow(Second, B),
                                       List->m_Children, Path + Name + "->");
    }
  }
  return Result;
}

} // namespace zcc
