import { type ComponentProps, type ReactNode, useState } from 'react'
import { cn } from '../cn'
import { Popover } from '../layers/popover'
import { fieldFocus, fieldLook } from './field-look'

export interface PickerFieldProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange' | 'type'> {
  icon: ReactNode
  /** The value as people read it; empty shows the placeholder. */
  text: string
  placeholder: string
  open: boolean
  onOpenChange: (open: boolean) => void
  /** What is picked from. It lies beside the field, so it scrolls and closes with the dialog or panel around it. */
  children: ReactNode
}

/** A field that is filled by picking, not by typing. */
export function PickerField({
  icon,
  text,
  placeholder,
  open,
  onOpenChange,
  children,
  className,
  style,
  ...trigger
}: PickerFieldProps) {
  const [home, setHome] = useState<HTMLElement | null>(null)
  return (
    <div className={cn('relative w-full', className)} style={style}>
      <Popover
        open={open}
        onOpenChange={onOpenChange}
        container={home}
        className="p-0"
        label={trigger['aria-label'] ?? placeholder}
        trigger={
          <button
            {...trigger}
            type="button"
            role="combobox"
            aria-expanded={open}
            className={cn(
              fieldLook,
              fieldFocus,
              'flex h-8 select-none items-center gap-2 px-2.5 text-left aria-expanded:border-foreground-30 [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:text-muted-foreground',
            )}
          >
            {icon}
            <span className={cn('truncate', !text && 'text-muted-foreground')}>{text || placeholder}</span>
          </button>
        }
      >
        {children}
      </Popover>
      <div ref={setHome} />
    </div>
  )
}
