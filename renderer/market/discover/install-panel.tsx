/*
 * Draws an install from its props alone: a header for the template, a bar with its percentage, a
 * row for each step and a closing line. It starts nothing and keeps no progress of its own;
 * wording and figures come from the helpers in install-progress. When the caller passes changed
 * steps, marks and texts animate to their new form unless the user prefers reduced motion. An
 * error outranks running, both in the colours and in the closing line.
 */
import { Circle, CircleAlert, CircleCheck } from 'lucide-react'
import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import type { InstallDisplayStep, InstallStepStatus } from '../../shell/partner-creation/install-steps'
import { Avatar, Badge, cn, EllipsisText, Progress, Spinner } from '../../ui'
import {
  clampPercent,
  getFooterText,
  getStatBadges,
  getStepDescription,
  getStepTitle,
  type TemplateStats,
} from './install-progress'

export interface DigitalHumanInstallPanelProps {
  steps: readonly InstallDisplayStep[]
  /**
   * Rounded and held between 0 and 100 before use, so 104.2 shows as 100 and NaN as 0.
   */
  percent: number
  running?: boolean
  /**
   * The caller's word and not read from the steps: a row in error does not turn the bar red by
   * itself.
   */
  hasError?: boolean
  /**
   * Without a name the whole header is left out, and icon, description and badges with it.
   */
  templateName?: string
  templateDescription?: string
  templateIcon?: string
  templateStats?: TemplateStats
  /**
   * Matters only while running without an error. Both 0 and undefined give a closing line without
   * a number.
   */
  estimatedSecondsLeft?: number
  className?: string
}

/**
 * The satisfies clause makes the compiler ask for a look for every status, while the literal types
 * stay exact. A status added to the union fails the type check until it has an entry here.
 */
const LOOKS = {
  pending: { mark: <Circle className="size-4 text-foreground-30" />, row: 'text-muted-foreground' },
  running: { mark: <Spinner decorative className="size-4" />, row: 'bg-brand/5 text-brand-text' },
  done: { mark: <CircleCheck className="size-4 text-success" />, row: '' },
  error: { mark: <CircleAlert className="size-4" />, row: 'bg-destructive/6 text-destructive-text' },
} satisfies Record<InstallStepStatus, unknown>

/** Shows how far a template's installation has come. The steps are the caller's. */
export function DigitalHumanInstallPanel(props: DigitalHumanInstallPanelProps) {
  const { steps, running, hasError, templateName } = props
  const percent = clampPercent(props.percent)
  return (
    <div className={cn('flex flex-col gap-4', props.className)}>
      {templateName && (
        <div className="flex gap-3 rounded-lg bg-foreground-3 p-3">
          <Avatar name={templateName} src={props.templateIcon} size={44} />
          <div className="min-w-0 flex-1">
            <EllipsisText className="font-medium text-base">{templateName}</EllipsisText>
            <EllipsisText lines={2} className="text-muted-foreground text-xs">
              {props.templateDescription}
            </EllipsisText>
            <div className="mt-2 flex flex-wrap gap-1.5 empty:hidden">
              {getStatBadges(props.templateStats).map(({ key, label, count }) => (
                <Badge key={key} tone="outline" className="bg-background">
                  {label} {count}
                </Badge>
              ))}
            </div>
          </div>
        </div>
      )}
      <div className="flex items-center gap-3">
        <Progress
          label="安装进度"
          value={percent}
          className={cn('*:duration-500', hasError ? '*:bg-destructive' : running && 'motion-safe:*:animate-shimmer')}
        />
        <span
          className={cn(
            'w-10 shrink-0 text-right font-medium tabular-nums',
            hasError ? 'text-destructive-text' : 'text-brand-text',
          )}
        >
          {percent}%
        </span>
      </div>
      <ol>
        {steps.map((step, index) => (
          <StepRow key={step.key} step={step} isLast={index === steps.length - 1} />
        ))}
      </ol>
      <div className={cn('border-t pt-3 text-xs', hasError ? 'text-destructive-text' : 'text-muted-foreground')}>
        <SwapText text={getFooterText(steps, props)} />
      </div>
    </div>
  )
}

/**
 * One step, with a thin line down to the next; the last row has none. The mark is keyed by status,
 * so React mounts a new element at each change and the entrance animation plays again. Without
 * that key only the icon would be swapped.
 */
function StepRow({ step, isLast }: { step: InstallDisplayStep; isLast: boolean }) {
  // With reduced motion the mark's initial prop becomes false, which makes motion start at the end
  // values and skip the entrance.
  const isStill = useReducedMotion()
  const { mark, row } = LOOKS[step.status]
  return (
    <li
      aria-current={step.status === 'running' ? 'step' : undefined}
      className={cn('relative flex gap-3 rounded-lg px-3 py-2 transition-colors', row)}
    >
      {!isLast && (
        <span
          className={cn(
            'absolute top-8 -bottom-1 left-[19.5px] w-px',
            step.status === 'done' ? 'bg-success/50' : 'bg-border',
          )}
        />
      )}
      <motion.span
        key={step.status}
        initial={!isStill && { opacity: 0, scale: 0.6 }}
        animate={{ opacity: 1, scale: 1 }}
        transition={{ duration: 0.18 }}
        className="flex h-5 items-center"
      >
        {mark}
      </motion.span>
      <div className="min-w-0 flex-1">
        <SwapText text={getStepTitle(step)} className={cn(step.status !== 'pending' && 'font-medium')} />
        <SwapText
          text={getStepDescription(step)}
          className={cn('text-xs', step.status === 'done' && 'text-muted-foreground')}
        />
      </div>
    </li>
  )
}

/** The old text leaves upwards while the new one comes from below. */
function SwapText({ text, className }: { text: string; className?: string }) {
  // The early return is allowed because no other hook follows in this component.
  if (useReducedMotion()) return <p className={className}>{text}</p>
  // Both texts lie in the same grid cell, so they overlap while one fades out and the other in,
  // instead of standing one below the other. The text is the key: an unchanged text does not move.
  // With initial set to false the first text appears without animation.
  return (
    <div className={cn('grid', className)}>
      <AnimatePresence initial={false}>
        <motion.p
          key={text}
          initial={{ opacity: 0, y: 6 }}
          animate={{ opacity: 1, y: 0 }}
          exit={{ opacity: 0, y: -6 }}
          transition={{ duration: 0.2 }}
          className="col-start-1 row-start-1"
        >
          {text}
        </motion.p>
      </AnimatePresence>
    </div>
  )
}
