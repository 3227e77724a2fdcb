import { expect, it } from 'vitest'
import { languageArguments } from './process'

it.each([
  [{}, 'zh-CN'],
  [{ LANG: 'C.UTF-8' }, 'zh-CN'],
  [{ LANG: 'en_US.UTF-8', LC_ALL: '' }, 'en-US'],
  [{ LANG: 'en_US.UTF-8', LC_ALL: 'de_AT@euro' }, 'de-AT'],
  [{ LC_MESSAGES: 'ja' }, 'ja'],
])('with %o pages are told the language %s', (environment, language) => {
  expect(languageArguments(environment, 'linux')).toEqual([`--accept-lang=${language}`])
})
