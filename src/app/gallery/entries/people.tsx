import { useState } from 'react';
import { Pressable, View } from 'react-native';
import { provideStatuses } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import { InsetsProvider } from '@/platform/window-frame';
import { ContactRing } from '@/screens/people/pictures/contact-ring';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { CallAvatar } from '@/ui/kit/people/call-avatar';
import { type ContactAvatarMenuProps, provideContactPictures } from '@/ui/kit/people/contact-pictures';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { GalleryEntry } from '../entries';

const photo = require('../../../../assets/app-icon/icon.png');

/** Stands for the real menu. */
function SampleMenu({ name, onPhoto, onClose, onStories }: ContactAvatarMenuProps) {
  const actions: [string, () => void][] = [
    [t('История'), onStories],
    [t('Фото: ') + name, () => onPhoto('')],
    [t('Отмена'), onClose],
  ];
  return actions.map(([label, act]) => (
    <Pressable key={label} accessibilityRole="button" onPress={act} style={{ padding: uiSize(16) }}>
      <SectionText style={g.label}>{label}</SectionText>
    </Pressable>
  ));
}

// Here nobody is signed in.
provideContactPictures({
  ContactAvatarMenu: SampleMenu,
  getIdentity: async () => ({ publicKey: 'owner' }),
  changeContactPhoto: async () => {
    throw new Error('Не удалось сохранить сообщение.');
  },
});
provideStatuses({ ready: true, hasStatus: peer => peer !== 'boris', hasUnseenStatus: peer => peer === 'anna' });

function People() {
  const [presses, setPresses] = useState(0);
  return (
    <View style={{ gap: uiSize(16) }}>
      <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(12) }}>
        {['Anna Schmidt', 'Claire du Pont', '😀 Emoji', 'Wilhelmina Wolff', ''].map(name => (
          <Avatar key={name} name={name} />
        ))}
        <Avatar name="Photo" photo={photo.uri ?? photo} />
      </View>
      <View style={{ flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: uiSize(12) }}>
        <Avatar name="Anna Schmidt" peer="anna" onPress={() => setPresses(presses + 1)} doubleTapPreview />
        <Avatar name="Boris" peer="boris" photo={photo.uri ?? photo} />
        <SectionText style={g.small}>{presses}</SectionText>
        {['anna', 'clara'].map(peer => (
          <View key={peer}>
            <Avatar name={peer} />
            <ContactRing peer={peer} size={uiSize(52)} />
          </View>
        ))}
        <Avatar name="Anna Schmidt" large />
      </View>
      <View style={{ alignItems: 'center' }}>
        <CallAvatar name="Claire du Pont" />
      </View>
    </View>
  );
}

export const entry: GalleryEntry = {
  title: 'People',
  draw: () => (
    <InsetsProvider>
      <People />
    </InsetsProvider>
  ),
};
