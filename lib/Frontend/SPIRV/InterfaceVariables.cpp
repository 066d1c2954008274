//===- InterfaceVariables.cpp - Inputs and outputs -------------------------===//
//
// What the shader itself passes from stage to stage gets the next free slot. Built-in
// variables have places of their own: BuiltInSymbols.cpp.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Interpolation.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"

namespace zcc {

// The table of built-in variables is asked first, so a qualifier with a row there never draws from
// the slot counters; createPrimitiveInput and createUserInput share out the rest.
void SPVCodegen::createInputSymbol(VariableInfo &Info) {
  if (const BuiltInVariable *Row = findBuiltInVariable(Info.qualifier))
    createBuiltInInput(Info, *Row);
  else if (Info.qualifier == EvqPrimitiveInput)
    createPrimitiveInput(Info);
  else
    createUserInput(Info);
  // Both other paths use their symbol at once, so only a built-in input can come back without one.
  if (Info.symbol)
    Info.symbol->numLocations = mTypeManager.getComponentCount(Info.pointeeId);
}

/// What a mesh shader hands over once for a whole primitive.
void SPVCodegen::createPrimitiveInput(VariableInfo &Info) {
  // Symbol and slot both take the counter before it is raised: at 2, with a type of three
  // locations, they get 2 and the next input starts at 5. This counter is separate from that of
  // user inputs.
  Info.symbol = mSymbolManager.createSymbol(Info.type, mSymbolManager.mPatchInputSlotCount);
  Info.slot = mSymbolManager.mPatchInputSlotCount;
  mSymbolManager.mPatchInputSlotCount += Info.type.getLocationCount();
  mSymbolManager.addPatchInput(Info.symbol);
  Info.symbol->setLocation(Info.decoration.Location, int8_t(Info.decoration.Component));
  Info.symbol->flags |= SymbolFlag::isInterpolatedInput | SymbolFlag::isFlat;
  markUsed(Info.symbol);
  // One value serves the whole primitive, so the mode is fixed here and the decorations for
  // interpolation aren't consulted.
  Info.setInterpolation(InterpolationMode::Flat);
  Info.category = zgpu::LGT_INTERPOLATED_VARYING;
}

/// With sample shading each sample has values of its own, whatever the shader says.
bool SPVCodegen::isInterpolatedAtSample(const DecorationInfo &Decoration) const {
  return Decoration.has(DecoSample) || mCGHelper.getCompileData().EnableSampleShading;
}

/// What the previous stage or the vertex buffers hand over.
void SPVCodegen::createUserInput(VariableInfo &Info) {
  const DecorationInfo &Decoration = Info.decoration;
  // The symbol and setInputSlot must see the same count, so it is raised only after both. It grows
  // by the component count of the pointee, not by locations as for primitive inputs.
  Info.symbol = mSymbolManager.createSymbol(Info.type, mSymbolManager.mInputSlotCount);
  Info.setInputSlot(mSymbolManager.mInputSlotCount);
  mSymbolManager.mInputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
  mSymbolManager.addInputSymbol(Info.symbol);
  Info.symbol->setLocation(Decoration.Location, int8_t(Decoration.Component));
  // Other stages read their inputs as they were written; nothing is interpolated for them.
  if (mExecutionModel == ModelFragment) {
    Info.symbol->flags |= SymbolFlag::isInterpolatedInput;
    Info.interpolated = true;
  }

  const bool IsFlat = Decoration.has(DecoFlat), IsNoPerspective = Decoration.has(DecoNoPerspective);
  // Flat wins when both decorations are present: the symbol then gets no isNoPerspective.
  if (IsFlat)
    Info.symbol->flags |= SymbolFlag::isFlat;
  else if (IsNoPerspective)
    Info.symbol->flags |= SymbolFlag::isNoPerspective;
  // One input is enough to turn this on for the shader, and later inputs can't turn it off. A flat
  // input has the same value at each sample, so it doesn't count.
  mSampleShading |= Decoration.has(DecoSample) && !IsFlat;
  Info.setInterpolation(getInterpolationMode(IsFlat, IsNoPerspective, Decoration.has(DecoCentroid),
                                             isInterpolatedAtSample(Decoration)));
}

// All three paths must leave a symbol behind, as it is used below without a test for null.
void SPVCodegen::createOutputSymbol(VariableInfo &Info) {
  if (const BuiltInVariable *Row = findBuiltInVariable(Info.qualifier))
    createBuiltInOutput(Info, *Row);
  else if (Info.qualifier == EvqPrimitiveOutput)
    createPrimitiveOutput(Info);
  else
    createUserOutput(Info);
  // With dual source blending two outputs share a location, and the index tells them apart.
  if (mExecutionModel == ModelFragment)
    Info.symbol->dualSrcBlendingIndex = Info.decoration.getIndex();
  Info.symbol->numLocations = mTypeManager.getComponentCount(Info.pointeeId);
}

void SPVCodegen::createPrimitiveOutput(VariableInfo &Info) {
  Info.symbol = mSymbolManager.createSymbol(Info.type, 0);
  // The slot is taken before the counter moves on by the locations of the type, so the next output
  // starts right behind this one.
  Info.slot = mSymbolManager.mPatchOutputSlotCount;
  mSymbolManager.mPatchOutputSlotCount += Info.type.getLocationCount();
  mSymbolManager.addPatchOutput(Info.symbol);
  Info.symbol->setLocation(Info.decoration.Location, int8_t(Info.decoration.Component));
  markUsed(Info.symbol);
  Info.category = zgpu::LGT_VARYING;
}

void SPVCodegen::createUserOutput(VariableInfo &Info) {
  const DecorationInfo &Decoration = Info.decoration;
  Info.symbol = mSymbolManager.createSymbol(Info.type, mSymbolManager.mOutputSlotCount);
  Info.slot = mSymbolManager.mOutputSlotCount;
  mSymbolManager.mOutputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
  mSymbolManager.addOutputSymbol(Info.symbol);
  // Outputs count as used from the start; createUserInput leaves that mark to others.
  markUsed(Info.symbol);
  Info.symbol->setLocation(Decoration.Location, int8_t(Decoration.Component));
  // The three flags don't exclude each other here, whereas a user input with Flat drops
  // NoPerspective.
  if (Decoration.has(DecoFlat))
    Info.symbol->flags |= SymbolFlag::isFlat;
  if (Decoration.has(DecoCentroid))
    Info.symbol->flags |= SymbolFlag::isCentroid;
  if (Decoration.has(DecoNoPerspective))
    Info.symbol->flags |= SymbolFlag::isNoPerspective;
}

} // namespace zcc
