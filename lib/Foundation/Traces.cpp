/*
 * Hands out the message stream if the hidden option is set, else null, so callers test the pointer
 * first.
 */
#include "Foundation/Traces.h"
#include "Foundation/Messages.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> PrintTraces("zgpu-print-traces", cl::Hidden,
                                 cl::desc("Print what analyses find out on their way"));

raw_ostream *zgpu::getTraces() { return PrintTraces ? &messages() : nullptr; }
