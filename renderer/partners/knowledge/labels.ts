import type { KnowledgeLabelling, KnowledgeOverview } from '../../../common/knowledge/records'
import { uniqueValues } from '../../shell/forms/selection'

const TAG_FIELDS = ['domain', 'brand', 'product', 'docType', 'scenario', 'region', 'role', 'sourceOwner'] as const

/** People see the structured tags of a file as labels like the others. */
export const knowledgeLabelValues = ({ labels = [], tags }: Partial<KnowledgeLabelling>): string[] =>
  uniqueValues([...labels, ...TAG_FIELDS.flatMap(field => tags?.[field] ?? [])])

/** The labels in use, to be chosen again. */
export const knowledgeMetadataSelectOptions = (library: KnowledgeOverview | null) =>
  uniqueValues([
    ...(library?.uploaded.sources.flatMap(knowledgeLabelValues) ?? []),
    ...(library?.documents.flatMap(({ labels }) => labels) ?? []),
  ]).map(value => ({ label: value, value }))
