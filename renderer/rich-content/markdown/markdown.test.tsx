/*
 * Checks the Markdown view by the static markup it gives for a text, mostly as exact strings. The
 * first group also reads texts piece by piece through `SourceBlocks` and compares the blocks with
 * those of a fresh reader, since a text may arrive in any portions. The later tests cover single
 * elements, formulas, marks on code blocks, folding sections, long lines and hostile input. Nearly
 * all of them go through `draw`, which takes off the outer box.
 */
import { tests as examples } from 'commonmark-spec'
import { renderToStaticMarkup } from 'react-dom/server'
import { describe, expect, it } from 'vitest'
import chinese from '../../app/workbench/answers/chinese.md'
import english from '../../app/workbench/answers/english.md'
import hostile from '../../app/workbench/answers/hostile.md'
import { setupI18n } from '../../shell/i18n'
import { HEAVY_ANSWERS } from '../testing/heavy-answers'
import { Markdown, type MarkdownProps } from './markdown'
import { MarkdownBlock } from './markdown-block'
import { CollapsibleMarkdownContext } from './sections'
import { SourceBlocks } from './source-blocks'
import { stableHash } from './stable-hash'
import { parseOutline } from './syntax'

setupI18n([], { lng: 'en' })

/**
 * Takes off the box around the text and the newlines between two tags, so the expected strings can
 * be written in one piece. A newline before words stays, as in `<br/>\nb`. Static markup runs no
 * effects, so this is the first drawing only.
 */
const draw = (text: string, props: Partial<MarkdownProps> = {}) =>
  renderToStaticMarkup(<Markdown {...props}>{text}</Markdown>)
    .replace(/^<div [^>]*>|<\/div>$/g, '')
    .replace(/>\n+</g, '><')

/**
 * Puts blocks next to each other whose borders are hard to find while text arrives: a fence inside
 * a list item, blank lines within a fence, a heading that only its underline makes one, and
 * definitions that come after their use. The last fence stays open, because a single backtick does
 * not close it.
 */
const MIXED = `# Title

Some text
- a

- b [docs][1]

  \`\`\`ts
  const a = 1
  \`\`\`

1. x

2. y
   - z

~~~text
code

  more
~~~

| a | b |
|---|---|
| 1 | [docs] |

    indented
    code

$$
x
$$

> quote [docs]

Heading
---

[docs]: https://a.com/docs "Title"
[1]: https://a.com/1

\`\`\`json
{ "a": 1 }

\`
`

describe('blocks of a text', () => {
  const parse = (text: string) => parseOutline(text, 'answer')

  it.each([
    ['mixed', MIXED],
    ['Chinese', chinese],
    ['English with a note', english],
  ])('are the same however it arrives, and look as if drawn in one go: %s', (_name, text) => {
    // Step 1 stops after every character; 7 and 31 jump over places where a smaller portion would
    // have stopped.
    for (const step of [1, 7, 31]) {
      const growing = new SourceBlocks(parse)
      for (let end = step; end < text.length; end += step) {
        const written = text.slice(0, end)
        const blocks = growing.read(written)
        // A fresh reader parses everything again, so only some stops are compared: with step 7
        // those at 35, 70 and so on.
        if (end % 5 === 0) expect(blocks).toEqual(new SourceBlocks(parse).read(written))
      }
      // The loop ends before the full length, so the last portion is read here.
      expect(growing.read(text)).toEqual(new SourceBlocks(parse).read(text))
    }
    // The whole text as a single block is the measure. Its definitions are still within the text,
    // so none are handed over.
    const whole = renderToStaticMarkup(
      <MarkdownBlock
        text={text}
        line={1}
        definitions=""
        mode="minimal"
        dialect="answer"
        collapsible={false}
        growing={false}
      />,
    )
    expect(draw(text)).toBe(whole.replace(/>\n+</g, '><'))
  })

  it('keep the addresses of reference links, however their labels are written', () => {
    // Counts links whose address is not empty. Without a link both sides give undefined and count
    // as equal.
    const addresses = (html: string) => html.match(/<a href="[^"]/g)?.length
    // Leaves out examples with something like `<http:` or `<b>`, where more than reference links
    // would decide the count.
    const withReferences = examples.filter(({ markdown }) => markdown.includes(']:') && !/<\w+[:>]/.test(markdown))
    const lost = withReferences.filter(({ markdown, html }) => addresses(draw(markdown)) !== addresses(html))
    expect(lost.map(({ markdown }) => markdown)).toEqual([])
  })

  // Many formulas are drawn bit by bit.
  it.each(Object.entries(HEAVY_ANSWERS).filter(([name]) => name !== 'formulas'))(
    'stand around one that asks too much: %s',
    (_name, text) => {
      // The `s` flag lets the dot pass over newlines. Both neighbours must be there, whatever
      // becomes of the text between them.
      expect(draw(`**before**\n\n${text}\n\n**after**`)).toMatch(/^<p><strong>before<.*<strong>after<\/strong><\/p>$/s)
    },
  )

  it('keep very long code in one piece', () => {
    const text = `\`\`\`\n${'const value = compute()\n'.repeat(3_000)}\`\`\`\n\nafter`
    const blocks = new SourceBlocks(parse)
    // One read may take in only a part, so the same text is read until nothing is left.
    do blocks.read(text)
    while (!blocks.complete)
    // 3,000 lines of code and two fences make 3,002, all in one block.
    expect(blocks.read(text).map(({ code, text }) => code?.lines ?? text)).toEqual([3_002, 'after'])
  })

  it('of a long text come bit by bit', () => {
    const text = `${chinese}\n\n`.repeat(150)
    const blocks = new SourceBlocks(parse)
    // How many blocks a single read gives; the full text must have more than three times as many,
    // or the work was not parted.
    const first = blocks.read(text).length
    expect(blocks.complete).toBe(false)
    while (!blocks.complete) blocks.read(text)
    expect(blocks.read(text).length).toBeGreaterThan(first * 3)
    // The sample ends in a block of one line, so the last block starts on the last line. An error
    // in counting would have grown over the 150 copies.
    expect(blocks.read(text).at(-1)?.line).toBe(text.trimEnd().split('\n').length)
  })
})

describe('elements', () => {
  // Each row is a text, its exact markup and, where needed, props; without them the dialect is
  // "answer" and the mode "minimal". Several rows are pairs of near cases: `<b>c</b>` is an
  // element, while a `<b>` that nothing closes stays words, and `30~40%` keeps its sign, while
  // `~~旧~~` is struck out.
  it.each<[string, string, Partial<MarkdownProps>?]>([
    ['**重点：**说明 costs $5 or $6', '<p><strong>重点：</strong>说明 costs $5 or $6</p>'],
    [
      '- [x] done',
      '<ul class="contains-task-list"><li class="task-list-item"><input type="checkbox" aria-label="已完成" readOnly="" disabled="" checked=""/> done</li></ul>',
    ],
    [
      'a <thinking-block>hi</thinking-block> <b>c</b>',
      '<p>a <span class="unknown-tag">&lt;thinking-block&gt;hi&lt;/thinking-block&gt;</span> <b>c</b></p>',
    ],
    ['温度 10~20 度，湿度 30~40% ~~旧~~', '<p>温度 10~20 度，湿度 30~40% <del>旧</del></p>'],
    [
      'List<String>, Array<Link>, <your-token> b<br>',
      '<p>List&lt;String&gt;, Array&lt;Link&gt;, &lt;your-token&gt; b<br/></p>',
    ],
    ['把 <b> 换成 <strong>，if a<b and c>d', '<p>把 &lt;b&gt; 换成 &lt;strong&gt;，if a&lt;b and c&gt;d</p>'],
    ['在 <title> 和 </title> 之间 <!-- 注 -->', '<p>在 &lt;title&gt; 和 &lt;/title&gt; 之间 &lt;!-- 注 --&gt;</p>'],
    ['<answer>H<sub>2</sub>O</answer>', '<p>H<sub>2</sub>O</p>'],
    ['<p style="font-size:300%;height:1e9px;margin:2px">a</p>', '<p style="font-size:3rem;margin:2px">a</p>'],
    [
      String.raw`<b class="fixed" style="color:rgb(1,2,3);background:u\72l(//a);position:fixed">a</b>`,
      '<p><b class="" style="color:rgb(1,2,3)">a</b></p>',
    ],
    [`~~~\n${'>'.repeat(60)}\n~~~`, `<pre><code>${'&gt;'.repeat(60)}</code></pre>`, { mode: 'terminal' }],
    ['<markdown>x</markdown>', '<p>x</p>', { mode: 'full' }],
    ['```ts\na\n```', '<pre><code>a</code></pre>', { mode: 'terminal' }],
    ['a :tada: $x\nb', '<p>a 🎉 $x<br/>\nb</p>', { dialect: 'writing' }],
    ['---\ntitle: a\n---\n\nb', '<p>b</p>', { dialect: 'writing' }],
    ['Here:\n-', '<p>Here:</p>', { growing: true }],
    [
      'see src/a.ts',
      '<p>see <a href="src/a.ts" title="src/a.ts" class="file-link"><span class="file-glyph">…</span>src/a.ts</a></p>',
    ],
    ['[🎉 a](a.md)', '<p><a href="a.md" title="a.md" class="file-link">🎉 a</a></p>'],
    ['me@a.com', '<p><a href="mailto:me@a.com" title="mailto:me@a.com">me@a.com</a></p>'],
  ])('%j', (text, html, props) => {
    // Icons become "…", so a row does not depend on their paths.
    expect(draw(text, props).replace(/<svg.*?<\/svg>/g, '…')).toBe(html)
  })

  it('sets a formula on a line of its own apart, where it can scroll', () => {
    const isApart = (text: string) => draw(text).includes('katex-display')
    // Only a formula alone in its paragraph or list item is set apart; words or a second formula
    // beside it keep it in the line.
    expect(['$$x$$', '- a\n\n  $$x$$', 'a $$x$$', '$$x$$ $$y$$'].map(isApart)).toEqual([true, true, false, false])
  })

  // Each row is a text, the sources of its formulas and whether one is set apart. The `- y` within
  // brackets must not become a list, and the full stop after `\]` moves into the formula. Brackets
  // around plain words, in a link or in code give no formula.
  it.each([
    [String.raw`由 \(a*b*c\) 得`, ['a*b*c'], false],
    [
      String.raw`公式：
\[ \begin{pmatrix} 1 \\ 2 \end{pmatrix} = x \]
其中`,
      [String.raw`\begin{pmatrix} 1 \\ 2 \end{pmatrix} = x`],
      true,
    ],
    [
      String.raw`1. 令

   \[
   x = 1
   - y
   \]`,
      ['x = 1\n- y'],
      true,
    ],
    [String.raw`> \[ x^2 \].`, ['x^2.'], true],
    [String.raw`\(see below\), \[注意\], \[x\](a), ${'`'}\(a\)${'`'} and $5 to $6`, [], false],
    ['```\n\\[ x = 1 \\]\n```', [], false],
  ])('typesets the formulas of %j', (text, sources, isApart) => {
    const html = draw(text)
    // KaTeX writes the source of a formula into an `annotation` element, which shows what it was
    // really given.
    const found = Array.from(html.matchAll(/<annotation[^>]*>([^<]*)/g), ([, source = '']) => source.trim())
    expect([found, html.includes('katex-display')]).toEqual([sources, isApart])
  })

  it('shows as code what no formula is', () => {
    const isCode = (code: string) => !draw(`\`\`\`latex\n${code}\n\`\`\``).includes('katex')
    // A whole document, a brace left open and a text with `$` in it stay code.
    expect(
      [String.raw`\documentclass{article}\begin{document}a\end{document}`, String.raw`\frac{a`, 'a = $b$'].map(isCode),
    ).toEqual([true, true, true])
    // Brackets around the formula and a blank line inside do not stop it from being typeset.
    expect([String.raw`\frac{a}{b}`, String.raw`\[ a \]`, 'a\n\nb'].map(isCode)).toEqual([false, false, false])
  })

  it('gives each fence its kind and a place in the whole text', () => {
    // Expects the three attributes side by side in this order; in another order nothing would be
    // found.
    const marks = (text: string, props?: Partial<MarkdownProps>) =>
      Array.from(
        draw(text, props).matchAll(
          /data-dr-block-type="([^"]+)" data-dr-block-path="([^"]+)" data-dr-block-id="([^"]+)"/g,
        ),
        ([, type, path, id]) => ({ type, path, id }),
      )
    const fences = ['diff', 'json', 'JSON', 'datatable', 'html-preview', 'math', 'mermaid', ''].map(
      name => `\`\`\`${name}\n1\n\`\`\``,
    )
    expect(marks(fences.join('\n\n')).map(({ type, path }) => `${type} ${path}`)).toEqual([
      'code line:1-3',
      'code line:5-7',
      'code line:9-11',
      'datatable line:13-15',
      'html-preview line:17-19',
      'latex line:21-23',
      'mermaid line:25-27',
      'code line:29-31',
    ])
    const [nested] = marks('text\n\n> ```ts\n> a\n> ```')
    // The id is made from kind, place and code, without the quote signs, so the same block gets
    // the same id at each drawing.
    expect(nested).toEqual({ type: 'code', path: 'line:3-5', id: `blk-${stableHash('code|line:3-5|a')}` })
    // Fixed values: a change to the hash would change the id of every block.
    expect([stableHash('abc'), stableHash('')]).toEqual(['7aigaz', 'ztntfp'])
  })

  it('puts headings into sections that fold', () => {
    const text = '## A\n\na\n\n### B\n\nb\n\n##### C\n\n## D'
    // Sections fold only with this context around them. The toggle does nothing, as nobody clicks
    // on static markup.
    const folded = renderToStaticMarkup(
      <CollapsibleMarkdownContext value={{ collapsedSections: new Set(['section-2']), toggleSection: () => {} }}>
        <Markdown collapsible>{text}</Markdown>
      </CollapsibleMarkdownContext>,
    )
    // An inner section has a lower number than the one around it: B is 2 and A is 3, although A
    // comes first in the markup.
    expect(
      Array.from(
        folded.matchAll(/data-section-id="([^"]+)" data-heading-level="(\d)"/g),
        ([, id, level]) => `${id} h${level}`,
      ),
    ).toEqual(['section-3 h2', 'section-2 h3', 'section-4 h2'])
    expect(folded).toContain('<p>a</p>')
    // What is folded is missing from the markup, not just hidden.
    expect(folded).not.toContain('<p>b</p>')
  })
})

it('parts a long line of code, and loses no character of it', () => {
  // Each 😀 takes two units, so the long line has 999 + 1,800 = 2,799. After an odd number of
  // dashes, a cut at 1,000 would fall inside the first 😀.
  const code = `a\n${'-'.repeat(999)}${'😀'.repeat(900)}\n\n  b`
  const html = renderToStaticMarkup(<Markdown>{`\`\`\`\n${code}\n\`\`\``}</Markdown>)
  const parts = (/<code.*<\/code>/s.exec(html)?.[0] ?? '').split(/<[^>]+>/)
  expect(parts.join('') === code).toBe(true)
  // The line as a whole would be 2,799 long, so staying under 1,900 proves that it was parted.
  expect(Math.max(...parts.map(part => part.length))).toBeLessThan(1_900)
})

it('takes everything out of a hostile answer that would act by itself', () => {
  const html = draw(hostile)
  // The first and the last paragraph must both be there, so nothing between them has swallowed the
  // rest.
  expect(html).toContain('第一段正常文字')
  expect(html).toContain('最后一段正常文字')
  expect(html).toContain('<linearGradient id="g">')
  // With the `g` flag `match` gives null when nothing is found. The `\b` keeps `link` or `base`
  // from matching the start of a longer name.
  expect(html.match(/<(script|style|iframe|object|embed|form|meta|title|base|link|menuitem|animate)\b/gi)).toBeNull()
  expect(html.match(/\s(on\w+|autofocus|autoplay|srcset|poster|ping|popover\w*|command\w*|background)=/gi)).toBeNull()
  // `url(#…)` is allowed, since it points to something within the page, such as the gradient
  // above.
  expect(html.match(/javascript:|url\((?!#)|image-set|position:|region/gi)).toBeNull()
  expect(html).toContain('<span>假批注</span> <b>假图层</b>')
  // Collects the elements that still carry an outside address. Only links may, as they wait for a
  // click, and the set must not be empty either.
  const loading = Array.from(html.matchAll(/<(\w+)[^>]*\s(?:src|href|data|xlink:href)="https?:/g), ([, name]) => name)
  expect(new Set(loading)).toEqual(new Set(['a']))
})
