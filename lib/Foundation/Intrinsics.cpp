//===- Intrinsics.cpp - The intrinsics of the GPU -------------------------===//
//
// Everything here is derived from Intrinsics.def: names, types, attributes.
//
// LLVM keeps the ID of an intrinsic in a field of the function and returns 0 for
// names that it doesn't know. We write our ID into the same field, so asking for
// it costs as much as for LLVM's own. Reading, linking, cloning and renaming set
// the field back to 0, and the next question fills it again.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/Context.h"
#include "Foundation/KernelResources.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"
#include <array>

using namespace llvm;

namespace zgpu {
namespace Intrinsic {

static constexpr GpuIntrinsicInfo Catalogue[] = {
#define GPU_INTRINSIC(Enumerator, Name, Signature, Kinds, Class, Traits, Cost)                     \
  {Name, Signature, Kinds, Class, Traits, Price::Cost},
#include "Foundation/Intrinsics.def"
#undef GPU_INTRINSIC
};
static constexpr unsigned NumIntrinsics = std::size(Catalogue);
static constexpr unsigned FirstID = before_first_gpu_intrinsic + 1;

const GpuIntrinsicInfo &getInfo(unsigned ID) {
  assert(isGpuIntrinsic(ID) && "not an intrinsic of the GPU");
  return Catalogue[ID - FirstID];
}

Price getPrice(unsigned ID) {
  if (isGpuIntrinsic(ID))
    return getInfo(ID).Price;
  switch (ID) {
  case llvm::Intrinsic::abs:
  case llvm::Intrinsic::bitreverse:
  case llvm::Intrinsic::bswap:
  case llvm::Intrinsic::ctlz:
  case llvm::Intrinsic::ctpop:
  case llvm::Intrinsic::cttz:
  case llvm::Intrinsic::fabs:
  case llvm::Intrinsic::fshl:
  case llvm::Intrinsic::fshr:
  case llvm::Intrinsic::maxnum:
  case llvm::Intrinsic::minnum:
  case llvm::Intrinsic::sadd_sat:
  case llvm::Intrinsic::smax:
  case llvm::Intrinsic::smin:
  case llvm::Intrinsic::ssub_sat:
  case llvm::Intrinsic::uadd_sat:
  case llvm::Intrinsic::uadd_with_overflow:
  case llvm::Intrinsic::umax:
  case llvm::Intrinsic::umin:
  case llvm::Intrinsic::usub_sat:
  case llvm::Intrinsic::usub_with_overflow:
    return Price::Alu;
  case llvm::Intrinsic::cos:
  case llvm::Intrinsic::exp2:
  case llvm::Intrinsic::log2:
  case llvm::Intrinsic::sin:
  case llvm::Intrinsic::sqrt:
    return Price::Efu;
  case llvm::Intrinsic::lifetime_end:
  case llvm::Intrinsic::lifetime_start:
    return Price::Free;
  default:
    return Price::Unknown;
  }
}

bool isOverloaded(unsigned ID) {
  return isGpuIntrinsic(ID) ? *getInfo(ID).Kinds != 0 : llvm::Intrinsic::isOverloaded(ID);
}

//===----------------------------------------------------------------------===//
// From a name to its ID
//===----------------------------------------------------------------------===//

namespace {

/// An FNV-1a hash that grows along a name, so that one walk tries all beginnings of it.
struct NameHash {
  uint32_t Value = 2166136261u;
  constexpr void add(char C) { Value = (Value ^ static_cast<unsigned char>(C)) * 16777619u; }
};

/// Which intrinsics have a hash: open addressing, made by the compiler. 0 is a free slot, others
/// hold the position in the catalogue plus one.
struct NameTable {
  static constexpr unsigned Size = 2048;
  uint16_t Slots[Size] = {};

  constexpr NameTable() {
    for (unsigned I = 0; I != NumIntrinsics; ++I) {
      NameHash Hash;
      for (const char *C = Catalogue[I].Name; *C; ++C)
        Hash.add(*C);
      unsigned Slot = slotOf(Hash);
      while (Slots[Slot])
        Slot = (Slot + 1) % Size;
      Slots[Slot] = I + 1;
    }
  }

  static constexpr unsigned slotOf(NameHash Hash) { return (Hash.Value ^ Hash.Value >> 15) % Size; }

  unsigned find(StringRef Name, NameHash Hash) const {
    for (unsigned Slot = slotOf(Hash); Slots[Slot]; Slot = (Slot + 1) % Size)
      if (Name == Catalogue[Slots[Slot] - 1].Name)
        return FirstID + Slots[Slot] - 1;
    return 0;
  }
};

} // namespace

static constexpr NameTable Names;

unsigned lookupIntrinsicID(StringRef Name) {
  if (!Name.startswith("llvm."))
    return 0;
  NameHash Hash;
  for (size_t I = 0; I != Name.size(); Hash.add(Name[I++]))
    // The types of an overloaded intrinsic follow its name after a dot. Whether they are right is
    // for the verifier to say.
    if (Name[I] == '.')
      if (unsigned ID = Names.find(Name.take_front(I), Hash); ID && isOverloaded(ID))
        return ID;
  unsigned ID = Names.find(Name, Hash);
  return ID && !isOverloaded(ID) ? ID : 0;
}

//===----------------------------------------------------------------------===//
// From an ID to names, types and attributes
//===----------------------------------------------------------------------===//

std::string getValueTypeName(const Type *T) {
  switch (T->getTypeID()) {
  case Type::VoidTyID:
    return "isVoid";
  case Type::HalfTyID:
    return "f16";
  case Type::FloatTyID:
    return "f32";
  case Type::DoubleTyID:
    return "f64";
  case Type::X86_FP80TyID:
    return "f80";
  case Type::FP128TyID:
    return "f128";
  case Type::PPC_FP128TyID:
    return "ppcf128";
  case Type::X86_MMXTyID:
    return "x86mmx";
  case Type::IntegerTyID:
    return "i" + utostr(T->getIntegerBitWidth());
  case Type::PointerTyID:
    return "ptr";
  case Type::FixedVectorTyID:
    return "v" + utostr(cast<FixedVectorType>(T)->getNumElements()) +
           getValueTypeName(T->getScalarType());
  case Type::ArrayTyID: {
    const Type *Element = T->getArrayElementType();
    return Element->isIntegerTy() || Element->isFloatingPointTy() ? getValueTypeName(Element)
                                                                  : "ch";
  }
  default:
    return "ch";
  }
}

std::string getTypeSuffix(const Type *T) {
  auto *Pointer = dyn_cast<PointerType>(T);
  if (isImagePointer(T))
    return ".p" + utostr(Pointer->getAddressSpace()) + "i8";
  return Pointer ? ".p" + utostr(Pointer->getAddressSpace()) +
                       getValueTypeName(Pointer->getPointerElementType())
                 : "." + getValueTypeName(T);
}

std::string getName(unsigned ID, ArrayRef<Type *> Types) {
  constexpr size_t UsualLength = 48;
  std::string Name;
  Name.reserve(UsualLength);
  Name += isGpuIntrinsic(ID) ? getInfo(ID).Name : llvm::Intrinsic::getBaseName(ID);
  for (Type *T : Types)
    Name += getTypeSuffix(T);
  return Name;
}

/// Cuts Text at the commas that are outside of braces.
static void splitTypes(StringRef Text, SmallVectorImpl<StringRef> &Types) {
  unsigned Depth = 0;
  size_t Start = 0;
  for (size_t I = 0; I != Text.size(); ++I) {
    Depth += Text[I] == '{';
    Depth -= Text[I] == '}';
    if (Text[I] == ',' && !Depth) {
      Types.push_back(Text.slice(Start, I).trim());
      Start = I + 1;
    }
  }
  if (!Text.trim().empty())
    Types.push_back(Text.substr(Start).trim());
}

void splitSignature(StringRef Signature, SmallVectorImpl<StringRef> &Results,
                    SmallVectorImpl<StringRef> &Parameters, bool &IsVarArg) {
  auto [Result, Rest] = Signature.split('(');
  if (Result.startswith("{") && Result.endswith("}"))
    splitTypes(Result.drop_front().drop_back(), Results);
  else if (Result != "void")
    Results.push_back(Result);
  splitTypes(Rest.drop_back(), Parameters);
  IsVarArg = !Parameters.empty() && Parameters.back() == "...";
  if (IsVarArg)
    Parameters.pop_back();
}

Type *parseSignatureType(LLVMContext &Context, StringRef Text, ArrayRef<Type *> Types) {
  if (Text.consume_back("*"))
    return PointerType::get(parseSignatureType(Context, Text, Types), 0);
  const char Kind = Text.front();
  unsigned Number = 0;
  if (Kind == 'T' || Kind == 'i') {
    Text.drop_front().getAsInteger(10, Number);
    return Kind == 'T' ? Types[Number] : IntegerType::get(Context, Number);
  }
  if (Text.consume_front("<")) {
    Text.consumeInteger(10, Number);
    Type *Element = parseSignatureType(Context, Text.drop_front(3).drop_back(), Types);
    return FixedVectorType::get(Element, Number);
  }
  if (Kind == '{') {
    SmallVector<StringRef, 9> Elements;
    SmallVector<Type *, 9> ElementTypes;
    splitTypes(Text.drop_front().drop_back(), Elements);
    for (StringRef Element : Elements)
      ElementTypes.push_back(parseSignatureType(Context, Element, Types));
    return StructType::get(Context, ElementTypes);
  }
  Type *Named = StringSwitch<Type *>(Text)
                    .Case("void", Type::getVoidTy(Context))
                    .Case("half", Type::getHalfTy(Context))
                    .Case("float", Type::getFloatTy(Context))
                    .Case("double", Type::getDoubleTy(Context))
                    .Case("metadata", Type::getMetadataTy(Context))
                    .Default(nullptr);
  assert(Named && "unknown type in the catalogue of intrinsics");
  return Named;
}

FunctionType *getType(LLVMContext &Context, unsigned ID, ArrayRef<Type *> Types) {
  if (!isGpuIntrinsic(ID))
    return llvm::Intrinsic::getType(Context, ID, Types);
  StringRef Signature = getInfo(ID).Signature;
  SmallVector<StringRef, 16> Results, Parameters;
  bool IsVarArg;
  splitSignature(Signature, Results, Parameters, IsVarArg);

  Type *Result =
      parseSignatureType(Context, Signature.take_until([](char C) { return C == '('; }), Types);
  SmallVector<Type *, 16> ParameterTypes;
  for (StringRef Parameter : Parameters)
    ParameterTypes.push_back(parseSignatureType(Context, Parameter, Types));
  return FunctionType::get(Result, ParameterTypes, IsVarArg);
}

/// What an attribute class means. Positions count from 1; 0 is none.
struct AttributeClass {
  Attribute::AttrKind Memory; // None: reads and writes
  uint8_t NoCapture[2];
};
static constexpr AttributeClass AttributeClasses[] = {
    {Attribute::None, {0, 0}},     {Attribute::ReadOnly, {0, 0}}, {Attribute::None, {0, 0}},
    {Attribute::ReadNone, {0, 0}}, {Attribute::None, {1, 0}},     {Attribute::None, {2, 3}},
    {Attribute::None, {0, 0}},     {Attribute::None, {3, 0}},     {Attribute::None, {2, 0}},
    {Attribute::None, {1, 2}},     {Attribute::ReadOnly, {1, 3}}, {Attribute::ReadNone, {1, 0}},
    {Attribute::ReadOnly, {1, 0}},
};
static_assert(std::size(AttributeClasses) == NumAttributeClasses);
/// The only class whose calls may unwind, as far as LLVM can tell.
static constexpr unsigned ClassWithoutAttributes = 6;

bool isReadNone(unsigned ID) {
  return isGpuIntrinsic(ID) &&
         AttributeClasses[getInfo(ID).AttributeClass].Memory == Attribute::ReadNone;
}

AttributeList getAttributes(LLVMContext &Context, unsigned ID, const FunctionType *Type) {
  if (!isGpuIntrinsic(ID))
    return llvm::Intrinsic::getAttributes(Context, ID);
  unsigned Number = getInfo(ID).AttributeClass;
  if (Number == ClassWithoutAttributes)
    return AttributeList();

  const AttributeClass &Class = AttributeClasses[Number];
  // LLVM refuses `nocapture` on anything but a pointer, and some classes have it on integers.
  auto IsPointer = [&](unsigned Position) {
    return Position && Position <= Type->getNumParams() &&
           Type->getParamType(Position - 1)->isPointerTy();
  };
  const unsigned Pointers = IsPointer(Class.NoCapture[0]) | IsPointer(Class.NoCapture[1]) << 1;
  AttributeList &Known = ext(Context).IntrinsicAttributes[Number][Pointers];
  if (!Known.isEmpty())
    return Known;
  // At once, since the context looks up each list, also those on the way.
  SmallVector<std::pair<unsigned, Attribute>, 4> List;
  for (unsigned Position : Class.NoCapture)
    if (IsPointer(Position))
      List.push_back({AttributeList::FirstArgIndex + Position - 1,
                      Attribute::get(Context, Attribute::NoCapture)});
  List.push_back({AttributeList::FunctionIndex, Attribute::get(Context, Attribute::NoUnwind)});
  if (Class.Memory != Attribute::None)
    List.push_back({AttributeList::FunctionIndex, Attribute::get(Context, Class.Memory)});
  return Known = AttributeList::get(Context, List);
}

Function *getDeclaration(Module *M, unsigned ID, ArrayRef<Type *> Types) {
  std::string Name = getName(ID, Types);
  // Pointers to all arrays and structures have one name, and images that of bytes. One more letter
  // tells them apart.
  const bool IsAmbiguous = any_of(Types, [](const llvm::Type *T) { return T->isPointerTy(); });
  Function *Known = M->getFunction(Name);
  // The verifier has seen the type of each one that is called.
  if (Known && !IsAmbiguous && !Known->use_empty())
    return Known;
  if (!isGpuIntrinsic(ID))
    return llvm::Intrinsic::getDeclaration(M, ID, Types);
  FunctionType *Type = getType(M->getContext(), ID, Types);
  auto IsTaken = [&] { return Known && Known->getFunctionType() != Type; };
  if (IsAmbiguous && IsTaken())
    for (Name += 'a'; (Known = M->getFunction(Name), IsTaken()) && Name.back() != 'z';)
      ++Name.back();
  if (Known || M->getNamedValue(Name))
    return cast<Function>(M->getOrInsertFunction(Name, Type).getCallee());
  auto *F = Function::Create(Type, GlobalValue::ExternalLinkage, Name, *M);
  // LLVM drops the attributes of an intrinsic that it doesn't know.
  F->setAttributes(getAttributes(M->getContext(), ID, Type));
  return F;
}

} // namespace Intrinsic

//===----------------------------------------------------------------------===//
// The ID in the function
//===----------------------------------------------------------------------===//

namespace {

/// Opens the protected field in which LLVM keeps the ID.
struct IntrinsicIDField : GlobalValue {
  static constexpr llvm::Intrinsic::ID GlobalValue::*get() { return &IntrinsicIDField::IntID; }
};

} // namespace

unsigned bindIntrinsicID(const Function &F) {
  unsigned ID = Intrinsic::lookupIntrinsicID(F.getName());
  const_cast<Function &>(F).*IntrinsicIDField::get() = ID;
  return ID;
}

bool isCalled(const Module &M, std::initializer_list<unsigned> IDs) {
  return any_of(M, [&](const Function &F) {
    return F.isDeclaration() && !F.use_empty() && is_contained(IDs, getIntrinsicID(F));
  });
}

void bindIntrinsics(Module &M) {
  for (const Function &F : M)
    getIntrinsicID(F);
}

void restoreIntrinsicAttributes(Module &M) {
  for (Function &F : M) {
    unsigned ID = getIntrinsicID(F);
    if (F.isDeclaration() && Intrinsic::isGpuIntrinsic(ID))
      F.setAttributes(Intrinsic::getAttributes(M.getContext(), ID, F.getFunctionType()));
  }
}

void unbindIntrinsics(Module &M) {
  for (Function &F : M)
    if (Intrinsic::isGpuIntrinsic(F.getIntrinsicID()))
      F.*IntrinsicIDField::get() = 0;
}

} // namespace zgpu
