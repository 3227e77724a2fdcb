/*
 * Feeds manifests to the checker and compares the errors, warnings and derived fields it reports.
 * `check` serializes an object first, so the first two tests reach the manifest rules, while the
 * last passes raw text to reach the refusals made before validation.
 */
import { expect, it } from 'vitest'
import { manifestWith } from '../../workflows/testing'
import { checkManifestV2Text } from './manifest-check'

const check = (manifest: object, appCode?: string) => checkManifestV2Text(JSON.stringify(manifest), appCode)

it('names all that is wrong, in the order of the manifest', () => {
  const { errors, capability, inputs } = check({
    manifestVersion: 2,
    summary: ' ',
    whenToUse: [1, ''],
    whenNotToUse: ['x'],
    triggerHints: {},
    inputContract: { required: [null, { name: 'url' }] },
    batch: { supported: true, itemsParam: 'urls' },
    orchestration: {
      param_mapping: [[], { downstream_param: 'url ', mode: null }, { from: 'x', downstreamParam: 'url' }],
    },
    resultContract: { outputs: [{ name: 'a', type: 'text' }, { name: 'b' }] },
  })
  // An invalid manifest still tells the inputs it can name: the null entry gives none, and the one
  // without type and description still gives `url`.
  expect([capability, inputs.required]).toEqual(['invalid', ['url']])
  // The whole list is compared, so order counts. The third mapping adds no line, as its
  // `downstreamParam` spelling is read too, while `'url '` with its trailing blank matches no
  // input.
  expect(errors).toEqual([
    'manifestVersion must be "2"',
    'appName is required',
    'summary is required',
    'whenToUse must contain at least one item',
    'triggerHints.examples must contain at least one item',
    'inputContract.optional must be an array',
    'inputContract.required[0] must be an object',
    'inputContract.required[1].type is required',
    'inputContract.required[1].description is required',
    'batch.itemsParam must reference an input parameter',
    'orchestration.param_mapping[0] must be an object',
    'orchestration.param_mapping[1].from is required',
    'orchestration.param_mapping[1].downstream_param must reference an input parameter',
    'orchestration.param_mapping[1].mode must be single, batch, or for_each',
    'resultContract.outputs[1].type is required',
  ])
})

it('warns of what has no effect, and leaves the manifest valid', () => {
  const manifest = {
    ...manifestWith(
      { optional: ['urls'] },
      { appCode: 'A2', batch: { supported: true, itemsParam: 'urls', maxItems: 5 } },
    ),
    orchestration: { param_mapping: [{ from: 'items', downstream_param: 'urls', when: null, targetApp: 'B' }] },
  }
  // `when` is null and still warned of, because the presence of the key counts and not its value.
  // The array must match in length, so a fourth warning would fail here.
  expect(check(manifest, ' A1 ')).toMatchObject({
    capability: 'app_tool_batch',
    batch: { supported: true, itemsParam: 'urls', maxItems: 5 },
    warnings: [/^manifest.appCode differs/, /\[0\].target_app is ignored/, /\[0\].when is not/].map(text =>
      expect.stringMatching(text),
    ),
  })
})

it.each([
  ['', /^JSON parse error: /],
  ['{\n"a": 1,\n  }', /^JSON parse error at line 3, column 3: /],
  ['[]', /^manifest must contain a JSON object$/],
])('says why %j is no manifest', (text, error) => {
  // Exactly one error is expected, as validation never starts for these texts.
  expect(checkManifestV2Text(text).errors).toEqual([expect.stringMatching(error)])
})
