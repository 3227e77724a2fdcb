import { type Ref, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import type { MentionItem } from '../pickers/mention-items'
import type { PlacedTrigger } from './prompt-edits'
import { PromptSurface, type SurfaceOwner } from './prompt-surface'
import type { MentionIndex } from './prompt-text'

export interface PromptEditorHandle {
  /** The text with each chip as its token. */
  getText: () => string
  focus: () => void
  /** Puts a chip in place of a marker and what was typed after it. False when they are gone. */
  pick: (item: MentionItem, trigger: PlacedTrigger) => boolean
  /** Puts a chip at the caret. */
  insert: (item: MentionItem) => void
}

export interface PromptEditorProps extends Pick<SurfaceOwner, 'onChange' | 'onTrigger' | 'onKeyDown'> {
  ref: Ref<PromptEditorHandle>
  value: string
  items: MentionIndex
  placeholder: string
  disabled: boolean
  /** The list that the keys act on, and its chosen row. */
  listId?: string
  activeRowId?: string
}

const look =
  'max-h-44 min-h-16.5 overflow-y-auto px-4 pt-3 pb-1 text-base outline-none **:data-placeholder:before:pointer-events-none **:data-placeholder:before:float-left **:data-placeholder:before:h-0 **:data-placeholder:before:text-muted-foreground/80 **:data-placeholder:before:content-[attr(data-placeholder)]'

/** Where the prompt is written: text with chips that stand for things of the partner. */
export function PromptEditor({ ref, value, items, disabled, ...props }: PromptEditorProps) {
  const host = useRef<HTMLDivElement>(null)
  const surface = useRef<PromptSurface>(null)
  const { placeholder, listId, activeRowId } = props

  const attributes = useEffectEvent(
    (): Record<string, string> => ({
      class: look,
      'aria-label': placeholder || '消息',
      'aria-multiline': 'true',
      ...(disabled && { 'aria-disabled': 'true' }),
      ...(listId && { 'aria-controls': listId }),
      ...(activeRowId && { 'aria-activedescendant': activeRowId }),
    }),
  )
  const getPlaceholder = useEffectEvent(() => placeholder)
  const onChange = useEffectEvent(props.onChange)
  const onTrigger = useEffectEvent(props.onTrigger)
  const onKeyDown = useEffectEvent(props.onKeyDown)
  const open = useEffectEvent((element: HTMLElement, owner: SurfaceOwner) => {
    const opened = new PromptSurface(element, owner, items)
    opened.open(value)
    return opened
  })

  useLayoutEffect(() => {
    if (!host.current) return
    const owner = { attributes, placeholder: getPlaceholder, onChange, onTrigger, onKeyDown }
    const opened = open(host.current, owner)
    surface.current = opened
    return () => {
      surface.current = null
      opened.destroy()
    }
  }, [])

  useLayoutEffect(() => surface.current?.offer(items), [items])
  useLayoutEffect(() => surface.current?.show(value), [value])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the editor reads them itself, and must be told when.
  useLayoutEffect(() => surface.current?.refresh(!disabled), [disabled, placeholder, listId, activeRowId])

  useImperativeHandle(
    ref,
    () => ({
      getText: () => surface.current?.text ?? '',
      focus: () => surface.current?.focus(),
      pick: (item, trigger) => surface.current?.pick(item, trigger) ?? false,
      insert: item => surface.current?.insert(item),
    }),
    [],
  )

  return <div ref={host} />
}
