#!/usr/bin/env python3
"""Writes which opcodes are forms of one operation.

  gen_families.py ZGPUInstr.td ZGPUGenFamilies.inc

An opcode's name is that of its family and the letters of its form: FADDri is FADD with a register
and an immediate, HULDIBAip is HULDIBA with an immediate ID and a predicate.
"""
import re, sys

# How a name is split, by class; the first pattern that fits the whole name decides.
SPLIT = {
    'LDST': [r'((?:V|HF|HI|HU|F|I|B)*(?:LOAD|STORE)(?:8|16|S8|Z8)?)((?:THRCCHE|THR|X)?g(?:64)?|gen(?:64)?|lw?|p|s?c)',   # FLOADTHRg64
             r'(A(?:ADD|SUB|XCHG|INC|DEC|INCRANGE|DECRANGE|CMPXCHG|MIN|MAX|AND|OR|XOR))((?:BA?|g|l|gen)[su](?:32|64)M?[ir]?)'],
    'TEX': [r'(IMG[a-z].*)()', r'(.*?)([ir](?:A1)?p?)'],
    'MOV': [r'(IMOVpc)()'],
    'FLOW': [r'(RETn)()'],
}
TRAILING_LETTERS = r'(.*?)([a-z]*)'


def split(cls, name):
    return next(found.groups() for pattern in SPLIT.get(cls, []) + [TRAILING_LETTERS]
                if (found := re.fullmatch(pattern, name)))


def main():
    rows = sorted((name, cls) for name, cls in re.findall(r'^def (\w+) : ([A-Z]+\d?)<\d', open(sys.argv[1]).read(), re.M))
    forms = [split(cls, name) for name, cls in rows]
    families = sorted({family for family, _ in forms})
    members = {family: [rows[i][0] for i, form in enumerate(forms) if form[0] == family] for family in families}
    starts, count = [], 0
    for family in families:
        starts.append(count)
        count += len(members[family])
    with open(sys.argv[2], 'w') as out:
        out.write('// Written by gen_families.py from ZGPUInstr.td.\n\n#ifdef GET_FAMILY_ENUM\n#undef GET_FAMILY_ENUM\nenum : uint16_t {\n  Generic,\n')
        out.writelines(f'  {family},\n' for family in families)
        out.write('  NumFamilies\n};\n#endif\n\n#ifdef GET_FAMILY_TABLES\n#undef GET_FAMILY_TABLES\n')
        out.write('/// These two by opcode, from the first one of ours on.\nconst uint16_t OpcodeFamilies[] = {\n')
        out.writelines(f'  Family::{family},\n' for family, _ in forms)
        out.write('};\nstatic constexpr StringLiteral OpcodeForms[] = {\n')
        out.writelines(f'  "{form}",\n' for _, form in forms)
        out.write('};\n/// The opcodes, family by family.\nstatic constexpr uint16_t FamilyMembers[] = {\n')
        out.writelines('  ' + ', '.join(members[family]) + ',\n' for family in families)
        out.write('};\n/// Where each family begins there.\nstatic constexpr uint16_t FamilyStarts[] = {\n  0, ' + ', '.join(map(str, starts + [count])) + '};\n#endif\n')


if __name__ == '__main__':
    main()
