/*
 * Turns the template seeds into zip bundles and the store listings that point to them. For each
 * seed the icon address comes first, because both package and listing carry it; then the bundle is
 * packed and stored, and its address goes into the listing. Package and listing read the same seed
 * and version, which keeps their names, tags and versions in step.
 */
import type { DigitalHumanPublishPayload } from '../../../../common/cloud/role-templates'
import type { RunnableAgentManifest } from '../../../../common/partners/runnable-agent'
import { type Assets, packTexts } from '../assets'
import type { IconName } from '../icons'
import { skillTexts } from '../skills'
import { officeAssistant } from './office-assistant'
import { storeOperator } from './store-operator'
import { studyCoach } from './study-coach'
import type { TemplateSeed } from './template-seed'

/**
 * Goes into the manifests, the listing and the bundle's file name alike, so a change here moves
 * them together.
 */
const VERSION = '1.0.0'
/**
 * A fixed time rather than the clock, so the agent manifests have the same content at each start.
 */
const MADE_AT = '2026-01-05T04:00:00.000Z'
/**
 * The same list goes into each package, even where a part is empty, as with study-coach, which has
 * no agents.
 */
const PARTS = ['system', 'role', 'role-prompt', 'apps', 'agents', 'schedules', 'knowledge', 'skills', 'reports']

const json = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`

export const createTemplates = (assets: Assets, icon: (name: IconName) => string): DigitalHumanPublishPayload[] =>
  [storeOperator, officeAssistant, studyCoach].map(seed => {
    const iconUrl = icon(seed.icon)
    const bundle = packTexts(packageOf(seed, iconUrl))
    const bundleUrl = assets.add(`/market/templates/${seed.id}-${VERSION}.zip`, 'application/zip', bundle)
    return listingOf(seed, iconUrl, bundleUrl)
  })

/**
 * Maps paths inside the zip to file texts. Role fields are spread last into role.manifest.json, so
 * they would win over id, version or title.
 */
function packageOf(seed: TemplateSeed, icon: string): Record<string, string> {
  const { id, name, description, tags, role, rolePrompt, systemPrompt, apps, agents, schedules, docs, skills } = seed
  const files: Record<string, string> = {
    'dh.manifest.json': json({
      schemaVersion: 1,
      kind: 'digital-human.template',
      id,
      name,
      version: VERSION,
      description,
      icon,
      tags,
      author: 'Korvane',
      parts: PARTS,
    }),
    'role.manifest.json': json({ id, version: VERSION, title: name, ...role }),
    'role.md': rolePrompt,
    'system.md': systemPrompt,
    'apps.json': json({ apps }),
    'schedules.json': json({ schedules }),
  }
  // The skill text leaves the agent here and becomes a file of its own. The entrypoint names that
  // file, so the two names must change together.
  for (const { skill, ...agent } of agents) {
    const manifest: RunnableAgentManifest = {
      schemaVersion: 1,
      ...agent,
      version: VERSION,
      runtime: { type: 'llm', entrypoint: 'SKILL.md' },
      source: { type: 'local' },
      createdAt: MADE_AT,
      updatedAt: MADE_AT,
    }
    files[`agents/${agent.slug}/agent.manifest.json`] = json(manifest)
    files[`agents/${agent.slug}/SKILL.md`] = skill
  }
  // The file name is kept as it stands: 定价规则.md lands at resources/knowledge/raw/定价规则.md.
  for (const [fileName, text] of Object.entries(docs)) {
    files[`resources/knowledge/raw/${fileName}`] = text
  }
  // A slug that skillTexts lacks still gets its file, with empty text.
  for (const slug of skills) files[`resources/skills/${slug}/SKILL.md`] = skillTexts[slug] ?? ''
  return files
}

/**
 * Counts come from the seed's own lists. For store-operator they give one app, one agent, one
 * schedule and a knowledge pack; for office-assistant no app, one agent, one schedule and no pack.
 * An app without a name is listed under its appCode.
 */
function listingOf(seed: TemplateSeed, icon: string, bundleUrl: string): DigitalHumanPublishPayload {
  const { id, name, description, tags, category, role, apps, agents, schedules, docs } = seed
  const count = Object.keys(docs).length
  return {
    id,
    name,
    description,
    version: VERSION,
    icon,
    tags,
    category,
    creator: { name: 'Korvane', type: 'official' },
    schemaVersion: 1,
    bundleUrl,
    capabilitySummary: {
      appCount: apps.length,
      agentCount: agents.length,
      scheduleCount: schedules.length,
      hasKnowledgePack: count > 0,
    },
    rolePreview: { title: name, summary: role.positioning },
    dependencies: {
      apps: apps.map(({ appCode, name = appCode, minVersion }) => ({ appCode, name, minVersion, required: true })),
    },
    includedAgents: agents.map(({ slug, name }) => ({ code: slug, name })),
    includedSchedules: schedules.map(({ id = '', name }) => ({ code: id, name })),
    knowledgeSummary: { count, description: count > 0 ? `包含 ${count} 个本地知识文件` : '未包含本地知识文件' },
    status: 'published',
  }
}
