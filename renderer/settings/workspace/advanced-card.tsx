/*
 * Lets the user set or clear a workspace's default folder and switch local MCP servers on or off.
 * Values come from the settings passed in, and changes go straight to the store.
 */
import { Button } from '../../ui'
import { SettingsCard, SettingsRow, SettingsToggle } from '../controls'
import { useTranslation } from '../services/translator'
import { chooseDirectory } from './choose-directory'
import type { CardProps } from './workspace-settings'

/**
 * Calling `setWorkingDirectory` without a path clears it, offered only while one is set.
 * `chooseDirectory` passes on no empty path, so cancelling the chooser leaves the folder as it
 * was.
 */
export function AdvancedCard({ store, settings: { workingDirectory, localMcpEnabled } }: CardProps) {
  const { t } = useTranslation()
  return (
    <SettingsCard>
      <SettingsRow
        label={t('settings.workspace.defaultWorkingDir')}
        description={workingDirectory || t('settings.workspace.defaultWorkingDirDesc')}
      >
        {workingDirectory && (
          <Button size="sm" variant="ghost" onClick={() => store.setWorkingDirectory()}>
            {t('common.clear')}
          </Button>
        )}
        <Button size="sm" onClick={() => chooseDirectory(path => store.setWorkingDirectory(path))}>
          {t('common.change')}
        </Button>
      </SettingsRow>
      <SettingsToggle
        label={t('settings.workspace.localMcpServers')}
        description={t('settings.workspace.localMcpServersDesc')}
        checked={localMcpEnabled}
        onCheckedChange={enabled => store.setLocalMcpEnabled(enabled)}
      />
    </SettingsCard>
  )
}
