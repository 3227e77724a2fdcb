import type { UserInputRequest, UserInputResponseAnswer } from '../../../common/sessions/session-requests'
import type { SessionManager } from '../../sessions/session-manager'
import {
  formatPermissionMarkdown,
  formatQuestionMarkdown,
  isCancelReply,
  type PermissionDecision,
  parseDingTalkAnswer,
  parsePermissionReply,
} from './reply-protocol'

export type PromptSessions = Pick<
  SessionManager,
  'getPendingPermissions' | 'respondToPermission' | 'getPendingUserInputRequest' | 'respondToUserInput'
>

interface QuestionSet {
  request: UserInputRequest
  /** Their number is the place of the question that is being asked. */
  answers: UserInputResponseAnswer[]
}

const PERMISSION_GONE = '当前权限请求已失效。'

/**
 * Puts a session's permission requests and questions to a chat, one at a time. The desktop can answer them too and
 * doesn't always say so; therefore the session is asked what is still open.
 */
export class ChatPrompts {
  private shownPermissionId?: string
  private questionSet?: QuestionSet

  constructor(
    private readonly sessions: PromptSessions,
    private readonly sessionId: string,
    private readonly say: (text: string) => void,
  ) {}

  /** Shows what waits, unless the chat has it already. Questions come before permissions. */
  showNext(): void {
    if (this.questionSet) return
    const request = this.sessions.getPendingUserInputRequest(this.sessionId)
    if (request) {
      this.questionSet = { request, answers: [] }
      // The permission is shown again afterwards.
      this.shownPermissionId = undefined
      this.say(formatQuestionMarkdown(request, 0))
      return
    }
    const [oldest] = this.sessions.getPendingPermissions(this.sessionId)
    if (!oldest || oldest.requestId === this.shownPermissionId) return
    this.shownPermissionId = oldest.requestId
    this.say(formatPermissionMarkdown(oldest))
  }

  forgetQuestions(requestId: string): void {
    if (this.questionSet?.request.requestId !== requestId) return
    this.questionSet = undefined
    this.showNext()
  }

  forgetAll(): void {
    this.questionSet = undefined
    this.shownPermissionId = undefined
  }

  /** False when nothing waits for an answer: the text is an ordinary message. */
  takeReply(text: string): boolean {
    if (this.questionSet) this.handleUserInputReply(this.questionSet, text)
    else if (!this.handlePermissionReply(text)) return false
    this.showNext()
    return true
  }

  private handlePermissionReply(text: string): boolean {
    const [oldest] = this.sessions.getPendingPermissions(this.sessionId)
    if (!oldest) return false
    // An "A" that was meant for a request that the desktop has settled must not approve one that the chat never saw.
    if (oldest.requestId !== this.shownPermissionId) {
      if (this.shownPermissionId) this.say(PERMISSION_GONE)
      return true
    }
    const decision = parsePermissionReply(text)
    if (decision === 'unknown') {
      this.say(`没有识别到有效审批回复。\n\n${formatPermissionMarkdown(oldest)}`)
      return true
    }
    const { allowed, alwaysAllow } = decision
    const isDelivered = this.sessions.respondToPermission(this.sessionId, oldest.requestId, allowed, alwaysAllow, {
      scope: 'session',
    })
    this.say(isDelivered ? describeDecision(decision) : PERMISSION_GONE)
    return true
  }

  private handleUserInputReply({ request, answers }: QuestionSet, text: string): void {
    const { requestId, questions } = request
    const cancelled = isCancelReply(text)
    if (!cancelled) {
      const question = questions[answers.length]
      const answer = question && parseDingTalkAnswer(question, text)
      if (!answer) {
        this.say(`没有识别到有效答案。\n\n${formatQuestionMarkdown(request, answers.length)}`)
        return
      }
      answers.push(answer)
      if (answers.length < questions.length) {
        this.say(formatQuestionMarkdown(request, answers.length))
        return
      }
    }
    this.questionSet = undefined
    const response = { requestId, cancelled, answers: cancelled ? [] : answers }
    if (!this.sessions.respondToUserInput(this.sessionId, requestId, response)) this.say('当前问题已失效。')
    else this.say(cancelled ? '已取消补充信息，继续处理。' : '已收到，继续处理。')
  }
}

function describeDecision({ allowed, alwaysAllow }: PermissionDecision): string {
  if (!allowed) return '已拒绝本次权限请求，Korvane 将继续处理后续可安全执行的内容。'
  return alwaysAllow
    ? '已批准，并在本会话内记住该权限。Korvane 将继续处理。'
    : '已批准本次权限请求，Korvane 将继续处理。'
}
