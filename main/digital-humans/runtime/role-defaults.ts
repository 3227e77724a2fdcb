import type { DigitalHumanRoleProfile } from '../../../common/digital-humans/role-template'
import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG, type RuntimeToolScope } from '../../../common/digital-humans/tool-scope'
import builderSystemPrompt from '../prompts/builder-system.md'
import rolePrompt from '../prompts/role.md'
import systemPrompt from '../prompts/system.md'

// The role of a partner that was given none.

export const DEFAULT_PROMPTS = { system: systemPrompt, role: rolePrompt }

/** What a partner begins with when its user shapes the role by hand. */
export const BUILDER_DRAFT_PROMPTS = { system: builderSystemPrompt, role: rolePrompt }

const DEFAULT_ROLE_ID = 'digital-human-operator'

export const defaultRuntimeToolScope = (): RuntimeToolScope => ({
  apps: [],
  agents: [],
  sources: [DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG],
  skills: [],
  features: { materialLibrary: true },
})

export const buildDefaultRuntimeRoleProfile = (): DigitalHumanRoleProfile => ({
  id: DEFAULT_ROLE_ID,
  title: '通用数字人',
  capabilities: { materialLibrary: true },
  toolScope: defaultRuntimeToolScope(),
})

/** A role's key. A purely Chinese title leaves none, so such roles share the default one. */
export const normalizeRoleId = (profile: DigitalHumanRoleProfile | undefined): string =>
  toIdPart(profile?.id || profile?.title || '') || DEFAULT_ROLE_ID

/** An id made from the session's, so that asking twice finds the same record. */
export const safeRuntimeId = (prefix: string, sessionId: string): string =>
  `${prefix}-${toIdPart(sessionId) || 'session'}`

const toIdPart = (text: string): string => text.replace(/[^\w.-]+/g, '-').replace(/^-+|-+$/g, '')
