import i18next, { type InitOptions, type Module } from 'i18next'
import { LOCALE_REGISTRY, type MessageKey, SUPPORTED_LANGUAGE_CODES } from '../../locales'
import type { LanguageCode } from '../../locales/native-names'

const STORED_LANGUAGE = 'i18nextLng'

type PluralForm = 'one' | 'few' | 'many' | 'other'
type GroupOf<Key> = Key extends `${infer Base}_${PluralForm}` ? Base : never
type Values = Record<string, string | number>

/** The key of a text that is the same for every number. */
export type TextKey = Exclude<MessageKey, `${string}_${PluralForm}`>

/**
 * A text in the language of the pages, or in English where that language lacks it. One that changes with a number is
 * asked for without its ending; with a `count` that is a text, the key itself would show.
 */
export function t(key: TextKey, values?: Values): string
export function t(key: GroupOf<MessageKey>, values: Values & { count: number }): string
export function t(key: string, values: Values = {}): string {
  return i18next.t(key, values)
}

const PREFIXES = ['en', 'es', 'ja', 'hu', 'de', 'pl'] as const

/** The language for a browser's or a stored language tag. The program's own pages are Chinese, so nothing means Chinese. */
export function normalizeLanguage(raw?: string | null): LanguageCode {
  const tag = (raw ?? '').trim().toLowerCase()
  if (!tag || tag.startsWith('zh')) return 'zh-Hans'
  return PREFIXES.find(prefix => tag.startsWith(prefix)) ?? 'en'
}

export const resolveInitialLanguage = (): LanguageCode =>
  normalizeLanguage(localStorage.getItem(STORED_LANGUAGE) || navigator.language)

let initialised = false

/** Makes the texts ready, so that the first drawing has them. Only the first call does anything. */
export function setupI18n(plugins: Module[] = [], options: InitOptions = {}) {
  if (initialised) return i18next
  for (const plugin of plugins) i18next.use(plugin)
  void i18next.init({
    resources: Object.fromEntries(
      SUPPORTED_LANGUAGE_CODES.map(code => [code, { translation: LOCALE_REGISTRY[code].messages }]),
    ),
    fallbackLng: 'en',
    supportedLngs: SUPPORTED_LANGUAGE_CODES,
    // Keys have dots of their own.
    keySeparator: false,
    nsSeparator: false,
    interpolation: { escapeValue: false },
    initAsync: false,
    ...options,
  })
  initialised = true
  return i18next
}

/** The language is chosen once for the life of the page. */
export function bootstrapDrellisI18n() {
  const language = resolveInitialLanguage()
  localStorage.setItem(STORED_LANGUAGE, language)
  const texts = setupI18n([], { lng: language })
  if (texts.resolvedLanguage !== language) void texts.changeLanguage(language)
}
