/*
 * Supplies sample files of many kinds and answers reads of them from memory. `FILES` feeds both
 * sides: the views are built from it, and a read finds its content there by title, which is also
 * the id. Entries without content are refused, which shows a view whose file can't be read.
 * Importing the module has an effect, since it puts the sample API on `window` unless one is
 * already there.
 */
import type { WorkspaceContentApi, WorkspaceContentRead } from '../../../common/ipc/window'
import type { ArtifactKind, ArtifactView } from '../../conversation/artifacts/artifact-view'
import { LONG_NAME } from './specimen'

/**
 * SVG counts y downwards, so each bar starts at 360 less its height. The third, 120 high, begins
 * at x 240 and y 240.
 */
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 420"><rect width="640" height="420" fill="#eef2fb"/><path d="M40 360h560" stroke="#8b98b8"/>${[90, 150, 120, 210, 260, 300].map((height, bar) => `<rect x="${60 + bar * 90}" y="${360 - height}" width="54" height="${height}" rx="6" fill="#3f63c7"/>`).join('')}</svg>`

/**
 * The script replaces the text of the body, so it is plain to see whether a view runs it.
 */
const PAGE = `<!doctype html><html><head><style>body{font:16px sans-serif;margin:40px auto;max-width:640px}</style></head><body><h1>门店巡检结果</h1><p>共 12 家门店，<a href="https://example.com/stores">查看名单</a>。</p><img alt="地图" src="https://example.com/map.png"><script>document.body.textContent = '脚本运行了'</script></body></html>`

/**
 * Links to another sample, to the web and to an anchor in the text itself. The twelve weeks make
 * it long: the first has 20 visits and 12 contracts, the last 31 and 23.
 */
const REPORT = `# 第三季度回顾

<a id="结论"></a>**结论：**续签率上升，见[名单](客户名单.xlsx)、[网站](https://example.com)与[结论](#结论)。

| 大区 | 续签 | 变化 |
| --- | ---: | ---: |
| 华东 | 128 | +12% |
| 华北 | 96 | −3% |

${Array.from({ length: 12 }, (_, week) => `## 第 ${week + 1} 周\n\n回访了 ${20 + week} 家客户，其中 ${12 + week} 家已经签约。\n`).join('\n')}`

/** One page with one line. */
function pdf(text: string): string {
  // `text` goes in unescaped, so it must hold no parentheses or backslashes. It must also be
  // ASCII, because the length below counts characters where PDF wants bytes.
  const drawing = `BT /F1 28 Tf 72 720 Td (${text}) Tj ET`
  // The position gives the number: the first entry becomes object 1, and references such as `2 0
  // R` count on it. Moving an entry breaks them.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
    `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ]
  return `%PDF-1.4\n${objects.map((object, index) => `${index + 1} 0 obj${object}endobj\n`).join('')}trailer<</Root 1 0 R>>`
}

/**
 * Titles must differ, because a read takes the first entry whose title fits.
 */
const FILES: [kind: ArtifactKind, title: string, content?: string][] = [
  ['markdown', '第三季度回顾.md', REPORT],
  ['spreadsheet', '客户名单.xlsx'],
  ['image', '续签趋势.svg', PICTURE],
  ['image', '缺少的图片.png'],
  ['html', '门店巡检结果.html', PAGE],
  ['pdf', 'contract.pdf', pdf('Contract 2026')],
  ['json', '订单.json', '{"orders":[{"id":17,"total":99.5}],"open":true}'],
  ['json', '残缺.json', '{"orders":['],
  ['python', 'sum.py', 'orders = [1, 2, 3]\nprint(sum(orders))\n'],
  ['text', '会议记录.txt', '# 参会\n\n张三、李四\n'],
  ['video', '开场.mp4'],
  ['file', `${LONG_NAME}.zip`],
]

const view = (kind: ArtifactKind, title: string): ArtifactView => ({
  id: title,
  artifactId: title,
  kind,
  title,
  subtitle: kind === 'file' ? undefined : '最终产物 · 12 KB',
  source: 'workspace-artifact',
  metadata: { sessionId: 's1', contentReference: { kind: 'delivery', artifactId: title }, status: 'available' },
})

/**
 * The last one is not in `FILES`, and its metadata replaces the whole of what `view` made, so it
 * carries no content reference.
 */
export const SAMPLE_ARTIFACTS: ArtifactView[] = [
  ...FILES.map(([kind, title]) => view(kind, title)),
  { ...view('image', '正在生成.png'), metadata: { status: 'pending' } },
]

/**
 * The first match wins, in capitals too: `photos/Map.PNG` becomes an image titled `Map.PNG`, while
 * an ending not listed here gives 'file'.
 */
const KINDS: [RegExp, ArtifactKind][] = [
  [/\.md$/i, 'markdown'],
  [/\.html?$/i, 'html'],
  [/\.json$/i, 'json'],
  [/\.(png|jpe?g|gif|svg|webp)$/i, 'image'],
  [/\.pdf$/i, 'pdf'],
  [/\.(txt|log)$/i, 'text'],
]

/** A file of this computer, which the program reads. */
export const localArtifact = (path: string): ArtifactView => ({
  id: path,
  kind: KINDS.find(([ending]) => ending.test(path))?.[1] ?? 'file',
  title: path.split(/[/\\]/).at(-1) ?? '',
  path,
  source: 'session-file',
})

/**
 * Packs the same text in the form that each mode promises. The data URL always names SVG, which
 * fits the one image that has content.
 */
const read: Record<WorkspaceContentRead['mode'], (text: string) => WorkspaceContentRead> = {
  text: text => ({ mode: 'text', text }),
  'data-url': text => ({ mode: 'data-url', dataUrl: `data:image/svg+xml,${encodeURIComponent(text)}` }),
  binary: text => ({ mode: 'binary', bytes: new TextEncoder().encode(text) }),
}

/**
 * Being async, it rejects instead of throwing at the call, as a failed request would.
 */
const refuse = async () => {
  throw new Error('工作台没有这个文件')
}

const sampleContent: Pick<WorkspaceContentApi, 'readFile' | 'openFile' | 'revealFile'> = {
  readFile: async (_sessionId, reference, mode) => {
    const name = reference.kind === 'delivery' ? reference.artifactId : ''
    // Compared with `undefined` below, so that a file with empty content would still count as
    // present.
    const content = FILES.find(([, title]) => title === name)?.[2]
    return content === undefined ? refuse() : read[mode](content)
  },
  openFile: refuse,
  revealFile: refuse,
}

// The workbench has no workspace content, and everything that shows these files reads them there.
window.workspaceContentApi ??= sampleContent as WorkspaceContentApi
