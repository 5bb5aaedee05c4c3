/** How names stand, a line for whoever looks at the network of a shell: counts and the beginnings of relays' keys. */
let line = (): string => ''
export const plugNamesLine = (real: () => string): void => void (line = real)
/** Nothing where there is nothing to say. */
export const namesLine = (): string[] => [line()].filter(Boolean)
