import { within } from '@/basics/within';

const [BASE, SKEW, DAMP, TMIN, TMAX, INITIAL_BIAS, INITIAL_CODE] = [36, 38, 700, 1, 26, 72, 128] as const;
const DIGITS = 'abcdefghijklmnopqrstuvwxyz0123456789';

/** The form in which a name travels: "пример.рф" is "xn--e1afmkfd.xn--p1ai". A browser's `URL` gives it, the phone's doesn't. */
export function asciiHost(host: string): string {
  const labels = host.normalize('NFKC').toLowerCase().split('.');
  return labels.map(label => (/^[\0-\x7f]*$/.test(label) ? label : `xn--${punycode(label)}`)).join('.');
}

/** RFC 3492. */
function punycode(label: string): string {
  const codes = Array.from(label, letter => letter.codePointAt(0)!);
  const basic = codes.filter(code => code < INITIAL_CODE);
  let text = String.fromCharCode(...basic) + (basic.length ? '-' : '');
  let [handled, code, delta, bias] = [basic.length, INITIAL_CODE as number, 0, INITIAL_BIAS as number];
  while (handled < codes.length) {
    const next = Math.min(...codes.filter(other => other >= code));
    delta += (next - code) * (handled + 1);
    code = next;
    for (const other of codes) {
      if (other < code) delta++;
      if (other !== code) continue;
      text += digitsOf(delta, bias);
      bias = adapted(delta, handled + 1, handled === basic.length);
      delta = 0;
      handled++;
    }
    delta++;
    code++;
  }
  return text;
}

function digitsOf(delta: number, bias: number): string {
  let text = '';
  let rest = delta;
  for (let place = BASE; ; place += BASE) {
    const threshold = within(place - bias, TMIN, TMAX);
    if (rest < threshold) return text + DIGITS[rest];
    text += DIGITS[threshold + ((rest - threshold) % (BASE - threshold))];
    rest = Math.floor((rest - threshold) / (BASE - threshold));
  }
}

function adapted(delta: number, count: number, isFirst: boolean): number {
  let rest = Math.floor(delta / (isFirst ? DAMP : 2));
  rest += Math.floor(rest / count);
  let bias = 0;
  for (; rest > ((BASE - TMIN) * TMAX) / 2; bias += BASE) rest = Math.floor(rest / (BASE - TMIN));
  return bias + Math.floor(((BASE - TMIN + 1) * rest) / (rest + SKEW));
}
