import { captureInvitationLink } from '@/account/opening-link';

captureInvitationLink();

/**
 * What the system shows as the app. The screens load when it is drawn for the first time: for a push or other work in
 * the background the system starts the process without drawing anything.
 */
export function AndroidApplicationRoot(properties: object) {
  const { App } = require('./app') as typeof import('./app');
  return <App {...properties} />;
}
