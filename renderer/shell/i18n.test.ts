/*
 * Checks which language a tag leads to, and how texts choose their plural form or fall back to
 * English. The second test works on the one shared i18next instance, so its steps depend on the
 * language set before them.
 */
import { expect, it } from 'vitest'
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
  // Polish has separate forms for 1, for 22 and for 12, so the last digit alone doesn't decide.
  expect([1, 22, 12].map(count => t('table.ruleCount', { count }))).toEqual(['1 reguła', '22 reguły', '12 reguł'])
  await texts.changeLanguage('es')
  expect(t('spreadsheet.colCount', { count: 1_000_000 })).toBe('1000000 cols')
  await texts.changeLanguage('zh-Hans')
  expect(t('turnCard.stepsCompleted') + t('turnCard.errorCount', { count: 1 })).toBe('步骤已完成 · 1 个错误')
})
