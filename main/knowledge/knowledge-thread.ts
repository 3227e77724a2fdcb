// The thread that owns the knowledge files. A change is one synchronous call, so no two interleave.
import { parentPort } from 'node:worker_threads'
import { errorText } from '../../common/error-text'
import { runOperation, type ThreadMessage, type ThreadRequest } from './thread-operations'

const answer = (message: ThreadMessage) => parentPort?.postMessage(message)

parentPort?.on('message', async ({ id, name, input }: ThreadRequest) => {
  try {
    answer({ id, value: await runOperation(name, input) })
  } catch (error) {
    answer({ id, failure: errorText(error) })
  }
})
