/*
 * Lays out buttons, icon buttons and menus next to each other in their looks and states, so that
 * they can be compared by eye. Each button variant gets the same row of six: plain, with an icon,
 * small, focused, loading and disabled. Of the menu entries only the notice tick has a handler,
 * and it and the star are the two things here that keep state.
 */
import { Copy, Ellipsis, Pencil, Plus, RotateCw, Settings, Star, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button, ContextMenu, IconButton, Menu, type MenuEntry } from '../../ui'
import { Focused, Group, Line, LONG_NAME } from './specimen'

/**
 * `as const` keeps each `variant` a literal; widened to `string` it would no longer fit a prop
 * that takes only certain names. The name is also the title and the key of its row, so it may
 * appear only once.
 */
const VARIANTS = [
  { variant: 'primary', label: '新建伙伴' },
  { variant: 'plain', label: '导入' },
  { variant: 'ghost', label: '稍后再说' },
  { variant: 'danger', label: '删除' },
  { variant: 'link', label: '查看全部' },
] as const

export function Actions() {
  const [starred, setStarred] = useState(true)
  const [notices, setNotices] = useState(true)
  // Goes through the forms an entry can have: heading, hint, description, nested entries with a
  // disabled one, separator and danger. The menu and the context menu share the list, so a
  // difference between them doesn't come from the data.
  const entries: MenuEntry[] = [
    { heading: '伙伴' },
    { label: '编辑信息', icon: <Pencil />, hint: 'F2' },
    { label: '创建副本', icon: <Copy />, description: '带上应用和知识，不带会话' },
    { label: '更多', icon: <Settings />, entries: [{ label: '导出配置' }, { label: '移动到…', disabled: true }] },
    'separator',
    { label: '删除', icon: <Trash2 />, danger: true },
  ]
  // Built anew at each render, so that `checked` follows the state. The first entry keeps the menu
  // open, which lets the tick be seen changing; the second stays unticked and tries a long label.
  const ticks: MenuEntry[] = [
    { label: '接收通知', checked: notices, keepOpen: true, onSelect: () => setNotices(!notices) },
    { label: LONG_NAME, checked: false },
  ]
  return (
    <Group id="actions" title="按钮与菜单">
      {VARIANTS.map(({ variant, label }) => (
        <Line key={variant} title={variant}>
          <Button variant={variant}>{label}</Button>
          <Button variant={variant} icon={variant === 'danger' ? <Trash2 /> : <Plus />}>
            {label}
          </Button>
          <Button variant={variant} size="sm">
            {label}
          </Button>
          <Focused>
            <Button variant={variant}>{label}</Button>
          </Focused>
          <Button variant={variant} loading>
            {label}
          </Button>
          <Button variant={variant} disabled>
            {label}
          </Button>
        </Line>
      ))}
      <Line title="IconButton">
        <IconButton label="刷新" icon={<RotateCw />} />
        <IconButton label="刷新" icon={<RotateCw />} variant="plain" size="md" />
        <IconButton label="收藏" icon={<Star />} pressed={starred} onClick={() => setStarred(!starred)} />
        <Focused>
          <IconButton label="刷新" icon={<RotateCw />} />
        </Focused>
        <IconButton label="刷新" icon={<RotateCw />} loading />
        <IconButton label="刷新" icon={<RotateCw />} disabled />
      </Line>
      <Line title="Menu, ContextMenu">
        <Menu trigger={<Button>打开菜单</Button>} entries={entries} />
        <Menu trigger={<IconButton label="更多操作" icon={<Ellipsis />} />} entries={ticks} />
        <ContextMenu entries={entries}>
          <div className="flex h-8 items-center rounded-md border border-dashed px-3 text-muted-foreground">
            在此处点击右键
          </div>
        </ContextMenu>
      </Line>
    </Group>
  )
}
