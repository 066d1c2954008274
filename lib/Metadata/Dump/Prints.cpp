//===- Prints.cpp - Objects and answers, printed for a driver's tool ------===//

#include "Foundation/Recovery.h"
#include "Metadata/Dump/DumpedObjects.h"
#include "Metadata/Dump/Listings.h"
#include "Metadata/Dump/RecordWalk.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "ShaderObject/Records.h"

using namespace llvm;

namespace zcc {

/// Prints what a driver learns about the context's objects.
static uint32_t printRecord(DumpRequest &Request, MetadataContext &Metadata, StandardRecord Kind) {
  // Lives outside the protected lambda, so that what was reached before a failed check is still
  // there to be combined with the result of reportFailedCheck.
  uint32_t Result = MetadataResult::Success;
  const auto Failure = zgpu::runProtected([&] {
    MetadataBuffer Record;
    Result = fillRecord(Metadata, getRecordTree(Kind), Record);
    // A record that could not be filled is not printed. Filling it happens in any case, so a
    // caller without a callback still learns the result.
    if (MetadataResult::failed(Result) || Request.dumpMetadata != 1 || !Request.textCallback)
      return;
    std::string Text = "\n";
    raw_string_ostream OS(Text);
    // The path is empty and the indent 0 because the walk starts at the root of the tree. The
    // result is added to that of the filling, which may hold more than plain success here.
    Result |= printMetadataStructure(OS, Request, getRecordTree(Kind), Record, "", 0);
    Request.print(OS.str());
  });
  return Failure ? Result | reportFailedCheck(Request, *Failure) : Result;
}

//===----------------------------------------------------------------------===//
// One object
//===----------------------------------------------------------------------===//

/// By ObjectShaderType.
static constexpr StandardRecord PlainRecords[] = {
    StandardRecord::StageVS, StandardRecord::StageFS,  StandardRecord::ComputePipeline,
    StandardRecord::StageGS, StandardRecord::StageTCS, StandardRecord::StageTES};

// Relies on plainRecords, which dumpObject sets from the header just before. Kinds it can't print
// are told to the driver in words but count as success, so they don't spoil the result of the
// other requests.
static uint32_t printObjectMetadata(DumpRequest &Request, StringRef Object,
                                    const zgpu::ShaderObjectHeader &Header) {
  if (!Request.plainRecords) {
    Request.print("Unimplemented application type");
    return MetadataResult::Success;
  }
  // The table has six entries, so types 0 to 5 are printed: type 2 is a ComputePipeline, type 6 is
  // already unimplemented.
  if (Header.shaderType >= std::size(PlainRecords)) {
    Request.print("Unimplemented shader type");
    return MetadataResult::Success;
  }
  MetadataContext Metadata(Object);
  reportTo(Request, Metadata);
  return printRecord(Request, Metadata, PlainRecords[Header.shaderType]);
}

// Serves several wishes of one request in turn: code, statistics, metadata and listing. A wish
// that fails adds its bits to the result, and the next one still gets its turn, except for the
// listing, which needs everything before it to have succeeded.
uint32_t dumpObject(DumpRequest &Request) {
  const StringRef Object = getBytes(Request.objectFile);
  MetadataContext Metadata(Object);
  const auto Header = Metadata.getObjectHeader();
  if (!Header)
    return MetadataResult::Reported;
  // These three have to be set before anything is printed: printObjectMetadata tests plainRecords,
  // the printer of fields tests glRecords, and the listing is chosen by architecture.
  Request.plainRecords = Header->mode == ApplicationType::Plain;
  Request.glRecords = Header->mode == ApplicationType::Graphics;
  Request.architecture = Header->architecture;

  ObjectSection Code;
  // Looked up once and kept apart from Result, because missing code is an error only for those who
  // asked for the code or its listing.
  const uint32_t NoCode = Metadata.getSection(zgpu::SECT_SHADER_CODE, Code);
  uint32_t Result = MetadataResult::Success;
  if (Request.shaderCodeOut) {
    Result |= NoCode;
    if (!MetadataResult::failed(NoCode))
      *Request.shaderCodeOut = {Code.data, Code.bytes().size()};
  }
  if (Request.statisticsOut)
    Result |= collectShaderStatistics(Metadata, Request.statisticsOut);
  if (Request.dumpMetadata == 1 && Request.textCallback)
    Result |= printObjectMetadata(Request, Object, *Header);
  if (Request.disassembly == 1) {
    Result |= NoCode;
    // Tests the whole result and not just NoCode, so failed statistics or metadata also hold back
    // the listing.
    if (!MetadataResult::failed(Result))
      dumpDisassemblyListing(Request, Code.bytes());
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// A program
//===----------------------------------------------------------------------===//

uint32_t dumpPipeline(DumpRequest &Request) {
  // The objects must agree on one kind before any is loaded. No common kind is an error with a
  // message, while None ends quietly as success.
  const auto Kind = getPipelineApplicationType(*Request.pipeline);
  if (!Kind) {
    Request.print("The objects can't be read or don't belong together\n");
    return MetadataResult::Reported;
  }
  Request.architecture = Kind->architecture;
  if (Kind->applicationType == ApplicationType::None)
    return MetadataResult::Success;
  Request.plainRecords = Kind->applicationType == ApplicationType::Plain;
  Request.glRecords = Kind->applicationType == ApplicationType::Graphics;
  if (!Request.plainRecords && !Request.glRecords) {
    Request.print("Unimplemented application type");
    return MetadataResult::Reported;
  }

  const std::vector<StringRef> Objects = getObjects(*Request.pipeline);
  // The list may be too short to have a slot for the mesh stage, so its size is tested before the
  // slot is read.
  const bool HasMesh = Objects.size() > StageSlot::Mesh && !Objects[StageSlot::Mesh].empty();
  MetadataContext Metadata;
  reportTo(Request, Metadata);
  const uint32_t Result = Metadata.loadObjects(Objects);
  // Runs even when loading has failed; the bits of both results are combined. The choice tests
  // glRecords first, so the mesh stage matters only for plain programs.
  return Result | printRecord(Request, Metadata,
                              Request.glRecords ? StandardRecord::Program
                              : HasMesh         ? StandardRecord::MeshPipeline
                                                : StandardRecord::GraphicsPipeline);
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

/// The driver knows the family of its chip: 7 is Oriole, 8 is Quail.
static uint32_t getArchitecture(uint32_t Family) {
  // Several families can share one listing, as 5 and 6 do with 4. Families without a case fall
  // back to 3.
  switch (Family) {
  case 5:
  case 6:
    return 4;
  case 7:
    return 5;
  case 8:
    return 6;
  default:
    return 3;
  }
}

uint32_t listShaderCode(DumpRequest &Request) {
  constexpr uint32_t AllInstructions = ~0u;
  // Set even when no listing is wanted, as the test for that comes afterwards.
  Request.architecture = getArchitecture(Request.architectureSelect);
  if (Request.disassembly != 1)
    return MetadataResult::Success;
  StringRef Code = getBytes(Request.shaderCode);
  if (Request.instructionIndex != AllInstructions) {
    // An instruction is one word of 8 bytes. In 24 bytes of code, index 2 starts at 16 and just
    // fits, as 16 + 8 is 24. Index 3 would end at 32, so the listing gets empty code.
    const uint64_t Offset = Request.instructionIndex * sizeof(uint64_t);
    Code = Offset + sizeof(uint64_t) <= Code.size() ? Code.substr(Offset, sizeof(uint64_t))
                                                    : StringRef();
  }
  return dumpDisassemblyListing(Request, Code);
}

//===----------------------------------------------------------------------===//
// Answers
//===----------------------------------------------------------------------===//

uint32_t printRequestMetadata(DumpRequest &Request) {
  if (!Request.textCallback)
    return MetadataResult::Success;
  if (!Request.metadataDescriptor) {
    Request.print("No metadata descriptor specified\n");
    return MetadataResult::Reported;
  }
  const StringRef Record = getBytes(Request.metadata);
  std::string Text;
  raw_string_ostream OS(Text);
  const uint32_t Result = printMetadataStructure(OS, Request, Request.metadataDescriptor,
                                                 {Record.data(), Record.size()}, "", 0);
  // Calling str() also flushes the stream, which is why Text can be handed over here. An answer
  // without any text causes no call.
  if (!OS.str().empty())
    Request.print(Text);
  return Result;
}

uint32_t returnRequestMetadata(DumpRequest &Request) {
  // The request must have a metadataReturn, which is not tested here. What it points to is tested
  // field by field below.
  const MetadataReturnRequest &Wanted = *Request.metadataReturn;
  if (!Wanted.descriptor) {
    Request.print("No metadata descriptor specified\n");
    return MetadataResult::Reported;
  }
  if (!Wanted.destination || !Wanted.size) {
    Request.print("No return metadata pointer specified\n");
    return MetadataResult::Reported;
  }
  // The caller's memory is given to the context as the place for the answer, with its size as the
  // limit. That is why a null destination and a size of 0 are refused first.
  MetadataContext Metadata(
      getBytes(Request.objectFile),
      MutableArrayRef<char>(static_cast<char *>(Wanted.destination), Wanted.size));
  reportTo(Request, Metadata);
  return Metadata.fillMetadataRequest(Wanted.descriptor, nullptr);
}

} // namespace zcc
