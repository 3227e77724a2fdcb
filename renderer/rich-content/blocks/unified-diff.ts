/**
 * Makes a diff that the viewer can read out of what models write: hunks without file names, changed lines without a
 * hunk, counts that are wrong or not yet right. A sound diff stays as it is.
 */
export function ensureUnifiedDiffFormat(text: string): string {
  const lines = text.replace(/\r\n/g, '\n').replace(/\n+$/, '').split('\n')
  const patch: string[] = []
  let hunk: Hunk | undefined
  let hasFile = false
  const endHunk = () => {
    if (hunk) patch.push(headOf(hunk), ...hunk.lines)
    hunk = undefined
  }
  for (const [index, line] of lines.entries()) {
    const startsNames = line.startsWith('--- ') && lines[index + 1]?.startsWith('+++ ')
    const isSecondName = line.startsWith('+++ ') && patch.at(-1)?.startsWith('--- ') && !hunk
    if (line.startsWith('diff ') || startsNames || isSecondName) {
      endHunk()
      hasFile = true
      patch.push(line)
      continue
    }
    const head = /^@@(?: -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@)?(.*)/.exec(line)
    if (!hunk && !head && hasFile && !/^[-+ ]/.test(line)) {
      // "index", "new file mode" and the like.
      patch.push(line)
      continue
    }
    if (!hasFile) {
      patch.push('--- a/file', '+++ b/file')
      hasFile = true
    }
    if (head) {
      endHunk()
      hunk = { oldStart: head[1] ?? '1', newStart: head[2] ?? '1', note: head[1] ? (head[3] ?? '') : '', lines: [] }
      continue
    }
    hunk ??= { oldStart: '1', newStart: '1', note: '', lines: [] }
    hunk.lines.push(/^[-+ \\]/.test(line) ? line : ` ${line}`)
  }
  endHunk()
  return `${patch.join('\n')}\n`
}

interface Hunk {
  oldStart: string
  newStart: string
  /** What stands behind the head, mostly the name of a function. */
  note: string
  lines: string[]
}

function headOf({ oldStart, newStart, note, lines }: Hunk): string {
  const count = (mark: string) => lines.filter(line => line.startsWith(' ') || line.startsWith(mark)).length
  const range = (start: string, length: number) => (length === 1 ? start : `${start},${length}`)
  return `@@ -${range(oldStart, count('-'))} +${range(newStart, count('+'))} @@${note}`
}
