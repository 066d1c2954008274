//===- GlslShader.cpp - One GLSL shader, from its text to its module ------===//

#include "Frontend/GLSL/GlslShader.h"
#include "Foundation/Chips.h"
#include "Foundation/Messages.h"
#include "Foundation/PassTimers.h"
#include "Foundation/ShaderStages.h"
#include "Frontend/GLSL/Builtins/BuiltinVariables.h"
#include "Frontend/GLSL/CodeGen/AST_Patcher.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Frontend/GLSL/Parser/GlslGrammar.h"
#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Frontend/GLSL/Semantics/Reach.h"
#include "Request/CompilerContext.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"
#include <pthread.h>

using namespace llvm;
using zgpu::getPassTimer;

namespace zcc {

/// Bits of the option ShaderDumpFlags.
enum : uint32_t { DumpSources = 1, DumpTree = 2 };

//===----------------------------------------------------------------------===//
// Options
//===----------------------------------------------------------------------===//

static CodegenOptions readOptions(const CompileData &Data, uint32_t Stage, int32_t Version) {
  // These are the stage numbers of the request, not the Glsl values held in context.stage. The
  // constructor translates between the two with findShaderStage.
  constexpr uint32_t Fragment = 4, Compute = 5;
  CodegenOptions O;
  O.version = Version;
  // Other stages skip this block and keep the defaults of CodegenOptions for all of these flags.
  if (Stage == Fragment || Stage == Compute) {
    // In a fragment shader ForceMediumpPrecision wins over every ForceHighp option read here:
    // MayForce becomes false and clears them all. A compute shader ignores it.
    O.fragmentOverride = Stage == Fragment && Data.ForceMediumpPrecision;
    bool MayForce = !O.fragmentOverride;
    O.forceVariables = MayForce && Data.ForceHighpTempVariables;
    O.forceUniform = MayForce && Data.ForceHighpUniform;
    O.defaultHighp = false;
    O.forceInput = MayForce && Data.ForceHighpInput;
    O.forceOutput = MayForce && Data.ForceHighpOutput;
    O.forceBuiltins = MayForce && Data.ForceHighpBuiltins;
    O.forceTexCoord = MayForce && Data.ForceHighpTexCoord;
  }
  // The precisions are derived from the flags, so this has to follow the block above. A forced
  // group becomes highp, any other mediump.
  auto GetPrecision = [](bool IsForced) { return IsForced ? EvpqHigh : EvpqMedium; };
  O.variablePrecision = GetPrecision(O.forceVariables);
  O.inputPrecision = GetPrecision(O.forceInput);
  O.outputPrecision = GetPrecision(O.forceOutput);
  O.uniformPrecision = GetPrecision(O.forceUniform);
  O.builtInPrecision = GetPrecision(O.forceBuiltins);

  O.disableYUV = Data.DisableYUV;
  O.rotationShaderPatching = Data.RotationShaderPatching;
  O.forceRotationAll = Data.ForceRotationAll;
  O.relaxExtensionPPCheck = Data.RelaxExtensionPPCheck;
  O.disableArrayRounding = Data.DisableArrayRounding;
  O.vulkan = Data.isVulkan();
  O.enableColorSpaceConversion = Data.EnableKiteColorSpaceConversion;
  O.enableInitialTexture = Data.EnableInitialTexture;
  O.allowUniformInGlobalInit = Data.AllowUniformInGlobalInit;
  O.enableScalePointSize = Data.EnableScalePointSize;
  return O;
}

static HighpFunctionMasks readHighpMasks(const CompileData &Data) {
  // An option stands for all functions of its group.
  auto GetMask = [](bool IsForced) { return IsForced ? ~0u : 0; };
  // The masks are matched to the fields of HighpFunctionMasks by position alone. A new group must
  // be added at the same place in both.
  return {GetMask(Data.ForceHighpTrigFunctions),    GetMask(Data.ForceHighpCommonFunctions),
          GetMask(Data.ForceHighpCommon2Functions), GetMask(Data.ForceHighpGeometricFunctions),
          GetMask(Data.ForceHighpExpFunctions),     GetMask(Data.ForceHighpMatrixFunctions)};
}

//===----------------------------------------------------------------------===//
// Parse
//===----------------------------------------------------------------------===//

GlslShader::GlslShader(uint32_t Stage, int32_t Version, CompileData &Data)
    : data(Data), infoSink(Data.infoLog), highpMasks(readHighpMasks(Data)),
      symbolTable(Version, Data.isVulkan()), treeBuilder(infoSink, !Data.DisableImplicitConv),
      context(symbolTable, treeBuilder,
              zgpu::findShaderStage(&zgpu::ShaderStageRow::Stage, Stage)->GLSL, infoSink,
              readOptions(Data, Stage, Version), *Data.compilerContext) {
  // The table is an argument of the context's constructor, so what the context works out, its
  // stage and its precisions, can only be handed back to the table here.
  symbolTable.stage = context.stage;
  // The table borrows a pointer to a member of this object, so the pointer is good only as long as
  // the shader stays alive and in its place.
  symbolTable.highpMasks = &highpMasks;
  const CodegenOptions &O = context.options;
  symbolTable.precisions = {uint16_t(O.builtInPrecision), uint16_t(O.inputPrecision),
                            uint16_t(O.uniformPrecision)};
}

/// A failure of the whole shader, which no line is to blame for.
bool GlslShader::fail(const char *Message) {
  // The constant result lets callers write `condition || fail(...)` or `return fail(...)` and get
  // the message and the failure in one step.
  infoSink.message(InfoSink::InternalError, Message);
  return false;
}

/// Why shaders of this version don't compile here, or null.
const char *GlslShader::getVersionProblem() {
  // Zero stands for a version that wasn't recognised. It has to be tested first, since 0 is also
  // below 300 and would otherwise be blamed on the stage.
  if (!context.getVersion())
    return "Unsupported or invalid OpenGL ES version";
  // The comparison depends on the order of the stages, in which only vertex and fragment come
  // before geometry. Geometry, tessellation and compute shaders are thus refused up to version
  // 300.
  if (context.getVersion() <= 300 && context.stage >= GlslGeometry)
    return "Invalid Shader Type for ES3.0";
  if (context.getVersion() >
      zgpu::getTargetFeatures().getValue(zgpu::ChipValue::ZV_MAX_GLSL_VERSION))
    return "The GPU does not support this version of OpenGL ES, try an older version";
  return nullptr;
}

// The order is fixed: extension macros and scopes first, then the preamble that uses them, then
// the shader's own text, and at last the checks that need the whole program. The tree is left in
// the context for generate().
bool GlslShader::parse(ArrayRef<const char *> Sources) {
  if (const char *Problem = getVersionProblem()) {
    infoSink.message(InfoSink::Error, Problem);
    return false;
  }
  CompilerContext &Driver = *data.compilerContext;
  buildExtensionPredefines(reinterpret_cast<const int32_t *>(Driver.shaderLimits),
                           Driver.extensionSwitches);
  symbolTable.push(); // built-ins
  symbolTable.push(); // globals

  // From version 310 on the second argument is always true. Below that, NoDefaultFragmentHighp can
  // turn it off.
  GlslGrammar Grammar(context, context.getVersion() >= 310 || !data.NoDefaultFragmentHighp);
  {
    // The preamble is not the user's text. If it can't be parsed there is nothing to check the
    // shader against, so parse() ends at once.
    TimeRegion Timing(getPassTimer("ZGLC parser state initialization"));
    if (!Grammar.parseShaderStrings(getPreambleText(context.isVulkan(), context.getVersion()),
                                    /*UserSource=*/false))
      return false;
  }
  TimeRegion Timing(getPassTimer("ZGLC parse"));
  // A failure here doesn't return yet. checkProgram takes the result into account and can still
  // report recursion.
  bool IsParsed = Grammar.parseShaderStrings(Sources, /*UserSource=*/true);
  // All of them are done, so that a shader hears of all its mistakes.
  bool IsCorrect = checkProgram(IsParsed);
  if (IsCorrect) {
    // The walk over the calls comes only after checkProgram has ruled out recursion and calls to
    // functions without a body.
    keepReached(context);
    IsCorrect = !context.isEnabled(GL_EXT_clip_cull_distance_ext) ||
                context.checkClipCullLimits() || fail("clip cull planes exceed limit!");
  }
  // This runs even for a shader already found wrong, so that mistakes in its layout are reported
  // too. For the same reason the two results are joined only at the end.
  bool IsComplete = completeStage();
  if (context.parseTreeRoot)
    treeBuilder.finishTree(context.parseTreeRoot);
  return IsCorrect && IsComplete;
}

//===----------------------------------------------------------------------===//
// The complete shader
//===----------------------------------------------------------------------===//

bool GlslShader::checkProgram(bool IsParsed) {
  // checkCallGraph returns a recursive function, or null, and puts a function that is called but
  // never defined into Undefined.
  FunctionSymbol *Undefined = nullptr;
  FunctionSymbol *Recursive = context.checkCallGraph(Undefined);
  auto Complain = [&](const FunctionSymbol *Callee, const char *Message) {
    // The error is placed at the first call, because an undefined function has no body to point
    // to.
    context.error(Callee->firstCall, Message, Callee->name);
    return false;
  };
  // A parser that gave up may not have come to `main`.
  if (!context.mainDefined && IsParsed)
    IsParsed = fail("no main() function!");
  // Recursion is reported even after a failed parse, since the calls already seen prove it. An
  // undefined function is reported only after a complete parse, as its body might have followed in
  // the text that was never reached.
  if (Recursive)
    return Complain(Recursive, "Has recursive call chain!");
  if (!IsParsed)
    return false;
  if (Undefined)
    return Complain(Undefined, "Call to undefined function!");
  return true;
}

/// Stages that came with version 320, and with extensions of 310.
bool GlslShader::isStageSupported() {
  // Version 320 has these stages without an extension, and getVersionProblem has already refused
  // them up to 300. Only 310 is left to be asked for one.
  if (context.getVersion() != 310)
    return true;
  switch (context.stage) {
  case GlslGeometry:
    return context.isEnabled(GL_EXT_geometry_shader_ext) ||
           context.isEnabled(GL_OES_geometry_shader_ext) ||
           fail("Geometry is only available in ES3.2 or ES3.1 with extension");
  case GlslTessControl:
  case GlslTessEvaluation:
    return context.isEnabled(GL_EXT_tessellation_shader_ext) ||
           fail("Tessellation is only available in ES3.2 or ES3.1 with extension");
  default:
    return true;
  }
}

/// `out float a[]` is as long as its highest index says, and so are the members of a block.
static void sizeOpenOutputs(ParseContext &Context) {
  auto Resize = [](VariableSymbol &Variable, uint32_t Size) {
    SmallVector<uint32_t, 4> Dimensions = getDimensions(Variable.type);
    // The outermost dimension is replaced and inner ones are kept: with a size of 4, `a[][3]`
    // becomes `a[4][3]`. The 0 pushed for a type without dimensions only makes room for the size.
    if (Dimensions.empty())
      Dimensions.push_back(0);
    Dimensions.front() = Size;
    setDimensions(Variable.type, Dimensions);
    // Nodes made before the size was known carry types of their own. They are linked in a list and
    // must all get the same dimensions, or the tree would disagree with the symbol.
    for (GlslType *Use = Variable.arrayInformationType; Use; Use = Use->nextReference)
      setDimensions(*Use, Dimensions);
  };
  for (VariableSymbol *Variable : Context.declaredSymbols) {
    if (Variable->type.qualifier != EvqOutput || !Variable->type.isUnsizedArray())
      continue;
    // A member is named after its block, so for `block.member` the part before the dot finds the
    // block, whose highest index counts for all members. A name without a dot finds the variable
    // itself.
    SymbolBase *Found = Context.symbolTable.find(StringRef(Variable->name).split('.').first);
    VariableSymbol *Whole = Found ? Found->getAsVariable() : nullptr;
    // Zero means that no symbol was found or that no index gave a size. The array then stays
    // unsized.
    if (const uint32_t Size = Whole ? Whole->type.implicitArraySize : 0) {
      Resize(*Variable, Size);
      Resize(*Whole, Size);
    }
  }
}

bool GlslShader::completeStage() {
  bool HasViews = context.stage == GlslVertex || context.stage == GlslGeometry ||
                  context.stage == GlslTessEvaluation;
  // Multiview that is enabled without a number of views counts as one view, never as zero.
  if (HasViews && context.isEnabled(GL_OVR_multiview_ext))
    data.program.numViews = std::max(context.numViews, 1u);

  TessInfo &Tess = context.tessLayout;
  switch (context.stage) {
  case GlslGeometry:
    context.finishGeometryLayout();
    break;
  case GlslTessControl:
    // The count must lie between 1 and the limit, both included. A deferred error is only recorded
    // here and doesn't change what this function returns.
    if (Tess.outputVertices < 1 ||
        Tess.outputVertices > data.compilerContext->getLimit(ShaderLimit::MAX_PATCH_VERTICES))
      context.addDeferredError(DeferredError::InvalidOutputVertices);
    break;
  case GlslTessEvaluation:
    sizeOpenOutputs(context);
    // Unlike spacing and ordering below, the primitive mode has no default to fall back on, so its
    // absence is an error.
    if (Tess.primitiveMode == TessInfo::NoMode)
      context.addDeferredError(DeferredError::NoTessellationPrimitive);
    if (Tess.spacing == TessInfo::NoSpacing && context.isVulkan())
      Tess.spacing = TessInfo::EqualSpacing; // the link of OpenGL ES does so itself
    if (Tess.ordering == TessInfo::NoOrdering)
      Tess.ordering = TessInfo::CounterClockwise;
    break;
  case GlslCompute:
    context.finishComputeLayout();
    break;
  case GlslFragment:
    // Fragment shaders need no test of the stage, as isStageSupported accepts them in every
    // version.
    return completeFragmentStage();
  }
  return isStageSupported();
}

bool GlslShader::completeFragmentStage() {
  // This comes first because the layout is judged below. Layout refers to the context's own copy,
  // so the change at the end is seen by the generator.
  context.finishFragmentFlags();
  FSInfo &Layout = context.fragmentLayout;
  bool IsCorrect = true;
  // A failed check doesn't return, so one run can report all of these conflicts.
  if (Layout.postDepthCoverage && !Layout.earlyFragmentTests)
    IsCorrect = fail("early_fragment_tests is not declared when enable post depth coverage!");
  if (context.getVersion() >= 310 && Layout.earlyFragmentTests) {
    // Their values are those before the tests.
    if (context.lastFragStencil)
      IsCorrect = fail("gl_LastFragStencilARM not accessible when early_fragment_tests specified");
    if (context.lastFragDepth)
      IsCorrect = fail("gl_LastFragDepthARM not accessible when early_fragment_tests specified");
  }
  // With no output to read back and neither depth nor stencil used, the flag is dropped.
  // fetchFramebufferAtSample depends on it when it picks a sample.
  if (context.fragmentOutputs.empty() && !context.lastFragStencil && !context.lastFragDepth)
    Layout.framebufferFetchRate = false;
  return IsCorrect;
}

//===----------------------------------------------------------------------===//
// Code
//===----------------------------------------------------------------------===//

GlslShader::~GlslShader() = default;

// The generator is made in generate(), after the test of the stack. Before that, or if that test
// fails, there is no symbol manager to return.
SymbolManager &GlslShader::getSymbols() { return generator->mSymbolManager; }

/// What the generator needs to read former values of fragment outputs.
void GlslShader::passFetchSamplers() {
  // For an array, getUsedElements fills in which elements are read and how many. With elements 0
  // and 2 read, Count is 2 and the sampler array has room for just these, so visitLastFragData
  // must translate its index. An output that isn't an array keeps a Count of 0.
  for (VariableSymbol *Output : context.fragmentOutputs) {
    uint32_t Mask = 0, Count = 0;
    if (Output->type.isArray()) {
      context.getUsedElements(Output, Mask, Count);
      generator->setFbFetchMask(Output->name, Mask, Output->type.arraySize);
    }
    generator->addFbFetchSampler(Output->name, context.createInoutSampler(Output, Count));
  }
  if (context.lastFragStencil)
    generator->setFbFetchStencilSampler(context.createInoutSampler(context.lastFragStencil, 0));
  if (context.lastFragDepth)
    generator->setFbFetchDepthSampler(context.createInoutSampler(context.lastFragDepth, 0));
}

/// How much of the thread's stack is left.
static size_t getFreeStack() {
  pthread_attr_t Attributes;
  void *Lowest = nullptr;
  size_t Size = 0;
  // If the attributes can't be had, Lowest stays null. The difference below is then the whole
  // address, a huge number, and the shader is let through.
  if (!pthread_getattr_np(pthread_self(), &Attributes)) {
    pthread_attr_getstack(&Attributes, &Lowest, &Size);
    pthread_attr_destroy(&Attributes);
  }
  // The stack grows downwards, so the distance from a local variable to the lowest address is what
  // is left. The address of Attributes stands in for the stack pointer.
  return reinterpret_cast<char *>(&Attributes) - static_cast<char *>(Lowest);
}

/// Patcher and generator call themselves for each level of the tree.
static bool fitsOnStack(uint32_t TreeDepth) {
#ifdef __OPTIMIZE__
  // At this figure a tree 1000 levels deep needs 1,536,000 bytes free. Code that isn't optimised
  // has larger frames and is given twice as much. Both figures must grow if the recursive
  // functions come to use more stack.
  constexpr size_t BytesPerLevel = 1536;
#else
  constexpr size_t BytesPerLevel = 3072;
#endif
  // Asking costs more than most shaders need.
  return TreeDepth < 100 || TreeDepth * BytesPerLevel < getFreeStack();
}

bool GlslShader::generate(CodeGenHelper &Builder) {
  if (!fitsOnStack(treeBuilder.treeDepth)) {
    infoSink.message(InfoSink::Error, "The shader is nested too deeply.");
    return false;
  }
  // The generator must exist before the samplers are passed to it, and it must have them before
  // compile() meets a read of a former output.
  generator = std::make_unique<Codegen>(context, Builder);
  passFetchSamplers();
  generator->patchFragCoordAtMainEntry = context.fragCoordRefCount >= 2;
  generator->patchFrontFacingAtMainEntry = context.frontFacingRefCount >= 2;

  IntermNode *Root = context.parseTreeRoot;
  {
    TimeRegion Timing(getPassTimer("ZGLC parser patching"));
    // The patcher works on the tree in place, so it has to be finished before the generator walks
    // the same tree.
    AST_Patcher Patcher(context, &highpMasks);
    Patcher.run(Root);
    // The dump shows the tree as the generator would see it. It comes before the test below, so a
    // shader refused there is dumped as well.
    if (data.ShaderDumpFlags & DumpTree)
      dumpTree(Root, Builder.getModule()->getModuleIdentifier().c_str());
    // The patcher found an output index that a tessellation control shader may not write to. No
    // code can be made from such a tree.
    if (Patcher.invalidTcsIndex)
      return false;
  }

  TimeRegion Timing(getPassTimer("ZGLC parser codegen"));
  SymbolTable::PerVertexMembers Members;
  Members.pointSize = context.stage == GlslVertex;
  // The implicit array sizes are known only after the whole source has been parsed, which is why
  // the interface is declared this late.
  symbolTable.declarePerVertexInterface(context.stage, context.getImplicitArraySize(EvqInput),
                                        context.getImplicitArraySize(EvqOutput), Members);
  data.program.isAdvancedBlendingEnabled = context.isEnabled(GL_KHR_blend_equation_advanced_ext);
  return generator->compile(Root);
}

bool GlslShader::compile(ArrayRef<const char *> Sources, CodeGenHelper &Builder) {
  // The object lives until this function returns and so spans both parsing and generation. Without
  // a name it would be destroyed at the end of its own statement.
  const TypeSharing Sharing;
  // Generation starts only after a parse without errors, so it can count on a checked and finished
  // tree.
  const bool IsCorrect = parse(Sources) && generate(Builder);
  // A shader of a version that isn't supported has no errors to count.
  if (!IsCorrect && !getVersionProblem())
    infoSink << "ERROR: " << std::to_string(context.errorCount)
             << " compilation errors.  No code generated.\n\n";
  if (!IsCorrect && !data.compilerContext->isInfoLogWanted())
    zgpu::messages() << data.infoLog; // or nobody would see it
  // Sources are dumped for failed shaders too, and only after the summary above, so that the log
  // in the dump includes it.
  if (data.ShaderDumpFlags & DumpSources)
    dumpSources(Sources, Builder.getModule()->getModuleIdentifier(), IsCorrect);
  return IsCorrect;
}

void GlslShader::dumpSources(ArrayRef<const char *> Sources, StringRef Name, bool IsCorrect) const {
  // The names are indexed by context.stage and must stay in the order of its values.
  static constexpr const char *StageNames[] = {"Vertex Shader",    "Fragment Shader",
                                               "Geometry Shader",  "Tess Control Shader",
                                               "Tess Eval Shader", "Compute Shader"};
  std::error_code Error;
  raw_fd_ostream File((Name + ".glsl").str(), Error, sys::fs::OF_Text);
  // A dump that can't be opened is given up silently. It has no effect on the result of the
  // compilation.
  if (Error)
    return;
  const std::string Rule = std::string(82, '#') + "\n";
  File << "\n\n"
       << Rule << "# " << StageNames[context.stage] << " Compilation\n"
       << "# Strings = " << Sources.size() << "\n"
       << "# Success = " << (IsCorrect ? "true" : "false") << "\n"
       << Rule << "# InfoLog:\n#    " << data.infoLog << "\n"
       << Rule;
  for (const auto &Source : enumerate(Sources))
    File << "####################\nGLSL Source String " << Source.index() + 1
         << "\n####################\n"
         << Source.value() << "\n";
  // Closing flushes the buffer, so a failed write shows up before clear_error() drops it. Left to
  // the destructor of raw_fd_ostream, it would be a fatal error.
  File.close();
  File.clear_error(); // a full disk is no reason to end the process
}

} // namespace zcc
