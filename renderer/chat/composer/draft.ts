import { type ArtifactMention, formatArtifactMention } from '../../../common/mentions'
import { getAiApi } from '../../shell/bridge/bridge'
import { PageStore } from '../../shell/stores/page-store'
import { type AttachmentCard, collectChatSenderAttachments, tellLeftOut } from './attachments/collect-attachments'
import { CHIP_SPACE } from './editor/prompt-text'
import { type DraftState, keepDraft, type LeavingMessage, type Written } from './kept-draft'

export const SCHEDULE_CONVERSATION_DRAFT =
  '我想创建一个定时任务，请帮我确认任务内容、执行时间，以及是否需要调用 APP；信息完整后请先展示任务摘要，等我确认后再创建。'

/**
 * What stands in the composer of one partner. It outlives the page, so a look at another one costs nothing. Whoever
 * fills the composer writes here; the editor reports each edit.
 */
export class ChatDraft extends PageStore<DraftState> {
  constructor() {
    super({ text: '', cards: [], leaving: [] })
  }

  write(text: string) {
    this.set(next => {
      next.text = text
    })
  }

  /** Refers to a file, in a line of its own. */
  mention(artifact: ArtifactMention) {
    const text = this.state.text.trimEnd()
    this.write((text && `${text}\n`) + formatArtifactMention(artifact) + CHIP_SPACE)
  }

  /** Begins the request for a change of a file, below what stands there. */
  askForChange(artifact: ArtifactMention) {
    const text = this.state.text.trim()
    this.write(`${text && `${text}\n`}请帮我基于 ${formatArtifactMention(artifact)} 进行以下调整：\n`)
  }

  /** Asks for a scheduled task, below what stands there. */
  fillScheduleConversationDraft() {
    const text = this.state.text.trimEnd()
    if (!text.includes(SCHEDULE_CONVERSATION_DRAFT)) this.write((text && `${text}\n`) + SCHEDULE_CONVERSATION_DRAFT)
  }

  addCards(cards: readonly AttachmentCard[]) {
    this.showCards([...this.state.cards, ...cards])
  }

  removeCard({ path }: AttachmentCard) {
    this.showCards(this.state.cards.filter(card => card.path !== path))
  }

  /** Empties the composer for a message. Until `noteGone` or `takeBack`, a reload brings it back. */
  take(): Written {
    const { text, cards, leaving } = this.state
    const written: Written = { text, cards }
    this.set(next => {
      next.text = ''
      next.cards = []
      next.leaving = [...leaving, { written }]
    })
    return written
  }

  /** A conversation has been made for it. Left alone, that would stay in the list, with nothing in it. */
  noteConversation(written: Written, taskId: string) {
    this.changeLeaving(written, known => [{ ...known, taskId }])
  }

  noteGone(written: Written) {
    this.changeLeaving(written, () => [])
  }

  private changeLeaving(written: Written, change: (known: LeavingMessage) => LeavingMessage[]) {
    const { leaving } = this.state
    if (!leaving.some(known => known.written === written)) return
    this.set(next => {
      next.leaving = leaving.flatMap(known => (known.written === written ? change(known) : known))
    })
  }

  /** Text and files stand in front of what was added meanwhile. */
  takeBack(written: Written) {
    this.noteGone(written)
    this.putInFront(written.text)
    this.showCards([...written.cards.map(card => ({ ...card, isUsed: true })), ...this.state.cards])
  }

  /** For a message that can be read in its conversation: nobody wants it in the middle of other words. */
  offerAgain(written: Written) {
    if (!this.state.text.trim() && this.state.cards.length === 0) this.takeBack(written)
  }

  /** Older words stand in front of newer ones. */
  putInFront(text: string) {
    this.write([text, this.state.text].filter(Boolean).join('\n'))
  }

  /** Files that were attached before; says which are gone. */
  async addFiles(paths: readonly string[]) {
    const inspectUploadFile = (path: string) => getAiApi().inspectUploadFile(path, { explicitSelection: true })
    const collected = await collectChatSenderAttachments({ paths, inspectUploadFile })
    this.showCards([...collected.added, ...this.state.cards])
    tellLeftOut(collected)
  }

  /** One for each path. */
  private showCards(cards: readonly AttachmentCard[]) {
    this.set(next => {
      next.cards = [...new Map(cards.map(card => [card.path, card])).values()]
    })
  }
}

const drafts = new Map<string, ChatDraft>()

/** The same draft for a partner as long as the window lives. Its words and files outlive the window. */
export function draftOf(wkpCode: string): ChatDraft {
  const known = drafts.get(wkpCode)
  if (known) return known
  const draft = new ChatDraft()
  drafts.set(wkpCode, draft)
  void keepDraft(draft, wkpCode)
  return draft
}
