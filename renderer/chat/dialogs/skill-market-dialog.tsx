/*
 * Lets the user browse the skill market and install into the current partner. Whether it is open
 * and what is installed come from the partner's skills store, while the list and the installations
 * belong to a SkillMarketStore created here. Category and applied search form the query that
 * SkillList receives with that store. A successful install refreshes the partner's skills, and the
 * changed set of slugs goes back to the market store through the effect.
 */
import { ArrowUpRight, Store } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import {
  ALL_CATEGORY,
  CATEGORY_OPTIONS,
  FilterBar,
  type MarketSkill,
  RefreshButton,
  SkillList,
  SkillMarketStore,
  useSearchText,
} from '../../market/index'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, Button, Dialog, SearchField } from '../../ui'
import type { PartnerChat } from '../page/state/partner-chat'

const FAILURES = { failure: '获取技能市场列表失败', noPage: '技能市场返回数据为空' }
const HINTS = { install: '安装到当前数字伙伴', reinstall: '重新安装此技能' }
const TEXTS = {
  loading: '加载技能市场中…',
  empty: '暂时没有符合条件的技能。',
  // The total arrives only with the loaded list, so this text is a function.
  end: (total: number) => `已加载全部技能，共 ${total} 条`,
}

/** The market's skills for this partner. Category, search and running installations outlast its closing. */
export function SkillMarketDialog({ chat: { wkpCode, partner, skills } }: { chat: PartnerChat }) {
  const navigate = useNavigate()
  // The initializer runs once per mount. The state lasts only while this component stays mounted,
  // so a parent that drew it just while open would lose list, category and search.
  const [store] = useState(() => new SkillMarketStore(FAILURES))
  const [category, setCategory] = useState(ALL_CATEGORY)
  // The input is bound to search.field, but the list is queried with search.applied.
  const search = useSearchText(300)
  const open = usePageState(skills, state => state.isMarketOpen)
  const installed = usePageState(skills, state => state.skillNameBySlug)
  const name = usePageState(partner, state => state.context?.wkpName)
  const total = usePageState(store.list, state => state.total)
  // Only the first load and a reload turn the refresh button busy; other values of `busy` leave it
  // alone.
  const loading = usePageState(store.list, ({ busy, reloading }) => busy === 'first' || reloading)
  // Runs again when the partner changes or skillNameBySlug is replaced; a map changed in place
  // would go unnoticed. What showPartner returns is handed to React as the effect's cleanup, so it
  // must be a function or undefined.
  useEffect(() => store.showPartner(wkpCode, installed.keys()), [store, wkpCode, installed])

  // Also serves as onOpenChange and ignores its argument: any change the dialog asks for closes
  // it.
  const close = () => skills.setMarketOpen(false)
  const install = async (skill: MarketSkill) => {
    // A falsy answer ends here, without a success message or a refresh.
    if (!(await store.install(skill))) return
    appToast.success(`已添加技能：${skill.nameCn || skill.name}`)
    // After the message, so that the user need not wait for the refresh to see it.
    await skills.refresh()
  }

  return (
    <Dialog
      open={open}
      onOpenChange={close}
      width={1240}
      height="80vh"
      className="max-w-[80vw]"
      title={
        <span className="flex items-center gap-2">
          <Store className="size-4.5 text-brand" />
          技能市场
          <Badge className="font-normal tabular-nums">共 {total} 个技能</Badge>
        </span>
      }
      description={`为「${name || '当前数字伙伴'}」探索并添加专业技能，即装即用`}
      actions={
        <div className="-mt-1 flex flex-row-reverse items-center gap-2">
          <SearchField {...search.field} label="搜索技能" placeholder="搜索技能名称或描述…" className="w-64" />
          <RefreshButton label="刷新技能列表" busy={loading} onClick={store.list.reload} />
        </div>
      }
      bodyClassName="flex flex-col gap-2 overflow-hidden px-0 pb-0"
      footer={
        <>
          <Button
            variant="link"
            className="mr-auto"
            onClick={() => {
              // The open flag lives in the skills store and not in the route, so navigating does
              // not reset it by itself.
              close()
              void navigate('/discover/skills')
            }}
          >
            前往完整技能市场页面
            <ArrowUpRight />
          </Button>
          <Button onClick={close}>关闭</Button>
        </>
      }
    >
      <div className="px-5">
        <FilterBar label="技能分类" options={CATEGORY_OPTIONS} value={category} onValueChange={setCategory} />
      </div>
      <div className="relative flex min-h-0 flex-1 flex-col overflow-y-auto px-5 pt-1 pb-3">
        <SkillList
          store={store}
          query={{ category, keyword: search.applied }}
          hints={HINTS}
          texts={TEXTS}
          onInstall={install}
        />
      </div>
    </Dialog>
  )
}
