//===- ModuleRecords.h - What passes write down about a module ------------===//
//
// A pass says which record it means: TM.Symbols.getSymbolRegByValue(V, Record). A question about
// something that nobody has recorded is answered with 0, false or Unset, and records nothing.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_MODULERECORDS_H
#define ZGPU_BACKEND_TARGET_MODULERECORDS_H

#include "Backend/Target/ConstRegisters.h"
#include "Backend/Target/FunctionRecords.h"
#include "Backend/Target/GlobalPlaces.h"
#include "Backend/Target/KernelArguments.h"
#include "Backend/Target/ModuleFacts.h"
#include "Backend/Target/SymbolRegisters.h"
#include "Backend/Target/WaveModes.h"

namespace zgpu {

struct ModuleRecords {
  FunctionRecords Functions;
  SymbolRegisters Symbols;
  KernelArguments Arguments;
  ConstRegisters Constants;
  GlobalPlaces Globals;
  InitialInstructions Initial;
  WaveModes Waves;
  ModuleFacts Facts;
};

} // namespace zgpu

#endif
