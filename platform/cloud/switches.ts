import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import type { PracticeModel } from './practice-model/practice-model'
import type { Accounts } from './records/accounts'
import type { Apps } from './records/apps'
import type { Partners } from './records/partners'
import { Refusal } from './refusal'
import type { Seeds } from './seeds'
import { describeAddedSkill } from './seeds/skills'
import type { CloudSocket } from './socket'

interface Fault {
  /** Answers with this text instead of acting. */
  refuse?: string
  /** Milliseconds before anything happens. */
  delay?: number
  /** Acts, and then the connection breaks. */
  breakAfter?: boolean
  /** For how many requests; all when left out. */
  times?: number
}

const AddedSkills = z.array(
  z.object({
    name: z.string().min(1),
    archive: z.base64(),
    /** What the market says of the archive; its true digest unless given. */
    sha256: z.string().optional(),
  }),
)

const Commands = z.discriminatedUnion('command', [
  z.object({ command: z.literal('expireLogins') }),
  z.object({ command: z.literal('dropSocket') }),
  z.object({ command: z.literal('clearFaults') }),
  z.object({
    command: z.literal('setFault'),
    path: z.string(),
    fault: z.object({
      refuse: z.string().optional(),
      delay: z.number().optional(),
      breakAfter: z.boolean().optional(),
      times: z.number().int().positive().optional(),
    }),
  }),
  z.object({ command: z.literal('showBindingsAfter'), lists: z.number().int().min(0) }),
  z.object({ command: z.literal('addSkills'), skills: AddedSkills }),
  z.object({ command: z.literal('addPartners'), phone: z.string(), count: z.number().int().positive() }),
  z.object({
    command: z.literal('playModel'),
    conversation: z.string().min(1),
    // The replies belong to whoever writes the test; the model plays them as they are.
    replies: z.array(
      z.custom<Parameters<PracticeModel['play']>[0]['replies'][number]>(reply => typeof reply === 'object'),
    ),
  }),
])

/** How tests bring the cloud into situations that the program has to live with. */
export class Switches {
  private readonly faults = new Map<string, Fault>()
  private readonly holds = new Map<string, Promise<void>>()

  constructor(
    private readonly accounts: Accounts,
    private readonly partners: Partners,
    private readonly apps: Apps,
    private readonly socket: CloudSocket,
    private readonly model: PracticeModel,
    private readonly seeds: Seeds,
  ) {}

  expireLogins(): void {
    this.accounts.expireLogins()
  }

  dropSocket(): void {
    this.socket.drop()
  }

  setFault(path: string, fault: Fault): void {
    this.faults.set(path, { ...fault })
  }

  /** Requests whose path ends so get no answer until the returned function is called. */
  hold(ending: string): () => void {
    let release = () => {}
    this.holds.set(ending, new Promise(resolve => (release = resolve)))
    return release
  }

  async passHolds(path: string): Promise<void> {
    for (const [ending, released] of this.holds) if (path.endsWith(ending)) await released
  }

  clearFaults(): void {
    this.faults.clear()
    this.apps.lateBindings = 0
  }

  /** New bindings are missing from that many of the next lists. */
  showBindingsAfter(lists: number): void {
    this.apps.lateBindings = lists
  }

  addPartners(phone: string, count: number): void {
    const account = this.accounts.find('phone', phone)
    if (!account) throw new Refusal(`没有账号 ${phone}。`)
    for (let number = 1; number <= count; number++) {
      const name = `测试伙伴 ${String(number).padStart(3, '0')}`
      this.partners.addWorkspace(account, { name, icon: '', path: name })
    }
  }

  /** They stand in the market until the cloud stops. */
  addSkills(skills: z.infer<typeof AddedSkills>): void {
    const { assets, skills: market } = this.seeds
    for (const { name, archive, sha256 } of skills) {
      market.push(describeAddedSkill(assets, market.length + 1, name, Buffer.from(archive, 'base64'), sha256))
    }
  }

  playModel(conversation: string, replies: Parameters<PracticeModel['play']>[0]['replies']): void {
    this.model.play({ conversation, replies })
  }

  /** The same from outside this process. */
  run(request: unknown): void {
    const command = Commands.parse(request)
    if (command.command === 'setFault') this.setFault(command.path, command.fault)
    else if (command.command === 'showBindingsAfter') this.showBindingsAfter(command.lists)
    else if (command.command === 'addPartners') this.addPartners(command.phone, command.count)
    else if (command.command === 'addSkills') this.addSkills(command.skills)
    else if (command.command === 'playModel') this.playModel(command.conversation, command.replies)
    else this[command.command]()
  }

  /** What is wrong with a path just now. A delay is waited for here, and a refusal thrown. */
  async meetFault(path: string): Promise<{ breaksAfter: boolean }> {
    const fault = this.faults.get(path)
    if (!fault) return { breaksAfter: false }
    if (fault.times !== undefined && --fault.times === 0) this.faults.delete(path)
    if (fault.delay) await pause(fault.delay)
    if (fault.refuse !== undefined) throw new Refusal(fault.refuse)
    return { breaksAfter: fault.breakAfter === true }
  }
}
