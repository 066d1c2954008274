// What all conversations share on the driver's side: a context, its callbacks, and the memory that
// the compiler asks for.

#pragma once

#include "Metadata.h"

#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

constexpr uint32_t QuailChip = 0x51010000; // the first one of this family

class Client {
public:
  /// Limit: what it answers to most questions for limits. WithLog: it gets the log of everything,
  /// also of the beginning and the end of requests.
  explicit Client(int32_t Limit = 16, bool WithLog = false);
  ~Client();
  Client(const Client &) = delete;

  // Makes a compile request, and on failure gives back all memory that it took. True when it
  // worked.
  bool compile(const zcc::TagList &Request);

  // Makes another context and deletes it, if there is one.
  void tryContext(const zcc::TagList &Options);

  // The first half of every program: a shader becomes a container that a link request takes. Null
  // when that fails.
  const zcc::IRShader *compileShader(zcc::Api, zcc::Stage, const void *Source, uint64_t Size);

  // Asks for texts as a tool does. They are in Messages.
  uint32_t dump(std::vector<zcc::Entry> Request);

  // Gives back memory that the compiler has handed over. What is left is freed with the client.
  void release(uint64_t Handle);
  void releaseAll();

  // Of the last request.
  uint32_t Result = 0;
  std::string LastLog, Messages;

  uint32_t close();

  // Called once, in the middle of the next request that needs memory.
  std::function<void()> Interruption;

  // Does the thread run code of the library? Not while one of the callbacks runs.
  inline static thread_local bool IsInLibrary = false;

  // How many blocks a failed request has kept that no answer tells of.
  size_t NumLost = 0;

  // The compile log, for requests that ask for it.
  std::string WrittenLog;

  // There is no memory for one of the next blocks: 0 is the next one. Negative when it's over.
  int64_t RefusedBlock = -1;

  // Likewise the driver cancels the request when it gets one of the next parts of the log.
  int64_t CancelledPart = -1;

private:
  static zcc::PrintCallback print;
  static zcc::AllocateCallback allocate;
  static zcc::FreeCallback free;
  static zcc::GetLimitCallback getLimit;
  static zcc::WriteLogCallback writeLog;

  struct Memory {
    std::unique_ptr<uint8_t, decltype(&::free)> bytes;
    uint64_t size;
  };

  const int32_t Limit;
  zcc::Interface Compiler = {};
  void *Context = nullptr;
  std::map<uint64_t, Memory> Blocks; // by handle
  std::vector<uint64_t> Recent;      // handles of the request that runs
};
