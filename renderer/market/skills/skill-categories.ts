/** Stands for no filter; the cloud never hears it. */
export const ALL_CATEGORY = 'all'

/** Two labels stand here twice: the cloud has two codes for each. */
export const CATEGORY_LABELS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    agent: '智能体',
    automation: '自动化',
    browser: '浏览器工具',
    communication: '沟通协作',
    productivity: '效率工具',
    integration: '系统集成',
    developer: '开发工具',
    data: '数据处理',
    creative: '内容创作',
    finance: '金融财务',
    general: '通用能力',
    knowledge: '知识管理',
    media: '媒体处理',
    research: '研究分析',
    security: '安全工具',
    social: '社交媒体',
    utility: '实用工具',
    utilities: '实用工具',
    consulting_research: '咨询研究',
    content_creation: '内容创作',
    data_analysis: '数据分析',
    ecommerce_retail: '电商零售',
    education: '教育学习',
    finance_accounting: '财务会计',
    hr_recruiting: '人力招聘',
    investment: '投资分析',
    legal_affairs: '法务合规',
    marketing_sales: '市场销售',
    product_development: '产品研发',
    visual_creative: '视觉创意',
    other: '其他',
  }),
)

/**
 * The filter's order: no filter first, then the codes as they are written in the map.
 */
export const CATEGORIES = [ALL_CATEGORY, ...CATEGORY_LABELS.keys()]

/**
 * A missing or empty code reads as uncategorised, an unknown one as other: `agent` gives 智能体,
 * while a code that the map lacks gives 其他. `ALL_CATEGORY` is not in the map either, which is why
 * the options below label it themselves.
 */
export const categoryLabel = (code: string | null | undefined): string =>
  code ? (CATEGORY_LABELS.get(code) ?? '其他') : '未分类'

/** For a `FilterBar`. */
export const CATEGORY_OPTIONS = CATEGORIES.map(value => ({
  value,
  label: value === ALL_CATEGORY ? '全部' : categoryLabel(value),
}))
