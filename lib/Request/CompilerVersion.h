//===- CompilerVersion.h - Which compiler this is -------------------------===//

#ifndef ZCC_REQUEST_COMPILERVERSION_H
#define ZCC_REQUEST_COMPILERVERSION_H

namespace zcc {

/// Other versions write other modules and objects, so what a driver has kept of them is foreign.
#define ZCC_COMPILER_VERSION "E031.50.26.00"
constexpr char CompilerVersion[] = ZCC_COMPILER_VERSION;

} // namespace zcc

#endif
