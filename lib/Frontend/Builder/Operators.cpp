//===- Operators.cpp - What each operator is --------------------------------===//

#include "Frontend/Builder/Operators.h"

namespace zcc {

// Finds an operator's kind by a switch whose cases are expanded from the entries of Operators.def;
// a code that has no entry there gives Other.
OperatorKind getKind(Operator Op) {
  switch (Op) {
#define OPERATOR(Code, Name, Kind, Unary, Binary, Aggregate)                                       \
  case Name:                                                                                       \
    return OperatorKind::Kind;
#include "Frontend/Builder/Operators.def"
  }
  return OperatorKind::Other;
}

} // namespace zcc
