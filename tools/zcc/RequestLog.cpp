//===- RequestLog.cpp - The requests that a compile log holds -------------===//
//
//   <ContextOptions>
//   ASICCHIPID=0x51010000,
//   </ContextOptions>
//   <GLShaderLimit name="MaxVaryings:263" value="31"/>
//   <CompilerOptions>
//   OptLevel=2,
//   <specializationElements> ... </specializationElements>
//   </CompilerOptions>
//   <FinalOBJ name=VertexShader HWCodeCRC=0x1234> words of data </FinalOBJ>
//
//===----------------------------------------------------------------------===//

#include "RequestLog.h"
#include "Request/Options/DataText.h"
#include "Request/Options/OptionTable.h"
#include "Request/Options/RequestXml.h"

using namespace llvm;

namespace zgpu {

using namespace zcc;

// The line comes without its line break. When there is none, the line is all that is left and Rest
// becomes empty, which ends the callers' loops.
static StringRef takeLine(StringRef &Rest) {
  const auto [Line, Others] = Rest.split('\n');
  Rest = Others;
  return Line;
}

/// Takes the text up to the next line that says End, and that line.
static StringRef takeUntil(StringRef &Rest, const std::string &End) {
  // The search needs a line break in front of End, so an End at the very start is tested
  // separately. From "a\nb\n</X>\nc" this takes "a\nb" and leaves "c". Without End everything is
  // taken.
  const size_t Length = Rest.startswith(End) ? 0 : Rest.find("\n" + End);
  const StringRef Inside = Rest.take_front(Length);
  Rest = Rest.drop_front(Inside.size());
  Rest.consume_front("\n");
  takeLine(Rest);
  return Inside;
}

/// The options that take a section of the log as their text.
static uint32_t getListTag(StringRef Section) {
  static constexpr std::pair<StringLiteral, uint32_t> Sections[] = {
      {"bindlessData", CompileOption::BGESRef},
      {"auxBindGroupElements", CompileOption::ABGESRef},
      {"tfData", CompileOption::TFDataVaryingsSRef},
      {"fragData", CompileOption::FragDataBindingSRef},
      {"inputAttachments", CompileOption::InputAttachmentSRef},
      {"specializationElements", CompileOption::SpecializationSRef},
      {"reservedLocations", CompileOption::ReservedLocationsSRef},
  };
  for (const auto &[Name, Tag] : Sections)
    if (Name == Section)
      return Tag;
  // No option has the tag 0 here, so callers can use the result as a condition.
  return 0;
}

// "<GLShaderLimit name=..." gives "GLShaderLimit". An end tag gives an empty name, because the
// slash stops it at once, and so does a line without a bracket.
static StringRef getElementName(StringRef Line) {
  return Line.startswith("<")
             ? Line.drop_front().take_until([](char C) { return C == ' ' || C == '>' || C == '/'; })
             : StringRef();
}

// Sorts the lines into lists, arguments and plain options. What goes elsewhere or is left out is
// replaced by empty lines in Options, so that the options behind it keep their line numbers.
static void readOptions(StringRef Text, LoggedRequest &Request) {
  size_t Previous = 0; // the start of a line that may name the program in front of its arguments
  while (!Text.empty()) {
    const StringRef Start = Text, Line = takeLine(Text);
    const StringRef Name = getElementName(Line);
    if (const uint32_t Tag = getListTag(Name)) {
      takeUntil(Text, ("</" + Name + ">").str());
      uint32_t Stage = LoggedRequest::NoStage;
      // Looks at the start tag only, up to its bracket. NoStage stands for a list that names no
      // stage.
      getXmlAttributeUInt(Line.take_until([](char C) { return C == '>'; }), "stage", Stage);
      // Text is the end of Start, so cutting its length off leaves the section with both of its
      // tags: of 100 characters with 60 still to read, the first 40.
      Request.Lists.push_back({Tag, Stage, Start.drop_back(Text.size()).str()});
      Request.Options.append(StringRef(Request.Lists.back().Text).count('\n'), '\n');
    } else if (Line.startswith("-")) {
      // The first argument shows that the line before it was the program's name. That line moves
      // from Options to Arguments: "zcc" followed by "-O2" gives these two arguments and two empty
      // lines.
      if (Request.Arguments.empty()) {
        Request.Arguments.push_back(StringRef(Request.Options).drop_front(Previous).trim().str());
        Request.Options.resize(Previous);
        Request.Options += '\n';
      }
      Request.Arguments.push_back(Line.str());
      Request.Options += '\n';
    } else {
      Previous = Request.Options.size();
      if (!Line.startswith("SetInstrumentation=") && !Line.startswith("AddInstrumentation=") &&
          !Line.startswith("unknown_compiler_input_"))
        Request.Options += Line;
      Request.Options += '\n';
    }
  }
}

// A true result of the parser means that the text isn't a list of numbers; the data is then empty.
// Otherwise three words give 12 bytes, in the byte order of this machine.
static std::string readData(StringRef Text) {
  std::vector<uint32_t> Words;
  if (parseNumberList(Text, Words))
    return "";
  return {reinterpret_cast<const char *>(Words.data()), 4 * Words.size()};
}

// Requests share the context that was current when they were read, so a limit that is logged later
// also reaches the earlier ones. There is a context from the start, for logs that don't begin with
// the creation of one.
std::vector<LoggedRequest> readRequestLog(StringRef Log) {
  const StringRef All = Log;
  size_t LineNumber = 1, Counted = 0;
  std::vector<LoggedRequest> Requests;
  auto Context = std::make_shared<LoggedContext>();
  bool IsDestroyed = false;
  while (!Log.empty()) {
    const StringRef Line = takeLine(Log), Name = getElementName(Line);
    if (Name == "CreateContext") {
      Context = std::make_shared<LoggedContext>();
      IsDestroyed = false;
    } else if (Name == "DestroyContext") {
      IsDestroyed = true;
    } else if (Name == "ContextOptions") {
      StringRef Options = takeUntil(Log, "</ContextOptions>");
      while (!Options.empty()) {
        const StringRef Option = takeLine(Options);
        // The layouts span several lines that would otherwise be taken for options.
        if (getElementName(Option) == "InputStructureLayouts")
          takeUntil(Options, "</InputStructureLayouts>");
        else if (!IsDestroyed && !Option.startswith("SetInstrumentation=") &&
                 !Option.startswith("AddInstrumentation=") &&
                 !Option.startswith("unknown_context_input_"))
          Context->Options += (Option + "\n").str();
      }
    } else if (Name == "GLShaderLimit") {
      if (uint32_t Id; getXmlAttributeUInt(Line, "name", Id))
        Context->Limits[Id] = getXmlAttribute(Line, "value").str();
    } else if (Name == "CompilerOptions") {
      const size_t Place = All.size() - Log.size();
      LineNumber += All.slice(Counted, Place).count('\n');
      Counted = Place;
      Requests.push_back({Context, LineNumber, {}, {}, {}, {}});
      readOptions(takeUntil(Log, "</CompilerOptions>"), Requests.back());
    } else if (Name == "FinalOBJ" || Name == "GLIRResult" || Name == "ProgramBinaryResult") {
      // The data is taken even when no request precedes it, so that its lines aren't read as
      // something else.
      const std::string Data = readData(takeUntil(Log, ("</" + Name + ">").str()));
      // Attributes may stand without quotes, and the bracket would then belong to the last value.
      // A result without a name is stored under that of its element, as GLIRResult, which
      // findShader looks for.
      const StringRef Stage = getXmlAttribute(Line.rtrim('>'), "name");
      if (!Requests.empty())
        Requests.back().Results[(Stage.empty() ? Name : Stage).str()] = Data;
    }
  }
  return Requests;
}

//===----------------------------------------------------------------------===//
// One request
//===----------------------------------------------------------------------===//

static constexpr char StageListStart[] = "<CompilerStageOptionList stage=";

// False for all lines that don't begin the list of a stage, so callers can go on to read them as
// options.
static bool readStage(StringRef Line, uint32_t &Stage) {
  return Line.startswith(StageListStart) && getXmlAttributeUInt(Line.rtrim('>'), "stage", Stage);
}

// Walks through the lines and keeps track of the stage whose list they are in; NoStage finds those
// outside of such lists. The first match counts. Requiring "=" right behind the name keeps
// "OptLevel" from matching a longer name. The result is a view into Options, with a comma at its
// end if the line has one, and is empty when nothing is found.
StringRef LoggedRequest::findValue(StringRef Option, uint32_t Stage) const {
  uint32_t Current = NoStage;
  for (StringRef Rest = Options; !Rest.empty();) {
    StringRef Line = takeLine(Rest);
    if (Line == "</CompilerStageOptionList>")
      Current = NoStage;
    else if (!readStage(Line, Current) && Current == Stage && Line.consume_front(Option) &&
             Line.consume_front("="))
      return Line;
  }
  return {};
}

// Takes the first number and allows text behind it, such as the comma in "2,". An option that
// isn't there counts as 0.
uint32_t LoggedRequest::getNumber(StringRef Option, uint32_t Stage) const {
  uint32_t Value = 0;
  parseNumberList(findValue(Option, Stage), Value, /*AllowMore=*/true);
  return Value;
}

// The first number is a length in bytes, the others are words. "5,0x11223344,0x55667788" gives 8
// bytes, of which 5 stay. A length beyond the words adds nothing.
std::string LoggedRequest::getData(StringRef Option, uint32_t Stage) const {
  const auto [Size, Words] = findValue(Option, Stage).split(',');
  uint32_t Length = 0;
  parseNumberList(Size, Length);
  std::string Data = readData(Words);
  Data.resize(std::min<size_t>(Data.size(), Length));
  return Data;
}

std::string LoggedRequest::getText(StringRef Option) const {
  return findValue(Option, NoStage).str();
}

std::vector<uint32_t> LoggedRequest::getStages() const {
  std::vector<uint32_t> Stages;
  for (StringRef Rest = Options; !Rest.empty();)
    if (uint32_t Stage; readStage(takeLine(Rest), Stage))
      Stages.push_back(Stage);
  return Stages;
}

//===----------------------------------------------------------------------===//
// Programs
//===----------------------------------------------------------------------===//

static constexpr uint32_t Fragment = 4, MeshFragment = 8;

// A shader may be logged under either of two fragment stages. A caller that asks for MeshFragment
// gets no such replacement. Null also comes back for a stage whose request wasn't found.
const LoggedRequest *LoggedProgram::findShader(uint32_t Stage) const {
  auto Found = Shaders.find(Stage);
  if (Found == Shaders.end() && Stage == Fragment)
    Found = Shaders.find(MeshFragment);
  return Found == Shaders.end() ? nullptr : Found->second;
}

/// The request whose result is this container; a log without results has the last one of a stage.
static const LoggedRequest *findShader(ArrayRef<LoggedRequest> Requests, uint32_t Stage,
                                       StringRef Container) {
  // Goes from the newest request to the oldest, so Last is the newest one that fits the stage and
  // is used when no result matches.
  const LoggedRequest *Last = nullptr;
  for (const LoggedRequest &Request : reverse(Requests)) {
    const uint32_t Own = Request.getNumber("GLShaderStage");
    if (Request.getNumber("ClientID") != RequestKind::ZGLCCompile ||
        (Own != Stage && !(Own == Fragment && Stage == MeshFragment)))
      continue;
    const auto Result = Request.Results.find("GLIRResult");
    // A result is written in whole words.
    if (Result != Request.Results.end() && StringRef(Result->second).startswith(Container))
      return &Request;
    if (!Last)
      Last = &Request;
  }
  return Last;
}

// The programs point into Requests, which must neither move nor end before them.
std::vector<LoggedProgram> findPrograms(ArrayRef<LoggedRequest> Requests) {
  std::vector<LoggedProgram> Programs;
  for (const LoggedRequest &Link : Requests) {
    if (Link.getNumber("ClientID") != RequestKind::ZGLCLink || Link.getStages().empty())
      continue;
    Programs.push_back({&Link, {}});
    // Only requests in front of the link can have made its shaders: for a link at index 3 these
    // are 0 to 2.
    for (uint32_t Stage : Link.getStages())
      Programs.back().Shaders[Stage] = findShader(Requests.take_front(&Link - Requests.data()),
                                                  Stage, Link.getData("GLIRShader", Stage));
  }
  return Programs;
}

// Shaders are compared by address, so Programs must come from findPrograms with the same array;
// with a copy of the requests every shader would seem to be alone.
std::vector<const LoggedRequest *> findLoneShaders(ArrayRef<LoggedRequest> Requests,
                                                   ArrayRef<LoggedProgram> Programs) {
  std::vector<const LoggedRequest *> Lone;
  for (const LoggedRequest &Request : Requests)
    if (Request.getNumber("ClientID") == RequestKind::ZGLCCompile &&
        none_of(Programs, [&](const LoggedProgram &Program) {
          return any_of(Program.Shaders,
                        [&](const auto &Shader) { return Shader.second == &Request; });
        }))
      Lone.push_back(&Request);
  return Lone;
}

} // namespace zgpu
