/*
 * Checks that each failure gets the code of the first pattern matching its text.
 */
import { expect, it } from 'vitest'
import { failureReasonCode } from './failure-reason'

// "Invalid API-Key" also fits the later validation pattern; an object that isn't an Error counts
// as having no text.
it.each([
  [new Error('OSS 上传能力不可用'), 'missing_bridge'],
  [new Error('Cannot reach https://example.com: timeout'), 'invalid_endpoint'],
  [new Error('Invalid API-Key'), 'missing_or_invalid_credential'],
  ['upload stopped', 'network_or_provider_error'],
  [new Error('模板名称不能为空'), 'validation_failed'],
  [new Error(' '), 'failed'],
  [{ code: 'refused', msg: '令牌无效' }, 'failed'],
])('names the kind of %s', (failure, code) => {
  expect(failureReasonCode(failure)).toBe(code)
})
