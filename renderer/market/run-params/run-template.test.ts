/*
 * Tests how an app's run parameters are loaded, how stored values are laid over them and when a
 * required value counts as missing. The loading tests replace two globals, fetch for the cloud and
 * window.genericChannelBridge for the local flow, so the real code between them runs. The others
 * work on parameters made by param.
 */
import { afterEach, expect, it, vi } from 'vitest'
import {
  applyStoredRunParams,
  type GlobalParam,
  getGlobalParamError,
  normalizeRunParamsData,
  resolveInputConfig,
  withoutPasswords,
} from '../../../common/run-params'
import { loadRunTemplate, parseRunParams } from './run-template'

const param = (name: string, more: Partial<GlobalParam> = {}): GlobalParam => ({
  id: `id-${name}`,
  name,
  dataType: 'text',
  varType: 'input',
  defaultValue: '例子',
  value: '例子',
  ...more,
})

// Without this a later test would still see the fake fetch and window.
afterEach(() => vi.unstubAllGlobals())

it('takes the local flow when the cloud is away, and says so. No flow has picked files for the user', async () => {
  const appInputConfigs = [{ varId: 'id-kw', displayName: '关键词' }]
  const content = JSON.stringify({
    browser_engine: 'DP',
    globalParams: [param('kw', { isPicked: true })],
    appInputConfigs,
  })
  // The rejection becomes cloudFailure. No app info is there then, so no schema update is tried
  // and the template is read over the bridge.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  vi.stubGlobal('window', { genericChannelBridge: { invoke: async () => ({ success: true, content }) } })
  // The expected parameter has lost isPicked, and its display name has moved in from
  // appInputConfigs, matched by varId.
  expect(await loadRunTemplate('app')).toEqual({
    cloudFailure: expect.any(Error),
    template: {
      runConfig: { outputFormat: 'csv', savePath: '', browserEngine: 'drissionpage' },
      globalParams: [{ ...param('kw'), inputConfig: { displayName: '关键词' } }],
    },
  })
})

it("adds the author's passwords, which the cloud lacks, from the local flow", async () => {
  const own = [param('pw', { inputConfig: { ...resolveInputConfig(param('pw')), controlType: 'password' } })]
  // The cloud's copy has been through withoutPasswords while the local content is whole, so a
  // match with own proves that the local flow was read.
  const result = { runParams: JSON.stringify({ globalParams: withoutPasswords(own) }) }
  const content = JSON.stringify({ globalParams: own })
  vi.stubGlobal('fetch', async () => Response.json({ code: 'success', msg: '', result }))
  vi.stubGlobal('window', { genericChannelBridge: { invoke: async () => ({ success: true, content }) } })
  const { template, cloudFailure } = await loadRunTemplate('app')
  expect([template?.globalParams, cloudFailure]).toEqual([own, undefined])
})

// The values are those of urls, kinds and constructor. A stored empty string beats the default. A
// stored value equal to its own old default gives way to the new one. By name, an array becomes
// lines for a text parameter and JSON for a list.
it.each([
  ['by id', { globalParams: [param('urls', { value: '' }), param('dropped')] }, ['', '例子', '例子']],
  [
    'and follows a changed default',
    { globalParams: [param('urls', { value: '旧', defaultValue: '旧' })] },
    Array(3).fill('例子'),
  ],
  ['by name', { urls: ['a', 'b'], kinds: ['甲'], dropped: 1 }, ['a\nb', '["甲"]', '例子']],
])('lays stored values over the template %s', (_, stored, values) => {
  // Every plain object inherits a property called constructor, so a lookup by name must not take
  // that for a stored value.
  const template = normalizeRunParamsData({
    globalParams: [param('urls'), param('kinds', { dataType: 'list' }), param('constructor')],
  })
  const { globalParams } = applyStoredRunParams(template, parseRunParams(JSON.stringify(stored)) ?? {})
  expect(globalParams.map(({ value }) => value)).toEqual(values)
})

// The default is '例子' in each row: an emptied value doesn't fall back on it, an undefined one
// raises no error.
it.each<[Partial<GlobalParam>, string | undefined]>([
  [{ value: '' }, 'p 为必填项'],
  [{ value: undefined }, undefined],
  [{ dataType: 'list', value: '[]' }, 'p 为必填项'],
  [{ dataType: 'boolean', value: '' }, undefined],
])('judges the required value %o', (change, error) => {
  expect(getGlobalParamError(param('p', change))).toBe(error)
})
