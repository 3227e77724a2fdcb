/*
 * Checks which bridge a file operation takes and what it says when it can't be done. The stubbed
 * window holds the program's interfaces, and recorded calls show the route and the arguments. Each
 * test installs its own stub, which is removed afterwards.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import * as files from './artifact-files'
import type { ArtifactView } from './artifact-view'

const LOCAL: ArtifactView = {
  id: 'attachment:1',
  kind: 'text',
  title: 'notes.txt',
  path: '/files/notes.txt',
  source: 'session-file',
}
const reference = { kind: 'delivery', artifactId: 'a1' } as const
/**
 * Keeps the path of `LOCAL` on purpose of the route: with both present, the content reference must
 * win over the path.
 */
const DELIVERED: ArtifactView = {
  ...LOCAL,
  artifactId: 'a1',
  metadata: { sessionId: 's1', contentReference: reference },
}

const installProgram = (apis: object) => vi.stubGlobal('window', apis)
afterEach(() => vi.unstubAllGlobals())

describe('the way to a file', () => {
  it('leads to the workspace content for deliveries and over the path for others', async () => {
    const calls: unknown[][] = []
    // Records the call before it answers, and answers with a promise. Without an `answer` it
    // resolves to undefined, which is enough for opening and revealing.
    const heard =
      (name: string, answer?: (...args: string[]) => unknown) =>
      async (...args: string[]) => {
        calls.push([name, ...args])
        return answer?.(...args)
      }
    // The content read sends back the mode it was asked for, because a reply in another mode is
    // rejected as invalid.
    installProgram({
      aiApi: { readFileUtf8: heard('read', () => 'local'), openFile: heard('open'), revealInFinder: heard('reveal') },
      workspaceContentApi: {
        readFile: heard('content read', (_session, _file, mode) => ({ mode, text: 'delivered' })),
        openFile: heard('content open'),
        revealFile: heard('content reveal'),
      },
    })

    expect(await files.readArtifactText(LOCAL)).toBe('local')
    expect(await files.readArtifactText(DELIVERED)).toBe('delivered')
    await files.openArtifactFile(LOCAL)
    await files.openArtifactFile(DELIVERED)
    await files.revealArtifactFile(DELIVERED)
    // Compares the whole list, so an extra call, a wrong order or a path handed to the content
    // interface also fails.
    expect(calls).toEqual([
      ['read', '/files/notes.txt'],
      ['content read', 's1', reference, 'text'],
      ['open', '/files/notes.txt'],
      ['content open', 's1', reference],
      ['content reveal', 's1', reference],
    ])
  })

  it.each([
    ['a file without a way to it', () => files.revealArtifactFile({ ...LOCAL, path: '' }), '产物没有可用的文件引用'],
    ['a page without the program', () => files.readArtifactDataUrl(LOCAL), '当前环境不支持文件预览'],
    ['a program without workspace content', () => files.openArtifactFile(DELIVERED), '当前环境不支持打开产物'],
    ['no answer', () => files.readArtifactBinary(DELIVERED), '产物二进制读取结果无效'],
  ])('says what is wrong with %s', async (_, act, text) => {
    // With an empty window the first row fails before any interface is looked up. The last gets
    // undefined through optional chaining, so it ends at the mode check rather than at a missing
    // interface.
    installProgram({})
    await expect(act()).rejects.toThrow(text)
  })
})
