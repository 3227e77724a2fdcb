/*
 * Shows the current file permission mode on a button and offers the modes as rows in a popover.
 * One option list supplies the labels, the descriptions and the values reported on a click. The
 * mode itself belongs to the parent: a click only reports the wish, and the button and the tick
 * change when a new `mode` comes in. The component's own state is just whether the popover is
 * open.
 */
import { ShieldAlert, ShieldCheck } from 'lucide-react'
import { useRef, useState } from 'react'
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import { cn } from '../../ui'
import { keepFocus, PickerPopover } from './picker-popover'
import { PickerRow } from './picker-row'

export interface FilePermissionModeOption {
  value: FilePermissionMode
  label: string
  description: string
}

/**
 * Also the fallback for a mode that isn't in the list, so it stands apart from the array.
 */
const DEFAULT_MODE: FilePermissionModeOption = {
  value: 'default',
  label: '默认权限',
  description: '可读普通文件，改动工作区和信任目录之外的先询问',
}

export const FILE_PERMISSION_MODE_OPTIONS: readonly FilePermissionModeOption[] = [
  DEFAULT_MODE,
  { value: 'full-access', label: '全部权限', description: '按当前系统用户权限访问本机路径' },
]

/**
 * Takes any string and still returns an option: `full-access` finds its own entry, while an
 * unknown value gets the default one.
 */
export const getFilePermissionModeMeta = (mode: string): FilePermissionModeOption =>
  FILE_PERMISSION_MODE_OPTIONS.find(({ value }) => value === mode) ?? DEFAULT_MODE

/**
 * Unknown modes get the same icon as `default`, in step with the fallback above.
 */
export const getFilePermissionModeIcon = (mode: string) => (mode === 'full-access' ? ShieldAlert : ShieldCheck)

export interface FileAccessControlProps {
  mode: FilePermissionMode
  onModeChange: (mode: FilePermissionMode) => void
  disabled: boolean
}

/** How far the agent may reach on this computer. Its owner asks before everything is opened. */
export function FileAccessControl({ mode, onModeChange, disabled }: FileAccessControlProps) {
  // Lets a clicked row hand its focus to the button before the mode is reported.
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const { label } = getFilePermissionModeMeta(mode)
  const ModeIcon = getFilePermissionModeIcon(mode)
  return (
    <PickerPopover
      open={open}
      onOpenChange={setOpen}
      label="文件范围"
      content={FILE_PERMISSION_MODE_OPTIONS.map(option => {
        // The capital letter matters: JSX would take a lowercase name for an HTML tag.
        const OptionIcon = getFilePermissionModeIcon(option.value)
        return (
          <PickerRow
            key={option.value}
            icon={<OptionIcon />}
            active={option.value === mode}
            aria-pressed={option.value === mode}
            after={option.value === mode && <span className="pl-3 text-brand">✓</span>}
            onClick={event => {
              // The question that may follow gives the focus back to where it finds it.
              if (event.currentTarget.matches(':focus')) button.current?.focus()
              // Runs for the row that is already active too, so the owner may be told the mode it
              // has.
              onModeChange(option.value)
              setOpen(false)
            }}
          >
            <span className="block">{option.label}</span>
            <span className="block text-muted-foreground text-xs">{option.description}</span>
          </PickerRow>
        )
      })}
    >
      <button
        ref={button}
        type="button"
        aria-label={`文件范围: ${label}`}
        disabled={disabled}
        onMouseDown={keepFocus}
        className={cn(
          'flex h-8 items-center gap-1.5 rounded-full px-2.5 text-sm transition-colors disabled:opacity-45 aria-expanded:bg-hover enabled:hover:bg-hover enabled:active:bg-pressed',
          mode === 'full-access' ? 'text-warning-text' : 'text-info-text',
        )}
      >
        <ModeIcon aria-hidden className="size-4" />
        {label}
      </button>
    </PickerPopover>
  )
}
