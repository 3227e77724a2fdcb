/*
 * Draws the settings as rows: the Chrome check, the tray switch, the exit prompt and the way to
 * the agent settings. The switches keep no state of their own: they show what `settingsStore`
 * holds, and a flip goes to its setters. The Chrome row reads `chromeEnvironmentStore` in the same
 * way and leaves the check itself to `useChromeCheck`.
 */
import { Download, ExternalLink, RefreshCw } from 'lucide-react'
import { useNavigate } from 'react-router'
import { isMac } from '../../shell/host'
import { chromeEnvironmentStore } from '../../shell/stores/chrome-environment-store'
import { usePageState } from '../../shell/stores/page-store'
import { settingsStore } from '../../shell/stores/settings-store'
import { Badge, Button, cn, EllipsisText, FormRow, Switch } from '../../ui'
import { NO_TRAY_REASON } from '../window/frame'
import { useChromeCheck } from '../window/use-chrome-check'

export function SettingsSection() {
  const { minimize_to_tray, exit_show_toast } = usePageState(settingsStore, ({ settingData }) => settingData)
  // Lies beside `settingData`, not in it, so it takes a selector of its own. Without a tray the
  // switch is disabled and shows off even when `minimize_to_tray` is true; the stored choice is
  // not changed by that.
  const hasTray = usePageState(settingsStore, state => state.hasTray)
  return (
    <div className="divide-y px-4">
      <ChromeRow />
      <FormRow
        layout="beside"
        className="py-3.5"
        label="最小化到托盘"
        help={hasTray ? '关闭窗口时最小化到系统托盘。' : NO_TRAY_REASON}
      >
        <Switch
          checked={hasTray && minimize_to_tray}
          disabled={!hasTray}
          onCheckedChange={checked => settingsStore.setMinimizeToTray(checked)}
        />
      </FormRow>
      {!isMac && (
        <FormRow layout="beside" className="py-3.5" label="退出确认提示" help="关闭应用前显示确认提示。">
          <Switch checked={exit_show_toast} onCheckedChange={checked => settingsStore.setExitShowToast(checked)} />
        </FormRow>
      )}
      <AgentSettingsRow />
    </div>
  )
}

function AgentSettingsRow() {
  const navigate = useNavigate()
  return (
    <div className="flex items-center justify-between gap-4 py-3.5">
      <div>
        <h2 className="font-medium">智能体设置</h2>
        <p className="mt-0.5 text-muted-foreground text-xs">
          文件访问、信任目录、始终允许规则、数据源、本地 MCP 和网络代理。
        </p>
      </div>
      <Button size="sm" onClick={() => navigate('/ai-settings')}>
        打开设置
      </Button>
    </div>
  )
}

/**
 * The badge joins its parts and leaves out an empty version: version 120 gives '已就绪 v120', none
 * gives just '已就绪'. The download button is there only while Chrome is not found, the one to check
 * again in either case.
 */
function ChromeRow() {
  const { installed, executablePath, version } = usePageState(chromeEnvironmentStore, ({ info }) => info)
  // `checking` disables the button and spins its icon, so a second check cannot be started from
  // here meanwhile.
  const { checking, recheck } = useChromeCheck('已成功检测到 Google Chrome 浏览器')
  return (
    <div className="flex items-center justify-between gap-4 py-3.5">
      <div className="min-w-0">
        <h2 className="flex items-center gap-2 font-medium">
          Google Chrome 浏览器环境
          <Badge tone={installed ? 'success' : 'warning'}>
            {installed ? ['已就绪', version && `v${version}`].filter(Boolean).join(' ') : '未检测到'}
          </Badge>
        </h2>
        <EllipsisText className="mt-0.5 text-muted-foreground text-xs">
          {installed
            ? `已检测到本机 Chrome: ${executablePath || '已安装'}`
            : '未检测到本机 Google Chrome，网页自动化与画布调试需要 Chrome 支持。'}
        </EllipsisText>
      </div>
      <div className="flex shrink-0 gap-2">
        {!installed && (
          <Button size="sm" icon={<Download />} onClick={() => chromeEnvironmentStore.openDownloadPage()}>
            下载 Chrome
            <ExternalLink className="size-3.5!" />
          </Button>
        )}
        <Button
          size="sm"
          title="重新检测 Chrome 安装状态"
          disabled={checking}
          icon={<RefreshCw className={cn(checking && 'animate-spin')} />}
          onClick={recheck}
        >
          重新检测
        </Button>
      </div>
    </div>
  )
}
