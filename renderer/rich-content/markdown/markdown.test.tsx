import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import { setupI18n } from '../../shell/i18n'
import { Markdown, type MarkdownProps } from './markdown'
import { SourceBlocks } from './source-blocks'
import { stableHash } from './stable-hash'
import { parseMarkdown } from './syntax'

setupI18n([], { lng: 'en' })

const draw = (text: string, props: Partial<MarkdownProps> = {}) =>
  renderToStaticMarkup(<Markdown {...props}>{text}</Markdown>)

const SAMPLE = `# 标题 *one*

一段文字，**重点：**说明 https://a.com/b。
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
| 1 | 2 |

    indented
    code

> quote [docs]

Heading
---

[docs]: https://a.com/docs "Title"
[1]: https://a.com/1

\`\`\`json
{ "a": 1 }

`

it('keeps the same blocks however the text arrives', () => {
  const parse = (text: string) => parseMarkdown(text, 'answer')
  const whole = new SourceBlocks(parse).read(SAMPLE)
  for (const step of [1, 2, 7, 31]) {
    const growing = new SourceBlocks(parse)
    for (let end = step; end < SAMPLE.length; end += step) {
      const text = SAMPLE.slice(0, end)
      expect(growing.read(text)).toEqual(new SourceBlocks(parse).read(text))
    }
    expect(growing.read(SAMPLE)).toEqual(whole)
  }
  expect(whole.map(({ line, code }) => [line, code?.value])).toMatchInlineSnapshot(`
    [
      [
        1,
        undefined,
      ],
      [
        3,
        undefined,
      ],
      [
        4,
        undefined,
      ],
      [
        12,
        undefined,
      ],
      [
        17,
        "code

      more",
      ],
      [
        23,
        undefined,
      ],
      [
        27,
        "indented
    code",
      ],
      [
        30,
        undefined,
      ],
      [
        32,
        undefined,
      ],
      [
        38,
        "{ "a": 1 }
    ",
      ],
    ]
  `)
})

it('x', () => {
  console.log(draw(SAMPLE))
  expect(stableHash('abc')).toBe('7aigaz')
})
