/*
 * Calls the image tool through its in-process server, with the mock provider and a temporary home
 * folder, so real files are written but no network is needed. The two callbacks that the tool
 * depends on are replaced: one registers the files of the staging folder, the other presents them.
 * `registerOutputs` must run before a call that should succeed, and it leaves the folder of that
 * call in `staging` for the checks afterwards.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AppliedOutput } from '../../../common/content/views'
import {
  registerSessionScopedToolCallbacks,
  type SessionScopedToolCallbacks,
  unregisterSessionScopedToolCallbacks,
} from '../session-server/session-tool-callbacks'
import { registerGlobalWorkspaceToolCallbacks } from '../workspace-server/workspace-tool-callbacks'
import { getOfficialImageGenerationMcpServers } from './image-tool'

let folder: string
/** The folder of the last call. */
let staging = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-images-'))
  vi.stubEnv('KORVANE_RUNTIME_HOME', folder)
  vi.stubEnv('DRELLIS_IMAGE_PROVIDER', 'mock')
  // The answer includes a `path`, so the exact comparison of the tool's result shows that paths
  // are not passed on to the model.
  registerGlobalWorkspaceToolCallbacks({
    contentList: () => [],
    presentFiles: async (_context, { paths }) => ({
      presented: true,
      files: paths.map(displayName => ({ artifactId: `id of ${displayName}`, path: `/w/${displayName}`, displayName })),
    }),
  })
})
afterEach(() => {
  vi.unstubAllEnvs()
  // Callbacks are kept by session outside this test's variables, so they would otherwise still be
  // there for the next test.
  unregisterSessionScopedToolCallbacks('s1')
  rmSync(folder, { recursive: true })
})

/**
 * `names` decides which of the written files count as registered, so a test can lose some on
 * purpose.
 */
const registerOutputs = (names: (files: string[]) => string[]) => {
  const applyExecutionOutputsFn: SessionScopedToolCallbacks['applyExecutionOutputsFn'] = async operation => {
    staging = operation.stagingOutputsPath
    // The folder and the operation share one generated id. A mismatch throws inside the tool, so
    // it shows up as its registration error.
    expect(operation.operationId).toBe(`official-image-generation:${basename(staging)}`)
    // Nobody here looks at the other fields.
    return names(readdirSync(staging)).map(displayName => ({ displayName }) as AppliedOutput)
  }
  registerSessionScopedToolCallbacks('s1', { applyExecutionOutputsFn })
}

const context = { sessionId: 's1', runtimeWorkspaceId: 'w1', workspaceRootPath: '/w' }

async function generate(args: object) {
  // The blanks around the slug must not keep the tool from being selected.
  const server = getOfficialImageGenerationMcpServers(context, [' image_generation '])['official-image-generation']
  const result = await server?.instance.callTool(
    'official_image_generate',
    { prompt: 'a fox', size: '1024x1024', ...args },
    new AbortController().signal,
  )
  const [block] = result?.content ?? []
  return { text: block?.type === 'text' ? block.text : '', isError: result?.isError ?? false }
}

it('is offered only when it was switched on', () => {
  expect(getOfficialImageGenerationMcpServers(context, ['other'])).toEqual({})
  expect(getOfficialImageGenerationMcpServers(context)).toEqual({})
})

it.each([{ n: 2 }, { count: 2 }])('makes images, keeps them and presents them: %j', async args => {
  registerOutputs(files => files)
  const { text, isError } = await generate(args)
  const names = [1, 2].map(number => `${basename(staging)}-${number}.png`)
  expect(isError).toBe(false)
  expect(JSON.parse(text)).toEqual({
    message: expect.stringContaining('图片已生成'),
    presented: true,
    files: names.map(displayName => ({ artifactId: `id of ${displayName}`, displayName })),
  })
  // The session's folder is found under the runtime workspace `w1`, not under the workspace root
  // `/w`.
  expect(staging).toBe(join(folder, 'work/w1/s1/conversation/outputs/images', basename(staging)))
  expect(readdirSync(staging)).toEqual(names)
})

it('says so when the images could not be registered, and keeps them', async () => {
  // One name for two images is a partial registration, which counts as a failure of the whole
  // call.
  registerOutputs(files => files.slice(1))
  expect(await generate({ n: 2 })).toEqual({ text: '图片已生成但产物登记失败，请重试。', isError: true })
  expect(readdirSync(staging)).toHaveLength(2)
})

it('refuses what the provider could not do', async () => {
  // Seven is one above the maximum. The tool's own schema lets `count` pass unchecked, so `count:
  // 7` is refused by the second parse, when the arguments are normalized.
  for (const args of [{ n: 7 }, { count: 7 }, { prompt: ' ' }])
    expect(await generate(args)).toMatchObject({ isError: true })
})
