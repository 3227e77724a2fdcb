/*
 * Sets the macOS application menu, one submenu for the program and one for editing. The items
 * carry roles instead of click handlers, so the system performs the actions on whatever has the
 * focus.
 */
import { App_Name } from '../../../common/app-constants'
import { desktopShell } from '../../../platform/desktop-shell/main'

/** macOS only: copy, paste and quit hang on the application menu there. */
export function registerAppMenu(): void {
  const { app, menus } = desktopShell()
  // 'darwin' is the platform name of macOS; elsewhere the menu is left as it is.
  if (app.platform !== 'darwin') return
  menus.setApplicationMenu([
    {
      label: App_Name,
      items: [
        { label: '关于Korvane', role: 'about' },
        { separator: true },
        { label: '隐藏', role: 'hide' },
        { separator: true },
        { label: '退出 Korvane', role: 'quit' },
      ],
    },
    {
      label: '编辑',
      items: [
        { separator: true },
        { label: '剪切', shortcut: 'Command+X', role: 'cut' },
        { label: '复制', shortcut: 'Command+C', role: 'copy' },
        { label: '粘贴', shortcut: 'Command+V', role: 'paste' },
        { label: '选择全部', shortcut: 'Command+A', role: 'selectAll' },
      ],
    },
  ])
}
