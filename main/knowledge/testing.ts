import { configureKnowledgeThread } from './knowledge-base'
import { runOperation } from './thread-operations'

/** The knowledge base without its thread, whose script exists only after a build. Values are copied as they are there. */
export function runKnowledgeBaseInProcess(): void {
  configureKnowledgeThread({
    call: async (name, input) => structuredClone(await runOperation(name, structuredClone(input))),
    end: async () => {},
  })
}
