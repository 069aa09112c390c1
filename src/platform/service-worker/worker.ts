// Runs in the browser beside the app's pages, also when none is open, and only for what comes from outside of them.
import { type ArrivalKind, keepArrival } from './arrivals';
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

worker.addEventListener('install', event => {
  event.waitUntil(worker.skipWaiting());
  // Every other request passes by without waking this worker. A browser that knows no such routes asks it each time.
  const others = { condition: { not: { urlPattern: SHARE_PATH } }, source: 'network' };
  event.waitUntil(Promise.resolve(event.addRoutes?.([others])).catch(() => {}));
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
  if (request.method !== 'POST' || new URL(request.url).pathname !== SHARE_PATH) return;
  const receive = async () => {
    // The types of the phone's toolkit know less of forms than browsers do.
    await receiveShare((await request.formData()) as unknown as FormData);
    void tellWindows('share');
    return Response.redirect('/', 303);
  };
  event.respondWith(receive());
});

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
