/*
 * Shows the record of one agent run in a side sheet and lets the user start the agent again with
 * the same input. The run comes from the owner and is not fetched or refreshed here; the one state
 * kept is whether a new start is under way. A new run is handed to the owner through onRunCreated,
 * and improving the agent is left to the owner as well.
 */
import { PenLine, Play } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { AgentRun, RunnableAgent } from '../../../common/partners/runnable-agent'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { showTime } from '../../shell/show-time'
import { Badge, type BadgeProps, Button, EmptyState, Sheet } from '../../ui'

export interface RunnableAgentRunDetailDrawerProps {
  open: boolean
  /**
   * Null shows an empty state in the sheet and disables both buttons.
   */
  run: AgentRun | null
  /** The agent of the run, if the partner still has it. */
  agent?: RunnableAgent
  /** The open conversation, in which the agent would run again. */
  sessionId?: string
  onClose: () => void
  /**
   * Gets the new run after the bridge has created it; a failed start does not call it.
   */
  onRunCreated?: (run: AgentRun) => void
  /**
   * The agent is left out when the partner no longer has it, so the receiver must manage with the
   * run alone.
   */
  onImproveAgent?: (run: AgentRun, agent?: RunnableAgent) => void
}

/**
 * Keyed by plain strings, because a run may carry a status that is not listed; whoever looks one
 * up needs a fallback.
 */
const STATUS: Readonly<Record<string, [label: string, tone: BadgeProps['tone']]>> = {
  running: ['运行中', 'brand'],
  queued: ['排队中', 'grey'],
  submitted: ['已提交', 'success'],
  completed: ['已完成', 'success'],
  failed: ['失败', 'danger'],
  cancelled: ['已取消', 'grey'],
}

/** All that is known of one run of an agent, as it was when this was opened. */
export function RunnableAgentRunDetailDrawer(props: RunnableAgentRunDetailDrawerProps) {
  const { open, run, agent, sessionId, onClose, onRunCreated, onImproveAgent } = props
  const [starting, setStarting] = useState(false)
  // Used for the title and the facts, also when the agent is gone or its name is empty.
  const name = agent?.manifest.name || '智能体'

  // Takes slug and input from the shown run and starts a separate one in the open conversation.
  // The shown record stays as it is until the owner passes another.
  const runAgain = async () => {
    // The button is disabled under the same condition; the check also tells the compiler that both
    // values are there.
    if (!run || !sessionId) return
    setStarting(true)
    try {
      const created = await aiBridge.runRunnableAgentInSession(sessionId, run.runnableAgentSlug, run.input)
      appToast.success('已重新运行智能体')
      onRunCreated?.(created)
    } catch (error) {
      appToast.error(failureText(error, String(error)))
    } finally {
      // Stands in finally, so that a failed start frees the button for another try.
      setStarting(false)
    }
  }

  return (
    <Sheet
      open={open}
      onOpenChange={next => !next && onClose()}
      width={560}
      title={run ? `运行详情：${name}` : '运行详情'}
      description={<span className="sr-only">查看智能体运行状态、输入、输出与错误</span>}
      footer={
        <>
          <Button icon={<PenLine />} disabled={!run} onClick={() => run && onImproveAgent?.(run, agent)}>
            改进此智能体
          </Button>
          <Button icon={<Play />} disabled={!run || !sessionId} loading={starting} onClick={runAgain}>
            重试
          </Button>
        </>
      }
    >
      {run ? (
        <RunDetails run={run} name={name} description={agent?.manifest.description} />
      ) : (
        <EmptyState title="未选择运行记录" description="请选择一条运行记录查看详情。" />
      )}
    </Sheet>
  )
}

function RunDetails({ run, name, description }: { run: AgentRun; name: string; description?: string }) {
  // A status without an entry is shown as it is: 'paused' would give the label 'paused' in the
  // outline tone, and an empty one gives '未知'.
  const [status, tone] = STATUS[run.status] ?? [run.status || '未知', 'outline']
  return (
    <div className="flex flex-col gap-5">
      <dl className="grid grid-cols-[auto_1fr] items-center gap-x-6 gap-y-2">
        <Fact label="状态">
          <Badge tone={tone}>{status}</Badge>
        </Fact>
        <Fact label="智能体">{name}</Fact>
        <Fact label="创建时间">{toLocalTime(run.createdAt)}</Fact>
        <Fact label="更新时间">{toLocalTime(run.updatedAt)}</Fact>
        <Fact label="完成时间">{toLocalTime(run.completedAt)}</Fact>
      </dl>
      {run.error && (
        <TextBlock title="错误" className="text-destructive-text">
          {run.error}
        </TextBlock>
      )}
      <TextBlock title="输入内容">{formatJson(run.input)}</TextBlock>
      <TextBlock title="输出结果">
        {formatJson(run.output) || '输出会进入当前对话；若这里为空，请查看下方对话回复。'}
      </TextBlock>
      {description && <TextBlock title="能力说明">{description}</TextBlock>}
    </div>
  )
}

/** The record has them in universal time. */
const toLocalTime = (iso = '') => showTime(iso, 'yyyy-MM-dd HH:mm:ss', iso || '-')

/**
 * A fragment, because term and value must be direct children of the two-column grid; a wrapper
 * would put both into one cell.
 */
const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <>
    <dt className="text-muted-foreground">{label}</dt>
    <dd className="min-w-0 tabular-nums">{children}</dd>
  </>
)

/**
 * A given class replaces the usual weight of the title and does not add to it. The pre element
 * keeps the line breaks of the text, and long words may break anywhere.
 */
const TextBlock = ({ title, className, children }: { title: string; className?: string; children: string }) => (
  <section>
    <h3 className={className ?? 'font-medium'}>{title}</h3>
    <pre className="mt-1.5 max-h-90 overflow-y-auto whitespace-pre-wrap rounded-md bg-foreground-3 px-3 py-2 font-sans [overflow-wrap:anywhere]">
      {children}
    </pre>
  </section>
)

/** Texts as they are, everything else as JSON; nothing for what is not there. */
export function formatJson(value: unknown): string {
  // The empty text lets the caller put a hint in place of a missing output. Values such as 0 and
  // false become '0' and 'false', so they are shown and do not bring up the hint.
  if (value === undefined || value === null) return ''
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2)
}
