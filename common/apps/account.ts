/** The signed-in user as the cloud's account service describes them. */
export interface AuthProfile {
  id?: string | number
  nickname?: string
  avatar?: string
  email?: string
  /** The user's credential for the cloud. It never reaches a log, an agent or a model. */
  token?: string
  clientId?: string
  /** Whether the user may publish role templates to the store. */
  canPublishDhTemplate?: 0 | 1
}

export interface ApplicationSettings {
  /** Closing the main window first asks for confirmation. */
  exit_show_toast: boolean
  /** Closing the main window hides it to the tray. */
  minimize_to_tray: boolean
  /** The folder below which every business workspace has its own. */
  workspace_root_path: string
  /** Where the app executor keeps its data. */
  data_dir: string
}

/** The folders differ from machine to machine. */
export const SETTING_DEFAULTS: Omit<ApplicationSettings, 'workspace_root_path' | 'data_dir'> = {
  exit_show_toast: true,
  minimize_to_tray: true,
}

const TEXT_MEMBERS = ['nickname', 'avatar', 'email', 'token', 'clientId'] as const

/** Keeps the known members that have the right type and drops everything else. */
export function sanitizeAuthProfile(value: unknown): AuthProfile {
  const source = typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
  const profile: AuthProfile = {}
  // The cloud decides what an id is. Whoever needs a certain type asks for the principal id.
  if (source.id !== undefined && source.id !== null) profile.id = source.id as AuthProfile['id']
  for (const member of TEXT_MEMBERS) {
    const text = source[member]
    if (typeof text === 'string') profile[member] = text
  }
  const canPublish = source.canPublishDhTemplate
  if (canPublish === 0 || canPublish === 1) profile.canPublishDhTemplate = canPublish
  return profile
}

/** The text that names the signed-in user as the owner of records. */
export function resolveAuthPrincipalId(profile: AuthProfile | null | undefined): string | undefined {
  const id = profile?.id
  if (typeof id === 'number') return Number.isFinite(id) ? String(id) : undefined
  return (typeof id === 'string' && id.trim()) || undefined
}

/** The same, with an owner for records made while nobody is signed in. */
export function resolveLocalPrincipalId(profile: AuthProfile | null | undefined): string {
  return resolveAuthPrincipalId(profile) ?? 'local-user'
}
