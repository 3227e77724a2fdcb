/*
 * Feeds faulty and outdated schemas to `offeredSchema` and has the draft-07 meta-schema judge what
 * comes out. The result must also be an object schema with properties at its top, whatever was
 * given.
 */
import { AjvJsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/ajv'
import { expect, it } from 'vitest'
import { offeredSchema } from './offered-schema'

/** Of the drafts that judge schemas themselves, the library brings this one. */
const judge = new AjvJsonSchemaValidator().getValidator({ $ref: 'http://json-schema.org/draft-07/schema#' })

it.each([
  {},
  { type: ['object', 'null'], properties: { a: null, b: true, c: 'text' }, required: true },
  { anyOf: [{ properties: { id: { type: 'any' } } }, null] },
  { properties: { list: { type: 'array', items: [{ type: 'string' }], minItems: '1' }, kind: { enum: 'a|b' } } },
  {
    properties: { size: { type: 'number', minimum: 0, exclusiveMinimum: true, description: null } },
    required: ['a', 'a'],
  },
])('makes a schema that the API takes of %j', given => {
  const { schema } = offeredSchema(given)
  // The judge accepts a list under `items`, which is the older form, so that needs the separate
  // check below.
  expect(judge(schema)).toMatchObject({ valid: true })
  // Later drafts have another name for it.
  expect(JSON.stringify(schema)).not.toContain('"items":[')
  expect(schema).toMatchObject({ type: 'object', properties: expect.any(Object) })
})
