import { format, isThisYear, isToday } from 'date-fns'

/** When something was said, in local time and as short as the day allows. Nothing for a value that is no time. */
export function formatConversationTimestamp(value?: string | number): string | undefined {
  const time = new Date(value || Number.NaN)
  if (Number.isNaN(time.getTime())) return undefined
  return format(time, isToday(time) ? 'HH:mm' : isThisYear(time) ? 'MM-dd HH:mm' : 'yyyy-MM-dd HH:mm')
}
