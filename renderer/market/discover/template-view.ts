/*
 * Turns a store template, whose fields may be missing, into the plain values that a card or a
 * filter shows. Each reader takes one template and falls back in a fixed order. The filter labels
 * and `toTemplateFilter` belong together: a chosen label goes back in with the same templates and
 * comes out as a query condition.
 */
import { uniqueStrings } from '../../../common/unique-strings'
import { readRows } from '../../shell/cloud/read-fields'
import type { DigitalHumanStoreTemplate as Template } from '../../shell/cloud/role-templates'
import type { TemplateStats } from './install-progress'

export const DEFAULT_FILTER_LABEL = '全部'

/**
 * Once `creator` is there, `creater` is not looked at: a creator with an empty name gives the last
 * fallback.
 */
export const getTemplateCreatorName = ({ creator, creater }: Template): string =>
  (creator ? creator.name : creater) || '官方'

export const getTemplateVersion = ({ version }: Template): string => version || 'latest'

export const getTemplateSummary = ({ rolePreview, description }: Template): string =>
  rolePreview?.summary || description || ''

export const getTemplateApps = ({ dependencies }: Template) => readRows(dependencies?.apps, 'appCode')

/**
 * A summary count of 0 stands, since `??` passes over null and undefined only. With `appCount` 0
 * and three listed apps the result is 0.
 */
export const getTemplateStats = (template: Template): Required<TemplateStats> => ({
  appCount: template.capabilitySummary?.appCount ?? getTemplateApps(template).length,
  agentCount: template.capabilitySummary?.agentCount ?? template.includedAgents.length,
  scheduleCount: template.capabilitySummary?.scheduleCount ?? template.includedSchedules.length,
  knowledgeCount: template.knowledgeSummary?.count ?? 0,
})

export const getFilterLabels = (templates: readonly Template[]): string[] =>
  uniqueStrings([
    DEFAULT_FILTER_LABEL,
    ...templates.map(({ category }) => category ?? ''),
    ...templates.flatMap(({ tags }) => tags),
  ])

/** A label that is both counts as a category. */
export function toTemplateFilter(label: string, templates: readonly Template[]): { category?: string; tag?: string } {
  if (label === DEFAULT_FILTER_LABEL) return {}
  // A label that no category bears is taken for a tag, even when no template has such a tag.
  return templates.some(({ category }) => category === label) ? { category: label } : { tag: label }
}
