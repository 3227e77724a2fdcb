const ANSWER_REMINDER = `<system-reminder>
The provider returned reasoning markup without a usable answer. Retry the request now.
Do not output <think> tags or private reasoning. Use the available tools when the request depends on an uploaded file.
</system-reminder>`

export const withAnswerReminder = (message: string): string => `${message}\n\n${ANSWER_REMINDER}`

export const withBranchSummary = (summary: string, message: string): string => `<branch_context_summary>
This is a branched conversation. The SDK-level fork failed, but here is a summary of the parent conversation:

${summary}
</branch_context_summary>

${message}`
