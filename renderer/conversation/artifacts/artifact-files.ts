import type { WorkspaceContentFileReference } from '../../../common/content/file-reference'
import type { WorkspaceContentRead } from '../../../common/ipc/window'
import { pageGlobals } from '../../shell/bridge/bridge'
import { appToast } from '../../shell/feedback/toast'
import type { ArtifactView } from './artifact-view'

// A delivered file belongs to the workspace's content and is reached by its reference; others by their path on this
// computer. Each function rejects with a text for the user.

interface ContentFile {
  sessionId: string
  reference: WorkspaceContentFileReference
}

function requireContentReferenceOrPath({ path, metadata }: ArtifactView): ContentFile | string {
  const { sessionId, contentReference } = metadata ?? {}
  if (sessionId && contentReference) return { sessionId, reference: contentReference }
  if (path) return path
  throw new Error('产物没有可用的文件引用')
}

function offered<T>(operation: T | undefined, missing: string): T {
  if (!operation) throw new Error(missing)
  return operation
}

const localFiles = (missing: string) => offered(pageGlobals().aiApi, missing)
const contentFiles = (missing: string) => offered(pageGlobals().workspaceContentApi, missing)

async function readContent<Mode extends WorkspaceContentRead['mode']>(
  { sessionId, reference }: ContentFile,
  mode: Mode,
  invalid: string,
) {
  const reply = await pageGlobals().workspaceContentApi?.readFile(sessionId, reference, mode)
  if (reply?.mode !== mode) throw new Error(invalid)
  // The mode tells the members apart, which the compiler does not see through a type parameter.
  return reply as Extract<WorkspaceContentRead, { mode: Mode }>
}

export async function readArtifactText(artifact: ArtifactView): Promise<string> {
  const file = requireContentReferenceOrPath(artifact)
  if (typeof file === 'string') return localFiles('当前环境不支持文件预览').readFileUtf8(file)
  return withNotice(await readContent(file, 'text', '产物文本读取结果无效')).text
}

export async function readArtifactDataUrl(artifact: ArtifactView): Promise<string> {
  const file = requireContentReferenceOrPath(artifact)
  if (typeof file === 'string') return localFiles('当前环境不支持文件预览').readFileDataUrl(file)
  return withNotice(await readMedia(file)).dataUrl
}

/** For a list, which says nothing about its files. */
export async function readArtifactThumbnail(artifact: ArtifactView): Promise<string> {
  const file = requireContentReferenceOrPath(artifact)
  return typeof file === 'string' ? readArtifactDataUrl(artifact) : (await readMedia(file)).dataUrl
}

const readMedia = (file: ContentFile) => readContent(file, 'data-url', '产物媒体读取结果无效')

function withNotice<Reply extends WorkspaceContentRead>(reply: Reply): Reply {
  if (reply.notice) appToast.warning(reply.notice)
  return reply
}

export async function readArtifactBinary(artifact: ArtifactView): Promise<Uint8Array> {
  const file = requireContentReferenceOrPath(artifact)
  if (typeof file === 'string') return localFiles('当前环境不支持文件预览').readFileBinary(file)
  return withNotice(await readContent(file, 'binary', '产物二进制读取结果无效')).bytes
}

/** Opens the file with the system's program for it. */
export async function openArtifactFile(artifact: ArtifactView): Promise<void> {
  const file = requireContentReferenceOrPath(artifact)
  if (typeof file === 'string') await localFiles('当前环境不支持打开文件').openFile(file)
  else await contentFiles('当前环境不支持打开产物').openFile(file.sessionId, file.reference)
}

/** Shows the file in the system's file manager. */
export async function revealArtifactFile(artifact: ArtifactView): Promise<void> {
  const file = requireContentReferenceOrPath(artifact)
  if (typeof file === 'string') await localFiles('当前环境不支持打开文件夹').revealInFinder(file)
  else await contentFiles('当前环境不支持定位产物').revealFile(file.sessionId, file.reference)
}
