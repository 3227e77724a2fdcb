/*
 * Defines the tool that delivers finished files to the user and those that list, open, read and
 * compare worksets. Shared schema pieces set the bounds for ids, paths and counts. The workset
 * tools build on each other: ids from the list serve to open, read and compare, and a comparison
 * names the paths that can be read. Apart from the list, the tools hand their callbacks on as they
 * are.
 */
import { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { serviceTool } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * A function and not a constant, because each id needs its own description for the model.
 */
const id = (description: string) => z.string().min(1).max(200).describe(description)
/**
 * Checks the length only. Whether the path exists or may be used is for the callback to find out.
 */
const path = z.string().min(1).max(512)
const worksetId = id('The workset, as content_list names it')
/**
 * Takes whole numbers from 1 to max, so 0 can't stand for "no limit". An omitted number stays
 * undefined: defaults are not set here.
 */
const upTo = (max: number) => z.int().min(1).max(max).optional()

/**
 * One call takes 1 to 32 paths. An empty list is refused, while repeated paths are not filtered
 * out here.
 */
export const presentFilesTool = (context: WorkspaceToolContext): ToolDefinition =>
  serviceTool(
    context,
    'present_files',
    [
      'Deliver the selected final files to the user.',
      'Pass their exact existing paths, once, after the files are complete and their format is verified.',
      'The host validates the sources, leaves files that already lie in an authorised user location where they are, moves private session results to the default user location, records the delivery, and shows it without a further approval step.',
      'Do not copy files yourself, do not include intermediate files, and do not claim delivery when this call failed.',
    ],
    z.object({
      paths: z
        .array(path)
        .min(1)
        .max(32)
        .describe(
          "Exact existing paths of the final results: relative to the workspace, or absolute inside the session's working area or another authorised writable place",
        ),
    }),
    callbacks => callbacks.presentFiles,
  )

/**
 * In content_diff the limits may be left out as a whole or one by one, since the object and its
 * fields are all optional. The largest maxEncodedBytes is 512 * 1024 = 524288.
 */
export const contentTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  serviceTool(
    context,
    'content_list',
    ['List the durable worksets of the workspace and the exact current revision of each.', 'Read-only.'],
    z.object({}),
    ({ contentList }) => contentList && (scoped => contentList(scoped, {})),
  ),
  serviceTool(
    context,
    'content_open',
    [
      'Select one workset as the explicit content target of this session.',
      'Never infer a target from a file name or from the text of the conversation.',
    ],
    z.object({ worksetId }),
    callbacks => callbacks.contentOpen,
  ),
  serviceTool(
    context,
    'content_read',
    [
      'Read one file, up to a limit, from one exact revision of a workset.',
      'Repository paths and version-control identities are never returned.',
    ],
    z.object({
      worksetId,
      revisionId: id('The exact revision to read'),
      path: path.describe('The path of the file inside the revision, as content_diff lists it'),
      maxBytes: upTo(262_144).describe('Larger files are refused (default 65536)'),
    }),
    callbacks => callbacks.contentRead,
  ),
  serviceTool(
    context,
    'content_diff',
    [
      'Compare two exact revisions of a workset.',
      'Text changes come back as bounded, structured hunks, binary files as changed identities.',
      'When the result is truncated, narrow it by path.',
    ],
    z.object({
      worksetId,
      fromRevisionId: id('The earlier revision; without it, all files of the later one are listed').optional(),
      toRevisionId: id('The later revision'),
      limits: z
        .object({
          maxFiles: upTo(128),
          maxHunksPerFile: upTo(32),
          maxReturnedLines: upTo(2000),
          maxEncodedBytes: upTo(512 * 1024),
          path: path.optional(),
        })
        .optional(),
    }),
    callbacks => callbacks.contentDiff,
  ),
]
