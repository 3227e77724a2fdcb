/*
 * Maps the raw fields of a run record to what the page shows: name, tone and icon of its outcome,
 * the label of its trigger, and its time. The filter options are built from the same tables, so
 * filters and rows use the same words. `splitLog` stands apart and cuts a log's text for the
 * detail dialog.
 */
import { Ban, CircleAlert, CircleCheck, CircleX, Clock, RefreshCw } from 'lucide-react'
import { APP_STATUS, DONE_WITH_GAPS, type RunLogRecord, SKIPPED } from '../../../common/apps/run-log'
import { cutText } from '../../../common/cut-text'
import { showTime } from '../../shell/show-time'

/** In the order of `APP_STATUS`. */
const STATUSES = [
  { text: '等待中', tone: 'warning', Mark: Clock, turns: false },
  { text: '运行中', tone: 'brand', Mark: RefreshCw, turns: true },
  { text: '成功', tone: 'success', Mark: CircleCheck, turns: false },
  { text: '失败', tone: 'danger', Mark: CircleX, turns: false },
  { text: '取消', tone: 'grey', Mark: Ban, turns: false },
  { text: '停止中', tone: 'brand', Mark: RefreshCw, turns: true },
] as const

/**
 * The first entry also stands for a trigger that is not listed.
 */
const TRIGGERS = [
  { value: 'manual', label: '手动触发', tone: 'info' },
  { value: 'agent', label: 'agent触发', tone: 'success' },
  { value: 'scheduled', label: '定时触发', tone: 'brand' },
] as const

/** With something that it has not done, an outcome has another name. */
const GAPS: Partial<Record<number, Pick<(typeof STATUSES)[number], 'tone' | 'Mark' | 'turns'> & { text: string }>> = {
  [APP_STATUS.SUCCESS]: { text: DONE_WITH_GAPS, tone: 'warning', Mark: CircleAlert, turns: false },
  [APP_STATUS.CANCELLED]: { text: SKIPPED, tone: 'grey', Mark: Ban, turns: false },
}

type Outcome = Pick<RunLogRecord, 'status' | 'warnings'>

/**
 * Warnings alone are not enough: a failed run with warnings has no entry in `GAPS` and keeps its
 * plain look.
 */
const gapsOf = ({ status, warnings }: Outcome) => (warnings.length > 0 ? GAPS[status] : undefined)

export const hasGaps = (run: Outcome): boolean => gapsOf(run) !== undefined
/**
 * The status number is the index into `STATUSES`, so 2 gives 成功. A number outside the table looks
 * like the first entry.
 */
export const statusLook = (run: Outcome) => gapsOf(run) ?? STATUSES[run.status] ?? STATUSES[0]
export const triggerLook = (trigger: string) => TRIGGERS.find(({ value }) => value === trigger) ?? TRIGGERS[0]

export const ALL = 'all'
export const TRIGGER_OPTIONS = [{ value: ALL, label: '全部触发' }, ...TRIGGERS]
/**
 * The index becomes a string here, and this string is what the log query gets as its status.
 */
export const STATUS_OPTIONS = [
  { value: ALL, label: '全部状态' },
  ...STATUSES.map(({ text }, status) => ({ value: String(status), label: text })),
]

export const formatTime = (time: string): string => showTime(time, 'yyyy/MM/dd HH:mm:ss', time || '-')

const BLOCK_LENGTH = 8_000

/** Pieces that the browser can lay out one by one. They end with a line, unless that is longer than a piece. */
export function splitLog(text: string): { start: number; text: string }[] {
  const blocks = []
  for (let start = 0; start < text.length; ) {
    const piece = cutText(text.slice(start, start + BLOCK_LENGTH + 1), BLOCK_LENGTH)
    // Without a line break `lastIndexOf` gives -1, the slice is empty and the whole piece is
    // taken. A piece "ab\ncd" gives "ab\n".
    const block = piece.slice(0, piece.lastIndexOf('\n') + 1) || piece
    blocks.push({ start, text: block })
    // Goes on right after what was taken, so the rest of a cut line opens the next block, and the
    // blocks joined together are the text again.
    start += block.length
  }
  return blocks
}
