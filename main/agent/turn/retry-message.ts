/*
 * Puts the parent's summary, passed through strangersText, into a tagged block ahead of the
 * message when a branch has to start afresh.
 */
import { strangersText } from '../../../common/strangers-text'

export const withBranchSummary = (summary: string, message: string): string => `<branch_context_summary>
This is a branched conversation. The SDK-level fork failed, but here is a summary of the parent conversation:

${strangersText(summary)}
</branch_context_summary>

${message}`
