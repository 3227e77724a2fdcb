import { textOf } from '../../../common/apps/flow-steps'
import type { FlowStep } from '../../../common/apps/step-kinds'
import { runScript } from '../../chrome/page-actions'
import type { StepHost } from './run-context'

const REFERENCE = /Field\["([^"]*)"\]|eval\("(.*?)"\)|[Jj][Ss]\("(.*?)"\)/gs

/** The text of a step that a caller may fill. An agent may have read it on any web page, so only the author's is run. */
export const resolveInput = async (text: string, { isInputGiven }: FlowStep, host: StepHost): Promise<string> =>
  isInputGiven ? text : resolveText(text, host)

/** Replaces `Field["name"]`, `eval("python")` and `JS("script")`. Web pages fill them, so what goes in is not read again. */
export async function resolveText(template: string, host: StepHost): Promise<string> {
  let text = ''
  let rest = 0
  for (const match of template.matchAll(REFERENCE)) {
    const [reference, field, python, script = ''] = match
    const isScript = field === undefined && python === undefined
    const value = await (isScript
      ? runScript(host.tabs.page.mainFrame(), script, Object.fromEntries(host.values))
      : host.valueOf({ text: reference, field, python }))
    text += template.slice(rest, match.index) + textOf(value)
    rest = match.index + reference.length
  }
  return text + template.slice(rest)
}
