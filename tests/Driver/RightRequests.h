// A program of two shaders, and the requests that make it.

#pragma once

#include "Client.h"
#include "gtest/gtest.h"

namespace right {

using namespace zcc;

// Builds the requests for one small program and runs them. makeFiles takes the whole path: a
// request for each shader, their containers copied into strings, a link request over these
// strings, and the program copied out. A Request holds the records that its entries point to, so
// it must stay in place until compile has returned. makeLoadRequest hands a finished program back
// instead of the shaders.
inline constexpr char VertexText[] = "#version 320 es\nin vec4 a; out vec2 b; uniform mat4 m;\n"
                                     "void main() { gl_Position = m * a; b = a.xy; }\n";
inline constexpr char FragmentText[] =
    "#version 320 es\nprecision mediump float; in vec2 b; out vec4 c;\n"
    "uniform sampler2D s; void main() {\n"
    "c = texture(s, b + interpolateAtOffset(b, vec2(0.25))); }\n";

/// A request and the records behind its pointers.
struct Request {
  std::vector<Entry> Entries;
  SizedBuffer Buffers[2] = {};
  Entry Stages[2] = {};
  TagList StageLists[2] = {};
  Output Binary = {};
  const void *Answer = nullptr;
  // The constructor's OutputMetadata entry already points here, so the makers can fill it in later
  // without touching Entries.
  MetadataRequest Wanted = {};

  Request(RequestKind Kind, Api Language, std::initializer_list<Entry> More) {
    Entries = {number(ClientID, Kind), number(ASICCHIPID, QuailChip), number(GLAPIType, Language),
               number(OptLevel, 1), pointer(OutputMetadata, &Wanted)};
    Entries.insert(Entries.end(), More);
  }
  // A copy's entries would still point into the original; the makers therefore return a
  // unique_ptr.
  Request(const Request &) = delete;
  TagList get() const { return {Entries.data(), uint32_t(Entries.size()), 0}; }
};

/// What a driver keeps: a container for each shader, and the program.
struct Files {
  std::string Shaders[2], Program;
};

inline std::unique_ptr<Request> makeShaderRequest(bool IsFragment) {
  auto R = std::make_unique<Request>(CompileShader, OpenGLES, std::initializer_list<Entry>{});
  const uint32_t Type = IsFragment ? Fragment : Vertex;
  // Less one, because sizeof counts the terminating zero.
  R->Buffers[0] = IsFragment ? SizedBuffer{FragmentText, sizeof FragmentText - 1}
                             : SizedBuffer{VertexText, sizeof VertexText - 1};
  R->Wanted = {IRShaderTree, &R->Answer};
  R->Entries.insert(R->Entries.end(), {number(GLShaderType, Type), number(GLShaderStage, Type),
                                       pointer(GLSLShader, &R->Buffers[0])});
  return R;
}

// The request keeps the addresses of the strings' bytes, so Shaders must outlive it unchanged.
// Shaders[0] must be the vertex shader, since the index picks the type.
inline std::unique_ptr<Request> makeLinkRequest(const std::string (&Shaders)[2]) {
  auto R = std::make_unique<Request>(LinkProgram, OpenGLES, std::initializer_list<Entry>{});
  constexpr uint32_t Types[] = {Vertex, Fragment};
  R->Entries.push_back(number(CompilePipeline, 1));
  for (int I = 0; I != 2; ++I) {
    R->Buffers[I] = {Shaders[I].data(), Shaders[I].size()};
    R->Stages[I] = pointer(GLIRShader, &R->Buffers[I]);
    R->StageLists[I] = {&R->Stages[I], 1, Types[I]};
    R->Entries.push_back(pointer(CompilerStageOptionList, &R->StageLists[I]));
  }
  R->Wanted = {ProgramTree, &R->Answer};
  R->Entries.push_back(pointer(ProgramBinaryResult, &R->Binary));
  return R;
}

inline std::unique_ptr<Request> makeLoadRequest(const std::string &Program) {
  auto R = std::make_unique<Request>(LinkProgram, OpenGLES, std::initializer_list<Entry>{});
  R->Buffers[0] = {Program.data(), Program.size()};
  R->Wanted = {ProgramTree, &R->Answer};
  R->Entries.insert(R->Entries.end(),
                    {number(CompilePipeline, 1), pointer(ProgramBinary, &R->Buffers[0])});
  return R;
}

/// Both shaders and their program, from their texts.
inline Files makeFiles(Client &Driver) {
  Files Made;
  for (int I = 0; I != 2; ++I) {
    // 0 asks for the vertex and 1 for the fragment shader, the order that makeLinkRequest expects.
    auto R = makeShaderRequest(I);
    EXPECT_TRUE(Driver.compile(R->get())) << Driver.LastLog << Driver.Messages;
    if (auto *Shader = static_cast<const IRShader *>(R->Answer))
      Made.Shaders[I].assign(static_cast<const char *>(Shader->container), Shader->containerSize);
  }
  auto R = makeLinkRequest(Made.Shaders);
  EXPECT_TRUE(Driver.compile(R->get())) << Driver.LastLog << Driver.Messages;
  if (R->Binary.address)
    Made.Program.assign(static_cast<const char *>(R->Binary.address), R->Binary.size);
  // Comes last, after the containers have been linked and the program has been copied into Made.
  Driver.releaseAll();
  return Made;
}

} // namespace right
