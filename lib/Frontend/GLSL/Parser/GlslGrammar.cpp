//===- GlslGrammar.cpp - GLSL text to a tree ------------------------------===//

#include "Frontend/GLSL/Parser/GlslGrammar.h"
#include "Frontend/GLSL/Parser/GlslActions.h"
#include "Frontend/GLSL/Parser/GlslEs1Tokens.h"
#include "Frontend/GLSL/Parser/GlslEs3Tokens.h"
#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;
using namespace zcc;

// Ties a parse context to a preprocessor and runs the parser for the context's version over each
// text. The preprocessor lives as long as this object, while every text gets a new scanner and new
// actions. The context points back here until the destructor clears that pointer, so it must
// outlive this object.
GlslGrammar::GlslGrammar(ParseContext &Context, bool PrecisionHigh)
    : Context(Context), preprocessor(std::make_unique<CppStruct>(
                            Context, Context.getVersion() >= 300, PrecisionHigh)) {
  preprocessor->relaxedExtensionPlacement = Context.options.relaxExtensionPPCheck;
  Context.preprocessor = this;
}

GlslGrammar::~GlslGrammar() { Context.preprocessor = nullptr; }

bool GlslGrammar::parseShaderStrings(ArrayRef<const char *> Strings, bool UserSource) {
  if (Strings.empty() || is_contained(Strings, nullptr)) {
    Context.error(0, "Null shader source string", "");
    return false;
  }
  // A text without any token is no mistake.
  preprocessor->setInput(Strings, UserSource);
  // The context keeps these flags between texts; without the reset, the end of the first would
  // still be set when the second starts.
  Context.reachedEndOfInput = Context.lexAfterType = Context.inTypeParen = false;

  GlslScanner Scanner(Context, *preprocessor, Context.getVersion() >= 300);
  GlslActions Actions(Context, Scanner, *preprocessor);
  // Errors are counted by the context; the parser's own result adds nothing to them.
  try {
    // A TextEnd thrown by readToken lands here. It needs no handling, since its error is already
    // counted.
    Context.getVersion() >= 300 ? glslEs3parse(Actions) : glslEs1parse(Actions);
  } catch (TextEnd) {
  }
  Context.reportGlobalReferences();
  return Context.errorCount == 0 && !Context.errorFlag;
}
