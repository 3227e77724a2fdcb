/**
 * Builds answers that are small as text but costly to parse, lay out or draw, each straining one
 * kind of content. Most grow by plain repetition or nesting. The shapes grow by reference instead:
 * each group uses the one before it ten times, so the eighth stands for 10^8 rectangles.
 */
const level = (depth: number) => `<g id="g${depth + 1}">${`<use href="#g${depth}"/>`.repeat(10)}</g>`
const levels = Array.from({ length: 8 }, (_, depth) => level(depth)).join('')

/**
 * A string goes into the fence as it is, anything else as JSON.
 */
const fence = (language: string, code: string | object) =>
  `\`\`\`${language}\n${typeof code === 'string' ? code : JSON.stringify(code)}\n\`\`\``
/**
 * With the 60 rows below this makes 90,000 cells, and with the 1,000 empty rows of `dataCells` one
 * and a half million.
 */
const columns = Array.from({ length: 1_500 }, (_, place) => ({ key: `k${place}`, label: `${place}` }))
/**
 * Only the first column has a value, which keeps the text short while the grid stays large.
 */
const rows = Array.from({ length: 60 }, () => ({ k0: 1 }))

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
  spans: `<table>${'<tr><td rowspan=65534 colspan=1000>a</td></tr>'.repeat(190)}</table>`,
  textColumns: `<div style="column-width:1px;height:20px">${'a b '.repeat(12_000)}</div>`,
  heights: `<div style="height:99999999px">a</div><svg viewBox="0 0 1 100000"></svg><hr size="9999999">`,
  dataColumns: fence('datatable', { columns, rows }),
  sheetColumns: fence('spreadsheet', { columns, rows }),
  dataCells: fence('datatable', { columns, rows: Array.from({ length: 1_000 }, () => ({})) }),
  formula: fence('latex', 'x^{2}+'.repeat(9_000)),
  formulas: '$$\nx^{2}+x^{2}+x^{2}+x^{2}+x^{2}+x^{2}+x^{2}\n$$\n\n'.repeat(240),
  abbreviations: fence('latex', `\\def\\a{${'x'.repeat(700)}}${'\\a'.repeat(500)}`),
  tallDiagram: fence('mermaid', '%%{init: {"xyChart": {"height": 470000}}}%%\nxychart-beta\nbar [1, 2]'),
  largeDiagram: fence('mermaid', `flowchart TD\n${'a-->b\n'.repeat(900)}`),
  countingDiagram: fence('mermaid', 'packet-beta\n0-9999999: "a"'),
}
