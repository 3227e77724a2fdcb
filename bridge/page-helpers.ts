/*
 * Puts together two small helper objects for pages, out of the generic channel bridge, the upload
 * method of the asset family and functions of the desktop shell.
 */
import { assets } from '../common/ipc/channels/apps'
import type { PageHelpers, ShellToolkitBridge } from '../common/ipc/window'
import { filePath, log, openExternal, platformName } from '../platform/desktop-shell/bridge'
import { bindFamily } from './bind-family'
import { genericChannelBridge } from './generic-channel-bridge'

export const shellToolkitBridge: ShellToolkitBridge = {
  channel: { invoke: genericChannelBridge.invoke, on: genericChannelBridge.on },
  process: { platform: platformName },
  log,
}

export const pageHelpers: PageHelpers = {
  doOssUpload: bindFamily(assets).upload,
  // Anything but a File gives an empty path and never reaches the shell.
  getFilePath: file => (file instanceof File ? filePath(file) : ''),
  openExternal,
}
