//===- RequestLog.h - The requests that a compile log holds ---------------===//
//
// A driver's log has each request as a text of options, the lists of records beside it, and what
// the request has brought. RequestLog.cpp shows where they stand.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TOOL_REQUESTLOG_H
#define ZCC_TOOL_REQUESTLOG_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace zgpu {

/// What a driver has set for its requests.
struct LoggedContext {
  std::string Options;
  std::map<uint32_t, std::string> Limits; ///< its answers, by the numbers of the questions
};

struct LoggedRequest {
  /// A list of records, for the option that takes it as a text.
  struct List {
    uint32_t Tag;
    uint32_t Stage; ///< None for lists of the whole program
    std::string Text;
  };
  static constexpr uint32_t NoStage = ~0u;

  std::shared_ptr<const LoggedContext> Context;
  size_t FirstLine; ///< of the log that has options
  /// The same lines as in the log. Those with something else are empty.
  std::string Options;
  std::vector<List> Lists;
  std::vector<std::string> Arguments;         ///< of LLVM
  std::map<std::string, std::string> Results; ///< by the names that the log has for them

  /// The value of an option that is a number; 0 without it.
  uint32_t getNumber(llvm::StringRef Option, uint32_t Stage = NoStage) const;
  /// The bytes of an option that is a buffer.
  std::string getData(llvm::StringRef Option, uint32_t Stage = NoStage) const;
  std::string getText(llvm::StringRef Option) const;
  /// The stages that have options of their own.
  std::vector<uint32_t> getStages() const;

private:
  llvm::StringRef findValue(llvm::StringRef Option, uint32_t Stage) const;
};

std::vector<LoggedRequest> readRequestLog(llvm::StringRef Log);

/// A link, and the requests that its shaders come from.
struct LoggedProgram {
  const LoggedRequest *Link;
  std::map<uint32_t, const LoggedRequest *> Shaders; ///< by stage; null when the log lacks one

  /// The request for a shader of this stage. A fragment shader may run behind a mesh shader.
  const LoggedRequest *findShader(uint32_t Stage) const;
};
std::vector<LoggedProgram> findPrograms(llvm::ArrayRef<LoggedRequest> Requests);
/// The requests for shaders that no program has, mostly because they were refused.
std::vector<const LoggedRequest *> findLoneShaders(llvm::ArrayRef<LoggedRequest> Requests,
                                                   llvm::ArrayRef<LoggedProgram> Programs);

} // namespace zgpu

#endif
