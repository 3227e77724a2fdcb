import { spawn } from 'node:child_process'
import { it } from 'vitest'
import { startTestProgram } from './testing/test-program'
it('b', async () => {
  const p = await startTestProgram(...Array.from({ length: 60 }, () => 'ok'))
  const med = (a: number[]) => a.sort((x, y) => x - y)[Math.floor(a.length / 2)]
  const ours: number[] = [], bare: number[] = []
  for (let i = 0; i < 15; i++) {
    let t = performance.now(); let n = p.model.requests.length
    await p.ask('hi'); ours.push(p.model.requests[n]!.arrivedAt - t)
    t = performance.now(); n = p.model.requests.length
    await new Promise(r => spawn(process.execPath, ['-e', `fetch('${p.model.url}/v1/messages',{method:'POST',body:JSON.stringify({model:'m',messages:[{role:'user',content:'x'}]})})`]).on('exit', r))
    bare.push(p.model.requests[n]!.arrivedAt - t)
  }
  console.log('ours', med(ours), 'bare', med(bare), med(ours)! / med(bare)!)
  await p.close()
})
