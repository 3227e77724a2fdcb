/*
 * Looks up the role in force for a partner and puts a new one in its place. A new role is either a
 * blank draft, built from the partner's own profile, or one that comes from a template. Both end
 * in `installRole`, which derives the instance id, has the files written, and then reports the
 * result to the trace and the audit log.
 */
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../common/digital-humans/role-template'
import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG } from '../../common/digital-humans/tool-scope'
import { promptContentHash } from '../digital-humans/prompt-assets'
import { BUILDER_DRAFT_PROMPTS } from '../digital-humans/runtime/role-defaults'
import {
  findRuntimeTemplateInstall,
  type NewRuntimeInstall,
  type RuntimeTemplateInstall,
  writeRuntimeInstall,
} from '../digital-humans/template-install'
import { shortLogHash } from '../logging/log-hash'
import { slugify } from './naming'
import type { RoleSurroundings } from './surroundings'
import { trace } from './trace'

const BUILDER_DRAFT_TEMPLATE_VERSION = 'draft'

/**
 * What differs from role to role. The ids, the workspace root and the Python reference are added
 * on the way by `installRole` and its callers.
 */
type NewRole = Pick<NewRuntimeInstall, 'templateRef' | 'roleProfile' | 'systemPrompt' | 'rolePrompt'>

/** The role that is in force for the partner. Fails for a partner without a folder. */
export const findInstall = ({ partners }: RoleSurroundings, wkpCode: string): RuntimeTemplateInstall | null =>
  findRuntimeTemplateInstall(partners.getBusinessWorkspacePath(wkpCode))

/** Gives the partner the role that its user goes on to shape by hand. */
export function installDraftRole(surroundings: RoleSurroundings, wkpCode: string): void {
  const { partners } = surroundings
  const profile = partners.get(wkpCode)
  // A template that the profile names already keeps its id, version and name. Each one falls back
  // by itself, also when it is an empty string, so a reference with only an id still gets the
  // version `draft`. Source and bundle path are set anew in any case.
  const named = profile.digitalHumanTemplateRef
  const partnerSlug = slugify(wkpCode, 'workspace')
  const templateRef: DigitalHumanTemplateRef = {
    id: named?.id || `builder-${partnerSlug}`,
    version: named?.version || BUILDER_DRAFT_TEMPLATE_VERSION,
    name: named?.name || `数字人构建-${wkpCode}`,
    source: 'local',
    bundlePath: null,
  }
  const roleId = `role-${partnerSlug}`
  // The scope starts with the apps and agents that the partner can use already, so the draft takes
  // none away. No skill is on at first; importing one adds it.
  const roleProfile: DigitalHumanRoleProfile = {
    id: roleId,
    version: BUILDER_DRAFT_TEMPLATE_VERSION,
    title: templateRef.name,
    positioning: '',
    duties: [],
    goals: [],
    professionalStance: '',
    tone: '',
    boundaries: { inScope: [], outOfScope: [], refusalPolicy: 'strict' },
    knowledge: { requiredResources: [], usagePolicy: 'local-only-first' },
    toolScope: {
      apps: partners.resolveCallableAppIds(wkpCode, profile),
      agents: profile.enabledAgentSlugs,
      sources: [DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG],
      skills: [],
    },
  }
  const { system: systemPrompt, role: rolePrompt } = BUILDER_DRAFT_PROMPTS
  const role = { templateRef, roleProfile, systemPrompt, rolePrompt }
  const ids = { roleId, templateSlug: slugify(templateRef.id, 'builder') }
  installRole(surroundings, wkpCode, role, ids, '[digital-human:builder] initialize')
}

/** Puts the role of a template in force. The same template again takes the place of its earlier self. */
export function registerRuntimeTemplateInstance(
  surroundings: RoleSurroundings,
  wkpCode: string,
  role: NewRole,
): RuntimeTemplateInstall {
  const { templateRef, roleProfile } = role
  // An empty id gives way to the title, and when that is empty too, `slugify` is left with its
  // fallback.
  const roleId = slugify(roleProfile.id || roleProfile.title || '', 'digital-human-role')
  const ids = { roleId, templateSlug: templateSlugOf(templateRef) }
  return installRole(surroundings, wkpCode, role, ids, '[digital-human:runtime-home] template-instance registered')
}

export const templateSlugOf = ({ id }: DigitalHumanTemplateRef): string => slugify(id, 'template')

function installRole(
  { partners, files, auditLog, pythonRef }: RoleSurroundings,
  wkpCode: string,
  { templateRef, roleProfile, systemPrompt, rolePrompt }: NewRole,
  { roleId, templateSlug }: { roleId: string; templateSlug: string },
  logLine: string,
): RuntimeTemplateInstall {
  const startedAt = Date.now()
  const workspaceRoot = partners.getBusinessWorkspacePath(wkpCode)
  // Built from partner and template slug, without the version. Installing version 2 of a template
  // over version 1 therefore meets the same instance id, while a template with another slug gets
  // an id of its own.
  const digitalHumanInstanceId = `dh-${slugify(wkpCode, 'workspace')}-${templateSlug}`
  const install = writeRuntimeInstall(files, {
    digitalHumanInstanceId,
    roleId,
    workspaceRoot,
    templateRef,
    roleProfile,
    systemPrompt,
    rolePrompt,
    pythonRef,
  })
  // Shared by trace and audit log. The prompts appear as references and hashes, so that a change
  // can be noticed without their text getting into a log.
  const details = {
    templateId: templateRef.id,
    templateVersion: templateRef.version,
    runtimePolicyRef: install.instance.runtimePolicyRef,
    systemPromptRef: install.policy.systemPromptRef,
    systemPromptHash: promptContentHash(systemPrompt),
    rolePromptRef: install.policy.rolePromptRef,
    rolePromptHash: promptContentHash(rolePrompt),
    pythonEnvRef: pythonRef,
  }
  trace.info(logLine, {
    wkpCode,
    digitalHumanInstanceId,
    workspaceRootHash: shortLogHash(workspaceRoot),
    ...details,
    systemPromptChars: systemPrompt.length,
    rolePromptChars: rolePrompt.length,
    durationMs: Date.now() - startedAt,
  })
  // Comes after the write, so an install that threw is never recorded as ready.
  auditLog.write('runtime.assets.initialized', { digitalHumanInstanceId, status: 'ready', details })
  return install
}
