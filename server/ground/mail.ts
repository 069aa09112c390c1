import type { Duplex } from 'node:stream';
import { connect } from 'node:tls';

const LONGEST_WAIT_MS = 20_000;

export type Mailbox = {
  readonly email: string;
  readonly password: string;
};

export type Letter = {
  readonly to: string;
  readonly subject: string;
  readonly text: string;
};

/** Sends letters from a mailbox. */
export type Mail = {
  /** Fails unless the mailbox lets the server in: with `MailRefused` when it doesn't want to. */
  check(mailbox: Mailbox): Promise<void>;
  send(mailbox: Mailbox, letter: Letter): Promise<void>;
};

/** The mail server has answered, and does not do it. */
export class MailRefused extends Error {}

export const gmail = mailThrough(() => connect({ host: 'smtp.gmail.com', port: 465, servername: 'smtp.gmail.com' }));

export function mailThrough(open: () => Duplex): Mail {
  return {
    check: mailbox => speak(open(), signIn(mailbox)),
    send: (mailbox, { to, subject, text }) =>
      speak(open(), [
        ...signIn(mailbox),
        [`MAIL FROM:<${mailbox.email}>`, '250'],
        [`RCPT TO:<${to}>`, '250'],
        ['DATA', '354'],
        [
          [
            `From: <${mailbox.email}>`,
            `To: <${to}>`,
            `Subject: ${subject}`,
            `Date: ${new Date().toUTCString()}`,
            'MIME-Version: 1.0',
            'Content-Type: text/plain; charset=utf-8',
            'Content-Transfer-Encoding: base64',
            '',
            ...(Buffer.from(text)
              .toString('base64')
              .match(/.{1,76}/g) ?? []),
            '.',
          ].join('\r\n'),
          '250',
        ],
      ]),
  };
}

/** What is said, if anything, and with what the answer must begin. */
type Step = readonly [line: string | undefined, answer: string];

function signIn({ email, password }: Mailbox): Step[] {
  const credentials = Buffer.from(`\0${email}\0${password}`).toString('base64');
  return [
    [undefined, '220'],
    ['EHLO localhost', '250'],
    [`AUTH PLAIN ${credentials}`, '235'],
  ];
}

async function speak(socket: Duplex, steps: readonly Step[]): Promise<void> {
  const timer = setTimeout(() => socket.destroy(new Error('The mail server is silent.')), LONGEST_WAIT_MS);
  try {
    const answers = readAnswers(socket);
    for (const [line, expected] of steps) {
      if (line !== undefined) socket.write(`${line}\r\n`);
      const { value } = await answers.next();
      if (value === undefined) throw new Error('The mail server gives no answer.');
      if (!value.startsWith(expected)) throw new MailRefused(`The mail server refuses: ${value.slice(0, 3)}.`);
    }
    socket.end('QUIT\r\n');
  } finally {
    clearTimeout(timer);
    socket.destroy();
  }
}

/** The last line of each answer: those before it have a hyphen behind their number. */
async function* readAnswers(socket: Duplex): AsyncGenerator<string, undefined> {
  let text = '';
  for await (const chunk of socket) {
    const lines = (text + String(chunk)).split('\r\n');
    text = lines.pop() ?? '';
    yield* lines.filter(line => /^\d{3}( |$)/.test(line));
  }
  return undefined;
}
