import { type ReactNode, useRef, useState, useSyncExternalStore } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { openContactStories } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { type Contact, formatBirthday } from '@/model/contacts/contact-record';
import { useInsets } from '@/platform/window-frame';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { Button } from '@/ui/kit/pages/button';
import { useTask } from '@/ui/kit/pages/use-task';
import { WholePhoto } from '@/ui/kit/people/whole-photo';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { covered } from '@/ui/kit/windows/covered';
import { QuestionWindow } from '@/ui/kit/windows/question-window';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { alertPreferences, watchAlertPreferences } from '@/ui/sounds/alert-preferences';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { type ChatFileEntry, sizeOfFiles } from '../files/chat-files';
import { ChatFileArchive, ChatFilesButton } from '../files/file-archive';
import { ContactFilePreview } from '../files/file-preview';
import { type ChatFileHost, useChatFiles } from '../files/use-file-archive';
import { ContactActions, type ContactTile } from './contact-actions';
import { ContactHero } from './contact-hero';

const SAVE_FAILED = 'Не удалось сохранить изменение. Проверьте соединение и попробуйте ещё раз.';

/** What can be done from the card. Each either leaves it or resolves when it is done. */
type ContactCardActions = {
  onCall: (isVideo: boolean) => void;
  /** Leads to the question whether to delete or block the contact. */
  onManage: () => void;
  onFavorite: () => Promise<void>;
  onSound: () => Promise<void>;
  onUnblock: () => Promise<void>;
  onClearChat: () => Promise<void>;
};

/** Somebody in a group, who needn't be a contact. */
type GroupMember = {
  /** There is a personal chat with them. */
  connected: boolean;
  self: boolean;
  onOpenChat?: () => void;
  /** The chat is about to open. */
  isConnecting?: boolean;
  onCall: (isVideo: boolean) => void;
};

type ContactDetailsProps = {
  contact: Contact;
  /** Translated. */
  presence: string;
  blocked?: boolean;
  callDisabled?: boolean;
  favoriteBusy?: boolean;
  /** Without them, and without `groupMember`, it is the own card as others see it. */
  actions?: ContactCardActions;
  groupMember?: GroupMember;
  /** Shows the person's stories in a way of the caller's. */
  onStories?: () => void;
  files?: ChatFileHost;
  /** Stands in the place of the own card while the own photo is changed. */
  ownPhotoMenu?: ReactNode;
  onCloseOwnPhotoMenu?: () => void;
  onEdit?: () => void;
  onClose: () => void;
};

const noFiles = { messages: [], removedFileKeys: new Set<string>() };

/** The card of one person: who they are, what can be done with them, and the files of their chat. */
export function ContactDetails(props: ContactDetailsProps) {
  const { contact, ownPhotoMenu, onCloseOwnPhotoMenu, onClose } = props;
  useLanguage();
  useThemePreference();
  const insets = useInsets();
  const [isPhotoOpen, setPhotoOpen] = useState(false);
  const files = useChatFiles(props.files ?? noFiles);
  const [openKey, setOpenKey] = useState<string>();
  // One that was deleted meanwhile isn't shown any longer.
  const file = openKey === undefined ? undefined : files.find(({ key }) => key === openKey);
  const closeFile = () => setOpenKey(undefined);
  const sheet = useRef<View>(null);
  const photo = isPhotoOpen ? contact.photo : undefined;
  const leave = () => {
    if (photo) setPhotoOpen(false);
    else if (ownPhotoMenu) onCloseOwnPhotoMenu?.();
    else onClose();
  };
  const card = (
    <View ref={sheet} style={looks.sheet}>
      {/* It stays as it was left under a file. */}
      <View style={styles.body} {...(file && covered)}>
        <Card {...props} entries={files} onPhoto={() => setPhotoOpen(true)} onOpen={({ key }) => setOpenKey(key)} />
      </View>
      {file && <OpenFile file={file} contact={contact} onClose={closeFile} />}
    </View>
  );
  return (
    <SequencedModal
      transparent
      animationType="fade"
      onRequestClose={() => (file ? closeFile() : leave())}
      onShow={() => focusInto(sheet.current)}
    >
      <SectionTypography enabled scale={1.12}>
        <View aria-modal style={[styles.window, { paddingTop: insets.top, paddingBottom: insets.bottom }]}>
          <MenuBackdrop onDismiss={leave} color={photo ? '#071d31' : '#102b4480'} />
          {photo ? (
            <OpenPhoto name={contact.name} photo={photo} onClose={() => setPhotoOpen(false)} />
          ) : (
            ownPhotoMenu || card
          )}
        </View>
      </SectionTypography>
    </SequencedModal>
  );
}

type CardProps = ContactDetailsProps & {
  entries: readonly ChatFileEntry[];
  onPhoto: () => void;
  onOpen: (file: ChatFileEntry) => void;
};

function Card(props: CardProps) {
  const { contact, presence, blocked = false, actions, groupMember, files, onEdit, onClose, onPhoto } = props;
  const onStories = props.onStories ?? (() => openContactStories(contact.publicKey));
  useLanguage();
  useThemePreference();
  const { isBusy, run } = useTask();
  const [error, setError] = useState('');
  const [isClearing, setClearing] = useState(false);
  const isSupport = contact.service === 'support';
  const save = (step: () => Promise<void>) =>
    void run(async () => {
      await step().catch(() => {
        throw new Error(SAVE_FAILED);
      });
    }, setError);
  const tiles = useTiles(props, isBusy, save);
  const bar = (
    <View style={styles.bar}>
      <FramedButton label={t('Закрыть профиль')} icon="close" onPress={onClose} />
      {!isSupport && onEdit && <FramedButton label={t('Изменить')} onPress={onEdit} />}
    </View>
  );
  return (
    <ScrollView keyboardShouldPersistTaps="handled" style={styles.scroll}>
      <ContactHero
        contact={contact}
        presence={presence}
        isBlocked={blocked}
        hasMenu={!isSupport && groupMember?.connected !== false}
        onPhoto={actions || groupMember ? undefined : onPhoto}
        onStories={() => {
          onClose();
          onStories();
        }}
        bar={bar}
      >
        {tiles.length > 0 && <ContactActions tiles={tiles} />}
      </ContactHero>
      <View style={styles.sections}>
        <Facts contact={contact} />
        {actions && (
          <>
            {blocked && (
              <Button compact secondary disabled={isBusy} onPress={() => save(actions.onUnblock)}>
                {t('Разблокировать контакт')}
              </Button>
            )}
            {error !== '' && (
              <TransientNotice accessibilityRole="alert" style={looks.error}>
                {t(error)}
              </TransientNotice>
            )}
            {!isSupport && (
              <>
                {files && (
                  <ChatFiles host={files} entries={props.entries} peer={contact.publicKey} onOpen={props.onOpen} />
                )}
                <Pressable accessibilityRole="button" onPress={actions.onManage} style={styles.manage}>
                  <Icon name="more" size={20} color={colors.muted} />
                  <SectionText style={looks.manageText}>{t('Управление контактом')}</SectionText>
                </Pressable>
                <Button
                  compact
                  danger
                  softDanger
                  disabled={isBusy || !files || files.filesLoading || files.filesError !== ''}
                  onPress={() => setClearing(true)}
                >
                  {t('Очистить чат')}
                </Button>
                {isClearing && (
                  <ClearQuestion
                    name={contact.name}
                    onConfirm={() => {
                      setClearing(false);
                      save(actions.onClearChat);
                    }}
                    onClose={() => setClearing(false)}
                  />
                )}
              </>
            )}
          </>
        )}
      </View>
    </ScrollView>
  );
}

function useTiles(
  { contact, actions, groupMember, callDisabled = false, favoriteBusy = false }: ContactDetailsProps,
  isBusy: boolean,
  save: (step: () => Promise<void>) => void,
): ContactTile[] {
  const isSoundOn = useSyncExternalStore(watchAlertPreferences, soundSetting, soundSetting);
  const { favorite = false, notificationSound = isSoundOn, service } = contact;
  const callTiles = (onCall: ContactCardActions['onCall']): ContactTile[] => [
    {
      icon: 'phone',
      title: t('Звонок'),
      label: t('Позвонить контакту'),
      disabled: callDisabled,
      onPress: () => onCall(false),
    },
    {
      icon: 'video',
      title: t('Видео'),
      label: t('Видеозвонок контакту'),
      disabled: callDisabled,
      onPress: () => onCall(true),
    },
  ];
  if (groupMember) {
    const { self, onOpenChat, isConnecting, onCall } = groupMember;
    if (self) return [];
    const calls = service === 'support' ? [] : callTiles(onCall);
    if (!onOpenChat) return calls;
    const chat: ContactTile = {
      icon: 'chat',
      title: t('Чат'),
      label: t('Открыть чат'),
      disabled: isConnecting,
      onPress: onOpenChat,
    };
    return [chat, ...calls];
  }
  if (!actions) return [];
  const sound: ContactTile = {
    icon: notificationSound ? 'speaker' : 'speakerOff',
    title: t(notificationSound ? 'Звук' : 'Без звука'),
    label: t(notificationSound ? 'Выключить звук контакта' : 'Включить звук контакта'),
    disabled: isBusy,
    selected: notificationSound,
    onPress: () => save(actions.onSound),
  };
  if (service === 'support') return [sound];
  return [
    ...callTiles(actions.onCall),
    sound,
    {
      icon: 'star',
      title: t('Избранное'),
      label: t(favorite ? 'Убрать контакт из избранного' : 'Добавить контакт в избранное'),
      disabled: favoriteBusy || isBusy,
      selected: favorite,
      onPress: () => save(actions.onFavorite),
    },
  ];
}

const soundSetting = () => alertPreferences().sound;

/** What the user noted about the person. */
function Facts({ contact: { phone, birthday, note } }: { contact: Contact }) {
  useLanguage();
  const facts = [
    { name: t('Телефон'), value: phone },
    { name: t('День рождения'), value: formatBirthday(birthday ?? '') },
    { name: t('Ваша подпись'), value: note },
  ].filter(({ value }) => value);
  if (!facts.length) return null;
  return (
    <View style={looks.facts}>
      {facts.map(({ name, value }, index) => (
        <View key={name} style={[styles.fact, index > 0 && looks.divided]}>
          <SectionText style={looks.factName}>{name}</SectionText>
          <SectionText selectable style={looks.factValue}>
            {value}
          </SectionText>
        </View>
      ))}
    </View>
  );
}

type ChatFilesProps = {
  host: ChatFileHost;
  entries: readonly ChatFileEntry[];
  peer: string;
  onOpen: (file: ChatFileEntry) => void;
};

function ChatFiles({ host, entries: files, peer, onOpen }: ChatFilesProps) {
  const [isExpanded, setExpanded] = useState(false);
  return (
    <>
      <ChatFilesButton
        count={files.length}
        bytes={sizeOfFiles(files)}
        expanded={isExpanded}
        onPress={() => setExpanded(!isExpanded)}
      />
      {isExpanded && <ChatFileArchive {...host} files={files} peer={peer} onOpen={onOpen} />}
    </>
  );
}

/** A file over the card. */
function OpenFile({ file, contact, onClose }: { file: ChatFileEntry; contact: Contact; onClose: () => void }) {
  useLanguage();
  return (
    <View style={looks.file}>
      <View style={styles.bar}>
        <FramedButton label={t('Назад к профилю')} icon="back" onPress={onClose} />
      </View>
      <ScrollView style={styles.scroll}>
        <ContactFilePreview
          file={file}
          peer={contact.publicKey}
          author={file.message.from === 'me' ? t('Вы') : contact.name}
          onClose={onClose}
        />
      </ScrollView>
    </View>
  );
}

function OpenPhoto({ name, photo, onClose }: { name: string; photo: string; onClose: () => void }) {
  useLanguage();
  return (
    <>
      <View style={[StyleSheet.absoluteFill, styles.untouchable]}>
        <WholePhoto name={name} photo={photo} color="#ffffff" />
      </View>
      <View style={styles.corner}>
        <FramedButton label={t('Закрыть просмотр')} icon="close" onPress={onClose} />
      </View>
    </>
  );
}

/** It must be seen on any picture. */
function FramedButton({ label, icon, onPress }: { label: string; icon?: IconName; onPress: () => void }) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      onPress={onPress}
      style={({ pressed }) => [looks.framed, pressed && styles.pressed]}
    >
      {icon ? (
        <Icon name={icon} size={22} color={colors.ink} />
      ) : (
        <SectionText style={looks.framedText}>{label}</SectionText>
      )}
    </Pressable>
  );
}

/** In a window of the app: a system dialog would stay above the entry lock, and anybody could answer it. */
function ClearQuestion({ name, onConfirm, onClose }: { name: string; onConfirm: () => void; onClose: () => void }) {
  useLanguage();
  return (
    <QuestionWindow
      title={t('Очистить чат?')}
      name={name}
      detail={t(
        'Все сообщения, фото, видео, документы и голосовые из этого чата будут удалены на этом устройстве. У собеседника переписка останется. Конверты в разделе «Вместе» сохранятся. Отменить очистку нельзя.',
      )}
      notice={undefined}
      isBusy={false}
      onClose={onClose}
    >
      <Button danger onPress={onConfirm}>
        {t('Очистить у меня')}
      </Button>
    </QuestionWindow>
  );
}

const looks = themedStyles(() => ({
  sheet: {
    width: '100%',
    maxWidth: uiSize(570),
    maxHeight: '100%',
    borderRadius: uiSize(27),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    overflow: 'hidden',
    backgroundColor: colors.background,
  },
  facts: {
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  divided: { borderTopWidth: uiSize(1), borderTopColor: colors.line },
  factName: { fontSize: uiSize(12), lineHeight: uiSize(17), color: colors.muted },
  factValue: { fontSize: uiSize(15), lineHeight: uiSize(21), color: colors.text },
  error: { fontSize: uiSize(14), lineHeight: uiSize(20), color: colors.red },
  manageText: { fontSize: uiSize(14), color: colors.muted },
  file: { ...StyleSheet.absoluteFill, backgroundColor: colors.background },
  framed: {
    minWidth: uiSize(44),
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(10),
    borderRadius: uiSize(15),
    borderWidth: uiSize(1),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  framedText: { paddingHorizontal: uiSize(4), fontSize: uiSize(14), fontWeight: '600', color: colors.ink },
}));

const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  body: { flexShrink: 1 },
  scroll: { flexGrow: 0, flexShrink: 1 },
  bar: { flexDirection: 'row', justifyContent: 'space-between', padding: uiSize(10) },
  sections: { gap: uiSize(12), paddingHorizontal: uiSize(16), paddingTop: uiSize(12), paddingBottom: uiSize(16) },
  fact: { gap: uiSize(2), paddingHorizontal: uiSize(16), paddingVertical: uiSize(10) },
  manage: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: uiSize(8), minHeight: 44 },
  untouchable: { pointerEvents: 'none' },
  corner: { position: 'absolute', top: uiSize(12), right: uiSize(12) },
  pressed: { opacity: 0.7 },
});
