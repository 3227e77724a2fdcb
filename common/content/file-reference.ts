/** Names a content file without its place on disk. */
export type WorkspaceContentFileReference =
  | { kind: 'source'; worksetId: string; revisionId: string; path: string }
  | { kind: 'candidate'; derivedFileId: string }
  | { kind: 'delivery'; artifactId: string }

export const WORKSPACE_CONTENT_READ_MODES = ['text', 'data-url', 'binary'] as const

/** What was read of a file, in the form that was asked for. */
export type WorkspaceContentRead = (
  | { mode: 'text'; text: string }
  | { mode: 'data-url'; dataUrl: string }
  | { mode: 'binary'; bytes: Uint8Array }
) & {
  /** What the reader must know of the file, such as that the user's own one lies elsewhere. */
  notice?: string
}
