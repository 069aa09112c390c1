/** Whether the address invites people to put the app for browsers on their home screen. An installed app has none. */
export const isInstallLink = (): boolean => false;
