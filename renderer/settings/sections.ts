/*
 * Lists the sections of the settings area in order, with their texts and icons. The first entry is
 * the one the area opens with.
 */
import { Building2, CircleUser, Keyboard, Palette, Server, ShieldCheck, Tag, ToggleRight } from 'lucide-react'

export const NAV_ITEMS = [
  { id: 'app', label: '应用', description: '通知和更新', icon: ToggleRight },
  { id: 'appearance', label: '外观', description: '主题、字体、工具图标', icon: Palette },
  { id: 'input', label: '输入', description: '发送键、拼写检查', icon: Keyboard },
  { id: 'workspace', label: 'Workspace', description: '名称、图标、工作目录', icon: Building2 },
  { id: 'permissions', label: '权限', description: '探索模式规则', icon: ShieldCheck },
  { id: 'labels', label: '标签', description: '管理会话标签', icon: Tag },
  { id: 'server', label: 'Messaging', description: 'Connect Telegram, WhatsApp', icon: Server },
  { id: 'shortcuts', label: '快捷键', description: '键盘快捷键', icon: Keyboard },
  { id: 'preferences', label: '偏好', description: '用户偏好', icon: CircleUser },
] as const

/**
 * `as const` keeps the ids as literal types, so comparing a section's id with a misspelt one fails
 * to compile.
 */
export type Section = (typeof NAV_ITEMS)[number]
