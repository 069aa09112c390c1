import { type ReactNode, useContext, useRef } from 'react';
import type { GestureResponderEvent } from 'react-native';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { linkProps } from '@/ui/kit/controls/link-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { chooseWebLink } from '../links/open-web-link';
import { compactWebLink, type WebLinkMatch, webLinks } from '../links/web-links';

/** Turns whatever follows letter by letter: an address reads as if it was another. */
const TURNING = /\u202e/g;
/** Does so with Hebrew and Arabic alone. Phones put it around a copied number, which keeps its order among such words. */
const FORCING = /\u202d/g;
/** Keeps that order, and turns no letters. */
const ORDERING = '\u202a';

/** What a text element shows of a text: web addresses in it can be pressed. */
export function linkedText(written: string): ReactNode {
  const text = written.replace(TURNING, '').replace(FORCING, ORDERING);
  const links = webLinks(text);
  // Bare words are quicker to draw.
  return links.length ? <LinkedText text={text} links={links} /> : text;
}

// Whoever shows the text may keep this element.
const LinkedText = memo(function LinkedText({ text, links }: { text: string; links: readonly WebLinkMatch[] }) {
  const press = useLinkPress();
  return links.flatMap((link, index) => [
    text.slice(links[index - 1]?.end ?? 0, link.start),
    <Link key={link.start} link={link} press={press} />,
    ...(index === links.length - 1 ? [text.slice(link.end)] : []),
  ]);
});

function Link({ link, press }: { link: WebLinkMatch; press: LinkPress }) {
  return (
    <SectionText
      {...linkProps(() => chooseWebLink(link.url))}
      accessibilityLabel={link.text}
      onPressIn={press.begin}
      onLongPress={press.hold}
      onPress={event => press.tap(event, link.url)}
      style={looks.link}
    >
      {compactWebLink(link.text)}
    </SectionText>
  );
}

type LinkPress = ReturnType<typeof useLinkPress>;

/** How a link inside a message takes a finger: a tap opens it, a long press the menu of the message. */
export function useLinkPress() {
  const message = useContext(MessageMediaActionContext);
  const isHeld = useRef(false);
  return {
    begin() {
      message?.beginPress();
      isHeld.current = false;
    },
    hold(event: GestureResponderEvent) {
      event.stopPropagation();
      isHeld.current = true;
      if (!message?.selecting) message?.open();
    },
    tap(event: GestureResponderEvent, url: string) {
      event.stopPropagation();
      if (isHeld.current || message?.suppressShort()) return;
      if (message?.selecting) message.open();
      else chooseWebLink(url);
    },
  };
}

const looks = themedStyles(() => ({ link: { color: colors.blue, textDecorationLine: 'underline' } }));
