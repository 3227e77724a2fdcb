import type { PracticeAnswer } from './practice-reply'
import type { CurrentTurn } from './request-words'

const REQUEST = /^查(?:一下)?知识库[：:]?\s*/
const HOW_TO_IMPORT =
  '本地知识库里没有找到相关的内容。请先在这位伙伴的知识库里导入文件，或者写一份文档并同步，再来问我。'

/** Nothing when the conversation doesn't offer the tool. */
type CallOf = (question: string) => NonNullable<PracticeAnswer['tools']>[number] | undefined

/** By the words, or by the program's reminder that "本地知识" is switched on. */
export const asksKnowledge = ({ words, context }: CurrentTurn): boolean =>
  REQUEST.test(words) || context.includes('<system-reminder>本轮已开启本地知识优先')

/** Reads out what the search finds: titles and snippets. */
export function searchKnowledge({ words, step, results: [result] }: CurrentTurn, callOf: CallOf): PracticeAnswer {
  if (step === 0) {
    const call = callOf(words.replace(REQUEST, '') || words)
    return call ? { text: '好的，我查一下本地知识库。', tools: [call] } : { text: HOW_TO_IMPORT }
  }
  if (!result || result.isError) return { text: `没有查成。工具是这样说的：\n\n${quote(result?.text ?? '')}` }
  const found = matchesOf(result.text).map(
    ({ title, snippet }) => `**《${asWritten(title)}》**\n\n> ${asWritten(asProse(snippet))}`,
  )
  return { text: found.length > 0 ? `在本地知识库里找到了这些：\n\n${found.join('\n\n')}` : HOW_TO_IMPORT }
}

function matchesOf(result: string): { title: string; snippet: string }[] {
  try {
    return JSON.parse(result).matches ?? []
  } catch {
    // The program shortens a very long result.
    return [{ title: '本地知识', snippet: result.slice(0, 1_500) }]
  }
}

/** A snippet is Markdown pressed into one line, where the marks of headings, quotations and lists only disturb. */
const asProse = (snippet: string): string => snippet.replace(/(?<=^|\s)(?:#+|[>-])\s/g, '').replace(/\s+/g, ' ')

const asWritten = (text: string): string => text.replace(/[\\`*_[\]<>$~]/g, '\\$&')

const quote = (text: string): string => `\`\`\`text\n${text.replaceAll('```', "'''")}\n\`\`\``
