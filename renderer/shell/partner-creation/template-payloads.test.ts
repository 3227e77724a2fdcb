/*
 * Runs the two payload builders on one shared package, whose role asks again, with other spacing,
 * for an app that its list already names. The instance cases vary where the package comes from.
 * The publish case feeds blank texts and unusual schedule names, to pin what falls back and what
 * disappears.
 */
import { expect, it } from 'vitest'
import type { DigitalHumanTemplateSummary } from '../../../common/digital-humans/role-template'
import {
  buildDigitalHumanInstancePayload,
  buildDigitalHumanPublishPayload,
  splitPublishTags,
} from './template-payloads'

const manifest = { id: 'shop', name: '店长', version: '2.0.0', icon: null, tags: [], parts: [] }
const knowledge = { knowledgeFiles: ['a', 'b'], compiledKnowledgeFiles: ['c'] }
/**
 * ' prices' and 'prices' are one app, so with 'links' appCount is 2.
 */
const templateSummary: DigitalHumanTemplateSummary = {
  ...knowledge,
  manifest,
  templatePath: '',
  templateRef: { ...manifest, source: 'local' },
  roleProfile: { title: '运营', toolScope: { apps: [' prices', 'links'] } },
  apps: [{ appCode: 'prices' }],
  agentSlugs: [],
  schedules: [],
  skillSlugs: [],
  hasSystemPrompt: false,
  hasRolePrompt: false,
}

it.each([
  [undefined, { templateId: null, templateVersion: null, source: 0 }],
  ['store', { templateId: 'shop', templateVersion: '2.0.0', source: 1 }],
])('describes a role whose package comes from %s', (templateSource, origin) => {
  expect(
    buildDigitalHumanInstancePayload({ wkpCode: 'W', displayName: '甲', templateSummary, templateSource }),
  ).toMatchObject({
    ...origin,
    roleSnapshot: { title: '运营', goal: '' },
    capabilitySummary: { appCount: 2, hasKnowledgePack: true },
  })
})

it('announces an export, and leaves out what is blank', () => {
  // No character of '早报' may stay in a code, so it becomes schedule-1, after its position.
  const exported = { ...knowledge, apps: ['prices'], agents: [], schedules: ['早报', ' Daily Report! '], skills: [] }
  const payload = buildDigitalHumanPublishPayload({
    manifest,
    exported,
    bundleUrl: 'u',
    creatorName: ' ',
    releaseNote: ' ',
  })
  expect(payload).toMatchObject({
    creator: { name: '用户', type: 'user' },
    dependencies: { apps: [{ appCode: 'prices', name: 'prices', required: true }] },
    includedSchedules: [{ code: 'schedule-1' }, { code: 'daily-report' }],
    knowledgeSummary: { count: 3, description: '包含 3 个本地知识文件' },
  })
  // JSON drops undefined fields, so this shows that the blank ones are undefined and not empty
  // texts.
  expect(JSON.stringify(payload)).not.toMatch(/releaseNote|minVersion/)
  expect(splitPublishTags('电商， 电商\n表格、')).toEqual(['电商', '表格'])
})
