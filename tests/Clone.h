//===- Clone.h - Files that tests read -------------------------------------===//

#ifndef ZGPU_TESTS_CLONE_H
#define ZGPU_TESTS_CLONE_H

#include <filesystem>
#include <string>

namespace zgpu {

/// A file or folder of the clone that this program was built in, such as "examples". The compiler
/// isn't told where that is: ccache would find nothing in other clones.
inline std::string inClone(const std::string &Name) {
  static const std::filesystem::path Top = [] {
    std::filesystem::path Folder = std::filesystem::canonical("/proc/self/exe").parent_path();
    while (Folder.has_relative_path() && !exists(Folder / "examples/01-saxpy.ll"))
      Folder = Folder.parent_path();
    return Folder;
  }();
  return Top / Name;
}

} // namespace zgpu

#endif
