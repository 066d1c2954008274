// The smallest driver: it compiles a fragment shader and prints what the compiler says.
//
//   c++ -std=c++17 -Iinclude examples/driver.cpp build/product/libzcc.so -Wl,-rpath,build/product -o driver
//   ./driver examples/water.frag
//
// A driver goes on with a link (RequestKind::ZGLCLink), which gives the programs; examples/program.cpp does that.
#include "zcc/ChipIds.h"
#include "zcc/LoadZCC.h"
#include "zcc/Metadata/Records.h"
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>
#include <string>

using namespace zcc;

/// What a driver wants to know is described member by member; here it is the log, and whole.
struct InfoLog {
  uint64_t Length;
  const char *Text;
  uint64_t Allocation;
};
static MetadataDescriptor describeInfoLog() {
  MetadataDescriptor Descriptor = {};
  Descriptor.m_Type = DescriptorStructure;
  Descriptor.m_ElementSize = sizeof(InfoLog);
  Descriptor.m_MajorVersion = Descriptor.m_MinorVersion = 1;
  Descriptor.m_StructureId = 52;
  return Descriptor;
}

static void print(uint64_t, const char *Text) { fputs(Text, stderr); }

static std::set<void *> Blocks; // what the request has taken
static void *allocate(uint64_t, uint64_t Size, uint32_t, const void *, uint64_t *Allocation) {
  void *Memory = malloc(Size);
  Blocks.insert(Memory);
  *Allocation = reinterpret_cast<uint64_t>(Memory);
  return Memory;
}
static void release(uint64_t, uint32_t, uint64_t Allocation) {
  void *Memory = reinterpret_cast<void *>(Allocation);
  Blocks.erase(Memory);
  free(Memory);
}

int main(int, char **Words) {
  std::ostringstream File;
  if (!Words[1] || !(File << std::ifstream(Words[1]).rdbuf())) {
    fprintf(stderr, "driver takes a fragment shader, and can't read %s\n", Words[1] ? Words[1] : "none");
    return 2;
  }
  const std::string Text = File.str();
  const CSizedBuf Source = {Text.data(), Text.size()};

  ZccInterface Compiler = {sizeof Compiler, 0, InterfaceVersion, 0, {}, {}, {}, {}};
  LoadZCC(&Compiler);
  const OptionTag Callbacks[] = {{ContextOption::DebugStringCallback, 0, uint64_t(print)},
                                 {ContextOption::AllocateShaderMemoryCallback, 0, uint64_t(allocate)},
                                 {ContextOption::FreeShaderMemoryCallback, 0, uint64_t(release)},
                                 {ContextOption::ASICCHIPID, 0, ChipId::q100v1},
                                 {ContextOption::EnableRODezaSupport, 0, 1}}; // for graphics
  const TagList ContextOptions = {Callbacks, std::size(Callbacks), 0};
  void *Context = nullptr;
  Compiler.createContext(&ContextOptions, &Context);

  const MetadataDescriptor LogTree[] = {describeInfoLog(), {}};
  InfoLog *Log = nullptr;
  const MetadataRequest Wanted = {LogTree, reinterpret_cast<void **>(&Log)};
  const OptionTag Request[] = {{CompileOption::ClientID, 0, RequestKind::ZGLCCompile},
                               {CompileOption::ASICCHIPID, 0, ChipId::q100v1},
                               {CompileOption::GLShaderType, 0, 4}, // a fragment shader
                               {CompileOption::GLShaderStage, 0, 4},
                               {CompileOption::GLSLShader, 0, uint64_t(&Source)},
                               {CompileOption::OutputMetadata, 0, uint64_t(&Wanted)}};
  const TagList List = {Request, std::size(Request), 0};
  const bool HasFailed = Result::failed(Compiler.compile(Context, &List));
  printf("%s%s\n", Log ? Log->Text : "", HasFailed ? "refused" : "compiled");
  Compiler.destroyContext(Context, nullptr);
  for (void *Shader : Blocks) // a driver keeps it for the link
    free(Shader);
  return HasFailed;
}
