import { errorText } from '../../../common/error-text'
import type { ColourReply, ColourRequest } from './colour-worker'
import { bundledLanguages } from './grammars'
import type { CodeTheme } from './highlighter'

let worker: Worker | undefined
let lastView = 0
/** The languages that the worker has been given. */
const taught = new Map<string, Promise<void>>()
const waiting = new Map<number, (reply: ColourReply) => void>()

const failure = (view: number, error: string): ColourReply => ({ view, pieces: [], complete: true, error })

/** The highlighter is large, and most answers hold no code, so it starts with the first request. */
function send(request: ColourRequest) {
  if (!worker) {
    worker = new Worker(new URL('./colour-worker.ts', import.meta.url), { type: 'module' })
    worker.onmessage = ({ data }: MessageEvent<ColourReply>) => waiting.get(data.view)?.(data)
    worker.onerror = () => {
      worker?.terminate()
      worker = undefined
      taught.clear()
      for (const [view, answer] of waiting) answer(failure(view, 'The highlighter has stopped'))
    }
  }
  worker.postMessage(request)
}

async function teach(language: string) {
  const load = bundledLanguages[language]
  if (!load) throw new Error('There are no colours for this language')
  send({ kind: 'learn', grammar: (await load()).default })
}

/** Fetches the colours of one view of code, one request at a time. */
export class CodeColours {
  private readonly view = ++lastView
  private isClosed = false

  constructor(
    private readonly language: string,
    private readonly theme: CodeTheme,
  ) {}

  /** Nothing once the view is closed. */
  async ask(code: string): Promise<ColourReply | undefined> {
    const { view, language, theme } = this
    try {
      if (!taught.has(language)) taught.set(language, teach(language))
      await taught.get(language)
      if (this.isClosed) return undefined
      const reply = await new Promise<ColourReply>(answer => {
        waiting.set(view, answer)
        send({ kind: 'colour', view, code, language, theme })
      })
      return this.isClosed ? undefined : reply
    } catch (error) {
      taught.delete(language)
      return failure(view, errorText(error))
    } finally {
      waiting.delete(view)
    }
  }

  close() {
    this.isClosed = true
    if (worker) send({ kind: 'forget', view: this.view })
  }
}
