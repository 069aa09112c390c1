/** Sets what needs a look apart from the other cards. */
export const alertCard = { borderColor: '#c5a15b' } as const;
