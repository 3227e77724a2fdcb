/*
 * Sets up a temporary place with folders of dead and living owners, runs `clearTemporaryFolders`
 * on it and checks which remain. The process numbers are real, because the code under test asks
 * the system whether an owner still runs.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { clearTemporaryFolders, openTemporaryFolder, removeTemporaryFolder } from './temporary-folders'

it('clears what a killed program has left, and nothing that somebody uses', async () => {
  const place = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-rooms-')))
  onTestFinished(() => rmSync(place, { recursive: true }))
  vi.stubEnv('TMPDIR', place)
  vi.stubEnv('KORVANE_CLAUDE_HOME', join(place, 'agent'))
  onTestFinished(() => void vi.unstubAllEnvs())

  // `spawnSync` returns after the program has ended, so this number belongs to no running process.
  const killed = spawnSync('true').pid
  const running = spawn('sh', ['-c', 'sleep 99; :', 'shell-1'])
  onTestFinished(() => void running.kill())
  const folders = [killed, killed, running.pid, process.pid].map((pid, index) =>
    join(place, `korvane-${pid}-${'abcd'[index]}00000`),
  )
  // The fourth carries this process's own number but was not opened by it, as when the system
  // gives out a number again.
  const [abandoned = '', ofCommand = '', ofOther = '', ofEarlier = ''] = folders
  for (const folder of folders)
    for (const name of ['tmp', 'var-tmp']) mkdirSync(join(folder, name), { recursive: true })
  // `photos` has six letters and fits the name pattern. What keeps this folder is that it lacks
  // the inner folders `tmp` and `var-tmp`.
  const ofUser = join(place, `korvane-${killed}-photos`)
  mkdirSync(ofUser)
  mkdirSync(join(place, 'agent/background'), { recursive: true })
  // The owner in the folder's name is dead, but this record ties the folder to a shell that still
  // runs.
  const record = { pid: running.pid, command: 'sleep', room: ofCommand }
  writeFileSync(join(place, 'agent/background/shell-1.json'), JSON.stringify(record))
  const own = openTemporaryFolder()

  await clearTemporaryFolders()
  expect([abandoned, ofEarlier].map(folder => existsSync(folder))).toEqual([false, false])
  expect([ofCommand, ofOther, ofUser, own].filter(folder => !existsSync(folder))).toEqual([])
  await removeTemporaryFolder(own)
})
