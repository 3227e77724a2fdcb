import { Image } from 'lucide-react'
import { useContext, useState } from 'react'
import { t } from '../../shell/i18n'
import { Button, hasNetworkPictures } from '../../ui'
import { AnswerContext } from '../markdown/answer-context'

type NetworkPictures = ReturnType<typeof useNetworkPictures>

/** Whether a page may load pictures from the network. One click is for all of the answer that shows it. */
export function useNetworkPictures() {
  const { networkPictures, loadNetworkPictures } = useContext(AnswerContext)
  const [isAgreed, setAgreed] = useState(false)
  return {
    areShown: networkPictures || isAgreed,
    show: () => {
      setAgreed(true)
      loadNetworkPictures()
    },
  }
}

/** Only there for a page that lacks pictures. */
export function LoadPicturesButton({ pictures, html }: { pictures: NetworkPictures; html?: string }) {
  if (pictures.areShown || !html || !hasNetworkPictures(html)) return null
  return (
    <Button variant="ghost" size="sm" icon={<Image />} onClick={pictures.show}>
      {t('preview.loadPictures')}
    </Button>
  )
}
