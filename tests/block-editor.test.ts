/*
 * Types blocks into the editor through the slash menu and compares the Markdown source that the
 * page shows after each stage. The document only grows once the first text is deleted, so the
 * later expectations begin with `text`. Blocks with a source of their own go through `saveSource`,
 * which returns only when the editor has the focus again, because the next keys go to whatever is
 * focused.
 */
import { expect } from 'vitest'
import { workbenchJourney } from './workbench-journey'

workbenchJourney('writes every kind of block through the slash menu', 'block-editor', async page => {
  const { keyboard } = page
  const editor = page.getByRole('textbox', { name: '块编辑器正文' })
  const menu = page.getByRole('listbox', { name: 'Commands' })
  const stored = async () => (await page.getByRole('region', { name: 'Markdown 源码' }).textContent())?.trim()
  // Each line at once, then Enter: far quicker than key by key.
  const enter = async (...lines: string[]) => {
    for (const line of lines) {
      if (line) await keyboard.insertText(line)
      await keyboard.press('Enter')
    }
  }
  const saveSource = async (was: string, code: string) => {
    const source = page.getByRole('dialog').getByRole('textbox').and(page.locator(':focus'))
    // Waits for the expected old source before filling, which also proves what the dialog opened
    // with.
    await expect.poll(() => source.inputValue()).toBe(was)
    await source.fill(code)
    await page.getByRole('button', { name: '保存' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await editor.and(page.locator(':focus')).waitFor()
  }

  await editor.getByText('def', { exact: true }).and(page.locator('[style^="color"]')).waitFor()
  await editor.press('Control+a')
  // Backspace must come after both blocks are selected, or part of the first text would stay.
  await expect.poll(() => editor.locator('.is-selected').count()).toBe(2)
  await keyboard.press('Backspace')

  // An empty string presses Enter alone, which below is how a list or quote is left. In
  // `文/paragraph` the command follows text in a heading: the heading becomes a paragraph and keeps
  // 文.
  await enter('/h1', '一', '/heading 2', '二', '/h3', '三', '/h1', '文/paragraph', '')
  await enter('/bullets', '点', '', '/numbers', '数', '', '/todo', '办', '', '/quote', '引', '', '/divider')
  const text = '# 一\n\n## 二\n\n### 三\n\n文\n\n- 点\n\n1. 数\n\n- [ ] 办\n\n> 引\n\n---'
  await expect.poll(stored).toBe(text)

  // Without a command Enter does nothing, and Escape leaves what was typed.
  await enter('/zzz')
  await page.getByText('No commands found').waitFor()
  await keyboard.press('Escape')
  await page.getByText('No commands found').waitFor({ state: 'detached' })
  await keyboard.type('!')
  await expect.poll(stored).toBe(`${text}\n\n/zzz!`)

  // Up from the first command is the last.
  await keyboard.type('\n前/')
  await keyboard.press('ArrowUp')
  await keyboard.press('Enter')
  await saveSource('E = mc^2', 'a^2')
  await editor.locator('[data-rich-block="latex"]').hover()
  // The second edit must start from `a^2`, the source just saved, and not from the template.
  await page.getByRole('button', { name: 'Edit LaTeX block' }).click()
  await saveSource('a^2', 'b^2')

  await keyboard.press('ArrowRight')
  await keyboard.type('/')
  await menu.getByRole('option', { name: 'Mermaid Diagram' }).click()
  await saveSource('graph TD\n  A[Start] --> B[End]', 'graph LR\n  X --> Y')

  await keyboard.press('ArrowRight')
  // Within code a slash is plain text, so `/h1` has to stay as typed.
  await enter('/snippet', 'path: /h1')
  await keyboard.insertText('```')
  // What is drawn late above the code would move it from under the pointer, and its buttons would go.
  for (const late of ['.katex', 'svg .node']) await editor.locator(late).first().waitFor()
  // Reading the height forces a layout, so that fonts needed by the new content are requested
  // before `ready` is awaited. The empty `then` keeps the font set from being returned, as it
  // can't be serialized.
  await page.evaluate('document.body.offsetHeight, document.fonts.ready.then(() => {})')
  await editor.locator('pre').last().hover()
  await page.getByRole('button', { name: 'Select code language' }).click()
  // The alias `yml` has to end up as `yaml` in the source.
  await page.getByRole('combobox').fill('yml')
  await page.getByRole('combobox').press('Enter')
  // The code contains three backticks, so its own fence needs four to stay closed around them.
  await expect
    .poll(stored)
    .toBe(
      `${text}\n\n/zzz!\n\n前\n\n\`\`\`latex\nb^2\n\`\`\`\n\n\`\`\`mermaid\ngraph LR\n  X --> Y\n\`\`\`\n\n\`\`\`\`yaml\npath: /h1\n\`\`\` \n\`\`\`\``,
    )
  await editor.getByText('path', { exact: true }).and(page.locator('[style^="color"]')).waitFor()
})
