/*
 * Covers the renderer from its text helpers up to finished pictures. The first tests call the
 * Markdown splitter and the HTML trimmer directly. The later ones go through the renderer with
 * nothing mocked, and judge it by its part keys, pixels, hashes and the connections that a local
 * server counts.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { RunningWork } from '../running-work'
import { OffscreenWorkspaceContentRenderer } from './content-renderer'
import { splitMarkdown } from './markdown-sections'
import { stylesAndBody } from './page-template'

const render = (mediaType: string, text: string, work = new RunningWork()) =>
  new OffscreenWorkspaceContentRenderer(work).render({ displayName: '', mediaType, bytes: Buffer.from(text) })

// In the last row "# Intro" finds `intro` taken by the text before it and becomes `intro-2`. "# A
// 2" has the base `a-2`, which the second "a" already took, so it becomes `a-2-2`, and the final
// "# A" goes on to `a-3`. In the first row "#word" has no space after the sign and so is no
// heading.
it.each([
  ['no heading\n#word', ['document']],
  ['\n# 报告 概要\r\n## ?!', ['报告-概要', 'section']],
  ['first\n# Intro\n# A\n# a\n# A 2\n# A', ['intro', 'intro-2', 'a', 'a-2', 'a-2-2', 'a-3']],
])('names the sections of %j', (source, keys) => {
  expect(splitMarkdown(source).map(({ key }) => key)).toEqual(keys)
})

it('takes the styles and the body of a document, and gets through one without end tags', () => {
  expect(stylesAndBody('<head><STYLE a>x</Style></head><body b>y</body>z')).toBe('<STYLE a>x</Style>y')
  // `<header>` must not be taken for `<head>`: the word boundary after the tag name keeps it.
  expect(stylesAndBody('<!DOCTYPE html><html><head>x</head><header>y</header></html>')).toBe('<header>y</header>')
  // The `<` in "1 < 2" stays because no letter follows it, while the text is cut at the first of
  // the two unfinished tags.
  expect(stylesAndBody('<p>1 < 2</p>x <meta <meta ')).toBe('<p>1 < 2</p>x ')
  // No result is compared here. The calls only have to return soon, which a search that starts
  // over at each of the million tags would not.
  for (const tag of ['<style ', '<style>', '<body>', '<head>', '<html ']) stylesAndBody(tag.repeat(1_000_000))
})

it('cuts a tall document into parts, and finds what is too wide or too tall', async () => {
  // The width is one pixel over the viewport, and 1600 + 1 rows need a second part. The padding of
  // 0 overrides the 48px of the page template, and the script would empty the page if it ran.
  const style = '<style>body { padding: 0 } div { width: 1281px; height: 1600px; background: #f00 }</style>'
  const body = '<div></div><div style="height: 1px; background: #00f"></div><script>document.body.remove()</script>'
  const parts = await render('text/html', `<head>${style}</head><body>${body}</body>`)
  const findings = ['渲染内容出现水平溢出']
  expect(parts).toMatchObject([
    { scopeKey: 'document:part-1', pixelHeight: 1600, findings },
    { scopeKey: 'document:part-2', pixelHeight: 1, findings },
  ])
  // The second part is a single row. Blue in all of its 1280 pixels shows that it was captured at
  // the right offset.
  const lastRow = await sharp(parts[1]?.payload).removeAlpha().raw().toBuffer()
  expect(lastRow).toEqual(Buffer.alloc(1280 * 3, Buffer.from([0, 0, 255])))
  // The template's padding adds 2 × 48px, so the page measures 48,096px against a limit of 48,000.
  await expect(render('text/html', '<div style="height: 48000px"></div>')).rejects.toThrow('高度上限：document')
})

it('lets no document reach outside', async () => {
  let connections = 0
  const server = createServer(socket => {
    connections++
    socket.destroy()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/secret`
  const refresh = `<meta http-equiv="refresh" content="0;url=${url}">`
  const loaders = `<img src=${url}><link rel=preconnect href=${url}><iframe src=${url}></iframe>`
  // The two "# A" sections differ only in the refresh tag, so equal hashes below mean that it left
  // no trace in the picture.
  const sections = await render('text/markdown', `# A\n\n${refresh}\n\n# B\n\n${loaders}\n\n# A\n`)
  expect(sections.map(({ scopeKey }) => scopeKey)).toEqual(['a', 'b', 'a-2'])
  expect(sections[0]?.renderSha256).toBe(sections[2]?.renderSha256)
  await render('text/html', loaders)
  expect(connections).toBe(0)
})

it('gives up its page at the quit', async () => {
  const work = new RunningWork()
  // The expectation is attached before the work is ended, so the rejection has a handler when it
  // comes. Ten thousand sections keep the renderer busy until then.
  const stopped = expect(render('text/markdown', '# A\n'.repeat(10_000), work)).rejects.toThrow()
  await work.endAll()
  await stopped
})
