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
  /** No more matching lines of a file are needed; with 0 they are only counted, all of them. */
  mostLines: number
}

export interface FileMatches {
  path: string
  matchCount: number
  /** The column is where the first match begins. */
  lines: { number: number; text: string; isMatch: boolean; column?: number }[]
}

/** Two ways to search: with ripgrep, and without it. */
export interface TextSearch {
  /** All files below a folder with a match; a file instead of a folder is searched itself. */
  findFiles(query: TextQuery, place: string): Promise<string[]>
  readMatches(query: TextQuery, files: string[]): Promise<FileMatches[]>
}
