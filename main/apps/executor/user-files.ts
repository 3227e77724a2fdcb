import { isAbsolute } from 'node:path'
import { type RunParams, recordOf, recordsOf } from './run-artifacts'

/**
 * The paths that a run may hand to web pages: what the user has picked for it in a form, and what he has written into an
 * app of his own. To be read before callers' values go into the flow.
 */
export function userFilesOf(document: Record<string, unknown>, runParams: RunParams, isOwnApp: boolean): string[] {
  const picked = recordsOf(runParams.globalParams).flatMap(({ isPicked, value }) => (isPicked === true ? [value] : []))
  const written = isOwnApp ? writtenTexts(document).flatMap(pathsIn) : []
  return [...new Set([...picked.flatMap(linesIn), ...written])].filter(path => isAbsolute(path))
}

/** Other texts of a flow, such as the examples of its fields, come from the web pages on which it was designed. */
function writtenTexts({ graph, globalParams }: Record<string, unknown>): string[] {
  const inSteps = recordsOf(graph).flatMap(node => {
    const { value, textList, code, params } = recordOf(node.parameters)
    return [value, textList, code, ...recordsOf(params).map(({ JS }) => JS)]
  })
  const inVariables = recordsOf(globalParams).flatMap(({ value, defaultValue }) => [value, defaultValue])
  return [...inSteps, ...inVariables].filter(text => typeof text === 'string')
}

const linesIn = (text: unknown): string[] => (typeof text === 'string' ? text.split(/[\r\n]+/) : [])

/** A line, a part of one in a loop over texts, or a text in code. */
function pathsIn(text: string): string[] {
  const inCode = [...text.matchAll(/(["'])(.*?)\1/g)].flatMap(([, , part = '']) => [
    part,
    part.replaceAll('\\\\', '\\'),
  ])
  return [...linesIn(text.replace(/<enter>/gi, '')).flatMap(line => [line, ...line.split('~')]), ...inCode]
}
