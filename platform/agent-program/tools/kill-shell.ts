/*
 * Ends a background shell by its id and answers with its command, or says that it had already
 * ended. An unknown id is an error.
 */
import { z } from 'zod'
import { BackgroundShells } from '../background-shells'
import { defineTool } from './define-tool'

export const killShellTool = defineTool({
  name: 'KillShell',
  description:
    'Ends a background command that Bash started with `run_in_background`, with everything that it started itself. ' +
    'Works for commands of earlier turns too.',
  input: z.object({ shell_id: z.string().describe('The shell_id that Bash gave') }),
  isReadOnly: false,
  async run({ shell_id }, { configFolder, background }) {
    // Subagents share the background list, so their ids get an error of their own before the
    // shells are looked through.
    if (background.find(shell_id)?.kind === 'subagent') {
      throw new Error(`${shell_id} is a subagent, not a shell.`)
    }
    const shells = new BackgroundShells(configFolder)
    const shell = await shells.find(shell_id)
    if (!shell) throw new Error(`There is no background shell with the id ${shell_id}.`)
    const wasRunning = await shells.stop(shell_id)
    return { content: wasRunning ? `Ended ${shell_id}: ${shell.command}` : `${shell_id} had already ended.` }
  },
})
