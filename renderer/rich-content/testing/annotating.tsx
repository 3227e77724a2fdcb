/*
 * Measures how long the page freezes when many annotations appear at once over a long Chinese
 * answer. The answer is drawn bare until its HTML stops changing, and only then are the
 * annotations placed, since their offsets refer to the finished text. Each round draws them,
 * watches the gaps between frames until all chips are there, and takes them away again. The result
 * has one time in milliseconds for each round.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import chinese from '../../app/workbench/answers/chinese.md'
import { AnnotatableMarkdownDocument } from '../annotations/annotatable-markdown-document'
import { createTextSelectionAnnotation } from '../annotations/new-annotations'
import { getCanonicalText } from '../annotations/text-offsets'

const LENGTH = 60_000
/** The most that a message stores. */
const ANNOTATIONS = 200
const ROUNDS = 5
const PATIENCE_MS = 10_000

/**
 * Repeated often enough to reach the length, then cut to it exactly.
 */
const answer = chinese.repeat(Math.ceil(LENGTH / chinese.length)).slice(0, LENGTH)
const pause = (ms: number) => new Promise(done => setTimeout(done, ms))

function spreadOver(text: string): MessageAnnotation[] {
  return Array.from({ length: ANNOTATIONS }, (_, place) => {
    // Starts are evenly spaced. In a text of 60,000 characters they lie 300 apart, so marks of 80
    // do not overlap.
    const start = Math.floor((text.length * place) / ANNOTATIONS)
    const end = start + 80
    // Without the maximum a negative start would make slice count from the end of the text.
    const context = { prefix: text.slice(Math.max(0, start - 24), start), suffix: text.slice(end, end + 24) }
    const selection = { start, end, selectedText: text.slice(start, end), ...context, anchorX: 0, anchorY: 0 }
    return createTextSelectionAnnotation('answer', selection, `Note ${place}`)
  })
}

/** The longest that the page stands still while all marks appear over a long answer. */
export async function drawAnnotations(place: HTMLElement): Promise<number[]> {
  const root = createRoot(place)
  const draw = (annotations: MessageAnnotation[]) =>
    flushSync(() =>
      root.render(<AnnotatableMarkdownDocument content={answer} messageId="answer" annotations={annotations} />),
    )
  draw([])
  // The last blocks, the formulas and the colours of the code come later.
  for (let last = ''; last !== place.innerHTML; await pause(1_000)) last = place.innerHTML
  const annotations = spreadOver(getCanonicalText(place))
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const countChips = () => place.querySelectorAll('[data-dr-annotation-index]').length
    // Taken before drawing, so the synchronous render counts towards the first gap.
    const start = performance.now()
    let before = start
    let standstill = 0
    draw(annotations)
    do {
      if (before - start > PATIENCE_MS) throw new Error(`Only ${countChips()} annotations were drawn`)
      await new Promise(requestAnimationFrame)
      // Forces the layout now, so that its cost falls into the gap being measured.
      place.getBoundingClientRect()
      const now = performance.now()
      standstill = Math.max(standstill, now - before)
      before = now
    } while (countChips() !== ANNOTATIONS)
    times.push(standstill)
    // The next round must start without chips, or its count would be reached at once.
    draw([])
    await pause(100)
  }
  root.unmount()
  return times
}
