/*
 * Finds the engine program for a state by its key, or composes it and keeps it in one of two
 * lists, for vertices and for the other stages. Vertex lookups go through the recent programs
 * first and then the whole list; stage lookups search their list directly. On a miss the composer
 * builds the code, AddProgram takes a copy of it, and the caller stores the key that later
 * searches compare. A list that has reached its limit first gives up one program that nobody
 * needs.
 */
#include "driver/shaders/composed_programs.h"

#include <algorithm>

#include "driver/shaders/composer.h"

namespace {

constexpr uint32_t kMostPrograms = 682;  // program memory has as many chunks
constexpr uint32_t kFirstStage = 2;
// A part of a set-up serves two stages from its start, and two from here.
constexpr uint32_t kLaterStages = 3;

CHwProgram* ProgramOf(const ListNode* node) { return static_cast<CHwProgram*>(node->payload); }

bool Contains(CHwProgram* const* programs, uint32_t count, const CHwProgram* program) {
  return std::find(programs, programs + count, program) != programs + count;
}

// Deletes the first program in the list that nothing holds on to. Hits don't reorder the list and
// new programs are appended, so that is the oldest one. If all are held, nothing goes and the list
// grows past kMostPrograms.
void ProgramListEvict(CProgramLibrary* library, NodeList* list, const ComposedPrograms& composed, ProgramsInUse inUse) {
  for (ListNode* node = list->first; node; node = node->next) {
    CHwProgram* program = ProgramOf(node);
    if (program->isStatic || program->isResident || !program->evictable || program->isCompiled ||
        library->IsInUse(program) || Contains(composed.recent, kRecentPrograms, program) ||
        Contains(inUse.programs, inUse.count, program))
      continue;
    ListRemove(list, node);
    DeleteProgram(program);
    return;
  }
}

// A program with what the composer holds, or null. Every entry is its start.
CHwProgram* AddProgram(CProgramLibrary* library, NodeList* list, const ComposedPrograms& composed,
                       ProgramsInUse inUse) {
  auto* program = new CHwProgram;
  HwInstruction* image = program ? library->composer->ComposeProgramImage() : nullptr;
  if (image) {
    SetProgramImage(program, image, library->composer->ImageSize(), 1, kProgramEntry, 0);
    // Done once the image exists, so a refused composition costs no other program, and before the
    // append, so the new program can't be chosen.
    if (list->count >= kMostPrograms) ProgramListEvict(library, list, composed, inUse);
    if (ListAppend(list, program)) return program;
  }
  DeleteProgram(program);
  return nullptr;
}

// Steps on before storing, so recentIndex names the newest entry. The one overwritten stays in its
// list and can be found there.
CHwProgram* Remember(ComposedPrograms* composed, CHwProgram* program) {
  composed->recentIndex = composed->recentIndex + 1 < kRecentPrograms ? composed->recentIndex + 1 : 0;
  return composed->recent[composed->recentIndex] = program;
}

CHwProgram* GetStageProgram(CProgramLibrary* library, ComposedPrograms* composed, const StageProgramKey& key,
                            ProgramsInUse inUse) {
  for (ListNode* node = composed->stages.first; node; node = node->next)
    if (ProgramKeyMatchQuick(ProgramOf(node)->key.stage, key)) return ProgramOf(node);

  library->composer->ComposeStageProgram(key);
  CHwProgram* program = AddProgram(library, &composed->stages, *composed, inUse);
  if (!program) return nullptr;
  // The program is already in the list, so its key has to be set before the next search.
  program->key.stage = key;
  // AddProgram set all entries to the start. Kind 0, whole set-ups and lines keep that.
  if (key.kind && key.kind != kStageSetup && !key.isLine) program->entries[3] = program->entries[5] = kLaterStages;
  return program;
}

}  // namespace

// Tries the last program, then the other recent ones, then the list, and composes only when all of
// these fail. A hit among the recent ones leaves recentIndex as it is.
CHwProgram* GetVertexProgram(CProgramLibrary* library, ComposedPrograms* composed, const PipeStateInputs& inputs,
                             const FixedFunctionKey& key, ProgramsInUse inUse) {
  VertexProgramKey wanted;
  if (!ProgramKeyFill(&wanted, inputs, key)) return nullptr;
  CHwProgram* last = composed->recent[composed->recentIndex];
  if (last && ProgramKeyMatch(last->key.vertices, wanted)) return last;
  for (CHwProgram* program : composed->recent)
    if (program && ProgramKeyMatch(program->key.vertices, wanted)) return program;

  // Not needed until here, as the matches above do without the sum. It is stored with the key, so
  // that later searches can compare it.
  ProgramKeySum(&wanted);
  for (ListNode* node = composed->vertices.first; node; node = node->next) {
    const VertexProgramKey& other = ProgramOf(node)->key.vertices;
    // Different keys can have the same sum, so it only spares most full comparisons and never
    // replaces one.
    if (other.sum == wanted.sum && ProgramKeyMatch(other, wanted)) return Remember(composed, ProgramOf(node));
  }

  library->composer->ComposeVertexProgram(wanted);
  CHwProgram* program = AddProgram(library, &composed->vertices, *composed, inUse);
  if (!program) return nullptr;
  program->key.vertices = wanted;
  return Remember(composed, program);
}

CHwProgram* GetProgramKind0(CProgramLibrary* library, ComposedPrograms* composed, const PipeStateInputs& inputs,
                            const FixedFunctionKey& key, ProgramsInUse inUse) {
  StageProgramKey wanted;
  ProgramKeyInit(&wanted, 0, inputs, key, library->clipVariant);
  return GetStageProgram(library, composed, wanted, inUse);
}

CHwProgram* GetProgramKinds2to6(CProgramLibrary* library, ComposedPrograms* composed, uint32_t kind,
                                const PipeStateInputs& inputs, const FixedFunctionKey& key, ProgramsInUse inUse) {
  StageProgramKey wanted;
  if (kind < kFirstStage || !ProgramKeyInit(&wanted, kind, inputs, key, library->clipVariant)) return nullptr;
  return GetStageProgram(library, composed, wanted, inUse);
}

// Deletes everything in both lists, whether resident, recent or in use, so nothing may rely on
// these programs afterwards.
void DeleteComposedPrograms(CProgramLibrary* library, ComposedPrograms* composed) {
  for (NodeList* list : {&composed->vertices, &composed->stages}) {
    while (ListNode* node = list->first) {
      CHwProgram* program = ProgramOf(node);
      ListRemove(list, node);
      // Has to happen while the program still exists.
      library->InvalidateCachedProgram(program, composed->recent);
      DeleteProgram(program);
    }
  }
}
