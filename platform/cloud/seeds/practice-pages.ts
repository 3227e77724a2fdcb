/*
 * Builds the shop, news and form practice pages as complete HTML strings and stores them as assets
 * under /practice/. The two constant tables feed the shop and news builders, and each builder
 * passes a title and a body fragment to the shared page frame. The texts are made when
 * addPracticePages runs, so a request later gets stored text and nothing is rendered for it.
 */
import type { Assets } from './assets'

/**
 * Columns are name, price, stock and picture colour. The position decides the anchor: the third
 * row gets id 3 and the link #3, so a new row in the middle shifts the anchors after it.
 */
const PRODUCTS = [
  ['青禾茉莉花茶', '¥38.00', '有货', '#dcefe0'],
  ['远帆轻便背包', '¥268.00', '有货', '#dde8f8'],
  ['木石床头台灯', '¥159.00', '仅剩 3 件', '#f6ead4'],
  ['半山手冲咖啡壶', '¥129.00', '有货', '#f1dfd6'],
  ['小满亚麻围裙', '¥76.00', '缺货', '#ece6f5'],
  ['晴川折叠雨伞', '¥59.00', '有货', '#d9eef2'],
]

/**
 * Columns are id, title and text. The id serves both as element id and as link target, so it must
 * stay unique within the page.
 */
const NEWS = [
  ['tea', '春茶开始采摘', '今年的第一批春茶比去年早了五天。'],
  ['bag', '周末徒步路线', '三条适合新手的路线，都可以坐公交车到达。'],
  ['lamp', '怎样选一盏台灯', '先看光，再看样子：亮度、色温和防眩光。'],
  ['rain', '下周有雨', '周二到周四多雨，出门请带伞。'],
]

/**
 * Title and content go in unescaped, so both must already be valid HTML. The [hidden] rule needs
 * its !important: form and output set a display of their own, which would otherwise keep them
 * visible when hidden. The empty data: icon saves the browser a request for /favicon.ico.
 */
const page = (title: string, content: string): string => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<link rel="icon" href="data:,">
<title>${title}</title>
<style>
* { box-sizing: border-box }
[hidden] { display: none !important }
body { max-width: 880px; margin: 0 auto; padding: 48px 24px; background: #fbfaf8; color: #26231f;
  font: 15px/1.7 "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", system-ui, sans-serif }
h1 { margin: 0; font-size: 28px } h2 { margin: 0; font-size: 16px }
.about { margin: 4px 0 32px; color: #7a736a }
.products { display: grid; grid-template-columns: repeat(auto-fill, minmax(240px, 1fr)); gap: 20px }
article { padding: 16px; border: 1px solid #ebe7e0; border-radius: 14px; background: #fff }
.picture { height: 120px; margin-bottom: 14px; border-radius: 8px }
.price { color: #c2410c; font-weight: 600 } .stock { float: right; color: #7a736a }
a { color: inherit; text-underline-offset: 3px }
form { display: grid; gap: 16px; max-width: 440px }
label { display: grid; gap: 6px; font-weight: 500 }
input, textarea, button { padding: 10px 12px; border: 1px solid #d6d0c6; border-radius: 10px; font: inherit }
button { border: 0; background: #26231f; color: #fff; cursor: pointer }
output { display: block; max-width: 440px; padding: 16px; border-radius: 12px; background: #e4f2e7 }
</style>
<h1>${title}</h1>
${content}
</html>`

const shop = (): string =>
  page(
    '练习商店',
    `<p class="about">这里的商品都是虚构的，供练习采集使用。</p><div class="products">${PRODUCTS.map(
      ([name, price, stock, colour], index) =>
        `<article class="product" id="${index + 1}"><div class="picture" style="background:${colour}"></div>` +
        `<h2><a href="#${index + 1}">${name}</a></h2><span class="stock">${stock}</span><span class="price">${price}</span></article>`,
    ).join('\n')}</div>`,
  )

const news = (): string =>
  page(
    '练习新闻',
    `<p class="about">几条虚构的短消息，供练习使用。</p>${NEWS.map(
      ([id, title, text]) => `<article id="${id}"><h2><a href="#${id}">${title}</a></h2><p>${text}</p></article><br>`,
    ).join('\n')}`,
  )

/**
 * Submitting swaps the form for the receipt without leaving the page, as preventDefault stops the
 * browser's own submission. The number comes from the length of the name: three characters give
 * LX-0003. The name enters through textContent, so markup typed into it shows as plain text.
 */
const form = (): string =>
  page(
    '练习表单',
    `<p class="about">填写的内容只留在这个网页里。</p>
<form id="form">
  <label>姓名<input id="name" required></label>
  <label>留言<textarea id="note" rows="3"></textarea></label>
  <button id="send">提交</button>
</form>
<output hidden><strong id="receipt"></strong><br>受理编号：<span id="number"></span></output>
<script>
document.getElementById('form').onsubmit = event => {
  event.preventDefault()
  const name = document.getElementById('name').value
  document.getElementById('receipt').textContent = '谢谢您，' + name + '！'
  document.getElementById('number').textContent = 'LX-' + String(name.length).padStart(4, '0')
  document.getElementById('form').hidden = true
  document.querySelector('output').hidden = false
}
</script>`,
  )

/** Small pages on this machine, on which the store's apps run without any other site. Answers their addresses. */
export function addPracticePages(assets: Assets): { shop: string; news: string; form: string } {
  // The path is relative: shop becomes /practice/shop. The charset matters because the pages hold
  // Chinese text.
  const add = (path: string, text: string) => assets.add(`/practice/${path}`, 'text/html; charset=utf-8', text, {})
  return { shop: add('shop', shop()), news: add('news', news()), form: add('form', form()) }
}
