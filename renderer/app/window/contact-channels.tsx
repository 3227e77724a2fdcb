import dingtalk from './contact-dingtalk.svg'
import wechat from './contact-wechat.svg'

const CHANNELS = [
  { code: wechat, text: '微信联系二维码', caption: '微信公众号' },
  { code: dingtalk, text: '钉钉联系二维码', caption: '钉钉' },
]

/** Two codes to scan. The publisher puts his own pictures in their place. */
export const ContactChannels = () => (
  <div className="flex gap-4">
    {CHANNELS.map(({ code, text, caption }) => (
      <figure key={caption} className="flex flex-col items-center gap-1.5">
        <img src={code} alt={text} className="size-30 rounded-md border bg-white p-1" />
        <figcaption className="text-muted-foreground text-xs">{caption}</figcaption>
      </figure>
    ))}
  </div>
)
