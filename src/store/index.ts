/** What is kept and shown of people and messages: what other folders may call. */
export * from './door.ts'
