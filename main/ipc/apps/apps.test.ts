/*
 * Checks which files the upload channel hands to the upload service, using real files in a
 * temporary folder and a fake service. The environment is pointed at subfolders, so that the test
 * decides where the home, temporary and secret folders lie.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { assets } from '../../../common/ipc/channels/apps'
import { createInMemoryShell, type InMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import type { AssetUploadService } from '../../cloud/uploads'
import { pageApi } from '../testing'
import { registerAssetIpc } from './asset-ipc'

let folder: string
let shell: InMemoryShell
beforeEach(() => {
  // The system's temporary folder may itself be a link, as on macOS. The last check compares
  // resolved paths, so the folder is resolved first.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-upload-ipc-')))
  vi.spyOn(console, 'info').mockImplementation(() => {})
  shell = createInMemoryShell({ userData: folder })
  installDesktopShell(shell)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

it('publishes a file from anywhere, but neither keys nor stored secrets', async () => {
  // The order matters: `disk` must exist before `disk/security` can be made in it.
  for (const name of ['home', 'tmp', 'disk', 'disk/security']) mkdirSync(join(folder, name))
  for (const [name, path] of [
    ['HOME', 'home'],
    ['TMPDIR', 'tmp'],
    ['KORVANE_SECURITY_HOME', 'disk/security'],
  ] as const) {
    // With home and temporary folder elsewhere, files in `disk` lie in neither of them, which is
    // what makes them files from anywhere.
    vi.stubEnv(name, join(folder, path))
  }
  const upload = vi.fn<AssetUploadService['upload']>(async ({ name }) => ({
    success: true,
    downloadUrl: 'https://files/1',
    fileName: name,
  }))
  registerAssetIpc({ upload } as Partial<AssetUploadService> as AssetUploadService)
  const page = pageApi(shell.page, assets)
  const send = (path: string) => {
    writeFileSync(join(folder, path), '')
    return page.upload({ path: join(folder, path), name: 'a', type: 'image/png' })
  }
  expect(await send('disk/icon.png')).toMatchObject({ downloadUrl: 'https://files/1' })
  for (const path of ['disk/server.pem', 'disk/security/profile']) {
    await expect(send(path)).rejects.toThrow('OSS 上传过程出错: Access denied: cannot read sensitive files')
  }
  // Only the icon got through; the two refused files never reached the service.
  expect(upload).toHaveBeenCalledTimes(1)

  symlinkSync(join(folder, 'disk/icon.png'), join(folder, 'link.png'))
  await page.upload({ path: join(folder, 'link.png'), name: 'a', type: 'image/png' })
  // The service receives the target and not the link, so what was checked is also what is read.
  expect(upload.mock.lastCall?.[0].path).toBe(join(folder, 'disk/icon.png'))
})
