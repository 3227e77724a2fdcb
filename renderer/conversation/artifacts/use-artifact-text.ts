import { errorText } from '../../../common/error-text'
import { parseJson } from '../../rich-content/blocks/deep-parse-json'
import { readArtifactText } from './artifact-files'
import type { ArtifactKind, ArtifactView } from './artifact-view'
import { useArtifactRead } from './use-artifact-read'

export interface ArtifactTextContent {
  /** While another file is read, still that of the last one. */
  content: string
  /** The value of a JSON file; none for a broken one or for null. */
  jsonData?: unknown
  error?: string
  loading: boolean
}

const TEXT_KINDS: ReadonlySet<ArtifactKind> = new Set(['markdown', 'html', 'json', 'text', 'python', 'code'])

export const artifactSupportsTextPreview = ({ kind }: ArtifactView): boolean => TEXT_KINDS.has(kind)

/** The text of a file, as far as it is a text. */
export function useArtifactTextContent(artifact: ArtifactView | undefined): ArtifactTextContent {
  const readable = artifact && artifactSupportsTextPreview(artifact) ? artifact : undefined
  const { loading, value, error } = useArtifactRead(readable, readArtifactContent)
  if (loading) return { content: value?.content ?? '', loading }
  if (error !== undefined) return { content: '', error: errorText(error), loading }
  return { content: '', ...value, loading }
}

export async function readArtifactContent(artifact: ArtifactView): Promise<Omit<ArtifactTextContent, 'loading'>> {
  const content = await readArtifactText(artifact)
  if (artifact.kind !== 'json') return { content }
  try {
    return { content, jsonData: parseJson(content) ?? undefined }
  } catch (error) {
    return { content, error: errorText(error) || 'JSON 解析失败' }
  }
}
