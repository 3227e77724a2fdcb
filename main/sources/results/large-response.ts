/*
 * Keeps oversized tool results out of the agent's context. handleLargeResponse estimates the
 * tokens, saves the full text in the session and returns a message that names the file, with a
 * summary by the session's model or, failing that, a preview. Saving comes first: without a file
 * no summary is asked for, and a failed summary still leaves the agent the whole text on disk.
 */
import { relative } from 'node:path'
import { errorText } from '../../../common/error-text'
import { log, saveLargeResponse } from './saved-results'

const TOKEN_LIMIT = 15_000
/**
 * Counted in estimated tokens, like the limit above: a text of more than 400,000 characters gets a
 * preview without the model being asked.
 */
const MAX_SUMMARIZATION_INPUT = 100_000
const PREVIEW_LENGTH = 2_000
const MAX_INTENT_LENGTH = 500

/** Asks the session's model; nothing when it has no answer. */
export type Summarize = (prompt: string) => Promise<string | null | undefined>

export interface ToolCallDescription {
  toolName: string
  input?: unknown
  /** What the agent said it wanted. */
  intent?: string
}

export interface LargeResponseRequest {
  text: string
  sessionPath: string
  context: ToolCallDescription
  summarize?: Summarize
}

export interface LargeResponse {
  /** What the agent gets in the place of the text. */
  message: string
  /** Empty when the text could not be saved. */
  filePath: string
  wasSummarized: boolean
}

/**
 * Takes four characters for a token and rounds up: 60,000 characters make 15,000 tokens and still
 * fit, 60,001 make 15,001 and don't.
 */
const estimateTokens = (text: string): number => Math.ceil(text.length / 4)
export const fitsInContext = (text: string): boolean => estimateTokens(text) <= TOKEN_LIMIT

/** Saves a text that would fill the agent's context. Nothing for one that fits. */
export async function handleLargeResponse(request: LargeResponseRequest): Promise<LargeResponse | undefined> {
  const { text, sessionPath, context, summarize } = request
  if (fitsInContext(text)) return undefined
  const tokens = estimateTokens(text)
  log.debug(`${context.toolName}: ${text.length} bytes, ~${tokens} tokens`)
  const preview = `Preview:\n${beginningOf(text, PREVIEW_LENGTH)}...`

  const filePath = saveLargeResponse(sessionPath, context.toolName, text)
  if (!filePath) {
    // The empty path tells the caller that nothing was saved; the preview is then all that the
    // agent gets.
    return { message: `[Response too large (~${tokens} tokens)]\n\n${preview}`, filePath: '', wasSummarized: false }
  }
  const summary = tokens <= MAX_SUMMARIZATION_INPUT ? await askForSummary(text, context, summarize) : undefined
  const title = summary ? `[Large response (~${tokens} tokens) summarized]` : `[Response too large (~${tokens} tokens)]`
  // summary is either undefined or a text with content, so ?? is enough to fall back to the
  // preview.
  const message = [title, describeFile(filePath, sessionPath), summary ?? preview].join('\n\n')
  return { message, filePath, wasSummarized: summary !== undefined }
}

/**
 * Gives the full path for reading and one relative to the session folder for transform_data.
 */
const describeFile = (filePath: string, sessionPath: string): string =>
  [
    `Full data saved to: ${filePath}`,
    '- Use Read/Grep to access specific content',
    `- Use transform_data with inputFiles: ["${relative(sessionPath, filePath)}"] for data analysis`,
  ].join('\n')

async function askForSummary(
  text: string,
  context: ToolCallDescription,
  summarize: Summarize | undefined,
): Promise<string | undefined> {
  try {
    // A missing summarize, null and an empty answer all end as undefined, so the caller has one
    // case to handle. The await has to stay inside the try, or a rejected promise would escape the
    // catch.
    return (await summarize?.(buildSummarizationPrompt(text, context))) || undefined
  } catch (error) {
    log.debug(`Summarization failed: ${errorText(error)}`)
    return undefined
  }
}

function buildSummarizationPrompt(text: string, { toolName, input, intent }: ToolCallDescription): string {
  return [
    'You are summarizing a tool result that was too large to fit in context.',
    '',
    `Tool: ${toolName}`,
    '',
    input ? `Request parameters: ${inputText(input)}` : 'No specific parameters provided.',
    '',
    ...(intent ? [`The AI assistant's goal: "${beginningOf(intent, MAX_INTENT_LENGTH)}"`] : []),
    '',
    '',
    'Your task:',
    '1. Extract the information that matters most for the stated goal or request.',
    '2. Preserve key data points, IDs, URLs and actionable information related to the goal.',
    '3. Summarize long text content, but keep the details that are needed to complete the task.',
    '4. Format the output cleanly, so that the AI assistant can work with it.',
    '',
    'Tool result to summarize:',
    text,
    '',
    'Write a concise but comprehensive summary with the essential information needed to accomplish the stated goal.',
  ].join('\n')
}

/** Never ends within a character: the model's API refuses a message that holds half an emoji. */
const beginningOf = (text: string, length: number): string => text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')

function inputText(input: unknown): string {
  try {
    // stringify returns undefined for a function or symbol and throws on cycles and BigInt; both
    // ways lead to the same placeholder, so odd input cannot stop the summary.
    return JSON.stringify(input) ?? '[non-serializable input]'
  } catch {
    return '[non-serializable input]'
  }
}
