import { constants } from 'node:os'
import type { ProcessGone } from '../types'

const KILLED: readonly number[] = [constants.signals.SIGKILL, constants.signals.SIGTERM, constants.signals.SIGINT]

/** The DevTools protocol has no event for a lost GPU process; Chromium only writes a line about it. */
export function gpuProcessEnd(line: string): ProcessGone | undefined {
  const failedLaunch = /GPU process launch failed: error_code=(-?\d+)/.exec(line)
  if (failedLaunch) return { type: 'GPU', reason: 'launch-failed', exitCode: Number(failedLaunch[1]) }
  const ended = /GPU process exited unexpectedly: exit_code=(-?\d+)/.exec(line)
  if (!ended) return undefined
  const exitCode = Number(ended[1])
  return { type: 'GPU', reason: reasonOf(exitCode), exitCode }
}

/** Elsewhere than on Windows the code is the wait status: signal in the low seven bits, exit code above them. */
function reasonOf(status: number): string {
  if (process.platform === 'win32') return status < 0 || status >= 0xc0000000 ? 'crashed' : 'abnormal-exit'
  const signal = status & 0x7f
  if (signal === 0) return 'abnormal-exit'
  return KILLED.includes(signal) ? 'killed' : 'crashed'
}
