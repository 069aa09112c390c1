import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';
import type { Browser } from 'playwright-core';
import { PATIENCE_MS } from '../../scripts/patience.mjs';
import { PROJECT } from '../../scripts/run-program';
import type { RunningServer } from '../../server/start';
import { androidApp } from './android-app';
import type { Order, PhoneData } from './system/main';
import type { OwnerActions } from './system/owner';

/** The server that a released app expects at the product's addresses. */
export const RELEASED_SERVER = '00000000-0000-4000-8000-000000000000';
const ADDRESSES = [
  'https://192.0.2.1',
  'https://rivu.example',
  'https://api.rivu.example',
  'https://tiles.rivu.example',
];

const FONTS = join(PROJECT, 'node_modules/@expo-google-fonts/roboto');
const CALL_LINE = join(PROJECT, 'e2e/phone/system/call-line.mjs');

const DENSITY = 2.625;

const ERRORS = new Set(['crash', 'error', 'rejection', 'console']);

type Message = { id: number; answer?: unknown; failure?: string } | { kind: string; text: string };
type Waiting = { resolve(answer: unknown): void; reject(error: Error): void };

/** A phone with the app on it. What the app stores stays when it is killed. */
export class AndroidPhone {
  /** What the app has reported, and nobody in it has caught. */
  readonly errors: string[] = [];
  /** All that it has said, and which native modules it asked for in vain. */
  readonly log: string[] = [];
  private readonly folder = mkdtempSync(join(tmpdir(), 'rivu-phone-'));
  private app: Worker | undefined;
  private lastOrder = 0;
  private readonly waiting = new Map<number, Waiting>();

  constructor(
    private readonly server: RunningServer,
    public language = 'ru-RU',
    /** How much larger than usual its owner has set all texts. */
    public fontScale = 1,
    /** Its size in points. */
    public size = { width: 1080 / DENSITY, height: 2400 / DENSITY },
  ) {}

  /**
   * Its owner taps the app's icon, or a link, or hands it a file of text from another app; or the phone starts it hidden for
   * work of its own. Whoever comes back to an app that was ended starts it plainly.
   */
  async start({
    isHidden = false,
    link,
    file,
  }: {
    isHidden?: boolean;
    link?: string;
    file?: string;
  } = {}): Promise<void> {
    const { bundle, packaged, system } = await androidApp();
    const workerData: PhoneData = {
      bundle,
      packaged,
      callLine: CALL_LINE,
      folder: this.folder,
      sqliteBinding: join(PROJECT, 'node_modules/better-sqlite3/build/Release/better_sqlite3.node'),
      fonts: FONTS,
      addresses: Object.fromEntries(ADDRESSES.map(address => [address, this.server.url])),
      language: this.language,
      fontScale: this.fontScale,
      screen: this.size,
      isHidden,
      link,
      file,
    };
    this.app = new Worker(system, { workerData, execArgv: [] });
    this.app.on('message', (message: Message) => {
      if ('kind' in message) return this.note(message.kind, message.text);
      const order = this.waiting.get(message.id);
      this.waiting.delete(message.id);
      if (message.failure === undefined) order?.resolve(message.answer);
      else order?.reject(new Error(message.failure));
    });
    this.app.on('error', error => this.note('crash', error.stack ?? error.message));
  }

  get isOn(): boolean {
    return this.app !== undefined;
  }

  /** The system ends the app without asking it. */
  async kill(): Promise<void> {
    await this.app?.terminate();
    this.app = undefined;
    for (const { reject } of this.waiting.values()) reject(new Error('The app was killed.'));
    this.waiting.clear();
  }

  async throwAway(): Promise<void> {
    await this.kill();
    rmSync(this.folder, { recursive: true, force: true });
  }

  /** Something that its owner does, or that it does by itself. */
  async do<Action extends keyof OwnerActions>(
    action: Action,
    ...values: Parameters<OwnerActions[Action]>
  ): Promise<Awaited<ReturnType<OwnerActions[Action]>>> {
    const id = ++this.lastOrder;
    const answer = await new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      const order: Order = { id, action, values };
      this.app!.postMessage(order);
    });
    return answer as Awaited<ReturnType<OwnerActions[Action]>>;
  }

  /** All that can be read on the screen. */
  screen(): Promise<string> {
    return this.do('read');
  }

  sees(text: string | RegExp): Promise<unknown> {
    return this.until(`${text} on the screen`, () => this.do('find', { text }));
  }

  press(name: string | RegExp, role = 'button'): Promise<unknown> {
    return this.until(`a ${role} ${name} to press`, () => this.do('press', { role, name }));
  }

  /** Presses where this is written. */
  pressText(text: string | RegExp): Promise<unknown> {
    return this.until(`${text} to press`, () => this.do('press', { text }));
  }

  type(name: string, text: string): Promise<unknown> {
    return this.until(`a field ${name}`, () => this.do('type', { role: 'textbox', name }, text));
  }

  /** What a field holds, once it holds something. */
  valueOf(name: string): Promise<string> {
    return this.until(`a text in the field ${name}`, () => this.do('value', { role: 'textbox', name }));
  }

  /** Takes a picture of the screen as soon as it stands still. */
  async photograph(file: string, browser: Browser): Promise<void> {
    let picture = '';
    await this.until('a still picture', async () => {
      const before = picture;
      await new Promise(resolve => setTimeout(resolve, 300));
      picture = await this.do('picture');
      return picture === before;
    });
    const page = join(this.folder, 'screen.html');
    // The maps in it are the server's.
    writeFileSync(
      page,
      ADDRESSES.reduce((text, address) => text.replaceAll(address, this.server.url), picture),
    );
    const viewport = { width: Math.floor(this.size.width), height: Math.floor(this.size.height) };
    const view = await browser.newPage({ viewport, deviceScaleFactor: DENSITY });
    await view.goto(pathToFileURL(page).href);
    await view.screenshot({ path: file, scale: 'css' });
    await view.close();
  }

  /** Waits until `look` gives something. */
  async until<Found>(wanted: string, look: () => Promise<Found>): Promise<NonNullable<Found>> {
    for (const end = Date.now() + PATIENCE_MS; ; ) {
      const found = await look();
      if (found) return found;
      if (Date.now() > end) throw new Error(`There is not ${wanted}.`);
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  }

  private note(kind: string, text: string): void {
    this.log.push(`${kind}: ${text}`);
    if (ERRORS.has(kind)) this.errors.push(text);
  }
}
