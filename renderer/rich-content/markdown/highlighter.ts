import { createHighlighterCoreSync, type GrammarState, type LanguageRegistration } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import githubDark from 'shiki/themes/github-dark.mjs'
import githubLight from 'shiki/themes/github-light.mjs'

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

export const learnGrammar = (grammar: LanguageRegistration[]) => highlighter.loadLanguageSync(grammar)

const made = new Map<string, ColourLines>()

/** Always the same function for a language, whose grammar must have been learnt. */
export function coloursOf(language: string, theme: CodeTheme): ColourLines {
  const key = `${theme} ${language}`
  const colours = made.get(key) ?? makeColours(language, theme)
  made.set(key, colours)
  return colours
}

function makeColours(language: string, theme: CodeTheme): ColourLines {
  const themeName = `github-${theme}`
  const plain = highlighter.getTheme(themeName).fg.toLowerCase()
  return (text, state) => {
    const lines = highlighter.codeToTokensBase(text, {
      lang: language,
      theme: themeName,
      grammarState: state,
      colorReplacements: theme === 'light' ? DARKER : undefined,
      tokenizeMaxLineLength: LONGEST_LINE,
      // The first line also pays for getting the grammar ready, and one that is broken off spoils those after it.
      tokenizeTimeLimit: 10_000,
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
