//===- Diagnostics.cpp - What is wrong with a shader ----------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NameTables.h"

using namespace llvm;

namespace zcc {

// Turns faults found in a shader into text in the info sink, and answers what precision or
// extension applies at a point of the parse. The report functions build their wording and pass it
// to ParseContext::error, which also sets errorFlag and raises errorCount; messageAt writes text
// without touching either. The constructor puts the first entry on both precision stacks, and the
// getters for default precisions read the top of these stacks unless an option overrides it.
// Extension checks read enabledExtensions and extensionBehavior, which resetExtensions clears
// together.
ParseContext *currentParseContext = nullptr;

std::string getLocationText(uint32_t Location) {
  std::string Text = std::to_string(getStringOfLocation(Location)) + ":";
  Text += getLineOfLocation(Location) ? std::to_string(getLineOfLocation(Location)) : "? ";
  return Text + ": ";
}

void messageAt(InfoSink &Sink, int32_t Severity, const Twine &Text, uint32_t Location) {
  Sink.prefix(Severity);
  Sink << getLocationText(Location) << Text.str() << "\n";
}

std::string getValueTypeString(const GlslType &Type) {
  // The qualifier is replaced in a copy, so that the text names the bare type and the caller's
  // type keeps its own.
  GlslType Value = Type;
  Value.qualifier = EvqTemporary;
  std::string Text = getCompleteTypeString(Value);
  // Those of arrays of arrays are there already.
  if (const auto Sizes = getDimensions(Type); Sizes.size() == 1 && Sizes.front())
    Text += "[" + std::to_string(Sizes.front()) + "]";
  return Text;
}

std::string getNodeTypeString(TypedNode *Node) {
  return Node ? getValueTypeString(Node->getType()) : std::string();
}

//===----------------------------------------------------------------------===//
// The context
//===----------------------------------------------------------------------===//

ParseContext::ParseContext(SymbolTable &Symbols, TreeBuilder &Builder, uint32_t Stage,
                           InfoSink &Sink, const CodegenOptions &Options, CompilerContext &Context)
    : symbolTable(Symbols), treeBuilder(Builder), infoSink(Sink), compilerContext(Context),
      stage(Stage), options(Options) {
  symbolTable.stage = Stage;
  resetExtensions();

  if (getVersion() < 310) {
    // Below version 310 both stacks start with the same value, and the early return leaves
    // opaquePrecisions without entries.
    uint32_t Precision =
        Stage == GlslVertex || Stage == GlslCompute ? EvpqHigh : Options.variablePrecision;
    intPrecision.push_back(Precision);
    floatPrecision.push_back(Precision);
    return;
  }
  // A fragment shader has to say what a float is.
  intPrecision.push_back(Stage == GlslFragment ? EvpqMedium : EvpqHigh);
  floatPrecision.push_back(Stage == GlslFragment ? EvpqUndefined : EvpqHigh);
  // Each sampler and image type starts without a default. The entries after this loop overwrite
  // some of them, so the loop has to run first.
  for (unsigned Type = 0; Type != std::size(BasicType::Kinds); ++Type)
    if (BasicType::isSampler(Type) || BasicType::isImage(Type))
      opaquePrecisions[Type] = EvpqUndefined;
  for (unsigned Type : {BasicType::Sampler2D, BasicType::SamplerCube, BasicType::SamplerExternalY2Y,
                        BasicType::SamplerExternal})
    opaquePrecisions[Type] = EvpqLow;
  opaquePrecisions[BasicType::AtomicCounter] = EvpqHigh;
}

void ParseContext::error(uint32_t Location, const char *Reason, StringRef Token,
                         const Twine &Extra) {
  // Only the extra text is cut, after 399 characters; the token and the reason are written in
  // full.
  constexpr size_t LongestExtra = 399;
  infoSink << "ERROR: " << getLocationText(Location) << "'" << Token << "' : " << Reason << " "
           << StringRef(Extra.str()).take_front(LongestExtra) << "\n";
  errorFlag = true;
  // Callers compare errorCount before and after a group of checks to learn whether one of them
  // failed, so each error has to raise it.
  ++errorCount;
}

void ParseContext::reportConversionError(uint32_t Location, StringRef Op, StringRef LeftType,
                                         StringRef RightType) {
  // The reason is empty, so the message sits wholly in the extra text: for "=", "vec3" and "float"
  // it ends in "cannot convert from 'float' to 'vec3'".
  error(Location, "", Op, "cannot convert from '" + RightType + "' to '" + LeftType + "'");
}

void ParseContext::reportUnaryOperandError(uint32_t Location, StringRef Op, StringRef Type) {
  error(Location, " wrong operand type", Op,
        "no operation '" + Op + "' exists that takes an operand of type " + Type +
            " (or there is no acceptable conversion)");
}

void ParseContext::reportBinaryOperandError(uint32_t Location, StringRef Op, StringRef LeftType,
                                            StringRef RightType) {
  error(Location, " wrong operand types ", Op,
        "no operation '" + Op + "' exists that takes a left-hand operand of type '" + LeftType +
            "' and a right operand of type '" + RightType +
            "' (or there is no acceptable conversion)");
}

//===----------------------------------------------------------------------===//
// Extensions
//===----------------------------------------------------------------------===//

bool ParseContext::checkExtension(uint32_t Location, uint64_t RequiredBits, StringRef Token) {
  // True means that an error was reported. A token that needs no extension passes at once.
  if (!RequiredBits)
    return false;
  // RequiredBits may hold several extensions. The search stops at the first row that has one of
  // them, and this row gives the name for messages.
  unsigned Index = 0;
  while (Index < NumGlslExtensions && !(ExtensionTable[Index].ownBit & RequiredBits))
    ++Index;
  if (Index == NumGlslExtensions) {
    error(Location, "internal error; unknown extension", Token);
    return true;
  }

  std::string Name = ExtensionTable[Index].name;
  // One enabled extension out of the set is enough: with bits 2 and 5 required, enabling 5 alone
  // passes.
  if (!(enabledExtensions & RequiredBits)) {
    if (RequiredBits & extensionBit(GL_OVR_multiview_ext))
      Name += " or GL_OVR_multiview2";
    error(Location, ("requires extension " + Name + " to be enabled").c_str(), Token);
    return true;
  }
  if (extensionBehavior[Index] == ExtensionWarn)
    messageAt(infoSink, InfoSink::Warning, Token + " used from extension " + Name, Location);
  return false;
}

void ParseContext::resetExtensions() {
  enabledExtensions = 0;
  std::fill(std::begin(extensionBehavior), std::end(extensionBehavior), ExtensionDisable);
}

//===----------------------------------------------------------------------===//
// Default precisions
//===----------------------------------------------------------------------===//

uint32_t ParseContext::currentFloatPrecision() const {
  // The top of the stack is the precision in force, so a scope that pushes an entry has to pop it
  // again and leave the constructor's one in place.
  assert(floatPrecision.size() > 0);
  return floatPrecision.back();
}

uint32_t ParseContext::getDefaultIntPrecisionTop() const {
  assert(intPrecision.size() > 0);
  return intPrecision.back();
}

uint32_t ParseContext::getDefaultFloatPrecision() const {
  if (options.fragmentOverride)
    return EvpqMedium;
  // The fragment override wins over forced variables, and both win over what the shader has
  // declared.
  return options.forceVariables ? uint32_t(EvpqHigh) : currentFloatPrecision();
}

uint32_t ParseContext::getDefaultIntPrecision() const {
  if (options.fragmentOverride)
    return EvpqMedium;
  // The stack counts only once declaresIntPrecision is set. Until then the answer is high, even in
  // a fragment shader of version 310, where the constructor has pushed medium.
  return options.forceVariables || !declaresIntPrecision ? uint32_t(EvpqHigh)
                                                         : getDefaultIntPrecisionTop();
}

uint32_t ParseContext::getDefaultOpaquePrecision(unsigned Type) const {
  // Types without an entry stop at the assertion, so callers may ask only for types that the
  // constructor or a later declaration has entered.
  auto i = opaquePrecisions.find(Type);
  assert(i != opaquePrecisions.end() && "this type has no default precision");
  return i->second;
}

uint32_t ParseContext::getForcedPrecision(unsigned Qualifier, uint32_t Fallback) const {
  // An option of 0 forces nothing and leaves the caller's fallback.
  auto Choose = [&](uint32_t Forced) { return Forced ? Forced : Fallback; };
  switch (Qualifier) {
  case EvqAttribute:
  case EvqVaryingIn:
  case EvqInterfaceBlockIn:
  case EvqLayoutIn:
  case EvqInput:
  case EvqPatchInput:
    return Choose(options.inputPrecision);
  case EvqVaryingOut:
  case EvqFragOut:
  case EvqInterfaceBlockOut:
  case EvqLayoutOut:
  case EvqOutput:
  case EvqFragInout:
  case EvqPatchOutput:
    return Choose(options.outputPrecision);
  case EvqUniform:
  case EvqUniformMember:
  case EvqUniformBuffer:
    return Choose(options.uniformPrecision);
  default:
    // Built-in variables and internal constants share one option; the remaining qualifiers, such
    // as those of locals, follow the option for variables.
    bool IsBuiltIn = findBuiltInVariable(Qualifier) || isInternalConstant(Qualifier);
    return Choose(IsBuiltIn ? options.builtInPrecision : options.variablePrecision);
  }
}

void ParseContext::raisePrecision(ParsedType &Variable) const {
  // The undefined fallback makes an unset option compare unequal to high. Only a forced high
  // changes the variable; a forced lower precision leaves it as declared.
  if (BasicType::isValue(Variable.basicType) &&
      getForcedPrecision(Variable.qualifier, EvpqUndefined) == EvpqHigh)
    Variable.precision = EvpqHigh;
}

} // namespace zcc
