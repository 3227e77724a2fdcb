export type MemorySensitivity = 'normal' | 'sensitive'

/** Every later session sees a "long_term" memory, only its own session a "session" one. */
export type MemoryRetention = 'long_term' | 'session'

/** Where a memory comes from. Other keys are kept as they are. */
export interface RuntimeMemorySource {
  sessionId?: string
  taskId?: string
  digitalHumanInstanceId?: string
  roleInstanceId?: string
  [key: string]: unknown
}

/** Something that a partner's role remembers across its sessions. */
export interface RoleMemory {
  id: string
  owner: { digitalHumanInstanceId: string; roleInstanceId?: string }
  source: RuntimeMemorySource
  /** A free label, such as "session_summary". */
  kind: string
  content: string
  sensitivity: MemorySensitivity
  retention: MemoryRetention
  /** From 0 to 1. */
  confidence: number
  createdAt: string
}
