/*
 * Draws the skill market page and lets the user choose the partner that skills are installed into.
 * The page owns one `SkillMarketStore` and feeds it the chosen partner's installed slugs, which it
 * reads over the bridge when the choice changes. Category and applied search text go down to
 * `SkillList` as its query, and requests to install come back up through `install`. Once it is
 * known that there is no partner to install into, a note leads to creating one.
 */
import { Info } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { call } from '../../shell/bridge/call'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { Button, ErrorNote, SearchField, Select } from '../../ui'
import { FilterBar } from '../lists/filter-bar'
import { ListPage, RefreshButton } from '../lists/list-page'
import { useSearchText } from '../lists/search-text'
import { usePartners } from '../lists/use-partners'
import { ALL_CATEGORY, CATEGORY_OPTIONS } from './skill-categories'
import { SkillList } from './skill-list'
import { type MarketSkill, SkillMarketStore } from './skill-market-store'

const TEXTS = {
  loading: '正在加载技能…',
  empty: '暂时没有符合条件的 Skill。',
  end: (total: number) => `已加载全部 Skill，共 ${total} 条`,
}
/**
 * A disabled entry, so that the menu says why it is empty without offering a choice.
 */
const NO_PARTNERS = [{ value: 'none', label: '还没有数字伙伴', disabled: true }]

export function SkillMarket() {
  const navigate = useNavigate()
  // The initializer runs once for a mounted page, so the list and the running installations
  // survive redraws.
  const [store] = useState(() => new SkillMarketStore())
  // Only the first read and a reload count here; other values of `busy` leave the refresh button
  // alone.
  const loading = usePageState(store.list, ({ busy, reloading }) => busy === 'first' || reloading)
  const search = useSearchText(300)
  const [category, setCategory] = useState(ALL_CATEGORY)
  const { partners, known, error: partnersError, refresh: refreshPartners } = usePartners()
  const [wkpCode, setWkpCode] = useState('')
  // Setting state while drawing makes React draw again before effects run, so they don't see the
  // empty code once partners are there. The check on `wkpCode` ends the repetition and keeps a
  // later choice from being overridden.
  if (!wkpCode && partners[0]) setWkpCode(partners[0].wkpCode)
  // Undefined also while the list lacks the chosen code; installing is disabled then.
  const partner = partners.find(item => item.wkpCode === wkpCode)

  useEffect(() => {
    // Clears the previous partner's slugs at once, so that they don't show for the new one while
    // the snapshot is on its way.
    store.showPartner(wkpCode, [])
    if (!wkpCode) return
    // Each run of the effect has its own flag. The cleanup lowers it on a change of partner or on
    // leaving the page, so a late answer can't overwrite the slugs of a newer choice, and a late
    // failure stays silent.
    let wanted = true
    call(digitalHumanTemplate.getBuilderSnapshot, wkpCode).then(
      ({ assets }) => {
        // An installation may have ended before this answer.
        if (wanted)
          store.showPartner(wkpCode, [...store.state.installedSlugs, ...assets.skills.map(({ slug }) => slug)])
      },
      error => wanted && appToast.error(failureText(error, '读取数字伙伴能力失败')),
    )
    return () => {
      wanted = false
    }
  }, [store, wkpCode])

  // The store reports failures itself, so only success is told here. `partner` stays the one from
  // when this function was made, so a switch during the wait doesn't change the name in the
  // message.
  const install = async (skill: MarketSkill) => {
    if (await store.install(skill)) appToast.success(`已安装到「${partner?.wkpName || '数字伙伴'}」`)
  }

  return (
    <ListPage
      title="技能市场"
      description="探索可复用的专业技能，为数字伙伴扩展工作能力。"
      label="技能列表"
      actions={
        <>
          <RefreshButton label="刷新 Skill 市场" busy={loading} onClick={store.list.reload} />
          <SearchField {...search.field} label="搜索 Skill" placeholder="搜索技能名称或标签" className="w-70" />
        </>
      }
      filters={
        <>
          <div className="flex items-center gap-3">
            <FilterBar
              label="技能分类"
              options={CATEGORY_OPTIONS}
              value={category}
              onValueChange={setCategory}
              className="flex-1"
            />
            <Select
              size="sm"
              aria-label="选择数字伙伴"
              placeholder="选择数字伙伴"
              options={
                known && partners.length === 0
                  ? NO_PARTNERS
                  : partners.map(item => ({ value: item.wkpCode, label: item.wkpName }))
              }
              value={wkpCode}
              onValueChange={setWkpCode}
              className="w-48 shrink-0"
            />
          </div>
          {!known && partnersError && <ErrorNote onRetry={refreshPartners}>获取数字伙伴列表失败</ErrorNote>}
          {known && !partner && (
            <div className="flex items-center gap-2.5 rounded-lg bg-foreground-3 py-1.5 pr-1.5 pl-3">
              <Info className="size-4 text-info" />
              <p className="flex-1">先创建数字伙伴，才能把市场 Skill 安装到可运行的工作区。</p>
              <Button size="sm" onClick={() => navigate('/ai-workspaces')}>
                去创建
              </Button>
            </div>
          )}
        </>
      }
    >
      <SkillList
        store={store}
        query={{ category, keyword: search.applied }}
        hints={{
          install: '安装到数字伙伴',
          reinstall: '重新安装',
          noPartner: known && !partner ? '请先创建数字伙伴' : undefined,
        }}
        texts={TEXTS}
        disabled={!partner}
        onInstall={install}
      />
    </ListPage>
  )
}
