import { renderMustache } from '../templates/template-language'

type Section = string | false | undefined

/** Joins what there is to say, with a blank line between the sections. */
export const joinSections = (sections: readonly Section[]): string =>
  sections
    .map(section => (section || '').trim())
    .filter(Boolean)
    .join('\n\n')

/**
 * Keeps what is said about the turn's tools: "{{#ask_user}}…{{/ask_user}}" stays when `ask_user` is offered.
 * A model that is told of a missing tool calls it.
 */
export function keepOfferedTools(text: string, offeredTools: ReadonlySet<string>): string {
  // A tag that is a paragraph of its own takes the space with it.
  const template = text.replace(/^(\{\{[#/]\w+\}\})\n+/gm, '$1')
  return renderMustache(template, Object.fromEntries([...offeredTools].map(name => [name, true]))).trim()
}

/** Puts values in the place of names such as "%YEAR%". What a value holds is not looked at again. */
export const fillPlaceholders = (text: string, values: Readonly<Record<string, string>>): string =>
  text.replace(/%([A-Z_]+)%/g, (placeholder, name: string) => values[name] ?? placeholder)
