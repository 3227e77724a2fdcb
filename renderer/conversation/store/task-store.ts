import { create } from 'zustand'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { appToast } from '../../shell/feedback/toast'
import { taskStoreOver } from './create-task-store'
import type { AITaskStore } from './task-state'

/**
 * The conversations of the page. While an answer is written it changes some 30 times a second: read one narrow piece of
 * it with each selector.
 */
export const useAITaskStore = create<AITaskStore>()(taskStoreOver(aiBridge, appToast.error))
