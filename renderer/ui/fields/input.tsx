/*
 * A framed one-line input; callers may override `autoComplete`, while their classes join the
 * shared look.
 */
import type { ComponentProps } from 'react'
import { cn } from '../cn'
import { fieldFocus, fieldLook } from './field-look'

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input autoComplete="off" {...props} className={cn(fieldLook, fieldFocus, 'h-8 px-2.5', className)} />
}
