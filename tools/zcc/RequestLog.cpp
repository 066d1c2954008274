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

static StringRef takeLine(StringRef &Rest) {
  const auto [Line, Others] = Rest.split('\n');
  Rest = Others;
  return Line;
}

/// Takes the text up to the next line that says End, and that line.
static StringRef takeUntil(StringRef &Rest, const std::string &End) {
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
  return 0;
}

static StringRef getElementName(StringRef Line) {
  return Line.startswith("<")
             ? Line.drop_front().take_until([](char C) { return C == ' ' || C == '>' || C == '/'; })
             : StringRef();
}

static void readOptions(StringRef Text, LoggedRequest &Request) {
  StringRef Previous; // a line that may be the name of a program in front of its arguments
  auto keepPrevious = [&] {
    if (!Previous.empty())
      Request.Options += (Previous + "\n").str();
    Previous = {};
  };
  while (!Text.empty()) {
    const StringRef Start = Text, Line = takeLine(Text);
    const StringRef Name = getElementName(Line);
    if (const uint32_t Tag = getListTag(Name)) {
      keepPrevious();
      takeUntil(Text, ("</" + Name + ">").str());
      uint32_t Stage = LoggedRequest::NoStage;
      getXmlAttributeUInt(Line.take_until([](char C) { return C == '>'; }), "stage", Stage);
      Request.Lists.push_back({Tag, Stage, Start.drop_back(Text.size()).str()});
    } else if (Line.startswith("-")) {
      if (Request.Arguments.empty())
        Request.Arguments.push_back(Previous.str());
      Previous = {};
      Request.Arguments.push_back(Line.str());
    } else if (!Line.startswith("SetInstrumentation=") && !Line.startswith("AddInstrumentation=") &&
               !Line.startswith("unknown_compiler_input_")) {
      keepPrevious();
      Previous = Line;
    }
  }
  keepPrevious();
}

static std::string readData(StringRef Text) {
  std::vector<uint32_t> Words;
  if (parseNumberList(Text, Words))
    return "";
  return {reinterpret_cast<const char *>(Words.data()), 4 * Words.size()};
}

std::vector<LoggedRequest> readRequestLog(StringRef Log) {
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
      Requests.push_back({Context, {}, {}, {}, {}});
      readOptions(takeUntil(Log, "</CompilerOptions>"), Requests.back());
    } else if (Name == "FinalOBJ" || Name == "GLIRResult" || Name == "ProgramBinaryResult") {
      const std::string Data = readData(takeUntil(Log, ("</" + Name + ">").str()));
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

/// The value of a line `Option=Value`.
static StringRef findValue(StringRef Text, StringRef Option) {
  while (!Text.empty()) {
    StringRef Line = takeLine(Text);
    if (Line.consume_front(Option) && Line.consume_front("="))
      return Line;
  }
  return {};
}

uint32_t LoggedRequest::getNumber(StringRef Option) const {
  uint32_t Value = 0;
  parseNumberList(findValue(Options, Option), Value, /*AllowMore=*/true);
  return Value;
}

static constexpr char StageListStart[] = "<CompilerStageOptionList stage=";

std::vector<uint32_t> LoggedRequest::getStages() const {
  std::vector<uint32_t> Stages;
  for (StringRef Rest = Options; !Rest.empty();) {
    const StringRef Line = takeLine(Rest);
    if (uint32_t Stage;
        Line.startswith(StageListStart) && getXmlAttributeUInt(Line.rtrim('>'), "stage", Stage))
      Stages.push_back(Stage);
  }
  return Stages;
}

std::string LoggedRequest::getStageData(uint32_t Stage, StringRef Option) const {
  for (StringRef Rest = Options; !Rest.empty();) {
    const StringRef Line = takeLine(Rest);
    if (uint32_t Other; Line.startswith(StageListStart) &&
                        getXmlAttributeUInt(Line.rtrim('>'), "stage", Other) && Other == Stage) {
      const StringRef Value = findValue(takeUntil(Rest, "</CompilerStageOptionList>"), Option);
      return readData(Value.split(',').second); // the size comes first
    }
  }
  return "";
}

} // namespace zgpu
