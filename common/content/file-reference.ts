/** Names a content file without its place on disk. */
export type WorkspaceContentFileReference =
  | { kind: 'source'; worksetId: string; revisionId: string; path: string }
  | { kind: 'candidate'; derivedFileId: string }
  | { kind: 'delivery'; artifactId: string }
