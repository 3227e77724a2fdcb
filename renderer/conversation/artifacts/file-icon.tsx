import type { CSSProperties } from 'react'
import { Icon } from '../../ui'
import type { ArtifactKind } from './artifact-view'
import { type FileTraits, resolveFileIconName } from './file-icon-name'

export interface FileIconProps extends FileTraits {
  /** Width and height in pixels. */
  size?: number
  className?: string
  style?: CSSProperties
}

/** The picture of a file's type. */
export const FileIcon = ({ size = 20, className, style, ...traits }: FileIconProps) => (
  <Icon name={resolveFileIconName(traits)} width={size} height={size} className={className} style={style} />
)

/** With the file's name, its ending decides before the kind does. */
export const getSessionArtifactKindIcon = (
  kind: ArtifactKind,
  options: Pick<FileIconProps, 'fileName' | 'mimeType' | 'size'> = {},
) => <FileIcon artifactKind={kind} {...options} />
