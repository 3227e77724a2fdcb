/*
 * Shows the running version and, on the desktop, the progress of an update from check to download
 * to restart. State and actions alike come from useUpdateChecker; the card keeps nothing itself
 * and only picks the rows that fit.
 */
import { pageGlobals } from '../../shell/bridge/bridge'
import { Button, Spinner } from '../../ui'
import { SettingsCard, SettingsRow } from '../controls'
import { useTranslation } from '../services/translator'
import { useUpdateChecker } from '../services/updates'

/**
 * The button stays enabled in look while a check runs, since loading already marks it as busy; it
 * is disabled only when no check is possible and none is running.
 */
export function AboutCard() {
  const { t } = useTranslation()
  const updates = useUpdateChecker()
  // The download text and the restart button both name the new version, so neither is shown until
  // it is known.
  const { currentVersion, latestVersion: version } = updates.updateInfo
  // Where the page has no desktop settings API the chain gives undefined, which counts as not
  // being on the desktop. Only the version row is left then.
  const isDesktop = pageGlobals().desktopSettingsApi?.getRuntimeEnvironment() === 'desktop'
  return (
    <SettingsCard>
      <SettingsRow label={t('settings.about.version')}>
        <span className="text-muted-foreground text-sm tabular-nums">{currentVersion || t('common.loading')}</span>
        {isDesktop && updates.isDownloading && version && (
          <span className="flex items-center gap-1.5 text-muted-foreground text-sm tabular-nums">
            <Spinner decorative />
            {t('settings.about.downloading', { version, percent: updates.downloadProgress })}
          </span>
        )}
      </SettingsRow>
      {isDesktop && (
        <SettingsRow wraps label={t('settings.about.checkForUpdates')} description={updates.statusText}>
          <Button
            size="sm"
            loading={updates.isChecking}
            disabled={!updates.canCheck && !updates.isChecking}
            onClick={updates.checkForUpdates}
          >
            {updates.isChecking ? t('common.checking') : t('settings.about.checkNow')}
          </Button>
        </SettingsRow>
      )}
      {isDesktop && updates.isReadyToInstall && version && (
        <SettingsRow label={t('settings.about.updateReady')}>
          <Button size="sm" variant="primary" onClick={updates.installUpdate}>
            {t('settings.about.restartToUpdate', { version })}
          </Button>
        </SettingsRow>
      )}
    </SettingsCard>
  )
}
