import { mkdtemp, rm, stat, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { cutText } from '../../../common/cut-text'
import {
  DOCUMENT_WORKER_ENV,
  type DocumentWorkerRun,
  obstacleOf,
  runDocumentWorker,
  type TextObstacle,
} from '../../document-worker'
import { setting } from '../environment'
import { judgedPlaceOf, withOpenFiles } from '../judged-paths'
import type { ToolContext } from './tool-types'

const LONGEST_LINE = 2_000
const USE_A_SCRIPT = 'Use a script with a library for the format'

/** A model reads a long document piece by piece. The program lives for one turn, and these with it. */
const conversions = new Map<string, Promise<DocumentWorkerRun>>()

/** The lines of a PDF, Word, Excel or PowerPoint file. Errors tell the model what else it can do. */
export async function readDocumentLines(path: string, context: Pick<ToolContext, 'env' | 'signal'>): Promise<string[]> {
  const run = await convert(path, context)
  if (run.end === 'text' && run.markdown.trim()) return run.markdown.trimEnd().split('\n').flatMap(wrap)
  throw new Error(`${path} ${WORDS[obstacleOf(run) ?? 'no-text']}`)
}

const WORDS: Record<TextObstacle, string> = {
  'no-text': `holds no text; it may be a scan or only pictures. ${USE_A_SCRIPT} to get at them.`,
  'too-large': `is too large to be read as a whole. ${USE_A_SCRIPT} to read the part that you need.`,
  timeout: `took too long to read. ${USE_A_SCRIPT} to read the part that you need.`,
  empty: 'is empty. Ask for another copy.',
  locked: 'is encrypted. Ask for its password, or for a copy without one.',
  damaged: `is damaged or encrypted and can't be read. ${USE_A_SCRIPT}, or ask for another copy.`,
}

async function convert(path: string, { env, signal }: Pick<ToolContext, 'env' | 'signal'>) {
  const script = setting(env, DOCUMENT_WORKER_ENV)
  if (!script) throw new Error(`${path} has to be converted to text first. ${USE_A_SCRIPT}.`)
  const { size, mtimeMs } = await stat(path)
  const key = [path, size, mtimeMs].join('\0')
  const conversion = conversions.get(key) ?? convertJudged(script, path, signal)
  conversions.set(key, conversion)
  return conversion.catch(error => {
    conversions.delete(key)
    throw error
  })
}

/** The worker is another program, and opens the document a little later. */
function convertJudged(script: string, path: string, signal: AbortSignal): Promise<DocumentWorkerRun> {
  const realPath = judgedPlaceOf(path)
  return withOpenFiles([realPath], async ([opened]) => {
    if (!opened) throw new Error(`${path} cannot be opened.`)
    if (opened === realPath) return runDocumentWorker(script, path, { signal })
    const folder = await mkdtemp(join(tmpdir(), `korvane-document-korvane${process.pid}-`))
    try {
      // It knows the type by the name, and shows the model the name.
      const named = join(folder, basename(path))
      await symlink(opened, named)
      return await runDocumentWorker(script, named, { signal })
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  })
}

/** A paragraph is one line, and nothing of it may be lost. It breaks behind a blank if there is one near. */
function wrap(paragraph: string): string[] {
  const lines: string[] = []
  let rest = paragraph
  while (rest.length > LONGEST_LINE) {
    const most = cutText(rest, LONGEST_LINE)
    const afterBlank = most.lastIndexOf(' ') + 1
    const length = afterBlank > LONGEST_LINE - 100 ? afterBlank : most.length
    lines.push(rest.slice(0, length))
    rest = rest.slice(length)
  }
  return [...lines, rest]
}
