/*
 * Puts a test instance of the content service under three loads: a page of unclosed tags, a file
 * of 200 MB and 2,000 deliveries. They run one after another on the same instance, which is
 * removed at the end even if one of them fails. Results are medians of five rounds, a ratio
 * against a plain durable copy, and the longest delay of the event loop.
 */
import { randomBytes } from 'node:crypto'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { declaredOutputForPath } from '../main/content/policy/declared-output'
import { type ContentOfTest, openContent } from '../main/content/testing'
import { copyFileDurably } from '../main/store/file-assets/durable-files'
import { type Measurement, median } from './measurement'

/**
 * Takes plain and asynchronous work alike, since `await` passes a plain value through. An error
 * goes on to the caller, and no time is returned.
 */
async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function medianOfFive(work: () => unknown): Promise<number> {
  const times = []
  for (let round = 0; round < 5; round++) times.push(await timed(work))
  return median(times)
}

/** What large files, hostile pages and many deliveries cost. */
export async function measureContent(): Promise<Measurement[]> {
  const content = await openContent()
  try {
    // The array is filled from left to right, so the preview and the large file are measured
    // before the many deliveries exist.
    return [await hostilePreview(content), ...(await largeFile(content)), ...(await manyDeliveries(content))]
  } finally {
    content.remove()
  }
}

/** From the request to the answer: checks, a hidden Chromium's start, the picture and the records. */
async function hostilePreview({ upload, service, actor }: ContentOfTest): Promise<Measurement> {
  const times = []
  for (let round = 0; round < 5; round++) {
    // A name of its own for each round, and uploaded before the clock starts. Six characters
    // 50,000 times make 300,000 bytes without a single `>`.
    const revision = await upload(`page-${round}.html`, '<meta '.repeat(50_000))
    const outputKey = declaredOutputForPath(`page-${round}.html`).outputKey
    times.push(
      await timed(async () => {
        const { result } = await service.requestInspection({ ...actor, ...revision, outputKey })
        // Otherwise a quick refusal would pass for a fast preview.
        if (!result.ok) throw new Error(`The preview has failed: ${JSON.stringify(result)}`)
      }),
    )
  }
  return { name: 'preview of 300 KB of unclosed tags', value: median(times), limit: 1000, unit: 'ms' }
}

async function largeFile({ write, at, present, files }: ContentOfTest): Promise<Measurement[]> {
  const sourcePath = write('data/film.mp4', randomBytes(200 * 1024 * 1024))
  // The yardstick, taken before the delay monitor is on, so that this copy's own stops are not
  // counted.
  const oneCopy = await timed(() => copyFileDurably(sourcePath, at('copy')))
  const delay = monitorEventLoopDelay({ resolution: 5 })
  delay.enable()
  await files.importSessionContent({ sessionId: 's1', kind: 'attachment', relativeFilePath: 'film.mp4', sourcePath })
  // Only presenting goes into the ratio, while the monitor covers the attachment before it too.
  // With a copy of 0.5 s, presenting in 2 s gives 4.
  const presenting = await timed(() => present(sourcePath))
  delay.disable()
  return [
    { name: 'presenting 200 MB, against one flushed copy', value: presenting / oneCopy, limit: 8, unit: 'times' },
    { name: 'longest stop while 200 MB are attached and presented', value: delay.max / 1e6, limit: 50, unit: 'ms' },
  ]
}

async function manyDeliveries({ write, present, service, start }: ContentOfTest): Promise<Measurement[]> {
  // 80 batches of 25 make the 2,000 files, and batch and index together keep each name unique.
  for (let batch = 0; batch < 80; batch++) {
    await present(...Array.from({ length: 25 }, (_, index) => write(`w1/报告 ${batch}-${index}.md`)))
  }
  const listing = await medianOfFive(() => service.listDeliveries({ workspaceId: 'w1' }))
  return [
    { name: 'list of 2,000 deliveries', value: listing, limit: 30, unit: 'ms' },
    {
      name: 'start of workspace content with 2,000 deliveries',
      value: await medianOfFive(start),
      limit: 100,
      unit: 'ms',
    },
  ]
}
