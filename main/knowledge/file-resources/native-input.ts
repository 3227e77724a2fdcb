import type {
  DelimitedTextPreview,
  NativeFileInput,
  NativeFileInputIssue,
  TextEncodingName,
  TextHeadPreview,
} from '../../../common/knowledge/file-resources'

/** What becomes of a turn's files: contents that the model gets at once, and reasons why others are missing. */
export interface NativeInputResolution {
  inputs: NativeFileInput[]
  issues: NativeFileInputIssue[]
}

export interface NativeTextQueryRequest {
  resourceId: string
  expectedRevision: string
  query: 'text_head' | 'schema_sample'
  maxResultBytes: number
}

export type NativeTextQueryData = (TextHeadPreview | DelimitedTextPreview) & { encoding: TextEncodingName }

export interface NativeTextQueryResult {
  kind: 'inline'
  data: NativeTextQueryData
  /** Of the resource, when it was read. */
  revision: string
  truncated: boolean
}

export type FileResourceAudit = (event: string, details: Record<string, unknown>) => void
