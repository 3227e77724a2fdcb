/** The languages of the program's texts, each by its own name. */
export const NATIVE_NAMES = {
  en: 'English',
  es: 'Español',
  'zh-Hans': '简体中文',
  ja: '日本語',
  hu: 'Magyar',
  de: 'Deutsch',
  pl: 'Polski',
} as const

export type LanguageCode = keyof typeof NATIVE_NAMES
