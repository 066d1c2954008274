#!/usr/bin/env python3
"""Writes LLVM's register tables from Registers.def.

  gen_registers.py Registers.def ZGPUGenRegisterInfo.inc

Why not llvm-tblgen: it numbers registers and classes in an order of its own. Ours are fixed, because
hints, dumps and shader objects store them. The sections of the file and the encoding of its lists
are the same as llvm-tblgen's.

Behind the registers of Registers.def come the constant file's, CONST_FULL full and CONST_HALF half
components. LLVM's use lists need an entry for each register that an operand can name.
"""
import re, sys

CONST_FULL, CONST_HALF = 4096, 4096
HI, LO = 1, 2                                   # sub-register indices; lane masks are 1 and 2 as well


def read_rows(path):
    """The rows of the file: {'REGISTER': [[name, printed name, ...], ...], ...}"""
    rows = {}
    text = re.sub(r'^(//|#).*$', '', open(path).read(), flags=re.M)
    for kind, body in re.findall(r'^([A-Z_]+)\((.*?)\)$', text, re.M | re.S):
        cells = re.findall(r'"([^"]*)"|([^\s,"]+)', body)
        rows.setdefault(kind, []).append([a or b for a, b in cells])
    return rows


class Register:
    def __init__(self, number, name, cls, encoding, debug):
        self.number, self.name, self.cls = number, name, cls
        self.encoding, self.debug = int(encoding), int(debug)
        self.halves, self.whole = [], None      # lo and hi half; the register that this is a half of


def read_registers(rows):
    registers = [None] + [Register(i, name, cls, encoding, debug)
                          for i, (name, _, cls, encoding, debug) in enumerate(rows, 1)]
    by_name = {r.name: r for r in registers[1:]}
    letters = 'abcd'
    for whole in registers[1:]:                 # R0_a holds HR0_a and HR0_b
        found = re.fullmatch(r'(R|PR|UR|VR|ER)(\d+)_([a-d])', whole.name)
        if not found:
            continue
        family, first = 'H' + found[1], 32 if found[1] == 'VR' else 0
        lo = 2 * (4 * (int(found[2]) - first) + letters.index(found[3])) + 4 * first
        names = [f'{family}{e // 4}_{letters[e % 4]}' for e in (lo, lo + 1)]
        if all(name in by_name for name in names):
            whole.halves = [by_name[name] for name in names]
            for half in whole.halves:
                half.whole = whole
    for count, prefix, cls in (CONST_FULL, 'C', 'FullCC'), (CONST_HALF, 'HC', 'HalfCC'):
        for n in range(count):
            registers.append(Register(len(registers), f'{prefix}{n // 4}_{"xyzw"[n % 4]}', cls, n, -1))
    return registers, by_name


class Class:
    def __init__(self, number, row, by_name):
        self.number = number
        self.name, size, alignment, types, members, supers, weight, limit, sets = row
        self.size, self.alignment = 8 * int(size), 8 * int(alignment)
        self.types, self.supers, self.sets = types.split(), supers.split(), sets.split()
        self.weight, self.limit, self.members = int(weight), int(limit), []
        in_order = list(by_name.values())
        for part in members.split():
            first, _, last = part.partition('-')
            first, last = by_name[first], by_name[last or first]
            self.members += in_order[first.number - 1:last.number]


class Pool:
    """Lists that stand one after another in an array; equal ones only once."""
    def __init__(self):
        self.items, self.found = [], {}

    def add(self, items):
        if tuple(items) not in self.found:
            self.found[tuple(items)] = len(self.items)
            self.items += items
        return self.found[tuple(items)]


def differences(start, numbers):
    """Each number as its distance from the one before, in 16 bits, with 0 behind the last one."""
    return [(b - a) % 65536 for a, b in zip([start] + numbers, numbers)] + [0]


def array(items, line=16):
    items = list(map(str, items))
    return '{\n' + ''.join('  ' + ', '.join(items[i:i + line]) + ',\n' for i in range(0, len(items), line)) + '}'


def strings(names):
    """A string pool and the offset of each name."""
    offsets, offset = [], 0
    for name in names:
        offsets.append(offset)
        offset += len(name) + 1
    return '\n' + '\n'.join(f'  "{name}\\0"' for name in names), offsets


def subclass_masks(cls, classes, with_half):
    """The subclasses of cls, then for each index the classes whose halves are all in cls."""
    members = set(cls.members)
    masks = [sum(1 << c.number for c in classes if c is cls or cls.name in c.supers)]
    sequence = []
    for index, half in (HI, 1), (LO, 0):
        mask = sum(1 << c.number for c in classes
                   if with_half[c] and all(r.halves[half] in members for r in c.members))
        if mask:
            masks.append(mask)
            sequence.append(index)
    return masks, sequence + [0]


def write(out, registers, named, classes, limits):
    table = registers[1:named + 1]
    with_half = {c: all(r.halves for r in c.members) for c in classes}
    by_class = {c.name: c for c in classes}

    # Units: what can't be split further. A register with halves consists of theirs.
    units, unit_of = [], {}
    for r in registers[1:]:
        if not r.halves:
            unit_of[r] = len(units)
            units.append(r)

    lists, descriptors = Pool(), []
    lists.add([0])
    names, name_offsets = strings([''] + [r.name for r in registers[1:]])
    for r, offset in zip(registers[1:], name_offsets[1:]):
        own_units = [unit_of[half] for half in r.halves] or [unit_of[r]]
        subs = lists.add(differences(r.number, [half.number for half in r.halves]))
        supers = lists.add(differences(r.number, [r.whole.number] if r.whole else []))
        unit_list = lists.add(differences(r.number, own_units))
        descriptors.append(f'{{{offset}, {subs}, {supers}, {0 if r.halves else 2}, {unit_list << 4 | 1}, {2 if r.halves else 0}}}')

    enum = '\n'.join(f'  {r.name} = {r.number},' for r in table)
    class_ids = '\n'.join(f'  {c.name}RegClassID = {c.number},' for c in classes)
    out.write(f'''// Written by gen_registers.py. Its rows are in Registers.def.

#ifdef GET_REGINFO_ENUM
#undef GET_REGINFO_ENUM
namespace llvm {{
class MCRegisterClass;
extern const MCRegisterClass ZGPUMCRegisterClasses[];
namespace ZGPU {{
enum : unsigned {{
  NoRegister,
  NOREG = NoRegister,
{enum}
  NUM_TABLE_REGS = {len(table) + 1},
  CONST_FULL0 = NUM_TABLE_REGS, // the first component of the constant file
  NUM_CONST_FULL = {CONST_FULL},
  CONST_HALF0 = CONST_FULL0 + NUM_CONST_FULL,
  NUM_CONST_HALF = {CONST_HALF},
  NUM_TARGET_REGS = CONST_HALF0 + NUM_CONST_HALF
}};
enum : unsigned {{
{class_ids}
  NUM_REG_CLASSES
}};
enum : unsigned {{ NoSubRegister, sub_half_hi, sub_half_lo, NUM_TARGET_SUBREGS }};
}} // namespace ZGPU
}} // namespace llvm
#endif

#ifdef GET_REGINFO_HEADER
#undef GET_REGINFO_HEADER
#include "llvm/CodeGen/TargetRegisterInfo.h"
namespace llvm {{
struct ZGPUGenRegisterInfo : TargetRegisterInfo {{
  explicit ZGPUGenRegisterInfo(unsigned ReturnAddress);
  unsigned composeSubRegIndicesImpl(unsigned, unsigned) const override;
  LaneBitmask composeSubRegIndexLaneMaskImpl(unsigned, LaneBitmask) const override;
  LaneBitmask reverseComposeSubRegIndexLaneMaskImpl(unsigned, LaneBitmask) const override;
  const TargetRegisterClass *getSubClassWithSubReg(const TargetRegisterClass *, unsigned) const override;
  const RegClassWeight &getRegClassWeight(const TargetRegisterClass *) const override;
  unsigned getRegUnitWeight(unsigned) const override;
  unsigned getNumRegPressureSets() const override;
  const char *getRegPressureSetName(unsigned) const override;
  unsigned getRegPressureSetLimit(const MachineFunction &, unsigned) const override;
  const int *getRegClassPressureSets(const TargetRegisterClass *) const override;
  const int *getRegUnitPressureSets(unsigned) const override;
  ArrayRef<const char *> getRegMaskNames() const override {{ return None; }}
  ArrayRef<const uint32_t *> getRegMasks() const override {{ return None; }}
}};
namespace ZGPU {{
''')
    for c in classes:
        out.write(f'extern const TargetRegisterClass {c.name}RegClass;\n')

    out.write('''} // namespace ZGPU
} // namespace llvm
#endif

#ifdef GET_REGINFO_MC_DESC
#undef GET_REGINFO_MC_DESC
namespace llvm {
''')
    out.write(f'static const MCPhysReg ZGPURegDiffLists[] = {array(lists.items)};\n')
    out.write('static const LaneBitmask ZGPULaneMaskLists[] = {LaneBitmask(0), LaneBitmask::getAll(), LaneBitmask(2), LaneBitmask(1), LaneBitmask::getAll()};\n')
    out.write(f'static const uint16_t ZGPUSubRegIdxLists[] = {{{LO}, {HI}, 0}};\n')
    out.write('static const MCRegisterInfo::SubRegCoveredBits ZGPUSubRegIdxRanges[] = {{65535, 65535}, {16, 16}, {0, 16}};\n')
    out.write(f'static const char ZGPURegStrings[] = {names};\n')
    out.write(f'static const MCRegisterDesc ZGPURegDesc[] = {array(["{0, 0, 0, 0, 0, 0}"] + descriptors, 4)};\n')
    out.write(f'static const MCPhysReg ZGPURegUnitRoots[][2] = {array((f"{{{u.number}}}" for u in units))};\n')
    out.write(f'static const uint16_t ZGPURegEncodingTable[] = {array([0] + [r.encoding for r in registers[1:]])};\n')
    class_names, class_offsets = strings([c.name for c in classes])
    out.write(f'static const char ZGPURegClassStrings[] = {class_names};\n')
    records = []
    for c, offset in zip(classes, class_offsets):
        contained = {r.number for r in c.members}
        if c.name in ('FullCC', 'HalfCC'):      # they contain the whole constant file, but allocate nothing of it
            contained |= {r.number for r in registers[1:] if r.cls == c.name}
        bits = [sum(1 << b for b in range(8) if byte * 8 + b in contained) for byte in range(max(contained) // 8 + 1)]
        out.write(f'static const MCPhysReg {c.name}Members[] = {array(r.number for r in c.members)};\n')
        out.write(f'static const uint8_t {c.name}Bits[] = {array(bits)};\n')
        records.append(f'{{{c.name}Members, {c.name}Bits, {offset}, {len(c.members)}, sizeof({c.name}Bits), {c.number}, {c.size}, 1, true}}')
    out.write(f'extern const MCRegisterClass ZGPUMCRegisterClasses[] = {array(records, 1)};\n')

    def pairs(items):
        return array((f'{{{a}U, {b}U}}' for a, b in sorted(items)), 8)
    debug = [(r.number, r.debug) for r in table if r.debug >= 0]
    preferred = {}                              # several files share the numbers; the merged one is the usual one
    for r in sorted(table, key=lambda r: r.cls not in ('FullRC', 'HalfRC')):
        if r.debug >= 0:
            preferred.setdefault(r.debug, r.number)
    out.write(f'static const MCRegisterInfo::DwarfLLVMRegPair ZGPUToDwarf[] = {pairs(debug)};\n')
    out.write(f'static const MCRegisterInfo::DwarfLLVMRegPair ZGPUFromDwarf[] = {pairs(preferred.items())};\n')
    out.write(f'''void InitZGPUMCRegisterInfo(MCRegisterInfo *RI, unsigned ReturnAddress) {{
  RI->InitMCRegisterInfo(ZGPURegDesc, {len(registers)}, ReturnAddress, 0, ZGPUMCRegisterClasses, {len(classes)}, ZGPURegUnitRoots, {len(units)},
                         ZGPURegDiffLists, ZGPULaneMaskLists, ZGPURegStrings, ZGPURegClassStrings, ZGPUSubRegIdxLists, 3,
                         ZGPUSubRegIdxRanges, ZGPURegEncodingTable);
  for (bool IsEH : {{false, true}}) {{
    RI->mapLLVMRegsToDwarfRegs(ZGPUToDwarf, array_lengthof(ZGPUToDwarf), IsEH);
    RI->mapDwarfRegsToLLVMRegs(ZGPUFromDwarf, array_lengthof(ZGPUFromDwarf), IsEH);
  }}
}}
}} // namespace llvm
#endif

#ifdef GET_REGINFO_TARGET_DESC
#undef GET_REGINFO_TARGET_DESC
namespace llvm {{
void InitZGPUMCRegisterInfo(MCRegisterInfo *RI, unsigned ReturnAddress);
static const LaneBitmask HalfLaneMasks[] = {{LaneBitmask::getAll(), LaneBitmask(1), LaneBitmask(2)}};
static const char *const HalfNames[] = {{"sub_half_hi", "sub_half_lo", ""}};
static const TargetRegisterClass *const NoClasses[] = {{nullptr}};
''')
    types, sequences = Pool(), Pool()
    infos = []
    for c in classes:
        start = types.add([f'MVT::{t}' for t in c.types] + ['MVT::Other'])
        infos.append(f'{{{c.size}, {c.size}, {c.alignment}, ValueTypes + {start}}}')
    out.write(f'static const MVT::SimpleValueType ValueTypes[] = {array(types.items)};\n')
    out.write(f'static const TargetRegisterInfo::RegClassInfo RegClassInfos[] = {array(infos, 1)};\n')
    bodies = []
    for c in classes:
        masks, sequence = subclass_masks(c, classes, with_half)
        out.write(f'static const uint32_t {c.name}SubClassMask[] = {array(map(hex, masks))};\n')
        if c.supers:
            out.write(f'static const TargetRegisterClass *const {c.name}Superclasses[] = '
                      f'{array([f"&ZGPU::{s}RegClass" for s in c.supers] + ["nullptr"], 1)};\n')
        lanes = 3 if any(r.halves for r in c.members) else 1
        bodies.append(f'extern const TargetRegisterClass {c.name}RegClass = {{&ZGPUMCRegisterClasses[{c.number}], {c.name}SubClassMask, '
                      f'SuperRegIdxSeqs + {sequences.add(sequence)}, LaneBitmask({lanes}), 0, 0, {str(lanes == 3).lower()}, '
                      f'{str(with_half[c]).lower()}, {c.name + "Superclasses" if c.supers else "NoClasses"}, nullptr}};\n')
    out.write(f'static const uint16_t SuperRegIdxSeqs[] = {array(sequences.items)};\n')
    out.write('namespace ZGPU {\n' + ''.join(bodies) + '} // namespace ZGPU\n')
    out.write(f'static const TargetRegisterClass *const RegisterClasses[] = {array((f"&ZGPU::{c.name}RegClass" for c in classes), 1)};\n')
    out.write(f'static const uint8_t CostPerUse[{len(registers)}] = {{}};\n')
    allocatable = {m.number for c in classes for m in c.members}
    out.write(f'static const bool InAllocatableClass[] = {array((int(i in allocatable) for i in range(len(registers))), 32)};\n')
    out.write('static const TargetRegisterInfoDesc RegInfoDesc = {CostPerUse, 1, InAllocatableClass};\n')

    def largest_with_half(c):                   # ID + 1 of the largest subclass whose members all have halves
        found = [s for s in classes if (s is c or c.name in s.supers) and with_half[s]]
        return 1 + max(found, key=lambda s: len(s.members)).number if found else 0
    pressure = Pool()
    class_sets = [pressure.add(c.sets + ['-1']) for c in classes]
    unit_weights = [by_class[u.cls].weight for u in units]
    unit_sets = [class_sets[by_class[u.cls].number] for u in units]
    out.write(f'''static const int PressureSets[] = {array(pressure.items)};
static const uint8_t UnitWeights[] = {array(unit_weights, 32)};
static const uint8_t UnitSets[] = {array(unit_sets, 32)};

ZGPUGenRegisterInfo::ZGPUGenRegisterInfo(unsigned ReturnAddress)
    : TargetRegisterInfo(&RegInfoDesc, RegisterClasses, RegisterClasses + {len(classes)}, HalfNames, HalfLaneMasks,
                         LaneBitmask::getAll(), RegClassInfos) {{
  InitZGPUMCRegisterInfo(this, ReturnAddress);
}}
// A half has no halves, so there is nothing to compose.
unsigned ZGPUGenRegisterInfo::composeSubRegIndicesImpl(unsigned, unsigned) const {{ return 0; }}
LaneBitmask ZGPUGenRegisterInfo::composeSubRegIndexLaneMaskImpl(unsigned Index, LaneBitmask Mask) const {{
  assert(Index - 1 < 2 && "Subregister index out of bounds");
  return Index == ZGPU::sub_half_hi ? Mask : LaneBitmask(Mask.getAsInteger() << 1);
}}
LaneBitmask ZGPUGenRegisterInfo::reverseComposeSubRegIndexLaneMaskImpl(unsigned Index, LaneBitmask Mask) const {{
  assert(Index - 1 < 2 && "Subregister index out of bounds");
  Mask &= getSubRegIndexLaneMask(Index);
  return Index == ZGPU::sub_half_hi ? Mask : LaneBitmask(Mask.getAsInteger() >> 1);
}}
const TargetRegisterClass *ZGPUGenRegisterInfo::getSubClassWithSubReg(const TargetRegisterClass *RC, unsigned Index) const {{
  static const uint8_t WithHalves[] = {array(map(largest_with_half, classes))};
  if (!Index)
    return RC;
  unsigned i = RC->getID();
  assert(i < getNumRegClasses() && "Register Class ID out of range");
  return WithHalves[i] ? getRegClass(WithHalves[i] - 1) : nullptr;
}}
const RegClassWeight &ZGPUGenRegisterInfo::getRegClassWeight(const TargetRegisterClass *RC) const {{
  static const RegClassWeight Weights[] = {array(f"{{{c.weight}, {c.limit}}}" for c in classes)};
  return Weights[RC->getID()];
}}
unsigned ZGPUGenRegisterInfo::getRegUnitWeight(unsigned Unit) const {{ return UnitWeights[Unit]; }}
unsigned ZGPUGenRegisterInfo::getNumRegPressureSets() const {{ return {len(limits)}; }}
const char *ZGPUGenRegisterInfo::getRegPressureSetName(unsigned Set) const {{
  static const char *const Names[] = {array(f'"set{i}"' for i in range(len(limits)))};
  return Names[Set];
}}
unsigned ZGPUGenRegisterInfo::getRegPressureSetLimit(const MachineFunction &, unsigned Set) const {{
  static const uint16_t Limits[] = {array(limits)};
  return Limits[Set];
}}
const int *ZGPUGenRegisterInfo::getRegClassPressureSets(const TargetRegisterClass *RC) const {{
  static const uint8_t Starts[] = {array(class_sets)};
  return &PressureSets[Starts[RC->getID()]];
}}
const int *ZGPUGenRegisterInfo::getRegUnitPressureSets(unsigned Unit) const {{ return &PressureSets[UnitSets[Unit]]; }}
}} // namespace llvm
#endif
''')


def main():
    rows = read_rows(sys.argv[1])
    registers, by_name = read_registers(rows['REGISTER'])
    classes = [Class(i, row, by_name) for i, row in enumerate(rows['REGISTER_CLASS'])]
    with open(sys.argv[2], 'w') as out:
        write(out, registers, len(by_name), classes, [limit for limit, in rows['PRESSURE_SET']])


if __name__ == '__main__':
    main()
