import type { ComponentProps } from 'react'
import { cn } from '../cn'
import { fieldFocus, fieldLook } from './field-look'

/** Grows with its text; `rows` is the least, a `max-h-…` class the most. */
export function Textarea({ className, rows = 3, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      {...props}
      rows={rows}
      style={{ minHeight: `calc(${rows} * 1.25rem + 0.875rem)`, ...props.style }}
      className={cn(fieldLook, fieldFocus, 'field-sizing-content block resize-none px-2.5 py-1.5', className)}
    />
  )
}
