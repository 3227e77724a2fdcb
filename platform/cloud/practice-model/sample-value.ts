/** The plainest value that a JSON schema allows, as far as the common keywords go. */
export function sampleValue(schema: unknown): unknown {
  if (typeof schema !== 'object' || schema === null) return '练习'
  const { type, properties, required, items, minItems, minimum, ...rest } = schema as Record<string, unknown>
  // Fixed values come before `type`: a `const` wins, then the first of an enum.
  if ('const' in rest) return rest.const
  if (Array.isArray(rest.enum)) return rest.enum[0]
  // The first variant of `anyOf` is taken, or of `oneOf` if `anyOf` has none.
  const [variant] = [rest.anyOf, rest.oneOf].flatMap(variants => (Array.isArray(variants) ? variants : []))
  if (variant) return sampleValue(variant)
  switch (Array.isArray(type) ? type[0] : type) {
    case 'object': {
      const fields = Object(properties) as Record<string, unknown>
      const names = Array.isArray(required) ? required.map(String) : []
      // Optional fields are left out. A required name without a schema gets the default text.
      return Object.fromEntries(names.map(name => [name, sampleValue(fields[name])]))
    }
    case 'array':
      // Without `minItems` the array is empty; with 2 it holds two samples.
      return Array.from({ length: Number(minItems) || 0 }, () => sampleValue(items))
    case 'number':
    case 'integer':
      return Number(minimum) || 0
    case 'boolean':
      return false
    case 'null':
      return null
    default:
      return '练习'
  }
}
