// What program.cpp, pipeline.cpp and rays.cpp have in common: a context, the callbacks, and a way
// to send requests. A program takes two kinds: compileShader makes a container of each shader, and
// link a program of these.
#ifndef EXAMPLES_DRIVER_H
#define EXAMPLES_DRIVER_H

#include "zcc/ChipIds.h"
#include "zcc/InputStructures.h"
#include "zcc/LoadZCC.h"
#include "zcc/Metadata/Trees.h"
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

class Driver {
public:
  static constexpr uint32_t Chip = zcc::ChipId::q100v1;
  enum Api : uint32_t { OpenGLES = 0, Vulkan = 1 };
  enum Stage : uint32_t { VertexStage = 0, FragmentStage = 4, ComputeStage = 5 };

  explicit Driver(Api Kind) : Kind(Kind) {
    LoadZCC(&Compiler);
    const zcc::OptionTag Options[] = {
        {zcc::ContextOption::DebugStringCallback, 0, uint64_t(print)},
        {zcc::ContextOption::CallbackHandle, 0, uint64_t(this)},
        {zcc::ContextOption::AllocateShaderMemoryCallback, 0, uint64_t(allocate)},
        {zcc::ContextOption::FreeShaderMemoryCallback, 0, uint64_t(release)},
        {zcc::ContextOption::GetGLShaderLimits, 0, uint64_t(answerLimit)},
        {zcc::ContextOption::ASICCHIPID, 0, Chip},
        {zcc::ContextOption::EnableRODezaSupport, 0, 1},
        {zcc::ContextOption::InputStructureLayouts, 0, // for ray pipelines
         uint64_t(zcc::getInputStructureLayouts())}};
    const zcc::TagList List = {Options, std::size(Options), 0};
    if (zcc::Result::failed(Compiler.createContext(&List, &Context)))
      exit(1);
  }
  ~Driver() {
    Compiler.destroyContext(Context, nullptr);
    for (void *Memory : Blocks)
      free(Memory);
  }
  Driver(const Driver &) = delete;

  /// Returns the answer, which lives as long as the driver; null when the request fails.
  template <typename Answer>
  const Answer *send(uint32_t Client, const zcc::MetadataDescriptor *Tree,
                     std::vector<zcc::OptionTag> Request) {
    Answer *Told = nullptr;
    zcc::metadata::PAVONA_INFO_LOG *Log = nullptr;
    const zcc::MetadataRequest Wanted = {Tree, reinterpret_cast<void **>(&Told)},
                               WantedLog = {
                                   zcc::metadata::getTree<zcc::metadata::PAVONA_INFO_LOG>(),
                                   reinterpret_cast<void **>(&Log)};
    Request.insert(Request.end(), {{zcc::CompileOption::ClientID, 0, Client},
                                   {zcc::CompileOption::GLAPIType, 0, Kind},
                                   {zcc::CompileOption::ASICCHIPID, 0, Chip},
                                   {zcc::CompileOption::OptLevel, 0, 1},
                                   {zcc::CompileOption::EnableAllResourcesBound, 0, 1},
                                   {zcc::CompileOption::OutputMetadata, 0, uint64_t(&Wanted)},
                                   {zcc::CompileOption::OutputMetadata, 0, uint64_t(&WantedLog)}});
    const zcc::TagList List = {Request.data(), uint32_t(Request.size()), 0};
    const bool HasFailed = zcc::Result::failed(Compiler.compile(Context, &List));
    if (Log) // only the log is answered then
      fwrite(Log->logString.string, 1, Log->logString.length, stderr);
    return HasFailed ? nullptr : Told;
  }

  using Shader = zcc::metadata::GL_IRSHADER;

  /// GLSL ES or, for Vulkan, SPIR-V. Options that depend on the shader go with the link, too.
  const Shader *compileShader(const char *File, Stage Stage,
                              std::vector<zcc::OptionTag> Request = {}) {
    const std::string Source = readFile(File);
    const zcc::CSizedBuf Buffer = {Source.data(), Source.size()};
    Request.insert(Request.end(), {{zcc::CompileOption::GLShaderType, 0, Stage},
                                   {zcc::CompileOption::GLShaderStage, 0, Stage},
                                   {zcc::CompileOption::GLSLShader, 0, uint64_t(&Buffer)}});
    return send<Shader>(zcc::RequestKind::ZGLCCompile, zcc::metadata::getTree<Shader>(), Request);
  }

  /// Null also when one of the shaders has failed.
  template <typename Program>
  const Program *link(const std::map<Stage, const Shader *> &Shaders,
                      const zcc::MetadataDescriptor *Tree,
                      std::vector<zcc::OptionTag> Request = {}) {
    struct StageOptions {
      zcc::CSizedBuf Container;
      zcc::OptionTag Options[2];
      zcc::TagList List;
    };
    std::vector<StageOptions> Stages(Shaders.size()); // the request has their addresses
    StageOptions *Next = Stages.data();
    for (const auto &[Stage, Shader] : Shaders) {
      if (!Shader)
        return nullptr;
      Next->Container = {Shader->shaderHandle, Shader->shaderSize};
      Next->Options[0] = {zcc::CompileOption::GLIRShader, 0, uint64_t(&Next->Container)};
      Next->Options[1] = {zcc::CompileOption::GLShaderVersion, 0, Shader->shaderVersion};
      Next->List = {Next->Options, 2, Stage};
      Request.push_back({zcc::CompileOption::CompilerStageOptionList, 0, uint64_t(&Next->List)});
      ++Next;
    }
    Request.push_back({zcc::CompileOption::CompilePipeline, 0, 1});
    return send<Program>(zcc::RequestKind::ZGLCLink, Tree, Request);
  }

  static std::string readFile(const char *Name) {
    std::ostringstream Text;
    Text << std::ifstream(Name, std::ios::binary).rdbuf();
    return Text.str();
  }

  /// What every stage needs: its code, registers, and what to load into the constant ones.
  static void printStage(const char *Name, const zcc::metadata::PAVONA_NAMED_SHADER_HANDLES &Memory,
                         const zcc::metadata::PAVONA_REGISTER_USAGE_PER_FIBER &Registers,
                         const zcc::metadata::PAVONA_CBCACHE &Constants) {
    printf("%s shader: %u components of registers, %llu bytes of code\n", Name,
           Registers.numFullScalarRegsUsed,
           static_cast<unsigned long long>(Memory.hwShader.allocationSize));
    for (uint64_t I = 0; I != Constants.numConstantBufferCacheEntries; ++I) {
      const auto &Range = Constants.constantBufferCacheEntries[I];
      printf("  c%u: %u rows of uniform buffer %u, from row %u\n", Range.targetVecReg,
             Range.numVec4Regs, Range.sourceSlot, Range.sourceVec4Offset);
    }
  }

private:
  static void print(uint64_t, const char *Text) { fputs(Text, stderr); }
  static void *allocate(uint64_t Handle, uint64_t Size, uint32_t, const void *,
                        uint64_t *Allocation) {
    constexpr uint64_t Boundary = 128; // of code
    void *Memory = aligned_alloc(Boundary, (Size + Boundary - 1) / Boundary * Boundary);
    if (Memory)
      reinterpret_cast<Driver *>(Handle)->Blocks.insert(Memory);
    *Allocation = reinterpret_cast<uint64_t>(Memory);
    return Memory;
  }
  static void release(uint64_t Handle, uint32_t, uint64_t Allocation) {
    void *Memory = reinterpret_cast<void *>(Allocation);
    if (reinterpret_cast<Driver *>(Handle)->Blocks.erase(Memory))
      free(Memory);
  }
  /// Has the usual limits and all extensions. Only OpenGL ES asks.
  static void answerLimit(uint64_t, uint32_t Id, zcc::ShaderLimitQuery *Query) {
    static constexpr struct {
      uint32_t Id;
      int32_t Value;
    } Limits[] = {
#define SHADER_LIMIT(Name, QueryId, Default, ...) {QueryId, Default},
#include "zcc/ShaderLimits.def"
    };
    if (Query->type == zcc::ShaderLimitQuery::Flag) {
      Query->flag = 1;
      return;
    }
    unsigned Found = 0;
    for (const auto &Limit : Limits)
      if (Limit.Id == Id && Found != std::size(Query->size))
        Query->size[Found++] = Limit.Value; // a size has three rows, all else one
  }

  const Api Kind;
  zcc::ZccInterface Compiler = {sizeof Compiler, 0, zcc::InterfaceVersion, 0, {}, {}, {}, {}};
  void *Context = nullptr;
  std::set<void *> Blocks; // what requests have taken
};

#endif
