/*
 * Supplies the tables of features and processors with which LLVM interprets a CPU name and a
 * feature string, and builds the subtarget from them. The constructor passes both tables to the
 * base class, which keeps references to them, so they live in static storage.
 */
#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/MC/MCSchedule.h"

using namespace llvm;

namespace zgpu {

using FeatureWords = std::array<uint64_t, MAX_SUBTARGET_WORDS>;

ArrayRef<SubtargetFeatureKV> getSubtargetFeatures() {
  // The number in each entry is the feature's bit in the processor masks below, so the two must
  // change together. No feature implies another. The entries are sorted by name, with capitals
  // before small letters.
  static constexpr FeatureBitArray None{FeatureWords()};
  static const SubtargetFeatureKV Features[] = {
      {"ClzWorkAround", "Needs Clz Work-Around", 0, None},
      {"GenericAS", "Supports Generic Address Space", 1, None},
      {"Int16Div", "Supports 16-bit int div", 2, None},
      {"RNDRTEMode", "Supports RND RTE Mode", 3, None},
      {"SGPRSupport", "Support sGPRs", 4, None},
      {"SVM", "Supports Shared Virtual Memory", 5, None},
      {"SinglePoolRegFile", "Support single pool register file", 6, None},
      {"SupportInitialTexture", "Supports initial textures", 7, None},
      {"SupportsDX11", "Supports DX11 specific features", 8, None},
      {"SupportsShare4Mode", "Supports Share 4 mode for register uses", 9, None},
      {"TexSrc1InGPR", "Needs src1 of tex instr in GPR", 10, None},
      {"WorkDimReg", "Has dedicated CL work dim reg", 11, None},
  };
  return makeArrayRef(Features);
}

/// LLVM looks names up by binary search, so they are sorted. zgpu and zgpu_64 are there because
/// LLVM warns about a processor that it doesn't find.
ArrayRef<SubtargetSubTypeKV> getProcessors() {
  // 0xBFF sets bits 0 to 9 and bit 11, and leaves out bit 10, TexSrc1InGPR.
  static constexpr FeatureBitArray AllButTexSrc1InGPR{FeatureWords{0xBFF}}, None{FeatureWords()};
  static const SubtargetSubTypeKV Processors[] = {
#define PROCESSOR(Name) {Name, AllButTexSrc1InGPR, None, &MCSchedModel::GetDefaultSchedModel()}
      PROCESSOR("jacana"),      PROCESSOR("jacana_64"),  PROCESSOR("kite"),
      PROCESSOR("kite_64"),     PROCESSOR("loon"),       PROCESSOR("loon_64"),
      PROCESSOR("loonalt"),     PROCESSOR("loonalt_64"), PROCESSOR("loonplus"),
      PROCESSOR("loonplus_64"), PROCESSOR("zgpu"),       PROCESSOR("zgpu_64"),
#undef PROCESSOR
  };
  return makeArrayRef(Processors);
}

// The CPU name is passed twice because LLVM takes a processor to tune for as well. The null
// pointers stand for scheduling tables and itineraries. Lowering takes the register info out of
// InstrInfo, which therefore has to be declared before it.
ZGPUSubtarget::ZGPUSubtarget(const ZGPUTargetMachine &TM)
    : TargetSubtargetInfo(TM.getTargetTriple(), TM.getTargetCPU(), TM.getTargetCPU(),
                          TM.getTargetFeatureString(), getSubtargetFeatures(), getProcessors(),
                          nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
      Lowering(TM, InstrInfo.getRegisterInfo()) {}

} // namespace zgpu
