#!/usr/bin/env python3
"""Writes how each opcode looks as text: the mnemonic and what follows it.

  gen_texts.py ZGPUInstr.td ZGPUGenAsmTexts.inc

The printer writes by this table and the parser reads by it. What follows the mnemonic is a list of items,
which name machine operands by their numbers:

  2          one operand                       2-5          several: r0.xyz
  2[3+4]     a register reached through a0     l[3+4] l[3]  local memory
  g[1-2+3]   base registers and offset         mode=7       an immediate, left out when it is 0
  .cond3 .types3 .dim3                         a suffix of the mnemonic that operand 3 decides
  *2         all operands from 2 on
"""
import re, sys
from gen_families import split

FLOAT_INT = {'F': 'f', 'HF': 'f', 'I': 's', 'HI': 's', 'U': 'u', 'HU': 'u', '': 'b', 'H': 'b'}
WIDTH = {'F': 'f32', 'HF': 'f16', 'I': 's32', 'HI': 's16', 'U': 'u32', 'HU': 'u16', 'H': 'b16', '': 'b32'}
TYPE = '(HF|HI|HU|H|F|I|U|)'

# Family -> mnemonic; the first pattern that fits decides. {t} is the kind of data that the first group names, {w} the
# same with its width; {2} is the second group. A family without a rule is spelled in lower case.
MNEMONICS = [
    (TYPE + '(ADD|MIN|MAX|MUL|SUB|CEIL|TRUNC|ABSNEG|RNDNE|RNDAZ)', '{2}.{t}'), (TYPE + 'SGN', 'sign.{t}'), ('H?(FLOOR)', '{1}.f'),
    ('F(ADD|MUL)(MUL2|DIV2)', '{1}.f.{2}'), ('H?I?(AND|OR|XOR|NOT|SHL|SHR|ASHR|CTZ|CLZ|GETBIT)', '{1}.b'), ('(BFREV|CBITS|MGEN)', '{1}.b'), ('CLZS', 'clz.s'),
    ('(BARY|FLAT)', '{1}.f'), ('UADDH', 'addh.u'), ('(PSEUDO_)?([IU])MUL(16|24|32)', 'mul.{u2}{3}'), ('UMULL', 'mull.u'), ('UCAT(16|32)', 'cat.u{1}'),
    ('ISHB', 'shb'), ('([FI])CHKPT', 'chkpt.{w}'), (TYPE + 'CMP(16|32)', 'cmps.{t}'), (TYPE + 'CMPv(16|32)', 'cmpv.{t}'),
    ('FMAD(16|32)(MUL2|DIV2)', 'mad.f{1}.{2}'), ('FMAD(16|32)', 'mad.f{1}'), ('([IU])MAD(16)L', 'mad.{t}{2}.lo'), ('([IU])MAD(16|24)', 'mad.{t}{2}'),
    ('([IU])MADSH16', 'madsh.{t}16'), ('MAD32(U16|F16|BF16)', 'mad32.{1}'), ('MMAD32(...)', 'mad.m32.{1}'), ('(H?)BSELECT', 'sel.{w}'), ('(H?)BFSELECT', 'sel.{w}.f'),
    (TYPE + 'SELECT', 'sel.{w}'), ('ISAD(16|32)', 'sad.s{1}'), ('(SH[RL][MG]|ANDG)(16|32)', '{1}.b{2}'), (TYPE + 'WMM', 'wmm.{w}'),
    ('[FH](RCP|RSQ|LOG2|EXP2|SIN|COS|SQRT)(H?)', '{1}{2}'),
    (TYPE + '(MOVS?)', '{2}.{w}{w}'), (TYPE + '(SWZ|GAT|SCT)', '{2}.{w}{w}'), ('CSWZ', 'swz'), ('CVT', 'cov'), ('H?I(MOVA1?)', '{1}'), ('IMOVpc', 'movpc'),
    ('PREDMOVE', 'movp'), ('PREDMULTIMOVE', 'movp4'), ('GETCYCLE(32|64)', 'getcycle.u{1}'), ('RETn', 'ret'), ('KILLFIBER', 'kill'), ('BRANCH', 'br'),
    ('CREATE_REG', 'create_reg'), (TYPE + 'ALIAS', 'alias.{w}'),
    ('([FIU])(ISAM[LMO]?|SAM[LB]?|SAMGP|SAMGQ|SAMDP2|SAMLDP2|GATHER4[RGBA])', '{2}.{t}'), ('([FIU])(SAMG[PQ])A1', '{2}.{t}.a1'), ('H(GATHER4[RGBA])', '{1}.h'),
    ('F(DS[XY])(.D)', '{1}.{2}'), ('HF(DS[XY])(.D)', '{1}.h.{2}'), ('(DS[XY]PP)(.D)', '{1}.{2}'), ('IMG(.*)', 'img.{1}'), ('IMG_BINDLESS', 'img_bindless'),
    ('(PSEUDO_)?BRCSTACTIVE(16|32)', 'brcst.active.b{2}'), ('QUADBRCST', 'quad_brcst'), ('QUADSHFL', 'quad_shuffle'), ('USHFL(16|32)', 'shfl.b{1}'),
    (TYPE + '(LD|ST)IB(RCK)?([AOK]?)(P?)(M?)', '{2}ib{.4}{.5}{.6}{.3}.{w}'), (TYPE + '(LD|ST)(IB|L)_BLK_?(C|GPR|LM|)', '{2}{3}.blk{.4}.{w}'),
    (TYPE + 'LDGB(RCK)?(A?)', 'ldgb{.3}{.2}.{w}'), ('STGB(A?)', 'stgb{.1}'), ('([FIU])(LD|ST)GA(8|16|32)', '{2}ga.{t}{3}'), (TYPE + 'STI(16|32)', 'sti.{t}{2}'),
    ('LDC(A?)(U?)', 'ldc{.1}{.2}'), ('LDCK(4|128|256|)', 'ldc.k{1}'), ('LDGK(4|128|256)', 'ldg.k{1}'), ('(G2L|L2G)f(16|32)', '{1}.f{2}'), ('(G2L|L2G)(8|16|32)', '{1}.b{2}'),
    ('(G2L|L2G)64Bf(16|32)', '{1}.a64.f{2}'), ('(G2L|L2G)64B(8|16|32)', '{1}.a64.b{2}'),
    ('FAKESTORE(4|v.|)', 'fakestore{1}'),
]
LOADED = {'FLOAD': 'f32', 'HFLOAD': 'f16', 'ILOAD': 's32', 'HILOAD': 's16', 'BLOADS8': 's8', 'BLOADZ8': 'u8', 'VFLOAD': 'v.f32', 'VHFLOAD': 'v.f16',
          'VLOAD': 'v.s32', 'VLOAD16': 'v.s16', 'VBLOADS8': 'v.s8', 'VBLOADZ8': 'v.u8',
          'FSTORE': 'f32', 'HFSTORE': 'f16', 'ISTORE': 's32', 'HISTORE': 's16', 'HISTORE8': 's8', 'HUSTORE8': 'u8'}
# Immediates without a label, because everybody knows what they are or because there is only one.
PLAIN = 'a b c v id s count slot off offset lane amount size repeat width to callee symbol key shift dim'.split()
# Kinds of operands that aren't registers, as ZGPUInstr.td calls them.
IMMEDIATES = 'i64imm OffsetImm Block Global'.split()


def mnemonic(cls, name, family, form):
    if family in LOADED:
        access = 'st' if 'STORE' in family else 'ld'
        space, special, wide = re.fullmatch(r'(THRCCHE|THR|X)?(g|gen|lw?|p|s?c)(64)?', form).group(2, 1, 3)
        return access + space + ('.' + special.lower() if special else '') + ('.a64' if wide else '') + '.' + LOADED[family]
    atomic = re.fullmatch(r'A(\w+)', family) if cls == 'LDST' else None
    if atomic and re.fullmatch(r'(BA?|g|l|gen)[su](32|64)M?[ir]?', form):
        space, data, samples = re.fullmatch(r'(BA?|g|l|gen)([su]\d\d)(M?)[ir]?', form).groups()
        return f'atomic.{atomic[1].lower()}.' + {'B': 'b', 'BA': 'b.a'}.get(space, space) + ('.m' if samples else '') + '.' + data
    text = next((apply(found, text) for pattern, text in MNEMONICS if (found := re.fullmatch(pattern, family))), family.lower())
    if cls == 'SYNC':                               # fence.g.r, sleep.l
        text += ''.join('.' + part for part in re.findall('gpu|all|shr|rt|.', form if text != 'alias' and not text.startswith('alias.') else ''))
    if family in ('LDLV', 'PIPC', 'PIPR') and form:
        text += '.' + form
    if family.endswith('WMM') and form:
        text += '.' + form
    return text + ('.a1' if 'A1' in form and cls == 'TEX' else '')


def apply(found, text):
    def group(key):
        which = re.fullmatch(r'([.u]?)(\d)', key)
        value = found[int(which[2])] or ''
        if which[1] == 'u':
            return FLOAT_INT[value]
        return ('.' if which[1] and value else '') + value.lower()
    first = found[1] if found.lastindex else ''
    return re.sub(r'\{(.*?)\}', lambda m: FLOAT_INT[first] if m[1] == 't' else WIDTH[first] if m[1] == 'w' else group(m[1]), text)


def span(numbers):
    return str(numbers[0]) if len(numbers) == 1 else f'{numbers[0]}-{numbers[-1]}'


def items(cls, name, form, operands):
    """operands: (kind, name) in machine order, without the modifier word."""
    found, i = [], 0
    space = 'g'
    if cls == 'LDST' and re.search(r'(l|lw|p)$', form):
        space = form[0]
    while i < len(operands):
        kind, label = operands[i]
        stem = label.rstrip('0123456789')
        group = [i]                                 # d0 d1 d2 d3 belong together
        while label != stem and group[-1] + 1 < len(operands) and re.fullmatch(stem + r'\d+', operands[group[-1] + 1][1]):
            group.append(group[-1] + 1)
        after = group[-1] + 1
        rest = [each for _, each in operands[after:after + 2]]
        if kind in ('FullAddr', 'HalfAddr', 'HWAddr'):  # base registers, then the offset
            found.append(f'{space}[{span(group)}+{after}]')
            i = after + 1
        elif rest == [label + '_a0', label + '_off']:
            found.append(f'{i}[{after}+{after + 1}]')
            i = after + 2
        elif label.endswith('_a0') and rest[:1] == [label[:-3] + '_off']:
            found.append((f'l[{i}+{after}]'))
            i = after + 1
        elif label.endswith('_off'):
            found.append(f'l[{i}]')
            i = after
        elif label in ('cond', 'types'):
            found.insert(0, f'.{label}{i}')
            i = after
        elif kind in IMMEDIATES and stem not in PLAIN:
            found += [f'{operands[n][1]}={n}' for n in group]
            i = after
        else:
            found.append(span(group))
            i = after
    return found


def main():
    rows = re.findall(r'^def (\w+) : ([A-Z]+\d?)<\d.*?\(outs ?(.*?)\), \(ins ?(.*?)\)>', open(sys.argv[1]).read(), re.M)
    with open(sys.argv[2], 'w') as out:
        out.write('// Written by gen_texts.py from ZGPUInstr.td: by opcode the mnemonic, the items, and whether a modifier word follows.\n')
        for name, cls, outs, ins in sorted(rows):
            family, form = split(cls, name)
            operands = [tuple(each.split(':$')) for each in (outs + ', ' + ins).split(', ') if ':$' in each]
            has_word = operands and operands[-1][1] == 'mod'
            if has_word:
                operands.pop()
            text = items(cls, name, form, operands)
            if 'variable_ops' in ins:
                text.append(f'*{len(operands)}')
                has_word = True
            coordinates = [i for i, (_, each) in enumerate(operands) if each == 'c0']
            if cls == 'LDST' and re.match('A.*BA[su]', name):
                text.insert(0, f'.dim{coordinates[0] + 1}')   # the second one
            out.write(f'{{"{mnemonic(cls, name, family, form)}", "{" ".join(text)}", {int(bool(has_word))}}},\n')


if __name__ == '__main__':
    main()
