/*
 * Manages the MCP servers that run as local programs: lists them, switches and removes them, and
 * adds new ones through a form. The list comes from the store's sources, narrowed to local ones,
 * while the enabled state comes from the settings. Additions, removals and switches all go through
 * the store. The form parses its text fields before it sends anything.
 */
import { Plus, Terminal, Trash2 } from 'lucide-react'
import { type ChangeEvent, type SyntheticEvent, useId, useState } from 'react'
import { getConnectorFault } from '../../shell/connectors'
import { confirm } from '../../shell/feedback/confirm'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, Button, EllipsisText, IconButton, Input, Switch, Textarea } from '../../ui'
import { CodeLine, settingsUI, TitledCard } from '../controls'
import { toast } from '../services/notices'
import { reasonOf } from '../services/reason'
import { isLocalMcpSource, parseLocalMcpArgs, parseLocalMcpEnv } from './local-mcp-text'
import type { CardProps } from './workspace-settings'

/** Sources that start a program on this machine. */
export function LocalMcpCard({ store, settings }: CardProps) {
  const servers = usePageState(store, state => state.sources).filter(isLocalMcpSource)

  // The server is removed only after the user confirms; the slug identifies it here, in the switch
  // and as the row's key.
  async function remove(slug: string) {
    const isSure = await confirm({
      title: '移除本地 MCP？',
      description: '确定移除此本地 MCP 吗？',
      confirmLabel: '移除',
      intent: 'destructive',
    })
    if (isSure) await store.removeLocalServer(slug)
  }

  // The badge reflects the workspace-wide setting, whereas each switch reflects whether that slug
  // is in the enabled list. The switches therefore still work while local servers are turned off.
  return (
    <TitledCard
      title="本地 MCP 服务器"
      note="通过 stdio 启动本机 MCP，添加后可作为工作区数据源启用。"
      badge={settings.localMcpEnabled ? <Badge tone="success">本地已启用</Badge> : <Badge>本地已关闭</Badge>}
    >
      {servers.map(server => {
        const { slug, name } = server.config
        // A server with a fault keeps its row, with the fault's text under the command line, so it
        // can still be switched or removed.
        const fault = getConnectorFault(server)
        return (
          <div key={slug} className="flex items-center gap-3 px-4 py-2.5">
            <Terminal className="size-4 shrink-0 text-muted-foreground" />
            <div className={settingsUI.labelGroup}>
              <EllipsisText className={settingsUI.label}>{name}</EllipsisText>
              <CodeLine className="text-muted-foreground">{server.commandLine ?? ''}</CodeLine>
              {fault && <p className="wrap-anywhere text-destructive-text text-xs">{fault}</p>}
            </div>
            <Switch
              aria-label={`${name} 默认启用`}
              checked={settings.enabledSourceSlugs.includes(slug)}
              onCheckedChange={enabled => store.setSourceEnabled(slug, enabled)}
            />
            <IconButton
              label="移除本地 MCP"
              icon={<Trash2 className="text-destructive" />}
              onClick={() => remove(slug)}
            />
          </div>
        )
      })}
      <NewServerForm store={store} />
    </TitledCard>
  )
}

/**
 * Serves both as the first state and as the state after a successful addition.
 */
const EMPTY_FORM = { name: '', command: '', args: '', env: '', enable: true }

function NewServerForm({ store }: Pick<CardProps, 'store'>) {
  const switchId = useId()
  const [form, setForm] = useState(EMPTY_FORM)
  const [error, setError] = useState<string>()
  const [saving, setSaving] = useState(false)
  // Trimmed here for the checks, the button and the store alike, so a name of mere spaces counts
  // as missing.
  const name = form.name.trim()
  const command = form.command.trim()

  async function add(event: SyntheticEvent) {
    // Else the browser would submit the form itself and reload the page.
    event.preventDefault()
    const { args, error: argsError } = parseLocalMcpArgs(form.args)
    const { env, error: envError } = parseLocalMcpEnv(form.env)
    // One fault is shown at a time: missing name or command first, then the arguments, then the
    // environment. With no name and an unclosed quote in the arguments, the user is asked for the
    // name.
    const fault = name && command ? (argsError ?? envError) : '请输入名称和启动命令'
    // Set even when undefined, which clears the message of an earlier attempt.
    setError(fault)
    if (fault) return
    setSaving(true)
    try {
      // Spreading `false` or `undefined` adds nothing, so empty arguments and a blank environment
      // leave their keys out instead of sending empty values.
      await store.addLocalServer(name, { command, ...(args.length > 0 && { args }), ...(env && { env }) }, form.enable)
      // Reached only once the store has accepted the server; after a failure the typed text stays
      // for another try.
      setForm(EMPTY_FORM)
      toast.success('本地 MCP 已添加', { description: '尚未试运行，到对话里才会启动' })
    } catch (failure) {
      setError(reasonOf(failure))
      toast.error('添加本地 MCP 失败', { description: reasonOf(failure) })
    } finally {
      // Runs after success and failure alike, else the fields would stay read-only.
      setSaving(false)
    }
  }

  // Builds the props shared by the text fields. They are read-only while saving, since the reset
  // that follows a success would wipe out anything typed meanwhile. `enable` is excluded because
  // it is a boolean with its own switch.
  const field = (key: Exclude<keyof typeof form, 'enable'>, label: string, example: string) => ({
    'aria-label': label,
    placeholder: `${label}，${example}`,
    spellCheck: false,
    readOnly: saving,
    value: form[key],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setForm({ ...form, [key]: target.value }),
  })

  return (
    <form onSubmit={add} className="flex flex-col gap-2 px-4 py-3">
      <div className="flex gap-2">
        <Input {...field('name', '名称', '例如 文件系统 MCP')} />
        <Input {...field('command', '命令', '例如 npx 或 node')} />
      </div>
      <Input {...field('args', '参数', '例如 -y @modelcontextprotocol/server-filesystem /path/to/dir')} />
      <Textarea {...field('env', '环境变量', '可选，每行 KEY=VALUE')} rows={3} className="max-h-40" />
      <div className="flex items-center gap-2 text-sm">
        <Switch
          id={switchId}
          size="sm"
          checked={form.enable}
          onCheckedChange={enable => setForm({ ...form, enable })}
        />
        <label htmlFor={switchId} className="mr-auto select-none">
          添加后默认启用
        </label>
        <Button type="submit" icon={<Plus />} disabled={!name || !command} loading={saving}>
          {saving ? '添加中' : '添加本地 MCP'}
        </Button>
      </div>
      {error && (
        <p role="alert" className="wrap-anywhere text-destructive-text text-xs">
          {error}
        </p>
      )}
    </form>
  )
}
