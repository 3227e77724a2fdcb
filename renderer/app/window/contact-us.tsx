/*
 * Shows the contact codes in a popover that follows the pointer. Button and content carry the same
 * two handlers and share one timer: leaving either starts it, entering either stops it.
 */
import { Headset } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button, Popover } from '../../ui'
import { ContactChannels } from './contact-channels'

/** Opens under the pointer. The short wait lets the pointer cross the gap between button and popover. */
export function ContactUs() {
  const [open, setOpen] = useState(false)
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])

  const show = (next: boolean) => {
    // A wait left over from an earlier leave would otherwise shut the popover that was just
    // opened.
    clearTimeout(closing.current)
    setOpen(next)
  }
  const hover = {
    onPointerEnter: () => show(true),
    onPointerLeave: () => {
      clearTimeout(closing.current)
      // Leaving the button and reaching the content 60 ms later keeps it open; after 120 ms it has
      // already closed.
      closing.current = setTimeout(() => setOpen(false), 100)
    },
  }
  return (
    <Popover
      open={open}
      onOpenChange={show}
      label="联系我们"
      side="bottom"
      align="end"
      sideOffset={8}
      keepFocus
      contentProps={hover}
      className="p-4"
      trigger={
        <Button
          {...hover}
          variant="ghost"
          size="sm"
          aria-label="联系我们"
          icon={<Headset />}
          className="w-7 px-0 text-muted-foreground"
        />
      }
    >
      <ContactChannels />
    </Popover>
  )
}
