/*
 * Checks the labels made from keys, titles and descriptions, and then the way of a form from
 * schema to agent input.
 */
import { expect, it } from 'vitest'
import { getFieldLabel } from './field-labels'
import { buildFormSchema, getSchemaFields, toAgentInput, toFormValues } from './schema-fields'

// Each row holds key, title, description and expected label. In the "kw" row, "用于" and "搜索的" are
// stripped, and the 13 characters left are cut to 12 plus dots.
it.each([
  ['targetAudience', '', '', '目标受众'],
  ['outputFormat', '', '', '输出格式'],
  ['user-id', '', '', '用户id'],
  ['maxItems', '', '', '最大Items'],
  ['foo_bar', '', '', 'Foo Bar'],
  ['HTMLParser', '', '', 'Html Parser'],
  ['constructor', '', '', 'Constructor'],
  ['article', '请输入要分析的文章内容。', '', '文章内容'],
  ['x', '生成的标题', '', '标题'],
  ['x', '用户的目标的名称', '', '目标的名称'],
  ['x', '请提供一个非常非常长的中文说明文字超过十二个字', '', '中文说明文字超过十二个字'],
  ['kw', '', '用于搜索的关键词列表，多个用逗号分隔', '关键词列表，多个用逗号分...'],
  ['topic', '', '文章的主题', '主题'],
  ['q', 'Search Query', '', 'Search查询内容'],
  ['d', 'Start Date', '', '开始日期'],
  ['cfg', 'Config', '配置项', '配置项'],
])('labels %s (%s, %s) as %s', (key, title, description, label) => {
  expect(getFieldLabel(key, { title, description })).toBe(label)
})

it('hands on parameters of any name with their types, and asks only for what is missing', () => {
  const fields = getSchemaFields({
    type: 'object',
    required: ['a.b', 'count', 'sure', 'topic'],
    properties: {
      'a.b': { type: 'string', default: '甲' },
      count: { type: 'integer', default: 5 },
      sure: { type: 'boolean' },
      topic: { type: 'string' },
      constructor: { type: 'string' as const },
    },
  })
  // The 0 has to win over the default 5, which a test for truthiness would get wrong.
  const values = toFormValues(fields, { count: 0 })
  // `topic` and `constructor` have no value and are left out; `sure` is a required switch and
  // becomes false.
  expect(toAgentInput(fields, values)).toEqual({ 'a.b': '甲', count: 0, sure: false })
  expect(buildFormSchema(fields).safeParse(values).error?.issues).toMatchObject([{ message: '请填写主题' }])
})
