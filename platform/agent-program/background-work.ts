import type { BackgroundJob, BackgroundJobEnd, BackgroundJobs } from './tools/tool-types'

/** The background jobs that this program started. Shells of earlier queries are known to `background-shells`. */
export class BackgroundWork implements BackgroundJobs {
  private readonly jobs = new Map<string, BackgroundJob>()
  /** Each job that has not ended, with the moment when its end was announced. */
  private readonly running = new Map<BackgroundJob, Promise<void>>()

  constructor(private readonly announceEnd: (job: BackgroundJob, end: BackgroundJobEnd) => void | Promise<void>) {}

  add(job: BackgroundJob): void {
    this.jobs.set(job.id, job)
    const announced = job.ended.then(async end => {
      try {
        await this.announceEnd(job, end)
      } finally {
        this.running.delete(job)
      }
    })
    // A reader that is gone needs no news.
    announced.catch(() => {})
    this.running.set(job, announced)
  }

  find(id: string): BackgroundJob | undefined {
    return this.jobs.get(id)
  }

  get subagents(): BackgroundJob[] {
    return [...this.jobs.values()].filter(({ kind }) => kind === 'subagent')
  }

  async subagentsEnded(): Promise<void> {
    // A subagent may have started another one meanwhile.
    for (let left = this.runningSubagents(); left.length > 0; left = this.runningSubagents()) {
      await Promise.allSettled(left.map(([, announced]) => announced))
    }
  }

  stopAll({ shells }: { shells: boolean }): void {
    for (const job of this.running.keys()) if (shells || job.kind === 'subagent') job.stop()
  }

  private runningSubagents() {
    return [...this.running].filter(([job]) => job.kind === 'subagent')
  }
}
