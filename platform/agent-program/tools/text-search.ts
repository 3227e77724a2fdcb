export interface TextQuery {
  /** A regular expression. */
  pattern: string
  ignoreCase: boolean
  /** Lets the pattern reach over line ends. */
  multiline: boolean
  /** Which files to search, such as "*.ts". */
  glob?: string
  /** How many lines to show around a match. */
  context: number
}

export interface FileMatches {
  path: string
  matchCount: number
  lines: { number: number; text: string; isMatch: boolean }[]
}

/** Two ways to search: with ripgrep, and without it. */
export interface TextSearch {
  /** All files below a folder with a match; a file instead of a folder is searched itself. */
  findFiles(query: TextQuery, place: string): Promise<string[]>
  readMatches(query: TextQuery, files: string[]): Promise<FileMatches[]>
}
