import { z } from 'zod'
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../common/digital-humans/role-template'
import type { RuntimeToolScope } from '../../common/digital-humans/tool-scope'

/** All times of these records are ISO-8601 texts in UTC. */
interface RuntimeEntity {
  id: string
  status: RuntimeEntityStatus
  createdAt: string
  updatedAt: string
}

export type RuntimeEntityStatus = 'active' | 'paused' | 'archived'

export interface RuntimeMemoryRefs {
  roleMemoryRef: string
  projectMemoryRef?: string
}

/** A partner's configured role. Its sessions share it. */
export interface DigitalHumanInstance extends RuntimeEntity {
  templateId: string
  templateVersion: string
  roleId: string
  /** The partner's folder, by which its instances are found. The newest one counts. */
  defaultWorkspaceRoot?: string
  runtimePolicyRef: string
  runtimeEnvironmentRefs?: { python?: string }
  memoryRefs: RuntimeMemoryRefs
}

export interface TeamInstance extends RuntimeEntity {
  leadSessionId: string
  cwd: string
  /** Ids of role instances, in their order. */
  members: string[]
}

/** The role that a digital human plays in one session. */
export interface RoleInstance extends RuntimeEntity {
  digitalHumanInstanceId: string
  sessionId: string
  teamInstanceId: string
  roleId: string
  rolePromptRef: string
  roleProfileRef: string
  cwd: string
  allowedWorkspaceRoots: string[]
  toolScope: RuntimeToolScope
  permissionMode: 'ask' | 'auto' | 'restricted'
  transcriptRef: string
  memoryScope: RuntimeMemoryRefs
}

/** An agent session that is bound to a digital human. */
export interface RuntimeSession {
  id: string
  workspaceId: string
  digitalHumanInstanceId: string
  teamInstanceId: string
  /** Oldest first; the first one is the session's role. */
  roleInstanceIds: string[]
  workspaceRoot: string
  transcriptRef: string
  /** Only an "active" session has a runtime scope. */
  status: string
  createdAt: string
  updatedAt: string
}

/** What a digital human is and may use. Each save makes a new revision; other keys are kept as they are. */
export interface DigitalHumanRuntimePolicy {
  kind: 'digital-human.runtime-policy'
  digitalHumanInstanceId: string
  templateRef?: DigitalHumanTemplateRef
  roleProfile?: DigitalHumanRoleProfile
  systemPromptRef?: string
  rolePromptRef?: string
  /** The managed files of the prompts. A save without one keeps the previous file. */
  systemPromptAssetId?: string
  rolePromptAssetId?: string
  /** Given only with a new or changed prompt. A policy that was read back never has them. */
  systemPrompt?: string
  rolePrompt?: string
  runtimeEnvironmentRefs?: { python?: string }
  workspaceRoot?: string
  createdAt?: string
  updatedAt?: string
}

/** What one assembled prompt was made of. */
export interface RuntimePromptSnapshot {
  id: string
  sessionId: string
  roleInstanceId: string
  toolSnapshotId?: string
  workspaceRevision?: string
  policyRevision?: number
  toolRevision?: string
  fileRefs?: PromptFileRef[]
  workspaceTaskId?: string
  /** The runnable agent that the prompt was made for. */
  executorId?: string
  platformPromptVersion: string
  rolePromptVersion: string
  executorVersion?: string
  memoryRefs?: string[]
  entityRefs?: RuntimeEntityRefs
  assembledHash: string
  createdAt: string
}

/** A prompt's managed file and the SHA-256 of its text. */
export interface PromptFileRef {
  ref: string
  hash: string
}

/** Ids of what the turn's context was built from. */
export interface RuntimeEntityRefs {
  workspaceTaskIds: string[]
  executionRunIds: string[]
  artifactIds: string[]
  memoryIds?: string[]
  policyIds?: string[]
}

const name = z.string().refine(text => text.trim() !== '')
const names = z.array(name)
const status = z.enum(['active', 'paused', 'archived'])
const memoryRefs = z.object({ roleMemoryRef: name })
const entity = z.object({ id: name, status, createdAt: name, updatedAt: name })

const digitalHumanInstance = entity.extend({
  templateId: name,
  templateVersion: name,
  roleId: name,
  runtimePolicyRef: name,
  memoryRefs,
})

const teamInstance = entity.extend({ leadSessionId: name, cwd: name, members: names })

const toolScope = z.object({
  apps: names,
  agents: names,
  sources: names,
  skills: names.optional(),
  features: z.object({ materialLibrary: z.boolean().optional() }).optional(),
  filesystem: z.object({ readRoots: names, writeRoots: names }).optional(),
})

const roleInstance = entity.extend({
  digitalHumanInstanceId: name,
  sessionId: name,
  teamInstanceId: name,
  roleId: name,
  rolePromptRef: name,
  roleProfileRef: name,
  cwd: name,
  allowedWorkspaceRoots: names,
  toolScope,
  permissionMode: z.enum(['ask', 'auto', 'restricted']),
  transcriptRef: name,
  memoryScope: memoryRefs,
})

// Snapshots hold texts of other subsystems, which may consist of blanks.
const text = z.string().min(1)
const texts = z.array(text)
const promptFileRef = z.object({ ref: text, hash: text })

const entityRefs = z.object({
  workspaceTaskIds: texts,
  executionRunIds: texts,
  artifactIds: texts,
  memoryIds: texts.optional(),
  policyIds: texts.optional(),
})

const promptSnapshot = z.object({
  id: text,
  sessionId: text,
  roleInstanceId: text,
  toolSnapshotId: text.optional(),
  workspaceRevision: text.optional(),
  policyRevision: z.int().optional(),
  toolRevision: text.optional(),
  fileRefs: z.array(promptFileRef).optional(),
  workspaceTaskId: text.optional(),
  executorId: text.optional(),
  platformPromptVersion: text,
  rolePromptVersion: text,
  executorVersion: text.optional(),
  memoryRefs: texts.optional(),
  entityRefs: entityRefs.optional(),
  assembledHash: text,
  createdAt: text,
})

/** The schemas only look: a record goes on as it is, with all its keys. */
const guard =
  <T>(schema: z.ZodType) =>
  (value: unknown): value is T =>
    schema.safeParse(value).success

export const isRuntimeEntityStatus = guard<RuntimeEntityStatus>(status)
export const isDigitalHumanInstance = guard<DigitalHumanInstance>(digitalHumanInstance)
export const isTeamInstance = guard<TeamInstance>(teamInstance)
export const isRoleInstance = guard<RoleInstance>(roleInstance)
export const isRuntimeToolScope = guard<RuntimeToolScope>(toolScope)
export const isPromptFileRef = guard<PromptFileRef>(promptFileRef)
export const isRuntimeEntityRefs = guard<RuntimeEntityRefs>(entityRefs)
export const isRuntimePromptSnapshot = guard<RuntimePromptSnapshot>(promptSnapshot)
