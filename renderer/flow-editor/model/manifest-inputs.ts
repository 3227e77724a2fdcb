import { isRecord } from '../../../common/is-record'
import type { GlobalParam } from '../../../common/run-params'

type Variables = readonly Pick<GlobalParam, 'id' | 'name'>[]

/**
 * The manifest with its inputs named like the flow's variables, which is how a partner's values find them. An input
 * whose variable is gone goes too; which of the variables are offered stays the author's choice. `known` are the
 * variables that the manifest was written for. A manifest that fits stays as it is written.
 */
export function followVariables(manifest: string, known: Variables, variables: Variables): string {
  const content = parse(manifest)
  if (!isRecord(content) || !isRecord(content.inputContract)) return manifest
  const knownIds = new Set(known.map(({ id }) => id))
  const added = variables.filter(({ id }) => !knownIds.has(id))
  const nameNow = (name: unknown): string | undefined => {
    const id = known.find(variable => variable.name === name)?.id
    return (variables.find(variable => variable.id === id) ?? added.find(variable => variable.name === name))?.name
  }
  const follow = (list: unknown, key: string): unknown =>
    Array.isArray(list) ? list.flatMap(item => followItem(item, key, nameNow)) : list

  const { inputContract, batch, orchestration } = content
  const { required, optional, example } = inputContract
  const followed = {
    ...content,
    inputContract: {
      ...inputContract,
      required: follow(required, 'name'),
      optional: follow(optional, 'name'),
      example: isRecord(example) ? followKeys(example, nameNow) : example,
    },
    batch: isRecord(batch) && 'itemsParam' in batch ? followItem(batch, 'itemsParam', nameNow)[0] : batch,
    orchestration: isRecord(orchestration)
      ? { ...orchestration, param_mapping: follow(orchestration.param_mapping, 'downstream_param') }
      : orchestration,
  }
  return JSON.stringify(followed) === JSON.stringify(content) ? manifest : JSON.stringify(followed, null, 2)
}

type NameNow = (name: unknown) => string | undefined

/** Empty when what the item speaks of is gone. */
function followItem(item: unknown, key: string, nameNow: NameNow): unknown[] {
  if (!isRecord(item) || !(key in item)) return [item]
  const name = nameNow(item[key])
  return name === undefined ? [] : [{ ...item, [key]: name }]
}

const followKeys = (values: object, nameNow: NameNow): object =>
  Object.fromEntries(
    Object.entries(values).flatMap(([key, value]) => {
      const name = nameNow(key)
      return name === undefined ? [] : [[name, value]]
    }),
  )

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
