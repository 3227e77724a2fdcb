/** What a partner's session starts with, and what each of its turns runs under. */
export interface SessionRuntimePolicy {
  /** Added to the system prompt. */
  systemPromptAppend?: string
  systemPromptPreset: string
  enabledSourceSlugs: string[]
  allowedAgentSlugs: string[]
  allowedSkillSlugs: string[]
  /** Codes of the apps that may be called. */
  appDependencyIds: string[]
  features: { materialLibrary: boolean }
  runtime: SessionRuntimeOrigin
}

/** Where a policy comes from: the partner's role, or its profile as long as it has no role yet. */
export interface SessionRuntimeOrigin {
  source: 'runtime-policy' | 'runtime-bootstrap'
  digitalHumanInstanceId?: string
  runtimePolicyRef?: string
  systemPromptRef?: string
  rolePromptRef?: string
  systemPromptHash?: string
  rolePromptHash?: string
  /** Only for a turn. */
  promptSnapshotId?: string
}
