/*
 * Picks a drawing and its touch point by phase and topic. The first phase looks the same for every
 * topic; the later two differ between 'registration' and the rest, and the second phase of a
 * registration also depends on the language. Each drawing is a small component with its places
 * fixed on the phone.
 */
import { Circle, G } from 'react-native-svg';
import { language } from '@/core/i18n/language';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Document } from '../shapes/paper-shapes';
import { Phone } from '../shapes/phone-frame';
import { Action, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/** The way back into an account: who it is, the code of a letter, and a key with a new password. */
export const password: Scene = (phase, topicId) => {
  if (phase === 1) return { touch: [137, 87], drawing: <SignIn /> };
  // Any other id, whatever it is, gets the code and then the new password.
  const isNew = topicId === 'registration';
  // One point serves both drawings: it lies on the call button at 137 126, and at the lower edge
  // of the code boxes, which end at y 105 + 21 = 126.
  if (phase === 2) return { touch: [138, 126], drawing: isNew ? <Proof /> : <Code /> };
  // Both last drawings have their check at 137 137, so the two share this point as well.
  if (isNew) return { touch: [137, 137], drawing: <KeptKey /> };
  return { touch: [137, 137], drawing: <NewPassword /> };
};

function SignIn() {
  return (
    <Phone>
      <Circle cx={137} cy={46} r={18} fill={colors.blueLight} stroke={colors.ink} strokeWidth={1.6} />
      <Mark kind="key" x={137} y={45} scale={0.95} accent />
      <Panel x={89} y={76} width={96} height={22} />
      <Stroke d="M99 87H130" />
      <Panel x={89} y={112} width={96} height={22} look="chosen" />
      <Dots x={101} y={123} count={5} />
    </Phone>
  );
}

/** In Russian people register with their phone number, and otherwise with their email alone. */
function Proof() {
  // Asked at each render, so the picture follows the language set at that time.
  return language() === 'ru' ? <Call /> : <Code />;
}

/** A number to call, and the call. */
function Call() {
  return (
    <Phone>
      <Mark kind="phone" x={137} y={47} scale={1.5} accent />
      <Panel x={89} y={75} width={96} height={24} look="lit" />
      <Stroke d="M100 87H105M113 87H124M132 87H143M151 87H158M166 87H173" accent width={4} />
      <Action x={137} y={126} kind="phone" active />
      <Mark kind="check" x={107} y={141} scale={0.9} accent />
    </Phone>
  );
}

/**
 * Six boxes, one every 17.2 units, leave gaps of 2.2. The last begins at 86.5 + 5 * 17.2 = 172.5
 * and ends at 187.5, which keeps the row centred on 137, the middle of the phone.
 */
function Code() {
  return (
    <Phone>
      <Panel x={110} y={29} width={54} height={36} radius={5} look="card" />
      <Stroke d="M112 32L134 48A5 5 0 0 0 140 48L162 32" width={1.8} />
      <Arrow d="M137 72V96L130 89M137 96L144 89" />
      {[0, 1, 2, 3, 4, 5].map(place => (
        <Panel key={place} x={86.5 + place * 17.2} y={105} width={15} height={21} radius={4} look="lit" />
      ))}
      <Mark kind="check" x={107} y={141} scale={0.9} accent />
    </Phone>
  );
}

/**
 * The arrow starts at x 207, beyond the phone's right edge at 199, and leads from the key on the
 * screen to the same key on a card.
 */
function KeptKey() {
  return (
    <>
      <Phone>
        <Document y={37} />
        <Mark kind="key" x={136} y={100} scale={1.4} accent />
        <Mark kind="check" x={137} y={137} scale={0.95} accent />
      </Phone>
      <Arrow d="M207 92H228L221 85M228 92L221 99" />
      <Panel x={236} y={75} width={44} height={34} look="card" />
      <Mark kind="key" x={258} y={91} scale={0.95} accent />
    </>
  );
}

function NewPassword() {
  return (
    <Phone>
      <Mark kind="key" x={137} y={50} scale={1.7} accent />
      <Panel x={89} y={82} width={96} height={24} look="lit" />
      <Dots x={101} y={94} count={6} />
      <Panel x={101} y={125} width={72} height={24} radius={12} look="chosen" />
      <Mark kind="check" x={137} y={137} scale={0.75} accent />
    </Phone>
  );
}

/** A hidden password. */
function Dots({ x, y, count }: { x: number; y: number; count: number }) {
  // The first dot is centred on `x` and the others follow every 11 units: from 101, six dots end
  // at 156, well within the field that ends at 185.
  return (
    <G fill={colors.ink}>
      {Array.from({ length: count }, (_, dot) => x + dot * 11).map(place => (
        <Circle key={place} cx={place} cy={y} r={2.6} />
      ))}
    </G>
  );
}
