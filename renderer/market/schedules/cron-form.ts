import { padTimePart } from '../../shell/forms/time-value'
import { showTime } from '../../shell/show-time'

/** The frequency form. Every field is there in every mode, so that a change of tab loses nothing. */
export interface CronFormState {
  mode: 'daily' | 'weekly' | 'interval' | 'advanced'
  dailyTime: string
  /** 0 is Sunday. */
  weekDay: number
  weekTime: string
  intervalValue: number
  intervalUnit: 'minute' | 'hour'
  advancedCron: string
}

export const DEFAULT_FREQUENCY: Readonly<CronFormState> = {
  mode: 'daily',
  dailyTime: '09:00',
  weekDay: 1,
  weekTime: '09:00',
  intervalValue: 30,
  intervalUnit: 'minute',
  advancedCron: '0 9 * * *',
}

const DAY_NAMES = '日一二三四五六'

export const WEEK_OPTIONS = [1, 2, 3, 4, 5, 6, 0].map(value => ({ value, label: `周${DAY_NAMES[value]}` }))

export const ADVANCED_CRON_PRESETS = [
  { value: '0 9 * * *', label: '每天 9 点' },
  { value: '0 9 * * 1-5', label: '工作日 9 点' },
  { value: '0 10 * * 1', label: '每周一 10 点' },
  { value: '*/30 * * * *', label: '每 30 分钟' },
  { value: '0 */2 * * *', label: '每 2 小时' },
]

export const MAX_INTERVAL = { minute: 59, hour: 23 }

export function parseClock(value: string, fallback = { hour: 9, minute: 0 }) {
  const [, hour, minute] = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(value) ?? []
  return hour ? { hour: Number(hour), minute: Number(minute) } : fallback
}

export function buildCron(state: CronFormState): string {
  if (state.mode === 'advanced') return state.advancedCron.trim()
  if (state.mode === 'interval') {
    const step = Math.min(MAX_INTERVAL[state.intervalUnit], Math.max(1, Math.trunc(state.intervalValue || 1)))
    return state.intervalUnit === 'minute' ? `*/${step} * * * *` : `0 */${step} * * *`
  }
  const { hour, minute } = parseClock(state.mode === 'daily' ? state.dailyTime : state.weekTime)
  return `${minute} ${hour} * * ${state.mode === 'daily' ? '*' : state.weekDay}`
}

/** The two simple kinds of expression: a time of day, on one weekday or on all, and a step as it is written. */
function recognize(
  cron: string,
): { clock: string; weekDay?: number } | { step: string; unit: 'minute' | 'hour' } | undefined {
  const fields = cron.trim().split(/\s+/).join(' ')
  const [, minutes, hours] = /^(?:\*\/(\d+) \*|0 \*\/(\d+)) \* \* \*$/.exec(fields) ?? []
  if (minutes) return { step: minutes, unit: 'minute' }
  if (hours) return { step: hours, unit: 'hour' }
  const [, minute, hour, day] = /^(\d+) (\d+) \* \* (?:\*|0?([0-6]))$/.exec(fields) ?? []
  if (!minute || Number(minute) > 59 || Number(hour) > 23) return undefined
  return {
    clock: [hour, minute].map(part => padTimePart(Number(part))).join(':'),
    weekDay: day ? Number(day) : undefined,
  }
}

/** What the simple tabs can't write back with the same times opens on the advanced one. */
export function parseCronToForm(cron: string): CronFormState {
  const advanced: CronFormState = { ...DEFAULT_FREQUENCY, mode: 'advanced', advancedCron: cron }
  const kind = recognize(cron)
  if (!kind) return advanced
  if ('step' in kind) {
    const intervalValue = Number(kind.step)
    const fits = intervalValue >= 1 && intervalValue <= MAX_INTERVAL[kind.unit]
    return fits ? { ...advanced, mode: 'interval', intervalValue, intervalUnit: kind.unit } : advanced
  }
  return kind.weekDay === undefined
    ? { ...advanced, mode: 'daily', dailyTime: kind.clock }
    : { ...advanced, mode: 'weekly', weekDay: kind.weekDay, weekTime: kind.clock }
}

export function describeCron(expression: string): string {
  const kind = recognize(expression)
  if (!kind) return '自定义'
  if ('step' in kind) return `每 ${kind.step} ${kind.unit === 'minute' ? '分钟' : '小时'}`
  return kind.weekDay === undefined ? `每天 ${kind.clock}` : `每周${DAY_NAMES[kind.weekDay]} ${kind.clock}`
}

/** A step begins anew with each hour or day: every 45 minutes is at :45 and at :00. Empty where that doesn't show. */
export function describeRestart(expression: string): string {
  const kind = recognize(expression)
  if (!kind || !('step' in kind) || !((kind.unit === 'minute' ? 60 : 24) % Number(kind.step))) return ''
  return kind.unit === 'minute' ? '（每小时从 0 分重新计算）' : '（每天从 0 点重新计算）'
}

export const formatScheduledTime = (iso: string | null | undefined): string =>
  showTime(iso, 'yyyy/MM/dd HH:mm', iso || '-')
