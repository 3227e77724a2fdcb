/*
 * Renders ChatSender idle, with a running task, and disabled, on constant sample data. Each Sender
 * works on a draft under its own name: text and cards are read from it as state, and edits go back
 * through its methods. Sending takes the draft out first, then either gives it back and throws, or
 * notes it as gone. Props passed to a Sender override the samples, except the permission mode,
 * which lives in state.
 */
import { useState } from 'react'
import type { CliConnectorView } from '../../../common/partners/cli-connector'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import type { LoadedSource } from '../../../common/sources/source-types'
import { ChatSender, type ChatSenderProps } from '../../chat/composer/chat-sender'
import { draftOf } from '../../chat/composer/draft'
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'
import { confirmFullAccessRisk, shouldConfirmFullAccess } from '../../shell/feedback/full-access-risk'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { Group, Line, LONG_NAME } from './specimen'

/**
 * The running sample's text refers to a1, so that id has to stay in step with it. The entries
 * differ in their optional fields, and the last has a long title.
 */
const ARTIFACTS: ArtifactView[] = [
  {
    id: 'a1',
    artifactId: 'a1',
    kind: 'pdf',
    title: '季度销售报告.pdf',
    subtitle: '最终产物',
    source: 'workspace-artifact',
  },
  {
    id: 'a2',
    artifactId: 'a2',
    kind: 'spreadsheet',
    title: '客户名单.xlsx',
    relativePath: 'out/客户名单.xlsx',
    source: 'workspace-artifact',
  },
  { id: 'a3', artifactId: 'a3', kind: 'image', title: `${LONG_NAME}.png`, source: 'session-file' },
]
/**
 * The slug pdf is also named in the running sample's text. The second skill has no name_zh.
 */
const SKILLS = [
  { slug: 'pdf', name: 'pdf', name_zh: 'PDF 处理', description: '读取、合并和拆分 PDF 文件' },
  { slug: 'docx', name: 'docx', description: LONG_NAME },
]
/**
 * The codes come from the position: A0, A1 and A2.
 */
const APPS = ['门店价格巡检', '供应商对账单下载', LONG_NAME].map((appName, place) => ({
  appCode: `A${place}`,
  appName,
  appVersion: '1.0.2',
}))

/**
 * The slug is written both on the agent and in its manifest, so the two cannot differ.
 */
const agent = (slug: string, name: string, description: string): RunnableAgent => ({
  slug,
  manifest: {
    schemaVersion: 1,
    slug,
    name,
    description,
    version: '0.1.0',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
    source: { type: 'local' },
    createdAt: '',
    updatedAt: '',
  },
  skill: '',
  path: '',
  createdAt: '',
  updatedAt: '',
})
const AGENTS = [agent('weekly-report', '周报助手', '汇总一周的工作'), agent('invoice-check', '发票核对', '')]

/**
 * One slug serves as id, slug and provider.
 */
const source = (slug: string, name: string, isAuthenticated: boolean): LoadedSource => ({
  config: {
    id: slug,
    slug,
    name,
    isAuthenticated,
    enabled: true,
    provider: slug,
    type: 'mcp',
    mcp: { authType: 'oauth' },
  },
  guide: null,
  folderPath: '',
  workspaceRootPath: '',
  workspaceId: '',
})
/**
 * Only mail is authenticated, and its slug is the one listed as enabled on the sender.
 */
const SOURCES = [source('mail', '企业邮箱', true), source('notes', LONG_NAME, false)]

const DINGTALK: CliConnectorView = {
  id: 'dingtalk',
  name: '钉钉',
  description: '',
  capabilities: [],
  repository: '',
  installed: true,
  authenticated: true,
  skillInstalled: true,
  enabled: true,
  status: 'connected',
}
/**
 * The fields after the spread win over those of the connected sample.
 */
const FEISHU: CliConnectorView = { ...DINGTALK, id: 'feishu', name: '飞书', authenticated: false, enabled: false }
const CLI_CONNECTORS = [DINGTALK, FEISHU]
const MODELS = ['claude-sonnet-4.5-20250929', 'gpt-5', 'qwen3-max']

export const Composer = () => (
  <Group id="composer" title="消息输入">
    <Line title="ChatSender">
      <Sender draft="workbench" />
    </Line>
    <Line title="运行中">
      <Sender
        draft="workbench-running"
        text={`请用 [skill:pdf] 整理 [artifact:a1|title=a|kind=pdf]\n[agent:weekly-report] ${LONG_NAME}`}
        currentTask={{ status: 'running', sessionId: 's' }}
      />
    </Line>
    <Line title="不可用">
      <Sender draft="workbench-disabled" disabled filePermissionMode="full-access" availableModels={[]} />
    </Line>
  </Group>
)

/**
 * Partial, because Sender fills in the ChatSender props itself and a specimen names just what it
 * changes.
 */
interface SenderProps extends Partial<ChatSenderProps> {
  draft: string
  text?: string
}

/**
 * Taking draft and text out here keeps them from reaching ChatSender with the spread.
 */
function Sender({ draft: name, text = '', ...props }: SenderProps) {
  // The starting text is written in the initializer, so a later render does not overwrite what has
  // been typed since.
  const [draft] = useState(() => {
    const made = draftOf(name)
    if (text) made.write(text)
    return made
  })
  // The prop counts for the first render only. The disabled sample therefore starts in full access
  // without passing the confirmation.
  const [mode, setMode] = useState(props.filePermissionMode ?? 'default')
  const [model, setModel] = useState('')
  return (
    <div className="w-full max-w-190">
      <ChatSender
        value={usePageState(draft, state => state.text)}
        onChange={next => draft.write(next)}
        cards={usePageState(draft, state => state.cards)}
        onAddCards={cards => draft.addCards(cards)}
        onRemoveCard={card => draft.removeCard(card)}
        onSubmit={async sent => {
          // What was taken is kept, because both outcomes below need it.
          const written = draft.take()
          // Lets the failure be tried on demand: a message containing 失败 is refused, and other
          // messages succeed.
          if (sent.includes('失败')) {
            // Has to come before the throw, or the taken text and cards would not be put back. The
            // throw then rejects the promise that the sender receives.
            draft.takeBack(written)
            throw new Error('网络不可用，消息没有发出')
          }
          draft.noteGone(written)
          appToast.success(sent)
        }}
        onCancel={() => appToast.info('已停止')}
        selectedModelLabel={model}
        availableModels={MODELS}
        onModelChange={setModel}
        sessionArtifacts={ARTIFACTS}
        digitalHumanSkills={SKILLS}
        workspaceApps={APPS}
        runnableAgents={AGENTS}
        connectors={SOURCES}
        cliConnectors={CLI_CONNECTORS}
        enabledConnectorSlugs={['mail']}
        onManageConnectors={() => appToast.info('连接器目录')}
        {...props}
        filePermissionMode={mode}
        onFilePermissionModeChange={async next => {
          // The question is put only if the change calls for it, as the first test short-circuits.
          // A refusal leaves the mode as it was.
          if (!shouldConfirmFullAccess(mode, next) || (await confirmFullAccessRisk())) setMode(next)
        }}
      />
    </div>
  )
}
