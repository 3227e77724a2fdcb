import { isThisYear, isToday } from 'date-fns'
import { showTime } from '../../shell/show-time'

/** When something was said, in local time and as short as the day allows. Nothing for a value that is no time. */
export const formatConversationTimestamp = (time: string | number = ''): string | undefined =>
  showTime(time, isToday(time) ? 'HH:mm' : isThisYear(time) ? 'MM-dd HH:mm' : 'yyyy-MM-dd HH:mm') || undefined
