import type { ComponentProps } from 'react'

const addresses = new Map<string, string>()

/** Makes pictures known under "collection:name". */
export function registerIcons(collection: string, pictures: Record<string, string>) {
  for (const [name, address] of Object.entries(pictures)) addresses.set(`${collection}:${name}`, address)
}

export interface IconProps extends Omit<ComponentProps<'img'>, 'src' | 'alt'> {
  /** Collection, colon, name. An unknown name draws an empty place of the same size. */
  name: string
  /** Read aloud; without one the picture is an ornament. */
  label?: string
}

/** A picture with colours of its own, such as a file type. One-coloured signs come from lucide-react. */
export function Icon({ name, label = '', width = 16, height = width, ...props }: IconProps) {
  const address = addresses.get(name)
  if (!address) return <span className="inline-block shrink-0" style={{ width, height }} />
  return <img draggable={false} {...props} src={address} alt={label} width={width} height={height} />
}
