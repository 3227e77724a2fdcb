/*
 * Runs the step kind that the user fills with code or a fixed action, chosen by `codeMode`. Kinds
 * wrapped in `recorded` store their result in `host.values`, where later steps find it. Others
 * steer the flow by throwing: an interruption reaches beyond the step, while a plain error is only
 * a warning.
 */
import type { FlowStep } from '../../../common/apps/step-kinds'
import { CustomCodeMode } from '../../../common/apps/task-document'
import { EndRun, LeaveLoop, NextRound, RunFailure } from './interruptions'
import type { StepHost } from './run-context'
import { evaluateCode } from './scripts'
import { resolveText } from './texts'

type CustomAction = (host: StepHost, step: FlowStep) => unknown

/**
 * On this port the connection is encrypted from its start. On another, such as 587, `requireTLS`
 * makes nodemailer switch to TLS before it logs in, or give up.
 */
const SMTP_OVER_TLS = 465
const MAIL_MS = 30_000

/** The value goes under the node's title. `newLine` is on by default, so it counts only for a column. */
const recorded =
  (work: (host: StepHost, step: FlowStep) => Promise<unknown>): CustomAction =>
  async (host, step) => {
    // The work runs before the values are cleared, so its code can still use the fields of the
    // current row.
    const value = await host.attempt(step.title, () => work(host, step))
    const isColumn = step.recordASField === 1
    if (isColumn && step.clear) host.values.clear()
    // Has to stand between the clearing, which would drop the new value, and `addRow`, which
    // should find it in place. Work that fails stores an empty text, so a value from an earlier
    // round does not linger.
    host.values.set(step.title, value ?? '')
    if (isColumn && step.newLine) host.addRow()
  }

const interruptLoop =
  (Interruption: typeof LeaveLoop): CustomAction =>
  host => {
    // Outside a loop there is nothing to leave. The plain error is then a warning, and the flow
    // goes on with the next step.
    throw host.item ? new Interruption() : new Error('这一步不在循环里')
  }

const CUSTOM_ACTIONS: Record<number, CustomAction> = {
  [CustomCodeMode.RUN_JAVASCRIPT]: recorded((host, step) => evaluateCode(host, 'page', step)),
  [CustomCodeMode.RUN_SYSTEM_COMMAND]: recorded((host, step) => evaluateCode(host, 'command', step)),
  [CustomCodeMode.LOOP_ITEM_JAVASCRIPT]: recorded((host, step) => evaluateCode(host, 'item', step)),
  [CustomCodeMode.EXIT_LOOP]: interruptLoop(LeaveLoop),
  [CustomCodeMode.SKIP_ITERATION]: interruptLoop(NextRound),
  [CustomCodeMode.PYTHON_EXEC]: recorded((host, { code, waitTime }) => host.run.python.run(code, waitTime)),
  [CustomCodeMode.PYTHON_EVAL]: recorded((host, step) => evaluateCode(host, 'python', step)),
  // A plain error and not an interruption, so the run carries on after the warning.
  [CustomCodeMode.PAUSE]: () => {
    throw new Error('不支持暂停，继续运行')
  },
  [CustomCodeMode.REFRESH_PAGE]: host => host.tabs.reload(),
  [CustomCodeMode.SEND_EMAIL]: sendMail,
  [CustomCodeMode.CLEAR_FIELDS]: host => host.values.clear(),
  [CustomCodeMode.NEW_ROW]: host => host.addRow(),
  [CustomCodeMode.EXIT_PROGRAM]: () => {
    throw new EndRun()
  },
  // Runs like `PYTHON_EXEC`, but nothing is stored under the step's title.
  [CustomCodeMode.PYTHON_SNIPPET]: (host, { code, waitTime }) => host.run.python.run(code, waitTime),
} satisfies Record<CustomCodeMode, CustomAction>

export async function customAction(host: StepHost, step: FlowStep): Promise<void> {
  const action = CUSTOM_ACTIONS[step.codeMode]
  if (!action) throw new RunFailure(`不认识的操作类型 ${step.codeMode}`)
  await action(host, step)
}

async function sendMail({ run }: StepHost, { emailConfig }: FlowStep): Promise<void> {
  const { host, port, username, password, from } = emailConfig
  const { createTransport } = await import('nodemailer')
  // Without a password nodemailer gets no `auth` and does not log in.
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
