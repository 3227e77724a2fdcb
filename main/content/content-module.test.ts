/*
 * Runs workspace content against an instance that is opened before each test and removed after it,
 * so no rows or files carry over. Some tests go through the module and the service and then look
 * at the stored rows, revisions and files. Others call one function directly with a table of
 * inputs: the check of change sets, the declared outputs and the inspection for defects. Helpers
 * build the agent context and the create operations that several tests share.
 */
import { rmSync } from 'node:fs'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sha256 } from '../../platform/sha256'
import { DEFAULT_LIMITS, validateApplyCommand } from './commands/apply-command'
import { DefaultDeterministicContentInspector } from './inspection/deterministic-inspector'
import { reserveBudget } from './inspection/inspection-budget'
import { declaredOutputForPath } from './policy/declared-output'
import { type ContentOfTest, openContent } from './testing'

let content: ContentOfTest
beforeEach(async () => {
  content = await openContent()
})
afterEach(() => content.remove())

/**
 * The root run also serves as the executing run, which is enough provenance for an agent:
 * validateTrustedContext refuses one without an execution.
 */
function agentTurn() {
  const { rootExecutionRunId } = content.service.beginPersistentContentTurn({ ...content.actor, intent: 'transform' })
  const execution = { rootExecutionRunId, executionRunId: rootExecutionRunId }
  return { ...content.actor, origin: 'agent', canWriteContent: true, execution } as const
}

/**
 * The hash fits the text, so a test that wants a mismatch overrides contentSha256.
 */
const create = (path: string, text = 'text') =>
  ({ kind: 'create', path, content: Buffer.from(text), contentSha256: sha256(text) }) as const

it('answers a repeated command with its first result, and refuses other content or an old head', async () => {
  const { worksetId, revisionId } = await content.upload('a.txt')
  const context = agentTurn()
  // Stages and seals the file at once but returns the apply as a function, so the test can start
  // two together and repeat one with the same command.
  async function add(handle: string, idempotencyKey: string) {
    const staged = { workspaceId: 'w1', executionRunId: context.execution.executionRunId, handle }
    const declarations = [{ kind: 'create' as const, targetPath: handle, outputPath: handle }]
    const { outputsPath } = await content.staging.create({ ...staged, declarations })
    // The helper takes a path relative to the test folder, so that folder is cut off the front of
    // the outputs path.
    content.write(`${outputsPath.slice(content.at().length)}/${handle}`)
    await content.staging.seal(staged)
    const target = { kind: 'existing', worksetId, expectedHead: revisionId } as const
    return () =>
      content.module.apply(context, { target, proposal: { kind: 'staged_execution_ref', handle }, idempotencyKey })
  }
  const commands = [await add('b.txt', 'one'), await add('c.txt', 'two')]
  // Both commands expect the head that the upload left, so the first to commit moves it and the
  // other is refused.
  const results = await Promise.all(commands.map(run => run()))
  const winner = results.findIndex(({ ok }) => ok)
  const currentHead = content.commit.getWorkset('w1', worksetId)?.headRevisionId ?? ''
  // Of two results, 1 - winner is the loser: 0 gives 1 and 1 gives 0. Had neither succeeded,
  // winner would be -1 and results[2] undefined, which fails the match.
  expect(results[1 - winner]).toMatchObject({ code: 'HEAD_ADVANCED', currentHead })
  // The expected head is old by now, yet the repeat gets its first answer, so a known key is
  // looked up before the head is compared.
  expect(await commands[winner]?.()).toEqual({ ...results[winner], replayed: true })
  // Takes the key that won: index 1 used 'two', index 0 used 'one'. The content differs, and the
  // conflict is reported although the head is old as well.
  expect(await (await add('d.txt', winner ? 'two' : 'one'))()).toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' })
  // The upload and the winner's file; the refused commands added nothing.
  expect(content.commit.getRevisionAssets('w1', worksetId, currentHead).size).toBe(2)
})

// Four of these would fail assertManagedPath as paths, and con.txt and a trailing dot are trouble
// on Windows. An upload still keeps its name unchanged as the title.
it.each(['A: plan.txt', '.gitattributes', '.git', 'con.txt', 'end.', '..'])('takes an upload named %s', async name => {
  const { worksetId } = await content.upload(name)
  expect(content.column('SELECT title FROM workspace_worksets')).toEqual([name])
  expect(content.commit.getWorkset('w1', worksetId)?.headRevisionId).toBeTruthy()
})

// The upload made a.txt a stored output. The change set only creates b.txt, and the whole change
// is rejected with the name of the output it would strand.
it('refuses a change set that would leave stored files behind', async () => {
  const { worksetId, revisionId: expectedHead } = await content.upload('a.txt')
  const target = { kind: 'existing', worksetId, expectedHead } as const
  const change = { ...content.actor, operationId: 'edit', target, operations: [create('b.txt')] }
  await expect(content.service.applyControlledChange(change)).rejects.toThrow('directly to stored output a.txt')
})

// Each row pairs operations with the message expected, where undefined means that the command
// passes. The row of 171 characters is 513 bytes long in UTF-8. The last row passes because a mode
// of undefined counts as absent and .gitmodules lies below a folder.
it.each([
  [[create('Docs/A.md'), create('docs/a.md')], 'ChangeSet contains duplicate path: docs/a.md'],
  [[create('a/.GIT/config')], 'path contains empty, traversal, or internal Git segment'],
  [[create('.GitAttributes/x')], 'path targets reserved Git behavior configuration'],
  [[create('C:notes.md')], 'path must be relative and use forward slashes'],
  [[create('字'.repeat(171))], 'path exceeds length limit'],
  [[{ ...create('a'), contentSha256: sha256('other') }], 'content hash mismatch: a'],
  [[{ ...create('a'), mode: 0o755 }], 'operation contains unknown fields: a'],
  [[{ ...create('docs/.gitmodules'), mode: undefined }], undefined],
])('checks the operations of a change set (%#)', (operations, message) => {
  const target = { kind: 'new', worksetKind: 'notes' }
  const command = { target, proposal: { kind: 'change_set', operations }, idempotencyKey: 'key' }
  expect(validateApplyCommand(command, DEFAULT_LIMITS)?.message).toBe(message)
})

it('keeps the stored policy of every kind of output', () => {
  const endings =
    'json txt csv tsv yaml yml xml js ts py md mdx html htm pdf PNG jpg jpeg webp gif svg docx pptx xlsx gz'
  const outputs = endings.split(' ').map(ending => declaredOutputForPath(`docs/Résumé 一.${ending}`))
  // Counting from 0, index 10 is the md ending. Its key is a readable part in plain ASCII followed
  // by ten hex digits.
  expect(outputs[10]?.outputKey).toMatch(/^docs-re-sume-[0-9a-f]{10}$/)
  expect(JSON.stringify(outputs[10]?.basePolicyManifest)).toBe(
    '{"version":1,"profile":"rich-markdown","sourcePath":"docs/Résumé 一.md","requiredStages":["deterministic","render","visual"],"previewStages":["deterministic","render"],"rubric":"内容完整、可读，布局没有遮挡、截断或明显视觉缺陷。"}',
  )
  // When this changes, the worksets of users refuse their own outputs.
  expect(sha256(JSON.stringify(outputs))).toBe('07f5f90ee65d06f027c3443f930a32f4bebca2de3ad2899b266e1cc4341909ac')
})

// Findings must match in full and in order, and an empty list means that no defect is reported. In
// the PDF row 2048 spaces follow the end marker, so it is far from the end of the file. GIF88a is
// neither of the two GIF signatures, GIF87a and GIF89a.
it.each<[string, string, string[]]>([
  ['text/markdown', '', ['输出文件为空']],
  ['text/markdown', ' \n', ['文本输出没有有效内容']],
  ['application/json', '{', [expect.any(String)]],
  ['application/pdf', `%PDF-1.7 %%EOF${' '.repeat(2048)}`, ['PDF 文件尾不完整']],
  ['image/gif', 'GIF88a', ['图片格式与声明类型不一致']],
  ['text/html', '<SCRIPT></script><a onclick="x">', ['HTML 包含不允许执行的脚本', 'HTML 包含内联事件处理器']],
  [
    'text/html',
    '<meta http-equiv=refresh><img src="a.png">',
    ['HTML 包含不允许的自动跳转', 'HTML 包含未内嵌的外部资源'],
  ],
  ['text/html', '@import url("//a/b")', ['HTML 样式包含未内嵌的外部导入', 'HTML 样式包含未内嵌的外部资源']],
  ['text/html', '<video poster="http://a/b" src="data:,"><img src=a.png><meta>http-equiv=refresh', []],
  // Minutes for a pattern that starts over at each tag.
  ['text/html', `@import${' '.repeat(1e6)}${'<meta <img '.repeat(2e5)}`, []],
])('finds the defects of %s (%#)', (mediaType, text, findings) => {
  const candidate = { displayName: 'file', mediaType, bytes: Buffer.from(text) }
  expect(new DefaultDeterministicContentInspector().inspect(candidate).findings).toEqual(findings)
})

it('spends a budget whole or not at all, and once for each key', async () => {
  const { worksetId } = await content.upload('a.md')
  const terms = { payloadSha256: sha256(''), policyVersion: 1, policyFingerprint: 'policy' }
  const output = { context: agentTurn(), worksetId, outputKey: declaredOutputForPath('a.md').outputKey, ...terms }
  const spend = (idempotencyKey: string, tokens: number) =>
    reserveBudget(content.database, { ...output, idempotencyKey, createdAt: new Date().toISOString() }, [
      ['request', 'visual_requests', 1],
      ['input', 'visual_input_tokens', tokens],
    ]).ok
  // The repeat of 'a' succeeds without a second charge. Then 30,000 + 2,769 = 32,769 tokens is
  // refused while 30,000 + 2,768 = 32,768 fits, so the limit lies exactly there.
  expect([spend('a', 30_000), spend('a', 30_000), spend('b', 2_769), spend('c', 2_768)]).toEqual([
    true,
    true,
    false,
    true,
  ])
  // One request for 'a' and one for 'c'. The refusal of 'b' over its tokens took no request
  // either.
  expect(content.column('SELECT visual_requests_used FROM execution_run_output_budgets')).toEqual([2])
  // The same key with another amount is a conflict and throws, unlike a spent budget, which comes
  // back as a result that is not ok.
  expect(() => spend('a', 1)).toThrow('BUDGET_IDEMPOTENCY_CONFLICT')
})

it.each(['pending', 'failed'])('writes the copy for a preview again that was left %s', async status => {
  const turn = { ...content.actor, ...agentTurn().execution }
  const target = { kind: 'new', worksetKind: 'notes' } as const
  const change = { operationId: 'new', target, operations: [create('a.txt')], outputPaths: ['a.txt'] }
  await content.service.applyControlledChange({ ...turn, ...change, inspection: 'none' })
  // The instance is new, so the first row of each query is the one that the change above made.
  const [worksetId = '', revisionId = '', outputKey = ''] = [
    'SELECT id FROM workspace_worksets',
    'SELECT head_revision_id FROM workspace_worksets',
    'SELECT output_key FROM workset_outputs',
  ].map(query => String(content.column(query)[0]))
  const preview = async () =>
    (await content.service.requestInspection({ ...turn, worksetId, revisionId, outputKey })).result

  // Bound before the spy takes its place, so the mock can still carry out the real write.
  const write = content.files.write.bind(content.files)
  // Cuts off one write only: the file is stored, then deleted, its row gets the status under test
  // and the call throws. Later writes reach the real method again.
  vi.spyOn(content.files, 'write').mockImplementationOnce(asset => {
    const { id, absolutePath } = write(asset)
    rmSync(absolutePath)
    content.database.transaction(connection =>
      connection.prepare('UPDATE file_assets SET status = ? WHERE id = ?').run(status, id),
    )
    throw new Error('cut off')
  })
  await expect(preview()).rejects.toThrow('cut off')
  // The same request again must write a new copy, not hand back the row whose file is gone.
  // Reading the text shows that it did.
  const { derivedFile } = await preview()
  expect(String(content.files.read(derivedFile?.fileAssetId ?? ''))).toBe('text')
})

it('allows two automatic repairs of a failed output in one turn', async () => {
  const turn = { ...content.actor, ...agentTurn().execution }
  async function writeBrokenJson(operationId: string) {
    // An opening brace followed by a bare word is not JSON, so inspection asks for a revision. The
    // word is the operation id, which makes the content differ from call to call.
    content.write(`${operationId}/a.json`, `{${operationId}`)
    const stagingOutputsPath = content.at(operationId)
    const [output] = await content.service.applyExecutionOutputs({ ...turn, operationId, stagingOutputsPath })
    const { result } = await content.service.requestInspection({ ...turn, ...(output ?? expect.fail()) })
    expect(result.status).toBe('needs_revision')
  }
  // The first write and two repairs go through. The fourth write would be a third repair, and it
  // is rejected with an error.
  for (const name of ['first', 'second', 'third']) await writeBrokenJson(name)
  await expect(writeBrokenJson('fourth')).rejects.toThrow('Automatic repair budget is exhausted')
})
