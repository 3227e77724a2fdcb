/** How much an agent may do on its own. */
export type PermissionMode = 'safe' | 'ask' | 'allow-all'

/** How far an agent's file access reaches. */
export type FilePermissionMode = 'default' | 'full-access'

/** The cycle order of the mode switch, and the fallback for lists of fewer than two modes. */
export const PERMISSION_MODE_ORDER: readonly PermissionMode[] = ['safe', 'ask', 'allow-all']

export interface PermissionModeDisplay {
  /** The mode's name for the model. */
  canonicalName: 'explore' | 'ask' | 'execute'
  displayName: string
  shortName: string
  description: string
}

export const PERMISSION_MODE_CONFIG: Readonly<Record<PermissionMode, PermissionModeDisplay>> = {
  safe: {
    canonicalName: 'explore',
    displayName: 'Explore',
    shortName: 'Explore',
    description: 'Read-only exploration. Blocks writes, never prompts.',
  },
  ask: {
    canonicalName: 'ask',
    displayName: 'Ask to Edit',
    shortName: 'Ask',
    description: 'Prompts before making edits.',
  },
  'allow-all': {
    canonicalName: 'execute',
    displayName: 'Execute',
    shortName: 'Execute',
    description: 'Automatic execution; filesystem scope follows File Access.',
  },
}

export const toCanonicalPermissionMode = (mode: PermissionMode) => PERMISSION_MODE_CONFIG[mode].canonicalName

const MODE_WORDS: Readonly<Record<string, PermissionMode>> = {
  safe: 'safe',
  explore: 'safe',
  ask: 'ask',
  'ask-to-edit': 'ask',
  ask_to_edit: 'ask',
  'ask to edit': 'ask',
  'allow-all': 'allow-all',
  execute: 'allow-all',
}

export function parsePermissionMode(text: string): PermissionMode | undefined {
  const word = text.trim().toLowerCase()
  return Object.hasOwn(MODE_WORDS, word) ? MODE_WORDS[word] : undefined
}

/** The modes a session cycles through; a list that leaves fewer than two gives all of them. */
export function parseCyclablePermissionModes(value: unknown): PermissionMode[] {
  const texts = Array.isArray(value) ? value.filter(entry => typeof entry === 'string') : []
  const modes = new Set(texts.map(parsePermissionMode).filter(mode => mode !== undefined))
  return modes.size < 2 ? [...PERMISSION_MODE_ORDER] : [...modes]
}

export function parseFilePermissionMode(value: unknown): FilePermissionMode | undefined {
  if (typeof value !== 'string') return undefined
  const word = value.trim().toLowerCase().replaceAll('_', '-').replace(/\s+/g, '-')
  return word === 'default' || word === 'full-access' ? word : undefined
}

export const normalizeFilePermissionMode = (value: unknown): FilePermissionMode =>
  parseFilePermissionMode(value) ?? 'default'

/** Commands then run with the user's own rights instead of inside the sandbox. */
export const isNativeFullAccess = (permissionMode: PermissionMode, filePermissionMode: FilePermissionMode): boolean =>
  permissionMode === 'allow-all' && filePermissionMode === 'full-access'
