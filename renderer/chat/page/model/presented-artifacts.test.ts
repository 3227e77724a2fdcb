/*
 * Checks where delivered files are placed in a conversation. Each case builds tool steps from one
 * successful default, changes the fields that matter, and compares the turn ids of the resulting
 * placements in order.
 */
import { expect, it } from 'vitest'
import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import type { ConversationTimelineView } from '../../../conversation/model/timeline-types'
import { placePresentedArtifactsInTimeline } from './presented-artifacts'

const artifacts: ArtifactView[] = [{ id: 'a', artifactId: 'a', kind: 'text', title: '', source: 'workspace-artifact' }]
const json = JSON.stringify
/**
 * The first two ids are the same once trimmed, the third has no listed artifact and null has no
 * id, so one step yields one placement.
 */
const RESULT = {
  presented: true,
  files: [{ artifactId: ' a ' }, { artifactId: 'a' }, { artifactId: 'unlisted' }, null],
}

type Step = Partial<ConversationTimelineView>
/**
 * With neither turnId nor toolUseId, a step is placed under its own id, hence 'own' in most cases.
 */
const step = (fields: Step): ConversationTimelineView => ({
  id: 'own',
  kind: 'tool',
  timestamp: '',
  time: 0,
  status: 'success',
  toolName: 'mcp__workspace__present_files',
  content: json(RESULT),
  ...fields,
})

// In the case 'too deep' the result sits inside five lists, so it is reached at depth 5, past the
// limit of 4.
it.each<[string, Step[], string[]]>([
  ['twice in one turn, and in another', [{ turnId: 't1' }, { turnId: 't1' }, { toolUseId: 'u' }], ['t1', 'u']],
  ['by the image tool', [{ canonicalToolName: 'official_image_generate', toolName: 'x' }], ['own']],
  ['between words', [{ content: `Done: ${json(RESULT)}.` }], ['own']],
  ['in a list of blocks', [{ content: json([{ text: json(RESULT) }]) }], ['own']],
  ['in content blocks', [{ content: json({ text: 'no', content: [{ text: json(RESULT) }] }) }], ['own']],
  ['as JSON once more', [{ content: json(json(RESULT)) }], ['own']],
  ['too deep', [{ content: json([[[[[RESULT]]]]]) }], []],
  ['not really', [{ content: json({ ...RESULT, presented: 'true' }) }, { content: '' }], []],
  ['by a step that failed', [{ status: 'error' }], []],
  ['by another tool', [{ toolName: 'present_files_later' }], []],
])('a file presented %s', (_, steps, places) => {
  const placements = placePresentedArtifactsInTimeline({ artifacts, items: steps.map(step) })
  expect(placements.map(({ turnId }) => turnId)).toEqual(places)
})
