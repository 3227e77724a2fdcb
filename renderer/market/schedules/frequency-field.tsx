/*
 * Edits a CronFormState on four tabs and shows below them what it comes to, in words and as a cron
 * expression. The state is the caller's: each control hands a partial change to change, which
 * merges it into value and calls onChange. The expression is derived from value on each render,
 * and only the advanced tab has it checked over the bridge.
 */
import { CircleAlert, Clock } from 'lucide-react'
import { useEffect, useState } from 'react'
import { scheduledTask } from '../../../common/ipc/channels/apps'
import { call } from '../../shell/bridge/call'
import { TimePicker } from '../../shell/forms/time-picker'
import { cn, Input, Select, Tabs } from '../../ui'
import {
  ADVANCED_CRON_PRESETS,
  buildCron,
  type CronFormState,
  describeCron,
  describeRestart,
  MAX_INTERVAL,
  WEEK_OPTIONS,
} from './cron-form'

/**
 * The literal types that as const keeps let a chosen tab go into mode without a cast. The same
 * holds for UNITS and intervalUnit.
 */
const MODES = [
  { value: 'daily', label: '每天' },
  { value: 'weekly', label: '每周' },
  { value: 'interval', label: '间隔' },
  { value: 'advanced', label: '高级' },
] as const
const UNITS = [
  { value: 'minute', label: '分钟' },
  { value: 'hour', label: '小时' },
] as const
/**
 * The options carry weekdays as strings, so the weekly tab converts with String on the way in and
 * Number on the way out.
 */
const DAYS = WEEK_OPTIONS.map(({ value, label }) => ({ value: String(value), label }))
/**
 * An option's value is the expression itself, so a choice goes straight into advancedCron, and one
 * typed by hand that equals a preset matches its option.
 */
const PRESETS = ADVANCED_CRON_PRESETS.map(({ value, label }) => ({
  value,
  label: (
    <>
      {label} · <span className="font-mono">{value}</span>
    </>
  ),
}))

/**
 * A rejected call resolves to false, as does a reply without success. Callers need no catch, but
 * they can't tell a malformed expression from a check that could not be made.
 */
export const isValidCron = (cronExpr: string): Promise<boolean> =>
  call(scheduledTask.validateCron, { cronExpr }).then(
    ({ success, valid }) => success && valid,
    () => false,
  )

interface FrequencyFieldProps {
  value: CronFormState
  /**
   * Gets the full state, with the fields of the other tabs kept.
   */
  onChange: (value: CronFormState) => void
}

/** When a task runs. */
export function FrequencyField({ value, onChange }: FrequencyFieldProps) {
  // Merges into the value of this render. Two calls before the next render would both start from
  // it, and the second would undo the first, so related fields belong in one call.
  const change = (part: Partial<CronFormState>) => onChange({ ...value, ...part })
  const cron = buildCron(value)
  // Only a handwritten expression needs the check. For the other tabs buildCron keeps steps in
  // range and replaces times that don't parse.
  const invalid = useIsInvalid(value.mode === 'advanced' ? cron : '')
  return (
    <div className="flex flex-col gap-3">
      <Tabs
        label="触发频率"
        look="segments"
        items={MODES}
        value={value.mode}
        onValueChange={mode => change({ mode })}
        className="[&_[role=tab]]:flex-1 [&>[role=tablist]]:flex"
        panelClassName="mt-3 flex items-center gap-2 whitespace-nowrap"
      >
        {value.mode === 'daily' && (
          <>
            触发时间：
            <TimePicker
              aria-label="触发时间"
              value={value.dailyTime}
              onValueChange={dailyTime => change({ dailyTime })}
              className="w-36"
            />
          </>
        )}
        {value.mode === 'weekly' && (
          <>
            每周：
            <Select
              aria-label="星期"
              options={DAYS}
              value={String(value.weekDay)}
              onValueChange={day => change({ weekDay: Number(day) })}
              className="w-24"
            />
            在
            <TimePicker
              aria-label="触发时间"
              value={value.weekTime}
              onValueChange={weekTime => change({ weekTime })}
              className="w-36"
            />
          </>
        )}
        {value.mode === 'interval' && (
          <>
            每隔：
            <Input
              aria-label="间隔"
              type="number"
              min={1}
              max={MAX_INTERVAL[value.intervalUnit]}
              // Left to itself while it is written in: emptied, it would read "1" before the next digit.
              defaultValue={value.intervalValue}
              onChange={({ target }) => change({ intervalValue: Number(target.value) || 1 })}
              onBlur={({ target }) => {
                // Brings the uncontrolled input back in line with the state. Emptying the field
                // gives Number('') = 0, which is stored as 1, so on leaving it reads "1".
                target.value = String(value.intervalValue)
              }}
              className="w-20"
            />
            <Select
              aria-label="间隔单位"
              options={UNITS}
              value={value.intervalUnit}
              onValueChange={intervalUnit => change({ intervalUnit })}
              className="w-24"
            />
            执行一次
          </>
        )}
        {value.mode === 'advanced' && (
          <>
            <Select
              aria-label="Cron 预设"
              placeholder="快捷选择常用 Cron 预设..."
              options={PRESETS}
              value={cron}
              onValueChange={advancedCron => change({ advancedCron })}
              className="flex-1"
            />
            <Input
              aria-label="Cron 表达式"
              aria-invalid={invalid || undefined}
              placeholder="分 时 日 月 周，如: 0 9 * * 1-5"
              spellCheck={false}
              value={value.advancedCron}
              onChange={({ target }) => change({ advancedCron: target.value })}
              className="flex-1 font-mono"
            />
          </>
        )}
      </Tabs>
      <p
        aria-live="polite"
        className={cn(
          'flex items-center gap-2 rounded-md px-3 py-1.5 text-xs [&>svg]:size-3.5 [&>svg]:shrink-0',
          invalid ? 'bg-destructive/6 text-destructive-text' : 'bg-foreground-3 text-muted-foreground',
        )}
      >
        {invalid ? <CircleAlert /> : <Clock />}
        <span className="shrink-0">
          {invalid
            ? 'Cron 表达式格式不正确，请按“分 时 日 月 周”填写'
            : `计划执行时间：${describeCron(cron)}${describeRestart(cron)}`}
        </span>
        <code className="ml-auto truncate font-mono">{cron}</code>
      </p>
    </div>
  )
}

/** The last verdict stands while the next is asked for, so the strip doesn't flicker with each key. */
function useIsInvalid(cronExpr: string): boolean {
  // Starts as not invalid, so the first expression isn't marked wrong before its check has
  // answered.
  const [invalid, setInvalid] = useState(false)
  useEffect(() => {
    // With nothing to check the verdict is cleared at once, so an error from the advanced tab
    // doesn't linger on another. The setter returns undefined, so no cleanup is registered.
    if (!cronExpr) return setInvalid(false)
    // Answers may come out of order. Each run of the effect has its own flag, lowered by the
    // cleanup when the expression changes or the component goes, so a late answer for '0 9 *'
    // can't replace the one for '0 9 * * *'.
    let wanted = true
    void isValidCron(cronExpr).then(valid => wanted && setInvalid(!valid))
    return () => {
      wanted = false
    }
  }, [cronExpr])
  return invalid
}
