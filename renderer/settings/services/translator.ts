import { LOCALE_REGISTRY } from '../../../locales'
import { t as catalogText, type TextKey } from '../../shell/i18n'

type Values = Record<string, string | number>

const NAMING_SUFFIXES = ['title', 'header', 'heading', 'subtitle', 'label', 'button']
const EXPLAINING_SUFFIXES = ['desc', 'description', 'help', 'hint', 'tooltip']

const humanize = (segment: string): string =>
  segment
    .replace(/[A-Z]/g, ' $&')
    .replace(/[-_]+/g, ' ')
    .replace(/^./, first => first.toUpperCase())
    .trim()

function labelOf(key: string): string {
  const [last = '', previous] = key.split('.').reverse()
  const suffix = last.toLowerCase()
  if (!previous) return humanize(last)
  if (NAMING_SUFFIXES.includes(suffix)) return humanize(previous)
  if (EXPLAINING_SUFFIXES.includes(suffix)) return `${humanize(previous)} — ${humanize(suffix)}`
  return suffix === 'placeholder' ? `Enter ${humanize(previous).toLowerCase()}…` : humanize(last)
}

/** An English label made of the key itself. */
export const humanizeKey = (key: string, values: Values = {}): string =>
  Object.entries(values).reduce((label, [name, value]) => label.split(`{{${name}}}`).join(String(value)), labelOf(key))

const isInCatalogs = (key: string): key is TextKey => Object.hasOwn(LOCALE_REGISTRY.en.messages, key)

/** The catalogs' text, or a label made of a key that they don't hold. They are ready only once the page draws. */
export const translate = (key: string, values?: Values): string =>
  isInCatalogs(key) ? catalogText(key, values) : humanizeKey(key, values)

const translation = { t: translate }

export const useTranslation = () => translation
