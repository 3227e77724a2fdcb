import type { StoredAttachment, UploadDescriptor } from '../../sessions/session-types'
import { request, sessionRequest } from '../contract'

/** The way of a file into a message: picked, looked at, then stored with the session that gets the message. */
export const files = {
  /** The paths that the user picked; each may be looked at once, wherever it lies. */
  openAttachmentDialog: request<[], string[]>('file:openDialog'),
  /** Null for a file that can't be attached. `explicitSelection`: the user dropped it onto the page. */
  inspectUploadFile: request<[path: string, options?: { explicitSelection?: boolean }], UploadDescriptor | null>(
    'file:inspectUploadFile',
  ),
  storeAttachment: sessionRequest<[uploadId: string], StoredAttachment>('file:storeAttachment'),
}

export const fileActions = {
  openFile: request<[path: string], void>('ai:open-file'),
  openFileExternal: request<[path: string], void>('ai:open-file-external'),
  /** Opens http and https addresses in the user's browser and ignores everything else. */
  openUrl: request<[url: string], void>('ai:open-url'),
  /** Shows the file in the system's file manager. */
  revealInFinder: request<[path: string], void>('ai:reveal-in-finder'),
  readFileUtf8: request<[path: string], string>('ai:read-file-utf8'),
  readFileDataUrl: request<[path: string], string>('ai:read-file-data-url'),
  readFileBinary: request<[path: string], Uint8Array>('ai:read-file-binary'),
}
