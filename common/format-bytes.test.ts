/*
 * Checks the units and rounding of sizes.
 */
import { expect, it } from 'vitest'
import { formatBytes } from './format-bytes'

// 10199 bytes are 9.96 KB, still below 10, so one decimal stays: "10.0".
it.each([
  [0, '0 B'],
  [-1, '0 B'],
  [Number.NaN, '0 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1280, '1.3 KB'],
  [10 * 1024 - 41, '10.0 KB'],
  [10 * 1024, '10 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [1024 ** 2, '1.0 MB'],
  [5 * 1024 ** 4, '5120 GB'],
])('%d bytes are %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text))
