import { createHighlighterCoreSync, type GrammarState } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import githubDark from 'shiki/themes/github-dark.mjs'
import githubLight from 'shiki/themes/github-light.mjs'
import { bundledLanguages } from './grammars'

export type CodeTheme = 'light' | 'dark'

/** Neighbouring signs of one look. */
export interface CodeRun {
  text: string
  /** Missing for signs in the colour of all text. */
  colour?: string
  italic?: boolean
}

/** Colours whole lines; `state` says what is still open from the lines before, such as a comment. */
export type ColourLines = (text: string, state?: GrammarState) => { runs: CodeRun[]; state?: GrammarState }
export type { GrammarState }

const highlighter = createHighlighterCoreSync({
  themes: [githubLight, githubDark],
  langs: [],
  // The content policy of the pages refuses WebAssembly.
  engine: createJavaScriptRegexEngine({ forgiving: true }),
})

/** The light theme is made for white, and our code stands on grey. */
const DARKER = { '#d73a49': '#c42b3a', '#e36209': '#b04a00', '#22863a': '#1c7532', '#6a737d': '#616a73' }

/** Beyond this a line is data, not code, and would hold the page for long. */
const LONGEST_LINE = 5_000

/** Fetches a language's grammar on its first use. */
export async function loadColours(language: string, theme: CodeTheme): Promise<ColourLines> {
  const grammar = bundledLanguages[language]
  if (!grammar) throw new Error('There are no colours for this language')
  await highlighter.loadLanguage(grammar)
  const themeName = `github-${theme}`
  const plain = highlighter.getTheme(themeName).fg.toLowerCase()
  return (text, state) => {
    const lines = highlighter.codeToTokensBase(text, {
      lang: language,
      theme: themeName,
      grammarState: state,
      colorReplacements: theme === 'light' ? DARKER : undefined,
      tokenizeMaxLineLength: LONGEST_LINE,
    })
    const runs: CodeRun[] = []
    for (const [index, tokens] of lines.entries()) {
      if (index > 0) add(runs, { text: '\n' })
      for (const { content, color = plain, fontStyle = 0 } of tokens) {
        const colour = color.toLowerCase() === plain ? undefined : color
        // Blanks have no colour of their own, and fewer runs draw faster.
        add(runs, { text: content, colour, italic: fontStyle > 0 && (fontStyle & 1) === 1 })
      }
    }
    return { runs, state: highlighter.getLastGrammarState(lines) }
  }
}

function add(runs: CodeRun[], run: CodeRun) {
  const last = runs.at(-1)
  if (last && (!run.text.trim() || (last.colour === run.colour && Boolean(last.italic) === Boolean(run.italic))))
    last.text += run.text
  else runs.push(run)
}
