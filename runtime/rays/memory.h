//===- memory.h - Types of these functions, and how they read memory ------===//

#pragma once

typedef unsigned char uchar;
typedef unsigned short ushort;
typedef unsigned int uint;
typedef unsigned long ulong;
typedef uint uint2 __attribute__((ext_vector_type(2)));
typedef uint uint3 __attribute__((ext_vector_type(3)));
typedef uint uint4 __attribute__((ext_vector_type(4)));
typedef uint uint8 __attribute__((ext_vector_type(8)));
typedef uint uint16 __attribute__((ext_vector_type(16)));
typedef float float2 __attribute__((ext_vector_type(2)));
typedef float float3 __attribute__((ext_vector_type(3)));
typedef float float4 __attribute__((ext_vector_type(4)));
typedef float float8 __attribute__((ext_vector_type(8)));

#define PURE __attribute__((const))
/// The compiler replaces the calls, so nothing may be concluded from the body.
#define REPLACED __attribute__((weak))

/// Code that would otherwise be copied to all its callers already here.
#define SHARED __attribute__((noinline))

/// A cast. An address has 64 bits here, also where the shader's pointers are shorter.
PURE __global char *toPointer(ulong address);

#define WORD(address) (*(__global uint *)toPointer(address))
#define FLOAT(address) (*(__global float *)toPointer(address))
#define ROW(address) (*(__global float4 *)toPointer(address))

static ulong join(uint low, uint high) { return low | (ulong)high << 32; }
static ulong loadAddress(ulong at) { return join(WORD(at), WORD(at + 4)); }

/// Constants of the compile, by the number of the option.
PURE bool getCompilerOption__Bool(uint option);
PURE uchar getCompilerOption__UInt8(uint option);
#define HAS_PACKED_LEAVES getCompilerOption__Bool(2698)
#define IS_REORDERED (getCompilerOption__UInt8(2699) == 1)
#define HAS_OWN_STRIDE getCompilerOption__Bool(3379)
