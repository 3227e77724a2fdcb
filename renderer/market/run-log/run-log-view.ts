import { Ban, CircleCheck, CircleX, Clock, RefreshCw } from 'lucide-react'
import { cutText } from '../../../common/cut-text'

/** In the order of `APP_STATUS`. */
const STATUSES = [
  { text: '等待中', tone: 'warning', Mark: Clock, turns: false },
  { text: '运行中', tone: 'brand', Mark: RefreshCw, turns: true },
  { text: '成功', tone: 'success', Mark: CircleCheck, turns: false },
  { text: '失败', tone: 'danger', Mark: CircleX, turns: false },
  { text: '取消', tone: 'grey', Mark: Ban, turns: false },
  { text: '停止中', tone: 'brand', Mark: RefreshCw, turns: true },
] as const

const TRIGGERS = [
  { value: 'manual', label: '手动触发', tone: 'info' },
  { value: 'agent', label: 'agent触发', tone: 'success' },
  { value: 'scheduled', label: '定时触发', tone: 'brand' },
] as const

export const statusLook = (status: number) => STATUSES[status] ?? STATUSES[0]
export const triggerLook = (trigger: string) => TRIGGERS.find(({ value }) => value === trigger) ?? TRIGGERS[0]

export const ALL = 'all'
export const TRIGGER_OPTIONS = [{ value: ALL, label: '全部触发' }, ...TRIGGERS]
export const STATUS_OPTIONS = [
  { value: ALL, label: '全部状态' },
  ...STATUSES.map(({ text }, status) => ({ value: String(status), label: text })),
]

const TIME_FORMAT = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
})

export const formatTime = (time: string): string =>
  Number.isNaN(Date.parse(time)) ? time || '-' : TIME_FORMAT.format(new Date(time))

const BLOCK_LENGTH = 8_000

/** Pieces that the browser can lay out one by one. They end with a line, unless that is longer than a piece. */
export function splitLog(text: string): { start: number; text: string }[] {
  const blocks = []
  for (let start = 0; start < text.length; ) {
    const piece = cutText(text.slice(start, start + BLOCK_LENGTH + 1), BLOCK_LENGTH)
    const block = piece.slice(0, piece.lastIndexOf('\n') + 1) || piece
    blocks.push({ start, text: block })
    start += block.length
  }
  return blocks
}
