// A stand-in for the agent program: it plays the steps that the prompt holds as JSON
// and puts what it heard from its parent into the final result.
import { spawn } from 'node:child_process'
import { writeSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'

/**
 * Written synchronously, so a frame sent just before `process.exit` is not lost in a buffer.
 */
const send = frame => writeSync(1, `${JSON.stringify(frame)}\n`)
const sendMessage = message => send({ type: 'message', message: { session_id: 's1', uuid: 'u1', ...message } })

const heard = { execArgv: process.execArgv, environment: process.env.FAKE, answers: [], interrupted: false }
const waiting = new Map()
let interrupted
const interruption = new Promise(resolve => {
  interrupted = resolve
})

async function play(steps) {
  // The questions go out together, before any step is played. Ids count only the `ask` steps: a
  // message followed by two questions gives 0 and 1.
  const asked = steps
    .filter(step => step.ask)
    .map(({ ask }, id) => {
      send({ type: 'ask', id, question: ask })
      return new Promise(resolve => waiting.set(id, resolve))
    })
  heard.answers = await Promise.all(asked)
  for (const step of steps) {
    if (step.message) sendMessage(step.message)
    if (step.deltas) {
      for (let i = 0; i < step.deltas; i++) {
        const delta = { type: 'text_delta', text: `${i} ` }
        sendMessage({ type: 'stream_event', event: { type: 'content_block_delta', index: 0, delta } })
        if (step.pace) await pause(step.pace)
      }
    }
    if (step.noise) writeSync(1, `${step.noise}\n`)
    if (step.stderr) writeSync(2, step.stderr)
    if (step.shell) {
      const shell = spawn('sh', ['-c', step.shell], { stdio: ['ignore', 'pipe', 'ignore'] })
      // The first output shows that the shell is running; then both process ids travel in the
      // `tools` of an init message.
      await new Promise(resolve => shell.stdout.once('data', resolve))
      sendMessage({ type: 'system', subtype: 'init', tools: [String(process.pid), String(shell.pid)] })
    }
    // A settled promise stays settled, so an interrupt that came before this step counts too.
    if (step.untilInterrupted) await interruption
    // Ends the play without a result, while the loop over stdin keeps the program alive.
    if (step.forever) return
    if (step.exit !== undefined) process.exit(step.exit)
  }
  sendMessage({ type: 'result', subtype: 'success', is_error: false, structured_output: heard })
}

for await (const line of createInterface({ input: process.stdin })) {
  const frame = JSON.parse(line)
  if (frame.type === 'start') heard.options = frame.options
  // Not awaited, because the answers and the interrupt that `play` waits for arrive through this
  // same loop.
  if (frame.type === 'user') play(JSON.parse(frame.message.message.content))
  if (frame.type === 'answer') waiting.get(frame.id)(frame.answer ?? { failure: frame.failure })
  if (frame.type === 'status') {
    send({ type: 'answer', id: frame.id, answer: [{ name: 'files', status: 'connected' }] })
  }
  if (frame.type === 'interrupt') {
    heard.interrupted = true
    interrupted()
  }
}
// Once stdin is closed the program ends, even if a pause or a shell would keep it running.
process.exit(0)
