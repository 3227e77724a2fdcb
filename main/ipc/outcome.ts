import type { Failure } from '../../common/ipc/contract'
import { pageErrorText } from '../desktop/page-error-text'
import { log } from '../logging/product-log'

interface Channel {
  readonly channel: string
}

/** For channels that say a failure in words instead of failing. The fallback stands in for an error without a text. */
export async function outcomeOf<T>(
  request: Channel,
  work: () => T | Promise<T>,
  fallback?: string,
): Promise<T | Failure> {
  try {
    return await work()
  } catch (error) {
    return { success: false, error: logFailure(request, error, fallback) }
  }
}

/** Gives the text that the page gets. */
export function logFailure({ channel }: Channel, error: unknown, fallback = ''): string {
  log.error(`${channel} error:`, error)
  return pageErrorText(error) || fallback
}
