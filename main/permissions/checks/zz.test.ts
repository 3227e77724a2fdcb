/*
 * Times the Bash check on the texts of `worstTexts` in all twelve combinations of mode, file mode
 * and sandbox status, and prints the 45 slowest, then the result of `measurePermissions`. It
 * expects nothing, so only an exception or the time limit can make it fail.
 */
import { it } from 'vitest'
import { measurePermissions, worstTexts } from '../../../bench/permissions'
import { openCheckedSession } from './testing'
it('x', async () => {
  const s = openCheckedSession()
  const out: [number, string][] = []
  for (const [name, text] of Object.entries(worstTexts())) for (const mode of ['safe', 'ask', 'allow-all'] as const) for (const f of ['default','full-access'] as const) for (const st of ['enforced','degraded'] as const) {
    const go = () => s.check('Bash', { command: text }, { mode, filePermissionMode: f, privateEnvironmentVariableNames: ['KEY'], sandboxStatus: { status: st, backend: 'none', platform: 'linux', reason: '' } })
    const t0 = performance.now(); let r = go(); const first = performance.now() - t0
    // A first run above 200 ms is taken as it is. Otherwise the median of three further runs
    // counts, which leaves out the cost of warming up.
    const d = first > 200 ? [first] : [1,2,3].map(() => { const t = performance.now(); go(); return performance.now() - t }).sort((a, b) => a - b)
    out.push([d[Math.floor(d.length / 2)]!, `${name} ${mode} ${f} ${st} ${r.type}`])
  }
  out.sort((a, b) => b[0] - a[0])
  console.log(out.slice(0, 45).map(([t, n]) => `${t.toFixed(1)} ${n}`).join('\n'))
  s.close()
  console.log(await measurePermissions())
}, 600000)
