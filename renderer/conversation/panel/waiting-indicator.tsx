import './waiting-indicator.css'

export interface LoadingThinkingIndicatorProps {
  label: string
  /** How long it has lasted. It is not read aloud, since it changes each second. */
  seconds?: number
}

/** Stands where the first words of a conversation will come. */
export const LoadingThinkingIndicator = ({ label, seconds }: LoadingThinkingIndicatorProps) => (
  <div role="status" className="flex items-center gap-2 text-muted-foreground text-sm">
    <GridSpinner />
    <span className="animate-[waiting-words_1.4s_ease-in-out_infinite]">
      {label}
      {seconds !== undefined && (
        <span aria-hidden className="tabular-nums">
          {` · ${seconds}s`}
        </span>
      )}
    </span>
  </div>
)

const CELLS = [0, 1, 2].flatMap(row => [0, 1, 2].map(column => ({ row, column })))

const GridSpinner = () => (
  <span aria-hidden className="grid size-3 shrink-0 grid-cols-3 gap-px">
    {CELLS.map(({ row, column }) => (
      <span
        key={`${row}${column}`}
        className="animate-[waiting-dot_1.25s_ease-in-out_infinite] rounded-[1px] bg-accent"
        // The wave runs from the lower left corner to the upper right one.
        style={{ animationDelay: `${(column + 2 - row) / 10}s` }}
      />
    ))}
  </span>
)
