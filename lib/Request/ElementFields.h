//===- ElementFields.h - The fields of the records in a request's lists ---===//
//
// A list comes as the driver's records or as text, and goes into the log as text. Whoever does one
// of these visits the fields in the order of the text. For each field he learns its name there,
// where the driver says that it is in a record, and what it is when the driver has no such field.
//
//   Visit.number(Name, Value, Place, Default, Names)    Names: the text has a name beside the
//   number Visit.flag(Name, Value, Place) Visit.text(Name, Value, Place) Visit.answer(Name, Value)
//   said in texts, never read
//
// Visitor::IsText says whether it's a text. An empty name stands for what texts don't have. The
// text never leaves out what the record has.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_ELEMENTFIELDS_H
#define ZCC_REQUEST_ELEMENTFIELDS_H

#include "Request/CompileData.h"
#include "Request/Options/ValueNames.h"

namespace zcc {

template <typename Visitor>
void visitFields(Visitor &Visit, const CompileData &Data, BindGroupElement &E) {
  constexpr int32_t StorageBuffer = 4;
  Visit.number("shaderStageMask", E.shaderStageMask, Data.BGEShaderStageMaskPtr, 0);
  Visit.number("bindlessIndex", E.bindlessIndex, Data.BGEBindlessIndexPtr);
  Visit.number("elementType", E.elementType, Data.BGEElementTypePtr, NotGiven,
               NameSet::ElementType);
  Visit.number("elementCount", E.elementCount, Data.BGEElementCountPtr, 0);
  Visit.number("elementOffset", E.elementOffset, Data.BGEElementOffsetPtr, 0);
  Visit.number("slotType", E.slotType, Data.BGESlotTypePtr, NotGiven, NameSet::SlotType);
  Visit.flag("subsampled", E.subsampled, Data.BGESubsampledPtr);
  Visit.flag("subsampledCB", E.subsampledCB, Data.BGESubsampledCBPtr);
  Visit.number("unsizedArraySizeIndex", E.unsizedArraySizeIndex, Data.BGEUnsizedArraySizeIndexPtr);
  Visit.number("descriptorSetOffset", E.descriptorSetOffset, Data.BGEDescriptorSetOffsetPtr);
  Visit.number("hwSlot", E.hwSlot, Data.BGEHWSlotPtr);
  // Without it the descriptors of an array lie side by side.
  Visit.number("strideInBytes", E.strideInBytes, Data.BGEStrideInBytesPtr, 0);
  Visit.flag("packedImage", E.packedImage, Data.BGEPackedImagePtr);
  Visit.answer("isSSBO", [&] { return E.elementType == StorageBuffer; });
  Visit.answer("isBindless", [&] { return isBindlessSlot(Data, E.slotType); });
  Visit.flag("isDynamic", E.isDynamic, Data.BGEIsDynamicPtr);
  Visit.flag("isPartiallyBound", E.isPartiallyBound, nullptr);
  Visit.number("dynamicOffsetArrayIndex", E.dynamicOffsetArrayIndex,
               Data.BGEDynamicOffsetArrayIndexPtr);

  Visit.number("", E.baseShaderRegister, Data.BGEBaseShaderRegisterPtr);
  Visit.number("", E.shaderRegisterSpace, Data.BGEShaderRegisterSpacePtr);
  Visit.number("", E.rootTableOffset, Data.BGERootTableOffsetPtr);
  Visit.number("", E.singleBaseOffset, Data.BGESingleBaseOffsetPtr);
  Visit.number("", E.bindlessBaseOffset, Data.BGEBindlessBaseOffsetPtr);
  Visit.number("", E.bindlessBaseIndex, Data.BGEBindlessBaseIndexPtr);
  Visit.flag("", E.isEmulated, Data.BGEIsEmulatedPtr);
  Visit.flag("", E.isUsingSingleBase, Data.BGEIsUsingSingleBasePtr);
}

template <typename Visitor>
void visitFields(Visitor &Visit, const CompileData &Data, AuxBindGroupElement &E) {
  Visit.number("auxDescType", E.auxDescType, Data.ABGEAuxDescTypeBitsPtr, NotGiven,
               NameSet::AuxDescriptorType);
  Visit.number("bindlessIndex", E.bindlessIndex, Data.ABGEBindlessIndexPtr);
  Visit.number("elementOffset", E.elementOffset, Data.ABGEElementOffsetPtr);
  Visit.number("auxBindlessIndex", E.auxBindlessIndex, Data.ABGEAuxBindlessIndexPtr);
  Visit.number("auxDescSetOffset", E.auxDescSetOffset, Data.ABGEAuxDescSetOffsetPtr);
  Visit.number("auxDescStrideInBytes", E.auxDescStrideInBytes, Data.ABGEAuxDescStrideInBytesPtr, 0);
}

template <typename Visitor>
void visitFields(Visitor &Visit, const CompileData &Data, SpecializationElement &E) {
  Visit.number("shaderStageMask", E.shaderStageMask, Data.SpecializationStageMaskPtr, 0);
  Visit.number("resourceCategory", E.resourceCategory, Data.SpecializationResCategoryPtr, NotGiven,
               NameSet::ResourceCategory);
  Visit.number("resourceIdentityType", E.resourceIdentityType, Data.SpecializationResIdentityPtr,
               NotGiven, NameSet::IdentityType);
  if (E.resourceIdentityType == SpecializationElement::ByName)
    Visit.text("resourceIdentity.resourceName", E.resourceName, Data.SpecializationResNamePtr);
  else if (E.resourceIdentityType == SpecializationElement::ById || Visitor::IsText)
    Visit.number("resourceIdentity.resourceConstantId", E.resourceConstantId,
                 Data.SpecializationResConstIdPtr);
}

template <typename Visitor>
void visitFields(Visitor &Visit, const CompileData &Data, ReservedLocation &E) {
  Visit.text("name", E.name, Data.ReservedLocationNamePtr);
  Visit.number("location", E.location, Data.ReservedLocationLocationPtr);
  Visit.number("component", E.component, Data.ReservedLocationComponentPtr);
}

template <typename Visitor>
void visitFields(Visitor &Visit, const CompileData &Data, FragDataBinding &E) {
  Visit.text("name", E.name, Data.FragDataNamePtr);
  Visit.number("location", E.location, Data.FragDataLocationPtr);
  Visit.number("index", E.index, Data.FragDataIndexPtr);
}

template <typename Visitor>
void visitFields(Visitor &Visit, const CompileData &Data, InputAttachment &E) {
  Visit.number("option", E.option, Data.InputAttachmentOptionPtr, 0);
  Visit.number("format", E.format, Data.InputAttachmentFormatPtr, 0);
}

} // namespace zcc

#endif
