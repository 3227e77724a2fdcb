/*
 * Offers the knowledge base to the model as tools for ingesting, checking and searching. They all
 * go through one helper, which appends the guard sentence to the description and turns an
 * operation on a root folder into the handler that serviceTool takes. The root folder comes from
 * the calling context and is no argument for the model to fill in.
 */
import type { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { answerKnowledgeQuery, ingestKnowledgeSource, lintKnowledgeBase } from '../../knowledge/knowledge-base'
import { knowledgeIngestSchema, knowledgeLintSchema, knowledgeQuerySchema } from './knowledge-schemas'
import { serviceTool, USER_FACING_INTERNAL_COPY_GUARD } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/** The knowledge base lies below the tools, so it needs nobody to hand it in. */
const knowledgeTool = <Schema extends z.ZodObject>(
  context: WorkspaceToolContext,
  name: string,
  sentences: readonly string[],
  schema: Schema,
  operation: (workspaceRootPath: string, input: z.output<Schema>) => unknown,
): ToolDefinition =>
  serviceTool(
    context,
    name,
    [...sentences, USER_FACING_INTERNAL_COPY_GUARD],
    schema,
    () => (caller, input) => operation(caller.workspaceRootPath, input),
  )

/**
 * isWithoutLinks is set after the model's input is spread, so an input of the same name couldn't
 * override it. lintKnowledgeBase already takes the root folder first and the input second, so it
 * needs no wrapper.
 */
export const knowledgeUpkeepTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  knowledgeTool(
    context,
    'knowledge_ingest',
    [
      'Take one local file into the professional knowledge base: it keeps a copy, compiles a summary, and updates its manifest and index.',
      'Use it for durable industry, brand, procedure, product, or case material, not for the temporary uploads of a session.',
    ],
    knowledgeIngestSchema,
    (workspaceRootPath, input) => ingestKnowledgeSource(workspaceRootPath, { ...input, isWithoutLinks: true }),
  ),
  knowledgeTool(
    context,
    'knowledge_lint',
    ['Check the health of the local knowledge base. With fix, rebuild its deterministic index files.'],
    knowledgeLintSchema,
    lintKnowledgeBase,
  ),
]

/**
 * Separate from the upkeep tools, so searching can be offered without ingesting. The date in the
 * hint can be checked by hand: 45292 is 2024-01-01, and 74 days later comes 2024-03-15.
 */
export const knowledgeQueryTool = (context: WorkspaceToolContext): ToolDefinition =>
  knowledgeTool(
    context,
    'knowledge_query',
    [
      'Search the local knowledge base before answering a question that depends on imported business knowledge.',
      'Ask with a few key words: each snippet shows where most of them stand together.',
      "Leave out a document's name, which would match all of its parts.",
      "A match's path can't be opened, so ask again with other words for more.",
      'In workbooks dates are serial numbers, counted in days from 1899-12-30: 45366 is 2024-03-15.',
      'When nothing matches, explain the gap instead of inventing facts.',
    ],
    knowledgeQuerySchema,
    answerKnowledgeQuery,
  )
