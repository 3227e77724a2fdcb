/*
 * Words the refusals that a tool or command gets when it reaches outside the places open to it,
 * and decides one of those cases itself. Two formatters turn an actor and some detail into text,
 * while the check for the outputs folder compares paths first and answers with a message or
 * undefined.
 */
import { resolve } from 'node:path'
import type { FenceViolation, SessionFolders } from './fence-types'
import { isPathWithinCanonicalFence } from './paths'

/** "workspace file fence" marks a refusal by policy for those who read tool results. */
export const formatSensitiveFenceMessage = (actor: string, detail: string): string =>
  `${actor} blocked by workspace file fence.\n${detail}`

/**
 * The root is resolved to an absolute path, so a relative root shows up in the message as the
 * folder it stands for at that moment.
 */
export const formatWorkspaceFenceOutsideRootMessage = (
  actor: string,
  targetLabel: string,
  workspaceRoot: string,
): string =>
  [
    `${actor} blocked by workspace boundary.`,
    targetLabel,
    `Current workspace root: ${resolve(workspaceRoot)}`,
    '',
    'To access this path, switch or bind the AI workspace to that folder, or add it as a trusted read root if workspace security policy supports it. Execute mode does not bypass this boundary.',
  ].join('\n')

/** The outputs folder is filled by the application alone, unless it is a part of the workspace. */
export function getManagedWorkspaceWriteViolation(
  actor: string,
  target: string,
  { workspaceRootPath, outputsFolderPath }: SessionFolders,
): FenceViolation | undefined {
  // A missing or blank outputs folder reserves nothing.
  if (!outputsFolderPath?.trim() || !isPathWithinCanonicalFence(outputsFolderPath, target)) return undefined
  // With workspace /w and outputs /w/out, a write to /w/out/a is let through here; with outputs
  // /out, a write to /out/a goes on to the refusal.
  if (isPathWithinCanonicalFence(workspaceRootPath, target)) return undefined
  return {
    message: [
      `${actor} blocked: this path is reserved for managed Runtime output.`,
      `Target path: ${target}`,
      'Writes to Runtime output folders bypass the Host-managed Workspace file pipeline.',
      'Create the file in a permitted writable location, then pass its exact existing path to present_files; do not copy it manually.',
      'Runtime output folders are reserved for Host-managed execution; use only the exact output path supplied by that runtime.',
      'plansFolderPath and dataFolderPath remain available for Session working data.',
    ].join('\n'),
  }
}
