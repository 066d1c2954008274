//===- GlslEs1.y - GLSL ES 1.00 ------------------------------------------===//
//
// Tokens and rules are numbered in this order, so new ones go to the end. Code in the
// middle of a rule runs before the parser reads the next token, which may change what
// the scanner makes of a name. Without an action a rule hands on the value of its
// first symbol.
//
//===----------------------------------------------------------------------===//

%define api.pure full
%define api.prefix {glslEs1}
%define api.token.prefix {ES1_}
%define api.value.type {zcc::ParserValue}
%define api.header.include {"Frontend/GLSL/Parser/GlslEs1Tokens.h"}
%param {zcc::GlslActions &Actions}
%start translation_unit
// An else belongs to the innermost if that has none.
%expect 1

%code requires {
#include "Frontend/GLSL/Parser/ParserValue.h"
namespace zcc { class GlslActions; }
}
%code {
#include "Frontend/GLSL/Parser/GlslActions.h"

using namespace zcc;

// Values may be copied byte by byte, so the stack can grow. It lives in the compile's pool, where a
// failed check leaves nothing behind.
#define YYSTYPE_IS_TRIVIAL 1
#define YYSTACK_USE_ALLOCA 0
#define YYMALLOC(Size) GetThreadPoolAllocator()->allocate(Size)
#define YYFREE(Memory) (void)(Memory)
#define YYINITDEPTH 200
#define YYMAXDEPTH 50000

static int yylex(ParserValue *Value, GlslActions &Actions) { return Actions.readToken(*Value); }
static void yyerror(GlslActions &Actions, const char *Message) {
  Actions.reportSyntaxError(Message);
}
}

%token ATTRIBUTE 258 CONST_QUAL BOOL_TYPE FLOAT_TYPE INT_TYPE BREAK CONTINUE DO ELSE FOR IF
       DISCARD RETURN BVEC2 BVEC3 BVEC4 IVEC2 IVEC3 IVEC4 VEC2 VEC3 VEC4 MATRIX2 MATRIX3 MATRIX4
       IN_QUAL OUT_QUAL INOUT_QUAL UNIFORM VARYING STRUCT VOID_TYPE WHILE SAMPLER2D SAMPLER3D
       SAMPLERCUBE SAMPLEREXTERNALOES IDENTIFIER TYPE_NAME FLOATCONSTANT INTCONSTANT
       BOOLCONSTANT FIELD_SELECTION LEFT_OP RIGHT_OP INC_OP DEC_OP LE_OP GE_OP EQ_OP NE_OP
       AND_OP OR_OP XOR_OP MUL_ASSIGN DIV_ASSIGN ADD_ASSIGN MOD_ASSIGN LEFT_ASSIGN RIGHT_ASSIGN
       AND_ASSIGN XOR_ASSIGN OR_ASSIGN SUB_ASSIGN LEFT_PAREN RIGHT_PAREN LEFT_BRACKET
       RIGHT_BRACKET LEFT_BRACE RIGHT_BRACE DOT COMMA COLON EQUAL SEMICOLON BANG DASH TILDE PLUS
       STAR SLASH PERCENT LEFT_ANGLE RIGHT_ANGLE VERTICAL_BAR CARET AMPERSAND QUESTION INVARIANT
       HIGH_PRECISION MEDIUM_PRECISION LOW_PRECISION PRECISION FLAT LAYOUT

%%

variable_identifier
  : IDENTIFIER  { $$.intermNode = Actions.reference($1); }
  ;

primary_expression
  : variable_identifier
  | INTCONSTANT  { $$.intermNode = Actions.literal(ConstantUnion::getInt($1.i), $1); }
  | FLOATCONSTANT  { $$.intermNode = Actions.literal(ConstantUnion::getFloat($1.f), $1); }
  | BOOLCONSTANT  { $$.intermNode = Actions.literal(ConstantUnion::getBool($1.i), $1); }
  | LEFT_PAREN expression RIGHT_PAREN  { $$.intermNode = $2.intermNode; }
  ;

postfix_expression
  : primary_expression
  | postfix_expression LEFT_BRACKET integer_expression RIGHT_BRACKET
      { $$.intermNode = Actions.index($1, $3, $2.line); }
  | function_call
  | postfix_expression DOT FIELD_SELECTION  { $$.intermNode = Actions.field($1, $3); }
  | postfix_expression INC_OP  { $$.intermNode = Actions.step(EOpPostIncrement, $1, $2.line); }
  | postfix_expression DEC_OP  { $$.intermNode = Actions.step(EOpPostDecrement, $1, $2.line); }
  ;

integer_expression
  : expression  { Actions.checkIndex($1); }
  ;

function_call
  : function_call_or_method  { $$.intermNode = Actions.call($1); }
  ;

function_call_or_method
  : function_call_generic
  | postfix_expression DOT function_call_generic  { $$ = Actions.method($1, $3); }
  ;

function_call_generic
  : function_call_header_with_parameters RIGHT_PAREN  { $$.line = $2.line; }
  | function_call_header_no_parameters RIGHT_PAREN  { $$.line = $2.line; }
  ;

function_call_header_no_parameters
  : function_call_header VOID_TYPE
  | function_call_header
  ;

function_call_header_with_parameters
  : function_call_header assignment_expression  { Actions.addArgument($$, $2, $2.line); }
  | function_call_header_with_parameters COMMA assignment_expression
      { Actions.addArgument($$, $3, $2.line); }
  ;

function_call_header
  : function_identifier LEFT_PAREN
  ;

function_identifier
  : constructor_identifier  { $$ = Actions.constructor($1); }
  | IDENTIFIER  { $$ = Actions.namedCallee($1); }
  | FIELD_SELECTION  { $$ = Actions.namedCallee($1); }
  ;

unary_expression
  : postfix_expression
  | INC_OP unary_expression  { $$.intermNode = Actions.step(EOpPreIncrement, $2, $1.line); }
  | DEC_OP unary_expression  { $$.intermNode = Actions.step(EOpPreDecrement, $2, $1.line); }
  | unary_operator unary_expression  { $$.intermNode = Actions.unary($1, $2); }
  ;

unary_operator
  : PLUS  { $$.op = Actions.checkOperator(EOpNull, "+", $1.line); }
  | DASH  { $$.op = Actions.checkOperator(EOpNegative, "-", $1.line); }
  | BANG  { $$.op = Actions.checkOperator(EOpLogicalNot, "!", $1.line); }
  | TILDE  { $$.op = Actions.checkOperator(EOpBitwiseNot, "~", $1.line); }
  ;

multiplicative_expression
  : unary_expression
  | multiplicative_expression STAR unary_expression
      { $$.intermNode = Actions.binary(EOpMul, "*", $1, $3, $2.line); }
  | multiplicative_expression SLASH unary_expression
      { $$.intermNode = Actions.binary(EOpDiv, "/", $1, $3, $2.line); }
  | multiplicative_expression PERCENT unary_expression
      { $$.intermNode = Actions.binary(EOpMod, "%", $1, $3, $2.line); }
  ;

additive_expression
  : multiplicative_expression
  | additive_expression PLUS multiplicative_expression
      { $$.intermNode = Actions.binary(EOpAdd, "+", $1, $3, $2.line); }
  | additive_expression DASH multiplicative_expression
      { $$.intermNode = Actions.binary(EOpSub, "-", $1, $3, $2.line); }
  ;

shift_expression
  : additive_expression
  | shift_expression LEFT_OP additive_expression
      { $$.intermNode = Actions.binary(EOpLeftShift, "<<", $1, $3, $2.line); }
  | shift_expression RIGHT_OP additive_expression
      { $$.intermNode = Actions.binary(EOpRightShift, ">>", $1, $3, $2.line); }
  ;

relational_expression
  : shift_expression
  | relational_expression LEFT_ANGLE shift_expression
      { $$.intermNode = Actions.binary(EOpLessThan, "<", $1, $3, $2.line); }
  | relational_expression RIGHT_ANGLE shift_expression
      { $$.intermNode = Actions.binary(EOpGreaterThan, ">", $1, $3, $2.line); }
  | relational_expression LE_OP shift_expression
      { $$.intermNode = Actions.binary(EOpLessThanEqual, "<=", $1, $3, $2.line); }
  | relational_expression GE_OP shift_expression
      { $$.intermNode = Actions.binary(EOpGreaterThanEqual, ">=", $1, $3, $2.line); }
  ;

equality_expression
  : relational_expression
  | equality_expression EQ_OP relational_expression
      { $$.intermNode = Actions.binary(EOpEqual, "==", $1, $3, $2.line); }
  | equality_expression NE_OP relational_expression
      { $$.intermNode = Actions.binary(EOpNotEqual, "!=", $1, $3, $2.line); }
  ;

and_expression
  : equality_expression
  | and_expression AMPERSAND equality_expression
      { $$.intermNode = Actions.binary(EOpBitwiseAnd, "&", $1, $3, $2.line); }
  ;

exclusive_or_expression
  : and_expression
  | exclusive_or_expression CARET and_expression
      { $$.intermNode = Actions.binary(EOpExclusiveOr, "^", $1, $3, $2.line); }
  ;

inclusive_or_expression
  : exclusive_or_expression
  | inclusive_or_expression VERTICAL_BAR exclusive_or_expression
      { $$.intermNode = Actions.binary(EOpInclusiveOr, "|", $1, $3, $2.line); }
  ;

logical_and_expression
  : inclusive_or_expression
  | logical_and_expression AND_OP inclusive_or_expression
      { $$.intermNode = Actions.binary(EOpLogicalAnd, "&&", $1, $3, $2.line); }
  ;

logical_xor_expression
  : logical_and_expression
  | logical_xor_expression XOR_OP logical_and_expression
      { $$.intermNode = Actions.binary(EOpLogicalXor, "^^", $1, $3, $2.line); }
  ;

logical_or_expression
  : logical_xor_expression
  | logical_or_expression OR_OP logical_xor_expression
      { $$.intermNode = Actions.binary(EOpLogicalOr, "||", $1, $3, $2.line); }
  ;

conditional_expression
  : logical_or_expression
  | logical_or_expression QUESTION expression COLON assignment_expression
      { $$.intermNode = Actions.conditional($1, $3, $5, $2.line); }
  ;

assignment_expression
  : conditional_expression
  | unary_expression assignment_operator assignment_expression
      { $$.intermNode = Actions.assign($1, $2, $3); }
  ;

assignment_operator
  : EQUAL  { $$.op = Actions.checkOperator(EOpAssign, "=", $1.line); }
  | MUL_ASSIGN  { $$.op = Actions.checkOperator(EOpMulAssign, "*=", $1.line); }
  | DIV_ASSIGN  { $$.op = Actions.checkOperator(EOpDivAssign, "/=", $1.line); }
  | MOD_ASSIGN  { $$.op = Actions.checkOperator(EOpModAssign, "%=", $1.line); }
  | ADD_ASSIGN  { $$.op = Actions.checkOperator(EOpAddAssign, "+=", $1.line); }
  | SUB_ASSIGN  { $$.op = Actions.checkOperator(EOpSubAssign, "-=", $1.line); }
  | LEFT_ASSIGN  { $$.op = Actions.checkOperator(EOpLeftShiftAssign, "<<=", $1.line); }
  | RIGHT_ASSIGN  { $$.op = Actions.checkOperator(EOpRightShiftAssign, ">>=", $1.line); }
  | AND_ASSIGN  { $$.op = Actions.checkOperator(EOpAndAssign, "&=", $1.line); }
  | XOR_ASSIGN  { $$.op = Actions.checkOperator(EOpExclusiveOrAssign, "^=", $1.line); }
  | OR_ASSIGN  { $$.op = Actions.checkOperator(EOpInclusiveOrAssign, "|=", $1.line); }
  ;

expression
  : assignment_expression
  | expression COMMA assignment_expression  { $$.intermNode = Actions.comma($1, $3, $2.line); }
  ;

constant_expression
  : conditional_expression  { Actions.checkConstant($1); }
  ;

declaration
  : function_prototype SEMICOLON
      { Actions.finishPrototype($1, $2.line); $$.intermNode = nullptr; }
  | init_declarator_list SEMICOLON  { Actions.finishSequence($$); }
  | PRECISION precision_qualifier type_specifier_no_prec SEMICOLON
      { Actions.declarePrecision($2, $3); $$.intermNode = nullptr; }
  ;

function_prototype
  : function_declarator RIGHT_PAREN  { $$.line = $2.line; Actions.declareFunction($$); }
  ;

function_declarator
  : function_header
  | function_header_with_parameters
  ;

function_header_with_parameters
  : function_header parameter_declaration  { Actions.addParameter($$, $2, /*IsFirst=*/true); }
  | function_header_with_parameters COMMA parameter_declaration
      { Actions.addParameter($$, $3, /*IsFirst=*/false); }
  ;

function_header
  : fully_specified_type IDENTIFIER LEFT_PAREN  { Actions.beginPrototype($$, $2); }
  ;

parameter_declarator
  : type_specifier IDENTIFIER  { Actions.nameParameter($$, $2); }
  | type_specifier IDENTIFIER LEFT_BRACKET constant_expression RIGHT_BRACKET
      { Actions.nameParameter($$, $2, Actions.arrayDimensions($4, $3.line)); }
  ;

parameter_declaration
  : parameter_type_qualifier parameter_qualifier parameter_declarator
      { $$ = $3; Actions.qualifyParameter($$, EvqConst, $2.i); }
  | parameter_qualifier parameter_declarator
      { $$ = $2; Actions.qualifyParameter($$, EvqTemporary, $1.i); }
  | parameter_type_qualifier parameter_qualifier parameter_type_specifier
      { $$ = $3; Actions.qualifyParameter($$, EvqConst, $2.i); }
  | parameter_qualifier parameter_type_specifier
      { $$ = $2; Actions.qualifyParameter($$, EvqTemporary, $1.i); }
  ;

parameter_type_qualifier
  : CONST_QUAL
  ;

parameter_qualifier
  : %empty  { $$.i = EvqIn; }
  | IN_QUAL  { $$.i = EvqIn; }
  | OUT_QUAL  { $$.i = EvqOut; }
  | INOUT_QUAL  { $$.i = EvqInOut; }
  ;

parameter_type_specifier
  : type_specifier  { $$.glslType = new GlslType(*$1.type); $$.string = ""; }
  ;

init_declarator_list
  : single_declaration
  | init_declarator_list COMMA IDENTIFIER  { Actions.declareVariable($$, $3); }
  | init_declarator_list COMMA IDENTIFIER LEFT_BRACKET RIGHT_BRACKET
      { Actions.declareUnsizedArray($$, $3); }
  | init_declarator_list COMMA IDENTIFIER LEFT_BRACKET constant_expression RIGHT_BRACKET
      { Actions.declareArray($$, $3, Actions.arrayDimensions($5, $3.line)); }
  | init_declarator_list COMMA IDENTIFIER LEFT_BRACKET RIGHT_BRACKET EQUAL initializer
      { Actions.declareInitializedArray($$, $3, nullptr, $7, $6.line); }
  | init_declarator_list COMMA IDENTIFIER LEFT_BRACKET constant_expression RIGHT_BRACKET EQUAL initializer
      { Actions.declareInitializedArray($$, $3, Actions.arrayDimensions($5, $4.line), $8, $7.line); }
  | init_declarator_list COMMA IDENTIFIER EQUAL initializer
      { Actions.declareInitialized($$, $3, $5, $4.line); }
  ;

single_declaration
  : fully_specified_type  { Actions.declareNothing($$); }
  | fully_specified_type IDENTIFIER  { Actions.declareVariable($$, $2); }
  | fully_specified_type IDENTIFIER LEFT_BRACKET RIGHT_BRACKET
      { Actions.declareUnsizedArray($$, $2); }
  | fully_specified_type IDENTIFIER LEFT_BRACKET constant_expression RIGHT_BRACKET
      { Actions.declareArray($$, $2, Actions.arrayDimensions($4, $2.line)); }
  | fully_specified_type IDENTIFIER LEFT_BRACKET RIGHT_BRACKET EQUAL initializer
      { Actions.declareInitializedArray($$, $2, nullptr, $6, $5.line); }
  | fully_specified_type IDENTIFIER LEFT_BRACKET constant_expression RIGHT_BRACKET EQUAL initializer
      { Actions.declareInitializedArray($$, $2, Actions.arrayDimensions($4, $3.line), $7, $6.line); }
  | fully_specified_type IDENTIFIER EQUAL initializer
      { Actions.declareInitialized($$, $2, $4, $3.line); }
  | INVARIANT IDENTIFIER
      { $$.type = nullptr; $$.intermNode = nullptr; Actions.declareInvariant($2); }
  ;

fully_specified_type
  : type_specifier  { Actions.settleEs1Type(*$$.type); }
  | type_qualifier type_specifier  { $$.type = Actions.mergeEs1Qualifier(*$1.type, *$2.type); }
  ;

varying_modifier
  : INVARIANT  { $$.type = Actions.makeQualifier($1.line); $$.type->invariant = true; }
  | FLAT  { $$.type = Actions.makeFlatModifier($1.line); }
  ;

type_qualifier
  : CONST_QUAL  { $$.type = Actions.makeStorage(EvqConst, $1.line); }
  | ATTRIBUTE  { $$.type = Actions.makeAttribute($1.line); }
  | layout_qualifier ATTRIBUTE
      { $$.type = Actions.makeAttribute($1.type->line); Actions.takeEs1Layout(*$$.type, *$1.type); }
  | VARYING  { $$.type = Actions.makeVarying($1.line); }
  | varying_modifier VARYING  { $$.type = Actions.makeVarying($1.line, $1.type); }
  | varying_modifier varying_modifier VARYING
      { $$.type = Actions.makeVarying($1.line, $1.type, $2.type); }
  | layout_qualifier VARYING
      { $$.type = Actions.makeVarying($1.type->line); Actions.takeEs1Layout(*$$.type, *$1.type); }
  | UNIFORM  { $$.type = Actions.makeGlobalStorage(EvqUniform, "uniform", $1.line); }
  | layout_qualifier UNIFORM
      { $$.type = Actions.makeGlobalStorage(EvqUniform, "uniform", $1.type->line); $$.type->subsampled = $1.type->subsampled; }
  ;

layout_qualifier
  : LAYOUT LEFT_PAREN layout_qualifier_id_list RIGHT_PAREN
      { $$.type = $3.type; Actions.checkGlobal($1.line, "layout"); }
  ;

layout_qualifier_id_list
  : layout_qualifier_id
  | layout_qualifier_id_list COMMA layout_qualifier_id
      { Actions.mergeLayout(*$1.type, *$3.type); }
  ;

layout_qualifier_id
  : IDENTIFIER  { $$.type = Actions.makeEs1Layout($1); }
  | IDENTIFIER EQUAL INTCONSTANT  { $$.type = Actions.makeLayout($1, $3.i); }
  ;

type_specifier
  : type_specifier_nonarray
  | type_specifier_nonarray LEFT_BRACKET constant_expression RIGHT_BRACKET
      { Actions.makeArrayType(*$$.type, Actions.arrayDimensions($3, $2.line), $2.line); }
  | precision_qualifier type_specifier_nonarray
      { $$.type = $2.type; Actions.setPrecision(*$$.type, $1.precision); }
  | precision_qualifier type_specifier_nonarray LEFT_BRACKET constant_expression RIGHT_BRACKET
      { $$.type = $2.type; Actions.makeArrayType(*$$.type, Actions.arrayDimensions($4, $3.line), $3.line); Actions.setPrecision(*$$.type, $1.precision); }
  ;

type_specifier_no_prec
  : type_specifier_nonarray
  ;

type_specifier_nonarray
  : VOID_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER2D  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER3D  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERCUBE  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLEREXTERNALOES  { $$.type = Actions.makeKeywordType($1); }
  | IDENTIFIER SAMPLEREXTERNALOES  { $$.type = Actions.makeExternalSampler($1, $2.line); }
  | struct_specifier
      { $$.type->qualifier = Actions.getScopeQualifier(); Actions.checkDrawingStage($1.type->line, "struct"); }
  | constructor_identifier
  ;

constructor_identifier
  : FLOAT_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | INT_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | BOOL_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | VEC2  { $$.type = Actions.makeKeywordType($1); }
  | VEC3  { $$.type = Actions.makeKeywordType($1); }
  | VEC4  { $$.type = Actions.makeKeywordType($1); }
  | BVEC2  { $$.type = Actions.makeKeywordType($1); }
  | BVEC3  { $$.type = Actions.makeKeywordType($1); }
  | BVEC4  { $$.type = Actions.makeKeywordType($1); }
  | IVEC2  { $$.type = Actions.makeKeywordType($1); }
  | IVEC3  { $$.type = Actions.makeKeywordType($1); }
  | IVEC4  { $$.type = Actions.makeKeywordType($1); }
  | MATRIX2  { $$.type = Actions.makeKeywordType($1); }
  | MATRIX3  { $$.type = Actions.makeKeywordType($1); }
  | MATRIX4  { $$.type = Actions.makeKeywordType($1); }
  | TYPE_NAME  { $$.type = Actions.makeNamedType($1); }
  ;

precision_qualifier
  : HIGH_PRECISION  { $$.precision = EvpqHigh; }
  | MEDIUM_PRECISION  { $$.precision = EvpqMedium; }
  | LOW_PRECISION  { $$.precision = EvpqLow; }
  ;

struct_specifier
  : STRUCT IDENTIFIER LEFT_BRACE { Actions.openStruct($1.line, $2.string); } struct_declaration_list { --Actions.Context.structNestingLevel; } RIGHT_BRACE
      { $$.type = Actions.makeStruct($1, $2.string, $2.line, *$5.typeList); }
  | STRUCT TYPE_NAME LEFT_BRACE { Actions.openStruct($1.line, $2.string); } struct_declaration_list { --Actions.Context.structNestingLevel; } RIGHT_BRACE
      { $$.type = Actions.makeStruct($1, $2.string, $2.line, *$5.typeList); }
  | STRUCT LEFT_BRACE { Actions.openStruct($1.line, ""); } struct_declaration_list { --Actions.Context.structNestingLevel; } RIGHT_BRACE
      { $$.type = Actions.makeStruct($1, "", 0, *$4.typeList); }
  ;

struct_declaration_list
  : struct_declaration
  | struct_declaration_list struct_declaration
      { Actions.mergeMembers(*$1.typeList, *$2.typeList); }
  ;

struct_declaration
  : type_specifier struct_declarator_list SEMICOLON
      { $$.typeList = $2.typeList; Actions.typeMembers(nullptr, *$1.type, *$2.typeList); }
  ;

struct_declarator_list
  : struct_declarator  { $$.typeList = new TypeList({{$1.glslType, $1.line}}); }
  | struct_declarator_list COMMA struct_declarator
      { $1.typeList->push_back({$3.glslType, $3.line}); }
  ;

struct_declarator
  : IDENTIFIER  { $$.glslType = Actions.makeMember($1); }
  | IDENTIFIER LEFT_BRACKET constant_expression RIGHT_BRACKET
      { $$.glslType = Actions.makeMember($1); Actions.makeArrayMember(*$$.glslType, false, Actions.arrayDimensions($3, $2.line)); }
  ;

initializer
  : assignment_expression
  ;

declaration_statement
  : declaration
  ;

statement
  : compound_statement
  | simple_statement
  ;

simple_statement
  : declaration_statement
  | expression_statement
  | selection_statement
  | iteration_statement
  | jump_statement
  ;

compound_statement
  : LEFT_BRACE RIGHT_BRACE  { $$.intermNode = nullptr; }
  | LEFT_BRACE { Actions.openScope(); } statement_list { Actions.closeScope(); } RIGHT_BRACE
      { $$.intermNode = $3.intermNode; Actions.finishSequence($$); }
  ;

compound_statement_no_new_scope
  : LEFT_BRACE RIGHT_BRACE  { $$.intermNode = nullptr; }
  | LEFT_BRACE { Actions.openScope(); } statement_list { Actions.closeScope(); } RIGHT_BRACE
      { $$.intermNode = $3.intermNode; Actions.finishSequence($$); }
  ;

loop_body
  : RIGHT_PAREN simple_statement  { $$.intermNode = $2.intermNode; Actions.wrapBody($$); }
  | RIGHT_PAREN LEFT_BRACE RIGHT_BRACE  { $$.intermNode = nullptr; }
  | RIGHT_PAREN LEFT_BRACE { Actions.pushPrecisions(); } statement_list { Actions.popPrecisions(); } RIGHT_BRACE
      { $$.intermNode = $4.intermNode; Actions.finishSequence($$); }
  | ELSE simple_statement  { $$.intermNode = $2.intermNode; Actions.wrapBody($$); }
  | ELSE LEFT_BRACE RIGHT_BRACE  { $$.intermNode = nullptr; }
  | ELSE LEFT_BRACE { Actions.pushPrecisions(); } statement_list { Actions.popPrecisions(); } RIGHT_BRACE
      { $$.intermNode = $4.intermNode; Actions.finishSequence($$); }
  ;

statement_list
  : statement  { $$.intermNode = Actions.beginStatements($1); }
  | statement_list statement  { $$.intermNode = Actions.appendStatement($1, $2); }
  ;

expression_statement
  : SEMICOLON  { $$.intermNode = nullptr; }
  | expression SEMICOLON
  ;

selection_statement
  : IF LEFT_PAREN { Actions.enterIf(); } expression RIGHT_PAREN selection_rest_statement
      { $$.intermNode = Actions.finishIf($1.line, $4, $6); }
  ;

selection_rest_statement
  : scoped_statement ELSE scoped_statement  { $$.secondNode = $3.intermNode; }
  | scoped_statement  { $$.secondNode = nullptr; }
  ;

// What it declares without braces ends with it, too: `if (b) int i; else int i;`
scoped_statement
  : { Actions.openScope(); } statement { Actions.closeScope(); }
      { $$.intermNode = $2.intermNode; }
  ;

condition
  : expression  { Actions.checkCondition($1); }
  | fully_specified_type IDENTIFIER EQUAL initializer
      { $$.intermNode = Actions.declareCondition($1, $2, $4); }
  ;

iteration_statement
  : WHILE LEFT_PAREN { Actions.enterLoop(/*OpensScope=*/true); } condition loop_body
      { $$.intermNode = Actions.finishWhile($1.line, $4, $5); }
  | DO { Actions.enterLoop(/*OpensScope=*/false); } scoped_statement WHILE LEFT_PAREN expression RIGHT_PAREN SEMICOLON
      { $$.intermNode = Actions.finishDo($3, $6, $4.line, $8.line); }
  | FOR LEFT_PAREN { Actions.enterLoop(/*OpensScope=*/true); } for_init_statement for_rest_statement loop_body
      { $$.intermNode = Actions.finishFor($1.line, $2.line, $4, $5, $6); }
  ;

for_init_statement
  : expression_statement
  | declaration_statement
  ;

conditionopt
  : condition
  | %empty  { $$.intermNode = nullptr; }
  ;

for_rest_statement
  : conditionopt SEMICOLON  { $$.secondNode = nullptr; }
  | conditionopt SEMICOLON expression  { $$.secondNode = $3.intermNode; }
  ;

jump_statement
  : CONTINUE SEMICOLON  { $$.intermNode = Actions.jump(EOpContinue, $1.line); }
  | BREAK SEMICOLON  { $$.intermNode = Actions.jump(EOpBreak, $1.line); }
  | RETURN SEMICOLON  { $$.intermNode = Actions.returnNothing($1.line); }
  | RETURN expression SEMICOLON  { $$.intermNode = Actions.returnValue($2, $1.line); }
  | DISCARD SEMICOLON  { $$.intermNode = Actions.jump(EOpKill, $1.line); }
  ;

translation_unit
  : external_declaration_list
  | %empty  { $$.intermNode = nullptr; }
  ;

external_declaration_list
  : external_declaration  { Actions.Context.parseTreeRoot = $1.intermNode; }
  | external_declaration_list external_declaration
      { $$.intermNode = Actions.appendDeclaration($1, $2); }
  ;

external_declaration
  : function_definition
  | declaration
  ;

function_definition
  : function_prototype { Actions.beginFunction($1); } compound_statement_no_new_scope
      { $$.intermNode = Actions.finishFunction($1, $3); }
  ;

%%
