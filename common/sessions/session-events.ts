/** Whom a push of the session manager concerns. Every window receives every push; the target only tells. */
export type PushTarget = { to: 'all' } | { to: 'workspace'; workspaceId: string }
