/*
 * Shows a turn and its document view over one `AnnotationRecords`, and lists below what they have
 * saved and sent. Both views take their annotations from the store's state and hand changes back
 * through `owner`, so an edit in one reaches the other. The switches set the circumstances, such
 * as streaming, a narrow column or a save that fails. There are two messages, 'plan' and 'answer',
 * and these ids are at once the keys of the records, of the texts and of what the document view
 * shows.
 */
import { useMemo, useState } from 'react'
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import { TurnCard } from '../../conversation/turn-card/turn-card'
import type { TurnActivity } from '../../conversation/turn-card/types'
import type { AnnotationOwner, OpenAnnotationRequest } from '../../rich-content/annotations/annotation-inputs'
import {
  extractAnnotationSelectedText,
  getAnnotationFollowUpState,
  getAnnotationNoteText,
} from '../../rich-content/annotations/annotation-notes'
import { DocumentFormattedMarkdownOverlay } from '../../rich-content/overlays/document-overlay'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, Button, Checkbox } from '../../ui'
import { AnnotationRecords } from './annotation-records'
import annotated from './answers/annotated.md'
import { Group, Line } from './specimen'

/**
 * Also serves to recognise the plan when a text is popped out, so it must differ from the answer.
 */
const PLAN = '1. 找出逾期最久的客户，核对每一张发票的状态。\n2. 查清延迟发生在哪一步，给出改进的办法。'
/**
 * Moves the whole answer on by 18 characters: what stood at offset 40 then stands at 58. This
 * shows whether existing annotations still find their words.
 */
const PREFACE = '先说结论：钱没有少，只是来得晚。\n\n'

/**
 * The checkboxes and the type `Switch` both come from these keys. A new key gets its checkbox by
 * itself, but does nothing until something reads it from `on`.
 */
const SWITCHES = {
  isStreaming: '正在输出',
  hasPreface: '在前面加一段',
  isNarrow: '窄栏',
  needsCtrl: 'Ctrl+Enter 保存',
  onlyShows: '只看批注',
}
type Switch = keyof typeof SWITCHES
const STATES = { none: '标记', pending: '待发送', sent: '已发送' }

/**
 * Serves both ways of accepting the plan, which here only have to show that they were called.
 */
const accept = () => appToast.info('接受')

/** The one host of annotations so far: a turn and its document view, on the same records. */
export function Annotations() {
  // The initialiser runs once, so the records live as long as the component. Created in the body,
  // they would be empty again at each render.
  const [records] = useState(() => new AnnotationRecords())
  const { annotations, sent, fails, isSlow } = usePageState(records)
  // A switch that was never touched is absent, which counts as off; its checkbox turns that into
  // false.
  const [on, setOn] = useState<Partial<Record<Switch, boolean>>>({})
  const [request, setRequest] = useState<OpenAnnotationRequest>()
  // Kept apart from whether the view is open. Closing leaves it unchanged, so the content doesn't
  // switch while the view goes away.
  const [poppedOut, setPoppedOut] = useState<'plan' | 'answer'>('answer')
  const [isReading, setIsReading] = useState(false)

  const { isStreaming = false } = on
  // Only the answer gets the preface. The plan has to stay equal to `PLAN`, or the comparison in
  // `onPopOut` would take it for the answer.
  const texts = { plan: PLAN, answer: on.hasPreface ? PREFACE + annotated : annotated }
  const all = Object.values(annotations).flat()
  // The plan's annotations belong to the activity itself, so they must be the dependency: without
  // it the card would go on showing the old ones. Other changes, such as a switch, leave the array
  // as it is.
  const activities = useMemo<TurnActivity[]>(() => {
    const plan = { id: 'plan', messageId: 'plan', content: PLAN, annotations: annotations.plan }
    return [{ ...plan, type: 'plan', status: 'completed', depth: 0, timestamp: 1 }]
  }, [annotations.plan])
  // Spread into both views, so that they save in the same place and obey the same key. The three
  // functions are fields of the store and stay the same from render to render.
  const owner: AnnotationOwner = {
    sessionId: 'workbench',
    onAddAnnotation: records.add,
    onUpdateAnnotation: records.update,
    onRemoveAnnotation: records.remove,
    sendMessageKey: on.needsCtrl ? 'cmd-enter' : 'enter',
  }
  // Asks the card to open a record for editing, as if from a point above the button. A button at x
  // 300 and y 200 with a width of 60 gives the anchor 330, 192: its middle, 8 pixels above its top
  // edge. The fresh `Symbol()` makes each click a new request, even when the same record is opened
  // twice in a row.
  const open = ({ id, target }: MessageAnnotation, { x, y, width }: DOMRect) =>
    setRequest({
      messageId: target.source.messageId,
      annotationId: id,
      nonce: Symbol(),
      mode: 'edit',
      anchorX: x + width / 2,
      anchorY: y - 8,
    })

  return (
    <Group id="annotations" title="批注">
      <Line title="宿主">
        <div className="flex flex-wrap gap-x-4 gap-y-2 pt-1">
          {(Object.keys(SWITCHES) as Switch[]).map(name => (
            <Checkbox key={name} checked={on[name] ?? false} onCheckedChange={isOn => setOn({ ...on, [name]: isOn })}>
              {SWITCHES[name]}
            </Checkbox>
          ))}
          <Checkbox checked={fails} onCheckedChange={fails => records.behave({ fails })}>
            保存会失败
          </Checkbox>
          <Checkbox checked={isSlow} onCheckedChange={isSlow => records.behave({ isSlow })}>
            保存很慢
          </Checkbox>
        </div>
      </Line>
      <Line title="TurnCard">
        <section aria-label="带批注的回合" className={on.isNarrow ? 'w-100' : 'w-full max-w-190'}>
          <TurnCard
            {...owner}
            turnId="annotated"
            activities={activities}
            response={{
              text: texts.answer,
              isStreaming,
              isPlan: false,
              messageId: 'answer',
              annotations: annotations.answer,
            }}
            isStreaming={isStreaming}
            isComplete={!isStreaming}
            isLastResponse
            onAcceptPlan={accept}
            onAcceptPlanWithCompact={accept}
            onPopOut={text => {
              // The card hands over only the text, so the text must tell which message it was.
              // Whatever isn't the plan counts as the answer, with or without the preface.
              setPoppedOut(text === PLAN ? 'plan' : 'answer')
              setIsReading(true)
            }}
            onSaveAndSendFollowUp={records.send}
            openAnnotationRequest={request}
            annotationInteractionMode={on.onlyShows ? 'tooltip-only' : 'interactive'}
            hasActiveFollowUpAnnotations={all.some(record => getAnnotationFollowUpState(record) === 'pending')}
          />
        </section>
        <DocumentFormattedMarkdownOverlay
          {...owner}
          isOpen={isReading}
          onClose={() => setIsReading(false)}
          variant={poppedOut === 'plan' ? 'plan' : 'response'}
          content={texts[poppedOut]}
          isStreaming={isStreaming && poppedOut === 'answer'}
          messageId={poppedOut}
          annotations={annotations[poppedOut]}
        />
      </Line>
      <Line title="记录">
        <div className="flex w-full max-w-190 flex-col gap-2">
          <ul aria-label="批注记录">
            {all.map(record => (
              <li key={record.id} className="flex h-9 items-center gap-3 border-b">
                <Badge>{STATES[getAnnotationFollowUpState(record)]}</Badge>
                <span className="truncate">{getAnnotationNoteText(record)}</span>
                <span className="flex-1 truncate text-muted-foreground">
                  {extractAnnotationSelectedText(record, '')}
                </span>
                <Button size="sm" onClick={event => open(record, event.currentTarget.getBoundingClientRect())}>
                  打开
                </Button>
              </li>
            ))}
          </ul>
          <section aria-label="保存和发出的数据" className="max-h-60 overflow-auto rounded-lg bg-foreground-3 p-3">
            <pre className="whitespace-pre-wrap font-mono text-xs">
              {JSON.stringify({ annotations, sent }, null, 2)}
            </pre>
          </section>
        </div>
      </Line>
    </Group>
  )
}
