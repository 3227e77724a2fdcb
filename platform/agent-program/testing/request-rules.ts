/*
 * Judges requests to the scripted server by rules of the public Messages API. `refusalOf` looks at
 * the size first, then at settings, tools and messages, and at the pictures only when nothing else
 * is wrong, since it has to decode them. The checks are generators that yield a text for each
 * fault. The first one is the answer, so the order of the checks decides what a request with
 * several faults is told. `blocksOf` and `placedBlocks` spare them the different forms that
 * content can have.
 */
import { isRecord } from '../../../common/is-record'
import type { ApiMessage, RequestBlock } from '../../agent-sdk/messages-api'
import type { ScriptedFailure } from './scripted-reply'
import type { MessagesRequestBody } from './scripted-request'

/**
 * 33,554,432 bytes; a body of exactly this size is still taken.
 */
const LARGEST_BODY_BYTES = 32 * 1024 * 1024
const LONGEST_PICTURE_SIDE = 8_000
/**
 * Up to 20 pictures may have sides of 8,000 pixels. From the 21st on, 2,000 is the limit for all
 * of them.
 */
const FEW_PICTURES = 20
const LONGEST_SIDE_AMONG_MANY = 2_000
const MOST_CACHE_MARKS = 4
const TOOL_NAME = /^[a-zA-Z0-9_-]{1,128}$/
const PROPERTY_NAME = /^[a-zA-Z0-9_.-]{1,64}$/
/**
 * After `claude-opus-4-` or `claude-sonnet-4-` this matches the single digits 0, 1 and 5, or eight
 * digits in a row. The `\b` keeps a longer number such as `4-10` from matching by its first digit.
 */
const WITHOUT_ADAPTIVE_THINKING = /haiku|claude-3|claude-(?:opus|sonnet)-4-(?:[015]\b|\d{8})/

/** How the public Messages API refuses a request; nothing for one that it takes. */
export async function refusalOf(body: MessagesRequestBody, bytes: number): Promise<ScriptedFailure | undefined> {
  if (bytes > LARGEST_BODY_BYTES) return { status: 413, error: 'Request exceeds the maximum size' }
  // All three run to their end even if the first finds a fault, so none may rely on another having
  // passed.
  const [fault] = [...settingFaults(body), ...toolFaults(body), ...messageFaults(body.messages)]
  const error = fault ?? (await pictureFault(body.messages))
  return error === undefined ? undefined : { status: 400, error }
}

/**
 * A string counts as one text block and a missing message as none, so callers may ask for the
 * neighbour before the first message or after the last.
 */
const blocksOf = (message: ApiMessage | undefined): RequestBlock[] =>
  typeof message?.content === 'string' ? [{ type: 'text', text: message.content }] : (message?.content ?? [])

/** Every block with the path by which the API names it, those within results too. */
function* placedBlocks(messages: ApiMessage[]): Generator<[path: string, block: RequestBlock]> {
  for (const [number, message] of messages.entries()) {
    for (const [index, block] of blocksOf(message).entries()) {
      // The second part of a result that opens the third message gets
      // `messages.2.content.0.tool_result.content.1`.
      const path = `messages.${number}.content.${index}`
      yield [path, block]
      if (block.type !== 'tool_result' || !Array.isArray(block.content)) continue
      for (const [inner, part] of block.content.entries()) yield [`${path}.tool_result.content.${inner}`, part]
    }
  }
}

/**
 * With the `u` flag a proper pair is read as one character, so this finds lone halves only. Keys
 * are searched as well as values, at any depth.
 */
function hasHalfCharacter(value: unknown): boolean {
  if (typeof value === 'string') return /\p{Surrogate}/u.test(value)
  return typeof value === 'object' && value !== null && Object.entries(value).flat().some(hasHalfCharacter)
}

function* settingFaults(body: MessagesRequestBody): Generator<string> {
  const { model, thinking, max_tokens = 0, system = [], tools = [], messages } = body
  if (hasHalfCharacter(body)) yield 'The request body is not valid JSON: no low surrogate in string'
  // Equality is refused too: 2,000 of 2,000 would leave nothing for the answer. A missing
  // `max_tokens` counts as 0, while a missing budget becomes `NaN` and passes here.
  if (thinking?.type === 'enabled' && Number(thinking.budget_tokens) >= max_tokens) {
    yield '`max_tokens` must be greater than `thinking.budget_tokens`.'
  }
  if (thinking?.type === 'adaptive' && WITHOUT_ADAPTIVE_THINKING.test(model)) {
    yield 'adaptive thinking is not supported on this model'
  }
  const systemBlocks = typeof system === 'string' ? [] : system
  if (systemBlocks.some(({ text }) => !text.trim())) yield 'system: text content blocks must be non-empty'
  // The limit holds for system, tools and messages together, including blocks within results.
  const parts = [...systemBlocks, ...tools, ...[...placedBlocks(messages)].map(([, block]) => block)]
  const marks = parts.filter(part => 'cache_control' in part).length
  if (marks > MOST_CACHE_MARKS) yield `A maximum of 4 blocks with cache_control may be provided. Found ${marks}.`
}

function* toolFaults({ tools = [] }: MessagesRequestBody): Generator<string> {
  if (new Set(tools.map(({ name }) => name)).size < tools.length) yield 'tools: Tool names must be unique.'
  for (const [index, { name, input_schema }] of tools.entries()) {
    if (!TOOL_NAME.test(name)) yield `tools.${index}.custom.name: String should match pattern '${TOOL_NAME.source}'`
    if (propertyNames(input_schema).some(property => !PROPERTY_NAME.test(property))) {
      yield `tools.${index}.custom.input_schema.properties: Property keys should match pattern '${PROPERTY_NAME.source}'`
    }
  }
}

/**
 * Collects the names at every depth of a schema. A property `where` that itself has a property
 * `$filter` gives both names. Strings, numbers and the like yield nothing and end the descent.
 */
function propertyNames(schema: unknown): string[] {
  if (Array.isArray(schema)) return schema.flatMap(propertyNames)
  if (!isRecord(schema)) return []
  // `default` and `examples` hold data and not schemas; a key named `properties` in them would be
  // mistaken for names.
  const { properties, default: _, examples: __, ...rest } = schema
  const own = isRecord(properties) ? properties : {}
  return [...Object.keys(own), ...propertyNames([...Object.values(own), ...Object.values(rest)])]
}

/**
 * The first loop checks messages and their neighbours, the second single blocks. A broken pair of
 * call and result is therefore reported before, say, an empty text.
 */
function* messageFaults(messages: ApiMessage[]): Generator<string> {
  if (messages.length === 0) yield 'messages: at least one message is required'
  for (const [number, message] of messages.entries()) {
    const blocks = blocksOf(message)
    if (message.content.length === 0) yield `messages.${number}: all messages must have non-empty content`
    // The ending covers `redacted_thinking` as well.
    if (message.role === 'assistant' && blocks.at(-1)?.type.endsWith('thinking')) {
      yield `messages.${number}: The final block in an assistant message cannot be \`thinking\`.`
    }
    // Only results at the very start of the next message answer a call. If a call stands in the
    // last message, there is no next one and it counts as open.
    const answered = leadingResultIds(blocksOf(messages[number + 1]))
    const open = callIds(blocks).filter(id => !answered.includes(id))
    if (open.length > 0) {
      yield `messages.${number}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${open.join(', ')}.`
    }
    const isLast = number === messages.length - 1
    const ownCalls = blocks.filter(block => fieldOf(block, 'type') === 'server_tool_use')
    // The endpoint's own tools are answered within the same message, not in the next one. In the
    // last message such a call may still be open.
    const unanswered = ownCalls.find(
      call => !blocks.some(block => fieldOf(block, 'tool_use_id') === fieldOf(call, 'id')),
    )
    if (unanswered && !isLast) {
      yield `messages.${number}: \`web_search\` tool use with id \`${fieldOf(unanswered, 'id')}\` was found without a corresponding \`web_search_tool_result\` block`
    }
    const last = blocks.at(-1)
    if (isLast && message.role === 'assistant' && last?.type === 'text' && /\s$/.test(last.text)) {
      yield 'messages: final assistant content cannot end with trailing whitespace'
    }
    // `delete` is true once for each id, so a second result for the same call is refused like one
    // without a call. In the first message there is no call before it, and any result is
    // unexpected.
    const called = new Set(callIds(blocksOf(messages[number - 1])))
    for (const [index, block] of blocks.entries()) {
      if (block.type !== 'tool_result' || called.delete(block.tool_use_id)) continue
      yield `messages.${number}.content.${index}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${block.tool_use_id}.`
    }
  }
  for (const [path, block] of placedBlocks(messages)) {
    if (block.type === 'text' && !block.text.trim()) yield `${path}: text content blocks must be non-empty`
    if (block.type === 'tool_use' && !TOOL_NAME.test(block.name)) {
      yield `${path}.tool_use.name: String should match pattern '${TOOL_NAME.source}'`
    }
    if (block.type === 'thinking' && !block.signature) yield `${path}.thinking.signature: Field required`
    if (block.type === 'tool_result' && block.is_error && !block.content?.length) {
      yield `${path}.tool_result: content cannot be empty if \`is_error\` is true`
    }
  }
}

/**
 * Reads fields that the type of the block may not know; a missing one gives `undefined`.
 */
const fieldOf = (block: RequestBlock, field: string): unknown =>
  Object.entries(block).find(([name]) => name === field)?.[1]

const callIds = (blocks: RequestBlock[]): string[] =>
  blocks.flatMap(block => (block.type === 'tool_use' ? block.id : []))

/**
 * Stops at the first other block: result, text, result gives the first id only.
 */
function leadingResultIds(blocks: RequestBlock[]): string[] {
  const ids: string[] = []
  for (const block of blocks) {
    if (block.type !== 'tool_result') break
    ids.push(block.tool_use_id)
  }
  return ids
}

async function pictureFault(messages: ApiMessage[]): Promise<string | undefined> {
  // Pictures within results count, and so do those without base64 data, though the loop below
  // doesn't measure them.
  const pictures = [...placedBlocks(messages)].filter(([, { type }]) => type === 'image')
  const isMany = pictures.length > FEW_PICTURES
  const longest = isMany ? LONGEST_SIDE_AMONG_MANY : LONGEST_PICTURE_SIDE
  for (const [path, block] of pictures) {
    if (block.type !== 'image' || block.source.type !== 'base64') continue
    const { default: sharp } = await import('sharp')
    // Tests may send a few bytes that only begin like a picture.
    const { width, height } = await sharp(Buffer.from(block.source.data, 'base64'))
      .metadata()
      .catch(() => ({ width: 0, height: 0 }))
    // A side of exactly the limit passes. Data that can't be read was given the size 0 and passes
    // too.
    if (Math.max(width, height) > longest) {
      const size = isMany ? 'size for many-image requests' : 'size'
      return `${path}.image.source.base64.data: At least one of the image dimensions exceed max allowed ${size}: ${longest} pixels`
    }
  }
  return undefined
}
