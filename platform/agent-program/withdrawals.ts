import type { ApiMessage, RequestBlock } from '../agent-sdk/messages-api'
import type { ApiFailure } from './api-failure'
import { entryId, holdsPicture, isToolResult, isToolUse, type Withdrawal } from './history'
import type { SessionStore } from './session-store'

interface PlacedBlock {
  block: RequestBlock
  withdrawal: Withdrawal
  /** The model has answered since, so the endpoint has taken it before. */
  isAnswered: boolean
}

const BLOCK_PATH = /messages[.[](\d+)\]?\.content[.[](\d+)/
const ABOUT_PICTURES = /image|图片|图像/i
const ABOUT_WORDS = /inappropriate|sensitive|moderation|inspection|content.(?:policy|filter|exists risk)|敏感|违规/i

/**
 * What has to leave a conversation after a refusal, so that it can go on. A refusal that names no content,
 * such as one about credit or settings, costs nothing.
 */
export function withdrawalsFor(failure: ApiFailure, store: SessionStore, sent: readonly ApiMessage[]): Withdrawal[] {
  if (!failure.isAboutRequest) return []
  const { message } = failure
  const blocks = placedBlocks(store)
  const fresh = blocks.filter(({ isAnswered }) => !isAnswered)
  const isAboutPictures = failure.isAboutPictures || ABOUT_PICTURES.test(message)

  const [, number, index] = BLOCK_PATH.exec(message) ?? []
  const content = sent[Number(number)]?.content
  const named = Array.isArray(content) ? content[Number(index)] : undefined
  const found = named && blocks.find(({ block }) => isSameBlock(block, named))
  // An endpoint that doubts one signature has made none of them.
  if (found?.block.type === 'thinking') return blocks.filter(({ block }) => block.type === 'thinking').map(placeOf)
  if (found) return [isAboutPictures && holdsPicture(found.block) ? picturesOf(found) : found.withdrawal]

  if (failure.isTooLong) {
    const question = store.openQuestion
    return question ? [{ type: 'withdrawn', uuid: question.uuid }] : largestOf(fresh)
  }
  if (isAboutPictures) {
    const pictures = blocks.filter(({ block }) => holdsPicture(block))
    // Without a new picture the model has changed, to one that sees none.
    const suspects = pictures.filter(({ isAnswered }) => !isAnswered)
    return (suspects.length > 0 ? suspects : pictures).map(picturesOf)
  }
  return ABOUT_WORDS.test(`${failure.details.errorType} ${message}`) ? fresh.map(placeOf) : []
}

/** Those that leave the user's latest words as they are. Without the others there would be nothing to answer. */
export function sparingTheQuestion(withdrawals: readonly Withdrawal[], store: SessionStore): Withdrawal[] {
  const words = placedBlocks(store)
    .filter(({ block, isAnswered }) => !isAnswered && !isToolResult(block))
    .map(placeOf)
  return withdrawals.filter(
    ({ uuid, block }) => block !== undefined && !words.some(word => word.uuid === uuid && word.block === block),
  )
}

/** Takes out the pictures that the model has already seen. */
export const oldPictures = (store: SessionStore): Withdrawal[] =>
  placedBlocks(store)
    .filter(({ block, isAnswered }) => isAnswered && holdsPicture(block))
    .map(picturesOf)

function placedBlocks(store: SessionStore): PlacedBlock[] {
  const entries = store.standing
  const lastResponse = entries.findLastIndex(({ type }) => type === 'assistant')
  return entries.flatMap((entry, position) => {
    if (entry.type === 'summary') return []
    return entry.content.map((block, index) => ({
      block,
      withdrawal: { type: 'withdrawn' as const, uuid: entryId(entry), block: index },
      isAnswered: position <= lastResponse,
    }))
  })
}

const placeOf = ({ withdrawal }: PlacedBlock): Withdrawal => withdrawal
const picturesOf = ({ withdrawal }: PlacedBlock): Withdrawal => ({ ...withdrawal, picturesOnly: true })

/** A call stays, since its result would go with it. */
const isSameBlock = (stored: RequestBlock, sent: RequestBlock): boolean =>
  isToolResult(stored) && isToolResult(sent)
    ? stored.tool_use_id === sent.tool_use_id
    : stored === sent && !isToolUse(sent)

function largestOf(blocks: PlacedBlock[]): Withdrawal[] {
  const sizes = blocks.map(({ block }) => JSON.stringify(block).length)
  const largest = blocks[sizes.indexOf(Math.max(...sizes))]
  return largest ? [largest.withdrawal] : []
}
