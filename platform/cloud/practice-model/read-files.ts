/*
 * Turns the files attached to a message into an answer that quotes their beginnings. The list is
 * parsed from the turn's context, and files whose content didn't come with the message are first
 * read by tool calls. Asked to sum up, it goes on to a write step and a presenting step. Nothing
 * is stored between requests: each one rebuilds the same calls and report from the turn, and the
 * results so far decide what comes next.
 */
import { basename, join } from 'node:path'
import { cutText } from '../../../common/cut-text'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import type { ApiMessage } from '../../agent-sdk/messages-api'
import { withFreeName } from './call-tool'
import type { PracticeAnswer } from './practice-reply'
import type { CurrentTurn, ToolResult } from './request-words'

const QUOTED_CHARACTERS = 200

export interface TurnFile {
  resource: FileResourceRef
  nativeRepresentation: 'complete_text' | 'text_preview' | 'native_image' | 'none'
}

type ToolCall = NonNullable<PracticeAnswer['tools']>[number]
/** Nothing when the conversation doesn't offer the tool. */
type CallOf = (name: RegExp, input: Record<string, unknown>, purpose: string) => ToolCall | undefined

export function filesOf({ context }: CurrentTurn): TurnFile[] {
  try {
    // The array has to stand on one line right after the opening tag. Without such a block the
    // list is empty. The entries' shape is not checked.
    return JSON.parse(/^<file-resources>\n(\[.*\])$/m.exec(context)?.[1] ?? '[]')
  } catch {
    // The user wrote something that only looks like the program's block.
    return []
  }
}

/** An upload comes back in every later turn. What is mentioned is there for this message only. */
export function bringsNewFile(files: readonly TurnFile[], earlier: readonly ApiMessage[]): boolean {
  // An upload counts as new only while its id is absent from the earlier messages.
  const said = files.length > 0 ? JSON.stringify(earlier) : ''
  return files.some(({ resource }) => resource.originKind !== 'session_upload' || !said.includes(resource.id))
}

/** Names each file and quotes its beginning. Asked to sum up, it writes that down and presents it. */
export function tellOfFiles(whole: CurrentTurn, files: readonly TurnFile[], callOf: CallOf): PracticeAnswer {
  // Without a `dataFolderPath` line the folder is empty and the path becomes just the file name.
  const folder = /^dataFolderPath: (.+)$/m.exec(whole.context)?.[1] ?? ''
  const { turn, path } = withFreeName(whole, join(folder, '文件整理.md'))
  // `reads` keeps one place per file, with undefined where nothing is to be read, while `calls` is
  // packed.
  const reads = files.map(file => readingOf(file, callOf))
  const calls = reads.filter(call => call !== undefined)
  if (calls.length > 0 && turn.step === 0) return { text: '好的，我先看看文件。', tools: calls }

  // If files were read, the first step holds those results; otherwise the first step is already
  // the write.
  const [readResults = [], written, presented] = calls.length > 0 ? turn.steps : [[], ...turn.steps]
  const report = files
    .map((file, index) => {
      const read = reads[index]
      // Results are matched by position among the calls. For an image and two files to read,
      // `reads` is [undefined, A, B] and `calls` is [A, B], so the third file takes result 1.
      const content = describe(file, turn.context, read && readResults[calls.indexOf(read)])
      return `**${file.resource.displayName.replace(/[\\`*_[\]<>]/g, '\\$&')}**\n\n${content}`
    })
    .join('\n\n')
  const answer = (ending = '') => ({ text: `我收到了 ${files.length} 个文件：\n\n${report}\n\n${ending}`.trim() })
  if (!/整理|总结/.test(turn.words)) return answer()

  const failure = [...(written ?? []), ...(presented ?? [])].find(({ isError }) => isError)
  if (failure) return answer(`整理的结果没能交给您：\n\n${quote(failure.text)}`)
  const next = written
    ? callOf(/present_files$/, { paths: [path] }, '交付文件')
    : callOf(/^Write$/, { file_path: path, content: `# 文件整理\n\n${report}\n` }, '整理文件')
  // When the needed tool isn't offered, or the file was already presented, the turn ends with the
  // text below.
  if (next && !presented) return { tools: [next] }
  return answer(written && `这些开头已经写进了《${basename(path)}》。`)
}

function readingOf({ resource, nativeRepresentation }: TurnFile, callOf: CallOf): ToolCall | undefined {
  const { id: resourceId, revision: expectedRevision, inputPath, mediaKind } = resource
  // Only 'none' needs a tool; other content is looked for in the message, and an image is merely
  // acknowledged.
  if (nativeRepresentation !== 'none' || mediaKind === 'image') return undefined
  return inputPath
    ? callOf(/^Read$/, { file_path: inputPath, limit: 20 }, '读文件')
    : callOf(/file_resource_query$/, { resourceId, expectedRevision, query: 'text_head' }, '读文件')
}

function describe({ resource }: TurnFile, context: string, read: ToolResult | undefined): string {
  if (resource.mediaKind === 'image') return '图片收到了。'
  if (read?.isError) return `没有读出来：\n\n${quote(read.text)}`
  const text = read ? textOfResult(read.text) : textInMessage(context, resource.id)
  return text.trim() ? quote(text) : '里面没有我能读的文字。'
}

function textInMessage(context: string, resourceId: string): string {
  const block = context
    .split('<file-resource-text metadata=')
    .slice(1)
    .find(text => text.slice(0, text.indexOf('\n')).includes(resourceId))
  return block ? textOfResult(block.slice(block.indexOf('\n') + 1, block.indexOf('\n</file-resource-text>'))) : ''
}

/** Without the JSON of a query or a preview, and without what `Read` puts around the lines. */
function textOfResult(result: string): string {
  // Takes up to 400 characters or whole escapes, so the cut never splits an escape, and leaves out
  // the closing quote, which is added back before parsing.
  const head = /"textHead": ?("(?:[^"\\\n]|\\["\\nrt]){0,400})/.exec(result)?.[1]
  return head ? JSON.parse(`${head}"`) : result.replace(/^ *\d+\t|^\[The file has .*$/gm, '')
}

function quote(text: string): string {
  const whole = text.trim()
  const beginning = cutText(whole, QUOTED_CHARACTERS)
  // Fences inside the text are replaced, or they would close the quotation early.
  return `\`\`\`text\n${beginning.replaceAll('```', "'''")}${beginning === whole ? '' : '…'}\n\`\`\``
}
