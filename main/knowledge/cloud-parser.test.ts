/*
 * Runs the cloud parser on small files while a scripted fetch plays the service, and checks the
 * text or error, the audit trail and the addresses asked. The helper writes the file, starts the
 * parsing and hands back the pending text together with lists that fill as it proceeds. A test
 * therefore has to await the text before it looks at the audit or the requests.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import { createKnowledgeCloudParser } from './cloud-parser'
import { type ParsingScript, scriptedParsingService } from './extraction/testing/scripted-parsing-service'
import { detectMediaType } from './media-type'
import { runKnowledgeBaseInProcess } from './testing'

const folder = mkdtempSync(join(tmpdir(), 'korvane-parser-'))
runKnowledgeBaseInProcess()
afterAll(() => rmSync(folder, { recursive: true }))
afterEach(() => vi.useRealTimers())

function parse(
  name: string,
  script: ParsingScript,
  { accessToken = 'own-token', endpoint = '', content = 'scan' } = {},
) {
  const path = join(folder, name)
  writeFileSync(path, content)
  const service = scriptedParsingService(script)
  const audit: string[] = []
  // The audit lists the reason where there is one and the stage otherwise. An empty file is
  // stopped in the stage "blocked", so its "failed" below is a reason.
  const parser = createKnowledgeCloudParser(
    { enabled: true, provider: 'mineru', endpoint, accessToken },
    { fetch: service.fetch, pollIntervalMs: 0, writeAudit: event => audit.push(event.reasonCode ?? event.stage) },
  )
  return { ...service, audit, text: parser?.parse(path, detectMediaType(path)) }
}

it.each(['', 'https://mineru.net/api/v1/agent/parse/file/', 'https://mineru.net/api/v4/extract/task'])(
  'goes on to the precise parsing after the page limit, with the address "%s"',
  async endpoint => {
    const { text, audit, uploads } = parse('a.pdf', { pageLimit: true }, { endpoint })
    expect(await text).toContain('三十六个月')
    expect(audit).toEqual(['requested', 'failed', 'requested', 'completed'])
    expect(uploads.map(String)).toEqual(['scan', 'scan'])
  },
)

// The last column shows how far each case came. Without "requested" the file was refused before
// the upload, and an empty list means that the address was refused before any audit could be
// written.
it.each<[string, ParsingScript, Parameters<typeof parse>[2], string, string[]]>([
  ['a.pdf', { pageLimit: true }, { accessToken: '' }, '20 页限制', ['requested', 'failed']],
  ['a.doc', {}, { accessToken: '' }, '需要访问令牌', ['missing_or_invalid_credential']],
  ['a.pdf', {}, { content: '' }, '空文件', ['failed']],
  ['a.pdf', {}, { content: 'x'.repeat(10 * 1024 * 1024 + 1) }, '10MB', ['file_too_large']],
  ['a.pdf', {}, { endpoint: 'https://notmineru.net' }, '仅支持官方地址', []],
  ['a.pdf', { refusal: 'service unavailable' }, {}, 'service unavailable', ['requested', 'provider_unavailable']],
  ['a.pdf', { silence: 'task' }, {}, 'MinerU 解析超时', ['requested', 'timeout']],
  ['a.pdf', { foreignAddress: 'upload' }, {}, '上传地址未通过安全校验', ['requested', 'failed']],
  ['a.doc', { foreignAddress: 'download' }, {}, '下载地址未通过安全校验', ['requested', 'failed']],
  ['a.doc', { foreignAddress: 'redirect' }, {}, '仅支持官方地址', ['requested', 'invalid_endpoint']],
  ['a.doc', { swollenArchive: true }, {}, '大小限制', ['requested', 'file_too_large']],
])('fails for %s with %j, and asks no stranger', async (name, script, settings, message, events) => {
  const { text, audit, requests } = parse(name, script, settings)
  await expect(text).rejects.toThrow(message)
  expect(audit).toEqual(events)
  expect(requests.filter(({ url }) => !url.startsWith('https://mineru.net/'))).toEqual([])
})

it('gives a silent server up', async () => {
  // setImmediate stays real, because the loop below needs it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { text, requests } = parse('a.pdf', { silence: 'request' })
  // Attached before the clock moves, so that the rejection finds a handler waiting.
  const failure = expect(text).rejects.toThrow('请求超时')
  // The file is checked on the real disk first. Moving the clock before the request is out would
  // pass by a timer that isn't set yet.
  while (requests.length === 0) await new Promise(setImmediate)
  vi.advanceTimersByTime(30_000)
  await failure
})
