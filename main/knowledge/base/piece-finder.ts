import { isWordEnding, type QuestionPiece, unitsOfWords } from '../../../common/question-pieces'

const TABLE_SIZE = 1 << 14
const LONGEST_ENDING = 3

/** The pieces of a question that are looked for. A text that was pasted whole has thousands. */
export const MAX_PIECES = 64

/** By its number in the question. */
export interface FoundPiece {
  piece: number
  place: number
}

const slotOf = (first: number, second: number): number => (first * 733 + second) & (TABLE_SIZE - 1)

/** Finds all pieces of a question in one pass over a text. A question reads through fifty million characters. */
export class PieceFinder {
  /** Where a piece may begin. This pass reads every character, and nothing else but a few kilobytes. */
  private readonly isUsed = new Uint8Array(TABLE_SIZE)
  /** The pieces that begin with the same two units are a group. Each slot has its last one; 0 is for none. */
  private readonly groupAt = new Uint8Array(TABLE_SIZE)
  private readonly groups: number[][] = [[]]
  private readonly beginnings = new Int32Array(MAX_PIECES + 1)
  private readonly earlierInSlot = new Uint8Array(MAX_PIECES + 1)
  /** By group: its piece, if that has no more than the two units and may stand anywhere, else -1. */
  private readonly pairs = new Int8Array(MAX_PIECES + 1).fill(-1)
  private readonly singles: { piece: number; character: string }[] = []
  private readonly isInWord = unitsOfWords()
  private units = new Uint16Array(0)
  private bytes = Buffer.alloc(0)
  private candidates = new Int32Array(0)

  constructor(private readonly pieces: readonly QuestionPiece[]) {
    for (const [piece, { text, startsWord, endsWord }] of pieces.entries()) {
      if (text.length === 1) {
        this.singles.push({ piece, character: text })
        continue
      }
      const [first, second] = [text.charCodeAt(0), text.charCodeAt(1)]
      const group = this.groupOf(first, second) || this.addGroup(first, second)
      const isAlone = this.groups[group]?.push(piece) === 1
      this.pairs[group] = isAlone && text.length === 2 && !startsWord && endsWord === 'no' ? piece : -1
    }
  }

  /** Adds to `counts`, from `row` on, how often a text of small letters has each piece. */
  count(text: string, counts: Uint8ClampedArray, row: number): void {
    const add = (piece: number) => {
      counts[row + piece] = (counts[row + piece] ?? 0) + 1
    }
    const found = this.findCandidates(text)
    const { units, candidates, pairs, groups } = this
    for (let index = 0; index < found; index++) {
      const place = candidates[index] ?? 0
      const group = this.groupOf(units[place] ?? 0, units[place + 1] ?? 0)
      const pair = pairs[group] ?? -1
      if (pair >= 0) add(pair)
      else for (const piece of groups[group] ?? []) if (this.isAt(piece, text, place)) add(piece)
    }
    if (this.singles.length > 0) for (const { piece } of this.findSingle(text)) add(piece)
  }

  /** Where they stand, from the beginning of the text to its end. */
  find(text: string): FoundPiece[] {
    const found = this.findSingle(text)
    for (const place of this.candidates.subarray(0, this.findCandidates(text))) {
      const group = this.groupOf(this.units[place] ?? 0, this.units[place + 1] ?? 0)
      for (const piece of this.groups[group] ?? []) if (this.isAt(piece, text, place)) found.push({ piece, place })
    }
    return found.sort((one, other) => one.place - other.place)
  }

  private addGroup(first: number, second: number): number {
    const [slot, group] = [slotOf(first, second), this.groups.push([]) - 1]
    this.isUsed[slot] = 1
    this.beginnings[group] = first | (second << 16)
    this.earlierInSlot[group] = this.groupAt[slot] ?? 0
    this.groupAt[slot] = group
    return group
  }

  private groupOf(first: number, second: number): number {
    const beginning = first | (second << 16)
    let group = this.groupAt[slotOf(first, second)] ?? 0
    while (group > 0 && this.beginnings[group] !== beginning) group = this.earlierInSlot[group] ?? 0
    return group
  }

  private isAt(number: number, text: string, place: number): boolean {
    const { pieces, units, isInWord } = this
    const { text: piece = '', startsWord, endsWord } = pieces[number] ?? {}
    if (startsWord && place > 0 && isInWord[units[place - 1] ?? 0]) return false
    if (!text.startsWith(piece, place)) return false
    if (endsWord === 'no') return true
    const end = place + piece.length
    let wordEnd = end
    while (wordEnd < text.length && wordEnd <= end + LONGEST_ENDING && isInWord[units[wordEnd] ?? 0]) wordEnd++
    return wordEnd === end || (endsWord === 'any-ending' && isWordEnding(text.slice(end, wordEnd)))
  }

  private findSingle(text: string): FoundPiece[] {
    const found: FoundPiece[] = []
    for (const { piece, character } of this.singles) {
      for (let place = text.indexOf(character); place >= 0; place = text.indexOf(character, place + 1)) {
        found.push({ piece, place })
      }
    }
    return found
  }

  /** There is no `if` in the loop: common words make it too hard to predict. Two places at once are quicker than one. */
  private findCandidates(text: string): number {
    const { length } = text
    if (length + 2 > this.units.length) {
      this.units = new Uint16Array(2 * length + 2)
      this.bytes = Buffer.from(this.units.buffer)
      this.candidates = new Int32Array(this.units.length)
    }
    this.bytes.write(text, 'utf16le')
    const { isUsed, units, candidates } = this
    // A longer text has left its own there.
    units.fill(0, length, length + 2)
    let found = 0
    let unit = units[0] ?? 0
    for (let place = 0; place < length; place += 2) {
      const next = units[place + 1] ?? 0
      const afterNext = units[place + 2] ?? 0
      candidates[found] = place
      found += isUsed[slotOf(unit, next)] ?? 0
      candidates[found] = place + 1
      found += isUsed[slotOf(next, afterNext)] ?? 0
      unit = afterNext
    }
    return found
  }
}
