//===- Steps.h - What a shader is behind each step of its compile ---------===//

#ifndef ZCC_TOOL_STEPS_H
#define ZCC_TOOL_STEPS_H

#include "llvm/ADT/StringRef.h"
#include <map>
#include <string>

namespace zgpu {

/// Collects what the compiler tells of its steps while it works, and writes a file for each:
///
///   1-tree.txt       what the parser has understood (GLSL)
///   2-frontend.ll    the front end's module
///   3-optimised.ll   the same, optimised
///   4-linked.ll      with places for all variables
///   5-backend.ll     as instruction selection takes it
///   6-selected.mir   instructions
///   7-scheduled.mir  the same in their order
///   8-allocated.mir  with their registers
///   9-program.asm    the program
///
/// With several shaders the name of the stage stands in front.
class StepRecorder {
public:
  explicit StepRecorder(std::string Folder) : Folder(std::move(Folder)) {}
  ~StepRecorder();
  StepRecorder(const StepRecorder &) = delete;

  /// Makes the folder and asks the compiler to tell. When that isn't possible, prints why.
  bool open();
  /// An option that requests for shaders need.
  static constexpr const char *DriverOption = "ShaderDumpFlags=6 ";

  /// What the compiler writes to the error output from here to the end tells of steps. The rest of
  /// it appears at the end.
  void begin();
  /// The same for a request to a driver's compiler, which also writes files where it stands. It is
  /// about this stage until it names another.
  void beginRequest(uint32_t ForStage);
  void end();

  /// Writes the files, the last of them from the objects of all stages. When that isn't possible,
  /// prints why.
  bool write(const std::map<uint32_t, std::string> &Objects);

private:
  /// Takes the steps out of a report and returns what is left.
  std::string sortOut(llvm::StringRef Text);

  const std::string Folder;
  std::string Stage;
  int ErrorOutput = -1, Report = -1;
  int WorkDirectory = -1, Directory = -1; ///< Directory: where the command stands meanwhile
  std::map<std::string, std::map<std::string, std::string>> Steps; ///< texts by stage and file
};

} // namespace zgpu

#endif
