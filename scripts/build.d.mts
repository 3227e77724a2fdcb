/** Builds the targets whose sources changed: "node", "git", "agentProgram", "bridge", "pages". */
export declare function build(options?: { only?: string[] }): Promise<void>
