import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { cn } from '../cn'
import { fieldFocusInside, fieldLook } from './field-look'

export interface InputGroupProps extends ComponentProps<'input'> {
  /** Signs, units and small buttons around the text, inside the frame. */
  before?: ReactNode
  after?: ReactNode
  above?: ReactNode
  below?: ReactNode
  /** Stands in place of the one-line input, such as a frameless textarea. */
  children?: ReactNode
  inputClassName?: string
}

export function InputGroup({
  before,
  after,
  above,
  below,
  children,
  className,
  inputClassName,
  ...input
}: InputGroupProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the frame only hands a click on to its input, which the keyboard reaches itself.
    <div
      className={cn(fieldLook, fieldFocusInside, 'flex min-h-8 flex-col justify-center', className)}
      onMouseDown={focusInput}
    >
      {above && <div className="flex items-center gap-1 px-2.5 pt-1.5 text-muted-foreground">{above}</div>}
      <div className="flex min-w-0 items-center">
        {before && <Addon className="pl-2.5">{before}</Addon>}
        {children ?? (
          <input
            autoComplete="off"
            {...input}
            className={cn('h-7.5 min-w-0 flex-1 bg-transparent px-2.5 outline-none', before && 'pl-2', inputClassName)}
          />
        )}
        {after && <Addon className="pr-1.5">{after}</Addon>}
      </div>
      {below && <div className="flex items-center gap-1 px-2 pb-1.5 text-muted-foreground">{below}</div>}
    </div>
  )
}

const Addon = ({ className, children }: { className: string; children: ReactNode }) => (
  <div className={cn('flex shrink-0 items-center gap-0.5 text-muted-foreground [&>svg]:size-4', className)}>
    {children}
  </div>
)

function focusInput(event: MouseEvent<HTMLDivElement>) {
  if (!(event.target instanceof Element) || event.target.closest('button, a, input, textarea')) return
  event.preventDefault()
  event.currentTarget.querySelector<HTMLElement>('input, textarea')?.focus()
}
