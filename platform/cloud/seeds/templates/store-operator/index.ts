/*
 * Holds the seed of the shop template as plain data, together with the app it depends on, an agent
 * and a pricing document. The template builder packs the texts and lists the app as required.
 */
import type { TemplateSeed } from '../template-seed'
import priceReport from './price-report.md'
import pricingRules from './pricing-rules.md'
import rolePrompt from './role.md'
import systemPrompt from './system.md'

/**
 * The agent needs only current; previous may stay empty when there is no earlier collection. The
 * cron entry means 9:00 each day and starts out disabled. Its prompt covers the case without data
 * by pointing to the app, whose name there must match the one under apps.
 */
export const storeOperator: TemplateSeed = {
  id: 'store-operator',
  name: '电商运营助理',
  description: '盯价格、看库存、写商品文案。自带商品采集应用、比价智能体和每日提醒。',
  category: '电商零售',
  tags: ['电商', '比价', '文案'],
  icon: 'partner/partner_ecommerce',
  role: {
    positioning: '帮小店主看住价格和库存，把变化说清楚，并给出可以马上做的建议。',
    duties: ['采集商品的价格和库存', '说明和上次相比的变化', '写商品标题和卖点'],
    goals: ['店主每天五分钟就能掌握价格变化'],
    tone: '简洁、务实',
    boundaries: { inScope: ['价格', '库存', '商品文案'], outOfScope: ['代替店主改价或下单', '税务和法律意见'] },
  },
  rolePrompt,
  systemPrompt,
  apps: [{ appCode: 'shop-prices', name: '商品价格采集', minVersion: '1.0.0' }],
  agents: [
    {
      slug: 'price-report',
      name: '比价报告',
      description: '比较两次采集到的价格，写成一份短报告',
      inputSchema: {
        type: 'object',
        required: ['current'],
        properties: {
          current: { type: 'string', description: '这次采集的商品和价格' },
          previous: { type: 'string', description: '上次采集的商品和价格，没有就留空' },
        },
      },
      skill: priceReport,
    },
  ],
  schedules: [
    {
      id: 'store-operator-daily-prices',
      name: '每日价格提醒',
      cron: '0 9 * * *',
      target: { type: 'prompt' },
      params: { prompt: '查看最近一次采集的商品价格，说明和前一次相比的变化。没有数据时提醒我先运行“商品价格采集”。' },
      enabled: false,
    },
  ],
  docs: { '定价规则.md': pricingRules },
  skills: ['product-copy'],
}
