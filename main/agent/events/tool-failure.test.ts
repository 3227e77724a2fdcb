import { expect, it } from 'vitest'
import { classifyToolFailure, extractStructuredToolFailure } from './tool-failure'

const failure = (fields: object) => ({
  code: 'X',
  stage: 'run',
  message: 'm',
  retryable: false,
  nextAction: 'none',
  executionState: 'failed',
  ...fields,
})

it.each([
  { fields: { code: 'POLICY_MISMATCH', stage: 'validate' }, bucket: 'policy_reject' },
  { fields: { code: 'FILE_RESOURCE_NOT_FOUND' }, bucket: 'file_resource_error' },
  { fields: { code: 'FILE_RESOURCE_NOT_FOUND', stage: 'validate' }, bucket: 'validation_reject' },
  {
    fields: { code: 'FILE_EXECUTION_RUNTIME_UNAVAILABLE', message: 'No Isolation here' },
    bucket: 'isolation_unavailable',
  },
  { fields: { code: 'FILE_EXECUTION_RUNTIME_UNAVAILABLE' }, bucket: 'runtime_execution_error' },
  { fields: { stage: 'authorize' }, bucket: 'policy_reject' },
  // Without a full record the text decides.
  { fields: { code: 'POLICY_MISMATCH', nextAction: undefined }, bucket: 'runtime_execution_error' },
])('the failure record $fields is $bucket, wherever it stands', ({ fields, bucket }) => {
  const error = failure(fields)
  const asText = `[ERROR] ${JSON.stringify({ error })}`
  for (const result of [
    { error },
    { structuredContent: { error } },
    { result: asText },
    [{ type: 'text', text: asText }],
  ]) {
    expect(classifyToolFailure(result)).toBe(bucket)
  }
})

it.each([
  { text: 'Read was blocked by permission mode', bucket: 'policy_reject' },
  { text: 'Product permission was denied', bucket: 'policy_reject' },
  { text: 'see FILE_TOO_OLD', bucket: 'file_resource_error' },
  { text: 'this requires network isolation', bucket: 'isolation_unavailable' },
  { text: 'Input validation error: Invalid arguments for tool x', bucket: 'validation_reject' },
  { text: ' [ERROR] Invalid name', bucket: 'validation_reject' },
  { text: 'Error: Invalid name', bucket: 'runtime_execution_error' },
])('the failure text "$text" is $bucket', ({ text, bucket }) => {
  expect(classifyToolFailure({ result: text })).toBe(bucket)
})

it('keeps what else a tool says about its failure', () => {
  expect(extractStructuredToolFailure({ error: failure({ exitCode: 3 }) })?.exitCode).toBe(3)
  expect(extractStructuredToolFailure(undefined)).toBeUndefined()
})
