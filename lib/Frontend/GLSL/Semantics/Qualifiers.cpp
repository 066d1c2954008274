//===- Qualifiers.cpp - Lists of qualifiers -------------------------------===//
//
// The grammar collects the qualifiers in front of a declaration in the order of the
// text. Here their order and combinations are tested, and what they say is put into one
// record. `in` and `out` get the meaning that they have in the stage: an attribute, a
// varying, a colour.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

// Folds a list of qualifier entries into one ParsedType, by one path for declarations and another
// for parameters. mergeDeclarationQualifiers first tests the whole list for order, layout
// placement and combinations, then collects the interpolation and auxiliary flags, and only then
// merges entry by entry, because the meaning of a storage qualifier depends on those flags. Along
// the way qualifierMask holds the categories already merged, which is how repeats are noticed.
// mergeParameterQualifiers works with the places of the first entries instead. Mistakes go to
// error() and the merge carries on, so a wrong list still yields a record.
static unsigned getCategory(const TypeListEntry &Entry) {
  return Entry.type->getQualifierCategory();
}

//===----------------------------------------------------------------------===//
// Order
//===----------------------------------------------------------------------===//

/// Version 300 wants qualifiers in a fixed order: which ones may follow a qualifier, by bits.
static unsigned getSuccessors(unsigned Category) {
  constexpr unsigned Layout = 1 << LayoutCategory, Storage = 1 << StorageCategory,
                     Precision = 1 << PrecisionCategory, Invariant = 1 << InvariantCategory,
                     Interpolation = 1 << InterpolationCategory, Auxiliary = 1 << AuxiliaryCategory;
  // No set contains its own category, so a repeated category counts as wrong order too. `const
  // highp` passes: the start allows storage, and storage allows precision. `highp const` fails,
  // since precision falls to the default and allows nothing behind it.
  switch (Category) {
  case 0: // the start
    return Layout | Storage | Precision | Invariant | Interpolation | Auxiliary;
  // Only the set of the start has the invariant bit, so `invariant` has to be the first qualifier.
  case InvariantCategory:
    return Interpolation | Auxiliary | Storage;
  case LayoutCategory:
  case InterpolationCategory:
    return Storage | Precision | Auxiliary;
  case AuxiliaryCategory:
    return Storage;
  case StorageCategory:
    return Precision;
  default:
    return 0;
  }
}

// Returns true if the order is wrong, after one error for the whole list. Versions other than 300,
// and declarations inside functions, pass untested.
bool ParseContext::checkQualifierOrder(const TypeList &Entries) {
  if (getVersion() != 300 || !atGlobalScope())
    return false;
  // Zero is no category of an entry here but the state before the first one, which getSuccessors
  // answers with the set of the start.
  unsigned Last = 0;
  for (const TypeListEntry &Entry : Entries) {
    if (!(getSuccessors(Last) >> getCategory(Entry) & 1)) {
      error(Entries.front().line, "Invalid qualifier order", "");
      return true;
    }
    Last = getCategory(Entry);
  }
  return false;
}

// Judges each layout list against the first storage qualifier, wherever that stands. Without a
// storage qualifier there is nothing to compare with, and the lists pass.
void ParseContext::checkLayoutPlacement(const TypeList &Entries) {
  auto StorageEntry = find_if(
      Entries, [](const TypeListEntry &Entry) { return getCategory(Entry) == StorageCategory; });
  if (StorageEntry == Entries.end())
    return;
  // Some drivers give no limits.
  auto IsBeyond = [&](int32_t Location, ShaderLimit Name, uint32_t Usual) {
    // A limit of 0 counts as not given, and the usual one takes its place: with 32, location 31
    // passes and 32 is refused. A negative location means that none was written, and it has to be
    // sorted out before the cast to unsigned.
    const uint32_t Limit = compilerContext.getLimit(Name);
    return Location >= 0 && uint32_t(Location) >= (Limit ? Limit : Usual);
  };
  constexpr uint32_t YuvLayout = 6;
  unsigned Storage = StorageEntry->type->qualifier;
  auto Complain = [&](const char *Reason) { error(Entries.front().line, Reason, ""); };

  for (const TypeListEntry &Entry : Entries) {
    if (getCategory(Entry) != LayoutCategory)
      continue;
    const GlslType &Layout = *Entry.type;
    if (stage == GlslVertex && Storage == EvqInput && Layout.qualifier != EvqLayoutIn &&
        IsBeyond(Layout.location, ShaderLimit::MAX_VERTEX_ATTRIBS, 32))
      Complain("the location is not within attribute range [0, MAX_ATTRIBUTES-1]");
    if (stage == GlslFragment && Storage == EvqOutput &&
        IsBeyond(Layout.location, ShaderLimit::MAX_DRAW_BUFFERS, 8))
      Complain("the location is not in supported DrawBuffers range [0, MAX_DRAWBUFFERS-1]");
    if (Layout.qualifier == EvqLayoutIn && Storage != EvqInput)
      Complain("certain layout qualifiers are allowed only for in");
    if (Layout.qualifier == EvqLayoutOut && Storage != EvqOutput)
      Complain("certain layout qualifiers are allowed only for out");
    // A uniform can have an image format of this number.
    if (Layout.layoutFormat == YuvLayout &&
        (Storage == EvqInput || (Storage == EvqOutput && stage != GlslFragment)))
      Complain("yuv layout qualifier is allowed only for output of FS");
  }
}

//===----------------------------------------------------------------------===//
// Declarations
//===----------------------------------------------------------------------===//

/// Combinations that depend on the stage.
void ParseContext::checkInterfaceQualifiers(const TypeList &Entries) {
  // These describe the entries seen so far, so the order of the list matters to them. The lambda
  // runs after a storage entry as well as after an interpolation entry; whichever comes second
  // finds both flags set and reports. For `flat in` in a vertex shader the error falls on `in`.
  bool HasInterpolation = false, HasInterface = false, IsPlain = false;
  auto CheckInterpolation = [&](uint32_t Line) {
    if (HasInterpolation && IsPlain)
      error(Line,
            "smooth/flat don't not apply to inputs into a vertex shader or outputs from a "
            "fragment shader ",
            "");
  };
  for (const TypeListEntry &Entry : Entries) {
    unsigned Qualifier = Entry.type->qualifier;
    switch (getCategory(Entry)) {
    case StorageCategory:
      IsPlain = (stage == GlslVertex && Qualifier == EvqInput) ||
                (stage == GlslFragment && Qualifier == EvqOutput);
      CheckInterpolation(Entry.line);
      HasInterface |= Qualifier == EvqInput || Qualifier == EvqOutput;
      break;
    case InterpolationCategory:
      // HasInterface is set only by an `in` or `out` further to the left, so this catches `in
      // flat`, but not `flat in`. From version 310 on either order is accepted.
      if (HasInterface && getVersion() < 310)
        error(Entry.line, "smooth/flat should only preceed in/centroid in/out centroid out", "");
      HasInterpolation = true;
      CheckInterpolation(Entry.line);
      break;
    case InvariantCategory:
      // Searches the whole list and not just the entries before, so a storage qualifier on either
      // side is found. `invariant` without any storage qualifier passes.
      if (any_of(Entries, [](const TypeListEntry &Other) {
            return getCategory(Other) == StorageCategory && Other.type->qualifier != EvqOutput;
          }))
        error(Entries.front().line, " Invalid declaration of 'invariant'", "Error");
      break;
    }
  }
}

// Translates `in` and `out` to what they mean in the stage and stores the outcome in Result. The
// caller must have collected centroid, flat and noperspective before, as they are read here, and
// must set the storage bit of qualifierMask only after this call, or the first storage qualifier
// would count as a repeat. After a repeat the later qualifier replaces the earlier one.
void ParseContext::mergeStorage(ParsedType &Result, const TypeListEntry &Entry, bool IsPatch) {
  unsigned Qualifier = Entry.type->qualifier;
  if (Result.qualifierMask >> StorageCategory & 1)
    error(Entry.line, "Unexpected storage qualifier!", "");
  switch (Qualifier) {
  case EvqShared:
    if (stage != GlslCompute)
      error(Entry.line, " supported in compute shaders only ", "shared");
    break;
  case EvqConst:
  case EvqUniform:
  case EvqBuffer:
  case EvqLayoutIn:
  case EvqLayoutOut:
    break;
  case EvqInput:
    if (IsPatch) {
      if (stage != GlslTessEvaluation)
        error(Entry.line, "Patch in is allowed in tessellation evaluation shaders only", "");
      Qualifier = EvqPatchInput;
    } else if (stage == GlslFragment || stage == GlslVertex) {
      // Only vertex and fragment shaders get a special meaning; in other stages a plain `in` stays
      // EvqInput, as a plain `out` stays EvqOutput.
      Qualifier = stage == GlslFragment ? EvqVaryingIn : EvqAttribute;
    }
    break;
  case EvqOutput:
    if (IsPatch) {
      if (stage != GlslTessControl)
        error(Entry.line, "Patch out is allowed in tessellation control shaders only", "");
      Qualifier = EvqPatchOutput;
    } else if (stage == GlslFragment || stage == GlslVertex) {
      Qualifier = stage == GlslFragment ? EvqFragOut : EvqVaryingOut;
    }
    break;
  case EvqFragInout:
    if (Result.centroid)
      error(Entry.line, "centroid inout is invalid qualifier combination", "");
    break;
  default:
    error(Entry.line, "Unexpected storage qualifier!", "");
  }
  // Looks at the qualifier as written, since Qualifier may have been translated by now. Smooth is
  // the default for what passes between stages: `out` in a vertex shader becomes smooth, while
  // `flat out`, vertex attributes and fragment outputs don't.
  bool IsInterpolated = Entry.type->qualifier == EvqInput || Entry.type->qualifier == EvqOutput;
  if (IsInterpolated && Qualifier != EvqAttribute && Qualifier != EvqFragOut && !Result.flat &&
      !Result.noperspective)
    Result.smooth = true;
  Result.qualifier = Qualifier;
}

/// Takes what a layout list says. A declaration can have several; the last one that gives a value
/// wins.
static void mergeLayout(ParsedType &Result, const GlslType &Layout) {
  Result.takeLayout(Layout);
  // A list that is silent about packing or format must not wipe out what an earlier list gave,
  // hence the tests before both assignments.
  if (Layout.blockLayout != BlockLayout::None)
    Result.blockPacking = Layout.blockLayout;
  if (Layout.layoutFormat)
    Result.imageFormat = Layout.layoutFormat;
}

ParsedType ParseContext::mergeDeclarationQualifiers(const TypeList &Entries) {
  ParsedType Result;
  // An empty list returns with undefined precision and the defaults of ParsedType, before front()
  // is touched.
  Result.precision = EvpqUndefined;
  if (Entries.empty())
    return Result;
  Result.line = Entries.front().line;
  // Remembered so that `invariant` can tell below whether this list has caused an error.
  uint32_t ErrorsBefore = errorCount;
  bool IsOrderWrong = checkQualifierOrder(Entries);
  checkLayoutPlacement(Entries);
  // `in flat` in version 300 would fail both tests; skipping the second leaves one message for one
  // mistake.
  if (!IsOrderWrong)
    checkInterfaceQualifiers(Entries);

  // What `in` and `out` mean depends on these, wherever they stand.
  for (const TypeListEntry &Entry : Entries) {
    const GlslType &Type = *Entry.type;
    if (getCategory(Entry) == InterpolationCategory) {
      Result.smooth |= Type.smooth;
      Result.flat |= Type.flat;
      Result.noperspective |= Type.noperspective;
    } else if (getCategory(Entry) == AuxiliaryCategory) {
      Result.centroid |= Type.centroid;
      Result.sample |= Type.sample;
      Result.patch |= Type.patch;
    }
  }
  // `patch` next to `centroid` or `sample` isn't treated as a patch. The storage qualifier then
  // doesn't become a patch one, and the test at the end reports the declaration.
  bool IsPatch = Result.patch && !Result.centroid && !Result.sample;

  for (const TypeListEntry &Entry : Entries) {
    const GlslType &Type = *Entry.type;
    // Has to be read before the bit is set at the end of the round. Repeats of storage are
    // reported by mergeStorage, and layout lists may repeat.
    bool IsRepeated = Result.qualifierMask >> getCategory(Entry) & 1;
    if (IsRepeated && getCategory(Entry) == PrecisionCategory)
      error(Entry.line, "duplicated precision qualifiers", "");
    if (IsRepeated && getCategory(Entry) == InterpolationCategory)
      error(Entry.line, "duplicated interpolation qualifiers", "");
    switch (getCategory(Entry)) {
    case LayoutCategory:
      mergeLayout(Result, Type);
      break;
    case StorageCategory:
      mergeStorage(Result, Entry, IsPatch);
      break;
    case PrecisionCategory:
      // With the override, medium precision replaces whatever was written; declaredPrecision still
      // keeps the text's own choice.
      Result.precision = options.fragmentOverride ? uint16_t(EvpqMedium) : Type.precision;
      Result.declaredPrecision = Type.precision;
      break;
    case InvariantCategory:
      // Takes effect only if neither the checks nor the entries merged so far have reported
      // anything.
      Result.invariant = errorCount == ErrorsBefore;
      break;
    case PreciseCategory:
      // preciseSeen belongs to the context and outlives this declaration; merging sets it but
      // doesn't clear it.
      Result.precise = preciseSeen = true;
      break;
    case MemoryCategory:
      Result.memoryFlags |= Type.memoryFlags;
      break;
    case InterpolationCategory:
    case AuxiliaryCategory:
      break;
    default:
      assert(0 && "unknown qualifier category");
    }
    Result.qualifierMask |= 1u << getCategory(Entry);
  }

  // Compares translated qualifiers, so it must come after the loop. An `out` that stayed EvqOutput
  // isn't affected.
  if (invariantAll && (Result.qualifier == EvqVaryingOut || Result.qualifier == EvqFragOut))
    Result.invariant = true;
  if (Result.patch && Result.qualifier != EvqPatchInput && Result.qualifier != EvqPatchOutput)
    error(Result.line, "Invalid declaration of patch qualifier!", "");
  return Result;
}

//===----------------------------------------------------------------------===//
// Parameters
//===----------------------------------------------------------------------===//

ParsedType ParseContext::mergeParameterQualifiers(const TypeList &Entries) {
  // Records the place of the first entry of each kind, so that repeats and order can both be
  // judged from three numbers. Entries must not be empty, because front() is read without a test.
  // Without a direction the parameter counts as `in`.
  ParsedType Result;
  Result.qualifier = EvqIn;
  Result.precision = EvpqUndefined;
  Result.line = Entries.front().line;
  // The places of the first entries of each kind; the end stands for none.
  const unsigned None = Entries.size();
  unsigned ConstOrPrecise = None, Direction = None, Precision = None;
  bool IsConst = false;
  for (unsigned I = 0; I < None; ++I) {
    const GlslType &Type = *Entries[I].type;
    auto Take = [&](unsigned &Place, const char *Complaint) {
      if (Place != None)
        error(Entries[I].line, Complaint, "");
      else
        Place = I;
      return Place == I;
    };
    const char *TwoPrecise = "duplicated precise qualifiers for parameter or parameter already has "
                             "const qualifier";
    unsigned Category = getCategory(Entries[I]);
    if (Category == PreciseCategory) {
      // `const` and `precise` compete for one place, so `const precise` is reported and only the
      // first of them takes effect.
      Result.precise |= Take(ConstOrPrecise, TwoPrecise);
      preciseSeen = true;
    } else if (Category == PrecisionCategory) {
      if (!Take(Precision, "duplicated precision qualifiers for parameter"))
        continue;
      Result.precision = Type.precision == EvpqHigh ? uint32_t(EvpqHigh)
                                                    : getForcedPrecision(Type.qualifier, EvpqHigh);
      Result.declaredPrecision = Type.precision;
      Result.qualifierMask |= 1u << PrecisionCategory;
    } else if (Category == StorageCategory && Type.qualifier == EvqConst) {
      // Only noted here, because the direction may still follow: `const in` becomes EvqConstIn,
      // but `const out` is an error.
      IsConst |= Take(ConstOrPrecise, TwoPrecise);
    } else if (Category == StorageCategory && Type.qualifier >= EvqIn &&
               Type.qualifier <= EvqInOut) {
      // The range test relies on the directions standing side by side in the enumeration, from
      // EvqIn to EvqInOut.
      if (Take(Direction, "duplicated parameter qualifiers for parameter"))
        Result.qualifier = Type.qualifier;
    } else if (Category == MemoryCategory) {
      Result.memoryFlags |= Type.memoryFlags;
    } else {
      error(Entries[I].line, "invalid qualifier for parameter", "");
    }
  }

  if (IsConst && Result.qualifier != EvqIn)
    error(Result.line, "qualifier not allowed with ", "const", getQualifierName(Result.qualifier));
  else if (IsConst)
    Result.qualifier = EvqConstIn;

  if (getVersion() != 300)
    return Result;
  auto StandsBehind = [&](unsigned First, unsigned Second) {
    // None is larger than any real place, so missing kinds must be excluded. For `in highp` None
    // is 2 and the direction is 0; without the tests the missing `const` would seem to stand
    // behind `in`.
    return First != None && Second != None && First > Second;
  };
  // At most one complaint about order: `highp in const` breaks all three rules and gets only the
  // first message.
  if (StandsBehind(ConstOrPrecise, Direction))
    error(Result.line, "const or precise qualifiers must stay before parameter qualifiers", "");
  else if (StandsBehind(Direction, Precision))
    error(Result.line, "parameter qualifiers must stay before precision qualifiers", "");
  else if (StandsBehind(ConstOrPrecise, Precision))
    error(Result.line, "const or precise qualifiers must stay before precision qualifiers", "");
  return Result;
}

// Joins the storage qualifier of a parameter's type with its direction. Returns true after an
// error and then leaves Type as it was. `const` goes with EvqIn only and gives EvqConstIn; a
// temporary takes the direction unchanged.
bool ParseContext::checkParameterQualifier(uint32_t Location, unsigned Storage, unsigned Parameter,
                                           GlslType &Type) {
  if (Storage != EvqTemporary && Storage != EvqConst) {
    error(Location, "qualifier not allowed on function parameter", getQualifierName(Storage));
    return true;
  }
  if (Storage == EvqConst && Parameter != EvqIn) {
    error(Location, "qualifier not allowed with ", "const", getQualifierName(Parameter));
    return true;
  }
  Type.qualifier = Storage == EvqConst ? unsigned(EvqConstIn) : Parameter;
  return false;
}

} // namespace zcc
