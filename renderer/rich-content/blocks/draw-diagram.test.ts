/*
 * Checks the drawing of diagrams, first without the renderer and then with it. The renderer is
 * kept at module level once loaded, so the test that expects it to be absent has to run before the
 * group that loads it.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { DiagramDrawing, loadDiagramParts } from './draw-diagram'

const ORDERS = 'flowchart LR\n  A[Order] --> B{In stock?}\n  B -->|Yes| C[Ship]\n  B -->|No| D[Reorder]'

it('says that the renderer has to come first', () => {
  const drawing = new DiagramDrawing()
  // The array is filled from left to right, so read has set lacksParts before it is looked at.
  expect([drawing.read(ORDERS, false), drawing.lacksParts]).toEqual([undefined, true])
})

describe('with the renderer', () => {
  beforeAll(async () => {
    vi.stubGlobal('document', { body: {} })
    vi.stubGlobal('getComputedStyle', () => ({ fontFamily: 'Arial' }))
    await loadDiagramParts(ORDERS)
  })

  it('keeps the last picture while a diagram is written', () => {
    // A drawing takes no time, so each may be followed by the next.
    vi.spyOn(performance, 'now').mockReturnValue(0)
    const drawing = new DiagramDrawing()
    const shown: boolean[] = []
    for (let end = 1; end <= ORDERS.length; end++)
      shown.push(drawing.read(ORDERS.slice(0, end), true)?.svg.includes('Order') ?? false)
    // Entry i holds the result for i + 1 characters. The first node counts once the line break
    // after it is included, so the last miss is one entry before that break's index.
    expect(shown.lastIndexOf(false)).toBe(ORDERS.indexOf('\n', 13) - 1)
    expect(drawing.read(ORDERS, false)?.svg).toContain('Reorder')
    expect(drawing.read(ORDERS, false)?.words.split('，').sort()).toEqual(
      ['Order', 'In stock?', 'Ship', 'Reorder', 'Yes', 'No'].sort(),
    )
    vi.restoreAllMocks()
  })

  it.each(['', 'hello', 'flowchart LR', `${ORDERS}\n  D --> E{half`])('draws nothing for %j', text => {
    expect(new DiagramDrawing().read(text, false)).toBeUndefined()
  })

  // The rest of the diagram must survive the removal of the picture, hence the check for B.
  it('loads no picture from outside', async () => {
    const text = 'flowchart LR\n  A@{ img: "https://evil.test/x.png", label: "<img src=x>", w: 60, h: 60 } --> B'
    await loadDiagramParts(text)
    const svg = new DiagramDrawing().read(text, false)?.svg
    expect(svg).toContain('B</text>')
    expect(svg).not.toMatch(/<ima?ge?\b/)
  })
})
