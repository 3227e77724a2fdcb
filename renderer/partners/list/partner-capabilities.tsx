/*
 * Turns a partner's apps, connectors and skills into one row of equal chips. The apps come with
 * the partner itself, the other names with the details that load later, so the row can grow while
 * it is on screen.
 */
import type { ReactNode } from 'react'
import { AppGlyph } from '../../shell/app-glyph'
import { isRenderableAppIcon } from '../../shell/picture-address'
import type { WorkspaceAppInstance } from '../../shell/stores/workspace-store'
import { Avatar, Button, Skeleton, Tooltip } from '../../ui'
import type { WorkspaceCardExtras } from './card-details'

/**
 * The apps come first in the list, so with four or more of them no connector or skill gets a
 * picture; those are just counted.
 */
const MAX_CHIPS = 4
const SIZE = 24

interface PartnerCapabilitiesProps {
  apps: readonly WorkspaceAppInstance[]
  extras: WorkspaceCardExtras | undefined
  onSetUp: () => void
}

/** The first apps, connectors and skills as small pictures, so that one sees at a glance what the partner can do. */
export function PartnerCapabilities({ apps, extras, onSetUp }: PartnerCapabilitiesProps) {
  // Connectors and skills come as bare names, so their avatar gets no picture address.
  const letterChip = (title: string) => ({ title, picture: <Avatar name={title} size={SIZE} /> })
  const chips: { title: string; picture: ReactNode }[] = [
    ...apps.map(({ appName, appIcon }) => ({
      title: appName,
      picture: isRenderableAppIcon(appIcon) ? (
        <Avatar name={appName} src={appIcon} size={SIZE} />
      ) : (
        <AppGlyph tiled size={16} className="p-1" />
      ),
    })),
    ...(extras?.connectorNames ?? []).map(letterChip),
    ...(extras?.skillNames ?? []).map(letterChip),
  ]
  // No chips can mean two things: the details are still on their way, or there is nothing set up.
  // The link must wait for the second, or it would flash on each card that loads.
  if (chips.length === 0) {
    if (!extras) return <Skeleton className="h-6 w-20" />
    return (
      <Button variant="link" className="text-muted-foreground text-xs" onClick={onSetUp}>
        尚未配置能力 · 去配置
      </Button>
    )
  }
  // Six chips give four pictures and "+2"; exactly four give no counter.
  return (
    <ul aria-label="能力" className="flex h-6 items-center gap-1.5">
      {chips.slice(0, MAX_CHIPS).map(({ title, picture }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two skills may have one name.
        <Tooltip key={`${index} ${title}`} content={title}>
          <li aria-label={title} className="flex text-muted-foreground">
            {picture}
          </li>
        </Tooltip>
      ))}
      {chips.length > MAX_CHIPS && <li className="text-muted-foreground text-xs">+{chips.length - MAX_CHIPS}</li>}
    </ul>
  )
}
