//===- Operators.h - Names of the operators --------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_OPERATORS_H
#define ZCC_FRONTEND_BUILDER_OPERATORS_H

#include <cstdint>

namespace zcc {

enum Operator : uint32_t {
#define OPERATOR(Code, Name, Unary, Binary, Aggregate) Name = Code,
#include "Frontend/Builder/Operators.def"
#undef OPERATOR
};

} // namespace zcc

#endif
