/*
 * Draws the page that lists who will see the event, and the page that starts a new event above the
 * history. The two depend on each other through the lobby: `onOpen` leads to the review until the
 * current selection has been seen there, and the step from review to events is what marks it as
 * seen. Both read the selection with `chosenOf` and leave moving between pages to `go`.
 */
import { t } from '@/core/i18n/language';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesArt } from '../look/pictures';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { chosenOf, isGroup, LobbyPage, type LobbyView, NextButton } from './lobby-page';

/** Who will get to see the event, one by one. */
export function ReviewPage(view: LobbyView) {
  const { busy, go } = view;
  const { picture } = useRolesLook().audience;
  const chosen = chosenOf(view);
  const group = chosen.find(isGroup);
  // Keyed by public key, so that someone who is in several chosen chats, as the user is, gets
  // listed and counted once. The chats with Boris and with Clara hold four participants, but three
  // people. A repeated person keeps the first place in the list, with the name and photo of the
  // last entry.
  const people = new Map(chosen.flatMap(({ participants }) => participants).map(person => [person.publicKey, person]));
  return (
    <LobbyPage error={view.error} scene="review" title={t('Кто увидит')}>
      <RolesCard>
        <RolesRow
          title={group?.name ?? chosen.map(({ name }) => name).join(' · ')}
          detail={`${t('Участники')} · ${people.size}`}
          leading={<RolesArt kind={picture} width={72} height={54} radius={6} />}
        />
      </RolesCard>
      <RolesLabel outside>{t('Только эти участники увидят событие')}</RolesLabel>
      <RolesCard>
        {[...people.values()].map(({ publicKey, name, photo }) => (
          <RolesRow
            key={publicKey}
            variant="contact"
            title={name}
            leading={<Avatar name={name} photo={photo} size={40} />}
          />
        ))}
      </RolesCard>
      <RolesButton
        kind="secondary"
        label={t('Изменить')}
        disabled={busy}
        onPress={() => go(group ? 'audience' : 'people')}
      />
      <NextButton {...view} to="events" />
    </LobbyPage>
  );
}

/** A new event, and all earlier ones. */
export function EventsPage(view: LobbyView) {
  const { busy, canOpen, onOpen, go, history } = view;
  const { plus, isOfGroup } = useRolesLook().events;
  const label = t('Создать событие');
  // Without a valid selection the press leads back to choosing one. The label for screen readers
  // leaves out the plus sign, which is mere decoration.
  const create = (
    <RolesButton
      id="roles-new-event"
      isSmall={!plus}
      label={plus ? (plus === 'before' ? `+  ${label}` : `${label}  +`) : label}
      accessibilityLabel={label}
      disabled={busy}
      onPress={() => (canOpen ? onOpen() : go('audience'))}
    />
  );
  // A look with `plus` gets the button on the page itself, above the history; otherwise it goes
  // into the heading as its action.
  return (
    <LobbyPage
      error={view.error}
      scene="events"
      title={t('События')}
      detail={isOfGroup ? chosenOf(view).find(isGroup)?.name : t('Ваши договорённости в «Сговорились».')}
      action={plus ? undefined : create}
    >
      {plus && create}
      <RolesLabel bold outside>
        {t('История событий')}
      </RolesLabel>
      {history}
    </LobbyPage>
  );
}
