/** Where the agent program lies below the folder that it is built into. */
export declare const PROGRAM_FILE: string
/** The script that is loaded before the program. */
export declare const INTERCEPTOR_FILE: string
/** Builds both into the folder and leaves the rest of it as it is. */
export declare function bundleAgentProgram(outDir: string): Promise<void>
