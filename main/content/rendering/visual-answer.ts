/*
 * Defines the answer expected of the visual model and checks what comes back. The schema describes
 * the shape to the model, while `parseStrictJson` and `validateEvaluations` enforce it on our
 * side, since a model may not keep to it. A wrong structure is refused, whereas surplus or
 * overlong findings are merely trimmed.
 */
import { cutText } from '../../../common/cut-text'
import { isRecord } from '../../../common/is-record'
import type { VisualEvaluation } from '../ports'

const MAX_FINDINGS_PER_SCOPE = 4
const MAX_FINDING_LENGTH = 200

/**
 * Requires every property listed and permits no others.
 */
const exactObject = (properties: Record<string, object>) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
})

export const OUTPUT_SCHEMA = exactObject({
  evaluations: {
    type: 'array',
    items: exactObject({
      scopeKey: { type: 'string' },
      verdict: { type: 'string', enum: ['pass', 'fail'] },
      findings: {
        type: 'array',
        maxItems: MAX_FINDINGS_PER_SCOPE,
        items: { type: 'string', maxLength: MAX_FINDING_LENGTH },
      },
    }),
  },
})

/** One line of at most this length. */
export const bounded = (text: string, maxLength: number): string =>
  cutText(text.replace(/[\x00-\x1f\x7f]/g, ' ').trim(), maxLength)

/** A code fence around it is forgiven, and nothing else. */
export function parseStrictJson(text: string): unknown {
  try {
    // Trimming comes first because the patterns match only at the very start and end of the text.
    // Line breaks left inside the fence do not disturb `JSON.parse`.
    return JSON.parse(text.trim().replace(/^```(?:json)?|```$/gi, ''))
  } catch {
    throw new Error('视觉模型没有返回有效 JSON')
  }
}

/** The answer has to judge each of the scopes exactly once. */
export function validateEvaluations(
  answer: unknown,
  scopeKeys: string[],
): Pick<VisualEvaluation, 'scopeKey' | 'verdict' | 'findings'>[] {
  if (!isRecord(answer) || !Array.isArray(answer.evaluations)) throw new Error('视觉模型返回结构无效')
  // Holds the scopes still unjudged. `delete` returns false for an unknown key and for one judged
  // before, so one test catches both.
  const open = new Set(scopeKeys)
  const evaluations = answer.evaluations.map((item: unknown) => {
    if (!isRecord(item)) throw new Error('视觉检查项无效')
    const { scopeKey, verdict } = item
    if (typeof scopeKey !== 'string' || !open.delete(scopeKey)) throw new Error('视觉检查范围不完整或重复')
    if (verdict !== 'pass' && verdict !== 'fail') throw new Error('视觉检查结论无效')
    if (!Array.isArray(item.findings)) throw new Error('视觉检查问题列表无效')
    // Blank findings are removed after the cut to four, so fewer may remain although more were
    // sent.
    const findings = item.findings
      .filter(finding => typeof finding === 'string')
      .slice(0, MAX_FINDINGS_PER_SCOPE)
      .map(finding => bounded(finding, MAX_FINDING_LENGTH))
      .filter(Boolean)
    return { scopeKey, verdict, findings } as const
  })
  if (open.size > 0) throw new Error('视觉模型遗漏了必需检查范围')
  return evaluations
}
