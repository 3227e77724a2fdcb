/*
 * Rewrites the argument schema of a server's tool into one that the model's API accepts, and
 * translates the model's arguments back. A first walk gathers the property names at every level it
 * reaches, from which one table of replacements is made. A second walk drops or converts faulty
 * keywords and puts the new names in, from the innermost schema outwards, and the top is then
 * flattened into a plain object. `restoreNames` uses the same table in the other direction.
 */
import { isRecord } from '../../../common/is-record'
import { legalPropertyNames } from './legal-names'

type Schema = Record<string, unknown>

export interface OfferedSchema {
  schema: Schema
  /** The model's arguments under the names that the server knows. */
  restoreNames(input: Record<string, unknown>): Record<string, unknown>
}

/**
 * Their values map free names to schemas, so a property called "items" is not mistaken for the
 * keyword.
 */
const SCHEMAS_BY_NAME = ['properties', 'patternProperties', '$defs', 'definitions', 'dependentSchemas']
const CHOICES = ['allOf', 'anyOf', 'oneOf']
const SCHEMAS = [...CHOICES, 'items', 'prefixItems', 'additionalProperties', 'contains', 'not', 'if', 'then', 'else']
/** Below this a schema takes anything; the server judges the arguments itself. */
const DEEPEST = 32

/** A server's schema of arguments as it is, but for what the model's API refuses. */
export function offeredSchema(given: Schema): OfferedSchema {
  const names: string[] = []
  // Only the gathering counts here; the copy that this walk makes is thrown away.
  mapSchemas(given, schema => {
    names.push(...Object.keys(recordOf(schema.properties)))
    return schema
  })
  // Leads from the offered name to the server's own, and holds only names that differ.
  const renamed = new Map([...legalPropertyNames(names)].filter(([offered, own]) => offered !== own))
  const offeredNames = new Map([...renamed].map(([offered, own]) => [own, offered]))
  // Faulty values go first, so `withNames` meets a `required` that is a list of distinct texts or
  // absent.
  const schema = mapSchemas(given, part => withNames(inCurrentDraft(part), offeredNames))
  return {
    schema: asPlainObject(recordOf(schema)),
    restoreNames: input => (renamed.size > 0 ? recordOf(withKeys(input, renamed)) : input),
  }
}

const recordOf = (value: unknown): Schema => (isRecord(value) ? value : {})
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** Changes a schema and all within it. Defaults, examples and listed values are data, and stay. */
function mapSchemas(value: unknown, change: (schema: Schema) => Schema, depth = 0): unknown {
  // Lists count as a level too: a schema within `anyOf` lies two levels below the one that holds
  // it.
  if (depth > DEEPEST) return {}
  const below = (inner: unknown) => mapSchemas(inner, change, depth + 1)
  if (Array.isArray(value)) return value.map(below)
  if (!isRecord(value)) return value
  const entries = Object.entries(value).map(([keyword, inner]) => {
    // Keywords in neither list, such as `default` and `enum`, are passed on without a look inside.
    if (!SCHEMAS_BY_NAME.includes(keyword)) return [keyword, SCHEMAS.includes(keyword) ? below(inner) : inner]
    // A property with an impossible schema, such as null, keeps its name and takes anything.
    const parts = Object.entries(recordOf(inner)).map(([name, part]) => [name, isSchema(part) ? below(part) : {}])
    return [keyword, Object.fromEntries(parts)]
  })
  // The inner schemas are already changed when their parent's turn comes.
  return change(Object.fromEntries(entries))
}

/**
 * The API checks a schema against draft 2020-12 and refuses the whole request over one fault. Older forms are written
 * anew, and a keyword with a value that it can't have says nothing.
 */
function inCurrentDraft({ $schema: _, ...schema }: Schema): Schema {
  return Object.fromEntries(
    Object.entries(schema).flatMap(([keyword, value]) => {
      if (keyword === 'items' && Array.isArray(value)) return [['prefixItems', value]]
      const fits = VALUES.find(([keywords]) => keywords.split(' ').includes(keyword))?.[1]
      // Keywords without a row in the table stay. `minItems: '1'` is dropped because it is a text,
      // and `anyOf` with a null among its branches is dropped as a whole.
      return !fits || fits(value) ? [[keyword, value]] : []
    }),
  )
}

const TYPES: readonly unknown[] = ['string', 'number', 'integer', 'boolean', 'object', 'array', 'null']
const isText = (value: unknown) => typeof value === 'string'
const isSchema = (value: unknown) => isRecord(value) || typeof value === 'boolean'
/**
 * `['a', 'a']` has two entries but a set of one, so it doesn't fit. An empty list does.
 */
const isSetOf = (value: unknown, isMember: (each: unknown) => boolean) =>
  Array.isArray(value) && new Set(value).size === value.length && value.every(isMember)

const VALUES: readonly (readonly [keywords: string, fits: (value: unknown) => boolean])[] = [
  ['type', value => TYPES.includes(value) || isSetOf(value, each => TYPES.includes(each))],
  ['required', value => isSetOf(value, isText)],
  ['enum examples', Array.isArray],
  ['title description format pattern $ref $id $anchor $comment', isText],
  ['minimum maximum exclusiveMinimum exclusiveMaximum', value => typeof value === 'number'],
  ['multipleOf', value => typeof value === 'number' && value > 0],
  [
    'minLength maxLength minItems maxItems minProperties maxProperties minContains maxContains',
    value => Number.isInteger(value) && Number(value) >= 0,
  ],
  ['uniqueItems deprecated readOnly writeOnly', value => typeof value === 'boolean'],
  ['items additionalProperties contains not if then else propertyNames', isSchema],
  ['allOf anyOf oneOf prefixItems', value => Array.isArray(value) && value.length > 0 && value.every(isSchema)],
]

function withNames(schema: Schema, offeredNames: ReadonlyMap<unknown, string>): Schema {
  const { properties, required, $ref } = schema
  const offered = (name: unknown) => offeredNames.get(name) ?? name
  const renamed = Object.entries(recordOf(properties)).map(([name, property]) => {
    if (!offeredNames.has(name)) return [name, property]
    // Tells the model the real name: "a b" with the description "Size" becomes "a b: Size", and
    // without one just "a b".
    const description = [name, recordOf(property).description].filter(Boolean).join(': ')
    return [offered(name), { ...recordOf(property), description }]
  })
  // References follow the new names as well, or "#/properties/a b" would point to a property that
  // is gone.
  return {
    ...schema,
    ...(isRecord(properties) && { properties: Object.fromEntries(renamed) }),
    ...(Array.isArray(required) && { required: required.map(offered) }),
    ...(typeof $ref === 'string' && { $ref: $ref.replace(/(?<=\/properties\/)[^/]+/g, name => String(offered(name))) }),
  }
}

/** The API takes no choice at the top of a schema, so the properties of all its branches are offered together. */
function asPlainObject({ allOf, anyOf, oneOf, ...schema }: Schema): Schema {
  const branches = [allOf, anyOf, oneOf].flatMap(listOf).map(recordOf)
  // Only `allOf` binds all its branches. What one branch of `anyOf` or `oneOf` requires may be
  // missing when another one holds.
  const required = [schema, ...listOf(allOf).map(recordOf)].flatMap(part => listOf(part.required))
  // The schema's own properties come last and win over those of the same name in a branch. A name
  // required twice is listed once, since repeats are a fault.
  return {
    ...schema,
    type: 'object',
    properties: Object.assign({}, ...branches.map(branch => branch.properties), schema.properties),
    ...(required.length > 0 && { required: [...new Set(required)] }),
  }
}

/**
 * Goes by the name alone, at any depth and not by its place in the schema, which is why one table
 * must serve all levels.
 */
function withKeys(value: unknown, keys: ReadonlyMap<string, string>): unknown {
  if (Array.isArray(value)) return value.map(item => withKeys(item, keys))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [keys.get(key) ?? key, withKeys(inner, keys)]))
}
