//===- states.h - Shaders that hand a ray to each other -------------------===//
//
// A ray that waits for another shader has all it needs in memory, and its number in a mailbox:
//
//   record    the ray, its candidate and its hit; see RayField
//   stack     launch id, then the frames of the shaders that wait. The last word of a frame is
//             where it begins, the word before it the state in which its shader goes on
//   mailbox   rays that wait for a state, 16 bits each
//
// The compiler cuts a shader where it waits, and calls these functions at the edges.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "trace.h"

#define RAY_CONSTANT(Id, Name, Buffer, FirstByte, Registers, IsNeeded) In##Id,
enum {
#include "../../lib/RayPipeline/Memory/RayConstants.def"
};

// The compiler replaces the calls of these.
ulong getRayData(uint ray, uint field);
ulong getRayStack(uint ray);
uint getRayDataSize(void);
uint getRayNumber(uint place, uint word);
ulong getRayAddress(uint place, uint word);
uint getTableStride(uint table);
uint getSpecializationIndex(void);
uint getFrameSize(void); ///< of the shader's frame; 0 when it never waits
/// Adds 1, and gives what was there. Rays with the same state count the same place.
uint countRay(ulong counter, uint state);
void publishRays(void);
/// From a list of rays. Neighbouring lanes read it together.
uint loadWaitingRay(ulong list, uint lane);
/// Where an intersection shader waits for this any-hit shader.
void scheduleAHit(uint shader);

enum RayField {
  TableIndex = 0,
  StackPointer = 4,
  PayloadPlace = 8,
  CallableDataPlace = 12,
  StructureAddress = 16,
  WorldOrigin = 24,
  RayTMin = 36,
  WorldDirection = 40,
  RayTMax = 52,
  FlagsAndMask = 56,  ///< flags from bit 4 on, mask from bit 16 on
  RecordNumbers = 60, ///< offset and stride of hit groups, from bit 8 on the miss shader's index
  CommittedHit = 64,  ///< t, instance, node
  CurrentHit = 76,
  HitGroup = 88,
  HitKind = 92,
  ObjectRay = 96,
  OutputWords = 120,
  CommittedKind = 196,
  CommittedAttributes = 200 ///< the candidate's attributes are behind them
};

enum {
  NoRay = 0xFFFFFFFFu,
  TraversalState = 1,
  WasAccepted = 0x80000, ///< by the any-hit shader that an intersection shader waits for
  // Stages, as the compiler counts them.
  CallableStage = 3,
  IntersectionStage = 8,
  AnyHitStage = 10
};

static ulong at(uint field) { return getRayData(dummyRayId(), field); }
static ulong inStack(uint place) { return getRayStack(dummyRayId()) + place; }
#define GET(field) WORD(at(field))
#define GETF(field) FLOAT(at(field))
#define SMALL_RAY 216
static uint getAttributeBytes(void) { return getRayDataSize() == SMALL_RAY ? 8 : 32; }

//===----------------------------------------------------------------------===//
// From state to state
//===----------------------------------------------------------------------===//

void scheduleShader(uint ray, uint state) {
  const uint mailbox = WORD(getRayAddress(InContextState, 0) + 4ul * state);
  const uint place = countRay(getRayAddress(InMailboxState, 0) + 4ul * mailbox, state);
  const ulong box =
      getRayAddress(InMailboxState, 2) + umul24(mailbox, getRayNumber(InPipelineState, 2));
  *(__global ushort *)toPointer(box + 2ul * place) = ray;
  publishRays();
}

uint frameOffset(uint ray) { return WORD(getRayData(ray, StackPointer)); }
uint getNextShaderIDFromStack(ulong frame) { return WORD(inStack((uint)frame - 8)); }

void pushFrame(bool isFirst) {
  const uint size = getFrameSize();
  if (!size)
    return;
  const uint old = isFirst ? 0 : GET(StackPointer);
  GET(StackPointer) = old + size;
  WORD(inStack(old + size - 4)) = old;
}
void popFrame(void) {
  if (getFrameSize())
    GET(StackPointer) -= getFrameSize();
}
uint findFrame(void) { return GET(StackPointer) - getFrameSize(); }

/// In which state the shader goes on.
void setNextState(uint state) { WORD(inStack(GET(StackPointer) - 8)) = state; }

/// The record for which a miss or callable shader runs.
void noteRecord(uint index) { GET(TableIndex) = index; }
/// The record of the shader that runs, in its table.
uint currSTI(uint stage) {
  const bool isHit = stage == IntersectionStage || stage == ClosestHitStage || stage == AnyHitStage;
  return GET(isHit ? HitGroup : TableIndex);
}

static ulong getRecord(uint table, uint index) {
  return getRayAddress(table, 0) + umul24(index, getTableStride(table));
}
static ulong getHitRecord(void) { return getRecord(InHitTable, GET(HitGroup)); }

/// The first state of the shader that runs.
uint getBaseShaderID(uint stage) {
  switch (stage) {
  case 0:
    return WORD(getRayAddress(InRaygenTable, 0));
  case MissStage:
    return WORD(getRecord(InMissTable, GET(TableIndex)));
  case CallableStage:
    return WORD(getRecord(InCallableTable, GET(TableIndex)));
  default:
    return WORD(getHitRecord() + 4 * (stage == AnyHitStage         ? AnyHitKind
                                      : stage == IntersectionStage ? IntersectionKind
                                                                   : ClosestHitKind));
  }
}

void scheduleCallable(uint index) {
  index = limitCallableRecord(index);
  noteRecord(index);
  scheduleShader(dummyRayId(), WORD(getRecord(InCallableTable, index)));
}

/// What a miss, closest-hit or callable shader ends with.
void returnToCaller(void) {
  popFrame();
  scheduleShader(dummyRayId(), getNextShaderIDFromStack(GET(StackPointer)));
}

//===----------------------------------------------------------------------===//
// The rays of a launch
//===----------------------------------------------------------------------===//

/// Groups of 8 x 8 rays lie beside each other where the launch has room for them.
static void storeLaunchId(uint ray, uint number) {
  const uint width = getRayNumber(InDispatchState, 1), height = getRayNumber(InDispatchState, 2);
  uint x = number % width, y = number / width % height, z = number / width / height;
  if (!((width | height) & 7)) {
    const uint tile = number >> 6, across = width >> 3, down = height >> 3;
    x = tile % across << 3 | (number & 7);
    y = tile / across % down << 3 | (number >> 3 & 7);
    z = tile / across / down;
  }
  const ulong id = getRayStack(ray);
  WORD(id) = x;
  WORD(id + 4) = y;
  WORD(id + 8) = z;
}

uint findRay(uint lane) {
  if (lane >= getRayNumber(InRayList, 2))
    return NoRay;
  return loadWaitingRay(getRayAddress(InRayList, 0), lane);
}

/// The launch begins with an empty list: each lane starts a ray, as far as there is room.
uint startRay(uint lane) {
  if (getRayNumber(InRayList, 2))
    return findRay(lane);
  if (lane >= getRayNumber(InRaygenState, 0) || lane >= getRayNumber(InRaygenState, 2))
    return NoRay;
  storeLaunchId(lane, lane + getRayNumber(InRaygenState, 1));
  return lane;
}

/// The launch's next ray takes the place of this one.
void finishRay(uint start) {
  const uint started =
      countRay(getRayAddress(InContextState, 2), 0) + getRayNumber(InRaygenState, 2);
  if (started < getRayNumber(InRaygenState, 0)) {
    storeLaunchId(dummyRayId(), started + getRayNumber(InRaygenState, 1));
    scheduleShader(dummyRayId(), start);
  } else {
    publishRays();
  }
}

//===----------------------------------------------------------------------===//
// Tracing
//===----------------------------------------------------------------------===//

static void storeVector(uint field, float3 v) {
  GETF(field) = v.x;
  GETF(field + 4) = v.y;
  GETF(field + 8) = v.z;
}
static float3 loadVector(uint field) {
  return (float3)(GETF(field), GETF(field + 4), GETF(field + 8));
}

void StoreRayInfo(uint2 structure, uint flags, uint mask, uint offset, uint stride, uint miss,
                  float3 origin, float tMin, float3 direction, float tMax) {
  GET(StructureAddress) = structure.x;
  GET(StructureAddress + 4) = structure.y;
  GET(FlagsAndMask) = (flags & 0xFFF) << 4 | (mask & 0xFF) << 16;
  GET(RecordNumbers) = (offset & 15) | (stride & 15) << 4 | (miss & 0xFFFF) << 8;
  storeVector(WorldOrigin, origin);
  GETF(RayTMin) = tMin;
  storeVector(WorldDirection, direction);
  GETF(RayTMax) = tMax;
}
void SetupTraversal(float tMax) {
  GET(OutputWords) = 0;
  GETF(CommittedHit) = tMax;
}
void StorePLCDOffset(uint place, uint category) {
  enum { RayPayload = 30 };
  GET(category == RayPayload ? PayloadPlace : CallableDataPlace) = place;
}
/// Where the caller keeps what it has handed over.
uint getPLCDOffset(bool isPayload) { return GET(isPayload ? PayloadPlace : CallableDataPlace); }

/// The search as a shader of its own.
void traverse(void) {
  struct RayDesc ray;
  ray.origin = (float4)(loadVector(WorldOrigin), GETF(RayTMin));
  ray.direction = (float4)(loadVector(WorldDirection), GETF(RayTMax));
  const uint records = GET(RecordNumbers);
  scheduleShader(dummyRayId(),
                 TraceRayImpl(getSpecializationIndex(), 0, loadAddress(at(StructureAddress)),
                              GET(FlagsAndMask) >> 4 & 0xFFF, GET(FlagsAndMask) >> 16 & 0xFF, &ray,
                              records & 15, records >> 4 & 15, getRayAddress(InHitTable, 0),
                              getTableStride(InHitTable), records >> 8 & 0xFFFF,
                              getRayAddress(InMissTable, 0), getTableStride(InMissTable),
                              at(OutputWords), at(ObjectRay), at(CommittedAttributes), at(HitKind),
                              at(CommittedHit), at(CurrentHit), at(HitGroup), false, 0));
}

//===----------------------------------------------------------------------===//
// Shaders that judge candidates
//===----------------------------------------------------------------------===//

static uint getFlags(void) { return GET(FlagsAndMask) >> 4 & 0xFFF; }

static void commitCurrHitT(void) {
#pragma unroll
  for (uint n = 0; n < 12; n += 4)
    GET(CommittedHit + n) = GET(CurrentHit + n);
  const uint size = getAttributeBytes();
  GET(CommittedAttributes) = GET(CommittedAttributes + size);
  GET(CommittedAttributes + 4) = GET(CommittedAttributes + size + 4);
  if (size == 32)
#pragma unroll
    for (uint n = 8; n < 32; n += 4)
      GET(CommittedAttributes + n) = GET(CommittedAttributes + 32 + n);
  GET(CommittedKind) = GET(HitKind);
}

/// The search is over, and the last hit counts.
static void scheduleClosestHit(void) {
  const ulong record = getHitRecord();
  uint next = WORD(record);
  if (getFlags() & SkipClosestHit)
    next = 0;
  if (next && isInlinedSubstate(next, ClosestHitStage)) {
    const float2 attributes = (float2)(GETF(CommittedAttributes), GETF(CommittedAttributes + 4));
    processInlinedClosestHitOpaqueTri(next, (uint)(record - getRayAddress(InHitTable, 0)),
                                      attributes, 0, false);
    next = 0;
  }
  scheduleShader(dummyRayId(), next ? next : getNextShaderIDFromStack(GET(StackPointer)));
}

/// What an any-hit shader ends with. Exit 0 accepts the hit and ends the search, 1 refuses it, 2
/// accepts it.
void leaveAnyHit(uint exit) {
  const bool isTriangle = GET(HitKind) >= FrontFaceHit;
  if (exit != 1)
    commitCurrHitT();
  if (exit == 0 || (exit == 2 && getFlags() & EndAtFirst)) {
    if (!isTriangle) // the intersection shader waits in vain
      GET(StackPointer) = WORD(inStack(GET(StackPointer) - 4));
    scheduleClosestHit();
    return;
  }
  uint words = GET(OutputWords) & ~(WasAccepted | (isTriangle ? Resumed : 0));
  if (exit == 2)
    words |= Confirmed | (isTriangle ? 0 : WasAccepted);
  GET(OutputWords) = words | (isTriangle ? Resumed : 0);
  scheduleShader(dummyRayId(),
                 isTriangle ? TraversalState : getNextShaderIDFromStack(GET(StackPointer)));
}

/// 0 when the hit doesn't count, 1 when it does, 2 when the search is over.
uint ReportHit(float t, uint kind, const uint *attributes) {
  if (!(t <= GETF(CommittedHit)) || t < GETF(RayTMin))
    return 0;
  GETF(CurrentHit) = t;
  GET(HitKind) = kind;
  const uint anyHit = WORD(getHitRecord() + 4);
  if (pipelineHasNonOpaqueGeometry() && anyHit && GET(OutputWords) & IsNotOpaque) {
    scheduleAHit(anyHit);
    return (GET(OutputWords) & WasAccepted) != 0;
  }
  commitCurrHitT();
  if (!(getFlags() & EndAtFirst)) {
    GET(OutputWords) |= Confirmed;
    return 1;
  }
  popFrame();
  scheduleClosestHit();
  return 2;
}

void returnToTraversal(void) {
  popFrame();
  GET(OutputWords) |= Resumed;
  scheduleShader(dummyRayId(), TraversalState);
}

//===----------------------------------------------------------------------===//
// Built-in variables
//===----------------------------------------------------------------------===//

static uint getHitField(uint stage) { return stage == ClosestHitStage ? CommittedHit : CurrentHit; }

uint getPrimID(void) { return GET(OutputWords + 4); }
uint getInstCustomIdx(void) { return GET(OutputWords + 8); }
uint getGeomIdx(void) { return GET(OutputWords + 12); }
uint getInstID(uint stage) { return GET(getHitField(stage) + 4); }
float3 getWorldRayOri(void) { return loadVector(WorldOrigin); }
float3 getWorldRayDir(void) { return loadVector(WorldDirection); }
float getRayTMin(void) { return GETF(RayTMin); }
float getRayTMax(uint stage) {
  return GETF(stage == MissStage || stage == IntersectionStage ? CommittedHit : getHitField(stage));
}
float getHitT(uint stage) { return GETF(getHitField(stage)); }
uint getHitKind(void) { return GET(HitKind); }
uint getInRayFlags(void) { return getFlags(); }
uint getCullMask(void) { return GET(FlagsAndMask) >> 16 & 0xFF; }
ulong loadAccelStructPtr(void) { return loadAddress(at(StructureAddress)); }

//===--- Of the instance that was hit --------------------------------------===//

#define HAS_SHIFTED_POSITIONS getCompilerOption__Bool(3349)

/// How far the driver has shifted the positions in the instance's tree.
static float3 getShift(uint stage) {
  if (!HAS_SHIFTED_POSITIONS)
    return 0;
  const ulong structure = loadAccelStructPtr();
  const uint instance = getInstID(stage);
  return useIndirectASharp(structure)
             ? getDeltaRootAABB__Physical(getPhysicalInstanceDescASharp(structure, instance))
             : getDeltaRootAABB__Logical(instance, structure >> 32, (uint)structure);
}

static void loadHitTransform(float4 *rows, bool isToObject, uint stage) {
  enum { ToObject = 0, ToWorld = 12 };
  const ulong structure = loadAccelStructPtr();
  const uint instance = getInstID(stage);
  if (useIndirectASharp(structure))
    getInstanceTransform__Physical(rows, getPhysicalInstanceDescASharp(structure, instance),
                                   isToObject);
  else
    getInstanceTransform__Logical(rows, instance, isToObject ? ToObject : ToWorld, structure >> 32,
                                  (uint)structure);
  const float3 shift = getShift(stage);
  if (isToObject)
#pragma unroll
    for (uint row = 0; row < 3; ++row)
      rows[row].w -= shift[row];
  else
#pragma unroll
    for (uint row = 0; row < 3; ++row)
      rows[row].w += rows[row].x * shift.x + rows[row].y * shift.y + rows[row].z * shift.z;
}

static float3 transformRay(float3 v, float isPoint, uint stage) {
  float4 rows[3];
  loadHitTransform(rows, true, stage);
  float3 result;
#pragma unroll
  for (uint row = 0; row < 3; ++row)
    result[row] = rows[row].x * v.x + rows[row].y * v.y + rows[row].z * v.z + rows[row].w * isPoint;
  return result;
}

static float3 getColumn(uint column, bool isToObject, uint stage) {
  float4 rows[3];
  loadHitTransform(rows, isToObject, stage);
  return (float3)(rows[0][column], rows[1][column], rows[2][column]);
}
float3 getObjectToWorld(uint column, uint stage) { return getColumn(column, false, stage); }
float3 getWorldToObject(uint column, uint stage) { return getColumn(column, true, stage); }

/// While candidates are judged the search has left the ray as the instance sees it.
float3 getObjRayOri(uint stage) {
  return stage == ClosestHitStage ? transformRay(getWorldRayOri(), 1, stage)
                                  : loadVector(ObjectRay) - getShift(stage);
}
float3 getObjRayDir(uint stage) {
  return stage == ClosestHitStage ? transformRay(getWorldRayDir(), 0, stage)
                                  : loadVector(ObjectRay + 12);
}

float3 getHiTriangleVertexPosition(uint corner, uint stage) {
  const ulong node = loadAddress(at(OutputWords + 16)) +
                     (ulong)(GET(OutputWords + NodeAt) & 0x1FFFFFFF) * NodeSize;
  const ulong position = node + CornersAt + 12 * corner;
  return (float3)(FLOAT(position), FLOAT(position + 4), FLOAT(position + 8)) - getShift(stage);
}
