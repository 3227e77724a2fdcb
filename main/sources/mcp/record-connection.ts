import { loadSourceConfig, saveSourceConfig } from '../../config/sources/sources'

/** Keeps with a source how its last connection went. The pages tell it where they list the source. */
export function recordConnection(workspaceRootPath: string, slug: string, fault?: string): void {
  const config = loadSourceConfig(workspaceRootPath, slug)
  if (!config) return
  const { connectionStatus, connectionError, ...others } = config
  if (fault !== undefined) {
    if (connectionStatus === 'failed' && connectionError === fault) return
    saveSourceConfig(workspaceRootPath, { ...others, connectionStatus: 'failed', connectionError: fault })
  } else if (connectionStatus === 'failed' || connectionStatus === 'error') {
    saveSourceConfig(workspaceRootPath, { ...others, connectionStatus: 'connected' })
  }
}

/** Whether the last conversation that tried found it out of order. */
export const hasFailedLast = (workspaceRootPath: string, slug: string): boolean =>
  loadSourceConfig(workspaceRootPath, slug)?.connectionStatus === 'failed'
