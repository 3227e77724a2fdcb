import { Image } from 'lucide-react'
import { useContext, useMemo, useState } from 'react'
import { t } from '../../shell/i18n'
import { Button, findPictureHosts, Menu } from '../../ui'
import { AnswerContext } from '../markdown/answer-context'

/** The hosts from which a page may load pictures: those to which the reader agrees here or in the answer around it. */
export function useNetworkPictures(html = '') {
  const { pictureHosts, loadPicturesOf } = useContext(AnswerContext)
  const [agreed, setAgreed] = useState<readonly string[]>([])
  const wanted = useMemo(() => findPictureHosts(html), [html])
  const isAgreed = (host: string) => pictureHosts === 'all' || pictureHosts.has(host) || agreed.includes(host)
  return {
    hosts: wanted.filter(isAgreed),
    /** For another page of the same answer. */
    hostsOf: (other: string) => findPictureHosts(other).filter(isAgreed),
    missing: wanted.filter(host => !isAgreed(host)),
    show: (host: string) => {
      setAgreed([...agreed, host])
      loadPicturesOf(host)
    },
  }
}

/** Only there for a page that lacks pictures. Where they come from several hosts, each is asked for by itself. */
export function LoadPicturesButton({
  pictures: { missing, show },
}: {
  pictures: ReturnType<typeof useNetworkPictures>
}) {
  const [first] = missing
  if (!first) return null
  const look = { variant: 'ghost', size: 'sm', icon: <Image />, children: t('preview.loadPictures') } as const
  if (missing.length === 1) return <Button {...look} title={first} onClick={() => show(first)} />
  return (
    <Menu
      align="end"
      trigger={<Button {...look} />}
      entries={missing.map(host => ({ label: host, keepOpen: true, onSelect: () => show(host) }))}
    />
  )
}
