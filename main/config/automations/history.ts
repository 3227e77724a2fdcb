/*
 * Shapes the outcomes of prompts and webhooks into history entries and passes finished entries to
 * the structured state store. Callers build an entry first and then append it. Both kinds carry
 * the automation's id and the time at which the entry was built, and long texts are cut on the
 * way.
 */
import { type ConfigurationDocument, getStructuredStateStore } from '../structured-state/structured-state-store'
import { DEFAULT_WEBHOOK_METHOD, redactUrl, type WebhookResult } from './webhook-request'

const HISTORY_FIELD_MAX_LENGTH = 2000

/** What became of a prompt that an automation sent. */
export interface PromptOutcome {
  matcherId: string
  ok: boolean
  sessionId?: string
  prompt?: string
  error?: string
}

export const createPromptHistoryEntry = ({ matcherId, ok, sessionId, prompt, error }: PromptOutcome) => ({
  id: matcherId,
  ts: Date.now(),
  ok,
  sessionId,
  prompt: shorten(prompt),
  error: shorten(error),
})

export type WebhookOutcome = Omit<WebhookResult, 'type' | 'success'> & {
  matcherId: string
  ok: boolean
  method?: string
}

/**
 * One attempt is the normal case and is left out: 1 is stored as undefined, 3 as 3.
 */
export const createWebhookHistoryEntry = ({
  matcherId,
  ok,
  method = DEFAULT_WEBHOOK_METHOD,
  url,
  statusCode,
  durationMs,
  attempts = 0,
  error,
  responseBody,
}: WebhookOutcome) => ({
  id: matcherId,
  ts: Date.now(),
  ok,
  webhook: {
    method,
    url: redactUrl(url),
    statusCode,
    durationMs,
    attempts: attempts > 1 ? attempts : undefined,
    error: shorten(error),
    responseBody: shorten(responseBody),
  },
})

/** Fails when the entry can't be stored; the automation has run all the same. */
export async function appendAutomationHistoryEntry(
  workspaceRootPath: string,
  entry: ConfigurationDocument,
): Promise<void> {
  // Since the function is async, a throw of the store reaches callers as a rejected promise, which
  // they can catch.
  getStructuredStateStore().appendAutomationHistory(workspaceRootPath, entry)
}

/**
 * Of 2500 characters the first 2000 remain. Empty text becomes undefined, like text that was never
 * given.
 */
const shorten = (text: string | undefined): string | undefined => text?.slice(0, HISTORY_FIELD_MAX_LENGTH) || undefined
