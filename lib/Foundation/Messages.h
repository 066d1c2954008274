//===- Messages.h - Where words go that aren't about the shader -----------===//

#ifndef ZGPU_FOUNDATION_MESSAGES_H
#define ZGPU_FOUNDATION_MESSAGES_H

namespace llvm {
class raw_ostream;
}

namespace zgpu {

/// Lines go to the driver whose request the thread runs; in a program of ours without one, to standard
/// error, which in a driver's process belongs to the application. All threads share the stream.
llvm::raw_ostream &messages();

} // namespace zgpu

#endif
