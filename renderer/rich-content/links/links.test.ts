/*
 * Follows a link from running text to the click: preprocessLinks writes Markdown links,
 * resolveMarkdownLinkTarget sorts a target into file or web address, and getFileLinkMeta picks the
 * drawing. The helper reads the written links back out of the Markdown, so a case lists just what
 * became clickable.
 */
import { describe, expect, it } from 'vitest'
import { processorTimeOf } from '../../../tests/processor-time'
import { getFileLinkMeta, IMAGE, SPREADSHEET } from './file-glyphs'
import { resolveMarkdownLinkTarget } from './link-target'
import { detectLinks, preprocessLinks } from './preprocess-links'

/** The links that are made of a text, each as "text → target". */
const linked = (text: string) =>
  Array.from(preprocessLinks(text).matchAll(/\[([^\][]*)\]\(([^)]*)\)/g), ([, label, target]) =>
    label === target ? label : `${label} → ${target}`,
  )

describe('links in running text', () => {
  // An empty list means that nothing becomes a link. An arrow shows where label and target differ:
  // a bare domain gains a scheme, and double underscores are escaped in the label only. "Node.js"
  // is skipped as a library name, while "lib/node.js" has a folder and stays a file.
  it.each([
    ['See README.md.', ['README.md']],
    ['See ./docs/plan.md, then /var/log/app.log; ~/notes.txt!', ['./docs/plan.md', '/var/log/app.log', '~/notes.txt']],
    ['Keep config.env.local and data.json5 and a.tar.gz', ['config.env.local', 'data.json5', 'a.tar.gz']],
    ['notes.md.bak', ['notes.md']],
    ['.gitignore ./.gitignore repo/.gitignore Dockerfile', ['./.gitignore', 'repo/.gitignore']],
    ['x=a/b.ts "a/b.ts" C:\\work\\a.ts 项目/a.ts', []],
    ['运行main.py，见README.md。打开（src/app.ts）。', ['main.py', 'README.md', 'src/app.ts']],
    ['见https://a.com/b。好的', ['https://a.com/b']],
    ['**重点https://a.com/b**说明', ['https://a.com/b']],
    [
      '访问example.com，或 me@example.com',
      ['example.com → http://example.com', 'me@example.com → mailto:me@example.com'],
    ],
    [
      'https://en.wikipedia.org/wiki/A_b and github.com/a/README.md',
      ['https://en.wikipedia.org/wiki/A_b', 'github.com/a/README.md → http://github.com/a/README.md'],
    ],
    ['src/__init__.py', ['src/\\_\\_init\\_\\_.py → src/__init__.py']],
    ['192.168.1.1 and 3.14', []],
    ['df.info(), this.state.name and user.id in ASP.NET', []],
    ['www.a.info, a.name/b', ['www.a.info → http://www.a.info', 'a.name/b → http://a.name/b']],
    ['Node.js、Vue.js and three.js run index.js and lib/node.js', ['index.js', 'lib/node.js']],
  ])('%s', (text, links) => {
    expect(linked(text)).toEqual(links)
  })

  // An unclosed fence counts as code up to the end of the text, and inline code may run over a
  // single line break, so names in both stay bare.
  it.each([
    '`src/a.ts` and ``src/`b.ts`` and `two\nlines.ts`',
    '```ts\nimport "./a.ts"\nhttps://a.com',
    '~~~\n/a/b.ts\n~~~',
    '- item\n  ```\n  /a/b.ts\n  ```',
    '[docs][1] is here\n\n[1]: https://a.com/docs',
    '[![Build](https://a.com/b.svg)](https://a.com/build)',
    '<img src="https://a.com/b.png"> <a href="https://a.com">https://a.com</a>',
    '$$ x = a.c $$',
    'nothing to link',
  ])('leaves alone: %s', text => {
    expect(preprocessLinks(text)).toBe(text)
  })

  // A link with an empty label stays whole, since its text would leave nothing to read.
  it('turns a link without a real address into its text', () => {
    expect(preprocessLinks('[docs](https://a.com/.../x), `[a](b/...)`, [](https://a.com/.../x)')).toBe(
      'docs, `[a](b/...)`, [](https://a.com/.../x)',
    )
  })

  // A title stays behind the angle brackets. Backslashes are doubled, as Markdown could otherwise
  // read them as escapes. "x y" has a blank but doesn't look like a path, so it is left alone.
  it.each([
    ['[报告](/我的 文件/报告 (1).md)', '[报告](</我的 文件/报告 (1).md>)'],
    ['![图](./a b.png "标题")', '![图](<./a b.png> "标题")'],
    ['[a](C:\\my docs\\a.md)', '[a](<C:\\\\my docs\\\\a.md>)'],
    ['[a](b "a title"), list[i](x y), `[a](/b c.md)`', '[a](b "a title"), list[i](x y), `[a](/b c.md)`'],
  ])('lets a path with blanks be a link: %s', (text, written) => {
    expect(preprocessLinks(text)).toBe(written)
  })

  // Units such as a lone bracket open something that never closes, on which a pattern that rescans
  // from each position takes quadratic time. The limit holds for all units together.
  it('stays fast on long lines without a blank', () => {
    const time = processorTimeOf(() => {
      for (const unit of [
        'a.',
        '[',
        '`',
        '[a](',
        'x/',
        '<a ',
        '``a',
        '[a [b] ',
        '[a]( ',
        '](b c ',
        '[a](/b c ',
        'http://',
        '$$',
      ])
        preprocessLinks(unit.repeat(20_000))
    })
    expect(time).toBeLessThan(4_000)
    // The cap of 1,000 links belongs to preprocessLinks; detectLinks returns all it finds.
    expect(detectLinks('a.ts '.repeat(2_000))).toHaveLength(2_000)
  })
})

// Undefined stands for a web address, which keeps the target as written. Two leading slashes are
// refused in a bare path but can result from a file address with a host.
it.each([
  ['file:///C:/work/a%20b.txt', 'C:/work/a b.txt'],
  ['file:///home/a.txt', '/home/a.txt'],
  ['file://host/share/a.txt', '//host/share/a.txt'],
  [' src/app.tsx ', 'src/app.tsx'],
  ['/work/%E6%8A%A5%E5%91%8A.docx', '/work/报告.docx'],
  ['C:\\work\\a.txt', 'C:\\work\\a.txt'],
  ['https://a.com/b.md', undefined],
  ['//host/share/报告.md', undefined],
  ['file://%', undefined],
  ['javascript:x.js', undefined],
  ['/docs/intro', '/docs/intro'],
  ['out/model.dwg', 'out/model.dwg'],
])('%s leads to the file %s', (target, path) => {
  expect(resolveMarkdownLinkTarget(target)).toEqual(path ? { kind: 'file', path } : { kind: 'url', url: target })
})

it('knows the kind of a file', () => {
  expect([
    getFileLinkMeta('a/b.PNG?x=1#p'),
    getFileLinkMeta('q3.csv'),
    getFileLinkMeta('https://a.com/b'),
    getFileLinkMeta(' '),
  ]).toEqual([IMAGE, SPREADSHEET, null, null])
})
