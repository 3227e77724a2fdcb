import type { AITaskMessage, StreamState } from './task-records'

export const resolveDeltaStreamState = (isNarration: boolean): StreamState => (isNarration ? 'intermediate' : 'pending')
export const resolveCompleteStreamState = (isNarration: boolean): StreamState =>
  isNarration ? 'intermediate' : 'final'

/** Whether a text is shown among the steps, since nobody knows yet whether it is the answer. */
export const shouldStagePendingStreamText = (state: StreamState | undefined): boolean => state === 'pending'

/** The finished text in the place of the streamed one: the view keeps the message, so the id stays. */
export const mergeCompletedStreamTextMessage = (current: AITaskMessage, complete: AITaskMessage): AITaskMessage => ({
  ...current,
  ...complete,
  id: current.id,
  content: complete.content || current.content,
  status: complete.status,
  reasoningLoading: complete.reasoningLoading,
})
