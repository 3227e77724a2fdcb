/*
 * Draws one tool call as a line: status icon, name, badges, and what the call was for. FileBadges,
 * Details and BackgroundNote each pick their part from the activity and draw nothing where it is
 * missing. Two cases change the line: a tool name with the prefix mcp__ has its display name split
 * in two and gets no file badges, and a backgrounded call shows a note with its id in place of
 * badges and details.
 */
import { t } from '../../../shell/i18n'
import { Badge, Tooltip } from '../../../ui'
import { formatDuration } from '../figures'
import { TEXTS } from '../texts'
import {
  computeEditWriteDiffStats,
  formatToolDisplay,
  formatToolInput,
  getToolFileName,
  LLM_CALL,
} from '../tool-display'
import type { TurnActivity } from '../types'
import { ActivityStatusIcon } from './activity-status-icon'
import { DetailsRow } from './open-details'
import type { ActivityRowProps } from './row-props'

/** One tool call: how it went, which tool, on what, and what for. */
export function ToolRow({ activity, onOpenDetails, sessionFolderPath, displayMode = 'detailed' }: ActivityRowProps) {
  const { status, toolName, toolInput, toolDisplayMeta } = activity
  const { name, icon } = formatToolDisplay(activity)
  const isMcpCall = toolName?.startsWith('mcp__') ?? false
  // Other names stay whole even with a colon in them, and leave slug undefined.
  const [title, slug] = isMcpCall ? splitAtColon(name) : [name]
  const isBackgrounded = status === 'backgrounded'
  // Only a call that has ended opens its details; without a handler DetailsRow draws no arrow.
  const open =
    onOpenDetails && (status === 'completed' || status === 'error') ? () => onOpenDetails(activity) : undefined
  const isDetailed = displayMode === 'detailed'
  // The name shrinks at a tenth of the usual rate, so longer details beside it give way first. The
  // purpose is shown in both display modes, slug and summary only in the detailed one.
  return (
    <DetailsRow onOpenDetails={open}>
      <ActivityStatusIcon
        status={status}
        toolName={toolName}
        customIcon={icon}
        isSkill={toolDisplayMeta?.category === 'skill' || toolName === 'Skill'}
      />
      {!(isMcpCall && isBackgrounded) && <span className="min-w-0 shrink-[0.1] truncate text-foreground">{title}</span>}
      {!isBackgrounded && !isMcpCall && <FileBadges {...activity} />}
      {status === 'error' && activity.error && (
        <ErrorBadge label={isMcpCall ? t('common.error') : TEXTS.error} error={activity.error} />
      )}
      {!isBackgrounded && toolName === LLM_CALL && typeof toolInput?.model === 'string' && (
        <SmallBadge>{toolInput.model}</SmallBadge>
      )}
      {!isBackgrounded && (
        <Details
          purpose={getPurpose(activity)}
          slug={isDetailed ? slug : undefined}
          summary={isDetailed ? formatToolInput(toolInput, toolName, sessionFolderPath) : ''}
        />
      )}
      {isBackgrounded && <BackgroundNote activity={activity} />}
    </DetailsRow>
  )
}

/** "Calendar: list events" is a source and its tool. */
function splitAtColon(name: string): [source: string, tool?: string] {
  // The first colon counts: "Calendar: list: all" gives "Calendar" and "list: all". A name that
  // begins with a colon stays whole, as its source would be empty.
  const colon = name.indexOf(':')
  return colon > 0 ? [name.slice(0, colon).trim(), name.slice(colon + 1).trim()] : [name]
}

/**
 * An empty intent falls through to the description, which is used only if it is a string.
 */
function getPurpose({ intent, toolInput }: TurnActivity): string | undefined {
  if (intent) return intent
  return typeof toolInput?.description === 'string' ? toolInput.description : undefined
}

interface DetailsProps {
  purpose?: string
  slug?: string
  summary: string
}

const Details = ({ purpose, slug, summary }: DetailsProps) =>
  (purpose || slug || summary) && (
    <span className="min-w-0 flex-1 truncate text-muted-foreground">
      {purpose && ` · ${purpose}`}
      {slug && ` · ${slug}`}
      {summary && ` · ${summary}`}
    </span>
  )

function FileBadges({ toolName, toolInput }: TurnActivity) {
  const stats = computeEditWriteDiffStats(toolName, toolInput)
  // Read has no diff to count but still names its file; other tools without stats get no file
  // badge.
  const fileName = (stats || toolName === 'Read') && getToolFileName(toolInput)
  return (
    <>
      {stats && stats.deletions > 0 && <SmallBadge tone="danger">−{stats.deletions}</SmallBadge>}
      {stats && stats.additions > 0 && <SmallBadge tone="success">+{stats.additions}</SmallBadge>}
      {fileName && <SmallBadge className="max-w-60 shrink">{fileName}</SmallBadge>}
    </>
  )
}

/**
 * className is taken out of the props so that a caller's classes join the fixed ones and do not
 * replace them.
 */
const SmallBadge = ({ className = '', ...props }: Parameters<typeof Badge>[0]) => (
  <Badge {...props} className={`h-4 px-1 tabular-nums ${className}`} />
)

const ErrorBadge = ({ label, error }: { label: string; error: string }) => (
  <Tooltip content={error} className="max-w-100">
    <SmallBadge tone="danger">{label}</SmallBadge>
  </Tooltip>
)

function BackgroundNote({ activity: { taskId, shellId, elapsedSeconds = 0 } }: { activity: TurnActivity }) {
  // The task id wins where both ids are set.
  const id = taskId ? `Task ID: ${taskId}` : shellId && `Shell ID: ${shellId}`
  if (!id) return null
  // formatDuration takes milliseconds, so 90 seconds go in as 90000. Zero or a missing time leaves
  // this part out.
  const elapsed = elapsedSeconds > 0 ? `, ${formatDuration(elapsedSeconds * 1000)} elapsed` : ''
  return (
    <span className="max-w-75 truncate text-accent">
      {' · '}
      {id}
      {elapsed}
    </span>
  )
}
