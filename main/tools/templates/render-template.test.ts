/*
 * Tests the template language on its own, then the render_template tool on a temporary workspace.
 * The tool's tests share one folder, which starts with two templates for the source "linear" and
 * is removed at the end. Their order matters: the test that expects nothing to be written has to
 * run before the ones that add files or render successfully.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { textOf, toolContextOfTest } from '../testing'
import { handleRenderTemplate } from './render-template'
import { renderMustache } from './template-language'

describe('the template language', () => {
  const items = [{ name: 'a' }, { name: 'b' }]

  // Some rows fix rules that are easy to break. A name that is found with the value null ends the
  // search, so the outer "N" isn't used. "{{/ a}}" doesn't close a section, so its content appears
  // as ordinary text although the value is false. Lookups see only own properties of objects,
  // which leaves "toString" and the length of a string empty, while the length of an array works.
  it.each<[string, Record<string, unknown>, string]>([
    ['{{#items}}{{name}}{{/items}}', { items }, 'ab'],
    ['{{#items}}{{name}}{{/items}}', { items: [] }, ''],
    ['{{^items}}none{{/items}}', { items: [] }, 'none'],
    ['{{#user}}{{title}}{{/user}}', { user: { id: 1 }, title: 'T' }, 'T'],
    ['{{#items}}{{.}},{{/items}}', { items: ['x', 'y'] }, 'x,y,'],
    ['{{#items}}{{name}}{{/items}}', { items: ['x', 'y'], name: 'N' }, 'NN'],
    ['{{#user}}{{name}}{{/user}}', { user: { name: null }, name: 'N' }, ''],
    ['{{#flag}}yes{{/flag}}', { flag: 'no' }, 'yes'],
    ['{{ name }}', { name: 'Ann' }, 'Ann'],
    ['{{#a}}x{{/ a}}', { a: false }, 'x'],
    ['{{{html}}} and {{html}}', { html: '<b>' }, '<b> and &lt;b&gt;'],
    ['{{name', {}, '{{name'],
    ['{{!note}}ok', {}, 'ok'],
    ['{{/stray}}ok', {}, 'ok'],
    ['{{#a}}1{{#a}}2{{/a}}3{{/a}}', { a: true }, '123'],
    ['{{items.1.name}} of {{items.length}}, {{items}}', { items }, 'b of 2, [object Object],[object Object]'],
    ['{{toString}}{{a.length}}{{#zero}}x{{/zero}}', { a: 'text', zero: 0 }, ''],
  ])('renders %s with %j', (template, data, output) => {
    expect(renderMustache(template, data)).toBe(output)
  })

  it('ends at sections that are nested too deeply', () => {
    // 200 sections inside each other pass the limit of 100, so an error must come instead of ever
    // deeper recursion.
    expect(() => renderMustache('{{#a}}'.repeat(200) + '{{/a}}'.repeat(200), { a: 1 })).toThrow('100 levels')
  })
})

describe('render_template', () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-templates-'))
  // The data folder isn't created here, so a test can tell whether the tool has made it.
  const context = toolContextOfTest({ workspacePath: folder, workspaceDataPath: join(folder, 'data') })
  const render = (source: string, template: string, data = {}) =>
    handleRenderTemplate(context, { source, template, data })

  beforeAll(() => {
    const templates = join(folder, '.ai/sources/linear/templates')
    mkdirSync(templates, { recursive: true })
    const header = '<!--\n  @template issue\n  @name Issue detail\n  @required id, title\n-->\n'
    writeFileSync(join(templates, 'issue.html'), `${header}<h1>{{title}}</h1>`)
    // Without a header the id serves as the template's name, and no field is required.
    writeFileSync(join(templates, 'plain.html'), '{{id}}')
  })
  afterAll(() => rmSync(folder, { recursive: true }))

  it('refuses names that are no source or no template, and writes nothing', async () => {
    // The name "../templates/issue" leads to a file that does exist, so it must be refused for its
    // form and not because nothing is found.
    for (const [source, template, text] of [
      ['..', 'issue', 'Source ".." not found at '],
      ['github', 'issue', 'Source "github" not found at '],
      ['linear', '../templates/issue', 'Template "../templates/issue" not found for source "linear".'],
      ['linear', 'none', 'Template "none" not found for source "linear".'],
    ] as const) {
      const result = await render(source, template)
      expect(result.isError).toBe(true)
      expect(textOf(result)).toContain(`[ERROR] ${text}`)
    }
    // The data folder is missing too, since a refused call must end before it is created.
    expect(readdirSync(folder)).toEqual(['.ai'])
  })

  it('copies no file that a link leads to', async () => {
    writeFileSync(join(folder, '.env'), 'secret')
    mkdirSync(join(folder, '.ai/sources/planted'))
    symlinkSync(join(folder, '.env'), join(folder, '.ai/sources/linear/templates/env.html'))
    // Here the folder is the link and page.html a regular file. It even lies in the workspace, so
    // being inside that isn't enough.
    symlinkSync(folder, join(folder, '.ai/sources/planted/templates'))
    writeFileSync(join(folder, 'page.html'), 'secret')
    expect(textOf(await render('linear', 'env'))).toContain('not found')
    expect(textOf(await render('planted', 'page'))).toContain('not found')
  })

  it('writes a file for each call, also for calls of the same moment', async () => {
    // Calls started together can get the same millisecond in their file names, and still none may
    // overwrite another's output.
    const results = await Promise.all(['1', '2', '3'].map(id => render('linear', 'plain', { id })))
    const files = results.map(result => /^Rendered template: plain\nOutput: (.*)/.exec(textOf(result))?.[1] ?? '')
    expect(files.map(file => readFileSync(file, 'utf8')).sort()).toEqual(['1', '2', '3'])
  })

  it('names the required fields that are missing', async () => {
    // The id 0 is a value and counts as present, while a title of null counts as missing.
    const result = await render('linear', 'issue', { id: 0, title: null })
    expect(result.isError).toBe(false)
    expect(textOf(result)).toMatch(/^Rendered template: Issue detail\n/)
    expect(textOf(result)).toContain('\n\nWarnings:\n  - Missing required field: "title"\nThe template was rendered')
    expect(textOf(result)).not.toContain('"id"')
  })
})
