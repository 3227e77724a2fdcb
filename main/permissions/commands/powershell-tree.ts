import { z } from 'zod'

/** A node of PowerShell's syntax tree, as the parser script prints it. */
export interface PowerShellNode {
  /** The class of the node, such as "CommandAst". */
  Type: string
  Text: string
  BeginBlock?: PowerShellNode | null
  ProcessBlock?: PowerShellNode | null
  EndBlock?: PowerShellNode | null
  /** Parameters, attributes or modules in front of a script, or traps in a block: all of them run code. */
  HasDeclarations?: boolean | null
  Statements?: PowerShellNode[] | null
  PipelineElements?: PowerShellNode[] | null
  Background?: boolean | null
  InvocationOperator?: string | null
  Redirections?: PowerShellNode[] | null
  CommandElements?: PowerShellNode[] | null
  Expression?: PowerShellNode | null
  Location?: PowerShellNode | null
  /** A string without its quotes. */
  Value?: string | null
  NestedExpressions?: PowerShellNode[] | null
  /** The elements of a list such as a,b. */
  Elements?: PowerShellNode[] | null
  VariablePath?: string | null
  ParameterName?: string | null
  /** Given with a colon, as in -Path:x. */
  Argument?: PowerShellNode | null
  /** The name of a called method. */
  Member?: PowerShellNode | null
}

const node = z.lazy(() => PowerShellNodeSchema).nullish()
const nodes = z.array(z.lazy(() => PowerShellNodeSchema)).nullish()

const PowerShellNodeSchema: z.ZodType<PowerShellNode> = z.object({
  Type: z.string(),
  Text: z.string(),
  BeginBlock: node,
  ProcessBlock: node,
  EndBlock: node,
  HasDeclarations: z.boolean().nullish(),
  Statements: nodes,
  PipelineElements: nodes,
  Background: z.boolean().nullish(),
  InvocationOperator: z.string().nullish(),
  Redirections: nodes,
  CommandElements: nodes,
  Expression: node,
  Location: node,
  Value: z.string().nullish(),
  NestedExpressions: nodes,
  Elements: nodes,
  VariablePath: z.string().nullish(),
  ParameterName: z.string().nullish(),
  Argument: node,
  Member: node,
})

export const PowerShellParseResultSchema = z.object({
  success: z.boolean(),
  ast: node,
  parseErrors: z.array(z.object({ Message: z.string() })).nullish(),
  error: z.string().nullish(),
})

export type PowerShellParseResult = z.infer<typeof PowerShellParseResultSchema>

/** The first pipeline that runs. Statements inside other constructs are not looked at. */
export function findFirstPipeline(node: PowerShellNode | null | undefined): PowerShellNode | undefined {
  if (node?.Type === 'PipelineAst') return node
  const inner =
    node?.Type === 'ScriptBlockAst'
      ? [node.EndBlock, node.ProcessBlock, node.BeginBlock]
      : node?.Type === 'NamedBlockAst'
        ? (node.Statements ?? [])
        : []
  for (const child of inner) {
    const found = findFirstPipeline(child)
    if (found) return found
  }
  return undefined
}

export const findFirstPipelineCommand = (root: PowerShellNode | null | undefined): PowerShellNode | undefined =>
  asCommand(findFirstPipeline(root)?.PipelineElements?.at(0))

export const findLastPipelineCommand = (root: PowerShellNode | null | undefined): PowerShellNode | undefined =>
  asCommand(findFirstPipeline(root)?.PipelineElements?.at(-1))

const asCommand = (node: PowerShellNode | undefined): PowerShellNode | undefined =>
  node?.Type === 'CommandAst' ? node : undefined

export function getCommandName(command: PowerShellNode): string | undefined {
  const first = command.CommandElements?.[0]
  return first?.Type === 'StringConstantExpressionAst' ? (first.Value ?? undefined) : undefined
}

/** The value of the first parameter with one of the names, which are in lower case. */
export function extractParameterValue(command: PowerShellNode, names: readonly string[]): string | null {
  const elements = command.CommandElements ?? []
  for (const [index, element] of elements.entries()) {
    if (element.Type !== 'CommandParameterAst' || !names.includes((element.ParameterName ?? '').toLowerCase())) continue
    const next = elements[index + 1]
    const value = element.Argument ?? (next?.Type === 'CommandParameterAst' ? undefined : next)
    if (value) return extractStringValue(value)
  }
  return null
}

/** Every parameter is taken to have a value behind it, since its name doesn't tell. */
export function extractFirstPositionalArg(command: PowerShellNode): string | null {
  const elements = command.CommandElements ?? []
  for (let index = 1; index < elements.length; index++) {
    const element = elements[index]
    if (element?.Type === 'CommandParameterAst') index++
    else return element ? extractStringValue(element) : null
  }
  return null
}

function extractStringValue({ Type, Value, Text }: PowerShellNode): string | null {
  const isString = Type === 'StringConstantExpressionAst' || Type === 'ExpandableStringExpressionAst'
  return (isString ? Value : Text.replace(/^['"]/, '').replace(/['"]$/, '')) || null
}
