/*
 * Describes the inputs of the knowledge base tools as zod schemas, with descriptions written for
 * the model. Ingesting and searching share one schema for tags, so a group added to it can be
 * stored and searched for alike. Apart from the question of a search all fields are optional, and
 * no rule here ties one field to another.
 */
import { z } from 'zod'

/**
 * One schema serves all the lists of strings below: optional() and describe() return new schemas
 * and leave this one unchanged. Empty lists and empty strings fit.
 */
const texts = z.array(z.string())

/**
 * Each group holds a list, so one document can belong to two regions, as in region: ['north',
 * 'south']. A plain z.object drops keys it doesn't know when it parses, so a misspelt group
 * vanishes without an error.
 */
export const knowledgeTagsSchema = z.object({
  domain: texts.optional().describe('Industry or category tags.'),
  brand: texts.optional().describe('Brand tags.'),
  product: texts.optional().describe('Product tags.'),
  docType: texts.optional().describe('Document type tags such as sop, policy, faq.'),
  scenario: texts.optional().describe('Business scenario tags.'),
  region: texts.optional().describe('Region tags.'),
  role: texts.optional().describe('Role tags.'),
  sourceOwner: texts.optional().describe('Source owner tags.'),
})

/**
 * Even an empty object fits, so the code that ingests can't conclude from a passed schema that a
 * source was named. The status and the stage are independent fields with fixed words of their own:
 * a new word must be added here before the model can send it.
 */
export const knowledgeIngestSchema = z.object({
  sourcePath: z
    .string()
    .optional()
    .describe('Workspace-relative or absolute path inside the current workspace to ingest.'),
  originalSourcePath: z
    .string()
    .optional()
    .describe('Optional workspace-relative uploaded original file path when sourcePath is extracted text.'),
  extractedPath: z
    .string()
    .optional()
    .describe('Optional workspace-relative extracted markdown path used for queryable ingestion.'),
  url: z
    .string()
    .optional()
    .describe('URL ingestion is not enabled in this local-only phase; save the content as a file first.'),
  topic: z.string().optional().describe('Business topic/category for knowledge/raw organization.'),
  title: z.string().optional().describe('Optional human-readable title for the knowledge entry.'),
  extractionStatus: z.enum(['processing', 'extracted', 'cloud_extracted', 'ref', 'failed']).optional(),
  extractionStage: z
    .enum(['uploaded', 'local_parsing', 'cloud_parsing', 'indexing'])
    .optional()
    .describe('Optional import pipeline stage for files still being prepared.'),
  extractionMediaType: z.string().optional().describe('Optional normalized source media type.'),
  extractionExtractor: z.string().optional().describe('Optional internal extractor id.'),
  extractionReason: z.string().optional().describe('Optional extraction status detail for non-queryable files.'),
  extractedTextChars: z.number().optional().describe('Optional extracted text character count.'),
  extractionProgress: z.number().optional().describe('Optional import preparation progress from 0 to 100.'),
  queryable: z.boolean().optional().describe('Whether the ingested source contains searchable text.'),
  labels: texts.optional().describe('Optional free-form knowledge labels for selection, filtering, and ranking.'),
  tags: knowledgeTagsSchema
    .optional()
    .describe('Optional controlled classification tags for retrieval filtering and ranking.'),
  keywords: texts.optional().describe('Optional weak free-form ranking keywords. Not used for authorization.'),
  permissionTags: texts.optional().describe('Optional access-control tags kept separate from business tags.'),
})

/**
 * Sets no default: when fix is left out, the operation receives undefined and not false.
 */
export const knowledgeLintSchema = z.object({
  fix: z.boolean().optional().describe('Rebuild the deterministic index files and create missing folders.'),
})

/**
 * Only the question is required. The schema refuses a limit below 1 but has no upper bound: 50
 * passes, so the 5 and the 10 of the description are matters for the code that answers the query.
 */
export const knowledgeQuerySchema = z.object({
  question: z.string().describe('A few key words, the most telling first.'),
  scope: z.string().optional().describe('Optional path, tag, page, source, or keyword that narrows the search.'),
  sourceIds: texts.optional().describe('Search only these sources.'),
  pageIds: texts.optional().describe('Search only these pages.'),
  labels: texts.optional().describe('Search only what has all of these labels.'),
  tags: knowledgeTagsSchema.optional().describe('Search only what has all of these tags.'),
  explain: z.boolean().optional().describe('Add retrieval diagnostics.'),
  limit: z.number().min(1).optional().describe('Max matches to return: 5 unless given, at most 10.'),
})
