// `npm start`: builds what changed and opens the program, with the local cloud beside it unless another one is set.
import { spawn } from 'node:child_process'
import { connect } from 'node:net'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from './build.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')

const PORT_HELD_BY_STRANGER = 3

await build()
const cloud = await startLocalCloud()
let program = startProgram(process.argv.slice(2))
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => program.kill(signal))

function startProgram(args) {
  const child = spawn(process.execPath, [resolve(root, 'dist/main/index.js'), ...args], {
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  })
  let restart
  child.on('message', message => {
    restart = message?.restart
  })
  child.on('exit', code => {
    if (restart) {
      program = startProgram(restart.slice(1))
      return
    }
    if (cloud?.connected) cloud.disconnect()
    process.exitCode = code ?? 1
  })
  return child
}

/** The program reads the account key from a file that the cloud writes at its first start, so it waits for it. */
async function startLocalCloud() {
  if (process.env.KORVANE_CLOUD_URL) {
    const { hostname, port } = new URL(process.env.KORVANE_CLOUD_URL)
    if (!['127.0.0.1', 'localhost'].includes(hostname) || (await listens(hostname, Number(port)))) return undefined
  }
  const child = spawn(process.execPath, [resolve(root, 'dist/cloud/index.js')], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    // A key meant for the whole group reaches the program first, which still saves to the cloud while it quits.
    detached: process.platform !== 'win32',
  })
  await new Promise(done => {
    child.once('message', done)
    child.once('exit', done)
  })
  // The program would give that stranger its login and conversations, and run the flows that come back.
  if (child.exitCode === PORT_HELD_BY_STRANGER) process.exit(1)
  return child.connected ? child : undefined
}

function listens(host, port) {
  return new Promise(done => {
    const socket = connect({ host, port, timeout: 1000 })
    const answer = value => {
      socket.destroy()
      done(value)
    }
    socket.once('connect', () => answer(true))
    socket.once('error', () => answer(false))
    socket.once('timeout', () => answer(false))
  })
}
