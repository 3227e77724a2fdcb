/*
 * Checks which commands may be put to the user for administrator rights, and how one is wrapped
 * for macOS. The refused ones matter most: each differs from a permitted form by some addition,
 * gap or change.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { host } from '../../../platform/commands/host'
import { classifyAdminApproval, validatePrivilegedPolicy, wrapCommandForMacAdminPrompt } from './admin-approval'

const { platform } = host
// The host object is shared, so a platform set by one test would carry over into the next.
afterEach(() => {
  host.platform = platform
})

describe('administrator commands', () => {
  it('are put to the user with what they do', () => {
    host.platform = 'darwin'
    // The command loses its outer spaces but keeps its capitals, while the cask's name is put in
    // lower case before "Google Chrome" is made from it.
    expect(classifyAdminApproval(' brew install --cask Google-Chrome ')).toMatchObject({
      promptType: 'admin_approval',
      command: 'brew install --cask Google-Chrome',
      description: 'Admin approval required for cask install: google-chrome',
      appName: 'Google Chrome',
      rememberForMinutes: 10,
      approvalTtlSeconds: 120,
      requiresSystemPrompt: true,
      commandHash: expect.stringMatching(/^[0-9a-f]{64}$/),
    })
    expect(classifyAdminApproval("installer -pkg '/tmp/my app.pkg' -target /")).toMatchObject({
      appName: 'Installer Package',
      rememberForMinutes: 5,
    })
  })

  it.each([
    'installer -pkg a -target /; id',
    'installer -pkg a -target / && id',
    'installer -pkg a -target / -file x',
    'installer -pkg a -target /tmp',
    'installer -pkg "$(id)" -target /',
    'installer -pkg a -target / > /etc/hosts',
    'brew install --cask x; id',
    'brew install --cask x\nid',
    'brew install --cask x &',
    'brew install --cask $X',
    'HOMEBREW_X=1 brew install --cask x',
    'brew install --cask',
    'brew uninstall --cask x',
    'brew install x',
    'ls',
  ])('are nothing but themselves: %s', command => {
    // Both functions must agree, whether the command is being offered or checked.
    expect(classifyAdminApproval(command)).toBeUndefined()
    expect(validatePrivilegedPolicy(command)).toMatchObject({ allowed: false })
  })
})

it('hands the command to macOS as it is written', () => {
  // Two layers of escaping meet here: AppleScript gets a backslash before each backslash and
  // double quote, then the shell gets '\'' for the single quote.
  expect(wrapCommandForMacAdminPrompt(`installer -pkg "it's \\$5.pkg" -target /`)).toBe(
    `osascript -e 'do shell script "installer -pkg \\"it'\\''s \\\\$5.pkg\\" -target /" with administrator privileges'`,
  )
})
