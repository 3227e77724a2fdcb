import { t } from '../../../shell/i18n'

/** The agent program's own rules for what follows a plan, in English in every language. */
const RULES = [
  'Begin executing the approved plan now.',
  'Durable content, resumable execution, and an approved plan do not require a Workspace Task.',
  'Workspace Task creation and lifecycle changes require an explicit user command through the product UI.',
  'Use update_plan/TodoWrite for granular live progress. Workspace Task lifecycle changes require an explicit user command through the product UI.',
].join('\n')

/** What the agent reads when the user accepts its plan. */
export function buildPlanApprovalMessage(planPath = ''): string {
  const path = planPath.trim()
  return [t('plan.approved'), RULES, path && `Submitted plan path: ${path}`].filter(Boolean).join('\n\n')
}
