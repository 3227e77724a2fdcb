/** The endpoint refuses the whole request over one tool with another name, offered or called. */
export const legalToolName = (name: string): string => name.replace(/[^\w-]/g, '_').slice(0, 128) || 'unnamed'
