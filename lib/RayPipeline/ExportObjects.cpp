//===- ExportObjects.cpp - What a ray pipeline leaves beside its objects ---===//
//
// Files and texts for those who look for a fault, and the driver's statistics.
//
//===----------------------------------------------------------------------===//

#include "Foundation/RayStages.h"
#include "Metadata/Dump/ObjectDump.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "Program/Stages/ModuleDumps.h"
#include "RayPipeline/RayPipeline.h"
#include "Request/CompilerContext.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Writes out what a ray pipeline has produced: source and module dumps, object files, printed code
// and the driver's statistics. exportObjects() runs the parts that the request asks for, working
// from Data.rayShaders, so the objects must have been generated by then. The shader records and
// modules are parallel lists, and one index serves both.
std::string RayPipeline::getShaderName() const {
  const char *Given = Data.stages[Stage::Compute].ShaderName;
  return Given ? Given : "Compile-" + std::to_string(Data.context->compileCount);
}

void RayPipeline::dumpSource(const Module &M, StringRef Source, StringRef Ending) const {
  if (!(Data.ShaderDumpFlags & DumpFlag::Source))
    return;
  std::error_code Problem;
  raw_fd_ostream File(M.getModuleIdentifier() + Ending.str(), Problem);
  // A dump is only an aid, so a file that can't be opened doesn't fail the compile.
  if (Problem)
    return;
  File << Source;
  File.close();
  // A raw_fd_ostream that is destroyed with an unhandled error ends the process, so a failed write
  // is cleared here.
  File.clear_error();
}

void RayPipeline::dump(const Module &M, uint32_t Kind, StringRef Tag, uint32_t SubState) const {
  // The repeat number keeps the files of repeated compiles apart: repeat 2 with the tag final ends
  // in `-repeat-2-final.bc`.
  if (Data.DumpBCFile)
    dumpModuleBitcode(M, (Data.RepeatIndex ? "-repeat-" + std::to_string(Data.RepeatIndex) : "") +
                             "-" + Tag.str() + ".bc");
  if (!Data.stages[Stage::Compute].DumpBCToDebug)
    return;
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "\n<" << Tag << "-bc stage=\"" << getRayStageName(Kind) << '"';
  // A substate of 0 is left out of the tag.
  if (SubState)
    OS << " ss=\"" << SubState << '"';
  OS << ">\n" << M << "</" << Tag << "-bc>\n";
  Data.context->print(OS.str());
}

/// A file is whole or isn't there.
static void writeObject(const CompileData &Data, const std::string &Name,
                        const std::vector<char> &Object) {
  if (Object.empty())
    return;
  std::error_code Problem;
  {
    // The inner block closes the stream before the file might be removed.
    raw_fd_ostream File(Name, Problem);
    if (!Problem) {
      File.write(Object.data(), Object.size());
      File.close();
      // Closing flushes the buffer, so the error is read only afterwards. It is then cleared,
      // because the destructor would end the process over it.
      Problem = File.error();
      File.clear_error();
    }
  }
  if (!Problem)
    return;
  sys::fs::remove(Name);
  Data.context->print(Name + " can't be written: " + Problem.message() + "\n");
}

void RayPipeline::writeObjects() const {
  for (unsigned I = 0; I != Data.rayShaders.size(); ++I) {
    const RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    // A shader without a name uses its module's identifier, if it still has a module. Both objects
    // share the name and differ in the ending.
    const std::string Name = Shader.name.empty() && modules[I].module
                                 ? modules[I].module->getModuleIdentifier()
                                 : Shader.name;
    writeObject(Data, Name + ".o", Shader.object);
    writeObject(Data, Name + ".uber.o", Shader.uberObject);
  }
}

static void printObjects(const CompileData &Data) {
  for (unsigned I = 0; I != Data.rayShaders.size(); ++I) {
    const RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    auto Print = [&](StringRef Name, const std::vector<char> &Object) {
      // A shader can lack either object, and an empty one prints nothing.
      if (!Object.empty())
        dumpShaderCode(Name, I, {Object.data(), Object.size()}, Data);
    };
    Print(getRayStageName(Shader.stageKind), Shader.object);
    Print("UberCS", Shader.uberObject);
  }
}

/// The driver has a record for each shader, and one for the whole pipeline.
static void fillStatistics(const CompileData &Data) {
  const ZGPUCompiler::Context &Driver = *Data.context;
  auto GetRecord = [&](uint32_t Kind, uint32_t Index, const RayStatisticsQuery *Query) {
    return static_cast<ShaderStatistics *>(
        Driver.GetShaderStatsStorageCallback(Driver.CallbackHandle, Kind, Index, Query));
  };
  // Asks for the pipeline's record even if no shader below adds to it. The answer isn't needed
  // yet.
  GetRecord(OfPipeline, 0, nullptr);
  for (unsigned I = 0; I != Data.rayShaders.size(); ++I) {
    const RayPipelineShaderRecord &Shader = Data.rayShaders[I];
    const std::string Label = ("-" + Twine(I) + "-" + getRayStageName(Shader.stageKind)).str();
    // Query holds pointers into Label and the shader's name, so both must live until the callback
    // returns.
    const RayStatisticsQuery Query = {Shader.shaderCRC, 0, Label.c_str(), Shader.name.c_str()};
    ShaderStatistics *Own = GetRecord(OfRayShader, I, &Query);
    // Ids from InlinedId on mark shaders that were inlined. They are counted in the pipeline's
    // record and in their own, and the driver may return null for either.
    if (Shader.shaderId >= RayPipelineShaderRecord::InlinedId) {
      for (ShaderStatistics *Record : {GetRecord(OfPipeline, 0, nullptr), Own})
        if (Record)
          ++Record->numinlined;
    } else if (Own && !Shader.object.empty()) {
      // The other numbers are read from the finished object's metadata, so a shader without an
      // object keeps its record as the driver gave it.
      MetadataContext Object({Shader.object.data(), Shader.object.size()});
      collectShaderStatistics(Object, Own);
    }
  }
}

void RayPipeline::exportObjects() {
  if (Data.DumpObjFile)
    writeObjects();
  // Any dump flag is enough to print the code, not just one for objects.
  if (Data.stages[Stage::Compute].DumpObjToDebug || Data.ShaderDumpFlags)
    printObjects(Data);
  if (Data.context->GetShaderStatsStorageCallback)
    fillStatistics(Data);
}

} // namespace zcc
