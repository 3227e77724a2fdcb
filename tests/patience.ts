import { vi } from 'vitest'
import { LONGEST_WAIT_MS as timeout } from './time-limits'

// Vitest gives a condition one second, which a child process on a busy machine doesn't always get, and has no setting
// for that.
const { waitFor, waitUntil } = vi
const patient = (options: number | object = {}) => (typeof options === 'number' ? options : { timeout, ...options })
vi.waitFor = (condition, options) => waitFor(condition, patient(options))
vi.waitUntil = (condition, options) => waitUntil(condition, patient(options))
