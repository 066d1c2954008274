/*
 * Turns option numbers and untyped pointers from a caller into typed fields of LlcOptions. The
 * tables in the .def files expand to one case for each option, and the type of the field picks the
 * store overload that knows how to read the value. Short chip names are completed to triples here
 * too.
 */
#include "Backend/CodeGen/LlcOptions.h"
#include "Foundation/Messages.h"
#include "zcc/LoadLLC.h"

using namespace llvm;

namespace zgpu {

// "x1" becomes "x1-mobile-win32"; a name with a hyphen is returned as it is.
std::string completeTriple(StringRef Name) {
  return Name.contains('-') ? Name.str() : (Name + "-mobile-win32").str();
}

// How the value of each type of option is read.
static void store(bool &Field, const void *Value) {
  Field = *static_cast<const uint8_t *>(Value) != 0;
}
static void store(unsigned &Field, const void *Value) {
  Field = *static_cast<const uint32_t *>(Value);
}
static void store(std::string &Field, const void *Value) {
  Field = *static_cast<const std::string *>(Value);
}
// Keeps the address itself, so what it points to must live as long as the option is used.
static void store(const void *&Field, const void *Value) { Field = Value; }
static void store(raw_ostream *&Field, const void *Value) {
  Field = const_cast<raw_ostream *>(static_cast<const raw_ostream *>(Value));
}

bool LlcOptions::set(uint32_t Number, const void *Value) {
  if (Number == 0)
    return true; // callers may set it, though it means nothing
  if (!Value && Number == LlcOption::MessageStream)
    MessageStream = &messages();
  if (!Value && Number != LlcOption::LLVMOptionStrings)
    return false;
  switch (Number) {
#define OPTION(Number, Type, Name, Default)                                                        \
  case Number:                                                                                     \
    store(Name, Value);                                                                            \
    return true;
#include "zcc/DirectOptions.def"
#include "zcc/LlcOptions.def"
  default:
    return false;
  }
}

} // namespace zgpu
