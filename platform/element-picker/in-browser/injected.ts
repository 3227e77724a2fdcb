import { startPicker } from './picker'

/** Given by `pickerScript`. */
declare const pickerBinding: string

// This runs among the site's own scripts, which must not find the way to the program.
const report = Reflect.get(window, pickerBinding)
Reflect.deleteProperty(window, pickerBinding)

const obey = report && startPicker(message => report(message).catch(() => {}))
if (obey) addEventListener(`${pickerBinding.slice(0, 12)}-order`, event => obey((event as CustomEvent).detail))
