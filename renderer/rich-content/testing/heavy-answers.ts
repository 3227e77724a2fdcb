const level = (depth: number) => `<g id="g${depth + 1}">${`<use href="#g${depth}"/>`.repeat(10)}</g>`
const levels = Array.from({ length: 8 }, (_, depth) => level(depth)).join('')

/** Short texts that keep a careless Markdown view busy for minutes, or overflow its stack. */
export const HEAVY_ANSWERS = {
  backticks: `see a.md \`x ${'`'.repeat(50)}`,
  shapes: `<svg><defs><rect id="g0" width="1" height="1"/>${levels}</defs><use href="#g8"/></svg>`,
  quotes: `${'>'.repeat(20_000)} a`,
  lists: `${'- '.repeat(10_000)}a`,
  emphasis: `${'*a **a '.repeat(2_000)}${' a** a*'.repeat(2_000)}`,
  brackets: `${'['.repeat(10_000)}a${'](b)'.repeat(5_000)}`,
  indented: Array.from({ length: 240 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n'),
  addresses: 'http://a.bc a@b.cn a.ts '.repeat(1_200),
  elements: '<div>'.repeat(5_000),
}
