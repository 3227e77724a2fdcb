/*
 * These tests check the helpers that read, merge and store run parameters, without mocks or shared
 * state. Table rows feed an input and its expected result through the same assertion, so a new
 * case needs only a new row. The merge test builds its own template and lays stored values over
 * it.
 */
import { expect, it } from 'vitest'
import {
  buildRunConfig,
  type GlobalParam,
  mergeRunParams,
  parseStoredGlobalParamValue,
  type StructuredRunParams,
  serializeGlobalParamValue,
} from './run-params'

// An empty `outputFormat` falls through to the outer `xlsx`, and `DP` matches whatever its case. A
// `browserPath` of null still counts as present, so it hides the outer path.
it.each([
  ['nothing', {}, { outputFormat: 'csv', savePath: '', browserEngine: 'playwright' }],
  [
    'an older document',
    { runConfig: { outputFormat: '' }, outputFormat: 'xlsx', browser_engine: 'DP' },
    { outputFormat: 'xlsx', savePath: '', browserEngine: 'drissionpage' },
  ],
  [
    'a browser that was taken back',
    { runConfig: { browserPath: null }, browserPath: '/usr/bin/chrome', userDir: '/profile' },
    { outputFormat: 'csv', savePath: '', browserEngine: 'playwright', browserPath: null, userDir: '/profile' },
  ],
])('reads the run configuration of %s', (_, schema, config) => {
  expect(buildRunConfig(schema)).toEqual(config)
})

it('keeps stored values for the parameters that the app still has', () => {
  const param = (id: string, value: string) => ({ id, value, name: id }) as GlobalParam
  const template: StructuredRunParams = {
    runConfig: { outputFormat: 'csv', savePath: '', browserEngine: 'drissionpage' },
    globalParams: [param('a', '1'), param('b', '2')],
  }
  expect(mergeRunParams(template, {})).toEqual(template)
  // The empty engine replaces `drissionpage` and then normalizes to `playwright`. `b` keeps its
  // empty text as a real value, and `gone` has no place in the template.
  const merged = mergeRunParams(template, {
    runConfig: { outputFormat: 'xlsx', savePath: '/results', browserEngine: '' as 'playwright' },
    globalParams: [{ ...param('b', ''), isPicked: true }, param('gone', '3')],
  })
  expect(merged.runConfig).toEqual({ outputFormat: 'xlsx', savePath: '/results', browserEngine: 'playwright' })
  expect(merged.globalParams.map(({ id, value, isPicked }) => [id, value, isPicked])).toEqual([
    ['a', '1', undefined],
    ['b', '', true],
  ])
})

// Null and unreadable input become an empty text, which reads back as undefined, or as `[]` for a
// list.
it.each([
  ['number', ' 007 ', '7', 7],
  ['number', 'abc', '', undefined],
  ['number', ' ', '', undefined],
  ['boolean', false, 'false', false],
  ['boolean', 'yes', '', undefined],
  ['list', ['a', 1], '["a","1"]', ['a', '1']],
  ['list', null, '', []],
  ['text', 0, '0', '0'],
] as const)('stores the %s %j as text and reads it back', (dataType, value, text, read) => {
  expect(serializeGlobalParamValue(dataType, value)).toBe(text)
  expect(parseStoredGlobalParamValue(dataType, text)).toEqual(read)
})
