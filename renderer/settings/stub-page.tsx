/*
 * Fills in for a section without its own page, showing its title, its description if not empty,
 * and a note that its settings aren't supported yet.
 */
import { SettingsCard } from './controls'
import { Panel } from './panel'

export const StubSettingsPage = ({ title, description }: { title: string; description: string }) => (
  <Panel title={title}>
    <SettingsCard divided={false} className="px-6 py-10 text-center">
      <h2 className="font-medium text-base">{title}</h2>
      {description && <p className="mt-1 text-sm">{description}</p>}
      <p className="mt-4 text-muted-foreground text-xs">此页面尚未完全迁移，当前版本暂不支持这些设置。</p>
    </SettingsCard>
  </Panel>
)
