import type { LoadedSource } from '../../../common/sources/source-types'
import { isPictureAddress } from '../../shell/picture-address'
import { Avatar, cn } from '../../ui'

const SIZES = { xs: 20, sm: 24, md: 32, lg: 40, xl: 48 }

export interface SourceAvatarProps {
  source: { config: Partial<Pick<LoadedSource['config'], 'name' | 'icon' | 'isAuthenticated' | 'connectionStatus'>> }
  size?: keyof typeof SIZES
  /** Fills the box around it in place of a fixed size. */
  fluid?: boolean
  /** Adds a dot that is green while the source is connected. */
  showStatus?: boolean
  className?: string
}

/** An ornament beside a source's name: its picture, its sign, or the name's first letter. */
export function SourceAvatar({ source, size = 'sm', fluid = false, showStatus = false, className }: SourceAvatarProps) {
  const { name = '', isAuthenticated, connectionStatus } = source.config
  const icon = source.config.icon?.trim()
  const isPicture = isPictureAddress(icon)
  const isConnected = isAuthenticated || connectionStatus === 'connected'
  return (
    <span aria-hidden className={cn('relative inline-flex shrink-0', fluid && 'size-full', className)}>
      <Avatar
        name={isPicture ? name : icon || name}
        src={isPicture ? icon : undefined}
        size={SIZES[size]}
        className={fluid ? 'size-full!' : undefined}
      />
      {showStatus && (
        <span
          className={cn(
            'absolute -right-0.5 -bottom-0.5 size-2 rounded-full ring-2 ring-background',
            isConnected ? 'bg-success' : 'bg-foreground-30',
          )}
        />
      )}
    </span>
  )
}

const CLI_CONNECTOR_SIGNS: Readonly<Record<string, string>> = { dingtalk: '钉', feishu: '飞' }

/** The sign of a command-line connector; an empty place for one that is not known. */
export function CliConnectorIcon({ connectorId, size = 'md' }: { connectorId: string; size?: keyof typeof SIZES }) {
  const sign = CLI_CONNECTOR_SIGNS[connectorId]
  if (!sign) return <span aria-hidden className="shrink-0" style={{ width: SIZES[size] }} />
  return <Avatar name={sign} size={SIZES[size]} />
}
