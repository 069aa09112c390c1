/*
 * Draws the top of a chat in two rows: the back button, the person and extra buttons, then the
 * server status with the search button. The caller passes all text and handlers; the only state
 * read here is the contact's status, which decides where the picture leads. With a status, the
 * picture opens the stories and the words take over the way to the profile; without one, the
 * picture carries it. The small line and button below share the look of this header with their
 * callers.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { openContactStories, useStatusOf } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { ContactRing } from '@/screens/people/pictures/contact-ring';
import { ServerStatus } from '@/screens/shell/server-status';
import type { IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { Avatar } from '@/ui/kit/people/avatar';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

/**
 * The picture and the ring around it take the same size, so both must change together.
 */
const PICTURE = chatUiSize(58);

/**
 * `ways` of `useChatView` fills all of these but `onProfile`. Without that, the person in the
 * header is plain and can't be pressed.
 */
export type HeaderWays = {
  /**
   * An open search takes its button out of the header, while a false `canSearch` leaves the button
   * in its place, dimmed.
   */
  isSearchOpen: boolean;
  canSearch: boolean;
  onBack: () => void;
  /** Shows who the other one is, or the others are. */
  onProfile?: (() => void) | undefined;
  onSearch: () => void;
};

type HeaderBarProps = HeaderWays & {
  backLabel: string;
  profileLabel: string;
  name: string;
  photo: string | undefined;
  /** The contact whose statuses the picture leads to, while there are any. */
  author?: string | undefined;
  below: ReactNode;
  buttons?: ReactNode;
};

/** With whom one talks, at the top of an open chat. */
export function HeaderBar(props: HeaderBarProps) {
  const { name, photo, author, profileLabel, below, buttons, isSearchOpen, canSearch, onBack, onProfile, onSearch } =
    props;
  // As a hook this runs on each render, also without an author, so the check for `undefined` has
  // to come later, where the picture is chosen.
  const status = useStatusOf(author);
  // Spread over the one element that leads to the profile: the words if there are statuses, else
  // the picture. Without `onProfile` the role and label become undefined and the press is
  // disabled, so a screen reader is told of no button that does nothing.
  const profile = {
    accessibilityRole: onProfile && 'button',
    accessibilityLabel: onProfile && profileLabel,
    disabled: !onProfile,
    onPress: onProfile,
  } as const;
  // Both layouts below show the same words; only what wraps them differs, a button or a plain
  // view.
  const words = (
    <>
      <SectionText accessibilityRole="header" numberOfLines={1} style={[styles.name, { color: colors.ink }]}>
        {name}
      </SectionText>
      {below}
    </>
  );
  return (
    <View style={styles.header}>
      <View style={styles.line}>
        <HeaderButton label={props.backLabel} icon="back" onPress={onBack} />
        {/* A finger finds the whole line, everybody else the picture: the name stays a heading. */}
        <Pressable
          accessible={false}
          importantForAccessibility="no"
          tabIndex={-1}
          disabled={!onProfile}
          onPress={onProfile}
          style={styles.person}
        >
          {author !== undefined && status ? (
            <>
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={t('Истории контакта: ') + name}
                onPress={() => openContactStories(author)}
              >
                <Avatar name={name} photo={photo} size={PICTURE} />
                <ContactRing peer={author} size={PICTURE} />
              </Pressable>
              <Pressable {...profile} style={styles.words}>
                {words}
              </Pressable>
            </>
          ) : (
            <>
              <Pressable {...profile}>
                <Avatar name={name} photo={photo} size={PICTURE} />
              </Pressable>
              <View style={styles.words}>{words}</View>
            </>
          )}
        </Pressable>
        {buttons}
      </View>
      <View style={[styles.line, styles.second]}>
        <ServerStatus compact />
        {!isSearchOpen && (
          <HeaderButton
            label={t('Поиск в переписке')}
            icon="search"
            size={19}
            disabled={!canSearch}
            onPress={onSearch}
          />
        )}
      </View>
    </View>
  );
}

type HeaderLineProps = { isLively?: boolean; lines?: number; children: ReactNode };

/** Below the name. */
export function HeaderLine({ isLively = false, lines = 2, children }: HeaderLineProps) {
  return (
    <SectionText numberOfLines={lines} style={[styles.below, { color: isLively ? colors.blue : colors.muted }]}>
      {children}
    </SectionText>
  );
}

type HeaderButtonProps = { label: string; icon: IconName; size?: number; disabled?: boolean; onPress: () => void };

/**
 * `size` is that of the icon alone. The search icon of 19 and the default of 24 get the same box
 * of `chatUiSize(44)` on each side, so a smaller icon is no harder to hit.
 */
export function HeaderButton({ label, icon, size = 24, disabled = false, onPress }: HeaderButtonProps) {
  return (
    <IconButton
      icon={icon}
      size={size}
      color={colors.ink}
      label={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, disabled && { opacity: 0.4 }]}
    />
  );
}

/**
 * `person` takes the width that the buttons leave, and `words` what the picture leaves of that, so
 * a long name is cut to its one line instead of pushing the buttons out.
 */
const styles = StyleSheet.create({
  header: { paddingHorizontal: chatUiSize(6) },
  line: { flexDirection: 'row', alignItems: 'center' },
  second: { justifyContent: 'space-between', height: chatUiSize(28), paddingLeft: chatUiSize(12) },
  person: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: chatUiSize(10) },
  words: { flex: 1 },
  name: { fontSize: chatUiSize(20), fontWeight: '600' },
  below: { fontSize: chatUiSize(12) },
  button: { width: chatUiSize(44), height: chatUiSize(44) },
});
