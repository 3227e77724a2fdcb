/*
 * Finds the link that carries an output of one app into an input of the next. firstBinding tries
 * three ways in turn and takes the first that gives a link: the receiver's declared mappings, its
 * batch input, then its required inputs. The last two compare names through compatibleOutputPath.
 * All return a path under "outputs.", the receiving input and a mode, or undefined when nothing
 * fits.
 */
import { BINDING_MODES, type WorkflowBinding } from '../../../common/workflows/workflow-run'
import { type AppCatalogEntry, inputsOf } from '../catalog/catalog-entry'
import { fieldsOf, mappingsOf, outputsOf, readMapping } from '../catalog/manifest-fields'

type Link = Pick<WorkflowBinding, 'fromPath' | 'toParam' | 'mode'>

/** How an output of one app can feed an input of another: as the receiver declares, or else as the names suggest. */
export const firstBinding = (upstream: AppCatalogEntry, downstream: AppCatalogEntry): Link | undefined =>
  explicitBinding(upstream, downstream) ?? batchBinding(upstream, downstream) ?? itemBinding(upstream, downstream)

/**
 * Mappings are tried in their order, and one that doesn't fit is passed over rather than ending
 * the search.
 */
function explicitBinding(upstream: AppCatalogEntry, downstream: AppCatalogEntry): Link | undefined {
  for (const mapping of mappingsOf(downstream.manifest)) {
    const { fromApp, from, downstreamParam: toParam, mode: named } = readMapping(mapping)
    // The source app may be given by code or by name; a mapping that names none fits any upstream
    // app.
    if (fromApp && fromApp !== upstream.appCode && fromApp !== upstream.appName) continue
    if (!from || !toParam || !inputsOf(downstream).some(({ name }) => name === toParam)) continue
    // Each prefix is removed at most once and in this order: for the app "first",
    // "first.result.items[].name" becomes "items[].name". Without the brackets it is "items.name",
    // which belongs to the output key "items". The dot in the comparison keeps a key "item" from
    // matching "items".
    const path = withoutPrefixes(from, `${upstream.appCode}.`, 'result.', 'outputs.')
    const bare = path.replaceAll('[]', '')
    const key = upstream.outputKeys.find(name => bare === name || bare.startsWith(`${name}.`))
    if (key === undefined) continue
    const takesBatch = toParam === downstream.batch.itemsParam
    // A known declared mode wins. Otherwise the batch input takes the whole list, a path with "[]"
    // or an output typed as a list runs once per item, and the rest is single.
    const mode =
      BINDING_MODES.find(known => known === named) ??
      (takesBatch ? 'batch' : path.includes('[]') || isList(upstream, key) ? 'for_each' : 'single')
    // Batch mode is accepted only for the receiver's own batch input; with any other input the
    // next mapping is tried.
    if (mode !== 'batch' || takesBatch) return { fromPath: `outputs.${path}`, toParam, mode }
  }
  return undefined
}

const withoutPrefixes = (text: string, ...prefixes: string[]): string =>
  prefixes.reduce((rest, prefix) => (rest.startsWith(prefix) ? rest.slice(prefix.length) : rest), text)

function isList({ manifest }: AppCatalogEntry, outputKey: string): boolean {
  const output = outputsOf(manifest)
    .map(fieldsOf)
    .find(({ name }) => name === outputKey)
  // An output that isn't declared gives the text "undefined", which doesn't match, so it counts as
  // no list.
  return /array|list/i.test(String(output?.type))
}

function batchBinding({ outputKeys }: AppCatalogEntry, { batch }: AppCatalogEntry): Link | undefined {
  const toParam = batch.itemsParam
  if (!toParam) return undefined
  const listKey = outputKeys.find(key => /item|record|url|link/i.test(key))
  // Closeness to the input's name comes first; a key that merely sounds like a list is the
  // fallback.
  const fromPath = compatibleOutputPath(outputKeys, toParam) ?? (listKey && `outputs.${listKey}`)
  return fromPath ? { fromPath, toParam, mode: 'batch' } : undefined
}

function itemBinding({ outputKeys }: AppCatalogEntry, { inputRequired }: AppCatalogEntry): Link | undefined {
  for (const { name: toParam } of inputRequired) {
    const fromPath = compatibleOutputPath(outputKeys, toParam)
    if (fromPath) return { fromPath, toParam, mode: 'for_each' }
  }
  return undefined
}

function compatibleOutputPath(outputKeys: readonly string[], param: string): string | undefined {
  const name = param.toLowerCase()
  // Either name may contain the other, so the output "url" fits the input "urls". "items" and
  // "item_id" don't contain each other and go on to the rules below.
  const alike = outputKeys.find(key => name.includes(key.toLowerCase()) || key.toLowerCase().includes(name))
  if (alike) return `outputs.${alike}`
  if (/url|link/.test(name) && outputKeys.some(key => /item|url|link/i.test(key))) return 'outputs.items[].url'
  if (/id|item|record/.test(name) && outputKeys.some(key => /item|record/i.test(key))) return 'outputs.items[]'
  return undefined
}
