/** What `Field` knows: the run's variables, and on top of them whatever its steps have read so far. */
export class FieldValues extends Map<string, unknown> {
  constructor(private readonly variables: ReadonlyMap<string, unknown>) {
    super(variables)
  }

  /** The variables stay: whoever started the run has given them once. */
  override clear(): void {
    super.clear()
    for (const [name, value] of this.variables) this.set(name, value)
  }
}
