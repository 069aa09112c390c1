import { localServer } from './local-server';

/** The servers that a released app talks to. The hosts are reserved examples until the real ones are set here. */
const released = {
  ipOrigin: 'https://192.0.2.1',
  domainOrigin: 'https://rivu.example',
  serviceOrigin: 'https://api.rivu.example',
  turnHost: 'turn.rivu.example',
  /** What `RIVU_SERVER_ID` calls that server. The app trusts no other. */
  serverId: '00000000-0000-4000-8000-000000000000',
};

/** The two addresses of the product's own server. The first one is the default server and keeps the accounts. */
export const RIVU_IP_ORIGIN: string = localServer ?? released.ipOrigin;
export const RIVU_DOMAIN_ORIGIN: string = localServer ?? released.domainOrigin;
export const RIVU_ACCOUNT_ORIGIN: string = RIVU_IP_ORIGIN;
/** Under which addresses profiles may know that server: one that comes to a browser from a phone names those of the phone. */
export const RIVU_LOGICAL_ORIGINS: readonly string[] = [
  ...new Set([RIVU_IP_ORIGIN, RIVU_DOMAIN_ORIGIN, released.ipOrigin, released.domainOrigin]),
];

/** Where requests for both addresses really go, once this origin has proved to be the server of the expected id. */
export const RIVU_SERVICE_API_ORIGIN: string = localServer ?? released.serviceOrigin;
export const RIVU_SERVICE_TURN_HOST: string = localServer ? new URL(localServer).hostname : released.turnHost;
export const SERVICE_ENDPOINT_BUILD_CONFIG: { enabled: boolean; expectedServerId?: string } = localServer
  ? { enabled: false }
  : { enabled: true, expectedServerId: released.serverId };

/** Downloads of the app. Maps are drawn on a host of their own below it. */
export const RIVU_INSTALL_ORIGIN = 'https://get.rivu.example';
export const RIVU_MAP_ORIGIN = 'https://maps.get.rivu.example';
/** Says which release of the app is the newest. */
export const RIVU_RELEASE_FEED = `${localServer ? `${localServer}/api` : RIVU_INSTALL_ORIGIN}/downloads/native-release-v1.json`;
/** Where the pictures lie that maps are made of. */
export const MAP_TILE_ORIGIN: string = localServer ?? 'https://tiles.rivu.example';
/** Sites of those who draw maps: a map's page may lead there. */
export const MAP_SITES = {
  copyright: 'https://www.openstreetmap.org/copyright',
  '2gis': { main: '2gis.example', legal: 'law.2gis.example', developers: 'dev.2gis.example' },
};
/** The product's site, as `https://…`. The first page and the settings lead there once it is set. */
export const RIVU_WEBSITE: string = '';

/** SHA-256 of the certificates that the app was signed with before, and is signed with now. Examples, too. */
export const SIGNING_CERTIFICATES = { old: '0'.repeat(64), new: '1'.repeat(64) };
