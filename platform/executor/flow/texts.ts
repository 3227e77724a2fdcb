import { type FlowStep, textOf } from '../../../common/apps/flow-steps'
import { runScript } from '../../chrome/page-actions'
import type { RunContext } from './run-context'

const REFERENCE = /Field\["([^"]*)"\]|eval\("(.*?)"\)|[Jj][Ss]\("(.*?)"\)/gs

/** The text of a step that a caller may fill. An agent may have read it on any web page, so only the author's is run. */
export const resolveInput = async (text: string, { isInputGiven }: FlowStep, run: RunContext): Promise<string> =>
  isInputGiven ? text : resolveText(text, run)

/** Replaces `Field["name"]`, `eval("python")` and `JS("script")`. Web pages fill them, so what goes in is not read again. */
export async function resolveText(template: string, run: RunContext): Promise<string> {
  let text = ''
  let rest = 0
  for (const match of template.matchAll(REFERENCE)) {
    const [reference, field, python, script = ''] = match
    let value: unknown
    if (field !== undefined) value = run.values.get(field)
    else if (python !== undefined) value = await run.python.evaluate(python, 0)
    else value = await runScript(run.page.mainFrame(), script, run.fields)
    text += template.slice(rest, match.index) + textOf(value)
    rest = match.index + reference.length
  }
  return text + template.slice(rest)
}
