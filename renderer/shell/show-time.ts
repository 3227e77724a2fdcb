import { format, isValid } from 'date-fns'

/** A time as people read it, on their own clock, in a pattern of date-fns. `otherwise` stands for what is no time. */
export function showTime(time: string | number | Date | null | undefined, pattern: string, otherwise = ''): string {
  const moment = new Date(time || Number.NaN)
  return isValid(moment) ? format(moment, pattern) : otherwise
}
