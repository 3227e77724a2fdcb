import type {
  UserInputOption,
  UserInputQuestion,
  UserInputRequest,
  UserInputResponseAnswer,
} from '../../../common/sessions/session-requests'

/** What the user has chosen and written so far, by question id. */
export interface QuestionDraft {
  /** Option ids in the order in which they were chosen. */
  selections: Readonly<Record<string, readonly string[]>>
  texts: Readonly<Record<string, string>>
}

/** An answer that can be read without its question. */
export interface QuestionAnswer extends UserInputResponseAnswer, Pick<UserInputQuestion, 'question' | 'type'> {
  selectedOptions?: UserInputOption[]
  skipped: boolean
}

export const isChoiceQuestion = ({ type }: UserInputQuestion): boolean => type !== 'text'

export const getOptionId = ({ id }: UserInputOption, index: number): string => id?.trim() || `option_${index + 1}`

export const getOptionValue = ({ value }: UserInputOption): string | undefined => value?.trim() || undefined

export const buildInitialSelections = ({ questions }: UserInputRequest): QuestionDraft['selections'] =>
  Object.fromEntries(questions.map(question => [question.id, getDefaultSelection(question)]))

/** Where exactly one option is wanted, the recommended one saves a click. */
export function getDefaultSelection({ type, required, options = [] }: UserInputQuestion): string[] {
  if (required === false || (type !== 'single_choice' && type !== 'confirm')) return []
  const index = Math.max(
    0,
    options.findIndex(({ recommended }) => recommended),
  )
  const option = options[index]
  return option ? [getOptionId(option, index)] : []
}

/** Several options can be chosen together, or the clicked one takes the place of the other. */
export function toggleOption({ type }: UserInputQuestion, selected: readonly string[], optionId: string): string[] {
  if (type !== 'multi_choice') return [optionId]
  return selected.includes(optionId) ? selected.filter(id => id !== optionId) : [...selected, optionId]
}

export function isQuestionAnswered(question: UserInputQuestion, { selections, texts }: QuestionDraft): boolean {
  if (question.required === false) return true
  return isChoiceQuestion(question) ? Boolean(selections[question.id]?.length) : Boolean(texts[question.id]?.trim())
}

export const buildAnswers = ({ questions }: UserInputRequest, draft: QuestionDraft): QuestionAnswer[] =>
  questions.map(question => {
    const { id, type, options = [] } = question
    const chosen = (draft.selections[id] ?? []).filter(Boolean)
    const selectedOptions = options.filter((option, index) => chosen.includes(getOptionId(option, index)))
    const text = draft.texts[id]?.trim()
    return {
      questionId: id,
      question: question.question,
      type,
      ...whenFilled('selectedOptionIds', chosen),
      ...whenFilled('selectedOptionLabels', selectedOptions.map(({ label }) => label).filter(Boolean)),
      ...whenFilled(
        'selectedOptionValues',
        selectedOptions.flatMap(option => getOptionValue(option) ?? []),
      ),
      ...whenFilled('selectedOptions', selectedOptions),
      ...(text && { text }),
      skipped: chosen.length === 0 && !text,
    }
  })

const whenFilled = <Name extends string, Item>(name: Name, list: Item[]): { [key in Name]?: Item[] } =>
  // A computed name loses its type.
  list.length > 0 ? ({ [name]: list } as { [key in Name]: Item[] }) : {}
