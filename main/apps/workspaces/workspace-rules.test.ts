/*
 * These tests pin two sets of pure rules: how a list of apps becomes a short revision, and how a
 * partner's owner directory becomes a profile folder and a folder for the user. Neither needs a
 * database or a disk.
 */
import { describe, expect, it } from 'vitest'
import { appManifestSignature, appToolsetRevision, stableStringify } from './toolset-revision'
import {
  resolveUserVisibleWorkspacePath,
  resolveWorkspaceChromeUserDataPath,
  workspaceDirectoryName,
} from './workspace-paths'

describe('the revision of a list of apps', () => {
  const demo = { appCode: 'A1', wkpCode: 'W1', appName: 'Demo', appVersion: '1.0.0', manifest: null }

  it('is the same on every machine', () => {
    expect(appToolsetRevision([])).toBe('4f53cda18c2baa0c')
    expect(appManifestSignature(demo)).toBe('136ebb5d1f46156e')
    expect(appToolsetRevision([demo])).toBe('08dff9307c949f81')
    // The codes differ only in case, so a comparison that ignores case would leave their order,
    // and with it the revision, to the order of the input.
    const other = { ...demo, appCode: 'a1' }
    expect(appToolsetRevision([demo, other])).toBe(appToolsetRevision([other, demo]))
  })

  it('rests on a text that depends on the content alone', () => {
    // Keys come out sorted, undefined and NaN become null, -0 becomes 0, and the control character
    // is escaped while é and 中 stay as they are.
    const value = { b: [undefined, Number.NaN, 1e21, -0], a: { é: '\u0001"\\中\n', Z: true }, c: undefined }
    expect(stableStringify(value)).toBe('{"a":{"Z":true,"é":"\\u0001\\"\\\\中\\n"},"b":[null,null,1e+21,0],"c":null}')
  })
})

describe('the folders of a partner', () => {
  // An absolute owner directory ignores the root for the profile, but the user's folder takes only
  // its last part.
  it.each([
    ['workspace_001_ab12cd', '/root/workspace_001_ab12cd/chromeUserData', '/home/Korvane/workspace_001_ab12cd'],
    ['a/b/', '/root/a/b/chromeUserData', '/home/Korvane/b'],
    ['/else/where', '/else/where/chromeUserData', '/home/Korvane/where'],
    ['C:\\x\\b', 'C:\\x\\b\\chromeUserData', '/home/Korvane/b'],
    [' ', '', ''],
  ])('follow from %j', (ownerDir, profile, visible) => {
    expect(resolveWorkspaceChromeUserDataPath(ownerDir, '/root')).toBe(profile)
    expect(resolveUserVisibleWorkspacePath(ownerDir, '/home/Korvane')).toBe(visible)
  })

  it('below a Windows root have Windows paths', () => {
    expect(resolveWorkspaceChromeUserDataPath('w1', 'D:/root/')).toBe('D:\\root\\w1\\chromeUserData')
  })

  it.each(['..', 'a:b', 'a/b.', 'x\u0007', 'a\\b/c', 'x'.repeat(129)])('refuse the name %j', name => {
    expect(() => workspaceDirectoryName(name)).toThrow('not safe for a user-visible directory')
  })
})
