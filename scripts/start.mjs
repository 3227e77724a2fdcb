// `npm start`: builds what changed and opens the program, with the local cloud beside it unless another one is set.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect } from 'node:net'
import { dirname, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { build } from './build.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')

const PORT_HELD_BY_STRANGER = 3
const WRONG_SETTINGS = 4
/** A cloud that keeps dying has a fault that no further start mends. */
const MOST_CLOUD_RESTARTS = 5
const CLOUD_RESTART_PAUSE_MS = 1_000

let cloud
/** The variables of the program's proxy, through which the local cloud reaches the provider of the models. */
let proxy
let hasEnded = false

const cloudAddress = readCloudAddress()
await build()
if (await needsLocalCloud()) {
  cloud = await startLocalCloud()
  // The program would give that stranger its login and conversations, and run the flows that come back.
  // Without its cloud, the program opens a window in which nobody can sign in.
  if ([PORT_HELD_BY_STRANGER, WRONG_SETTINGS].includes(cloud.exitCode)) process.exit(1)
}
let program = startProgram(process.argv.slice(2))
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => program.kill(signal))
if (cloud?.connected) void keepCloudRunning()

function startProgram(args) {
  // The key of the model's provider is for the local cloud alone.
  const own = Object.entries(process.env).filter(([name]) => !name.startsWith('KORVANE_PROVIDER_'))
  const child = spawn(process.execPath, [resolve(root, 'dist/main/index.js'), ...args], {
    env: Object.fromEntries(own),
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  })
  let restart
  child.on('message', message => {
    if (message.restart) restart = message.restart
    if (!message.proxy) return
    proxy = message.proxy
    tellCloudOfProxy()
  })
  child.on('exit', code => {
    if (restart) {
      program = startProgram(restart.slice(1))
      return
    }
    hasEnded = true
    if (cloud?.connected) cloud.disconnect()
    process.exitCode ??= code ?? 1
  })
  return child
}

function readCloudAddress() {
  const text = process.env.KORVANE_CLOUD_URL?.trim()
  if (!text) return undefined
  if (/^https?:\/\//i.test(text) && URL.canParse(text)) return new URL(text)
  console.error(`KORVANE_CLOUD_URL 应以 http:// 或 https:// 开头，例如 http://127.0.0.1:22100。现在的值是：${text}`)
  process.exit(1)
}

async function needsLocalCloud() {
  if (!cloudAddress) return true
  const { hostname, port } = cloudAddress
  return ['127.0.0.1', 'localhost'].includes(hostname) && !(await listens(hostname, Number(port)))
}

/** The program reads the account key from a file that the cloud writes at its first start, so it waits for it. */
async function startLocalCloud() {
  const child = spawn(process.execPath, [resolve(root, 'dist/cloud/index.js')], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    // A key meant for the whole group reaches the program first, which still saves to the cloud while it quits.
    detached: process.platform !== 'win32',
  })
  await new Promise(done => {
    child.once('message', done)
    child.once('exit', done)
  })
  return child
}

function tellCloudOfProxy() {
  if (proxy && cloud?.connected) cloud.send({ proxy })
}

async function keepCloudRunning() {
  for (let restarts = 0; ; restarts++) {
    if (cloud.exitCode === null && cloud.signalCode === null) await once(cloud, 'exit')
    if (hasEnded) return
    if (cloud.exitCode === PORT_HELD_BY_STRANGER) {
      process.exitCode = 1
      program.kill()
      return
    }
    if (restarts === MOST_CLOUD_RESTARTS) {
      console.error('本地云端多次意外退出，不再自动启动。请退出程序，再运行 npm start。')
      return
    }
    console.error('本地云端意外退出，正在重新启动。')
    await pause(restarts * CLOUD_RESTART_PAUSE_MS, undefined, { ref: false })
    if (hasEnded) return
    cloud = await startLocalCloud()
    tellCloudOfProxy()
    if (hasEnded && cloud.connected) cloud.disconnect()
  }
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
