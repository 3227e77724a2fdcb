/*
 * Shows the settings controls together in one card, with live state behind them. Several controls
 * share a value on purpose of the wiring: the clickable row and the switch flip the same
 * `checked`, both inputs edit the same `text`, and both menus choose the same `city`. Using one
 * therefore changes its counterpart, and the badge in the section's header follows the option
 * being pointed at.
 */
import { useState } from 'react'
import {
  SettingsCard,
  SettingsCardFooter,
  SettingsInput,
  SettingsMenuSelectRow,
  SettingsRow,
  SettingsSection,
  SettingsToggle,
} from '../../settings/controls'
import { Badge, Button } from '../../ui'
import { Group, LONG_NAME } from './specimen'

/**
 * Values come from the position, `city-0` to `city-8`, so reordering the labels changes which city
 * a value means. With `LONG_NAME` there are nine options, one more than the eight named in the
 * searchable row's description.
 */
const CITIES = ['北京', '上海', '广州', '深圳', '杭州', '成都', '武汉', '西安', LONG_NAME].map((label, place) => ({
  value: `city-${place}`,
  label,
  description: `第 ${place + 1} 个办事处`,
}))

export function SettingsControls() {
  const [checked, setChecked] = useState(true)
  const [text, setText] = useState('correct horse')
  const [city, setCity] = useState('')
  // Undefined means that no option is pointed at, and the badge then falls back to its own text.
  const [pointedAt, setPointedAt] = useState<string>()
  // Spread into both menus. The short one offers only `city-0` to `city-2`, so after a choice of
  // `city-5` in the long one it holds a value that is not among its options.
  const select = { value: city, onValueChange: setCity, onHover: setPointedAt }
  return (
    <Group id="settings-controls" title="设置控件">
      <div className="max-w-150">
        <SettingsSection title="分组" description="分组的说明" action={<Badge>{pointedAt ?? '未指向选项'}</Badge>}>
          <SettingsCard>
            <SettingsRow label="带操作的行" description={LONG_NAME} action={<Button size="sm">更改</Button>} />
            <SettingsRow label="可点击的行" onClick={() => setChecked(!checked)} />
            <SettingsToggle
              label="开关"
              description="点击文字也会切换"
              checked={checked}
              onCheckedChange={setChecked}
            />
            <SettingsToggle label="停用的开关" disabled checked={false} />
            <SettingsMenuSelectRow {...select} label="少量选项" options={CITIES.slice(0, 3)} />
            <SettingsMenuSelectRow
              {...select}
              label="可搜索的选项"
              description="超过八项时出现搜索框"
              options={CITIES}
            />
            <SettingsInput inCard label="口令" type="password" value={text} onChange={setText} />
            <SettingsInput
              inCard
              label="地址"
              description="带错误和操作"
              error="URL 格式无效"
              action={<Button>测试</Button>}
              value={text}
              onChange={setText}
            />
            <SettingsCardFooter>
              <Button size="sm" variant="primary">
                应用
              </Button>
            </SettingsCardFooter>
          </SettingsCard>
        </SettingsSection>
      </div>
    </Group>
  )
}
