/*
 * Draws the form for the robot's switch, client ID and secret, and hands what was typed to the
 * store, which checks and sends it. The typed values are local state, while the status line
 * follows the store as the connection changes.
 */
import { type FormEvent, useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { Button, FormRow, Input, SecretField, StatusDot, Switch } from '../../ui'
import type { ImSettingsStore } from './im-settings-store'

const CONNECTION_LOOKS = {
  connected: { dot: 'succeeded', text: '已连接' },
  connecting: { dot: 'waiting', text: '正在连接' },
  disconnected: { dot: 'stopped', text: '未连接' },
  error: { dot: 'failed', text: '连接失败' },
} as const

/** The robot's keys. Drawn once the stored ones are known. */
export function WorkspaceImSettingsPanel({ store }: { store: ImSettingsStore }) {
  const { channel, connection, busy } = usePageState(store)
  // The stored value is read at the first render only, so this has to be mounted after the channel
  // is known. With no stored channel the form begins off and empty.
  const [enabled, setEnabled] = useState(channel?.enabled ?? false)
  const [clientId, setClientId] = useState(channel?.config.clientId ?? '')
  const [clientSecret, setClientSecret] = useState<string | null>('')
  const saving = busy === 'saving'
  // Undefined while no connection state is known, which leaves the status line empty. Unless
  // connected, an error text takes the place of the label.
  const look = connection && CONNECTION_LOOKS[connection.status]

  const handleSave = async (event: FormEvent) => {
    event.preventDefault()
    // `busy` also covers admitting and removing a sender, so a submit during those is dropped. The
    // secret is emptied after a success only; a refused save leaves it for another try.
    if (!busy && (await store.save({ enabled, clientId, clientSecret }))) setClientSecret('')
  }
  return (
    <form noValidate className="flex flex-col gap-4" onSubmit={handleSave}>
      <FormRow label="启用钉钉机器人" layout="beside">
        <Switch checked={enabled} disabled={saving} onCheckedChange={setEnabled} />
      </FormRow>
      <FormRow label="Client ID">
        <Input
          value={clientId}
          autoComplete="off"
          placeholder="钉钉机器人 Client ID"
          disabled={saving}
          onChange={event => setClientId(event.target.value)}
        />
      </FormRow>
      <FormRow label="Client Secret">
        <SecretField
          saved={channel?.hasClientSecret ?? false}
          value={clientSecret}
          placeholder="钉钉机器人 Client Secret"
          disabled={saving}
          onValueChange={setClientSecret}
        />
      </FormRow>
      <div className="flex items-center gap-4">
        <p role="status" className="wrap-anywhere min-w-0 flex-1">
          {look && (
            <StatusDot status={look.dot} className="whitespace-normal">
              {(connection.status !== 'connected' && connection.error) || look.text}
            </StatusDot>
          )}
        </p>
        <Button type="submit" variant="primary" loading={saving}>
          保存配置
        </Button>
      </div>
    </form>
  )
}
