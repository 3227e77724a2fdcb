import { expect, it } from 'vitest'
import { LOCALE_REGISTRY, SUPPORTED_LANGUAGE_CODES } from '.'
import type { LanguageCode } from './native-names'
import sameAsEnglish from './same-as-english.json'

type Catalog = Record<string, string | undefined>
const catalog = (code: LanguageCode): Catalog => LOCALE_REGISTRY[code].messages
const english = catalog('en')

const rows = SUPPORTED_LANGUAGE_CODES.flatMap(code =>
  Object.entries(catalog(code)).map(([key, text = '']) => ({ code, key, text, source: english[key] ?? '' })),
)
type Row = (typeof rows)[number]
const rowsWhere = (holds: (row: Row) => boolean) => rows.filter(holds).map(({ code, key }) => `${code} ${key}`)
const differsIn = (marks: RegExp) => (row: Row) => String(row.text.match(marks)) !== String(row.source.match(marks))

it('has the keys of English and no other, in order, each with a text', () => {
  for (const code of SUPPORTED_LANGUAGE_CODES) {
    const leftToEnglish = code === 'en' || code === 'zh-Hans' ? '' : 'turnCard.interrupted'
    const keys = Object.keys(english).filter(key => key !== leftToEnglish)
    expect(Object.keys(catalog(code)), code).toEqual(keys.sort())
  }
  expect(rowsWhere(({ text }) => !text.trim())).toEqual([])
})

it('keeps placeholders, tags and the kinds of hint tokens, in their order', () => {
  expect(rowsWhere(differsIn(/\{\{\w+\}\}|<\/?\w+>|\{\w+[:}]/g))).toEqual([])
})

it('keeps leading blanks and line breaks, and has no blank too many', () => {
  expect(rowsWhere(differsIn(/^ |\n/g))).toEqual(['zh-Hans transport.wsClosedReason'])
  expect(rowsWhere(({ text }) => / $| {2}/.test(text))).toEqual([])
})

it('ends in the ellipsis of the English row', () => {
  expect(rowsWhere(differsIn(/…|\.{3}/g))).toEqual([
    'es browser.readyTitle',
    'es common.loading',
    'ja browser.urlPlaceholder',
    'ja chat.annotationPlaceholder',
  ])
})

it('repeats the general plural where a language has no form of its own', () => {
  const repeated: Partial<Record<LanguageCode, RegExp>> = { pl: /_many$/, ja: /_\w+$/, 'zh-Hans': /_\w+$/ }
  const differs = ({ code, key, text }: Row) =>
    text !== catalog(code)[key.replace(repeated[code] ?? /_(few|many)$/, '_other')]
  expect(rowsWhere(differs)).toEqual([])
})

it('leaves in English exactly the rows that are meant to be', () => {
  const isWrong = ({ code, key, text, source }: Row) =>
    code !== 'en' && (text === source) !== [...sameAsEnglish.every, ...sameAsEnglish[code]].includes(key)
  expect(rowsWhere(isWrong)).toEqual([])
})

const WORKSPACE_IN_WORDS = ['mode.executeDesc', 'workspace.loadingWorkspaces', 'workspace.nameLabel']

it.each<[LanguageCode, RegExp, string[]]>([
  ['zh-Hans', /工作区/, WORKSPACE_IN_WORDS],
  ['zh-Hans', /您/, ['browser.safetyHint', 'dialog.deleteAutomation.description']],
  ['ja', /ワークスペース/, WORKSPACE_IN_WORDS],
  [
    'ja',
    /フォルダー/,
    [
      'chat.filterFolders',
      'chatInput.placeholder.mention',
      'settings.workspace.defaultWorkingDirDesc',
      'shortcuts.collapseFolder',
      'shortcuts.expandFolder',
      'sidebar.localFolders',
    ],
  ],
  [
    'de',
    /\b(du|dich|dein\w*)\b/i,
    ['browser.safetyHint', 'dialog.deleteAutomation.description', 'dialog.logoutConfirmation'],
  ],
  ['es', /espacios? de trabajo/i, WORKSPACE_IN_WORDS],
  ['es', /\busted/i, []],
  ['pl', /\bPani?\b/, []],
])('%s says %s only in the rows meant for it', (language, word, keys) => {
  expect(rowsWhere(({ code, text }) => code === language && word.test(text))).toEqual(
    keys.map(key => `${language} ${key}`),
  )
})
