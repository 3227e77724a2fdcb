/*
 * Compares the program on a folder filled with years of use with the same program on a nearly
 * empty one. Each run starts the program on both folders in turn and times the start and an
 * answer; lists and conversations are timed on the used folder alone. Once every program has quit,
 * the searches go straight to the used folder's database, without a program around it. Starts and
 * answers are reported as ratios, everything else in milliseconds.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { SqliteSessionStateStore } from '../main/sessions/store/sqlite-session-state-store'
import { DatabaseRuntime } from '../main/store/database-runtime'
import { listWorkspaces } from '../main/store/workspace-rows'
import { longUsedFolder, RARE_WORD } from './long-used-folder'
import { type Measurement, median } from './measurement'
import { type RunningProgram, runProgram } from './running-program'

const RUNS = 5

/** Whether the program feels after years as on its first day: 50 partners, 10,000 sessions, 1,000,000 messages. */
export async function measureYears(): Promise<Measurement[]> {
  const used = await longUsedFolder()
  const fresh = await mkdtemp(join(tmpdir(), 'korvane-first-day-'))
  try {
    // This untimed start lets the program set up the new folder, so the timed starts below do not
    // include that work.
    await (await runProgram(fresh)).quit()
    const starts = { used: [] as number[], fresh: [] as number[] }
    const answers = { used: [] as number[], fresh: [] as number[] }
    let lists: number[] = []
    let conversations: number[] = []
    for (let run = 0; run < RUNS; run++) {
      // Both folders take turns within a run, so a change in the machine's load touches both sides
      // of the ratio.
      for (const [name, folder] of Object.entries({ used, fresh }) as ['used' | 'fresh', string][]) {
        const program = await runProgram(folder)
        starts[name].push(program.shownAfter)
        if (name === 'used') {
          lists = lists.concat(await measureLists(program))
          conversations = conversations.concat(await measureConversations(program, run))
        }
        // Comes after the lists and conversations, because it adds a session to the folder. Those
        // added in earlier runs stay there.
        answers[name].push(await measureAnswer(program))
        await program.quit()
      }
    }
    const searches = await measureSearches(join(used, 'user/database/korvane.db'))
    return [
      { name: 'years: start, against the first day', value: against(starts), limit: 1.5, unit: 'times' },
      { name: 'years: sending and being answered, likewise', value: against(answers), limit: 1.3, unit: 'times' },
      { name: 'years: the list of a partner’s conversations', value: median(lists), limit: 50, unit: 'ms' },
      { name: 'years: opening a conversation', value: median(conversations), limit: 100, unit: 'ms' },
      { name: 'years: finding a rare word', value: searches.rare, limit: 100, unit: 'ms' },
      { name: 'years: finding a word that is everywhere', value: searches.common, limit: 500, unit: 'ms' },
    ]
  } finally {
    // Only the fresh folder is removed; the used one stays where longUsedFolder put it.
    await rm(fresh, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}

async function measureAnswer({ ask }: RunningProgram): Promise<number> {
  const [workspace] = await ask('getWorkspaces')
  // Creating the session is part of the time, looking up the workspace is not.
  return await timeOf(async () => {
    const { id } = await ask('createSession', workspace?.id ?? '')
    await ask('sendMessage', id, '谢谢')
  })
}

async function measureLists({ ask }: RunningProgram): Promise<number[]> {
  const times: number[] = []
  // One sample for each workspace; the samples of all runs go into one median.
  for (const { id } of await ask('getWorkspaces')) times.push(await timeOf(() => ask('getSessionsPage', id)))
  return times
}

async function measureConversations({ ask }: RunningProgram, run: number): Promise<number[]> {
  const times: number[] = []
  for (let index = 0; index < 10; index++) {
    // Within a run the ids lie 97 apart and end at 873 above the run's thousand: run 2 opens
    // years-2000, years-2097 and so on to years-2873. No conversation is therefore opened twice,
    // which could make it faster the second time.
    times.push(await timeOf(() => ask('getSession', `years-${run * 1_000 + index * 97}`)))
  }
  return times
}

/** Among the 20,000 messages of one partner. */
async function measureSearches(databaseFile: string): Promise<{ rare: number; common: number }> {
  const database = DatabaseRuntime.open(databaseFile)
  const store = new SqliteSessionStateStore(database)
  const workspaces = database.read(listWorkspaces)
  const measure = async (word: string) => {
    const times: number[] = []
    // Each workspace is searched once for the word, and the median is taken over the workspaces.
    for (const { rootPath } of workspaces) times.push(await timeOf(() => store.searchMessages(rootPath, word)))
    return median(times)
  }
  // The object's values are awaited in order, so the two words are not searched at the same time.
  const times = { rare: await measure(RARE_WORD), common: await measure('report') }
  database.close()
  return times
}

async function timeOf(work: () => unknown): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

/**
 * Divides the medians, not the single runs: 900 ms used against 750 ms fresh gives 1.2. One slow
 * start among five hardly moves it.
 */
const against = ({ used, fresh }: { used: number[]; fresh: number[] }): number => median(used) / median(fresh)
