import type { z } from 'zod'
import { validateAutomations } from '../../config/automations/validate-automations'
import { validateAll, validateConfig, validatePreferences } from '../../config/validators/validate-config'
import { validateStatuses } from '../../config/validators/validate-metadata'
import { validateAllPermissions, validateSourcePermissions } from '../../config/validators/validate-permissions'
import { validateAllSources, validateSource } from '../../config/validators/validate-sources'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { ConfigValidateSchema } from '../session-server/session-tool-schemas'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'
import { formatSessionValidationResult, type SessionValidationResult } from '../validation-result'

type Input = z.output<typeof ConfigValidateSchema>

/** What is wrong with a configuration is this tool's answer, not its failure. */
export function handleConfigValidate({ workspacePath }: SessionToolContext, input: Input): SessionToolResult {
  try {
    return successResponse(formatSessionValidationResult(validateTarget(workspacePath, input)))
  } catch (error) {
    return errorResponse(`Config validation failed: ${failureReason(error)}`)
  }
}

function validateTarget(workspacePath: string, { target, sourceSlug }: Input): SessionValidationResult {
  switch (target) {
    case 'config':
      return validateConfig()
    case 'sources':
      return sourceSlug ? validateSource(workspacePath, sourceSlug) : validateAllSources(workspacePath)
    case 'statuses':
      return validateStatuses(workspacePath)
    case 'preferences':
      return validatePreferences()
    case 'permissions':
      return sourceSlug ? validateSourcePermissions(workspacePath, sourceSlug) : validateAllPermissions(workspacePath)
    case 'automations':
      return validateAutomations(workspacePath)
    case 'all':
      return validateAll(workspacePath)
  }
}
