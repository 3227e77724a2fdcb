import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

const DOT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)

const THINGS = `<title>杂物</title><h1 data-kind="big">标题<small>小字</small></h1>
<p id="lines">一<br>二</p><div id="back" style="background-image:url(/dot.png)">底</div><img src="/dot.png">
<p id="sign" style="font-size:40px;width:400px">Order 2048</p>
<input id="box" value="旧" onkeydown="if (event.key === 'Enter') said.textContent = '回车' + this.value">
<select id="pick"><option value="a">甲<option value="b">乙<option value="c">丙</select>
<button id="ask" onclick="said.textContent = confirm('?')" ondblclick="said.textContent = '双击'">问</button>
<button id="hidden" hidden onclick="said.textContent = '隐藏'"></button>
<button style="position:fixed;right:auto;left:600px;top:0;width:50px;height:50px" onclick="said.textContent = '位置'"></button>
<b id="hover" onmouseover="said.textContent = '悬停'">上</b><a id="file" href="/file">文件</a>
<p id="said">无</p><iframe src="/frame"></iframe>`

const ENDLESS = `<ul></ul><script>
const more = () => document.querySelector('ul').insertAdjacentHTML('beforeend', '<li style="height:2000px">')
more()
onscroll = () => document.querySelectorAll('li').length < 3 && more()
</script>`

/** The last of the three pages has no way on, or with `dead` one that leads nowhere. */
function list(query: URLSearchParams): string {
  const page = Number(query.get('page') ?? 1)
  const rows = [2 * page - 1, 2 * page].map(
    number => `<li><a href="/detail?n=${number}">货${number}</a>${number % 2 ? '<i>新</i>' : ''}</li>`,
  )
  query.set('page', String(page + 1))
  const next = page < 3 ? `href="/list?${query}"` : query.has('dead') && 'href="javascript:"'
  return `<ul>${rows.join('')}</ul>${next ? `<a id="next" ${next}>下一页</a>` : ''}`
}

/** A list over three pages with detail pages, a frame, a drop-down and a login, for flows to work on. */
export async function startSmallSite(): Promise<{ url: string; close(): void }> {
  const server = createServer((request, response) => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://site')
    if (pathname === '/silent') return undefined
    if (pathname === '/dot.png') return response.writeHead(200, { 'content-type': 'image/png' }).end(DOT)
    if (pathname === '/file')
      return response.writeHead(200, { 'content-disposition': 'attachment; filename="report.txt"' }).end('内容')
    if (pathname === '/login') response.setHeader('set-cookie', 'user=xiaohe; Max-Age=3600')
    const cells = (number: number) => ['a', 'b', 'c', 'd'].map(cell => `<td>${cell}${number}</td>`).join('')
    const pages: Record<string, () => string> = {
      '/list': () => list(query),
      '/detail': () => `<h1>详情${query.get('n')}</h1>`,
      '/things': () => THINGS,
      '/frame': () => '<p id="inner">框内</p>',
      '/endless': () => ENDLESS,
      '/login': () => '<h1>已登录</h1>',
      '/account': () => `<h1>${request.headers.cookie ?? '未登录'}</h1>`,
      '/table': () => `<table>${Array.from({ length: 1000 }, (_, number) => `<tr>${cells(number)}`).join('')}</table>`,
    }
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' })
    return response.end(`<!doctype html>${pages[pathname]?.() ?? ''}`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () => server.close().closeAllConnections(),
  }
}
