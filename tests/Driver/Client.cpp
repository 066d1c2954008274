#include "Client.h"

#include "gtest/gtest.h"
#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <stdexcept>
#include <utility>

using namespace zcc;

// The way into the library, or out of it.
struct Crossing {
  explicit Crossing(bool IsIn) { Client::IsInLibrary = IsIn; }
  ~Crossing() { Client::IsInLibrary = Former; }
  const bool Former = Client::IsInLibrary;
};

Client::Client(int32_t Limit, bool WithLog) : Limit(Limit) {
  // The library is loaded once and never goes.
  void *Library = dlopen("./libzcc.so", RTLD_NOW | RTLD_LOCAL);
  auto *Load = reinterpret_cast<uint32_t (*)(Interface *)>(dlsym(Library, "LoadZCC"));
  Compiler.size = sizeof Compiler;
  Compiler.interfaceVersion = InterfaceVersion;
  if (!Load || Load(&Compiler) != 0)
    throw std::runtime_error("The library speaks another version of the interface.");

  // None: options of that kind come as text.
  const struct {
    uint32_t count, padding;
    const void *layouts;
  } Layouts = {};

  const struct {
    uint32_t categories, actions;
  } Logging = {~0u, WithLog ? 3u : 0u};

  const Entry Options[] = {
      // These two come first: complaints about the rest of the list need them.
      pointer(context::DebugStringCallback, print),
      pointer(context::CallbackHandle, this),
      pointer(context::AllocateShaderMemoryCallback, allocate),
      pointer(context::FreeShaderMemoryCallback, free),
      pointer(context::GetGLShaderLimits, getLimit),
      pointer(context::InstrumentationCallback, writeLog),
      pointer(context::SetInstrumentation, &Logging),
      pointer(context::InputStructureLayouts, &Layouts),
      number(context::ASICCHIPID, QuailChip),
      number(context::EnableRODezaSupport, 1),
  };
  const TagList List = list(Options);
  const Crossing In(true);
  if (Compiler.createContext(&List, &Context) & Failed)
    throw std::runtime_error("The compiler made no context.");
}

Client::~Client() {
  close();
  releaseAll();
}

// Behind each block lies a margin that belongs to nobody.
constexpr uint64_t MarginSize = 64;
constexpr uint8_t MarginByte = 0xA5;

void Client::release(uint64_t Handle) {
  auto Block = Blocks.find(Handle);
  if (Block == Blocks.end())
    return;
  const uint8_t *Margin = Block->second.bytes.get() + Block->second.size;
  EXPECT_TRUE(std::all_of(Margin, Margin + MarginSize, [](uint8_t B) { return B == MarginByte; }))
      << "written behind a block of " << Block->second.size << " bytes";
  Blocks.erase(Block);
}

void Client::releaseAll() {
  while (!Blocks.empty())
    release(Blocks.begin()->first);
}

bool Client::compile(const TagList &Request) {
  // The log gets a request of its own. Only so it's answered after a failure, too.
  const InfoLog *Log = nullptr;
  const MetadataRequest LogRequest = {InfoLogTree, &Log};
  uint32_t Reason = 0;
  const Entry Whole[] = {
      pointer(OptionList, &Request),
      pointer(OutputMetadata, &LogRequest),
      pointer(ZGLCReturnCode, &Reason),
  };
  const TagList List = list(Whole);

  Recent.clear();
  Messages.clear();
  NumLost = 0;
  {
    const Crossing In(true);
    Result = Compiler.compile(Context, &List);
  }
  LastLog = Log ? Log->text : "";
  const uint64_t LogHandle = Log ? Log->handle : 0;
  if (!(Result & Failed))
    return true;

  // What the compiler has handed over before it failed is ours to free.
  for (uint64_t Handle : Recent) {
    NumLost += Blocks.count(Handle) && Handle != LogHandle;
    release(Handle);
  }
  return false;
}

uint32_t Client::close() {
  const Crossing In(true);
  return Compiler.destroyContext(Context, nullptr);
}

uint32_t Client::dump(std::vector<Entry> Request) {
  Messages.clear();
  Request.insert(Request.begin(),
                 {pointer(dump::textCallback, print), pointer(dump::handle, this)});
  const TagList List = {Request.data(), uint32_t(Request.size()), 0};
  const Crossing In(true);
  return Compiler.processDumpRequest(&List);
}

void Client::tryContext(const TagList &Options) {
  const Crossing In(true);
  void *Other = nullptr;
  if (!(Compiler.createContext(&Options, &Other) & Failed))
    Compiler.destroyContext(Other, nullptr);
}

const IRShader *Client::compileShader(Api Language, Stage Type, const void *Source, uint64_t Size) {
  const SizedBuffer Text = {Source, Size};
  const IRShader *Shader = nullptr;
  const MetadataRequest Wanted = {IRShaderTree, &Shader};
  const Entry Request[] = {
      number(ClientID, CompileShader),
      number(ASICCHIPID, QuailChip),
      number(GLAPIType, Language),
      number(GLShaderType, Type),
      number(GLShaderStage, Type),
      pointer(GLSLShader, &Text), // SPIR-V, too
      number(OptLevel, 1),
      pointer(OutputMetadata, &Wanted),
  };
  return compile(list(Request)) ? Shader : nullptr;
}

// ---- Callbacks ----

void Client::print(void *Driver, const char *Text) {
  const Crossing Out(false);
  static_cast<Client *>(Driver)->Messages += Text;
}

// The compiler writes its data into the memory itself. Don't read the source here: it may be
// shorter than the size.
void *Client::allocate(void *Driver, uint64_t Size, uint32_t, const void *, uint64_t *Handle) {
  const Crossing Out(false);
  Client &This = *static_cast<Client *>(Driver);
  if (const auto Interrupt = std::exchange(This.Interruption, nullptr))
    Interrupt();
  constexpr uint64_t Unreasonable = uint64_t(1) << 32;
  if (Size > Unreasonable || (This.RefusedBlock >= 0 && This.RefusedBlock-- == 0))
    return nullptr;
  auto *Address = static_cast<uint8_t *>(aligned_alloc(128, (Size + MarginSize + 127) / 128 * 128));
  if (!Address)
    return nullptr;
  std::memset(Address + Size, MarginByte, MarginSize);
  // Any number will do for a handle. With the address, a block is found by both.
  *Handle = reinterpret_cast<uint64_t>(Address);
  This.Blocks.emplace(*Handle, Memory{{Address, ::free}, Size});
  This.Recent.push_back(*Handle);
  return Address;
}

void Client::free(void *Driver, uint32_t, uint64_t Handle) {
  const Crossing Out(false);
  Client &This = *static_cast<Client *>(Driver);
  EXPECT_TRUE(This.Blocks.count(Handle)) << "gets back what it hasn't given";
  This.release(Handle);
}

uint32_t Client::writeLog(void *Driver, uint64_t, uint32_t, uint8_t, const void *Data,
                          uint64_t Size) {
  const Crossing Out(false);
  Client &This = *static_cast<Client *>(Driver);
  This.WrittenLog.append(static_cast<const char *>(Data), Size);
  return This.CancelledPart >= 0 && This.CancelledPart-- == 0;
}

// A driver answers with the limits that it reports to applications.
void Client::getLimit(void *Driver, uint32_t Id, LimitQuery *Query) {
  constexpr uint32_t MaxDrawBuffers = 0x107, MaxWorkGroupSize = 0x191;
  if (Query->type == 1)
    Query->flag = 1;
  else if (Id == MaxDrawBuffers)
    Query->integer = 8;
  else if (Id == MaxWorkGroupSize)
    Query->size[0] = Query->size[1] = 1024, Query->size[2] = 64;
  else if (Query->type == 3)
    Query->size[0] = Query->size[1] = Query->size[2] = 65535;
  else
    Query->integer = static_cast<Client *>(Driver)->Limit;
}
