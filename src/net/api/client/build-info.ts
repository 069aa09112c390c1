/** Which build this is: for the server's eyes, the settings and the update check. */
export const buildInfo = { version: 'v178', build: '196' } as const;
