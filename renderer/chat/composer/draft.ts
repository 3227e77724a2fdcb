import { type ArtifactMention, formatArtifactMention } from '../../../common/mentions'
import { PageStore } from '../../shell/stores/page-store'
import { CHIP_SPACE } from './editor/prompt-text'

/**
 * What stands in the composer of one partner. It outlives the page, so a look at another one costs nothing. Whoever
 * fills the composer writes here; the editor reports each edit.
 */
export class ChatDraft extends PageStore<{ text: string }> {
  constructor() {
    super({ text: '' })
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

  /**
   * Empties the composer at once and delivers. When `deliver` fails or says false, nothing was sent, and the text comes
   * back in front of what was typed meanwhile.
   */
  async send(deliver: () => Promise<boolean>): Promise<boolean> {
    const { text } = this.state
    this.write('')
    let sent = false
    try {
      sent = await deliver()
    } finally {
      if (!sent) this.giveBack(text)
    }
    return sent
  }

  private giveBack(text: string) {
    const newer = this.state.text
    this.write(text && newer ? `${text}\n${newer}` : text || newer)
  }
}

const drafts = new Map<string, ChatDraft>()

/** The same draft for a partner as long as the window lives. */
export function draftOf(wkpCode: string): ChatDraft {
  const draft = drafts.get(wkpCode) ?? new ChatDraft()
  drafts.set(wkpCode, draft)
  return draft
}
