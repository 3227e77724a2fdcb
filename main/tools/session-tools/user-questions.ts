/*
 * Carries questions from the model to the user and the answers back. On the way out, each question
 * gets an id, a type, cleaned options and a layout, or the whole call throws with a text that
 * names the question by its position. On the way back, each answer is joined to its question by
 * id, and what the user picked is resolved against that question's own options. The ids given out
 * on the first leg are therefore what the second depends on.
 */
import type { z } from 'zod'
import type {
  UserInputAnswer,
  UserInputOption,
  UserInputQuestion,
  UserInputQuestionType,
  UserInputRequest,
  UserInputResponseAnswer,
} from '../../../common/sessions/session-requests'
import type { AskUserSchema } from '../session-server/session-tool-schemas'
import { trimOptional } from '../text-values'

/**
 * Further options are cut off without an error.
 */
const MAX_OPTIONS = 30
/** Longer lists are easier to read than that many buttons. */
const MAX_BUTTONS = 6

type GivenQuestion = z.output<typeof AskUserSchema>['questions'][number]
type GivenOption = NonNullable<GivenQuestion['options']>[number]

const CONFIRM_OPTIONS: GivenOption[] = [
  { id: 'yes', label: '是', value: 'yes', description: '确认继续' },
  { id: 'no', label: '否', value: 'no', description: '暂不继续' },
]

/** Completes what the model left out. Fails with a text for the model when a question cannot be asked. */
export function normalizeQuestions(questions: readonly GivenQuestion[]): UserInputQuestion[] {
  const takenIds = new Set<string>()
  return questions.map((given, index) => {
    const number = index + 1
    const question = given.question.trim()
    if (!question) throw new Error(`Question ${number} is empty.`)
    // Options without a type make it a single choice; with neither, the user is asked for free
    // text.
    const type = given.type ?? (given.options?.length ? 'single_choice' : 'text')
    const options = normalizeOptions(type, given.options ?? [])
    // Counted after normalizing, so two options of which one has a blank label fail here as one.
    if ((type === 'single_choice' || type === 'multi_choice') && options.length < 2) {
      throw new Error(`${type} question ${number} requires at least two options.`)
    }
    const id = trimOptional(given.id) ?? `q${number}`
    // A default id can clash too: if the first question calls itself `q2` and the second has no
    // id, the second fails.
    if (takenIds.has(id)) throw new Error(`Question id "${id}" is duplicated.`)
    takenIds.add(id)
    const header = trimOptional(given.header)
    const placeholder = trimOptional(given.placeholder)
    // Six options leave the layout open, seven ask for a list. A layout that the model gave wins
    // in either case.
    const optionLayout = given.optionLayout ?? (options.length > MAX_BUTTONS ? 'list' : undefined)
    return {
      id,
      question,
      ...(header && { header }),
      type,
      ...(options.length > 0 && { options }),
      ...(optionLayout && { optionLayout }),
      required: given.required !== false,
      ...(placeholder && { placeholder }),
    }
  })
}

function normalizeOptions(type: UserInputQuestionType, given: readonly GivenOption[]): UserInputOption[] {
  // Shared by all options of one question, so ids are unique within a question but may recur in
  // another.
  const takenIds = new Set<string>()
  const normalize = (option: GivenOption, index: number) => normalizeOption(option, index + 1, takenIds)
  // A confirmation keeps at most the first two options it was given, and blank labels are not
  // filtered out here.
  if (type === 'confirm') return (given.length > 0 ? given.slice(0, 2) : CONFIRM_OPTIONS).map(normalize)
  return given
    .slice(0, MAX_OPTIONS)
    .map(normalize)
    .filter(option => option.label)
}

function normalizeOption(option: GivenOption, number: number, takenIds: Set<string>): UserInputOption {
  const value = trimOptional(option.value)
  const description = trimOptional(option.description)
  return {
    id: freeOptionId(trimOptional(option.id) ?? `option_${number}`, number, takenIds),
    label: option.label.trim(),
    ...(value && { value }),
    ...(description && { description }),
    ...(option.recommended && { recommended: true }),
    ...(option.metadata && { metadata: option.metadata }),
  }
}

/**
 * The suffix starts at the option's position and counts up until the id is free: a third option
 * that wants a taken `a` becomes `a_3`, or `a_4` if that is taken as well.
 */
function freeOptionId(wanted: string, number: number, takenIds: Set<string>): string {
  let id = wanted
  for (let suffix = number; takenIds.has(id); suffix++) id = `${wanted}_${suffix}`
  takenIds.add(id)
  return id
}

/** Matches each answer with its question. Answers to anything else are dropped. */
export const normalizeAnswers = (
  request: Pick<UserInputRequest, 'questions'>,
  answers: readonly UserInputResponseAnswer[],
): UserInputAnswer[] =>
  answers.flatMap(answer => {
    const question = request.questions.find(({ id }) => id === answer.questionId)
    return question ? [toAnswer(question, answer)] : []
  })

function toAnswer(question: UserInputQuestion, answer: UserInputResponseAnswer): UserInputAnswer {
  const found = findSelectedOptions(question.options ?? [], answer)
  // All types but multiple choice keep one option. Since ids are resolved before values and
  // labels, a match by id wins.
  const options = question.type === 'multi_choice' ? found : found.slice(0, 1)
  const labels = options.map(option => option.label).filter(Boolean)
  // An option without a value adds nothing, so this list can be shorter than the one of ids.
  const values = options.flatMap(option => option.value ?? [])
  const text = trimOptional(answer.text)
  return {
    questionId: question.id,
    question: question.question,
    type: question.type,
    ...(options.length > 0 && { selectedOptionIds: options.map(option => option.id) }),
    ...(labels.length > 0 && { selectedOptionLabels: labels }),
    ...(values.length > 0 && { selectedOptionValues: values }),
    ...(options.length > 0 && { selectedOptions: options }),
    ...(text && { text }),
    ...(answer.skipped && { skipped: true }),
  }
}

/** A chat channel may know an option only by its value or its label. */
function findSelectedOptions(options: readonly UserInputOption[], answer: UserInputResponseAnswer): UserInputOption[] {
  const { selectedOptionIds = [], selectedOptionValues = [], selectedOptionLabels = [] } = answer
  // Ids are unique within a question, while values and labels may repeat; there the last match is
  // taken. A name that matches no option gives undefined and is dropped below.
  const selected = [
    ...selectedOptionIds.map(id => options.find(option => option.id === id)),
    ...selectedOptionValues.map(value => options.findLast(option => option.value === value)),
    ...selectedOptionLabels.map(label => options.findLast(option => option.label === label)),
  ]
  // The lookups return the same objects, so an option that was named by both id and label is kept
  // once.
  return [...new Set(selected.filter(option => option !== undefined))]
}
