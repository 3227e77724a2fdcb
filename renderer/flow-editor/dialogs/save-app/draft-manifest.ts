/*
 * Builds a manifest to begin with from the app's name and description, its variables and its
 * output columns. Visible inputs become optional parameters, and the outputs are a count followed
 * by one array for each column.
 */
import { type GlobalParam, isPasswordParam } from '../../../../common/run-params'
import type { AppManifestV2 } from '../../../../common/workflows/app-manifest'

/** The least with which a partner can call the app. Passwords stay out: they are no business of the model. */
export function draftManifest(
  { name, description }: { name: string; description: string },
  params: readonly GlobalParam[],
  columns: readonly { name: string }[],
): AppManifestV2 {
  // A description of blanks counts as none, so the name takes its place.
  const summary = description.trim() || name
  const inputs = params
    .filter(param => param.varType === 'input' && !param.inputConfig?.hidden && !isPasswordParam(param))
    .map(({ name, dataType, inputConfig, binding }) => ({
      name,
      type: INPUT_TYPES[dataType] ?? 'string',
      description: inputConfig?.description || binding?.desc || name,
    }))
  return {
    manifestVersion: '2',
    appName: name,
    summary,
    whenToUse: [summary],
    whenNotToUse: ['与这个应用无关的请求'],
    triggerHints: { examples: [`运行${name}`], aliases: [name] },
    inputContract: { required: [], optional: inputs },
    orchestration: { param_mapping: [] },
    resultContract: {
      outputs: [{ name: 'count', type: 'number' }, ...columns.map(({ name }) => ({ name, type: 'array' }))],
    },
  }
}

/**
 * A type that is missing here, such as text, is declared as a string by the fallback in
 * draftManifest.
 */
const INPUT_TYPES: Record<string, string> = { number: 'number', boolean: 'boolean', list: 'array' }
