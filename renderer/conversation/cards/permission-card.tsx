/*
 * Shows one permission request and hands the user's decision to the caller. The outer component
 * only sets the request id as key, so another id mounts the inner one afresh. Wording and target
 * are worked out from the request at each drawing, and both buttons send their decision through
 * `answer`. Target, impact, tool name and reason pass through `showHiddenCharacters` before they
 * are shown.
 */
import { ChevronRight, FileText, Wrench } from 'lucide-react'
import { useState } from 'react'
import { showHiddenCharacters } from '../../../common/shown-text'
import type { TaskPermissionRequest } from '../../shell/bridge/task-records'
import { Badge, Button, Checkbox, cn } from '../../ui'
import { getFriendlyPermissionCopy, getRequestTarget } from './permission-texts'
import { useAnswer } from './use-answer'

export interface PermissionCardProps {
  request: TaskPermissionRequest
  /** A promise that rejects lets the user answer again. */
  onApprove: (request: TaskPermissionRequest, answer: { alwaysAllow: boolean }) => unknown
  /**
   * Gets the same request object that the card was given, as `onApprove` does.
   */
  onReject: (request: TaskPermissionRequest) => unknown
}

/** Asks whether the agent may do one thing, and shows exactly which. */
export const PermissionCard = (props: PermissionCardProps) => (
  // Nothing of one answer may reach the next request.
  <OneRequest key={props.request.requestId} {...props} />
)

/**
 * The callbacks' results are returned to `answer`, which is how a rejected promise gets there; a
 * callback body that dropped the result would hide the failure.
 */
function OneRequest({ request, onApprove, onReject }: PermissionCardProps) {
  // Unticked at the start of each request, since the key throws the old state away.
  const [alwaysAllow, setAlwaysAllow] = useState(false)
  // One `canAnswer` governs both buttons, so approving and rejecting are locked together.
  const { answer, canAnswer } = useAnswer('授权操作未能提交，请重试')
  const { title, summary, reason, impact } = getFriendlyPermissionCopy(request)
  // Besides the red icon and the badge, this removes the checkbox and forces `alwaysAllow` to
  // false in the answer, so an administrator request can't be approved for good from here.
  const isDangerous = request.promptType === 'admin_approval'
  // A request without a prompt type gets the wrench too.
  const Picture = request.promptType === 'file_write' ? FileText : Wrench
  return (
    <section aria-label={title} className="flex flex-col gap-3 rounded-lg border bg-background p-4 text-sm shadow-card">
      <header className="flex items-start gap-2.5">
        <Picture className={cn('mt-0.5 size-4 shrink-0 text-muted-foreground', isDangerous && 'text-destructive')} />
        <div className="min-w-0">
          <h3 className="flex items-center gap-2 font-medium text-base leading-5">
            {title}
            {isDangerous && <Badge tone="danger">高风险</Badge>}
          </h3>
          <p className="mt-0.5 text-muted-foreground">{summary}</p>
        </div>
      </header>
      <pre className="whitespace-pre-wrap rounded-md bg-foreground-3 px-3 py-2 font-mono text-xs [overflow-wrap:anywhere]">
        {showHiddenCharacters(getRequestTarget(request))}
      </pre>
      <p className="whitespace-pre-line [overflow-wrap:anywhere]">{showHiddenCharacters(impact)}</p>
      <div className="flex flex-col gap-1 text-muted-foreground text-xs">
        <p>{request.toolName ? `工具：${showHiddenCharacters(request.toolName)}` : '任务正在申请工具执行权限'}</p>
        <details className="group">
          <summary className="flex w-fit cursor-pointer select-none list-none items-center gap-1 rounded-sm hover:text-foreground">
            <ChevronRight className="size-3.5 transition-transform group-open:rotate-90" />
            查看详情
          </summary>
          <p className="mt-1.5 whitespace-pre-line pl-4.5">{showHiddenCharacters(reason)}</p>
        </details>
      </div>
      <footer className="flex flex-wrap items-end justify-end gap-2">
        {!isDangerous && (
          <Checkbox checked={alwaysAllow} onCheckedChange={setAlwaysAllow} className="mr-auto">
            不再询问此请求
            <span className="block text-muted-foreground text-xs">仅匹配这条命令或路径</span>
          </Checkbox>
        )}
        <Button disabled={!canAnswer} onClick={() => answer(() => onReject(request))}>
          拒绝
        </Button>
        <Button
          variant="primary"
          disabled={!canAnswer}
          onClick={() => answer(() => onApprove(request, { alwaysAllow: alwaysAllow && !isDangerous }))}
        >
          允许本次
        </Button>
      </footer>
    </section>
  )
}
