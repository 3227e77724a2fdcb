import { expect, it } from 'vitest'
import { LOCALE_REGISTRY, type MessageKey, SUPPORTED_LANGUAGE_CODES } from '../../locales'
import { normalizeLanguage, setupI18n, t } from './i18n'

it.each([
  [undefined, 'zh-Hans'],
  ['  ', 'zh-Hans'],
  ['zh-TW', 'zh-Hans'],
  [' DE-at ', 'de'],
  ['EN-us', 'en'],
  ['fr-FR', 'en'],
])('%o means %s', (tag, code) => expect(normalizeLanguage(tag)).toBe(code))

it('takes the form for a number, and English where a language has none', async () => {
  const texts = setupI18n([], { lng: 'pl' })
  expect(t('datatable.rowCount', { count: 1 })).toBe('1 wiersz')
  expect(t('datatable.rowCount', { count: 5 })).toBe('5 rows')
  expect(t('turnCard.interrupted')).toBe('Interrupted')
  await texts.changeLanguage('es')
  expect(t('spreadsheet.colCount', { count: 1_000_000 })).toBe('1000000 cols')
  await texts.changeLanguage('zh-Hans')
  expect(t('turnCard.stepsCompleted') + t('turnCard.errorCount', { count: 1 })).toBe('步骤已完成 · 1 个错误')
})

const placeholders = (text = '') => text.match(/\{\{\w+\}\}/g) ?? []

it.each(SUPPORTED_LANGUAGE_CODES)('%s has the texts of English with the same placeholders, in key order', code => {
  const english = LOCALE_REGISTRY.en.messages
  const { messages } = LOCALE_REGISTRY[code]
  const keys = Object.keys(messages)
  expect(keys).toEqual([...keys].sort())
  // Five languages leave the interrupted turn to English.
  const missing = Object.keys(english).filter(key => !keys.includes(key))
  expect(missing.filter(key => key !== 'turnCard.interrupted')).toEqual([])
  for (const key of keys as MessageKey[]) {
    expect(messages[key]?.trim(), key).not.toBe('')
    expect(placeholders(messages[key]), key).toEqual(placeholders(english[key]))
  }
})
