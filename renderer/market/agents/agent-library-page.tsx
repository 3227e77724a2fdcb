/*
 * Shows the agent library and starts what can be done with an agent: run, edit in chat, enable for
 * a partner or delete. The list, its loading state and its error live in an AgentLibrary that the
 * page creates and starts. Running and enabling first open a dialog for the chosen agent, and
 * running and editing end in a partner's chat, to which the agent is passed by a hand-off.
 */
import { ArrowLeft, Bot, Download, Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { writeAgentHandOff } from '../../shell/agent-hand-off'
import { confirm } from '../../shell/feedback/confirm'
import { appToast } from '../../shell/feedback/toast'
import {
  buildWorkspaceChatPath,
  buildWorkspaceConversationEntryPath,
  normalizeWorkspaceSessionCode,
} from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Button, CardGrid, EmptyState, ErrorNote, IconButton } from '../../ui'
import { ListPage } from '../lists/list-page'
import { RunnableAgentCard } from './agent-card'
import { AgentLibrary, type RunnableAgentLibraryItem, readBindings } from './agent-library'
import { AgentEnablementDialog } from './enable-agent-dialog'
import { type AgentRunRequest, RunnableAgentRunModal } from './run-agent-dialog'

export function AgentLibraryPage() {
  const navigate = useNavigate()
  // The initializer function gives one library for the life of the page; a plain `new` here would
  // construct another on each render.
  const [library] = useState(() => new AgentLibrary())
  // What `start` returns becomes the effect's cleanup, so the arrow must keep returning it.
  useEffect(() => library.start(), [library])
  const { agents, loading, error } = usePageState(library)
  // Holds the agent whose run dialog is open, as it was when clicked; a reload of the list doesn't
  // swap it. Undefined means closed.
  const [toRun, setToRun] = useState<RunnableAgentLibraryItem>()
  const [toEnable, setToEnable] = useState<RunnableAgentLibraryItem>()
  // Kept here because the dialog unmounts on closing: the next run then begins with the partner
  // chosen last.
  const [lastWkpCode, setLastWkpCode] = useState<string>()

  /** A partner's chat runs only agents that are enabled there. */
  const run = async ({ agent: { slug }, wkpCode, input }: AgentRunRequest) => {
    // Reads the partner's bindings at this moment instead of using `boundWorkspaceCodes`, which
    // date from the last load of the list.
    if ((await readBindings([{ wkpCode }]))(slug).length === 0) {
      const name = workSpaceStore.state.workspaceItems.find(partner => partner.wkpCode === wkpCode)?.wkpName
      const agreed = await confirm({
        title: `该智能体尚未赋能给「${name}」，是否赋能并运行？`,
        confirmLabel: '赋能并运行',
        onConfirm: () => library.enable(slug, wkpCode),
      })
      // False keeps the run dialog open with the parameters as entered.
      if (!agreed) return false
    }
    // The path names just the partner; the slug and the input travel in the hand-off, so it is
    // written before navigating.
    writeAgentHandOff({ kind: 'run-agent', slug, input }, wkpCode)
    void navigate(buildWorkspaceChatPath(wkpCode))
    return true
  }
  const openEditInChat = ({ slug, boundWorkspaceCodes }: RunnableAgentLibraryItem) => {
    // For an agent that is enabled nowhere, the first code is undefined. The normalized result
    // serves both calls below, so that the hand-off and the path agree on the partner.
    const wkpCode = normalizeWorkspaceSessionCode(boundWorkspaceCodes[0])
    writeAgentHandOff({ kind: 'edit-agent', slug }, wkpCode)
    void navigate(buildWorkspaceChatPath(wkpCode, 'edit-agent'))
  }

  return (
    <ListPage
      title="智能体库"
      label="智能体列表"
      before={<IconButton label="返回能力中心" icon={<ArrowLeft />} onClick={() => navigate('/discover')} />}
      actions={
        <>
          <Button icon={<Download />} onClick={() => appToast.info('智能体下载/市场能力将在后续版本接入')}>
            下载
          </Button>
          <Button
            variant="primary"
            icon={<Plus />}
            onClick={() => navigate(buildWorkspaceConversationEntryPath('create-agent'))}
          >
            创建智能体
          </Button>
        </>
      }
    >
      {error && (
        <ErrorNote onRetry={library.loadAgents} className="mb-3">
          {error}
        </ErrorNote>
      )}
      <CardGrid
        label="智能体"
        minWidth={280}
        loading={loading}
        empty={
          !error && (
            <EmptyState
              picture={<Bot />}
              title="暂无智能体"
              description="在与数字伙伴的对话中创建的智能体会出现在这里。"
            />
          )
        }
      >
        {agents.map(agent => (
          <RunnableAgentCard
            key={agent.slug}
            agent={agent}
            onRun={() => setToRun(agent)}
            onEdit={() => openEditInChat(agent)}
            onAddToWorkspace={() => setToEnable(agent)}
            onDelete={() => library.confirmDeleteAgent(agent)}
          />
        ))}
      </CardGrid>
      {toRun && (
        <RunnableAgentRunModal
          agent={toRun}
          wkpCode={lastWkpCode}
          onWkpCodeChange={setLastWkpCode}
          onSubmitRun={run}
          onClose={() => setToRun(undefined)}
        />
      )}
      {toEnable && <AgentEnablementDialog agent={toEnable} library={library} onClose={() => setToEnable(undefined)} />}
    </ListPage>
  )
}
