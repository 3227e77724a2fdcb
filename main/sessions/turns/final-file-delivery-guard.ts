/*
 * Decides whether a turn's final answer may go out. Tool starts are checked for writes into
 * private folders, and their results confirm or drop those writes; a successful delivery clears
 * the state until another such write succeeds. If a write is still undelivered when the text
 * completes, completeText asks for a check once and queues a continuation, which beginTurn then
 * runs under the same turn id. The flags last for one turn with its continuation, so beginTurn has
 * to come before the turn's tools are observed.
 */
import { isRecord } from '../../../common/is-record'
import { extractBashWriteTarget } from '../../../platform/commands/shell/write-targets'
import { toolBaseName } from '../events/tool-names'

const DELIVERY_TOOL = 'present_files'
/**
 * These names are compared with what toolBaseName returns, so that "Write" and "mcp__x__bash" are
 * recognised too.
 */
const FILE_WRITE_TOOLS = new Set(['write', 'edit', 'multiedit', 'notebookedit'])
const SHELL_TOOLS = new Set(['bash', 'shell', 'terminal', 'execute', 'powershell', 'cmd'])
const FILE_PATH_KEYS = ['file_path', 'path', 'notebook_path', 'target_path', 'output_path']

/** Asks the model once, unseen by the user, about files that it wrote and didn't hand over. */
export const FINAL_FILE_DELIVERY_CHECK_PROMPT = `<system_delivery_check>
The previous response draft was withheld because this turn successfully wrote files into private Session working storage without successfully delivering a final file. Inspect the work you just completed. If any of those files are final user-facing results, call present_files with their exact existing paths before replying. The Host will validate and deliver them; do not copy them manually. If every file is temporary or intermediate and there is no final file to deliver, reply normally and explain only the user-relevant outcome. Never mention this internal check, private storage, or tool names to the user.
</system_delivery_check>`

/**
 * The check is recognised by its exact text, so the prompt has to be sent unchanged.
 */
export const isDeliveryCheck = ({ message }: { message: string }): boolean =>
  message === FINAL_FILE_DELIVERY_CHECK_PROMPT

/** Withholds the answer of a turn that wrote files where the user can't see them and delivered none. */
export class FinalFileDeliveryGuard {
  private clientTurnId: string | undefined
  private hiddenWriteObserved = false
  /**
   * Refers to the latest successful hidden write and not to the whole turn, as each such write
   * sets it back to false.
   */
  private deliverySucceeded = false
  /**
   * Stays true through the continuation, which is why the second answer goes out whatever the
   * model did.
   */
  private reminderSent = false
  private continuationQueued = false
  /** Tools that write into private storage and haven't ended yet. */
  private readonly pendingHiddenWrites = new Set<string>()

  /** Gives the id that the turn runs under: that of the turn before, when this one only continues it. */
  beginTurn(clientTurnId: string, { continuation = false }: { continuation?: boolean } = {}): string {
    // A continuation counts only if this guard asked for one and it hasn't begun yet. The flags
    // stay as they are, so the check isn't requested again. Otherwise the call is treated as a new
    // turn, which also drops a continuation still queued.
    if (continuation && this.continuationQueued && this.clientTurnId) {
      this.continuationQueued = false
      return this.clientTurnId
    }
    this.reset()
    this.clientTurnId = clientTurnId
    return clientTurnId
  }

  observeToolStart(tool: {
    toolUseId?: string
    toolName: string
    input?: Record<string, unknown>
    /** The session's private folders. */
    hiddenRoots: readonly string[]
  }): void {
    const { toolUseId, toolName, input = {}, hiddenRoots } = tool
    // Without an id the result couldn't be matched to this start.
    if (!toolUseId) return
    if (writeTargets(toolBaseName(toolName), input).some(target => isInsideAnyRoot(target, hiddenRoots))) {
      this.pendingHiddenWrites.add(toolUseId)
    }
  }

  observeToolResult(tool: { toolUseId: string; toolName: string; isError: boolean }): void {
    // A failed delivery changes nothing, so an earlier successful one still counts and an
    // undelivered file still holds the answer back.
    if (toolBaseName(tool.toolName) === DELIVERY_TOOL) {
      if (!tool.isError) this.deliverySucceeded = true
      return
    }
    // delete tells whether the tool was pending and removes it in the same step, also when it
    // failed. A tool that wrote nowhere private, or whose write failed, goes no further.
    if (!this.pendingHiddenWrites.delete(tool.toolUseId) || tool.isError) return
    this.hiddenWriteObserved = true
    // What was delivered before doesn't cover this file.
    this.deliverySucceeded = false
  }

  /** Whether answer text has to wait. */
  shouldBufferText(): boolean {
    return this.hiddenWriteObserved && !this.deliverySucceeded && !this.reminderSent
  }

  completeText({ isIntermediate = false }: { isIntermediate?: boolean }): 'emit' | 'request-delivery-check' {
    // Intermediate text passes without touching the flags, so the request is kept for the final
    // answer.
    if (isIntermediate || !this.shouldBufferText()) return 'emit'
    this.reminderSent = true
    this.continuationQueued = true
    return 'request-delivery-check'
  }

  hasQueuedContinuation(): boolean {
    return this.continuationQueued
  }

  reset(): void {
    this.clientTurnId = undefined
    this.hiddenWriteObserved = false
    this.deliverySucceeded = false
    this.reminderSent = false
    this.continuationQueued = false
    this.pendingHiddenWrites.clear()
  }
}

/**
 * File tools name their targets in their input. For shell tools they are read from the command:
 * one found by extractBashWriteTarget, plus the values of output options. Other tools yield no
 * targets and so never count as writers.
 */
function writeTargets(toolName: string, input: Record<string, unknown>): string[] {
  if (FILE_WRITE_TOOLS.has(toolName)) return collectFileTargets(input)
  const { command } = input
  if (!SHELL_TOOLS.has(toolName) || typeof command !== 'string' || !command) return []
  return [extractBashWriteTarget(command) ?? '', ...extractOutputArgumentTargets(command)].filter(Boolean)
}

/**
 * Collects paths from the input itself and, by calling itself, from each record in its edits list.
 * An edit inside a MultiEdit input can thus name its own file. Values that aren't text, or are
 * blank, are left out.
 */
function collectFileTargets(input: Record<string, unknown>): string[] {
  const own = FILE_PATH_KEYS.map(key => input[key]).filter(value => typeof value === 'string')
  const edits = Array.isArray(input.edits) ? input.edits.filter(isRecord) : []
  return [...own.filter(path => path.trim()), ...edits.flatMap(collectFileTargets)]
}

/** The values of options such as "-o out.csv" and "--output-file=out.csv". */
const extractOutputArgumentTargets = (command: string): string[] =>
  [...command.matchAll(/(?:^|\s)(?:--output(?:-file|-path)?|-o)(?:=|\s+)["']?([^"'\s]+)/gi)].map(
    ([, target = '']) => target,
  )

/**
 * The root itself counts as inside. The added slash keeps siblings apart: with the root
 * "/run/data", "/run/data/a" is inside and "/run/data2/a" is not.
 */
function isInsideAnyRoot(target: string, roots: readonly string[]): boolean {
  const path = normalizedPath(target)
  return roots.map(normalizedPath).some(root => path === root || path.startsWith(`${root}/`))
}

/**
 * Brings both sides to one spelling before they are compared as text: "C:\Run\outputs\" becomes
 * "c:/run/outputs". Backslashes are replaced before trailing slashes are cut, or that last one
 * would remain. Case is ignored on every platform, and ".." segments are not resolved.
 */
const normalizedPath = (value: string): string =>
  value
    .trim()
    .replace(/^["']|["']$/g, '')
    .normalize('NFC')
    .replaceAll('\\', '/')
    .replace(/\/+$/, '')
    .toLowerCase()
