// Runs in the browser beside the app's pages, also when none is open: for what comes from outside of them, and for the app
// itself where there is no network.
import { type ArrivalKind, keepArrival } from './arrivals';
import { keptAnswer, LASTING_NAME } from './kept-app';
import { receiveShare, SHARE_PATH } from './receive-share';

type WindowClient = {
  focus(): Promise<unknown>;
  postMessage(message: { arrived: ArrivalKind }, ports: MessagePort[]): void;
};
type WorkerEvent = Event & { waitUntil(work: Promise<unknown>): void };
type WorkerScope = {
  skipWaiting(): Promise<void>;
  clients: {
    matchAll(wanted: { type: 'window'; includeUncontrolled: true }): Promise<WindowClient[]>;
    openWindow(address: string): Promise<unknown>;
  };
  addEventListener(
    name: 'install',
    listener: (event: WorkerEvent & { addRoutes?(routes: object[]): Promise<void> }) => void,
  ): void;
  addEventListener(
    name: 'notificationclick',
    listener: (event: WorkerEvent & { notification: Notification }) => void,
  ): void;
  addEventListener(
    name: 'fetch',
    listener: (event: WorkerEvent & { request: Request; respondWith(response: Promise<Response>): void }) => void,
  ): void;
};

const worker = self as unknown as WorkerScope;
const LONGEST_ANSWER_MS = 500;
/** Whoever has a network that slow waits no longer for a newer app. */
const LONGEST_PAGE_MS = 4000;

worker.addEventListener('install', event => {
  event.waitUntil(worker.skipWaiting());
  // No page waits for this worker to wake while the network answers. A browser that knows no such routes asks it each time.
  const routes = [
    { condition: { or: [{ urlPattern: '/api/*' }, { not: { urlPattern: '/*' } }] }, source: 'network' },
    // Not for the page's files: Chromium would compile scripts from such a race anew at each start.
    { condition: { requestMethod: 'GET', requestDestination: 'document' }, source: 'race-network-and-fetch-handler' },
  ];
  event.waitUntil(Promise.resolve(event.addRoutes?.(routes)).catch(() => {}));
});

worker.addEventListener('notificationclick', event => {
  const { notification } = event;
  notification.close();
  const open = async () => {
    // On a full disk the app opens all the same, only not at the chat.
    await keepArrival('tap', { id: notification.tag, data: notification.data }).catch(() => {});
    const window = await tellWindows('tap');
    await (window ? window.focus() : worker.clients.openWindow('/'));
  };
  event.waitUntil(open());
});

worker.addEventListener('fetch', event => {
  const { request } = event;
  const { pathname } = new URL(request.url);
  if (request.method === 'POST' && pathname === SHARE_PATH) event.respondWith(takeShare(request));
  if (request.method !== 'GET') return;
  if (request.destination === 'document') event.respondWith(openPage(request));
  else if ((isPageKept !== false || !navigator.onLine) && LASTING_NAME.test(pathname)) {
    event.respondWith(openFile(request, pathname));
  }
});

async function takeShare(request: Request): Promise<Response> {
  // The types of the phone's toolkit know less of forms than browsers do.
  await receiveShare((await request.formData()) as unknown as FormData);
  void tellWindows('share');
  return Response.redirect('/', 303);
}

/**
 * While there is a network, files of a page that came from there pass this worker by: Firefox would compile them anew at each
 * start if they came from here. Not known of a page that was there before this worker: browsers end it after half a minute
 * without work, and start it anew.
 */
let isPageKept: boolean | undefined;

/** The newest page, or the kept one while nobody answers, or only a gateway whose server is away. */
async function openPage(request: Request): Promise<Response> {
  // Where the network is quicker than this worker, its files are asked for before all of this is over.
  isPageKept ??= false;
  const answer = fetch(request);
  const noAnswer = new Promise<undefined>(resolve => setTimeout(resolve, LONGEST_PAGE_MS));
  const newest = await Promise.race([answer, noAnswer]).catch(() => undefined);
  const kept = newest && newest.status < 500 ? undefined : await keptAnswer('/');
  isPageKept = kept !== undefined;
  return kept ?? answer;
}

async function openFile(request: Request, path: string): Promise<Response> {
  const kept = await keptAnswer(path);
  if (!kept) return fetch(request);
  return isPageKept
    ? kept
    : fetch(request).then(
        answer => (answer.ok ? answer : kept),
        () => kept,
      );
}

/** The window in which the app runs answers. Without an answer it is any: another tab may only tell that the app is open elsewhere. */
async function tellWindows(kind: ArrivalKind): Promise<WindowClient | undefined> {
  const windows = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true });
  const answers = windows.map(
    window =>
      new Promise<WindowClient>(resolve => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => resolve(window);
        window.postMessage({ arrived: kind }, [port2]);
      }),
  );
  const noAnswer = new Promise<undefined>(resolve => setTimeout(resolve, LONGEST_ANSWER_MS));
  return (await Promise.race([...answers, noAnswer])) ?? windows[0];
}
