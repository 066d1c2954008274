//===- raytracing.cl - Functions that are linked into shaders with rays ----===//
//
// Ray queries and the traces of pipelines. The endings of the names say how a scene is searched:
// __RT begins at the root again after each candidate, in __RT_TTU the traversal unit helps, __PHY
// knows that the structure has an address. The others know the last nodes on their way.
//
//===----------------------------------------------------------------------===//

#define NAME(name) name
#define PROCEED OpRayQueryProceedKHR
#include "rays/instance_questions.h"
#include "rays/questions.h"

#undef NAME
#undef PROCEED
#define NAME(name) name##__RT
#define PROCEED OpRayQueryProceedKHR__RestartTrace
#include "rays/instance_questions.h"
#include "rays/questions.h"

#undef NAME
#undef PROCEED
#define NAME(name) name##__RT_TTU
#define PROCEED OpRayQueryProceedKHR__RT_TTU
#include "rays/instance_questions.h"
#include "rays/questions.h"

#undef NAME
#define NAME(name) name##__PHY
#include "rays/instance_questions.h"
bool proceed__PHY(RayQuery *q) { return findCandidate(q); }

#include "rays/states.h"
