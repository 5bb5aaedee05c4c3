/** Files that the editor made. Their bytes are proven clean: every way out sends them as they are, and loses none. */
export const PE_BAKED = new WeakSet<Blob>()
export const peIsBaked = (f: unknown): boolean => f instanceof Blob && PE_BAKED.has(f)
