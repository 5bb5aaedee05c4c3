/** How long the friend is away, and how many texts a day wait for them. */
export const ABSENCES = { week: { days: 7, texts: 40 }, month: { days: 30, texts: 10 } }
