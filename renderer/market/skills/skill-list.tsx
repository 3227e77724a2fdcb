/*
 * Shows the skills that match a query as a grid of cards that grows page by page. The store
 * supplies two things: its paged list gives the rows and the total, and its page state tells which
 * skills are installed or being installed. Each card gets its share of both, and a click goes to
 * the owner with the skill.
 */
import { usePageState } from '../../shell/stores/page-store'
import { CardGrid, EmptyState } from '../../ui'
import { ListEnd, ListFaces, ListSpinner } from '../lists/list-page'
import { usePagedList } from '../lists/use-paged-list'
import { SkillCard, type SkillHints } from './skill-card'
import type { MarketSkill, SkillMarketStore, SkillQuery } from './skill-market-store'

export interface SkillListProps {
  store: SkillMarketStore
  query: SkillQuery
  hints: SkillHints
  texts: { loading: string; empty: string; end: (total: number) => string }
  /** No card's button works. */
  disabled?: boolean
  onInstall: (skill: MarketSkill) => void
}

/** The skills that fit the query, page by page. It loads when it appears, and belongs into something that scrolls. */
export function SkillList({ store, query, hints, texts, disabled, onInstall }: SkillListProps) {
  const { list } = store
  // The keyword is trimmed for the query alone, so blanks around it do not change what is
  // searched.
  const { rows, total } = usePagedList(list, { ...query, keyword: query.keyword.trim() })
  // The two sets have different keys: installed skills are known by slug, running installations by
  // id.
  const { installedSlugs, installing } = usePageState(store)
  return (
    <ListFaces
      list={list}
      loading={<ListSpinner label={texts.loading} text={texts.loading} />}
      empty={<EmptyState title="暂无技能" description={texts.empty} />}
    >
      <CardGrid label="技能">
        {rows.map(skill => (
          <SkillCard
            key={list.key(skill)}
            skill={skill}
            installed={installedSlugs.has(skill.slug)}
            installing={installing.has(skill.id)}
            disabled={disabled}
            hints={hints}
            onInstall={() => onInstall(skill)}
          />
        ))}
      </CardGrid>
      <ListEnd list={list} moreText="向下滚动加载更多" endText={texts.end(total)} />
    </ListFaces>
  )
}
