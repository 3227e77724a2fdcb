export interface RevisionDiffLimits {
  maxFiles?: number
  maxHunksPerFile?: number
  maxReturnedLines?: number
  maxEncodedBytes?: number
  /** Only this path. */
  path?: string
}

export interface RevisionDiff {
  worksetId: string
  fromRevisionId: string | null
  toRevisionId: string
  /** The three numbers count what a limit left out too. */
  filesChanged: number
  additions: number
  deletions: number
  truncated: boolean
  files: RevisionDiffFile[]
}

export interface RevisionDiffFile {
  path: string
  /** Only for a rename. */
  previousPath?: string
  status: 'added' | 'deleted' | 'modified' | 'renamed'
  kind: 'text' | 'binary'
  additions?: number
  deletions?: number
  hunks?: DiffHunk[]
  binaryChange?: BinaryChange
}

/** Pages don't get the hashes. */
export interface BinaryChange {
  mediaType: string
  beforeBytes?: number
  beforeHash?: string
  afterBytes?: number
  afterHash?: string
}

export interface DiffHunk {
  oldStart: number
  oldLines: number
  newStart: number
  newLines: number
  /** Each begins with "+", "-" or a space. */
  lines: string[]
  truncated: boolean
}
