/*
 * Brings labels, tags, keywords and permission tags of any origin into one bounded form. Each
 * value is trimmed and measured, then lists drop repeats and stop at their cap, and tags do this
 * field by field. Other helpers merge such tags, flatten them or make scope ids from them, through
 * the same list rules where a cap matters.
 */
import { isRecord } from '../../../common/is-record'
import type { KnowledgeLabelling, KnowledgeTagField, KnowledgeTags } from '../../../common/knowledge/records'

/**
 * This order is also the order of flattened tags, and `tagsFrom` drops a field that is not listed
 * here.
 */
export const TAG_FIELDS: readonly KnowledgeTagField[] = [
  'domain',
  'brand',
  'product',
  'docType',
  'scenario',
  'region',
  'role',
  'sourceOwner',
]

/** How many values each list keeps, and how long one may be. */
export type LabellingLimits = Record<keyof KnowledgeLabelling | 'length', number>

/**
 * The cap for tags holds per field: eight fields of 16 values may give 128.
 */
export const KNOWLEDGE_LIMITS: LabellingLimits = { labels: 64, keywords: 64, permissionTags: 32, tags: 16, length: 80 }

/** Pages, models and stored files may hand over anything. */
export type RawLabelling = { [Name in keyof KnowledgeLabelling]?: unknown }

/** A value that is too long is dropped, never cut. */
export function normalizeTagValue(value: unknown, maxLength = KNOWLEDGE_LIMITS.length): string | undefined {
  // Runs of white space shrink before the length is measured, so " Spare \n parts " counts as the
  // 11 characters of "Spare parts".
  const text = typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : ''
  return text && text.length <= maxLength ? text : undefined
}

/** Of values that differ only in case, the first spelling stays. */
export function normalizeStringList(
  values: unknown,
  maxValues = KNOWLEDGE_LIMITS.labels,
  maxLength?: number,
): string[] {
  if (!Array.isArray(values) || values.length === 0) return []
  const kept = new Map<string, string>()
  for (const value of values) {
    // Only kept values count towards the cap: ['VIP', 'vip', 7, 'New'] with a cap of 2 gives VIP
    // and New.
    if (kept.size >= maxValues) break
    const text = normalizeTagValue(value, maxLength)
    if (text && !kept.has(text.toLowerCase())) kept.set(text.toLowerCase(), text)
  }
  return [...kept.values()]
}

/** Fields without values are left out. */
export function tagsFrom(valuesOf: (field: KnowledgeTagField) => string[]): KnowledgeTags {
  const tags: KnowledgeTags = {}
  for (const field of TAG_FIELDS) {
    const values = valuesOf(field)
    if (values.length > 0) tags[field] = values
  }
  return tags
}

export const normalizeKnowledgeTags = (value: unknown, limits = KNOWLEDGE_LIMITS): KnowledgeTags =>
  isRecord(value) ? tagsFrom(field => normalizeStringList(value[field], limits.tags, limits.length)) : {}

export const normalizeLabelling = (raw: RawLabelling, limits = KNOWLEDGE_LIMITS): KnowledgeLabelling => ({
  labels: normalizeStringList(raw.labels, limits.labels, limits.length),
  tags: normalizeKnowledgeTags(raw.tags, limits),
  keywords: normalizeStringList(raw.keywords, limits.keywords, limits.length),
  permissionTags: normalizeStringList(raw.permissionTags, limits.permissionTags, limits.length),
})

/** Only the lists that are given; an empty one counts. */
export function givenLabelling(input: Partial<KnowledgeLabelling>): Partial<KnowledgeLabelling> {
  const { labels, tags, keywords, permissionTags } = input
  return {
    ...(labels && { labels }),
    ...(tags && { tags }),
    ...(keywords && { keywords }),
    ...(permissionTags && { permissionTags }),
  }
}

export const flattenTags = (tags: KnowledgeTags): string[] => TAG_FIELDS.flatMap(field => tags[field] ?? [])

/**
 * Earlier arguments come first, so their spelling wins and their values are the last to fall to
 * the cap.
 */
export const mergeKnowledgeTags = (...all: KnowledgeTags[]): KnowledgeTags =>
  tagsFrom(field =>
    normalizeStringList(
      all.flatMap(tags => tags[field] ?? []),
      KNOWLEDGE_LIMITS.tags,
    ),
  )

/**
 * The topic leads and the tags end the list, so the default cap of 64 cuts tags first.
 */
export const scopeIdsOf = (topic: string, { labels, tags }: KnowledgeLabelling): string[] =>
  normalizeStringList([topic, ...labels, ...flattenTags(tags)])

/**
 * Unlike `normalizeStringList`, this neither trims nor merges nor caps, so ids and paths stay
 * exact.
 */
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(item => typeof item === 'string') : []
