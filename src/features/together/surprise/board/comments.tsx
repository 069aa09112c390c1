import { t } from '@/core/i18n/language';
import { EXPERIMENT_NOTE_LIMIT } from '@/model/activities/experiment/packet';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesInput } from '../look/fields';
import { noteOf } from '../use-experiment-draft';
import type { EventView } from './board-page';

/** More to the note, piece by piece. */
export function Comments({ event, unfolded, toggle }: EventView) {
  const { draft, edit, isFree } = event;
  const { comment, comments } = draft;
  const rest = noteOf({ ...draft, comment: '' });
  const room = Math.max(0, EXPERIMENT_NOTE_LIMIT - rest.length - (rest ? ' · '.length : 0));
  return (
    <>
      <RolesButton
        kind="link"
        id="roles-show-comment"
        label={t('Ваша записка…')}
        disabled={!isFree}
        onPress={() => toggle('comment')}
      />
      {unfolded.comment && (
        <RolesCard>
          {comments.map((text, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are only ever added, and may say the same
            <RolesLabel key={place} id="experiment-draft-comment">
              {text}
            </RolesLabel>
          ))}
          <RolesInput
            id="experiment-comment-input"
            label={t('Ваша записка…')}
            value={comment}
            onChangeText={text => edit({ comment: text })}
            maxLength={room}
          />
          <RolesButton
            id="experiment-comment-add"
            label={t('Добавить записку')}
            disabled={!isFree || !comment.trim() || comment.trim().length > room}
            onPress={() => edit({ comments: [...comments, comment.trim()], comment: '' })}
          />
        </RolesCard>
      )}
    </>
  );
}
