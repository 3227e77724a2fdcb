/*
 * Runs createTray with real child processes, where small shell scripts stand in for the tray
 * programs. PATH holds nothing but the temporary folder, so spawn finds only the scripts written
 * there. What the scripts print comes back as menu, click and shown events, gathered in one list
 * whose order is compared.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createTray } from './tray'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-tray-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Plays the system's programs by shell scripts; the ones not named are not installed. */
function start(platform: NodeJS.Platform, programs: Record<string, string>) {
  for (const [name, script] of Object.entries(programs)) {
    // Since PATH is the folder itself, the cd makes a relative file such as "request" land there.
    // Scripts can use only what the shell has built in.
    writeFileSync(join(folder, name), `#!/bin/sh\ncd "$PATH"\n${script}`, { mode: 0o755 })
  }
  const heard: unknown[] = []
  const menu = ['打开', '退出'].map(label => ({ label, click: () => heard.push(label) }))
  const tray = createTray(
    { icon: '/$(id).png', tooltip: 'K', menu },
    { headless: false, platform, env: { PATH: folder } },
  )
  tray.onShownChanged(shown => heard.push(shown))
  tray.onClick(() => heard.push('click'))
  return { heard }
}

describe.skipIf(process.platform === 'win32')('the tray', () => {
  it.each([
    ['darwin', 'osascript', '"$5"'],
    ['win32', 'powershell.exe', '"$KORVANE_TRAY"'],
  ] as const)(
    '%s: gets its texts as data, tells of clicks, and is gone with its program',
    async (platform, name, data) => {
      // "$5" is the request, after -l, JavaScript, -e and the script. The empty line is ignored, 1
      // picks the second label, and the program's end gives false.
      const { heard } = start(platform, { [name]: `printf %s ${data} > request; printf 'shown\\r\\nclick\\n\\n1\\n'` })
      await expect.poll(() => heard).toEqual([true, 'click', '退出', false])
      const request = JSON.parse(readFileSync(join(folder, 'request'), 'utf8'))
      expect(request).toEqual({ icon: '/$(id).png', tooltip: 'K', labels: ['打开', '退出'] })
    },
  )

  it('Linux: comes and goes with the panel', async () => {
    // The first "hidden" changes nothing, so no event comes of it.
    const { heard } = start('linux', { python3: 'echo hidden; echo shown; echo 0; echo hidden; echo shown; exit 1' })
    await expect.poll(() => heard).toEqual([true, '打开', false, true, false])
  })
})
