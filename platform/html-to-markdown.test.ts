import { expect, it } from 'vitest'
import { htmlToMarkdown } from './html-to-markdown'

it('keeps every cell below the names of its column, whatever its author has joined', async () => {
  const table = `<table><caption>五月</caption><tr><th rowspan=2>店<th colspan=2>价格<th rowspan=2>库存<tr><th>线上<th>门店
    <tr><td rowspan=2>东街<td>9<td>10<td>3<tr><td>8<td><td>2<tr><td colspan=3>合计<td>5</table>`
  expect((await htmlToMarkdown(table)).split('\n')).toEqual([
    '五月',
    '',
    '| 店 | 价格 线上 | 价格 门店 | 库存 |',
    '| --- | --- | --- | --- |',
    '| 东街 | 9 | 10 | 3 |',
    '| 东街 | 8 |  | 2 |',
    '| 合计 |  |  | 5 |',
  ])
})
