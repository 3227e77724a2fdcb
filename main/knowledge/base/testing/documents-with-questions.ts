// Documents as companies have them, and what people ask about them.

const HANDBOOK = `# 员工手册

## 工作时间

上班时间为上午九点到下午六点，午休一个半小时。研发部门可以弹性上班，但十点之前必须到岗。

## 考勤

每天上下班在前台打卡。忘记打卡的，三天之内在系统里补签，每月最多补签两次。迟到超过三十分钟按半天事假计算。

## 年假

入职满一年享有五天年假，满十年为十天。当年没有休完的年假可以顺延到次年三月底，过期作废，公司不折算现金。

## 病假

病假需要二级以上医院开具的证明。每年前十天病假发放全部工资，之后按百分之六十发放。

## 婚假与产假

结婚登记后一年内可以休十天婚假。产假为一百五十八天，陪产假为十五天。

## 加班

加班要事先由部门经理批准。工作日加班优先安排调休，法定节假日加班支付三倍工资。

## 着装

周一至周四穿商务便装，周五可以随意。见客户时应当穿正装。

## 报销

出差回来后两周内提交报销单，并附上发票原件。单笔超过五千元的费用需要总经理签字。住宿标准为一线城市每晚六百元，其他城市四百元。

## 设备

入职当天领取笔记本电脑。电脑损坏请联系信息技术部，分机 8021。丢失设备要在二十四小时之内报告。

## 试用期

试用期为三个月，工资为正式工资的百分之九十。转正需要通过主管的面谈。

## 离职

正式员工离职需要提前三十天书面通知，试用期内提前三天。离职证明在办完交接之后当日开具。

## 保密

员工不得向外透露客户名单和产品价格。违反者承担赔偿责任，合同结束后两年内仍然有效。
`

/**
 * Its line "# 以上条款" must stay an ordinary sentence: the name in DOCUMENTS ends in .txt, and only
 * Markdown takes such a line for a heading.
 */
const RETURNS = `退换货说明

签收之后七天以内可以无理由退货，商品必须保持完好，吊牌不能剪掉。
定制的商品、已经拆封的软件以及生鲜食品不能退货。
因为质量问题退货的，来回运费由本店承担；无理由退货的运费由买家承担。
退款在仓库收到货物之后三个工作日内原路返回，信用卡可能要再等五天。
换货只能换同款的其他颜色或者尺码，每个订单限换一次。
退货地址：杭州市余杭区良渚街道古墩路 88 号三号仓，收件人售后组。
发票丢失不影响退货，但会扣除相应的税款。
# 以上条款自 2024 年 6 月 1 日起执行
会员享受十五天的退货期限。钻石会员可以预约上门取件。
大家电需要由厂家上门检测，出具检测单之后才能办理退换。
`

/**
 * No headings, just one clause a line. The deposit is two months' rent and ending early costs one,
 * so the questions on 押金 and 提前解约 have each other's answer close by.
 */
const LEASE = `房屋租赁合同

第一条 租赁房屋位于上海市徐汇区漕溪北路 331 号 1204 室，建筑面积 186 平方米。
第二条 租期自 2023 年 9 月 1 日起至 2026 年 8 月 31 日止。
第三条 每月租金为人民币 42,500 元，按季度支付，每季度首月五日之前付清。
第四条 押金为两个月租金。合同到期并结清费用后十五日内无息退还。
第五条 物业管理费由承租方承担，水电费按表计算。
第六条 承租方逾期付款的，每日按欠款的千分之三支付违约金。
第七条 未经出租方书面同意，承租方不得转租，也不得改变房屋结构。
第八条 任何一方提前解约，应当提前九十天通知，并赔偿一个月租金。
第九条 争议由房屋所在地的人民法院管辖。
`

/**
 * Codes such as B-217 are asked for bare, and the answer expects words from the same paragraph, so
 * a piece must not part the two.
 */
const MINUTES = `# 三月产品例会纪要

参加：李雪、赵强、王敏、Peter

## 新版应用

李雪报告，新版应用推迟到四月十八日上线，原因是支付接口没有通过验收。赵强负责联系银行。

## 价格

从五月起基础套餐涨价到每月 59 元，老客户保持 49 元到年底。

## 展会

广州展会的展位号是 B-217。王敏负责宣传册，印 2000 份。预算为八万元。

## 服务器

数据库迁移到 db-prod-07，停机安排在周日凌晨两点，预计四十分钟。
`

/**
 * The error codes differ only in their digits. E04 is also asked for in a Chinese sentence, where
 * the code is all that it shares with this text.
 */
const COFFEE_MACHINE = `# Barista 300 coffee machine

## Before first use

Rinse the water tank and run two cups of water through the machine. Do not use sparkling or distilled water.

## Making espresso

Fill the portafilter with 18 grams of ground coffee, tamp it and press the single cup button. Brewing takes about 25 seconds.

## Milk foam

Use cold milk. Hold the steam wand just below the surface until the jug becomes too hot to touch. Wipe the wand right after use.

## Descaling

Descale the machine every three months, or when the orange lamp blinks. Dissolve one sachet in half a litre of water. The program runs for 35 minutes and can't be interrupted.

## Error codes

- E01: the water tank is empty or not in place.
- E04: the brewing unit is blocked. Take it out and rinse it under warm water.
- E07: the heater is faulty. Unplug the machine and call the service.
- E12: the drip tray is full.

## Guarantee

The guarantee lasts for two years from the date of purchase. It doesn't cover damage by limescale.

## Technical data

Voltage 230 V, power 1450 W, pump pressure 15 bar, weight 7.2 kg, tank 1.8 l.
`

/**
 * The last line has "age" as a word of its own. longManual repeats it inside package, storage and
 * page, so a search by fragments would drown the question "age" in chapters.
 */
const TRAVEL = `Travel and expenses

Book flights at least fourteen days ahead through the travel desk. Business class is allowed on flights longer than six hours.
Hotels are refunded up to 140 euros a night, breakfast included. In London and Zurich the limit is 190 euros.
The daily allowance for meals is 45 euros. It isn't paid when the host provides lunch.
Trips by private car are refunded with 30 cents per kilometre. Parking fines are never refunded.
Hand in receipts within ten working days. Claims without receipts need a note from your manager.
Cancelled trips: pass the voucher on to the travel desk, so that somebody else can use it.
Travellers must be covered by the company's health insurance, policy number KV-88-2041-C.
Minimum age for renting a car abroad is 25.
`

/** The words of all other documents, again and again. */
function longReport(): string {
  // 公司, 员工 and 合同 stand in questions too, so the rarer word beside them, such as 管辖 or 迟到, has to
  // decide.
  const subjects = ['公司', '客户', '员工', '部门', '供应商', '仓库', '平台', '经理']
  const verbs = ['需要确认', '应当检查', '负责安排', '可以查看', '及时处理', '按时提交']
  const objects = ['订单', '合同', '库存', '价格', '费用', '时间', '退货', '发票', '系统', '工作', '设备', '产品']
  // The steps 5 and 7 share no factor with 6 and 12, so each verb and object gets its turn, and 7n
  // never equals 11n + 3 modulo 12, so the two objects always differ. Number 1 takes subject 1,
  // verb 5 and objects 7 and 2: 客户按时提交发票和库存的情况。 After 24 sentences the same ones return.
  const sentence = (number: number) =>
    `${subjects[number % 8]}${verbs[(number * 5) % 6]}${objects[(number * 7) % 12]}和${objects[(number * 11 + 3) % 12]}的情况。`
  // A blank line follows each twelfth sentence, which makes 333 full paragraphs and a last one of
  // four sentences.
  return Array.from({ length: 4_000 }, (_, number) => sentence(number) + (number % 12 === 11 ? '\n\n' : '')).join('')
}

/**
 * Each chapter ends with a line end and is joined by another, which leaves a blank line between
 * them. Machine, water, coffee and service occur in each, but heater doesn't, so that word must
 * decide the question "service heater".
 */
const longManual = (): string =>
  Array.from(
    { length: 400 },
    (_, number) =>
      `Chapter ${number + 1}. The package manager stores each message on a page and manages the usage of storage. ` +
      'The machine passes water and coffee packages through the service, and each page of the manual names the limit.\n',
  ).join('\n')

/**
 * Picked by row % 4. Rows count from 0 but the goods from 1: 货品2345 is row 2344, and its stock is
 * 2344 * 37 % 911 = 183, as its question expects. Another order here, or another factor in stock,
 * makes answers in QUESTIONS wrong.
 */
const PLACES = ['上海仓', '广州仓', '成都仓', '天津仓']

/** As a shop's system exports it. */
const stock = (): string =>
  [
    '货品,仓库,库存,单价,最近盘点',
    ...Array.from(
      { length: 2_999 },
      (_, row) =>
        `货品${row + 1},${PLACES[row % 4]},${(row * 37) % 911},${((row * 13) % 700) + 0.5},2024-${String((row % 12) + 1).padStart(2, '0')}-15`,
    ),
  ].join('\n')

/**
 * One character for each surname, as the string is indexed by row % 20. The suppliers' names draw
 * on it too.
 */
const FAMILY_NAMES = '陈林黄周吴徐孙马朱胡郭何高罗郑梁谢宋唐许'
/**
 * Moves on every 20 rows, so 20 surnames and 10 first names give 200 people without a repeated
 * name; a 201st would get "undefined". Row 24 has surname 4 and first name 1, 吴志远, and the
 * extension 6000 + 24 * 3 = 6072.
 */
const FIRST_NAMES = ['佳怡', '志远', '晓东', '丽华', '建国', '思琪', '海涛', '雨桐', '国栋', '美玲']

/** As our own reader writes the sheet of a workbook. */
const people = (): string =>
  [
    '# 通讯录.xlsx\n\n## 在职\n\n| 工号 | 姓名 | 部门 | 分机 | 工位 |\n| --- | --- | --- | --- | --- |',
    ...Array.from(
      { length: 200 },
      (_, row) =>
        `| KY${1000 + row * 7} | ${FAMILY_NAMES[row % 20]}${FIRST_NAMES[Math.floor(row / 20)]} | ${['财务部', '市场部', '研发部', '采购部', '客服部'][row % 5]} | ${6000 + row * 3} | ${'ABCDEF'[row % 6]}-${row + 11} |`,
    ),
  ].join('\n')

/** A row is longer than what a model is shown of it. */
const suppliers = (): string =>
  [
    '供应商档案\t\t\t',
    ['编号', '名称', ...Array.from({ length: 20 }, (_, month) => `第${month + 1}期采购金额`), '账期'].join('\t'),
    ...Array.from({ length: 60 }, (_, row) =>
      [
        `GYS-${300 + row}`,
        `${FAMILY_NAMES[row % 20]}记五金${row}`,
        ...Array.from({ length: 20 }, (_month, month) => 10_000 + row * 100 + month),
        `${(row % 4) * 15 + 30} 天`,
      ].join('\t'),
    ),
  ].join('\n')

/**
 * The endings matter, since textFormOf goes by the file's kind. The texts are built once, on
 * loading, and without chance, so fixed answers hold: GYS-342 is row 42, and its 13th amount is
 * 10,000 + 4,200 + 12 = 14,212. Its table opens with a title row of one filled cell, which
 * nameCells passes over, as names need 60 percent of 23 cells.
 */
export const DOCUMENTS: Readonly<Record<string, string>> = {
  '员工手册.md': HANDBOOK,
  '退换货说明.txt': RETURNS,
  '办公室合同.txt': LEASE,
  '三月例会.md': MINUTES,
  'barista-300.md': COFFEE_MACHINE,
  'travel.txt': TRAVEL,
  '年度报告.txt': longReport(),
  'storage-manual.txt': longManual(),
  '库存.csv': stock(),
  '通讯录.md': people(),
  '供应商.tsv': suppliers(),
}

/** Each with what has to stand in the piece that a model is shown. */
export const QUESTIONS: readonly [question: string, answer: RegExp][] = [
  // Key words.
  ['年假', /五天年假/],
  ['报销 发票', /两周内提交报销单/],
  ['加班 调休', /优先安排调休/],
  ['退款 信用卡', /再等五天/],
  ['押金', /两个月租金/],
  ['转租', /不得转租/],
  ['试用期 工资', /百分之九十/],
  ['descaling', /every three months/],
  ['parking fines', /never refunded/],
  ['milk foam', /cold milk/],
  ['产假', /一百五十八天/],
  ['宣传册', /2000 份/],
  // Whole sentences.
  ['今年的年假没有休完怎么办？', /顺延到次年三月底/],
  ['忘记打卡了怎么处理', /补签/],
  ['我想辞职，要提前多久说？', /提前三十天/],
  ['公司的电脑丢了应该怎么办', /二十四小时/],
  ['见客户的时候穿什么衣服', /正装/],
  ['无理由退货的运费谁出', /由买家承担/],
  ['拆开的软件能退吗', /已经拆封的软件/],
  ['退货要寄到哪里', /古墩路 88 号/],
  ['办公室每个月的租金是多少', /42,500 元/],
  ['提前解约要赔多少钱', /赔偿一个月租金/],
  ['新版应用什么时候上线', /四月十八日/],
  ['新版应用为什么推迟', /支付接口/],
  ['数据库迁移要停机多久', /四十分钟/],
  ['出差住宿每晚最多能报多少', /六百元/],
  ['How much coffee do I need for an espresso?', /18 grams/],
  ['How long does the guarantee last?', /two years/],
  ['May I fly business class?', /longer than six hours/],
  ['What happens when I have lost a receipt?', /without receipts/],
  ['How old do I have to be to rent a car?', /is 25/],
  ['Which kind of water should not be used?', /distilled/],
  ['what is the hotel limit in Zurich', /190 euros/],
  // Numbers and codes.
  ['E07', /heater is faulty/],
  ['What does error E12 mean?', /drip tray is full/],
  ['咖啡机显示 E04', /brewing unit is blocked/],
  ['KV-88-2041-C', /health insurance/],
  ['B-217', /广州展会/],
  ['db-prod-07 停机', /周日凌晨两点/],
  ['分机 8021', /信息技术部/],
  ['1204 室 面积', /186 平方米/],
  ['59 元 套餐', /基础套餐涨价/],
  ['1450 W', /Voltage 230 V/],
  // Words that stand in every document.
  ['合同 管辖', /人民法院/],
  ['公司 保密 客户名单', /不得向外透露/],
  ['age', /Minimum age/],
  ['员工 迟到', /半天事假/],
  ['service heater', /call the service/],
  // Rows of tables, with the names of their columns.
  ['货品2345 库存', /货品2345\D[^货]*183\b/],
  ['货品59的库存还有多少', /货品59\D[^货]*324\b/],
  ['货品1207 在哪个仓库', /货品1207\D[^货]*成都仓/],
  ['货品888的单价是多少', /货品888\D[^货]*331\.5/],
  ['查一下货品7什么时候盘点的', /货品7\D[^货]*2024-07-15/],
  ['货品2999', /货品2999\D[^货]*成都仓/],
  ['吴志远的分机', /吴志远[^K]*6072/],
  ['工号 KY1840 是谁', /KY1840[^K]*陈海涛/],
  ['宋美玲在哪个部门', /宋美玲[^K]*研发部/],
  ['谁的工位在 E-105', /郑建国[^K]*E-105/],
  ['GYS-317 的账期是多少天', /GYS-317.*账期: 45 天/],
  ['GYS-342 第13期采购金额', /GYS-342.*第13期采购金额: 14212/],
]
