//===- FrontEndState.cpp - What GLSL compiles of a thread have in common --===//

#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Foundation/Context.h"

using namespace llvm;

namespace zcc {

constexpr ExtensionRow ExtensionTable[NumGlslExtensions] = {
#define EXTENSION(Index, Name, Implied, Aliases, Stages, Versions)                                 \
  {uint64_t(1) << Index, Implied, Aliases, Stages, #Name, Versions},
#include "Frontend/GLSL/Semantics/ExtensionTable.def"
#undef EXTENSION
};

constexpr uint64_t EsThreeTwoCoreSet =
    ExtensionTable[GL_ANDROID_extension_pack_es31a_ext].impliedBits;

uint32_t getVersionClass(int32_t Version) {
  switch (Version) {
  case 100:
    return 1;
  case 300:
    return 2;
  case 310:
    return 4;
  case 320:
    return 8;
  default:
    return 0;
  }
}

FrontEndState &getFrontEndState() {
  return zgpu::getOrCreateExtension<FrontEndState>(zgpu::getGlobalContext(),
                                                   zgpu::ContextObject::GLSLFrontEnd);
}

int32_t getLeastLimit(ValuedLimit Limit) {
  static constexpr int32_t Least[NumValuedLimits] = {8, 128, 8, 0, 8, 8, 16, 1, 1};
  return Least[Limit];
}

/// The word of the driver's flags that tells whether an extension is there.
static unsigned getFlagWord(unsigned Extension) {
  // The order of the flags is that of the table, but for a few that one flag stands for, and some
  // that have changed places.
  if (Extension <= GL_OES_texture_3D_ext)
    return Extension;
  if (Extension == GL_OES_EGL_image_external_ext)
    return 3;
  if (Extension == GL_EXT_frag_depth_ext)
    return 2;
  if (Extension <= GL_ARB_geometry_shader4_ext)
    return Extension;
  if (Extension == GL_EXT_geometry_shader_ext)
    return 5;
  if (Extension <= GL_EXT_tessellation_shader_ext)
    return 6;
  if (Extension == GL_EXT_shader_implicit_conversions_ext)
    return 26;
  if (Extension > GL_EXT_shader_implicit_conversions_ext &&
      Extension <= GL_EXT_clip_cull_distance_ext)
    return Extension - 3;
  return Extension - 2;
}

bool buildExtensionPredefines(const int32_t *Limits, const uint32_t *Flags) {
  static constexpr unsigned LimitWords[NumValuedLimits] = {0, 1, 2, 3, 4, 19, 6, 7, 8};
  FrontEndState &State = getFrontEndState();
  for (unsigned I = 0; I < NumValuedLimits; ++I) {
    State.limits[I] = getLeastLimit(ValuedLimit(I));
    if (Limits)
      State.limits[I] = std::max(State.limits[I], Limits[LimitWords[I]]);
  }

  for (std::string &Text : State.preambles)
    Text.clear();
  for (unsigned I = 0; I < NumGlslExtensions; ++I) {
    const ExtensionRow &Row = ExtensionTable[I];
    State.extensionSupport[I] = Flags && Flags[getFlagWord(I)];
    if (!State.extensionSupport[I])
      continue;
    // What belongs to version 320 is an extension of that version, too.
    uint32_t Versions = Row.versionMask | (Row.ownBit & EsThreeTwoCoreSet ? 8 : 0);
    for (unsigned Version = 0; Version < 4; ++Version)
      if (Versions >> Version & 1)
        State.preambles[Version].append("#define ").append(Row.name).append(" 1\n");
  }
  for (std::string &Text : State.preambles)
    Text += '\n';
  return true;
}

} // namespace zcc
