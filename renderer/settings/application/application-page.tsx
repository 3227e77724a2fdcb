/*
 * Puts together the page of application settings: three switches that are shown but disabled, then
 * the network and about sections. The page holds no state, and the proxy and about cards get no
 * props because they obtain their own data.
 */
import { Badge } from '../../ui'
import { SettingsCard, SettingsSection, SettingsToggle } from '../controls'
import { Panel } from '../panel'
import { useTranslation } from '../services/translator'
import { AboutCard } from './about-card'
import { ProxyCard } from './proxy-card'

/**
 * NotOffered is a constant defined further down. That works because it is read only when the page
 * is drawn, after the whole module has run; using it while the module loads would throw.
 */
export function AppSettingsPage() {
  const { t } = useTranslation()
  return (
    <Panel title={t('settings.app.title')}>
      <NotOffered
        title={t('settings.notifications.title')}
        label={t('settings.notifications.desktopNotifications')}
        description={t('settings.notifications.desktopNotificationsDesc')}
      />
      <NotOffered
        title={t('settings.power.title')}
        label={t('settings.power.keepScreenAwake')}
        description={t('settings.power.keepScreenAwakeDesc')}
      />
      <NotOffered
        title={t('settings.tools.title')}
        label={t('settings.tools.builtInBrowser')}
        description={t('settings.tools.builtInBrowserDesc')}
      />
      <SettingsSection title={t('settings.network.title')}>
        <ProxyCard />
      </SettingsSection>
      <SettingsSection title={t('settings.about.title')}>
        <AboutCard />
      </SettingsSection>
    </Panel>
  )
}

/** Nothing in the program acts on these switches, so they can't be moved. */
const NotOffered = ({ title, label, description }: Record<'title' | 'label' | 'description', string>) => (
  <SettingsSection title={title} action={<Badge>当前版本暂不支持</Badge>}>
    <SettingsCard>
      <SettingsToggle disabled checked={false} label={label} description={description} />
    </SettingsCard>
  </SettingsSection>
)
