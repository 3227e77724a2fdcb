import { fileEnding } from '../../../common/file-kinds'

/** Lines of other files end where their author ended them. */
const WRAPPED_TEXTS = ['md', 'markdown', 'txt', 'text', 'pdf']

export const withWholeWords = (path: string, text: string): string =>
  WRAPPED_TEXTS.includes(fileEnding(path)) ? joinBrokenWords(text) : text

/**
 * Puts together what a line end has parted behind a hyphen. Only a plain word loses its hyphen: a number, a name, an
 * address and a word that stands elsewhere with its hyphen would become another one.
 */
export function joinBrokenWords(text: string): string {
  const withHyphen = new Set(text.toLowerCase().match(/(?<![\p{L}\p{N}-])[a-z]+-[a-z]+(?![\p{L}\p{N}-])/gu))
  return text.replace(
    /(?<=([^\s-]{0,80}))(?<=[\p{L}\p{N}])-\n(?=[\p{L}\p{N}])(?=(\S{1,80}))/gu,
    (_lineEnd, before: string, after: string) => {
      const isPlain = /^["'(“‘]?[a-z]+$/.test(before) && /^[a-z]+[.,;:!?)"'”’]*$/.test(after)
      const [first = ''] = /[a-z]+$/.exec(before) ?? []
      const [second = ''] = /^[a-z]+/.exec(after) ?? []
      return isPlain && !withHyphen.has(`${first}-${second}`) ? '' : '-'
    },
  )
}
