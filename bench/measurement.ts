/** One line of `npm run bench`. Lower is better; above the limit the line is marked. */
export interface Measurement {
  name: string
  value: number
  limit: number
  unit: 'ms' | 'times' | 'MB'
}
