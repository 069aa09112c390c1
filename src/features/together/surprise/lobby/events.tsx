import { t } from '@/core/i18n/language';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesButton } from '../look/button';
import { RolesCard, RolesLabel } from '../look/cards';
import { RolesArt } from '../look/pictures';
import { RolesRow } from '../look/row';
import { useRolesSkin } from '../look/skin';
import { chosenOf, isGroup, LobbyPage, type LobbyView, NextButton } from './lobby-page';

/** Who will get to see the event, one by one. */
export function ReviewPage(view: LobbyView) {
  const { busy, go } = view;
  const { id } = useRolesSkin();
  const chosen = chosenOf(view);
  const group = chosen.find(isGroup);
  const people = new Map(chosen.flatMap(({ participants }) => participants).map(person => [person.publicKey, person]));
  return (
    <LobbyPage error={view.error} scene="review" title={t('Кто увидит')}>
      <RolesCard>
        <RolesRow
          title={group?.name ?? chosen.map(({ name }) => name).join(' · ')}
          detail={`${t('Участники')} · ${people.size}`}
          leading={<RolesArt kind={id === 'workshop' ? 'sample' : 'basket'} width={72} height={54} radius={6} />}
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
      <RolesButton secondary label={t('Изменить')} disabled={busy} onPress={() => go(group ? 'audience' : 'people')} />
      <NextButton {...view} to="events" />
    </LobbyPage>
  );
}

/** A new event, and all earlier ones. */
export function EventsPage(view: LobbyView) {
  const { busy, canOpen, onOpen, go, history } = view;
  const { id } = useRolesSkin();
  const label = t('Создать событие');
  const isGarden = id === 'garden';
  const create = (
    <RolesButton
      id="roles-new-event"
      compact={isGarden}
      label={isGarden ? label : id === 'workshop' ? `${label}  +` : `+  ${label}`}
      accessibilityLabel={label}
      disabled={busy}
      onPress={() => (canOpen ? onOpen() : go('audience'))}
    />
  );
  const isGeneral = id === 'theatre' || id === 'print';
  return (
    <LobbyPage
      error={view.error}
      scene="events"
      title={t('События')}
      detail={isGeneral ? t('Ваши договорённости в «Сговорились».') : chosenOf(view).find(isGroup)?.name}
      action={isGarden ? create : undefined}
    >
      {!isGarden && create}
      <RolesLabel bold outside>
        {t('История событий')}
      </RolesLabel>
      {history}
    </LobbyPage>
  );
}
