/*
 * Edits a version as three number inputs with dots between them. It keeps no state: a change
 * replaces one part, joins all three again and reports the text, unless that falls below
 * minVersion.
 */
import { Fragment } from 'react'
import { ControlGroup, TaskFlowNumberInput } from '../../forms/kit/controls'
import { compareVersions, HIGHEST_VERSION_PART, readVersion } from './version'

export interface VersionInputProps {
  value?: string
  onChange?: (version: string) => void
  /** A change that leads below it is ignored. */
  minVersion?: string
}

const PART_NAMES = ['主版本号', '次版本号', '修订号']

/**
 * Cuts off fractions and keeps a part between 0 and 99: 120.7 becomes 99, and -3 becomes 0.
 */
const bounded = (part: number) => Math.max(0, Math.min(Math.trunc(part), HIGHEST_VERSION_PART))

export function VersionInput({ value, onChange, minVersion, ...group }: VersionInputProps) {
  const parts = readVersion(value || '1.0.0').map(bounded)
  const change = (place: number, part: number | null) => {
    // An input without a number counts as 0. With 1.2.3, a 5 at place 1 gives 1.5.3.
    const version = parts.with(place, bounded(part ?? 0)).join('.')
    if (!minVersion || compareVersions(version, minVersion) >= 0) onChange?.(version)
  }
  return (
    <ControlGroup {...group} className="flex items-baseline gap-1.5">
      {PART_NAMES.map((name, place) => (
        <Fragment key={name}>
          {place > 0 && '.'}
          <TaskFlowNumberInput
            aria-label={name}
            min={0}
            max={HIGHEST_VERSION_PART}
            className={place === 2 ? 'w-20' : 'w-16'}
            value={String(parts[place])}
            onChange={part => change(place, part)}
          />
        </Fragment>
      ))}
    </ControlGroup>
  )
}
