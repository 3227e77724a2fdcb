/** Where a file comes from. */
export type FileOriginKind = 'session_upload' | 'material' | 'knowledge_source' | 'artifact' | 'derived'

export type FileCapability = 'inspect' | 'read' | 'query' | 'transform' | 'export'

/** A file handed to the model and its tools, without the place it comes from. */
export interface FileResourceRef {
  schemaVersion: 1
  /** "file_res_" and 32 hexadecimal digits. */
  id: string
  uri: string
  revision: string
  originKind: FileOriginKind
  displayName: string
  mediaKind: string
  mimeType: string
  sizeBytes: number
  state: 'ready' | 'locked' | 'unavailable'
  capabilities: FileCapability[]
  /** The turn's own read-only copy, once there is one. */
  inputPath?: string
}

/** What a turn does with its files: answer one bounded question, or work on them. */
export type FileResourceOperation = 'query' | 'transform'

export type TextEncodingName =
  'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030' | 'big5' | 'shift_jis' | 'euc-jp' | 'euc-kr' | 'windows-1252'

export interface DelimitedTextPreview {
  delimiter: string
  columns: string[]
  sampleRows: string[][]
  estimatedRowCount: number
  estimateConfidence: 'medium' | 'low'
}

/** Whole lines from the head of a text. */
export interface TextHeadPreview {
  textHead: string
}

interface NativeInputFields {
  resourceId: string
  revision: string
  displayName: string
  mimeType: string
}

export interface CompleteTextInput extends NativeInputFields {
  kind: 'text'
  representation: 'complete'
  complete: true
  text: string
  byteLength: number
  encoding: 'utf-8'
  truncated: false
}

export interface TextPreviewInput extends NativeInputFields {
  kind: 'text'
  representation: 'preview'
  complete: false
  encoding: TextEncodingName
  sourceSizeBytes: number
  sampledBytes: number
  injectedBytes: number
  truncated: true
  preview: DelimitedTextPreview | TextHeadPreview
}

export interface ImageInput extends NativeInputFields {
  kind: 'image'
  mimeType: 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'
  bytes: Uint8Array
  byteLength: number
  /** The stored bytes, or a copy that fits the provider's limits. */
  representation: 'original' | 'provider_optimized'
}

/** A file's content that goes to the model directly. */
export type NativeFileInput = CompleteTextInput | TextPreviewInput | ImageInput

/** Why a file's content does not go to the model directly, and what remains. */
export interface NativeFileInputIssue {
  resourceId: string
  revision: string
  code: 'FILE_NATIVE_INPUT_BUDGET_EXCEEDED' | 'FILE_NATIVE_INPUT_INVALID_MEDIA' | 'FILE_NATIVE_INPUT_UNSUPPORTED'
  message: string
  fallback: 'shell' | 'switch_model'
}
