//===- DumpRequests.cpp - What a driver's tool wants to see ---------------===//

#include "Metadata/Dump/DumpRequests.h"
#include "Foundation/Recovery.h"
#include "Metadata/Dump/DumpedObjects.h"
#include "Metadata/MetadataContext.h"
#include "Request/Options/OptionTable.h"
#include "Request/TagList.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// The list
//===----------------------------------------------------------------------===//

namespace {

// A tag's value always has 64 bits, and the type of the field picks the overload. Narrow fields
// keep the low bits: 0x100000001 becomes 1 in 32 bits, and 256 becomes 0 in 8.
void setField(uint64_t &Field, uint64_t Value) { Field = Value; }
void setField(uint32_t &Field, uint64_t Value) { Field = Value; }
void setField(uint8_t &Field, uint64_t Value) { Field = Value; }
// For pointers the value is the address itself. Nothing is copied, so the driver's data must stay
// in place while the request runs.
template <typename T> void setField(T *&Field, uint64_t Value) {
  Field = reinterpret_cast<T *>(Value);
}
template <typename T> void setField(zgpu::DriverFunction<T> &Field, uint64_t Value) {
  Field = reinterpret_cast<T *>(Value);
}

} // namespace

uint32_t readDumpRequestTags(DumpRequest &Request, const TagList *List) {
  // This check comes before any entry is read, because a list that contains itself would otherwise
  // recurse without end.
  const NestedOptions Nested(Request.openLists, List);
  if (!Nested.isAllowed()) {
    Request.print("Dump request: a list is nested too deeply, or in itself\n");
    return Result::InvalidRequest;
  }
  // The variable has the same name as the scope of the codes. That works since a name before :: is
  // never looked up as a variable.
  uint32_t Result = Result::Success;
  for (const OptionTag &Entry : getEntries(List)) {
    switch (Entry.tag) {
    // Entries of a nested list go into the same request, in order, so a later entry replaces an
    // earlier one with the same tag. A failure inside doesn't stop the outer list, but its bits
    // are kept.
    case DumpTag::nestedList:
      Result |= readDumpRequestTags(Request, reinterpret_cast<const TagList *>(Entry.value));
      break;
// The fields of DumpRequest are made from the same list of tags, so each tag there has a field of
// its name and a type that setField must accept.
#define DUMP_TAG(Tag, Name, Type)                                                                  \
  case DumpTag::Name:                                                                              \
    setField(Request.Name, Entry.value);                                                           \
    break;
#include "zcc/DumpTags.def"
    default:
      // This is only heard when the tag with the text callback came earlier in the list, since
      // print() does nothing without one.
      Request.print("Dump request: unknown tag '" + std::to_string(Entry.tag) + "' ignored.\n");
      Result |= Result::Ignored;
    }
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// Steps without objects
//===----------------------------------------------------------------------===//

static uint32_t verifyDescriptor(DumpRequest &Request) {
  if (!Request.metadataDescriptor) {
    Request.print("No metadata descriptor specified\n");
    return MetadataResult::Reported;
  }
  MetadataContext Metadata(getBytes(Request.objectFile));
  reportTo(Request, Metadata);
  return Metadata.verifyDescriptorTree(Request.metadataDescriptor);
}

/// Which matrices a subgroup can multiply.
static uint32_t fillMatrixShapes(DumpRequest &Request) {
  static constexpr uint32_t ComputeStage = 32, Subgroup = 3, M = 64;
  struct {
    uint32_t k, a, b, c, result, isSaturating;
  } static constexpr Types[] = {
      {16, 0, 0, 0, 0, 0}, {8, 1, 1, 1, 1, 0},  {32, 7, 7, 9, 9, 1},
      {32, 3, 3, 5, 5, 1}, {32, 7, 7, 9, 9, 0}, {32, 3, 3, 5, 5, 0},
  };
  // The answers are written into the driver's own buffer, over the queries.
  char *Queries = static_cast<char *>(const_cast<void *>(Request.cooperativeMatrixQueries->data));
  // The division rounds down, so an incomplete query at the end is left alone.
  const uint64_t Count =
      getBytes(Request.cooperativeMatrixQueries).size() / sizeof(CooperativeMatrixQuery);
  for (uint64_t I = 0; I != Count; ++I) {
    CooperativeMatrixQuery Query;
    char *const Place = Queries + I * sizeof Query;
    // The query is copied out and back because the buffer need not be aligned for it.
    std::memcpy(&Query, Place, sizeof Query);
    // Queries before this one have been answered by now and stay so; this one and those after it
    // are untouched.
    if (Query.id != CooperativeMatrixQuery::Id)
      return MetadataResult::Reported;
    // Three values of N with six types each make 18 shapes, so a query needs room for that many.
    // The first six have N = 64.
    uint32_t NumShapes = 0;
    for (uint32_t N : {64, 32, 16})
      for (const auto &T : Types)
        Query.shapes[NumShapes++] = {M, N, T.k, T.a, T.b, T.c, T.result, Subgroup, T.isSaturating};
    Query.stages = ComputeStage;
    Query.isSupported = true;
    Query.numShapes = NumShapes;
    std::memcpy(Place, &Query, sizeof Query);
  }
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// All steps
//===----------------------------------------------------------------------===//

/// Each step runs when its input is there. A failure ends the request.
static void runSteps(DumpRequest &Request, uint32_t &Result) {
  // The steps run in the order of this table. What is wanted is settled before the first one runs,
  // so a step can't switch another one on or off.
  const struct {
    bool isWanted;
    uint32_t (*run)(DumpRequest &);
  } Steps[] = {{Request.verifyDescriptor == 1, verifyDescriptor},
               {bool(Request.cooperativeMatrixQueries), fillMatrixShapes},
               {Request.dumpMetadata == 1 && Request.metadata, printRequestMetadata},
               {bool(Request.objectFile), dumpObject},
               {Request.objectFile && Request.diffObjectFile, diffObjects},
               {Request.metadata && Request.diffMetadata, diffRequestMetadata},
               {bool(Request.shaderCode), listShaderCode},
               {bool(Request.pipeline), dumpPipeline},
               {Request.pipeline && Request.diffPipeline, diffPipelines},
               {bool(Request.metadataReturn), returnRequestMetadata}};
  for (const auto &Step : Steps) {
    if (!Step.isWanted)
      continue;
    // The bits are merged before the test, so the caller also sees the code that ended the
    // request. Bits that are no failure let the next step run.
    const uint32_t Code = Step.run(Request);
    Result |= Code;
    if (MetadataResult::failed(Code))
      return;
  }
}

uint32_t processDumpRequest(const TagList *List) {
  DumpRequest Request;
  uint32_t Result = readDumpRequestTags(Request, List);
  // Ignored tags don't end the request unless they count as failures. After a failed read no step
  // runs, because fields may be missing.
  if (Result::failed(Result))
    return Result;
  // runSteps writes to Result by reference. When a check ends a step, the bits of the steps before
  // it are still there, and those of the failed check are added.
  if (const auto Failure = zgpu::runProtected([&] { runSteps(Request, Result); }))
    Result |= reportFailedCheck(Request, *Failure);
  return Result;
}

} // namespace zcc
