/*
 * Finds property names in tools' input schemas that the model's API would refuse, and words them
 * as one message. A recursive walk collects each bad name with its path, `invalidPropertiesOf`
 * adds the tool it belongs to, and the description sums up the list.
 */
import type { Tool } from '@modelcontextprotocol/sdk/types.js'
import { isRecord } from '../../../common/is-record'

/** The model's API refuses a whole request when one tool has a property of another name. */
const ANTHROPIC_PROPERTY_NAME_PATTERN = /^[a-zA-Z0-9_.-]{1,64}$/

export interface InvalidProperty {
  toolName: string
  propertyPath: string
  propertyKey: string
}

/** Looks below `properties`, `items` and `additionalProperties` of a JSON Schema. */
export function findInvalidProperties(schema: unknown, path = ''): { path: string; key: string }[] {
  if (!isRecord(schema)) return []
  const { properties, items, additionalProperties } = schema
  const below = (name: string) => (path ? `${path}.${name}` : name)
  // The walk goes on below a bad name, so nested ones are reported too. A bad `b c` in the items
  // of `a` gets the path `a[].b c`. A boolean `additionalProperties` is no record and ends the
  // walk.
  return [
    ...Object.entries(isRecord(properties) ? properties : {}).flatMap(([key, property]) => [
      ...(ANTHROPIC_PROPERTY_NAME_PATTERN.test(key) ? [] : [{ path: below(key), key }]),
      ...findInvalidProperties(property, below(key)),
    ]),
    ...findInvalidProperties(items, `${path}[]`),
    ...findInvalidProperties(additionalProperties, below('<additionalProperties>')),
  ]
}

export const invalidPropertiesOf = (tools: readonly Tool[]): InvalidProperty[] =>
  tools.flatMap(({ name, inputSchema }) =>
    findInvalidProperties(inputSchema).map(({ path, key }) => ({
      toolName: name,
      propertyPath: path,
      propertyKey: key,
    })),
  )

export function describeInvalidProperties(invalid: readonly InvalidProperty[]): string {
  // Three bad names in two tools count as 3, but each tool is listed once.
  const tools = [...new Set(invalid.map(({ toolName }) => toolName))]
  return `Server has ${invalid.length} invalid property name(s) in ${tools.length} tool(s): ${tools.join(', ')}. Property names must match ${ANTHROPIC_PROPERTY_NAME_PATTERN.source}`
}
