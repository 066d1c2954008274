#include "RayPrograms.h"
#include "Findings.h"
#include "Foundation/Chips.h"
#include "Foundation/RayStages.h"
#include "Results.h"
#include "Sources.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Files
//===----------------------------------------------------------------------===//

static uint32_t getRayStage(StringRef File) {
  if (!File.consume_back(".spv"))
    return RayStage::None;
  return StringSwitch<uint32_t>(sys::path::extension(File))
      .Case(".rgen", RayStage::RayGeneration)
      .Case(".rmiss", RayStage::Miss)
      .Case(".rchit", RayStage::ClosestHit)
      .Case(".rahit", RayStage::AnyHit)
      .Case(".rint", RayStage::Intersection)
      .Case(".rcall", RayStage::Callable)
      .Default(RayStage::None);
}

bool isRayShaderFile(StringRef File) { return getRayStage(File) != RayStage::None; }

//===----------------------------------------------------------------------===//
// What a driver gives
//===----------------------------------------------------------------------===//

ArrayRef<RayRegisters> getRayRegisters() {
  // Buffer 52 is left out: it would make each state wait for the driver.
  static constexpr RayRegisters Registers[] = {{40, 0, 4},  {41, 4, 6},  {42, 10, 6}, {43, 16, 6},
                                               {44, 22, 4}, {45, 26, 4}, {46, 30, 4}, {47, 34, 4},
                                               {48, 38, 4}, {49, 42, 4}, {50, 46, 4}};
  return Registers;
}

/// The request's structures as text.
static std::string describePipeline(ArrayRef<ShaderSource> Shaders, StringRef Folder) {
  std::string Text;
  raw_string_ostream OS(Text);
  OS << "<RayShaderStagesVk numStages=\"" << Shaders.size() << "\">";
  for (size_t I = 0; I != Shaders.size(); ++I) {
    const StringRef Words = Shaders[I].Buffer->getBuffer();
    OS << "<Stage stage=\"" << getRayStage(Shaders[I].File) << "\" shaderSize=\"" << Words.size()
       << "\" pName=\"main\" shaderCRC=\"" << I + 1 << "\"><CIStage fileName=\"" << Folder << '/'
       << I << "\"/><shaderSource>";
    for (size_t Byte = 0; Byte + 4 <= Words.size(); Byte += 4)
      OS << (Byte ? "," : "") << support::endian::read32le(Words.data() + Byte);
    OS << "</shaderSource></Stage>";
  }
  OS << "</RayShaderStagesVk><HardwareBufferList numBuffers=\"" << getRayRegisters().size()
     << "\">";
  for (const RayRegisters &R : getRayRegisters())
    OS << "<Buffer bufferType=\"" << R.Buffer << "\" bufferLocation=\"20\" bufferOffset=\""
       << R.First << "\" bufferSize=\"" << R.Count << "\"/>";
  OS << "</HardwareBufferList>";
  return OS.str();
}

static std::string takeFile(const Twine &Path) {
  ErrorOr<std::unique_ptr<MemoryBuffer>> Buffer = MemoryBuffer::getFile(Path);
  if (!Buffer)
    return "";
  sys::fs::remove(Path);
  return (*Buffer)->getBuffer().str();
}

BuiltRayPipeline buildRayPipeline(ShaderDriver &Driver, ArrayRef<std::string> Files,
                                  StringRef Options) {
  BuiltRayPipeline Pipeline;
  SmallString<64> Folder;
  if (sys::fs::createUniqueDirectory("zcc-rays", Folder)) {
    Pipeline.Log = "there is no room for the pipeline's objects";
    return Pipeline;
  }
  std::vector<ShaderSource> Shaders(Files.size());
  for (size_t I = 0; I != Files.size(); ++I) {
    Shaders[I].File = Files[I];
    Shaders[I].Stage = getShaderTypeOfRayStage(getRayStage(Files[I]));
    Shaders[I].IsSpirv = true;
    Shaders[I].Buffer = readFile(Files[I]);
    if (!Shaders[I].Buffer)
      return Pipeline;
  }
  static_cast<RequestResult &>(Pipeline) =
      Driver.compileRayPipeline(Shaders, (Options + " " + describePipeline(Shaders, Folder)).str());
  for (size_t I = 0; I != Files.size(); ++I) {
    const std::string Name = (Folder + "/" + Twine(I)).str();
    Pipeline.Shaders.push_back(
        {Files[I], getRayStage(Files[I]), takeFile(Name + ".o"), takeFile(Name + ".uber.o")});
  }
  for (uint32_t SubState = 1; SubState <= 3; ++SubState)
    if (std::string Object = takeFile(Folder + "/0-traversal-" + Twine(SubState) + ".o");
        !Object.empty())
      Pipeline.Traversals.push_back({"", RayStage::Traversal, std::move(Object), ""});
  sys::fs::remove(Folder);
  return Pipeline;
}

//===----------------------------------------------------------------------===//
// Printing
//===----------------------------------------------------------------------===//

bool makeRayPipeline(const Job &Job, const CommandLine &Command) {
  const GpuCapabilities *Chip = Command.Chip ? Command.Chip : findChip("q100v1");
  std::string Options;
  for (const DriverOption &Option : Command.DriverOptions)
    Options += Option.Name + "=" + Option.Value + " ";
  ShaderDriver Driver(Chip->getChipId(), Command.OptLevel, Options);
  const BuiltRayPipeline Pipeline = buildRayPipeline(Driver, Job.Inputs);
  if (!Pipeline.IsDone) {
    const std::string Reason = Pipeline.Log + Pipeline.Messages;
    printError(Job.Inputs.front(), 0,
               Reason.empty() ? "the compiler has refused the pipeline without a reason"
                              : StringRef(Reason).trim());
    return false;
  }
  bool IsPrinted = true;
  auto Print = [&](const RayObjects &Shader, StringRef Object, StringRef What) {
    if (Object.empty())
      return;
    outs() << "// " << What << ' ' << Shader.File << '\n';
    IsPrinted &= printProgram(Shader.File, Object.str());
  };
  for (const RayObjects &Shader : Pipeline.Shaders) {
    if (Shader.Object.empty() && Shader.ComputeObject.empty())
      outs() << "// " << getRayStageName(Shader.Kind) << ' ' << Shader.File
             << ": a part of the shaders that need it\n";
    Print(Shader, Shader.ComputeObject, "the whole pipeline as a compute shader, by");
    Print(Shader, Shader.Object, getRayStageName(Shader.Kind));
  }
  for (const RayObjects &Shader : Pipeline.Traversals)
    Print(Shader, Shader.Object, "the search for hits");
  return IsPrinted;
}

} // namespace zgpu
