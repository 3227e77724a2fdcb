/*
 * Lets the model search the material library and then read one find by its id. Both tools hand the
 * host's callback on as it is, so the filtering and the lookup happen there, while the accepted
 * inputs and the instructions to the model are set here.
 */
import { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { serviceTool, USER_FACING_INTERNAL_COPY_GUARD } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * "as const" keeps the literal names, from which z.enum types the field. A source that isn't
 * listed is refused, so a new one must be added here before the model can filter by it.
 */
const MATERIAL_SOURCES = [
  'local',
  'session_upload',
  'session_artifact',
  'workspace_artifact',
  'ai_generated',
  'douyin',
  'qianchuan',
  'pexels',
  'unknown',
] as const

/**
 * All fields of a search are optional, so a call without any is accepted. Several types can be
 * asked for at once, but just one source.
 */
export const materialTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  serviceTool(
    context,
    'material_search',
    [
      'Search the material library for reusable images, videos, audio, documents, product photos, references, hooks, covers, or scene assets.',
      'Do this before you ask the user to upload something.',
      'Read-only.',
      'Keep material ids, storage paths, and internal fields to yourself unless the user asks for technical details.',
      USER_FACING_INTERNAL_COPY_GUARD,
    ],
    z.object({
      query: z.string().optional().describe('Keywords for title, tags, source, and usage'),
      types: z
        .array(z.enum(['image', 'video', 'audio', 'document', 'unknown']))
        .optional()
        .describe('Only materials of these types'),
      tags: z.array(z.string()).optional().describe('Tags that must all match'),
      source: z.enum(MATERIAL_SOURCES).optional().describe('Only materials from this source'),
      limit: z.number().min(1).optional().describe('Max materials to return'),
    }),
    callbacks => callbacks.materialSearch,
  ),
  serviceTool(
    context,
    'material_get',
    [
      'Read one material, with a local file reference for further workspace tools.',
      'Call it only after material_search found the material.',
      'Read-only.',
      'Keep storage paths to yourself unless the user asks for them.',
      USER_FACING_INTERNAL_COPY_GUARD,
    ],
    z.object({ materialId: z.string().describe('The material id returned by material_search') }),
    callbacks => callbacks.materialGet,
  ),
]
