/*
 * Draws the page for choosing a group to challenge, with a way to look for a draft saved there.
 * The selection belongs to the caller and comes back in through the props; the page itself keeps
 * only the group whose draft was asked for. From the selection it finds the group, then the
 * group's challenges, and from both the saved draft. News of the chosen group goes to the
 * surrounding activity host instead of into this page.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { useActivityUpdateContent } from '../frame/activity-host';
import type { TogetherSource } from '../recipients/sources';
import { GroupFace } from './look/face';
import { Glyph } from './look/glyph';
import { ChallengePage } from './look/page';
import { ChallengeRow } from './look/row';
import { Words } from './look/words';
import { peopleLine } from './panel/counts';
import { ChallengeUpdates } from './panel/updates';
import { useChatChallenges } from './session/use-chat-challenges';
import { DRAFT_UNREADABLE, useSavedDraft } from './session/use-saved-draft';

export type ChallengeLobbyProps = {
  choices: readonly TogetherSource[];
  /**
   * May name a group that can't be written to; such a group is shown as selected but is not used
   * below.
   */
  selectedIds: readonly string[];
  /**
   * Receives the complete new selection, not a change to it. A press passes a single id and so
   * replaces the earlier choice.
   */
  onSelect: (ids: string[]) => void;
  /**
   * Called both by the "next" button and by the row of a found draft.
   */
  onOpen: () => void;
  /** A tool is open, or about to. */
  busy: boolean;
  /**
   * A translation key, or an empty string for no error.
   */
  error: string;
  canOpen: boolean;
};

/** Where people choose the group that they challenge. */
export function ChallengeLobby(props: ChallengeLobbyProps) {
  const { choices, selectedIds, onSelect, onOpen, busy, error, canOpen } = props;
  // The first group that is both selected and writable. Without one, the draft button is disabled
  // and the updates show a request to choose a chat.
  const group = choices.find(({ id, writable }) => writable && selectedIds.includes(id));
  // Hooks can't be skipped, so this one and the next also run without a group and then receive
  // undefined.
  const index = useChatChallenges(group?.chat);
  const saved = useSavedDraft(group?.chat, index);
  /** The group whose draft is asked for. */
  const [asked, ask] = useState<string>();
  // Comparing ids ties the question to one group: ask in group A, choose B, and the draft part
  // disappears; go back to A and it is there again without another press.
  const isAsked = group !== undefined && asked === group.id;
  // Passed on during each draw, so the host's content follows the chosen group.
  useActivityUpdateContent(
    group ? (
      <ChallengeUpdates index={index} groupName={group.name} own={group.chat.publicKey} />
    ) : (
      <Words>{t('Выберите общий чат')}</Words>
    ),
  );
  // Once asked, the draft part has separate outcomes: unreadable, found, or none. While the draft
  // is loading, "none" is held back, so that nobody reads that there is no draft before the answer
  // is known.
  return (
    <ChallengePage
      scene="audience"
      title={t('Челендж')}
      isQuestion
      actions={[
        {
          id: 'challenge-lobby-drafts',
          label: t('Черновик'),
          disabled: busy || !group,
          // Works as a switch: a second press for the same group clears the question and hides the
          // answer.
          onPress: () => ask(isAsked ? undefined : group?.id),
        },
        { id: 'tools-room-open', label: t('Дальше'), primary: true, disabled: busy || !canOpen, onPress: onOpen },
      ]}
    >
      <Words accessibilityRole="header" size={9.4} bold>
        {t('Выберите общий чат')}
      </Words>
      {choices.map(({ id, name, participants, chat, writable }) => (
        <ChallengeRow
          key={id}
          id={`challenge-group-${id}`}
          title={name}
          subtitle={peopleLine(participants.length)}
          leading={<GroupFace name={name} photo={chat.summary?.photo} />}
          choice="radio"
          isSelected={selectedIds.includes(id)}
          disabled={busy || !writable}
          onPress={() => onSelect([id])}
        />
      ))}
      {!choices.length && (
        <>
          <Words>{t('Челенджи живут в общих чатах')}</Words>
          <Words>{t('Создайте чат на вкладке «Общие чаты».')}</Words>
        </>
      )}
      {isAsked && saved.isUnreadable && <Words accessibilityRole="alert">{t(DRAFT_UNREADABLE)}</Words>}
      {isAsked && saved.draft && (
        <ChallengeRow
          id="challenge-lobby-draft"
          title={t('Сохранённый черновик')}
          subtitle={saved.draft.plan.title}
          leading={<Glyph name="clipboard" />}
          disabled={busy || !canOpen}
          onPress={onOpen}
        />
      )}
      {isAsked && !saved.isLoading && !saved.draft && !saved.isUnreadable && (
        <Words accessibilityLiveRegion="polite">
          {t('В этом чате пока нет сохранённого шага. Если отправка прервётся, его можно будет продолжить здесь.')}
        </Words>
      )}
      {error !== '' && <Words accessibilityRole="alert">{t(error)}</Words>}
    </ChallengePage>
  );
}
