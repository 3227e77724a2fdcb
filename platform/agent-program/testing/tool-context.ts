/*
 * Gives a built-in tool a temporary folder and a ready context, runs it there and turns its
 * outcome into one string to compare. The context, its session store and the list of ended
 * background jobs last as long as the bed, so successive runs share them. `dispose` has to be
 * called at the end to remove the folder.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { BackgroundWork } from '../background-work'
import { SessionStore } from '../session-store'
import type { BackgroundJobEnd, BuiltInTool, ToolContext } from '../tools/tool-types'

/** A tool call's surroundings in folders of their own. What a tool asks of the program is given by the test. */
export class ToolTestBed {
  /**
   * The temporary folder can lie behind a symbolic link, as on macOS; resolving it keeps expected
   * paths equal to those a tool resolves itself.
   */
  readonly root = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-tools-')))
  readonly cwd = join(this.root, 'work')
  readonly ends: (BackgroundJobEnd & { id: string })[] = []
  readonly context: ToolContext & { knownFiles: SessionStore }

  constructor(given: Partial<ToolTestBed['context']> = {}) {
    mkdirSync(this.cwd)
    // Rejects when called, not when the bed is built, so just the tests that reach it need to pass
    // their own.
    const notExpected = () => Promise.reject(new Error('The test gives no answer to this'))
    // `given` is spread last and replaces whole entries: passing `options` drops the defaults
    // inside it. The config folder is named here but not created.
    this.context = {
      toolUseId: 'toolu_1',
      sessionId: 'session-1',
      cwd: this.cwd,
      env: { ...process.env },
      options: { mcpServers: {}, hooks: [], canUseTool: false, readableFiles: false },
      configFolder: join(this.root, 'config'),
      signal: new AbortController().signal,
      skills: [],
      background: new BackgroundWork((job, end) => void this.ends.push({ id: job.id, ...end })),
      knownFiles: new SessionStore(),
      readableFiles: async paths => paths,
      ask: notExpected,
      runConversation: notExpected,
      callHook: async () => ({ continue: true }),
      ...given,
    }
  }

  /** A response with this call alone. Gives the answer's text; a failed call gives "[failed] " and its text. */
  async run(tool: BuiltInTool, input: Record<string, unknown>): Promise<string> {
    this.context.knownFiles.append({ type: 'assistant', id: '', model: '', content: [], contextTokens: 0 })
    try {
      // The `await` keeps a rejection inside this `try`.
      const { content, isError } = await tool.run(input, this.context)
      // Blocks other than text add nothing, and texts join without a separator.
      const text = typeof content === 'string' ? content : content.map(b => (b.type === 'text' ? b.text : '')).join('')
      return isError ? `[failed] ${text}` : text
    } catch (error) {
      // A thrown error reads the same as a returned `isError`, so tests can't tell them apart.
      return `[failed] ${errorText(error)}`
    }
  }

  dispose(): void {
    rmSync(this.root, { recursive: true, force: true })
  }
}
