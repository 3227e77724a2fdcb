import { ArrowUp, Square } from 'lucide-react'
import { type MouseEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { DigitalHumanSkillSummary } from '../../../common/digital-humans/builder'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'
import { isTerminalTaskStatus } from '../../conversation/model/task-status'
import { useSteadyHandler } from '../../conversation/panel/steady-handler'
import type { AITask } from '../../shell/bridge/task-records'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { IconButton } from '../../ui'
import { AttachmentCards } from './attachments/attachment-cards'
import type { AttachmentCard } from './attachments/collect-attachments'
import { FileDropOverlay } from './attachments/file-drop-overlay'
import { useAttachments } from './attachments/use-attachments'
import type { ComposerConnectors } from './connectors-panel'
import { PromptEditor, type PromptEditorHandle } from './editor/prompt-editor'
import { FileAccessControl } from './file-access-control'
import { ModelControl } from './model-control'
import { MoreMenu } from './more-menu'
import { useInlinePicker } from './pickers/inline-picker'
import { type ComposerApp, toAppAgentItems, toReferenceItems, toSkillItem } from './pickers/mention-items'
import { buildSubmitOptions, type SubmitHandler, submitChatSenderContent } from './submit-content'

type OpenTask = (Pick<AITask, 'status'> & Partial<Pick<AITask, 'sessionId'>>) | null | undefined

export interface ChatSenderProps extends ComposerConnectors {
  /** The text with its mention tokens. Edits come from `onChange`; other text is drawn as it arrives. */
  value: string
  onChange: (text: string) => void
  /** The files that wait. They are dropped on the nearest element around the composer that has `data-drop-host`. */
  cards: readonly AttachmentCard[]
  onAddCards: (cards: AttachmentCard[]) => void
  onRemoveCard: (card: AttachmentCard) => void
  /**
   * Sends. It takes text and cards out of the composer at once (`ChatDraft.take`), and brings them back when nothing was
   * sent. A failure that it rejects with is shown here.
   */
  onSubmit: SubmitHandler
  /** Stops the running turn. */
  onCancel: () => void
  /** The turn waits for the user's answer, so Enter doesn't stop it. */
  isAsked?: boolean
  /** The open conversation. */
  currentTask?: OpenTask
  selectedModelLabel: string
  availableModels?: readonly string[]
  /** Without it the model is only shown. */
  onModelChange?: (model: string) => void
  filePermissionMode: FilePermissionMode
  onFilePermissionModeChange: (mode: FilePermissionMode) => void
  /** What "@" offers. Lists should stay the same object while nothing in them changes. */
  sessionArtifacts?: readonly ArtifactView[]
  /** What "/" offers. */
  digitalHumanSkills?: readonly DigitalHumanSkillSummary[]
  /** What the menu of apps and agents offers. */
  workspaceApps?: readonly ComposerApp[]
  runnableAgents?: readonly RunnableAgent[]
  /** Without it the composer keeps the switch itself. */
  localKnowledgeFirst?: boolean
  onLocalKnowledgeFirstChange?: (enabled: boolean) => void
  placeholder?: string
  disabled?: boolean
}

/** Whether the next message goes on with this conversation. */
export const canResumeTask = (task: OpenTask): boolean => Boolean(task?.sessionId && isTerminalTaskStatus(task.status))

const NONE: readonly never[] = []

/** Within this time, Enter without a new word or a click is taken for the same press. */
const SAME_PRESS_MS = 1000

/** Where messages are written. */
export function ChatSender(props: ChatSenderProps) {
  const { value, cards, currentTask, disabled = false, isAsked = false } = props
  const { sessionArtifacts = NONE, digitalHumanSkills = NONE, workspaceApps = NONE, runnableAgents = NONE } = props
  const editor = useRef<PromptEditorHandle>(null)
  /** When a message was last sent or stopped; nothing has been typed or clicked since. */
  const actedAt = useRef(Number.NEGATIVE_INFINITY)
  useEffect(() => {
    const forget = () => {
      actedAt.current = Number.NEGATIVE_INFINITY
    }
    addEventListener('pointerdown', forget, true)
    return () => removeEventListener('pointerdown', forget, true)
  }, [])
  const [menuOpen, setMenuOpen] = useState(false)
  const [ownKnowledgeFirst, setOwnKnowledgeFirst] = useState(false)
  const [errorText, setErrorText] = useState('')
  const files = useAttachments({ cards, disabled, onAdd: props.onAddCards, onErrorText: setErrorText })
  const [dropHost, setDropHost] = useState<HTMLElement | null>(null)
  const findDropHost = useCallback(
    (part: HTMLElement | null) => setDropHost(part?.closest('[data-drop-host]') ?? null),
    [],
  )

  const candidates = useMemo(
    () => ({ skill: digitalHumanSkills.map(toSkillItem), reference: toReferenceItems(sessionArtifacts) }),
    [digitalHumanSkills, sessionArtifacts],
  )
  const appAgentItems = useMemo(() => toAppAgentItems(runnableAgents, workspaceApps), [runnableAgents, workspaceApps])
  const items = useMemo(() => {
    const all = [...candidates.skill, ...candidates.reference, ...appAgentItems]
    return new Map(all.map(item => [item.key, item]))
  }, [candidates, appAgentItems])
  const picker = useInlinePicker(candidates, (item, trigger) => editor.current?.pick(item, trigger) ?? false)

  const running = currentTask?.status === 'running'
  const knowledgeFirst = props.localKnowledgeFirst ?? ownKnowledgeFirst
  const canSubmit = !disabled && !files.isReading && (value.trim() !== '' || cards.length > 0)

  const removeCard = useSteadyHandler((card: AttachmentCard) => {
    props.onRemoveCard(card)
    editor.current?.focus()
  })

  const stop = () => {
    actedAt.current = performance.now()
    props.onCancel()
  }

  const submit = async () => {
    if (running) return stop()
    if (!canSubmit) return
    actedAt.current = performance.now()
    try {
      await submitChatSenderContent({
        text: editor.current?.getText() ?? value,
        attachments: cards.map(({ descriptor }) => descriptor),
        options: buildSubmitOptions(knowledgeFirst),
        onSubmit: props.onSubmit,
        clearAfterSubmit: () => {
          picker.close()
          setMenuOpen(false)
          setErrorText('')
        },
      })
    } catch (failure) {
      const text = failureText(failure, '发送失败，请稍后重试')
      setErrorText(text)
      appToast.error(text)
    }
  }

  const handleKey = (event: KeyboardEvent): boolean => {
    if (picker.handleKey(event)) return true
    if (event.key !== 'Enter' || event.shiftKey) return false
    // Held down, or pressed twice out of habit, it would undo what it has just done.
    const isEcho = event.repeat || event.timeStamp - actedAt.current < SAME_PRESS_MS
    if (!isEcho && !(running && isAsked)) void submit()
    return true
  }

  return picker.around(
    <section
      aria-label="消息输入"
      className="rounded-2xl border border-field-border bg-background shadow-card transition-[border-color,box-shadow] focus-within:border-foreground-30"
    >
      {dropHost && (
        <FileDropOverlay
          host={dropHost}
          accepts={files.acceptsFiles}
          onDrop={dropped => {
            files.addDropped(dropped)
            editor.current?.focus()
          }}
        />
      )}
      <AttachmentCards cards={cards} onRemove={removeCard} />
      <PromptEditor
        ref={editor}
        value={value}
        items={items}
        placeholder={props.placeholder ?? defaultPlaceholder(currentTask)}
        disabled={disabled}
        listId={picker.listId}
        activeRowId={picker.activeRowId}
        onChange={text => {
          actedAt.current = Number.NEGATIVE_INFINITY
          props.onChange(text)
        }}
        onTrigger={picker.follow}
        onKeyDown={handleKey}
      />
      {errorText && (
        <p role="alert" className="max-h-20 overflow-y-auto px-4 pb-1 text-destructive-text text-xs">
          {errorText}
        </p>
      )}
      <div ref={findDropHost} className="flex items-center gap-1 p-2">
        <MoreMenu
          {...props}
          open={menuOpen}
          onOpenChange={open => {
            picker.close()
            setMenuOpen(open)
          }}
          disabled={disabled}
          isReadingFiles={files.isReading}
          onPickFiles={files.openAttachmentPicker}
          appAgentItems={appAgentItems}
          onPickAppAgent={item => editor.current?.insert(item)}
          localKnowledgeFirst={knowledgeFirst}
          onLocalKnowledgeFirstChange={enabled => {
            setOwnKnowledgeFirst(enabled)
            props.onLocalKnowledgeFirstChange?.(enabled)
          }}
        />
        <FileAccessControl
          mode={props.filePermissionMode}
          onModeChange={props.onFilePermissionModeChange}
          disabled={disabled}
        />
        <span className="flex-1" />
        <ModelControl
          selected={props.selectedModelLabel}
          models={props.availableModels ?? NONE}
          onModelChange={running ? undefined : props.onModelChange}
        />
        {running ? (
          <IconButton
            label="停止生成"
            icon={<Square className="fill-current" />}
            variant="plain"
            size="md"
            className="rounded-full text-foreground [&_svg]:size-3"
            onClick={onlyFirstClick(() => {
              stop()
              editor.current?.focus()
            })}
          />
        ) : (
          <IconButton
            label="发送"
            icon={<ArrowUp />}
            size="md"
            disabled={!canSubmit}
            className="rounded-full bg-brand text-brand-foreground enabled:active:bg-brand-pressed enabled:hover:bg-brand-hover enabled:hover:text-brand-foreground disabled:bg-foreground-20 disabled:opacity-100"
            onClick={onlyFirstClick(() => {
              void submit()
              editor.current?.focus()
            })}
          />
        )}
      </div>
    </section>,
  )
}

/** Sending and stopping lie in one place, so the second click of a double click would undo the first. */
const onlyFirstClick =
  (act: () => void) =>
  ({ detail }: MouseEvent) => {
    if (detail <= 1) act()
  }

function defaultPlaceholder(task: OpenTask): string {
  if (task?.status === 'running') return '任务运行中…'
  return canResumeTask(task) ? '继续追问当前任务…' : '描述你的任务…'
}
