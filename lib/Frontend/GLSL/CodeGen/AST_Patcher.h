//===- AST_Patcher.h - Prepares a finished tree for the code generator ----===//
//
//   AST_Patcher Patcher(Context, &ForcedFunctions);
//   Patcher.run(Context.parseTreeRoot);
//
// The initialisers of globals move into `main`. Then two passes walk the tree: one marks what can't
// be left out or done twice (Effects.cpp), the other gives each expression a precision
// (Precisions.cpp).
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_CODEGEN_AST_PATCHER_H
#define ZCC_FRONTEND_GLSL_CODEGEN_AST_PATCHER_H

#include "Frontend/GLSL/Semantics/ParseContext.h"

namespace zcc {

class AST_Patcher {
public:
  /// Masks can be null.
  AST_Patcher(ParseContext &Context, const HighpFunctionMasks *Masks)
      : Context(Context), Masks(Masks) {}

  void run(IntermNode *Root);

  /// A tessellation control shader writes to an output that isn't its own. No code can be made.
  bool invalidTcsIndex = false;

private:
  static AggregateNode *findMain(AggregateNode *Root);
  static void moveGlobalDeclarations(AggregateNode *Root, AggregateNode *Main);
  void assignGeometryDefaults(AggregateNode *Main);

  ParseContext &Context;
  const HighpFunctionMasks *Masks;
};

} // namespace zcc

#endif
