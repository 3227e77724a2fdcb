/** The endings of the pictures that a workspace may have, of which it has one at a time. */
export const WORKSPACE_ICON_ENDINGS = ['png', 'jpg', 'jpeg', 'svg', 'webp', 'gif']
