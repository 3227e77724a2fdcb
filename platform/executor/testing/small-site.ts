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
<input id="mask" onkeydown="setSelectionRange(0, 0)">
<select id="pick"><option value="a">甲<option value="b">乙<option value="c">丙</select>
<button id="ask" onclick="said.textContent = confirm('?')" ondblclick="said.textContent = '双击'">问</button>
<button id="hidden" hidden onclick="said.textContent = '隐藏'"></button>
<button style="position:fixed;right:auto;left:600px;top:0;width:50px;height:50px" onclick="said.textContent = '位置'"></button>
<b id="hover" onmouseover="said.textContent = '悬停'">上</b><a id="file" href="/file">文件</a>
<p id="said">无</p><iframe src="/frame"></iframe>`

const ENDLESS = `<ul></ul><script>
let count = 0
const more = () => {
  const item = '<li style="height:2000px"><a href="/detail?n=' + ++count + '">货</a>'
  document.querySelector('ul').insertAdjacentHTML('beforeend', item)
}
more()
onscroll = () => count < 3 && more()
</script>`

const TROUBLE = `<h1>麻烦</h1><input><button id="endless" onclick="for (;;);">忙</button>
<button id="print" onclick="print(); said.textContent = '印完'">打印</button>
<button id="late" onclick="setTimeout(() => alert('保存成功'), 1000)">保存</button><a href="/unhurried">慢</a><p id="said">无</p>`

/** Its clock never rests, and its control stays on the last page. */
const SLOW = `<p id="clock"></p><ul><li>页1</ul><button onclick="setTimeout(turn, 1500)">下一页</button>
<input onkeyup="said.textContent = '找' + this.value"><label>文件
<input type="file" hidden onchange="this.files[0].text().then(text => said.textContent = text)"></label><p id="said"></p><script>
setInterval(() => { clock.textContent = performance.now() }, 20)
let page = 1
const turn = () => { if (page < 3) document.querySelector('li').textContent = '页' + ++page }
</script>`

/** An event on its greyed control would still turn the page. */
const GREY = `<ul><li>页1<li>末1</ul><button onclick="turn(this)">下一页</button><script>
let page = 1
const turn = button => {
  page++
  for (const item of document.querySelectorAll('li')) item.textContent = item.textContent[0] + page
  button.disabled = page === 3
}
</script>`

const SEARCH = `<input onkeydown="if (event.key === 'Enter') search(this.value)"><p id="said"></p><script>
const search = async word => { said.textContent = await (await fetch('/found?' + word)).text() }
</script>`

const TO_DO = `<ul>${['一', '二', '三', '四'].map(word => `<li><button onclick="done(this)">${word}</button>`).join('')}</ul>
<p id="said"></p><script>const done = button => { said.append(button.innerText); button.parentNode.remove() }</script>`

/** Of its thirty rows, only those in view are there. */
const IN_VIEW = `<div id="box" style="height:200px;overflow:auto"><div style="height:1200px;position:relative"></div></div><script>
const draw = () => {
  const first = Math.floor(box.scrollTop / 40)
  const row = (_, at) => '<p style="position:absolute;margin:0;height:40px;top:' + (first + at) * 40 + 'px">' + (first + at)
  box.firstChild.innerHTML = Array.from({ length: Math.min(6, 30 - first) }, row).join('')
}
draw()
box.onscroll = draw
</script>`

const XHTML = '<html xmlns="http://www.w3.org/1999/xhtml"><body><h1>标题</h1><ul><li><a>一</a></li></ul></body></html>'

/** The last of the three pages has no way on, or with `dead` one that leads nowhere, or with `round` one to the first. */
function list(query: URLSearchParams): string {
  const page = Number(query.get('page') ?? 1)
  const rows = [2 * page - 1, 2 * page].map(
    number => `<li><a href="/detail?n=${number}">货${number}</a>${number % 2 ? '<i>新</i>' : ''}</li>`,
  )
  query.set('page', String(query.has('round') ? (page % 3) + 1 : page + 1))
  const next = page < 3 || query.has('round') ? `href="/list?${query}"` : query.has('dead') && 'href="javascript:"'
  return `<ul>${rows.join('')}</ul>${next ? `<a id="next" ${next}>下一页</a>` : ''}`
}

/** A list over three pages with detail pages, a frame, a drop-down and a login, for flows to work on. */
export async function startSmallSite(): Promise<{ url: string; close(): void }> {
  const server = createServer((request, response) => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://site')
    if (pathname === '/silent') return undefined
    if (pathname === '/unhurried') return setTimeout(() => response.writeHead(503).end('<h1>Busy</h1>'), 16_000)
    if (pathname === '/found') return setTimeout(() => response.end(`${[...query.keys()]}`), 700)
    if (pathname === '/dot.png') return response.writeHead(200, { 'content-type': 'image/png' }).end(DOT)
    if (pathname === '/file')
      return response.writeHead(200, { 'content-disposition': 'attachment; filename="report.txt"' }).end('内容')
    if (pathname === '/cut') {
      response.writeHead(200, { 'content-disposition': 'attachment; filename="a.txt"', 'content-length': 100 })
      return response.write('x', () => response.destroy())
    }
    if (pathname === '/xhtml') return response.writeHead(200, { 'content-type': 'application/xhtml+xml' }).end(XHTML)
    if (pathname === '/login') response.setHeader('set-cookie', 'user=xiaohe; Max-Age=3600')
    const cells = (number: number) => ['a', 'b', 'c', 'd'].map(cell => `<td>${cell}${number}</td>`).join('')
    const pages: Record<string, () => string> = {
      '/list': () => list(query),
      '/detail': () => `<h1>详情${query.get('n')}</h1>`,
      '/things': () => THINGS,
      '/frame': () => '<p id="inner">框内</p>',
      '/endless': () => ENDLESS,
      '/slow': () => SLOW,
      '/in-view': () => IN_VIEW,
      '/grey': () => GREY,
      '/search': () => SEARCH,
      '/to-do': () => TO_DO,
      '/trouble': () => TROUBLE,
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
