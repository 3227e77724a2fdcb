/*
 * Kills the running program's Chromium three times and checks that a new window follows each of
 * the first two losses, while the third ends in a complaint. The process to kill is found through
 * files in the browser's profile folder, and afterwards the main log must hold three entries.
 */
import { readdir, readFile, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { build } from '../scripts/build.mjs'
import { Machine } from './program'

it.skipIf(process.platform === 'win32')(
  'opens the window again when Chromium is killed, and gives up the third time',
  async () => {
    await build()
    const machine = await Machine.create()
    const profile = join(machine.userData, 'chromium')
    const killed: number[] = []
    /** The Chromium that shows the program's page. */
    const nextBrowser = async () => {
      // The lock is a symbolic link whose target ends in the process id, so "my-host-4242" gives
      // 4242 despite the hyphen in the host name.
      const pid = Number((await readlink(join(profile, 'SingletonLock'))).split('-').at(-1))
      // A stale lock can still name the last victim; failing here makes waitFor ask again until a
      // new process has taken over.
      expect(killed).not.toContain(pid)
      const [port] = (await readFile(join(profile, 'DevToolsActivePort'), 'utf8')).split('\n')
      expect(await (await fetch(`http://127.0.0.1:${port}/json`)).text()).toContain('#/login')
      return pid
    }
    try {
      await machine.open()
      for (const signal of ['SIGKILL', 'SIGTERM', 'SIGKILL']) {
        const pid = await vi.waitFor(nextBrowser)
        killed.push(pid)
        process.kill(pid, signal)
      }
      await expect.poll(() => machine.complaints).toContain('意外退出了 3 次')
      await machine.quit()
      const logs = join(machine.userData, 'logs')
      const [name = ''] = (await readdir(logs)).filter(file => file.startsWith('main'))
      expect((await readFile(join(logs, name), 'utf8')).match(/Chromium 意外退出: reason=killed/g)).toHaveLength(3)
    } finally {
      await machine.remove()
    }
  },
)
