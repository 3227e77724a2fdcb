/*
 * Describes the store's apps as plain data: texts for people, hints for the assistant, and steps
 * nested the way they run. `appEntries` puts the given practice addresses into the steps as
 * starting values, while `column` and `checkResult` build the collected fields. No entry carries
 * node numbers or ids, because `layOut` derives them from the nesting. `inputsOf` then finds the
 * node of an input by the step's title, so a step with an input needs a title that no other step
 * of its app has.
 */
import { ConditionClass, LoopType, OptionType } from '../../../../common/apps/task-document'
import type { ParamMapping } from '../../../../common/workflows/app-manifest'
import { column, type FlowStep } from './flow'

/** A store app as its author writes it. */
export interface AppEntry {
  /**
   * The code goes into the node uids, the path of the stored document and the icon name
   * `app/<appCode>`. A new code therefore needs a drawing of that name, or the call to `icon` no
   * longer passes the type check. Changing a code changes the uids of all nodes in that app.
   */
  appCode: 'shop-prices' | 'link-list' | 'page-check' | 'form-fill'
  /**
   * Also serves as the document's `saveName` and as the alias in the manifest's trigger hints.
   */
  name: string
  /**
   * Used three times: in the app's info, as `desc` of the document and as `summary` of the
   * manifest.
   */
  description: string
  /**
   * These stay outside `AppInfo`; `createApps` hands them on beside it.
   */
  tags: string[]
  /**
   * Markdown, with blank lines between the blocks: the text of shop-prices has headings and a
   * table.
   */
  introduction: string
  /** For the assistant: when the app fits a wish, and when it doesn't. */
  hints: { whenToUse: string[]; whenNotToUse: string[]; examples: string[]; keywords: string[]; urlPatterns?: string[] }
  /** The input that takes several lines, one run for all of them. */
  itemsInput?: string
  /** Where that input can come from. */
  mappings?: ParamMapping[]
  /**
   * Nesting and order both count. `layOut` numbers level by level, so page-check becomes root 0,
   * loop 1, open page 2, condition 3, branches 4 and 5, and their collecting steps 6 and 7.
   * Inserting a step shifts the numbers after it, and with them the uids, which are made from
   * those numbers.
   */
  steps: FlowStep[]
}

/**
 * These three are spread over the defaults of `column`, where `relative` is true. Setting it to
 * false keeps `//body` from being looked up below the current item of a loop.
 */
const PAGE_ADDRESS = { relative: false, contentType: 5 }
/**
 * The link-list app needs this inside its inner loop: the item there is a single link, while the
 * title belongs to the whole page.
 */
const PAGE_TITLE = { relative: false, contentType: 6 }
/**
 * Not enough by itself: `checkResult` adds the text to record as `JS`, which `column` otherwise
 * leaves empty.
 */
const CONSTANT = { relative: false, contentType: 15 }

/** All of them run on this machine's practice pages, and on any other page that is built alike. */
export function appEntries(page: { shop: string; news: string; form: string }): AppEntry[] {
  // Two addresses, one per line, as the list input of page-check starts with both. The manifest
  // splits this text at the line break again and offers an array of two.
  const pages = `${page.shop}\n${page.news}`
  return [
    {
      appCode: 'shop-prices',
      name: '商品价格采集',
      description: '从商品列表页采集名称、价格和库存，存成表格。',
      tags: ['推荐', '电商'],
      introduction: [
        '打开商品列表页，把每件商品的名称、价格、库存和详情地址存成一行。',
        '### 怎么用\n\n直接运行，就会采集本机的**练习商店**。页面结构相同的网站，换一个网址即可；其他网站请在“我的应用”里创建一个自己的应用。',
        '### 结果\n\n| 商品 | 价格 | 库存 | 链接 |\n|---|---|---|---|\n| 青禾茉莉花茶 | ¥38.00 | 有货 | … |',
      ].join('\n\n'),
      hints: {
        whenToUse: ['用户想知道商品列表页上的价格或库存'],
        whenNotToUse: ['用户想下单或修改价格'],
        examples: ['采集练习商店的价格', '看看哪些商品缺货'],
        keywords: ['价格', '商品', '库存', '比价'],
        urlPatterns: ['/practice/shop'],
      },
      steps: [
        {
          option: OptionType.OPEN_PAGE,
          title: '打开商品列表',
          parameters: { url: page.shop, links: page.shop },
          input: { name: 'url', field: 'links', displayName: '商品列表网址', description: '要采集的商品列表页' },
        },
        {
          option: OptionType.LOOP,
          title: '每件商品',
          parameters: { loopType: LoopType.UNFIXED_ELEMENT_LIST, xpath: '//article[@class="product"]' },
          steps: [
            {
              option: OptionType.COLLECT_DATA,
              title: '提取商品信息',
              parameters: {
                useLoop: true,
                params: [
                  column('商品', '//h2', '青禾茉莉花茶'),
                  column('价格', '//*[@class="price"]', '¥38.00'),
                  column('库存', '//*[@class="stock"]', '有货'),
                  column('链接', '//a', `${page.shop}#1`, { nodeType: 2 }),
                ],
              },
            },
          ],
        },
      ],
    },
    {
      appCode: 'link-list',
      name: '网页链接清单',
      description: '打开一个或多个网页，列出每个页面上的全部链接。',
      tags: ['推荐', '办公'],
      introduction:
        '每行填写一个网址。应用依次打开它们，把页面上每个链接的文字和地址存成一行，并注明来自哪个页面。\n\n适合整理资料目录，或检查导航是否完整。',
      hints: {
        whenToUse: ['用户想得到网页上的链接列表'],
        whenNotToUse: ['用户想读网页正文'],
        examples: ['列出这个页面上的所有链接'],
        keywords: ['链接', '网址', '目录'],
      },
      itemsInput: 'urls',
      steps: [
        {
          option: OptionType.LOOP,
          title: '每个网址',
          parameters: { loopType: LoopType.URL_LIST, textList: page.news },
          input: { name: 'urls', field: 'textList', displayName: '网址', description: '要查看的网页，每行一个' },
          steps: [
            { option: OptionType.OPEN_PAGE, title: '打开这个网址', parameters: { useLoop: true } },
            {
              option: OptionType.LOOP,
              title: '每个链接',
              parameters: { loopType: LoopType.UNFIXED_ELEMENT_LIST, xpath: '//a[@href]' },
              steps: [
                {
                  option: OptionType.COLLECT_DATA,
                  title: '提取链接',
                  parameters: {
                    useLoop: true,
                    params: [
                      column('页面', '//body', '练习新闻', PAGE_TITLE),
                      column('文字', '', '新茶上市', { nodeType: 1 }),
                      column('地址', '', `${page.news}#tea`, { nodeType: 2 }),
                    ],
                  },
                },
              ],
            },
          ],
        },
      ],
    },
    {
      appCode: 'page-check',
      name: '网页巡检',
      description: '逐个打开网页，检查标题是否正常显示，找出空白或出错的页面。',
      tags: ['办公'],
      introduction:
        '每行填写一个网址。应用打开每个网页，有大标题的记为“正常”，没有的记为“需要检查”。\n\n可以配合定时任务，每天早上看一遍自己的网站。',
      hints: {
        whenToUse: ['用户想确认一批网页能否正常打开'],
        whenNotToUse: ['用户想测试网页的速度或安全'],
        examples: ['检查这几个网页是不是正常'],
        keywords: ['巡检', '检查网页', '网站'],
      },
      itemsInput: 'urls',
      mappings: [{ from_app: 'link-list', from: 'outputs.地址', downstream_param: 'urls', mode: 'batch' }],
      steps: [
        {
          option: OptionType.LOOP,
          title: '每个网址',
          parameters: { loopType: LoopType.URL_LIST, textList: pages },
          input: { name: 'urls', field: 'textList', displayName: '网址', description: '要检查的网页，每行一个' },
          steps: [
            { option: OptionType.OPEN_PAGE, title: '打开这个网址', parameters: { useLoop: true } },
            {
              option: OptionType.IF_CONDITION,
              title: '有没有大标题',
              steps: [
                {
                  option: OptionType.CONDITION_BRANCH,
                  title: '有大标题',
                  parameters: { class: ConditionClass.PAGE_CONTAINS_ELEMENT, value: '//h1' },
                  steps: [checkResult('正常')],
                },
                { option: OptionType.CONDITION_BRANCH, steps: [checkResult('需要检查')] },
              ],
            },
          ],
        },
      ],
    },
    {
      appCode: 'form-fill',
      name: '表单填写练习',
      description: '在练习表单里填写姓名和留言，提交后取回受理编号。',
      tags: ['推荐', '入门'],
      introduction:
        '学习自动化的第一个例子：打开网页、输入文字、点击按钮、读取结果，一共五步。\n\n表单在本机，提交的内容不会离开您的电脑。运行以后，可以照着它，在“我的应用”里创建一个自己的应用。',
      hints: {
        whenToUse: ['用户想看自动填写表单的例子'],
        whenNotToUse: ['用户想在真实网站上提交信息'],
        examples: ['运行一下表单填写练习'],
        keywords: ['表单', '填写', '练习'],
      },
      steps: [
        { option: OptionType.OPEN_PAGE, title: '打开练习表单', parameters: { url: page.form, links: page.form } },
        {
          option: OptionType.INPUT_TEXT,
          title: '填写姓名',
          parameters: { xpath: '//input[@id="name"]', value: '小禾' },
          input: { name: 'name', field: 'value', displayName: '姓名', description: '填在表单里的姓名' },
        },
        {
          option: OptionType.INPUT_TEXT,
          title: '填写留言',
          parameters: { xpath: '//textarea[@id="note"]', value: '你好，我在练习自动化。' },
          input: { name: 'note', field: 'value', displayName: '留言', description: '填在表单里的留言' },
        },
        { option: OptionType.CLICK_ELEMENT, title: '提交', parameters: { xpath: '//button[@id="send"]', wait: 1 } },
        {
          option: OptionType.COLLECT_DATA,
          title: '读取受理编号',
          parameters: {
            params: [
              column('受理编号', '//*[@id="number"]', 'LX-0002', { relative: false }),
              column('回执', '//*[@id="receipt"]', '谢谢您，小禾！', { relative: false }),
            ],
          },
        },
      ],
    },
  ]
}

/**
 * Both branches of page-check end in this step with the same three column names, so good and bad
 * pages fill the same columns and `outputsOf` lists each column once. The example shown for 结果 is
 * 正常, since the first branch's field wins there. As a `const`, this is set only after the module
 * body has run this far, so `appEntries` must not be called while the module is still loading.
 */
const checkResult = (result: string): FlowStep => ({
  option: OptionType.COLLECT_DATA,
  title: `记录：${result}`,
  parameters: {
    params: [
      column('网址', '//body', 'http://…', PAGE_ADDRESS),
      column('标题', '//body', '练习商店', PAGE_TITLE),
      column('结果', '//body', result, { ...CONSTANT, JS: result }),
    ],
  },
})
