import { join } from 'node:path'
import type { ScriptedRequest } from '../../agent-program/testing/scripted-request'
import { APP_SKILLS, chosenApp, confirmsTask, createProposedTask, runApp, tellOfResult } from './apps-and-schedules'
import { callTool, hasWorked, offers, outcome, purposeFields, REMINDER, type Turn, withFreeName } from './call-tool'
import introduction from './introduction.md'
import longAnswer from './long-answer.md'
import type { PracticeReply } from './practice-reply'
import { bringsNewFile, filesOf, tellOfFiles } from './read-files'
import { currentTurn } from './request-words'
import { chosenSkill, tellRole, useSkill } from './role-and-skills'
import sample from './sample.md'
import { sampleValue } from './sample-value'
import { asksKnowledge, searchKnowledge } from './search-knowledge'
import { shortAnswer } from './short-answer'
import { asksForAgent, createAgent, speaksOfAgent, tellOfAgent } from './small-agent'

/** What the model can do, by words of the user. The first that fits counts. */
const SKILLS: { words: RegExp; reply(turn: Turn): PracticeReply }[] = [
  ...APP_SKILLS,
  // First, since the task's title follows, and may hold any of the other words.
  { words: /继续任务/, reply: turn => callTool(turn, /__task_list$/, {}, '我先看看这个任务。', '查看任务') },
  { words: /你是谁|\bwho are you\b/i, reply: ({ system }) => tellRole(system) },
  { words: /使用技能/, reply: useSkill },
  { words: /排版|表格|公式|流程图|示例|markdown/i, reply: () => ({ text: sample }) },
  { words: /报.?错|出错|错误|\berror\b/i, reply: fail },
  { words: /慢|长篇|\bslow/i, reply: () => ({ text: longAnswer, pace: 120 }) },
  // What the program says when the user has accepted a plan speaks of a plan too.
  { words: /待办|清单|步骤|to-?do|计划已批准|plan approved/i, reply: keepList },
  { words: /计划|\bplan\b/i, reply: makePlan },
  { words: /问我|提问|让我选|选择题|\bask me\b/i, reply: askQuestion },
  { words: /命令|\bcommand\b/i, reply: runCommand },
  { words: /画.{0,4}图|生成图片|\bdraw\b/i, reply: drawPictures },
  { words: /文件|笔记|文档|\bfile\b/i, reply: writeFile },
]

export function chooseReply(request: ScriptedRequest, settingsFile: string): PracticeReply {
  const { tools = [], messages } = request.body
  const forced = tools.find(tool => tool.name === request.forcedTool)
  if (forced) return { json: Object(sampleValue(forced.input_schema)) }
  if (tools.length === 0) return { text: shortAnswer(request.lastText) }

  const turn: Turn = { ...currentTurn(messages), tools, system: request.system }
  const skill = chooseSkill(turn)
  const thinking =
    request.body.thinking?.type === 'enabled' && turn.step === 0 ? '在这句话里找一找我认识的词。' : undefined
  if (!skill)
    return { thinking, text: turn.isFirst || isGreeting(turn.words) ? introduce(settingsFile) : echo(turn.words) }

  const reply = skill.reply(turn)
  if ('status' in reply) return reply
  const isBeginning = turn.isFirst && turn.step === 0
  return {
    ...reply,
    thinking,
    ...(isBeginning && { text: [connectHint(settingsFile), reply.text].filter(Boolean).join('\n\n') }),
  }
}

/** A new file comes before all words. The files of an earlier message come after them. */
function chooseSkill(turn: Turn): { reply(turn: Turn): PracticeReply } | undefined {
  // A result holds words such as "工作流", which would start the next run for ever.
  if (turn.runResult) return { reply: tellOfResult }
  // The app's name and the words behind its chip may be any.
  if (chosenApp(turn)) return { reply: runApp }
  if (confirmsTask(turn)) return { reply: createProposedTask }
  const files = filesOf(turn)
  const reply = () =>
    tellOfFiles(turn, files, (name, input, purpose) => {
      const tool = turn.tools.find(offered => name.test(offered.name))
      return tool && { name: tool.name, input: { ...purposeFields(tool, purpose), ...input } }
    })
  // Without copies, the program has understood the words as a question about the file.
  const isQuery = files.some(({ resource }) => !resource.inputPath)
  if (isQuery || bringsNewFile(files, turn.earlier)) return { reply }
  // These prompts begin with a skill's token, and are no choice of that skill.
  if (asksForAgent(turn)) return { reply: createAgent }
  if (speaksOfAgent(turn)) return { reply: tellOfAgent }
  // A question to the knowledge base may hold any of the words below.
  if (asksKnowledge(turn)) return { reply: queryKnowledge }
  // So may the name of a chosen skill, and the message that comes with it.
  if (chosenSkill(turn)) return { reply: useSkill }
  const skill = SKILLS.find(({ words }) => words.test(turn.words))
  return skill ?? (files.length > 0 && !isGreeting(turn.words) ? { reply } : undefined)
}

const queryKnowledge = (turn: Turn): PracticeReply =>
  searchKnowledge(turn, question => {
    const tool = turn.tools.find(({ name }) => name.endsWith('knowledge_query'))
    return tool && { name: tool.name, input: { ...purposeFields(tool, '查本地知识库'), question } }
  })

const introduce = (settingsFile: string): string => introduction.replace('{{SETTINGS_FILE}}', settingsFile)

const isGreeting = (words: string): boolean => /^(你好|您好|帮助|hi\b|hello\b|help\b)/i.test(words)

const connectHint = (settingsFile: string): string =>
  `我是内置的**练习模型**，没有智能。要接入真实的模型，请在 \`${settingsFile}\` 里设置 \`provider\`（地址、密钥和模型名称）；说“你好”可以看到写法。`

const echo = (words: string): string =>
  `我收到了：“${words.length > 80 ? `${words.slice(0, 80)}…` : words}”\n\n${REMINDER}`

function fail(): PracticeReply {
  return { status: 400, error: '这是练习模型按您的要求给出的错误，没有真的出问题。再发一条消息就可以继续。' }
}

const PATH_IN_WORDS = /(?:~|[A-Za-z]:)?[\\/][^\s"'“”`，。；]*\.\w+/

const PRESENT_FILES = /present_files$/

function drawPictures(turn: Turn): PracticeReply {
  if (hasWorked(turn)) return { text: '两张图片都生成好了，可以在工作区查看。' }
  if (turn.results.some(({ text }) => text.includes('图片生成暂不可用'))) {
    const hint =
      '这里还没有接入画图的服务。启动程序时设置 `DRELLIS_IMAGE_PROVIDER=mock`，可以用占位图片试一试；真实的服务用 `DRELLIS_IMAGE_PROVIDER` 和 `DRELLIS_IMAGE_BASE_URL` 接入。'
    return { text: `${outcome(turn)}\n\n${hint}` }
  }
  return callTool(turn, /official_image_generate$/, { prompt: turn.words, n: 2 }, '好的，我画两张。', '生成两张图片')
}

function writeFile(whole: Turn): PracticeReply {
  const folder = /<working_directory>(.*?)<\/working_directory>/.exec(whole.context)?.[1]
  const givenPath = PATH_IN_WORDS.exec(whole.words)?.[0]
  const { turn, path: file_path } = withFreeName(whole, givenPath ?? join(folder ?? '', '练习笔记.md'))
  const content = `# 练习笔记\n\n这份文件由 Korvane 的练习模型写下。您的原话是：\n\n> ${turn.words.replaceAll('\n', '\n> ')}\n`
  // A file that the user sent elsewhere may lie where nothing is delivered from.
  if (hasWorked(turn) && turn.step === 1 && !givenPath && offers(turn, PRESENT_FILES)) {
    return callTool({ ...turn, step: 0 }, PRESENT_FILES, { paths: [file_path] }, '我把它交给您。', '交付笔记')
  }
  if (hasWorked(turn)) return { text: `文件写好了：\`${file_path}\`` }
  return callTool(turn, /^Write$/, { file_path, content }, '好的，我写一份笔记。', '写一份笔记')
}

/** Without a command of the user's own: one that changes something outside the partner's folder, so that it asks. */
function runCommand(turn: Turn): PracticeReply {
  const [, quoted, told] = /`([^`]+)`|命令[：:]\s*(\S.*)/.exec(turn.words) ?? []
  const command = quoted ?? told ?? 'touch ~/korvane-practice.txt && ls -l ~/korvane-practice.txt'
  const before = '好的。这条命令需要您先同意：'
  return callTool(turn, /^Bash$/, { command, description: '练习运行一条命令' }, before, '运行一条命令')
}

function askQuestion(turn: Turn): PracticeReply {
  const options = [
    { label: '简短的', description: '一两句话就够', recommended: true },
    { label: '详细的', description: '把前因后果都说清楚' },
    { label: '带例子的', description: '每一点都举个例子' },
  ]
  const chosen = /"selectedOptionLabels":\s*\[\s*"([^"]+)"/.exec(turn.results[0]?.text ?? '')?.[1]
  if (hasWorked(turn)) {
    return { text: chosen ? `您选了“${chosen}”。我记下了，虽然练习模型用不上它。` : '好的，这个问题先跳过。' }
  }
  const questions = [{ id: 'style', question: '您喜欢什么样的回答？', type: 'single_choice', options }]
  return callTool(turn, /ask_user$/, { title: '练习提问', questions }, '好的，我有一个问题：', '提一个问题')
}

/** Writes it into the folder for plans and hands it over, which ends the turn. */
function makePlan(whole: Turn): PracticeReply {
  const folder = /^plansFolderPath: (.+)$/m.exec(whole.context)?.[1]
  const { turn, path: planPath } = withFreeName(whole, join(folder ?? '', '练习计划.md'))
  if (turn.step === 0) {
    const content = `# 练习计划\n\n${STEPS.map((step, index) => `${index + 1}. ${step}`).join('\n')}\n`
    return callTool(turn, /^Write$/, { file_path: planPath, content }, '好的，我先写一份计划。', '写计划')
  }
  if (turn.step > 1 || !hasWorked(turn)) return { text: outcome(turn) }
  return callTool({ ...turn, step: 0 }, /SubmitPlan$/, { planPath }, '计划写好了，请您过目。', '提交计划')
}

const STEPS = ['看清要做什么', '动手去做', '检查结果']

function keepList(turn: Turn): PracticeReply {
  if (turn.step > STEPS.length || turn.results.some(({ isError }) => isError)) {
    return { text: turn.step > STEPS.length ? '清单上的三步都完成了。' : outcome(turn) }
  }
  const todos = STEPS.map((content, index) => ({
    content,
    activeForm: `正在${content}`,
    status: index < turn.step ? 'completed' : index === turn.step ? 'in_progress' : 'pending',
  }))
  const before = turn.step === 0 ? '好的，我列一个清单，一步一步来。' : `${STEPS[turn.step - 1]}：好了。`
  return callTool({ ...turn, step: 0 }, /^TodoWrite$/, { todos }, before, '更新待办清单')
}
