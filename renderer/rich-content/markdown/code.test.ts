/*
 * Checks which language a fence name, a path or a content leads to, and that code coloured while
 * it grows ends with the same runs as code read whole. The second part drives ColouredPieces
 * directly with a real grammar, without the worker.
 */
import { expect, it } from 'vitest'
import { languageOf } from '../overlays/generic-overlay'
import { type CodePiece, ColouredPieces } from './coloured-pieces'
import { coloursOf, learnGrammar } from './highlighter'
import { detectLanguage, detectLanguageFromPath, languageName, resolveLanguage } from './languages'

// The word 'constructor' stands for names that every plain object inherits: a careless lookup
// would find something there.
it('tells the language of a text', () => {
  const cases: [string, string][] = [
    [resolveLanguage('TS'), 'typescript'],
    [resolveLanguage('objective-c'), 'objc'],
    [resolveLanguage('klingon'), 'text'],
    [resolveLanguage('constructor'), 'text'],
    [resolveLanguage('', 'src/App.TSX'), 'typescript'],
    [resolveLanguage(undefined, 'run.sh'), 'shell'],
    [resolveLanguage(undefined, 'Dockerfile'), 'dockerfile'],
    [resolveLanguage(undefined, 'docker/Dockerfile'), 'text'],
    [detectLanguageFromPath('run.sh'), 'bash'],
    [detectLanguageFromPath('Makefile'), 'makefile'],
    [detectLanguage(' \n[1]\n'), 'json'],
    [detectLanguage('```ts\n'), 'ts'],
    [detectLanguage(' ```ts\n'), 'markdown'],
    [languageOf('a/b.zip', '{}'), 'json'],
    [languageOf('Dockerfile', ''), 'markdown'],
    [languageOf('notes.css', '{}'), 'css'],
    [languageName('ts'), 'TypeScript'],
    [languageName('klingon'), 'klingon'],
  ]
  for (const [found, expected] of cases) expect(found).toBe(expected)
})

it('colours growing code as if it had been there at once', async () => {
  learnGrammar((await import('shiki/langs/typescript.mjs')).default)
  const colour = coloursOf('typescript', 'light')
  const lines = Array.from({ length: 90 }, (_, line) =>
    line === 15 ? '/* open' : line === 45 ? 'closed */' : `const a${line} = 'x'`,
  )
  const code = `${lines.join('\n')}\n`
  // One read colours at most three pieces, and this code has five, so a fresh reader needs several
  // calls.
  const finish = (pieces: ColouredPieces, text: string) => {
    let result: readonly CodePiece[]
    do result = pieces.read(text, colour)
    while (!pieces.complete)
    return result
  }
  const growing = new ColouredPieces()
  // Steps of 97 characters mostly cut inside a line, so last pieces without their line feed are
  // coloured too.
  for (let end = 0; end < code.length; end += 97) finish(growing, code.slice(0, end))
  const coloured = finish(growing, code)
  const runs = (pieces: readonly CodePiece[]) => pieces.map(piece => piece.runs)
  expect(runs(coloured)).toEqual(runs(finish(new ColouredPieces(), code)))
  expect(coloured.map(piece => piece.runs?.map(run => run.text).join('')).join('')).toBe(code)
  // The second piece lies inside the comment of the first.
  expect(new Set(coloured[1]?.runs?.filter(run => run.text.trim()).map(run => run.colour)).size).toBe(1)
  const before = coloured[0]
  // The same object, not an equal one: text added at the end must not colour the first piece anew.
  expect(finish(growing, `${code}more`)[0]).toBe(before)
})
