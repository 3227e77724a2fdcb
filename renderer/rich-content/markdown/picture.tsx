import { Image } from 'lucide-react'
import { type ComponentProps, type ReactNode, useContext, useEffect, useState } from 'react'
import { resolveMarkdownLinkTarget } from '../links/link-target'
import { usePlatform } from '../platform'
import { AnswerContext } from './answer-context'

type PictureProps = Pick<ComponentProps<'img'>, 'alt' | 'title' | 'width' | 'height'> & { src: string }

/** A picture of a text. One from the network waits for a click on one of its host: its address may carry something out. */
export function Picture({ src, ...props }: PictureProps) {
  const { pictureHosts, loadPicturesOf } = useContext(AnswerContext)
  if (/^\s*(?:data|blob):/i.test(src)) return <Shown src={src} {...props} />
  const host = networkHost(src)
  if (host && (pictureHosts === 'all' || pictureHosts.has(host)))
    return <Shown src={src} referrerPolicy="no-referrer" {...props} />
  if (host)
    return (
      <button
        type="button"
        className="picture-tile"
        title={src}
        onClick={event => {
          // The picture may lie in a link.
          event.preventDefault()
          event.stopPropagation()
          loadPicturesOf(host)
        }}
      >
        <TileText alt={props.alt}>{host}</TileText>
      </button>
    )
  const target = resolveMarkdownLinkTarget(src)
  return target.kind === 'file' ? <FilePicture path={target.path} {...props} /> : <Tile {...props} />
}

function networkHost(src: string): string | undefined {
  if (!/^\s*(?:https?:|[/\\]{2})/i.test(src)) return undefined
  // As the browser reads it, for which "https:a.example" is an address and "http:a.example" a path of this page.
  return URL.parse(src.trim(), globalThis.location?.href ?? 'http://localhost')?.host || src
}

function FilePicture({ path, ...props }: Omit<PictureProps, 'src'> & { path: string }) {
  const { onReadFileDataUrl } = usePlatform()
  const [source, setSource] = useState<string>()
  useEffect(() => {
    // Asking for a path like this makes Windows sign in at a foreign machine.
    if (!onReadFileDataUrl || /^[/\\]{2}/.test(path)) return
    let gone = false
    onReadFileDataUrl(path).then(
      url => gone || setSource(url),
      () => gone || setSource(undefined),
    )
    return () => {
      gone = true
    }
  }, [path, onReadFileDataUrl])
  return source ? <Shown src={source} {...props} /> : <Tile {...props} name={path.split(/[/\\]/).at(-1)} />
}

function Shown({ alt = '', ...props }: ComponentProps<'img'>) {
  const [failedSource, setFailedSource] = useState<string>()
  return failedSource === props.src ? (
    <Tile alt={alt} title={props.title} />
  ) : (
    <img {...props} alt={alt} onError={() => setFailedSource(props.src)} />
  )
}

const Tile = ({ alt, title, name }: Pick<PictureProps, 'alt' | 'title'> & { name?: string }) => (
  <span className="picture-tile" title={title}>
    <TileText alt={alt}>{name}</TileText>
  </span>
)

const TileText = ({ alt, children }: { alt?: string; children?: ReactNode }) => (
  <>
    <Image aria-hidden className="size-4" />
    {alt && <span>{alt}</span>}
    {children && <span className="picture-source">{children}</span>}
  </>
)
