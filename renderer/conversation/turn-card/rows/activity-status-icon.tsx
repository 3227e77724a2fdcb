/*
 * Turns the status of a step into a small picture and fades from one to the next. The fade is
 * keyed by the status and waits for the old picture to leave, so a new icon or tool name under the
 * same status is swapped in without a fade. The spinner is shared with rows that draw their own
 * icon.
 */
import { Circle, CircleCheck, CircleX, FilePen, Pencil, Sparkles } from 'lucide-react'
import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import type { ReactNode } from 'react'
import { Spinner } from '../../../ui'
import type { TurnActivity } from '../types'

export interface ActivityStatusIconProps {
  status: TurnActivity['status']
  toolName?: string
  /** A picture's address or an emoji; shown once the call has succeeded. */
  customIcon?: string
  isSkill?: boolean
}

/** How far a step is. A change fades, the first look does not. */
export function ActivityStatusIcon(props: ActivityStatusIconProps) {
  const isStill = useReducedMotion()
  return (
    <span className="inline-flex size-3 shrink-0 items-center justify-center [&_svg]:size-3">
      <AnimatePresence mode="wait" initial={false}>
        <motion.span
          key={props.status}
          initial={{ opacity: 0, scale: 0.8 }}
          animate={{ opacity: 1, scale: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: isStill ? 0 : 0.1 }}
          className="inline-flex"
        >
          {getIcon(props)}
        </motion.span>
      </AnimatePresence>
    </span>
  )
}

/**
 * There is no default: a new status needs a case here, or no picture is drawn for it.
 */
function getIcon({ status, toolName, customIcon, isSkill }: ActivityStatusIconProps): ReactNode {
  switch (status) {
    case 'pending':
      return <Circle className="text-foreground-30" />
    case 'running':
      return <ActivitySpinner />
    case 'backgrounded':
      return <ActivitySpinner className="text-accent" />
    case 'error':
      return <CircleX className="text-muted-foreground" />
    case 'completed':
      // The order ranks the pictures: a custom icon beats those for Edit and Write, which beat the
      // one for skills.
      if (customIcon) return <CustomIcon icon={customIcon} />
      if (toolName === 'Edit') return <Pencil className="text-accent" />
      if (toolName === 'Write') return <FilePen className="text-accent" />
      return isSkill ? <Sparkles className="text-accent" /> : <CircleCheck className="text-success" />
  }
}

/**
 * Length is counted in UTF-16 units, and 8 leaves room for joined emoji: a family of three people
 * takes 2+1+2+1+2 = 8. Anything longer, or with one of these prefixes, becomes an image source.
 */
const CustomIcon = ({ icon }: { icon: string }) =>
  icon.length <= 8 && !/^(?:https?:\/\/|data:)/.test(icon) ? (
    <span className="text-xs leading-none">{icon}</span>
  ) : (
    <img src={icon} alt="" className="size-3 rounded-xs object-contain" />
  )

export const ActivitySpinner = ({ className = 'text-muted-foreground' }: { className?: string }) => (
  <Spinner look="cubes" decorative className={`${className} text-[10px]`} />
)
