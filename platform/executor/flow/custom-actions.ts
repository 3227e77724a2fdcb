import type { FlowStep } from '../../../common/apps/flow-steps'
import { CustomCodeMode } from '../../../common/apps/task-document'
import { EndRun, LeaveLoop, NextRound } from './interruptions'
import type { RunContext } from './run-context'
import { evaluateCode } from './scripts'
import { resolveText } from './texts'

type CustomAction = (run: RunContext, step: FlowStep) => unknown

const SMTP_OVER_TLS = 465
const MAIL_MS = 30_000

/** The value goes under the node's title. `newLine` is on by default, so it counts only for a column. */
const recorded =
  (work: (run: RunContext, step: FlowStep) => Promise<unknown>): CustomAction =>
  async (run, step) => {
    const value = await run.attempt(step.title, () => work(run, step))
    const isColumn = step.recordASField === 1
    if (isColumn && step.clear) run.values.clear()
    run.values.set(step.title, value ?? '')
    if (isColumn && step.newLine) run.addRow()
  }

const interruptLoop =
  (Interruption: typeof LeaveLoop): CustomAction =>
  run => {
    throw run.item ? new Interruption() : new Error('这一步不在循环里')
  }

const CUSTOM_ACTIONS: Record<number, CustomAction> = {
  [CustomCodeMode.RUN_JAVASCRIPT]: recorded((run, step) => evaluateCode(run, 'page', step)),
  [CustomCodeMode.RUN_SYSTEM_COMMAND]: recorded((run, step) => evaluateCode(run, 'command', step)),
  [CustomCodeMode.LOOP_ITEM_JAVASCRIPT]: recorded((run, step) => evaluateCode(run, 'item', step)),
  [CustomCodeMode.EXIT_LOOP]: interruptLoop(LeaveLoop),
  [CustomCodeMode.SKIP_ITERATION]: interruptLoop(NextRound),
  [CustomCodeMode.PYTHON_EXEC]: recorded((run, { code, waitTime }) => run.python.run(code, waitTime)),
  [CustomCodeMode.PYTHON_EVAL]: recorded((run, step) => evaluateCode(run, 'python', step)),
  [CustomCodeMode.PAUSE]: (run, { title }) => run.reporter.warn(`${title}：不支持暂停，继续运行`),
  [CustomCodeMode.REFRESH_PAGE]: run => run.page.reload(),
  [CustomCodeMode.SEND_EMAIL]: sendMail,
  [CustomCodeMode.CLEAR_FIELDS]: run => run.values.clear(),
  [CustomCodeMode.NEW_ROW]: run => run.addRow(),
  [CustomCodeMode.EXIT_PROGRAM]: () => {
    throw new EndRun()
  },
  [CustomCodeMode.PYTHON_SNIPPET]: (run, { code, waitTime }) => run.python.run(code, waitTime),
} satisfies Record<CustomCodeMode, CustomAction>

export async function runCustomAction(run: RunContext, step: FlowStep): Promise<void> {
  const action = CUSTOM_ACTIONS[step.codeMode]
  if (!action) throw new Error(`不认识的操作类型 ${step.codeMode}`)
  await action(run, step)
}

async function sendMail(run: RunContext, { emailConfig }: FlowStep): Promise<void> {
  const { host, port, username, password, from } = emailConfig
  const { createTransport } = await import('nodemailer')
  const transport = createTransport({
    host,
    port,
    secure: port === SMTP_OVER_TLS,
    requireTLS: true,
    auth: password ? { user: username, pass: password } : undefined,
    connectionTimeout: MAIL_MS,
    socketTimeout: MAIL_MS,
  })
  const mail = {
    from: from || username,
    to: await resolveText(emailConfig.to, run),
    subject: await resolveText(emailConfig.subject, run),
    text: await resolveText(emailConfig.content, run),
  }
  await transport.sendMail(mail).catch(error => {
    // The library's own text names server and account.
    throw new Error(`邮件没有发出（${error?.code ?? '未知原因'}），请检查邮件配置`)
  })
}
