/** Builds the targets whose sources changed: "node", "bridge", "pages". */
export declare function build(options?: { only?: string[] }): Promise<void>
