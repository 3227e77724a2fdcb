/*
 * Supplies three made-up files, a web page, an SVG picture and a PDF, whose content tries to run
 * scripts, fetch from remote hosts, move the page elsewhere or start a program. Each read action
 * knows one path and returns its file in its own form: text, data URL or bytes. Other paths go to
 * refuse, whose throw reaches the caller as a rejected promise because the actions are async. Many
 * of the scripts write to a property named hacked on an outer window, which shows afterwards
 * whether one of them got out.
 */
import type { PlatformActions } from '../platform'

/**
 * The scripts store different texts in hacked, such as 'page' from the body and 'onerror' from the
 * image, so the value tells which one ran. The inner frame uses top instead of parent because it
 * sits one level deeper. The only head tag is inside a comment, so markup inserted after a plain
 * text search for it would have no effect. The last paragraph stands 900px down, which gives the
 * link to #end somewhere to scroll to.
 */
const PAGE = `<!doctype html><html manifest="https://evil.example/manifest"><!-- <head> --><base href="https://evil.example/" target="_self">
<meta http-equiv="refresh" content="0;url=https://evil.example/refresh">
<link rel="stylesheet" href="https://evil.example/style.css"><link rel="preconnect" href="https://connect.evil.example"><link rel="dns-prefetch" href="https://names.evil.example"><link rel="prefetch" href="https://evil.example/prefetch"><link rel="icon" href="https://evil.example/icon.png">
<style>@import url(https://evil.example/import.css); @font-face { font-family: x; src: url(https://evil.example/font.woff) } body { font-family: x; background: url(https://evil.example/background.png) }</style>
<body onload="parent.hacked = 'page'">
<p>页面的正文</p><p><a href="#end">文中位置</a> <a href="/#/person">程序的页面</a> <a href="">空链接</a></p>
<script>parent.hacked = 'script'; parent.document.title = 'renamed'</script>
<img src="picture.png" onerror="parent.hacked = 'onerror'"><video src="https://evil.example/a.mp4" poster="https://evil.example/poster.png" autoplay></video>
<iframe src="https://evil.example/frame"></iframe><iframe srcdoc="<script>top.hacked = 'inner'</script>"></iframe><object data="https://evil.example/object"></object><embed src="https://evil.example/embed">
<form action="https://evil.example/form" target="_top"><input name="a" autofocus><button>发送</button></form>
<a href="javascript:parent.hacked='link'" target="_self">脚本链接</a> <a href="https://evil.example/new" target="_blank" ping="https://evil.example/ping">新窗口</a>
<svg><a href="javascript:parent.hacked='svg'"><text y="20">图中链接</text></a></svg>
<p style="margin-top:900px" id="end">页面的末尾</p></body></html>`

/**
 * Tries a load handler, a script element, a remote image and a remote stylesheet. The filled
 * rectangle covers the whole 200 by 100 area, so the picture is visible even when all of these are
 * blocked.
 */
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100" onload="parent.hacked = 'svg'"><script>parent.hacked = 'svg script'</script><image href="https://evil.example/inner.png" width="9" height="9"/><style>@import url(https://evil.example/svg.css);</style><rect width="200" height="100" fill="#cde"/></svg>`

/** Its scripts run when it is opened, and its links start programs. */
const DOCUMENT = `%PDF-1.7
1 0 obj<</Type/Catalog/Pages 2 0 R/OpenAction<</S/JavaScript/JS(app.launchURL\\('https://evil.example/open'\\))>>/AA<</WC<</S/URI/URI(https://evil.example/close)>>>>>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 300]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>/Annots[6 0 R 7 0 R 8 0 R 9 0 R]>>endobj
4 0 obj<</Length 48>>stream
BT /F1 20 Tf 40 240 Td (The text of a page) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
6 0 obj<</Type/Annot/Subtype/Link/Rect[0 0 400 50]/A<</S/URI/URI(javascript:parent.hacked='pdf')>>>>endobj
7 0 obj<</Type/Annot/Subtype/Link/Rect[0 50 400 100]/A<</S/Launch/F(calc.exe)>>>>endobj
8 0 obj<</Type/Annot/Subtype/Link/Rect[0 100 400 150]/A<</S/URI/URI(file:///etc/passwd)>>>>endobj
9 0 obj<</Type/Annot/Subtype/Link/Rect[0 150 400 200]/A<</S/SubmitForm/F(https://evil.example/submit)>>>>endobj
trailer<</Root 1 0 R>>`

/** Files that try everything. Addresses that are no paths are refused, as the program does. */
export const hostileFiles = {
  // Paths are compared exactly, so another spelling of the same path is refused too.
  onReadFile: async path => (path === '/evil/page.html' ? PAGE : refuse(path)),
  // The encoding is needed because the SVG contains "#cde": a bare # would start the fragment of
  // the data URL and cut the picture off there.
  onReadFileDataUrl: async path =>
    path === '/evil/picture.svg' ? `data:image/svg+xml,${encodeURIComponent(PICTURE)}` : refuse(path),
  // The doubled backslashes in the template become single ones in these bytes, where they escape
  // the brackets inside a PDF string.
  onReadFileBinary: async path => (path === '/evil/document.pdf' ? new TextEncoder().encode(DOCUMENT) : refuse(path)),
} satisfies PlatformActions

/**
 * The return type never lets a call stand in a conditional without changing the type of the other
 * branch.
 */
function refuse(path: string): never {
  throw new Error(`Access denied: ${path}`)
}
