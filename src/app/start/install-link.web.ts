/** Whether the address invites people to put the app on their home screen: `webApplicationLink` makes such links. */
export const isInstallLink = (): boolean =>
  location.pathname === '/web' || new URLSearchParams(location.search).get('install') === '1';
