/*
 * Puts an artifact into the chat's draft, either as a plain mention or as a request to change it,
 * then focuses the composer and confirms with a toast; sending is left to the user.
 */
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'
import { toArtifactMentionPayload } from '../../conversation/artifacts/mention-payload'
import { appToast } from '../../shell/feedback/toast'
import { focusComposer } from '../composer/focus-composer'
import type { PartnerChat } from './state/partner-chat'

export function handleArtifactAddToDialog({ draft }: PartnerChat, artifact: ArtifactView) {
  draft.mention(toArtifactMentionPayload(artifact))
  focusComposer()
  appToast.success('已添加到输入框')
}

export function handleArtifactModifyInDialog({ draft }: PartnerChat, artifact: ArtifactView) {
  draft.askForChange(toArtifactMentionPayload(artifact))
  focusComposer()
  appToast.success('已填入对话输入框')
}
