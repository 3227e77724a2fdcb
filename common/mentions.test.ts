/*
 * Checks that mention tokens survive writing and reading, that malformed ones are turned down or
 * read leniently, and that the search pattern finds tokens in running text.
 */
import { expect, it } from 'vitest'
import {
  type ArtifactMention,
  formatAppMentionToken,
  formatArtifactMention,
  INPUT_MENTION_PATTERN,
  parseAppMentionToken,
  parseArtifactMentionToken,
} from './mentions'

/**
 * Unescaped, "|" would end a part, "]" the token, and "%" would look like an escape.
 */
const hostile = '报告|kind=x] 50% =[a]'

it('reads back what it has written, whatever stands in the names', () => {
  const file: ArtifactMention = { artifactId: hostile, title: hostile, kind: 'pdf', source: 'artifact' }
  // An empty title is allowed, an empty id is not. Only 'material' is written out; a missing
  // source reads as 'artifact'.
  const material: ArtifactMention = { artifactId: 'm1', title: '', kind: 'file', source: 'material' }
  for (const mention of [file, material]) {
    expect(parseArtifactMentionToken(formatArtifactMention(mention))).toEqual(mention)
  }
  expect(parseAppMentionToken(formatAppMentionToken(hostile, hostile, 'https://a.b/c?d=e'))).toEqual({
    code: hostile,
    name: hostile,
    icon: 'https://a.b/c?d=e',
  })
  expect(formatAppMentionToken('A1', '', '')).toBe('[app:A1|name=]')
  // `encodeURIComponent` throws on a lone surrogate, so U+FFFD takes its place, as "%EF%BF%BD".
  expect(formatAppMentionToken('A1', 'half \uD83D')).toBe('[app:A1|name=half%20%EF%BF%BD]')
})

it.each<[token: string, mention: object | undefined]>([
  ['[artifact:a|title=50%E5|kind=text|source=artifact]', { title: '50%E5', source: 'artifact' }],
  ['[artifact:a|title=b|kind=video]', undefined],
  ['[artifact:a|kind=text]', undefined],
  ['see [artifact:a|title=b|kind=text]', undefined],
  ['[app:A1|name=One|icon=x.png|icon=y]', { name: 'One', icon: 'x.png|icon=y' }],
  ['[app:A1|name=One|icon=]', { code: 'A1', name: 'One' }],
  ['[app:|name=One]', undefined],
])('takes %s for %o', (token, mention) => {
  // Each parser accepts only its own prefix, so at most one of them answers.
  const read = parseArtifactMentionToken(token) ?? parseAppMentionToken(token)
  if (mention) expect(read).toMatchObject(mention)
  else expect(read).toBeUndefined()
})

it('finds each token of a text', () => {
  // "[artifact:x]" is found although its parser would reject it for lacking title and kind.
  const tokens = ['[skill:a b]', '[agent:weekly_1]', '[app:A1|name=|icon=x]', '[artifact:x]']
  const text = `Ask ${tokens.join('')}, not [agent:a b], [skill:] or [file:x]`
  expect([...text.matchAll(INPUT_MENTION_PATTERN)].map(([token]) => token)).toEqual(tokens)
})
