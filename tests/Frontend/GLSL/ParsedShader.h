// A GLSL text after the parser: its tree, its symbols and its log.

#include "Foundation/Context.h"
#include "Frontend/GLSL/Parser/GlslGrammar.h"
#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Request/Context.h"
#include "Symbols/PoolAllocator.h"
#include "llvm/Support/Regex.h"

namespace zcc {

/// Only one at a time.
class ParsedShader {
public:
  // Parses the whole text at once. The memory pool is made current and pushed before the symbol
  // table and the parse context are built, and the destructor pops it again.
  explicit ParsedShader(const std::string &Text, uint32_t Stage = GlslFragment,
                        bool ImplicitConversions = true)
      : Options(makeOptions(Text)), Builder(Sink, ImplicitConversions) {
    CompilerContext &Compiler = getCompiler();
    setThreadPoolAllocator(Compiler.pool.get());
    Compiler.pool->push();
    // Initializers left out would be zero, so the ones are written out.
    const uint32_t All[42] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
                              1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    buildExtensionPredefines(nullptr, All);
    Symbols = std::make_unique<SymbolTable>(Options.version, false);
    Symbols->push();
    Symbols->push();
    Context = std::make_unique<ParseContext>(*Symbols, Builder, Stage, Sink, Options, Compiler);
    const char *Strings[] = {Text.c_str()};
    GlslGrammar Grammar(*Context, /*PrecisionHigh=*/true);
    Success = Grammar.parseShaderStrings(Strings, /*UserSource=*/true);
  }
  // Undoes the constructor backwards: Context refers to Symbols and goes first, and both go before
  // the pool is popped.
  ~ParsedShader() {
    Context.reset();
    Symbols.reset();
    getCompiler().pool->pop();
    setThreadPoolAllocator(nullptr);
  }

  // Built on the first call and shared by all shaders from then on, together with its pool.
  static CompilerContext &getCompiler() {
    struct Holder {
      Holder() {
        Driver.ASICFamily = 3; // has limits without a driver
        Driver.compilerContext = std::make_unique<CompilerContext>(&Driver);
      }
      ZGPUCompiler::Context Driver;
    };
    static Holder Instance;
    return *Instance.Driver.compilerContext;
  }

  llvm::LLVMContext Module;
  // Members are initialized in the order they are declared: Thread needs Module, Sink needs Log,
  // and Builder needs Sink.
  zgpu::ThreadContextScope Thread{Module};
  std::string Log;
  InfoSink Sink{Log};
  CodegenOptions Options;
  TreeBuilder Builder;
  // Pointers, because these two can be made only after the constructor has pushed the pool.
  std::unique_ptr<SymbolTable> Symbols;
  std::unique_ptr<ParseContext> Context;
  bool Success;

private:
  static CodegenOptions makeOptions(const std::string &Text) {
    CodegenOptions O;
    O.forceVariables = O.forceUniform = O.defaultHighp = O.forceInput = O.forceOutput =
        O.forceBuiltins = O.forceTexCoord = false;
    O.variablePrecision = O.inputPrecision = O.outputPrecision = O.uniformPrecision =
        O.builtInPrecision = EvpqMedium;
    // Version[1] holds the digits, so "#version 300 es" gives 300. Without such a line O.version
    // keeps its default.
    llvm::SmallVector<llvm::StringRef, 2> Version;
    if (llvm::Regex("#version ([0-9]+)").match(Text, &Version))
      Version[1].getAsInteger(10, O.version);
    return O;
  }
};

} // namespace zcc
