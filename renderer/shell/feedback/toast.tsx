import { CircleAlert, CircleCheck, CircleX, Info } from 'lucide-react'
import type { MouseEvent } from 'react'
import { Toaster as Host, type ToasterProps, toast } from 'sonner'
import { cutText } from '../../../common/cut-text'
import { Spinner } from '../../ui'

const icons = {
  success: <CircleCheck className="size-4 text-success" />,
  info: <Info className="size-4 text-info" />,
  warning: <CircleAlert className="size-4 text-warning" />,
  error: <CircleX className="size-4 text-destructive" />,
  loading: <Spinner decorative className="size-4 text-muted-foreground" />,
}

type Kind = 'success' | 'error' | 'warning' | 'info'

interface Action {
  label: string
  onClick: () => void
}

interface LoadingOptions {
  id?: string | number
  duration?: number
}

/** What a service answers may be a whole page. */
const LONGEST_TEXT = 1_000

// Client and page often report the same failure; people need to read it once.
const show = (kind: Kind) => (given: string) => {
  const text = cutText(given, LONGEST_TEXT)
  if (toast.getToasts().some(shown => 'title' in shown && shown.title === text)) return
  toast[kind](text, { duration: kind === 'error' || kind === 'warning' ? 6000 : 3500 })
}

/** Short notices for what the page itself does not show. */
export const appToast = {
  success: show('success'),
  error: show('error'),
  warning: show('warning'),
  info: show('info'),
  /** For what happened while nobody looked. Stays until it is dismissed, also by its text; the action leaves it. */
  lastingWarning: (text: string, action?: Action) => {
    const button = action && {
      label: action.label,
      onClick(event: MouseEvent) {
        event.preventDefault()
        action.onClick()
      },
    }
    toast.warning(text, { id: text, duration: Number.POSITIVE_INFINITY, action: button })
  },
  /** For the end of long work. Stays long enough to take the way that it offers. */
  finished: (text: string, action: Action) => {
    toast.success(text, { duration: 10_000, action })
  },
  /** Stays for `duration` milliseconds, otherwise until it is dismissed. */
  loading: (text: string, { id, duration = Number.POSITIVE_INFINITY }: LoadingOptions = {}) =>
    // The library's own kind for this has no close button.
    toast.message(text, { id, duration, icon: icons.loading }),
  dismiss: (id: string | number) => {
    toast.dismiss(id)
  },
}

const classNames = {
  toast:
    'window-no-drag flex w-(--width) items-start gap-2.5 rounded-lg border bg-background py-2.5 font-sans pr-9 pl-3.5 text-foreground text-sm shadow-layer',
  icon: 'flex h-5 shrink-0 items-center',
  content: 'min-w-0 flex-1',
  title: 'max-h-30 overflow-y-auto wrap-anywhere',
  actionButton: 'shrink-0 rounded-sm font-medium text-brand-text hover:underline',
  closeButton:
    'absolute top-2 right-2 flex size-6 items-center justify-center rounded-md text-muted-foreground hover:bg-hover hover:text-foreground [&_svg]:size-3.5',
}

/** Below the headers of window and page, whose buttons stay free. */
const BELOW_HEADERS = 96

/** Takes clicks everywhere, though the header moves the window. */
export const Toaster = ({ theme = 'system', position = 'top-center', ...props }: ToasterProps) => (
  <Host
    theme={theme}
    position={position}
    closeButton
    expand
    visibleToasts={5}
    icons={icons}
    offset={BELOW_HEADERS}
    mobileOffset={{ top: BELOW_HEADERS }}
    gap={8}
    containerAriaLabel="通知"
    toastOptions={{ unstyled: true, classNames, closeButtonAriaLabel: '关闭通知' }}
    className="window-no-drag"
    {...props}
  />
)
