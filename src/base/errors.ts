/** What a caught error says, for the console and for whoever reads it: its words alone, never the object with all it holds. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
