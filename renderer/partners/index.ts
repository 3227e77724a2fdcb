/** The pages that the routes draw. Nobody else imports from this folder. */
export { WorkspaceSessionHome } from './list/workspace-session-home'
