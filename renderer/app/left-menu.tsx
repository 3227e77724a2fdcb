import { AlarmClock, Blocks, Bot, FileSearch, Package, UsersRound } from 'lucide-react'
import { Navigate } from 'react-router'
import {
  AgentLibraryPage,
  AppManage,
  AppShop,
  DigitalHumanShop,
  Discover,
  RunLog,
  ScheduledTaskPage,
  SkillMarket,
} from '../market/pages'
import { WorkspaceSessionHome } from '../partners'
import { Person } from './person/person'
import type { RouteEntry } from './route-entry'
import { SettingsRoute } from './settings-route'

/** The pages that the left menu can lead to, and those beside them that only addresses and links reach. */
export const leftMenuRouters: RouteEntry[] = [
  {
    path: '/ai-workspaces',
    name: '数字伙伴',
    menuPosition: 'top',
    sort: 5,
    icon: <UsersRound />,
    element: <WorkspaceSessionHome />,
  },
  {
    path: '/ai-agents',
    name: '智能体',
    menuPosition: 'top',
    sort: 10,
    hideInMenu: true,
    icon: <Bot />,
    element: <AgentLibraryPage />,
  },
  {
    path: '/discover',
    name: '能力中心',
    menuPosition: 'top',
    sort: 12,
    icon: <Blocks />,
    element: <Discover />,
    children: [
      { index: true, element: <Navigate to="/discover/partners" replace />, hideInMenu: true },
      { path: 'apps', name: '应用商店', element: <AppShop />, hideInMenu: true },
      { path: 'partners', name: '伙伴市场', element: <DigitalHumanShop />, hideInMenu: true },
      { path: 'skills', name: '技能市场', element: <SkillMarket />, hideInMenu: true },
    ],
  },
  { path: '/appManage', name: '我的应用', menuPosition: 'top', sort: 20, icon: <Package />, element: <AppManage /> },
  { path: '/ai', element: <Navigate to="/ai-workspaces" replace />, hideInMenu: true },
  { path: '/ai-settings', element: <SettingsRoute />, hideInMenu: true },
  {
    path: '/scheduledTask',
    name: '定时任务',
    menuPosition: 'top',
    sort: 50,
    icon: <AlarmClock />,
    element: <ScheduledTaskPage />,
  },
  { path: '/runLog', name: '运行日志', menuPosition: 'top', sort: 60, icon: <FileSearch />, element: <RunLog /> },
  { path: '/person', name: '个人中心', element: <Person />, hideInMenu: true },
]
