import { useEffect, useMemo, useRef, useState } from 'react'
import type { ConversationTurnView } from '../model/timeline-types'

/** How much of an answer has to be there before it is worth showing. */
export const BUFFER_CONFIG = {
  MIN_BUFFER_MS: 500,
  MAX_BUFFER_MS: 2500,
  TIMEOUT_MIN_WORDS: 5,
  MIN_WORDS_CODE: 15,
  MIN_WORDS_HEADER: 12,
  MIN_WORDS_LIST: 20,
  MIN_WORDS_QUESTION: 8,
  MIN_WORDS_STANDARD: 40,
  HIGH_WORD_COUNT: 60,
  CONTENT_THROTTLE_MS: 300,
} as const

export interface BufferDecision {
  shouldShow: boolean
  reason:
    | 'complete'
    | 'min_time'
    | 'timeout'
    | 'code_block'
    | 'header'
    | 'list'
    | 'question'
    | 'threshold_met'
    | 'high_word_count'
    | 'buffering'
  wordCount: number
}

/**
 * The turn with the text that is being written at its place: a step while that may still be a word between two steps,
 * then the last response. Only then `liveAnswer` is set.
 */
export function usePlacedAnswer(turn: ConversationTurnView): ConversationTurnView {
  const { liveAnswer } = turn
  const [shownId, setShownId] = useState<string>()
  const isShown =
    liveAnswer !== undefined &&
    // What has been seen stays, whatever the text looks like with its next word.
    (liveAnswer.id === shownId || shouldShowContent(liveAnswer.content ?? '', true, liveAnswer.time).shouldShow)
  if (isShown && liveAnswer.id !== shownId) setShownId(liveAnswer.id)
  return useMemo(() => placeAnswer(turn, isShown), [turn, isShown])
}

function placeAnswer(turn: ConversationTurnView, isShown: boolean): ConversationTurnView {
  const { liveAnswer, activities, responses } = turn
  if (!liveAnswer) return turn
  if (isShown) return { ...turn, responses: [...responses, liveAnswer] }
  return { ...turn, liveAnswer: undefined, activities: [...activities, { ...liveAnswer, kind: 'reasoning' }] }
}

/** Text that has just begun may turn out to be a word between two steps, so it waits until it looks like an answer. */
export function shouldShowContent(text: string, isStreaming: boolean, streamStartTime?: number): BufferDecision {
  const wordCount = countWords(text)
  const elapsed = streamStartTime ? Date.now() - streamStartTime : 0
  const decide = (shouldShow: boolean, reason: BufferDecision['reason']) => ({ shouldShow, reason, wordCount })
  const config = BUFFER_CONFIG

  if (!isStreaming) return decide(true, 'complete')
  if (elapsed < config.MIN_BUFFER_MS) return decide(false, 'min_time')
  if (elapsed > config.MAX_BUFFER_MS && wordCount >= config.TIMEOUT_MIN_WORDS) return decide(true, 'timeout')
  if (wordCount >= config.MIN_WORDS_CODE && hasCodeBlock(text)) return decide(true, 'code_block')
  if (wordCount >= config.MIN_WORDS_HEADER && hasHeader(text)) return decide(true, 'header')
  if (wordCount >= config.MIN_WORDS_LIST && hasList(text)) return decide(true, 'list')
  if (wordCount >= config.MIN_WORDS_QUESTION && isQuestion(text)) return decide(true, 'question')
  if (wordCount >= config.MIN_WORDS_STANDARD && hasStructure(text)) return decide(true, 'threshold_met')
  if (wordCount >= config.HIGH_WORD_COUNT) return decide(true, 'high_word_count')
  return decide(false, 'buffering')
}

const CHINESE = /\p{Script=Han}/gu

/** Chinese has no blanks between its words; two characters are about one. */
function countWords(text: string): number {
  const characters = text.match(CHINESE)?.length ?? 0
  const others = text.replace(/[\p{Script=Han}\u3000-\u303f\uff00-\uffef]+/gu, ' ').split(/\s+/)
  return Math.ceil(characters / 2) + others.filter(Boolean).length
}

const hasCodeBlock = (text: string) => text.includes('```')
const hasHeader = (text: string) => /^#{1,4}\s/m.test(text)
const hasList = (text: string) => /^[ \t]*(?:[-*•]|\d+\.)\s/m.test(text)
const isQuestion = (text: string) => /[?？]$/.test(text.trimEnd())
const hasStructure = (text: string) =>
  /[.!?:。！？：]$/.test(text.trimEnd()) ||
  /\n[ \t\r]*\n/.test(text) ||
  /\n[ \t]*#{1,4}\s/.test(text) ||
  hasCodeBlock(text)

/** Drawing Markdown is work, so a text that grows is given to it in steps. A finished one is there at once. */
export function useThrottledText(text: string, isStreaming: boolean): string {
  const [shown, setShown] = useState(text)
  const updatedAt = useRef(0)
  useEffect(() => {
    const update = () => {
      updatedAt.current = Date.now()
      setShown(text)
    }
    const wait = isStreaming ? updatedAt.current + BUFFER_CONFIG.CONTENT_THROTTLE_MS - Date.now() : 0
    if (wait <= 0) return update()
    const timer = setTimeout(update, wait)
    return () => clearTimeout(timer)
  }, [text, isStreaming])
  return isStreaming ? shown : text
}
