/*
 * Opens the real letters of the signed-in account instead of made-up ones. AccountSession wraps
 * MessengerRuntime, which wraps Letters; that component lists the titles as buttons and replaces
 * the list with one page when a title is pressed. The mode of the letter then decides which page
 * component is drawn.
 */
import { useState } from 'react';
import { ScrollView, View } from 'react-native';
import { useSocialRuntime } from '@/chat/envelopes/use-social-runtime';
import { NativeSocialLetter } from '@/features/envelopes/letter/native-social-letter';
import { TogetherMailboxLetter } from '@/features/envelopes/letter/together-mailbox-letter';
import { useEnvelopeAppearance } from '@/features/envelopes/look/envelope-styles';
import { JointBackdrop } from '@/features/envelopes/look/joint/materials';
import { jointStyle } from '@/features/envelopes/look/joint-designs';
import { PAGE_MARGIN, PAGE_WIDTH } from '@/features/envelopes/look/mailbox-sizes';
import { useContact } from '@/model/contacts/use-account';
import { type SocialLetter, socialLetterRef } from '@/model/envelopes/social-letter';
import { useWindowSize } from '@/platform/window-frame';
import { Button } from '@/ui/kit/pages/button';
import { MessengerRuntime } from '../../messenger/messenger-runtime';
import { AccountSession } from '../../start/account-session';
import type { GalleryEntry } from '../entries';

/** The letters of whoever is signed in, each on its page. */
function Letters() {
  const letters = useSocialRuntime(({ letters }) => letters);
  // Holds the reference of the opened letter, with '' for none, rather than the letter itself. The
  // letter is looked up again on each render, so an updated record is shown, and one that has gone
  // from the list leads back to the buttons.
  const [opened, setOpened] = useState('');
  const letter = letters.find(each => socialLetterRef(each) === opened);
  // Keying by the reference ties the state inside the page to one letter.
  if (letter) return <Letter key={opened} letter={letter} onBack={() => setOpened('')} />;
  return letters.map(each => (
    <Button key={socialLetterRef(each)} onPress={() => setOpened(socialLetterRef(each))}>
      {each.title}
    </Button>
  ));
}

/**
 * The hooks stand before the branch on mode because React needs them to run in the same order on
 * each render. A contact that is not found gives an empty name.
 */
function Letter({ letter, onBack }: { letter: SocialLetter; onBack: () => void }) {
  const { id, palette } = useEnvelopeAppearance(letter.mode);
  const { height } = useWindowSize();
  const name = useContact(letter.peer)?.name ?? '';
  // A fixed height gives the page bounds inside the gallery: a window 800 high leaves 740 for the
  // letter.
  const page = { height: height - 60, marginHorizontal: -16, backgroundColor: palette.background };
  // The backdrop comes before the letter so that the letter is painted over it. This branch adds
  // no ScrollView of its own.
  if (letter.mode === 'together') {
    return (
      <View style={page}>
        <JointBackdrop styleId={jointStyle(id)} list={false} />
        <TogetherMailboxLetter letter={letter} name={name} onBack={onBack} />
      </View>
    );
  }
  // flexGrow lets a short letter still fill the page, while a long one scrolls. The width limit
  // and centring sit on the content, so the background colour covers the whole scroll area.
  return (
    <ScrollView
      style={page}
      contentContainerStyle={{
        width: '100%',
        maxWidth: PAGE_WIDTH,
        alignSelf: 'center',
        paddingHorizontal: PAGE_MARGIN,
        flexGrow: 1,
      }}
    >
      <NativeSocialLetter letter={letter} name={name} onBack={onBack} />
    </ScrollView>
  );
}

export const entry: GalleryEntry = {
  title: 'Pages of letters',
  draw: () => (
    <AccountSession>
      <MessengerRuntime>
        <Letters />
      </MessengerRuntime>
    </AccountSession>
  ),
};
