import { errorText } from '../../common/error-text'
import { createSystem } from '../desktop-shell/system'
import { isOwnCloudRunning, noteRunning } from './running-note'
import { DEFAULT_PORT, startCloud } from './server'
import { WrongSettings } from './settings'
import { cloudDataFolder } from './settings-file'

// The local cloud as a program of its own. Whoever starts it with an IPC channel hears `{ url, inboxUrl }` when it is
// ready, may tell it the program's `{ proxy }`, and ends it by closing the channel. It exits with 3 when a stranger holds its port, with 4 when its settings are
// wrong.

const WRONG_SETTINGS = 4

const system = createSystem()

/** The program looks for it at KORVANE_CLOUD_URL, so that is where it listens when the address is this machine's. */
function wantedPort(): number {
  const address = process.env.KORVANE_CLOUD_URL?.trim() || 'http://127.0.0.1'
  if (!URL.canParse(address)) {
    console.error(`KORVANE_CLOUD_URL 应以 http:// 开头。现在的值是：${address}`)
    process.exit(WRONG_SETTINGS)
  }
  const { hostname, port } = new URL(address)
  return (['127.0.0.1', 'localhost'].includes(hostname) && Number(port)) || DEFAULT_PORT
}

const port = wantedPort()

try {
  const cloud = await startCloud({
    port,
    controlSecret: process.env.KORVANE_CLOUD_CONTROL || undefined,
    openPage: address =>
      void system.openExternal(address).catch(() => console.log(`无法打开浏览器。验证码在这里：${address}`)),
  })
  noteRunning(cloudDataFolder(), port)
  console.log(`本地云端已启动：${cloud.url}\n验证码会显示在：${cloud.inboxUrl}`)
  const end = () => void cloud.close().then(() => process.exit(0))
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end)
  if (process.send) {
    process.once('disconnect', end)
    process.on('message', (message: { proxy: Record<string, string> }) => void cloud.setProxy(message.proxy))
    process.send({ url: cloud.url, inboxUrl: cloud.inboxUrl })
  }
} catch (error) {
  const isTaken = error instanceof Error && 'code' in error && error.code === 'EADDRINUSE'
  if (isTaken && !isOwnCloudRunning(cloudDataFolder(), port)) {
    console.error(
      `本地云端的端口 ${port} 已被其他程序或用户占用。请关闭它，或换一个端口启动：KORVANE_CLOUD_URL=http://127.0.0.1:${port + 1} npm start`,
    )
    process.exit(3)
  }
  console.error(isTaken ? '本地云端已经在运行。' : `本地云端无法启动：${errorText(error)}`)
  process.exit(error instanceof WrongSettings ? WRONG_SETTINGS : 1)
}
