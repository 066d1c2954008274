#include "Backend/Target/CompileOptions.h"
#include <cassert>

namespace zgpu {

void CompileOptions::checkChipID(unsigned ID) const {
  const CompileOptions &Opts = *this;
  assert(Opts.ChipID == ID && "CompileOptions::ChipID should have been set before this function");
}

} // namespace zgpu
