/*
 * Reads shaders from files, has a ShaderDriver compile and link them, and prints or writes the
 * result. A text's stage follows from the ending of its name, a SPIR-V module's from its entry
 * point. readShaders fills ShaderSource records, and buildProgram compiles them all and links only
 * if each one succeeded; finishProgram then picks the output. The compiler's log is taken apart
 * line by line, and printLog adds hints, for which it may compile a shader again with one line
 * broken into pieces. makeProgram runs the whole path for a job, with the recorded steps and the
 * log.
 */
#include "Programs.h"
#include "Findings.h"
#include "Results.h"
#include "ShaderDriver.h"
#include "Sources.h"
#include "SpirvInstructions.h"
#include "Steps.h"
#include "Variables.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/Regex.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Stages
//===----------------------------------------------------------------------===//

static uint32_t getStageOfExtension(StringRef File) {
  // Only the last extension counts, so `a.frag.spv` has `.spv` here, which is no stage.
  return StringSwitch<uint32_t>(sys::path::extension(File))
      .Case(".vert", ShaderStage::Vertex)
      .Case(".tesc", ShaderStage::TessControl)
      .Case(".tese", ShaderStage::TessEvaluation)
      .Case(".geom", ShaderStage::Geometry)
      .Case(".frag", ShaderStage::Fragment)
      .Case(".comp", ShaderStage::Compute)
      .Default(ShaderStage::None);
}

bool isShaderFile(StringRef File) {
  return File.endswith(".spv") || getStageOfExtension(File) != ShaderStage::None;
}

// Stage is an index into the table, so the order of the names must follow the numbers of
// ShaderStage. A caller needs a real stage, since ShaderStage::None has no name here.
static StringRef getStageName(uint32_t Stage) {
  static constexpr StringLiteral Names[] = {"vertex",
                                            "tessellation control",
                                            "tessellation evaluation",
                                            "geometry",
                                            "fragment",
                                            "compute",
                                            "amplification",
                                            "mesh"};
  return Names[Stage];
}

// SPIR-V numbers its execution models from vertex, 0, to compute, 5, as ShaderStage does, so these
// pass unchanged. Task and mesh shaders have a pair of numbers in each of two extensions, with
// mesh one above task: 5365 gives Mesh. Kernels, 6, and the ray stages give None.
static uint32_t getStageOfModel(uint32_t Model) {
  constexpr uint32_t TaskModel = 5364, TaskModelNV = 5267;
  if (Model == TaskModel || Model == TaskModelNV)
    return ShaderStage::Amplification;
  if (Model == TaskModel + 1 || Model == TaskModelNV + 1)
    return ShaderStage::Mesh;
  return Model <= ShaderStage::Compute ? Model : ShaderStage::None;
}

std::vector<SpirvEntryPoint> getEntryPoints(StringRef Module) {
  constexpr uint32_t OpEntryPoint = 15;
  std::vector<SpirvEntryPoint> Found;
  for (ArrayRef<uint32_t> Instruction : SpirvInstructions(Module)) {
    if (getSpirvOpcode(Instruction) != OpEntryPoint || Instruction.size() < 4)
      continue;
    // The ids of the interface follow the name in the same instruction, so this view spans them
    // too, and the first zero byte ends the name. `main` fills word 3, and word 4 begins with its
    // zero.
    const ArrayRef<uint32_t> Letters = Instruction.drop_front(3);
    const StringRef Name(reinterpret_cast<const char *>(Letters.data()),
                         Letters.size() * sizeof(uint32_t));
    Found.push_back({Name.take_front(Name.find('\0')).str(), Instruction[1]});
  }
  return Found;
}

/// The first one of this name, or of any. Stages may share a name, and then the file's name
/// decides: `a.frag.spv`. Null when there is none that can stand in a program.
static const SpirvEntryPoint *findEntryPoint(ArrayRef<SpirvEntryPoint> Entries, StringRef File,
                                             StringRef Name) {
  // For `a.frag.spv` the stem is `a.frag`, which gives Fragment. For `a.spv` it is None, which no
  // usable entry has, so the first usable one stays.
  const uint32_t Wanted = getStageOfExtension(sys::path::stem(File));
  const SpirvEntryPoint *Found = nullptr;
  for (const SpirvEntryPoint &Entry : Entries) {
    const uint32_t Stage = getStageOfModel(Entry.Model);
    // A later entry replaces the found one only if it has the wanted stage and the found one
    // doesn't. With a vertex and then a fragment shader both named `main`, `a.frag.spv` gets the
    // second and `a.vert.spv` the first.
    if (Stage != ShaderStage::None && (Name.empty() || Entry.Name == Name) &&
        (!Found || (Stage == Wanted && getStageOfModel(Found->Model) != Wanted)))
      Found = &Entry;
  }
  return Found;
}

// Prints nothing itself: a module that can't be read or has no fitting entry point gives None. The
// choice goes through findEntryPoint as in readSpirv, so both agree on the stage of a module.
uint32_t getShaderStage(const std::string &File, StringRef EntryPoint) {
  if (!StringRef(File).endswith(".spv"))
    return getStageOfExtension(File);
  ErrorOr<std::unique_ptr<MemoryBuffer>> Buffer = MemoryBuffer::getFile(File);
  if (!Buffer)
    return ShaderStage::None;
  const std::vector<SpirvEntryPoint> Entries = getEntryPoints((*Buffer)->getBuffer());
  const SpirvEntryPoint *Entry = findEntryPoint(Entries, File, EntryPoint);
  return Entry ? getStageOfModel(Entry->Model) : uint32_t(ShaderStage::None);
}

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

static bool readSpirv(ShaderSource &Shader, StringRef EntryPoint) {
  constexpr uint32_t Magic = 0x07230203;
  const StringRef Module = Shader.Buffer->getBuffer();
  // A header has five words, 20 bytes, and a module is made of whole words. The size is tested
  // first because the magic number is read from the first four bytes. It is read as little endian,
  // so a module in the other byte order is refused.
  if (Module.size() < 20 || Module.size() % 4 ||
      support::endian::read32le(Module.data()) != Magic) {
    printError(Shader.File, 0, "this is no SPIR-V module");
    return false;
  }
  Shader.IsSpirv = true;
  const std::vector<SpirvEntryPoint> Entries = getEntryPoints(Module);
  if (const SpirvEntryPoint *Entry = findEntryPoint(Entries, Shader.File, EntryPoint)) {
    Shader.EntryPoint = Entry->Name;
    Shader.Stage = getStageOfModel(Entry->Model);
    return true;
  }
  // Names stays empty when the module has no entry points, which picks the first message. Without
  // a wanted name any usable entry would have been found, so those present must all be for other
  // stages.
  std::string Names;
  for (const SpirvEntryPoint &Entry : Entries)
    Names += (Names.empty() ? "" : ", ") + Entry.Name;
  printError(Shader.File, 0,
             Names.empty()        ? "the module has no entry point"
             : EntryPoint.empty() ? "its entry point is for a stage that can't stand in a program"
                                  : "there is no entry point " + EntryPoint + "; it has " + Names);
  return false;
}

static bool readShader(ShaderSource &Shader, StringRef EntryPoint) {
  Shader.Buffer = readFile(Shader.File);
  if (!Shader.Buffer)
    return false;
  if (StringRef(Shader.File).endswith(".spv"))
    return readSpirv(Shader, EntryPoint);
  // These bytes are SPIR-V's magic number in little endian, so a module with another ending is
  // caught before it is compiled as text.
  if (Shader.Buffer->getBuffer().startswith("\x03\x02\x23\x07")) {
    printError(Shader.File, 0, "this is SPIR-V; its name must end in .spv");
    return false;
  }
  if (Shader.Buffer->getBuffer().startswith("\xEF\xBB\xBF")) {
    printError(Shader.File, 0,
               "it begins with a byte order mark, which no shader may have; save it without one");
    return false;
  }
  Shader.Stage = getStageOfExtension(Shader.File);
  return true;
}

//===----------------------------------------------------------------------===//
// What the compiler says
//===----------------------------------------------------------------------===//

/// Where the bracket begins that ends with the last character of Text; 0 for none.
static size_t findLastBracket(StringRef Text) {
  // Walks back from the end until the bracket that closes the text is matched. `if (a(b))` reaches
  // depth 2 and returns to 0 at place 3. A text that is empty, ends otherwise or has no match
  // gives 0, and then take_front() of the result is empty.
  size_t At = Text.size();
  for (unsigned Depth = 0; At--;) {
    Depth += Text[At] == ')';
    Depth -= Depth && Text[At] == '(';
    if (!Depth)
      return Text.back() == ')' ? At : 0;
  }
  return 0;
}

/// What may be missing at the end of a line that a syntax error follows; empty for nothing.
static StringRef getMissingEnd(StringRef Code) {
  // Code must not be empty. A line that ends in an operator, a comma, a brace or a semicolon goes
  // on or is complete; one that ends in a word, a number or a closing bracket may lack something.
  if (!isAlnum(Code.back()) && !StringRef(")].").contains(Code.back()))
    return "";
  if (Code.count('(') > Code.count(')'))
    return "')'";
  // Head is what stands in front of the last bracket: `for` of `for (;;)`, `void main` of `void
  // main()`. It is empty for a line that doesn't end in a bracket, and then no pattern for Head
  // matches.
  const StringRef Head = Code.take_front(findLastBracket(Code)).rtrim();
  if (Regex("^(} *)?(else +)?(if|for|while|switch)$").match(Head) ||
      Regex("^(} *)?(else|do)$").match(Code))
    return ""; // the statement goes on
  // A type and a name in front of a bracket look like the head of a function. `return f(x)` has
  // that form too and is taken out, while `c = f(x)` has an equals sign and so gets the semicolon.
  const bool IsFunction =
      Regex("^([a-z]+ +)*[A-Za-z0-9_]+ +[A-Za-z0-9_]+$").match(Head) && !Head.startswith("return ");
  return IsFunction ? "'{' or a semicolon" : "semicolon";
}

/// A forgotten semicolon is noticed on the next line. Points to where it may belong: that is the
/// last line in front, or behind an `#endif` one of those that its branches and the line above them
/// end with, since nobody here knows which branches count.
static void suggestSemicolon(const ShaderSource &Shader, unsigned ErrorLine) {
  const StringRef Source = Shader.Buffer->getBuffer();
  SmallVector<StringRef, 0> Lines;
  const size_t Start = findLine(Source, ErrorLine);
  if (Start == Source.size())
    return;
  Source.take_front(Start).split(Lines, '\n');
  Lines.pop_back(); // nothing: the line itself begins there
  // Number counts down with the lines, so a note gets the number of the line it is about. The walk
  // goes upwards, so OpenBlocks counts each #endif that still waits for its #if. IsEnd says that
  // the next line of code ends a branch or is the nearest one above the error.
  unsigned Number = ErrorLine, OpenBlocks = 0;
  bool IsEnd = true;
  for (StringRef Line : reverse(Lines)) {
    const StringRef Code = Line.split("//").first.trim();
    // Behind a #line the compiler's numbers differ from the file's, so ErrorLine would mean
    // another line.
    if (!--Number || Code.startswith("#line"))
      return;
    if (Code.startswith("#")) {
      const StringRef Directive = Code.drop_front().ltrim();
      // An #else or #elif with no #endif below it means that the error is inside a later branch.
      // The branches above it have to be passed as well, up to their #if.
      if (Directive.startswith("endif") || (Directive.startswith("el") && !OpenBlocks))
        ++OpenBlocks;
      else if (Directive.startswith("if") && OpenBlocks)
        --OpenBlocks;
      IsEnd = true;
      continue;
    }
    if (Code.empty() || !IsEnd)
      continue;
    const StringRef Missing = getMissingEnd(Code);
    if (!Missing.empty())
      printShaderFinding(Shader.File, Source, Number, "note",
                         ("'" + Code.substr(Code.find_last_of(" \t") + 1) + "' may lack a " +
                          Missing + " behind it")
                             .str());
    // Ends after one note, or at the first line of code outside the passed branches. With `int a =
    // 1`, `#ifdef X`, `a = 2;` and `#endif` in front of the error, `a = 2;` is complete, so the
    // walk goes on above the #ifdef and points to `int a = 1`.
    if (!Missing.empty() || !OpenBlocks)
      return;
    IsEnd = false;
  }
}

/// Inputs and outputs have other words in version 100 than in all later ones. Is it that?
static bool suggestVersion(const ShaderSource &Shader, unsigned Line, StringRef Message) {
  const StringRef Source = Shader.Buffer->getBuffer();
  // Expects the quoted word at the start, as in `'varying' : syntax error`: the first quote is
  // dropped and the next one ends the word.
  const StringRef Word = Message.drop_front().split('\'').first;
  const char *Hint = nullptr;
  if (Word == "varying" || Word == "attribute")
    Hint = " is a word of version 100; later versions say in and out";
  else if ((Word == "in" || Word == "out" || Word == "layout") && !Source.contains("#version 3"))
    Hint = " needs a first line that says #version 300 es or later";
  if (Hint)
    printShaderFinding(Shader.File, Source, Line, "note", ("'" + Word + "'" + Hint).str());
  return Hint;
}

enum ShaderLimit : int32_t {
// Each entry of the list becomes a constant with its default value, so the limits in Remedies need
// no copy of these numbers.
#define SHADER_LIMIT(Name, QueryId, Default, ...) Name = Default,
#include "zcc/ShaderLimits.def"
};

/// What to write instead, for complaints that only say what isn't allowed.
static constexpr struct {
  // It is searched for anywhere in the message unless ^ ties it to the start. The compiler's own
  // spelling has to be kept, or the remedy no longer appears.
  StringLiteral Complaint; ///< a regular expression
  StringLiteral Remedy;
  int32_t Limit = 0; ///< ends the sentence
} Remedies[] = {
    {"invalid OpenGL ES version",
     "#version is 100, 300 es, 310 es or 320 es; the other numbers are for desktop GL"},
    {"'gl_FragColor' : undeclared", "since version 300 es a shader declares it: out vec4 colour;"},
    {"'gl_FragData' : undeclared",
     "since version 300 es a shader declares them: layout(location = 0) out vec4 colour;"},
    {"in pack/unpack shaders only", "integers have this operator since #version 300 es"},
    {"unsupported format on read/write image",
     "r32f, r32i and r32ui can be both read and written; others are readonly or writeonly"},
    {"specify fixed local group size", "its size is missing, like layout(local_size_x = 64) in;"},
    {"work group size exceed", "its sizes multiplied are at most",
     MAX_COMPUTE_WORK_GROUP_INVOCATIONS},
    {"shared variable exceed", "the bytes of all shared variables are at most",
     MAX_COMPUTE_SHARED_MEMORY_SIZE},
    {"'atomic[A-Z][A-Za-z]*' : no matching",
     "atomics take an int or uint of a buffer or a shared variable, and a value of its type"},
    {"cannot convert from 'uint' to 'int'", "a conversion has the name of its type, like int(x)"},
    {"'half' : Reserved", "mediump float is the type whose numbers have 16 bits"},
    {"extension 'GL_KHR_shader_subgroup", "invocations ask their subgroup in SPIR-V only"},
    {"'(float|half|int|uint|bool)[2-4]' : (undeclared|no matching)",
     "vectors are vec4, ivec4, uvec4 and bvec4"},
    {"Invalid Index on TCS", "an invocation writes its own element: name[gl_InvocationID]"},
    {"gl_(Clip|Cull)Distance was used but extension is not enable!",
     "it needs a line behind #version: #extension GL_EXT_clip_cull_distance : require"},
    {"'gl_(Vertex|Instance)Index' : undeclared",
     "these are gl_VertexID and gl_InstanceID; the others are for Vulkan"},
    {"'EmitStreamVertex' : no matching", "there is one stream of vertices, for EmitVertex()"},
    {"input primtive type", "it is missing, like layout(triangles) in;"},
    {"output primtive type", "it is missing, like layout(triangle_strip) out;"},
    {"maximum output vertex", "it is missing, like layout(max_vertices = 3) out;"},
    {"didn't specifiy primitive type", "it is missing, like layout(triangles) in;"},
    {"invalid out vertices number", "a shader says how many it makes: layout(vertices = 3) out;"},
    {"^Sampler [^ ]* location .* exceeds max allowed", "the textures of a stage are at most",
     MAX_FRAGMENT_TEXTURE_IMAGE_UNITS},
    {"^Sampler combined samplers .* exceeds max allowed", "all stages together have at most",
     MAX_COMBINED_TEXTURE_IMAGE_UNITS},
    {"^Image .* exceeds max allowed", "the images of a stage are at most",
     MAX_FRAGMENT_IMAGE_UNITS},
    {"^UniformBlock .* exceeds max allowed", "the uniform blocks of a stage are at most",
     MAX_UNIFORM_BLOCKS},
    {"Premature end of line", "a shader has no texts, so there is nothing for a \" to begin"},
};

/// Samplers and images have their own lines, all else that lacks a precision is made of floats.
static void suggestPrecision(const ShaderSource &Shader, unsigned Line) {
  const StringRef Source = Shader.Buffer->getBuffer();
  const StringRef Declaration = Source.substr(findLine(Source, Line)).split('\n').first;
  SmallVector<StringRef, 2> Type;
  // The first match is the whole type, so `uniform isampler3D t;` makes the note name
  // `isampler3D`.
  const bool IsOpaque = Regex("[iu]?(sampler|image)[1-3BC][A-Za-z0-9]+").match(Declaration, &Type);
  printShaderFinding(
      Shader.File, "", 0, "note",
      IsOpaque
          ? ("a line like precision highp " + Type[0] + "; defines it for all of this type").str()
          : "a line like precision highp float; defines it for all floats and their vectors");
}

static void suggestRemedy(const ShaderSource &Shader, unsigned Line, StringRef Message) {
  if (Message.contains("a default precision should be defined"))
    suggestPrecision(Shader, Line);
  // The search doesn't stop at a match, so one message can get several remedies.
  for (const auto &[Complaint, Remedy, Limit] : Remedies)
    if (Regex(Complaint).match(Message))
      printShaderFinding(Shader.File, "", 0, "note",
                         Remedy.str() + (Limit ? " " + std::to_string(Limit) : ""));
}

namespace {

/// The compiler writes `ERROR: 0:7: text`, where 7 is the line; without a number the message is for
/// the whole file.
struct LogLine {
  // Text is a view into the log, so a LogLine must not outlive the RequestResult that it was read
  // from.
  StringRef Severity = "error", Text;
  unsigned Number = 0;

  explicit LogLine(StringRef Line);
};

} // namespace

LogLine::LogLine(StringRef Line) {
  if (Line.consume_front_insensitive("warning: "))
    Severity = "warning";
  else if (Line.consume_front("NOTE: "))
    Severity = "note";
  else if (Line.consume_front("INTERNAL ERROR: "))
    Severity = isMistakeInShader(Line) ? "error" : "error: a check in the compiler has failed";
  else
    Line.consume_front_insensitive("error: ");

  // consumeInteger() returns true on failure. `0:7: text` loses `0`, `:`, `7` and `: ` in turn,
  // which leaves `text` and Number 7; `0:? : text` leaves Number at 0.
  unsigned String;
  Text = Line;
  if (!Text.consumeInteger(10, String) && Text.consume_front(":") &&
      (!Text.consumeInteger(10, Number) || Text.consume_front("? ")) && Text.consume_front(": "))
    return;
  // The pattern may break off after a part was consumed, as with `0:7 text`, so both are set back
  // and the whole line becomes the message.
  Number = 0;
  Text = Line;
}

/// The numbers of errors that end a log say nothing new.
static bool isSummary(StringRef Line) {
  return Line.contains("compilation errors") || Line.contains("compilation terminated");
}

static SmallVector<LogLine, 8> readLog(const RequestResult &Result) {
  SmallVector<StringRef, 8> Lines;
  StringRef(Result.Log).split(Lines, '\n', -1, /*KeepEmpty=*/false);
  // countWordsInFront compares two logs by the index of a message, so both must lose their empty
  // lines and summaries in the same way.
  erase_if(Lines, isSummary);
  return {Lines.begin(), Lines.end()};
}

/// A complaint about a call is at its last bracket. Returns where the called name ends, or else
/// Place.
static size_t findEndOfCalledName(StringRef Call, size_t Place, StringRef Name) {
  // For `foo(a, b)` Before is `foo` and the result is 2, the place of its last letter. The caller
  // counts words whose end is at or before the result, so the called name, whose end is 3, doesn't
  // count as in front of itself.
  const StringRef Before = Call.take_front(findLastBracket(Call)).rtrim();
  return !Before.empty() && Before.endswith(Name) ? Before.size() - 1 : Place;
}

/// How many of the words that a message quotes stand in its line in front of the one that it means.
/// The compiler says no more than the line. So each word gets a line of its own, and it is asked
/// again: Driver is the one that has compiled the shader.
static unsigned countWordsInFront(const ShaderDriver &Driver, const ShaderSource &Shader,
                                  const LogLine &Message, size_t Index) {
  const StringRef Source = Shader.Buffer->getBuffer();
  const size_t Start = findLine(Source, Message.Number);
  const StringRef Line = Source.substr(Start).split('\n').first.split("//").first;
  const StringRef Word = getQuotedWord(Message.Text);
  const std::vector<size_t> Words = findWords(Line, Word);
  // A single word needs no question, and a directive can't be divided, since it ends with its
  // line.
  if (Words.size() < 2 || Line.ltrim().startswith("#"))
    return 0;
  std::string Parted = Source.take_front(Start).str();
  SmallVector<size_t, 32> Parts = {0};
  // Breaks the line behind blanks, brackets, commas and semicolons, so that operators like += stay
  // whole. Parts keeps where each piece began: `a = f(x, x);` has pieces at 0, 2, 4, 6, 9 and 11.
  for (size_t I = 0; I != Line.size(); ++I) {
    if (I && !isSpace(Line[I]) && StringRef(" \t(),;{}[]").contains(Line[I - 1])) {
      Parts.push_back(I);
      Parted += '\n';
    }
    Parted += Line[I];
  }
  // Line was cut in front of its comment, so this puts the comment back together with the rest of
  // the file.
  Parted += Source.substr(Start + Line.size());

  const ShaderSource Copy = {Shader.File, Shader.Stage, false, "",
                             MemoryBuffer::getMemBufferCopy(Parted)};
  CompiledShader Unused;
  const RequestResult Result = Driver.makeTwin()->compile(Copy, Unused);
  const SmallVector<LogLine, 8> Answer = readLog(Result);
  // The answer counts only if the same message stands at the same index, since the broken line may
  // change what the compiler says. The subtraction is unsigned, so a number above the line in
  // question wraps round and is refused as too large.
  if (Index >= Answer.size() || Answer[Index].Text != Message.Text ||
      Answer[Index].Number - Message.Number >= Parts.size())
    return 0;
  // The place can be that of the whole expression, which begins in front of the word.
  const size_t Part = Answer[Index].Number - Message.Number, Place = Parts[Part];
  // If the compiler means the second x of `a = f(x, x);`, Part is 4, Place is 9 and End is 11. The
  // words begin at 6 and 9, and only the first ends at or before 9, so one word is in front.
  const size_t End = Part + 1 == Parts.size() ? Line.size() : Parts[Part + 1];
  const size_t EndOfName = findEndOfCalledName(Line.take_front(End).rtrim(), Place, Word);
  const unsigned InFront =
      count_if(Words, [&](size_t At) { return At + Word.size() <= EndOfName; });
  // The result picks one of Words, so it stays below their number even if all of them end in front
  // of the place.
  return std::min<unsigned>(InFront, Words.size() - 1);
}

/// Driver is null when the messages aren't about single words of the shader.
static void printLog(const ShaderSource &Shader, const RequestResult &Result,
                     const ShaderDriver *Driver) {
  // Each question compiles the whole shader again, so messages after the first ten go without one.
  constexpr size_t MostQuestions = 10;
  const SmallVector<LogLine, 8> Lines = readLog(Result);
  for (const auto &Item : enumerate(Lines)) {
    const LogLine &Line = Item.value();
    const bool IsAsked = Driver && Line.Number && !Shader.IsSpirv && Item.index() < MostQuestions;
    printShaderFinding(Shader.File, Shader.IsSpirv ? "" : Shader.Buffer->getBuffer(), Line.Number,
                       Line.Severity, Line.Text.trim(),
                       IsAsked ? countWordsInFront(*Driver, Shader, Line, Item.index()) : 0);
    suggestRemedy(Shader, Line.Number, Line.Text);
    if (Line.Number && Line.Text.contains("syntax error") &&
        !suggestVersion(Shader, Line.Number, Line.Text))
      suggestSemicolon(Shader, Line.Number);
  }
  // A shader without a fault has messages when somebody asks for them, by ShaderDumpFlags for
  // example.
  const StringRef Messages = StringRef(Result.Messages).trim();
  // A failed compilation may leave no usable line in its log; the other messages then serve as the
  // reason.
  if (!Result.IsDone && Lines.empty())
    printError(Shader.File, 0,
               Messages.empty() ? "the compiler has refused the shader without a reason"
                                : Messages);
  else if (Result.IsDone && !Messages.empty())
    errs() << Messages << '\n';
}

//===----------------------------------------------------------------------===//
// Compiling
//===----------------------------------------------------------------------===//

std::string makeOptionText(const CommandLine &Command) {
  // Each option ends with a blank, so that a caller can put another directly behind the text, as
  // makeProgram does.
  std::string Text;
  // What a log says of these two counts, unless the command line says something else.
  if (!Command.ReplayFile.empty() && Command.Chip)
    Text += "ASICCHIPID=" + std::to_string(Command.Chip->getChipId()) + " ";
  if (!Command.ReplayFile.empty() && Command.HasOptLevel)
    Text += "OptLevel=" + std::to_string(Command.OptLevel) + " ";
  for (const DriverOption &Option : Command.DriverOptions)
    Text += Option.Name + "=" + Option.Value + " ";
  return Text;
}

static bool printStages(ArrayRef<ShaderSource> Shaders, const ProgramResult &Program,
                        const VariableQuestion &Variables) {
  for (const ShaderSource &Shader : Shaders) {
    const auto Object = Program.Objects.find(Shader.Stage);
    if (Object == Program.Objects.end())
      continue;
    if (Shaders.size() > 1)
      outs() << "// " << getStageName(Shader.Stage) << " shader " << Shader.File << '\n';
    if (!printProgram(Shader.File, Object->second))
      return false;
    Variables.print(outs(), Shader.Stage);
  }
  return true;
}

bool readShaders(ArrayRef<std::string> Files, StringRef EntryPoint,
                 std::vector<ShaderSource> &Shaders) {
  Shaders.resize(Files.size());
  bool IsDone = true;
  for (size_t I = 0; I != Files.size(); ++I) {
    Shaders[I].File = Files[I];
    // The call is made even after a failure, so a bad file doesn't hide the faults of those behind
    // it.
    IsDone &= readShader(Shaders[I], EntryPoint);
  }
  return IsDone;
}

static bool compileShader(ShaderDriver &Driver, const ShaderSource &Shader,
                          CompiledShader &Compiled) {
  const RequestResult Result = Driver.compile(Shader, Compiled);
  // Printed after a success too, because a shader that compiles can still have warnings.
  printLog(Shader, Result, &Driver);
  return Result.IsDone;
}

bool checkShader(ShaderDriver &Driver, const ShaderSource &Shader) {
  CompiledShader Unused;
  return compileShader(Driver, Shader, Unused);
}

BuiltProgram buildProgram(ShaderDriver &Driver, std::vector<ShaderSource> Sources, bool WantsBinary,
                          ArrayRef<zcc::MetadataRequest> Questions) {
  BuiltProgram Program;
  // The sources move before Stages takes their addresses, and Shaders must keep its size while
  // these pointers are in use. At least one source is needed, since the log of a link is printed
  // under the last file.
  Program.Shaders = std::move(Sources);
  std::vector<CompiledShader> Compiled(Program.Shaders.size());
  std::vector<const ShaderSource *> Stages;
  bool IsDone = true;
  for (const ShaderSource &Shader : Program.Shaders) {
    // Until the push below, Stages.size() is the index of this shader, so the two lines can't
    // change places.
    IsDone &= compileShader(Driver, Shader, Compiled[Stages.size()]);
    Stages.push_back(&Shader);
  }
  if (!IsDone)
    return Program;
  // Only the ProgramResult part is assigned, which leaves Shaders as it is.
  static_cast<ProgramResult &>(Program) = Driver.link(Stages, Compiled, WantsBinary, Questions);
  printLog(Program.Shaders.back(), Program, nullptr);
  return Program;
}

BuiltProgram buildProgram(ShaderDriver &Driver, ArrayRef<std::string> Files, StringRef EntryPoint,
                          bool WantsBinary, ArrayRef<zcc::MetadataRequest> Questions) {
  std::vector<ShaderSource> Shaders;
  if (!readShaders(Files, EntryPoint, Shaders))
    return {};
  return buildProgram(Driver, std::move(Shaders), WantsBinary, Questions);
}

uint32_t getChipId(const CommandLine &Command) {
  // The default chip must be one that findChip() knows, since its result is used at once.
  return (Command.Chip ? Command.Chip : findChip("q100v1"))->getChipId();
}

// The map is empty when a shader can't be read or compiled, because buildProgram then returns
// before it links.
std::map<uint32_t, std::string> makeStageObjects(const Job &Job, const CommandLine &Command) {
  ShaderDriver Driver(getChipId(Command), Command.OptLevel, makeOptionText(Command));
  return buildProgram(Driver, Job.Inputs, Command.EntryPoint, /*WantsBinary=*/false).Objects;
}

bool finishProgram(const Job &Job, const BuiltProgram &Program, const VariableQuestion &Variables) {
  // An unfinished program may have no shaders at all, so this test must stay in front of
  // Shaders.front().
  if (!Program.IsDone)
    return false;
  if (Job.Output.empty())
    return printStages(Program.Shaders, Program, Variables);
  const ShaderSource &First = Program.Shaders.front();
  // Without a linked binary the object of the first shader is written. makeProgram asks for a
  // binary only when there are several inputs and an output file.
  if (!Program.Binary.empty())
    return writeResult(First.File, Program.Binary, Job.Output);
  const auto Object = Program.Objects.find(First.Stage);
  return Object != Program.Objects.end() && writeResult(First.File, Object->second, Job.Output);
}

bool appendLog(const std::string &File, StringRef Log) {
  std::error_code Problem;
  raw_fd_ostream OS(File, Problem, sys::fs::OF_Append);
  if (!Problem) {
    OS << Log;
    // Closing flushes the text, so that a full disk shows up in error(). The error is cleared
    // afterwards because the destructor of raw_fd_ostream ends the process if one is left.
    OS.close();
    Problem = OS.error();
    OS.clear_error();
  }
  if (Problem)
    printError(File, 0, "can't write the log: " + Problem.message());
  return !Problem;
}

bool makeProgram(const Job &Job, const CommandLine &Command) {
  const bool WantsSteps = !Command.StepsFolder.empty();
  // Declared in front of Driver and so destroyed after it, because Driver is handed Steps below.
  StepRecorder Steps(Command.StepsFolder);
  if (WantsSteps && !Steps.open())
    return false;
  ShaderDriver Driver(getChipId(Command), Command.OptLevel,
                      makeOptionText(Command) + (WantsSteps ? StepRecorder::DriverOption : ""),
                      Command.LogFile.empty() ? Recording::None : Recording::Kept);
  Driver.describeAccesses(Command.DescribesAccesses);
  if (WantsSteps)
    Driver.recordSteps(Steps);
  const bool WantsBinary = Job.Inputs.size() > 1 && !Job.Output.empty();
  VariableQuestion Variables;
  const BuiltProgram Program =
      buildProgram(Driver, Job.Inputs, Command.EntryPoint, WantsBinary, Variables.get());
  // The steps are written before anyone looks at whether the program succeeded. If that writing
  // fails, the program is neither printed nor written.
  const bool IsDone =
      (!WantsSteps || Steps.write(Program.Objects)) && finishProgram(Job, Program, Variables);
  // A failed program has to leave its log too. With IsDone in front, && would skip appendLog.
  return (Command.LogFile.empty() || appendLog(Command.LogFile, Driver.getLog())) && IsDone;
}

} // namespace zgpu
