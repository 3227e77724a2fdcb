/*
 * Measures how long the page is blocked while Markdown is drawn, and offers the result through a
 * measure function on window. The language and the sample texts are prepared once when the module
 * loads. The runs must follow one another, because write and openFile each mount a root of their
 * own on the same element and unmount it at the end. Times are in milliseconds.
 */
import '../../ui/theme.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import chinese from '../../app/workbench/answers/chinese.md'
import { setupI18n } from '../../shell/i18n'
import { Markdown } from '../markdown/markdown'
import { MarkdownBlock } from '../markdown/markdown-block'
import { drawAnnotations } from './annotating'
import { HEAVY_ANSWERS } from './heavy-answers'

const LENGTH = 37_500
const CODE_LINES = 1_000
const UPDATES = 60

setupI18n([], { lng: 'zh-Hans' })
/**
 * Repeats the sample often enough and then cuts it to size: a sample of 10,000 characters is
 * repeated 4 times and cut from 40,000 to 37,500.
 */
const answer = chinese.repeat(Math.ceil(LENGTH / chinese.length)).slice(0, LENGTH)
/**
 * The fence is never closed, so the text remains one open code block from the first update to the
 * last.
 */
const code = `\`\`\`ts\n${Array.from({ length: CODE_LINES }, (_, line) => `const value${line} = compute(${line}, 'text') // note`).join('\n')}`

const byBlocks = (text: string) => <Markdown growing>{text}</Markdown>
/**
 * Gives the entire text to a single MarkdownBlock, for comparison with byBlocks.
 */
const asAWhole = (text: string) => (
  <div className="markdown-content">
    <MarkdownBlock text={text} line={1} definitions="" mode="minimal" dialect="answer" collapsible={false} growing />
  </div>
)

function findPlace() {
  const place = document.getElementById('root')
  if (!place) throw new Error('The page has no root element')
  return place
}

/** How long the page stood still at each update while a text arrived. */
async function write(text: string, draw: (text: string) => ReactNode, updates = UPDATES): Promise<number[]> {
  const place = findPlace()
  const root = createRoot(place)
  const times: number[] = []
  for (let update = 1; update <= updates; update++) {
    // With 37,500 characters and 60 updates the text grows by 625 each time, and the last update
    // always holds all of it.
    const written = text.slice(0, Math.ceil((text.length * update) / updates))
    const start = performance.now()
    // Without flushSync React could put the drawing off until after the clock is read.
    flushSync(() => root.render(draw(written)))
    // Asking for the size forces the layout to be computed, so that its cost is counted as well.
    place.getBoundingClientRect()
    times.push(performance.now() - start)
    // Lets a frame pass between updates; this wait is not part of the measured time.
    await new Promise(requestAnimationFrame)
  }
  root.unmount()
  return times
}

/** The longest time between two frames while a file of 1 MB appears, and when its first and last lines are there. */
async function openFile() {
  const place = findPlace()
  const file = `${`${chinese}\n\n`.repeat(Math.ceil(1_000_000 / chinese.length))}The last line.`
  const root = createRoot(place)
  const start = performance.now()
  let before = start
  let standstill = 0
  let beginning = 0
  root.render(<Markdown mode="full">{file}</Markdown>)
  // The closing sentence appended to the file marks the end, so the loop runs until the last block
  // on the page ends with it.
  while (!place.lastElementChild?.lastElementChild?.textContent?.endsWith('The last line.')) {
    const now = await new Promise<number>(done => requestAnimationFrame(() => done(performance.now())))
    standstill = Math.max(standstill, now - before)
    // Stays 0 while the page is empty and then keeps the first time at which there was text.
    beginning ||= place.textContent ? now - start : 0
    before = now
  }
  const end = performance.now() - start
  root.unmount()
  return { beginning, standstill, end }
}

/** Each at once, as in a conversation that is opened again, and as it arrives. */
async function writeHeavyAnswers(): Promise<number[]> {
  const times: number[] = []
  // One update draws an answer in one go and twenty let it grow, so each answer adds 21 times.
  for (const text of Object.values(HEAVY_ANSWERS))
    for (const updates of [1, 20]) times.push(...(await write(text, byBlocks, updates)))
  return times
}

Object.assign(window, {
  measure: async () => {
    // The times of this first run are dropped: it takes the one-time costs, such as loading and
    // warming up code, that would otherwise count against the blocks.
    await write(answer, byBlocks)
    return {
      blocks: await write(answer, byBlocks),
      whole: await write(answer, asAWhole),
      code: await write(code, byBlocks),
      heavy: await writeHeavyAnswers(),
      file: await openFile(),
      annotations: await drawAnnotations(findPlace()),
    }
  },
})
