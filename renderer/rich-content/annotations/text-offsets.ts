// Places in a drawn message are counted in its canonical text: all text below the content root, in document order,
// without that of the marks themselves.

export interface TextRange {
  start: number
  /** Exclusive. */
  end: number
}

export interface TextSegment extends TextRange {
  node: Text
}

const MARKS = '[data-dr-annotation-overlay], [data-dr-annotation-index]'

function textNodesIn(root: Element): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  while (walker.nextNode()) nodes.push(walker.currentNode as Text)
  return nodes
}

export function collectTextSegments(root: Element): TextSegment[] {
  const ofMarks = new Set([...root.querySelectorAll(MARKS)].flatMap(textNodesIn))
  const segments: TextSegment[] = []
  let end = 0
  for (const node of textNodesIn(root)) {
    if (ofMarks.has(node)) continue
    const start = end
    end += node.length
    segments.push({ node, start, end })
  }
  return segments
}

export const joinSegments = (segments: readonly TextSegment[]) => segments.map(({ node }) => node.data).join('')

export const getCanonicalText = (root: Element) => joinSegments(collectTextSegments(root))

/** The index of the first segment for which `holds` is true. It must be true for all later ones too. */
export function firstSegment(segments: readonly TextSegment[], holds: (segment: TextSegment) => boolean): number {
  let [low, high] = [0, segments.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    const segment = segments[middle]
    if (segment && holds(segment)) high = middle
    else low = middle + 1
  }
  return low
}

/** The offset of a place in the document, which may also lie between elements or in a chip. */
export function resolveNodeOffset(root: Element, node: Node, offset: number): number | null {
  if (!root.contains(node)) return null
  const segments = collectTextSegments(root)
  const own = segments.find(segment => segment.node === node)
  if (own) return own.start + offset
  const place = new Range()
  place.setStart(node, offset)
  const next = firstSegment(segments, segment => place.comparePoint(segment.node, 0) > 0)
  return segments[next - 1]?.end ?? 0
}

/** An offset on the border of two text nodes lies at the end of the earlier one. */
export function resolveRangeFromOffsets(root: Element, start: number, end: number): Range | null {
  const segments = collectTextSegments(root)
  const [first, last] = [start, end].map(offset => segments[firstSegment(segments, segment => segment.end >= offset)])
  if (start < 0 || end <= start || !first || !last) return null
  const range = new Range()
  range.setStart(first.node, start - first.start)
  range.setEnd(last.node, end - last.start)
  return range
}
