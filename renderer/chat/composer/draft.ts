import { type ArtifactMention, formatArtifactMention } from '../../../common/mentions'
import { getAiApi } from '../../shell/bridge/bridge'
import { PageStore } from '../../shell/stores/page-store'
import { type AttachmentCard, collectChatSenderAttachments, tellLeftOut } from './attachments/collect-attachments'
import { CHIP_SPACE } from './editor/prompt-text'
import { keepDraftText, type Words } from './kept-draft-text'

export const SCHEDULE_CONVERSATION_DRAFT =
  '我想创建一个定时任务，请帮我确认任务内容、执行时间，以及是否需要调用 APP；信息完整后请先展示任务摘要，等我确认后再创建。'

interface DraftState extends Words {
  cards: AttachmentCard[]
}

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

  /**
   * Empties the composer at once and delivers. When `deliver` fails or says false, nothing was sent, and text and files
   * come back in front of what was added meanwhile.
   */
  async send(deliver: () => Promise<boolean>): Promise<boolean> {
    const { text, cards } = this.state
    this.set(next => {
      next.text = ''
      next.cards = []
      next.leaving.push(text)
    })
    let sent = false
    try {
      sent = await deliver()
    } finally {
      if (!sent) this.giveBack(text, await inspectAgain(cards))
      this.set(({ leaving }) => {
        leaving.splice(leaving.indexOf(text), 1)
      })
    }
    return sent
  }

  /** Older words stand in front of newer ones. */
  putInFront(text: string) {
    this.write([text, this.state.text].filter(Boolean).join('\n'))
  }

  private giveBack(text: string, cards: AttachmentCard[]) {
    this.putInFront(text)
    this.showCards([...cards, ...this.state.cards])
  }

  /** One for each path. */
  private showCards(cards: AttachmentCard[]) {
    this.set(next => {
      next.cards = [...new Map(cards.map(card => [card.path, card])).values()]
    })
  }
}

/** A try may have used up the uploads, and the dialog's permission to read them is gone. */
async function inspectAgain(cards: AttachmentCard[]): Promise<AttachmentCard[]> {
  try {
    const collected = await collectChatSenderAttachments({
      paths: cards.map(({ path }) => path),
      inspectUploadFile: path => getAiApi().inspectUploadFile(path, { explicitSelection: true }),
    })
    tellLeftOut(collected)
    return collected.added
  } catch {
    // The next try that fails looks at them again.
    return cards
  }
}

const drafts = new Map<string, ChatDraft>()

/** The same draft for a partner as long as the window lives. Its words outlive the window. */
export function draftOf(wkpCode: string): ChatDraft {
  const known = drafts.get(wkpCode)
  if (known) return known
  const draft = new ChatDraft()
  drafts.set(wkpCode, draft)
  void keepDraftText(draft, wkpCode)
  return draft
}
