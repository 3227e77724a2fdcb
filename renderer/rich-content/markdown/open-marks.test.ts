import { expect, it } from 'vitest'
import { closeOpenMarks } from './open-marks'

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
  ['- so:\n  ```py\n  a ** b', '- so:\n  ```py\n  a ** b'],
])('%j shows as %j', (written, shown) => {
  expect(closeOpenMarks(written)).toBe(shown)
})
