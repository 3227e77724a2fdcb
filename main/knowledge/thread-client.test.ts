/*
 * Runs the client against a real worker whose script is written to a temporary folder. Only the
 * global timers are faked, so the idle time can pass at once while messages still travel between
 * real threads.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { KnowledgeThreadClient } from './thread-client'

/**
 * The answer is the thread's own id, so equal answers prove that the same worker gave them.
 */
const SCRIPT = `
const { parentPort, threadId } = require('node:worker_threads')
parentPort.on('message', ({ id, input }) => input[0] === 'die' ? process.exit(1) : parentPort.postMessage({ id, value: threadId }))`

it('starts another thread after one has died, and none after its end', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-thread-'))
  writeFileSync(join(folder, 'thread.cjs'), SCRIPT)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    rmSync(folder, { recursive: true })
  })
  const client = new KnowledgeThreadClient(join(folder, 'thread.cjs'))
  const ask = (word = '') => client.call('answerKnowledgeQuery', [word])
  const first = await ask()
  await expect(ask('die')).rejects.toThrow('处理中断')
  const second = await ask()
  expect(second).not.toBe(first)
  // A question that comes while the thread is about to rest keeps it.
  vi.advanceTimersByTime(5 * 60_000)
  // The timer has just sent its flush. Both questions raise the last id beyond it, so the thread
  // isn't stopped.
  expect([await ask(), await ask()]).toEqual([second, second])
  await client.end()
  await expect(ask()).rejects.toThrow('正在退出')
})
