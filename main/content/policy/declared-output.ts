/*
 * Derives the whole declaration of an output from its path, without looking at the file. The
 * extension selects a class, which gives media type, intent, delivery profile and stages. These go
 * into a policy manifest with its fingerprint, and the path also yields the output key. The same
 * path therefore gives the same declaration as long as the table and the rubric stay the same.
 */
import { posix } from 'node:path'
import { sha256 } from '../../../platform/sha256'
import { type DeclaredOutput, UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import { DEFAULT_RUBRIC, type InspectionPolicy, policyFingerprint } from './inspection-policy'

type Stages = Pick<InspectionPolicy, 'requiredStages' | 'previewStages'>
type OutputClass = [mediaType: string, mediaIntent: string, profile: string, stages: Stages]

const CHECKED: Stages = { requiredStages: ['deterministic'], previewStages: ['deterministic'] }
/**
 * A preview needs no visual verdict, so it can be had before a model has judged the pictures.
 */
const RENDERED: Stages = {
  requiredStages: ['deterministic', 'render', 'visual'],
  previewStages: ['deterministic', 'render'],
}
const REVIEWED: Stages = { requiredStages: ['deterministic', 'approval'], previewStages: ['deterministic'] }

const image = (mediaType: string): OutputClass => [mediaType, 'designed-image', 'designed-image', RENDERED]

// A stored format: after any change here, existing worksets refuse their own outputs.
const CLASSES: [extensions: string, OutputClass][] = [
  ['.json', ['application/json', 'structured-data', 'semantic-data', CHECKED]],
  ['.txt .csv .tsv .yaml .yml .xml .js .ts .py', ['text/plain', 'source-or-data', 'semantic-data', CHECKED]],
  ['.md .mdx', ['text/markdown', 'rich-document', 'rich-markdown', RENDERED]],
  ['.html .htm', ['text/html', 'rendered-document', 'rendered-document', RENDERED]],
  ['.pdf', ['application/pdf', 'rendered-document', 'rendered-document', RENDERED]],
  ['.png', image('image/png')],
  ['.jpg .jpeg', image('image/jpeg')],
  ['.webp', image('image/webp')],
  ['.gif', image('image/gif')],
  ['.svg', image('image/svg+xml')],
  ['.docx .pptx .xlsx', [UNKNOWN_MEDIA_TYPE, 'office-export', 'user-reviewed-export', REVIEWED]],
]
/**
 * Also takes paths without an extension, such as "Makefile" or ".gitignore", for which extname
 * gives an empty string.
 */
const UNCLASSIFIED: OutputClass = [UNKNOWN_MEDIA_TYPE, 'unclassified-output', 'user-reviewed-export', REVIEWED]

/**
 * Splitting the list compares whole extensions; a plain text search would find ".htm" inside
 * ".html". The extension must come with its dot and in lower case.
 */
const classify = (extension: string): OutputClass =>
  CLASSES.find(([extensions]) => extensions.split(' ').includes(extension))?.[1] ?? UNCLASSIFIED

export function outputKeyForPath(path: string): string {
  // "docs/Q3 Report.md" becomes "docs-q3-report". The cut to 72 characters may end on a hyphen, so
  // the trailing one is removed last. A name without Latin letters or digits leaves nothing, and
  // "output" takes its place.
  const slug = path
    .slice(0, path.length - posix.extname(path).length)
    .normalize('NFKD')
    .replace(/[^A-Za-z0-9]+/g, '-')
    .toLowerCase()
    .replace(/^-/, '')
    .slice(0, 72)
    .replace(/-$/, '')
  // The hash covers the full path, so "a.md" and "a.pdf" get different keys although both have the
  // slug "a".
  return `${slug || 'output'}-${sha256(path).slice(0, 10)}`
}

/** How a file is checked and delivered follows from its path alone. */
export function declaredOutputForPath(path: string): DeclaredOutput {
  const [mediaType, mediaIntent, profile, stages] = classify(posix.extname(path).toLowerCase())
  // The stages are spread between sourcePath and rubric on purpose: manifests are compared as
  // text, so the order of members counts.
  const manifest: InspectionPolicy = { version: 1, profile, sourcePath: path, ...stages, rubric: DEFAULT_RUBRIC }
  return {
    outputKey: outputKeyForPath(path),
    sourcePath: path,
    displayName: posix.basename(path),
    mediaType,
    mediaIntent,
    deliveryIntent: 'user-visible-output',
    deliveryProfile: profile,
    basePolicyManifest: manifest,
    basePolicyFingerprint: policyFingerprint(manifest),
  }
}
