/*
 * Maps a material type to its label, icon and tint, for the card and the preview alike. A type
 * that is not in the map gets a general label with the look of a document.
 */
import { FileAudio, FileText, FileVideo, Image } from 'lucide-react'

const NEUTRAL_TINT = 'bg-foreground-5 text-muted-foreground'

const TYPE_LOOKS = new Map([
  ['image', { label: '图片', Icon: Image, tint: 'bg-success/10 text-success-text' }],
  ['video', { label: '视频', Icon: FileVideo, tint: 'bg-brand/9 text-brand-text' }],
  ['audio', { label: '音频', Icon: FileAudio, tint: 'bg-warning/11 text-warning-text' }],
  ['document', { label: '文档', Icon: FileText, tint: NEUTRAL_TINT }],
])

export const materialTypeLook = (type: string) =>
  TYPE_LOOKS.get(type) ?? { label: '文件', Icon: FileText, tint: NEUTRAL_TINT }
