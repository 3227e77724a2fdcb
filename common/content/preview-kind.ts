/** How a content file can be looked at, which is also what an artifact mention may name. */
export const WORKSPACE_CONTENT_PREVIEW_KINDS = [
  'image',
  'markdown',
  'html',
  'pdf',
  'spreadsheet',
  'json',
  'text',
  'code',
  'file',
] as const

export type WorkspaceContentPreviewKind = (typeof WORKSPACE_CONTENT_PREVIEW_KINDS)[number]

const KINDS: ReadonlySet<string> = new Set(WORKSPACE_CONTENT_PREVIEW_KINDS)

export const isWorkspaceContentPreviewKind = (kind: string): kind is WorkspaceContentPreviewKind => KINDS.has(kind)
