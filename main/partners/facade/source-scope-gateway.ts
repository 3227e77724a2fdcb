/** The sources that the partner of a root folder may use. They belong to its role, not to the workspace. */
export interface SourceScopeGateway {
  get(workspaceRootPath: string): string[]
  set(workspaceRootPath: string, sourceSlugs: string[]): void
}
