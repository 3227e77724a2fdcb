/*
 * Scripted answers about scheduled tasks, apps and workflows. Nothing is remembered between
 * requests: a function runs again after each tool call, and reads from the turn's `step` and
 * `results` whether to call the next tool or to tell the outcome. Most are picked by the user's
 * words through APP_SKILLS; a chosen app, a confirmed task and a finished run are recognised by
 * the caller before any words.
 */
import { type AppMention, parseAppMentionToken } from '../../../common/mentions'
import { callTool, hasWorked, offers, outcome, type Turn } from './call-tool'
import type { PracticeAnswer } from './practice-reply'

/**
 * Fits any app's tool but not the catalog itself; a name that merely begins with `catalog` still
 * fits.
 */
const APP_TOOL = /__app_(?!catalog$)/
const CHAIN_GOAL = '用网页链接清单列出链接，然后交给网页巡检'
/** It holds none of the words that the practice model knows. */
const REMINDER_PROMPT = '到点了，起来喝杯水，活动一下吧。'
/** Far enough into the coming minute that the task is stored before it. */
const REMINDER_DELAY_MS = 70_000

/**
 * `confirmsTask` looks for this text inside stringified JSON, so it must hold no straight quote,
 * backslash or line break, which would be escaped there and never match.
 */
const TASK_QUESTION = '要创建这个定时任务吗？回复“确认”就可以。'

export const APP_SKILLS = [
  { words: /分钟后提醒/, reply: remind },
  { words: /创建一?个?定时任务/, reply: proposeTask },
  { words: /删除定时任务/, reply: deleteNewestTask },
  { words: /查看定时任务/, reply: listTasks },
  { words: /运行应用/, reply: runApp },
  { words: /运行工作流/, reply: runWorkflow },
]

/** Calls a tool at whatever step. */
const callNext = (turn: Turn, name: RegExp, input: Record<string, unknown>, before: string, purpose: string) =>
  callTool({ ...turn, step: 0 }, name, input, before, purpose)

/** The texts under a name in some JSON, which may be cut off. */
const textsUnder = (name: string, json = ''): string[] =>
  [...json.matchAll(new RegExp(`"${name}": ("(?:[^"\\\\\\n]|\\\\.)*")`, 'g'))].map(([, text = '""']) =>
    JSON.parse(text),
  )

/**
 * Reads only the first result of the latest step, in the order of its text, and gives an empty
 * list when there is none.
 */
const answered = (turn: Turn, name: string): string[] => textsUnder(name, turn.results[0]?.text)

const whereToGet = (apps: string): PracticeAnswer => ({
  text: `这位数字伙伴还没有${apps}。请先到“能力中心”的应用商店添加给它，再开始一个新任务。`,
})

const howToMakeCallable = ({ name }: AppMention): PracticeAnswer => ({
  text: `我还不能调用“${name}”。自建的应用需要一份应用清单：在“我的应用”里编辑它，保存时按一下“按流程填写”。也请看看这位伙伴的“可调用应用”里有没有打开它。`,
})

/**
 * Calls no tool: the task is made only when the next message confirms it. Name and time here must
 * agree with `createProposedTask`.
 */
function proposeTask(): PracticeAnswer {
  const summary = ['名称：每日提醒', `内容：${REMINDER_PROMPT}`, '时间：每天 09:00', '调用 APP：不需要']
  return { text: `任务摘要：\n\n${summary.map(line => `- ${line}`).join('\n')}\n\n${TASK_QUESTION}` }
}

/** Whether the user says yes to the summary in the answer before. */
export const confirmsTask = ({ words, earlier }: Turn): boolean =>
  /^(确认|确定|好|可以|是|对|行|创建|ok\b|yes\b)/i.test(words) &&
  JSON.stringify(earlier.findLast(({ role }) => role === 'assistant') ?? '').includes(TASK_QUESTION)

export const createProposedTask = (turn: Turn): PracticeAnswer => schedulePrompt(turn, '每日提醒', '0 9 * * *')

function remind(turn: Turn): PracticeAnswer {
  // A cron rule has no seconds, so they are cut off: at 10:58:55 this gives 11:00:05 and the rule
  // `0 11 * * *`. That leaves between 10 and 70 seconds. The number of minutes in the user's words
  // isn't read.
  const due = new Date(Date.now() + REMINDER_DELAY_MS)
  return schedulePrompt(turn, '练习提醒', `${due.getMinutes()} ${due.getHours()} * * *`)
}

function schedulePrompt(turn: Turn, taskName: string, cronExpr: string): PracticeAnswer {
  if (hasWorked(turn)) {
    const time = new Date(answered(turn, 'nextRunTime')[0] ?? '').toTimeString().slice(0, 5)
    return { text: `定好了：每天 ${time} 我会在一个新对话里提醒您。不需要了，就说“删除定时任务”。` }
  }
  const task = { prompt: REMINDER_PROMPT, cronExpr, taskName }
  return callTool(turn, /schedule_prompt_task$/, task, '好的，我建一个定时任务。', '创建定时任务')
}

function listTasks(turn: Turn): PracticeAnswer {
  if (!hasWorked(turn)) return callTool(turn, /scheduled_task_list$/, {}, '好的，我看一看。', '查看定时任务')
  const rules = answered(turn, 'cronExpr')
  // Names and rules are paired by position, so each listed task must have both.
  const lines = answered(turn, 'taskName').map((name, place) => `- ${name}：\`${rules[place]}\``)
  return { text: lines.length > 0 ? `现在的定时任务：\n\n${lines.join('\n')}` : '现在没有定时任务。' }
}

function deleteNewestTask(turn: Turn): PracticeAnswer {
  // Has to come first, since a `taskId` in the reply to the deletion would start another one. Step
  // 0 has no results and falls through to `listTasks`, step 1 deletes the first id listed, and an
  // empty or failed list is told by `listTasks` too.
  if (turn.step > 1) return { text: hasWorked(turn) ? `“${answered(turn, 'taskName')[0]}”已经删除。` : outcome(turn) }
  const [taskId] = answered(turn, 'taskId')
  if (!taskId) return listTasks(turn)
  return callNext(turn, /scheduled_task_delete$/, { taskId }, '我删掉最新的一个。', '删除定时任务')
}

/** The app whose chip begins the message. */
export const chosenApp = ({ words }: Turn): AppMention | undefined =>
  parseAppMentionToken(/^\[app:[^\]]*\]/.exec(words)?.[0] ?? '')

/** The chosen app, or else the partner's first. */
export function runApp(turn: Turn): PracticeAnswer {
  const app = chosenApp(turn)
  // The code is brought into the form of a tool's name: `My App` becomes `my_app`. What remains
  // has no special meaning in a pattern, and the `$` keeps `page` from fitting `page-check`.
  const tool = app ? new RegExp(`__app_${app.code.toLowerCase().replace(/[^a-z0-9_-]+/g, '_')}$`) : APP_TOOL
  if (!offers(turn, tool)) return app ? howToMakeCallable(app) : whereToGet('可用的应用')
  if (hasWorked(turn)) return { text: `“${answered(turn, 'appName')[0]}”已经提交，有了结果我会告诉您。` }
  return callTool(turn, tool, {}, `好的，我运行${app ? `“${app.name}”` : '第一个应用'}。`, '运行应用')
}

/** The chain of the two store apps, unless the user names addresses: then the words themselves are the goal. */
function runWorkflow(turn: Turn): PracticeAnswer {
  const isOwnGoal = /https?:\/\//.test(turn.words)
  const needed = isOwnGoal ? [APP_TOOL] : [/__app_link-list$/, /__app_page-check$/]
  if (!needed.every(name => offers(turn, name))) {
    return whereToGet(isOwnGoal ? '可用的应用' : '“网页链接清单”和“网页巡检”这两个应用')
  }
  if (!hasWorked(turn)) {
    return callTool(
      turn,
      /workflow_plan$/,
      { goal: isOwnGoal ? turn.words : CHAIN_GOAL },
      '好的，我先规划一下。',
      '规划工作流',
    )
  }
  // Reached only after a success: when planning or starting fails, `callTool` above tells the
  // outcome, as the step is no longer 0.
  if (turn.step > 1) return { text: '工作流已经开始，有了结果我会告诉您。' }
  return callNext(
    turn,
    /workflow_start$/,
    { planId: answered(turn, 'planId')[0] },
    '规划好了，现在开始。',
    '启动工作流',
  )
}

export function tellOfResult({ runResult = '' }: Turn): PracticeAnswer {
  // Only the first tag is searched, so that a `status="completed"` further inside doesn't count.
  const hasSucceeded = /^<[^>]* status="completed"/.test(runResult)
  const isWorkflow = runResult.startsWith('<workspace_workflow_result')
  const subject = isWorkflow ? '工作流' : '应用'
  if (!hasSucceeded) {
    // A run without a receipt brings its log.
    const reason = textsUnder('error', runResult)[0] ?? /\[错误\] (.+)/.exec(runResult)?.[1]
    return { text: `${subject}没有成功：${reason ?? '它没有说明原因。'}` }
  }
  // Takes the first warning only; an empty list doesn't match and counts as no gap.
  const [, gap] = /"warnings": \[\s*("(?:[^"\\\n]|\\.)*")/.exec(runResult) ?? []
  if (gap) return { text: `${subject}完成，但有缺漏：${JSON.parse(gap)}。` }
  if (!isWorkflow) return { text: `应用运行完了：${textsUnder('intent', runResult)[0] ?? '没有数据'}。` }
  const names = [...new Set(textsUnder('label', runResult))].join(' → ')
  // With a total of 5 and 1 failed it says 一共 5 项，失败 1 项. Both are texts, so a total of `0` is
  // told as well; without counts the sentence is left out.
  const [, total, failed] = /"total": (\d+),\s+"succeeded": \d+,\s+"failed": (\d+)/.exec(runResult) ?? []
  return { text: `工作流完成了：${names}。${total ? `一共 ${total} 项，失败 ${failed} 项。` : ''}` }
}
