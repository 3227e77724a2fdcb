/*
 * Tests how tool calls are traced, how their failures are classified and how they are displayed.
 * The trace tests feed pure functions with small inputs, including malformed ones, and compare the
 * whole result, so an extra field fails them too. The display test needs surroundings: a temporary
 * folder that holds one skill, an environment variable that points to it, and a source port that
 * knows a single source.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import { BUILTIN_SKILLS_DIR_ENV } from '../../config/skills/builtin-skills-root'
import { configureSourceApplicationPort, type SourceApplicationPort } from '../../config/sources/source-port'
import { extractShellExecutionTraceDetails } from './shell-trace'
import { resolveToolDisplayMeta } from './tool-display'
import { classifyToolResultError } from './tool-failure'
import { classifyToolTraceKind, isShellExecutionToolName } from './tool-names'
import { pickToolInputTraceFields } from './tool-trace'

describe('the trace of a tool call', () => {
  // A shell tool is always a terminal here, but run_powershell_script shows that the reverse
  // doesn't hold. A tool of neither kind gives null.
  it.each([
    ['mcp__files__bash', 'terminal', true],
    ['run_powershell_script', 'terminal', false],
    ['NotebookEdit', 'file', false],
    ['WebFetch', null, false],
  ])('of %s is one of kind %s', (toolName, kind, isShell) => {
    expect([classifyToolTraceKind(toolName), isShellExecutionToolName(toolName)]).toEqual([kind, isShell])
  })

  it('measures commands, contents and scripts in place of repeating them', () => {
    // The hashes are checked by form alone: 16 lowercase hex digits.
    const hash = expect.stringMatching(/^[0-9a-f]{16}$/)
    // The command "secret" shows up only as its length 6 and a hash, the content as 3 characters
    // and the edits as a count of 2, while the path stays readable.
    expect(pickToolInputTraceFields({ command: 'secret', content: 'abc', path: 'a.txt', edits: [1, 2] })).toEqual({
      path: 'a.txt',
      commandChars: 6,
      commandHash: hash,
      contentChars: 3,
      editCount: 2,
    })
    const script = { language: 'python', script: 'print(1)' }
    const measured = { executorLanguage: 'python', executorScriptChars: 8, executorScriptHash: hash }
    expect(pickToolInputTraceFields({ executor: { kind: 'inline', ...script } })).toEqual({
      executorKind: 'inline',
      ...measured,
    })
    // The executor may also be a plain string, with language and script beside it. Both shapes
    // must give the same measures.
    expect(pickToolInputTraceFields({ executor: 'inline', nativeQuery: 'text_head', ...script })).toEqual({
      executorKind: 'inline',
      executorQuery: 'text_head',
      ...measured,
    })
  })

  it('keeps of a shell report only what has the known form', () => {
    const result = { kind: 'resource', resource: { id: 'file-2' } }
    // The script hash has a valid form, yet it is expected to vanish because the executor is a
    // skill.
    const diagnostics = { executor: 'skill', skillSlug: 'pdf', inlineScriptHash: 'a'.repeat(16), exitCode: null }
    // The space in the operation id, the zero attempts, the negative duration and the unknown
    // stage each cost their own field, and the rest stays.
    expect(
      extractShellExecutionTraceDetails({
        operationId: 'two words',
        diagnostics: { ...diagnostics, attempts: 0, durationMs: -1 },
        error: { code: 'FILE_NOT_FOUND', stage: 'elsewhere' },
        result,
      }),
    ).toEqual({
      executor: 'skill',
      skillSlug: 'pdf',
      exitCode: null,
      derivedResourceId: 'file-2',
      errorCode: 'FILE_NOT_FOUND',
    })
    // Every value here fails its check: a negative exit code, a resource other than the file-2 of
    // the result, and a code in lower case.
    const foreign = { diagnostics: { exitCode: -1, derivedResourceId: 'file-3' }, error: { code: 'file_x' }, result }
    expect(extractShellExecutionTraceDetails(foreign)).toEqual({})
  })

  // The issue's code and path are read out of the message text, with the path joined to a.b.
  const invalid = `Input validation error: Invalid arguments for tool x: [{ "code": "invalid_type", "path": ["a", "b"] }]`
  const failure = { code: 'FILE_TOO_LARGE', stage: 'validate', message: '', nextAction: 'stop', executionState: 'none' }
  // Paired with the text FILE_GONE below, this shows that the structured error wins over a code in
  // the text. The module name with a space is dropped.
  const structured = { error: { ...failure, retryable: false, timedOut: true, missingModules: ['numpy', 'a b'] } }
  it.each([
    ['The script timed out', undefined, { errorCode: 'SCRIPT_TIMEOUT', errorStage: 'execution' }],
    ['Something else', undefined, { errorCode: 'TOOL_EXECUTION_FAILED', errorStage: 'runtime' }],
    ['It says FILE_GONE here', undefined, { errorCode: 'FILE_GONE', errorStage: 'file-resource' }],
    [
      'FILE_GONE',
      structured,
      { errorCode: 'FILE_TOO_LARGE', errorStage: 'validate', timedOut: true, missingModules: ['numpy'] },
    ],
    [
      invalid,
      undefined,
      {
        errorCode: 'TOOL_INPUT_VALIDATION_FAILED',
        errorStage: 'validate',
        validationIssueCode: 'invalid_type',
        validationField: 'a.b',
      },
    ],
  ])('says why it failed: %s', (result, content, expected) => {
    expect(classifyToolResultError(result, true, content)).toEqual(expected)
  })
})

describe('how a tool call is shown', () => {
  // The folder is made once for the whole block but removed after each test, so a second test here
  // would need a folder of its own.
  const folder = mkdtempSync(join(tmpdir(), 'korvane-tools-'))
  afterEach(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true })
  })

  it('follows from whose tool it is', async () => {
    const source = { slug: 'crm', name: 'Customers', tagline: 'Who buys', icon: '🗂️', type: 'api' }
    // Every slug but crm gives null, which is why the tool of the source "gone" has no display
    // data.
    const loadConfig = (_workspace: string, slug: string) => (slug === 'crm' ? (source as FolderSourceConfig) : null)
    const port: Partial<SourceApplicationPort> = {
      loadConfig,
      loadGuide: () => null,
      getSourcePath: () => folder,
      getWorkspaceId: () => 'workspace',
    }
    // The cast hides that only four methods exist; resolving a name through any other would throw.
    configureSourceApplicationPort(port as SourceApplicationPort)
    vi.stubEnv(BUILTIN_SKILLS_DIR_ENV, folder)
    // The Skill case below names this folder after its prefix, and its display name comes from the
    // front matter.
    mkdirSync(join(folder, 'pdf'))
    writeFileSync(join(folder, 'pdf', 'SKILL.md'), '---\nname: PDF files\ndescription: Reads them\n---\nRead.')

    const crm = { displayName: 'Customers', description: 'Who buys', iconDataUrl: '🗂️', category: 'source' }
    const native = (displayName: string) => ({ displayName, category: 'native' })
    // A source's tool looks the same whether it is called directly or through the API bridge. An
    // unknown tool, or Skill without input, gives undefined.
    const cases: [toolName: string, input: Record<string, unknown> | undefined, expected: unknown][] = [
      ['mcp__session__call_llm', {}, native('LLM Query')],
      ['mcp__official-web-search__search', {}, native('web_search')],
      ['mcp__crm__find', {}, crm],
      ['mcp__api-bridge__api_crm', {}, crm],
      ['mcp__gone__find', {}, undefined],
      [
        'Skill',
        { skill: 'korvane-runtime:pdf' },
        expect.objectContaining({ displayName: 'PDF files', category: 'skill' }),
      ],
      ['Skill', undefined, undefined],
      ['browser_tool', {}, native('Browser Tool')],
      ['Bash', { command: 'ls' }, native('Terminal')],
      ['Unknown', {}, undefined],
    ]
    for (const [toolName, input, expected] of cases) {
      // The tool name is passed as the message, so a failure tells which case it was.
      expect(await resolveToolDisplayMeta(toolName, input, '/workspace'), toolName).toEqual(expected)
    }
  })
})
