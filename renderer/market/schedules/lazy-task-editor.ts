/*
 * Defers loading of the task editor's module through a dynamic import.
 */
import { lazyDialog } from '../lazy-view'

export const TaskEditModal = lazyDialog(async () => (await import('./task-edit-modal')).TaskEditModal)
