/*
 * Offers a switch for the sources that the workspace enables by default. What exists comes from
 * the store's state and what is on from the slugs in the settings, so a click goes to the store
 * and the switch moves when changed settings come back.
 */
import type { LoadedSource } from '../../../common/sources/source-types'
import { getConnectorFault } from '../../shell/connectors'
import { usePageState } from '../../shell/stores/page-store'
import { EmptyLine, SettingsCard, SettingsToggle } from '../controls'
import { useTranslation } from '../services/translator'
import { isLocalMcpSource } from './local-mcp-text'
import type { CardProps } from './workspace-settings'

export function SourcesCard({ store, settings }: CardProps) {
  const { t } = useTranslation()
  // Filtered outside the selector, which so returns the store's own array and not a new one each
  // time. If all sources are stdio servers, the card shows the empty line.
  const sources = usePageState(store, state => state.sources).filter(source => !isLocalMcpSource(source))
  return (
    <SettingsCard>
      {sources.length === 0 && <EmptyLine>{t('settings.workspace.noSourcesConfigured')}</EmptyLine>}
      {sources.map(source => {
        const { slug, name, tagline } = source.config
        // A fault takes the place of the tagline, but the switch can still be used.
        const fault = getConnectorFault(source)
        return (
          <SettingsToggle
            key={slug}
            label={
              <span className="flex gap-2">
                <SourceAvatar source={source} />
                {name}
              </span>
            }
            description={fault ? <span className="text-destructive-text">{fault}</span> : tagline}
            checked={settings.enabledSourceSlugs.includes(slug)}
            onCheckedChange={enabled => store.setSourceEnabled(slug, enabled)}
          />
        )
      })}
    </SettingsCard>
  )
}

/**
 * Spreading splits the name by code points, so a leading emoji is not cut in half. 'mail' gives
 * "M", a missing name "?", and an empty one no letter.
 */
const SourceAvatar = ({ source }: { source: LoadedSource }) => (
  <span
    aria-hidden
    className="mt-0.5 flex size-4 shrink-0 items-center justify-center rounded-sm bg-foreground-10 text-[10px] text-muted-foreground leading-none"
  >
    {[...(source.config.name ?? '?')][0]?.toUpperCase()}
  </span>
)
