/*
 * Defines how the managed files of a session are written, read and deleted, and holds the port
 * that provides the implementation. Files are written and read by session, kind and relative path,
 * but deleted by the `fileAssetId` that `write` returns.
 */
import { installOnce } from '../../store/install-once'

export type SessionContentKind = 'attachment' | 'download' | 'large_response' | 'note'

export interface SessionContentAddress {
  sessionId: string
  kind: SessionContentKind
  relativeFilePath: string
}

export interface SessionContentWrite extends SessionContentAddress {
  data: Uint8Array | string
  mimeType?: string
  replace?: boolean
}

/** The managed files of a session. */
export interface ManagedSessionContentStore {
  write(file: SessionContentWrite): { fileAssetId: string; absolutePath: string }
  read(address: SessionContentAddress): Uint8Array | undefined
  delete(fileAssetId: string): void
}

const port = installOnce<ManagedSessionContentStore>('Managed Session Content Store is not configured')

export const configureManagedSessionContentStore = port.install
export const getManagedSessionContentStore = port.reach
