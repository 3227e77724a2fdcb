/*
 * Pins down how annotations are found in a text, placed on screen, read and edited. Small builders
 * make complete records from one sample selection, and tables of cases then vary a single aspect
 * each. Passages are tested against texts that have changed since marking, geometry with plain
 * boxes instead of a page, and the interaction by running lists of actions through its reducer.
 */
import { describe, expect, it } from 'vitest'
import type { AnnotationSelector, MessageAnnotation } from '../../../common/sessions/message-annotation'
import {
  extractAnnotationSelectedText,
  formatAnnotationFollowUpTooltipText,
  getAnnotationFollowUpState,
} from './annotation-notes'
import { findAnchorPoint } from './capture-selection'
import {
  type AnnotationInteractionAction,
  annotationInteractionReducer,
  initialAnnotationInteractionState,
} from './interaction'
import { createNotePatch, createTextSelectionAnnotation } from './new-annotations'
import { consolidateRectsByLine } from './overlay-geometry'
import { findQuoteRange, hasExistingTextRangeAnnotation, resolveTextAnnotations } from './resolve-annotations'

/**
 * Matches the text "one two three", where "two" fills 4 to 7. The cases below change that text or
 * the selectors around this sample.
 */
const selection = { start: 4, end: 7, selectedText: 'two', prefix: 'one ', suffix: ' three', anchorX: 10, anchorY: 20 }
/**
 * The given fields replace whole top-level fields of the new record; nothing is merged inside
 * them.
 */
const record = (note = '', fields: Partial<MessageAnnotation> = {}) => ({
  ...createTextSelectionAnnotation('m', selection, note),
  ...fields,
})
/**
 * Exchanges the selectors alone and keeps the rest of the target as the real builder made it.
 */
const placed = (...selectors: AnnotationSelector[]) => record('', { target: { ...record().target, selectors } })
const position = (start: number, end: number) => ({ type: 'text-position', start, end }) as const
const quote = (exact: string, prefix = '', suffix = '') => ({ type: 'text-quote', exact, prefix, suffix }) as const
const box = (left: number, top: number, width: number, height = 20) => ({ left, top, width, height })

describe('a passage', () => {
  // In "a cat, the cat." the word stands at 2 and 11, and only the second follows "the ". In
  // "aaab" the pair "aa" stands at 0 and 1, and only the second is followed by "b", so a search
  // must not skip overlapping hits. Runs of whitespace match one another whatever they consist of,
  // yet the range counts the characters of the real text.
  it.each([
    ['by its context', 'a cat, the cat.', quote('cat', 'the '), [11, 14]],
    ['first, where the context fits twice', 'a cat, a cat,', quote('cat', 'a ', ','), [2, 5]],
    ['where occurrences overlap', 'aaab', quote('aa', '', 'b'), [1, 3]],
    ['across other whitespace', 'x  one\n\ttwo y', quote('one  two', 'x\n'), [3, 11]],
    ['up to the first of its trailing blanks', 'one\n\n two', quote('one '), [0, 4]],
    ['nowhere in another context', 'a cat', quote('cat', 'is a '), null],
    ['nowhere when it is empty', 'a cat', quote(''), null],
  ])('is found %s', (_name, text, wanted, expected) => {
    const range = findQuoteRange(text, wanted)
    // A missing range stays null here, so it can be compared with the null in the table.
    expect(range && [range.start, range.end]).toEqual(expected)
  })

  // The position wins while its words are still there, which picks the "two" at 4 and not the one
  // at 0. When "now " is put in front, the quote finds the word at 8. If the quote is found
  // nowhere, a usable position is still kept, and only a record with neither is unresolved.
  it.each([
    ['stays where its words are', 'two two', [position(4, 7), quote('two')], [4, 'text-position']],
    ['follows words that have moved', 'now one two', [position(4, 7), quote('two')], [8, 'text-quote']],
    ['stays when its words are gone', 'one six', [position(4, 7), quote('two')], [4, 'text-position']],
    ['falls back from an empty position', 'two', [position(1, 1), quote('two')], [0, 'text-quote']],
    ['is lost with both', 'six', [position(4, 7), quote('two')], 'quote-not-found'],
    ['is no block', 'six', [{ type: 'block', blockType: 'code', path: 'line:1-3' } as const], 'invalid-position'],
    ['needs a selector', 'six', [], 'missing-selectors'],
  ])('%s', (_name, text, selectors, expected) => {
    const { resolved, unresolved } = resolveTextAnnotations(text, [placed(...selectors)])
    // A resolved record is compared by start and method, an unresolved one by its reason, so one
    // table covers both outcomes.
    expect(resolved[0] ? [resolved[0].range.start, resolved[0].method] : unresolved[0]?.reason).toEqual(expected)
  })

  it('counts as marked where it lies now', () => {
    // The record was stored for 4 to 7, where "one" now stands; "two" has moved to 8. Only the new
    // place may count as marked.
    const isMarked = (start: number) =>
      hasExistingTextRangeAnnotation('now one two three', [record()], { start, end: start + 3 })
    expect([isMarked(4), isMarked(8)]).toEqual([false, true])
  })

  // The trimmed quote goes before the position, though 0 to 3 would say "one". A blank quote falls
  // back to the position, whose -2 is read as 0. A range from 50 to 2 holds nothing and leaves the
  // fixed text.
  it.each([
    [[position(0, 3), quote(' two ')], 'two'],
    [[position(-2, 4), quote(' ')], 'one'],
    [[position(50, 2)], 'Selected text'],
  ])('is named for the agent: %j', (selectors, expected) => {
    expect(extractAnnotationSelectedText(placed(...selectors), 'one two')).toBe(expected)
  })
})

describe('the geometry', () => {
  it('makes one box of each line', () => {
    // The boxes with tops 0 and 1 become one that reaches from 0 to 80 and is as high as the
    // higher of the two, 22. Those with tops 24 and 27 stay apart. The input is out of order on
    // purpose: the result runs from top to bottom.
    const rects = [box(0, 24, 30), box(50, 0, 10, 22), box(0, 1, 80), box(40, 27, 10)]
    expect(consolidateRectsByLine(rects)).toEqual([box(0, 0, 80, 22), box(0, 24, 30), box(40, 27, 10)])
  })

  // The expected points lie 8 above the top of the chosen box: 130 gives 122. Sideways the pointer
  // is kept within the line, so 900 becomes 120, the right end of the second box, and 0 becomes
  // 200 on the upper line.
  it.each([
    ['over the pointer', { x: 50, y: 140, ts: 1000 }, [50, 122]],
    ['at the end of the line beside it', { x: 900, y: 140, ts: 1000 }, [120, 123]],
    ['over the nearest line', { x: 0, y: 10, ts: 1000 }, [200, 92]],
    ['over the first line when the pointer is old', { x: 50, y: 140, ts: 499 }, [250, 92]],
  ])('hangs the island %s', (_name, pointer, expected) => {
    const rects = [box(0, 130, 80), box(80, 131, 40), box(200, 100, 100)]
    // The last argument is the present time. A pointer from 1000 still counts, one from 499 does
    // not, and the island then hangs over the middle of the topmost box, 200 + 100 / 2 = 250.
    const { anchorX, anchorY } = findAnchorPoint(rects, pointer, 2000)
    expect([anchorX, anchorY]).toEqual(expected)
  })
})

describe('a note', () => {
  // To be sent, a note needs both a time and a sent text equal to it after trimming; either one
  // alone leaves it pending. The last case has a blank note in the body, so the text in `meta` is
  // the note.
  it.each([
    [' ', undefined, 'none'],
    ['why', undefined, 'pending'],
    ['why', { text: 'why', sentAt: 1 }, 'pending'],
    ['why', { text: 'why', sentText: 'why' }, 'pending'],
    ['why', { text: 'why', sentAt: 1, sentText: ' why ' }, 'sent'],
    ['why', { text: 'why', sentAt: 1, sentText: 'why', lastSentText: 'how' }, 'pending'],
    [' ', { text: 'why', lastSentAt: 1, lastSentText: 'why' }, 'sent'],
  ])('%j with %j is %s', (note, followUp, expected) => {
    expect(getAnnotationFollowUpState(record(note, { meta: { followUp } }))).toBe(expected)
  })

  it('is pending again when it is saved, and leaves the rest of its record alone', () => {
    // Starts from a record that counts as sent, with a foreign field in `meta`; the tag added next
    // is a foreign entry in the body.
    const sent = record('why', { meta: { own: 1, followUp: { text: 'why', sentAt: 1, sentText: 'why' } } })
    sent.body.push({ type: 'tag' })
    // The patch is laid over the record field by field, so it has to bring along what it does not
    // mean to change inside `meta` and `body`.
    const saved = { ...sent, ...createNotePatch(sent, 'why') }
    expect(getAnnotationFollowUpState(saved)).toBe('pending')
    // The array has to match in length and order, so this also shows that the note was replaced in
    // its place and not added a second time.
    expect(saved).toMatchObject({ meta: { own: 1 }, body: [{ type: 'highlight' }, { text: 'why' }, { type: 'tag' }] })
  })

  it('is cut for its tooltip between characters', () => {
    // After joining whitespace the text is "a b 😀 c", 8 units long. A cut at 5 would fall inside
    // the emoji, which takes two units, so the whole emoji goes, and then the blank before it.
    expect(formatAnnotationFollowUpTooltipText(record('a\n\n b 😀 c'), 6)).toBe('a b…')
  })
})

describe('the interaction', () => {
  const select = { type: 'OPEN_FROM_SELECTION', selection } as const
  const detail = { annotationId: 'a', index: 1, anchorX: 1, anchorY: 2 }
  const open = { type: 'OPEN_FROM_ANNOTATION', detail, noteText: 'why', mode: 'view' } as const
  // Opens the editor for the selection and types a draft. The first action is also used alone
  // below, to show that it does nothing without a selection.
  const write = [{ type: 'OPEN_FOLLOW_UP_FROM_SELECTION' }, { type: 'SET_DRAFT', draft: 'how' }] as const
  const cancel = { type: 'CANCEL_FOLLOW_UP' } as const
  // What is expected when the small menu stands at the anchor of the sample selection and no draft
  // is left.
  const menu = { selectionMenuView: 'compact', followUpDraft: '', selectionMenuAnchor: { x: 10, y: 20 } }

  // A selection and a stored note exclude each other: opening one has to clear the other along
  // with its draft. Cancelling depends on the origin, going back to the menu for a new note but
  // closing altogether for a stored one.
  it.each<[string, AnnotationInteractionAction[], object]>([
    ['steps back from a new note to the menu', [select, ...write, cancel], menu],
    ['closes from a stored note', [open, { type: 'REQUEST_EDIT' }, cancel], initialAnnotationInteractionState],
    ['opens no editor without a selection', [write[0]], initialAnnotationInteractionState],
    ['forgets a note for a selection', [open, select], { ...menu, activeAnnotationDetail: null }],
    ['forgets a selection for a note', [select, ...write, open], { pendingSelection: null, followUpDraft: 'why' }],
  ])('%s', (_name, actions, expected) => {
    // Only the fields named in the table are compared, so a case may state just the part of the
    // state that it is about.
    expect(actions.reduce(annotationInteractionReducer, initialAnnotationInteractionState)).toMatchObject(expected)
  })
})
