import { appendFileSync } from 'node:fs'
import { stringify } from 'csv-stringify/sync'
import type { ResultRow } from '../../../common/apps/executor-contract'
import { textOf } from '../../../common/apps/flow-steps'
import type { FlowStep } from '../../../common/apps/step-kinds'
import { asSpreadsheetText } from '../../../common/spreadsheet-text'
import type { Task } from '../task-file'
import { type ResultFolder, safeName } from './result-folder'

export interface Column {
  name: string
  type: string
}

/** The editor lists a field among the outputs even when it is only a variable, so the flow is asked too. */
export function columnsOf(outputs: Task['outputs'], steps: FlowStep[]): Column[] {
  const all = steps.flatMap(function withInner(step: FlowStep): FlowStep[] {
    return [step, ...step.steps.flatMap(withInner)]
  })
  const sources = all.flatMap(step => [...step.params, ...(step.recordASField ? [{ ...step, name: step.title }] : [])])
  const columns = new Map<string, Column>()
  for (const { name, type, recordASField } of outputs) {
    const own = sources.filter(source => source.name === name)
    const isVariable = own.length > 0 && own.every(source => source.recordASField === 0)
    if (recordASField === 1 && !isVariable && !columns.has(name)) columns.set(name, { name, type })
  }
  return [...columns.values()]
}

/** The rows of a run. They go to a csv file as they come, so that a run that is killed keeps them. */
export class RowStore {
  readonly all: ResultRow[] = []
  /** The result file's name without its ending. */
  readonly stem: string
  private readonly seen = new Set<string>()
  private csvPath?: string
  private written = 0

  constructor(
    readonly columns: Column[],
    private readonly folder: ResultFolder,
    private readonly task: Pick<Task, 'settings' | 'app_name'>,
  ) {
    this.stem = `${safeName(task.settings.saveName.trim() || task.app_name)}_${timeStamp(new Date())}`
  }

  get haveContent(): boolean {
    return this.all.some(row => Object.values(row).some(value => value !== ''))
  }

  /** Nothing comes of a flow without columns, or of a row that is to be there once only. */
  add(values: ReadonlyMap<string, unknown>): ResultRow | null {
    if (this.columns.length === 0) return null
    const row = Object.fromEntries(this.columns.map(({ name, type }) => [name, cellOf(values.get(name), type)]))
    if (this.task.settings.removeDuplicate === 1) {
      const key = JSON.stringify(row)
      if (this.seen.has(key)) return null
      this.seen.add(key)
    }
    this.all.push(row)
    if (this.all.length - this.written >= this.task.settings.saveThreshold) this.append()
    return row
  }

  flush(): void {
    if (this.written < this.all.length) this.append()
  }

  /** Brings the csv file up to date and answers its path. */
  append(): string {
    const lines = this.all.slice(this.written).map(row => this.cellsOf(row))
    const isNew = !this.csvPath
    if (isNew) lines.unshift(this.columns.map(({ name }) => name))
    this.csvPath ??= this.folder.reserve(this.stem, '.csv')
    // The mark tells Excel that this is UTF-8. A lone empty cell without quotes would read as no row at all.
    const format = {
      bom: isNew,
      record_delimiter: '\r\n',
      quoted_match: /[\r\n]/,
      quoted_empty: this.columns.length < 2,
      cast: { string: asSpreadsheetText },
    }
    appendFileSync(this.csvPath, stringify(lines, format))
    this.written = this.all.length
    return this.csvPath
  }

  cellsOf(row: ResultRow): (string | number)[] {
    return this.columns.map(({ name }) => row[name] ?? '')
  }
}

const NUMBER_FORMS = new Map([
  ['int', /^-?\d{1,20}$/],
  ['bigInt', /^-?\d{1,20}$/],
  ['double', /^-?\d{1,20}(\.\d{1,20})?$/],
])

/** "007" and an order number of twenty digits stay texts: as numbers they would be something else. */
function cellOf(value: unknown, type: string): string | number {
  const text = textOf(value)
  if (!NUMBER_FORMS.get(type)?.test(text)) return text
  const digits = text.includes('.') ? text.replace(/\.?0+$/, '') : text
  return String(Number(text)) === digits ? Number(text) : text
}

function timeStamp(time: Date): string {
  const twoDigits = (...parts: number[]) => parts.map(part => String(part).padStart(2, '0')).join('')
  const day = twoDigits(time.getFullYear(), time.getMonth() + 1, time.getDate())
  return `${day}-${twoDigits(time.getHours(), time.getMinutes(), time.getSeconds())}`
}
