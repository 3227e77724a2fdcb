/*
 * Lays out the workbench as a fixed navigation beside a scrolling column of component groups. Both
 * are drawn from `GROUPS`, but only the column is narrowed by the address: the navigation keeps
 * listing every group. A navigation button finds its target in the document by id at the moment of
 * the click, so it relies on each view putting that id on its own section.
 */
import { useSearchParams } from 'react-router'
import { ScrollArea } from '../../ui'
import { Actions } from './actions'
import { AgentRun } from './agent-run'
import { Annotations } from './annotations'
import { Artifacts } from './artifacts'
import { BlockEditor } from './block-editor'
import { Composer } from './composer'
import { Conversation } from './conversation'
import { Data } from './data'
import { Fields } from './fields'
import { Forms } from './forms'
import { Frame } from './frame'
import { Islands } from './islands'
import { Layers } from './layers'
import { Pages } from './pages'
import { RichBlocks } from './rich-blocks'
import { RichContent } from './rich-content'
import { FilePreviews, HostileBlocks, Tables } from './rich-files'
import { SettingsControls } from './settings-controls'
import { TurnCards } from './turn-card'

/**
 * The order here is the order in the navigation and on the page. An `id` serves as React key, as
 * value of `only` and as the element id to scroll to, so it has to be unique and equal to the one
 * that the view passes to `Group`. The title is written in both places as well and has to be
 * changed in both.
 */
const GROUPS = [
  { id: 'actions', title: '按钮与菜单', View: Actions },
  { id: 'fields', title: '输入', View: Fields },
  { id: 'forms', title: '表单控件', View: Forms },
  { id: 'settings-controls', title: '设置控件', View: SettingsControls },
  { id: 'layers', title: '浮层与反馈', View: Layers },
  { id: 'data', title: '数据', View: Data },
  { id: 'pages', title: '页面与图片', View: Pages },
  { id: 'rich-content', title: '富文本', View: RichContent },
  { id: 'rich-blocks', title: '图表、改动与数据', View: RichBlocks },
  { id: 'tables', title: '表格', View: Tables },
  { id: 'file-previews', title: '文件预览', View: FilePreviews },
  { id: 'hostile-blocks', title: '外来的富内容', View: HostileBlocks },
  { id: 'block-editor', title: '块编辑器', View: BlockEditor },
  { id: 'islands', title: '浮岛', View: Islands },
  { id: 'conversation', title: '对话', View: Conversation },
  { id: 'turn-card', title: '回合', View: TurnCards },
  { id: 'annotations', title: '批注', View: Annotations },
  { id: 'artifacts', title: '交付文件', View: Artifacts },
  { id: 'composer', title: '消息输入', View: Composer },
  { id: 'agent-run', title: '运行智能体', View: AgentRun },
  { id: 'frame', title: '窗口', View: Frame },
]

/** Shows every part of the kit in its states; with "?only=" and the id of a group in the address, that group alone. */
export function Workbench() {
  // Null when the address has no such parameter.
  const only = useSearchParams()[0].get('only')
  // A missing or empty `only` keeps all groups, `tables` keeps just that one, and an id that no
  // group has leaves the column empty. Buttons for groups left out find no element, and the
  // optional call in their handler then does nothing.
  const shown = GROUPS.filter(({ id }) => !only || id === only)
  return (
    <div className="flex h-screen">
      <nav aria-label="组件" className="flex w-45 shrink-0 flex-col gap-0.5 p-2 pt-6">
        <h1 className="px-2.5 pb-2 font-semibold text-base">组件工作台</h1>
        {GROUPS.map(({ id, title }) => (
          <button
            key={id}
            type="button"
            className="h-8 rounded-md px-2.5 text-left transition-colors hover:bg-hover active:bg-pressed"
            onClick={() => document.getElementById(id)?.scrollIntoView()}
          >
            {title}
          </button>
        ))}
      </nav>
      <main className="min-w-0 flex-1 p-2 pl-0">
        <ScrollArea label="组件" className="h-full rounded-xl border bg-background shadow-card">
          <div className="mx-auto flex max-w-300 flex-col gap-10 p-6">
            {shown.map(({ id, View }) => (
              <View key={id} />
            ))}
          </div>
        </ScrollArea>
      </main>
    </div>
  )
}
