// Vertex processing without a shader: which fragments a state takes, in which order, and what is set in them.
#include "driver/shaders/composer.h"
#include "driver/shaders/fragments.h"

using namespace hw_encoding;

namespace {

// Registers that fragments share.
enum Temporary : uint32_t {
  kEyePosition = 1,
  kClipPosition = 2,
  kScreenPosition = 13,
  kTweenedNormal = 6,
  kTweenedPosition = 7,
  // Registers 6 and 7 serve twice. The patches that read the tweened values are made in
  // TransformByOne, which runs before TextureCoordinates writes the rows there.
  kCoordinateRows = 6,  // one for each stage
  kDiffuse = 11,
  kSpecular = 12,
  kAmbient = 14,
};
constexpr uint32_t kVertexDiffuse = 5;       // inputs
constexpr uint32_t kVertexCoordinates = 7;   // one for each stage
constexpr uint32_t kTextureMatrices = 89;    // of the pipeline's constants, four for each stage
// Source 0 is the material's own colour, so 1 must give input 5 and 2 input 6.
constexpr uint32_t kColourInputs = kVertexDiffuse - 1;  // what a material's source counts from

// What a program knows of its vertices: a bit for each CoordinateSource.
constexpr uint32_t kNormal = 1u << kFromNormal, kPosition = 1u << kFromPosition;

// Builds the set that IsPossible holds against what a state needs. The vertex's own coordinates
// are in it for each key.
uint32_t KnownOf(const VertexProgramKey& key) {
  const bool isBlended = key.blendMatrices > kOneMatrix && key.blendMatrices < kTweened;
  uint32_t known = 1u << kFromVertex;
  if (key.features.normals) known |= kNormal;
  // Indexed and blended vertices go through eye space on their way to the screen, so their
  // position is known without being asked for. One plain matrix leads straight to clip space and
  // leaves none.
  if (key.features.eyePosition || key.features.indexedMatrices || isBlended) known |= kPosition;
  if (key.features.reflection) known |= 1u << kFromReflection;
  return known;
}

// States that need more than there are fragments for, or that contradict themselves.
bool IsPossible(const VertexProgramKey& key) {
  const bool isClient = key.modes.context == kContextClient;
  // OutputRows is a single fragment for the whole set of stages, so the forms with rows are taken
  // only when the stages are complete.
  if ((key.stageFlags.eyeVectorInRows || key.stageFlags.cubeByRows) && key.stageCount < kMostStages) return false;
  if (key.blendMatrices == kPretransformed) return true;
  if (key.modes.clipPlanes > 6 || key.features.wireQuads) return false;

  uint32_t needed = 0;
  const bool isLocal = key.flags.localViewer;
  // A far viewer needs only the normal for a reflection. Clients get ReflectionLocal whatever
  // their viewer is, so they need the position too.
  if (key.features.reflection) needed |= isLocal || isClient ? kNormal | kPosition : kNormal;
  if (key.flags.pointScale) needed |= kPosition;
  // vertexFog is 0 for no fog and otherwise the mode plus one. The mode kFogNone takes the fog
  // from the vertex and needs no position.
  if (key.vertexFog > 1 + kFogNone) needed |= kPosition;
  // A source above 2 would name an input beyond the two colours.
  const uint32_t positioned = key.lights.spots + key.lights.points, lights = positioned + key.lights.directional;
  if (lights > kMostLights || key.lights.diffuseSource > 2 || key.lights.specularSource > 2 ||
      key.lights.ambientSource > 2 || key.lights.emissiveSource > 2)
    return false;
  if (lights) needed |= positioned || isLocal ? kNormal | kPosition : kNormal;

  for (uint32_t i = 0; i < key.stageCount; ++i) {
    const StageWord& stage = key.stages[i];
    if (stage.transformCount > 4 || (isClient && stage.isRectangle)) return false;
    // A pattern's sources choose a kind of line or area, not coordinates, so they are not looked
    // up below.
    if (stage.IsPattern()) continue;
    // Four bits for each coordinate, x lowest. The loop may stop at the first point where only
    // zeros are left, because source 0, the vertex itself, needs nothing: 0x0011 is looked at
    // twice.
    for (uint32_t sources = stage.sources; sources; sources >>= 4) {
      constexpr uint32_t kReflection = 1u << kFromReflection;
      constexpr uint32_t kNeeds[] = {0, kNormal, kPosition, kReflection, 0, kPosition, kReflection};
      // Must stand before the lookup, as kNeeds has seven entries and four bits can count to 15.
      if ((sources & 15) > kFromSphere) return false;
      needed |= kNeeds[sources & 15];
    }
  }
  // One needed bit that isn't known is enough to refuse. A point light without normals leaves
  // kNormal over, for example.
  return !(needed & ~KnownOf(key));
}

}  // namespace

// Adds fragments in the order in which the program will run them. A patch names an instruction of
// the fragment added last, so patches must directly follow their fragment. For an impossible state
// isWhole_ is false and nothing is added after Clear().
void CProgramComposer::ComposeVertexProgram(const VertexProgramKey& key) {
  Clear();
  isWhole_ = IsPossible(key);
  if (!isWhole_) return;
  const bool isPoint = key.modes.primitiveClass == kClassPoints;
  const bool isTransformed = key.blendMatrices != kPretransformed;
  if (isTransformed) {
    Transform(key);
  } else {
    ComposeAddFragment(Fragment::PretransformedColours);
    ComposeAddFragment(key.features.scaledScreen ? Fragment::PretransformedScaled : Fragment::PretransformedPosition);
  }
  // Points and Fog come after Transform because it adds the eye distance that they may read.
  if (isPoint) Points(key);
  if (key.vertexFog) Fog(key);
  if (!isTransformed && key.isTableFog) ComposeAddFragment(Fragment::TableFogPretransformed);
  TextureCoordinates(key);

  if (key.features.depthBias) ComposeAddFragment(Fragment::DepthBias);
  // Pretransformed vertices take this fragment only as points or with a depth bias. The bias is
  // added first, so that it comes before the position's output.
  if (isTransformed || isPoint || key.features.depthBias) ComposeAddFragment(Fragment::OutputPosition);
  if (key.stageFlags.eyeVector) {
    constexpr Fragment kComponents[] = {Fragment::EyeVectorX, Fragment::EyeVectorY, Fragment::EyeVectorZ};
    // Stage 0 gets no component. With four stages, stages 1, 2 and 3 add X, Y and Z; the table has
    // no entry for a fifth.
    for (uint32_t i = 1; i < key.stageCount; ++i) ComposeAddFragment(kComponents[i - 1]);
  }
  if (key.modes.clipPlanes) ClipPlanes(key.modes.clipPlanes);
  if (key.flags.lighting) Light(key);
  if (isTransformed && key.isTableFog) {
    ComposeAddFragment(Fragment::TableFog);
    // Clients may look along either side of their axis.
    if (key.modes.context == kContextClient)
      ComposeAddPatch(0, kSwizzleA, HwSwizzle(kSelX, kSelX, kSelOne, kSelMagnitude));
    // Sets the same swizzle as the patch for clients, so it has to come second: fog by depth reads
    // z of the screen position in either context.
    if (key.isTableByDepth) {
      ComposeAddPatch(0, kSource[kSlotA].reg, kScreenPosition);
      ComposeAddPatch(0, kSwizzleA, HwSwizzle(kSelZ));
    }
  }
  ComposeAddFragment(Fragment::End);
}

// ---- Position and normal --------------------------------------------------------------------------------------------

void CProgramComposer::Transform(const VertexProgramKey& key) {
  // Loads what the matrices are addressed with, so it must precede the fragments that Matrix()
  // makes relative.
  if (key.features.indexedMatrices) ComposeAddFragment(Fragment::MatrixIndices);
  if (key.blendMatrices == kOneMatrix || key.blendMatrices == kTweened) TransformByOne(key);
  else TransformByMany(key);

  // Comes after tweening and blending, since those change the normal's length, and before lights
  // and coordinates read it.
  if (key.features.normals && (key.flags.normalise || key.flags.clientNormalise))
    ComposeAddFragment(Fragment::NormaliseNormal);
  // With lighting on, LightSide() makes the colours instead.
  if (!key.flags.lighting) ComposeAddFragment(Fragment::VertexColours);

  const LightInputs& lights = key.lights;
  const bool isLocal = key.flags.localViewer;
  // A directional light with a far viewer has a fragment of its own and does without the viewer's
  // vector. With a local viewer, or with spots, points or a reflection, the vector must be there
  // first.
  if (lights.spots || lights.points || (lights.directional && isLocal) || key.features.reflection) {
    ComposeAddFragment(isLocal ? Fragment::ViewerLocal : Fragment::ViewerFar);
    // Clients get the opposite sign for this source, so its negation is taken back.
    if (!isLocal && key.modes.context == kContextClient) ComposeAddPatch(0, kSource[kSlotC].negate, 0);
  }
  // Fog() leaves its fragment unpatched for fog by range, and PointByDistance scales by the
  // distance; both count on this having run.
  if (key.flags.pointScale || key.isFogByRange) ComposeAddFragment(Fragment::EyeDistance);
  ComposeAddFragment(Fragment::ScreenPosition);
}

// Takes one of three ways to clip space: from the eye position when indexed, by a second matrix
// from the vertex when only the eye position is wanted too, or by the position matrix alone, whose
// four rows are then sent to kClipPosition. The last way writes no eye position, which is why
// KnownOf() doesn't list one.
void CProgramComposer::TransformByOne(const VertexProgramKey& key) {
  const BOOL isIndexed = key.features.indexedMatrices;
  const bool isTweened = key.blendMatrices == kTweened;
  const bool tweensPosition = isTweened && key.features.tweenedPosition;
  const bool tweensNormal = isTweened && key.features.normals && key.features.tweenedNormal;
  // Turns the first instructions of the last fragment from the vertex's input to a temporary
  // register. Both the number and the file must change, as the same number means another register
  // in another file.
  auto read = [this](uint32_t instructions, uint32_t reg) {
    for (uint32_t i = 0; i < instructions; ++i) {
      ComposeAddPatch(i, kSource[kSlotA].reg, reg);
      ComposeAddPatch(i, kSource[kSlotA].file, kSourceCodes[kHwTemporary]);
    }
  };
  if (tweensPosition) ComposeAddFragment(Fragment::TweenPosition);
  if (tweensNormal) ComposeAddFragment(Fragment::TweenNormal);
  if (key.features.normals) {
    Matrix(Fragment::MatrixNormal, 0, isIndexed);
    // A normal takes three rows, a position four.
    if (tweensNormal) read(3, kTweenedNormal);
  }

  Matrix(Fragment::MatrixPosition, 0, isIndexed);
  if (tweensPosition) read(4, kTweenedPosition);
  if (isIndexed) {
    ComposeAddFragment(Fragment::ProjectEye);
  } else if (key.features.eyePosition) {
    ComposeAddFragment(Fragment::ProjectVertex);
    // ProjectVertex starts from the vertex again, not from the eye position, so it needs the
    // tweened position as well. ProjectEye above does not.
    if (tweensPosition) read(4, kTweenedPosition);
  } else {
    // The matrix leads all the way.
    for (uint32_t i = 0; i < 4; ++i) ComposeAddPatch(i, kDest[0].reg, kClipPosition);
  }
}

// Adds up the position, and the normal if there is one, over the matrices, each scaled by its
// weight. The sum is in eye space and is projected once at the end.
void CProgramComposer::TransformByMany(const VertexProgramKey& key) {
  constexpr Fragment kWeights[] = {Fragment::TwoWeights, Fragment::ThreeWeights, Fragment::FourWeights};
  // The table starts at two matrices: 2 gives TwoWeights, 4 gives FourWeights. Transform() keeps
  // one matrix and tweening away from here.
  ComposeAddFragment(kWeights[key.blendMatrices - 2]);
  for (uint32_t k = 0; k < key.blendMatrices; ++k) {
    // The first one sets the sum.
    Matrix(Fragment::BlendPosition, k, key.features.indexedMatrices);
    // Instruction 4 follows the four rows and scales their result. Matrix k takes component k of
    // the weights, so k = 1 takes y. For k = 0 it becomes a plain multiply, as there is no earlier
    // sum to add to.
    ComposeAddSwizzle(4, HwSwizzle(k));
    if (k == 0) ComposeAddPatch(4, kOpcode[0], kHwMultiply);
    if (!key.features.normals) continue;
    Matrix(Fragment::BlendNormal, k, key.features.indexedMatrices);
    // The same for a normal, one instruction earlier because it has three rows.
    ComposeAddSwizzle(3, HwSwizzle(k));
    if (k == 0) ComposeAddPatch(3, kOpcode[0], kHwMultiply);
  }
  ComposeAddFragment(Fragment::ProjectEye);
}

// Adds a fragment that reads a matrix and points it at the right one. A fixed matrix is settled
// now by its number. An indexed one is known only for each vertex, so each instruction with a
// relocation is made relative to the address register, whose component is the matrix's place in
// the blend.
void CProgramComposer::Matrix(Fragment fragment, uint32_t matrix, BOOL isIndexed) {
  ComposeAddFragment(fragment);
  if (!isIndexed) {
    ComposeAddReloc(matrix);
    return;
  }
  // last_ is the fragment added above; another one in between would make this patch the wrong
  // instructions.
  const FragmentRelocation* relocation = kFragmentRelocations + last_->firstRelocation;
  for (uint32_t i = 0; i < last_->relocations; ++i, ++relocation) {
    ComposeAddPatch(relocation->instruction, kAddressSelect, 1);
    ComposeAddPatch(relocation->instruction, kAddressComponent, matrix);
    ComposeAddPatch(relocation->instruction, kRelative, 4 + relocation->source);
  }
}

// ---- Points, fog, clip planes ---------------------------------------------------------------------------------------

void CProgramComposer::Points(const VertexProgramKey& key) {
  const bool hasOwnSize = key.features.vertexPointSize;
  ComposeAddFragment(key.flags.pointScale ? Fragment::PointByDistance : Fragment::PointSize);
  // Added on top of the fragment before, not in its place: a vertex with its own size and scaling
  // by distance gets PointByDistance, PointOfVertex and then the clamp.
  if (hasOwnSize) ComposeAddFragment(Fragment::PointOfVertex);
  // The driver has clamped the others.
  if (hasOwnSize || key.flags.pointScale || key.blendMatrices == kPretransformed)
    ComposeAddFragment(Fragment::PointClamp);
  ComposeAddFragment(Fragment::PointSquare);
}

void CProgramComposer::Fog(const VertexProgramKey& key) {
  constexpr Fragment kModes[] = {Fragment::FogOfVertex, Fragment::FogExp, Fragment::FogExp2, Fragment::FogLinear};
  // The caller skips 0, so this can't wrap around.
  const uint32_t mode = key.vertexFog - 1u;
  ComposeAddFragment(kModes[mode]);
  // The vertex's own fog needs no change, and by range the fragment already reads what EyeDistance
  // left.
  if (mode == kFogNone || key.isFogByRange) return;
  // By depth.
  ComposeAddPatch(0, kSource[kSlotA].reg, kEyePosition);
  // Exp2 takes the value twice and multiplies it, which loses the sign. The other modes read it
  // once and need the magnitude: a depth of -3 must count as 3.
  if (mode == kFogExp2) ComposeAddPatch(0, kSource[kSlotB].reg, kEyePosition);
  else ComposeAddPatch(0, kSwizzleA, HwSwizzle(kSelMagnitude));
}

// Takes planes 1 to count without gaps. The first has an opcode of its own, because the later ones
// continue from a plane before them, and ClipCode closes the series.
void CProgramComposer::ClipPlanes(uint32_t count) {
  constexpr Fragment kPlanes[] = {Fragment::ClipPlane1, Fragment::ClipPlane2, Fragment::ClipPlane3,
                                  Fragment::ClipPlane4, Fragment::ClipPlane5, Fragment::ClipPlane6};
  for (uint32_t i = 0; i < count; ++i) {
    ComposeAddFragment(kPlanes[i]);
    if (i == 0) ComposeAddPatch(0, kOpcode[0], kHwClipFirst);
  }
  ComposeAddFragment(Fragment::ClipCode);
}

// ---- Texture coordinates --------------------------------------------------------------------------------------------

void CProgramComposer::TextureCoordinates(const VertexProgramKey& key) {
  // Both tables are indexed by CoordinateSource and must keep its order, as kNeeds in IsPossible()
  // does.
  constexpr Fragment kByMatrix[] = {Fragment::MatrixOfCoordinates, Fragment::MatrixOfNormal, Fragment::MatrixOfPosition,
                                    Fragment::MatrixOfReflection, Fragment::MatrixOfObject, Fragment::MatrixOfEye,
                                    Fragment::MatrixOfSphere};
  constexpr Fragment kCopies[] = {Fragment::CopyCoordinates, Fragment::CopyNormal, Fragment::CopyPosition,
                                  Fragment::CopyReflection,  Fragment::CopyObject, Fragment::CopyEye,
                                  Fragment::CopySphere};
  const bool isPoint = key.modes.primitiveClass == kClassPoints;
  const bool areRows = key.stageFlags.eyeVectorInRows || key.stageFlags.cubeByRows;
  if (key.features.reflection)
    ComposeAddFragment(key.modes.context == kContextClient ? Fragment::ReflectionLocal : Fragment::Reflection);
  // SpherePlace is added once for the whole program, before the first coordinate that reads it.
  bool hasSphere = false;

  for (uint32_t i = 0; i < key.stageCount; ++i) {
    const StageWord& stage = key.stages[i];
    const uint32_t source = stage.sources & 15;
    if (stage.IsPattern()) {
      Pattern(source, i);
      continue;
    }
    // Sources 0x2222 are 2 x 0x1111, so one copy serves all four coordinates. 0x0122 differs and
    // is copied piece by piece.
    const bool isMixed = stage.sources != source * 0x1111;  // each coordinate has its own
    for (uint32_t sources = stage.sources; sources && !hasSphere; sources >>= 4) {
      hasSphere = (sources & 15) == kFromSphere;
      if (hasSphere) ComposeAddFragment(Fragment::SpherePlace);
    }
    // The program divides for points only; other classes keep the divisor in w.
    const bool isDivided = stage.isProjected && isPoint;
    const bool isScratch = !areRows && (stage.isCube || isDivided);
    // Rows win over the rest, since OutputRows writes them later. Cubes and divided points wait in
    // scratch register 1 for more work, and anything else goes straight to the output.
    const HwFile file = areRows ? kHwTemporary : isScratch ? kHwScratch : kHwOutput;
    const uint32_t reg = areRows ? kCoordinateRows + i : isScratch ? 1 : kHwOutTexcoord + i;
    // Sends one unit of the last fragment's first instruction to the place chosen above.
    auto write = [&](uint32_t unit) {
      ComposeAddPatch(0, kDest[unit].reg, reg);
      ComposeAddPatch(0, kDest[unit].file, kDestCodes[file]);
    };

    // Pretransformed vertices get no texture matrix, even with a transform count.
    const uint32_t rows = key.blendMatrices == kPretransformed ? 0 : stage.transformCount;
    if (!rows && isMixed) {
      for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t from = stage.sources >> 4 * c & 15;
        ComposeAddFragment(kCopies[from]);
        write(0);
        // Each copy may write only its own component, or it would wipe out those before it.
        ComposeAddPatch(0, kDest[0].mask, 1u << c);
        if (from == kFromVertex) ComposeAddPatch(0, kSource[kSlotA].reg, kVertexCoordinates + i);
      }
    } else if (!rows) {
      ComposeAddFragment(kCopies[source]);
      write(0);
      if (source == kFromVertex) ComposeAddPatch(0, kSource[kSlotA].reg, kVertexCoordinates + i);
      // Only pretransformed vertices get here with a count. Their last counted coordinate is the
      // divisor and is repeated in w: a count of 3 copies z there. With 4 it is in w already.
      if (stage.transformCount && stage.transformCount < 4) {
        ComposeAddFragment(Fragment::CopyCoordinates);
        write(0);
        ComposeAddPatch(0, kDest[0].mask, kMaskW);
        ComposeAddPatch(0, kSource[kSlotA].reg, kVertexCoordinates + i);
        ComposeAddPatch(0, kSwizzleA, HwSwizzle(stage.transformCount - 1));
      }
    } else if (rows < 4) {
      // Fewer than four rows leave components unwritten, so they are all set first and the rows
      // then replace theirs.
      ComposeAddFragment(Fragment::CoordinateDefaults);
      write(1);
    }
    for (uint32_t c = 0; c < rows; ++c) {
      const uint32_t from = stage.sources >> 4 * c & 15;
      ComposeAddFragment(kByMatrix[from]);
      write(0);
      // What divides the others is always in w.
      const bool isDivisor = stage.isProjected && c + 1 == rows;
      // Three projected rows write x, y and w, so z keeps its default; three plain rows write x, y
      // and z.
      ComposeAddPatch(0, kDest[0].mask, isDivisor ? kMaskW : 1u << c);
      const uint32_t row = kTextureMatrices + 4 * i + c;
      ComposeAddPatch(0, kSource[kSlotB].reg, row);
      // The row's number has bits beyond the low four, which go in a field of their own. Stage 2,
      // row 1 is 89 + 8 + 1 = 98, so 6 goes here.
      ComposeAddPatch(0, kHighBits, row >> 4);
      if (from != kFromVertex) continue;
      ComposeAddPatch(0, kSource[kSlotA].reg, kVertexCoordinates + i);
      // A 1 follows the last coordinate that the vertex has.
      constexpr uint32_t kFilled[] = {kHwIdentity, HwSwizzle(kSelX, kSelOne, kSelZero, kSelZero),
                                      HwSwizzle(kSelX, kSelY, kSelOne, kSelZero),
                                      HwSwizzle(kSelX, kSelY, kSelZ, kSelOne)};
      // Two coordinates (s, t) are read as (s, t, 1, 0), so the matrix's third row moves them.
      // Entry 0 stands for four coordinates, which are taken as they are.
      ComposeAddPatch(0, kSwizzleA, kFilled[stage.coordinateSet]);
    }

    if (!isScratch) continue;
    // The order counts: divide, then scale, then leave the scratch register.
    if (isDivided) ComposeAddFragment(Fragment::ProjectCoordinates);
    if (stage.isCube) {
      ComposeAddFragment(Fragment::ScaleCube);
      // Each stage has its scale in the component with its own number.
      ComposeAddSwizzle(0, HwSwizzle(i));
    }
    ComposeAddFragment(Fragment::OutputScratch);
    ComposeAddPatch(0, kDest[1].reg, kHwOutTexcoord + i);
  }

  // These work on the rows of the stages together, so they wait until the loop has filled them.
  if (key.stageFlags.eyeVectorInRows) ComposeAddFragment(Fragment::UnitEyeVector);
  if (key.stageFlags.cubeByRows) ComposeAddFragment(Fragment::LongestAxis);
  if (areRows) ComposeAddFragment(Fragment::OutputRows);
}

void CProgramComposer::Pattern(uint32_t source, uint32_t stage) {
  if (source == kFromScreen) {
    ComposeAddFragment(Fragment::PatternOfArea);
  } else {
    ComposeAddFragment(Fragment::LineLength);
    if (source == kFromStrip) ComposeAddFragment(Fragment::StripLength);
    ComposeAddFragment(Fragment::PatternOfLine);
  }
  // Holds for both branches: whichever pattern fragment was last must write its coordinates in its
  // last instruction.
  ComposeAddPatch(last_->instructions - 1, kDest[0].reg, kHwOutTexcoord + stage);
}

// ---- Light ----------------------------------------------------------------------------------------------------------

// One side of surfaces: what its material is, and where its colours go.
struct LitSide {
  // The second colour goes to the register after it.
  uint32_t output;    // of the first colour
  uint32_t material;  // the pipeline's constants: diffuse, ambient, specular with the power, emissive
  uint32_t diffuseSource, specularSource, ambientSource, emissiveSource;  // as in LightInputs
  bool isBack;
};

void CProgramComposer::Light(const VertexProgramKey& key) {
  constexpr uint32_t kFrontMaterial = 84, kBackMaterial = 118;
  const LightInputs& lights = key.lights;
  LightSide(key, {kHwOutColour, kFrontMaterial, lights.diffuseSource, lights.specularSource, lights.ambientSource,
                  lights.emissiveSource, false});
  if (!key.features.twoSided) return;
  // Two bits each, from the lowest: diffuse, specular, ambient, emissive. 0x24 gives 0, 1, 2 and
  // 0. The last isn't masked, so nothing may stand above bit 7.
  const uint32_t sources = key.flags.backSources;
  // The front must be finished before the normal turns, as both sides read the same register.
  ComposeAddFragment(Fragment::TurnNormal);
  LightSide(key,
            {kHwOutBackColour, kBackMaterial, sources & 3, sources >> 2 & 3, sources >> 4 & 3, sources >> 6, true});
}

// Sums ambient, diffuse and specular light over the lights, multiplies the sums by the material
// where that is still to do, then adds ambient and emission and writes two colours. The fragments
// are made for the front, so the back patches its constants and outputs.
void CProgramComposer::LightSide(const VertexProgramKey& key, const LitSide& side) {
  enum MaterialPart : uint32_t { kOfDiffuse, kOfAmbient, kOfSpecular, kOfEmission };
  const LightInputs& lights = key.lights;
  // The light's constants then don't have the front's colours in them.
  const bool isTwoSided = key.features.twoSided;
  // Light constants must lie in this order. With one spot, one point and one directional light, k
  // = 0 is the spot, 1 the point and 2 the directional light.
  const uint32_t spots = lights.spots, positioned = spots + lights.points, count = positioned + lights.directional;
  for (uint32_t k = 0; k < count; ++k) {
    const bool isSpot = k < spots, isPositioned = k < positioned;
    ComposeAddFragment(isSpot                  ? Fragment::SpotLight
                       : isPositioned          ? Fragment::PointLight
                       : key.flags.localViewer ? Fragment::DirectionalLightLocal
                                               : Fragment::DirectionalLight);
    ComposeAddReloc(k);
    // Instructions of these fragments.
    constexpr uint32_t kAttenuation = 9;
    // These are places inside the three kinds of fragment and must change with them.
    const uint32_t power = isSpot ? 17 : isPositioned ? 10 : 2, ambient = isSpot ? 21 : isPositioned ? 12 : 4;
    // Bit k is set for a light that doesn't fade, whose attenuation then reads as 1.
    if (isPositioned && lights.constantAttenuation >> k & 1) ComposeAddSwizzle(kAttenuation, HwSwizzle(kSelOne));
    if (side.isBack) ComposeSetConstant(power, kSlotC, side.material + kOfSpecular);
    if (k) continue;
    // The first one sets the sums: ambient, diffuse, specular.
    const uint32_t last = last_->instructions - 1;
    // Without this the first light would add to registers that nothing has set.
    ComposeAddPatch(ambient, kOpcode[0], kHwMultiply);
    ComposeAddPatch(last - 1, kOpcode[0], kHwMultiply);
    ComposeAddPatch(last, kOpcode[0], kHwMultiply);
  }
  // Light 0 would have set the sums, so without lights something else must.
  if (!count) ComposeAddFragment(Fragment::NoLight);
  if (key.features.scaledLight) ComposeAddFragment(Fragment::UnscaleLight);
  // Global ambient goes into the sum only if colour() will multiply that sum by the material
  // below. Otherwise a fragment that includes the material adds it afterwards.
  const bool addsFirst = isTwoSided || side.ambientSource;
  if (key.features.globalAmbient && addsFirst) ComposeAddFragment(Fragment::GlobalAmbient);

  auto colour = [&](uint32_t sum, uint32_t source, MaterialPart part) {
    // With one side and no vertex colour, the light's constants already hold the material, and
    // multiplying again would count it twice.
    if (!source && !isTwoSided) return;
    ComposeAddFragment(source ? Fragment::VertexMaterial : Fragment::OwnMaterial);
    ComposeAddPatch(0, kDest[0].reg, sum);
    ComposeAddPatch(0, kSource[kSlotA].reg, sum);
    if (source) ComposeAddPatch(0, kSource[kSlotB].reg, kColourInputs + source);
    else ComposeSetConstant(0, kSlotB, side.material + part);
  };
  colour(kDiffuse, side.diffuseSource, kOfDiffuse);
  colour(kSpecular, side.specularSource, kOfSpecular);
  colour(kAmbient, side.ambientSource, kOfAmbient);

  if (key.features.globalAmbient && !addsFirst) ComposeAddFragment(Fragment::GlobalAmbientMaterial);
  ComposeAddFragment(Fragment::AddAmbient);
  if (key.features.emission) {
    ComposeAddFragment(side.emissiveSource ? Fragment::VertexEmission : Fragment::Emission);
    if (side.emissiveSource) ComposeAddPatch(0, kSource[kSlotB].reg, kColourInputs + side.emissiveSource);
    else if (side.isBack) ComposeSetConstant(0, kSlotB, side.material + kOfEmission);
  }
  if (key.flags.oneColour) ComposeAddFragment(Fragment::MergeHighlights);
  ComposeAddFragment(side.diffuseSource ? Fragment::LitColoursVertexAlpha : Fragment::LitColours);
  // Alpha comes from the diffuse colour alone, so it follows that source and takes no part in the
  // sums.
  if (side.diffuseSource) ComposeAddPatch(0, kSource[kSlotC].reg, kColourInputs + side.diffuseSource);
  if (!side.isBack) return;
  if (!side.diffuseSource) ComposeSetConstant(0, kSlotC, side.material);
  ComposeAddPatch(0, kDest[1].reg, side.output);
  // Instruction 2 writes the second colour; instructions 0 and 3 write parts of the first.
  ComposeAddPatch(2, kDest[0].reg, side.output + 1);
  ComposeAddPatch(3, kDest[0].reg, side.output);
}
