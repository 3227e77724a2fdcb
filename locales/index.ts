import de from './de.json'
import en from './en.json'
import es from './es.json'
import hu from './hu.json'
import ja from './ja.json'
import { type LanguageCode, NATIVE_NAMES } from './native-names'
import pl from './pl.json'
import zhHans from './zh-Hans.json'

/** English says which texts there are. Every language has them all, but may leave a stopped turn to English. */
export type MessageKey = keyof typeof en
export type Messages = Record<Exclude<MessageKey, 'turnCard.interrupted'>, string> & { 'turnCard.interrupted'?: string }

const MESSAGES: Record<LanguageCode, Messages> = { en, es, 'zh-Hans': zhHans, ja, hu, de, pl }

export const SUPPORTED_LANGUAGE_CODES = Object.keys(MESSAGES) as LanguageCode[]

export const LOCALE_REGISTRY = Object.fromEntries(
  SUPPORTED_LANGUAGE_CODES.map(code => [code, { nativeName: NATIVE_NAMES[code], messages: MESSAGES[code] }]),
) as Record<LanguageCode, { nativeName: string; messages: Messages }>
