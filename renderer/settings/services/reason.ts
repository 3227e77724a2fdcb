/*
 * Words any caught failure, with "Unknown error" as fallback text.
 */
import { failureText } from '../../shell/feedback/error-text'

export const reasonOf = (failure: unknown): string => failureText(failure, 'Unknown error')
