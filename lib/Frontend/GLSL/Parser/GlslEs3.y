//===- GlslEs3.y - GLSL ES 3.00, 3.10 and 3.20, and Vulkan GLSL ----------===//
//
// Tokens and rules are numbered in this order, so new ones go to the end. Code in the
// middle of a rule runs before the parser reads the next token, which may change what
// the scanner makes of a name. Without an action a rule hands on the value of its
// first symbol.
//
//===----------------------------------------------------------------------===//

%define api.pure full
%define api.prefix {glslEs3}
%define api.token.prefix {ES3_}
%define api.value.type {zcc::ParserValue}
%define api.header.include {"Frontend/GLSL/Parser/GlslEs3Tokens.h"}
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

%token ATTRIBUTE 258 CONST_QUAL BOOL_TYPE FLOAT_TYPE INT_TYPE UINT_TYPE BREAK CONTINUE DO ELSE
       FOR IF DISCARD RETURN SWITCH CASE DEFAULT BVEC2 BVEC3 BVEC4 IVEC2 IVEC3 IVEC4 VEC2 VEC3
       VEC4 UVEC2 UVEC3 UVEC4 MATRIX2 MATRIX3 MATRIX4 CENTROID IN_QUAL OUT_QUAL INOUT_QUAL
       UNIFORM VARYING YUVCSCSTANDARDEXT BUFFER SAMPLE PATCH READONLY WRITEONLY COHERENT
       VOLATILE RESTRICT SHARED ATOMIC_UINT FLAT SMOOTH LAYOUT NOPERSPECTIVE MAT2X2 MAT2X3
       MAT2X4 MAT3X2 MAT3X3 MAT3X4 MAT4X2 MAT4X3 MAT4X4 SAMPLER2D SAMPLER3D SAMPLERCUBE
       SAMPLEREXTERNALOES SAMPLEREXTERNAL2DY2YEXT SAMPLER2DSHADOW SAMPLERCUBESHADOW
       SAMPLER2DARRAY SAMPLER2DARRAYSHADOW ISAMPLER2D ISAMPLER3D ISAMPLERCUBE ISAMPLER2DARRAY
       USAMPLER2D USAMPLER3D USAMPLERCUBE USAMPLER2DARRAY SAMPLER2DMS ISAMPLER2DMS USAMPLER2DMS
       SAMPLER2DMSARRAY ISAMPLER2DMSARRAY USAMPLER2DMSARRAY SAMPLERCUBEARRAY ISAMPLERCUBEARRAY
       USAMPLERCUBEARRAY SAMPLERCUBEARRAYSHADOW SAMPLERBUFFER ISAMPLERBUFFER USAMPLERBUFFER
       SAMPLER SAMPLERSHADOW TEXTURE2D TEXTURE3D TEXTURECUBE TEXTUREEXTERNALOES
       TEXTUREEXTERNAL2DY2YEXT TEXTURE1D TEXTURE1DARRAY TEXTURE2DARRAY ITEXTURE2D ITEXTURE3D
       ITEXTURECUBE ITEXTURE2DARRAY ITEXTURE1D ITEXTURE1DARRAY UTEXTURE2D UTEXTURE3D
       UTEXTURECUBE UTEXTURE2DARRAY UTEXTURE1D UTEXTURE1DARRAY TEXTURE2DMS ITEXTURE2DMS
       UTEXTURE2DMS TEXTURE2DMSARRAY ITEXTURE2DMSARRAY UTEXTURE2DMSARRAY TEXTURECUBEARRAY
       ITEXTURECUBEARRAY UTEXTURECUBEARRAY TEXTUREBUFFER ITEXTUREBUFFER UTEXTUREBUFFER STRUCT
       VOID_TYPE WHILE IMAGE2D IIMAGE2D UIMAGE2D IMAGE2DARRAY IIMAGE2DARRAY UIMAGE2DARRAY
       IMAGE3D IIMAGE3D UIMAGE3D IMAGECUBE IIMAGECUBE UIMAGECUBE IMAGECUBEARRAY IIMAGECUBEARRAY
       UIMAGECUBEARRAY IMAGEBUFFER UIMAGEBUFFER IIMAGEBUFFER SUBPASSINPUT SUBPASSINPUTMS
       ISUBPASSINPUT ISUBPASSINPUTMS USUBPASSINPUT USUBPASSINPUTMS IDENTIFIER TYPE_NAME
       FLOATCONSTANT INTCONSTANT BOOLCONSTANT UINTCONSTANT FIELD_SELECTION LEFT_OP RIGHT_OP
       INC_OP DEC_OP LE_OP GE_OP EQ_OP NE_OP AND_OP OR_OP XOR_OP MUL_ASSIGN DIV_ASSIGN
       ADD_ASSIGN MOD_ASSIGN LEFT_ASSIGN RIGHT_ASSIGN AND_ASSIGN XOR_ASSIGN OR_ASSIGN SUB_ASSIGN
       LEFT_PAREN RIGHT_PAREN LEFT_BRACKET RIGHT_BRACKET LEFT_BRACE RIGHT_BRACE DOT COMMA COLON
       EQUAL SEMICOLON BANG DASH TILDE PLUS STAR SLASH PERCENT LEFT_ANGLE RIGHT_ANGLE
       VERTICAL_BAR CARET AMPERSAND QUESTION INVARIANT PRECISE HIGH_PRECISION MEDIUM_PRECISION
       LOW_PRECISION PRECISION SAMPLER1D SAMPLER1DSHADOW SAMPLER1DARRAY SAMPLER1DARRAYSHADOW
       ISAMPLER1D ISAMPLER1DARRAY USAMPLER1D USAMPLER1DARRAY

%%

variable_identifier
  : IDENTIFIER  { $$.intermNode = Actions.reference($1); }
  ;

primary_expression
  : variable_identifier
  | INTCONSTANT  { $$.intermNode = Actions.literal(ConstantUnion::getInt($1.i), $1); }
  | UINTCONSTANT  { $$.intermNode = Actions.literal(ConstantUnion::getUInt($1.i), $1); }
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
  : fully_specified_type  { $$ = Actions.constructor($1); }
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

block_structure
  : type_qualifier IDENTIFIER LEFT_BRACE { Actions.Context.inBlockBody = true; } struct_declaration_list { Actions.Context.inBlockBody = false; } RIGHT_BRACE
      { Actions.nameBlock($$, $2, $5); }
  | type_qualifier TYPE_NAME LEFT_BRACE { Actions.Context.inBlockBody = true; } struct_declaration_list { Actions.Context.inBlockBody = false; } RIGHT_BRACE
      { Actions.nameBlock($$, $2, $5, /*IsTypeName=*/true); }
  ;

declaration
  : function_prototype SEMICOLON
      { Actions.finishPrototype($1, $2.line); $$.intermNode = nullptr; }
  | init_declarator_list SEMICOLON  { Actions.finishSequence($$); }
  | PRECISION precision_qualifier type_specifier_no_prec SEMICOLON
      { Actions.declarePrecision($2, $3); $$.intermNode = nullptr; }
  | block_structure SEMICOLON  { Actions.declareBlock($1); $$.intermNode = nullptr; }
  | block_structure IDENTIFIER SEMICOLON
      { Actions.declareBlockInstance($1, $2); $$.intermNode = nullptr; }
  | block_structure IDENTIFIER array_specifier SEMICOLON
      { Actions.declareBlockArray($1, $2, $3.dims); $$.intermNode = nullptr; }
  | block_structure IDENTIFIER LEFT_BRACKET RIGHT_BRACKET SEMICOLON
      { Actions.declareBlockArray($1, $2, nullptr); $$.intermNode = nullptr; }
  | type_qualifier_list SEMICOLON  { Actions.declareDefaults($1); $$.intermNode = nullptr; }
  | redeclaration SEMICOLON  { $$.intermNode = nullptr; }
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
  : parameter_type_specifier IDENTIFIER  { Actions.nameParameter($$, $2); }
  | parameter_type_specifier IDENTIFIER array_specifier
      { Actions.nameParameter($$, $2, $3.dims); }
  ;

parameter_declaration
  : parameter_type_qualifier parameter_declarator
      { $$ = $2; Actions.qualifyParameter($$, *$1.type); }
  | parameter_declarator  { $$.glslType->qualifier = EvqIn; }
  | parameter_type_qualifier parameter_type_specifier
      { $$ = $2; $$.glslType = new GlslType(*$2.type); Actions.qualifyParameter($$, *$1.type); }
  | parameter_type_specifier
      { $$.glslType = new GlslType(*$1.type); $$.glslType->qualifier = EvqIn; }
  ;

parameter_type_specifier
  : type_specifier  { Actions.settleParameterPrecision(*$$.type); $$.string = ""; }
  ;

unsized_array_specifier
  : LEFT_BRACKET RIGHT_BRACKET
  ;

implicit_array_specifier
  : unsized_array_specifier  { $$.dims = GlslType::newArrayDimensions(); $$.dims->push_back(0); }
  | array_specifier unsized_array_specifier  { $1.dims->push_back(0); }
  | implicit_array_specifier array_dimension
      { $1.dims->push_back($2.i); Actions.checkDimensions(*$1.dims, $2.line); }
  | implicit_array_specifier unsized_array_specifier  { $1.dims->push_back(0); }
  ;

array_dimension
  : LEFT_BRACKET constant_expression RIGHT_BRACKET  { $$.i = Actions.arraySize($2, $1.line); }
  ;

array_specifier
  : array_dimension  { $$.dims = GlslType::newArrayDimensions(); $$.dims->push_back($1.i); }
  | array_specifier array_dimension
      { $1.dims->push_back($2.i); Actions.checkDimensions(*$1.dims, $2.line); }
  ;

init_declarator_list
  : single_declaration  { Actions.checkInvariant($1); }
  | init_declarator_list COMMA IDENTIFIER  { Actions.declareVariable($$, $3); }
  | init_declarator_list COMMA IDENTIFIER array_specifier
      { Actions.declareArray($$, $3, $4.dims); }
  | init_declarator_list COMMA IDENTIFIER implicit_array_specifier
      { Actions.declareUnsizedArray($$, $3, $4.dims); }
  | init_declarator_list COMMA IDENTIFIER implicit_array_specifier EQUAL initializer
      { Actions.declareInitializedArray($$, $3, $4.dims, $6, $5.line); }
  | init_declarator_list COMMA IDENTIFIER array_specifier EQUAL initializer
      { Actions.declareInitializedArray($$, $3, $4.dims, $6, $5.line); }
  | init_declarator_list COMMA IDENTIFIER EQUAL initializer
      { Actions.declareInitialized($$, $3, $5, $4.line); }
  ;

single_declaration
  : fully_specified_type  { Actions.declareNothing($$); }
  | fully_specified_type IDENTIFIER  { Actions.declareVariable($$, $2); }
  | fully_specified_type IDENTIFIER array_specifier  { Actions.declareArray($$, $2, $3.dims); }
  | fully_specified_type IDENTIFIER implicit_array_specifier
      { Actions.declareUnsizedArray($$, $2, $3.dims); }
  | fully_specified_type IDENTIFIER implicit_array_specifier EQUAL initializer
      { Actions.declareInitializedArray($$, $2, $3.dims, $5, $4.line); }
  | fully_specified_type IDENTIFIER array_specifier EQUAL initializer
      { Actions.declareInitializedArray($$, $2, $3.dims, $5, $4.line); }
  | fully_specified_type IDENTIFIER EQUAL initializer
      { Actions.declareInitialized($$, $2, $4, $3.line); }
  ;

fully_specified_type
  : type_specifier  { Actions.settleDeclaredPrecision(*$$.type); }
  | type_qualifier type_specifier  { $$.type = Actions.mergeQualifiers(*$1.type, *$2.type); }
  ;

invariant_qualifier
  : INVARIANT  { $$.type = Actions.makeQualifier($1.line); $$.type->invariant = true; }
  ;

precise_qualifier
  : PRECISE  { $$.type = Actions.makePrecise($1.line); }
  ;

interpolation_qualifier
  : SMOOTH  { $$.type = Actions.makeQualifier($1.line); $$.type->smooth = true; }
  | FLAT  { $$.type = Actions.makeQualifier($1.line); $$.type->flat = true; }
  | NOPERSPECTIVE  { $$.type = Actions.makeQualifier($1.line); $$.type->noperspective = true; }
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
  : SHARED
      { $$.type = Actions.makeQualifier($1.line); $$.type->blockPacking = BlockLayout::Shared; }
  | IDENTIFIER  { $$.type = Actions.makeLayout($1); }
  | IDENTIFIER EQUAL INTCONSTANT  { $$.type = Actions.makeLayout($1, $3.i); }
  | IDENTIFIER EQUAL UINTCONSTANT  { $$.type = Actions.makeLayout($1, $3.i); }
  ;

parameter_type_qualifier
  : type_qualifier_list
      { $$.type = new ParsedType(Actions.Context.mergeParameterQualifiers(*$1.typeList)); }
  ;

type_qualifier
  : type_qualifier_list
      { $$.type = new ParsedType(Actions.Context.mergeDeclarationQualifiers(*$1.typeList)); }
  ;

type_qualifier_list
  : single_type_qualifier  { $$.typeList = new TypeList({{$1.glslType, $1.line}}); }
  | type_qualifier_list single_type_qualifier  { $1.typeList->push_back({$2.glslType, $2.line}); }
  ;

single_type_qualifier
  : storage_qualifier  { $$.glslType = Actions.makeEntry($1, StorageCategory); }
  | layout_qualifier  { $$.glslType = Actions.makeEntry($1, LayoutCategory); }
  | precision_qualifier  { $$.glslType = Actions.makePrecisionEntry($1.precision); }
  | interpolation_qualifier  { $$.glslType = Actions.makeEntry($1, InterpolationCategory); }
  | invariant_qualifier  { $$.glslType = Actions.makeEntry($1, InvariantCategory); }
  | precise_qualifier  { $$.glslType = Actions.makeEntry($1, PreciseCategory); }
  | auxiliary_qualifier  { $$.glslType = Actions.makeEntry($1, AuxiliaryCategory); }
  | memory_qualifier  { $$.glslType = Actions.makeEntry($1, MemoryCategory); }
  ;

storage_qualifier
  : CONST_QUAL  { $$.type = Actions.makeStorage(EvqConst, $1.line); }
  | IN_QUAL  { $$.type = Actions.makeDirection(EvqIn, EvqInput, "in", $1.line); }
  | OUT_QUAL  { $$.type = Actions.makeDirection(EvqOut, EvqOutput, "out", $1.line); }
  | INOUT_QUAL  { $$.type = Actions.makeDirection(EvqInOut, EvqFragInout, "inout", $1.line); }
  | UNIFORM  { $$.type = Actions.makeGlobalStorage(EvqUniform, "uniform", $1.line); }
  | BUFFER  { $$.type = Actions.makeGlobalStorage(EvqBuffer, "buffer", $1.line); }
  | SHARED  { $$.type = Actions.makeGlobalStorage(EvqShared, "shared", $1.line); }
  ;

auxiliary_qualifier
  : CENTROID  { $$.type = Actions.makeQualifier($1.line); $$.type->centroid = true; }
  | PATCH  { $$.type = Actions.makeQualifier($1.line); $$.type->patch = true; }
  | SAMPLE  { $$.type = Actions.makeSample($1.line); }
  ;

memory_qualifier
  : READONLY
      { $$.type = Actions.makeQualifier($1.line); $$.type->memoryFlags = 1u << MemoryQualifier::ReadOnly; }
  | WRITEONLY
      { $$.type = Actions.makeQualifier($1.line); $$.type->memoryFlags = 1u << MemoryQualifier::WriteOnly; }
  | COHERENT
      { $$.type = Actions.makeQualifier($1.line); $$.type->memoryFlags = 1u << MemoryQualifier::Coherent; }
  | VOLATILE
      { $$.type = Actions.makeQualifier($1.line); $$.type->memoryFlags = 1u << MemoryQualifier::Volatile; }
  | RESTRICT
      { $$.type = Actions.makeQualifier($1.line); $$.type->memoryFlags = 1u << MemoryQualifier::Restrict; }
  ;

type_specifier
  : type_specifier_no_prec
  ;

type_specifier_no_prec
  : type_specifier_nonarray
  | type_specifier_nonarray implicit_array_specifier
      { Actions.makeArrayType(*$$.type, $2.dims, $1.line); }
  | type_specifier_nonarray array_specifier  { Actions.makeArrayType(*$$.type, $2.dims, $1.line); }
  ;

type_specifier_nonarray
  : VOID_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | FLOAT_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | INT_TYPE  { $$.type = Actions.makeKeywordType($1); }
  | UINT_TYPE  { $$.type = Actions.makeKeywordType($1); }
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
  | UVEC2  { $$.type = Actions.makeKeywordType($1); }
  | UVEC3  { $$.type = Actions.makeKeywordType($1); }
  | UVEC4  { $$.type = Actions.makeKeywordType($1); }
  | MATRIX2  { $$.type = Actions.makeKeywordType($1); }
  | MATRIX3  { $$.type = Actions.makeKeywordType($1); }
  | MATRIX4  { $$.type = Actions.makeKeywordType($1); }
  | MAT2X2  { $$.type = Actions.makeKeywordType($1); }
  | MAT2X3  { $$.type = Actions.makeKeywordType($1); }
  | MAT2X4  { $$.type = Actions.makeKeywordType($1); }
  | MAT3X2  { $$.type = Actions.makeKeywordType($1); }
  | MAT3X3  { $$.type = Actions.makeKeywordType($1); }
  | MAT3X4  { $$.type = Actions.makeKeywordType($1); }
  | MAT4X2  { $$.type = Actions.makeKeywordType($1); }
  | MAT4X3  { $$.type = Actions.makeKeywordType($1); }
  | MAT4X4  { $$.type = Actions.makeKeywordType($1); }
  | SUBPASSINPUT  { $$.type = Actions.makeKeywordType($1); }
  | ISUBPASSINPUT  { $$.type = Actions.makeKeywordType($1); }
  | USUBPASSINPUT  { $$.type = Actions.makeKeywordType($1); }
  | SUBPASSINPUTMS  { $$.type = Actions.makeKeywordType($1); }
  | ISUBPASSINPUTMS  { $$.type = Actions.makeKeywordType($1); }
  | USUBPASSINPUTMS  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERSHADOW  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE2D  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE3D  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURECUBE  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE2D  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE3D  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURECUBE  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE2D  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE3D  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURECUBE  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE2DMS  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE2DMS  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE2DMS  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE2DMSARRAY  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE2DMSARRAY  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE2DMSARRAY  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURECUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURECUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURECUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | TEXTUREBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTUREBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTUREBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | TEXTUREEXTERNALOES  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE1D  { $$.type = Actions.makeKeywordType($1); }
  | TEXTURE1DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE1D  { $$.type = Actions.makeKeywordType($1); }
  | ITEXTURE1DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE1D  { $$.type = Actions.makeKeywordType($1); }
  | UTEXTURE1DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | TEXTUREEXTERNAL2DY2YEXT  { $$.type = Actions.makeKeywordType($1); }
  | IDENTIFIER TEXTUREEXTERNALOES  { $$.type = Actions.makeExternalTexture($1, $2.line); }
  | SAMPLER2D  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER3D  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERCUBE  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER2DSHADOW  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERCUBESHADOW  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER2DARRAYSHADOW  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER2D  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER3D  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLERCUBE  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER2D  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER3D  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLERCUBE  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER2DMS  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER2DMS  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER2DMS  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER2DMSARRAY  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER2DMSARRAY  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER2DMSARRAY  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERCUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLERCUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLERCUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERCUBEARRAYSHADOW  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLERBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLERBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLERBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLEREXTERNALOES  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER1D  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER1DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER1DSHADOW  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLER1DARRAYSHADOW  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER1D  { $$.type = Actions.makeKeywordType($1); }
  | ISAMPLER1DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER1D  { $$.type = Actions.makeKeywordType($1); }
  | USAMPLER1DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | SAMPLEREXTERNAL2DY2YEXT  { $$.type = Actions.makeKeywordType($1); }
  | IDENTIFIER SAMPLEREXTERNALOES  { $$.type = Actions.makeExternalSampler($1, $2.line); }
  | IMAGE2D  { $$.type = Actions.makeKeywordType($1); }
  | IIMAGE2D  { $$.type = Actions.makeKeywordType($1); }
  | UIMAGE2D  { $$.type = Actions.makeKeywordType($1); }
  | IMAGE2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | IIMAGE2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | UIMAGE2DARRAY  { $$.type = Actions.makeKeywordType($1); }
  | IMAGE3D  { $$.type = Actions.makeKeywordType($1); }
  | IIMAGE3D  { $$.type = Actions.makeKeywordType($1); }
  | UIMAGE3D  { $$.type = Actions.makeKeywordType($1); }
  | IMAGECUBE  { $$.type = Actions.makeKeywordType($1); }
  | IIMAGECUBE  { $$.type = Actions.makeKeywordType($1); }
  | UIMAGECUBE  { $$.type = Actions.makeKeywordType($1); }
  | IMAGECUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | IIMAGECUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | UIMAGECUBEARRAY  { $$.type = Actions.makeKeywordType($1); }
  | IMAGEBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | UIMAGEBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | IIMAGEBUFFER  { $$.type = Actions.makeKeywordType($1); }
  | YUVCSCSTANDARDEXT  { $$.type = Actions.makeKeywordType($1); }
  | ATOMIC_UINT  { $$.type = Actions.makeAtomicCounter($1.line); }
  | struct_specifier  { $$.type->qualifier = Actions.getScopeQualifier(); }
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
  | type_qualifier type_specifier struct_declarator_list SEMICOLON
      { $$.typeList = $3.typeList; Actions.typeMembers($1.type, *$2.type, *$3.typeList); }
  ;

struct_declarator_list
  : struct_declarator  { $$.typeList = new TypeList({{$1.glslType, $1.line}}); }
  | struct_declarator_list COMMA struct_declarator
      { $1.typeList->push_back({$3.glslType, $3.line}); }
  ;

struct_declarator
  : IDENTIFIER  { $$.glslType = Actions.makeMember($1); }
  | IDENTIFIER unsized_array_specifier
      { $$.glslType = Actions.makeMember($1); Actions.makeArrayMember(*$$.glslType, true, nullptr); }
  | IDENTIFIER unsized_array_specifier array_specifier
      { $$.glslType = Actions.makeMember($1); Actions.makeArrayMember(*$$.glslType, true, $3.dims); }
  | IDENTIFIER array_specifier
      { $$.glslType = Actions.makeMember($1); Actions.makeArrayMember(*$$.glslType, false, $2.dims); }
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
  | switch_statement
  | case_label
  | iteration_statement
  | jump_statement
  ;

compound_statement
  : LEFT_BRACE RIGHT_BRACE  { $$.intermNode = nullptr; }
  | LEFT_BRACE { Actions.openBraces(); } statement_list { Actions.closeBraces(); } RIGHT_BRACE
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

switch_statement
  : SWITCH LEFT_PAREN expression RIGHT_PAREN LEFT_BRACE { Actions.enterSwitch(); } switch_statement_list RIGHT_BRACE
      { $$.intermNode = Actions.finishSwitch($1.line, $3, $7); }
  ;

switch_statement_list
  : %empty  { $$.intermNode = nullptr; }
  | statement_list  { Actions.checkSwitchBody($1); }
  ;

case_label
  : CASE expression COLON  { $$.intermNode = Actions.caseLabel($2, $1.line); }
  | DEFAULT COLON  { $$.intermNode = Actions.defaultLabel($1.line); }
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
  : external_declaration  { Actions.Context.parseTreeRoot = $1.intermNode; }
  | translation_unit external_declaration  { $$.intermNode = Actions.appendDeclaration($1, $2); }
  ;

external_declaration
  : function_definition
  | declaration
  ;

function_definition
  : function_prototype { Actions.beginFunction($1); } function_body
      { $$.intermNode = Actions.finishFunction($1, $3); }
  ;

function_body
  : LEFT_BRACE RIGHT_BRACE  { $$.intermNode = nullptr; }
  | LEFT_BRACE { Actions.openBody(); } statement_list { Actions.closeBody(); } RIGHT_BRACE
      { $$.intermNode = $3.intermNode; Actions.finishSequence($$); }
  ;

redeclaration
  : type_qualifier IDENTIFIER  { Actions.redeclare($1, $2); }
  | redeclaration COMMA IDENTIFIER  { Actions.redeclare($1, $3); }
  ;

%%
