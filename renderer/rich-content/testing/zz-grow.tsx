/*
 * Lets a sample text grow on the page step by step and reports the longest gap between frames,
 * with a log of slow frames and of changes in the kinds of blocks shown. It is started through
 * grow on window.
 */
import '../../ui/theme.css'
import { createRoot } from 'react-dom/client'
import blocks from '../../app/workbench/answers/blocks.md'
import { setupI18n } from '../../shell/i18n'
import { Markdown } from '../markdown/markdown'
setupI18n([], { lng: 'zh-Hans' })
const root = createRoot(document.getElementById('root')!)
const wait = (ms: number) => new Promise(d => setTimeout(d, ms))
Object.assign(window, { grow: async (step: number, ms: number) => {
  const log: string[] = []; let worst = 0, before = performance.now(), on = true
  // Runs once per frame until on is false, and logs gaps above 50 ms.
  const tick = () => { const now = performance.now(); if (now - before > 50) log.push(`frame ${Math.round(now - before)}`); worst = Math.max(worst, now - before); before = now; if (on) requestAnimationFrame(tick) }
  // The clock is reset after the wait, so the start of the page is not counted as a slow frame.
  root.render(<Markdown growing>{''}</Markdown>); await wait(2500); before = performance.now(); requestAnimationFrame(tick)
  let kinds = ''
  // Going one step past the length ensures that the whole text is drawn: 250 characters in steps
  // of 100 give 100, 200 and 300, and only the last pass has growing off.
  for (let end = step; end < blocks.length + step; end += step) {
    root.render(<Markdown growing={end < blocks.length}>{blocks.slice(0, end)}</Markdown>)
    await wait(ms)
    // One letter for each block, by the first kind that is found in it; c stands for a block with
    // none of them.
    const now = [...document.querySelectorAll('.markdown-block')].map(b => b.querySelector('svg.mermaid') ? 'D' : b.querySelector('diffs-container') ? 'd' : b.querySelector('.json-tree') ? 'J' : b.querySelector('.katex') ? 'F' : 'c').join('')
    const tops = [...document.querySelectorAll('.markdown-content > *')].slice(0, -1).map(e => Math.round(e.getBoundingClientRect().top)).join()
    if (now !== kinds) { log.push(`${end}: ${now}`); kinds = now }
  }
  await wait(500); on = false
  return { worst, log }
} })
