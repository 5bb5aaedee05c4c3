/** Address of a thread that carries the library for payments: see scripts/proving.ts. */
declare module '*?proving' {
  const url: string
  export default url
}
