import { type LanguageCode, NATIVE_NAMES } from '../../locales/native-names'
import { getAppStateStore } from '../store/app-state-store'

/** What the user said about themselves. Agents read it as a part of their system prompt. */
export interface UserPreferences {
  name?: string
  timezone?: string
  location?: { city?: string; region?: string; country?: string }
  language?: string
  notes?: string
  /** Whether commits made by an agent name it as co-author; absent means yes. */
  includeCoAuthoredBy?: boolean
  diffViewer?: Record<string, unknown>
  updatedAt?: number
  [field: string]: unknown
}

export const loadPreferences = (): UserPreferences => getAppStateStore().loadPreferences() ?? {}

export const savePreferences = (preferences: UserPreferences): void =>
  getAppStateStore().savePreferences({ ...preferences, updatedAt: Date.now() })

/** Fields that the update doesn't carry stay, also those within the location: a new city keeps its country. */
export function updatePreferences(update: UserPreferences): UserPreferences {
  const current = loadPreferences()
  const merged = { ...current, ...update }
  for (const record of ['location', 'diffViewer'] as const) {
    if (current[record] || update[record]) merged[record] = { ...current[record], ...update[record] }
  }
  savePreferences(merged)
  return merged
}

/** The section of the system prompt; empty when it would say nothing. The main process speaks English. */
export function formatPreferencesForPrompt(language: LanguageCode = 'en'): string {
  const preferences = loadPreferences()
  const { name, timezone, location, notes } = preferences
  const saysNothing = !(name || timezone || location || notes) && language === 'en'
  if (saysNothing || Object.keys(preferences).length === 0) return ''
  return formatSection(preferences, NATIVE_NAMES[language])
}

/** The same for a partner, who answers in the user's language unless another one is stored. */
export function formatPartnerPreferences(): string {
  const preferences = loadPreferences()
  const { name, timezone, location, notes, language } = preferences
  return name || timezone || location || notes || language ? formatSection(preferences, language) : ''
}

function formatSection({ name, timezone, location, notes }: UserPreferences, language: string | undefined): string {
  const place = [location?.city, location?.region, location?.country].filter(Boolean).join(', ')
  return [
    '## User Preferences - User has explicitly set these preferences, so adhere to them',
    '',
    ...(name ? [`- Name: ${name}`] : []),
    ...(timezone ? [`- Timezone: ${timezone}`] : []),
    ...(place ? [`- Location: ${place}`] : []),
    ...(language ? [`- Preferred language: ${language}`] : []),
    ...(notes ? ['', '### Notes about this user', notes] : []),
    '',
  ].join('\n')
}

export const getCoAuthorPreference = (): boolean => loadPreferences().includeCoAuthoredBy !== false
