/*
 * Obtains a verdict for each rendered picture and asks the model only about those without a
 * reusable pass. The remaining pictures are split into batches, budget is reserved for all
 * batches, and then the requests run one after another. A request that fails turns into error
 * verdicts, so undefined is left to mean one thing: the budget was refused.
 */
import { errorText } from '../../../common/error-text'
import { sha256 } from '../../../platform/sha256'
import type { ContentPorts, RenderedScope, VisualEvaluator } from '../ports'
import { candidateScope, type Inspection } from './content-stages'
import type { ScopeDraft } from './records'

export const MAX_VISUAL_SCOPES_PER_REQUEST = 8

type Judgement = Pick<ScopeDraft, 'verdict' | 'findings' | 'tokenUsage' | 'reusedFromScopeId'>

/** A model's verdict on each rendered region. Nothing when the output's budget does not cover them all. */
export async function judgeVisually(
  { visual, renderer, inspection: records }: ContentPorts,
  inspection: Inspection,
  rendered: RenderedScope[],
): Promise<ScopeDraft[] | undefined> {
  // Without an evaluator one error scope stands for the whole candidate. It is not undefined,
  // which would read as a lack of budget.
  if (!visual) {
    return [candidateScope('visual', 'unavailable', 'error', 'unavailable', ['Visual evaluator is unavailable'])]
  }
  // Taken once before any request, since the evaluator's fingerprint can change with the default
  // connection. All scopes made by scopeOf carry this one value.
  const evaluatorFingerprint = evidenceFingerprint(visual.fingerprint, renderer.fingerprint, inspection)
  const scopeOf = ({ scopeKind, scopeKey, renderSha256 }: RenderedScope, judgement: Judgement): ScopeDraft => ({
    requiredStage: 'visual',
    scopeKind,
    scopeKey,
    evaluatorFingerprint,
    renderSha256,
    ...judgement,
  })

  const { workspaceId, worksetId, outputKey } = inspection.derivedFile
  const renderHashes = rendered.map(({ renderSha256 }) => renderSha256)
  const passed = records.findReusableScopes({ workspaceId, worksetId, outputKey, evaluatorFingerprint, renderHashes })
  const scopes: ScopeDraft[] = []
  const changed: RenderedScope[] = []
  for (const region of rendered) {
    const earlier = passed.get(region.renderSha256)
    // Reuse goes by the picture's hash, so two regions that look the same can share an earlier
    // pass. Such a scope points to that pass and reports no tokens.
    if (earlier) scopes.push(scopeOf(region, { verdict: 'pass', findings: [], reusedFromScopeId: earlier.id }))
    else changed.push(region)
  }

  const batches: RenderedScope[][] = []
  // Takes the regions out of `changed`, which is empty afterwards. Twenty regions make batches of
  // 8, 8 and 4. If all were reused there is no batch, `every` holds for the empty list, and no
  // budget is reserved.
  while (changed.length > 0) batches.push(changed.splice(0, MAX_VISUAL_SCOPES_PER_REQUEST))
  // All before the first call, so that a verdict that can't be completed costs nothing.
  const isCovered = batches.every(
    (batch, index) => records.reserveVisualBudget(costOf(inspection, batch, index + 1)).ok,
  )
  if (!isCovered) return undefined
  // Reused scopes already stand in the list, so the result need not follow the order of the
  // rendered regions.
  for (const batch of batches) {
    const judgementOf = await evaluateBatch(visual, inspection, batch)
    scopes.push(...batch.map(region => scopeOf(region, judgementOf(region))))
  }
  return scopes
}

/** An earlier pass of the same picture counts only while none of these has changed. */
const evidenceFingerprint = (evaluator: string, renderer: string, { target, basePolicy }: Inspection): string =>
  sha256(
    [
      'visual-evidence-v1',
      evaluator,
      renderer,
      target.output.basePolicyFingerprint,
      basePolicy.rubric,
      target.taskRequirementFingerprint ?? 'no-task-requirement',
    ].join('\0'),
  )

/**
 * The number keeps the batches of one command apart, as in "key:visual:1" and "key:visual:2". The
 * payload hash ties each reservation to the exact pictures in its batch.
 */
const costOf = (inspection: Inspection, batch: RenderedScope[], number: number) => ({
  context: inspection.context,
  worksetId: inspection.command.worksetId,
  outputKey: inspection.command.outputKey,
  idempotencyKey: `${inspection.command.idempotencyKey}:visual:${number}`,
  payloadSha256: sha256(batch.map(({ scopeKey, renderSha256 }) => `${scopeKey}:${renderSha256}`).join('\n')),
  inputTokens: estimateVisualInputTokens(batch),
  outputTokens: 256 * batch.length,
  policyVersion: 1,
  policyFingerprint: inspection.effectivePolicyFingerprint,
  createdAt: inspection.derivedFile.createdAt,
})

/**
 * A fixed 512 per request plus the rounded-up share of each picture: one of 1500 by 1000 pixels
 * adds 2000, so alone it makes 2512, and two make 4512.
 */
const estimateVisualInputTokens = (batch: RenderedScope[]): number =>
  batch.reduce((sum, { pixelWidth, pixelHeight }) => sum + Math.ceil((pixelWidth * pixelHeight) / 750), 512)

/** A request that fails makes an error of each of its regions. */
async function evaluateBatch(
  visual: VisualEvaluator,
  { target, basePolicy }: Inspection,
  scopes: RenderedScope[],
): Promise<(region: RenderedScope) => Judgement> {
  try {
    const evaluations = await visual.evaluate({ intent: target.output.mediaIntent, rubric: basePolicy.rubric, scopes })
    return region => {
      // Matched by key, not by position, so the evaluator may answer in another order. A region
      // without an answer becomes an error.
      const evaluation = evaluations.find(({ scopeKey }) => scopeKey === region.scopeKey)
      const { verdict, findings, inputTokens, outputTokens } = evaluation ?? OMITTED
      return { verdict, findings, tokenUsage: { inputTokens, outputTokens } }
    }
  } catch (error) {
    return () => ({ verdict: 'error', findings: [errorText(error)] })
  }
}

const OMITTED = {
  verdict: 'error' as const,
  findings: ['Visual evaluator omitted a required scope'],
  inputTokens: 0,
  outputTokens: 0,
}
