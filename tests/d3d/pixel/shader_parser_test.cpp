/*
 * Feeds hand-made token streams to PixelProgramParse and checks which it refuses and what it keeps
 * of the others. The first test runs a table of good and bad streams and also cuts each one short
 * at every token, where none may pass. The second looks into the parsed PixelShader: results that
 * nobody reads are gone, colour and alpha halves share a stage, and the rows of a matrix are
 * gathered in its last node.
 */
#include "driver/d3d/pixel/shader_parser.h"

#include <gtest/gtest.h>

#include "tests/d3d/pixel/shader_tokens.h"

namespace {

using namespace ps;

// The size goes over in bytes, four to a token. An empty list is handed on as well, with size 0,
// and has to fail like other cut streams.
BOOL Parse(const std::vector<uint32_t>& tokens, PixelShader* shader) {
  // On the heap to its last word: the sanitizer sees who reads on.
  const std::vector<uint32_t> exact(tokens);
  return PixelProgramParse(exact.data(), 4 * exact.size(), shader);
}

TEST(PixelShaderParser, RefusesWhatIsNoShader) {
  // Good by itself: it loads t0 and writes r0 in all four channels. Cases append to it so that a
  // refusal comes from what was appended, not from an unwritten r0.
  const Shader sum = Shader().Add(D3DSIO_TEX, To(t)).Add(D3DSIO_MOV, To(r), From(t));
  // Leaves a matrix open after its first row, t1. What a case appends decides how it goes on.
  const Shader pad = Shader().Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x2PAD, To(t + 1), From(t));
  // A whole matrix of three rows that is good but for its eye: c7 is the last register to pass,
  // while c8 and a temporary are refused.
  const auto eye = [](uint32_t from) {
    Shader shader;
    shader.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x3PAD, To(t + 1), From(t)).Add(D3DSIO_TEXM3x3PAD, To(t + 2), From(t));
    return shader.Add(D3DSIO_TEXM3x3SPEC, To(t + 3), From(t), From(from)).Add(D3DSIO_MOV, To(r), From(t + 3));
  };
  // In a comment token the upper half is the length: 0x3FFFE skips three words, among them an
  // 0xFFFF that would end the shader if it were read as a token, and 0x7FFFFFFE claims 0x7FFF
  // words, far past the end. Shift() stores a signed power of two in four bits: 3 is times eight,
  // -2 becomes 14 and is a quarter. These two are the outermost that pass.
  struct Case {
    const char* what;
    Shader shader;
    bool isGood;
  } cases[] = {
      {"plain", sum, true},
      {"a comment", Shader(sum).Add(0x3FFFE, 1, 0xFFFF, 3), true},
      {"a comment that leads out", Shader(sum).Add(0x7FFFFFFE, 1), false},
      {"nothing written", Shader().Add(D3DSIO_TEX, To(t)), false},
      {"alpha not written", Shader().Add(D3DSIO_MOV, To(r, kRgb), From(v)), false},
      {"an unknown instruction", Shader(sum).Add(97, To(t + 1), From(t), From(t)), false},
      {"textures backwards", Shader().Add(D3DSIO_TEX, To(t + 1)).Add(D3DSIO_TEX, To(t)).Add(D3DSIO_MOV, To(r), From(t)),
       false},
      {"a texture that isn't there", Shader().Add(D3DSIO_MOV, To(r), From(t)), false},
      {"a register too many", Shader().Add(D3DSIO_MOV, To(r), From(c + 8)), false},
      {"a constant as target", Shader(sum).Add(D3DSIO_MOV, To(c), From(t)), false},
      {"a matrix without rows",
       Shader().Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x2TEX, To(t + 1), From(t)).Add(D3DSIO_MOV, To(r), From(t + 1)),
       false},
      {"an open matrix", Shader(pad).Add(D3DSIO_MOV, To(r), From(v)).Add(D3DSIO_TEXM3x2PAD, To(t + 2), From(t)), false},
      {"a row as colour", Shader(pad).Add(D3DSIO_TEXM3x2TEX, To(t + 2), From(t)).Add(D3DSIO_MOV, To(r), From(t + 1)),
       false},
      {"rows of another matrix", Shader(pad).Add(D3DSIO_TEXM3x3PAD, To(t + 2), From(t)), false},
      {"an offset that is computed", Shader(sum).Add(D3DSIO_MOV, To(t), From(v)).Add(D3DSIO_TEXBEM, To(t + 1), From(t)),
       false},
      {"a row too many",
       Shader(pad)
           .Add(D3DSIO_TEXM3x2PAD, To(t + 2), From(t))
           .Add(D3DSIO_TEXM3x2TEX, To(t + 3), From(t))
           .Add(D3DSIO_MOV, To(r), From(t + 3)),
       false},
      {"eight times as much", Shader(sum).Add(D3DSIO_MOV, To(r, kRgba | Shift(3)), From(t)), true},
      {"sixteen times as much", Shader(sum).Add(D3DSIO_MOV, To(r, kRgba | Shift(4)), From(t)), false},
      {"a quarter", Shader(sum).Add(D3DSIO_MOV, To(r, kRgba | Shift(-2)), From(t)), true},
      {"an eighth", Shader(sum).Add(D3DSIO_MOV, To(r, kRgba | Shift(-3)), From(t)), false},
      {"two channels", Shader(sum).Add(D3DSIO_MOV, To(r, 3u << 16), From(t)), false},
      {"a temporary too many", Shader(sum).Add(D3DSIO_MOV, To(r + 2), From(t)), false},
      {"an input too many", Shader(sum).Add(D3DSIO_MOV, To(r), From(v + 2)), false},
      {"a texture too many", Shader(sum).Add(D3DSIO_TEX, To(t + 4)), false},
      {"an address", Shader(sum).Add(D3DSIO_MOV, To(r), From(c) | 1u << 13), false},
      {"a condition", Shader(sum).Add(D3DSIO_CND, To(r), From(r, kPsPlain, kPsW), From(v), From(t)), true},
      {"a condition elsewhere", Shader(sum).Add(D3DSIO_CND, To(r), From(v, kPsPlain, kPsW), From(v), From(t)), false},
      {"a condition of all channels", Shader(sum).Add(D3DSIO_CND, To(r), From(r), From(v), From(t)), false},
      {"a constant", Shader(sum).Define(7, 1, 2, 3, 4), true},
      {"a constant too many", Shader(sum).Define(8, 1, 2, 3, 4), false},
      {"a constant in part", Shader(sum).Add(D3DSIO_DEF, To(c, kRgb), 0, 0, 0, 0), false},
      {"another texture's place", Shader(sum).Add(D3DSIO_TEXREG2AR, To(t + 1), From(t, kPsSigned)), true},
      {"a negative place", Shader(sum).Add(D3DSIO_TEXREG2AR, To(t + 1), From(t, kPsNegated)), false},
      {"a place of one channel", Shader(sum).Add(D3DSIO_TEXREG2AR, To(t + 1), From(t, kPsPlain, kPsW)), false},
      {"a texture where a colour is",
       Shader(sum).Add(D3DSIO_MOV, To(t + 2), From(v)).Add(D3DSIO_TEX, To(t + 2)), false},
      {"a texture behind a colour", Shader(sum).Add(D3DSIO_MOV, To(t + 1), From(v)).Add(D3DSIO_TEX, To(t + 2)), true},
      {"an eye", eye(c + 7), true},
      {"an eye too many", eye(c + 8), false},
      {"an eye in a temporary", eye(r), false},
      {"a negative eye", eye(c | uint32_t{kPsNegated} << 24), false},
  };
  for (Case& test : cases) {
    SCOPED_TRACE(test.what);
    PixelShader shader;
    // End() appends the end token to the case's own shader, so it may run just once for each.
    const std::vector<uint32_t> tokens = test.shader.End();
    EXPECT_EQ(Parse(tokens, &shader), test.isGood);
    // From no token up to all but the end token. Good shaders have to fail here too, because what
    // is left of them doesn't end.
    for (size_t size = 0; size < tokens.size(); ++size)
      EXPECT_FALSE(Parse({tokens.begin(), tokens.begin() + size}, &shader)) << size;
  }

  // Eight instructions are the most, however little they do.
  for (int count : {8, 9}) {
    // The MOVs overwrite one another, so just the last one matters. The ninth is refused all the
    // same: the limit is for what is written down, not for what remains.
    Shader many;
    for (int i = 0; i < count; ++i) many.Add(D3DSIO_MOV, To(r), From(v));
    PixelShader shader;
    EXPECT_EQ(Parse(many.End(), &shader), count == 8);
  }
}

TEST(PixelShaderParser, KeepsWhatIsRead) {
  // Takes the results of several parses in turn, so the counts below also show that nothing of an
  // earlier one stays behind.
  PixelShader shader;
  Shader text;
  // Nobody reads t0, and t3 is read just by a MOV whose result is lost, so both go. TEXKILL stays
  // without a reader because it decides whether there is a pixel.
  text.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEX, To(t + 1)).Add(D3DSIO_TEXKILL, To(t + 2)).Add(D3DSIO_TEX, To(t + 3));
  text.Add(D3DSIO_MOV, To(r), From(t + 3));            // is overwritten
  text.Add(D3DSIO_MOV, To(r + 1, kRgb), From(t + 1));  // nobody reads the colour
  text.Add(D3DSIO_MOV | D3DSI_COISSUE, To(r + 1, kAlpha), From(t + 1));
  text.Add(D3DSIO_MOV, To(r, kRgb), From(v));
  // Reads the alpha of r1 alone. Of the pair that writes r1 the alpha half therefore stays and the
  // colour half becomes a NOP, which leaves two stages.
  text.Add(D3DSIO_MOV | D3DSI_COISSUE, To(r, kAlpha), From(r + 1));
  ASSERT_TRUE(Parse(text.End(), &shader));
  ASSERT_EQ(shader.textureCount, 2u);
  EXPECT_EQ(shader.textures[0].number, 1);
  EXPECT_EQ(shader.textures[1].opcode, D3DSIO_TEXKILL);
  ASSERT_EQ(shader.stageCount, 2u);
  EXPECT_EQ(shader.stages[0].colour.opcode, D3DSIO_NOP);
  EXPECT_EQ(shader.stages[1].colour.sources[0].type, kPsInput);

  // Both read the colour from before: without the pair it isn't there yet.
  for (uint32_t pair : {0u, D3DSI_COISSUE}) {
    Shader both;
    // As half of a pair, the second MOV runs beside the first and would read the blue of r0 before
    // it is written, so the parse fails. As an instruction of its own it comes after the write and
    // passes.
    both.Add(D3DSIO_MOV, To(r, kRgb), From(v)).Add(D3DSIO_MOV | pair, To(r, kAlpha), From(r, kPsPlain, kPsZ));
    EXPECT_EQ(Parse(both.End(), &shader), pair == 0);
  }

  // A third one takes nobody's place.
  Shader three;
  three.Add(D3DSIO_MOV, To(r, kRgb), From(v)).Add(D3DSIO_MOV | D3DSI_COISSUE, To(r, kAlpha), From(v));
  // Nobody reads r1. If this half took the colour place of the pair before it, stage 0 would lose
  // its MOV.
  three.Add(D3DSIO_MOV | D3DSI_COISSUE, To(r + 1, kRgb), From(v + 1));
  ASSERT_TRUE(Parse(three.End(), &shader));
  EXPECT_EQ(shader.stages[0].colour.opcode, D3DSIO_MOV);

  Shader matrix;
  matrix.Add(D3DSIO_TEX, To(t)).Add(D3DSIO_TEXM3x3PAD, To(t + 1), From(t, kPsSigned));
  matrix.Add(D3DSIO_TEXM3x3PAD, To(t + 2), From(t)).Add(D3DSIO_TEXM3x3SPEC, To(t + 3), From(t), From(c + 5));
  matrix.Add(D3DSIO_MOV, To(r), From(t + 3));
  ASSERT_TRUE(Parse(matrix.End(), &shader));
  EXPECT_EQ(shader.textureCount, 4u);
  const PsTexNode& last = shader.textures[3];
  ASSERT_EQ(last.sourceCount, 3);
  // The node of the last row names what it reads: t0, then the rows t1 and t2, one hex digit each.
  EXPECT_EQ(last.sources[0] << 8 | last.sources[1] << 4 | last.sources[2], 0x012);
  EXPECT_EQ(last.eye, 5);
  EXPECT_TRUE(shader.textures[1].isSourceSigned);
}

}  // namespace
