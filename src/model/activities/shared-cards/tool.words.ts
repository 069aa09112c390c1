/** The first words of a shared card, the same in every language: people's cards are compared with them character for character. */
export const sharedToolWords = { point: 'Покажи где', surprise: 'Сговорились' } as const;
