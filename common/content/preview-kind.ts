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

/** The first row counts whose media type or extension fits. */
const KIND_RULES: [kind: WorkspaceContentPreviewKind, mimeType: RegExp | null, path: RegExp | null][] = [
  ['image', /^image\//i, null],
  ['html', /^text\/html$/i, /\.html?$/i],
  ['pdf', /^application\/pdf$/i, /\.pdf$/i],
  ['markdown', /^text\/markdown$/i, /\.mdx?$/i],
  ['json', /^application\/json$/i, /\.json$/i],
  ['spreadsheet', /spreadsheet|excel/i, /\.(csv|xlsx?)$/i],
  ['code', null, /\.([jt]sx?|css|py|sql|xml|ya?ml)$/i],
  ['text', /^text\//i, null],
]

export const previewKind = (mimeType: string | null | undefined, path: string): WorkspaceContentPreviewKind =>
  KIND_RULES.find(([, type, name]) => type?.test(mimeType ?? '') || name?.test(path))?.[0] ?? 'file'
