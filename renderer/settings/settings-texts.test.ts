/*
 * Pins down the pure text helpers of the settings area: labels from keys, arguments and
 * environment lines, proxy addresses, folder keys and permission rows. Most cases are tables of
 * input and expected result.
 */
import { expect, it } from 'vitest'
import { setupI18n } from '../shell/i18n'
import { toNetworkProxySettings, validateProxyUrl } from './application/proxy-form'
import { buildCustomPermissionsData, buildDefaultPermissionsData } from './permissions/permission-rows'
import { humanizeKey, translate } from './services/translator'
import { getTrustedDirectoryKey } from './workspace/directory-key'
import { parseLocalMcpArgs, parseLocalMcpEnv } from './workspace/local-mcp-text'

// The value `$&` has to appear literally, which a plain string `replace` would not ensure. In
// `settings..title` the part before the suffix is empty, so the suffix itself becomes the label.
it.each([
  ['settings.network.httpsProxyLabel', 'Https Proxy Label'],
  ['settings.app.description', 'App — Description'],
  ['foo.Title', 'Foo'],
  ['settings..title', 'Title'],
  ['myProxy.placeholder', 'Enter my proxy…'],
  ['chatInput.placeholder.labels', 'Labels'],
  ['URL', 'U R L'],
  ['-foo', 'foo'],
  ['', ''],
  ['saved{{what}}', 'Saved$&'],
])('makes of the key "%s" the label "%s"', (key, label) => expect(humanizeKey(key, { what: '$&' })).toBe(label))

// The catalogs need setting up before the first lookup; the second key is in none and falls back
// to its last part.
it('makes a label only of a key that no catalog holds', () => {
  setupI18n([], { lng: 'zh-Hans' })
  expect(translate('settings.workspace.failedToSave', { setting: 'x' })).toBe('无法保存 x')
  expect(translate('settings.nobodyKnows')).toBe('Nobody Knows')
})

// Quotes group words, an empty pair gives no argument, and a backslash before an ordinary letter
// stays, so Windows paths survive. A lone backslash at the end is kept too.
it.each([
  [' -y \t server\n/path ', ['-y', 'server', '/path']],
  ['--root "My Documents"', ['--root', 'My Documents']],
  [`--name='my "app"'`, ['--name=my "app"']],
  ['a "" b', ['a', 'b']],
  [String.raw`C:\Users\me "D:\My Files\new"`, [String.raw`C:\Users\me`, String.raw`D:\My Files\new`]],
  [String.raw`C:\\Users my\ 😀 \" 'it\'s'`, [String.raw`C:\Users`, 'my 😀', '"', "it's"]],
  ['end\\', ['end\\']],
  ['a "open', '参数中有未闭合的引号'],
])('reads the arguments %j', (text, expected) => {
  // A string as expectation stands for an error, which comes with no arguments at all.
  expect(parseLocalMcpArgs(text)).toEqual(Array.isArray(expected) ? { args: expected } : { args: [], error: expected })
})

// A repeated name takes its last value, only the first `=` splits, and space after it belongs to
// the value. The first bad line decides the error, which never quotes a value.
it.each([
  [' \n', {}],
  ['A=0\r\n\nB=x=y\nA=1\nKEY = v ', { env: { A: '1', B: 'x=y', KEY: ' v' } }],
  ['A=1\n=secret\n1KEY=x', { error: '环境变量需要使用 KEY=VALUE 格式' }],
  ['1KEY=secret', { error: '环境变量名无效：1KEY' }],
])('reads the environment %j', (text, expected) => expect(parseLocalMcpEnv(text)).toEqual(expected))

// `undefined` means accepted. `localhost:8080` parses as a URL with the scheme `localhost`, while
// a scheme can't begin with a digit, hence the different faults.
it.each([
  ['  ', undefined],
  [' HTTP://proxy ', undefined],
  ['socks5://me:pw@[::1]:1080', undefined],
  ['127.0.0.1:7890', 'proxyErrorFormat'],
  ['socks5:1080', 'proxyErrorFormat'],
  ['localhost:8080', 'proxyErrorProtocol'],
  ['ftp://x', 'proxyErrorProtocol'],
])('judges the proxy "%s": %s', (text, fault) => expect(validateProxyUrl(text)).toBe(fault))

// `toStrictEqual` tells an absent key from one set to undefined.
it('sends addresses trimmed, and blank ones not at all', () => {
  const form = { enabled: true, httpProxy: ' http://a ', httpsProxy: ' ', noProxy: '' }
  expect(toNetworkProxySettings(form)).toStrictEqual({ enabled: true, httpProxy: 'http://a' })
})

// A drive letter makes the comparison ignore case; the last pair needs a host that doesn't.
it.each([
  [' C:\\Work\\ ', 'c:/work', true],
  ['/opt/a//', '/opt/a', true],
  ['/opt/a', '/opt/a/b', false],
  ['/srv/Work', '/srv/work', false],
])('takes %j and %j for one folder: %s', (one, other, same) => {
  expect(getTrustedDirectoryKey(one) === getTrustedDirectoryKey(other)).toBe(same)
})

// `Object.values` follows the order in which `rowsOf` writes its properties, so reordering them
// there breaks the expected arrays.
it('lists rules by kind, with blocked tools and stand-in comments only for a workspace', () => {
  const config = {
    allowedWritePaths: ['/tmp/**'],
    allowedApiEndpoints: [{ method: 'GET' as const, path: '/a' }],
    allowedMcpPatterns: [{ pattern: 'list', comment: 'own' }],
    allowedBashPatterns: [{ pattern: 'ls', comment: '' }],
    blockedTools: ['Edit'],
  }
  const labels = { blockedTool: 'T', bashPattern: 'B', mcpPattern: 'M', apiEndpoint: 'A', writePath: 'W' }
  expect(buildCustomPermissionsData(config, labels).map(Object.values)).toEqual([
    ['blocked', 'tool', 'Edit', 'T'],
    ['allowed', 'bash', 'ls', 'B'],
    ['allowed', 'mcp', 'list', 'own'],
    ['allowed', 'api', 'GET /a', 'A'],
    ['allowed', 'tool', 'Write to: /tmp/**', 'W'],
  ])
  expect(buildDefaultPermissionsData(config).map(({ comment }) => comment)).toEqual([null, 'own', null, null])
})
