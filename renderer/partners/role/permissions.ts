import type { DigitalHumanBuilderSnapshot } from '../../../common/digital-humans/builder'

export type PromptKind = 'rolePrompt' | 'systemPrompt'

/** What the role page lets this user do. Changing a role and publishing it need the same right. */
export function getRolePermissions(canPublishDhTemplate: unknown, snapshot: DigitalHumanBuilderSnapshot | undefined) {
  const hasRight = Number(canPublishDhTemplate) === 1
  const canWrite = hasRight && snapshot?.runtime.initialized === true
  return {
    hasRight,
    canWrite,
    rolePrompt: canWrite && snapshot.rolePrompt.editable,
    systemPrompt: hasRight && snapshot?.systemPrompt.editable === true,
  }
}
