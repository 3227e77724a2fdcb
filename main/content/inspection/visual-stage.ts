import type { ContentPorts, RenderedScope } from '../ports'
import { candidateScope, type Inspection } from './content-stages'
import type { ScopeDraft } from './records'

/** A model's verdict on each rendered region. Nothing when the output's budget does not cover them all. */
export async function judgeVisually(
  _ports: ContentPorts,
  _inspection: Inspection,
  _rendered: RenderedScope[],
): Promise<ScopeDraft[] | undefined> {
  return [candidateScope('visual', 'unavailable', 'error', 'unavailable', ['Visual evaluator is unavailable'])]
}
