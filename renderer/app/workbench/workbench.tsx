import { ScrollArea } from '../../ui'
import { Actions } from './actions'
import { Conversation } from './conversation'
import { Data } from './data'
import { Fields } from './fields'
import { Forms } from './forms'
import { Frame } from './frame'
import { Layers } from './layers'
import { Pages } from './pages'
import { RichContent } from './rich-content'
import { TurnCards } from './turn-card'

const GROUPS = [
  { id: 'actions', title: '按钮与菜单' },
  { id: 'fields', title: '输入' },
  { id: 'forms', title: '表单控件' },
  { id: 'layers', title: '浮层与反馈' },
  { id: 'data', title: '数据' },
  { id: 'pages', title: '页面与图片' },
  { id: 'rich-content', title: '富文本' },
  { id: 'conversation', title: '对话' },
  { id: 'turn-card', title: '回合' },
  { id: 'frame', title: '窗口' },
]

/** Shows every part of the kit in its states. */
export const Workbench = () => (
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
          <Actions />
          <Fields />
          <Forms />
          <Layers />
          <Data />
          <Pages />
          <RichContent />
          <Conversation />
          <TurnCards />
          <Frame />
        </div>
      </ScrollArea>
    </main>
  </div>
)
