import { getMentionIconSvg } from '../../../conversation/panel/mention-icons'
import { isPictureAddress } from '../../../shell/picture-address'
import type { ChipFields } from './prompt-text'

/** A chip as it stands in the text. Label and address come from outside and are never read as markup. */
export function createChipElement(chip: ChipFields): HTMLElement {
  const element = document.createElement('span')
  element.contentEditable = 'false'
  element.className =
    'mx-px inline-flex max-w-70 select-none items-center gap-1 rounded-md bg-brand/9 px-1.5 align-bottom font-medium text-brand-text'
  for (const [name, value] of Object.entries(chip)) if (value) element.dataset[name] = value

  const label = document.createElement('span')
  label.className = 'truncate'
  label.textContent = chip.mentionTitle || '产物'
  element.title = label.textContent
  element.append(createPicture(chip), label)
  return element
}

function createPicture({ mentionType, mentionIcon }: ChipFields): HTMLElement {
  const glyph = document.createElement('span')
  glyph.className = 'inline-flex size-3.5 shrink-0 [&_svg]:size-full'
  glyph.ariaHidden = 'true'
  // Our own markup, without anything of the chip in it.
  glyph.innerHTML = getMentionIconSvg(mentionType)
  if (!isPictureAddress(mentionIcon)) return glyph

  const picture = document.createElement('img')
  picture.className = 'size-3.5 shrink-0 rounded-sm object-cover'
  picture.alt = ''
  picture.draggable = false
  picture.onerror = () => picture.replaceWith(glyph)
  picture.src = mentionIcon
  return picture
}
