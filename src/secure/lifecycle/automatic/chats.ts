/*
 * Brings the chats of one profile to the secure state, pass by pass. A pass first makes sure of
 * the own device, then reads the mailbox and the rooms from the server, and goes on only if a chat
 * is wanted or something is new there. Then it answers questions, takes in proofs, looks after the
 * chats that are due and acknowledges what is done. `prepare` waits across many passes, whereas
 * `run` makes a single one; both go through the same queue.
 */
import { isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { sharedTime } from '@/basics/shared-time';
import type { SecureDeviceCard } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import { secureLocalRoomLimitError } from '@/secure/protocol/trust/room-limit';
import { demandAutomatic, mayStillJoin } from './failures';
import type { AutomaticSecureIntent } from './intents';
import { acceptHandover, acknowledgeHandovers, answerChallenge, readMailbox } from './mailbox';
import {
  AutomaticPass,
  type AutomaticSession,
  type AutomaticTools,
  isSecure,
  isWorking,
  type ListedRoom,
} from './pass';
import { lookAfterChat } from './rooms';
import { PreparationWaits } from './waits';

const DAY = 86_400_000;
/**
 * As many rooms as this are still accepted; one more ends the pass with AUTOMATIC_INVALID_ROOMS.
 */
const MOST_ROOMS = 2000;

/**
 * Makes the chats of one profile secure. In each pass the device answers those who ask for it, asks for those it needs, and founds
 * or enters the rooms for which it has everybody's proof.
 */
export class AutomaticSecureChats {
  readonly #passes = createSerialQueue();
  readonly #waits = new PreparationWaits();
  #card: SecureDeviceCard | undefined;

  constructor(readonly tools: AutomaticTools) {}

  /** Whether the wanted chat is secure by now. */
  run(wanted?: AutomaticSecureIntent): Promise<boolean> {
    // All passes share one key of the queue, so they run one after another and never mix their
    // questions or room changes. Don't await `run` from inside a pass: it would wait for itself.
    return this.#passes.run('', () => this.#pass(wanted));
  }

  /** Resolves once the chat is secure. Others have to come online for that: it fails when they take too long. */
  prepare(intent: AutomaticSecureIntent): Promise<void> {
    return this.#waits.join(secureContextKey(intent.context), () => this.#look(intent));
  }

  /** Takes the members as they are by now: those of a new group join while it is waited for. */
  async #look(wanted: AutomaticSecureIntent): Promise<boolean> {
    const key = secureContextKey(wanted.context);
    const intents = await this.tools.lease.wait(this.tools.intents());
    // If the chat is no longer among the intents, the one that was asked for is used, and the
    // comparison in `#lookAfter` then refuses it.
    const intent = intents.find(({ context }) => secureContextKey(context) === key) ?? wanted;
    try {
      return await this.run(intent);
    } catch (failure) {
      // False means "look again later". That is right only for a gathering group and for failures
      // that further members can cure; anything else ends the wait at once.
      if (intent.isGathering && mayStillJoin(failure)) return false;
      throw failure;
    }
  }

  /** For those who wait: the lease has ended. */
  close(): void {
    // Ends only the waits. A running pass stops at its own next check of the lease.
    this.#waits.end(new Error('SECURE_CLOSED'));
  }

  async #pass(wanted: AutomaticSecureIntent | undefined): Promise<boolean> {
    const { owner, lease, store } = this.tools;
    const identity = { ...(await lease.identity()) };
    const session = await lease.wait(this.tools.session());
    const before = await lease.wait(store.status(owner));
    // No status at all is fine: the device is set up further down. An existing one has to be
    // usable, or the pass would work with keys that can't be continued.
    demandAutomatic(!before || (await this.#isUsable(before)), 'AUTOMATIC_RECOVERY_REQUIRED');
    if (wanted && !(before?.ready && isSecure(before, wanted))) {
      // Room is needed only for a chat that isn't secure yet. The comparison is with exactly 0, so
      // a device that isn't ready, which gives undefined or false, passes and isn't asked for its
      // slots.
      if ((before?.ready && (await lease.wait(session.coordinator.availableRoomSlots()))) === 0) {
        throw secureLocalRoomLimitError();
      }
    }
    const card = await this.#ownCard(session, before);
    // Read again, because `#ownCard` may just have created the device or renewed its card.
    const status = await lease.wait(store.status(owner));
    demandAutomatic(status !== null && isWorking(status, status.instance, card), 'AUTOMATIC_RECOVERY_REQUIRED');

    const { client } = session;
    const mailbox = readMailbox(await lease.wait(client.secureMessagingBootstrapInbox(card.device)));
    const { rooms } = await lease.wait(client.secureMessagingRelay().rooms(card.device));
    demandAutomatic(rooms.length <= MOST_ROOMS, 'AUTOMATIC_INVALID_ROOMS');
    const { fences } = (await lease.wait(store.status(owner))) ?? status;
    this.#waits.settle(fences);
    // A room is news if this device hasn't left it and has no fence for it yet.
    const isNews = ({ id, leftSeq }: (typeof rooms)[number]) =>
      leftSeq === null && !fences.some(({ room }) => room === id);
    const hasNews = mailbox.challenges.length + mailbox.handovers.length > 0 || rooms.some(isNews);
    // The cheap way out for a quiet pass: contacts and intents aren't read, and no further request
    // is made.
    if (!wanted && !hasNews) return true;

    const pass = new AutomaticPass(this.tools, {
      ...{ session, identity, card, instance: status.instance, rooms: rooms as unknown as ListedRoom[] },
      contacts: await lease.wait(this.tools.contacts()),
      intents: await lease.wait(this.tools.intents()),
    });
    return this.#lookAfter(pass, mailbox, wanted);
  }

  /** Whoever signs in begins blocked: their secure chats may be on another phone. */
  async #isUsable(status: SecureMessagingStatus): Promise<boolean> {
    const { instance, ready, legacyBlocked, requiresVerification } = status;
    if (!instance || (!ready && requiresVerification)) return false;
    // A blocked device may go on only if the account's secure chats were never used, so that none
    // are lost on another phone.
    return !legacyBlocked || this.tools.lease.wait(this.tools.isUnused(status));
  }

  async #ownCard(session: AutomaticSession, status: SecureMessagingStatus | null): Promise<SecureDeviceCard> {
    const { lease } = this.tools;
    const now = sharedTime();
    const card = this.#card;
    // Kept while it has at least a day left and still belongs to the current device: with 30 hours
    // left it is used again, with 20 it is renewed.
    if (card && card.expiresAt - now >= DAY && status?.device?.device === card.device) return card;
    const reply = await lease.wait(session.client.contactCodes());
    const accountId = isRecord(reply) ? (reply.accountId as string) : '';
    this.#card = await lease.wait(session.coordinator.initialize(accountId, now));
    return this.#card;
  }

  /** A chat in trouble, or what somebody asks or answers wrongly, doesn't keep the others from becoming secure. */
  async #lookAfter(
    pass: AutomaticPass,
    { challenges, handovers }: ReturnType<typeof readMailbox>,
    wanted: AutomaticSecureIntent | undefined,
  ): Promise<boolean> {
    const { instance, rooms } = pass.start;
    const wantedKey = wanted && secureContextKey(wanted.context);
    if (wanted && wantedKey !== undefined) {
      const known = pass.intents.get(wantedKey);
      // As text, lists compare by content and order: `a,b` equals `a,b` but not `b,a`. An intent
      // that has vanished gives "undefined" and so never matches a list of accounts.
      const isSame =
        `${known?.accounts}` === `${wanted.accounts}` && `${known?.administrators}` === `${wanted.administrators}`;
      demandAutomatic(isSame, 'AUTOMATIC_LOCAL_INTENT_CHANGED');
      pass.due.add(wantedKey);
    }
    const failures = new Map<string, unknown>();
    const attempt = async (name: string, work: () => Promise<void>) => {
      try {
        await work();
      } catch (error) {
        // If this throws, the error leaves `attempt` and the whole pass ends, instead of being
        // noted as the trouble of one chat.
        await pass.still();
        failures.set(name, error);
      }
    };
    for (const [at, item] of challenges.entries()) await attempt(`question ${at}`, () => answerChallenge(pass, item));
    // Read after the questions are answered and before the proofs are taken in, which are matched
    // with it. Questions of an earlier instance are left out.
    pass.asked = (await this.tools.proofs.challenges()).filter(asked => asked.instance === instance);
    for (const [at, item] of handovers.entries()) await attempt(`answer ${at}`, () => acceptHandover(pass, item));
    for (const { genesis } of rooms) {
      const key = contextKeyOf(genesis);
      if (key !== undefined && pass.intents.has(key)) pass.due.add(key);
    }

    for (const key of pass.due) {
      const intent = pass.intents.get(key);
      if (intent) await attempt(key, () => lookAfterChat(pass, intent, key === wantedKey));
    }
    const status = await pass.still();
    this.#waits.settle(status.fences);
    await acknowledgeHandovers(pass, status);
    // With a wanted chat only its own failure counts, so a bad question from somebody else still
    // lets the pass return normally. Without one, the first failure noted is thrown, after
    // everything else has had its turn.
    const failed = wantedKey ?? [...failures.keys()][0];
    if (failed !== undefined && failures.has(failed)) throw failures.get(failed);
    return !wanted || isSecure(status, wanted);
  }
}

/**
 * A genesis that can't be read gives undefined, so that its room is skipped and the pass goes on.
 */
function contextKeyOf(genesis: unknown): string | undefined {
  try {
    return secureContextKey((genesis as { context: never }).context);
  } catch {
    return undefined;
  }
}
