//===- DumpedObjects.cpp - The shader objects of a dump request -----------===//

#include "Metadata/Dump/DumpedObjects.h"
#include "Foundation/Recovery.h"

using namespace llvm;

namespace zcc {

std::vector<StringRef> getObjects(const ObjectList &Pipeline) {
  std::vector<StringRef> Objects;
  // Without an array the count is not believed, and the list is empty. Empty objects keep their
  // place, so the index remains the slot.
  for (const CSizedBuf *Object :
       makeArrayRef(Pipeline.objects, Pipeline.objects ? Pipeline.count : 0))
    Objects.push_back(getBytes(Object));
  return Objects;
}

// Call this before the context is used, or its earlier messages won't reach the driver.
void reportTo(const DumpRequest &Request, MetadataContext &Metadata) {
  Metadata.MessageHandle = Request.handle;
  Metadata.Print = Request.textCallback;
  Metadata.strictMetadata = false;
}

std::optional<PipelineKind> getPipelineApplicationType(const ObjectList &Pipeline) {
  PipelineKind Kind;
  for (const StringRef Object : getObjects(Pipeline)) {
    if (Object.empty())
      continue;
    const auto Header = MetadataContext(Object).getObjectHeader();
    if (!Header)
      return std::nullopt;
    // None means that no kind is known yet. Modes 6 and 4 together give nothing; mode 6 with
    // architectures 3 and 4 gives {6, ~0u}.
    if (Kind.applicationType == ApplicationType::None)
      Kind = {Header->mode, Header->architecture};
    else if (Kind.applicationType != Header->mode)
      return std::nullopt;
    else if (Kind.architecture != Header->architecture)
      Kind.architecture = ~0u;
  }
  return Kind;
}

uint32_t fillRecord(MetadataContext &Metadata, const MetadataDescriptor *Tree,
                    MetadataBuffer &Record) {
  void *Answer = nullptr;
  const uint32_t Result = Metadata.fillMetadataRequest(Tree, &Answer);
  // The record only refers to the answer, so Metadata must outlive it. Without an answer the size
  // is 0, whatever answerSize holds.
  Record = {static_cast<const char *>(Answer), Answer ? Metadata.answerSize : 0};
  return Result;
}

// Turns the failed check into text for the driver and a code that callers merge into their result.
uint32_t reportFailedCheck(const DumpRequest &Request, StringRef Check) {
  Request.print(zgpu::getWordsOfCheck(Check) + "\n");
  return CheckFailed;
}

} // namespace zcc
