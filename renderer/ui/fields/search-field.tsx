import { Search, X } from 'lucide-react'
import { useRef } from 'react'
import { IconButton } from '../actions/icon-button'
import { InputGroup } from './input-group'

export interface SearchFieldProps {
  value: string
  onValueChange: (value: string) => void
  placeholder?: string
  /** Read aloud; the placeholder unless given. */
  label?: string
  /** For lists that are searched only on Enter. */
  onSearch?: () => void
  /** An input method has begun or ended a word. The letters in between are not yet what the user means. */
  onComposingChange?: (composing: boolean) => void
  clearLabel?: string
  disabled?: boolean
  autoFocus?: boolean
  className?: string
}

export function SearchField({
  value,
  onValueChange,
  placeholder = '搜索',
  label = placeholder,
  onSearch,
  onComposingChange,
  clearLabel = '清空搜索',
  className,
  ...props
}: SearchFieldProps) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <InputGroup
      {...props}
      ref={input}
      type="search"
      aria-label={label}
      placeholder={placeholder}
      value={value}
      onChange={event => onValueChange(event.target.value)}
      onCompositionStart={() => onComposingChange?.(true)}
      onCompositionEnd={() => onComposingChange?.(false)}
      onKeyDown={event => {
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter' && onSearch) {
          event.preventDefault()
          onSearch()
        }
        // The first Escape empties the field, the next one belongs to the layer around it.
        if (event.key === 'Escape' && value) {
          event.stopPropagation()
          event.nativeEvent.stopImmediatePropagation()
          onValueChange('')
        }
      }}
      before={<Search />}
      after={
        value && !props.disabled ? (
          <IconButton
            size="xs"
            label={clearLabel}
            icon={<X />}
            onClick={() => {
              onValueChange('')
              input.current?.focus()
            }}
          />
        ) : undefined
      }
      className={className}
    />
  )
}
