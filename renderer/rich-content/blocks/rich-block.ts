/** What a fenced block that shows more than its code is given. */
export interface RichBlockProps {
  /** The text inside the fence. */
  code: string
  className?: string
  /** Whether the answer is still being written here, so that the text may be cut off anywhere. */
  growing?: boolean
}
