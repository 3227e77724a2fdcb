/*
 * Checks the two halves of a runnable agent, its manifest and its SKILL.md text, and gathers what
 * is wrong as a list of paths and messages. The manifest and skill checks each build such a list,
 * which the validate functions wrap into a result that is valid when the list is empty. Nested
 * schemas are walked recursively and add to the one array their caller passes in. assertValid
 * turns a failed result into an error, after a looser slug check that throws by itself.
 */
import { isRecord } from '../is-record'
import type { RunnableAgentIssue, RunnableAgentValidation } from './runnable-agent'
import { RunnableAgentDomainError } from './runnable-agent-error'

/**
 * Allows 3 to 64 characters, with a letter or digit at both ends. "ab" and "abc-" fail here
 * although isSlug accepts them.
 */
const RUNNABLE_AGENT_SLUG_PATTERN = /^[a-z0-9][a-z0-9-]{1,62}[a-z0-9]$/
/**
 * Typed as unknown so that includes() takes a value that has not been narrowed yet.
 */
const SCHEMA_TYPES: readonly unknown[] = ['string', 'number', 'integer', 'boolean', 'object', 'array']

/** The rule for stored agents. Some of them are older than the stricter rule for new manifests. */
export const isSlug = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9-]{1,63}$/.test(value)

export function assertSlug(value: unknown): asserts value is string {
  if (!isSlug(value)) throw new RunnableAgentDomainError('INVALID_SLUG', `Invalid runnable agent slug: ${value}`)
}

export function assertValid(manifest: unknown, skill: unknown): void {
  // Runs before the rest, so a manifest that is no object, or one without a usable slug, ends in
  // INVALID_SLUG and its other issues are not collected.
  assertSlug(isRecord(manifest) ? manifest.slug : undefined)
  const { valid, issues } = validateRunnableAgentPackage(manifest, skill)
  if (valid) return
  const message = issues.map(issue => `${issue.path}: ${issue.message}`).join('; ')
  // The message joins all issues for reading; the details keep them as a list for callers that
  // need the paths.
  throw new RunnableAgentDomainError('VALIDATION_FAILED', message, { issues })
}

export function validateRunnableAgentPackage(manifest: unknown, skill: unknown): RunnableAgentValidation {
  return validation([...manifestIssues(manifest), ...skillIssues(skill)])
}

export const validateRunnableAgentManifest = (manifest: unknown) => validation(manifestIssues(manifest))
export const validateRunnableAgentSkill = (skill: unknown) => validation(skillIssues(skill))

const validation = (issues: RunnableAgentIssue[]): RunnableAgentValidation => ({ valid: issues.length === 0, issues })

function manifestIssues(manifest: unknown): RunnableAgentIssue[] {
  if (!isRecord(manifest)) return [{ path: '', message: 'manifest must be an object' }]
  const issues: RunnableAgentIssue[] = []
  // Takes the condition that must hold and records an issue when it doesn't. It never stops the
  // run, so one pass reports several faults.
  const check = (holds: boolean, path: string, message: string) => {
    if (!holds) issues.push({ path, message })
  }
  const { schemaVersion, slug, name, description, runtime, inputSchema, outputSchema, source } = manifest

  check(schemaVersion === 1, 'schemaVersion', 'schemaVersion must be 1')
  // The typeof test matters because a pattern turns its argument into text: the number 123 would
  // otherwise pass as "123".
  const isManifestSlug = typeof slug === 'string' && RUNNABLE_AGENT_SLUG_PATTERN.test(slug)
  check(isManifestSlug, 'slug', 'slug must match lowercase kebab-case pattern')
  check(isFilledText(name), 'name', 'name is required')
  check(isFilledText(description), 'description', 'description is required')
  if (isRecord(runtime)) {
    check(runtime.type === 'llm', 'runtime.type', 'only llm runtime is supported in MVP')
    check(runtime.entrypoint === 'SKILL.md', 'runtime.entrypoint', 'runtime entrypoint must be SKILL.md')
  } else {
    check(false, 'runtime', 'runtime is required')
  }
  // The object rule is applied only to a schema without issues of its own, so a missing or unknown
  // type is not reported twice under the same path.
  if (validateSchema(inputSchema, 'inputSchema', issues)) {
    const isObjectSchema = isRecord(inputSchema) && inputSchema.type === 'object'
    check(isObjectSchema, 'inputSchema.type', 'inputSchema must be an object schema')
  }
  if (outputSchema !== undefined) validateSchema(outputSchema, 'outputSchema', issues)
  for (const key of ['requiredSources', 'tags']) {
    // Only undefined counts as absent; null is reported.
    check(manifest[key] === undefined || isTextList(manifest[key]), key, `${key} must be a string array`)
  }
  if (isRecord(source)) check(source.type === 'local', 'source.type', 'only local source is supported')
  else check(source === undefined, 'source', 'source must be an object')
  return issues
}

/** Adds the issues of a schema and of all schemas in it; true when there are none. */
export function validateSchema(schema: unknown, path: string, issues: RunnableAgentIssue[]): boolean {
  // The list may already hold issues from earlier checks, so the result compares lengths instead
  // of testing for an empty list: entering with 2 and leaving with 2 means this schema is sound.
  const before = issues.length
  const report = (place: string, message: string) => issues.push({ path: path + place, message })
  if (!isRecord(schema)) {
    report('', 'schema must be an object')
    return false
  }
  const { type, required, properties, items } = schema
  if (!SCHEMA_TYPES.includes(type)) {
    report('.type', 'schema type is required and must be supported')
    return false
  }
  if (schema.enum !== undefined && !Array.isArray(schema.enum)) report('.enum', 'enum must be an array')
  if (required !== undefined && !isTextList(required)) report('.required', 'required must be a string array')
  if (type === 'object') {
    if (properties !== undefined && !isRecord(properties)) report('.properties', 'properties must be an object')
    // Falls back to no properties, so that required names are still reported when the properties
    // are absent or malformed.
    const known = isRecord(properties) ? properties : {}
    for (const [key, property] of Object.entries(known)) validateSchema(property, `${path}.properties.${key}`, issues)
    for (const key of Array.isArray(required) ? required : []) {
      // Looks at own keys only; otherwise "toString" would pass as a property that every object
      // inherits.
      if (!Object.hasOwn(known, key)) report('.required', `required field "${key}" is not defined in properties`)
    }
  }
  if (type === 'array' && items !== undefined) validateSchema(items, `${path}.items`, issues)
  return issues.length === before
}

function skillIssues(skill: unknown): RunnableAgentIssue[] {
  if (!isFilledText(skill)) return [{ path: 'SKILL.md', message: 'skill content is required' }]
  const text = skill.trim()
  if (!text.startsWith('---')) {
    return [{ path: 'SKILL.md.frontmatter', message: 'frontmatter with name and description is required' }]
  }
  // Starts behind the opening marker. For "---\n---\nbody" it finds position 3, which leaves the
  // front matter empty.
  const closing = text.indexOf('\n---', 3)
  if (closing === -1) return [{ path: 'SKILL.md.frontmatter', message: 'frontmatter closing marker is missing' }]
  // Keeps the line break after the opening marker, because the pattern below needs one before the
  // first key as well.
  const frontMatter = text.slice(3, closing)
  const issues: RunnableAgentIssue[] = []
  for (const key of ['name', 'description']) {
    // The key must stand right at the start of a line, so an indented one doesn't count; blanks
    // before the colon do no harm.
    if (!new RegExp(`\\n${key}[ \\t]*:`).test(frontMatter)) {
      issues.push({ path: `SKILL.md.frontmatter.${key}`, message: `frontmatter ${key} is required` })
    }
  }
  // The 4 skips the line break and the three dashes of the closing marker.
  if (!text.slice(closing + 4).trim()) issues.push({ path: 'SKILL.md.body', message: 'skill body is required' })
  return issues
}

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
const isTextList = (value: unknown): boolean => Array.isArray(value) && value.every(item => typeof item === 'string')
