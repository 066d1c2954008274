#!/usr/bin/env python3
"""shorten_chains.py FILE.inc: makes a parser of Bison's faster.

Between an operand and its expression lie 15 rules like `shift_expression: additive_expression`, one for each rank of
operators. They hand on the value of their only symbol, and for most operands nothing else happens in them. Bison copies the
value out of the stack and back for each; here such a rule only changes the state.
"""
import pathlib, re, sys

path = pathlib.Path(sys.argv[1])
text = path.read_text()


def table(name):
    return [int(n) for n in re.search(rf'{name}\[\] =\s*{{([^}}]*)}}', text)[1].split(',')]


def insert(code, before):
    global text
    assert text.count(before) == 1, f'Bison writes its parsers in another way: {before}'
    text = text.replace(before, code + before)


actions = {int(n) for n in re.findall(r'^  case (\d+): /\*', text, re.M)}
plain = [int(length == 1 and rule not in actions) for rule, length in enumerate(table('yyr2'))]
insert(f'static const bool yyhandson[] = {{{",".join(map(str, plain))}}};\n\n', 'enum { YYENOMEM = -2 };')
insert('''  if (yyhandson[yyn])
    {
      const int yylhs = yyr1[yyn] - YYNTOKENS;
      const int yyi = yypgoto[yylhs] + yyssp[-1];
      yystate = 0 <= yyi && yyi <= YYLAST && yycheck[yyi] == yyssp[-1] ? yytable[yyi] : yydefgoto[yylhs];
      *yyssp = YY_CAST (yy_state_t, yystate);
      goto yybackup;
    }
''', '''  goto yyreduce;


/*-----------------------------.
| yyreduce''')
path.write_text(text)
