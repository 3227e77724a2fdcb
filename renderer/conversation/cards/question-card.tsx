/*
 * Shows the agent's questions as a form and hands back the answers or a skip. The draft is held
 * twice: in state for drawing, and in a map by request id that outlives the component, so that a
 * later mount can take it up again. Edits go through `change`, which writes both, and `respond`
 * clears the map once the caller has accepted the response. Option ids come from `getOptionId` in
 * drawing, choosing and answering alike, which keeps them matching.
 */
import { Check, CircleHelp, X } from 'lucide-react'
import { useState } from 'react'
import type { UserInputQuestion, UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import { Badge, Button, cn, Textarea } from '../../ui'
import {
  buildAnswers,
  buildInitialSelections,
  getOptionId,
  isChoiceQuestion,
  isQuestionAnswered,
  type QuestionDraft,
  toggleOption,
} from './question-answers'
import { useAnswer } from './use-answer'

export interface UserInputRequestCardProps {
  request: UserInputRequest
  /** A promise that rejects lets the user answer again. */
  onRespond: (request: UserInputRequest, response: UserInputResponse) => unknown
}

/** What was begun survives a look at another conversation. */
const drafts = new Map<string, QuestionDraft>()

/** Lets the user answer, or skip, what the agent asks. */
export const UserInputRequestCard = (props: UserInputRequestCardProps) => (
  <OneRequest key={props.request.requestId} {...props} />
)

/**
 * Relies on the key set above: the state is filled only on mount, so without a new mount the next
 * request would show this one's draft.
 */
function OneRequest({ request, onRespond }: UserInputRequestCardProps) {
  const { requestId, title, questions } = request
  // A stored draft wins over the defaults, even where the user has cleared a preselected option.
  // The defaults themselves enter the map only with the first edit.
  const [draft, setDraft] = useState<QuestionDraft>(
    () => drafts.get(requestId) ?? { selections: buildInitialSelections(request), texts: {} },
  )
  // `isAnswered` locks the fields and changes the label of the submit button, while `canAnswer`
  // governs both buttons.
  const { answer, canAnswer, isAnswered } = useAnswer('回答未能提交，请重试')

  // Expects a whole draft. The callers spread the old one into it, so the other questions keep
  // their answers and the stored object is never altered in place.
  function change(next: QuestionDraft) {
    drafts.set(requestId, next)
    setDraft(next)
  }
  // Adds the request id, so that both buttons give only their answers and whether the user
  // cancelled.
  const respond = (response: Omit<UserInputResponse, 'requestId'>) =>
    answer(async () => {
      // The wait matters: if the promise rejects, the next line isn't reached, the draft stays,
      // and the error goes on to `answer`.
      await onRespond(request, { requestId, ...response })
      drafts.delete(requestId)
    })

  // Skipping sends no answers and is open even while required questions are unanswered; submitting
  // needs each question to be answered, where optional ones count as such from the start. A choice
  // question without options is drawn as a text field.
  return (
    <section
      aria-label="等待补充信息"
      className="flex flex-col gap-4 rounded-lg border bg-background p-4 text-sm shadow-card"
    >
      <h3 className="flex items-center gap-2.5 font-medium text-base leading-5">
        <CircleHelp className="size-4 shrink-0 text-muted-foreground" />
        {title || '需要补充信息'}
      </h3>
      {questions.map((question, index) => (
        <fieldset key={question.id} disabled={isAnswered} className="flex min-w-0 flex-col gap-2">
          <legend className="sr-only">{question.question}</legend>
          <p className="flex items-center gap-1.5 text-muted-foreground text-xs">
            {question.header || `问题 ${index + 1}`}
            {question.required !== false && <Badge>必填</Badge>}
          </p>
          <p className="whitespace-pre-line text-base">{question.question}</p>
          {isChoiceQuestion(question) && question.options?.length ? (
            <Options
              question={question}
              selected={draft.selections[question.id] ?? []}
              onSelect={selected => change({ ...draft, selections: { ...draft.selections, [question.id]: selected } })}
            />
          ) : (
            <Textarea
              aria-label={question.question}
              className="max-h-60"
              placeholder={question.placeholder || '请输入补充信息'}
              value={draft.texts[question.id] ?? ''}
              onChange={({ target }) => change({ ...draft, texts: { ...draft.texts, [question.id]: target.value } })}
            />
          )}
        </fieldset>
      ))}
      <footer className="flex justify-end gap-2">
        <Button icon={<X />} disabled={!canAnswer} onClick={() => respond({ answers: [], cancelled: true })}>
          跳过
        </Button>
        <Button
          variant="primary"
          icon={<Check />}
          disabled={!canAnswer || !questions.every(question => isQuestionAnswered(question, draft))}
          onClick={() => respond({ answers: buildAnswers(request, draft), cancelled: false })}
        >
          {isAnswered ? '已提交' : '提交'}
        </Button>
      </footer>
    </section>
  )
}

/**
 * `onSelect` receives the complete new selection, not the one id that was clicked.
 */
interface OptionsProps {
  question: UserInputQuestion
  selected: readonly string[]
  onSelect: (selected: string[]) => void
}

/**
 * Keeps no state of its own: a click reports a new selection and the parent draws it. The option
 * buttons need no lock after the answer, because a disabled fieldset around them disables them
 * too.
 */
function Options({ question, selected, onSelect }: OptionsProps) {
  const { type, options = [], optionLayout } = question
  // From three options on, a multiple choice also gets a count and buttons to choose all or none;
  // choosing all puts the ids in the order of the options. With seven or more options, or the list
  // layout, the grid becomes one scrolling column.
  const isMultiple = type === 'multi_choice'
  return (
    <>
      {isMultiple && options.length > 2 && (
        <div className="flex items-center gap-1 text-muted-foreground text-xs">
          <span className="mr-auto tabular-nums">
            已选 {selected.length}/{options.length}
          </span>
          <Button
            size="sm"
            variant="ghost"
            disabled={selected.length === options.length}
            onClick={() => onSelect(options.map(getOptionId))}
          >
            全选
          </Button>
          <Button size="sm" variant="ghost" disabled={selected.length === 0} onClick={() => onSelect([])}>
            清空
          </Button>
        </div>
      )}
      <div
        className={cn(
          'grid gap-2',
          optionLayout === 'list' || options.length > 6
            ? 'max-h-90 overflow-y-auto'
            : 'grid-cols-[repeat(auto-fit,minmax(min(180px,100%),1fr))]',
        )}
      >
        {options.map((option, index) => {
          // A blank id is replaced by the place, so the second option becomes "option_2". The
          // index must therefore be the one in the full list, as `buildAnswers` counts it.
          const id = getOptionId(option, index)
          const isSelected = selected.includes(id)
          // What a click means is left to `toggleOption`: it adds or removes in a multiple choice
          // and replaces the selection otherwise.
          return (
            <button
              key={id}
              type="button"
              aria-pressed={isSelected}
              onClick={() => onSelect(toggleOption(question, selected, id))}
              className={cn(
                'flex min-w-0 items-start gap-2 rounded-md border border-field-border px-3 py-2 text-left transition-colors disabled:opacity-45 enabled:hover:bg-hover',
                isSelected && 'border-brand bg-brand/6 enabled:hover:bg-brand/9',
              )}
            >
              <span className="min-w-0 flex-1">
                <span className="flex flex-wrap items-center gap-1.5">
                  {option.label}
                  {option.recommended && <Badge tone="brand">推荐</Badge>}
                </span>
                {option.description && (
                  <span className="mt-0.5 block text-muted-foreground text-xs">{option.description}</span>
                )}
              </span>
              <Check className={cn('mt-0.5 size-4 shrink-0 text-brand', !isSelected && 'invisible')} />
            </button>
          )
        })}
      </div>
    </>
  )
}
