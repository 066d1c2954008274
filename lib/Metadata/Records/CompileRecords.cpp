//===- CompileRecords.cpp - What belongs to the compile, not to a shader --===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/StructureCatalogue.h"
#include "Request/CompileData.h"
#include "llvm/Support/ConvertUTF.h"

using namespace llvm;

namespace zcc {

/// A driver asks for the catalogue as a list, whose element i describes structure i.
uint32_t fillStructureInfo(Filling &F, metadata::VERSIONED_STRUCTURE_INFO &Record) {
  Record = lookupStructureInfo(F.Index);
  return MetadataResult::Success;
}

uint32_t fillAllocationInfo(Filling &F, metadata::ALLOCATION &Record) {
  // These values are known once the whole tree has been filled, so the fields are just noted here.
  // placeRecord moves the notes to the driver's copy of the record, and applyFixups writes the
  // numbers before the block is copied.
  F.Fixups = {{&Record.metadataHandle, MetadataFixup::AllocationHandle, 0},
              {&Record.metadataSize, MetadataFixup::TotalSize, 0},
              {&Record.metadataStaticSize, MetadataFixup::StaticSize, 0},
              {&Record.metadataDynamicSize, MetadataFixup::DynamicSize, 0},
              {&Record.metadataPaddingSize, MetadataFixup::PaddingSize, 0}};
  return MetadataResult::Success;
}

/// Drivers hand the log to applications, which may end at a text that is no UTF-8. A shader can
/// have any bytes in its names.
static std::string makeValidText(StringRef Text) {
  std::string Valid = Text.str();
  const auto *At = reinterpret_cast<const UTF8 *>(Valid.data()), *End = At + Valid.size();
  while (!isLegalUTF8String(&At, End)) {
    Valid[At - reinterpret_cast<const UTF8 *>(Valid.data())] = '?';
    ++At;
  }
  return Valid;
}

uint32_t fillInfoLog(Filling &F, metadata::PAVONA_INFO_LOG &Record) {
  // Stands before the early return, so that the handle is also set when there is no log.
  F.setAllocationHandle(Record.metadataHandle);
  if (!F.Context.Compile || F.Context.Compile->infoLog.empty())
    return MetadataResult::Success;
  const std::string Log = makeValidText(F.Context.Compile->infoLog);
  // Counts no terminator, unlike the length in fillRpdumpString.
  Record.logString.length = Log.size();
  return F.copyText(Log, Record.logString.string);
}

uint32_t fillObjData(Filling &F, metadata::PAVONA_OBJ_DATA &Record) {
  MetadataObject *Object = F.Context.getObject();
  if (!Object || Object->bytes.empty())
    return MetadataResult::Success;
  // objSize counts 32-bit words: 4096 bytes give 1024. A remainder could not be expressed, so such
  // an object is refused before anything is written.
  if (Object->bytes.size() % sizeof(uint32_t)) {
    F.Context.report("Object file has illegal size, expected 4-byte aligned\n");
    return MetadataResult::Reported;
  }
  Record.objSize = Object->bytes.size() / sizeof(uint32_t);
  return F.copyBytes(Object->bytes, Record.objData);
}

uint32_t fillIrShader(Filling &F, metadata::GL_IRSHADER &Record) {
  if (!F.Context.Compile)
    return MetadataResult::Success;
  const IRShaderResult &Shader = F.Context.Compile->irShader;
  F.setAllocationHandle(Record.metadataHandle);
  Record.shaderType = Shader.type;
  Record.shaderVersion = Shader.version;
  Record.shaderSignature = Shader.signature;
  // The container is handed over by its address and size. Its bytes do not become part of the
  // answer.
  Record.shaderHandle = Shader.container.address;
  Record.shaderSize = Shader.container.size;
  return Shader.entryPoint.empty() ? uint32_t(MetadataResult::Success)
                                   : F.copyText(Shader.entryPoint, Record.shaderEntryPoint);
}

uint32_t fillLibraryBlob(Filling &F, metadata::GRAPHICS_PIPELINE_LIBRARY_BLOB &Record) {
  // The other functions here take a missing compile as an empty answer. This one has it as a
  // precondition.
  assert(F.Context.Compile && "CompileData cannot be null");
  Record.libHandle = F.Context.Compile->library.output.address;
  Record.libSize = F.Context.Compile->library.output.size;
  return MetadataResult::Success;
}

/// The length counts the NUL, too.
uint32_t fillRpdumpString(Filling &F, metadata::PAVONA_RPDUMP_STRING &Record) {
  if (!F.Context.Compile || F.Context.Compile->rayStateText.empty())
    return MetadataResult::Success;
  StringRef Text = F.Context.Compile->rayStateText;
  // The text "abc" gives 4.
  Record.length = Text.size() + 1;
  return F.copyText(Text, Record.str);
}

} // namespace zcc
