import type { DigitalHumanSkillSummary } from '../../../../common/digital-humans/builder'
import type { ArtifactMention } from '../../../../common/mentions'
import type { RunnableAgent } from '../../../../common/partners/runnable-agent'
import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import { isMentionable, toArtifactMentionPayload } from '../../../conversation/artifacts/mention-payload'

/** An app of the partner, as far as the composer reads it. */
export interface ComposerApp {
  appCode: string
  appName: string
  appIcon?: string | null
  appVersion?: string | null
  appDescription?: string | null
  description?: string | null
}

interface MentionFields {
  /** Type, colon and id. */
  key: string
  label: string
  description: string
}

/** One thing of the partner that a prompt can refer to. */
export type MentionItem = MentionFields &
  (
    | { type: 'artifact'; artifact: ArtifactMention; searchText: string }
    | { type: 'skill'; skill: DigitalHumanSkillSummary; searchText: string }
    | { type: 'agent'; agent: RunnableAgent }
    | { type: 'app'; app: ComposerApp }
  )

const MAX_APPS = 10

const joined = (...texts: (string | undefined)[]) => texts.filter(Boolean).join(' ')
const version = (text: unknown) => (text ? `版本 ${text}` : undefined)

export const toSkillItem = (skill: DigitalHumanSkillSummary): MentionItem => ({
  type: 'skill',
  key: `skill:${skill.slug}`,
  label: skill.name_zh || skill.name || skill.slug,
  description: skill.description || '数字人技能',
  searchText: joined(skill.name_zh, skill.name, skill.slug, skill.description),
  skill,
})

/** A file that the agent could not find would make the whole turn fail, so it is not offered. */
export const toReferenceItems = (views: readonly ArtifactView[]): MentionItem[] =>
  views.filter(isMentionable).map(toReferenceItem)

function toReferenceItem(view: ArtifactView): MentionItem {
  const artifact = toArtifactMentionPayload(view)
  return {
    type: 'artifact',
    key: `artifact:${artifact.artifactId}`,
    label: artifact.title,
    description: view.subtitle?.trim() || view.relativePath || view.path || '会话产物',
    searchText: joined(artifact.title, view.relativePath, artifact.kind, view.subtitle, view.summary),
    artifact,
  }
}

export const toAgentItem = (agent: RunnableAgent): MentionItem => ({
  type: 'agent',
  key: `agent:${agent.slug}`,
  label: agent.manifest.name,
  description:
    agent.manifest.description?.trim() ||
    version(agent.manifest.version?.trim() || agent.currentVersion) ||
    '暂无智能体描述',
  agent,
})

export const toAppItem = (app: ComposerApp): MentionItem => ({
  type: 'app',
  key: `app:${app.appCode}`,
  label: app.appName,
  description:
    app.appDescription?.trim() || app.description?.trim() || version(app.appVersion?.trim()) || '暂无应用描述',
  app,
})

/** What the menu of apps and agents offers. */
export const toAppAgentItems = (agents: readonly RunnableAgent[], apps: readonly ComposerApp[]): MentionItem[] => [
  ...agents.map(toAgentItem),
  ...apps.slice(0, MAX_APPS).map(toAppItem),
]

/** Those whose text holds what was typed after the marker. */
export function filterMentionItems(items: readonly MentionItem[], query: string): MentionItem[] {
  const wanted = query.toLowerCase()
  return items.filter(item => 'searchText' in item && item.searchText.toLowerCase().includes(wanted))
}
