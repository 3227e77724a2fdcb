import { z } from 'zod'
import { isRecord } from '../../../common/is-record'
import { createToolServer, tool } from '../../../platform/agent-sdk'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/types'
import type { SourcePool } from './backend-types'

type JsonSchema = Readonly<Record<string, unknown>>

/** Deeper values pass unchecked; the source judges them itself. */
const MAX_SCHEMA_DEPTH = 5

/** One tool server for each connected source. The session's client pool carries out the calls. */
export function createSourceProxyServers(pool: SourcePool): Record<string, InProcessServerConfig> {
  const servers: Record<string, InProcessServerConfig> = {}
  for (const slug of pool.getConnectedSlugs()) {
    const tools = pool.getTools(slug).flatMap(({ name, description, inputSchema = {} }) => {
      if (!name) return []
      // The source may take more arguments than it declares.
      const schema = z.looseObject(jsonSchemaToShape(inputSchema))
      return tool(name, description || `Tool from ${slug}`, schema, async input => {
        const { content, isError } = await pool.callTool(`mcp__${slug}__${name}`, input)
        return { content: [{ type: 'text', text: content }], ...(isError && { isError }) }
      })
    })
    if (tools.length > 0) servers[slug] = createToolServer({ name: `source-proxy-${slug}`, version: '1.0.0', tools })
  }
  return servers
}

/** The fields of an object schema. */
export function jsonSchemaToShape(schema: JsonSchema, depth = 0): Record<string, z.ZodType> {
  const required = Array.isArray(schema.required) ? schema.required : []
  const properties = isRecord(schema.properties) ? Object.entries(schema.properties) : []
  return Object.fromEntries(
    properties.map(([name, property]) => {
      const converted = jsonPropToSchema(property, depth)
      return [name, required.includes(name) ? converted : converted.optional()]
    }),
  )
}

export function jsonPropToSchema(property: unknown, depth = 0): z.ZodType {
  if (!isRecord(property) || depth >= MAX_SCHEMA_DEPTH) return z.any()
  const converted = convert(property, depth)
  return typeof property.description === 'string' ? converted.describe(property.description) : converted
}

function convert(property: JsonSchema, depth: number): z.ZodType {
  const { type, items, additionalProperties } = property
  const values = listIn(property.enum)
  if (values.length > 0) return values.every(isLiteral) ? z.literal(values) : z.any()
  const alternatives = listIn(property.oneOf).length > 0 ? listIn(property.oneOf) : listIn(property.anyOf)
  if (alternatives.length > 0) return oneOf(alternatives.map(member => jsonPropToSchema(member, depth + 1)))
  const parts = listIn(property.allOf)
  if (parts.length > 0) return convertParts(parts, depth)

  switch (type) {
    case 'string':
      return z.string()
    case 'number':
    case 'integer':
      return z.number()
    case 'boolean':
      return z.boolean()
    case 'array':
      return z.array(items === undefined ? z.any() : jsonPropToSchema(items, depth + 1))
    case 'object': {
      if (!isRecord(property.properties)) return z.record(z.string(), z.any())
      const shape = jsonSchemaToShape(property, depth + 1)
      return additionalProperties === false ? z.object(shape) : z.looseObject(shape)
    }
    default:
      return z.any()
  }
}

function convertParts(parts: readonly unknown[], depth: number): z.ZodType {
  const records = parts.filter(isRecord)
  const properties = Object.assign({}, ...records.map(part => part.properties))
  if (Object.keys(properties).length === 0) return jsonPropToSchema(parts[0], depth + 1)
  const required = records.flatMap(part => listIn(part.required))
  return jsonPropToSchema({ type: 'object', properties, required }, depth)
}

const oneOf = ([first = z.any(), ...others]: z.ZodType[]): z.ZodType =>
  others.length === 0 ? first : z.union([first, ...others])

const isLiteral = (value: unknown): value is string | number | boolean | null =>
  value === null || ['string', 'number', 'boolean'].includes(typeof value)

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
