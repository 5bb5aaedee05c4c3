/** The two bars that lead through the client: under the list on a phone, at the edge of a wide window. */
export function renderNav(): void {}
