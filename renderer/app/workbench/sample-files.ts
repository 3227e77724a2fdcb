/*
 * Serves made-up files from memory through the platform's read actions, so that rich content can
 * be drawn without a disk. Texts are kept as functions and run at each read, pictures as ready
 * data URLs, and PDFs are made on request. Text and picture reads go through `find`, which turns
 * an unknown path into an error; since the actions are async, the caller sees a rejected promise.
 */
import type { PlatformActions } from '../../rich-content/platform'
import { chinesePdf } from '../../rich-content/testing/chinese-pdf'
import { appToast } from '../../shell/feedback/toast'

const REGIONS = ['华东', '华北', '华南', '西南', 'R&D <测试>']

/**
 * Every value follows from the row's index, so each read gives the same 5,000 rows. Index 7 gives
 * id 8, region 华南 (7 % 5 = 2), amount 55433, change 17 / 1000 - 0.1 = -0.083, day 2025-01-08 and a
 * null note, as for each multiple of 7. Days start again at 1 January from index 365.
 */
const orders = () =>
  JSON.stringify({
    title: '全年订单',
    columns: [
      { key: 'id', label: '编号', type: 'number' },
      { key: 'region', label: '大区', type: 'badge' },
      { key: 'amount', label: '金额', type: 'currency' },
      { key: 'change', label: '变化', type: 'percent' },
      { key: 'day', label: '日期', type: 'date' },
      { key: 'note', label: '备注' },
    ],
    rows: Array.from({ length: 5_000 }, (_, index) => ({
      id: index + 1,
      region: REGIONS[index % REGIONS.length],
      amount: (index * 7_919) % 100_000,
      change: ((index * 31) % 200) / 1_000 - 0.1,
      day: new Date(Date.UTC(2025, 0, 1 + (index % 365))).toISOString().slice(0, 10),
      note: index % 7 ? `第 ${index + 1} 单` : null,
    })),
  })

/**
 * The 24 rows run from 120 to 465. The script replaces the whole body with one sentence, so a
 * preview that runs scripts shows that sentence in place of the statement.
 */
const MAIL = `<!doctype html><html><head><style>body{font:15px/1.6 sans-serif;margin:32px;color:#222}h1{font-size:22px}table{border-collapse:collapse;width:100%}td,th{border:1px solid #ddd;padding:8px;text-align:left}</style></head><body><h1>九月对账单</h1><p>您好，附上本月的对账明细，<a href="https://example.com/bill">在线查看</a>。</p><img src="https://example.com/logo.png" alt="标志" width="120" height="32"><table><tr><th>项目</th><th>金额</th></tr>${Array.from({ length: 24 }, (_, line) => `<tr><td>服务费 ${line + 1}</td><td>${120 + line * 15}</td></tr>`).join('')}</table><form action="https://example.com/pay"><button>付款</button></form><script>document.body.textContent='脚本运行了'</script></body></html>`
const REPORT = '<header><h2>门店巡检</h2></header><p>共 12 家门店，没有异常。</p>'

/**
 * The SVG has to be encoded: a bare `#` in `#333` would begin the URL's fragment and cut the
 * picture off, and `%` would be read as an escape. For 2400 × 1500 the circle sits at 1200, 750
 * with radius 375.
 */
const picture = (hue: number, width: number, height: number) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="hsl(${hue} 45% 88%)"/><circle cx="${width / 2}" cy="${height / 2}" r="${height / 4}" fill="hsl(${hue} 50% 55%)"/><text x="24" y="48" font-size="28" font-family="sans-serif" fill="#333">${width} × ${height}</text></svg>`)}`

const TEXTS: Record<string, () => string> = {
  '/work/orders.json': orders,
  '/work/number.json': () => '42',
  '/work/mail.html': () => MAIL,
  '/work/report.html': () => REPORT,
  '/work/empty.html': () => '',
}
const PICTURES: Record<string, string> = {
  '/work/chart.png': picture(220, 2400, 1500),
  '/work/before.png': picture(30, 900, 600),
  '/work/after.png': picture(140, 600, 800),
  '/work/detail.png': picture(280, 700, 700),
  '/work/notes.png': 'data:image/png;base64,bm90IGEgcGljdHVyZQ==',
}

function find<Content>(files: Record<string, Content>, path: string): Content {
  const file = files[path]
  // Compared with undefined, so that a listed but falsy entry would still count as found.
  if (file === undefined) throw new Error(`没有这个文件：${path}`)
  return file
}

/** Files for the views that read them, of which the workbench has none. */
export const sampleFiles: PlatformActions = {
  onOpenUrl: url => appToast.info(`网址 ${url}`),
  onReadFile: async path => find(TEXTS, path)(),
  onReadFileDataUrl: async path => find(PICTURES, path),
  onReadFileBinary: async path => {
    // The PDF paths are answered before `find`, since `TEXTS` does not hold them and would throw.
    // Other texts go out as UTF-8 bytes.
    if (path === '/work/report.pdf') return chinesePdf(500)
    if (path === '/work/contract.pdf') return chinesePdf(3, '服务合同')
    return new TextEncoder().encode(find(TEXTS, path)())
  },
}
