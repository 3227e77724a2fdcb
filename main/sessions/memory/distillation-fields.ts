/** Written by `MemoryDistillation` alone. */
export interface DistillationFields {
  memoryDistillationInFlight?: boolean
  /** The newest answer that came while an earlier one was being distilled. */
  pendingMemoryDistillationFinalMessageId?: string
}
