/*
 * Checks closeOpenMarks on pairs of a text that broke off midway and what is shown of it until the
 * rest arrives.
 */
import { expect, it } from 'vitest'
import { closeOpenMarks } from './open-marks'

// Rows with two equal sides guard against closing too much: "2 * 3 * 4" has no double asterisk,
// and bold opened on an earlier line is left alone.
it.each([
  ['- **运行', '- **运行**'],
  ['- **运行一条命令*', '- **运行一条命令**'],
  ['说：**', '说：'],
  ['**重点**：看', '**重点**：看'],
  ['请在 `settings', '请在 `settings`'],
  ['请在 `', '请在 '],
  ['`a ** b` 和 **c', '`a ** b` 和 **c**'],
  ['`**` 是标记', '`**` 是标记'],
  ['见 [文档](https://a.example/d', '见 文档'],
  ['见 [文档](https://a.example/d)。', '见 [文档](https://a.example/d)。'],
  ['**一\n二', '**一\n二'],
  ['2 * 3 * 4', '2 * 3 * 4'],
  ['见 [报告](/我的 文件/报告 (1', '见 报告'],
  ['看 ![图](https://a.example/x', '看 '],
  [`看 ![图](data:image/png;base64,${'A'.repeat(9_000)}`, '看 '],
  ['看 <img src="data:image/png;base64,AAA', '看 '],
  ['H<sub>2</su', 'H<sub>2'],
  ['if a <b and c', 'if a <b and c'],
  ['由 \\(a*b', '由 '],
  ['由 $$a$$ 和 $$b$', '由 $$a$$ 和 '],
  ['`![` 是标记', '`![` 是标记'],
  ['- so:\n  ```py\n  a ** b', '- so:\n  ```py\n  a ** b'],
])('%j shows as %j', (written, shown) => {
  expect(closeOpenMarks(written)).toBe(shown)
})
