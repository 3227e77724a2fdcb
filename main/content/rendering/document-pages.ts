/*
 * Turns a candidate into regions of HTML and photographs each of them in parts no taller than the
 * viewport. The regions share one hidden page and therefore go through it strictly one after
 * another: load, wait for pictures and fonts, measure, then capture. Steps in the page are raced
 * against a timer, and closing the page is what really stops one that hangs.
 */
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { z } from 'zod'
import { escapeHtml } from '../../../common/escape-html'
import { type OffscreenPage, openOffscreenPage } from '../../../platform/desktop-shell/offscreen-page'
import { sha256 } from '../../../platform/sha256'
import type { CandidateContent, RenderedScope } from '../ports'
import { splitMarkdown } from './markdown-sections'
import { page, stylesAndBody, VIEWPORT_HEIGHT, VIEWPORT_WIDTH } from './page-template'

/**
 * At 1600 pixels a part, this allows at most 30 parts for one region.
 */
const MAX_DOCUMENT_HEIGHT = 48_000
/**
 * Holds for each guarded step, not for the candidate as a whole.
 */
const RENDER_TIMEOUT_MS = 30_000

// A lazy picture far down would never load.
const READ_STABLE_METRICS = `(async () => {
  await Promise.allSettled([...document.images].map(image => Object.assign(image, { loading: 'eager' }).decode()))
  await document.fonts.ready
  const { scrollWidth, scrollHeight } = document.documentElement
  return { width: Math.ceil(scrollWidth), height: Math.ceil(scrollHeight) }
})()`
/**
 * The first callback runs before a frame is painted, so only the second one shows that a frame has
 * passed.
 */
const NEXT_PAINT = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))'

const metricsSchema = z.object({ width: z.int(), height: z.int() })
const sectionsSchema = z.array(z.object({ key: z.string(), body: z.string() }))

interface Region {
  kind: RenderedScope['scopeKind']
  key: string
  body: string
}

/** Draws anything but a PDF, in one hidden page for the whole candidate. */
export async function renderDocuments(candidate: CandidateContent, signal: AbortSignal): Promise<RenderedScope[]> {
  const hidden = await openOffscreenPage({ width: VIEWPORT_WIDTH, height: VIEWPORT_HEIGHT })
  // The step under way then fails, and a failure of the closing is heard below.
  signal.addEventListener('abort', () => hidden.close().catch(() => {}))
  try {
    // An abort that came while the page was opening fired before the listener was there, so it has
    // to be asked for once.
    signal.throwIfAborted()
    const scopes: RenderedScope[] = []
    for (const region of await regionsOf(hidden, candidate)) scopes.push(...(await renderRegion(hidden, region)))
    return scopes
  } finally {
    await hidden.close()
  }
}

async function regionsOf(hidden: OffscreenPage, { mediaType, bytes }: CandidateContent): Promise<Region[]> {
  if (mediaType.startsWith('image/')) {
    // Dropping other characters keeps the media type from ending the attribute: `image/png" x`
    // becomes `image/pngx`.
    const address = `data:${mediaType.replace(/[^A-Za-z0-9/+.-]/g, '')};base64,${Buffer.from(bytes).toString('base64')}`
    return [{ kind: 'image', key: 'image', body: `<img alt="rendered output" src="${address}">` }]
  }
  // The decoder does not throw on malformed UTF-8 but puts replacement characters there, so such a
  // text is still drawn.
  const source = new TextDecoder().decode(bytes)
  if (mediaType === 'text/markdown') return withTimeout(convertMarkdown(hidden, source), '加载渲染内容超时：document')
  if (mediaType === 'text/html') return [{ kind: 'html-document', key: 'document', body: stylesAndBody(source) }]
  return [{ kind: 'document', key: 'document', body: `<pre>${escapeHtml(source)}</pre>` }]
}

/** The converter runs in the hidden page: its time grows with the square of some texts, such as lone asterisks. */
async function convertMarkdown(hidden: OffscreenPage, source: string): Promise<Region[]> {
  // The resolved path ends in the package's entry file, and `..` steps from that to its neighbour.
  const converter = await readFile(join(createRequire(import.meta.url).resolve('marked'), '../marked.umd.js'), 'utf8')
  // The sections go in as a JSON literal, so quotes and line breaks in the source stay data within
  // the expression.
  const convert = `${JSON.stringify(splitMarkdown(source))}.map(({ key, text }) => ({ key, body: marked.parse(text) }))`
  await hidden.load(page(''))
  const sections = sectionsSchema.parse(await hidden.run(`${converter}\n;${convert}`))
  return sections.map(section => ({ kind: 'markdown-section', ...section }))
}

async function renderRegion(hidden: OffscreenPage, { kind, key, body }: Region): Promise<RenderedScope[]> {
  await withTimeout(hidden.load(page(body)), `加载渲染内容超时：${key}`)
  const metrics = await withTimeout(hidden.run(READ_STABLE_METRICS), `等待渲染内容稳定超时：${key}`)
  const { width, height } = metricsSchema.parse(metrics)
  // Checked before the first capture, so a region that is too tall yields no parts at all.
  if (height > MAX_DOCUMENT_HEIGHT) throw new Error(`渲染内容超过自动检查高度上限：${key}`)

  const painted = <T>(step: Promise<T>) => withTimeout(step, `等待渲染绘制超时：${key}`)
  // A height of 3300 gives three parts of 1600, 1600 and 100 rows. An empty document of height 0
  // still gives one part, one pixel high.
  const parts = Math.max(1, Math.ceil(height / VIEWPORT_HEIGHT))
  const scopes: RenderedScope[] = []
  await painted(hidden.run(NEXT_PAINT))
  for (let part = 0; part < parts; part++) {
    const y = part * VIEWPORT_HEIGHT
    const pixelHeight = Math.max(1, Math.min(VIEWPORT_HEIGHT, height - y))
    const payload = await painted(hidden.capture({ y, height: pixelHeight }))
    if (payload.length === 0) throw new Error(`Renderer produced an empty scope: ${key}`)
    // After the picture too: it fails when the document has left the page, whose blank would else be judged.
    await painted(hidden.run(NEXT_PAINT))
    scopes.push({
      scopeKind: kind,
      scopeKey: parts === 1 ? key : `${key}:part-${part + 1}`,
      pixelWidth: VIEWPORT_WIDTH,
      pixelHeight,
      renderSha256: sha256(payload),
      payload,
      findings: width > VIEWPORT_WIDTH ? ['渲染内容出现水平溢出'] : [],
    })
  }
  return scopes
}

/**
 * Losing the race does not stop the step. It goes on until `renderDocuments` closes the page, and
 * its late result is ignored because the promise is already settled.
 */
function withTimeout<T>(step: Promise<T>, message: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), RENDER_TIMEOUT_MS)
    step.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
