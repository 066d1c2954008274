//===- Intrinsics.h - The intrinsics of the GPU ---------------------------===//
//
// What the GPU can do and LLVM has no instruction for is a call of a function
// with a known name, "llvm.zgpu.mad.f32". Front ends declare such functions here,
// and everybody else recognises them here:
//
//   Function *Mad = Intrinsic::getDeclaration(M, Intrinsic::zgpu_mad, {FloatTy});
//   switch (getIntrinsicID(&I)) { case Intrinsic::zgpu_mad: ...
//
// Our IDs and LLVM's own live side by side: each function takes both kinds, and
// inside namespace zgpu `Intrinsic::` holds the names of both. LLVM's functions
// of the same name read past the end of their tables when they get one of ours.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_INTRINSICS_H
#define ZGPU_FOUNDATION_INTRINSICS_H

#include "llvm/IR/Function.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Intrinsics.h"

namespace zgpu {
namespace Intrinsic {
using namespace llvm::Intrinsic;

/// Never store one in a file: they change with the catalogue.
enum GpuID : unsigned {
  /// LLVM takes higher numbers than its own for intrinsics of a target. The distance keeps them
  /// apart from what LLVM computes with its last ones.
  before_first_gpu_intrinsic = llvm::Intrinsic::num_intrinsics + 4096,
#define GPU_INTRINSIC(Enumerator, Name, Signature, Kinds, Class, Traits, Cost) Enumerator,
#include "Foundation/Intrinsics.def"
#undef GPU_INTRINSIC
  end_of_gpu_intrinsics
};

/// Families that passes ask for. A call can need a look at its operands as well: the functions of
/// Analysis/GpuPredicates.h do that.
enum Trait : uint8_t {
  Removable = 1,           // goes when nobody uses the result, whatever its attributes say
  Subgroup = 2,            // exchanges values with other fibers of the wave
  Derivative = 4,          // compares with the neighbours in the quad
  Atomic = 8,              // reads and changes memory in one step
  Speculatable = 16,       // may run where the program wouldn't run it
  SpeculatableIfBound = 32, // the same, when the driver has bound all resources
  CheapAsConstant = 64      // costs about as much as the read of its result from a constant register
};

/// Which unit works on a call, and how long. What a unit's time is worth, the chip says.
enum class Price : uint8_t {
  Unknown, // nobody has asked yet
  Free,    // nothing, or nothing that others would wait for
  Alu,
  TwoAlu,
  FourAlu,
  Efu, // elementary functions
  Texture,
  Derivative,
  GlobalLoad,
  GlobalStore,
  LocalLoad,
  LocalStore,
  ByOperands
};

struct GpuIntrinsicInfo {
  const char *Name;      // without the types of an overloaded one
  const char *Signature; // "T0(T1,i32)"
  const char *Kinds;     // a letter for each open type, see Intrinsics.def
  uint8_t AttributeClass;
  uint8_t Traits;
  Intrinsic::Price Price;
};

inline bool isGpuIntrinsic(unsigned ID) {
  return ID > before_first_gpu_intrinsic && ID < end_of_gpu_intrinsics;
}

/// llvm.zgpu.fcombine2 to 64 and icombine2 to 64: scalars that want registers in a row.
inline bool isCombineIntrinsic(unsigned ID) {
  return (ID >= zgpu_fcombine10 && ID <= zgpu_fcombine9) ||
         (ID >= zgpu_icombine10 && ID <= zgpu_icombine9);
}

/// A pointer, and a distance in bytes that is written as one.
inline bool isAddressCalculation(unsigned ID) {
  return ID == zgpu_calc_addr || ID == zgpu_private_addr_calc || ID == zgpu_local_addr_calc;
}

/// llvm.zgpu.fcreate.map2 to 64 and icreate.map2 to 64: a vector, made of its elements.
inline bool isCreateMapIntrinsic(unsigned ID) {
  return (ID >= zgpu_fcreate_map10 && ID <= zgpu_fcreate_map9) ||
         (ID >= zgpu_icreate_map10 && ID <= zgpu_icreate_map9);
}

/// Of an input or a uniform that lies in registers.
inline bool isRegisterRead(unsigned ID) {
  return ID == zgpu_global_fget_reg || ID == zgpu_global_iget_reg;
}

/// Of an output.
inline bool isRegisterWrite(unsigned ID) {
  return ID == zgpu_global_fset_reg || ID == zgpu_global_iset_reg ||
         ID == zgpu_global_scalar_fset_reg || ID == zgpu_global_scalar_iset_reg;
}

/// What the catalogue says about one of our intrinsics.
const GpuIntrinsicInfo &getInfo(unsigned ID);

/// Does the intrinsic have this trait? False for LLVM's own.
inline bool hasTrait(unsigned ID, Trait T) { return isGpuIntrinsic(ID) && getInfo(ID).Traits & T; }

/// For LLVM's own, too.
Price getPrice(unsigned ID);

/// Does the catalogue call it free of any memory access? While passes run, the attributes of a
/// declaration can say less. False for LLVM's own.
bool isReadNone(unsigned ID);

/// Does each declaration choose types of its own?
bool isOverloaded(unsigned ID);

/// The ID that the name of a function denotes, 0 when none. Knows our intrinsics only.
unsigned lookupIntrinsicID(llvm::StringRef Name);

/// The name of a declaration with these types: "llvm.zgpu.mad" and float give "llvm.zgpu.mad.f32".
std::string getName(unsigned ID, llvm::ArrayRef<llvm::Type *> Types = {});

/// "v4f32" for <4 x float>: the name that a type has in the names of intrinsics.
std::string getValueTypeName(const llvm::Type *T);
/// What an open type adds to the name of a declaration: ".v4f32", ".p1i32".
std::string getTypeSuffix(const llvm::Type *T);

/// The type of the declaration. Types holds one type for each open type of the signature.
llvm::FunctionType *getType(llvm::LLVMContext &Context, unsigned ID,
                            llvm::ArrayRef<llvm::Type *> Types = {});

/// The attributes of a declaration with this type.
llvm::AttributeList getAttributes(llvm::LLVMContext &Context, unsigned ID,
                                  const llvm::FunctionType *Type);

/// The declaration in M, made when M doesn't have it yet.
llvm::Function *getDeclaration(llvm::Module *M, unsigned ID,
                               llvm::ArrayRef<llvm::Type *> Types = {});

/// The types between the parentheses of a signature, or the elements of its struct result.
void splitSignature(llvm::StringRef Signature, llvm::SmallVectorImpl<llvm::StringRef> &Results,
                    llvm::SmallVectorImpl<llvm::StringRef> &Parameters, bool &IsVarArg);

/// Reads a type of a signature. Types stands for T0, T1 ...
llvm::Type *parseSignatureType(llvm::LLVMContext &Context, llvm::StringRef Text,
                               llvm::ArrayRef<llvm::Type *> Types);

} // namespace Intrinsic

/// Fills in the ID of a function that LLVM takes for an unknown intrinsic. Slow; getIntrinsicID
/// calls it once a function.
unsigned bindIntrinsicID(const llvm::Function &F);

/// The ID of an intrinsic, ours or LLVM's; 0 for any other function. Costs one field read.
inline unsigned getIntrinsicID(const llvm::Function &F) {
  unsigned ID = F.getIntrinsicID();
  return ID || !F.isIntrinsic() ? ID : bindIntrinsicID(F);
}

/// The intrinsic that V calls; 0 when V is null, no call, or a call of something else.
inline unsigned getIntrinsicID(const llvm::Value *V) {
  auto *Call = llvm::dyn_cast_or_null<llvm::CallBase>(V);
  const llvm::Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  return Callee ? getIntrinsicID(*Callee) : 0;
}
unsigned getIntrinsicID(const llvm::Function *) = delete; // it's no call: pass a reference

inline bool isCombineCall(const llvm::Value *V) {
  return Intrinsic::isCombineIntrinsic(getIntrinsicID(V));
}
inline bool isCreateMapCall(const llvm::Value *V) {
  return Intrinsic::isCreateMapIntrinsic(getIntrinsicID(V));
}

/// Does M call one of these? Its declarations tell, so nobody need walk over a shader for nothing.
bool isCalled(const llvm::Module &M, std::initializer_list<unsigned> IDs);

/// Fills in the IDs of all declarations in M. Afterwards LLVM's own IntrinsicInst::getIntrinsicID
/// knows them too, until somebody adds, clones or renames a declaration.
void bindIntrinsics(llvm::Module &M);

/// Gives the declarations of our intrinsics the catalogue's attributes, whatever their file says.
/// LLVM's readers do the same for its own. Call it on every module that comes from a file.
void restoreIntrinsicAttributes(llvm::Module &M);

/// Takes our IDs out again. LLVM's verifier must never see one.
void unbindIntrinsics(llvm::Module &M);

} // namespace zgpu

#endif
