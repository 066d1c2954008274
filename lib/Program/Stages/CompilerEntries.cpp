//===- CompilerEntries.cpp - How a request enters the graphics compiler ---===//

#include "Request/CompilerContext.h"
using namespace zcc;
uint32_t CompilerContext::compileShader() {
  assert(false && "compileShader isn't built yet");
  return 0;
}
uint32_t CompilerContext::compileSpirvToModule() {
  assert(false && "compileSpirvToModule isn't built yet");
  return 0;
}
uint32_t CompilerContext::loadShaderBinary() {
  assert(false && "loadShaderBinary isn't built yet");
  return 0;
}
uint32_t CompilerContext::linkProgram() {
  assert(false && "linkProgram isn't built yet");
  return 0;
}
uint32_t CompilerContext::loadProgramBinary() {
  assert(false && "loadProgramBinary isn't built yet");
  return 0;
}
uint32_t CompilerContext::loadProgramLibrary() {
  assert(false && "loadProgramLibrary isn't built yet");
  return 0;
}
uint32_t CompilerContext::linkProgramLibraries() {
  assert(false && "linkProgramLibraries isn't built yet");
  return 0;
}
