/*
 * Draws the camera for stories and for round videos alike. Phone, finder and person are in each
 * picture, and phase and topic decide what stands below them: a shutter, then a way back with one
 * button, then play and send. A story in its last phase is being watched instead, with bars above,
 * arrows to both sides and a smaller person.
 */
import { Circle } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow, Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Person } from '../shapes/person';
import { Phone } from '../shapes/phone-frame';
import { Action } from '../shapes/pictograms';
import type { Scene } from './scene';

/** A film or photo is taken, looked at and published as a story, or sent as a round video. */
export const camera: Scene = (phase, topicId) => {
  // Any other topic gets the pictures of a round video. In the second phase only the button
  // differs, a plus for a story and a play sign otherwise.
  const isStory = topicId === 'stories';
  const isWatched = isStory && phase === 3;
  // The watched story is asked for first, as it is in phase 3 too. It is touched in the middle, at
  // 138, 90, a round video at 178, 144 on its send button.
  return {
    touch: isWatched ? [138, 90] : phase === 3 ? [178, 144] : [137, 142],
    drawing: (
      <>
        <Phone>
          <Panel x={84} y={23} width={106} height={100} radius={9} look="lit" />
          <Stroke
            d="M92 47V41A4 4 0 0 1 96 37H102M172 37H178A4 4 0 0 1 182 41V47M92 105V111A4 4 0 0 0 96 115H102M172 115H178A4 4 0 0 0 182 111V105"
            width={1.7}
          />
          {isWatched ? <Person x={112} y={94.5} /> : <Person y={82} scale={1.5} />}
          {phase === 1 && (
            <>
              <Circle cx={137} cy={143} r={16} fill={colors.surface} stroke={colors.blue} strokeWidth={2} />
              <Circle cx={137} cy={143} r={10} fill={colors.blue} />
            </>
          )}
          {phase === 2 && (
            <>
              <Stroke d="M95 139L90 144L95 149" />
              <Action x={137} y={144} kind={isStory ? 'plus' : 'play'} active />
            </>
          )}
          {phase === 3 && !isStory && (
            <>
              <Action x={105} y={144} kind="play" />
              <Action x={177} y={144} kind="send" active />
            </>
          )}
          {isWatched && (
            <>
              <Stroke d="M92 30H118M124 30H150M156 30H182" width={3} />
              <Circle cx={137} cy={141} r={10} fill={colors.surface} stroke={colors.ink} strokeWidth={1.5} />
              <Stroke d="M133 141H141" />
            </>
          )}
        </Phone>
        {isWatched && <Arrow d="M62 88H38L45 81M38 88L45 95M212 88H236L229 81M236 88L229 95" />}
      </>
    ),
  };
};
