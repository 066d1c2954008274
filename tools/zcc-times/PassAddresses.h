//===- PassAddresses.h - Where the work of LLVM's passes begins -----------===//
//
// Most of LLVM's passes have no symbol, so a profile knows them only by their addresses.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TIMES_PASSADDRESSES_H
#define ZCC_TIMES_PASSADDRESSES_H

namespace zgpu {

/// Prints a line for each pass: its name, and where the function that runs it stands in its
/// library.
void printPassAddresses();

} // namespace zgpu

#endif
