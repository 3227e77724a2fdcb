import { Switch } from '../../ui'

export interface NamedSwitchProps {
  name: string
  isOn: boolean
  busy?: boolean
  onToggle: (on: boolean) => void
}

/** The switch of a row. It is read aloud as what pressing it does. */
export const NamedSwitch = ({ name, isOn, busy, onToggle }: NamedSwitchProps) => (
  <Switch
    size="sm"
    aria-label={`${isOn ? '关闭' : '开启'}${name}`}
    checked={isOn}
    loading={busy}
    onCheckedChange={onToggle}
  />
)
