"""Valid kernels of any size in LLVM IR for growing_shaders.py: instructions in a row, blocks in one another, functions that call
functions, and long types.

`$` stands for the number of the copy, `~` for the one before it, `^` for the one behind it, and `T` for the type of its values.
A row takes the value `%v~` in the block `%b~` and leaves `%v$` in `%b$`. What stands around others hands them `%v$` from `%b$`,
and gets `%r^` from `%e^`. `%p` is a place in a buffer, `%n` an integer and `%y` another value.
"""
import re

HEAD = '''target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
'''

KERNEL = '''define void @k(T addrspace(1)* %q, i32 %n, T %y ARGUMENTS) "kernel" {
b0:
 call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
 %i = call i32 @llvm.opencl.get.global.id(i32 0)
 %p = getelementptr T, T addrspace(1)* %q, i32 %i
 %v0 = load T, T addrspace(1)* %p
BODY
 store T RESULT, T addrspace(1)* %p
 ret void
}
'''

INTEGERS, FLOATS = 'i8 i16 i32 i64 <4xi32>', 'half float <4xfloat>'
OPERATIONS = {
    'add sub mul udiv srem and xor shl ashr': INTEGERS,
    'fadd fsub fmul fdiv frem': FLOATS,
}
CALLS = '''
ctpop(T V)  ctlz(T V, i1 false)  cttz(T V, i1 true)  bitreverse(T V)  bswap(T V)  abs(T V, i1 false)  smax(T V, T %y)
umin(T V, T %y)  fshl(T V, T %y, T %v0)  uadd.sat(T V, T %y)  ssub.sat(T V, T %y)
'''
FLOAT_CALLS = '''
fma(T V, T %y, T %v0)  sqrt(T V)  floor(T V)  minnum(T V, T %y)  fabs(T V)  copysign(T V, T %y)  sin(T V)  exp2(T V)
rint(T V)  fmuladd(T V, T %y, T V)
'''

# Name, type, text. Instructions are parted by `;`.
ROWS = '''
load and store|float|%l$ = load float, float addrspace(1)* %p; %v$ = fadd float %v~, %l$; store float %v$, float addrspace(1)*
  %p
volatile accesses|float|%l$ = load volatile float, float addrspace(1)* %p; %v$ = fadd float %v~, %l$; store volatile float %v$,
  float addrspace(1)* %p
stores to many places|float|%g$ = getelementptr float, float addrspace(1)* %p, i32 $; %v$ = fadd float %v~, %y; store float %v$,
  float addrspace(1)* %g$
copies in a buffer|i32|%g$ = getelementptr i32, i32 addrspace(1)* %p, i32 $; %v$ = load i32, i32 addrspace(1)* %g$; %h$ =
  getelementptr i32, i32 addrspace(1)* %p, i32 %v~; store i32 %v$, i32 addrspace(1)* %h$
loads of bytes|i8|%g$ = getelementptr i8, i8 addrspace(1)* %p, i32 $; %l$ = load i8, i8 addrspace(1)* %g$; %v$ = add i8 %v~, %l$
chain of loads|i32|%g$ = getelementptr i32, i32 addrspace(1)* %q, i32 %v~; %v$ = load i32, i32 addrspace(1)* %g$
shared memory|i32|%g$ = getelementptr [64 x i32], [64 x i32] addrspace(3)* @shared, i32 0, i32 %v~; %v$ = load i32, i32
  addrspace(3)* %g$; store i32 $, i32 addrspace(3)* %g$
barriers|i32|%g$ = getelementptr [64 x i32], [64 x i32] addrspace(3)* @shared, i32 0, i32 %i; store i32 %v~, i32 addrspace(3)*
  %g$; call void @llvm.tessaly.barrier(i32 3); %v$ = load i32, i32 addrspace(3)* %g$
fences|i32|%v$ = add i32 %v~, $; store i32 %v$, i32 addrspace(1)* %p; fence seq_cst
atomics|i32|%v$ = atomicrmw add i32 addrspace(1)* %p, i32 %v~ seq_cst
shared atomics|i32|%g$ = getelementptr [64 x i32], [64 x i32] addrspace(3)* @shared, i32 0, i32 $; %v$ = atomicrmw xor i32
  addrspace(3)* @lock, i32 %v~ seq_cst
atomic minima of floats|i32|%w$ = atomicrmw umax i32 addrspace(1)* %p, i32 %v~ seq_cst; %v$ = add i32 %w$, 1
exchanges|i32|%w$ = cmpxchg i32 addrspace(1)* %p, i32 %v~, i32 $ seq_cst seq_cst; %v$ = extractvalue {i32, i1} %w$, 0
locks|i32|br label %t$; t$:; %w$ = cmpxchg i32 addrspace(3)* @lock, i32 0, i32 1 seq_cst seq_cst; %c$ = extractvalue {i32, i1}
  %w$, 1; br i1 %c$, label %b$, label %t$; b$:; %l$ = load volatile i32, i32 addrspace(1)* %q; %v$ = add i32 %v~, %l$; store
  volatile i32 %v$, i32 addrspace(1)* %q; %x$ = atomicrmw xchg i32 addrspace(3)* @lock, i32 0 seq_cst
private array|float|%g$ = getelementptr [16 x float], [16 x float]* %a, i32 0, i32 %n; store float %v~, float* %g$; %h$ =
  getelementptr [16 x float], [16 x float]* %a, i32 0, i32 %i; %v$ = load float, float* %h$
fixed elements of an array|float|%g$ = getelementptr [16 x float], [16 x float]* %a, i32 0, i32 3; %l$ = load float, float* %g$;
  %v$ = fadd float %v~, %l$; store float %v$, float* %g$
private arrays|float|%a$ = alloca [4 x float]; %g$ = getelementptr [4 x float], [4 x float]* %a$, i32 0, i32 %n; store float
  %v~, float* %g$; %h$ = getelementptr [4 x float], [4 x float]* %a$, i32 0, i32 %i; %v$ = load float, float* %h$
private variables|float|%a$ = alloca float; store float %v~, float* %a$; %l$ = load float, float* %a$; %v$ = fadd float %l$, %y
geps|float|%g$ = getelementptr float, float addrspace(1)* %g~, i32 %n; %v$ = load float, float addrspace(1)* %g$
geps alone|float|%g$ = getelementptr float, float addrspace(1)* %g~, i32 %n; %v$ = fadd float %v~, 0.0
addresses as numbers|i32|%g$ = inttoptr i32 %v~ to i32 addrspace(1)*; %h$ = getelementptr i32, i32 addrspace(1)* %g$, i32 $; %v$
  = ptrtoint i32 addrspace(1)* %h$ to i32
constant table|i32|%w$ = and i32 %v~, 15; %g$ = getelementptr [16 x i32], [16 x i32] addrspace(2)* @table, i32 0, i32 %w$; %l$ =
  load i32, i32 addrspace(2)* %g$; %v$ = add i32 %l$, $
select|float|%c$ = fcmp ogt float %v~, %y; %w$ = fadd float %v~, %y; %v$ = select i1 %c$, float %w$, float %v~
select of an integer|i32|%c$ = icmp eq i32 %n, $; %v$ = select i1 %c$, i32 $, i32 %v~
select of an address|float|%c$ = icmp eq i32 %n, $; %g$ = select i1 %c$, float addrspace(1)* %p, float addrspace(1)* %g~; %v$ =
  load float, float addrspace(1)* %g$
conditions|i32|%c$ = icmp sgt i32 %v~, $; %d$ = icmp slt i32 %n, $; %f$ = and i1 %c$, %d$; %w$ = zext i1 %f$ to i32; %v$ = xor
  i32 %v~, %w$
if|float|%c$ = fcmp ogt float %v~, %y; br i1 %c$, label %t$, label %b$; t$:; %w$ = fadd float %v~, %y; br label %b$; b$:; %v$ =
  phi float [%v~, %b~], [%w$, %t$]
if else|i32|%c$ = icmp sgt i32 %n, $; br i1 %c$, label %t$, label %f$; t$:; %w$ = add i32 %v~, %y; br label %b$; f$:; %x$ = mul
  i32 %v~, %y; br label %b$; b$:; %v$ = phi i32 [%x$, %f$], [%w$, %t$]
if with a store|float|%c$ = fcmp ogt float %v~, %y; br i1 %c$, label %t$, label %b$; t$:; store float %v~, float addrspace(1)*
  %p; br label %b$; b$:; %v$ = fadd float %v~, %y
jumps|i32|%v$ = add i32 %v~, %y; br label %b$; b$:
ways out|i32|%v$ = mul i32 %v~, %y; %c$ = icmp eq i32 %v$, $; br i1 %c$, label %out, label %b$; b$:
unreachable|i32|%v$ = mul i32 %v~, %y; %c$ = icmp eq i32 %v$, $; br i1 %c$, label %t$, label %b$; t$:; unreachable; b$:
dead blocks|i32|%v$ = mul i32 %v~, %y; br label %b$; t$:; %w$ = add i32 %w$, %y; br label %t$; b$:
undef|i32|%w$ = add i32 undef, %v~; %v$ = xor i32 %w$, %n
freeze|i32|%w$ = freeze i32 %v~; %v$ = mul i32 %w$, %w$
loop|float|br label %l$; l$:; %i$ = phi i32 [0, %b~], [%j$, %l$]; %w$ = phi float [%v~, %b~], [%v$, %l$]; %v$ = fmul float %w$,
  %y; %j$ = add i32 %i$, 1; %c$ = icmp slt i32 %j$, %n; br i1 %c$, label %l$, label %b$; b$:
short loop|float|br label %l$; l$:; %i$ = phi i32 [0, %b~], [%j$, %l$]; %w$ = phi float [%v~, %b~], [%v$, %l$]; %v$ = fmul float
  %w$, %y; %j$ = add i32 %i$, 1; %c$ = icmp slt i32 %j$, 8; br i1 %c$, label %l$, label %b$; b$:
loop over a buffer|i32|br label %l$; l$:; %i$ = phi i32 [0, %b~], [%j$, %l$]; %w$ = phi i32 [%v~, %b~], [%v$, %l$]; %g$ =
  getelementptr i32, i32 addrspace(1)* %p, i32 %i$; %x$ = load i32, i32 addrspace(1)* %g$; %v$ = add i32 %w$, %x$; %j$ = add i32
  %i$, 1; %c$ = icmp slt i32 %j$, %n; br i1 %c$, label %l$, label %b$; b$:
switch|i32|switch i32 %n, label %b$ [i32 $, label %t$ i32 -$, label %t$]; t$:; %w$ = add i32 %v~, %y; br label %b$; b$:; %v$ =
  phi i32 [%v~, %b~], [%w$, %t$]
vector elements|<4 x float>|%w$ = extractelement <4 x float> %v~, i32 %n; %v$ = insertelement <4 x float> %v~, float %w$, i32 %i
shuffles|<4 x float>|%v$ = shufflevector <4 x float> %v~, <4 x float> %y, <4 x i32> <i32 1, i32 6, i32 3, i32 0>
conversions|float|%w$ = fptosi float %v~ to i32; %x$ = sitofp i32 %w$ to half; %v$ = fpext half %x$ to float
wide conversions|i64|%w$ = trunc i64 %v~ to i32; %x$ = sext i32 %w$ to i64; %v$ = mul i64 %x$, %y
bits|float|%w$ = bitcast float %v~ to i32; %x$ = xor i32 %w$, $; %v$ = bitcast i32 %x$ to float
overflow|i32|%w$ = call {i32, i1} @llvm.umul.with.overflow.i32(i32 %v~, i32 %y); %x$ = extractvalue {i32, i1} %w$, 0; %c$ =
  extractvalue {i32, i1} %w$, 1; %v$ = select i1 %c$, i32 $, i32 %x$
structures|i32|%s$ = insertvalue {i32, {i32, i32}} %s~, i32 %v~, 1, 0; %w$ = extractvalue {i32, {i32, i32}} %s$, 1, 1; %v$ = add
  i32 %w$, %y
copies of memory|i32|%g$ = getelementptr i32, i32 addrspace(1)* %p, i32 $; %h$ = bitcast i32 addrspace(1)* %g$ to i8
  addrspace(1)*; call void @llvm.memcpy.p1i8.p1i8.i32(i8 addrspace(1)* %h$, i8 addrspace(1)* %z, i32 64, i1 false); %v$ = add
  i32 %v~, 1
zeros in memory|i32|call void @llvm.memset.p1i8.i32(i8 addrspace(1)* %z, i8 $7, i32 %v~, i1 false); %v$ = add i32 %v~, 1
moved memory|i32|call void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)* %z, i8 addrspace(1)* %z, i32 %v~, i1 false); %v$ = add
  i32 %v~, 1
copies of arrays|i32|%h$ = bitcast i32 addrspace(1)* %p to [999 x i32] addrspace(1)*;
  %w$ = load [999 x i32], [999 x i32] addrspace(1)* %h$; store [999 x i32] %w$, [999 x i32] addrspace(1)* %h$; %v$ = add i32 %v~, 1
arrays without values|i32|%h$ = bitcast i32 addrspace(1)* %p to [999 x i32] addrspace(1)*;
  store [999 x i32] zeroinitializer, [999 x i32] addrspace(1)* %h$; %v$ = add i32 %v~, 1
vectors|i32|%x$ = insertelement <999 x i32> undef, i32 %v~, i32 %n; %w$ = mul <999 x i32> %x$, %x$;
  %v$ = extractelement <999 x i32> %w$, i32 %i
choice of arrays|i32|%w$ = insertvalue [999 x i32] undef, i32 %v~, 7; %x$ = insertvalue [999 x i32] %w$, i32 %n, 5;
  %c$ = icmp eq i32 %n, $; %u$ = select i1 %c$, [999 x i32] %w$, [999 x i32] %x$; %v$ = extractvalue [999 x i32] %u$, 5
calls|i32|%v$ = call i32 @f(i32 %v~)
calls of a structure|i32|%s$ = call {i32, i32} @fs(i32 %v~); %v$ = extractvalue {i32, i32} %s$, 1
huge integers|i128|%w$ = mul i128 %v~, %y; %v$ = add i128 %w$, $
divided huge integers|i128|%v$ = udiv i128 %v~, %y
assumptions|i32|%c$ = icmp sgt i32 %v~, $; call void @llvm.assume(i1 %c$); %v$ = add i32 %v~, %y
'''

# Name, type, what stands in front of the others and behind them.
FRAMES = '''
if|float|%c$ = fcmp ogt float %v~, $.0; br i1 %c$, label %b$, label %e$; b$:; %v$ = fmul float %v~, %y|br label %e$; e$:; %r$ =
  phi float [%v~, %b~], [%r^, %e^]
if else|i32|%c$ = icmp eq i32 %n, $; br i1 %c$, label %b$, label %f$; b$:; %v$ = mul i32 %v~, %y|br label %e$; f$:; %w$ = add
  i32 %v~, $; br label %e$; e$:; %r$ = phi i32 [%w$, %f$], [%r^, %e^]
loop|float|br label %b$; b$:; %i$ = phi i32 [0, %b~], [%j$, %e^]; %v$ = phi float [%v~, %b~], [%r^, %e^]|%j$ = add i32 %i$, 1;
  %c$ = icmp slt i32 %j$, %n; br i1 %c$, label %b$, label %e$; e$:; %r$ = fadd float %r^, 1.0
short loop|float|br label %b$; b$:; %i$ = phi i32 [0, %b~], [%j$, %e^]; %v$ = phi float [%v~, %b~], [%r^, %e^]|%j$ = add i32
  %i$, 1; %c$ = icmp slt i32 %j$, 4; br i1 %c$, label %b$, label %e$; e$:; %r$ = fadd float %r^, 1.0
loop with a way out|i32|br label %h$; h$:; %v$ = phi i32 [%v~, %b~], [%r^, %e^]; %d$ = icmp eq i32 %v$, $; br i1 %d$, label
  %out, label %b$; b$:|%c$ = icmp slt i32 %r^, %n; br i1 %c$, label %h$, label %e$; e$:; %r$ = add i32 %r^, 1
lock|i32|br label %t$; t$:; %g$ = getelementptr [64 x i32], [64 x i32] addrspace(3)* @shared, i32 0, i32 $; %w$ = cmpxchg i32
  addrspace(3)* %g$, i32 0, i32 1 seq_cst seq_cst; %c$ = extractvalue {i32, i1} %w$, 1; br i1 %c$, label %b$, label %t$; b$:;
  %v$ = load volatile i32, i32 addrspace(1)* %p|%x$ = atomicrmw xchg i32 addrspace(3)* %g$, i32 0 seq_cst; br label %e$; e$:;
  %r$ = add i32 %r^, 1
lock in a loop|i32|br label %t$; t$:; %w$ = cmpxchg i32 addrspace(3)* @lock, i32 0, i32 1 seq_cst seq_cst; %c$ = extractvalue
  {i32, i1} %w$, 1; br i1 %c$, label %b$, label %f$; b$:; %v$ = load volatile i32, i32 addrspace(1)* %p|%x$ = atomicrmw xchg i32
  addrspace(3)* @lock, i32 0 seq_cst; br label %f$; f$:; %d$ = phi i1 [false, %t$], [true, %e^]; %u$ = phi i32 [0, %t$], [%r^,
  %e^]; br i1 %d$, label %e$, label %t$; e$:; %r$ = add i32 %u$, 1
switch|i32|switch i32 %n, label %e$ [i32 $, label %b$ i32 -$, label %f$]; b$:; %v$ = mul i32 %v~, %y|br label %e$; f$:; br label
  %e$; e$:; %r$ = phi i32 [%v~, %b~], [%r^, %e^], [$, %f$]
'''

# What computes many values, and what takes them behind that. So all of them live at the same time.
MANY = '''
many values|float|%w$ = fmul float %v0, $.0|%v$ = fadd float %v~, %w$
many loads|i32|%g$ = getelementptr i32, i32 addrspace(1)* %p, i32 $; %w$ = load i32, i32 addrspace(1)* %g$|%v$ = xor i32 %v~, %w$
many loads, then stores|i32|%g$ = getelementptr i32, i32 addrspace(1)* %p, i32 $; %w$ = load i32, i32 addrspace(1)* %g$|
  %h$ = getelementptr i32, i32 addrspace(1)* %q, i32 $; store i32 %w$, i32 addrspace(1)* %h$; %v$ = add i32 %v~, 1
many private variables|float|%a$ = alloca float; store float %v0, float* %a$|%l$ = load float, float* %a$; %v$ = fadd float %v~, %l$
'''

# What is long with a few words: `#` is the size.
LONG = '''
array|float|%b = alloca [# x float]; %g = getelementptr [# x float], [# x float]* %b, i32 0, i32 %n; store float %v0, float* %g;
  %h = getelementptr [# x float], [# x float]* %b, i32 0, i32 %i; %v1 = load float, float* %h
array as a value|i32|%h = bitcast i32 addrspace(1)* %p to [# x i32] addrspace(1)*;
  %w = load [# x i32], [# x i32] addrspace(1)* %h; %x = insertvalue [# x i32] %w, i32 %n, 0;
  store [# x i32] %x, [# x i32] addrspace(1)* %h; %v1 = add i32 %n, 1
bytes as a value|i8|%h = bitcast i8 addrspace(1)* %p to [# x i8] addrspace(1)*; %w = load [# x i8], [# x i8] addrspace(1)* %h;
  %x = insertvalue [# x i8] %w, i8 %v0, 0; store [# x i8] %x, [# x i8] addrspace(1)* %h; %v1 = add i8 %v0, 1
vector|<# x i32>|%v1 = mul <# x i32> %v0, %y
integer|i#|%v1 = mul i# %v0, %y
copy|i32|%h = getelementptr i8, i8 addrspace(1)* %z, i32 #;
  call void @llvm.memcpy.p1i8.p1i8.i32(i8 addrspace(1)* %z, i8 addrspace(1)* %h, i32 #, i1 false); %v1 = add i32 %n, 1
row of zeros|i32|call void @llvm.memset.p1i8.i32(i8 addrspace(1)* %z, i8 0, i32 #, i1 false); %v1 = add i32 %n, 1
move|i32|%h = getelementptr i8, i8 addrspace(1)* %z, i32 4;
  call void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)* %z, i8 addrspace(1)* %h, i32 #, i1 false); %v1 = add i32 %n, 1
'''

# Where a structure stands that holds two others, and so on.
PLACES = '''
variable|%b = alloca S; %g = getelementptr S, S* %b, PATH; store i32 %v0, i32* %g; %v1 = load i32, i32* %g
buffer|%b = bitcast i32 addrspace(1)* %p to S addrspace(1)*; %g = getelementptr S, S addrspace(1)* %b, PATH;
  %v1 = load i32, i32 addrspace(1)* %g
shared memory|%g = getelementptr S, S addrspace(3)* @big, PATH; %v1 = load i32, i32 addrspace(3)* %g|
  @big = internal addrspace(3) global S undef
table|%g = getelementptr S, S addrspace(2)* @big, PATH; %v1 = load i32, i32 addrspace(2)* %g|
  @big = internal addrspace(2) constant S zeroinitializer
value|%b = bitcast i32 addrspace(1)* %p to S addrspace(1)*; %w = load S, S addrspace(1)* %b; store S %w, S addrspace(1)* %b;
  %v1 = add i32 %n, 1
zero|%b = bitcast i32 addrspace(1)* %p to S addrspace(1)*; store S zeroinitializer, S addrspace(1)* %b; %v1 = add i32 %n, 1
'''

# What a function makes of its argument `%x`, with the one before it.
BODIES = {
    'once': ' %a = call i32 @f~(i32 %x)\n %r = xor i32 %a, $\n ret i32 %r\n',
    'twice': ' %a = call i32 @f~(i32 %x)\n %b = xor i32 %a, $\n %r = call i32 @f~(i32 %b)\n ret i32 %r\n',
    'in a loop': '''entry:
 br label %l
l:
 %i = phi i32 [0, %entry], [%j, %l]
 %s = phi i32 [%x, %entry], [%a, %l]
 %a = call i32 @f~(i32 %s)
 %j = add i32 %i, 1
 %c = icmp slt i32 %j, 3
 br i1 %c, label %l, label %e
e:
 ret i32 %a
''',
}

SET_UP = {
    '@lock': '@lock = internal addrspace(3) global i32 undef\n',
    '@shared': '@shared = internal addrspace(3) global [64 x i32] undef\n',
    '@table': '@table = internal addrspace(2) constant [16 x i32] [' + ', '.join(f'i32 {n * n}' for n in range(16)) + ']\n',
    '@f(': 'define i32 @f(i32 %x) noinline {\n %r = mul i32 %x, 3\n ret i32 %r\n}\n',
    '@fs(': '''define {i32, i32} @fs(i32 %x) noinline {
 %r = mul i32 %x, 3
 %s = insertvalue {i32, i32} undef, i32 %x, 0
 %t = insertvalue {i32, i32} %s, i32 %r, 1
 ret {i32, i32} %t
}
''',
}


def number(text, n):
    return text.replace('$', str(n)).replace('~', str(n - 1)).replace('^', str(n + 1))


def read_lines(text):
    """A line goes on where the next one is indented."""
    return [line.split('|') for line in re.sub(r'\n +', ' ', text.strip()).splitlines()]


def format_body(text):
    """A line for each instruction."""
    return '\n'.join(part.strip() if part.endswith(':') else f' {part.strip()}' for part in text.split('; '))


def write_kernel(kind, body, result, functions='', arguments=''):
    """Declares what the body needs."""
    used, first = body + functions, ''
    if '%g0' in body:
        first += f' %g0 = getelementptr {kind}, {kind} addrspace(1)* %p, i32 0\n'
    if '%s0' in body:
        first += ' %s0 = insertvalue {i32, {i32, i32}} undef, i32 %n, 1, 1\n'
    if '%z' in body:
        first += f' %z = bitcast {kind} addrspace(1)* %p to i8 addrspace(1)*\n'
    if '%a,' in body:
        first += ' %a = alloca [16 x float]\n'
    if '%out' in body:
        body += '\n br label %out\nout:'
        result = '%y'
    text = (HEAD + ''.join(line for name, line in SET_UP.items() if name in used) + functions +
            re.sub(r'\bT\b', kind, KERNEL).replace('BODY', first + body).replace('RESULT', result).replace('ARGUMENTS', arguments))
    declarations = {name: (answer, ', '.join(re.sub(r' (<[^<>]*>|\S+)$', '', argument)
                                             for argument in re.split(r', (?![^<]*>)', values)))
                    for answer, name, values in set(re.findall(r'call ([^@\n]+) @(llvm\.[\w.]+)\((.*)\)', text))}
    return text + ''.join(f'declare {answer} @{name}({kinds})' + (' convergent' if 'barrier' in name else '') + '\n'
                          for name, (answer, kinds) in sorted(declarations.items()))


def write_row(text, size):
    text = format_body(text)
    return '\n'.join(number(text, n) for n in range(1, size + 1))


def repeat(kind, text):
    return lambda size: write_kernel(kind, write_row(text, size), f'%v{size}')


def nest(kind, before, behind):
    before, behind = format_body(before), format_body(behind)

    def write(size):
        inside = format_body(f'br label %e^; e^:; %r^ = {"fadd" if kind == "float" else "add"} {kind} %v$, %y')
        parts = [number(before, n) for n in range(1, size + 1)] + [number(inside, size)]
        return write_kernel(kind, '\n'.join(parts + [number(behind, n) for n in range(size, 0, -1)]), '%r1')
    return write


def return_structure(text):
    """The same function, with its number in a structure."""
    text = re.sub(r'(%\w+) = call i32 (.*)', r'\1s = call {i32, i32} \2\n \1 = extractvalue {i32, i32} \1s, 1', text)
    return re.sub(r'ret i32 (%\w+)', r'%both = insertvalue {i32, i32} undef, i32 \1, 1\n ret {i32, i32} %both', text)


def call_functions(body, attributes='', structure=False, lock=False):
    """Each function calls the one before it."""
    last, call, answer = ' %r = mul i32 %x, %x\n ret i32 %r\n', ' %r = call i32 @f$(i32 %v0)', 'i32'
    if structure:
        body, last, call, answer = *map(return_structure, (body, last, call)), '{i32, i32}'
    if lock:
        call += '\n' + next(number(format_body(text), 1) for name, _, text in read_lines(ROWS) if name == 'locks')

    def write(size):
        functions = ''.join(f'define {answer} @f{n}(i32 %x) {attributes} {{\n{number(body if n else last, n)}}}\n'
                            for n in range(size + 1))
        return write_kernel('i32', number(call, size), '%r', functions)
    return write


def write_many(kind, *texts):
    texts = [format_body(text) for text in texts]

    def write(size):
        return write_kernel(kind, '\n'.join(number(text, n) for text in texts for n in range(1, size + 1)), f'%v{size}')
    return write


def write_long(kind, text):
    return lambda size: write_kernel(kind.replace('#', str(size)), format_body(text.replace('#', str(size))), '%v1')


def write_switch(size):
    cases = ' '.join(f'i32 {n}, label %t{n}' for n in range(size))
    blocks = '\n'.join(f't{n}:\n %w{n} = mul i32 %v0, {n * n + 3}\n br label %e' for n in range(size))
    phi = ', '.join(f'[%w{n}, %t{n}]' for n in range(size))
    return write_kernel('i32', f' switch i32 %n, label %e [{cases}]\n{blocks}\ne:\n %v1 = phi i32 [0, %b0], {phi}', '%v1')


def write_switch_of_constants(size):
    cases = ' '.join(f'i32 {n}, label %t{n}' for n in range(size))
    blocks = '\n'.join(f't{n}:\n br label %e' for n in range(size))
    phi = ', '.join(f'[{n * n % 1000}, %t{n}]' for n in range(size))
    return write_kernel('i32', f' switch i32 %n, label %e [{cases}]\n{blocks}\ne:\n %v1 = phi i32 [0, %b0], {phi}', '%v1')


def write_state_machine(size):
    """Each state goes to any other."""
    cases = ' '.join(f'i32 {n}, label %t{n}' for n in range(size))
    blocks = '\n'.join(f't{n}:\n %w{n} = mul i32 %s, {n + 3}\n br label %l' for n in range(size))
    phi = ', '.join(f'[%w{n}, %t{n}]' for n in range(size))
    return write_kernel('i32', f' br label %l\nl:\n %s = phi i32 [%v0, %b0], {phi}\n %c = and i32 %s, 4095\n'
                               f' switch i32 %c, label %e [{cases}]\n{blocks}\ne:\n %v1 = add i32 %s, 1', '%v1')


def write_gotos(size):
    """Blocks that go on or back, as no front end with structured loops writes them."""
    blocks = '\n'.join(f't{n}:\n %v{n + 1} = load volatile i32, i32 addrspace(1)* %p\n %c{n} = icmp sgt i32 %v{n + 1}, {n}\n'
                       f' br i1 %c{n}, label %t{n + 1}, label %t{n * 7 % size}' for n in range(size))
    return write_kernel('i32', f' br label %t0\n{blocks}\nt{size}:', '%y')


def write_arguments(size):
    arguments = ''.join(f', i32 %x{n}' for n in range(1, size + 1))
    return write_kernel('i32', write_row('%v$ = add i32 %v~, %x$', size), f'%v{size}', arguments=arguments)


def write_buffers(size):
    arguments = ''.join(f', i32 addrspace(1)* %x{n}' for n in range(1, size + 1))
    body = write_row('%w$ = load i32, i32 addrspace(1)* %x$; %v$ = add i32 %v~, %w$; store i32 %v$, i32 addrspace(1)* %x$', size)
    return write_kernel('i32', body, f'%v{size}', arguments=arguments)


def write_function_arguments(size):
    kinds = ', '.join(f'i32 %x{n}' for n in range(size + 1))
    body = write_row('%v$ = mul i32 %v~, %x$', size)
    functions = f'define i32 @g({kinds}) noinline {{\n %v0 = add i32 %x0, 1\n{body}\n ret i32 %v{size}\n}}\n'
    values = ', '.join(f'i32 {n}' if n % 2 else 'i32 %v0' for n in range(size + 1))
    return write_kernel('i32', f' %r = call i32 @g({values})', '%r', functions)


def write_deep_structure(count, body, variable=''):
    """Two of the last structure in each. `S` stands for the type, and `PATH` for the way to its last number."""
    def write(size):
        types = f'%t0 = type {{[{count} x i32]}}\n'
        types += ''.join(f'%t{n} = type {{%t{n - 1}, %t{n - 1}}}\n' for n in range(1, size + 1))
        lines = [re.sub(r'\bPATH\b', 'i32 0' + ', i32 1' * size + ', i32 0, i32 0', re.sub(r'\bS\b', f'%t{size}', text))
                 for text in (variable, format_body(body))]
        return write_kernel('i32', lines[1], '%v1', f'{types}{lines[0]}\n')
    return write


def write_table(size):
    numbers = ', '.join(f'i32 {n * n % 1000}' for n in range(size))
    body = format_body(f'%h = getelementptr [{size} x i32], [{size} x i32] addrspace(2)* @t, i32 0, i32 %n; '
                       '%v1 = load i32, i32 addrspace(2)* %h')
    return write_kernel('i32', body, '%v1', f'@t = internal addrspace(2) constant [{size} x i32] [{numbers}]\n')


def write_tables(size):
    tables = ''.join(f'@t{n} = internal addrspace(2) constant [4 x i32] [i32 {n}, i32 1, i32 2, i32 3]\n'
                     for n in range(1, size + 1))
    body = write_row('%h$ = getelementptr [4 x i32], [4 x i32] addrspace(2)* @t$, i32 0, i32 %n; '
                     '%l$ = load i32, i32 addrspace(2)* %h$; %v$ = add i32 %v~, %l$', size)
    return write_kernel('i32', body, f'%v{size}', tables)


def write_shared_variables(size):
    variables = ''.join(f'@t{n} = internal addrspace(3) global i32 undef\n' for n in range(1, size + 1))
    body = write_row('%l$ = load i32, i32 addrspace(3)* @t$; %v$ = add i32 %v~, %l$; store i32 %v$, i32 addrspace(3)* @t$', size)
    return write_kernel('i32', body, f'%v{size}', variables)


def write_chosen_images(size):
    """Each second choice between two images is read from."""
    image = '%opencl.image2d_t addrspace(1)*'
    body = """%c$ = icmp eq i32 %n, $; %j$ = select i1 %c$, IMAGE %x, IMAGE %m~; %d$ = icmp eq i32 %i, $;
 %m$ = select i1 %d$, IMAGE %x, IMAGE %j$; %w$ = call <4 x float> @read(IMAGE %m$); %v$ = fadd <4 x float> %v~, %w$"""
    kinds = f'<4 x float> addrspace(1)*, i32, <4 x float>, {image}, {image}'
    start = f"""%opencl.image2d_t = type opaque
!opencl.kernels = !{{!0}}
!0 = !{{void ({kinds})* @k, !1}}
!1 = !{{!"arg_name_type", !"float4*", !"int", !"float4", !"image2d_t", !"image2d_t"}}
define <4 x float> @read({image} %m) {{
 %r = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32({image} %m, <2 x i32> zeroinitializer, i32 16,\
 <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
 ret <4 x float> %r
}}
"""
    body = write_row(body.replace('IMAGE', image).replace('\n', ''), size)
    return write_kernel('<4 x float>', body, f'%v{size}', start, f', {image} %m0, {image} %x')


def write_kernels(size):
    """Many kernels in one module."""
    text = write_kernel('i32', ' %v1 = mul i32 %v0, %y', '%v1')
    start = text.index('define void @k')
    end = text.index('}\n', start) + 2
    return text[:start] + ''.join(text[start:end].replace('@k', f'@k{n}') for n in range(size)) + text[end:]


def get_patterns():
    patterns = {}
    for names, kinds in OPERATIONS.items():
        for name in names.split():
            for kind in kinds.split():
                kind = kind.replace('x', ' x ')
                patterns[f'{name} {kind}'] = repeat(kind, f'%v$ = {name} {kind} %v~, %y')
    for texts, kinds in ((CALLS, ('i32', 'i64')), (FLOAT_CALLS, ('float', 'half'))):
        for text in re.findall(r'\S+\(.*?\)', texts):
            name, values = text.split('(', 1)
            for kind in kinds:
                call = f'llvm.{name}.{ {"float": "f32", "half": "f16"}.get(kind, kind)}({values}'
                patterns[f'{name} {kind}'] = repeat(kind, re.sub(r'\bT\b', kind, f'%v$ = call T @{call}').replace(' V', ' %v~'))
    patterns.update({name: repeat(kind, text) for name, kind, text in read_lines(ROWS)})
    patterns.update({f'{name} in one another': nest(kind, before, behind) for name, kind, before, behind in read_lines(FRAMES)})
    for name, body in BODIES.items():
        for attributes in ('noinline', 'alwaysinline', ''):
            patterns[f'{attributes or "plain"} functions that call {name}'] = call_functions(body, attributes)
        patterns[f'structures from functions that call {name}'] = call_functions(body, 'noinline', structure=True)
        patterns[f'functions that call {name} beside a lock'] = call_functions(body, 'noinline', lock=True)
    patterns.update({name: write_many(kind, first, last) for name, kind, first, last in read_lines(MANY)})
    for name, *texts in read_lines(PLACES):
        for count, size in enumerate(('empty ', '')):
            patterns[f'two {size}structures in each, {name}'] = write_deep_structure(count, *texts)
    patterns.update({f'long {name}': write_long(kind, text) for name, kind, text in read_lines(LONG)})
    patterns.update({
        'switch with cases': write_switch, 'switch between constants': write_switch_of_constants,
        'state machine': write_state_machine, 'gotos': write_gotos, 'arguments': write_arguments, 'buffers': write_buffers,
        'arguments of a function': write_function_arguments,
        'long table': write_table, 'tables': write_tables, 'shared variables': write_shared_variables, 'kernels': write_kernels,
        'chosen images': write_chosen_images,
    })
    return {f'kernel: {name}': write for name, write in patterns.items()}
