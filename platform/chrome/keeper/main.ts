import { spawn } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { errorText } from '../../../common/error-text'
import { ownerOfProfile } from '../../desktop-shell/chromium/profile-owner'
import { openDoor } from './door'
import { KEEPER_NOTE, type KeeperNote, type KeeperReport } from './note'
import { SharedPipe } from './shared-pipe'
import { Visitors } from './visitors'

// Holds the DevTools pipe of one Chrome, and lets in whoever can read its note in the profile. It ends with that Chrome,
// and Chrome closes in good order when its pipe ends.

/** On a busy machine it takes far longer than people would wait for it elsewhere, and then works. */
const STARTING_MS = 60_000
const CLOSING_MS = 5_000
/** It has handed over to the Chrome that has this profile open, or has met one that was just starting. */
const OPEN_BEFORE = [0, 21]

const [profile = '', executable = '', ...switches] = process.argv.slice(2)
const notePath = join(profile, KEEPER_NOTE)
let note = ''

const chrome = spawn(executable, switches, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], windowsHide: true })
const killAfter = (time: number) => setTimeout(() => chrome.kill('SIGKILL'), time)
const [output, input] = chrome.stdio.slice(3) as [Writable, Readable]
const pipe = new SharedPipe(output, input)

chrome.once('error', error => end({ failure: error.message }))
chrome.once('exit', (code, signal) =>
  end(OPEN_BEFORE.includes(code ?? -1) ? {} : { failure: `Chrome 在启动时退出（${signal ?? code}）` }),
)

try {
  const tooLate = killAfter(STARTING_MS)
  await pipe.ask('Browser.getVersion')
  clearTimeout(tooLate)
  if (await isOneTooMany()) {
    // Closed in good order, it would take the other one's lock along.
    chrome.kill('SIGKILL')
    await end({})
  }
  const endpoint = await openDoor(pipe, new Visitors(askToClose))
  note = JSON.stringify({ profile, pid: process.pid, endpoint } satisfies KeeperNote)
  const unfinished = `${notePath}.${process.pid}`
  await writeFile(unfinished, note, { mode: 0o600 })
  await rename(unfinished, notePath)
  await tellStarter({ endpoint })
} catch (error) {
  await end({ failure: errorText(error) })
}

/** Of several that start at the same moment on a busy machine, two may open the profile. Its lock names the rightful one. */
async function isOneTooMany(): Promise<boolean> {
  const { processInfo } = await pipe.ask<{ processInfo: { type: string; id: number }[] }>('SystemInfo.getProcessInfo')
  const owner = await ownerOfProfile(profile)
  return owner !== undefined && !processInfo.some(({ id }) => id === owner)
}

function askToClose(): void {
  pipe.ask('Browser.close').catch(() => {})
  killAfter(CLOSING_MS)
}

async function end(report: KeeperReport): Promise<void> {
  try {
    // The next Chrome of this profile may have written its own already.
    if (note && readFileSync(notePath, 'utf8') === note) rmSync(notePath)
  } catch {
    // The profile has been deleted.
  }
  await tellStarter(report)
  process.exit()
}

/** It may be gone by now, or have its answer already. */
function tellStarter(report: KeeperReport): Promise<unknown> {
  return new Promise(done => {
    if (process.connected) process.send?.(report, undefined, undefined, done)
    else done(undefined)
  })
}
